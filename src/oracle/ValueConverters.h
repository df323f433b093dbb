// Converters between the values that only Oracle has, as records hold them, and the common
// types: NUMBER (22 bytes) and the intervals.
#pragma once

#include <string>
#include <vector>

#include "base/Bytes.h"
#include "base/Variant.h"
#include "oravalues/DateTime.h"
#include "typemap/ConverterManager.h"

namespace lumaris {

const std::vector<TOnDemandConverter>& ValueConverters();

// "0.5", "-12", never an exponent; "~" and "-~" for the infinities.
std::string NumberToText(TByteView number);
// "+01-06", "+03 04:05:06.500000"; 5 or 11 bytes. Years and days get at least `digits`.
std::string IntervalToText(TByteView interval, int digits = 2, int places = 6);
// A date, a timestamp or a text; without an offset the time counts as UTC. With a zone 13 bytes.
TSQLTimeStamp VariantToTimeStamp(const TVariant& value);
TDateTimeBytes VariantToOraDate(const TVariant& value, bool withZone);
// A NUMBER in ten-thousandths, rounded to the nearest; EConvertError beyond 64 bits.
int64_t NumberToTenThousandths(TByteView number);

}  // namespace lumaris
