#include "memdata/Blob.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <new>

#include "memdata/ValueHelpers.h"

namespace lumaris {

TQVBlobData::TQVBlobData(const TQVBlobData& other) : TSharedObject(), isUnicode_(other.isUnicode_) {
    Write(0, other.Bytes());
    isNull_ = other.isNull_;
}

TQVBlobData::~TQVBlobData() { std::free(data_); }

void TQVBlobData::Grow(uint64_t size) {
    if (size <= capacity_) return;
    const uint64_t capacity = std::max(size, capacity_ + capacity_ / 2);
    void* data = std::realloc(data_, capacity);
    if (!data) throw std::bad_alloc();
    data_ = static_cast<uint8_t*>(data);
    capacity_ = capacity;
}

void TQVBlobData::Write(uint64_t position, TByteView bytes) {
    position = std::min(position, size_);
    const uint64_t end = position + bytes.size();
    Grow(end);
    if (!bytes.empty()) std::memcpy(data_ + position, bytes.data(), bytes.size());
    size_ = std::max(size_, end);
    isNull_ = false;
}

void TQVBlobData::SetSize(uint64_t size) {
    if (size > size_) {
        Grow(size);
        std::memset(data_ + size_, 0, size - size_);
    } else if (size == 0) {
        std::free(std::exchange(data_, nullptr));
        capacity_ = 0;
    }
    size_ = size;
}

std::span<uint8_t> TQVBlobData::Reserve(size_t count) {
    Grow(size_ + count);
    return {data_ + size_, size_t(capacity_ - size_)};
}

void TQVBlobData::Append(size_t count) {
    if (count > capacity_ - size_) throw EAssertionFailed("Assertion failure (MemData)");
    size_ += count;
    isNull_ = false;
}

void TQVBlobData::GiveBackRoom() {
    if (size_ == capacity_) return;
    if (size_ == 0) return SetSize(0);
    if (void* data = std::realloc(data_, size_)) {
        data_ = static_cast<uint8_t*>(data);
        capacity_ = size_;
    }
}

TBlob::TBlob(bool isUnicode) : data_(MakeRef<TQVBlobData>(isUnicode)) {}

void TBlob::Show(TRef<TQVBlobData> data) {
    data_ = std::move(data);
    converted_ = false;
    SplitChar = {};
}

TQVBlobData& TBlob::OwnData() {
    if (data_->RefCount() > 1) data_ = MakeRef<TQVBlobData>(*data_);
    converted_ = false;
    SplitChar = {};
    return *data_;
}

void TBlob::SetSize(uint64_t size) {
    CheckValue();
    OwnData().SetSize(size);
}

uint64_t TBlob::Read(uint64_t position, std::span<uint8_t> dest) {
    const TByteView bytes = Contents();
    if (position >= bytes.size()) return 0;
    const uint64_t count = std::min<uint64_t>(dest.size(), bytes.size() - position);
    std::copy_n(bytes.data() + position, count, dest.data());
    return count;
}

void TBlob::Write(uint64_t position, TByteView bytes) {
    CheckValue();  // what is not overwritten stays
    KeepOld();
    OwnData().Write(position, bytes);
}

void TBlob::Clear() {
    if (!IsNull()) KeepOld();
    Show(MakeRef<TQVBlobData>(IsUnicode()));
}

void TBlob::Truncate(uint64_t size) {
    KeepOld();
    if (size < data_->Size()) OwnData().SetSize(size);
}

void TBlob::SetIsUnicode(bool isUnicode) {
    if (isUnicode == IsUnicode()) return;
    if (GetSize() == 0) return OwnData().SetIsUnicode(isUnicode);
    const std::string text = GetAsString();
    Clear();
    OwnData().SetIsUnicode(isUnicode);
    SetAsString(text);
}

std::string_view TBlob::Utf8() {
    const TByteView bytes = Contents();
    if (!IsUnicode()) return AsText(bytes);
    if (!converted_) utf8_ = Utf16ToUtf8(Utf16());
    converted_ = true;
    return utf8_;
}

std::u16string_view TBlob::Utf16() {
    const TByteView bytes = Contents();
    if (IsUnicode()) return {reinterpret_cast<const char16_t*>(bytes.data()), bytes.size() / 2};
    if (!converted_) utf16_ = Utf8ToUtf16(AsText(bytes));
    converted_ = true;
    return utf16_;
}

uint64_t TBlob::GetSizeAnsi() { return Utf8().size(); }
uint64_t TBlob::GetSizeUni() { return Utf16().size() * 2; }

void TBlob::SetAsBytes(TByteView bytes) {
    const TRef<TQVBlobData> old = data_;  // the bytes may be its own
    Clear();
    Write(0, bytes);
}

void TBlob::SetAsString(std::string_view text) {
    if (IsUnicode()) SetAsWideString(Utf8ToUtf16(text));
    else SetAsBytes(AsBytes(text));
}

void TBlob::SetAsWideString(std::u16string_view text) {
    if (IsUnicode()) SetAsBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size() * 2});
    else SetAsBytes(AsBytes(Utf16ToUtf8(text)));
}

