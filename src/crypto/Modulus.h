// Arithmetic modulo one odd number, in Montgomery form: a value x is kept as x * R mod n,
// where R is 2^64 for each word of n. Products then need no division.
//
// An object is immutable and may serve several threads. Values are arrays of Words()
// words, always below n; results may be the same memory as arguments. No operation
// branches on the values.
#pragma once

#include "crypto/BigInteger.h"

namespace lumaris {

class TModulus {
public:
    // heInvalidInputArgs unless the modulus is odd and above 1.
    explicit TModulus(const TBigInteger& modulus);

    size_t Words() const { return n_.size(); }
    const TBigInteger& Value() const { return value_; }

    void Multiply(uint64_t* r, const uint64_t* a, const uint64_t* b) const { multiply_(*this, r, a, b); }
    void Square(uint64_t* r, const uint64_t* a) const { multiply_(*this, r, a, a); }
    void Add(uint64_t* r, const uint64_t* a, const uint64_t* b) const;
    void Subtract(uint64_t* r, const uint64_t* a, const uint64_t* b) const;
    // r = a ^ exponent. Only the exponent's length shows in the time when it has more than
    // 32 bits; shorter ones are taken to be public.
    void Power(uint64_t* r, const uint64_t* a, const TBigInteger& exponent) const;

    const uint64_t* One() const { return one_.data(); }
    void Enter(uint64_t* r, const TBigInteger& value) const;  // any value that isn't negative
    TBigInteger Leave(const uint64_t* a) const;

    // The same for a value in its usual form.
    TBigInteger Power(const TBigInteger& base, const TBigInteger& exponent) const;

private:
    using TMultiply = void (*)(const TModulus&, uint64_t*, const uint64_t*, const uint64_t*);
    template <size_t N>
    static void MultiplyWords(const TModulus& modulus, uint64_t* r, const uint64_t* a, const uint64_t* b);

    TBigInteger value_;
    TBigInteger::TWords n_, one_, square_;  // n, R mod n, R^2 mod n
    uint64_t inverse_ = 0;                  // -1/n mod 2^64
    TMultiply multiply_;
};

}  // namespace lumaris
