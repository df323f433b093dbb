// The internal data types: codes that name the kind of every field, attribute,
// parameter and converted value, and the questions that a record set answers about
// them.
#pragma once

#include <array>
#include <cstdint>

#include "base/Bytes.h"
#include "base/SharedObject.h"

namespace lumaris {

// clang-format off

// 0 to 54 are shared by every room; the Oracle side adds codes from 100 upward and
// the module 251 and 252, so a code is kept as a plain uint16_t.
enum TDataType : uint16_t {
    fdtUnknown = 0,
    fdtString = 1,         // UTF-8 text in the record
    fdtExtString = 2,      // UTF-8 text in the string heap
    fdtWideString = 3,     // UTF-16 text in the record
    fdtExtWideString = 4,  // UTF-16 text in the string heap
    fdtFixedChar = 5,      // as a type of columns; fields are fdtString with Fixed set
    fdtFixedWideChar = 6,
    fdtInt8 = 7, fdtInt16 = 8, fdtInt32 = 9, fdtInt64 = 10,
    fdtUInt8 = 11, fdtUInt16 = 12, fdtUInt32 = 13, fdtUInt64 = 14,
    fdtSingle = 15,
    fdtFloat = 16,
    fdtExtended = 17,      // the 10 bytes of an x87 float
    fdtCurrency = 18,      // an amount as a 64-bit float
    fdtBCD = 19,           // ten-thousandths in a 64-bit integer
    fdtFMTBCD = 20,        // TBcd
    fdtDate = 21, fdtTime = 22, fdtDateTime = 23,
    fdtSQLTimeStamp = 24, fdtSQLTimeStampOffset = 25,
    fdtBoolean = 26,       // 16 bits, 0 is false
    fdtBytes = 27,         // fixed-length bytes in the record
    fdtVarBytes = 28,      // bytes in the record
    fdtExtBytes = 29,      // only as a kind that converters take
    fdtExtVarBytes = 30,   // bytes in the string heap
    fdtBlob = 31,          // a TBlob of bytes,
    fdtMemo = 32,          //   of UTF-8 text,
    fdtWideMemo = 33,      //   of UTF-16 text
    fdtVariant = 34,       // a TVariantObject
    fdtObject = 35, fdtReference = 36, fdtArray = 37, fdtTable = 38,  // TDBObjects
    fdtGuid = 39,          // 38 characters of text
    fdtVector = 42, fdtHalfVector, fdtSingleVector, fdtDoubleVector, fdtShortIntVector, fdtByteVector,
    fdtBitVector,
    fdtSparseVector = 49, fdtSparseHalfVector, fdtSparseSingleVector, fdtSparseDoubleVector,
    fdtSparseShortIntVector, fdtSparseByteVector,
    fdtSQLTime = 251, fdtSQLTimeOffset = 252,
};

// What is known of a data type that every room shares.
struct TDataTraits {
    enum TFamily : uint8_t { Other, Text, Integer, Real, Decimal, DateTime, Boolean, Bytes, Large, Vector };
    enum TFlags : uint8_t {
        HasLength = 1,  // the slot begins with a 2-byte length
        IsWide = 2,     // UTF-16
        InHeap = 4,     // the slot holds an address in the string heap
    };
    TFamily Family = Other;
    uint8_t SlotSize = 8;  // bytes in a record,
    uint8_t UnitSize = 0;  //   and for each character or byte of the field's length
    uint8_t Flags = 0;

