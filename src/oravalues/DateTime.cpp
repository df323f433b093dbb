#include "oravalues/DateTime.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "oravalues/TimeZones.h"

namespace lumaris {

namespace {

constexpr int64_t SecondsPerDay = 86400;
constexpr int32_t UnixDay = 719163;      // 1970-01-01
constexpr int32_t DateTimeDay = 693594;  // 1899-12-30
constexpr int32_t EndDay = 3652060;      // 10000-01-01

constexpr uint8_t OffsetMark = 0x40;  // in byte 11
constexpr uint8_t RegionMark = 0x03;  // in byte 12

[[noreturn]] void BadDate() { throw EConvertError("Invalid argument to date encode"); }
[[noreturn]] void BadTime() { throw EConvertError("Invalid argument to time encode"); }

bool HasZone(TByteView bytes) { return bytes.size() >= OraTimeStampTZSize; }
bool InRegion(TByteView bytes) { return bytes[11] & 0x80; }
bool IsLocal(TByteView bytes) { return InRegion(bytes) ? bytes[12] & 2 : bytes[11] & OffsetMark; }
const TTimeZone* ZoneOf(TByteView bytes) { return FindRegion(RegionNumber(bytes[11], bytes[12])); }

int64_t Seconds(const TDateTimeFields& fields) {
    return (DayNumber(fields.Year, fields.Month, fields.Day) - UnixDay) * SecondsPerDay + fields.Hour * 3600 +
           fields.Minute * 60 + fields.Second;
}

int OffsetInRegion(TByteView bytes, const TTimeZone& region) {
    int64_t moment = Seconds(GetDateTimeFields(bytes));
    return IsLocal(bytes) ? GetRegionOffsetOfLocal(region, moment) : GetRegionOffset(region, moment);
}

void SetOffset(TDateTimeBytes& value, int minutes) {
    value.Bytes[11] = uint8_t(minutes / 60 + 20);
    value.Bytes[12] = uint8_t(minutes % 60 + 60);
}

void Shift(TDateTimeBytes& value, int minutes) {
    if (minutes == 0) return;
    TDateTimeFields fields = GetDateTimeFields(value);
    ShiftDateTime(fields, minutes);
    SetDateTimeFields(value, fields);
}

// The seven bytes, checked, in the fields of a record's timestamp.
TSQLTimeStamp ReadDate(const uint8_t* date) {
    int year = date[0] * 100 + date[1] - 10100;
    if (year < 1 || year > 9999 || date[3] < 1 || date[3] > DaysInMonth(year, date[2])) {
        if (date[2] == UnknownRegionMonth) throw EUnknownRegion();
        BadDate();
    }
    if (uint8_t(date[4] - 1) > 23 || uint8_t(date[5] - 1) > 59 || uint8_t(date[6] - 1) > 59) BadTime();
    return {int16_t(year), date[2], date[3], uint16_t(date[4] - 1), uint16_t(date[5] - 1), uint16_t(date[6] - 1), 0};
}

// From either kind of fields.
void WriteDate(const auto& value, uint8_t* date) {
    date[0] = uint8_t(value.Year / 100 + 100);
    date[1] = uint8_t(value.Year % 100 + 100);
    date[2] = uint8_t(value.Month);
    date[3] = uint8_t(value.Day);
    date[4] = uint8_t(value.Hour + 1);
    date[5] = uint8_t(value.Minute + 1);
    date[6] = uint8_t(value.Second + 1);
}

TSQLTimeStamp ReadTimeStamp(TByteView bytes) {
    if (bytes.size() < OraDateSize) BadDate();
    TSQLTimeStamp value = ReadDate(bytes.data());
    if (bytes.size() >= OraTimeStampSize) {
        uint32_t nanoseconds = LoadBE<uint32_t>(&bytes[7]);
        if (nanoseconds > 999'999'999) BadTime();
        value.Fractions = nanoseconds / 1000;
    }
    return value;
}

}  // namespace

TDateTimeBytes::TDateTimeBytes(TByteView bytes) : Length(uint8_t(bytes.size())) {
    if (bytes.size() > sizeof Bytes) BadDate();
    std::copy(bytes.begin(), bytes.end(), Bytes);
}

TSQLTimeStamp OraDateToSQLTimeStamp(TByteView bytes) {
    return ReadTimeStamp(HasZone(bytes) ? TByteView(TimeStampTZToLocalTimeStamp(bytes)) : bytes);
}

TSQLTimeStampOffset OraDateToSQLTimeStampOffset(TByteView bytes) {
    int offset = GetZoneOffset(bytes);
    return {OraDateToSQLTimeStamp(bytes), int16_t(offset / 60), int16_t(std::abs(offset % 60))};
}

TDateTimeBytes SQLTimeStampToOraDate(const TSQLTimeStamp& value) {
    TDateTimeBytes result;
    WriteDate(value, result.Bytes);
    StoreBE<uint32_t>(result.Bytes + 7, value.Fractions * 1000);
    result.Length = value.Fractions ? OraTimeStampSize : OraDateSize;
    return result;
}

TDateTimeBytes SQLTimeStampOffsetToOraDate(const TSQLTimeStampOffset& value) {
    TDateTimeBytes result = SQLTimeStampToOraDate(value.Time);
    result.Length = OraTimeStampTZSize;
    int offset = value.TimeZoneHour * 60 + (value.TimeZoneHour < 0 ? -value.TimeZoneMinute : value.TimeZoneMinute);
    SetOffset(result, offset);
    Shift(result, -offset);
    return result;
}

TDateTime OraDateToDateTime(const uint8_t* date) { return ToDateTime(ReadDate(date)); }

double OraDateToMSecs(const uint8_t* date) {
    TSQLTimeStamp value = ReadDate(date);
    return (DayNumber(value.Year, value.Month, value.Day) * SecondsPerDay + value.Hour * 3600 + value.Minute * 60 +
            value.Second) *
           1e3;
}

void DateTimeToOraDate(TDateTime value, uint8_t* date) {
    // To the nearest millisecond: a double of an early year is no better than that.
    double day = std::trunc(value.Days), time = std::round(std::fabs(value.Days - day) * SecondsPerDay * 1000);
    MSecsToOraDate((day + DateTimeDay) * SecondsPerDay * 1000 + time, date);
}

void MSecsToOraDate(double msecs, uint8_t* date) {
    if (!(msecs >= SecondsPerDay * 1000 && msecs < EndDay * 1000.0 * SecondsPerDay)) BadDate();
    int64_t seconds = int64_t(msecs) / 1000, time = seconds % SecondsPerDay;
    int year, month, day;
    DateOfDayNumber(int32_t(seconds / SecondsPerDay), year, month, day);
    WriteDate(TDateTimeFields{year, month, day, int(time / 3600), int(time / 60 % 60), int(time % 60), 0}, date);
}

TDateTimeFields GetDateTimeFields(TByteView bytes) {
    TDateTimeFields fields;
    if (bytes.size() < OraDateSize) return fields;
    fields = {bytes[0] * 100 + bytes[1] - 10100, bytes[2], bytes[3], bytes[4] - 1, bytes[5] - 1, bytes[6] - 1, 0};
    if (bytes.size() >= OraTimeStampSize) fields.Nanoseconds = LoadBE<uint32_t>(&bytes[7]);
    return fields;
}

void SetDateTimeFields(TDateTimeBytes& value, const TDateTimeFields& fields) {
    WriteDate(fields, value.Bytes);
    if (value.Length >= OraTimeStampSize) StoreBE<uint32_t>(value.Bytes + 7, fields.Nanoseconds);
}

void ShiftDateTime(TDateTimeFields& fields, int minutes) {
    int day =
        fields.Month || fields.Day ? DayNumber(fields.Year, fields.Month, fields.Day) : DayNumber(fields.Year, 1, 1);
    int time = fields.Hour * 60 + fields.Minute + minutes;
    int days = time >= 0 ? time / 1440 : (time - 1439) / 1440;
    time -= days * 1440;
    DateOfDayNumber(day + days, fields.Year, fields.Month, fields.Day);
    fields.Hour = time / 60;
    fields.Minute = time % 60;
}

size_t DateTimeSignificantLength(TByteView bytes, int descriptorType) {
    if (HasZone(bytes) && (bytes[11] || bytes[12] || descriptorType == dtTimeStampTZ)) return OraTimeStampTZSize;
    return bytes.size() >= OraTimeStampSize && LoadBE<uint32_t>(&bytes[7]) ? OraTimeStampSize : OraDateSize;
}

int GetZoneOffset(TByteView bytes) {
    if (!HasZone(bytes)) return 0;
    if (!InRegion(bytes)) return ((bytes[11] & 0x3F) - 20) * 60 + bytes[12] - 60;
    const TTimeZone* region = ZoneOf(bytes);
    if (!region) throw EUnknownRegion();
    return OffsetInRegion(bytes, *region);
}

TZone GetZoneInfo(TByteView value) {
    if (value.size() > 5) {
        if (!(value[2] & 0x80)) return {value[4] * 60 + value[5] - 3660, -1};
        return {0, RegionNumber(value[2], value[3])};
    }
    return {GetUtcOffsetMinutes(), -1};
}

bool TZone::IsKnown() const { return Region < 0 || FindRegion(Region); }

bool HasKnownZone(TByteView bytes) { return !HasZone(bytes) || !InRegion(bytes) || ZoneOf(bytes); }

TDateTimeBytes UnknownLocalTime() {
    TDateTimeBytes time;
    time.Length = OraDateSize;
    time.Bytes[2] = UnknownRegionMonth;
    return time;
}

TDateTimeBytes AddMinutesToDateTimeBytes(TByteView bytes, int minutes) {
    TDateTimeBytes result{
        bytes.first(std::min<size_t>(bytes.size(), bytes.size() >= OraTimeStampSize ? OraTimeStampSize : OraDateSize))};
    Shift(result, minutes);
    if (HasZone(bytes)) result.Length = uint8_t(DateTimeSignificantLength(result, dtTimeStamp));
    return result;
}

TDateTimeBytes AddZoneToDateTimeBytes(TByteView bytes, TZone zone, int minutes) {
    TDateTimeBytes utc = AddMinutesToDateTimeBytes(bytes, minutes);
    if (zone.Region >= 0) {
        const TTimeZone* region = FindRegion(zone.Region);
        if (!region) throw EUnknownRegion();
        zone.Minutes = GetRegionOffset(*region, Seconds(GetDateTimeFields(utc)));
    }
    return AddMinutesToDateTimeBytes(utc, zone.Minutes);
}

TDateTimeBytes TimeStampTZToLocalTimeStamp(TByteView bytes) {
    if (!HasZone(bytes)) return TDateTimeBytes(bytes);
    if (IsLocal(bytes)) return TDateTimeBytes(bytes.first(OraTimeStampSize));
    return AddMinutesToDateTimeBytes(bytes, GetZoneOffset(bytes));
}

TDateTimeBytes TimeStampTZToLocal(TByteView bytes, bool convert) {
    TDateTimeBytes result(bytes);
    if (!convert || !HasZone(bytes) || IsLocal(bytes)) return result;
    Shift(result, GetZoneOffset(bytes));
    if (InRegion(bytes)) result.Bytes[12] |= RegionMark;
    else result.Bytes[11] |= OffsetMark;
    return result;
}

TDateTimeBytes TimeStampTZToUTC(TByteView bytes, bool fixedOffsetsOnly) {
    TDateTimeBytes result(bytes);
    if (!HasZone(bytes)) return result;
    if (!InRegion(bytes)) {
        if (!IsLocal(bytes)) return result;
        Shift(result, -GetZoneOffset(bytes));
        result.Bytes[11] &= uint8_t(~OffsetMark);
        return result;
    }
    const TTimeZone* region = ZoneOf(bytes);
    if (!region) return result;
    if (fixedOffsetsOnly) {
        constexpr int64_t newYear2017 = 1483228800;
        SetOffset(result, GetRegionOffset(*region, newYear2017));
        return result;
    }
    // Unproven against a server: that a region's value without the mark holds UTC, as one
    // with an offset does.
    int offset = OffsetInRegion(bytes, *region);
    if (IsLocal(bytes)) Shift(result, -offset);
    SetOffset(result, offset);
    return result;
}

}  // namespace lumaris
