// LOB values: BLOB, CLOB and NCLOB.
#pragma once

#include "memdata/Blob.h"
#include "oracle/Contexts.h"

namespace lumaris {

enum TLobType : uint8_t { ltBlob, ltClob, ltNClob, ltFile };

// A locator on the server, and its contents in memory. What is read comes with ReadLob, or
// on the first look at the contents when NeedRead was called. What is written stays in
// memory until WriteLob. Text is UTF-8, or UTF-16 when the blob is Unicode.
//
// A value that wasn't read before it lost its locator can't be looked at: "Lob is not
// allocated".
class TOraLob : public TBlob {
public:
    TOraLob(TSvcCtxRef svcCtx, TLobType type, bool isUnicode = false);  // only texts are Unicode

    // Goes over to another session, with its contents.
    void SetSvcCtx(const TSvcCtxRef& svcCtx);

    // The locator, allocated on first use, and the place where it stands, which a bind or
    // define fills.
    void* GetOCILobLocator() { return *GetOCILobLocatorPtr(); }
    void** GetOCILobLocatorPtr();
    // Takes over a locator allocated elsewhere, together with the value on the server.
    void AdoptLocator(void* locator);
    // Whether there is anything to write: the contents were read, or set.
    bool HasContents() const { return contents_ == InMemory; }

    // Allocates a locator descriptor for somebody who will hand it to AdoptLocator, or free it.
    static void* AllocLocator(const TOCISvcCtx& svcCtx, bool isFile = false);
    static void FreeLocator(const TOCISvcCtx& svcCtx, void* locator, bool isFile = false) noexcept;

    // An empty LOB on the server that goes with this object, for the contents that it has.
    void CreateTemporary();
    bool IsTemporary();      // on the server, whoever made it
    virtual void ReadLob();  // replaces the contents by those on the server
    void WriteLob();         // and the other way round; contents that weren't read are there already
    void NeedRead() {
        contents_ = ReadOnUse;
        isFresh_ = false;
    }

    // Off: the contents leave memory, and Read gets from the server the part that is asked for.
    // All else that needs the contents, a change too, reads them whole and switches it on again.
    // UTF-8 text is always read whole: only UTF-16 tells where a character stands. What is being
    // edited, or has no locator, stays in memory.
    void SetCached(bool on);
    bool IsCached() const { return contents_ != OnServer; }

    // Of the value on the server: bytes, or UTF-16 units of a text. Reads no contents.
    virtual uint64_t GetLength();

    TRef<TBlob> CreateClone() const override { return MakeRef<TOraLob>(svcCtx_, type_, IsUnicode()); }
    void CheckValue() override {
        if (contents_ != InMemory) ReadLob();
    }
    void FreeLob() override;  // the contents stay
    uint64_t GetSize() override;
    uint64_t Read(uint64_t position, std::span<uint8_t> dest) override;
    void Clear() override;
    void Truncate(uint64_t size) override;
    void Disconnect() override;

protected:
    ~TOraLob() override { TOraLob::FreeLob(); }

    void CheckLocator() const;
    bool IsInit();
    const TSvcCtxRef& SvcCtx() const { return svcCtx_; }
    bool HasLocator() const { return locator_; }

private:
    bool IsText() const { return type_ == ltClob || type_ == ltNClob; }
    uint8_t ReadCharsetForm();
    uint64_t ReadPart(uint64_t position, uint64_t amount, uint8_t* buffer, uint8_t form);

    TSvcCtxRef svcCtx_;
    void* locator_ = nullptr;
    TLobType type_;
    bool isTemporary_ = false;  // and made here
    bool isFresh_ = false;      // and still empty
    enum : uint8_t { InMemory, ReadOnUse, OnServer } contents_ = InMemory;
};

}  // namespace lumaris
