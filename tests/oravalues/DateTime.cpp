// DATE and TIMESTAMP bytes against Python's datetime and zoneinfo.
#include "oravalues/DateTime.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <random>

#include "../base/Raised.h"
#include "PythonCases.h"
#include "base/Text.h"
#include "oravalues/OCIDateTime.h"
#include "oravalues/TimeZones.h"

using namespace lumaris;

namespace {

// A date without fraction, and zone bytes.
TBytes WithZone(TBytes date, uint8_t byte11, uint8_t byte12) {
    // Turns 7 date bytes into 13: four zero bytes of fraction, then the zone at indexes 11 and 12.
    // A date of another length would put the zone in the wrong place.
    date.insert(date.end(), {0, 0, 0, 0, byte11, byte12});
    return date;
}

}  // namespace

TEST(DateTime, AgreesWithPythonDates) {
    int count = 0;
    for (auto& row : PythonCases("date_cases.py")) {
        // The case file holds "date" and "zone" rows; the other test takes the zones.
        if (row[0] != "date") continue;
        ++count;
        SCOPED_TRACE(row[1]);
        TBytes date = FromHex(row[1]);
        std::vector<int> part;
        // part[0] is the day count from which the milliseconds are worked out; part[1] to part[6]
        // are the year down to the second.
        for (size_t i = 2; i < row.size(); ++i) part.push_back(std::stoi(row[i]));
        TSQLTimeStamp expected{int16_t(part[1]),
                               uint16_t(part[2]),
                               uint16_t(part[3]),
                               uint16_t(part[4]),
                               uint16_t(part[5]),
                               uint16_t(part[6]),
                               0};
        ASSERT_EQ(OraDateToSQLTimeStamp(date), expected);
        ASSERT_EQ(Hex(SQLTimeStampToOraDate(expected)), Hex(date));

        double msecs = OraDateToMSecs(date.data());
        // Day 1 at 01:02:03, for example, gives ((24 + 1) * 60 + 2) * 60000 + 3000 = 90123000.
        ASSERT_EQ(msecs, ((part[0] * 24.0 + part[4]) * 60 + part[5]) * 60000 + part[6] * 1000);
        uint8_t again[7];
        // A date has no fraction, so 999 ms more must be cut off and not rounded up to the next
        // second.
        MSecsToOraDate(msecs + 999, again);
        ASSERT_EQ(Hex(again), Hex(date));
        DateTimeToOraDate(OraDateToDateTime(date.data()), again);
        ASSERT_EQ(Hex(again), Hex(date));
    }
    // Without this, a case list that came out empty or short would pass unnoticed.
    EXPECT_GT(count, 50000);
}

// What a zone's case says of our functions, or "" when they agree.
std::string Disagreement(const std::vector<std::string>& row) {
    // The row holds the region number, its name, the UTC date, the local date, the offset in
    // minutes, and a flag for the way back.
    int id = std::stoi(row[1]), offset = std::stoi(row[5]);
    // The top bit marks a region; its number is split into the low bits of byte 11 and the upper
    // six bits of byte 12. Region 383 gives 0x85 and 0xFC.
    auto byte11 = uint8_t(0x80 | id >> 6), byte12 = uint8_t(id << 2);
    // The region number leaves the two lowest bits of byte 12 free. Both are set in the value that
    // TimeStampTZToLocal must return for a region.
    TBytes utc = WithZone(FromHex(row[3]), byte11, byte12), local = WithZone(FromHex(row[4]), byte11, byte12 | 3);
    if (GetZoneOffset(utc) != offset) return "offset";
    if (Hex(TimeStampTZToLocal(utc, true)) != Hex(local)) return "local time with zone";
    if (Hex(TimeStampTZToLocalTimeStamp(utc)) != ToHex(local.data(), 7)) return "local time";
    // Rows flagged 0 are not checked from local time back to UTC.
    if (row[6] == "0") return {};
    // The way back is expected to name the offset instead of the region, hours plus 20 and minutes
    // plus 60. Division cuts toward zero, so -330 minutes give -5 and -30, stored as 15 and 30.
    TBytes back = WithZone(FromHex(row[3]), uint8_t(offset / 60 + 20), uint8_t(offset % 60 + 60));
    return Hex(TimeStampTZToUTC(local, false)) == Hex(back) ? "" : "UTC";
}

