// What record slots hold by address: heap text, large values, variants. A slot owns one
// reference.
#include <algorithm>

#include "memdata/RecordFormat.h"

namespace lumaris {
namespace {

TBlob* SlotBlob(const TFieldDesc& field, const uint8_t* record) {
    return static_cast<TBlob*>(SlotObject(field.Value(record)));
}

// Bytes in the heap for a value of `length`: text gets a zero character on top, other bytes do
// not. A length of 5 takes 6 bytes as text, 12 as wide text and 5 as plain bytes.
size_t HeapSize(const TFieldDesc& field, uint16_t length) {
    if (field.DataType == fdtExtString) return size_t(length) + 1;
    if (field.DataType == fdtExtWideString) return size_t(length) * 2 + 2;
    return length;
}

}  // namespace

// Runs `step` on the fields whose slot in the record holds an address. Creating, sharing, copying
// and freeing a whole record go through here, so that they agree on which slots own a reference.
template <class TStep>
void TRecordFormat::ForComplexFields(bool withBlobs, TStep step) const {
    if (!hasComplexFields_) return;
    for (const auto& field : *fieldDescs_)
        if (field->IsByRef && field->InRecord() && (withBlobs || !field->IsBlob)) step(*field);
}

void TRecordFormat::InitRecord(uint8_t* record) {
    // Zeroed slots hold null addresses, which CreateMissingBlobs and GetBlob take for values still
    // to be made. What the slots held before is not released, so a record in use must be freed
    // first.
    if (hasComplexFields_) std::memset(record, 0, size_t(recordSize_));
    for (const auto& field : *fieldDescs_)
        if (field->InRecord()) SetNull(*field, record, true);
}

void TRecordFormat::CreateComplexFields(uint8_t* record, bool withBlobs) {
    ForComplexFields(withBlobs, [&](const TFieldDesc& field) { CreateComplexField(record, field); });
}

void TRecordFormat::CreateMissingBlobs(uint8_t* record) {
    if (!hasBlobFields_) return;
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob && !SlotBlob(field, record)) CreateComplexField(record, field);
    });
}

// Overwrites the slot without releasing what it holds, so it may only run on a slot that owns
// nothing. Heap text starts as a null address; blobs and variants get an object at once.
void TRecordFormat::CreateComplexField(uint8_t* record, const TFieldDesc& field) {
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
            // Detach hands the one reference to the slot. Until then the local `blob` owns the
            // object, so the throw above frees it.
            Store<TSharedObject*>(field.Value(record), blob.Detach());
            break;
        }
        case fdtVariant: Store<TSharedObject*>(field.Value(record), MakeRef<TVariantObject>().Detach()); break;
        default: break;
    }
}

void TRecordFormat::AddRefComplexFields(uint8_t* record, bool createMissing) {
    ForComplexFields(true, [&](const TFieldDesc& field) {
        // After a record's bytes were copied, both records hold the same addresses, and this gives
        // the copy references of its own. Missing text stays null even with createMissing.
        if (IsHeapDataType(field.DataType)) stringHeap_->AddRefStr(field.HeapValue(record));
        else if (TSharedObject* object = SlotObject(field.Value(record))) object->AddRef();
        else if (createMissing) CreateComplexField(record, field);
    });
}

void TRecordFormat::FreeComplexFields(uint8_t* record, bool withBlobs) {
    ForComplexFields(withBlobs, [&](const TFieldDesc& field) { FreeComplexField(record, field); });
}

void TRecordFormat::FreeComplexField(uint8_t* record, const TFieldDesc& field) {
    if (!IsHeapDataType(field.DataType)) {
        ReleaseSlotObject(field.Value(record));
    } else {
        // A cleared heap has taken its buffers back already.
        if (!stringHeap_->Empty()) stringHeap_->DisposeBuf(field.HeapValue(record));
        // With a null address in the slot, freeing the record again does not dispose of the text
        // twice.
        Store<const char*>(field.Value(record), nullptr);
    }
}

void TRecordFormat::CopyComplexFields(const uint8_t* source, uint8_t* dest, bool withBlobs) {
    ForComplexFields(withBlobs, [&](const TFieldDesc& field) { CopyComplexField(source, dest, field); });
}

// Text gets a buffer of its own, so later changes to one record do not reach the other. The
// address that `dest` held is overwritten, not disposed of. For a variant both slots must already
// hold an object.
void TRecordFormat::CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc& field) {
    if (IsHeapDataType(field.DataType)) {
        const char* text = field.HeapValue(source);
        const uint16_t length = text ? field.ValueLen(source) : 0;
        // NewBuf may throw, so it comes before any write to `dest`. For byte values of length 0 it
        // returns nullptr, and the copy then has a null slot.
        char* copy = text ? stringHeap_->NewBuf(HeapSize(field, length)) : nullptr;
        if (copy) std::memcpy(copy, text, HeapSize(field, length));
        field.SetValueLen(dest, length);
        Store<const char*>(field.Value(dest), copy);
    } else if (field.DataType == fdtVariant) {
        static_cast<TVariantObject*>(SlotObject(field.Value(dest)))->Value =
            static_cast<TVariantObject*>(SlotObject(field.Value(source)))->Value;
    }
}

void TRecordFormat::CommitBlobs(uint8_t* record) {
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob)
            if (TBlob* blob = SlotBlob(field, record)) blob->Commit();
    });
}

void TRecordFormat::CancelBlobs(uint8_t* record) {
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob)
            if (TBlob* blob = SlotBlob(field, record)) blob->Cancel();
    });
}

TSharedObject* TRecordFormat::GetFieldObject(const TFieldDesc& field, uint8_t* record) {
    if (!field.HasParent()) return SlotObject(field.Value(record));
    const TValueRef value = GetChildField(field, record);
    return value.Data ? SlotObject(value.Data) : nullptr;
}

TBlob& TRecordFormat::GetBlob(const TFieldDesc& field, uint8_t* record) {
    if (!field.IsBlob) throw EError("Field is not BLOB");
    // A blob with its own slot is made on first access. A child one is not, so for it a missing
    // object ends in the throw below.
    if (!field.HasParent() && !SlotObject(field.Value(record))) CreateComplexField(record, field);
    TSharedObject* object = GetFieldObject(field, record);
    if (!object)
        throw EAssertionFailed(Format("Object for field %s (%d) = nil (MemData)", field.Name, field.FieldNo - 1));
    return static_cast<TBlob&>(*object);
}

void TRecordFormat::SetBlob(const TFieldDesc& field, uint8_t* record, TRef<TBlob> blob) {
    if (!field.IsBlob) throw EError("Field is not BLOB");
    SetSlotObject(field.Value(record), std::move(blob));
}

}  // namespace lumaris
