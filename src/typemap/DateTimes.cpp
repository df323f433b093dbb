/*
 * Converts dates and times between stored forms, variants and text by way of one common value, a
 * timestamp with a status. LoadMoment and MomentOfVariant build it from a source, rejecting what
 * is out of range and shifting zoned times to local time, and PutMoment writes it in the form of
 * the destination. Text has its own way in and out, PutDateTimeText and DateTimeText, which both
 * take the date order and separator from SettingsOf. A fault travels as a status beside a
 * replacement time, which PutMoment stores only when errors are ignored.
 */
#include "typemap/DateTimes.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>

#include "base/Text.h"
#include "memdata/TimeStamps.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {

namespace {

constexpr int32_t kLastDay = 3652059;  // 9999-12-31

// Fractions are microseconds, and what is below a millisecond is dropped: 01:02:03.004567 gives
// ((1 * 60 + 2) * 60 + 3) * 1000 + 4 = 3723004.
int32_t MSecsOfDay(const TSQLTimeStamp& time) {
    return ((time.Hour * 60 + time.Minute) * 60 + time.Second) * 1000 + int32_t(time.Fractions / 1000);
}

// Day 0 is no date: a time alone.
TMoment MomentOf(int64_t day, int64_t msecs) {
    if (day == 0) day = DateDelta;
    // On a fault Time keeps its default, 1899-12-30 at midnight. Day 0 has been replaced by now,
    // so a caller that must refuse it passes -1 instead.
    if (day < 0 || day > kLastDay || msecs < 0 || msecs >= MSecsPerDay) return {.Status = csInvalidDateTimeValue};
    int year, month, date;
    DateOfDayNumber(int32_t(day), year, month, date);
    return {{int16_t(year), uint16_t(month), uint16_t(date), uint16_t(msecs / 3600000), uint16_t(msecs / 60000 % 60),
             uint16_t(msecs / 1000 % 60), uint32_t(msecs % 1000 * 1000)}};
}

TMoment MomentOfMSecs(double msecs) {
    // Written as a negation so that NaN fails too; the bound keeps the cast to int64_t defined.
    if (!(std::fabs(msecs) < 0x1p62)) return {.Status = csInvalidDateTimeValue};
    auto whole = int64_t(msecs);
    // Division cuts toward zero, so -1 gives day 0 with remainder -1, and MomentOf refuses it for
    // the negative milliseconds.
    return MomentOf(whole / MSecsPerDay, whole % MSecsPerDay);
}

TMoment Checked(TSQLTimeStamp time) {
    // Three zeros mean a time alone, which is moved to 1899-12-30 below. A date with only some
    // parts zero is a fault.
    bool hasDate = time.Year || time.Month || time.Day;
    bool isValid = (!hasDate || (time.Year && time.Day >= 1 && time.Day <= DaysInMonth(time.Year, time.Month))) &&
                   time.Hour <= 23 && time.Minute <= 59 && time.Second <= 59 && time.Fractions <= 999'999;
    // The faulty fields are not passed on: the caller gets the default time with the status.
    if (!isValid) return {.Status = csInvalidSQLTimeStampValue};
    if (!hasDate) time.Year = 1899, time.Month = 12, time.Day = 30;
    return {time};
}

// To the local time zone, with the offset that it has at that moment.
TMoment Localized(TSQLTimeStampOffset value) {
    TMoment moment = Checked(value.Time);
    if (moment.Status == csSuccess && (value.TimeZoneMinute < 0 || value.TimeZoneMinute > 59)) {
        // Only the zone is at fault here, so the time is kept and read with the whole hours of its
        // offset.
        value.TimeZoneMinute = 0;
        moment.Status = csInvalidSQLTimeStampValue;
    }
    // The minutes take the sign of the hours: -3 and 30 make -210, so that 12:00 becomes 15:30 UTC
    // in the next step.
    int offset = value.TimeZoneHour * 60 + (value.TimeZoneHour < 0 ? -value.TimeZoneMinute : value.TimeZoneMinute);
    TSQLTimeStamp& time = moment.Time = AddMinutes(moment.Time, -offset);
    std::tm utc{};
    utc.tm_year = time.Year - 1900;
    utc.tm_mon = time.Month - 1;
    utc.tm_mday = time.Day;
    utc.tm_hour = time.Hour;
    utc.tm_min = time.Minute;
    // timegm reads the fields as UTC, and localtime_r supplies the offset in force at that moment,
    // daylight saving included. tm_gmtoff counts seconds, hence the division by 60.
    std::time_t seconds = timegm(&utc);
    std::tm local{};
    localtime_r(&seconds, &local);
    time = AddMinutes(time, int(local.tm_gmtoff / 60));
    return moment;
}

// --- formats ---

// What the letters of a format name, quoted text aside.
bool HasLetter(std::string_view format, std::string_view letters) {
    // The quote that is open, or 0. Inside it the other kind of quote is plain text. `letters`
    // must be lower case, since the format's characters are lowered before the search.
    char quote = 0;
    for (char c : format) {
        if (quote ? c == quote : c == '"' || c == '\'') quote = quote ? 0 : c;
        else if (!quote && letters.find(AsciiLower(c)) != letters.npos) return true;
    }
    return false;
}

// "dd/mm/yyyy hh:nn": the order and the separator of the date.
TFormatSettings SettingsOf(std::string_view format) {
    TFormatSettings settings = TFormatSettings::Default();
    // Without a space the whole format counts as the date. "dd.mm.yyyy hh:nn" gives the date
    // format "dd.mm.yyyy" and the separator '.'; a date part without a year leaves the defaults.
    std::string_view date = format.substr(0, format.find(' '));
    if (!HasLetter(date, "y")) return settings;
    settings.ShortDateFormat = date;
    size_t separator = date.find_first_of("-/.,");
    if (separator != date.npos) settings.DateSeparator = date[separator];
    return settings;
}

// Gives up the mark of the half day, or places of the second, when the text has no room.
std::string_view TrimTimeFormat(std::string_view format, int32_t length) {
    // It is the length of the format that is compared, not that of the finished text.
    // "hh:nn:ss.zzz" with room for 10 becomes "hh:nn:ss.z"; with room for 8 all the z go, and then
    // the bare point.
    size_t room = size_t(std::max(length, 0));
    if (format.size() <= room) return format;
    for (std::string_view mark : {"AM/PM", "AMPM", "A/P"})
        if (format.size() > mark.size() && format.ends_with(mark))
            return Trim(format.substr(0, format.size() - mark.size()));
    while (format.size() > room && format.ends_with('z')) format.remove_suffix(1);
    if (format.ends_with('.')) format.remove_suffix(1);
    return Trim(format);
}

std::string TimeStampText(const TSQLTimeStamp& time, std::string_view format, int places) {
    std::string text = FormatSQLTimeStamp(format, time, SettingsOf(format));
    // "c" leaves out the time at midnight.
    bool isMidnight = !time.Hour && !time.Minute && !time.Second && !time.Fractions;
    if (isMidnight && !HasLetter(format, "hnszt")) text += " " + FormatSQLTimeStamp("tt", time);
    // The fraction is padded to six digits before the cut, so 1500 with 3 places gives ".001".
    // More than 6 places still give six digits.
    if (places > 0) text += "." + Format("%06d", time.Fractions).substr(0, size_t(places));
    return text;
}

}  // namespace

