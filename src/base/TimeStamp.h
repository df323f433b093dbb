// Dates and times as records carry them.
#pragma once

#include <cstdint>

namespace lumaris {

// Days since 1899-12-30, the time of day as the fraction. Before that day the
// fraction still counts forward: -1.25 is 1899-12-29 06:00. Used only at the edges
// that need one number; calendar work is done in integers.
struct TDateTime {
    double Days = 0;
    friend bool operator==(TDateTime, TDateTime) = default;
};

// Fractions are microseconds, 0 to 999,999. All fields 0 is the blank timestamp.
struct TSQLTimeStamp {
    int16_t Year = 0;
    uint16_t Month = 0;
    uint16_t Day = 0;
    uint16_t Hour = 0;
    uint16_t Minute = 0;
    uint16_t Second = 0;
    uint32_t Fractions = 0;
    friend bool operator==(const TSQLTimeStamp&, const TSQLTimeStamp&) = default;
};
static_assert(sizeof(TSQLTimeStamp) == 16);

// The same wall time with its distance from UTC. The hour carries the sign; the
// minute is a magnitude.
struct TSQLTimeStampOffset {
    TSQLTimeStamp Time;
    int16_t TimeZoneHour = 0;
    int16_t TimeZoneMinute = 0;
    friend bool operator==(const TSQLTimeStampOffset&, const TSQLTimeStampOffset&) = default;
};
static_assert(sizeof(TSQLTimeStampOffset) == 20);

// The proleptic Gregorian calendar. Day 1 is 0001-01-01; 693594 is 1899-12-30.
int32_t DayNumber(int year, int month, int day);
void DateOfDayNumber(int32_t number, int& year, int& month, int& day);
int DaysInMonth(int year, int month);
bool IsLeapYear(int year);

// Between the two forms; an impossible date raises EConvertError "Invalid SQL
// date/time values". Microseconds are kept as far as a double holds them.
TDateTime ToDateTime(const TSQLTimeStamp& value);
TSQLTimeStamp ToSQLTimeStamp(TDateTime value);
// Without the microseconds, for whoever has no use for them: rounded later on, those at
// the end of a day would make it the next day.
TDateTime ToWholeMilliseconds(TSQLTimeStamp value);

// Local time minus UTC at this moment.
int GetUtcOffsetMinutes();

}  // namespace lumaris
