// Oracle's numbers of character sets, and how many bytes a character takes in one.
#pragma once

#include <cstdint>

namespace lumaris {

enum TCharsetId : uint16_t {
    CharsetOldUtf8 = 870,        // AL24UTFFSS
    CharsetSurrogateUtf8 = 871,  // the one that the server calls UTF8: see TSurrogatesEncoding
    CharsetUtf8 = 873,           // AL32UTF8
    CharsetUtf16 = 1000,
    CharsetBigEndianUtf16 = 2000,
};

constexpr bool IsUTF8CharsetId(int id) { return id >= CharsetOldUtf8 && id <= CharsetUtf8; }

constexpr int GetMaxCharLength(int charsetId) {
    switch (charsetId) {
        case 830:
        case 831:
        case CharsetOldUtf8:
        case CharsetSurrogateUtf8: return 3;
        case 854:
        case 860:
        case 861:
        case 863:
        case 872:
        case CharsetUtf8:
        case 1860:
        case 1863: return 4;
        case CharsetUtf16:
        case CharsetBigEndianUtf16: return 2;
        default: return charsetId < 800 ? 1 : 2;
    }
}

constexpr int GetMinCharLength(int charsetId) {
    if (charsetId == 1860 || charsetId == 1863) return 4;
    return charsetId >= 0 && charsetId < 1000 ? 1 : 2;
}

}  // namespace lumaris
