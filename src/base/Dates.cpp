/*
 * Writes and reads the dates of HTTP and mail and does calendar work on day numbers and minutes.
 * The parser takes words off the front of a view and leaves the zone in it, which
 * InternetDateToLocal then hands to ZoneToOffset. Shifts by an offset go through AddMinutes, which
 * splits a value into its calendar fields and builds it anew. The tables of names are constant, so
 * nothing is shared that changes.
 */
#include "base/Dates.h"

#include <algorithm>
#include <cstdlib>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

namespace {

constexpr std::string_view Days[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr std::string_view Months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                       "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

// Names that servers in other countries write. Accented letters are single Latin-1 bytes.
struct TMonthName {
    std::string_view Name;
    int Month;
};
// clang-format off
constexpr TMonthName OtherMonths[] = {
    {"JUNE", 6}, {"JULY", 7}, {"SEPT", 9},
    {"ENO", 1}, {"FBRO", 2}, {"MZO", 3}, {"AB", 4}, {"AGTO", 8}, {"SBRE", 9}, {"OBRE", 10}, {"NBRE", 11}, {"DBRE", 12},
    {"MRZ", 3}, {"MAI", 5}, {"OKT", 10}, {"DEZ", 12},
    {"MRT", 3}, {"MEI", 5}, {"MAJ", 5}, {"AVG", 8},
    {"JANV", 1}, {"F\xC9V", 2}, {"MARS", 3}, {"AVR", 4}, {"JUIN", 6}, {"JUIL", 7}, {"AO\xDB", 8},
    {"D\xC9" "C", 12}, {"F\xC9VR", 2}, {"JUI", 7}, {"AO\xDBT", 8},
};
// clang-format on

struct TZoneName {
    std::string_view Name;
    int Minutes;
};
constexpr TZoneName ZoneNames[] = {
#include "base/ZoneNames.inc"
};

int MonthNameIndex(std::string_view name) {
    for (int i = 0; i < 12; ++i)
        if (SameText(Months[i], name)) return i + 1;
    for (const TMonthName& month : OtherMonths)
        if (SameText(month.Name, name)) return month.Month;
    return 0;
}

// Only 0 to 9999 is accepted, so the result fits the 16-bit fields of a time stamp; anything else
// gives the caller's fallback.
int ToInt(std::string_view text, int otherwise) {
    int64_t value;
    return TryToInt64(text, value) && value >= 0 && value < 10000 ? int(value) : otherwise;
}

std::string_view NextWord(std::string_view& text, std::string_view delimiter = " ") {
    // asctime pads a day of one digit with a second blank, as in "Nov  6".
    text = TrimLeft(text);
    return ExtractFirstWord(text, delimiter);
}

std::string DateText(std::string_view format, TDateTime value, std::string_view zone) {
    TSQLTimeStamp time = ToSQLTimeStamp(value);
    // The remainder is 0 for Sunday, the first entry of Days. It is negative for day numbers below
    // 0, hence the 7 added in the next line.
    int day = DayNumber(time.Year, time.Month, time.Day) % 7;  // day 1 was a Monday
    return Format(format, Days[day < 0 ? day + 7 : day], time.Day, Months[time.Month - 1], time.Year, time.Hour,
                  time.Minute, time.Second, zone);
}

}  // namespace

std::string DateTimeToRfc1123(TDateTime value) { return DateText("%s, %02d %s %d %02d:%02d:%02d %s", value, "GMT"); }

std::string DateTimeToInternetStr(TDateTime value, bool useGmtName) {
    return DateText("%s, %d %s %d %02d:%02d:%02d %s", value, FormatUtcOffset(GetUtcOffsetMinutes(), useGmtName));
}

bool ParseInternetDate(std::string_view& text, TDateTime& value) {
    std::string_view rest = Trim(text);
    bool hasDay =
        std::any_of(std::begin(Days), std::end(Days), [&](auto day) { return SameText(day, rest.substr(0, 3)); });
    // "Sun, 06 Nov" is cut at the comma, "Sun Nov" at the blank. "Sunday, 06-Nov-94" has no comma
    // in fourth place and is cut at the blank too, where the comma goes with the word.
    if (hasDay) ExtractFirstWord(rest, rest.size() > 4 && rest[3] == ',' ? "," : " ");
    rest = TrimLeft(rest);

    size_t dash = rest.find('-');
    // A "-" separates the parts only when it stands before the first blank, as in "06-Nov-94
    // 08:49:37"; a later one may belong to a zone like "-0500".
    std::string_view separator = dash != 0 && dash != rest.npos && dash < rest.find(' ') ? "-" : " ";
    std::string_view first = NextWord(rest, separator), second = NextWord(rest, separator);
    int month = MonthNameIndex(first);
    // Either order is taken: "Nov 6" has the month first, "06 Nov" second.
    int day = ToInt(month ? second : first, 1);
    if (!month) month = MonthNameIndex(second);

    // asctime writes the time before the year.
    std::string_view yearText = NextWord(rest), time;
    if (ToInt(yearText, -1) < 0) {
        time = yearText;
        yearText = NextWord(rest);
    }
    int year = ToInt(yearText, -1);
    // 94 becomes 1994 and 49 becomes 2049; three digits count from 1900, so 104 becomes 2004.
    if (yearText.size() == 2) year += year < 50 ? 2000 : 1900;
    if (yearText.size() == 3) year += 1900;

    // What follows AM or PM is dropped with it.
    int noon = 0;
    size_t mark = rest.find("AM");
    if (mark == rest.npos) {
        mark = rest.find("PM");
        if (mark != rest.npos) noon = 12;
    }
    bool halfDay = mark != rest.npos;
    rest = rest.substr(0, mark);
    // Some write "08.49.37": a point before the first blank is taken as the separator.
    char colon = rest.find('.') < rest.find(' ') ? '.' : ':';
    if (time.empty() && rest.find(colon) != rest.npos) time = NextWord(rest);
    int parts[3] = {};
    // Parts that are missing count as 0, so "08:49" has 0 seconds.
    for (int& part : parts) part = ToInt(ExtractFirstWord(time, {&colon, 1}), 0);
    // 12 AM becomes 0, 12 PM stays 12, and 3 PM becomes 15.
    if (halfDay) parts[0] = parts[0] % 12 + noon;

    if (year < 1 || month == 0 || day > 31 || parts[0] > 23 || parts[1] > 59 || parts[2] > 59) return false;
    // The checks above don't know the length of the month; a date that ToDateTime refuses with
    // EConvertError is no date either.
    try {
        value = ToDateTime({int16_t(year), uint16_t(month), uint16_t(day), uint16_t(parts[0]), uint16_t(parts[1]),
                            uint16_t(parts[2]), 0});
    } catch (const EConvertError&) { return false; }
    // Reached only on success: after a failure the caller still has the whole text.
    text = TrimLeft(rest);
    return true;
}

TDateTime InternetDateToDateTime(std::string_view text) {
    TDateTime value;
    return ParseInternetDate(text, value) ? value : TDateTime{};
}

TDateTime InternetDateToLocal(std::string_view text) {
    TDateTime value;
    if (!ParseInternetDate(text, value)) return {};
    // The parser has moved `text` on to the zone. A time at "+0100" shown where the local offset
    // is 120 minutes moves by 120 - 60 = 60.
    return AddMinutes(value, GetUtcOffsetMinutes() - ZoneToOffset(text));
}

int ZoneToOffset(std::string_view zone) {
    zone = NextWord(zone);
    if (zone.starts_with('+') || zone.starts_with('-')) {
        std::string digits(zone.substr(1));
        if (digits.size() == 5 && digits[2] == ':') digits.erase(2, 1);
        if (digits.size() == 2) digits += "00";
        if (digits.size() != 4 || digits.find_first_not_of("0123456789") != digits.npos) return 0;
        int value = ToInt(digits, 0);
        if (value / 100 > 23 || value % 100 > 59) return 0;
        // The four digits are read as one number, hours in the hundreds: "0130" is 130 and gives 1
        // * 60 + 30 = 90 minutes.
        int minutes = value / 100 * 60 + value % 100;
        return zone[0] == '-' ? -minutes : minutes;
    }
    for (const TZoneName& name : ZoneNames)
        if (SameText(name.Name, zone)) return name.Minutes;
    return 0;
}

std::string FormatUtcOffset(int minutes, bool useGmtName) {
    if (minutes == 0 && useGmtName) return "GMT";
    // Hours and minutes are split without the sign, so -210 gives "-0330".
    int size = std::abs(minutes);
    return Format("%s%02d%02d", minutes < 0 ? "-" : "+", size / 60, size % 60);
}

TDateTime AddMinutes(TDateTime value, int minutes) {
    TSQLTimeStamp time = ToSQLTimeStamp(value);
    int total = time.Hour * 60 + time.Minute + minutes;
    // Rounds down, where plain division would round toward 0: 00:10 less 40 minutes is -30, which
    // gives day -1 and, after the next line, 1410 minutes or 23:30.
    int days = total >= 0 ? total / 1440 : (total - 1439) / 1440;
    total -= days * 1440;
    int year, month, day;
    DateOfDayNumber(DayNumber(time.Year, time.Month, time.Day) + days, year, month, day);
    return ToDateTime({int16_t(year), uint16_t(month), uint16_t(day), uint16_t(total / 60), uint16_t(total % 60),
                       time.Second, time.Fractions});
}

// The last moment of the first day of the year 1: the time of day counts forward.
TDateTime UtcToLocal(TDateTime value) {
    return {std::max(AddMinutes(value, GetUtcOffsetMinutes()).Days, -693593.99999999)};
}

TDateTime EncodeNthDayOfWeek(int year, int month, int dayOfWeek, int week, int hour, int minute, int second,
                             int millisecond) {
    int first = DayNumber(year, month, 1);
    // In a month of 31 days that begins on a Wednesday, the first Sunday is 1 + 4 = 5. Week 5
    // gives 5 + 28 = 33, and one step back leads to the last Sunday, the 26th. One step is enough:
    // the day is at most 35 before it.
    int day = 1 + ((dayOfWeek - first) % 7 + 7) % 7 + (std::clamp(week, 1, 5) - 1) * 7;
    if (day > DaysInMonth(year, month)) day -= 7;
    return ToDateTime({int16_t(year), uint16_t(month), uint16_t(day), uint16_t(hour), uint16_t(minute),
                       uint16_t(second), uint32_t(millisecond) * 1000});
}

std::string_view TimeUnitName(int kind) {
    static constexpr std::string_view names[] = {"Hour", "Day", "Month", "True"};
    return kind >= 1 && kind <= 4 ? names[kind - 1] : "False";
}

}  // namespace lumaris
