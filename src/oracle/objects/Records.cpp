#include "oracle/objects/Records.h"

namespace lumaris {

namespace {

// Dates and numbers stand in these records as they do in any cache.
struct TObjectRules final : TTypeRules {
    bool IsObjectDataType(uint16_t dataType) const override { return IsStructuredType(dataType); }
};
const TTypeRules& ObjectRules() {
    static const TObjectRules rules;
    return rules;
}

// The field that holds a structured value, with those of its attributes.
TFieldDesc& AddObjectField(TData& data, const std::string& name, uint16_t dataType, const TRef<TObjectType>& type) {
    TFieldDesc& field = data.FieldDescs().Add(data.CreateFieldDesc());
    field.Name = field.ActualName = name;
    field.SetDataType(dataType);
    field.Size = sizeof(void*);
    field.ObjectType = type;
    field.FieldNo = int32_t(data.FieldDescs().size());
    if (type && (dataType == fdtObject || dataType == fdtReference)) data.InitObjectFields(*type, &field);
    return field;
}

}  // namespace

// ---------------------------------------------------------------- collections

TTableData::TTableData() : TMemData(ObjectRules()) { SetEmptyStrToNull = true; }

void TTableData::InternalOpen(bool reopen) {
    fetched_ = nextIndex_ = 0;
    eof_ = false;  // until somebody has looked
    if (!reopen) InitFields();
}

void TTableData::InternalInitFieldDescs() {
    if (!table_) return;
    table_->CheckType();
    const TOraAttribute& element = table_->OraType()->Attribute(0);
    if (IsStructuredType(element.DataType)) {
        AddObjectField(*this, element.Name, element.DataType, element.ObjectType);
        return;
    }
    TFieldDesc& field = FieldDescs().Add(CreateFieldDesc());
    field.Name = field.ActualName = element.Name;
    field.SetDataType(element.DataType);
    field.SetSubDataType(element.SubDataType);
    field.Length = element.Length;
    field.Size = TypeRules().GetBufferSize(element.DataType, element.Length);
    field.FieldNo = 1;
}

void TTableData::InitRecordSize() {
    TMemData::InitRecordSize();
    indexPosition_ = recordSize_;
    recordSize_ += int32_t(sizeof(int32_t));
}

void TTableData::ReadElement(uint8_t* record, int32_t index) {
    const TFieldDesc& field = FieldDescs()[0];
    SetIndexOf(record, index);
    field.SetNullIn(record, table_->GetItemIsNull(index));
    if (field.IsSharedObject) {
        TOraObject& value =
            field.DataType == fdtReference ? table_->GetItemAsRef(index) : table_->GetItemAsObject(index);
        SetSlotObject(field.Value(record), TRef<TSharedObject>(&value));
    } else if (!field.IsNullIn(record)) {
        PutFieldAsVariant(field, record, table_->Item(index).AsVariant());
    }
}

bool TTableData::FetchBlock(bool fetchBack) {
    if (fetchBack || !table_ || table_->GetIsNull()) return false;
    const int32_t end = table_->End();
    while (nextIndex_ < end && !table_->GetItemExists(nextIndex_)) ++nextIndex_;  // deleted before
    if (nextIndex_ >= end) return false;
    TBlock* block = BlockMan().AllocBlock(1);
    uint8_t* record = BlockMan().Record(block, 0);
    try {
        InitRecord(record);
        ReadElement(record, nextIndex_);
    } catch (...) {
        FreeBlockValues(block);
        BlockMan().FreeBlock(block);
        throw;
    }
    ++fetched_, ++nextIndex_;
    LinkBlock(block, 1);
    return true;
}

void TTableData::PutRecord(const uint8_t* record) {
    TMemData::PutRecord(record);
    const TFieldDesc& field = FieldDescs()[0];
    const int32_t index = IndexOf(record);
    if (field.IsSharedObject) {
        if (auto* value = static_cast<TOraObject*>(SlotObject(field.Value(record))))
            table_->ExchangeItem(index, *value);
        return field.SetNullIn(CurrentRecord(), table_->GetItemIsNull(index));
    }
    if (field.IsNullIn(record)) return table_->SetItemIsNull(index, true);
    TVariant value = GetFieldAsVariant(field, const_cast<uint8_t*>(record));
    switch (field.DataType) {
        case fdtString:
        case fdtWideString: return table_->SetItemAsString(index, value.AsText());
        case fdtInt32:
        case fdtInt64: return table_->SetItemAsLargeInt(index, value.AsInt64());
        case fdtFloat: {
            // A NUMBER may have more digits than its record: one that wasn't changed keeps them.
            const TOraPlace element = table_->Item(index);
            if (element.IsNull || element.AsFloat() != value.AsDouble())
                table_->SetItemAsFloat(index, value.AsDouble());
            return;
        }
        case fdtDateTime: return table_->SetItemAsDateTime(index, *value.Get<TDateTime>());
        default: throw EAssertionFailed("Unknown data type");
    }
}

void TTableData::DoInsertRecord(uint8_t* record) {
    while (FetchBlock(false)) {}  // new ones come behind those that are there
    const int32_t index = nextIndex_;
    const TFieldDesc& field = FieldDescs()[0];
    if (table_->GetIsNull()) table_->SetIsNull(false);
    if (field.IsSharedObject) table_->GetItemAsObject(index);
    else table_->SetSize(index + 1);
    ++fetched_, ++nextIndex_;
    if (field.IsSharedObject && !SlotObject(field.Value(record))) ReadElement(record, index);
    SetIndexOf(record, index);
}

void TTableData::DoDeleteRecord(uint8_t* record) {
    auto* table = dynamic_cast<TOraNestTable*>(table_.Get());
    if (!table) throw EError("Elements of a VARRAY can't be deleted");
    const int32_t index = IndexOf(record);
    table->DeleteItem(index);
    --fetched_;
    if (!IsDirect(*table_->SvcCtx())) return;
    --nextIndex_;
    // Those behind it have moved up.
    for (TItem* item = GetFirstItem(); item; item = BlockMan().Next(item))
        if (const int32_t other = IndexOf(item->Record()); other > index) SetIndexOf(item->Record(), other - 1);
}

void TTableData::CreateComplexField(uint8_t* record, const TFieldDesc& field) {
    if (!IsStructuredType(field.DataType)) return TMemData::CreateComplexField(record, field);
    auto value =
        NewOraObject(field.DataType, table_->SvcCtx(), TRef<TOraType>(static_cast<TOraType*>(field.ObjectType.Get())));
    Store<TSharedObject*>(field.Value(record), value.Detach());
}

void TTableData::CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc& field) {
    if (!IsStructuredType(field.DataType)) return TMemData::CopyComplexField(source, dest, field);
    auto* from = static_cast<TOraObject*>(SlotObject(field.Value(source)));
    auto* to = static_cast<TOraObject*>(SlotObject(field.Value(dest)));
    if (from && to) to->Assign(*from);
}

