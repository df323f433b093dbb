// How many bytes a character takes in an Oracle character set.
#pragma once

namespace lumaris {

constexpr int GetMaxCharLength(int charsetId) {
    switch (charsetId) {
        case 830:
        case 831:
        case 870:
        case 871: return 3;
        case 854:
        case 860:
        case 861:
        case 863:
        case 872:
        case 873:
        case 1860:
        case 1863: return 4;
        case 1000:
        case 2000: return 2;
        default: return charsetId < 800 ? 1 : 2;
    }
}

constexpr int GetMinCharLength(int charsetId) {
    if (charsetId == 1860 || charsetId == 1863) return 4;
    return charsetId >= 0 && charsetId < 1000 ? 1 : 2;
}

}  // namespace lumaris
