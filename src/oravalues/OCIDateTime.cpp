#include "oravalues/OCIDateTime.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr auto NotComparable = "ORA-01870 the intervals or datetimes are not mutually comparable";
constexpr auto NoField = "ORA-01878 specified field not found in datetime or interval";
constexpr auto NoDigit = "ORA-01858 a non-numeric character was found where a numeric was expected";
constexpr auto BadZoneHour = "ORA-01874 time zone hour must be between -12 and 13";
constexpr auto BadZoneMinute = "ORA-01875 time zone minute must be between -59 and 59";
constexpr auto BadFormat = "ORA-01821 date format not recognized";

}  // namespace

int ParseZoneOffset(std::string_view text) {
    auto sign = [&]() {
        if (text.empty() || (text[0] != '-' && text[0] != '+')) return '+';
        char found = text[0];
        text.remove_prefix(1);
        return found;
    };
    auto number = [&]() {
        int value = 0, digits = 0;
        for (; digits < 2 && !text.empty() && text[0] >= '0' && text[0] <= '9'; ++digits) {
            value = value * 10 + text[0] - '0';
            text.remove_prefix(1);
        }
        if (digits == 0) throw EConvertError(NoDigit);
        return value;
    };
    bool behind = sign() == '-';
    int hour = number();
    if (hour > (behind ? 12 : 14)) throw EConvertError(BadZoneHour);
    if (text.empty() || text[0] != ':') throw EConvertError(BadFormat);
    text.remove_prefix(1);
    bool minuteBehind = sign() == '-';
    int minute = number();
    if (minute > 59) throw EConvertError(BadZoneMinute);
    if (!text.empty()) throw EConvertError(BadFormat);
    int offset = hour * 60 + minute;
    if (offset > 14 * 60) throw EConvertError(BadZoneHour);
    return behind || (hour == 0 && minuteBehind) ? -offset : offset;
}

void TOCIDateTime::Construct(int year, int month, int day, int hour, int minute, int second, uint32_t nanoseconds,
                             std::string_view zone) {
    TDateTimeBytes value;
    value.Length = OraTimeStampSize;
    if (type_ == dtTimeStampTZ) {
        int offset = zone.empty() ? GetUtcOffsetMinutes() : ParseZoneOffset(zone);
        value.Length = OraTimeStampTZSize;
        value.Bytes[11] = uint8_t(offset / 60 + 20);
        value.Bytes[12] = uint8_t(offset % 60 + 60);
    }
    bytes_ = value;
    SetDateTime({year, month, day, hour, minute, second, nanoseconds});
}

uint16_t TOCIDateTime::Check() const {
    TDateTimeFields fields = GetDateTimeFields(bytes_);
    auto [year, month, day, hour, minute, second, nanoseconds] = fields;
    int faults = 0;
    if (day == 0) faults |= dfDay | dfDayBelow;
    if (month == 0) faults |= dfMonth | dfMonthBelow;
    if (month > 12) faults |= dfMonth;
    else if (month > 0 && day > DaysInMonth(year, month)) faults |= dfDay;
    if (year < -4712 || year > 9999) faults |= dfYear;
    if (year < -4712) faults |= dfYearBelow;
    if (year == 0) faults |= dfYearZero;
    if (hour < 0 || hour > 23) faults |= dfHour;
    if (minute < 0 || minute > 59) faults |= dfMinute;
    if (second < 0 || second > 59) faults |= dfSecond;
    if (type_ == dtTimeStampTZ && bytes_.Length >= OraTimeStampTZSize && !(bytes_.Bytes[11] & 0x80)) {
        int zoneHour = (bytes_.Bytes[11] & 0x3F) - 20, zoneMinute = bytes_.Bytes[12] - 60;
        if (zoneHour < -12 || zoneHour > 14 || zoneHour * zoneMinute < 0 || std::abs(zoneMinute) > 59)
            faults |= dfTimeZone;
    }
    return uint16_t(faults);
}

