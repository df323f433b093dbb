// Character sets and date formats in the words of client libraries.
#pragma once

#include <cstdint>
#include <string>

#include "memdata/TimeStamps.h"

namespace lumaris {

// The UTF-8 that clients of a release know: 873 from 9.0 on, before that 871 and 870.
uint16_t GetUTF8CharsetId(uint16_t clientVersion);
// The character set of a code page, or 0.
uint16_t CodePageToCharsetId(int codePage, uint16_t clientVersion);

// The format models that make the server write dates and times as the settings do: "d mmm yy" is
// "fmDDfm MON YY". "/" and ":" in the settings' formats stand for their separators.
std::string DateFormatToOracle(const TFormatSettings& settings);
std::string TimeFormatToOracle(const TFormatSettings& settings, bool withFraction);
std::string DateTimeFormatToOracle(const TFormatSettings& settings, bool withFraction);
std::string TimeStampTZFormatToOracle(const TFormatSettings& settings);

}  // namespace lumaris
