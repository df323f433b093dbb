// From a value as it travels to the caller's buffer: for each column one function,
// chosen once, that writes straight into the record.
#pragma once

#include "oranet/Charsets.h"
#include "oranet/Params.h"

namespace lumaris {

class TNetSvcCtx;

// How the value of a column stands in the stream.
enum class TWireForm : uint8_t {
    Plain,    // a byte string
    Absent,   // nothing: the column is described with size 0
    Rowid,    // a flag and the parts of a physical address
    Counted,  // a length and a byte string
    Cursor,   // a description and a cursor number
    Object,   // type information and an image
    Lob,      // a length, perhaps the first data, and a locator
};
TWireForm WireForm(uint16_t type);
// What the server sends for a bind or define that was announced to it: an external type.
uint16_t WireTypeOf(uint16_t bufferType);

struct TValueDecoder {
    // Writes `value` (never NULL, unless the parameter has a callback) and returns what
    // the length array gets. May turn the indicator to NULL. Raises EError when the value
    // can't go into the buffer.
    using TFunction = uint32_t (*)(const TValueDecoder& decoder, TByteView value, uint8_t* cell, int16_t& indicator);

    TFunction Function = nullptr;
    uint32_t Capacity = 0;            // of the buffer; without the terminator of a string
    const TEncoding* Wire = nullptr;  // of text
    const TEncoding* Caller = nullptr;
    uint8_t Unit = 1;       // bytes of a character of the caller's text: 2 for UTF-16
    uint16_t WireType = 0;  // an OCI external type
    TNetParam* Param = nullptr;
    TNetSvcCtx* Svc = nullptr;
    TFunction Inner = nullptr;  // what fills the buffer that a callback gives
    bool TakesNull = false;     // is called for NULL too, with no bytes

    // The array position that is filled, for callbacks.
    mutable uint32_t Row = 0;
};

// The decoder from a column or bind of `wireType` into the parameter's buffers. Its
// function is null when there is none: only the server can convert this.
TValueDecoder ChooseDecoder(TNetSvcCtx& svc, TNetParam& param, uint16_t wireType);

// The value of a LOB column as it waits in a row: with the data that came ahead of the
// locator, if any.
struct TNetLobPrefetch;
void AppendLobValue(TBytes& value, const TNetLobPrefetch* prefetch, TByteView locator);

}  // namespace lumaris
