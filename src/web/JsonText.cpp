/*
 * Turns the contents of JSON strings, dates, object identifiers and 128-bit decimals into text and
 * back. No state is kept between calls. Escaping goes by one table with an entry per byte;
 * unescaping runs from backslash to backslash and joins surrogate pairs. Bad input shows in two
 * ways: ParseJSONDate and StrToDecimal128 return false, HexToObjectId and ParseISODateTime throw.
 * Decimals are handled as strings of digits and packed into two words only at the end.
 */
#include "web/JsonText.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/Text.h"

namespace lumaris {

namespace {

// How each byte of a string is escaped: 0 as it is, 'u' as \u00XX, else the letter.
constexpr auto Escapes = [] {
    std::array<char, 256> table{};
    // Has to come first: the short escapes below replace 'u' for their bytes. From 32 up only the
    // quote and the backslash get an entry, so UTF-8 sequences pass unchanged.
    for (int c = 0; c < 32; ++c) table[size_t(c)] = 'u';
    table['\b'] = 'b';
    table['\t'] = 't';
    table['\n'] = 'n';
    table['\f'] = 'f';
    table['\r'] = 'r';
    table['"'] = '"';
    table['\\'] = '\\';
    return table;
}();

int HexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    c = AsciiLower(c);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

// The code unit of "\uXXXX" at this place, or -1.
int CodeUnitAt(std::string_view text, size_t position) {
    // A position at the very end of the text is allowed and gives -1; one beyond it would make
    // substr throw.
    if (text.substr(position, 2) != "\\u" || text.size() < position + 6) return -1;
    int unit = 0;
    for (char c : text.substr(position + 2, 4)) {
        int digit = HexDigit(c);
        if (digit < 0) return -1;
        unit = unit * 16 + digit;
    }
    return unit;
}

}  // namespace

std::string_view Unquote(std::string_view text) {
    return text.size() > 1 && text.front() == '"' && text.back() == '"' ? text.substr(1, text.size() - 2) : text;
}

void AppendEscaped(std::string& target, std::string_view text, bool escapeSlash) {
    // `start` is the first byte not yet copied. Plain runs are appended in one piece when an
    // escape interrupts them: for a, line feed, b the loop appends "a" and the escape, and the
    // last append adds "b".
    size_t start = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        char c = text[i], escape = Escapes[uint8_t(c)];
        if (c == '/' && escapeSlash) escape = '/';
        if (!escape) continue;
        target.append(text, start, i - start);
        start = i + 1;
        target += '\\';
        target += escape;
        if (escape == 'u') target += Format("00%.2x", uint8_t(c));
    }
    target.append(text, start);
}

std::string Unescaped(std::string_view text) {
    size_t first = text.find('\\');
    if (first == text.npos) return std::string(text);
    std::string result;
    result.reserve(text.size());
    size_t start = 0;
    // Each branch moves i past what it handled before the next search. A single backslash at the
    // end of the text ends the loop and is copied by the last append.
    for (size_t i = first; i != text.npos && i + 1 < text.size(); i = text.find('\\', i)) {
        // The two strings run in parallel: 'n' is at index 5 of the letters, and index 5 of the
        // meanings is the line feed.
        static constexpr std::string_view letters = "\"/\\bfnrt", meanings = "\"/\\\b\f\n\r\t";
        size_t simple = letters.find(text[i + 1]);
        int unit = CodeUnitAt(text, i);
        if (simple == letters.npos && unit < 0) {
            ++i;  // stays as it is
            continue;
        }
        result.append(text, start, i - start);
        if (simple != letters.npos) {
            result += meanings[simple];
            i += 2;
        } else {
            i += 6;
            int second = unit >= 0xD800 && unit < 0xDC00 ? CodeUnitAt(text, i) : -1;
            if (second >= 0xDC00 && second < 0xE000) {
                i += 6;
                const char16_t pair[] = {char16_t(unit), char16_t(second)};
                result += Utf16ToUtf8({pair, 2});
            } else {
                // Half a pair has no UTF-8 form, so the replacement character stands in for it.
                char16_t single = unit >= 0xD800 && unit < 0xE000 ? u'\uFFFD' : char16_t(unit);
                result += Utf16ToUtf8({&single, 1});
            }
        }
        start = i;
    }
    result.append(text, start);
    return result;
}

