// Converters between NUMBER (the 22 bytes that records hold) and the common types.
#pragma once

#include <string>
#include <vector>

#include "base/Bytes.h"
#include "typemap/ConverterManager.h"

namespace lumaris {

const std::vector<TOnDemandConverter>& NumberConverters();

// "0.5", "-12", never an exponent; "~" and "-~" for the infinities.
std::string NumberToText(TByteView number);
// A NUMBER in ten-thousandths, rounded to the nearest; EConvertError beyond 64 bits.
int64_t NumberToTenThousandths(TByteView number);

}  // namespace lumaris
