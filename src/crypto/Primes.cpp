// Random numbers and primes.
#include <array>

#include "base/HxErrors.h"
#include "crypto/BigInteger.h"
#include "crypto/Modulus.h"
#include "crypto/Random.h"

namespace lumaris {

namespace {

constexpr uint64_t SmallLimit = 2000;
constexpr auto SmallPrimes = [] {
    // 303 has to match the count below SmallLimit: a spare entry would stay 0, and IsProbablePrime
    // would divide by it.
    std::array<uint16_t, 303> primes{};
    size_t count = 0;
    for (uint64_t n = 2; n < SmallLimit; ++n) {
        bool prime = true;
        for (size_t i = 0; i < count && prime; ++i) prime = n % primes[i] != 0;
        if (prime) primes[count++] = uint16_t(n);
    }
    return primes;
}();

uint64_t Remainder(std::span<const uint64_t> words, uint64_t divisor) {
    unsigned __int128 rest = 0;
    // `rest` is below the divisor, so it still fits 128 bits when shifted by a word.
    for (size_t i = words.size(); i-- > 0;) rest = (rest << 64 | words[i]) % divisor;
    return uint64_t(rest);
}

}  // namespace

TBigInteger TBigInteger::GenRandomBits(size_t bits) {
    if (bits == 0) throw EHxError(heInvalidInputArgs);
    TBytes bytes = RandomBytes((bits + 7) / 8);
    if (bits % 8) bytes[0] &= uint8_t((1 << bits % 8) - 1);
    // The top bit gives the exact length: for 12 bits it is 8 in the first byte. Lengths divisible
    // by 32 get the top two, and the product of two such numbers, at least 9/16 of 2^(2 * bits),
    // has full length.
    bytes[0] |= bits % 32 == 0 ? 0xC0 : uint8_t(1 << (bits - 1) % 8);
    TBigInteger result = CreateFromBytes(bytes);
    SecureZero(bytes);
    return result;
}

TBigInteger TBigInteger::GenPseudoPrime(size_t bits, int confidence) {
    if (bits < 2) throw EHxError(heInvalidInputArgs);
    while (true) {
        TBigInteger candidate = GenRandomBits(bits);
        candidate.words_[0] |= 1;
        if (candidate.IsProbablePrime(confidence)) return candidate;
    }
}

bool TBigInteger::IsProbablePrime(int confidence) const {
    for (uint64_t prime : SmallPrimes) {
        // No smaller prime divided the number, so it is prime only if it equals this one; 1 fails
        // at 2.
        if (words_.size() <= 1 && (IsZero() || words_[0] <= prime)) return !IsZero() && words_[0] == prime;
        if (Remainder(words_, prime) == 0) return false;
    }
    // Rabin and Miller: a^d, squared again and again, comes to 1 by way of -1.
    const TBigInteger number = Abs(), one = 1, last = number - 1;
    const TModulus modulus(number);
    // `last` is even, so the search starts at bit 1. 2017 gives 2016 = 2^5 * 63.
    size_t twos = 1;
    while (!last.TestBit(twos)) ++twos;
    const TBigInteger d = last >> twos;
    for (; confidence > 0; --confidence) {
        // The remainder is at most number - 4, so the base lies from 2 to number - 2, without the
        // trivial 1 and -1.
        TBigInteger base = CreateFromBytes(RandomBytes(8 * words_.size())) % (number - 3) + 2;
        TBigInteger power = modulus.Power(base, d);
        bool passed = power == one || power == last;
        for (size_t i = 1; i < twos && !passed; ++i) {
            power = power * power % number;
            passed = power == last;
        }
        if (!passed) return false;
    }
    return true;
}

}  // namespace lumaris