void TTableData::SetNull(const TFieldDesc& field, uint8_t* record, bool isNull) {
    TMemData::SetNull(field, record, isNull);
    if (!isNull || field.HasParent() || !field.IsSharedObject) return;
    if (auto* value = static_cast<TOraObject*>(SlotObject(field.Value(record)))) value->SetIsNull(true);
}

// ---------------------------------------------------------------- REFs

TRefData::TRefData() : TMemData(ObjectRules()) { SetEmptyStrToNull = true; }

void TRefData::InternalPrepare() {
    if (!ref_) throw EError("Reference is not defined");
    TMemData::InternalPrepare();
}

void TRefData::InternalOpen(bool reopen) {
    eof_ = false;
    if (!reopen) InitFields();
}

void TRefData::InternalInitFieldDescs() {
    ref_->CheckType();
    AddObjectField(*this, "REF", fdtReference, ref_->ObjectType());
}

bool TRefData::FetchBlock(bool fetchBack) {
    if (fetchBack || GetFirstItem() || ref_->GetIsNull()) return false;
    TBlock* block = BlockMan().AllocBlock(1);
    uint8_t* record = BlockMan().Record(block, 0);
    InitRecord(record);
    SetSlotObject(FieldDescs()[0].Value(record), TRef<TSharedObject>(ref_));
    FieldDescs()[0].SetNullIn(record, false);
    LinkBlock(block, 1);
    return true;
}

void TRefData::DoUpdateRecord(uint8_t*) {
    ref_->MarkUpdate();
    ref_->Flush();
}

void TRefData::CreateComplexField(uint8_t* record, const TFieldDesc& field) {
    Store<TSharedObject*>(field.Value(record), TRef<TSharedObject>(ref_).Detach());
}

}  // namespace lumaris
