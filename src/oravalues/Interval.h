// Oracle intervals as the server sends and stores them.
//
//   YEAR TO MONTH, 5 bytes     years (4), months + 60
//   DAY TO SECOND, 11 bytes    days (4), hours + 60, minutes + 60, seconds + 60, nanoseconds (4)
//
// The 4-byte fields are big-endian with their top bit inverted, so that intervals compare
// as unsigned bytes. All fields of one interval carry the same sign.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "base/Bytes.h"

namespace lumaris {

constexpr uint8_t IntervalYMSize = 5, IntervalDSSize = 11;

// The OCI descriptor types.
enum TIntervalType : int { itYearToMonth = 62, itDayToSecond = 63 };

// Flags of TOCIInterval::Check.
enum TIntervalFault : uint16_t {
    ifDay = 0x01,
    ifDayBelow = 0x02,
    ifMonth = 0x04,
    ifYear = 0x10,
    ifYearBelow = 0x20,
    ifHour = 0x40,
    ifMinute = 0x100,
    ifSecond = 0x400,
    ifFraction = 0x1000
};

// An interval in place of an OCI descriptor, wherever no client library serves it. A new
// one is empty. Failures raise EConvertError with the server's own codes.
class TOCIInterval {
public:
    explicit TOCIInterval(int descriptorType) : type_(descriptorType) {}

    int DescriptorType() const { return type_; }
    uint8_t LeadingPrecision = 2;     // digits of years or days
    uint8_t FractionalPrecision = 6;  // digits of the fraction

    TByteView Bytes() const { return {bytes_.data(), isEmpty_ ? 0 : Size()}; }
    void SetBytes(TByteView bytes);  // none: empty; ORA-01867 for a length that isn't the type's
    bool IsEmpty() const { return isEmpty_; }

    void Assign(const TOCIInterval& other);        // ORA-01870 unless the types are the same
    int Compare(const TOCIInterval& other) const;  // ORA-01870 for an empty one too

    // REQUIRES: the pair that belongs to the type. An empty interval gives zeros.
    void SetYearMonth(int32_t years, int32_t months) { SetFields({years, months}); }
    void GetYearMonth(int32_t& years, int32_t& months) const;
    void SetDaySecond(int32_t days, int32_t hours, int32_t minutes, int32_t seconds, int32_t nanoseconds) {
        SetFields({days, hours, minutes, seconds, nanoseconds});
    }
    void GetDaySecond(int32_t& days, int32_t& hours, int32_t& minutes, int32_t& seconds, int32_t& nanoseconds) const;

    uint16_t Check() const;  // 0 for a valid interval

    // The value of a text, with as many leading digits as it takes. Whether a column or variable has
    // room for them is the server's to say.
    static TOCIInterval OfText(int descriptorType, std::string_view text);
    // An optional sign and every field: "-1-6", "3 04:05:06.5". On failure the value stays.
    // ORA-01873 for more leading digits than LeadingPrecision.
    void FromText(std::string_view text);
    // "+01-06", "+03 04:05:06.500000"; "" when empty. Precisions count from 1 to 9.
    std::string ToText(int leadingPrecision, int fractionalPrecision) const;

private:
    using TFields = std::array<int32_t, 5>;

    size_t Size() const { return type_ == itYearToMonth ? IntervalYMSize : IntervalDSSize; }
    TFields GetFields() const;
    void SetFields(const TFields& fields);

    int type_;
    bool isEmpty_ = true;
    std::array<uint8_t, IntervalDSSize> bytes_{};
};

}  // namespace lumaris
