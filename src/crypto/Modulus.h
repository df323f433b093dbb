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
    // heInvalidInputArgs unless the modulus is odd and above 1. `words` asks for more of them
    // than it needs.
    explicit TModulus(const TBigInteger& modulus, size_t words = 0);

    size_t Words() const { return n_.size(); }
    const TBigInteger& Value() const { return value_; }
    const uint64_t* ValueWords() const { return n_.data(); }
    uint64_t Inverse() const { return inverse_; }  // -1/n mod 2^64
    bool IsP256() const { return isP256_; }        // the prime of that curve has faster loops

    void Multiply(uint64_t* r, const uint64_t* a, const uint64_t* b) const { multiply_(*this, r, a, b); }
    void Square(uint64_t* r, const uint64_t* a) const { square_(*this, r, a); }
    void Add(uint64_t* r, const uint64_t* a, const uint64_t* b) const;
    // r = a ^ exponent. Only the exponent's length shows in the time when it has more than
    // 32 bits; shorter ones are taken to be public.
    void Power(uint64_t* r, const uint64_t* a, const TBigInteger& exponent) const;

    // r = 1 / a, or 0 for 0. REQUIRES: the modulus is prime
    void Invert(uint64_t* r, const uint64_t* a) const;

    const uint64_t* One() const { return one_.data(); }
    void Enter(uint64_t* r, const TBigInteger& value) const;  // any value that isn't negative
    TBigInteger Leave(const uint64_t* a) const;

    // The same for a value in its usual form.
    TBigInteger Power(const TBigInteger& base, const TBigInteger& exponent) const;
    TBigInteger Invert(const TBigInteger& value) const;

private:
    template <size_t N>
    void UseWords();

    TBigInteger value_;
    TBigInteger::TWords n_, one_, radix_;  // n, R mod n, R^2 mod n
    uint64_t inverse_ = 0;
    bool isP256_ = false;
    // The loops made for this number of words.
    void (*multiply_)(const TModulus&, uint64_t*, const uint64_t*, const uint64_t*);
    void (*square_)(const TModulus&, uint64_t*, const uint64_t*);
};

}  // namespace lumaris
