// Numbers on their way between two record forms: the codes 7 to 20 and Booleans (26).
//
// A source is read into a TNumber once; a destination takes what it can hold. When a fault
// is found, the nearest value is stored with IgnoreConvertErrors and none without.
#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "base/Variant.h"
#include "memdata/DataTypes.h"
#include "typemap/Convert.h"

namespace lumaris {

using TWhole = __int128;  // any integer type fits
using TNumber = std::variant<TWhole, TBcd, long double>;

// Booleans are 1 and 0. A float that is to become decimal has the digits of its text only.
TNumber LoadNumber(uint16_t type, const void* source, uint16_t dest = 0);
std::string NumberText(uint16_t type, const void* source);  // and "True" and "False"
TVariant NumberVariant(uint16_t type, const void* source);

TConvertStatus PutNumber(TConvertInfo& info, uint16_t dest, const TNumber& number);
// Amounts of money are binary floats: an error of less than a tenth of the last place in
// ten-thousandths is none.
TConvertStatus PutCurrencyAsBCD(TConvertInfo& info, long double amount);
TConvertStatus PutNumberText(TConvertInfo& info, uint16_t dest, std::string_view text);
TConvertStatus PutNumberVariant(TConvertInfo& info, uint16_t dest, const TVariant& value);

// Cuts a number's text to `length` characters: digits of the fraction when that is enough,
// never the exponent.
TConvertStatus FitNumberText(std::string& text, int32_t length);

}  // namespace lumaris
