// BINARY_FLOAT and BINARY_DOUBLE as they travel: big-endian IEEE bytes, changed so that
// their order is that of the values. A positive value has its top bit set, a negative
// one all bits inverted.
#pragma once

#include <bit>

#include "base/Bytes.h"

namespace lumaris {

template <class TFloat, class TBits>
struct TNetBinary {
    static constexpr TBits Top = TBits(1) << (8 * sizeof(TBits) - 1);

    // REQUIRES: as many bytes as the value has.
    static TFloat Decode(const uint8_t* wire) {
        TBits bits = LoadBE<TBits>(wire);
        return std::bit_cast<TFloat>(TBits(bits & Top ? bits ^ Top : ~bits));
    }
    static void Encode(TFloat value, uint8_t* wire) {
        TBits bits = std::bit_cast<TBits>(value);
        StoreBE<TBits>(wire, TBits(bits & Top ? ~bits : bits | Top));
    }
};
using TNetBinaryFloat = TNetBinary<float, uint32_t>;
using TNetBinaryDouble = TNetBinary<double, uint64_t>;

}  // namespace lumaris
