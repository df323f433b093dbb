/*
 * Checks how TOCIDateTime writes itself under a date format and how it reads text back. Formatted
 * and Parsed turn an EConvertError into its message, so one table can hold results and errors side
 * by side. Parsed writes what it has read, so the reading cases also rely on ToText. The two-digit
 * years depend on the current date, and their expected values are worked out at run time.
 */
#include <gtest/gtest.h>

#include <ctime>

#include "base/Text.h"
#include "oravalues/OCIDateTime.h"

using namespace lumaris;

namespace {

std::string Formatted(const TOCIDateTime& value, const char* format) {
    try {
        return value.ToText(format);
    } catch (const EConvertError& error) { return error.what(); }
}

// Read under one format and written in full, or the error.
std::string Parsed(const char* text, const char* format, int type = dtTimeStamp) {
    TOCIDateTime value(type);
    try {
        value.FromText(text, format);
    } catch (const EConvertError& error) {
        // A failed read must not leave half of its fields behind in the new value.
        EXPECT_TRUE(value.IsEmpty());
        return error.what();
    }
    // The first FM drops the padding of the year and the second brings it back for the rest, so
    // the year -44 shows as "-44" while March stays "03". Trim takes off blanks at the ends.
    return std::string(
        Trim(value.ToText(type == dtTimeStampTZ ? "YYYY-MM-DD HH24:MI:SS TZR" : "FMSYYYYFM-MM-DD HH24:MI:SS.FF")));
}

int ThisYear() {
    std::time_t now = std::time(nullptr);
    return std::localtime(&now)->tm_year + 1900;
}

}  // namespace

TEST(DateTimeText, Writes) {
    TOCIDateTime value(dtTimeStamp);
    value.Construct(2024, 3, 5, 14, 7, 9, 123456789);
    // Names are padded to nine letters and follow the case of the format. Each FM switches the
    // padding over, so the second one in "fmDAY fmDAY." turns it on again. SSSSS counts from
    // midnight: 14 * 3600 + 7 * 60 + 9 = 50829.
    const std::pair<const char*, const char*> cases[] = {
        {"YYYY-MM-DD HH24:MI:SS.FF3", "2024-03-05 14:07:09.123"},
        {"DD-MON-RR HH:MI AM", "05-MAR-24 02:07 PM"},
        {"FMMonth DD", "March 5"},
        {"Day|", "ORA-01821 date format not recognized"},
        {"Day,dy,DAY", "Tuesday  ,tue,TUESDAY  "},
        {"fmDAY fmDAY.", "TUESDAY TUESDAY  ."},
        {"\"at\" hh12 a.m., p.m.", "at 02 p.m., p.m."},
        {"DDD D W WW IW Q RM cc", "065 3 1 10 10 1 III 21"},
        {"J SSSSS SYYYY Y,YYY YYY YY Y", "2460375 50829  2024 2,024 024 24 4"},
        {"IYYY IYY IY I BC SSXFF", "2024 024 24 4 AD 09.123456789"},
    };
    for (auto& [format, expected] : cases) EXPECT_EQ(Formatted(value, format), expected) << format;

    // The ends of years, where weeks belong to the other one.
    const std::tuple<int, int, int, const char*> weeks[] = {
        {2021, 1, 3, "53 01"}, {2021, 1, 4, "01 01"}, {2024, 12, 30, "01 53"}, {2020, 12, 31, "53 53"}};
    for (auto [year, month, day, expected] : weeks) {
        value.Construct(year, month, day, 0, 0, 0, 0);
        EXPECT_EQ(value.ToText("IW WW"), expected);
    }
    value.Construct(1899, 12, 30, 0, 0, 0, 0);
    EXPECT_EQ(value.ToText("J DY"), "2415019 SAT");
    value.Construct(-44, 3, 15, 0, 0, 0, 0);
    EXPECT_EQ(value.ToText("YYYY BC SYYYY"), "0044 BC -0044");

    TOCIDateTime zoned(dtTimeStampTZ);
    zoned.Construct(2024, 3, 5, 14, 7, 9, 0, "-00:30");
    // The minus must survive an hour of zero. TZD writes nothing here, which leaves the blank at
    // the end.
    EXPECT_EQ(zoned.ToText("HH24:MI TZH:TZM TZR TZD"), "14:07 -00:30 -00:30 ");
}