TMoment LoadMoment(uint16_t type, const void* source) {
    switch (type) {
        case fdtDate: {
            int32_t day = Load<int32_t>(source);
            // A stored date of 0 is a fault, whereas MomentOf would take it for a time alone; -1
            // makes it fail there.
            return MomentOf(day == 0 ? -1 : day, 0);
        }
        case fdtTime: return MomentOf(DateDelta, Load<int32_t>(source));
        case fdtDateTime: return MomentOfMSecs(Load<double>(source));
        case fdtSQLTimeStamp: return Checked(Load<TSQLTimeStamp>(source));
        default: return Localized(Load<TSQLTimeStampOffset>(source));
    }
}

TMoment MomentOfVariant(const TVariant& value) {
    try {
        if (auto time = value.Get<TSQLTimeStamp>()) return Checked(*time);
        if (auto time = value.Get<TSQLTimeStampOffset>()) return Localized(*time);
        if (value.IsText()) return Checked(StrToSQLTimeStamp(value.AsText()));
        double days = value.AsDouble();
        // NaN fails this comparison as well. The bound is coarse, as these days count from
        // 1899-12-30; MomentOf checks the exact range.
        if (std::fabs(days) < kLastDay) {
            TTimeStamp stamp = DateTimeToTimeStamp(days);
            return MomentOf(stamp.Date == 0 ? -1 : stamp.Date, stamp.Time);
        }
    } catch (const EError&) {}
    return {.Status = csInvalidDateTimeValue};
}

