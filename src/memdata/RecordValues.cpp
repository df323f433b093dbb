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
    if (IsAttached()) return;
    ForComplexFields(withBlobs, [&](const TFieldDesc& field) { CreateComplexField(record, field); });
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
    if (IsAttached()) return;
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (IsHeapDataType(field.DataType)) stringHeap_->AddRefStr(field.HeapValue(record));
        else if (TSharedObject* object = SlotObject(field.Value(record))) object->AddRef();
        else if (createMissing) CreateComplexField(record, field);
    });
}

void TData::FreeComplexFields(uint8_t* record, bool withBlobs) {
    if (IsAttached()) return;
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
    TRecordBuffer current(*this);
    GetRecord(current);
    CreateComplexFields(current, false);
    CopyComplexFields(source, current, false);
    PutRecord(current);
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
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob)
            if (TBlob* blob = SlotBlob(field, record)) blob->Commit();
    });
    FreeComplexFields(old, false);
}

void TData::CancelRecord(uint8_t* record) {
    ForComplexFields(true, [&](const TFieldDesc& field) {
        if (field.IsBlob)
            if (TBlob* blob = SlotBlob(field, record)) blob->Cancel();
    });
    FreeComplexFields(record, false);
}

TSharedObject* TData::GetFieldObject(const TFieldDesc& field, uint8_t* record) {
    if (!field.HasParent()) return SlotObject(field.Value(record));
    const TValueRef value = GetChildField(field, record);
    return value.Data ? SlotObject(value.Data) : nullptr;
}

TBlob& TData::GetBlob(const TFieldDesc& field, uint8_t* record) {
    if (!field.IsBlob) throw EError("Field is not BLOB");
    TSharedObject* object = GetFieldObject(field, record);
    if (!object)
        throw EAssertionFailed(Format("Object for field %s (%d) = nil (MemData)", field.Name, field.FieldNo - 1));
    return static_cast<TBlob&>(*object);
}

void TData::SetBlob(const TFieldDesc& field, uint8_t* record, TRef<TBlob> blob) {
    if (!field.IsBlob) throw EError("Field is not BLOB");
    SetSlotObject(field.Value(record), std::move(blob));
}

namespace {

// Where the character begins that this position of a UTF-8 text is in.
size_t CharStart(std::string_view text, uint64_t position) {
    if (position >= text.size()) return text.size();
    while (position > 0 && (text[position] & 0xC0) == 0x80) --position;
    return size_t(position);
}
// The same for a position in bytes of UTF-16; the result counts units.
size_t CharStart(std::u16string_view text, uint64_t position) {
    size_t unit = size_t(std::min<uint64_t>(position / 2, text.size()));
    if (unit > 0 && unit < text.size() && text[unit] >= 0xDC00 && text[unit] <= 0xDFFF) --unit;
    return unit;
}

}  // namespace

uint64_t TData::ReadBlob(TBlob& blob, uint64_t position, std::span<uint8_t> dest, bool fromRollback, bool asUnicode) {
    const TOldContents old(blob, fromRollback);
    if (asUnicode == blob.IsUnicode()) return blob.Read(position, dest);
    if (asUnicode) {
        const std::u16string_view text = blob.Utf16();
        const size_t start = CharStart(text, position), room = start + dest.size() / 2;
        const size_t size = (room >= text.size() ? text.size() : CharStart(text, room * 2)) - start;
        std::memcpy(dest.data(), text.data() + start, size * 2);
        return size * 2;
    }
    const std::string_view text = blob.Utf8();
    const std::string_view part = CutUtf8(text.substr(CharStart(text, position)), dest.size());
    std::memcpy(dest.data(), part.data(), part.size());
    return part.size();
}

namespace {

// Overwrites `part` from the character at `position` on, as Write does with bytes.
template <class TChar>
std::basic_string<TChar> Overwritten(std::basic_string_view<TChar> text, uint64_t position,
                                     std::basic_string_view<TChar> part) {
    std::basic_string<TChar> result(text);
    return result.replace(CharStart(text, position), part.size(), part);
}

}  // namespace