void TBlob::Assign(TBlob& source) {
    if (&source == this) return;
    source.CheckValue();  // before the old contents go
    if (!source.IsNull()) KeepOld();
    Clear();
    OwnData().SetIsUnicode(source.IsUnicode());
    if (!source.IsNull()) Write(0, source.Contents());
}

void TBlob::AddCR() {
    if (IsNull()) return;
    if (IsUnicode()) SetAsWideString(ExpandLFToCRLF(Utf16()));
    else SetAsString(ExpandLFToCRLF(Utf8()));
}

void TBlob::RemoveCR() {
    if (IsNull()) return;
    if (IsUnicode()) SetAsWideString(RemoveCRFromCRLF(Utf16()));
    else SetAsString(RemoveCRFromCRLF(Utf8()));
}

void TBlob::LoadFromStream(std::istream& stream) {
    if (stream.tellg() > 0) stream.seekg(0);
    KeepOld();
    Clear();
    while (stream) {
        const std::span<uint8_t> room = Reserve(65536);
        stream.read(reinterpret_cast<char*>(room.data()), std::streamsize(room.size()));
        if (stream.gcount()) Append(size_t(stream.gcount()));
    }
}

void TBlob::SaveToStream(std::ostream& stream) {
    const TByteView bytes = Contents();
    stream.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

void TBlob::LoadFromFile(const std::string& fileName) {
    std::ifstream file(fileName, std::ios::binary);
    if (!file) throw EError(Format("Cannot open file \"%s\"", fileName));
    LoadFromStream(file);
    if (file.bad()) throw EError(Format("Cannot read file \"%s\"", fileName));
}

void TBlob::SaveToFile(const std::string& fileName) {
    CheckValue();  // before the old file goes
    std::ofstream file(fileName, std::ios::binary | std::ios::trunc);
    SaveToStream(file);
    file.close();
    if (!file) throw EError(Format("Cannot write file \"%s\"", fileName));
}

void TBlob::SaveToRollback() {
    if (!cached_) throw EError("Blob must be in cached mode");
    CheckValue();
    rollback_ = data_;  // the next change makes a copy
}

void TBlob::Cancel() {
    if (rollback_) Show(std::exchange(rollback_, nullptr));
}

void TBlob::UseRollback(bool on) {
    if (on && !saved_ && rollback_) {
        saved_ = data_;
        Show(rollback_);
    } else if (!on && saved_) {
        Show(std::exchange(saved_, nullptr));
    }
}

void TBlob::SetData(TRef<TQVBlobData> data) {
    if (data == data_) return;
    if (saved_ || !data) throw EAssertionFailed("Assertion failure (MemData)");
    Show(std::move(data));
}

TRef<TBlob> TBlob::Clone(bool fromRollback, bool shareData) {
    TRef<TBlob> clone = CreateClone();
    if (fromRollback && rollback_) clone->SetData(rollback_);
    else if (fromRollback || shareData) {
        CheckValue();
        clone->SetData(data_);
    }
    return clone;
}

}  // namespace lumaris
