/*
 * Converts Oracle NUMBER values to and from integers, doubles, decimal text and TBcd. A NUMBER is
 * a header byte with sign and base-100 exponent, followed by up to 20 base-100 digits. Reading
 * starts with KindOf, which picks out zero and the infinities, and goes on through Pairs in base
 * 100 or Decimal in base 10. Writing collects digits in a Decimal, or straight from an integer,
 * and Finish adds header, complement and terminator. Encoded results have no trailing zero pairs,
 * which Compare relies on.
 */
#include "oravalues/Number.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <limits>

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr uint8_t Zero = 0x80;
constexpr uint8_t Terminator = 102;
constexpr int MaxPairs = 20;
// The bounds keep the header byte in the half of its sign: 193 + exponent spans 128 to 255, 62 -
// exponent spans 127 to 0.
constexpr int MinExponent = -65, MaxExponent = 62;  // of base 100

constexpr auto NotValid = "'%s' is not a valid Oracle Number value";
constexpr auto NoBcd = "Cannot convert to Number to BCD";
constexpr auto NumericOverflow = "ORA-01426: numeric overflow";

[[noreturn]] void Malformed() { throw EConvertError("Invalid Oracle Number value"); }

enum class Kind { Finite, Zero, Infinity, MinusInfinity };

Kind KindOf(TByteView number) {
    if (number.empty() || number.size() > 21) Malformed();
    if (number.size() == 1 && number[0] == Zero) return Kind::Zero;
    if (number.size() == 1 && number[0] == 0) return Kind::MinusInfinity;
    if (number.size() == 2 && number[0] == 0xFF && number[1] == 101) return Kind::Infinity;
    return Kind::Finite;
}

// The base-100 digits of a finite NUMBER where they lie.
struct Pairs {
    // Points into the caller's bytes, which must outlive it. KindOf has to run first, as the first
    // byte is read without a length test. Header bytes 193 and 62 both mean exponent 0.
    explicit Pairs(TByteView number)
        : negative(!(number[0] & 0x80)), digits(number.data() + 1), count(int(number.size()) - 1) {
        if (negative && number.back() == Terminator) --count;
        if (count < 1 || count > MaxPairs) Malformed();
        exponent = ((negative ? ~number[0] : number[0]) & 0x7F) - 65;
    }

    unsigned operator[](int i) const {
        // Unsigned arithmetic lets one test catch both ends: a positive digit byte of 0 wraps to a
        // huge value.
        unsigned digit = negative ? 101u - digits[i] : digits[i] - 1u;
        if (digit > 99) Malformed();
        return digit;
    }

    bool negative;
    const uint8_t* digits;
    int count;
    int exponent;
};

// The same as decimal digits: value = +-d.ddd * 10^exponent, no 0 at either end.
struct Decimal {
    bool negative = false;
    int exponent = 0;
    int count = 0;
    uint8_t digits[2 * MaxPairs];

    Decimal() = default;
    // For 150 the pairs 01 50 give the digits 0150 with exponent 3; dropping the leading 0 leaves
    // 15 with exponent 2. Pairs that are all zero leave count 0, which callers treat as zero.
    explicit Decimal(const Pairs& pairs) : negative(pairs.negative), exponent(pairs.exponent * 2 + 1) {
        for (int i = 0; i < pairs.count; ++i) {
            unsigned pair = pairs[i];
            digits[count++] = uint8_t(pair / 10);
            digits[count++] = uint8_t(pair % 10);
        }
        int zeros = 0;
        while (zeros < count && digits[zeros] == 0) ++zeros;
        std::copy(digits + zeros, digits + count, digits);
        count -= zeros;
        exponent -= zeros;
        while (count > 0 && digits[count - 1] == 0) --count;
    }
};