TEST(DateTimeText, Reads) {
    // Separators may differ from the format or be absent, a fraction may be left out, and text
    // after the last element is ignored. Fields that say the same thing twice must agree: day 60
    // of 2024 is February 29, so month 3 conflicts with it.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"2024-03-05 14:07:09.5", "YYYY-MM-DD HH24:MI:SS.FF", "2024-03-05 14:07:09.500000000"},
        {"2024/3/5", "YYYY-MM-DD", "2024-03-05 00:00:00.000000000"},
        {"5 march 2024 12:00 AM", "DD MONTH YYYY HH:MI PM", "2024-03-05 00:00:00.000000000"},
        {"05mar2024 12:30 p.m.", "DDMONYYYY HH:MI A.M.", "2024-03-05 12:30:00.000000000"},
        {"2024 60", "YYYY DDD", "2024-02-29 00:00:00.000000000"},
        {"2024 iii tue 5", "YYYY RM DY DD", "2024-03-05 00:00:00.000000000"},
        {"44 B.C. 3-15", "YYYY B.C. MM-DD", "-44-03-15 00:00:00.000000000"},
        {"-44 3-15", "SYYYY MM-DD", "-44-03-15 00:00:00.000000000"},
        {"20240305T14", "YYYYMMDD\"T\"HH24", "2024-03-05 14:00:00.000000000"},
        {"2024-03-05 1", "YYYY-MM-DD SSXFF", "2024-03-05 00:00:01.000000000"},
        {"2024-02-29 and more", "YYYY-MM-DD", "2024-02-29 00:00:00.000000000"},
        {"2024-13-01", "YYYY-MM-DD", "ORA-01843 not a valid month"},
        {"2023-02-29", "YYYY-MM-DD", "ORA-01839 date not valid for month specified"},
        {"1900-02-29", "YYYY-MM-DD", "ORA-01839 date not valid for month specified"},
        {"2023 366", "YYYY DDD", "ORA-01848 day of year must be between 1 and 365 (366 for leap year)"},
        {"2024 60 3", "YYYY DDD MM", "ORA-01833 month conflicts with Julian date"},
        {"2024 3 5 wed", "YYYY MM DD DY", "ORA-01835 day of week conflicts with Julian date"},
        {"2024", "YYYY-MM-DD", "ORA-01858 a non-numeric character was found where a numeric was expected"},
        {"x", "YYYY", "ORA-01858 a non-numeric character was found where a numeric was expected"},
        {"13", "HH", "ORA-01849 hour must be between 1 and 12"},
        {"1 PM 13", "HH12 AM HH24", "ORA-01818 'HH24' precludes use of meridian indicator"},
        {"1", "Q", "ORA-01821 date format not recognized"},
        {"+01", "TZH", "ORA-01821 date format not recognized"},
        {"0", "YYYY", "ORA-01841 (full) year must be between -4713 and +9999, and not be 0"},
        {"ju", "MON", "ORA-01840 input value not long enough for date format"},
    };
    for (auto& [text, format, expected] : cases) EXPECT_EQ(Parsed(text, format), expected) << text;

    // In UTC this is midnight of the next day, yet the text must show the wall date again.
    EXPECT_EQ(Parsed("2024-03-05 23:30 -00:30", "YYYY-MM-DD HH24:MI TZR", dtTimeStampTZ), "2024-03-05 23:30:00 -00:30");
    EXPECT_EQ(Parsed("2024-03-05 +14 00", "YYYY-MM-DD TZH TZM", dtTimeStampTZ), "2024-03-05 00:00:00 +14:00");
    EXPECT_EQ(Parsed("2024-03-05 +15:00", "YYYY-MM-DD TZR", dtTimeStampTZ),
              "ORA-01874 time zone hour must be between -12 and 13");

    // Of two digits: the nearest century, seen from the middle of this one.
    int now = ThisYear(), century = now / 100 * 100;
    // In 2024, 49 means 2049 and 50 means 1950; in 2060 they would mean 2149 and 2050.
    bool isLate = now % 100 >= 50;
    EXPECT_EQ(Parsed("49-1-1", "RR-MM-DD").substr(0, 4), std::to_string(century + 49 + (isLate ? 100 : 0)));
    EXPECT_EQ(Parsed("50-1-1", "RR-MM-DD").substr(0, 4), std::to_string(century + 50 - (isLate ? 0 : 100)));
}