void TData::WriteBlob(TBlob& blob, uint64_t position, TByteView bytes, bool asUnicode) {
    blob.EnableRollback();
    if (asUnicode == blob.IsUnicode()) {
        blob.Write(position, bytes);
    } else if (asUnicode) {
        std::u16string part(bytes.size() / 2, u'\0');
        std::memcpy(part.data(), bytes.data(), part.size() * 2);
        if (position >= blob.GetSizeUni()) blob.Write(blob.GetSize(), AsBytes(Utf16ToUtf8(part)));
        else blob.SetAsWideString(Overwritten<char16_t>(blob.Utf16(), position, part));
    } else if (position >= blob.GetSizeAnsi()) {
        const std::u16string part = Utf8ToUtf16(AsText(bytes));
        blob.Write(blob.GetSize(), {reinterpret_cast<const uint8_t*>(part.data()), part.size() * 2});
    } else {
        blob.SetAsString(Overwritten<char>(blob.Utf8(), position, AsText(bytes)));
    }
}

namespace {

// A size in the caller's form as one in the blob's own.
uint64_t OwnSize(TBlob& blob, uint64_t size, bool asUnicode) {
    if (asUnicode == blob.IsUnicode()) return size;
    if (asUnicode) {
        const std::u16string_view text = blob.Utf16();
        return Utf16ToUtf8(text.substr(0, CharStart(text, size))).size();
    }
    const std::string_view text = blob.Utf8();
    return Utf8ToUtf16(text.substr(0, CharStart(text, size))).size() * 2;
}

}  // namespace

uint64_t TData::TruncateBlob(TBlob& blob, uint64_t size, bool asUnicode) {
    blob.EnableRollback();
    size = OwnSize(blob, size, asUnicode);
    blob.Truncate(size);
    return size;
}

uint64_t TData::GetBlobSize(TBlob& blob, bool fromRollback, bool asUnicode) {
    const TOldContents old(blob, fromRollback);
    if (asUnicode == blob.IsUnicode()) return blob.GetSize();
    return asUnicode ? blob.GetSizeUni() : blob.GetSizeAnsi();
}

void TData::SetBlobSize(TBlob& blob, uint64_t size, bool asUnicode) {
    const uint64_t current = GetBlobSize(blob, false, asUnicode);
    if (asUnicode == blob.IsUnicode() || size <= current) blob.SetSize(OwnSize(blob, size, asUnicode));
    else blob.SetSize(blob.GetSize() + (asUnicode ? (size - current) / 2 : (size - current) * 2));
}

uint64_t TData::ReadBlob(const TFieldDesc& field, uint8_t* record, uint64_t position, std::span<uint8_t> dest,
                         bool fromRollback, bool asUnicode) {
    return ReadBlob(GetBlob(field, record), position, dest, fromRollback, asUnicode);
}

void TData::WriteBlob(const TFieldDesc& field, uint8_t* record, uint64_t position, TByteView bytes, bool asUnicode) {
    WriteBlob(GetBlob(field, record), position, bytes, asUnicode);
    SetNull(field, record, false);
}

uint64_t TData::TruncateBlob(const TFieldDesc& field, uint8_t* record, uint64_t size, bool asUnicode) {
    const uint64_t used = TruncateBlob(GetBlob(field, record), size, asUnicode);
    if (used == 0) SetNull(field, record, true);
    return used;
}

void TData::SetBlobSize(const TFieldDesc& field, uint8_t* record, uint64_t size, bool asUnicode) {
    SetNull(field, record, false);
    SetBlobSize(GetBlob(field, record), size, asUnicode);
}

uint64_t TData::GetBlobSize(const TFieldDesc& field, uint8_t* record, bool fromRollback, bool asUnicode) {
    return GetNull(field, record) ? 0 : GetBlobSize(GetBlob(field, record), fromRollback, asUnicode);
}

}  // namespace lumaris