// Writes sign, exponent and terminator around `count` digits that stand in value.Bytes
// from byte 1 on as d + 1.
void Finish(TOCINumberValue& value, bool negative, int exponent, int count) {
    value.Length = uint8_t(count + 1);
    if (!negative) {
        value.Bytes[0] = uint8_t(193 + exponent);
        return;
    }
    value.Bytes[0] = uint8_t(62 - exponent);
    // Turns d + 1 into 101 - d, so that larger magnitudes sort lower: -5 becomes 62 96 102.
    for (int i = 1; i <= count; ++i) value.Bytes[i] = uint8_t(102 - value.Bytes[i]);
    // The terminator is above any digit byte, so -1 (62 100 102) sorts after -1.01 (62 100 100
    // 102). Twenty pairs leave no room for it.
    if (count < MaxPairs) value.Bytes[value.Length++] = Terminator;
}

// Positive digit bytes end at 100 and finite values have at least two bytes, so both infinities
// sort outside the finite range.
constexpr TOCINumberValue PlusInfinity{2, {0xFF, 101}}, MinusInfinity{1, {0}};
TOCINumberValue ZeroValue() { return {1, {Zero}}; }

// False when the decimal has more digits than a NUMBER.
bool Encode(const Decimal& decimal, TOCINumberValue& value) {
    // The shift rounds down for negatives too: -1 and -2 both give -1, as .5 is the pair 50 and
    // .05 the pair 05.
    int exponent = decimal.exponent >> 1;
    if (decimal.count == 0 || exponent < MinExponent) {
        value = ZeroValue();
        return true;
    }
    if (exponent > MaxExponent) throw EConvertError(NumericOverflow);
    int lead = decimal.exponent & 1 ? 0 : 1;  // an even exponent: the first pair is "0d"
    int count = (decimal.count + lead + 1) / 2;
    // Forty digits fit only when the first one fills the tens of its pair; after a leading 0 there
    // is room for 39.
    if (count > MaxPairs) return false;
    std::fill_n(value.Bytes + 1, count, uint8_t(1));
    for (int i = 0; i < decimal.count; ++i) {
        int place = i + lead;
        value.Bytes[1 + place / 2] += uint8_t(place & 1 ? decimal.digits[i] : decimal.digits[i] * 10);
    }
    Finish(value, decimal.negative, exponent, count);
    return true;
}

// Ten pairs hold any uint64_t. Trailing zero pairs are dropped and remain only in the exponent:
// 1500 splits into 15 and 00 and is stored as the pair 15 with exponent 1, bytes 194 16.
TOCINumberValue EncodeInteger(uint64_t value, bool negative) {
    if (value == 0) return ZeroValue();
    uint8_t pairs[10] = {};
    int first = 10;
    for (; value; value /= 100) pairs[--first] = uint8_t(value % 100 + 1);
    int exponent = 9 - first, last = 9;
    while (pairs[last] == 1) --last;
    TOCINumberValue result;
    std::copy(pairs + first, pairs + last + 1, result.Bytes + 1);
    Finish(result, negative, exponent, last - first + 1);
    return result;
}

// Exact in 64 bits of mantissa: 5^27 is below 2^63.
constexpr int MaxExactPower = 27;
constexpr auto PowersOfTen = [] {
    std::array<long double, MaxExactPower + 1> powers{};
    powers[0] = 1;
    for (int i = 1; i <= MaxExactPower; ++i) powers[i] = powers[i - 1] * 10;
    return powers;
}();
// ToRealExactly needs the x87 format: the mantissa fills the first eight bytes and has 11 bits
// more than a double's, the ones it masks with 0x7FF.
static_assert(std::numeric_limits<long double>::digits == 64);

// mantissa * 10^power by one rounding to 64 bits and one to 53. Two roundings go wrong
// only when the first lands exactly between two doubles: false then.
bool ToRealExactly(uint64_t mantissa, int power, double& value) {
    if (power < -MaxExactPower || power > MaxExactPower) return false;
    long double wide = power < 0 ? mantissa / PowersOfTen[-power] : mantissa * PowersOfTen[power];
    if ((Load<uint64_t>(&wide) & 0x7FF) == 0x400) return false;
    value = double(wide);
    return true;
}

}  // namespace

// The first byte is the length, and the view points into buffer. Length 0 passes here and is
// refused by KindOf.
TByteView OCINumberBytes(const void* buffer) {
    auto bytes = static_cast<const uint8_t*>(buffer);
    if (bytes[0] > 21) Malformed();
    return {bytes + 1, bytes[0]};
}