TJSONOid HexToObjectId(std::string_view text) {
    std::string digits(text);
    // Reduces {"$oid":"..."} to the name and the digits; the loop below then drops the name.
    std::erase_if(digits, [](char c) { return std::string_view(" \":{}").find(c) != std::string_view::npos; });
    for (size_t at; (at = digits.find("$oid")) != digits.npos;) digits.erase(at, 4);
    // 24 digits make exactly the 12 bytes that the copy below has room for, so this check must
    // come before it.
    if (digits.size() != 24 || std::any_of(digits.begin(), digits.end(), [](char c) { return HexDigit(c) < 0; }))
        throw JSONException("Invalid ObjectId");
    TJSONOid id;
    std::ranges::copy(HexToBytes(digits), id.begin());
    return id;
}

std::string FormatJSONDate(TDateTime value) {
    // Whole milliseconds first, so that none is lost on the way through the fraction.
    double days = std::trunc(value.Days);
    // The fraction counts as time of day even before day 0: -1.25 is day -1 at 06:00. That is why
    // the sign is dropped here and not from the days.
    auto milliseconds = int64_t(std::llround(std::abs(value.Days - days) * 86400000));
    // Rounding can reach a full day: 0.9999999999 gives 86400000, which is midnight of the next
    // day and not 24:00.
    if (milliseconds >= 86400000) {
        milliseconds -= 86400000;
        ++days;
    }
    TSQLTimeStamp date = ToSQLTimeStamp({days});
    return Format("%.4d-%.2d-%.2d %.2d:%.2d:%.2d.%.3d", date.Year, date.Month, date.Day, milliseconds / 3600000,
                  milliseconds / 60000 % 60, milliseconds / 1000 % 60, milliseconds % 1000);
}

bool ParseJSONDate(std::string_view text, TDateTime& value) {
    text = Trim(text);
    // year - month - day blank hour : minute : second . millisecond
    static constexpr std::string_view separators = "-- ::.";
    // Fields that the text leaves out stay 0, so a date alone means midnight.
    int fields[7] = {};
    size_t count = 0;
    while (true) {
        auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), fields[count]);
        if (error != std::errc() || fields[count] < 0) return false;
        text.remove_prefix(size_t(end - text.data()));
        ++count;
        if (text.empty()) break;
        // After field number `count` the separator at count - 1 is due; a T may also stand behind
        // the day. The test for 7 comes first because there are six separators and no eighth
        // field.
        if (count == 7 || (text.front() != separators[count - 1] && !(count == 3 && text.front() == 'T'))) return false;
        text.remove_prefix(1);
    }
    // Year, month and day are required, and an hour needs its minute: "2024-01-31 13" is refused.
    if (count < 3 || count == 4 || fields[0] > 9999 || fields[6] > 999) return false;
    try {
        // `value` is written only here, so it keeps its old contents whenever the result is false.
        value = ToDateTime({int16_t(fields[0]), uint16_t(fields[1]), uint16_t(fields[2]), uint16_t(fields[3]),
                            uint16_t(fields[4]), uint16_t(fields[5]), uint32_t(fields[6]) * 1000});
    } catch (const EConvertError&) { return false; }
    return true;
}

std::string FormatISODateTime(TDateTime value) {
    TSQLTimeStamp time = ToSQLTimeStamp(value);
    return Format("%.4d-%.2d-%.2dT%.2d:%.2d:%.2d.000", time.Year, time.Month, time.Day, time.Hour, time.Minute,
                  time.Second);
}

TDateTime ParseISODateTime(std::string_view text) {
    if (text.empty()) return {};
    auto field = [&](size_t position, size_t length) {
        // A place behind the end of a short text gives "" where substr would throw. What stands
        // between the fields isn't looked at.
        return uint16_t(ToInt64(text.size() < position ? "" : text.substr(position, length)));
    };
    return ToDateTime({int16_t(field(0, 4)), field(5, 2), field(8, 2), field(11, 2), field(14, 2), field(17, 2), 0});
}

// Decimal128. The high word, from the top: sign (1), exponent + 6176 (14), coefficient (49).
namespace {

using TCoefficient = unsigned __int128;

// Below the sign, the top five bits are 11110 for infinity and 11111 for NaN.
constexpr uint64_t SignBit = 1ull << 63, Infinity = 0x7800000000000000, NotANumber = 0x7C00000000000000;
constexpr int ExponentBias = 6176, MaxExponent = 6111, MaxDigits = 34;

std::string DigitsOf(TCoefficient value) {
    std::string digits;
    // The loop runs at least once, so 0 gives "0". Digits come out lowest first and are reversed
    // afterwards.
    do digits += char('0' + int(value % 10));
    while (value /= 10);
    std::ranges::reverse(digits);
    return digits;
}

bool StartsWithNoCase(std::string_view text, std::string_view word) {
    return SameText(text.substr(0, word.size()), word);
}

}  // namespace

