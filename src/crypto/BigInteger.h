// Whole numbers of any size, for keys, key agreements and curves.
//
//   TBigInteger shared = peer.ModPow(secret, prime);
//   TBytes wire = shared.GetBytesPadded(256);
//
// A value is a sign and 64-bit words; its memory is wiped when it goes. Failures are
// EHxError: heInvalidInputArgs for a zero divisor or modulus.
#pragma once

#include <compare>
#include <string>
#include <string_view>

#include "base/Bcd.h"
#include "crypto/CryptoUtil.h"

namespace lumaris {

class TBigInteger {
public:
    using TWords = std::vector<uint64_t, TWipingAllocator<uint64_t>>;

    TBigInteger() = default;  // zero
    TBigInteger(int64_t value);
    static TBigInteger CreateFromUInt64(uint64_t value);
    // An unsigned number, most significant byte first; none at all is zero.
    static TBigInteger CreateFromBytes(TByteView bytes);
    static TBigInteger CreateFromBytesLE(TByteView bytes);  // least significant byte first
    // Digits and letters of either case, with a "-" in front and blanks around allowed.
    // heInvalidInputArgs for anything else, heNegativeUnderflow for "-0".
    static TBigInteger CreateFromString(std::string_view text, int radix = 10);
    static TBigInteger CreateFromBcd(const TBcd& value);  // its digits, without sign and point
    // The least significant word first; for the arithmetic beneath.
    static TBigInteger CreateFromWords(std::span<const uint64_t> words);

    bool IsZero() const { return words_.empty(); }
    bool IsNegative() const { return negative_; }
    bool IsZeroOrNegative() const { return IsZero() || negative_; }
    bool IsOdd() const { return !IsZero() && (words_[0] & 1); }
    // These two see the magnitude.
    bool TestBit(size_t bit) const { return bit / 64 < words_.size() && (words_[bit / 64] >> bit % 64 & 1); }
    std::span<const uint64_t> Words() const { return words_; }
    // heNegativeUnderflow for a negative value.
    size_t BitCount() const;

    int64_t GetInt64Value() const;  // the low 64 bits
    std::string ToString(int radix = 10) const;
    // The unsigned bytes, most significant first, as few as hold the value (zero takes one),
    // or filled up to a size: heInvalidInputArgs when it doesn't fit.
    TBytes GetBytes() const;
    TBytes GetBytesPadded(size_t size) const;
    TBytes GetBytesLE() const;  // as GetBytes, least significant first

    TBigInteger operator-() const;
    TBigInteger Abs() const;
    friend TBigInteger operator+(const TBigInteger& a, const TBigInteger& b);
    friend TBigInteger operator-(const TBigInteger& a, const TBigInteger& b);
    friend TBigInteger operator*(const TBigInteger& a, const TBigInteger& b);
    // Truncates toward zero.
    friend TBigInteger operator/(const TBigInteger& a, const TBigInteger& b);
    // Never negative, whatever the signs: -7 % 2 == 7 % -2 == 1.
    friend TBigInteger operator%(const TBigInteger& a, const TBigInteger& b);
    // REQUIRES: no value is negative
    TBigInteger operator<<(size_t bits) const;
    TBigInteger operator>>(size_t bits) const;
    friend TBigInteger operator^(const TBigInteger& a, const TBigInteger& b);
    friend TBigInteger operator&(const TBigInteger& a, const TBigInteger& b);
    friend TBigInteger operator|(const TBigInteger& a, const TBigInteger& b);

    friend bool operator==(const TBigInteger&, const TBigInteger&) = default;
    friend std::strong_ordering operator<=>(const TBigInteger& a, const TBigInteger& b);

    // this ^ exponent mod |modulus|; heNotPositiveExponents when either is negative. For an
    // odd modulus the time doesn't tell the bits of an exponent longer than 32 bits.
    TBigInteger ModPow(const TBigInteger& exponent, const TBigInteger& modulus) const;
    // heValueHasNoInverse when this and the modulus share a divisor.
    TBigInteger ModInverse(const TBigInteger& modulus) const;
    TBigInteger GCD(const TBigInteger& other) const;

    // A random number of exactly so many bits, of which there is at least one. When they are a
    // multiple of 32 the two highest are set: the product of two such numbers has full length.
    static TBigInteger GenRandomBits(size_t bits);
    // For new keys: an odd one that passes IsProbablePrime.
    static TBigInteger GenPseudoPrime(size_t bits, int confidence);
    // Whether the magnitude passes so many random trials after a division by all small primes.
    // A composite number passes each with a chance of at most 1/4.
    bool IsProbablePrime(int confidence) const;

private:
    void Normalize();

    TWords words_;  // least significant first, none on top that is zero
    bool negative_ = false;
};

}  // namespace lumaris
