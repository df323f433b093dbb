/*
 * Does signed arithmetic on numbers of any length, held as 64-bit words, least significant first,
 * with the sign kept beside them. The helpers at the top see bare words; the operators pick a
 * helper by the signs of the operands and then set the sign of the result. Whatever may leave zero
 * words on top goes through Normalize, because comparison, IsZero and BitCount count on a top word
 * that isn't zero. Divide works on magnitudes for division, remainder and ModInverse, and ModPow
 * leaves odd moduli above 1 to TModulus.
 */
#include "crypto/BigInteger.h"

#include <algorithm>
#include <utility>

#include "base/HxErrors.h"
#include "crypto/Modulus.h"

namespace lumaris {

namespace {

using TWide = unsigned __int128;
using TWords = TBigInteger::TWords;

// A longer number counts as larger without a look at its words, which holds only while neither
// side has a zero word on top. At equal length the highest word that differs decides.
std::strong_ordering CompareWords(std::span<const uint64_t> a, std::span<const uint64_t> b) {
    if (a.size() != b.size()) return a.size() <=> b.size();
    for (size_t i = a.size(); i-- > 0;)
        if (a[i] != b[i]) return a[i] <=> b[i];
    return std::strong_ordering::equal;
}

TWords AddWords(std::span<const uint64_t> a, std::span<const uint64_t> b) {
    if (a.size() < b.size()) std::swap(a, b);
    TWords sum(a.begin(), a.end());
    uint64_t carry = 0;
    // Stops once `b` is used up and no carry is left, since the higher words of `a` were copied
    // already. Adding 1 to 2^64 - 1 leaves the word 0 and a carry of 1, which becomes a new word
    // on top.
    for (size_t i = 0; i < a.size() && (carry || i < b.size()); ++i) {
        TWide word = TWide(a[i]) + (i < b.size() ? b[i] : 0) + carry;
        sum[i] = uint64_t(word);
        carry = uint64_t(word >> 64);
    }
    if (carry) sum.push_back(carry);
    return sum;
}

// REQUIRES: a >= b
TWords SubtractWords(std::span<const uint64_t> a, std::span<const uint64_t> b) {
    // Keeps the length of `a`, so zero words may be left on top; operator+ strips them.
    TWords difference(a.begin(), a.end());
    uint64_t borrow = 0;
    for (size_t i = 0; i < a.size() && (borrow || i < b.size()); ++i) {
        // Below zero the 128-bit value wraps and its upper half is all ones, so one bit of it is
        // the borrow: 0 - 1 gives the word 2^64 - 1 and a borrow of 1.
        TWide word = TWide(a[i]) - (i < b.size() ? b[i] : 0) - borrow;
        difference[i] = uint64_t(word);
        borrow = uint64_t(word >> 64) & 1;
    }
    return difference;
}

// Divides in place and returns the remainder.
uint64_t DivideByWord(std::span<uint64_t> words, uint64_t divisor) {
    uint64_t remainder = 0;
    for (size_t i = words.size(); i-- > 0;) {
        // The remainder is below the divisor, so each quotient fits one word. For 2^64 divided by
        // 10, the top word 1 gives 0, rest 1; the lower one then gives 1844674407370955161, rest
        // 6.
        TWide value = TWide(remainder) << 64 | words[i];
        words[i] = uint64_t(value / divisor);
        remainder = uint64_t(value % divisor);
    }
    return remainder;
}

// Long division (Knuth's algorithm D): `rest` becomes the remainder; returns the quotient.
// REQUIRES: the highest bit of `divisor`, of two words or more, is set, and `rest` has a
// word of 0 on top
TWords DivideByWords(TWords& rest, std::span<const uint64_t> divisor) {
    size_t size = divisor.size();
    uint64_t top = divisor[size - 1], next = divisor[size - 2];
    // One digit for each position of a window of size + 1 words that slides down over `rest`. What
    // a step leaves in the window is less than the divisor, so the next digit fits a word again.
    TWords quotient(rest.size() - size);
    for (size_t digit = quotient.size(); digit-- > 0;) {
        uint64_t* window = &rest[digit];
        TWide high = TWide(window[size]) << 64 | window[size - 1];
        // An estimate from the top words: right, or one or two too large.
        TWide guess = window[size] >= top ? ~uint64_t(0) : high / top, left = high - guess * top;
        // Tests the guess against the divisor's second word as well. Once `left` reaches 2^64 the
        // product can't exceed the right side any more, and the shift would lose bits, so the loop
        // must end there.
        while (left >> 64 == 0 && guess * next > (left << 64 | window[size - 2])) {
            --guess;
            left += top;
        }
        // Takes guess * divisor from the window in one pass: `carry` belongs to the product,
        // `borrow` to the difference.
        uint64_t borrow = 0, carry = 0;
        for (size_t i = 0; i < size; ++i) {
            TWide product = guess * divisor[i] + carry;
            carry = uint64_t(product >> 64);
            TWide word = TWide(window[i]) - uint64_t(product) - borrow;
            window[i] = uint64_t(word);
            borrow = uint64_t(word >> 64) & 1;
        }
        TWide word = TWide(window[size]) - carry - borrow;
        window[size] = uint64_t(word);
        // The window went below zero, so the guess was still one too large. The divisor is added
        // back once, and the carry out of that sum brings the top word back to 0.
        if (word >> 64) {
            --guess;
            carry = 0;
            for (size_t i = 0; i < size; ++i) {
                TWide sum = TWide(window[i]) + divisor[i] + carry;
                window[i] = uint64_t(sum);
                carry = uint64_t(sum >> 64);
            }
            window[size] += carry;
        }
        quotient[digit] = uint64_t(guess);
    }
    return quotient;
}

// Both of the magnitudes.
void Divide(const TBigInteger& a, const TBigInteger& b, TBigInteger& quotient, TBigInteger& remainder) {
    if (b.IsZero()) throw EHxError(heInvalidInputArgs);
    // Past this case `a` has at least as many words as `b`, which keeps the quotient's size in
    // DivideByWords from wrapping. The outputs must not be the inputs: `quotient` is written
    // before `a` is read.
    if (CompareWords(a.Words(), b.Words()) < 0) {
        quotient = 0;
        remainder = a.Abs();
    } else if (b.Words().size() == 1) {
        TWords words(a.Words().begin(), a.Words().end());
        remainder = TBigInteger::CreateFromUInt64(DivideByWord(words, b.Words()[0]));
        quotient = TBigInteger::CreateFromWords(words);
    } else {
        // Moves the divisor's highest bit to the top of its word, as DivideByWords requires. Both
        // numbers are scaled alike, so the quotient stays the same, and only the remainder has to
        // be shifted back.
        size_t shift = size_t(std::countl_zero(b.Words().back()));
        TBigInteger divisor = b.Abs() << shift, shifted = a.Abs() << shift;
        TWords rest(shifted.Words().begin(), shifted.Words().end());
        rest.push_back(0);
        quotient = TBigInteger::CreateFromWords(DivideByWords(rest, divisor.Words()));
        remainder = TBigInteger::CreateFromWords(rest) >> shift;
    }
}

}  // namespace

// ---------------------------------------------------------------- construction

TBigInteger::TBigInteger(int64_t value) : negative_(value < 0) {
    // Negates as unsigned, so that the lowest int64_t, whose negative doesn't fit the type, gives
    // its magnitude 2^63. Zero is stored as no word at all.
    if (value != 0) words_.push_back(value < 0 ? 0 - uint64_t(value) : uint64_t(value));
}

TBigInteger TBigInteger::CreateFromUInt64(uint64_t value) { return CreateFromWords({&value, 1}); }

TBigInteger TBigInteger::CreateFromWords(std::span<const uint64_t> words) {
    TBigInteger result;
    result.words_.assign(words.begin(), words.end());
    result.Normalize();
    return result;
}

TBigInteger TBigInteger::CreateFromBytes(TByteView bytes) {
    TBigInteger result;
    result.words_.resize((bytes.size() + 7) / 8);
    // Counts from the last byte, the least significant: 01 02 03 puts 03 at bit 0, 02 at bit 8 and
    // 01 at bit 16, which makes 0x010203.
    for (size_t i = 0; i < bytes.size(); ++i)
        result.words_[i / 8] |= uint64_t(bytes[bytes.size() - 1 - i]) << i % 8 * 8;
    result.Normalize();
    return result;
}

TBigInteger TBigInteger::CreateFromBytesLE(TByteView bytes) {
    TBigInteger result;
    result.words_.resize((bytes.size() + 7) / 8);
    // Relies on a little-endian processor, where the bytes already lie in the order of the words.
    if (!bytes.empty()) std::memcpy(result.words_.data(), bytes.data(), bytes.size());
    result.Normalize();
    return result;
}

TBigInteger TBigInteger::CreateFromString(std::string_view text, int radix) {
    text = Trim(text);
    bool negative = text.starts_with('-');
    if (negative) text.remove_prefix(1);
    else if (text.empty()) throw EHxError(heInvalidInputArgs);
    TBigInteger result;
    for (char c : text) {
        c = AsciiUpper(c);
        // 99 stands for a character that is no digit; it fails the test against the radix, as 'Z'
        // with its 35 does below radix 36.
        int digit = c >= '0' && c <= '9' ? c - '0' : c >= 'A' && c <= 'Z' ? c - 'A' + 10 : 99;
        if (digit >= radix) throw EHxError(heInvalidInputArgs);
        // Multiplies what was read so far by the radix and adds the digit: "FF" in radix 16 goes
        // from 15 to 15 * 16 + 15 = 255. Leading zeros leave no carry and so add no word, which is
        // why Normalize isn't needed here.
        uint64_t carry = uint64_t(digit);
        for (uint64_t& word : result.words_) {
            TWide product = TWide(word) * uint64_t(radix) + carry;
            word = uint64_t(product);
            carry = uint64_t(product >> 64);
        }
        if (carry) result.words_.push_back(carry);
    }
    if (negative && result.IsZero()) throw EHxError(heNegativeUnderflow);
    result.negative_ = negative;
    return result;
}

TBigInteger TBigInteger::CreateFromBcd(const TBcd& value) {
    TBigInteger result;
    for (int i = 0; i < value.Precision && i < 64; ++i) result = result * 10 + value.Digit(i);
    return result;
}

// Also takes the sign from zero. The default == compares words and sign, so a zero with a sign
// would differ from a plain one.
void TBigInteger::Normalize() {
    while (!words_.empty() && words_.back() == 0) words_.pop_back();
    if (words_.empty()) negative_ = false;
}

// ---------------------------------------------------------------- conversion

size_t TBigInteger::BitCount() const {
    // GetBytes, GetBytesLE and GetBytesPadded refuse negative values through this check too.
    if (negative_) throw EHxError(heNegativeUnderflow);
    return IsZero() ? 0 : 64 * words_.size() - size_t(std::countl_zero(words_.back()));
}

int64_t TBigInteger::GetInt64Value() const {
    uint64_t low = IsZero() ? 0 : words_[0];
    // Negates modulo 2^64, so -5 comes out as -5; of longer values the higher words are dropped.
    return int64_t(negative_ ? 0 - low : low);
}

std::string TBigInteger::ToString(int radix) const {
    if (radix < 2 || radix > 36) throw EHxError(heInvalidBigIntegerRadix);
    if (IsZero()) return "0";
    std::string text;
    // Each division yields the lowest digit left, so the text grows backwards and is reversed at
    // the end, with the sign added last. Without Normalize the words that became zero would stay
    // and the loop wouldn't end.
    for (TBigInteger rest = *this; !rest.IsZero(); rest.Normalize())
        text += "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[DivideByWord(rest.words_, uint64_t(radix))];
    if (negative_) text += '-';
    std::reverse(text.begin(), text.end());
    return text;
}

TBytes TBigInteger::GetBytesLE() const {
    TBytes bytes(std::max<size_t>((BitCount() + 7) / 8, 1));
    if (!IsZero()) std::memcpy(bytes.data(), words_.data(), bytes.size());
    return bytes;
}

TBytes TBigInteger::GetBytes() const {
    TBytes bytes = GetBytesLE();
    std::reverse(bytes.begin(), bytes.end());
    return bytes;
}

TBytes TBigInteger::GetBytesPadded(size_t size) const {
    if (size == 0 || (BitCount() + 7) / 8 > size) throw EHxError(heInvalidInputArgs);
    TBytes bytes = GetBytesLE();
    // Widens while the least significant byte is still in front, so the zeros end up leading after
    // the reversal: 300 in four bytes is 00 00 01 2C.
    bytes.resize(size);
    std::reverse(bytes.begin(), bytes.end());
    return bytes;
}

// ---------------------------------------------------------------- arithmetic

std::strong_ordering operator<=>(const TBigInteger& a, const TBigInteger& b) {
    if (a.negative_ != b.negative_) return a.negative_ ? std::strong_ordering::less : std::strong_ordering::greater;
    // Between negative values the larger magnitude is the smaller number, hence the swapped
    // arguments: -7 < -3.
    return a.negative_ ? CompareWords(b.words_, a.words_) : CompareWords(a.words_, b.words_);
}

TBigInteger TBigInteger::operator-() const {
    TBigInteger result = *this;
    result.negative_ = !negative_ && !IsZero();
    return result;
}

TBigInteger TBigInteger::Abs() const { return negative_ ? -*this : *this; }

TBigInteger operator+(const TBigInteger& a, const TBigInteger& b) {
    TBigInteger sum;
    if (a.negative_ == b.negative_) {
        sum.words_ = AddWords(a.words_, b.words_);
        sum.negative_ = a.negative_;
    } else {
        // With different signs the smaller magnitude is taken from the larger, whose sign wins: 5
        // + -7 is -(7 - 5) = -2. Equal magnitudes give zero, and Normalize clears its sign.
        bool aLarger = CompareWords(a.words_, b.words_) >= 0;
        const TBigInteger &larger = aLarger ? a : b, &smaller = aLarger ? b : a;
        sum.words_ = SubtractWords(larger.words_, smaller.words_);
        sum.negative_ = larger.negative_;
    }
    sum.Normalize();
    return sum;
}

TBigInteger operator-(const TBigInteger& a, const TBigInteger& b) { return a + -b; }

TBigInteger operator*(const TBigInteger& a, const TBigInteger& b) {
    TBigInteger product;
    product.words_.resize(a.words_.size() + b.words_.size());
    for (size_t i = 0; i < a.words_.size(); ++i) {
        uint64_t carry = 0;
        for (size_t j = 0; j < b.words_.size(); ++j) {
            // Can't overflow: (2^64 - 1)^2 plus twice 2^64 - 1 is exactly 2^128 - 1.
            TWide word = TWide(a.words_[i]) * b.words_[j] + product.words_[i + j] + carry;
            product.words_[i + j] = uint64_t(word);
            carry = uint64_t(word >> 64);
        }
        // Set and not added, because no earlier row has reached this word.
        product.words_[i + b.words_.size()] = carry;
    }
    product.negative_ = a.negative_ != b.negative_;
    product.Normalize();
    return product;
}

TBigInteger operator/(const TBigInteger& a, const TBigInteger& b) {
    TBigInteger quotient, remainder;
    Divide(a, b, quotient, remainder);
    return a.negative_ != b.negative_ ? -quotient : quotient;
}

TBigInteger operator%(const TBigInteger& a, const TBigInteger& b) {
    TBigInteger quotient, remainder;
    Divide(a, b, quotient, remainder);
    // Turns the remainder of a negative dividend round: -7 % 3 has the magnitudes' remainder 1 and
    // gives 3 - 1 = 2. As -7 / 3 is -2, quotient and remainder don't add up to the dividend in
    // this case.
    return a.negative_ && !remainder.IsZero() ? b.Abs() - remainder : remainder;
}

TBigInteger TBigInteger::operator<<(size_t bits) const {
    TBigInteger result;
    size_t skipped = bits / 64, shift = bits % 64;
    result.words_.resize(words_.size() + skipped + 1);
    for (size_t i = 0; i < words_.size(); ++i) {
        result.words_[i + skipped] |= words_[i] << shift;
        // A shift by 64 is undefined, so whole-word moves skip this. The next turn ORs its low
        // bits into the word set here.
        if (shift) result.words_[i + skipped + 1] = words_[i] >> (64 - shift);
    }
    result.Normalize();
    return result;
}

TBigInteger TBigInteger::operator>>(size_t bits) const {
    TBigInteger result;
    size_t skipped = bits / 64, shift = bits % 64;
    if (skipped >= words_.size()) return result;
    result.words_.assign(words_.begin() + ptrdiff_t(skipped), words_.end());
    for (size_t i = 0; shift && i < result.words_.size(); ++i) {
        uint64_t above = i + 1 < result.words_.size() ? result.words_[i + 1] : 0;
        result.words_[i] = result.words_[i] >> shift | above << (64 - shift);
    }
    result.Normalize();
    return result;
}

TBigInteger operator^(const TBigInteger& a, const TBigInteger& b) {
    const TBigInteger &longer = a.words_.size() < b.words_.size() ? b : a, &shorter = &longer == &a ? b : a;
    TBigInteger result = longer;
    for (size_t i = 0; i < shorter.words_.size(); ++i) result.words_[i] ^= shorter.words_[i];
    result.Normalize();
    return result;
}
TBigInteger operator&(const TBigInteger& a, const TBigInteger& b) {
    // Starts from the shorter operand, as words that only one side has would become 0 anyway.
    TBigInteger result = a.words_.size() < b.words_.size() ? a : b;
    for (size_t i = 0; i < result.words_.size(); ++i) result.words_[i] = a.words_[i] & b.words_[i];
    result.Normalize();
    return result;
}
TBigInteger operator|(const TBigInteger& a, const TBigInteger& b) { return a ^ b ^ (a & b); }

// ---------------------------------------------------------------- modular arithmetic

TBigInteger TBigInteger::ModPow(const TBigInteger& exponent, const TBigInteger& modulus) const {
    if (negative_ || exponent.negative_) throw EHxError(heNotPositiveExponents);
    TBigInteger m = modulus.Abs();
    if (m.IsOdd() && m != 1) return TModulus(m).Power(*this, exponent);
    // Even moduli and 1 come here, and a modulus of 0 throws in the remainder. Reducing the 1
    // makes the result 0 for modulus 1, even with exponent 0.
    TBigInteger base = *this % m, result = TBigInteger(1) % m;
    // Goes from the highest bit down: for exponent 5, binary 101, the powers are 1, 2, then 2 * 2
    // + 1 = 5.
    for (size_t bit = exponent.BitCount(); bit-- > 0;) {
        result = result * result % m;
        if (exponent.TestBit(bit)) result = result * base % m;
    }
    return result;
}

TBigInteger TBigInteger::ModInverse(const TBigInteger& modulus) const {
    // Euclid's steps, each remainder kept as a multiple of this modulo the modulus.
    TBigInteger a = modulus.Abs(), b = *this % modulus, factorA = 0, factorB = 1, quotient, remainder;
    // For 3 modulo 7, (a, b) goes from (7, 3) over (3, 1) to (1, 0) while factorA goes 0, 1, -2.
    // The last remainder brings -2 to 5, and 3 * 5 = 15 is 1 modulo 7.
    while (!b.IsZero()) {
        Divide(a, b, quotient, remainder);
        TBigInteger factor = factorA - quotient * factorB;
        a = std::move(b);
        b = std::move(remainder);
        factorA = std::move(factorB);
        factorB = std::move(factor);
    }
    // `a` is now the greatest common divisor; only when it is 1 is factorA an inverse.
    if (a != 1) throw EHxError(heValueHasNoInverse);
    return factorA % modulus;
}

TBigInteger TBigInteger::GCD(const TBigInteger& other) const {
    // A smaller `a` is merely swapped by the first step: (12, 18), (18, 12), (12, 6), (6, 0) gives
    // 6. With zero the other magnitude is the result.
    TBigInteger a = Abs(), b = other.Abs();
    while (!b.IsZero()) a = std::exchange(b, a % b);
    return a;
}

}  // namespace lumaris