std::string Decimal128ToString(TDecimal128 value) {
    std::string result = value.High & SignBit ? "-" : "";
    // Two set bits below the sign mark infinity, NaN or a number whose exponent sits two bits
    // lower. The coefficient of such a number would exceed 34 digits, so it counts as 0.
    bool otherForm = (value.High >> 61 & 3) == 3;
    if (otherForm && (value.High >> 58 & 31) == 30) return result + "Infinity";
    if (otherForm && (value.High >> 58 & 31) == 31) return result + "NaN";

    int exponent = int(value.High >> (otherForm ? 47 : 49) & 0x3FFF) - ExponentBias;
    TCoefficient coefficient = TCoefficient(value.High & 0x1FFFFFFFFFFFF) << 64 | value.Low;
    std::string digits = DigitsOf(otherForm ? 0 : coefficient);
    // `adjusted` is the exponent with one digit before the point: 15 with exponent -8 gives -7 and
    // is written "1.5E-7".
    int count = int(digits.size()), adjusted = count - 1 + exponent;
    if (exponent > 0 || adjusted < -6) {
        result += digits[0];
        if (count > 1) result += "." + digits.substr(1);
        return result + "E" + std::to_string(adjusted);
    }
    if (exponent == 0) return result + digits;
    // The number of digits before the point. 12345 with exponent -2 gives 3, "123.45"; 5 with
    // exponent -3 gives -2, "0.005".
    int whole = count + exponent;
    if (whole <= 0) return result + "0." + std::string(size_t(-whole), '0') + digits;
    return result + digits.substr(0, size_t(whole)) + "." + digits.substr(size_t(whole));
}

bool StrToDecimal128(std::string_view text, TDecimal128& value) {
    // Set first, so that every return of false below leaves NaN behind.
    value = {0, NotANumber};
    bool negative = !text.empty() && text[0] == '-';
    if (negative || (!text.empty() && text[0] == '+')) text.remove_prefix(1);
    if (StartsWithNoCase(text, "inf")) {
        value.High = Infinity | (negative ? SignBit : 0);
        return true;
    }
    if (StartsWithNoCase(text, "nan")) return true;

    size_t end = std::min(text.find_first_not_of("0123456789."), text.size());
    std::string_view number = text.substr(0, end);
    size_t point = number.find('.');
    std::string digits(number);
    if (point != number.npos) digits.erase(point, 1);
    // Only one point was removed, so a second one is found here. A text without digits ends here
    // too.
    if (digits.empty() || digits.find('.') != digits.npos) return false;
    int64_t exponent = 0;
    if (end < text.size() && AsciiLower(text[end]) == 'e') {
        std::string_view rest = text.substr(end + 1);
        if (rest.empty() || rest != Trim(rest) || !TryToInt64(rest, exponent)) return false;
        // Keeps the additions and subtractions below from overflowing.
        exponent = std::clamp<int64_t>(exponent, -1000000000, 1000000000);
    }
    // "123.45" has its point at 3 and five digits, so the exponent drops by 2.
    if (point != number.npos) exponent -= int64_t(digits.size() - point);

    digits.erase(0, digits.find_first_not_of('0'));  // "" for 0
    if (digits.empty()) {
        // Zero stays zero with any exponent, so an exponent out of range is moved to the nearest
        // end.
        exponent = std::clamp<int64_t>(exponent, -ExponentBias, MaxExponent);
    } else {
        // Moves powers of ten into the coefficient: 1E6112 becomes 10 with exponent 6111.
        while (exponent > MaxExponent) {
            if (digits.size() == MaxDigits) return false;
            digits += '0';
            --exponent;
        }
        // The reverse: 10E-6177 becomes 1 with exponent -6176. Only zeros may go, since dropping
        // another digit would round.
        while (exponent < -ExponentBias || digits.size() > MaxDigits) {
            if (digits.size() == 1 || digits.back() != '0') return false;
            digits.pop_back();
            ++exponent;
        }
        // Dropping zeros raises the exponent, which can carry it over the upper end.
        if (exponent > MaxExponent) return false;
    }
    TCoefficient coefficient = 0;
    for (char c : digits) coefficient = coefficient * 10 + TCoefficient(c - '0');
    value.Low = uint64_t(coefficient);
    // 34 digits stay below 2^113, so the upper part fits the 49 bits under the exponent. The
    // biased exponent is at most 12287, so its two top bits are never both set and the result
    // can't be taken for the other form.
    value.High = uint64_t(coefficient >> 64) | uint64_t(exponent + ExponentBias) << 49 | (negative ? SignBit : 0);
    return true;
}

}  // namespace lumaris
