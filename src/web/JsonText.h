// Texts that JSON documents consist of: escapes, dates, object identifiers, decimals.
#pragma once

#include <string>
#include <string_view>

#include "web/JsonValue.h"

namespace lumaris {

// The text without the double quotes around it. Other text comes back as it is.
std::string_view Unquote(std::string_view text);

// Appends the text as the inside of a JSON string. Names leave the slash bare.
void AppendEscaped(std::string& target, std::string_view text, bool escapeSlash);
std::string Unescaped(std::string_view text);

// Also takes the digits with what the text form puts around them. JSONException "Invalid
// ObjectId" for anything but 24 hexadecimal digits.
TJSONOid HexToObjectId(std::string_view text);

// "2024-01-31 13:45:10.123", as documents write dates; no time zone.
std::string FormatJSONDate(TDateTime value);
// Reads that, also with fewer digits, without the time or the fraction. False for anything else.
bool ParseJSONDate(std::string_view text, TDateTime& value);

// "2020-02-29T13:05:09.000", as objects and hubs write dates: always without milliseconds.
std::string FormatISODateTime(TDateTime value);
// Takes the fields from their places; a fraction and a zone are ignored. "" gives 0.
// EConvertError for what isn't a date.
TDateTime ParseISODateTime(std::string_view text);

// A decimal floating point number of 34 digits: IEEE 754-2008, binary integer encoding.
struct TDecimal128 {
    uint64_t Low = 0, High = 0;
    friend bool operator==(const TDecimal128&, const TDecimal128&) = default;
};
std::string Decimal128ToString(TDecimal128 value);  // "123.45", "1.5E-7", "-Infinity"
// Never rounds: false, and NaN in `value`, for a text that is no number or doesn't fit.
bool StrToDecimal128(std::string_view text, TDecimal128& value);

}  // namespace lumaris
