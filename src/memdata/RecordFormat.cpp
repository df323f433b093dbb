// Fields, layout and null flags. Values are in FieldValues.cpp and FieldVariants.cpp, what
// slots hold by address in RecordValues.cpp, comparison in Comparison.cpp.
#include "memdata/RecordFormat.h"

#include <algorithm>

namespace lumaris {

TRecordBuffer::TRecordBuffer(const TRecordFormat& format)
    : bytes_(size_t(format.RecordSize()) + format.CalcRecordSize()) {}

TRecordFormat::TRecordFormat(const TTypeRules& rules)
    : rules_(rules), fieldDescs_(std::make_shared<TFieldDescs>()), stringHeap_(std::make_shared<TStringHeap>()) {}

// Fields and heap are shared by pointer, but sizes and flags are copied, so they match only until
// the source lays out its fields anew.
void TRecordFormat::ShareFormat(const TRecordFormat& source) {
    fieldDescs_ = source.fieldDescs_;
    stringHeap_ = source.stringHeap_;
    hasBlobFields_ = source.hasBlobFields_;
    hasComplexFields_ = source.hasComplexFields_;
    dataSize_ = source.dataSize_;
    recordSize_ = source.recordSize_;
    calcDataSize_ = source.calcDataSize_;
    calcRecordSize_ = source.calcRecordSize_;
}

// Takes new objects instead of emptying the old, which other formats may share. Sizes and flags
// keep their values until LayOutFields runs.
void TRecordFormat::ResetFormat() {
    fieldDescs_ = std::make_shared<TFieldDescs>();
    stringHeap_ = std::make_shared<TStringHeap>();
}

bool TRecordFormat::HasFieldOfTypes(std::initializer_list<uint16_t> dataTypes) const {
    return std::ranges::any_of(FieldDescs(), [&](const auto& field) {
        return std::ranges::find(dataTypes, field->DataType) != dataTypes.end();
    });
}

// The order matters: calculated slots begin at recordSize_, which InitRecordSize or its override
// must have settled first.
void TRecordFormat::LayOutFields() {
    hasBlobFields_ = hasComplexFields_ = false;
    for (const auto& field : *fieldDescs_) {
        hasBlobFields_ |= field->IsBlob;
        hasComplexFields_ |= field->IsByRef;
    }
    InitRecordSize();
    LayOutCalculated();
}

// Goes depth first, so a field stands in the list before its children. An array type of 250
// elements gives only [0] to [99]. Names build on the parent's: PHONES, PHONES[0], PHONES[0].CODE.
void TRecordFormat::InitObjectFields(const TObjectType& type, TFieldDesc* parent) {
    constexpr int32_t MaxElements = 100;
    constexpr size_t MaxFields = 1'000'000;  // arrays in arrays multiply
    const bool isArray = type.DataType != fdtObject && type.DataType != fdtTable;
    const int32_t count = isArray ? std::min(type.Size, MaxElements) : 1;
    for (const auto& attribute : type.Attributes) {
        for (int32_t i = 0; i < count; ++i) {
            // Three nested arrays of 100 would need 100 + 10,000 + 1,000,000 fields and end here.
            if (fieldDescs_->size() >= MaxFields) throw EError("Too many fields");
            TFieldDesc& field = fieldDescs_->Add(CreateFieldDesc());
            field.ParentField = parent;
            field.Name = isArray ? "[" + std::to_string(i) + "]" : attribute->Name;
            field.ActualName = !parent ? field.Name : parent->ActualName + (isArray ? "" : ".") + field.Name;
            field.SetDataType(attribute->DataType);
            field.SetSubDataType(attribute->SubDataType);
            field.Size = attribute->Size;
            field.Fixed = attribute->Fixed;
            field.Length = attribute->Length;
            field.FieldNo = int32_t(fieldDescs_->size());
            field.ObjectType = attribute->ObjectType;
            if (parent) field.ReadOnly = parent->ReadOnly;
            if ((field.DataType == fdtObject || field.DataType == fdtArray) && field.ObjectType)
                InitObjectFields(*field.ObjectType, &field);
        }
    }
}

namespace {

// Gives the field the next slot. Only UTF-16 text in the record is aligned.
void Place(TFieldDesc& field, int32_t start, int32_t& size) {
    constexpr int32_t MaxSize = 1 << 30;
    if (size > MaxSize - field.Size) throw EError("Records are too long");
    // The offset must be even, not the size: with start 0 and 5 bytes used, the slot begins at 6.
    // A 2-byte length in front keeps the text even.
    if (field.DataType == fdtWideString && (start + size) % 2) ++size;
    field.Offset = start + size;
    field.DataOffset = field.Offset + (field.HasValueLen ? 2 : 0);
    size += field.Size;
}

}  // namespace

void TRecordFormat::InitRecordSize() {
    dataSize_ = 0;
    for (const auto& field : *fieldDescs_)
        if (field->InRecord()) Place(*field, 0, dataSize_);
    int32_t flag = dataSize_;
    for (const auto& field : *fieldDescs_) {
        field->NullOffset = flag;
        flag += rules_.NullFlagSize;
    }
    // With one-byte flags, 8 data bytes and 3 fields put the flags at 8, 9 and 10, and the end at
    // 11 rounds up to 12.
    recordSize_ = (flag + 1) & ~1;
}

void TRecordFormat::LayOutCalculated() {
    calcDataSize_ = 0;
    int32_t count = 0;
    for (const auto& field : *fieldDescs_) {
        if (field->FieldDescKind != fdkCalculated) continue;
        Place(*field, recordSize_, calcDataSize_);
        field->ActualFieldNo = ++count;
    }
    // Needs a second pass, since the flags stand behind all calculated slots. It replaces the
    // offset from InitRecordSize: with recordSize_ 12, 6 slot bytes and one-byte flags, the second
    // field's flag is at 12 + 6 + 1 = 19.
    for (const auto& field : *fieldDescs_)
        if (field->FieldDescKind == fdkCalculated)
            field->NullOffset = recordSize_ + calcDataSize_ + (field->ActualFieldNo - 1) * rules_.NullFlagSize;
    calcRecordSize_ = (calcDataSize_ + count * rules_.NullFlagSize + 1) & ~1;
}

bool TRecordFormat::GetNull(const TFieldDesc& field, uint8_t* record) {
    if (field.HasParent()) return GetChildFieldIsNull(field, record);
    if (!field.IsNullIn(record)) return false;
    if (!field.IsBlob) return true;
    // A blob can have content while the flag still says null. The content wins and the flag is
    // corrected, so this query may write to the record.
    auto* blob = static_cast<TBlob*>(SlotObject(field.Value(record)));
    if (!blob || blob->GetSize() == 0) return true;
    SetNull(field, record, false);
    return false;
}

void TRecordFormat::SetNull(const TFieldDesc& field, uint8_t* record, bool isNull) {
    if (field.HasParent()) {
        // For an attribute, false does nothing: it ceases to be null when a value is put.
        if (isNull) PutChildField(field, record, nullptr, 0);
        return;
    }
    field.SetNullIn(record, isNull);
    // Without the Clear, GetNull would find the old content and make the field non-null again.
    if (isNull && field.IsBlob)
        if (auto* blob = static_cast<TBlob*>(SlotObject(field.Value(record)))) blob->Clear();
}

}  // namespace lumaris