// The encoding sorts as unsigned bytes, and a prefix comes before the longer value: 1 (193 2)
// before 1.01 (193 2 2). Both sides must be free of trailing zero pairs, or equal values would
// differ.
int TOCINumber::Compare(TByteView a, TByteView b) {
    int order = std::memcmp(a.data(), b.data(), std::min(a.size(), b.size()));
    if (order == 0) return a.size() < b.size() ? -1 : a.size() > b.size();
    return order < 0 ? -1 : 1;
}

TOCINumberValue TOCINumber::FromUInt(uint64_t value) { return EncodeInteger(value, false); }
TOCINumberValue TOCINumber::FromInt(int64_t value) {
    // Negating as unsigned also covers INT64_MIN, whose magnitude does not fit int64_t.
    return EncodeInteger(value < 0 ? 0 - uint64_t(value) : uint64_t(value), value < 0);
}

TNumberFit TOCINumber::ToInt(TByteView number, int64_t& value) {
    Kind kind = KindOf(number);
    if (kind != Kind::Finite) {
        if (kind != Kind::Zero) return TNumberFit::Overflow;
        value = 0;
        return TNumberFit::Exact;
    }
    Pairs pairs(number);
    // The number of pairs before the point. 1500 has one stored pair but whole is 2, so a zero
    // pair is appended below; 0.5 has whole 0 and gives 0 as Truncated.
    int whole = pairs.exponent + 1;
    // Below 10^19 ten pairs fit 64 bits.
    if (whole > 10 || (whole == 10 && pairs[0] > 9)) return TNumberFit::Overflow;
    uint64_t magnitude = 0;
    int taken = std::clamp(whole, 0, pairs.count);
    for (int i = 0; i < taken; ++i) magnitude = magnitude * 100 + pairs[i];
    for (int i = taken; i < whole; ++i) magnitude *= 100;
    if (magnitude > uint64_t(INT64_MAX) + pairs.negative) return TNumberFit::Overflow;
    value = int64_t(pairs.negative ? 0 - magnitude : magnitude);
    return taken == pairs.count ? TNumberFit::Exact : TNumberFit::Truncated;
}

int64_t TOCINumber::ToInt(TByteView number) {
    int64_t value;
    if (ToInt(number, value) == TNumberFit::Overflow)
        throw EConvertError("ORA-01455: converting column overflows integer datatype");
    return value;
}

TOCINumberValue TOCINumber::FromReal(double value) {
    if (std::isnan(value)) throw EConvertError(Format(NotValid, "NaN"));
    if (std::isinf(value)) return value > 0 ? PlusInfinity : MinusInfinity;
    if (std::fabs(value) < 0x1p53 && value == std::trunc(value)) return FromInt(int64_t(value));

    // Few places are common. 15 digits tell every double apart, so this is its shortest form.
    if (double scaled = std::round(value * 10000); std::fabs(scaled) < 1e15 && scaled / 10000 == value) {
        TOCINumberValue result = FromInt(int64_t(scaled));
        // Divides by 10000, two steps of the base-100 exponent; a negative header counts the other
        // way. 1.5 goes through 15000 with header 195 to 193.
        result.Bytes[0] = uint8_t(result.Bytes[0] + (value < 0 ? 2 : -2));
        return result;
    }

    Decimal decimal;
    // Takes digits and exponent from text like "1.25e-07", stepping over a '+' because from_chars
    // refuses it. The exponent is read again after rounding, since a carry can change it.
    auto read = [&](const std::to_chars_result& result, const char* text) {
        decimal.count = 0;
        for (; *text != 'e'; ++text)
            if (*text != '.') decimal.digits[decimal.count++] = uint8_t(*text - '0');
        text += text[1] == '+' ? 2 : 1;
        std::from_chars(text, result.ptr, decimal.exponent);
    };
    char text[40];
    read(std::to_chars(text, text + sizeof text, std::fabs(value), std::chars_format::scientific), text);
    // An even exponent spends half of the first pair on a 0. 0.30000000000000004 has 17 digits and
    // exponent -1, so it is formatted again with 16 and stored as 0.3.
    int digits = decimal.exponent & 1 ? 16 : 15;  // eight pairs
    if (decimal.count > digits)
        read(std::to_chars(text, text + sizeof text, std::fabs(value), std::chars_format::scientific, digits - 1),
             text);
    while (decimal.digits[decimal.count - 1] == 0) --decimal.count;
    decimal.negative = value < 0;
    TOCINumberValue result;
    Encode(decimal, result);
    return result;
}