TConvertStatus PutMoment(TConvertInfo& info, uint16_t dest, const TMoment& moment) {
    const TSQLTimeStamp& time = moment.Time;
    int32_t day = DayNumber(time.Year, time.Month, time.Day), msecs = MSecsOfDay(time);
    TConvertStatus status = moment.Status;
    // A date can't hold a time of day, nor a time any day but 1899-12-30. A fault of the source
    // goes before this one.
    bool isCut = (dest == fdtDate && msecs != 0) || (dest == fdtTime && day != DateDelta);
    if (status == csSuccess && isCut) status = csDataTruncated;
    // Unless errors are ignored, the destination stays untouched, even when the value would merely
    // be cut.
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    switch (dest) {
        case fdtDate: Store<int32_t>(info.Dest, day); break;
        case fdtTime: Store<int32_t>(info.Dest, msecs); break;
        case fdtDateTime: Store<double>(info.Dest, double(day) * MSecsPerDay + msecs); break;
        case fdtSQLTimeStamp: Store<TSQLTimeStamp>(info.Dest, time); break;
        default: Store<TSQLTimeStampOffset>(info.Dest, WithLocalOffset(time));
    }
    return status;
}

TConvertStatus PutDateTimeText(TConvertInfo& info, uint16_t dest, std::string_view text) {
    TMoment moment;
    if (!TryStrToSQLTimeStamp(text, moment.Time, SettingsOf(info.Format))) {
        // Assigning the whole moment also resets whatever the parser may have left in Time.
        moment = {.Status = csInvalidDateTimeValue};
    } else if (dest == fdtTime) {
        moment.Time.Year = 1899, moment.Time.Month = 12, moment.Time.Day = 30;  // a date in front means nothing
    } else if (dest == fdtSQLTimeStampOffset) {
        Store<TSQLTimeStampOffset>(info.Dest, {moment.Time, 0, 0});  // the text names no zone
        return csSuccess;
    }
    // Past this call csDataTruncated can only mean fdtDate, since a time has had its day replaced
    // above; so the four bytes stored below are a day number.
    TConvertStatus status = PutMoment(info, dest, moment);
    // A date with a time gives its day in any case.
    if (status == csDataTruncated)
        Store<int32_t>(info.Dest, DayNumber(moment.Time.Year, moment.Time.Month, moment.Time.Day));
    return status;
}

std::string DateTimeText(const TConvertInfo& info, uint16_t type) {
    std::string_view format = TrimTimeFormat(info.Format, info.DestLen);
    if (type == fdtSQLTimeStamp) return TimeStampText(Load<TSQLTimeStamp>(info.Source), format, info.SourceScale);
    if (type == fdtSQLTimeStampOffset) {
        auto value = Load<TSQLTimeStampOffset>(info.Source);
        return TimeStampText(value.Time, format, info.SourceScale) +
               Format(" %s%02d:%02d", value.TimeZoneHour < 0 ? "-" : "+", std::abs(value.TimeZoneHour),
                      value.TimeZoneMinute);
    }
    TFormatSettings settings = SettingsOf(format);
    // The settings were taken before this default is filled in, so an empty format goes with the
    // default order and separator.
    if (format.empty()) format = type == fdtDate ? "ddddd" : type == fdtTime ? "tt" : "c";
    return FormatSQLTimeStamp(format, LoadMoment(type, info.Source).Time, settings);
}

}  // namespace lumaris
