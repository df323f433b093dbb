// NUMBER against Python's decimals and floats.
#include "oravalues/Number.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <random>

#include "../base/Raised.h"
#include "PythonCases.h"
#include "base/Text.h"

using namespace lumaris;

TEST(Number, AgreesWithPythonDecimals) {
    auto& cases = PythonCases("number_cases.py");
    // Stops at once when the case list is empty or cut short, as the loop would then prove little.
    ASSERT_GT(cases.size(), 20000u);
    for (auto& row : cases) {
        const std::string& text = row[0];
        TBytes number = FromHex(row[1]);
        SCOPED_TRACE(text);
        ASSERT_EQ(Hex(TOCINumber::FromText(text)), Hex(number));
        ASSERT_EQ(TOCINumber::ToText(number), text);
        int64_t integer = 0;
        TNumberFit fit = TOCINumber::ToInt(number, integer);
        if (row[2] == "over") {
            ASSERT_EQ(fit, TNumberFit::Overflow);
        } else {
            // The integer part is compared also when a fraction was cut off. Only an exact result
            // can be turned back into the same bytes, hence the condition below.
            ASSERT_EQ(std::to_string(integer), row[2]);
            ASSERT_EQ(fit, row[3] == "1" ? TNumberFit::Truncated : TNumberFit::Exact);
            if (fit == TNumberFit::Exact) { ASSERT_EQ(Hex(TOCINumber::FromInt(integer)), Hex(number)); }
        }
        // Compared without tolerance: ToReal must give the same double as strtod does.
        ASSERT_EQ(TOCINumber::ToReal(number), std::strtod(row[4].c_str(), nullptr));
        // Counts digits without sign and point, 3 for "-12.5". Numbers with more than 63 are left
        // out of the BCD checks.
        size_t point = text.find('.'), digits = text.size() - (text[0] == '-') - (point != text.npos);
        if (digits <= 63) {
            TBcd bcd = TOCINumber::ToBCD(number);
            ASSERT_EQ(Hex(TOCINumber::FromBCD(bcd)), Hex(number));
            ASSERT_EQ(Hex(TOCINumber::FromText(BcdToText(bcd))), Hex(number));
        }
    }
}

TEST(Number, BytesStandInTheOrderOfValues) {
    auto& cases = PythonCases("number_cases.py");
    ASSERT_FALSE(cases.empty());
    std::vector<std::pair<double, TBytes>> numbers;
    for (auto& row : cases) numbers.emplace_back(std::strtod(row[4].c_str(), nullptr), FromHex(row[1]));
    // The single byte 0 is minus infinity and the pair 255, 101 is plus infinity; they must sort
    // outside all finite numbers.
    numbers.emplace_back(-INFINITY, TBytes{0});
    numbers.emplace_back(INFINITY, TBytes{255, 101});
    std::sort(numbers.begin(), numbers.end());
    for (size_t i = 1; i < numbers.size(); ++i) {
        // Different decimals can round to the same double, which then says nothing about their
        // order.
        if (numbers[i - 1].first == numbers[i].first) continue;
        ASSERT_EQ(TOCINumber::Compare(numbers[i - 1].second, numbers[i].second), -1);
        ASSERT_EQ(TOCINumber::Compare(numbers[i].second, numbers[i - 1].second), 1);
    }
    EXPECT_EQ(TOCINumber::Compare(numbers[5].second, numbers[5].second), 0);
}

