// Intervals between fields, bytes and text.
#include "oravalues/Interval.h"

#include <gtest/gtest.h>

#include "base/Text.h"

using namespace lumaris;

namespace {

std::string Hex(const TOCIInterval& value) { return ToHex(value.Bytes().data(), value.Bytes().size()); }

}  // namespace

TEST(Interval, TextAndBytesAgree) {
    // The leading field and the fraction are four bytes with 0x80000000 added, the fields between
    // are one byte plus 60. "1-6" gives 80000001 and 66 (0x42); "-1-6" gives 7FFFFFFF and 54
    // (0x36), since the sign goes into each field. Digits after the ninth place are cut, not
    // rounded: .0000000019 of a negative interval is stored as -1 nanosecond.
    const struct {
        int Type;
        const char *Text, *Bytes, *Again;
    } cases[] = {{itYearToMonth, "1-6", "8000000142", "+01-06"},
                 {itYearToMonth, " -1-6", "7FFFFFFF36", "-01-06"},
                 {itYearToMonth, "-0-6", "8000000036", "-00-06"},
                 {itYearToMonth, "0-0", "800000003C", "+00-00"},
                 {itDayToSecond, "3 04:05:06.5", "800000034041429DCD6500", "+03 04:05:06.500000"},
                 {itDayToSecond, "-3 4:5:6.0000000019", "7FFFFFFD3837367FFFFFFF", "-03 04:05:06.000000"},
                 {itDayToSecond, "+ 0 00:00:00.0", "800000003C3C3C80000000", "+00 00:00:00.000000"}};
    for (auto& item : cases) {
        TOCIInterval value(item.Type);
        value.FromText(item.Text);
        EXPECT_EQ(Hex(value), item.Bytes) << item.Text;
        EXPECT_EQ(value.ToText(2, 6), item.Again);
        EXPECT_EQ(value.Check(), 0);
    }
}

TEST(Interval, AFailedParseLeavesTheValue) {
    // A new value takes two leading digits, so "100-0" is too long. A blank is accepted before the
    // text but not after it.
    const struct {
        int Type;
        const char *Text, *Code;
    } cases[] = {{itYearToMonth, "1-12", "ORA-01843"},          {itYearToMonth, "100-0", "ORA-01873"},
                 {itYearToMonth, "99999999999-0", "ORA-01873"}, {itYearToMonth, "1", "ORA-01867"},
                 {itYearToMonth, "1-6 ", "ORA-01867"},          {itYearToMonth, "", "ORA-01867"},
                 {itDayToSecond, "1 25:00:00.0", "ORA-01850"},  {itDayToSecond, "1 02:60:00.0", "ORA-01851"},
                 {itDayToSecond, "1 02:00:60.0", "ORA-01852"},  {itDayToSecond, "1 02:03", "ORA-01867"},
                 {itDayToSecond, "1 02:03:04.", "ORA-01867"}};
    for (auto& item : cases) {
        TOCIInterval value(item.Type);
        // Filled beforehand, so that a parse which fails halfway would show in the bytes.
        value.SetDaySecond(1, 1, 0, 0, 0);
        std::string before = Hex(value), code;
        try {
            value.FromText(item.Text);
        } catch (const EConvertError& error) { code = std::string(error.what()).substr(0, 9); }
        EXPECT_EQ(code, item.Code) << item.Text;
        EXPECT_EQ(Hex(value), before);
    }
}

TEST(Interval, ATextBringsItsOwnPrecision) {
    const struct {
        const char *Text, *Again;
    } cases[] = {{"1 02:03:04.5", "+01 02:03:04.500000"},
                 {"99 00:00:00.0", "+99 00:00:00.000000"},
                 {"-365 01:00:00.0", "-365 01:00:00.000000"},
                 {"999999999 00:00:00.0", "+999999999 00:00:00.000000"}};
    for (auto& item : cases) {
        // OfText sets LeadingPrecision from the digits it finds, three for "-365", so Check
        // accepts what a new value would refuse. Nine digits are the limit; the ten of
        // "1000000000-0" raise an error.
        const TOCIInterval value = TOCIInterval::OfText(itDayToSecond, item.Text);
        EXPECT_EQ(value.Check(), 0) << item.Text;
        EXPECT_EQ(value.ToText(value.LeadingPrecision, 6), item.Again);
    }
    EXPECT_THROW(TOCIInterval::OfText(itYearToMonth, "1000000000-0"), EConvertError);
}

TEST(Interval, ChecksRangesAndSigns) {
    // Besides its range, each field must share the sign of the first one that is not zero: in {0,
    // -1, 5, 0, 0} the hour makes the interval negative, so the minute is at fault. Days are held
    // to the two digits of the default precision.
    const struct {
        int32_t Days, Hours, Minutes, Seconds, Nanoseconds;
        uint16_t Faults;
    } cases[] = {{99, 23, 59, 59, 999999999, 0}, {-99, -23, 0, 0, -1, 0},
                 {100, 0, 0, 0, 0, ifDay},       {-100, 0, 0, 0, 0, ifDay | ifDayBelow},
                 {0, 30, 0, 0, 0, ifHour},       {1, -1, 0, 0, 0, ifHour},
                 {0, -1, 5, 0, 0, ifMinute},     {1, 0, 0, 60, -1, ifSecond | ifFraction}};
    for (auto& item : cases) {
        TOCIInterval value(itDayToSecond);
        value.SetDaySecond(item.Days, item.Hours, item.Minutes, item.Seconds, item.Nanoseconds);
        EXPECT_EQ(value.Check(), item.Faults) << item.Days << " " << item.Hours;
    }
    TOCIInterval months(itYearToMonth);
    months.SetYearMonth(1, -1);
    EXPECT_EQ(months.Check(), ifMonth);
    // With mixed signs there is no single sign to write in front, so ToText refuses.
    EXPECT_THROW(months.ToText(2, 6), EAssertionFailed);
}

TEST(Interval, ComparesByValueWithinOneType) {
    TOCIInterval previous(itDayToSecond), next(itDayToSecond);
    // Starts below the first value of the loop, so the first comparison holds as well.
    previous.SetDaySecond(INT32_MIN, 0, 0, 0, 0);
    for (int seconds = -200000; seconds < 200000; seconds += 777) {
        // Division and remainder cut toward zero, so the fields share one sign: -200000 seconds
        // are -2 days, -7 hours, -33 minutes and -20 seconds. The few nanoseconds are too small to
        // upset the order.
        next.SetDaySecond(seconds / 86400, seconds / 3600 % 24, seconds / 60 % 60, seconds % 60, seconds % 3);
        ASSERT_EQ(previous.Compare(next), -1) << seconds;
        previous.Assign(next);
    }
    EXPECT_EQ(previous.Compare(next), 0);
    EXPECT_THROW(next.Compare(TOCIInterval(itYearToMonth)), EConvertError);
    EXPECT_THROW(next.Assign(TOCIInterval(itYearToMonth)), EConvertError);
    // Five bytes make a year-to-month interval; this type needs eleven.
    EXPECT_THROW(next.SetBytes(TBytes(5)), EConvertError);
}
