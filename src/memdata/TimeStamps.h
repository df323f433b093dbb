// SQL timestamps: checks, comparison, UTC, and text by the formats of TFormatSettings.
// The records themselves are in base/TimeStamp.h.
#pragma once

#include <string>
#include <string_view>

#include "base/TimeStamp.h"
#include "base/Variant.h"

namespace lumaris {

// How dates, times and numbers read as text. The defaults hold for the whole process.
struct TFormatSettings {
    std::string ShortDateFormat = "yyyy-mm-dd";
    std::string LongDateFormat = "yyyy-mm-dd";
    std::string ShortTimeFormat = "hh:mm";
    std::string LongTimeFormat = "hh:mm:ss";
    std::string TimeAMString = "AM";
    std::string TimePMString = "PM";
    char DateSeparator = '-';  // '\0': none is written
    char TimeSeparator = ':';
    char DecimalSeparator = '.';

    static const TFormatSettings& Default();
};

constexpr bool IsBlank(const TSQLTimeStamp& value) { return value == TSQLTimeStamp(); }
constexpr bool IsBlank(const TSQLTimeStampOffset& value) { return value == TSQLTimeStampOffset(); }

// A real date and time, or the blank one. Offsets go from -12:59 to +14:00.
bool IsValidSQLTimeStamp(const TSQLTimeStamp& value);
bool IsValidSQLTimeStampOffset(const TSQLTimeStampOffset& value);
// EConvertError "Invalid SQL date/time values". A time without a date passes, and
// offsets from -14:00 on.
void CheckSQLTimeStamp(const TSQLTimeStamp& value);
void CheckSQLTimeStampOffset(const TSQLTimeStampOffset& value);

// -1, 0 or 1; with offsets, by the moment they name.
int CompareSQLTimeStamps(const TSQLTimeStamp& a, const TSQLTimeStamp& b);
int CompareSQLTimeStampOffsets(const TSQLTimeStampOffset& a, const TSQLTimeStampOffset& b);

// The wall time moved by `minutes`, across days.
TSQLTimeStamp AddMinutes(const TSQLTimeStamp& value, int minutes);
// Minutes east of UTC. Below one hour the hour carries no sign, and the minutes count as
// west of UTC.
int OffsetMinutes(const TSQLTimeStampOffset& value);
TSQLTimeStamp SQLTimeStampOffsetToUTC(const TSQLTimeStampOffset& value);
// From UTC to the wall time of the offset. Here minutes without an hour count as east.
TSQLTimeStamp ShiftSQLTimeStampByOffset(const TSQLTimeStampOffset& value);

// What the local time zone adds to UTC at that local date and time, in minutes.
int LocalOffsetMinutes(const TSQLTimeStamp& value);
TSQLTimeStampOffset WithLocalOffset(const TSQLTimeStamp& value);

// A format of letters, without regard to case; a run of one letter is one token:
//   d dd day; ddd dddd its name; ddddd short, dddddd long date format
//   m mm month, or minutes behind an hour; mmm mmmm its name; yy yyyy year
//   h hh hour; n nn minute; s ss second; z... as many digits of the fraction
//   t tt short and long time format; c short date and, unless midnight, long time format
//   am/pm a/p ampm make the hour one of 12; "/" and ":" are the separators
//   text in quotes stands as it is
// An empty format means "c".
std::string FormatSQLTimeStamp(std::string_view format, const TSQLTimeStamp& value,
                               const TFormatSettings& settings = TFormatSettings::Default());

// Reads a date in the order of the short date format, a time, or both: "2024-05-06",
// "10:15", "2024-05-06 10:15:30.123456". A time alone belongs to 1899-12-30. Digits
// behind the sixth of a fraction are cut. On false the value is blank.
bool TryStrToSQLTimeStamp(std::string_view text, TSQLTimeStamp& value,
                          const TFormatSettings& settings = TFormatSettings::Default());
TSQLTimeStamp StrToSQLTimeStamp(std::string_view text);  // "Could not parse SQL TimeStamp string"
// The same, then perhaps a blank and an offset: "+05:30", "-8". Without one it is 0.
bool TryStrToSQLTimeStampOffset(std::string_view text, TSQLTimeStampOffset& value,
                                const TFormatSettings& settings = TFormatSettings::Default());
TSQLTimeStampOffset StrToSQLTimeStampOffset(std::string_view text);  // "Could not parse SQL TimeStamp Offset string"

// Dates and timestamps as such, numbers as days; for the offset form text too. Empty and
// null give the blank one; others raise EVariantError.
TSQLTimeStamp VarToSQLTimeStamp(const TVariant& value);
TSQLTimeStampOffset VarToSQLTimeStampOffset(const TVariant& value);

}  // namespace lumaris
