// Text, bytes and decimals compared: -1, 0 or 1.
#pragma once

#include <string_view>

#include "base/Bcd.h"
#include "memdata/Data.h"

namespace lumaris {

int CompareBcd(const TBcd& a, const TBcd& b);
// Texts by their codes, anything else as numbers, text among them.
int CompareVariants(const TVariant& a, const TVariant& b);

// A key with a field's text. An empty partial key matches only an empty text, but every
// text when the key is UTF-16 (`isWide`).
int CompareTexts(std::string_view key, std::string_view text, TCompareOptions options, bool isWide = false);
int CompareBytes(TByteView key, TByteView bytes, TCompareOptions options);

}  // namespace lumaris
