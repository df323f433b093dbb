// What record slots hold by address: heap text, large values, variants. A slot owns one
// reference.
#include <algorithm>

#include "memdata/Data.h"

namespace lumaris {
namespace {

TBlob* SlotBlob(const TFieldDesc& field, const uint8_t* record) {
    return static_cast<TBlob*>(SlotObject(field.Value(record)));
}

size_t HeapSize(const TFieldDesc& field, uint16_t length) {
    if (field.DataType == fdtExtString) return size_t(length) + 1;
    if (field.DataType == fdtExtWideString) return size_t(length) * 2 + 2;
    return length;
}

}  // namespace

template <class TStep>
void TData::ForComplexFields(bool withBlobs, TStep step) const {
    if (!hasComplexFields_) return;
    for (const auto& field : *fieldDescs_)
        if (field->IsByRef && field->InRecord() && (withBlobs || !field->IsBlob)) step(*field);
}

void TData::InitRecord(uint8_t* record) {
    if (hasComplexFields_) std::memset(record, 0, size_t(recordSize_));
    for (const auto& field : *fieldDescs_)
        if (field->InRecord()) SetNull(*field, record, true);
}

void TData::CreateComplexFields(uint8_t* record, bool withBlobs) {
    ForComplexFields(withBlobs, [&](const TFieldDesc& field) { CreateComplexField(record, field); });
}

void TData::CreateMissingBlobs(uint8_t* record) {
    if (!hasBlobFields_) return;
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob && !SlotBlob(field, record)) CreateComplexField(record, field);
    });
}

void TData::CreateComplexField(uint8_t* record, const TFieldDesc& field) {
    switch (field.DataType) {
        case fdtExtString:
        case fdtExtWideString:
        case fdtExtVarBytes: Store<const char*>(field.Value(record), nullptr); break;
        case fdtBlob:
        case fdtMemo:
        case fdtWideMemo: {
            auto blob = MakeRef<TBlob>(field.DataType == fdtWideMemo);
            blob->EnableRollback();
            if (!field.IsBlob) throw EError("Field is not BLOB");
            Store<TSharedObject*>(field.Value(record), blob.Detach());
            break;
        }
        case fdtVariant: Store<TSharedObject*>(field.Value(record), MakeRef<TVariantObject>().Detach()); break;
        default: break;
    }
}

void TData::AddRefComplexFields(uint8_t* record, bool createMissing) {
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (IsHeapDataType(field.DataType)) stringHeap_->AddRefStr(field.HeapValue(record));
        else if (TSharedObject* object = SlotObject(field.Value(record))) object->AddRef();
        else if (createMissing) CreateComplexField(record, field);
    });
}

void TData::FreeComplexFields(uint8_t* record, bool withBlobs) {
    ForComplexFields(withBlobs, [&](const TFieldDesc& field) { FreeComplexField(record, field); });
}

void TData::FreeComplexField(uint8_t* record, const TFieldDesc& field) {
    if (!IsHeapDataType(field.DataType)) {
        ReleaseSlotObject(field.Value(record));
    } else {
        // A cleared heap has taken its buffers back already.
        if (!stringHeap_->Empty()) stringHeap_->DisposeBuf(field.HeapValue(record));
        Store<const char*>(field.Value(record), nullptr);
    }
}

void TData::CopyComplexFields(const uint8_t* source, uint8_t* dest, bool withBlobs) {
    ForComplexFields(withBlobs, [&](const TFieldDesc& field) { CopyComplexField(source, dest, field); });
}

void TData::CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc& field) {
    if (IsHeapDataType(field.DataType)) {
        const char* text = field.HeapValue(source);
        const uint16_t length = text ? field.ValueLen(source) : 0;
        char* copy = text ? stringHeap_->NewBuf(HeapSize(field, length)) : nullptr;
        if (copy) std::memcpy(copy, text, HeapSize(field, length));
        field.SetValueLen(dest, length);
        Store<const char*>(field.Value(dest), copy);
    } else if (field.DataType == fdtVariant) {
        static_cast<TVariantObject*>(SlotObject(field.Value(dest)))->Value =
            static_cast<TVariantObject*>(SlotObject(field.Value(source)))->Value;
    }
}

void TData::CopyRecordValues(const uint8_t* source) {
    PrepareRecordCopy(source);
    TRecordBuffer old(*this);
    GetRecord(old);
    TRecordBuffer copy(old);
    CreateComplexFields(copy, false);
    try {
        CopyComplexFields(source, copy, false);
        PutRecord(copy);
    } catch (...) {
        FreeComplexFields(copy, false);
        throw;
    }
    FreeComplexFields(old, false);
}

void TData::PostRecord(uint8_t* record) {
    struct TMode {  // filters judge by the old contents of blobs meanwhile
        explicit TMode(bool& flag) : flag_(flag) { flag_ = true; }
        ~TMode() { flag_ = false; }
        bool& flag_;
    } mode(oldValuesMode_);

    TRecordBuffer old(*this);
    GetRecord(old);
    UpdateRecord(record);
    CommitBlobs(record);
    FreeComplexFields(old, false);
}

void TData::CommitBlobs(uint8_t* record) {
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob)
            if (TBlob* blob = SlotBlob(field, record)) blob->Commit();
    });
}

void TData::CancelBlobs(uint8_t* record) {
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob)
            if (TBlob* blob = SlotBlob(field, record)) blob->Cancel();
    });
}

void TData::CancelRecord(uint8_t* record) {
    CancelBlobs(record);
    FreeComplexFields(record, false);
}

TSharedObject* TData::GetFieldObject(const TFieldDesc& field, uint8_t* record) {
    if (!field.HasParent()) return SlotObject(field.Value(record));
    const TValueRef value = GetChildField(field, record);
    return value.Data ? SlotObject(value.Data) : nullptr;
}

TBlob& TData::GetBlob(const TFieldDesc& field, uint8_t* record) {
    if (!field.IsBlob) throw EError("Field is not BLOB");
    if (!field.HasParent() && !SlotObject(field.Value(record))) CreateComplexField(record, field);
    TSharedObject* object = GetFieldObject(field, record);
    if (!object)
        throw EAssertionFailed(Format("Object for field %s (%d) = nil (MemData)", field.Name, field.FieldNo - 1));
    return static_cast<TBlob&>(*object);
}

void TData::SetBlob(const TFieldDesc& field, uint8_t* record, TRef<TBlob> blob) {
    if (!field.IsBlob) throw EError("Field is not BLOB");
    SetSlotObject(field.Value(record), std::move(blob));
}

}  // namespace lumaris
