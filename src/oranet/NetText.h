// Text at the edge of the direct entry points: a caller's environment speaks UTF-8 or
// UTF-16, everything behind it UTF-8.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "oravalues/CharsetIds.h"

namespace lumaris {

// The UTF-8 character set that a server of this version (19000, 9020...) knows.
constexpr uint16_t Utf8CharsetForVersion(int serverVersion) {
    return serverVersion >= 10000 ? CharsetUtf8 : serverVersion < 8000 ? CharsetOldUtf8 : CharsetSurrogateUtf8;
}

// A text argument of an entry point; its size is in bytes. No pointer gives "".
std::string OCITextToStr(bool utf16, const void* text, size_t byteLength);

// Writes the text with a terminator (one zero byte, two in UTF-16), cut to fit into
// `size` bytes. Returns the bytes written without the terminator.
size_t StrToOCIBuffer(std::string_view text, void* buffer, size_t size, bool utf16);

// scott.emp@link -> scott, emp, link. Quotes stay and protect the dots within; of more
// than two parts the last two count.
struct TObjectName {
    std::string Schema;
    std::string Object;
    std::string DbLink;
};
TObjectName SplitObjectName(std::string_view name);

// "Mixed" (quoted) -> Mixed; emp -> EMP.
std::string NormalizeName(std::string_view name);

}  // namespace lumaris
