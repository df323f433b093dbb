// Small functions on values that the record engine shares with the rooms above:
// dates as numbers, right-trimming, line ends, hexadecimal text, half-precision floats.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "base/Bytes.h"
#include "base/Variant.h"

namespace lumaris {

// Gives a variable a value until the end of the block.
template <class T>
class TMeanwhile {
public:
    TMeanwhile(T& variable, T value) : variable_(variable), old_(std::exchange(variable, value)) {}
    ~TMeanwhile() { variable_ = old_; }
    TMeanwhile(const TMeanwhile&) = delete;
    TMeanwhile& operator=(const TMeanwhile&) = delete;

private:
    T& variable_;
    T old_;
};

// A point in time as two numbers: milliseconds since midnight, and the day, where
// 0001-01-01 is 1 and 1899-12-30 is 693594.
struct TTimeStamp {
    int32_t Time = 0;
    int32_t Date = 0;
};
constexpr int32_t DateDelta = 693594;  // from days since 1899-12-30 to day numbers
constexpr int32_t MSecsPerDay = 86400000;

// Between it and days since 1899-12-30 (TDateTime::Days). EConvertError "'%d.%d' is not
// a valid timestamp" for a day below 1 or a negative time.
double TimeStampToDateTime(TTimeStamp value);
TTimeStamp DateTimeToTimeStamp(double value);

// False for an impossible date (years 1 to 9999) or time; `value` is left alone then.
bool TryEncodeDateValue(int year, int month, int day, double& value);
bool TryEncodeTimeValue(int hour, int minute, int second, int msec, double& value);
bool TryEncodeDateTimeValue(int year, int month, int day, int hour, int minute, int second, int msec, double& value);
double EncodeDateTimeValue(int year, int month, int day, int hour, int minute, int second, int msec);

// To so many decimals, halves away from zero. Unchanged for a scale of 0 or less and
// from 2^50 on.
double RoundToScale(double value, int scale);

// Without the blanks and zero characters at the end: what pads fixed-length text.
std::string_view TrimRightText(std::string_view text);
std::u16string_view TrimRightText(std::u16string_view text);

// Every line feed without a carriage return gets one; every pair becomes a line feed.
std::string ExpandLFToCRLF(std::string_view text);
std::u16string ExpandLFToCRLF(std::u16string_view text);
std::string RemoveCRFromCRLF(std::string_view text);
std::u16string RemoveCRFromCRLF(std::u16string_view text);
// The same for UTF-16 with the high byte first.
std::u16string ExpandLFToCRLFWideBE(std::u16string_view text);
std::u16string RemoveCRFromCRLFWideBE(std::u16string_view text);

// Pairs of digits as bytes. Unlike HexToBytes it gives only what stands before the first
// pair with a character outside "0" to "f"; others in that range that are no digits count
// as 0.
TBytes HexTextToBytes(std::string_view text);

// The digits of binary values that a column shows as hexadecimal text. Bytes are taken as they
// are; text is such digits already, and any other raises EConvertError.
std::string HexDigitsOf(const TVariant& value);

// IEEE 754 binary16. Rounds to nearest, halves away from zero; -0.0 becomes 0.
uint16_t SingleToHalf(float value);
float HalfToSingle(uint16_t half);
bool HalfGreater(uint16_t a, uint16_t b);  // false with a NaN

// Text in the order of the process's locale: -1, 0 or 1.
int CompareText(std::string_view a, std::string_view b, bool ignoreCase);

}  // namespace lumaris
