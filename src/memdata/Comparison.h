// Text, bytes and decimals compared: -1, 0 or 1.
#pragma once

#include <string_view>

#include "base/Bcd.h"
#include "memdata/Data.h"

namespace lumaris {

__int128 WideInteger(const TVariant& value);  // of any integer kind, signed or not
int CompareBcd(const TBcd& a, const TBcd& b);
// Days since 1899-12-30 (TDateTime::Days) by the moment they mean, also before that day.
// Equal when less than a millisecond apart.
int CompareDates(double a, double b);
// Texts by their codes, dates by time, anything else as numbers, text among them.
int CompareVariants(const TVariant& a, const TVariant& b);
// By value, whatever the kinds: 1 and 1.0, 12 and "12". Null equals only null, and an
// empty text only an empty text.
bool VariantsEqual(const TVariant& a, const TVariant& b);
inline bool IsDate(const TVariant& value) {
    return value.Is<TDateTime>() || value.Is<TSQLTimeStamp>() || value.Is<TSQLTimeStampOffset>();
}

// A key with a field's text. An empty partial key matches only an empty text, but every
// text when the key is UTF-16 (`isWide`).
int CompareTexts(std::string_view key, std::string_view text, TCompareOptions options, bool isWide = false);
int CompareBytes(TByteView key, TByteView bytes, TCompareOptions options);

}  // namespace lumaris
