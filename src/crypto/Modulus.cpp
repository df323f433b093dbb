/*
 * Computes in Montgomery form modulo an odd number, with loops picked once, in the constructor, to
 * fit the number's length, its value and the processor. Multiply and Square reach them through two
 * function pointers, and the longer operations are built on these. Enter takes a number into the
 * form, Power and Invert work on it there, and Leave brings it back; the overloads for plain
 * numbers chain these three steps.
 */
#include "crypto/Modulus.h"

#include <algorithm>

#include "base/HxErrors.h"
#include "crypto/Cpu.h"
#include "crypto/ModulusWords.h"
#include "crypto/P256Hardware.h"

namespace lumaris {

template <size_t N>
void TModulus::UseWords() {
    multiply_ = [](const TModulus& modulus, uint64_t* r, const uint64_t* a, const uint64_t* b) {
        MultiplyWords<N>(r, a, b, modulus.n_.data(), modulus.inverse_, modulus.Words());
    };
    square_ = [](const TModulus& modulus, uint64_t* r, const uint64_t* a) {
        MultiplyWords<N, true>(r, a, a, modulus.n_.data(), modulus.inverse_, modulus.Words());
    };
}

TModulus::TModulus(const TBigInteger& modulus, size_t words) : value_(modulus) {
    if (value_ <= 1 || !value_.IsOdd()) throw EHxError(heInvalidInputArgs);
    n_.assign(value_.Words().begin(), value_.Words().end());
    // Extra words are zeros on top. They enlarge R, which is 2^(64 * Words()), so forms made by
    // objects of different lengths don't mix.
    n_.resize(std::max(n_.size(), words));
    // Newton's method doubles the correct bits of the inverse: n itself has three.
    uint64_t inverse = n_[0];
    // 3 bits grow to 6, 12, 24, 48 and 96, so five rounds are the fewest that fill 64.
    for (int i = 0; i < 5; ++i) inverse *= 2 - n_[0] * inverse;
    inverse_ = 0 - inverse;
    switch (Words()) {
        case 4: UseWords<4>(); break;
        case 6: UseWords<6>(); break;
        case 9: UseWords<9>(); break;
        case 16: UseWords<16>(); break;
        case 32: UseWords<32>(); break;
        default: UseWords<0>();
    }
    constexpr uint64_t p256[4] = {~uint64_t(0), 0xFFFFFFFF, 0, 0xFFFFFFFF00000001};
    // The lengths are compared too: the same prime padded to more than four words keeps the
    // general loops, as the special ones handle exactly four.
    isP256_ = std::equal(n_.begin(), n_.end(), std::begin(p256), std::end(p256));
    if (isP256_) {
        multiply_ = [](auto& modulus, auto* r, auto* a, auto* b) { MultiplyP256(r, a, b, modulus.ValueWords()); };
        square_ = [](auto& modulus, auto* r, auto* a) { MultiplyP256(r, a, a, modulus.ValueWords()); };
    }
    // Must come after the choice above, which it replaces. These loops have the prime built in.
    if (isP256_ && Cpu().Adx) {
        multiply_ = [](auto&, auto* r, auto* a, auto* b) { MultiplyP256Hardware(r, a, b); };
        square_ = [](auto&, auto* r, auto* a) { SquareP256Hardware(r, a); };
    }
    auto remainder = [&](size_t bits) {
        TBigInteger rest = (TBigInteger(1) << bits) % value_;
        TBigInteger::TWords words(rest.Words().begin(), rest.Words().end());
        words.resize(Words());
        return words;
    };
    // R mod n is the form of 1. R^2 mod n turns x into x * R in one product, since Multiply
    // divides by R.
    one_ = remainder(64 * Words());
    radix_ = remainder(128 * Words());
}

void TModulus::Add(uint64_t* r, const uint64_t* a, const uint64_t* b) const {
    AddWords<0>(r, a, b, n_.data(), Words());
}

void TModulus::Enter(uint64_t* r, const TBigInteger& value) const {
    TBigInteger rest = value < value_ ? value : value % value_;
    TBigInteger::TWords words(rest.Words().begin(), rest.Words().end());
    words.resize(Words());
    Multiply(r, words.data(), radix_.data());
}

TBigInteger TModulus::Leave(const uint64_t* a) const {
    // A plain 1, not one_: the product a * 1 / R drops the factor R.
    TBigInteger::TWords one(Words()), result(Words());
    one[0] = 1;
    Multiply(result.data(), a, one.data());
    return TBigInteger::CreateFromWords(result);
}

void TModulus::Power(uint64_t* r, const uint64_t* a, const TBigInteger& exponent) const {
    size_t words = Words(), bits = exponent.BitCount();
    // Zero bits cost no product here: 65537 takes 16 squarings and 2 products. An exponent of 0
    // skips the loop and gives 1.
    if (bits <= 32) {
        TBigInteger::TWords result(one_), base(a, a + words);
        for (size_t bit = bits; bit-- > 0;) {
            if (bit + 1 < bits) Square(result.data(), result.data());
            if (exponent.TestBit(bit)) Multiply(result.data(), result.data(), base.data());
        }
        std::copy(result.begin(), result.end(), r);
        return;
    }
    // Windows of equal width: every one costs the same squarings and one product with an
    // entry of the table a^0, a^1, ..., which is read as a whole to find it.
    const size_t width = bits > 512 ? 5 : 4, size = size_t(1) << width;
    TBigInteger::TWords table(size * words), entry(words), result(one_);
    std::copy(one_.begin(), one_.end(), table.begin());
    for (size_t i = 1; i < size; ++i) Multiply(&table[i * words], &table[(i - 1) * words], a);
    for (size_t window = (bits + width - 1) / width; window-- > 0;) {
        uint64_t digit = 0;
        for (size_t i = width; i-- > 0;) {
            Square(result.data(), result.data());
            digit = digit << 1 | uint64_t(exponent.TestBit(window * width + i));
        }
        std::fill(entry.begin(), entry.end(), 0);
        for (size_t i = 0; i < size; ++i) {
            // All ones only where i equals digit: 0 - 1 has its top bit set, while any other XOR,
            // less 1, stays small. For digit 5, entry 5 gets through, and entry 4 gives 1 - 1 = 0.
            uint64_t mask = 0 - (((i ^ digit) - 1) >> 63);
            for (size_t j = 0; j < words; ++j) entry[j] |= table[i * words + j] & mask;
        }
        Multiply(result.data(), result.data(), entry.data());
    }
    std::copy(result.begin(), result.end(), r);
}

// a^(n - 2). Everybody knows the exponent: its zeros are skipped, and a window begins and ends
// with a 1, so that odd powers do.
void TModulus::Invert(uint64_t* r, const uint64_t* a) const {
    constexpr size_t width = 5;
    const TBigInteger exponent = value_ - 2;
    size_t words = Words();
    TBigInteger::TWords odd(words << (width - 1)), square(words), result(one_);
    Square(square.data(), a);
    std::copy_n(a, words, odd.begin());
    // Entry i becomes a^(2 * i + 1), the last one a^31.
    for (size_t i = 1; i < size_t(1) << (width - 1); ++i)
        Multiply(&odd[i * words], &odd[(i - 1) * words], square.data());
    for (size_t bit = exponent.BitCount(); bit > 0;) {
        // For 22, binary 10110, the window is 1011: four squarings and entry 11 / 2 = 5, which is
        // a^11. The 0 left over costs one squaring and gives a^22.
        size_t end = bit - 1, digit = exponent.TestBit(end);
        if (digit) {
            end = bit > width ? bit - width : 0;
            while (!exponent.TestBit(end)) ++end;
            for (size_t i = bit - 1; i-- > end;) digit = digit << 1 | size_t(exponent.TestBit(i));
        }
        for (; bit > end; --bit) Square(result.data(), result.data());
        if (digit) Multiply(result.data(), result.data(), &odd[digit / 2 * words]);
    }
    std::copy(result.begin(), result.end(), r);
}

TBigInteger TModulus::Invert(const TBigInteger& value) const {
    TBigInteger::TWords words(Words());
    Enter(words.data(), value);
    Invert(words.data(), words.data());
    return Leave(words.data());
}

TBigInteger TModulus::Power(const TBigInteger& base, const TBigInteger& exponent) const {
    TBigInteger::TWords value(Words());
    Enter(value.data(), base);
    // Result and argument may share memory: Power fills r only after its last use of a.
    Power(value.data(), value.data(), exponent);
    return Leave(value.data());
}

}  // namespace lumaris
