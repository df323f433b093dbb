// Oracle NUMBER: up to 40 decimal digits, as the server sends and stores them.
//
//             positive            negative
//   byte 0    193 + e             62 - e       value = +-d1.d2d3... * 100^e, e from -65 to 62
//   digits    d + 1               101 - d      1 to 20 digits of base 100, no 0 at either end
//   end       nothing             102          left out behind 20 digits
//
// Zero is 80, infinity FF 65, minus infinity 00. Compared as unsigned bytes, NUMBERs
// stand in the order of their values.
//
// Nothing here allocates, except for text results and messages. Bytes that are no
// NUMBER raise EConvertError "Invalid Oracle Number value".
#pragma once

#include <string>
#include <string_view>

#include "base/Bcd.h"
#include "base/Bytes.h"

namespace lumaris {

// The 22-byte form that OCI calls pass around: a length and the bytes of the NUMBER.
struct TOCINumberValue {
    uint8_t Length = 0;
    uint8_t Bytes[21] = {};

    operator TByteView() const { return {Bytes, Length}; }
};
static_assert(sizeof(TOCINumberValue) == 22);

// The NUMBER in a 22-byte buffer that somebody else filled: its length is checked.
TByteView OCINumberBytes(const void* buffer);

// How well a NUMBER went into an integer.
enum class TNumberFit { Exact, Truncated, Overflow };

class TOCINumber {
public:
    static int Compare(TByteView a, TByteView b);  // -1, 0 or 1

    static TOCINumberValue FromInt(int64_t value);
    static TOCINumberValue FromUInt(uint64_t value);

    // Toward zero: -1.99 gives -1. On Overflow (infinities too) `value` is left alone.
    static TNumberFit ToInt(TByteView number, int64_t& value);
    // The same, raising "ORA-01455: converting column overflows integer datatype".
    static int64_t ToInt(TByteView number);

    // The shortest decimal that stands for the double, rounded to 15 or 16 digits: no
    // decimal of 15 digits is lost. Not-a-number raises EConvertError. Here as in the
    // text and decimal forms below, 1e126 and more raises "ORA-01426: numeric overflow"
    // and less than 1e-130 becomes zero.
    static TOCINumberValue FromReal(double value);
    static double ToReal(TByteView number);  // the nearest double

    // Blanks, sign, digits with at most one point, exponent, blanks; "~" and "-~" are the
    // infinities. Anything else, or more digits than fit, raises "'%s' is not a valid Oracle Number value".
    static TOCINumberValue FromText(std::string_view text);

    // Plain digits, never an exponent, no 0 before the point: "100", "-.5". Infinities
    // are "~" and "-~".
    static std::string ToText(TByteView number);
    static constexpr size_t MaxTextSize = 256;
    static size_t ToText(TByteView number, char* buffer);  // writes up to MaxTextSize, returns how many

    static TOCINumberValue FromBCD(const TBcd& value);
    // "Cannot convert to Number to BCD" when 64 digits don't do, or for an infinity.
    static TBcd ToBCD(TByteView number);
};

}  // namespace lumaris
