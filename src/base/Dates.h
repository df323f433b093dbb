// The dates of HTTP, and small calendar work.
#pragma once

#include <string>
#include <string_view>

#include "base/TimeStamp.h"

namespace lumaris {

// "Sun, 06 Nov 1994 08:49:37 GMT". The value is taken as UTC.
std::string DateTimeToRfc1123(TDateTime value);
// For the dates of mails. The value is taken as local time: "Sun, 6 Nov 1994 08:49:37 +0100".
// With `useGmtName` an offset of 0 is written GMT.
std::string DateTimeToInternetStr(TDateTime value, bool useGmtName = false);

// Reads the three forms of HTTP,
//   Sun, 06 Nov 1994 08:49:37 GMT
//   Sunday, 06-Nov-94 08:49:37 GMT
//   Sun Nov  6 08:49:37 1994
// and what comes close to them: other languages' months, 12-hour times. `text` keeps what
// follows the time, the zone. False when it is no date.
bool ParseInternetDate(std::string_view& text, TDateTime& value);
TDateTime InternetDateToDateTime(std::string_view text);  // the zone is ignored; 0 for no date
TDateTime InternetDateToLocal(std::string_view text);     // for display: moved from its zone to the local one
int ZoneToOffset(std::string_view zone);  // "+01:00", "+0100", "+01" or a name, in minutes; 0 when unknown
std::string FormatUtcOffset(int minutes, bool useGmtName = false);  // "+0100"; "GMT" for 0

// The value some minutes later. In a date before 1899-12-30 the time of day still counts
// forward, which plain addition gets wrong.
TDateTime AddMinutes(TDateTime value, int minutes);
TDateTime UtcToLocal(TDateTime value);  // for display; not before the year 1

// For the rules of summer time: the `week`th (5: the last) given weekday of the month; 0 is Sunday.
TDateTime EncodeNthDayOfWeek(int year, int month, int dayOfWeek, int week, int hour = 0, int minute = 0, int second = 0,
                             int millisecond = 0);

std::string_view TimeUnitName(int kind);  // for messages: 1 "Hour", 2 "Day", 3 "Month", 4 "True", others "False"

}  // namespace lumaris
