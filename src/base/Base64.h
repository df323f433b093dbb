// Base64 and Base32 of RFC 4648, without line breaks.
#pragma once

#include <string>
#include <string_view>

#include "base/Bytes.h"

namespace lumaris {

// The standard alphabet with "=" at the end.
// Large data may be encoded piece by piece, when each piece but the last one is a
// multiple of 3 bytes long.
std::string Base64Encode(TByteView bytes);

// Reads what others wrote: characters outside the alphabet are skipped, the first "="
// ends the data, missing padding is no fault.
TBytes Base64Decode(std::string_view text);

// The same for text that comes in pieces, cut anywhere.
class TBase64Decoder {
public:
    void Decode(std::string_view text, TBytes& result);  // appends
    bool Finished() const { return finished_; }          // a "=" was met

private:
    uint32_t bits_ = 0;
    int pending_ = 0;  // bits not written yet
    bool finished_ = false;
};

// For URLs and file names: "-" and "_" in place of "+" and "/", and no "=".
std::string Base64UrlEncode(TByteView bytes);

std::string Base32Encode(TByteView bytes);  // for secrets that people type
// Tolerant in the same way. Lower-case letters are outside of the alphabet.
TBytes Base32Decode(std::string_view text);

}  // namespace lumaris
