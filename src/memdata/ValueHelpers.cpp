/*
 * Converts single values between the forms a record needs: day counts with fractions, rounded
 * decimals, trimmed text, line ends, hexadecimal digits, half-precision floats, and an order for
 * text. The functions keep no state, though text comparison reads the locale of the process. The
 * date functions share one rule: the whole part is the day from 1899-12-30 and the fraction is the
 * time, counted away from zero. The templates hold the text loops, and the overloads behind them
 * choose character type and byte order.
 */
#include "memdata/ValueHelpers.h"

#include <bit>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "base/Text.h"

namespace lumaris {

double TimeStampToDateTime(TTimeStamp value) {
    if (value.Time < 0 || value.Date <= 0)
        throw EConvertError(Format("'%d.%d' is not a valid timestamp", value.Date, value.Time));
    const double days = value.Date - DateDelta, time = double(value.Time) / MSecsPerDay;
    // Before 1899-12-30 the time still runs forward from midnight, so it is subtracted: day number
    // 693593 at 06:00 has days = -1 and time = 0.25, which gives -1.25.
    return days >= 0 ? days + time : days - time;
}

TTimeStamp DateTimeToTimeStamp(double value) {
    const double day = std::trunc(value);
    // The negated test refuses NaN as well. The limit keeps the day plus DateDelta within int32_t.
    if (!(std::fabs(day) < 1e9)) throw EConvertError("Value is out of range");
    const auto time = int32_t(std::lround(std::fabs(value - day) * MSecsPerDay));
    // Rounding can reach 86400000, which is no time of day. For 1.9999999999 the product is about
    // 86399999.99, so the result is midnight of day 2.
    const bool isNextDay = time == MSecsPerDay;
    return {isNextDay ? 0 : time, int32_t(day) + DateDelta + isNextDay};
}

bool TryEncodeDateValue(int year, int month, int day, double& value) {
    if (year < 1 || year > 9999 || month < 1 || month > 12 || day < 1 || day > DaysInMonth(year, month)) return false;
    value = DayNumber(year, month, day) - DateDelta;
    return true;
}

bool TryEncodeTimeValue(int hour, int minute, int second, int msec, double& value) {
    if (hour < 0 || hour > 23 || minute < 0 || minute > 59 || second < 0 || second > 59 || msec < 0 || msec > 999)
        return false;
    // At most 86399999 / 86400000, so the time stays below 1 and cannot spill into the day.
    value = double(((hour * 60 + minute) * 60 + second) * 1000 + msec) / MSecsPerDay;
    return true;
}

bool TryEncodeDateTimeValue(int year, int month, int day, int hour, int minute, int second, int msec, double& value) {
    double date, time;
    // Both parts go to locals first, so a good date with a bad time leaves `value` untouched.
    if (!TryEncodeDateValue(year, month, day, date) || !TryEncodeTimeValue(hour, minute, second, msec, time))
        return false;
    value = date >= 0 ? date + time : date - time;
    return true;
}

double EncodeDateTimeValue(int year, int month, int day, int hour, int minute, int second, int msec) {
    double value;
    if (TryEncodeDateTimeValue(year, month, day, hour, minute, second, msec, value)) return value;
    throw EConvertError("Invalid argument to date encode");
}

double RoundToScale(double value, int scale) {
    if (scale <= 0 || !std::isnormal(value) || std::fabs(value) >= 0x1p50) return value;
    const double power = std::pow(10.0, scale), scaled = value * power;
    // A whole product needs no rounding, and returning the argument spares it the error of the
    // division. A product that overflows ends here too, because infinity equals its own trunc.
    if (scaled == std::trunc(scaled)) return value;
    // With scale 2, 0.125 becomes 12.5, then 13, then 0.13.
    return std::round(scaled) / power;
}

namespace {

// The result is a view into the caller's characters and must not outlive them.
template <class TChar>
std::basic_string_view<TChar> TrimmedRight(std::basic_string_view<TChar> text) {
    while (!text.empty() && (text.back() == ' ' || text.back() == 0)) text.remove_suffix(1);
    return text;
}

template <class TChar>
std::basic_string<TChar> Expanded(std::basic_string_view<TChar> text, TChar cr, TChar lf) {
    std::basic_string<TChar> result;
    result.reserve(text.size() + text.size() / 16);
    TChar before = 0;
    for (TChar c : text) {
        // `before` is the preceding input character, so complete pairs stay as they are:
        // "a\nb\r\n" becomes "a\r\nb\r\n".
        if (c == lf && before != cr) result += cr;
        result += c;
        before = c;
    }
    return result;
}

template <class TChar>
std::basic_string<TChar> Reduced(std::basic_string_view<TChar> text, TChar cr, TChar lf) {
    std::basic_string<TChar> result;
    result.reserve(text.size());
    // A carriage return is dropped only directly before a line feed. One at the end or on its own
    // stays, and "\r\r\n" becomes "\r\n".
    for (size_t i = 0; i < text.size(); ++i)
        if (text[i] != cr || i + 1 == text.size() || text[i + 1] != lf) result += text[i];
    return result;
}

}  // namespace

std::string_view TrimRightText(std::string_view text) { return TrimmedRight(text); }
std::u16string_view TrimRightText(std::u16string_view text) { return TrimmedRight(text); }

std::string ExpandLFToCRLF(std::string_view text) { return Expanded(text, '\r', '\n'); }
std::u16string ExpandLFToCRLF(std::u16string_view text) { return Expanded(text, u'\r', u'\n'); }
std::string RemoveCRFromCRLF(std::string_view text) { return Reduced(text, '\r', '\n'); }
std::u16string RemoveCRFromCRLF(std::u16string_view text) { return Reduced(text, u'\r', u'\n'); }
// The units are not swapped for the search; the two characters to look for are given with their
// bytes swapped instead.
std::u16string ExpandLFToCRLFWideBE(std::u16string_view text) { return Expanded(text, u'\x0D00', u'\x0A00'); }
std::u16string RemoveCRFromCRLFWideBE(std::u16string_view text) { return Reduced(text, u'\x0D00', u'\x0A00'); }

TBytes HexTextToBytes(std::string_view text) {
    const auto digit = [](char c) {
        // The last branch relies on inRange, which stops at 'f'. A character such as 'G' falls
        // through to 0, so "4G" gives 0x40.
        return c >= '0' && c <= '9' ? c - '0' : c >= 'A' && c <= 'F' ? c - 'A' + 10 : c >= 'a' ? c - 'a' + 10 : 0;
    };
    const auto inRange = [](char c) { return c >= '0' && c <= 'f'; };
    TBytes bytes;
    // An odd digit at the end is dropped: "1A2" gives the one byte 0x1A.
    for (size_t i = 0; i + 1 < text.size() && inRange(text[i]) && inRange(text[i + 1]); i += 2)
        bytes.push_back(uint8_t(digit(text[i]) << 4 | digit(text[i + 1])));
    return bytes;
}

std::string HexDigitsOf(const TVariant& value) {
    if (const auto* bytes = value.Get<TBytes>()) return ToHex(bytes->data(), bytes->size());
    std::string digits = value.AsText();
    if (digits.find_first_not_of("0123456789ABCDEFabcdef") != digits.npos)
        throw EConvertError("ORA-01465: invalid hex number");
    return digits;
}

uint16_t SingleToHalf(float value) {
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 16 & 0x8000, mantissa = bits & 0x7FFFFF;
    // Moves the exponent from the bias of 127 to that of 15, so 143 is the 255 of infinity and
    // NaN.
    const int exponent = int(bits >> 23 & 0xFF) - 127 + 15;
    if (exponent == 143) {  // infinity or NaN, which must keep a mantissa
        const uint32_t payload = mantissa >> 13;
        // A NaN with nothing in its upper ten mantissa bits would turn into infinity, so it gets
        // 0x200.
        return uint16_t(sign | 0x7C00 | (mantissa && !payload ? 0x200 : payload));
    }
    if (exponent < -10) return 0;
    if (exponent <= 0) {  // too small for a normal half
        // Makes the implied leading one explicit and shifts it to the fixed exponent of subnormal
        // halves. 2^-25 has exponent -10 and is shifted to 0x1000; the rounding below makes it 1,
        // the smallest half.
        const uint32_t shifted = (mantissa | 0x800000) >> (1 - exponent);
        return uint16_t(sign | (shifted + 0x1000) >> 13);
    }
    // A carry out of the mantissa raises the exponent, up to infinity.
    const uint32_t magnitude = (uint32_t(exponent) << 23) + mantissa + 0x1000;
    // 65504 stays 0x7BFF, while 65520 has mantissa 0x7FF000, carries into exponent 31 and becomes
    // infinity.
    return uint16_t(sign | (magnitude >= 31u << 23 ? 0x7C00 : magnitude >> 13));
}

float HalfToSingle(uint16_t half) {
    const uint32_t sign = uint32_t(half & 0x8000) << 16, exponent = half >> 10 & 31, mantissa = half & 0x3FF;
    if (exponent == 0) {
        const float value = float(mantissa) * 0x1p-24f;
        return sign ? -value : value;
    }
    // 112 is the difference of the biases, 127 - 15. Exponent 31 goes to 255, so infinity and NaN
    // stay what they are.
    return std::bit_cast<float>(sign | (exponent == 31 ? 255 : exponent + 112) << 23 | mantissa << 13);
}

bool HalfGreater(uint16_t a, uint16_t b) {
    const int magnitudeA = a & 0x7FFF, magnitudeB = b & 0x7FFF;
    if (magnitudeA > 0x7C00 || magnitudeB > 0x7C00) return false;
    // As signed numbers the magnitudes sort like the values, and both zeros become 0, so neither
    // is greater.
    return (a & 0x8000 ? -magnitudeA : magnitudeA) > (b & 0x8000 ? -magnitudeB : magnitudeB);
}

int CompareText(std::string_view a, std::string_view b, bool ignoreCase) {
    if (ignoreCase) return CompareText(UpperText(a), UpperText(b), false);
    // With a null pointer setlocale only reports the current locale and changes nothing.
    const char* locale = std::setlocale(LC_COLLATE, nullptr);
    const bool byCode = !locale || std::string_view(locale) == "C" || std::string_view(locale) == "POSIX";
    // The locale's order is for texts that end with a zero.
    if (!byCode && a.find('\0') == a.npos && b.find('\0') == b.npos)
        if (const int order = std::strcoll(std::string(a).c_str(), std::string(b).c_str())) return order < 0 ? -1 : 1;
    // Also decides when the locale finds two texts equal, so different texts do not compare as 0.
    const int order = a.compare(b);
    return order < 0 ? -1 : order > 0;
}

}  // namespace lumaris
