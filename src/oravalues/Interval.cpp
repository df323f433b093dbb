/*
 * Converts Oracle intervals between their stored bytes, signed number fields and text. Two tables
 * list the fields of each type in storage order, and a walk over the matching one drives the
 * conversions. Text is parsed and range-checked into an array of numbers, which SetFields turns
 * into bytes; GetFields goes the other way for Check and ToText. Numbers set directly are not
 * range-checked; Check is the separate call for that.
 */
#include "oravalues/Interval.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr auto NotComparable = "ORA-01870 the intervals or datetimes are not mutually comparable";
constexpr auto Invalid = "ORA-01867: the interval is invalid";
// Also marks the fraction field: FromText and ToText recognise it by this Max, so no other field
// may share the limit.
constexpr int32_t MaxNanoseconds = 999'999'999;

// The fields of each type as they follow each other in bytes and in text. The leading
// one has its limit from the precision.
struct TField {
    int Width;  // bytes
    char End;   // what separates it from the next one in text
    int32_t Max;
    uint16_t Fault;
    const char* TooBig;
};
constexpr auto TooBigLead = "ORA-01873: the leading pricision of interval is too small";
// The widths must add up to Size(), 5 here and 11 below, as GetFields and SetFields step through
// the bytes by them.
constexpr TField YearToMonth[] = {
    {4, '-', 0, ifYear, TooBigLead},
    {1, '\0', 11, ifMonth, "ORA-01843: not a valid month"},
};
constexpr TField DayToSecond[] = {
    {4, ' ', 0, ifDay, TooBigLead},
    {1, ':', 23, ifHour, "ORA-01850 hour must be between 0 and 23"},
    {1, ':', 59, ifMinute, "ORA-01851 minutes must be between 0 and 59"},
    {1, '.', 59, ifSecond, "ORA-01852 seconds must be between 0 and 59"},
    {4, '\0', MaxNanoseconds, ifFraction, nullptr},
};

std::span<const TField> FieldsOf(int type) {
    return type == itYearToMonth ? std::span<const TField>(YearToMonth) : DayToSecond;
}

// Largest value with that many digits: 2 gives 99. Precisions above 9 count as 9, since ten digits
// would not fit int32_t.
int32_t Limit(int precision) {
    int32_t limit = 10;
    for (int i = 1; i < std::min(precision, 9); ++i) limit *= 10;
    return limit - 1;
}

int Sign(int32_t value) { return value < 0 ? -1 : value > 0; }

}  // namespace

void TOCIInterval::SetBytes(TByteView bytes) {
    if (!bytes.empty() && bytes.size() != Size()) throw EConvertError(Invalid);
    std::copy(bytes.begin(), bytes.end(), bytes_.begin());
    isEmpty_ = bytes.empty();
}

void TOCIInterval::Assign(const TOCIInterval& other) {
    // The assignment below copies type_ and both precisions too, so without this test an object
    // could change its type.
    if (type_ != other.type_) throw EConvertError(NotComparable);
    *this = other;
}

int TOCIInterval::Compare(const TOCIInterval& other) const {
    if (type_ != other.type_ || isEmpty_ || other.isEmpty_) throw EConvertError(NotComparable);
    int order = std::memcmp(bytes_.data(), other.bytes_.data(), Size());
    return order < 0 ? -1 : order > 0;
}

TOCIInterval::TFields TOCIInterval::GetFields() const {
    TFields fields{};
    if (isEmpty_) return fields;
    const uint8_t* at = bytes_.data();
    for (size_t i = 0; const TField& field : FieldsOf(type_)) {
        fields[i++] = field.Width == 4 ? int32_t(LoadBE<uint32_t>(at) ^ 0x80000000) : *at - 60;
        at += field.Width;
    }
    return fields;
}

// REQUIRES: values in range, since a one-byte field is cut to uint8_t after adding 60. FromText
// calls this last, so a failed parse changes nothing.
void TOCIInterval::SetFields(const TFields& fields) {
    uint8_t* at = bytes_.data();
    for (size_t i = 0; const TField& field : FieldsOf(type_)) {
        int32_t value = fields[i++];
        if (field.Width == 4) StoreBE<uint32_t>(at, uint32_t(value) ^ 0x80000000);
        else *at = uint8_t(value + 60);
        at += field.Width;
    }
    isEmpty_ = false;
}

void TOCIInterval::GetYearMonth(int32_t& years, int32_t& months) const {
    TFields fields = GetFields();
    years = fields[0];
    months = fields[1];
}

