#include "base/Text.h"

#include <locale.h>
#include <wctype.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "base/Errors.h"

namespace lumaris {

std::string AsciiUpper(std::string_view text) {
    std::string result(text);
    for (char& c : result) c = AsciiUpper(c);
    return result;
}

std::string AsciiLower(std::string_view text) {
    std::string result(text);
    for (char& c : result) c = AsciiLower(c);
    return result;
}

int CompareNoCase(std::string_view a, std::string_view b) {
    size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i) {
        auto x = uint8_t(AsciiUpper(a[i])), y = uint8_t(AsciiUpper(b[i]));
        if (x != y) return x < y ? -1 : 1;
    }
    return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

namespace {

bool IsAscii(std::string_view text) {
    return std::none_of(text.begin(), text.end(), [](char c) { return c & 0x80; });
}

std::string Folded(std::string_view text, wint_t (*fold)(wint_t, locale_t)) {
    // Every Unicode letter, whatever the process has set.
    static const locale_t letters = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    std::u16string wide = Utf8ToUtf16(text);
    for (char16_t& c : wide)
        if (letters && (c < 0xD800 || c > 0xDFFF))
            if (const wint_t folded = fold(c, letters); folded <= 0xFFFF) c = char16_t(folded);
    return Utf16ToUtf8(wide);
}

}  // namespace

std::string UpperText(std::string_view text) { return IsAscii(text) ? AsciiUpper(text) : Folded(text, towupper_l); }
std::string LowerText(std::string_view text) { return IsAscii(text) ? AsciiLower(text) : Folded(text, towlower_l); }

std::string FoldedName(std::string_view name) {
    std::string folded = UpperText(name);
    for (const std::string_view sharp : {"ß", "ẞ"})
        for (size_t i = 0; (i = folded.find(sharp, i)) != folded.npos;) folded.replace(i, sharp.size(), "SS");
    return folded;
}

bool SameName(std::string_view a, std::string_view b) {
    return SameText(a, b) || (!(IsAscii(a) && IsAscii(b)) && FoldedName(a) == FoldedName(b));
}

std::string_view TrimLeft(std::string_view text) {
    while (!text.empty() && uint8_t(text.front()) < 33) text.remove_prefix(1);
    return text;
}

std::string_view TrimRight(std::string_view text) {
    while (!text.empty() && uint8_t(text.back()) < 33) text.remove_suffix(1);
    return text;
}

std::string_view Trim(std::string_view text) { return TrimLeft(TrimRight(text)); }

std::string_view CutUtf8(std::string_view text, size_t room) {
    if (text.size() <= room) return text;
    size_t end = room;
    while (end > 0 && (uint8_t(text[end]) & 0xC0) == 0x80) --end;
    return text.substr(0, end);
}

std::string FormatArgs(std::string_view format, const TFormatArg* args, size_t count) {
    std::string result;
    result.reserve(format.size() + 16 * count);
    size_t next = 0;
    for (size_t i = 0; i < format.size(); ++i) {
        if (format[i] != '%') {
            result += format[i];
            continue;
        }
        size_t start = i++;
        while (i < format.size() && std::strchr("-+0123456789.", format[i])) ++i;
        if (i == format.size()) return result.append(format.substr(start));
        char conversion = format[i];
        if (conversion == '%') {
            result += '%';
            continue;
        }
        if (next == count || !std::strchr("sduxXgf", conversion)) {
            result.append(format.substr(start, i - start + 1));
            continue;
        }
        const TFormatArg& arg = args[next++];
        std::string spec(format.substr(start, i - start));
        char buffer[400];
        int length = 0;
        if (arg.kind_ == TFormatArg::Kind::Text) {
            result += arg.text_;
        } else if (arg.kind_ == TFormatArg::Kind::Float) {
            // snprintf would write the decimal comma of the process's locale.
            size_t point = spec.find('.');
            int precision = point == spec.npos ? 6 : std::atoi(spec.c_str() + point + 1);
            auto form = conversion == 'f' ? std::chars_format::fixed : std::chars_format::general;
            length = int(std::to_chars(buffer, std::end(buffer), arg.float_, form, precision).ptr - buffer);
        } else {
            auto bits = uint64_t(arg.integer_);
            if (conversion == 's') conversion = 'd';
            if (conversion == 'd' && !arg.isSigned_) conversion = 'u';
            if (conversion != 'd' && arg.size_ < 8) bits &= (uint64_t(1) << (8 * arg.size_)) - 1;
            length = std::snprintf(buffer, sizeof buffer, (spec + "ll" + conversion).c_str(), (long long)bits);
        }
        if (length > 0) result.append(buffer, std::min(size_t(length), sizeof buffer - 1));
    }
    return result;
}

namespace {

template <class T>
bool Parse(std::string_view text, T& value) {
    text = Trim(text);
    if (text.size() > 1 && text.front() == '+' && text[1] != '-') text.remove_prefix(1);
    T parsed{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), parsed);
    if (error != std::errc() || end != text.data() + text.size() || text.empty()) return false;
    value = parsed;
    return true;
}

}  // namespace

