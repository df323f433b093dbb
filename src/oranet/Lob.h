// The locator of a LOB or BFILE, and what can be done with one.
//
// Its image is opaque but for a few bytes:
//   0-1    length of the rest, big-endian
//   4      bit 7, with bit 0 of byte 7: a temporary LOB
//   6      bit 7: a CLOB whose characters are kept in a fixed-width Unicode form
//   16     BFILE: the directory alias and then the file name, each behind its length (2)
//   94-95  length of a value that is kept in the locator itself, if byte 101 is 1:
//          the byte at offset N of the value is byte 102 + N
#pragma once

#include <memory>

#include "oranet/Charsets.h"
#include "oranet/Handles.h"

namespace lumaris {

class TNetSvcCtx;
class TTNSConnection;

// What came with a row ahead of the locator.
struct TNetLobPrefetch {
    uint32_t Length = 0;  // of the whole LOB, in characters or bytes
    uint16_t CharsetId = 0;
    uint8_t Flags = 0;
    TBytes Data;  // the first bytes of the value, or all of it

    static TNetLobPrefetch Read(TTNSConnection& connection, uint16_t lobType, uint32_t prefetchSize);
};

class TNetLobLocator final : public TNetDescriptor {
public:
    explicit TNetLobLocator(TNetHandle* parent, uint16_t lobType = 0) : TNetDescriptor(parent), LobType(lobType) {}
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

    TBytes Locator;
    uint16_t LobType;         // TypeClob, TypeBlob, TypeBFile, TypeCFile; 0 until filled
    uint8_t CharsetForm = 0;  // oci::TCharsetForm; 0 for bytes
    bool IsTemporary = false;
    std::unique_ptr<TNetLobPrefetch> Prefetch;
    void AssignLocator(const TNetLobLocator& source);  // the same LOB

    // Offsets count from 1. Amounts and lengths are characters of a CLOB (bytes when a
    // write's character set varies in width), bytes of the others. `charset` and `form`
    // tell the caller's text: CharsetUtf16, 0 the session's own.
    int32_t GetLength(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& length);
    // With amount 0 the LOB comes in pieces: 99 as long as there is more.
    int32_t Read(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& amount, uint32_t offset, void* buffer,
                 uint32_t size, uint16_t charset, uint8_t form);
    int32_t Write(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& amount, uint32_t offset, const void* buffer,
                  uint32_t size, uint16_t charset, uint8_t form);
    int32_t Trim(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t length);
    int32_t CreateTemporary(TNetSvcCtx& svc, TNetErrorHandle* error, uint8_t form, uint8_t kind, bool cache,
                            uint16_t duration);
    int32_t FreeTemporary(TNetSvcCtx& svc, TNetErrorHandle* error);

    // BFILEs. All return -1 for another kind of LOB.
    int32_t FileSetName(TByteView directory, TByteView name);  // a part without an address stays as it is
    int32_t FileGetName(void* directory, uint16_t* directorySize, void* name, uint16_t* nameSize) const;
    int32_t FileExists(TNetSvcCtx& svc, TNetErrorHandle* error, int32_t& exists);
    int32_t FileOpen(TNetSvcCtx& svc, TNetErrorHandle* error);
    int32_t FileClose(TNetSvcCtx& svc, TNetErrorHandle* error);
    int32_t FileIsOpen(int32_t& isOpen) const;

    // The encoding of character data on the server's side, and the charset id to send.
    const TEncoding& GetDataEncoding(const TNetSvcCtx& svc, bool reading, uint8_t form, uint16_t& charsetId) const;

private:
    bool IsFile() const { return LobType == oci::TypeBFile || LobType == oci::TypeCFile; }
    bool IsText() const { return LobType == oci::TypeClob || LobType == oci::TypeCFile; }
    int32_t ReadByCall(TNetSvcCtx& svc, TNetErrorHandle* error, uint32_t& offset, uint32_t& amount, void* buffer,
                       uint32_t size, uint16_t charset, uint8_t form);

    uint32_t lobEmpty_ = 0;
    uint32_t streamPosition_ = 0;  // where a read in pieces goes on; 0: none is under way
    uint32_t totalLength_ = 0;     // taken when it began
    bool fileIsOpen_ = false;
};

}  // namespace lumaris
