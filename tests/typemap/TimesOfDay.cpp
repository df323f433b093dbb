// Times of day to text and back.
#include "typemap/TimesOfDay.h"

#include <gtest/gtest.h>

#include <array>

#include "base/Text.h"
#include "memdata/DataTypes.h"
#include "memdata/TimeStamps.h"

namespace lumaris {
namespace {

const TOnDemandConverter& Find(uint16_t source, uint16_t dest) {
    // The pair is matched in this direction only; text to time and time to text are separate
    // entries.
    for (const auto& converter : TimeOfDayConverters())
        if (converter.SourceDataType == source && converter.DestDataType == dest) return converter;
    throw EError("no such converter");
}

// The expected status is checked in here, so callers that drop the returned text still test
// something. The zero-filled buffer has one place more than the default length of 30, which keeps
// the text terminated.
template <class TTime, class TChar>
std::basic_string<TChar> TextOf(uint16_t type, const TTime& time, int scale, uint16_t textType, TConvertStatus expected,
                                int length = 30) {
    TChar text[31] = {};
    TConvertInfo info{.Source = &time, .Dest = text, .DestLen = length, .DestScale = scale, .Format = {}};
    EXPECT_EQ(Find(type, textType).GetConverter(info), expected);
    return text;
}

TEST(TimesOfDay, BecomeText) {
    // 1500 microseconds are 0.0015 seconds: three digits cut this to .001 without rounding up,
    // four show it whole.
    const TTimeOfDay time{9, 5, 7, 1500};
    const TSQLTimeStamp stamp{2024, 2, 29, 9, 5, 7, 1500};
    // The expected text comes from the formatter, so the test doesn't depend on how "tt" looks.
    const std::string whole = FormatSQLTimeStamp("tt", stamp);
    EXPECT_EQ((TextOf<TTimeOfDay, char>(fdtSQLTime, time, 0, fdtString, csSuccess)), whole);
    EXPECT_EQ((TextOf<TTimeOfDay, char>(fdtSQLTime, time, 3, fdtString, csSuccess)), whole + ".001");
    EXPECT_EQ((TextOf<TSQLTimeStamp, char>(fdtSQLTimeOffset, stamp, 4, fdtString, csSuccess)), whole + ".0015");
    EXPECT_EQ((TextOf<TSQLTimeStamp, char16_t>(fdtSQLTimeOffset, stamp, 0, fdtWideString, csSuccess)),
              Utf8ToUtf16(whole));
    const TSQLTimeStamp midnight{2024, 2, 29};
    EXPECT_EQ((TextOf<TSQLTimeStamp, char>(fdtSQLTimeOffset, midnight, 0, fdtString, csSuccess)),
              FormatSQLTimeStamp("tt", midnight));
    TextOf<TTimeOfDay, char>(fdtSQLTime, {24, 0, 0, 0}, 0, fdtString, csInvalidDateTimeValue);
    TextOf<TTimeOfDay, char>(fdtSQLTime, time, 0, fdtString, csValueOverflow, 3);
}

TEST(TimesOfDay, ComeFromText) {
    // Blanks around the time are skipped, and a date in front of it is read over.
    for (std::string text : {" 09:05:07.0015 ", "2024-02-29 09:05:07.0015"}) {
        TTimeOfDay time;
        TConvertInfo info{.Source = text.data(), .SourceLen = int32_t(text.size()), .Dest = &time, .Format = {}};
        EXPECT_EQ(Find(fdtString, fdtSQLTime).GetConverter(info), csSuccess) << text;
        EXPECT_EQ((std::array<uint32_t, 4>{time.Hour, time.Minute, time.Second, time.Microseconds}),
                  (std::array<uint32_t, 4>{9, 5, 7, 1500}));

        TSQLTimeStamp stamp;
        std::u16string wide = Utf8ToUtf16(text);
        // SourceLen counts characters and not bytes, for wide text too.
        info = {.Source = wide.data(), .SourceLen = int32_t(wide.size()), .Dest = &stamp, .Format = {}};
        // The pair is named from time to text, and its PutConverter goes the other way, from text
        // to time.
        EXPECT_EQ(Find(fdtSQLTimeOffset, fdtWideString).PutConverter(info), csSuccess) << text;
        EXPECT_EQ(FormatSQLTimeStamp("hh:nn:ss.zzzzzz", stamp), "09:05:07.001500");
    }
    TSQLTimeStamp stamp{1, 1, 1};
    // The strict round must come first: it has to leave the stamp at 1.1.1, while the forgiving
    // round overwrites it with 1899-12-30 and still reports the error.
    for (bool ignore : {false, true}) {
        TConvertInfo info{
            .Source = "25:00", .SourceLen = 5, .Dest = &stamp, .IgnoreConvertErrors = ignore, .Format = {}};
        EXPECT_EQ(Find(fdtString, fdtSQLTimeOffset).GetConverter(info), csInvalidDateTimeValue);
        EXPECT_EQ(stamp, ignore ? TSQLTimeStamp({1899, 12, 30}) : TSQLTimeStamp({1, 1, 1}));
    }
}

}  // namespace
}  // namespace lumaris