bool TryToInt64(std::string_view text, int64_t& value) { return Parse(text, value); }
bool TryToUInt64(std::string_view text, uint64_t& value) { return Parse(text, value); }
bool TryToDouble(std::string_view text, double& value) { return Parse(text, value); }

int64_t ToInt64(std::string_view text) {
    int64_t value;
    if (!TryToInt64(text, value)) throw EConvertError(Format("'%s' is not a valid integer value", text));
    return value;
}

double ToDouble(std::string_view text) {
    double value;
    if (!TryToDouble(text, value)) throw EConvertError(Format("'%s' is not a valid floating point value", text));
    return value;
}

namespace {

// to_chars knows no locale: snprintf would write the decimal comma of the process's.
template <class T>
std::string RealToText(T value, int digits) {
    if (std::isnan(value)) return "NAN";
    if (std::isinf(value)) return value < 0 ? "-INF" : "INF";
    char buffer[64];
    auto written = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, digits);
    std::string result(buffer, written.ptr);
    size_t exponent = result.find('e');
    if (exponent == result.npos) return result;
    // "1e+20" is written 1E20.
    result[exponent++] = 'E';
    size_t sign = result[exponent] == '-';
    size_t zeros = result.find_first_not_of('0', exponent + 1) - exponent - 1;
    return result.erase(exponent + sign, zeros + 1 - sign);
}

}  // namespace

std::string DoubleToText(double value, int digits) { return RealToText(value, digits); }
std::string ExtendedToText(long double value) { return RealToText(value, 15); }

std::string ToHex(const uint8_t* bytes, size_t count) {
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string result(2 * count, '\0');
    for (size_t i = 0; i < count; ++i) {
        result[2 * i] = digits[bytes[i] >> 4];
        result[2 * i + 1] = digits[bytes[i] & 15];
    }
    return result;
}

std::string BytesToHex(std::span<const uint8_t> bytes, std::string_view separator) {
    static constexpr char digits[] = "0123456789abcdef";
    std::string result;
    result.reserve((2 + separator.size()) * bytes.size());
    for (uint8_t byte : bytes) {
        if (!result.empty()) result += separator;
        result += digits[byte >> 4];
        result += digits[byte & 15];
    }
    return result;
}

std::vector<uint8_t> HexToBytes(std::string_view text) {
    auto digit = [](char c) {
        c = AsciiLower(c);
        return c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : 0;
    };
    auto valid = [](char c) { return c >= '0' && c <= 'f'; };
    std::vector<uint8_t> result((text.size() + 1) / 2);
    size_t done = 0;
    if (text.size() % 2) {
        if (!valid(text[0])) return result;
        result[done++] = uint8_t(digit(text[0]));
        text.remove_prefix(1);
    }
    for (size_t i = 0; i < text.size() && valid(text[i]) && valid(text[i + 1]); i += 2)
        result[done++] = uint8_t(digit(text[i]) << 4 | digit(text[i + 1]));
    return result;
}

uint8_t CharCodeAt(std::string_view text, size_t index) {
    if (index < text.size()) return uint8_t(text[index]);
    throw EArgumentOutOfRangeException(
        Format("String index out of range (%d).  Must be >= %d and <= %d", index + 1, 1, text.size()));
}

size_t NextCharIndex(std::string_view text, size_t index) {
    do ++index;
    while (index < text.size() && (uint8_t(text[index]) & 0xC0) == 0x80);
    return index;
}

std::string DequotedStr(std::string_view text, char quote) {
    if (!text.starts_with(quote)) return std::string(text);
    std::string result;
    for (size_t i = 1; i < text.size(); ++i) {
        if (text[i] == quote && (++i == text.size() || text[i] != quote)) return result;
        result += text[i];
    }
    return text.ends_with(quote) ? result : std::string(text);
}

std::string_view ExtractFirstWord(std::string_view& text, std::string_view delimiter) {
    size_t end = text.find(delimiter);
    std::string_view word = text.substr(0, end);
    text = end == text.npos ? std::string_view() : text.substr(end + delimiter.size());
    return word;
}

std::vector<std::string_view> SplitString(std::string_view text, std::string_view delimiters) {
    std::vector<std::string_view> pieces;
    size_t start = 0;
    for (size_t end; (end = text.find_first_of(delimiters, start)) != text.npos; start = end + 1)
        pieces.push_back(text.substr(start, end - start));
    pieces.push_back(text.substr(start));
    return pieces;
}

}  // namespace lumaris