int TOCIDateTime::Compare(const TOCIDateTime& other) const {
    if (type_ != other.type_ || IsEmpty() || other.IsEmpty()) throw EConvertError(NotComparable);
    // What lies behind the shorter value is 0 in both.
    int order = std::memcmp(bytes_.Bytes, other.bytes_.Bytes, sizeof bytes_.Bytes);
    return order < 0 ? -1 : order > 0;
}

void TOCIDateTime::Assign(const TOCIDateTime& other) {
    if (other.IsEmpty()) bytes_ = {};
    else *this = other;
}

TDateTimeFields TOCIDateTime::GetDateTime() const {
    if (IsEmpty()) return {};
    return GetDateTimeFields(type_ == dtTimeStampTZ ? TimeStampTZToLocalTimeStamp(bytes_) : bytes_);
}

// Takes the wall time in the zone that the bytes name.
void TOCIDateTime::SetDateTime(TDateTimeFields fields) {
    if (type_ == dtTimeStampTZ && bytes_.Length >= OraTimeStampTZSize) {
        bool inRegion = bytes_.Bytes[11] & 0x80;
        bytes_.Bytes[inRegion ? 12 : 11] |= inRegion ? 3 : 0x40;
        SetDateTimeFields(bytes_, fields);
        bytes_ = TimeStampTZToUTC(bytes_, false);
    } else {
        bytes_.Length = std::max<uint8_t>(bytes_.Length, OraTimeStampSize);
        SetDateTimeFields(bytes_, fields);
    }
    Trim();
}

void TOCIDateTime::Trim() {
    size_t length = DateTimeSignificantLength(bytes_, type_);
    std::fill(bytes_.Bytes + length, std::end(bytes_.Bytes), uint8_t(0));
    bytes_.Length = uint8_t(length);
}

void TOCIDateTime::GetDate(int& year, int& month, int& day) const {
    TDateTimeFields fields = GetDateTime();
    year = fields.Year;
    month = fields.Month;
    day = fields.Day;
}

void TOCIDateTime::SetDate(int year, int month, int day) {
    TDateTimeFields fields = GetDateTime();
    fields.Year = year;
    fields.Month = month;
    fields.Day = day;
    SetDateTime(fields);
}

void TOCIDateTime::GetTime(int& hour, int& minute, int& second, uint32_t& nanoseconds) const {
    TDateTimeFields fields = GetDateTime();
    hour = fields.Hour;
    minute = fields.Minute;
    second = fields.Second;
    nanoseconds = fields.Nanoseconds;
}

void TOCIDateTime::SetTime(int hour, int minute, int second, uint32_t nanoseconds) {
    TDateTimeFields fields = GetDateTime();
    fields.Hour = hour;
    fields.Minute = minute;
    fields.Second = second;
    fields.Nanoseconds = nanoseconds;
    SetDateTime(fields);
}

void TOCIDateTime::GetTimeZoneOffset(int& hour, int& minute) const {
    if (type_ != dtTimeStampTZ && type_ != dtTimeStampLTZ) throw EConvertError(NoField);
    int offset = IsEmpty() ? 0 : type_ == dtTimeStampTZ ? GetZoneOffset(bytes_) : GetUtcOffsetMinutes();
    hour = offset / 60;
    minute = offset % 60;
}

void TOCIDateTime::GetZoneOffsetOrLocal(int& hour, int& minute) const {
    if (type_ != dtTimeStamp) return GetTimeZoneOffset(hour, minute);
    int offset = GetUtcOffsetMinutes();
    hour = offset / 60;
    minute = offset % 60;
}

std::string TOCIDateTime::GetTimeZoneName() const {
    int hour, minute;
    GetTimeZoneOffset(hour, minute);
    char text[32];
    snprintf(text, sizeof text, "%c%02d:%02d", hour < 0 || minute < 0 ? '-' : '+', std::abs(hour), std::abs(minute));
    return text;
}

void TOCIDateTime::SetTimeZone(int hour, int minute) {
    if (type_ != dtTimeStampTZ) return;
    bytes_.Length = OraTimeStampTZSize;
    bytes_.Bytes[11] = uint8_t(hour + 20);
    bytes_.Bytes[12] = uint8_t(minute + 60);
}

}  // namespace lumaris
