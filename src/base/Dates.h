// The dates of HTTP.
#pragma once

#include <string>
#include <string_view>

#include "base/TimeStamp.h"

namespace lumaris {

// "Sun, 06 Nov 1994 08:49:37 GMT". The value is taken as UTC.
std::string DateTimeToRfc1123(TDateTime value);

// Reads the three forms of HTTP,
//   Sun, 06 Nov 1994 08:49:37 GMT
//   Sunday, 06-Nov-94 08:49:37 GMT
//   Sun Nov  6 08:49:37 1994
// and what comes close to them: other languages' months, 12-hour times. `text` keeps what
// follows the time, the zone. False when it is no date.
bool ParseInternetDate(std::string_view& text, TDateTime& value);
TDateTime InternetDateToDateTime(std::string_view text);  // the zone is ignored; 0 for no date

}  // namespace lumaris
