// Numbers are written in digits of 52 bits, eight to a vector: the processor adds the lower or
// the upper half of eight products at once. One multiplication waits for its own digits most of
// the time; two that don't depend on each other fill the gaps.
#include "crypto/RsaPowers.h"

#include <immintrin.h>

#include <algorithm>

#include "crypto/Cpu.h"

// GCC 12 finds variables without a value in its own header.
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

namespace lumaris {

namespace {

#define LUMARIS_IFMA __attribute__((target("avx512f,avx512dq,avx512ifma")))
// A template's functions become part of each other: else vectors would travel through memory.
#define LUMARIS_INLINE inline __attribute__((always_inline)) LUMARIS_IFMA

constexpr int DigitBits = 52;
constexpr uint64_t DigitMask = (uint64_t(1) << DigitBits) - 1;

// V vectors hold a number. Its products are below twice the modulus n, as long as 4n is below
// R = 2^(52 * Digits).
template <int V>
struct TVectors {
    static constexpr int Digits = V == 3 ? 20 : V == 4 ? 30 : 40;  // moduli of 1024, 1536 and 2048 bits
    static constexpr size_t MostBits = Digits * DigitBits - 2;

    struct alignas(64) TNumber {
        uint64_t Words[8 * V] = {};
    };

    static TNumber Enter(const TBigInteger& value) {
        TNumber result;
        std::span<const uint64_t> words = value.Words();
        for (size_t i = 0; i < 8 * V; ++i) {
            size_t bit = i * DigitBits, word = bit / 64, shift = bit % 64;
            if (word >= words.size()) break;
            result.Words[i] = words[word] >> shift;
            if (shift > 64 - DigitBits && word + 1 < words.size()) result.Words[i] |= words[word + 1] << (64 - shift);
            result.Words[i] &= DigitMask;
        }
        return result;
    }
    static TBigInteger Leave(const TNumber& number) {
        TBigInteger::TWords words(V * 8);
        for (size_t i = 0; i < 8 * V; ++i) {
            size_t bit = i * DigitBits, word = bit / 64, shift = bit % 64;
            words[word] |= number.Words[i] << shift;
            if (shift > 64 - DigitBits) words[word + 1] |= number.Words[i] >> (64 - shift);
        }
        return TBigInteger::CreateFromWords(words);
    }

    struct TModulus {
        explicit TModulus(const TBigInteger& n)
            : N(Enter(n)),
              One(Enter((TBigInteger(1) << Digits * DigitBits) % n)),
              Radix(Enter((TBigInteger(1) << 2 * Digits * DigitBits) % n)) {
            uint64_t inverse = N.Words[0];
            for (int i = 0; i < 5; ++i) inverse *= 2 - N.Words[0] * inverse;
            Inverse = (0 - inverse) & DigitMask;
        }
        TNumber N, One, Radix;  // n, R and R^2 modulo n
        uint64_t Inverse;       // -1/n
    };

    // A product under way.
    struct TSum {
        __m512i Digits[V];
    };

    // Adds a * digit, and as many n that the lowest digit becomes 0; then moves all digits down.
    LUMARIS_INLINE static void Step(TSum& sum, const TNumber& a, uint64_t digit, const TModulus& modulus) {
        const __m512i b = _mm512_set1_epi64(int64_t(digit));
        // The lowest digit is worked out ahead, for the vectors take longer.
        unsigned __int128 low = static_cast<unsigned __int128>(a.Words[0]) * digit;
        uint64_t lowest = uint64_t(_mm_cvtsi128_si64(_mm512_castsi512_si128(sum.Digits[0])));
        uint64_t m = (lowest + uint64_t(low)) * modulus.Inverse & DigitMask;
        const __m512i factor = _mm512_set1_epi64(int64_t(m));
        for (int i = 0; i < V; ++i)
            sum.Digits[i] = _mm512_madd52lo_epu64(sum.Digits[i], _mm512_load_si512(a.Words + 8 * i), b);
        for (int i = 0; i < V; ++i)
            sum.Digits[i] = _mm512_madd52lo_epu64(sum.Digits[i], _mm512_load_si512(modulus.N.Words + 8 * i), factor);
        const __m512i carry = _mm512_maskz_srli_epi64(1, sum.Digits[0], DigitBits);
        for (int i = 0; i < V; ++i)
            sum.Digits[i] =
                _mm512_alignr_epi64(i + 1 < V ? sum.Digits[i + 1] : _mm512_setzero_si512(), sum.Digits[i], 1);
        sum.Digits[0] = _mm512_add_epi64(sum.Digits[0], carry);
        for (int i = 0; i < V; ++i)
            sum.Digits[i] = _mm512_madd52hi_epu64(sum.Digits[i], _mm512_load_si512(a.Words + 8 * i), b);
        for (int i = 0; i < V; ++i)
            sum.Digits[i] = _mm512_madd52hi_epu64(sum.Digits[i], _mm512_load_si512(modulus.N.Words + 8 * i), factor);
    }

    // Brings all digits below 2^52 again. Their upper bits go to the next one; what that makes of
    // it carries 1 at most, which may run on through digits of all ones.
    LUMARIS_INLINE static void Store(TNumber& result, TSum& sum) {
        const __m512i mask = _mm512_set1_epi64(int64_t(DigitMask)), zero = _mm512_setzero_si512();
        __m512i upper[V];
        for (int i = 0; i < V; ++i) upper[i] = _mm512_srli_epi64(sum.Digits[i], DigitBits);
        uint64_t over = 0, full = 0;
        for (int i = 0; i < V; ++i) {
            sum.Digits[i] = _mm512_add_epi64(_mm512_and_si512(sum.Digits[i], mask),
                                             _mm512_alignr_epi64(upper[i], i ? upper[i - 1] : zero, 7));
            over |= uint64_t(_mm512_cmpgt_epu64_mask(sum.Digits[i], mask)) << 8 * i;
            full |= uint64_t(_mm512_cmpeq_epu64_mask(sum.Digits[i], mask)) << 8 * i;
        }
        uint64_t carries = ((over << 1) + full) ^ full;
        for (int i = 0; i < V; ++i) {
            __m512i digits =
                _mm512_mask_sub_epi64(sum.Digits[i], __mmask8(carries >> 8 * i), sum.Digits[i], _mm512_set1_epi64(-1));
            _mm512_store_si512(result.Words + 8 * i, _mm512_and_si512(digits, mask));
        }
    }