// The machine's time-zone database may be older or newer than ours: each release changes the rules
// of a few zones. A wrong table or function is wrong nearly everywhere.
TEST(DateTime, RegionsAgreeWithPythonZones) {
    // All zones at some moments, and those with known numbers at each of their changes.
    std::map<std::string, std::string> all, known;
    int count = 0;
    for (auto& row : PythonCases("date_cases.py")) {
        if (row[0] != "zone") continue;
        ++count;
        int id = std::stoi(row[1]);
        // A learned region is found too on its later rows, so the bound of 7000 is what keeps it
        // out of the known ones.
        auto& zones = FindRegion(id) && id < 7000 ? known : all;
        if (!FindRegion(id)) LearnRegion(id, row[2]);
        if (!FindRegion(id)) continue;  // younger than our data
        // Makes an empty entry at first sight, so that zones without a difference count in the
        // sizes below. Once a difference is stored, later rows of that zone are passed over.
        std::string& found = zones[row[2]];
        if (!found.empty()) continue;
        if (auto what = Disagreement(row); !what.empty()) found = what + " at " + row[3];
    }
    EXPECT_GT(count, 5000);
    EXPECT_GT(all.size(), 400u);
    EXPECT_EQ(known.size(), 9u);
    for (auto& zones : {all, known}) {
        std::string different;
        size_t differing = 0;
        for (auto& [name, what] : zones) {
            if (!what.empty()) ++differing, different += name + ": " + what + "\n";
        }
        // Allows 1 differing zone among the 9 known ones, and 34 among 400.
        EXPECT_LE(differing, 1 + zones.size() / 12) << different;
    }
}

TEST(DateTime, ALeftOutHourCountsWithTheOffsetBeforeTheChange) {
    auto& berlin = *FindRegion(383);
    // The argument counts seconds as if the wall clock showed UTC. Clocks jumped from 02:00 to
    // 03:00 that night, so 02:30 never occurred and the +01:00 from before the jump holds.
    EXPECT_EQ(GetRegionOffsetOfLocal(berlin, 1711852200), 60);  // 2024-03-31 02:30
    // Half of the minimum lies long before the first change, yet leaves room to add an offset
    // without overflow.
    EXPECT_EQ(GetRegionOffset(berlin, INT64_MIN / 2), 53);      // local mean time
}

TEST(DateTime, RefusesWhatIsNoDate) {
    const char* date = "Invalid argument to date encode";
    const char* time = "Invalid argument to time encode";
    // Century and year are stored plus 100, hour, minute and second plus 1: {120, 124, 2, 29, 1,
    // 1, 1} is 2024-02-29 00:00:00. So an hour byte of 0 or 25 is out of range, as is a second
    // byte of 61. {100, 56} stands for the year -44, which TSQLTimeStamp does not take. An empty
    // message means that no error is expected.
    const std::pair<TBytes, const char*> cases[] = {
        {{120, 124, 2, 29, 1, 1, 1}, ""},
        {{120, 123, 2, 29, 1, 1, 1}, date},
        {{119, 100, 2, 29, 1, 1, 1}, date},
        {{100, 56, 3, 15, 1, 1, 1}, date},
        {{120, 124, 13, 1, 1, 1, 1}, date},
        {{120, 124, 2, 29, 0, 1, 1}, time},
        {{120, 124, 2, 29, 25, 1, 1}, time},
        {{120, 124, 2, 29, 1, 1, 61}, time},
        {{120, 124, 2}, date},
        {{}, date},
        {{120, 124, 2, 29, 1, 1, 1, 255, 0, 0, 0}, time},
    };
    for (auto& [bytes, message] : cases)
        EXPECT_EQ(ErrorOf<EConvertError>([&] { OraDateToSQLTimeStamp(bytes); }), message) << Hex(bytes);

    // The fixed seed repeats the same bytes in each run. No result is checked: errors derived from
    // EError are accepted, while another exception or a crash fails the test.
    std::mt19937 random(9);
    for (int i = 0; i < 200000; ++i) {
        TBytes bytes(random() % 16);
        for (uint8_t& byte : bytes) byte = uint8_t(random());
        try {
            OraDateToSQLTimeStampOffset(bytes);
        } catch (const EError&) {}
        TOCIDateTime value(dtTimeStampTZ);
        try {
            // When the bytes are refused here, the exception skips the remaining calls of this
            // round.
            value.SetBytes(bytes);
            value.Check();
            value.SetTime(1, 2, 3, 4);
            AddZoneToDateTimeBytes(bytes, GetZoneInfo(bytes), 30);
            TimeStampTZToUTC(bytes, i & 1);
        } catch (const EError&) {}
    }
}

