/*
 * Checks time stamps, offsets, day numbers, value comparison and half floats against tables of
 * cases and against results that Python computes. The Python tests pass a script to RunPython and
 * compare its lines with their own results in the same order; they are skipped when no lines come
 * back. In the parsing tables an empty expected text means that the input must be refused. One
 * test changes the time zone of the whole process and puts it back at its end. The random values
 * start from fixed seeds, so a failure can be repeated.
 */
#include "memdata/TimeStamps.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <random>

#include "Python.h"
#include "base/Text.h"
#include "memdata/Comparison.h"
#include "memdata/ValueHelpers.h"

using namespace lumaris;

namespace {

std::string Text(const TSQLTimeStamp& value) { return TVariant(value).AsText(); }

TEST(TimeStamps, OffsetsAgreeWithPython) {
    std::mt19937 random(3);
    std::vector<TSQLTimeStampOffset> stamps;
    std::string script = "from datetime import *\nfor t in [";
    for (int i = 0; i < 500; ++i) {
        // Years from 100 to 9099 leave room on both sides, so moving a stamp to UTC cannot leave
        // the years 1 to 9999 that Python's datetime knows.
        const int month = int(random() % 12 + 1), year = int(random() % 9000 + 100);
        // The hour alone carries the sign and the minute is stored without one. That is why the
        // hour is never 0 here: an offset of minus 30 minutes would have nowhere to keep its sign.
        const int sign = random() % 2 ? 1 : -1, hour = int(random() % 12 + 1) * sign, minute = int(random() % 60);
        stamps.push_back(
            {{int16_t(year), uint16_t(month), uint16_t(random() % unsigned(DaysInMonth(year, month)) + 1),
              uint16_t(random() % 24), uint16_t(random() % 60), uint16_t(random() % 60), uint32_t(random() % 1000000)},
             int16_t(hour),
             int16_t(minute)});
        const TSQLTimeStamp& t = stamps.back().Time;
        // Python wants one signed number of minutes, so the minutes take the sign of the hour:
        // hour -3 with minute 30 gives -180 - 30 = -210.
        script += Format("(%d,%d,%d,%d,%d,%d,%d,timezone(timedelta(minutes=%d))),", year, month, t.Day, t.Hour,
                         t.Minute, t.Second, t.Fractions, hour * 60 + sign * minute);
    }
    script += "]:\n    print(datetime(*t).astimezone(timezone.utc).strftime('%4Y-%m-%d %H:%M:%S.%f'))\n";
    const std::vector<std::string> expected = RunPython(script);
    if (expected.empty()) GTEST_SKIP() << "no Python";
    for (size_t i = 0; i < stamps.size(); ++i) {
        const TSQLTimeStamp utc = SQLTimeStampOffsetToUTC(stamps[i]);
        ASSERT_EQ(FormatSQLTimeStamp("yyyy-mm-dd hh:nn:ss.zzzzzz", utc), expected[i]);
        // The way back: UTC shifted by the same offset must give the stamp the round began with,
        // fractions included.
        EXPECT_EQ(ShiftSQLTimeStampByOffset({utc, stamps[i].TimeZoneHour, stamps[i].TimeZoneMinute}), stamps[i].Time);
    }
}

TEST(TimeStamps, LocalOffsetIsThatOfTheDate) {
    const char* old = std::getenv("TZ");
    // Copied before setenv, which may invalidate what getenv returned; from there on the old
    // pointer only tells whether TZ was set at all.
    const std::string saved = old ? old : "";
    // In this notation the sign counts westwards, so CET-1 is one hour ahead of UTC. Summer time
    // runs from the last Sunday of March to the last Sunday of October, hence 120 minutes in July
    // and 60 in January.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    tzset();
    EXPECT_EQ(LocalOffsetMinutes({2024, 7, 1, 12, 0, 0, 0}), 120);
    EXPECT_EQ(LocalOffsetMinutes({2024, 1, 1, 12, 0, 0, 0}), 60);
    setenv("TZ", "NST3:30", 1);
    tzset();
    // Three and a half hours behind UTC become hour -3 and minute 30: again only the hour has the
    // sign.
    const TSQLTimeStampOffset west = WithLocalOffset({2024, 1, 1, 0, 0, 0, 0});
    EXPECT_EQ(west.TimeZoneHour, -3);
    EXPECT_EQ(west.TimeZoneMinute, 30);
    old ? setenv("TZ", saved.c_str(), 1) : unsetenv("TZ");
    tzset();
}

TEST(TimeStamps, Formats) {
    const TSQLTimeStamp time{2024, 5, 6, 15, 7, 8, 123456};  // a Monday
    // An m that follows an hour means minutes, elsewhere the month: "hh:mm" gives 15:07, "d/m/yy"
    // gives 6-5-24. The slash is replaced by the date separator, quoted letters stand for
    // themselves, and am/pm or A/P turns hour 15 into 3.
    const std::pair<const char*, const char*> cases[] = {
        {"", "2024-05-06 15:07:08"}, {"d/m/yy", "6-5-24"},  {"ddd dddd mmm mmmm", "Mon Monday May May"},
        {"hh:mm", "15:07"},          {"h 'h' m", "15 h 7"}, {"h:nn am/pm", "3:07 pm"},
        {"hh A/P", "03 P"},          {"hh ampm", "03 PM"},  {"z zzz zzzzzz zzzzzzzzz", "1 123 123456 1234560"},
        {"t tt", "15:07 15:07:08"},  {"\"d\"d", "d6"},      {"ddddd", "2024-05-06"},
        {"aaa aaaa", "Mon Monday"}};
    for (const auto& [format, text] : cases) EXPECT_EQ(FormatSQLTimeStamp(format, time), text) << format;
    // At midnight "c" shows the date alone.
    EXPECT_EQ(FormatSQLTimeStamp("c", {2024, 5, 6, 0, 0, 0, 0}), "2024-05-06");
}

TEST(TimeStamps, Parsing) {
    // A time without a date falls on 1899-12-30, the day with number 0. Digits after the sixth of
    // a second are cut off, not rounded. A single number, hour 24, an hour 13 with PM, an offset
    // and trailing letters are refused.
    const std::pair<const char*, const char*> cases[] = {
        {"2024-05-06", "2024-05-06 00:00:00"},
        {" 2024-5-6 1:2 ", "2024-05-06 01:02:00"},
        {"10:15:30.5", "1899-12-30 10:15:30.500000"},
        {"2024-05-06 10:15:30.123456789", "2024-05-06 10:15:30.123456"},
        {"2024-05-06 12:01 AM", "2024-05-06 00:01:00"},
        {"2024-02-30", ""},
        {"2024-13-01", ""},
        {"2024-05-06 24:00", ""},
        {"2024-05-06x", ""},
        {"x", ""},
        {"", ""},
        {"10", ""},
        {"2024-05-06 10:15:30 +01:00", ""},
        {"2024-05-06 13:00 PM", ""}};
    for (const auto& [text, expected] : cases) {
        TSQLTimeStamp value;
        EXPECT_EQ(TryStrToSQLTimeStamp(text, value) ? Text(value) : "", expected) << text;
    }
    // The offset may lack its minutes and the blank before it, but not its sign; with no offset at
    // all the stamp counts as +00:00.
    const std::pair<const char*, const char*> offsets[] = {
        {"2024-05-06 10:00:00 +05:30", "2024-05-06 10:00:00 +05:30"},
        {"2024-05-06 10:00:00.25-8", "2024-05-06 10:00:00.250000 -08:00"},
        {"2024-05-06 10:00:00", "2024-05-06 10:00:00 +00:00"},
        {"2024-05-06 10:00:00 12:00", ""},
        {"2024-05-06 10:00:00 +14:30", ""},
        {"2024-05-06 10:00:00 +x", ""}};
    for (const auto& [text, expected] : offsets) {
        TSQLTimeStampOffset value;
        EXPECT_EQ(TryStrToSQLTimeStampOffset(text, value) ? TVariant(value).AsText() : "", expected) << text;
    }
    TFormatSettings settings;
    // Order and separator come from the settings passed in, so the day stands first here.
    settings.ShortDateFormat = "dd.mm.yyyy";
    settings.DateSeparator = '.';
    TSQLTimeStamp value;
    EXPECT_TRUE(TryStrToSQLTimeStamp("31.12.1999 8:00", value, settings));
    EXPECT_EQ(Text(value), "1999-12-31 08:00:00");
}

TEST(TimeStamps, ValidityAndOrder) {
    EXPECT_FALSE(IsValidSQLTimeStamp({2024, 5, 0, 0, 0, 0, 0}));
    // The range is wider than whole hours suggest: -12:45 is still valid, -13:00 no longer.
    EXPECT_TRUE(IsValidSQLTimeStampOffset({{2024, 5, 6, 0, 0, 0, 0}, -12, 45}));
    EXPECT_FALSE(IsValidSQLTimeStampOffset({{2024, 5, 6, 0, 0, 0, 0}, -13, 0}));
    // A date of zeros counts as a time alone and passes, whereas day 0 in a real month was refused
    // above.
    EXPECT_NO_THROW(CheckSQLTimeStamp({0, 0, 0, 10, 0, 0, 0}));
    EXPECT_THROW(CheckSQLTimeStamp({2023, 2, 29, 0, 0, 0, 0}), EConvertError);
    const TSQLTimeStamp day{2024, 5, 6, 10, 0, 0, 0}, earlier{2024, 5, 6, 8, 0, 0, 0};
    // Offsets are taken off before comparing: 10:00 at +02:00 and 08:00 at +00:00 are the same
    // moment.
    EXPECT_EQ(CompareSQLTimeStampOffsets({day, 2, 0}, {earlier, 0, 0}), 0);
    EXPECT_EQ(CompareSQLTimeStamps(day, earlier), 1);
    EXPECT_THROW(VarToSQLTimeStamp("2024-05-06"), EVariantError);
}

TEST(Values, DatesAsNumbers) {
    // Date 693594 is day 0, so 693593 is day -1, and 43200000 milliseconds are half a day. The
    // fraction of a negative number counts away from zero, which makes noon of day -1 equal to
    // -1.5 and not -0.5.
    EXPECT_EQ(TimeStampToDateTime({43200000, 693593}), -1.5);
    EXPECT_THROW(TimeStampToDateTime({-1, 5}), EConvertError);
    for (const double days : {0.0, -1.5, 45418.4375, -693592.25, 0.999999999999}) {
        const TTimeStamp stamp = DateTimeToTimeStamp(days);
        // Whole milliseconds can be off by half of one, about 5.8e-9 days, which the tolerance of
        // 1e-8 allows.
        EXPECT_NEAR(TimeStampToDateTime(stamp), days, 1e-8) << days;
    }
    // The fraction 0.9999999999 of a day is 86399999.99 milliseconds and rounds to a full day, so
    // the date must be carried from 693593 forward to 693594.
    EXPECT_EQ(DateTimeToTimeStamp(-1.9999999999).Date, 693594);  // just before midnight of the day before
    EXPECT_THROW(DateTimeToTimeStamp(1e300), EConvertError);
    double value = 7;
    EXPECT_FALSE(TryEncodeDateValue(1900, 2, 29, value));
    // A refused date leaves the caller's variable untouched.
    EXPECT_EQ(value, 7);
    EXPECT_EQ(EncodeDateTimeValue(1899, 12, 28, 12, 0, 0, 0), -2.5);
    EXPECT_THROW(EncodeDateTimeValue(2024, 1, 1, 24, 0, 0, 0), EConvertError);
    // Halves go away from zero on either side. With scale 0 the number comes back as it is, 2.5
    // and not 3, and so does one as large as 1e20.
    const std::tuple<double, int, double> roundings[] = {
        {1.25, 1, 1.3}, {-1.25, 1, -1.3}, {0.125, 2, 0.13}, {2.5, 0, 2.5}, {1e20, 2, 1e20}};
    for (const auto& [number, scale, rounded] : roundings) EXPECT_EQ(RoundToScale(number, scale), rounded);
}

TEST(Values, TextsAndEquality) {
    // Five pairs give three bytes: after 0A and FF one zero byte, and the valid 11 behind the bad
    // pairs adds nothing.
    EXPECT_EQ(HexTextToBytes("0aFf0G0g11"), (TBytes{0x0A, 0xFF, 0}));
    // The units have their bytes swapped, so \x0A00 is a line feed. The lone one gains a carriage
    // return; the one that already has it is not given a second.
    EXPECT_EQ(ExpandLFToCRLFWideBE(u"\x4100\x0A00\x0D00\x0A00"), u"\x4100\x0D00\x0A00\x0D00\x0A00");
    // Only the carriage return directly before the line feed goes; the first one stays.
    EXPECT_EQ(RemoveCRFromCRLFWideBE(u"\x0D00\x0D00\x0A00"), u"\x0D00\x0A00");
    // An empty text equals an empty wide text, but neither null nor an unassigned value. Texts
    // equal numbers when they can be read as such. The last pair guards the negative day numbers:
    // -1.25 is six in the morning of day -1, -0.75 six in the evening of day 0.
    const std::tuple<TVariant, TVariant, bool> cases[] = {{"", TNull(), false},
                                                          {"", u"", true},
                                                          {"", TVariant(), false},
                                                          {TNull(), TNull(), true},
                                                          {"", 0, false},
                                                          {u"é", "é", true},
                                                          {1, 1.0, true},
                                                          {"12", 12, true},
                                                          {"x", 12, false},
                                                          {NAN, 1, false},
                                                          {TBytes{1}, TBytes{1}, true},
                                                          {TBytes{1}, "1", false},
                                                          {TDateTime{-1.25}, TDateTime{-0.75}, false}};
    for (const auto& [a, b, equal] : cases) {
        EXPECT_EQ(VariantsEqual(a, b), equal) << a.AsText() << ' ' << b.AsText();
        // Equality must not depend on which side a type stands.
        EXPECT_EQ(VariantsEqual(b, a), equal) << a.AsText() << ' ' << b.AsText();
    }
}

TEST(Values, HalfFloatsAgreeWithPython) {
    // Prints the value of each of the 65536 bit patterns, then 20000 random singles with the half
    // that Python makes of them. Hexadecimal floats lose nothing on the way through text. The
    // magnitudes stay within 10000, below the largest half, 65504, beyond which packing fails.
    const std::vector<std::string> lines = RunPython(R"(import struct, random
for p in range(65536): print(struct.unpack('<e', struct.pack('<H', p))[0].hex())
random.seed(4)
for i in range(20000):
    f = struct.unpack('<f', struct.pack('<f', random.uniform(-1, 1) * 10 ** random.randint(-9, 4)))[0]
    print(f.hex(), struct.unpack('<H', struct.pack('<e', f))[0])
)");
    if (lines.empty()) GTEST_SKIP() << "no Python";
    ASSERT_EQ(lines.size(), 85536u);
    for (uint32_t half = 0; half < 65536; ++half) {
        const double expected = std::strtod(lines[half].c_str(), nullptr), value = HalfToSingle(uint16_t(half));
        // A NaN equals nothing, itself included, so only its staying a NaN through both
        // conversions is checked.
        if (std::isnan(expected)) {
            ASSERT_TRUE(std::isnan(value));
            ASSERT_TRUE(std::isnan(HalfToSingle(SingleToHalf(float(value)))));
            continue;
        }
        ASSERT_EQ(value, expected);
        // Each half comes back from its single unchanged, except that negative zero loses its
        // sign.
        ASSERT_EQ(SingleToHalf(float(value)), half == 0x8000 ? 0 : half);
    }
    for (size_t i = 65536; i < lines.size(); ++i) {
        char* end;
        // strtod stops behind the first number, and strtol reads the second from there.
        const auto value = float(std::strtod(lines[i].c_str(), &end));
        const auto expected = uint16_t(std::strtol(end, nullptr, 10));
        // Python rounds tiny negative numbers to negative zero, 0x8000, where SingleToHalf gives
        // plain 0. Exactly -2^-25, midway between zero and the smallest half, still gives 0x8000.
        ASSERT_EQ(SingleToHalf(value), expected == 0x8000 && value > -0x1p-25 ? 0 : expected) << lines[i];
    }
    EXPECT_TRUE(HalfGreater(0x3C00, 0xBC00));
    // The two zeros are equal, so neither is greater, and a NaN (0x7E00) is not greater than 0.
    EXPECT_FALSE(HalfGreater(0, 0x8000) || HalfGreater(0x8000, 0) || HalfGreater(0x7E00, 0));
}

}  // namespace
