// The types of values that have a structure: object types, collections and opaque types,
// as the server describes them. A session describes each type once.
//
// The memory of an object holds one slot for each attribute, one behind the other in the
// order of Attributes: a NUMBER takes 22 bytes, a DATE 8 (year, then one byte each for the
// rest), a BINARY_FLOAT 4 and a BINARY_DOUBLE 8. Everything else is the 8-byte handle of a
// string, locator, descriptor or another instance. The attributes of an embedded object
// follow its own entry, which takes no memory.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "oranet/Params.h"

namespace lumaris {

class TNetSvcCtx;
class TNetTypeCache;
class TNetObjectInstance;

enum TTypeCode : uint16_t {
    CodeNumber = 2,
    CodeDecimal = 7,
    CodeDouble = 22,
    CodeOpaque = 58,
    CodeRaw = 95,
    CodeObject = 108,
    CodeRef = 110,
    CodeCollection = 122,
    CodeNChar = 286,
    CodeNVarchar = 287,
    CodeNClob = 288,
};
enum TCollectionKind : uint16_t { KindVArray = 247, KindNestedTable = 248 };

// What a slot holds.
enum class TSlotKind : uint8_t {
    None,
    Number,
    Date,
    Float,
    Double,
    String,
    Lob,
    DateTime,
    Interval,
    Instance,
    Embedded
};

// An attribute of an object type, or the element of a collection.
class TNetTypeAttribute final : public TNetParam {
public:
    explicit TNetTypeAttribute(TNetHandle* type) : TNetParam(type) {}
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;

    uint16_t TypeCode = 0;
    TSlotKind Slot = TSlotKind::None;
    uint32_t Offset = 0;
    uint32_t InnerCount = 0;    // entries that belong to an embedded object
    uint32_t ElementLimit = 0;  // of a VARRAY's element
    uint32_t ValueSize() const;
    // What the object in the slot is made with.
    uint16_t LobType() const;
    int DescriptorType() const;
    bool IsNational() const {
        return CharsetForm == oci::FormNational || TypeCode == CodeNChar || TypeCode == CodeNVarchar;
    }
    // Chooses the slot by the type code.
    void SetTypeCode(uint16_t code);
    // Whether the type is of the kind that the type code asks for.
    bool CanHold(const TNetObjectType& type) const;
};

class TNetObjectType final : public TNetHandle {
public:
    enum TFlag : uint8_t { NotFinal = 32, PrefixNeeded = 64, OpaqueHeader = 128 };

    TNetObjectType(TNetTypeCache& cache, TNetHandle* parent) : TNetHandle(parent), Cache(cache) {}
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    // The type is the list of its own attributes; positions count from 1.
    int32_t ParamGet(TNetErrorHandle* error, void** param, uint32_t position) override;

    // Asks the server. REQUIRES: a name or an OID.
    void ReadTypeShape(TNetSvcCtx& svc, TNetErrorHandle* error);
    void DescribeChildTypes(TNetSvcCtx& svc, TNetErrorHandle* error);
    // Takes a type descriptor segment apart; REQUIRES: nothing was read yet.
    void ParseShape(TByteView segment, int databaseCharset);

    // The place in Attributes of a name as it is written; -1 when there is none.
    int IndexOfAttribute(std::string_view name) const;
    // Whether its values can stand where those of the other are expected, as a subtype's can: callers
    // find their way in them by the other type.
    bool BeginsLike(const TNetObjectType& other) const;
    bool IsVArray() const { return Element && Element->DataType == KindVArray; }
    bool IsAnyData() const { return Schema == "SYS" && Name == "ANYDATA"; }

    // An empty value; none for a type that has no values of its own.
    std::unique_ptr<TNetObjectInstance> CreateInstance(uint16_t duration);

    TNetTypeCache& Cache;
    std::string Schema, Name, SupertypeSchema, SupertypeName;
    TBytes Oid;  // 16 bytes
    int32_t Version = 0;
    uint16_t TypeCode = 0;  // CodeObject, CodeCollection or CodeOpaque
    uint8_t Flags = 0;
    std::vector<std::unique_ptr<TNetTypeAttribute>> Attributes;
    std::vector<TNetTypeAttribute*> TopAttributes;  // without those of embedded objects
    std::unique_ptr<TNetTypeAttribute> Element;     // of a collection
    uint32_t DataSize = 0;

private:
    friend class TNetTypeCache;

    void ReadNames(TNetSvcCtx& svc, TNetErrorHandle* error);
    // Gives an attribute the type of the name. `oid` is the one that it has now, in hexadecimal, when that
    // is known; `fits` says whether it can be that type.
    template <class F>
    void SetReferencedType(TNetErrorHandle* error, TNetTypeAttribute& attribute, const std::string& schema,
                           const std::string& name, const std::string& oid, F&& fits);
    bool EmbedsWhole(size_t attribute) const;
};

// The types of one session. Instances share the ownership, so that they outlive it.
class TNetTypeCache final : public std::enable_shared_from_this<TNetTypeCache> {
public:
    explicit TNetTypeCache(TNetSvcCtx& svc) : svc_(&svc) {}

    // These describe a type that isn't known yet, and those it is made of. They raise what
    // the server says, and "Object %s.%s does not exist." (4043).
    // `anew`: also one that is known.
    TNetObjectType& GetTypeByName(const std::string& schema, const std::string& name, TNetErrorHandle* error,
                                  bool anew = false);
    // A version above the known one, and above 0, has the type described again.
    TNetObjectType& GetTypeByOid(TByteView oid, TNetErrorHandle* error, int32_t version = 0);
    // The type of the same name here, for a copy of a value from another session. Raises when there
    // is none that is made alike.
    TNetObjectType& GetOwn(TNetObjectType& other);

    // ORA-03114 when the session has ended.
    TNetSvcCtx& Svc() const;
    void EndSession() { svc_ = nullptr; }

private:
    friend class TNetObjectType;

    // A REF may lead back to a type that is being described. So what it leads to comes last.
    struct TOpenRef {
        TNetObjectType* Owner;
        TNetTypeAttribute* Ref;
        std::string Schema, Name, Oid;
    };
    // An attribute of an embedded object is of the type that the object's own type gives it.
    struct TInnerAttribute {
        TNetTypeAttribute* Inner;
        const TNetTypeAttribute* Own;
    };
    void SetOpenTypes(TNetErrorHandle* error);

    TNetObjectType* FindByOid(TByteView oid) const;
    void Enter(TNetObjectType& type);
    template <class F>
    TNetObjectType& Describe(TNetErrorHandle* error, F&& body);

    TNetSvcCtx* svc_;
    std::recursive_mutex mutex_;  // a type leads to others
    std::vector<std::unique_ptr<TNetObjectType>> types_;
    std::map<std::string, TNetObjectType*> names_;  // SCHEMA.NAME, or the name alone
    int depth_ = 0;
    std::vector<TOpenRef> openRefs_;                // both: of the types that are being described
    std::vector<TInnerAttribute> innerAttributes_;  // the innermost first
};

}  // namespace lumaris
