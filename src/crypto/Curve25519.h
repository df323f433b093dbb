// The field of 2^255 - 19 elements and X25519, the key agreement of RFC 7748. Nothing here
// branches on values or looks into tables by them.
#pragma once

#include <array>

#include "base/Bytes.h"

namespace lumaris {

using T32Bytes = std::array<uint8_t, 32>;

// A number in five parts of 51 bits. Sums and differences may be arguments of products, not
// of further differences.
struct TField25519 {
    uint64_t Part[5] = {};

    TField25519() = default;
    TField25519(uint64_t value) : Part{value} {}
    // Little-endian; the highest bit is left out, and the number may be above the prime.
    static TField25519 FromBytes(const uint8_t* bytes);
    T32Bytes ToBytes() const;  // the one encoding below the prime

    friend TField25519 operator+(const TField25519& a, const TField25519& b);
    friend TField25519 operator-(const TField25519& a, const TField25519& b);
    friend TField25519 operator*(const TField25519& a, const TField25519& b);
    TField25519 Square(int times = 1) const;
    TField25519 Inverse() const;   // 0 for 0
    TField25519 PowerP58() const;  // to the power (p - 5) / 8, for square roots

    bool IsNegative() const { return ToBytes()[0] & 1; }
    bool IsZero() const { return ToBytes() == T32Bytes{}; }
    // a = b where the mask is all ones; nothing where it is 0.
    static void Select(TField25519& a, const TField25519& b, uint64_t mask);
    static void Swap(TField25519& a, TField25519& b, uint64_t mask);
};

// The scalar is clamped first. All zeros come out for a few bad points: callers check that.
T32Bytes X25519ScalarMult(const T32Bytes& scalar, const T32Bytes& u);

}  // namespace lumaris
