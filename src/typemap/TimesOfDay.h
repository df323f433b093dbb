// Times of day with microseconds, as Python has them: the codes 251 and 252.
#pragma once

#include <vector>

#include "typemap/ConverterManager.h"

namespace lumaris {

// The record form of code 251. That of code 252 is a TSQLTimeStamp, whose date means nothing.
struct TTimeOfDay {
    uint16_t Hour = 0, Minute = 0, Second = 0;
    uint32_t Microseconds = 0;
};

// To and from text: 251 and UTF-8, 252 and UTF-8 or UTF-16. A text may have a date in front.
// The scale of a text is the number of places of its seconds.
const std::vector<TOnDemandConverter>& TimeOfDayConverters();

}  // namespace lumaris
