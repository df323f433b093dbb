// The description of one column of a record set, and the list of them.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "memdata/DataTypes.h"
#include "memdata/ObjectType.h"

namespace lumaris {

enum TFieldDescKind : uint8_t {
    fdkData,          // a column of the data
    fdkCached,        // kept in the record, filled by the caller
    fdkCalculated,    // lives behind the record, in buffers that have room for it
    fdkInternalCalc,  // kept in the record, computed from an expression
};

class TFieldDesc {
public:
    explicit TFieldDesc(const TTypeRules& rules) : Rules(rules) {}
    virtual ~TFieldDesc() = default;
    TFieldDesc(const TFieldDesc&) = delete;
    TFieldDesc& operator=(const TFieldDesc&) = delete;

    const TTypeRules& Rules;

    std::string Name;                // unique among the top-level fields
    std::string ActualName;          // as the data source has it; "PARENT.ATTRIBUTE" for attributes
    uint16_t DataType = fdtUnknown;  // changed through SetDataType
    uint16_t SubDataType = 0;        // the record set's own refinement; text with fdtVarBytes is hexadecimal
    uint16_t Length = 0;             // characters or bytes; digits of a number
    uint16_t Scale = 0;
    int32_t FieldNo = 0;         // from 1, the place in the field list
    int32_t ActualFieldNo = -1;  // place in the data source, or among the calculated fields
    TFieldDescKind FieldDescKind = fdkData;
    bool Required = false;  // no NULLs
    bool ReadOnly = false;
    bool Fixed = false;   // fixed-length text
    bool Visible = true;  // shown to the user of the data
    bool AutoIncrement = false;

    // Where the value stands in a record buffer. TData::InitFields sets the offsets.
    int32_t Size = 0;        // of the slot, as GetBufferSize says
    int32_t Offset = 0;      // the slot: the 2-byte length when HasValueLen,
    int32_t DataOffset = 0;  //   and the value
    int32_t NullOffset = 0;  // the null flag

    // What the type rules say about DataType.
    bool IsBlob = false;
    bool IsComplex = false;
    bool IsSharedObject = false;  // the slot holds a TSharedObject
    bool IsByRef = false;         // the slot holds an address
    bool HasValueLen = false;

    // The type and length as users of the field see them; they differ from DataType
    // and Length when a converter stands between.
    virtual uint16_t GetDataType() const { return DataType; }
    virtual int32_t GetLength() const { return Length; }

    virtual void SetDataType(uint16_t dataType);
    virtual void SetSubDataType(uint16_t subDataType) { SubDataType = subDataType; }

    // Copies names, type, sizes and place; not the object type, the parent, the kind,
    // ActualFieldNo, ReadOnly and Fixed.
    virtual void Assign(const TFieldDesc& source);

    // The type of a structured field or attribute, or none.
    TRef<TObjectType> ObjectType;
    // The structured field that this one is an attribute of, or nullptr.
    TFieldDesc* ParentField = nullptr;
    bool HasParent() const { return ParentField != nullptr; }

    // Whether a record has a slot for the field: attributes live in their object, and
    // calculated fields behind the record.
    bool InRecord() const { return !ParentField && FieldDescKind != fdkCalculated; }

    // Reading in place; `record` begins at the record's first byte. No virtual call
    // and no copy: this is the way of every fetched row. Objects that keep a null state
    // of their own are asked through TRecordFormat::GetNull.
    const uint8_t* Value(const uint8_t* record) const { return record + DataOffset; }
    uint8_t* Value(uint8_t* record) const { return record + DataOffset; }
    uint16_t ValueLen(const uint8_t* record) const { return HasValueLen ? Load<uint16_t>(record + Offset) : 0; }
    void SetValueLen(uint8_t* record, uint16_t length) const { Store<uint16_t>(record + Offset, length); }
    bool IsNullIn(const uint8_t* record) const { return Rules.IsNullAt(record + NullOffset); }
    void SetNullIn(uint8_t* record, bool isNull) const { Rules.SetNullAt(record + NullOffset, isNull); }
    // The text or bytes of a heap field, or nullptr.
    const char* HeapValue(const uint8_t* record) const { return Load<const char*>(record + DataOffset); }
};

// The fields of a record set, which own their descriptors.
class TFieldDescs {
public:
    size_t size() const { return fields_.size(); }
    bool empty() const { return fields_.empty(); }
    TFieldDesc& operator[](size_t index) const { return *fields_[index]; }
    auto begin() const { return fields_.begin(); }  // over std::unique_ptr<TFieldDesc>
    auto end() const { return fields_.end(); }

    TFieldDesc& Add(std::unique_ptr<TFieldDesc> field);
    void Clear() { fields_.clear(); }

    // Without regard to case: a top-level field of that name; else an attribute of that
    // name or any field with that ActualName; else nullptr.
    TFieldDesc* FindField(std::string_view name) const;
    TFieldDesc& FieldByName(std::string_view name) const;        // EError "Field %s not found"
    TFieldDesc* FindFieldByActualFieldNo(int32_t number) const;  // by the column's place in the query

    // Renames top-level fields so that no two names are equal without regard to case:
    // the first keeps its name, later ones get "_1", "_2"...
    void MakeNamesUnique();

private:
    std::vector<std::unique_ptr<TFieldDesc>> fields_;
};

}  // namespace lumaris