    // r[k] = a[k] * b[k] / R modulo n[k]
    template <size_t Count>
    LUMARIS_IFMA static void Multiply(TNumber (&r)[Count], const TNumber (&a)[Count], const TNumber (&b)[Count],
                                      const TModulus (&n)[Count]) {
        TSum sums[Count]{};
        for (int i = 0; i < Digits; ++i)
            for (size_t k = 0; k < Count; ++k) Step(sums[k], a[k], b[k].Words[i], n[k]);
        for (size_t k = 0; k < Count; ++k) Store(r[k], sums[k]);
    }

    static TBigInteger PowerPublic(const TPower& power) {
        const TModulus n[1] = {TModulus(power.Modulus)};
        TNumber base[1] = {Enter(power.Base % power.Modulus)}, result[1] = {n[0].One};
        const TNumber radix[1] = {n[0].Radix}, one[1] = {Enter(1)};
        Multiply(base, base, radix, n);
        for (size_t bit = power.Exponent.BitCount(); bit-- > 0;) {
            Multiply(result, result, result, n);
            if (power.Exponent.TestBit(bit)) Multiply(result, result, base, n);
        }
        Multiply(result, result, one, n);
        return Leave(result[0]) % power.Modulus;
    }

    // Windows of equal width; each entry of a table is read to find one.
    static std::pair<TBigInteger, TBigInteger> Power(const TPower& first, const TPower& second) {
        constexpr size_t width = 5, entries = 1 << width;
        const TModulus n[2] = {TModulus(first.Modulus), TModulus(second.Modulus)};
        const TPower* powers[2] = {&first, &second};
        TNumber table[entries][2], result[2], entry[2];
        const TNumber radix[2] = {n[0].Radix, n[1].Radix};
        for (int k = 0; k < 2; ++k) {
            table[0][k] = result[k] = n[k].One;
            entry[k] = Enter(powers[k]->Base % powers[k]->Modulus);
        }
        Multiply(table[1], entry, radix, n);
        for (size_t i = 2; i < entries; ++i) Multiply(table[i], table[i - 1], table[1], n);
        size_t bits = std::max(first.Exponent.BitCount(), second.Exponent.BitCount());
        for (size_t window = (bits + width - 1) / width; window-- > 0;) {
            for (size_t i = 0; i < width; ++i) Multiply(result, result, result, n);
            for (int k = 0; k < 2; ++k) {
                uint64_t digit = 0;
                for (size_t i = width; i-- > 0;)
                    digit = digit << 1 | uint64_t(powers[k]->Exponent.TestBit(window * width + i));
                Find(entry[k], table, k, digit);
            }
            Multiply(result, result, entry, n);
        }
        const TNumber one = Enter(1), ones[2] = {one, one};
        Multiply(result, result, ones, n);
        std::pair<TBigInteger, TBigInteger> values{Leave(result[0]) % first.Modulus, Leave(result[1]) % second.Modulus};
        SecureZero(table, sizeof table);
        SecureZero(result, sizeof result);
        SecureZero(entry, sizeof entry);
        return values;
    }

    LUMARIS_IFMA static void Find(TNumber& entry, const TNumber (&table)[32][2], int k, uint64_t digit) {
        __m512i found[V] = {};
        for (uint64_t i = 0; i < 32; ++i) {
            __mmask8 mask = __mmask8(0 - (((i ^ digit) - 1) >> 63));
            for (int v = 0; v < V; ++v) found[v] = _mm512_mask_loadu_epi64(found[v], mask, table[i][k].Words + 8 * v);
        }
        for (int v = 0; v < V; ++v) _mm512_store_si512(entry.Words + 8 * v, found[v]);
    }
};

bool Fits(const TPower& power) {
    size_t bits = power.Modulus.BitCount();
    return Cpu().Ifma && power.Modulus.IsOdd() && bits > 256 && bits <= TVectors<5>::MostBits;
}

// Calls the action with the narrowest vectors for a modulus of so many bits.
template <class TAction>
auto WithVectors(size_t bits, TAction action) {
    if (bits <= TVectors<3>::MostBits) return action(TVectors<3>());
    if (bits <= TVectors<4>::MostBits) return action(TVectors<4>());
    return action(TVectors<5>());
}

}  // namespace

std::pair<TBigInteger, TBigInteger> ModPowPair(const TPower& first, const TPower& second) {
    auto apart = [](const TPower& power) { return power.Base.ModPow(power.Exponent, power.Modulus); };
    if (!Fits(first) || !Fits(second)) return {apart(first), apart(second)};
    return WithVectors(std::max(first.Modulus.BitCount(), second.Modulus.BitCount()),
                       [&](auto vectors) { return vectors.Power(first, second); });
}

TBigInteger ModPowPublic(const TPower& power) {
    if (!Fits(power)) return power.Base.ModPow(power.Exponent, power.Modulus);
    return WithVectors(power.Modulus.BitCount(), [&](auto vectors) { return vectors.PowerPublic(power); });
}

}  // namespace lumaris