double TOCINumber::ToReal(TByteView number) {
    switch (KindOf(number)) {
        case Kind::Zero: return 0;
        case Kind::Infinity: return std::numeric_limits<double>::infinity();
        case Kind::MinusInfinity: return -std::numeric_limits<double>::infinity();
        case Kind::Finite: break;
    }
    Pairs pairs(number);
    double value;
    if (pairs.count <= 9) {
        uint64_t mantissa = 0;
        // Up to 18 digits fit uint64_t as one integer, scaled afterwards: 1.5 is 150 with power
        // -2.
        for (int i = 0; i < pairs.count; ++i) mantissa = mantissa * 100 + pairs[i];
        if (ToRealExactly(mantissa, 2 * (pairs.exponent + 1 - pairs.count), value))
            return pairs.negative ? -value : value;
    }
    // The remaining values go through text, which from_chars rounds correctly. It takes at most 40
    // digits, the 'e' and a four-character power.
    char text[2 * MaxPairs + 8];
    char* end = text;
    for (int i = 0; i < pairs.count; ++i) {
        unsigned pair = pairs[i];
        *end++ = char('0' + pair / 10);
        *end++ = char('0' + pair % 10);
    }
    *end++ = 'e';
    end = std::to_chars(end, text + sizeof text, 2 * (pairs.exponent + 1 - pairs.count)).ptr;
    std::from_chars(text, end, value);
    return pairs.negative ? -value : value;
}

TOCINumberValue TOCINumber::FromText(std::string_view text) {
    auto fail = [&]() { throw EConvertError(Format(NotValid, text)); };
    auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    size_t i = 0, end = text.size();
    while (i < end && text[i] == ' ') ++i;
    while (end > i && text[end - 1] == ' ') --end;
    const std::string_view trimmed = text.substr(i, end - i);
    if (trimmed == "~") return PlusInfinity;
    if (trimmed == "-~") return MinusInfinity;

    Decimal decimal;
    if (i < end && (text[i] == '-' || text[i] == '+')) decimal.negative = text[i++] == '-';
    int64_t whole = 0;    // digits before the point, from the first one that is not 0
    int64_t pending = 0;  // zeros that count only when another digit follows
    int64_t seen = 0;     // digits since the first one that is not 0
    bool anyDigit = false, point = false, tooLong = false;
    for (; i < end; ++i) {
        if (text[i] == '.' && !point) {
            point = true;
            continue;
        }
        if (!isDigit(text[i])) break;
        anyDigit = true;
        uint8_t digit = uint8_t(text[i] - '0');
        if (seen == 0 && digit == 0) {
            // Zeros right after the point make whole negative: "0.005" gives -2 and exponent -3,
            // while "1200" gives 4 and exponent 3.
            whole -= point;
            continue;
        }
        ++seen;
        whole += !point;
        if (digit == 0) {
            ++pending;
            continue;
        }
        // Pending zeros count here because they are about to be stored. Zeros at the end never get
        // this far, so a 1 with 100 zeros is not too long.
        if (decimal.count + pending >= 2 * MaxPairs) {
            tooLong = true;
            continue;
        }
        for (; pending; --pending) decimal.digits[decimal.count++] = 0;
        decimal.digits[decimal.count++] = digit;
    }
    if (!anyDigit) fail();

    int64_t exponent = 0;
    if (i < end) {
        if (text[i] != 'e' && text[i] != 'E') fail();
        ++i;
        bool down = i < end && text[i] == '-';
        if (i < end && (text[i] == '-' || text[i] == '+')) ++i;
        if (i == end) fail();
        for (; i < end; ++i) {
            if (!isDigit(text[i])) fail();
            exponent = std::min<int64_t>(exponent * 10 + (text[i] - '0'), INT32_MAX);
        }
        if (down) exponent = -exponent;
    }
    // The sum is formed before the clamp, so a long run of digits can cancel against the exponent.
    // At either limit Encode already reports overflow or gives zero.
    decimal.exponent = int(std::clamp<int64_t>(whole - 1 + exponent, -1000, 1000));
    TOCINumberValue result;
    if (tooLong || !Encode(decimal, result)) fail();
    return result;
}

