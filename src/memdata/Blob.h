// Large values: the contents of BLOB, CLOB and LONG columns in memory.
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>

#include "base/SharedObject.h"
#include "base/Text.h"

namespace lumaris {

// The bytes of a large value. They stand in one piece of memory that grows in place
// (the system moves its pages, not its bytes), so readers need no copy. Blobs share
// one TQVBlobData until one of them writes. Their form belongs to them, so that old
// contents stay readable when new ones have another.
class TQVBlobData final : public TSharedObject {
public:
    explicit TQVBlobData(bool isUnicode = false) : isUnicode_(isUnicode) {}
    TQVBlobData(const TQVBlobData& other);  // a copy with one reference

    uint64_t Size() const { return size_; }
    TByteView Bytes() const { return {data_, size_}; }
    // No value at all, in contrast to an empty one.
    bool IsNull() const { return isNull_ && size_ == 0; }

    bool IsUnicode() const { return isUnicode_; }                  // UTF-16 text
    void SetIsUnicode(bool isUnicode) { isUnicode_ = isUnicode; }  // converts nothing

    void Write(uint64_t position, TByteView bytes);  // behind the end: appends
    void SetSize(uint64_t size);                     // new bytes are 0
    void Clear() {
        SetSize(0);
        isNull_ = true;
    }

    // Room for at least `count` bytes behind the end, to be filled by the caller, who
    // then says with Append how many there are. The next change ends the span.
    std::span<uint8_t> Reserve(size_t count);
    void Append(size_t count);
    void GiveBackRoom();  // what no value needed

private:
    ~TQVBlobData() override;
    void Grow(uint64_t size);

    uint8_t* data_ = nullptr;
    uint64_t size_ = 0;
    uint64_t capacity_ = 0;
    bool isNull_ = true;
    bool isUnicode_;
};

// A large value as records and parameters hold it: bytes or UTF-8 text, or UTF-16 text
// when IsUnicode. With EnableRollback the first change keeps the old contents, until
// Commit drops them or Cancel brings them back.
//
// The server LOBs derive from it: CheckValue is called before every look at the
// contents, so that they can be loaded on first use.
class TBlob : public TSharedObject {
public:
    explicit TBlob(bool isUnicode = false);

    virtual TRef<TBlob> CreateClone() const { return MakeRef<TBlob>(IsUnicode()); }
    virtual void CheckValue() {}
    virtual void FreeLob() {}  // gives up the value on the server

    bool IsUnicode() const { return data_->IsUnicode(); }
    virtual void SetIsUnicode(bool isUnicode);  // converts the text that is there

    // Positions and sizes are bytes of the blob's own form.
    virtual uint64_t GetSize() { return data_->Size(); }
    virtual void SetSize(uint64_t size);  // takes no rollback copy
    virtual uint64_t GetSizeAnsi();       // of the contents as UTF-8,
    virtual uint64_t GetSizeUni();        //   and as UTF-16, whatever their form
    // Copies what fits from `position` on; returns the bytes copied.
    virtual uint64_t Read(uint64_t position, std::span<uint8_t> dest);
    virtual void Write(uint64_t position, TByteView bytes);  // behind the end: appends
    virtual void Clear();                                    // the value is null then
    virtual void Truncate(uint64_t size);

    bool IsNull() {
        CheckValue();
        return data_->IsNull();
    }
    bool IsEmpty() {
        CheckValue();
        return data_->Size() == 0;
    }

    // The whole contents where they stand, until the next change.
    TByteView Contents() {
        CheckValue();
        return data_->Bytes();
    }
    // As text of either form. The view lasts until the next change; a conversion is
    // done once and kept.
    std::string_view Utf8();
    std::u16string_view Utf16();

    std::string GetAsString() { return std::string(Utf8()); }
    std::u16string GetAsWideString() { return std::u16string(Utf16()); }
    TBytes GetAsBytes() {
        TByteView bytes = Contents();
        return {bytes.begin(), bytes.end()};
    }
    void SetAsString(std::string_view text);
    void SetAsWideString(std::u16string_view text);
    void SetAsBytes(TByteView bytes);
    void Assign(TBlob& source);  // form and contents

    void AddCR();     // for texts that leave as files: every line feed without a carriage return gets one
    void RemoveCR();  // and back

    void LoadFromStream(std::istream& stream);  // from its start, if it can go there
    void SaveToStream(std::ostream& stream);
    void LoadFromFile(const std::string& fileName);
    void SaveToFile(const std::string& fileName);

    // Bytes that arrive from the server: no rollback copy is taken. See TQVBlobData.
    std::span<uint8_t> Reserve(size_t count) { return OwnData().Reserve(count); }
    void Append(size_t count) { OwnData().Append(count); }
    void GiveBackRoom() { OwnData().GiveBackRoom(); }

    void EnableRollback() { cached_ = true; }
    bool HasRollback() const { return bool(rollback_); }
    virtual void SaveToRollback();  // EError "Blob must be in cached mode"
    virtual void Commit() { rollback_ = nullptr; }
    virtual void Cancel();
    // Shows the old contents, if there are any, until switched off again.
    void UseRollback(bool on);
    bool ShowsRollback() const { return bool(saved_); }

    // The contents, shared with other blobs or taken from one.
    const TRef<TQVBlobData>& GetData() const { return data_; }
    void SetData(TRef<TQVBlobData> data);
    // A blob that shares the contents, or the old ones when there are any.
    TRef<TBlob> Clone(bool fromRollback = false, bool shareData = true);

    // The start of a character whose rest comes with the next piece of a text, and the
    // position behind it. Any change forgets it. See BlobText.h.
    struct TSplitChar {
        TBytes Bytes;
        uint64_t End = 0;
    };
    TSplitChar SplitChar;

protected:
    TQVBlobData& OwnData();  // for a change: no longer shared with other blobs
    // The next change must leave the old contents behind.
    bool KeepsOld() const { return cached_ && !rollback_; }
    void KeepOld() {
        if (KeepsOld()) SaveToRollback();
    }

private:
    void Show(TRef<TQVBlobData> data);

    TRef<TQVBlobData> data_;
    TRef<TQVBlobData> rollback_;
    TRef<TQVBlobData> saved_;  // the current contents while the old ones are shown
    bool cached_ = false;

    // The contents in the other text form, until they change.
    bool converted_ = false;
    std::string utf8_;
    std::u16string utf16_;
};

// Shows the old contents of a blob, if wanted and there are any, while it lives.
class TOldContents {
public:
    TOldContents(TBlob& blob, bool wanted) : blob_(blob), on_(wanted && !blob.ShowsRollback()) {
        if (on_) blob_.UseRollback(true);
    }
    ~TOldContents() {
        if (on_) blob_.UseRollback(false);
    }
    TOldContents(const TOldContents&) = delete;
    TOldContents& operator=(const TOldContents&) = delete;

private:
    TBlob& blob_;
    bool on_;
};

}  // namespace lumaris
