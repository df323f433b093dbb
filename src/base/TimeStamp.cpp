#include "base/TimeStamp.h"

#include <algorithm>
#include <cmath>
#include <ctime>

#include "base/Errors.h"

namespace lumaris {

namespace {
constexpr int32_t DayZero = 693594;  // 1899-12-30
constexpr int64_t MicrosecondsPerDay = 86'400'000'000;
}  // namespace

bool IsLeapYear(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

int DaysInMonth(int year, int month) {
    static constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (month < 1 || month > 12) return 0;
    return month == 2 && IsLeapYear(year) ? 29 : days[month - 1];
}

// Both count in eras of 400 years that begin on March 1, so that the leap day is the
// last day of its year.
int32_t DayNumber(int year, int month, int day) {
    year -= month <= 2;
    int era = (year >= 0 ? year : year - 399) / 400;
    int yearOfEra = year - era * 400;
    int dayOfYear = (153 * (month + (month > 2 ? -3 : 9)) + 2) / 5 + day - 1;
    int dayOfEra = yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + dayOfYear;
    return era * 146097 + dayOfEra - 305;
}

void DateOfDayNumber(int32_t number, int& year, int& month, int& day) {
    number += 305;
    int era = (number >= 0 ? number : number - 146096) / 146097;
    int dayOfEra = number - era * 146097;
    int yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    int dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    int shifted = (5 * dayOfYear + 2) / 153;
    day = dayOfYear - (153 * shifted + 2) / 5 + 1;
    month = shifted + (shifted < 10 ? 3 : -9);
    year = yearOfEra + era * 400 + (month <= 2);
}

TDateTime ToDateTime(const TSQLTimeStamp& value) {
    if (value == TSQLTimeStamp{}) return {};
    if (value.Day < 1 || value.Day > DaysInMonth(value.Year, value.Month) || value.Hour > 23 || value.Minute > 59 ||
        value.Second > 59 || value.Fractions > 999'999)
        throw EConvertError("Invalid SQL date/time values");
    int32_t day = DayNumber(value.Year, value.Month, value.Day) - DayZero;
    double time = (((value.Hour * 60 + value.Minute) * 60 + value.Second) * 1e6 + value.Fractions) / MicrosecondsPerDay;
    double days = day < 0 ? day - time : day + time;
    // Where a double is coarse, the end of a day is rounded to the next midnight. Before
    // 1899-12-30 the nearest number is the day before.
    return {days == day - 1 ? day + 1 : days};
}

TDateTime ToWholeMilliseconds(TSQLTimeStamp value) {
    value.Fractions -= value.Fractions % 1000;
    return ToDateTime(value);
}

TSQLTimeStamp ToSQLTimeStamp(TDateTime value) {
    double whole = std::trunc(value.Days);
    if (!(std::fabs(whole) < 12'000'000)) throw EConvertError("Invalid SQL date/time values");
    int32_t day = int32_t(whole) + DayZero;
    int64_t time = std::llround(std::fabs(value.Days - whole) * MicrosecondsPerDay);
    // A double of today's date is good to about a microsecond: values that lie that
    // close to a millisecond are meant to be that millisecond. Far dates are coarser, by
    // the distance of neighbouring doubles.
    constexpr double spacing = 0x1p-52 * MicrosecondsPerDay;
    int64_t rest = time % 1000, tolerance = std::max<int64_t>(2, int64_t(std::fabs(whole) * spacing));
    if (rest <= tolerance) time -= rest;
    else if (rest >= 1000 - tolerance) time += 1000 - rest;
    if (time >= MicrosecondsPerDay) {
        time = 0;
        ++day;
    }
    int year, month, date;
    DateOfDayNumber(day, year, month, date);
    if (year < INT16_MIN || year > INT16_MAX) throw EConvertError("Invalid SQL date/time values");
    auto seconds = uint32_t(time / 1'000'000);
    return {int16_t(year),
            uint16_t(month),
            uint16_t(date),
            uint16_t(seconds / 3600),
            uint16_t(seconds / 60 % 60),
            uint16_t(seconds % 60),
            uint32_t(time % 1'000'000)};
}

int GetUtcOffsetMinutes() {
    time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    return int(local.tm_gmtoff / 60);
}

}  // namespace lumaris
