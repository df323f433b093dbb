// Text, decimals, dates, variants and shared values: what every room stands on.
#include <gtest/gtest.h>

#include <optional>
#include <tuple>

#include "base/HxErrors.h"
#include "base/Text.h"
#include "base/Variant.h"

using namespace lumaris;

TEST(Format, FillsTheFormsThatMessagesUse) {
    // 111 is 6 * 16 + 15, hence 6F; a capital X writes capital digits.
    EXPECT_EQ(Format("Socket Error Code: %d($%X)", 111, 111), "Socket Error Code: 111($6F)");
    EXPECT_EQ(Format("%s=%s, 100%%", "a", 7), "a=7, 100%");
    // A negative number keeps the width of its type: eight digits for 32 bits, not sixteen.
    EXPECT_EQ(Format("%.8x", int32_t(-1)), "ffffffff");
    // A form that has no argument left stays in the text as it is.
    EXPECT_EQ(Format("%s and %s", "one"), "one and %s");
    // The argument's type decides the sign, not the letter d.
    EXPECT_EQ(Format("%d", uint64_t(-1)), "18446744073709551615");
}

TEST(Text, NumbersRoundTrip) {
    EXPECT_EQ(DoubleToText(0.1), "0.1");
    EXPECT_EQ(DoubleToText(1e20), "1E20");
    EXPECT_EQ(DoubleToText(-1.5e-9), "-1.5E-9");
    // The first text is one more than INT64_MAX. The 5 shows that a failed conversion leaves the
    // variable untouched.
    int64_t value = 5;
    EXPECT_FALSE(TryToInt64("9223372036854775808", value));
    EXPECT_FALSE(TryToInt64("1x", value));
    EXPECT_FALSE(TryToInt64("", value));
    EXPECT_EQ(value, 5);
    EXPECT_TRUE(TryToInt64(" +12 ", value));
    EXPECT_EQ(value, 12);
}

TEST(Text, UtfConversionsNeverFail) {
    EXPECT_EQ(Utf16ToUtf8(Utf8ToUtf16("a€\xF0\x9F\x98\x80z")), "a€\xF0\x9F\x98\x80z");
    // 0xC3 wants a continuation byte and 0x28 isn't one: the lead becomes '?' and the bracket is
    // kept.
    EXPECT_EQ(Utf8ToUtf16("\xC3\x28"), u"?(");
    // The bits gathered before the break make the character: 2 * 64 + 2 is 0x82. The literal is
    // split because the A would otherwise be read as part of the hex escape.
    EXPECT_EQ(Utf8ToUtf16("\xE2\x82"
                          "A"),
              u"\u0082"
              u"A");
    // The three bytes cut off by the letter give one question mark together, and the lone lead
    // byte at the end gives another.
    EXPECT_EQ(Utf8ToUtf16("\xF0\x9F\x98"
                          "abcdefgh\xF0"),
              u"?abcdefgh?");
    // Half a surrogate pair vanishes in this direction instead of becoming '?'.
    EXPECT_EQ(Utf16ToUtf8(u"a\xD83Dz"), "az");
    // Five bytes would end inside the second sign, so the cut goes back to three.
    EXPECT_EQ(CutUtf8("€€", 5), "€");
}

TEST(Bcd, TextRoundTrips) {
    // Zeros after the point are kept as part of the scale, zeros in front are dropped, and an
    // exponent is worked into the digits.
    const char* cases[][2] = {{"123.4500", "123.4500"},
                              {"-0.05", "-0.05"},
                              {"1.5E3", "1500"},
                              {"1E-3", "0.001"},
                              {"0", "0"},
                              {"007", "7"},
                              {".5", "0.5"},
                              {"-9223372036854775808", "-9223372036854775808"}};
    for (auto& [text, expected] : cases) EXPECT_EQ(BcdToText(BcdFromText(text)), expected) << text;
    // 1E70 is well formed, but its 71 digits are too many for a decimal.
    for (const char* bad : {"", "-", "1.2.3", "1e", "abc", "1E70"})
        EXPECT_THROW(BcdFromText(bad), EConvertError) << bad;
    // INT64_MIN has no positive counterpart in 64 bits, so the sign can't simply be turned round.
    EXPECT_EQ(BcdToInt64(BcdFromInt64(INT64_MIN)), INT64_MIN);
}

TEST(TimeStamp, DayNumbersMatchTheCalendar) {
    EXPECT_EQ(DayNumber(1, 1, 1), 1);
    // The day on which TDateTime counts zero.
    EXPECT_EQ(DayNumber(1899, 12, 30), 693594);
    // Runs from long before year 1 to beyond the year 9999, through negative day numbers too.
    for (int32_t number = -800000; number < 3700000; number += 97) {
        int year, month, day;
        DateOfDayNumber(number, year, month, day);
        ASSERT_EQ(DayNumber(year, month, day), number);
    }
    TSQLTimeStamp before{1899, 12, 29, 6, 0, 0, 0};
    // Before day zero the whole part counts backwards but the fraction still counts the time
    // forwards: 29 December is -1 and six o'clock 0.25, together -1.25 and not -0.75.
    EXPECT_DOUBLE_EQ(ToDateTime(before).Days, -1.25);
    EXPECT_EQ(ToSQLTimeStamp({-1.25}), before);
}