TEST(DateTime, TimeStampsWithOffsetsTravelAsUtc) {
    TSQLTimeStampOffset value{{2024, 1, 1, 0, 30, 0, 250}, 2, 0};
    TDateTimeBytes bytes = SQLTimeStampOffsetToOraDate(value);
    // 00:30 at +02:00 is 22:30 UTC on the day before, 2023-12-31. The fraction 250 is stored as
    // 250000 (0x0003D090), and the offset as 22 (0x16) and 60 (0x3C).
    EXPECT_EQ(Hex(bytes), "787B0C1F171F010003D090163C");
    EXPECT_EQ(OraDateToSQLTimeStampOffset(bytes), value);
    EXPECT_EQ(OraDateToSQLTimeStamp(bytes), value.Time);

    TBytes india = WithZone({120, 124, 7, 1, 1, 11, 1}, 25, 90);
    // The zone bytes 25 and 90 mean +05:30, so 00:10 UTC becomes 05:40. The bit 0x40 marks bytes
    // that already hold local time, and the conversion back clears it.
    EXPECT_EQ(Hex(TimeStampTZToLocal(india, true)), Hex(WithZone({120, 124, 7, 1, 6, 41, 1}, 25 | 0x40, 90)));
    EXPECT_EQ(Hex(TimeStampTZToUTC(TimeStampTZToLocal(india, true), false)), Hex(india));
}

TEST(DateTime, UnknownRegionsKeepTheirValueButTellNoLocalTime) {
    // These zone bytes spell region 2044, which has no rules here. The conversions hand the bytes
    // back unchanged, while reading a time stamp from them raises an error.
    TBytes value = WithZone({120, 124, 7, 1, 13, 1, 1}, 0x9F, 0xF0);
    EXPECT_EQ(Hex(TimeStampTZToUTC(value, false)), Hex(value));
    EXPECT_EQ(Hex(TimeStampTZToLocal(value, false)), Hex(value));
    EXPECT_THROW(OraDateToSQLTimeStamp(value), EUnknownRegion);
    EXPECT_THROW(OraDateToSQLTimeStamp(UnknownLocalTime()), EUnknownRegion);
}

TEST(DateTime, TheSessionZoneMovesLocalTimeStamps) {
    // The last two bytes are stored plus 60: 62 and 30 give 2 hours and -30 minutes, 90 minutes in
    // all.
    TZone fixed = GetZoneInfo(TBytes{0, 0, 20, 60, 62, 30});
    EXPECT_EQ(fixed.Minutes, 90);
    TZone region = GetZoneInfo(TBytes{0, 0, 0x81, 0x90, 0, 0});  // America/New_York
    // 02:00 in a database at +01:00 is 01:00 UTC.
    TBytes summer{120, 124, 7, 1, 3, 1, 1};
    // The -60 takes 02:00 back to 01:00 UTC; 90 minutes more make 02:30. New York in summer is
    // four hours behind UTC, hence 21:00 on the previous day.
    EXPECT_EQ(Hex(AddZoneToDateTimeBytes(summer, fixed, -60)), Hex(TBytes{120, 124, 7, 1, 3, 31, 1}));
    EXPECT_EQ(Hex(AddZoneToDateTimeBytes(summer, region, -60)), Hex(TBytes{120, 124, 6, 30, 22, 1, 1}));
}

