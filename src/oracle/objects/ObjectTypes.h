// Object types as the server describes them: object types, VARRAYs, nested tables, XMLTYPE
// and ANYDATA. A session describes each one once, on first use.
#pragma once

#include <string>

#include "memdata/ObjectType.h"
#include "oracle/Contexts.h"
#include "oracle/DataTypes.h"

namespace lumaris {

// clang-format off
// The codes by which the call interface tells the types of attributes. Those of LOBs, times and
// intervals are the numbers of oci::TExternalType.
enum TOraTypeCode : uint16_t {
    tcString = 1, tcNumber = 2, tcInteger = 3, tcFloat = 4, tcDecimal = 7, tcVarchar = 9, tcDate = 12, tcDouble = 22,
    tcOpaque = 58, tcRaw = 95, tcFixedString = 96, tcBinaryFloat = 100, tcBinaryDouble = 101, tcObject = 108,
    tcReference = 110, tcCollection = 122, tcArray = 247, tcTable = 248,
    tcNationalFixedString = 286, tcNationalString = 287, tcNationalClob = 288,
};
// clang-format on

constexpr uint16_t DurationSession = 10;  // of instances

// Whether the session works without a client library. The instances of such a library are laid
// out like C structures; the direct ones pack their attributes (see TOraType::Place).
inline bool IsDirect(const TOCISvcCtx& svcCtx) { return svcCtx.Home.IsDirect(); }

struct TOraAttribute final : TAttribute {
    uint16_t TypeCode = 0;
    uint16_t Characters = 0;  // that a CHAR has at least; Length is the room of a field for it
    // An object whose attributes stand in the memory of the one around it. Others, of types that
    // may have subtypes, are held by handle.
    bool IsEmbedded = false;
};

class TOraType final : public TObjectType {
public:
    // The type of a name such as scott.address, from the cache or the server. EOraError when
    // there is none.
    static TRef<TOraType> Get(const TSvcCtxRef& svcCtx, std::string_view name);
    // The type that a descriptor of the call interface stands for.
    static TRef<TOraType> Get(const TSvcCtxRef& svcCtx, void* descriptor);
    // The same type in another session: a type outlives the one it was described in, for the
    // values that have it.
    static TRef<TOraType> Reattach(const TSvcCtxRef& svcCtx, TRef<TOraType> type);

    // Called when a session ends. The types that values still have lose it, and unless they are
    // to be kept, their attributes.
    static void ClearTypes(const TOCISvcCtx& svcCtx, bool keep);

    // Whether its values are also values of another type: the same one, or one that it is under.
    bool IsA(const TOraType& other) const;

    std::string Name;       // SCHEMA.NAME, quoted where it needs to be
    std::string Supertype;  // the same; "" when there is none
    uint16_t TypeCode = 0;
    bool IsFinal = true;
    int32_t DataSize = 0;       // of an instance's attributes,
    int32_t IndicatorSize = 2;  //   and of its null indicators, its own first
    void* Descriptor = nullptr;

    bool IsCollection() const { return DataType == fdtArray || DataType == fdtTable; }
    const TOraAttribute& Attribute(size_t index) const { return static_cast<TOraAttribute&>(*Attributes[index]); }
    const TOCISvcCtx* SvcCtx() const { return svcCtx_.get(); }

    // Fills an attribute that holds a value of the type code.
    static void SetAttributeType(const TSvcCtxRef& svcCtx, TOraAttribute& attribute, uint16_t typeCode, bool isNational,
                                 int32_t size, int32_t precision, int32_t scale, TRef<TOraType> type);

private:
    friend class TTypeReader;

    // A REF whose type is still to be read.
    struct TOpenRef {
        TOraAttribute* Ref;
        void* Descriptor;
    };
    // A type with all that its values are made of, but not yet with the types of its REFs.
    static TRef<TOraType> Read(const TSvcCtxRef& svcCtx, void* descriptor, std::vector<TOpenRef>& refs);

    TOraType();
    ~TOraType() override;
    template <class T, class... Args>
    friend TRef<T> MakeRef(Args&&... args);

    void Place(TOraAttribute& attribute, bool startsLevel, bool& aligned);

    TSvcCtxRef svcCtx_;
    bool isAligned_ = false;
    bool isComplete_ = false;
};

}  // namespace lumaris
