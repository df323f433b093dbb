// From the caller's buffers into a request: how a bind is announced, and for each bind
// one function, chosen once, that writes its values.
#pragma once

#include "oranet/Charsets.h"
#include "oranet/Params.h"

namespace lumaris {

class TNetSvcCtx;
struct TNetAgreement;
class TTNSConnection;

// The type and the length with which a parameter is announced.
struct TAnnouncedType {
    uint8_t WireType;
    uint32_t MaxLength;
};
TAnnouncedType AnnounceType(const TNetAgreement& agreed, const TNetParam& param, bool plSql);

struct TBindWriter {
    // Writes one value that isn't NULL. `length` is its cell of the length array, or null.
    using TFunction = void (*)(const TBindWriter& writer, TTNSConnection& connection, const uint8_t* cell,
                               const uint8_t* length);

    TFunction Function = nullptr;
    TNetParam* Param = nullptr;
    TNetSvcCtx* Svc = nullptr;
    const TEncoding* Wire = nullptr;  // of text
    const TEncoding* Caller = nullptr;
    bool IsNearlyUtf8 = false;  // from UTF-8 to the character set UTF8
    uint8_t Unit = 1;           // bytes of a character of the caller's text: 2 for UTF-16
    bool Deferred = false;      // so long that it follows all other values of its row
    mutable uint32_t Row = 0;

    // Writes the element at an array position, NULL included.
    void Write(TTNSConnection& connection, uint32_t position) const;
};

// Raises what writing the values of these array positions would raise. Done before a request
// is begun: once a part of it has left, only closing the connection would be left. Also finds out
// how long the texts are, for AnnounceType; blocks have limits of their own.
void CheckBindValues(TNetSvcCtx& svc, TNetParam& bind, uint32_t first, uint32_t end, bool plSql);

// REQUIRES: the bind has been announced.
TBindWriter ChooseBindWriter(TNetSvcCtx& svc, TNetParam& bind, bool plSql);

}  // namespace lumaris
