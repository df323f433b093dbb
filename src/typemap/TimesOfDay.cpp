/*
 * Converts times of day to and from text, through a table of converter pairs. A text without a
 * date gets today's, is parsed as a full time stamp and stored with or without that date; the
 * other way, a time is formatted and a date in front is cut off. FromText and ToText are templates
 * on the codes, and Add enters each pair in both directions.
 */
#include "typemap/TimesOfDay.h"

#include <ctime>

#include "base/Text.h"
#include "memdata/TimeStamps.h"
#include "memdata/ValueHelpers.h"
#include "typemap/Buffers.h"
#include "typemap/DateTimes.h"

namespace lumaris {

namespace {

std::string Today() {
    const std::time_t now = std::time(nullptr);
    std::tm day{};
    localtime_r(&now, &day);
    return FormatSQLTimeStamp("ddddd", {int16_t(day.tm_year + 1900), uint16_t(day.tm_mon + 1), uint16_t(day.tm_mday)});
}

template <uint16_t Source, uint16_t Dest>
TConvertStatus FromText(TConvertInfo& info) {
    std::string own;
    std::string text(Trim(SourceUtf8(info, Source, own)));
    // Trimmed before this test, so that blanks around a bare time don't pass for the gap behind a
    // date.
    if (text.find(' ') == text.npos) text = Today() + " " + text;
    TSQLTimeStamp time;
    const bool isValid = TryStrToSQLTimeStamp(text, time);
    // A failed parse leaves midnight, which is stored for code 252 only, and only with
    // IgnoreConvertErrors. For code 251 the destination stays as it was.
    if (!isValid) time = {1899, 12, 30};
    if constexpr (Dest == fdtSQLTimeOffset) {
        if (isValid || info.IgnoreConvertErrors) Store<TSQLTimeStamp>(info.Dest, time);
    } else if (isValid) {
        Store<TTimeOfDay>(info.Dest, {time.Hour, time.Minute, time.Second, time.Fractions});
    }
    return isValid ? csSuccess : csInvalidDateTimeValue;
}

template <uint16_t Source, uint16_t Dest>
TConvertStatus ToText(TConvertInfo& info) {
    std::string text;
    if constexpr (Source == fdtSQLTime) {
        const auto time = Load<TTimeOfDay>(info.Source);
        if (time.Hour > 23 || time.Minute > 59 || time.Second > 59) return csInvalidDateTimeValue;
        text = FormatSQLTimeStamp("tt", {1899, 12, 30, time.Hour, time.Minute, time.Second});
        // Places are cut, not rounded: 1500 microseconds with a scale of 3 give "001500" and then
        // ".001".
        if (info.DestScale > 0) text += "." + Format("%06d", time.Microseconds).substr(0, size_t(info.DestScale));
    } else {
        TConvertInfo whole = info;
        // The scale wanted for the text is passed as that of the source, in a copy, as PutText
        // below still needs the caller's info.
        whole.SourceScale = info.DestScale;
        text = DateTimeText(whole, fdtSQLTimeStamp);
        // Without a space, find gives npos, and npos + 1 is 0: the whole text stays.
        text = Trim(std::string_view(text).substr(text.find(' ') + 1));  // without the date
    }
    const TConvertStatus status = PutText(info, Dest, text);
    return status == csStringTruncated ? csValueOverflow : status;
}

template <uint16_t Time, uint16_t Text>
void Add(std::vector<TOnDemandConverter>& table) {
    table.push_back({Time, Text, ToText<Time, Text>, FromText<Text, Time>});
    table.push_back({Text, Time, FromText<Text, Time>, ToText<Time, Text>});
}

}  // namespace

const std::vector<TOnDemandConverter>& TimeOfDayConverters() {
    static const auto table = [] {
        std::vector<TOnDemandConverter> result;
        Add<fdtSQLTime, fdtString>(result);
        Add<fdtSQLTimeOffset, fdtString>(result);
        Add<fdtSQLTimeOffset, fdtWideString>(result);
        return result;
    }();
    return table;
}

}  // namespace lumaris
