/*
 * Converts decimals between the packed form and text, integers, doubles and currency amounts, and
 * compares or rescales them. Text is the common route: integers are packed from their printed
 * digits, parsed input is first reduced to a digit string and the position of its point, and the
 * ways back to double and int64 read the printed form. NormalizeBcd moves digits to another
 * precision and scale, and both currency functions build on it. No state is kept between calls,
 * but zero tests and comparisons rely on unused digits being 0, which holds because results start
 * from an empty TBcd.
 */
#include "base/Bcd.h"

#include <algorithm>
#include <cmath>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

namespace {

constexpr int MaxDigits = 64;

// `digits` holds '0' to '9' only, `places` of them behind the point.
TBcd Pack(std::string_view digits, int places, bool negative) {
    // Needs 1 to 64 digits and at most 63 places: neither SetDigit nor the masks check that, so
    // callers cut the text first.
    TBcd result;
    result.Precision = uint8_t(digits.size());
    result.SignPlaces = uint8_t(places | (negative ? 0x80 : 0));
    for (size_t i = 0; i < digits.size(); ++i) result.SetDigit(int(i), digits[i] - '0');
    return result;
}

}  // namespace

TBcd BcdFromUInt64(uint64_t value) { return Pack(std::to_string(value), 0, false); }

TBcd BcdFromInt64(int64_t value) {
    // Subtracting from 0 in unsigned arithmetic gives the magnitude even of the lowest int64,
    // whose negation has no signed form.
    TBcd result = BcdFromUInt64(value < 0 ? 0 - uint64_t(value) : uint64_t(value));
    if (value < 0) result.SignPlaces |= 0x80;
    return result;
}

bool TryBcdFromText(std::string_view text, TBcd& value) {
    text = Trim(text);
    bool negative = !text.empty() && text[0] == '-';
    if (!text.empty() && (text[0] == '-' || text[0] == '+')) text.remove_prefix(1);

    std::string digits;
    // The number of digits met before the point, -1 while there is none. A second point ends the
    // loop and is then refused, as it is no exponent mark.
    int64_t point = -1;
    size_t i = 0;
    for (; i < text.size(); ++i) {
        if (text[i] == '.' && point < 0) point = int64_t(digits.size());
        else if (text[i] >= '0' && text[i] <= '9') digits += text[i];
        else break;
    }
    if (digits.empty()) return false;
    int64_t exponent = 0;
    if (i < text.size()) {
        if ((text[i] != 'e' && text[i] != 'E') || !TryToInt64(text.substr(i + 1), exponent)) return false;
        // The exponent can't be empty or have a blank or control character at either end, whatever
        // the number parser tolerates: "1e 5" is refused.
        if (i + 1 == text.size() || uint8_t(text[i + 1]) < 33 || uint8_t(text.back()) < 33) return false;
    }
    if (point < 0) point = int64_t(digits.size());

    size_t zeros = digits.find_first_not_of('0');
    // Any zero becomes the plain one: "-0.00" loses its sign and its places.
    if (zeros == std::string::npos) {
        value = Pack("0", 0, false);
        return true;
    }
    digits.erase(0, zeros);
    // Limits the exponent so that the sum below can't overflow.
    if (exponent > 1000 || exponent < -100000) exponent = exponent > 0 ? 1000 : -100000;
    // "0.0505" arrives as digits 00505 with point 1; without 2 zeros it is 505 with point -1, and
    // the zero inserted below makes it 0505 with 4 places. "12.5e3" is 125 with point 5 and is
    // filled up to 12500.
    point += exponent - int64_t(zeros);  // digits before the point; negative: zeros after it
    if (point > MaxDigits) return false;
    if (point > int64_t(digits.size())) digits.append(size_t(point) - digits.size(), '0');
    if (point < 0) {
        digits.insert(0, size_t(std::min<int64_t>(-point, MaxDigits)), '0');
        point = 0;
    }
    // Places fill 6 bits: 63 at most.
    size_t room = size_t(std::min<int64_t>(MaxDigits, point + 63));
    if (digits.size() > room) digits.resize(room);
    if (digits.empty()) digits = "0";
    value = Pack(digits, int(int64_t(digits.size()) - std::min<int64_t>(point, int64_t(digits.size()))), negative);
    return true;
}

TBcd BcdFromText(std::string_view text) {
    TBcd value;
    if (!TryBcdFromText(text, value)) throw EConvertError(Format("'%s' is not a valid BCD value", text));
    return value;
}

TBcd BcdFromDouble(double value) { return BcdFromText(DoubleToText(value)); }

std::string BcdToText(const TBcd& value) {
    std::string result;
    // Negative when there are more places than digits: the single digit 5 with 2 places gives -1,
    // and one filling zero makes "0.05".
    int whole = value.Precision - value.Places();
    if (value.Negative()) result += '-';
    if (whole <= 0) result += '0';
    for (int i = 0; i < whole; ++i) result += char('0' + value.Digit(i));
    if (value.Places() > 0) {
        result += '.';
        for (int i = whole; i < 0; ++i) result += '0';  // fewer digits than places
        for (int i = whole > 0 ? whole : 0; i < value.Precision; ++i) result += char('0' + value.Digit(i));
    }
    return result;
}

