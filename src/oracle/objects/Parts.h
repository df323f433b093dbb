// The parts of a structured value that are values themselves.
#pragma once

#include <vector>

#include "oracle/File.h"
#include "oracle/objects/Place.h"

namespace lumaris {

class TOraObject;

// Names a part: the index of an attribute or element, from 0.
inline int32_t PartIndex(const TAttributeStep& step) {
    return step.Index >= 0 ? step.Index : step.Attribute->AttributeNo - 1;
}

// The LOB of an attribute or element. It knows whether its contents come from there.
class TPartLob final : public TOraLob {
public:
    using TOraLob::TOraLob;

    void ReadLob() override {
        TOraLob::ReadLob();
        read_ = GetData();
    }
    bool IsSetHere() const { return HasContents() && GetData() != read_; }

private:
    TRef<TQVBlobData> read_ = GetData();  // shared: whoever writes gets other data
};

// The values for the parts of an object or collection, each made when somebody asks for it and the
// same one from then on. Objects look into the one around them. LOBs, files and documents have
// contents of their own, which are sent before a run and wait until then.
class TOraParts {
public:
    explicit TOraParts(const TOraObject& owner);
    ~TOraParts();

    // EConvertError "Cannot convert type to Object" for plain values.
    TSharedObject& Get(int32_t index);
    void Put(int32_t index, TOraObject& object);  // which loses what it was
    TSharedObject* Find(int32_t index) const;     // null: nobody has asked for it
    bool IsEmpty() const { return entries_.empty(); }

    void Free() noexcept;
    void Free(int32_t index, bool closeGap) noexcept;  // others move up to the gap
    void FreeFrom(int32_t index) noexcept;

    // Contents that were set here make all around them not null.
    bool HaveContents() const;
    bool HasContents(int32_t index) const;
    int32_t EndOfContents(int32_t from) const;  // one behind the last of them from the index on, or the index
    void Clear();                               // they become NULL, with the value around them
    void Clear(int32_t index);
    // Fetches LOBs, files and documents of the instance, however deep they stand.
    void Load();
    // What was set there. A locator of another session is of no use here, so that what was loaded
    // there counts as set.
    void Copy(const TOraParts& source);
    void Send();      // into the instance
    void ReadBack();  // what a run has brought

private:
    struct TPart {  // one of them
        TRef<TOraObject> Object;
        TRef<TPartLob> Lob;
        TRef<TOraFile> File;

        TSharedObject* Value() const;
    };
    TPart New(int32_t index) const;
    bool IsSetHere(int32_t index, TOraFile& file) const;
    bool HasContents(int32_t index, const TPart& part) const;

    struct TEntry {
        int32_t Index;
        TPart Part;
    };
    using TEntries = std::vector<TEntry>;
    TEntries::iterator Position(int32_t index) const;  // of the first that isn't before the index
    const TPart* FindPart(int32_t index) const;
    void Release(TEntry& entry) noexcept;

    const TOraObject& owner_;
    mutable TEntries entries_;  // by index
};

}  // namespace lumaris
