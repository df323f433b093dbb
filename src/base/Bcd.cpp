#include "base/Bcd.h"

#include <cmath>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

namespace {

constexpr int MaxDigits = 64;

// `digits` holds '0' to '9' only, `places` of them behind the point.
TBcd Pack(std::string_view digits, int places, bool negative) {
    TBcd result;
    result.Precision = uint8_t(digits.size());
    result.SignPlaces = uint8_t(places | (negative ? 0x80 : 0));
    for (size_t i = 0; i < digits.size(); ++i) result.SetDigit(int(i), digits[i] - '0');
    return result;
}

}  // namespace

TBcd BcdFromUInt64(uint64_t value) { return Pack(std::to_string(value), 0, false); }

TBcd BcdFromInt64(int64_t value) {
    TBcd result = BcdFromUInt64(value < 0 ? 0 - uint64_t(value) : uint64_t(value));
    if (value < 0) result.SignPlaces |= 0x80;
    return result;
}

bool TryBcdFromText(std::string_view text, TBcd& value) {
    text = Trim(text);
    bool negative = !text.empty() && text[0] == '-';
    if (!text.empty() && (text[0] == '-' || text[0] == '+')) text.remove_prefix(1);

    std::string digits;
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
        if (i + 1 == text.size() || uint8_t(text[i + 1]) < 33 || uint8_t(text.back()) < 33) return false;
    }
    if (point < 0) point = int64_t(digits.size());

    size_t zeros = digits.find_first_not_of('0');
    if (zeros == std::string::npos) {
        value = Pack("0", 0, false);
        return true;
    }
    digits.erase(0, zeros);
    if (exponent > 1000 || exponent < -100000) exponent = exponent > 0 ? 1000 : -100000;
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

}  // namespace lumaris
