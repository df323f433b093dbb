// Packed decimal: up to 64 digits, exactly 34 bytes.
//
//   byte 0      precision: digits held, 1 to 64
//   byte 1      bit 7: negative; bits 0 to 5: places (digits behind the point)
//   bytes 2-33  digits, two a byte, the first in the high nibble; unused ones are 0
//
// The value is the digits read as one number with the last "places" of them behind
// the decimal point.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace lumaris {

struct TBcd {
    uint8_t Precision = 1;
    uint8_t SignPlaces = 0;
    std::array<uint8_t, 32> Digits{};

    bool Negative() const { return SignPlaces & 0x80; }
    int Places() const { return SignPlaces & 0x3F; }
    int Digit(int i) const { return i & 1 ? Digits[i / 2] & 15 : Digits[i / 2] >> 4; }
    void SetDigit(int i, int digit) {
        uint8_t& pair = Digits[i / 2];
        pair = i & 1 ? uint8_t((pair & 0xF0) | digit) : uint8_t((pair & 0x0F) | digit << 4);
    }
};
static_assert(sizeof(TBcd) == 34);

TBcd BcdFromInt64(int64_t value);
TBcd BcdFromUInt64(uint64_t value);
// Digits behind the 64th are cut. A text that is no decimal number, or has more than
// 64 digits before the point, raises EConvertError "'%s' is not a valid BCD value".
TBcd BcdFromText(std::string_view text);
bool TryBcdFromText(std::string_view text, TBcd& value);
TBcd BcdFromDouble(double value);  // from its text of 15 digits

std::string BcdToText(const TBcd& value);  // "-12.50": every place, "0" before the point
double BcdToDouble(const TBcd& value);
int64_t BcdToInt64(const TBcd& value);  // places cut; EConvertError when out of range

// From the first digit that isn't 0 to the last one: 0 for 0, 1 for 100, 3 for 0.0505.
int GetBcdSignificantDigits(const TBcd& value);
int GetBcdScaleUsed(const TBcd& value);  // places up to the last digit that isn't 0
inline bool IsBcdInteger(const TBcd& value) { return GetBcdScaleUsed(value) == 0; }
bool IsBcdZero(const TBcd& value);
int CompareBcd(const TBcd& a, const TBcd& b);  // by value: -1, 0 or 1

// The value with `precision` digits, `scale` of them behind the point. Digits that have no
// room are cut; false when one of them wasn't 0. A precision above 64 is false too and
// leaves `target` alone.
bool NormalizeBcd(const TBcd& source, TBcd& target, int precision, int scale);

// For currency values, which count ten-thousandths: as 32 digits with 4 places, and back.
// Further places are cut; EConvertError when it is out of range.
TBcd CurrToBcdFixed(int64_t tenThousandths);
int64_t BcdToCurrValue(const TBcd& value);

double IntPower10(unsigned exponent);  // for scaling floats by decimal places

// The product of factors 7, 5, 3 and 2 of `number`, the larger ones first, that stays
// within the limit.
unsigned LargestSmallFactorProduct(unsigned number, unsigned limit);

}  // namespace lumaris