double BcdToDouble(const TBcd& value) { return ToDouble(BcdToText(value)); }

int64_t BcdToInt64(const TBcd& value) {
    std::string text = BcdToText(value);
    return ToInt64(text.substr(0, text.find('.')));
}

int GetBcdSignificantDigits(const TBcd& value) {
    int first = 0, last = value.Precision - 1;
    while (first <= last && value.Digit(first) == 0) ++first;
    while (last >= first && value.Digit(last) == 0) --last;
    return last - first + 1;
}

int GetBcdScaleUsed(const TBcd& value) {
    int unused = 0;
    // The bound by Precision matters when there are fewer digits than places. For 12.50 one digit
    // is unused, which leaves 1 place.
    while (unused < value.Places() && unused < value.Precision && value.Digit(value.Precision - 1 - unused) == 0)
        ++unused;
    return unused == value.Precision ? 0 : value.Places() - unused;
}

bool IsBcdZero(const TBcd& value) {
    return std::all_of(value.Digits.begin(), value.Digits.end(), [](uint8_t pair) { return pair == 0; });
}

bool NormalizeBcd(const TBcd& source, TBcd& target, int precision, int scale) {
    if (precision > MaxDigits) return false;
    TBcd result;
    result.Precision = uint8_t(precision);
    result.SignPlaces = uint8_t((source.SignPlaces & 0x80) | scale);
    // Digit i of the source is digit i - shift of the result.
    int shift = (source.Precision - source.Places()) - (precision - scale);
    bool complete = true;
    for (int i = 0; i < source.Precision; ++i) {
        // 12.5 put into 6 digits with 3 places: shift is 2 - 3 = -1, so the digits 1, 2, 5 go to
        // places 1, 2, 3 and give 012.500.
        int digit = source.Digit(i), place = i - shift;
        if (place >= 0 && place < precision) result.SetDigit(place, digit);
        else if (digit != 0) complete = false;
    }
    // Assigned only now because source and target may be the same object, as in CurrToBcdFixed.
    target = result;
    return complete;
}

TBcd CurrToBcdFixed(int64_t tenThousandths) {
    TBcd value = BcdFromInt64(tenThousandths);
    // The places are still 0 here, so this sets them to 4 and 12345 reads as 1.2345. At most 19
    // digits come in, so 32 have room for them all.
    value.SignPlaces |= 4;
    NormalizeBcd(value, value, 32, 4);
    return value;
}

int64_t BcdToCurrValue(const TBcd& value) {
    BcdToInt64(value);  // refuses what would lose digits at the front
    TBcd amount;
    NormalizeBcd(value, amount, MaxDigits, 4);
    // Dropping the places turns the amount into a count of ten-thousandths: 1.23456 was cut to
    // 1.2345 and is now 12345.
    amount.SignPlaces &= 0x80;
    return BcdToInt64(amount);
}

int CompareBcd(const TBcd& a, const TBcd& b) {
    // Zero has sign 0 whatever its sign bit says, so -0 equals 0.
    const int signA = IsBcdZero(a) ? 0 : a.Negative() ? -1 : 1, signB = IsBcdZero(b) ? 0 : b.Negative() ? -1 : 1;
    if (signA != signB || signA == 0) return (signA > signB) - (signA < signB);
    // Digit by digit from the highest power of ten that either has.
    const int wholeA = a.Precision - a.Places(), wholeB = b.Precision - b.Places();
    // Digits that a value doesn't hold count as 0, which makes 1.5 equal to 1.50 and lets 12.5 be
    // compared with 3 from the tens on.
    const auto digit = [](const TBcd& v, int index) { return index >= 0 && index < v.Precision ? v.Digit(index) : 0; };
    for (int power = std::max(wholeA, wholeB) - 1; power >= -std::max(a.Places(), b.Places()); --power) {
        const int left = digit(a, wholeA - 1 - power), right = digit(b, wholeB - 1 - power);
        if (left != right) return left > right ? signA : -signA;
    }
    return 0;
}

double IntPower10(unsigned exponent) {
    static constexpr double powers[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8, 1e9,
                                        1e10, 1e11, 1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18};
    double result = 1;
    // 40 takes two rounds and leaves 4: 1e18 * 1e18 * 1e4.
    for (; exponent > 18; exponent -= 18) result *= 1e18;
    return result * powers[exponent];
}

unsigned LargestSmallFactorProduct(unsigned number, unsigned limit) {
    uint64_t product = 1;
    for (unsigned factor : {7, 5, 3, 2}) {
        // Greedy: of 60 with limit 20 it takes 5, then 3, and stops at 15 because 30 is too much.
        // The 64-bit product can't overflow before the comparison.
        for (; number > 1 && number % factor == 0 && product * factor <= limit; number /= factor) product *= factor;
        if (product == limit) break;
    }
    return unsigned(product);
}

}  // namespace lumaris