    static constexpr const TDataTraits& Of(uint16_t dataType);
};

constexpr auto DataTraits = [] {
    using enum TDataTraits::TFamily;
    using enum TDataTraits::TFlags;
    return std::to_array<TDataTraits>({
        {},                                                          // fdtUnknown
        {Text, 3, 1, HasLength}, {Text, 10, 0, HasLength | InHeap},  // fdtString
        {Text, 4, 2, HasLength | IsWide}, {Text, 10, 0, HasLength | IsWide | InHeap},
        {Other, 8, 0, HasLength}, {Other, 8, 0, HasLength},          // fdtFixedChar
        {Integer, 2}, {Integer, 2}, {Integer, 4}, {Integer, 8},      // fdtInt8
        {Integer, 2}, {Integer, 2}, {Integer, 4}, {Integer, 8},      // fdtUInt8
        {Real, 4}, {Real, 8}, {Real, 10}, {Real, 8},                 // fdtSingle
        {Decimal, 8}, {Decimal, 34},                                 // fdtBCD
        {DateTime, 8}, {DateTime, 8}, {DateTime, 8}, {DateTime, 16}, {DateTime, 20},  // fdtDate
        {Boolean, 2},
        {Bytes, 2, 1, HasLength}, {Bytes, 2, 1, HasLength},          // fdtBytes
        {Bytes, 8, 0, InHeap}, {Bytes, 10, 0, HasLength | InHeap},   // fdtExtBytes
        {Large}, {Large}, {Large, 8, 0, IsWide},                     // fdtBlob
        {}, {}, {}, {}, {},                                          // fdtVariant
        {Other, 41, 0, HasLength},                                   // fdtGuid
        {}, {},
        {Vector}, {Vector}, {Vector}, {Vector}, {Vector}, {Vector}, {Vector},  // fdtVector
        {Vector}, {Vector}, {Vector}, {Vector}, {Vector}, {Vector},
    });
}();
static_assert(std::size(DataTraits) == fdtSparseByteVector + 1);

// Codes that a room adds for itself have no traits here.
constexpr const TDataTraits& TDataTraits::Of(uint16_t dataType) {
    return DataTraits[dataType < std::size(DataTraits) ? dataType : 0];
}

constexpr bool IsTextType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::Text; }
constexpr bool IsIntegerType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::Integer; }
constexpr bool IsRealType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::Real; }
constexpr bool IsDecimalType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::Decimal; }
constexpr bool IsNumberType(uint16_t type) {
    return IsIntegerType(type) || IsRealType(type) || IsDecimalType(type) || type == fdtBoolean;
}
constexpr bool IsDateTimeType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::DateTime; }
constexpr bool IsBytesType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::Bytes; }
constexpr bool IsLargeType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::Large; }
constexpr bool IsVectorType(uint16_t type) { return TDataTraits::Of(type).Family == TDataTraits::Vector; }
constexpr bool IsWideType(uint16_t type) { return TDataTraits::Of(type).Flags & TDataTraits::IsWide; }
constexpr bool IsHeapDataType(uint16_t type) { return TDataTraits::Of(type).Flags & TDataTraits::InHeap; }

// What a kind of record set knows about data types, and how its records mark nulls.
// The engine's own answers are below; a record set with codes of its own derives.
class TTypeRules {
public:
    // Bytes of one null flag: 1 with the value 1 for null, or 2 with the value -1, as
    // the OCI library writes indicators.
    explicit constexpr TTypeRules(int nullFlagSize = 1) : NullFlagSize(nullFlagSize) {}

    static const TTypeRules& Engine();

    const int NullFlagSize;
    bool IsNullAt(const uint8_t* flag) const {
        return NullFlagSize == 1 ? *flag == 1 : Load<int16_t>(flag) == -1;
    }
    void SetNullAt(uint8_t* flag, bool isNull) const {
        if (NullFlagSize == 1) *flag = isNull;
        else Store<int16_t>(flag, isNull ? -1 : 0);
    }

    // Bytes that a field takes in a record. The length counts characters or bytes.
    virtual int32_t GetBufferSize(uint16_t dataType, int32_t length) const;
    // The slot holds a large value.
    virtual bool IsBlobDataType(uint16_t dataType) const;
    // The slot holds a structured or other shared value that the record set adds.
    virtual bool IsObjectDataType(uint16_t dataType) const;
    // The slot holds an address: of a shared object or of text in the string heap.
    virtual bool IsPointerDataType(uint16_t dataType) const;
    // The slot begins with a 2-byte length.
    virtual bool HasValueLen(uint16_t dataType) const;

    bool IsComplexDataType(uint16_t dataType) const {
        return IsBlobDataType(dataType) || IsObjectDataType(dataType);
    }

protected:
    ~TTypeRules() = default;
};

// How the bytes of a value are to be read.
struct TValueKind {
    uint16_t DataType = fdtUnknown;
    uint16_t SubDataType = 0;
    bool HasParent = false;  // an attribute of a structured value
    bool Fixed = false;      // fixed-length text
};

// A value where it stands, or a copy made for the caller. `Data` points at what a
// record slot holds behind its length word; it is nullptr when there is none.
struct TValueRef {
    const uint8_t* Data = nullptr;
    uint16_t Length = 0;
    bool IsNull = true;
    TValueKind Kind;
    TBytes Copy;  // owns the bytes when they don't stand anywhere else,
    TRef<TSharedObject> Object;  // and the object that they are the address of

    TValueRef() = default;
    TValueRef(TValueRef&&) = default;
    TValueRef& operator=(TValueRef&&) = default;
};

// clang-format on

}  // namespace lumaris