void TOCIInterval::GetDaySecond(int32_t& days, int32_t& hours, int32_t& minutes, int32_t& seconds,
                                int32_t& nanoseconds) const {
    TFields fields = GetFields();
    days = fields[0];
    hours = fields[1];
    minutes = fields[2];
    seconds = fields[3];
    nanoseconds = fields[4];
}

// Collects a flag for each bad field. The first field that is not zero sets the sign, and a later
// one of the opposite sign is a fault even within its limit: 0 days, 5 hours, -3 minutes gives
// ifMinute.
uint16_t TOCIInterval::Check() const {
    TFields values = GetFields();
    auto fields = FieldsOf(type_);
    int faults = 0, sign = Sign(values[0]);
    int32_t limit = Limit(LeadingPrecision);
    if (values[0] > limit) faults |= fields[0].Fault;
    if (values[0] < -limit) faults |= fields[0].Fault | (type_ == itYearToMonth ? ifYearBelow : ifDayBelow);
    for (size_t i = 1; i < fields.size(); ++i) {
        int64_t value = values[i];
        if (std::abs(value) > fields[i].Max || value * sign < 0) faults |= fields[i].Fault;
        if (sign == 0) sign = Sign(values[i]);
    }
    return uint16_t(faults);
}

void TOCIInterval::FromText(std::string_view text) {
    auto skipSpaces = [&] { text.remove_prefix(std::min(text.find_first_not_of(' '), text.size())); };
    skipSpaces();
    bool negative = text.starts_with('-');
    // The sign has to go first because '-' also ends the years: in "-1-6" the next one found is
    // the separator.
    if (negative || text.starts_with('+')) text.remove_prefix(1);

    TFields values{};
    for (size_t i = 0; const TField& field : FieldsOf(type_)) {
        skipSpaces();
        std::string_view digits = text;
        if (field.End) {
            size_t end = text.find(field.End);
            if (end == text.npos) throw EConvertError(Invalid);
            digits = Trim(text.substr(0, end));
            text.remove_prefix(end + 1);
        }
        if (digits.empty() || digits.find_first_not_of("0123456789") != digits.npos) throw EConvertError(Invalid);
        bool fraction = field.Max == MaxNanoseconds;
        if (fraction) digits = digits.substr(0, 9);
        int64_t value = 0;
        // Stops growing at INT32_MAX, so a long run of digits cannot overflow and still fails the
        // limit test.
        for (char digit : digits) value = std::min<int64_t>(value * 10 + digit - '0', INT32_MAX);
        // Fraction digits count from the left: "5" becomes 500,000,000 nanoseconds. Those past the
        // ninth were dropped, not rounded.
        for (size_t count = digits.size(); fraction && count < 9; ++count) value *= 10;
        if (value > (i == 0 ? Limit(LeadingPrecision) : field.Max)) throw EConvertError(field.TooBig);
        values[i++] = int32_t(negative ? -value : value);
    }
    SetFields(values);
}

TOCIInterval TOCIInterval::OfText(int descriptorType, std::string_view text) {
    TOCIInterval interval(descriptorType);
    // Parsing at 9 accepts the longest leading field Limit allows. The loop below then widens from
    // the usual 2 only as far as needed, so 12345 days ends at 5, and it cannot pass 9.
    const uint8_t usual = std::exchange(interval.LeadingPrecision, uint8_t(9));
    interval.FromText(text);
    const int32_t leading = std::abs(interval.GetFields()[0]);
    for (interval.LeadingPrecision = usual; leading > Limit(interval.LeadingPrecision);) ++interval.LeadingPrecision;
    return interval;
}

std::string TOCIInterval::ToText(int leadingPrecision, int fractionalPrecision) const {
    if (isEmpty_) return "";
    TFields values = GetFields();
    std::string text;
    int sign = 0;
    for (size_t i = 0; const TField& field : FieldsOf(type_)) {
        int32_t value = values[i];
        if (sign * Sign(value) < 0) throw EAssertionFailed("Assertion failed: an interval's fields differ in sign");
        if (sign == 0) sign = Sign(value);
        bool fraction = field.Max == MaxNanoseconds;
        size_t width = i++ == 0 ? size_t(std::clamp(leadingPrecision, 1, 9)) : fraction ? 9 : 2;
        std::string digits = std::to_string(std::abs(int64_t(value)));
        if (digits.size() < width) digits.insert(0, width - digits.size(), '0');
        // Cuts without rounding. The padding to nine digits must come first, or 5 nanoseconds
        // would read as half a second.
        if (fraction) digits.resize(size_t(std::clamp(fractionalPrecision, 1, 9)));
        text += digits;
        if (field.End) text += field.End;
    }
    return (sign < 0 ? "-" : "+") + text;
}

}  // namespace lumaris
