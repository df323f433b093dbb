// Products of polynomials over bits: multiplication without carries.
#pragma once

#include "base/Bytes.h"

namespace lumaris {

inline uint64_t ReverseBits(uint64_t x) {
    x = (x & 0x5555555555555555) << 1 | (x >> 1 & 0x5555555555555555);
    x = (x & 0x3333333333333333) << 2 | (x >> 2 & 0x3333333333333333);
    x = (x & 0x0F0F0F0F0F0F0F0F) << 4 | (x >> 4 & 0x0F0F0F0F0F0F0F0F);
    return SwapBytes(x);
}

// The lower 64 bits. Ordinary products of bits that lie four apart leave room for the
// carries, which are then masked away: no table is read, and the time is always the same.
inline uint64_t CarrylessLow(uint64_t a, uint64_t b) {
    constexpr uint64_t mask = 0x1111111111111111;
    uint64_t result = 0;
    for (int i = 0; i < 4; ++i) {
        uint64_t sum = 0;
        for (int j = 0; j < 4; ++j) sum ^= (a & mask << j) * (b & mask << ((i - j) & 3));
        result |= sum & mask << i;
    }
    return result;
}

// The upper 63 bits: the lower ones of the mirrored product.
inline uint64_t CarrylessHigh(uint64_t a, uint64_t b) {
    return ReverseBits(CarrylessLow(ReverseBits(a), ReverseBits(b))) >> 1;
}

}  // namespace lumaris