// Writes plain notation without an exponent, a 0 before the point or a terminating null, and
// returns the length: 0.005 is ".005". The overload below passes a buffer of MaxTextSize.
size_t TOCINumber::ToText(TByteView number, char* buffer) {
    auto copy = [&](std::string_view text) { return text.copy(buffer, text.size()); };
    switch (KindOf(number)) {
        case Kind::Zero: return copy("0");
        case Kind::Infinity: return copy("~");
        case Kind::MinusInfinity: return copy("-~");
        case Kind::Finite: break;
    }
    Decimal decimal{Pairs(number)};
    if (decimal.count == 0) return copy("0");
    char* out = buffer;
    if (decimal.negative) *out++ = '-';
    int whole = decimal.exponent + 1;
    if (whole <= 0) {
        *out++ = '.';
        out = std::fill_n(out, -whole, '0');
    }
    for (int i = 0; i < decimal.count; ++i) {
        // With whole at 0 the point is already written, hence the second test.
        if (i == whole && i > 0) *out++ = '.';
        *out++ = char('0' + decimal.digits[i]);
    }
    if (whole > decimal.count) out = std::fill_n(out, whole - decimal.count, '0');
    return size_t(out - buffer);
}

std::string TOCINumber::ToText(TByteView number) {
    char buffer[MaxTextSize];
    return {buffer, ToText(number, buffer)};
}

TOCINumberValue TOCINumber::FromBCD(const TBcd& value) {
    int first = 0, last = value.Precision;
    // An excessive precision or bit 0x40 in SignPlaces gives zero, not an error.
    if (last > 64 || value.SignPlaces & 0x40) return ZeroValue();
    while (first < last && value.Digit(first) == 0) ++first;
    while (last > first && value.Digit(last - 1) == 0) --last;
    Decimal decimal;
    decimal.negative = value.Negative();
    // The digits 0150 with two places have first at 1, so 4 - 2 - 1 - 1 = 0 and the value is 1.5.
    decimal.exponent = value.Precision - value.Places() - first - 1;
    TOCINumberValue result;
    bool fits = last - first <= 2 * MaxPairs;
    for (int i = first; fits && i < last; ++i) decimal.digits[decimal.count++] = uint8_t(value.Digit(i));
    if (!fits || !Encode(decimal, result)) throw EConvertError(Format(NotValid, BcdToText(value)));
    return result;
}

TBcd TOCINumber::ToBCD(TByteView number) {
    TBcd result;
    Kind kind = KindOf(number);
    if (kind == Kind::Zero) return result;
    if (kind != Kind::Finite) throw EConvertError(NoBcd);
    Decimal decimal{Pairs(number)};
    if (decimal.count == 0) return result;
    int whole = decimal.exponent + 1;
    int zeros = std::max(-whole, 0);  // between the point and the first digit
    // 0.005 has whole -2, so two zeros, precision 3 and three places; 1500 has whole 4, so
    // precision 4 and no places.
    int precision = std::max(zeros + decimal.count, whole);
    int places = std::max(decimal.count - whole, 0);
    // 63 is the most that stays below bit 0x40 of SignPlaces, which FromBCD would turn into zero.
    if (precision > 64 || places > 63) throw EConvertError(NoBcd);
    result.Precision = uint8_t(precision);
    result.SignPlaces = uint8_t(places | (decimal.negative ? 0x80 : 0));
    for (int i = 0; i < decimal.count; ++i) result.SetDigit(zeros + i, decimal.digits[i]);
    return result;
}

}  // namespace lumaris
