#include "crypto/Modulus.h"

#include <algorithm>

#include "base/HxErrors.h"

namespace lumaris {

namespace {

using TWide = unsigned __int128;

// r = a - n when that isn't negative or `carry` stands above a, else a.
void Reduce(uint64_t* r, const uint64_t* a, uint64_t carry, const uint64_t* n, size_t words) {
    uint64_t borrow = 0;
    for (size_t i = 0; i < words; ++i) borrow = uint64_t((TWide(a[i]) - n[i] - borrow) >> 64) & 1;
    // Subtracts either n or 0.
    uint64_t mask = 0 - (carry | (borrow ^ 1));
    borrow = 0;
    for (size_t i = 0; i < words; ++i) {
        TWide difference = TWide(a[i]) - (n[i] & mask) - borrow;
        r[i] = uint64_t(difference);
        borrow = uint64_t(difference >> 64) & 1;
    }
}

}  // namespace

// One pass over the words of a for each word of b adds their product, then as many times n
// as make the lowest word vanish, and moves everything down by that word.
template <size_t N>
void TModulus::MultiplyWords(const TModulus& modulus, uint64_t* r, const uint64_t* a, const uint64_t* b) {
    constexpr size_t Usual = 128;  // numbers of 8192 bits
    const size_t words = N ? N : modulus.Words();
    const uint64_t *n = modulus.n_.data(), inverse = modulus.inverse_;
    uint64_t local[(N ? N : Usual) + 1];
    TBigInteger::TWords large;
    uint64_t* t = local;
    if (N == 0 && words > Usual) {
        large.resize(words + 1);
        t = large.data();
    }
    std::fill_n(t, words + 1, 0);
    for (size_t i = 0; i < words; ++i) {
        TWide product = TWide(a[0]) * b[i] + t[0];
        uint64_t factor = uint64_t(product) * inverse;
        TWide sum = TWide(factor) * n[0] + uint64_t(product);
        for (size_t j = 1; j < words; ++j) {
            product = TWide(a[j]) * b[i] + t[j] + uint64_t(product >> 64);
            sum = TWide(factor) * n[j] + uint64_t(product) + uint64_t(sum >> 64);
            t[j - 1] = uint64_t(sum);
        }
        sum = TWide(t[words]) + uint64_t(product >> 64) + uint64_t(sum >> 64);
        t[words - 1] = uint64_t(sum);
        t[words] = uint64_t(sum >> 64);
    }
    Reduce(r, t, t[words], n, words);
}

TModulus::TModulus(const TBigInteger& modulus) : value_(modulus) {
    if (value_ <= 1 || !value_.IsOdd()) throw EHxError(heInvalidInputArgs);
    n_.assign(value_.Words().begin(), value_.Words().end());
    // Newton's method doubles the correct bits of the inverse: n itself has three.
    uint64_t inverse = n_[0];
    for (int i = 0; i < 5; ++i) inverse *= 2 - n_[0] * inverse;
    inverse_ = 0 - inverse;
    switch (Words()) {
    case 3: multiply_ = MultiplyWords<3>; break;
    case 4: multiply_ = MultiplyWords<4>; break;
    case 6: multiply_ = MultiplyWords<6>; break;
    case 9: multiply_ = MultiplyWords<9>; break;
    case 16: multiply_ = MultiplyWords<16>; break;
    case 32: multiply_ = MultiplyWords<32>; break;
    default: multiply_ = MultiplyWords<0>;
    }
    auto remainder = [&](size_t bits) {
        TBigInteger rest = (TBigInteger(1) << bits) % value_;
        TBigInteger::TWords words(rest.Words().begin(), rest.Words().end());
        words.resize(Words());
        return words;
    };
    one_ = remainder(64 * Words());
    square_ = remainder(128 * Words());
}

void TModulus::Add(uint64_t* r, const uint64_t* a, const uint64_t* b) const {
    uint64_t carry = 0;
    for (size_t i = 0; i < Words(); ++i) {
        TWide sum = TWide(a[i]) + b[i] + carry;
        r[i] = uint64_t(sum);
        carry = uint64_t(sum >> 64);
    }
    Reduce(r, r, carry, n_.data(), Words());
}

void TModulus::Subtract(uint64_t* r, const uint64_t* a, const uint64_t* b) const {
    uint64_t borrow = 0;
    for (size_t i = 0; i < Words(); ++i) {
        TWide difference = TWide(a[i]) - b[i] - borrow;
        r[i] = uint64_t(difference);
        borrow = uint64_t(difference >> 64) & 1;
    }
    uint64_t mask = 0 - borrow, carry = 0;
    for (size_t i = 0; i < Words(); ++i) {
        TWide sum = TWide(r[i]) + (n_[i] & mask) + carry;
        r[i] = uint64_t(sum);
        carry = uint64_t(sum >> 64);
    }
}

void TModulus::Enter(uint64_t* r, const TBigInteger& value) const {
    TBigInteger rest = value < value_ ? value : value % value_;
    TBigInteger::TWords words(rest.Words().begin(), rest.Words().end());
    words.resize(Words());
    Multiply(r, words.data(), square_.data());
}

TBigInteger TModulus::Leave(const uint64_t* a) const {
    TBigInteger::TWords one(Words()), result(Words());
    one[0] = 1;
    Multiply(result.data(), a, one.data());
    return TBigInteger::CreateFromWords(result);
}

void TModulus::Power(uint64_t* r, const uint64_t* a, const TBigInteger& exponent) const {
    size_t words = Words(), bits = exponent.BitCount();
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
            uint64_t mask = 0 - (((i ^ digit) - 1) >> 63);
            for (size_t j = 0; j < words; ++j) entry[j] |= table[i * words + j] & mask;
        }
        Multiply(result.data(), result.data(), entry.data());
    }
    std::copy(result.begin(), result.end(), r);
}

TBigInteger TModulus::Power(const TBigInteger& base, const TBigInteger& exponent) const {
    TBigInteger::TWords value(Words());
    Enter(value.data(), base);
    Power(value.data(), value.data(), exponent);
    return Leave(value.data());
}

}  // namespace lumaris