TEST(OCIDateTime, SpeaksOfTheWallTimeAndKeepsUtc) {
    TOCIDateTime value(dtTimeStampTZ);
    value.Construct(2024, 1, 1, 0, 30, 0, 0, "+02:00");
    EXPECT_EQ(Hex(value.Bytes()), "787B0C1F171F0100000000163C");
    int year, month, day, hour, minute;
    value.GetDate(year, month, day);
    EXPECT_EQ(year * 10000 + month * 100 + day, 20240101);
    // The new date belongs to the wall time, which stays 00:30. In UTC that is 22:30 on
    // 2024-02-29, so the stored day differs from the one that was set.
    value.SetDate(2024, 3, 1);
    EXPECT_EQ(Hex(value.Bytes()), "787C021D171F0100000000163C");

    value.Construct(2024, 1, 1, 0, 0, 0, 0, "-05:30");
    // Hour and minute both carry the minus: 20 - 5 = 15 and 60 - 30 = 30.
    EXPECT_EQ(value.Bytes()[11], 15);
    EXPECT_EQ(value.Bytes()[12], 30);
    value.GetTimeZoneOffset(hour, minute);
    EXPECT_EQ(hour * 100 + minute, -530);
    EXPECT_EQ(value.Check(), 0);

    TOCIDateTime plain(dtTimeStamp);
    plain.Construct(2024, 2, 29, 12, 30, 45, 0);
    // A zero fraction is left off, so the value has 7 bytes; a fraction of one nanosecond brings
    // the four bytes more.
    EXPECT_EQ(plain.Bytes().size(), 7u);
    plain.SetTime(12, 30, 45, 1);
    EXPECT_EQ(plain.Bytes().size(), 11u);
    EXPECT_THROW(plain.GetTimeZoneOffset(hour, minute), EConvertError);
    EXPECT_THROW(plain.Compare(value), EConvertError);
    TOCIDateTime whole(dtTimeStamp);
    whole.Construct(2024, 2, 29, 12, 30, 45, 0);
    EXPECT_EQ(whole.Compare(plain), -1);
}

TEST(OCIDateTime, ChecksItsFields) {
    const struct {
        int Year, Month, Day, Hour;
        // Construct takes impossible fields without an error, and Check reports them as bits. A
        // field under its range sets its Below bit as well, but the year 0 has a bit of its own.
        uint16_t Faults;
    } cases[] = {{2024, 2, 29, 0, 0},
                 {2023, 2, 29, 0, dfDay},
                 {1900, 2, 29, 0, dfDay},
                 {2024, 13, 1, 0, dfMonth},
                 {2024, 0, 1, 0, dfMonth | dfMonthBelow},
                 {2024, 1, 0, 0, dfDay | dfDayBelow},
                 {2024, 1, 1, 24, dfHour},
                 {-4712, 1, 1, 0, 0},
                 {-4713, 1, 1, 0, dfYear | dfYearBelow},
                 {0, 1, 1, 0, dfYearZero}};
    for (auto& item : cases) {
        TOCIDateTime value(dtTimeStamp);
        value.Construct(item.Year, item.Month, item.Day, item.Hour, 0, 0, 0);
        EXPECT_EQ(value.Check(), item.Faults) << item.Year << "-" << item.Month << "-" << item.Day;
    }
}

TEST(OCIDateTime, ReadsZoneTexts) {
    // A minus on the hour covers the minutes too: "-5:+30" is -330. With an hour of zero the minus
    // still counts, as in "-00:30". The limits are not symmetric: +14:00 and -12:59 are accepted,
    // +14:01 and -13:00 are not.
    const std::pair<const char*, int> good[] = {{"+02:00", 120}, {"-00:30", -30}, {"+0:-30", -30}, {"-5:+30", -330},
                                                {"+5:+30", 330}, {"14:00", 840},  {"-12:59", -779}};
    for (auto& [text, minutes] : good) EXPECT_EQ(ParseZoneOffset(text), minutes) << text;
    const std::pair<const char*, const char*> bad[] = {
        {"Europe/Berlin", "ORA-01858"}, {"+15:00", "ORA-01874"}, {"-13:00", "ORA-01874"}, {"+14:01", "ORA-01874"},
        {"+05", "ORA-01821"},           {"+05:60", "ORA-01875"}, {"", "ORA-01858"}};
    for (auto& [text, code] : bad)
        EXPECT_EQ(ErrorOf<EConvertError>([&] { ParseZoneOffset(text); }).substr(0, 9), code) << text;
}
