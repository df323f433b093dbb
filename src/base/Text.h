// Text is UTF-8 in std::string everywhere. The locale of the process plays no part.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace lumaris {

constexpr char AsciiUpper(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }
constexpr char AsciiLower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }
std::string AsciiUpper(std::string_view text);
std::string AsciiLower(std::string_view text);

// -1, 0 or 1; letters differ only by more than their case.
int CompareNoCase(std::string_view a, std::string_view b);
inline bool SameText(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CompareNoCase(a, b) == 0;
}

// In any alphabet, one letter for one.
std::string UpperText(std::string_view text);
std::string LowerText(std::string_view text);
// A name of the user's (a column, a rule) in the form in which it is compared: upper case,
// "SS" for "ß". Words of this system fold by ASCII rules, as above.
std::string FoldedName(std::string_view name);
bool SameName(std::string_view a, std::string_view b);

// Without the blanks and control characters (below 33) at its ends.
std::string_view Trim(std::string_view text);
std::string_view TrimLeft(std::string_view text);
std::string_view TrimRight(std::string_view text);

// UTF-8 <-> UTF-16, never failing: a byte that starts no character becomes "?", a
// lone surrogate is dropped.
std::u16string Utf8ToUtf16(std::string_view text);
std::string Utf16ToUtf8(std::u16string_view text);
size_t Utf16Length(std::string_view text);  // the units that UTF-8 text has in UTF-16

// The start of the UTF-8 text that fits in `room` bytes and ends with a whole
// character.
std::string_view CutUtf8(std::string_view text, size_t room);

// The same conversions straight into memory, such as the cell of a row; units may be
// unaligned. They return the bytes or units written: only whole characters, and no more
// than there is room for. The last one becomes "?" when it alone doesn't fit (UTF-8), or is
// left out when `text` ends inside of it (UTF-16).
size_t UnicodeToUtf8Buf(void* buffer, size_t room, const void* units, size_t count,
                        std::endian order = std::endian::little);
size_t Utf8ToUnicodeBuf(void* buffer, size_t room, std::string_view text, std::endian order = std::endian::little);

// For text that comes in pieces: how many bytes at the end begin a UTF-8 character without finishing it.
size_t Utf8PartialTailLength(std::string_view text);

// For an index that may be wrong: the byte there. Outside of the text it raises
// EArgumentOutOfRangeException, whose message counts from 1.
uint8_t CharCodeAt(std::string_view text, size_t index);
// Where the character behind the one at `index` begins.
size_t NextCharIndex(std::string_view text, size_t index);

// Takes the text before the delimiter out of `text`, and the delimiter too; all of it when
// there is none.
std::string_view ExtractFirstWord(std::string_view& text, std::string_view delimiter = " ");
// For what users put in quotes: the text up to the closing one, with each doubled quote as
// one. What isn't quoted, or never closed, comes back as it is.
std::string DequotedStr(std::string_view text, char quote);
// Between the delimiters, each a single character. Empty pieces count.
std::vector<std::string_view> SplitString(std::string_view text, std::string_view delimiters);

class TFormatArg;
std::string FormatArgs(std::string_view format, const TFormatArg* args, size_t count);

// One argument of Format: an integer, a float or a text.
class TFormatArg {
public:
    template <class T, std::enable_if_t<std::is_integral_v<T>, int> = 0>
    TFormatArg(T value) : integer_(int64_t(value)), size_(sizeof(T)), isSigned_(std::is_signed_v<T>) {}
    TFormatArg(double value) : kind_(Kind::Float), float_(value) {}
    TFormatArg(std::string_view value) : kind_(Kind::Text), text_(value) {}
    TFormatArg(const std::string& value) : TFormatArg(std::string_view(value)) {}
    TFormatArg(const char* value) : TFormatArg(std::string_view(value)) {}

private:
    friend std::string FormatArgs(std::string_view format, const TFormatArg* args, size_t count);
    enum class Kind { Integer, Float, Text } kind_ = Kind::Integer;
    int64_t integer_ = 0;
    double float_ = 0;
    std::string_view text_;
    size_t size_ = 8;
    bool isSigned_ = true;
};

// Fills %s, %d, %u, %x, %X, %g, %f (with width and precision) and %%, as the
// message texts of this system write them. %s takes a number too. A missing
// argument leaves its placeholder as it stands.
template <class... Args>
std::string Format(std::string_view format, const Args&... args) {
    if constexpr (sizeof...(args) == 0) {
        return FormatArgs(format, nullptr, 0);
    } else {
        const TFormatArg list[] = {TFormatArg(args)...};
        return FormatArgs(format, list, sizeof...(args));
    }
}

// Numbers as text, and back. The Try forms return false and leave `value` alone
// when the text (blanks around it allowed) is no number or doesn't fit; the others
// raise EConvertError.
bool TryToInt64(std::string_view text, int64_t& value);
bool TryToUInt64(std::string_view text, uint64_t& value);
bool TryToDouble(std::string_view text, double& value);
int64_t ToInt64(std::string_view text);                   // "'%s' is not a valid integer value"
double ToDouble(std::string_view text);                   // "'%s' is not a valid floating point value"
std::string DoubleToText(double value, int digits = 15);  // significant ones at most: 0.1, 1E20, NAN, INF
std::string ExtendedToText(long double value);            // the same of an x87 float

std::string ToHex(const uint8_t* bytes, size_t count);                                    // upper case
std::string BytesToHex(std::span<const uint8_t> bytes, std::string_view separator = {});  // lower case, "0a:ff"
// Two digits a byte; of an odd number the first one stands alone. The first pair with a
// character below "0" or above "f" ends the conversion: it and the rest are bytes of 0.
std::vector<uint8_t> HexToBytes(std::string_view text);

}  // namespace lumaris
