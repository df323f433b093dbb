// LOB values: BLOB, CLOB and NCLOB.
#pragma once

#include "memdata/Blob.h"
#include "oracle/Contexts.h"

namespace lumaris {

enum TLobType : uint8_t { ltBlob, ltClob, ltNClob, ltFile };

// A locator on the server, and its contents in memory. What is read comes with ReadLob, or
// on the first look at the contents when NeedRead was called. What is written stays in
// memory until WriteLob. Text is UTF-8, or UTF-16 when the blob is Unicode.
class TOraLob : public TBlob {
public:
    TOraLob(TSvcCtxRef svcCtx, TLobType type, bool isUnicode = false);

    // Goes over to another session, with its contents.
    void SetSvcCtx(const TSvcCtxRef& svcCtx);

    // The locator, allocated on first use, and the place where it stands, which a bind or
    // define fills.
    void* GetOCILobLocator() { return *GetOCILobLocatorPtr(); }
    void** GetOCILobLocatorPtr();
    // Takes over a locator allocated elsewhere, together with the value on the server.
    void AdoptLocator(void* locator);
    // Whether there is anything to write: the contents were read, or set.
    bool HasContents() const { return !needRead_; }

    // Allocates a locator descriptor for somebody who will hand it to AdoptLocator, or free it.
    static void* AllocLocator(const TOCISvcCtx& svcCtx, bool isFile = false);
    static void FreeLocator(const TOCISvcCtx& svcCtx, void* locator, bool isFile = false) noexcept;

    void CreateTemporary();  // an empty LOB on the server that goes with this object
    virtual void ReadLob();  // replaces the contents by those on the server
    void WriteLob();         // and the other way round
    void NeedRead() { needRead_ = true; }

    TRef<TBlob> CreateClone() const override { return MakeRef<TOraLob>(svcCtx_, type_, IsUnicode()); }
    void CheckValue() override {
        if (needRead_) ReadLob();
    }
    void FreeLob() override;  // the contents stay
    uint64_t GetSize() override {
        CheckValue();
        return TBlob::GetSize();
    }
    void Clear() override {
        needRead_ = false;
        TBlob::Clear();
    }
    void Truncate(uint64_t size) override;
    void Disconnect() override;

protected:
    ~TOraLob() override { TOraLob::FreeLob(); }

    bool IsInit();
    const TSvcCtxRef& SvcCtx() const { return svcCtx_; }
    bool HasLocator() const { return locator_; }

private:
    uint16_t Charset() const { return type_ == ltBlob ? 0 : IsUnicode() ? CharsetUtf16 : CharsetUtf8; }

    TSvcCtxRef svcCtx_;
    void* locator_ = nullptr;
    TLobType type_;
    bool isTemporary_ = false;
    bool needRead_ = false;
};

}  // namespace lumaris