TEST(Number, DoublesKeepTheirShortestDecimal) {
    // After the exponent byte come pairs of decimal digits, each plus 1: 123.456 is 1, 23, 45, 60,
    // stored as 02 18 2E 3D. A negative number stores 101 minus the pair and ends with 0x66. 0.1 +
    // 0.2 comes out as 0.3, without its seventeenth digit, and sizes below 1e-130 become zero.
    const std::pair<double, const char*> cases[] = {
        {0.1, "C00B"},      {-1, "3E6466"},  {123.456, "C202182E3D"}, {1.0 / 3, "C02222222222222222"},
        {1e28, "CF02"},     {-0.0, "80"},    {INFINITY, "FF65"},      {-INFINITY, "00"},
        {1e-131, "80"},     {-5e-324, "80"}, {1e-130, "8002"},        {71798128844295.9, "C74850521D552B605B"},
        {0.1 + 0.2, "C01F"}};
    for (auto& [value, hex] : cases) EXPECT_EQ(Hex(TOCINumber::FromReal(value)), hex) << value;
    EXPECT_EQ(ErrorOf<EConvertError>([] { TOCINumber::FromReal(1e126); }), "ORA-01426: numeric overflow");
    EXPECT_EQ(ErrorOf<EConvertError>([] { TOCINumber::FromReal(NAN); }), "'NaN' is not a valid Oracle Number value");

    std::mt19937_64 random(3);
    for (int i = 0; i < 100000; ++i) {
        // At most 15 digits, which a double holds without loss, so the way there and back must
        // give the same double.
        int64_t digits = int64_t(random() % 1'000'000'000'000'000);
        int power = int(random() % 220) - 120;
        double value = std::strtod((std::to_string(digits) + "e" + std::to_string(power)).c_str(), nullptr);
        if (value != 0 && value < 1e-129) continue;
        ASSERT_EQ(TOCINumber::ToReal(TOCINumber::FromReal(value)), value);

        // Up to 11 digits with 0 to 6 decimal places: 1250 and 2 make "1250e-2". The double must
        // give the same bytes as the text does, 3E593366 for -12.5.
        std::string places = std::to_string(digits % 100'000'000'000) + "e-" + std::to_string(i % 7);
        value = std::strtod(places.c_str(), nullptr);
        ASSERT_EQ(Hex(TOCINumber::FromReal(-value)), Hex(TOCINumber::FromText("-" + places))) << places;
    }
}

TEST(Number, ReadsTextAndRefusesGarbage) {
    // "~" is infinity. An exponent far below the range gives zero, even one too long for 32 bits,
    // while one above it raises an error.
    const char* good[][2] = {{"  -12.50", "3E593366"}, {".5", "C033"},  {"0.00", "80"},        {"-0", "80"},
                             {"+7 ", "C108"},          {"1E5", "C30B"}, {"-2.5e-3", "404C66"}, {"5.", "C106"},
                             {"1e-9999999999", "80"},  {"~", "FF65"},   {" -~", "00"}};
    for (auto& [text, hex] : good) EXPECT_EQ(Hex(TOCINumber::FromText(text)), hex) << text;
    for (const char* text : {"", " ", "-", ".", "abc", "1x2", "12x", "1.2.3", "7 5", "5E", "5E+", "--1", "~1", "--~",
                             "1e5x", "12345678901234567890123456789012345678901"})
        EXPECT_EQ(ErrorOf<EConvertError>([&] { TOCINumber::FromText(text); }),
                  Format("'%s' is not a valid Oracle Number value", text));
    EXPECT_EQ(ErrorOf<EConvertError>([] { TOCINumber::FromText("1e126"); }), "ORA-01426: numeric overflow");
}

TEST(Number, RefusesDamagedBytes) {
    int64_t integer = 5;
    TBcd bcd;
    // A number has at most 21 bytes and needs a digit after its exponent. Digits run from 1 to 100
    // in positive numbers and from 2 to 101 in negative ones, where 102 is just the end mark.
    for (TBytes bytes : {TBytes{}, TBytes(22, 0xC1), TBytes{0xC1}, TBytes{0xC1, 0}, TBytes{0xC1, 102}, TBytes{0x3E, 1},
                         TBytes{0x3E, 102}}) {
        SCOPED_TRACE(Hex(bytes));
        EXPECT_THROW(TOCINumber::ToInt(bytes, integer), EConvertError);
        EXPECT_THROW(TOCINumber::ToReal(bytes), EConvertError);
        EXPECT_THROW(TOCINumber::ToText(bytes), EConvertError);
        EXPECT_THROW(TOCINumber::ToBCD(bytes), EConvertError);
    }
    // The first byte of a cell is the length, here one more than the longest number.
    uint8_t cell[22] = {22};
    EXPECT_THROW(OCINumberBytes(cell), EConvertError);
    EXPECT_EQ(ErrorOf<EConvertError>([] {
                  // Without a variable for the result, ToInt raises the overflow as an error; the
                  // form used above returns it as a TNumberFit.
                  TOCINumber::ToInt(TBytes{0xFF, 101});
              }),
              "ORA-01455: converting column overflows integer datatype");
    EXPECT_EQ(ErrorOf<EConvertError>([] { TOCINumber::ToBCD(TBytes{0}); }), "Cannot convert to Number to BCD");

    std::mt19937 random(5);
    for (int i = 0; i < 200000; ++i) {
        TBytes bytes(random() % 24);
        for (uint8_t& byte : bytes) byte = uint8_t(random());
        // In odd rounds the bytes after the first are brought into 1 to 100, so that more inputs
        // look like numbers and get past the first checks. Even rounds stay fully random.
        for (uint8_t& byte : bytes)
            if (i & 1 && &byte != bytes.data()) byte = uint8_t(byte % 100 + 1);
        char text[TOCINumber::MaxTextSize];
        try {
            TOCINumber::ToInt(bytes, integer);
            TOCINumber::ToReal(bytes);
            // MaxTextSize must be enough for whatever bytes are accepted.
            ASSERT_LE(TOCINumber::ToText(bytes, text), sizeof text);
            TOCINumber::ToBCD(bytes);
        } catch (const EConvertError&) {}
    }
}
