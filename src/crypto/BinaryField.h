// Fields of 2^m elements: polynomials whose coefficients are bits, modulo one of three or
// five terms. Adding is XOR.
#pragma once

#include <array>

#include "crypto/BigInteger.h"

namespace lumaris {

class TBinaryField {
public:
    static constexpr size_t Words = 9;  // up to 2^571
    using TElement = std::array<uint64_t, Words>;

    // Bit i of the polynomial stands for x^i. heInvalidInputArgs unless 3 or 5 bits are set,
    // the lowest among them, and when it is too long.
    explicit TBinaryField(const TBigInteger& polynomial);

    const std::vector<size_t>& Exponents() const { return exponents_; }  // highest first, 0 last
    size_t Degree() const { return exponents_[0]; }

    TElement Multiply(const TElement& a, const TElement& b) const;
    TElement Square(const TElement& a) const { return Multiply(a, a); }
    TElement Inverse(const TElement& a) const;  // heInvalidInputArgs when there is none

    TElement Enter(const TBigInteger& value) const;  // of any degree below twice the field's
    static TBigInteger Leave(const TElement& a) { return TBigInteger::CreateFromWords(a); }

private:
    TElement Reduce(std::array<uint64_t, 2 * Words>& product) const;

    std::vector<size_t> exponents_;
};

}  // namespace lumaris