TEST(TimeStamp, DoublesKeepEveryMillisecond) {
    // Day 3652059 is the last of the year 9999. The last second of a day is where a rounding error
    // would move the date.
    for (int32_t number = 1; number < 3652060; number += 97) {
        int year, month, day;
        DateOfDayNumber(number, year, month, day);
        for (uint32_t fractions : {0, 1000, 998000, 999000}) {
            TSQLTimeStamp value{int16_t(year), uint16_t(month), uint16_t(day), 23, 59, 59, fractions};
            ASSERT_EQ(ToSQLTimeStamp(ToDateTime(value)), value) << year << ' ' << fractions;
        }
    }
    TSQLTimeStamp now{2024, 2, 29, 23, 59, 59, 123456};
    // At some 45000 days a double's steps are about 0.6 microseconds, fine enough to keep all six
    // places.
    EXPECT_EQ(ToSQLTimeStamp(ToDateTime(now)), now);
    // Some 255000 days from zero the steps are about 2.5 microseconds, so the last microsecond
    // rounds up and carries through second, day and month. 1200 is a leap year, hence 29 February.
    EXPECT_EQ(ToSQLTimeStamp(ToDateTime({1200, 2, 29, 23, 59, 59, 999999})), (TSQLTimeStamp{1200, 3, 1}));
}

// Decimals, texts and doubles become the same integers.
TEST(Variant, RoundsToIntegers) {
    // An empty optional means that the conversion must raise. Halves go to the even neighbour: 1.5
    // and 2.5 both give 2. The range is checked after rounding, so 9223372036854775807.5 becomes
    // 9223372036854775808, too large for int64_t but not for uint64_t, while -0.4 becomes an
    // acceptable unsigned 0.
    const std::tuple<const char*, std::optional<int64_t>, std::optional<uint64_t>> cases[] = {
        {"-1", -1, {}},
        {"1.5", 2, 2},
        {"2.5", 2, 2},
        {"2.50001", 3, 3},
        {"-1.5", -2, {}},
        {"-0.4", 0, 0},
        {"9223372036854775807.4", INT64_MAX, INT64_MAX},
        {"9223372036854775807.5", {}, uint64_t(INT64_MAX) + 1},
        {"-9223372036854775808", INT64_MIN, {}},
        {"18446744073709551615", {}, UINT64_MAX},
        {"18446744073709551615.5", {}, {}},
        {"1e3", 1000, 1000},
    };
    for (const auto& [text, whole, natural] : cases) {
        // Text and decimal must agree on each case.
        for (const TVariant& value : {TVariant(text), TVariant(BcdFromText(text))}) {
            if (whole) EXPECT_EQ(value.AsInt64(), *whole) << text;
            else EXPECT_THROW(value.AsInt64(), EConvertError) << text;
            if (natural) EXPECT_EQ(value.AsUInt64(), *natural) << text;
            else EXPECT_THROW(value.AsUInt64(), EConvertError) << text;
        }
    }
    // A currency counts ten-thousandths: 922337203685477.5807 rounds up.
    EXPECT_EQ(TVariant(TCurrency{INT64_MAX}).AsInt64(), 922337203685478);
    EXPECT_EQ(TVariant(BcdFromText("1.5")), TVariant(BcdFromText("1.50")));
}

TEST(Variant, ConvertsBetweenKinds) {
    EXPECT_EQ(TVariant("42").AsInt64(), 42);
    EXPECT_EQ(TVariant(2.5).AsInt64(), 2);
    EXPECT_EQ(TVariant(u"é").AsText(), "é");
    EXPECT_EQ(TVariant(TCurrency{-5}).AsText(), "-0.0005");
    EXPECT_EQ(TVariant(int8_t(3)), TVariant(uint64_t(3)));
    EXPECT_THROW(TVariant(1e19).AsInt64(), EConvertError);
    // An empty variant raises another class than a value that doesn't fit.
    EXPECT_THROW(TVariant().AsInt64(), EVariantError);
    EXPECT_THROW(TVariant(uint64_t(1) << 63).AsInt64(), EConvertError);
    EXPECT_TRUE(TVariant("true").AsBool());
}

TEST(SharedObject, SlotsOwnOneReference) {
    static int alive = 0;
    struct TProbe : TSharedObject {
        TProbe() { ++alive; }
        ~TProbe() override { --alive; }
    };
    // Zeroed memory counts as an empty slot.
    alignas(8) char memory[16] = {};
    char* slot = memory + 3;  // slots may be unaligned
    {
        auto probe = MakeRef<TProbe>();
        SetSlotObject(slot, probe);
        EXPECT_EQ(probe->RefCount(), 2);
        // Setting the object that the slot already holds must neither add a reference nor lose
        // one.
        SetSlotObject(slot, probe);
        EXPECT_EQ(probe->RefCount(), 2);
    }
    // The local reference went with the block; the slot's own keeps the object alive.
    EXPECT_EQ(alive, 1);
    // Drops the last reference and also empties the slot, as the null below shows.
    ReleaseSlotObject(slot);
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(SlotObject(slot), nullptr);
}

TEST(HxErrors, KeepTheirNumbersAndTexts) {
    // An entry put into the middle of the enumeration would shift these numbers and fail here.
    EXPECT_EQ(int(heUnknownAlgorithm), 216);
    EXPECT_EQ(int(hePropertyNotDefined), 301);
    EXPECT_STREQ(EHxError(heSuccess).what(), "");
    // Made from the code alone, the error keeps its %s unfilled; HxError fills it in.
    EXPECT_STREQ(EHxError(heInvalidInputArg).what(), "Invalid input argument: %s");
    EXPECT_STREQ(HxError(heAssignError, "nil", "THxCertificate").what(), "Cannot assign a nil to a THxCertificate");
}
