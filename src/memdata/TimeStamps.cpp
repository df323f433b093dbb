/*
 * Checks, compares, shifts, writes and reads SQL timestamps, with or without a time zone offset.
 * Shifts go through AddMinutes, which carries over midnight by day numbers, and values with an
 * offset are compared in UTC. TFormatter walks a format from left to right and remembers the last
 * letter and any AM/PM marker, since they decide what later letters mean. TTimeStampReader eats
 * the text from the front: Read, then ReadOffset if wanted, then AtEnd, which must find nothing
 * left.
 */
#include "memdata/TimeStamps.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <tuple>

#include "base/Text.h"

namespace lumaris {
namespace {

constexpr const char* Months[] = {"January", "February", "March",     "April",   "May",      "June",
                                  "July",    "August",   "September", "October", "November", "December"};
constexpr const char* Days[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};

bool IsDate(const TSQLTimeStamp& t) { return t.Day >= 1 && t.Day <= DaysInMonth(t.Year, t.Month); }
// A leap second of 60 and an hour of 24 are refused; the fractions are not looked at.
bool IsTime(const TSQLTimeStamp& t) { return t.Hour <= 23 && t.Minute <= 59 && t.Second <= 59; }

auto Fields(const TSQLTimeStamp& t) {
    return std::tuple(t.Year, t.Month, t.Day, t.Hour, t.Minute, t.Second, t.Fractions);
}

}  // namespace

const TFormatSettings& TFormatSettings::Default() {
    static const TFormatSettings settings;
    return settings;
}

bool IsValidSQLTimeStamp(const TSQLTimeStamp& value) { return IsBlank(value) || (IsDate(value) && IsTime(value)); }

// Offsets run from -12:59 to +14:00: hour 14 allows no minutes, and the minutes themselves bear no
// sign.
bool IsValidSQLTimeStampOffset(const TSQLTimeStampOffset& value) {
    return IsValidSQLTimeStamp(value.Time) && value.TimeZoneHour >= -12 && value.TimeZoneHour <= 14 &&
           value.TimeZoneMinute >= 0 && value.TimeZoneMinute <= (value.TimeZoneHour == 14 ? 0 : 59);
}

// A date of all zeros passes with a valid time, so 10:30 without a day is accepted; one part set
// makes the whole date count.
void CheckSQLTimeStamp(const TSQLTimeStamp& value) {
    const bool hasDate = value.Year || value.Month || value.Day;
    if ((hasDate && !IsDate(value)) || !IsTime(value)) throw EConvertError("Invalid SQL date/time values");
}

void CheckSQLTimeStampOffset(const TSQLTimeStampOffset& value) {
    CheckSQLTimeStamp(value.Time);
    // Both directions reach 14:00 here, so -13:30 passes though IsValidSQLTimeStampOffset refuses
    // it.
    const int hour = std::abs(value.TimeZoneHour);
    if (hour > 14 || value.TimeZoneMinute < 0 || value.TimeZoneMinute > (hour == 14 ? 0 : 59))
        throw EConvertError("Invalid SQL date/time values");
}

int CompareSQLTimeStamps(const TSQLTimeStamp& a, const TSQLTimeStamp& b) {
    return (Fields(a) > Fields(b)) - (Fields(a) < Fields(b));
}

// Both are taken to UTC, so 12:00 at +02:00 equals 10:00 at +00:00.
int CompareSQLTimeStampOffsets(const TSQLTimeStampOffset& a, const TSQLTimeStampOffset& b) {
    return CompareSQLTimeStamps(SQLTimeStampOffsetToUTC(a), SQLTimeStampOffsetToUTC(b));
}

TSQLTimeStamp AddMinutes(const TSQLTimeStamp& value, int minutes) {
    // With nothing to shift no day number is needed, so a value without a date comes back as it
    // is.
    if (minutes == 0) return value;
    constexpr int perDay = 24 * 60;
    minutes += value.Hour * 60 + value.Minute;
    int days = minutes / perDay;
    // Division cuts toward zero, but days must be rounded down. 00:30 less 60 minutes is -30,
    // which gives day 0 and then -1, and the minutes become 1410, that is 23:30 of the day before.
    if (minutes % perDay < 0) --days;
    minutes -= days * perDay;

    int year, month, day;
    DateOfDayNumber(DayNumber(value.Year, value.Month, value.Day) + days, year, month, day);
    TSQLTimeStamp result = value;
    result.Year = int16_t(year);
    result.Month = uint16_t(month);
    result.Day = uint16_t(day);
    result.Hour = uint16_t(minutes / 60);
    result.Minute = uint16_t(minutes % 60);
    return result;
}

// The hour carries the sign for both parts: +05:30 gives 330 and -05:30 gives -330.
int OffsetMinutes(const TSQLTimeStampOffset& value) {
    return value.TimeZoneHour * 60 + (value.TimeZoneHour > 0 ? value.TimeZoneMinute : -value.TimeZoneMinute);
}

TSQLTimeStamp SQLTimeStampOffsetToUTC(const TSQLTimeStampOffset& value) {
    // Local time is UTC plus the offset, so the offset is taken off: 12:00 at +05:30 is 06:30 UTC.
    return AddMinutes(value.Time, -OffsetMinutes(value));
}

// The way back: takes Time as UTC and returns local time, so 06:30 with +05:30 gives 12:00.
TSQLTimeStamp ShiftSQLTimeStampByOffset(const TSQLTimeStampOffset& value) {
    return AddMinutes(value.Time, value.TimeZoneHour ? OffsetMinutes(value) : value.TimeZoneMinute);
}

int LocalOffsetMinutes(const TSQLTimeStamp& value) {
    std::tm time{};
    time.tm_year = value.Year - 1900;
    time.tm_mon = value.Month - 1;
    time.tm_mday = value.Day;
    time.tm_hour = value.Hour;
    time.tm_min = value.Minute;
    time.tm_sec = value.Second;
    // -1 leaves it to mktime whether summer time holds at that moment. The call also fills
    // tm_gmtoff, the seconds east of UTC.
    time.tm_isdst = -1;
    std::mktime(&time);
    return int(time.tm_gmtoff / 60);
}

TSQLTimeStampOffset WithLocalOffset(const TSQLTimeStamp& value) {
    const int minutes = LocalOffsetMinutes(value);
    return {value, int16_t(minutes / 60), int16_t(std::abs(minutes % 60))};
}

namespace {

// Writes one timestamp by a format, which may name other formats.
class TFormatter {
public:
    TFormatter(const TSQLTimeStamp& time, const TFormatSettings& settings) : time_(time), settings_(settings) {}

    // Good for one call: the text is moved out, and lastLetter_ and twelveHours_ are not reset.
    std::string Run(std::string_view format) {
        Write(format);
        return std::move(out_);
    }

private:
    void Write(std::string_view format) {
        // A format may name one from the settings, but that one may name no further. Without this
        // limit a ShortDateFormat with a C in it would call itself for ever.
        if (depth_ == 2) return;
        ++depth_;
        for (size_t i = 0; i < format.size();) {
            const char c = format[i], letter = AsciiUpper(c);
            if (c == '"' || c == '\'') {
                const size_t end = std::min(format.find(c, i + 1), format.size());
                out_ += format.substr(i + 1, end - i - 1);
                i = end + 1;
            } else if (letter == 'A') {
                // Markers such as AM/PM mix letters, so they can't be read as runs of one
                // character.
                i += WriteHalfDay(format.substr(i));
            } else {
                // A token is a run of the same character in the same case. What follows it goes
                // along because an hour must look ahead for AM or PM.
                const size_t end = std::min(format.find_first_not_of(c, i), format.size());
                WriteToken(letter, int(end - i), format.substr(i, end - i), format.substr(end));
                i = end;
            }
        }
        --depth_;
    }

    void WriteToken(char letter, int count, std::string_view token, std::string_view rest) {
        // Separators don't change lastLetter_, so in "hh:mm" the M still follows an H and means
        // minutes, while in "yyyy-mm" it is the month.
        const char before = lastLetter_;
        if (letter >= 'A' && letter <= 'Z') lastLetter_ = letter;
        switch (letter) {
            case 'C':
                Write(settings_.ShortDateFormat);
                if (time_.Hour || time_.Minute || time_.Second || time_.Fractions) {
                    out_ += ' ';
                    Write(settings_.LongTimeFormat);
                }
                break;
            case 'D':
                if (count <= 2) Number(time_.Day, count);
                else if (count <= 4) Name(DayName(), count == 3);
                else Write(count == 5 ? settings_.ShortDateFormat : settings_.LongDateFormat);
                break;
            case 'M':
                if (before == 'H') Number(time_.Minute, std::min(count, 2));
                else if (count <= 2) Number(time_.Month, count);
                else if (time_.Month >= 1 && time_.Month <= 12) Name(Months[time_.Month - 1], count == 3);
                break;
            case 'Y':
                if (count <= 2) Number(std::abs(time_.Year) % 100, 2);
                else Number(time_.Year, 4);
                break;
            case 'H': {
                int hour = time_.Hour;
                // Hours 0 and 12 both become 12, and 13 becomes 1.
                if (twelveHours_ || HalfDayFollows(rest)) hour = hour % 12 ? hour % 12 : 12;
                Number(hour, std::min(count, 2));
                break;
            }
            case 'N': Number(time_.Minute, std::min(count, 2)); break;
            case 'S': Number(time_.Second, std::min(count, 2)); break;
            // Fractions are millionths. 123456 gives 123 for three letters, cut and not rounded,
            // and a seventh digit is a 0.
            case 'Z': out_ += (Format("%06d", time_.Fractions) + "0").substr(0, size_t(std::min(count, 7))); break;
            case 'T': Write(count == 1 ? settings_.ShortTimeFormat : settings_.LongTimeFormat); break;
            case '/':
                if (settings_.DateSeparator) out_.append(size_t(count), settings_.DateSeparator);
                break;
            case ':':
                if (settings_.TimeSeparator) out_.append(size_t(count), settings_.TimeSeparator);
                break;
            default: out_ += token;
        }
    }

    void Number(int value, int digits) {
        // `digits` is the least width, not the greatest, and the sign comes on top: -5 with 4
        // digits gives -0005.
        const std::string text = std::to_string(std::abs(value));
        if (value < 0) out_ += '-';
        out_.append(size_t(std::max(digits - int(text.size()), 0)), '0') += text;
    }
    void Name(std::string_view name, bool isShort) { out_ += isShort ? name.substr(0, 3) : name; }
    const char* DayName() const {
        // The remainder is negative for days before day 0, so 7 is added before the second one:
        // day -1 gives index 6, a Saturday.
        return Days[((DayNumber(time_.Year, time_.Month, time_.Day) % 7) + 7) % 7];  // day 7 was a Sunday
    }

    static bool Begins(std::string_view format, std::string_view token) {
        return SameText(format.substr(0, token.size()), token);
    }
    static bool IsHalfDay(std::string_view format) {
        return Begins(format, "AM/PM") || Begins(format, "A/P") || Begins(format, "AMPM");
    }
    // Looks for the marker up to the next A or H outside quotes.
    static bool HalfDayFollows(std::string_view format) {
        char quote = 0;
        for (size_t i = 0; i < format.size(); ++i) {
            const char c = format[i], letter = AsciiUpper(c);
            if (quote) {
                if (c == quote) quote = 0;
            } else if (c == '"' || c == '\'') {
                quote = c;
            } else if (letter == 'A' || letter == 'H') {
                // The next hour looks for a marker by itself, so the search ends there. In "h:nn
                // am/pm" it passes nn and finds the marker.
                return IsHalfDay(format.substr(i));
            }
        }
        return false;
    }

    size_t WriteHalfDay(std::string_view format) {
        const bool isMorning = time_.Hour < 12;
        // Hours further on in the format can't find this marker by looking ahead, so it is
        // remembered.
        if (IsHalfDay(format)) twelveHours_ = true;
        if (Begins(format, "AM/PM")) {
            // Taken from the format itself, so "am/pm" writes small letters. The afternoon half
            // begins at index 3.
            out_ += format.substr(isMorning ? 0 : 3, 2);
            return 5;
        }
        if (Begins(format, "A/P")) {
            out_ += format[isMorning ? 0 : 2];
            return 3;
        }
        if (Begins(format, "AMPM")) {
            out_ += isMorning ? settings_.TimeAMString : settings_.TimePMString;
            return 4;
        }
        // The longer token comes first, or AAAA would be read as AAA with an A left over.
        for (const bool isShort : {false, true}) {
            if (!Begins(format, isShort ? "AAA" : "AAAA")) continue;
            Name(DayName(), isShort);
            return isShort ? 3 : 4;
        }
        out_ += format[0];
        return 1;
    }

    const TSQLTimeStamp& time_;
    const TFormatSettings& settings_;
    std::string out_;
    int depth_ = 0;
    char lastLetter_ = 0;
    bool twelveHours_ = false;
};

// Each step takes what it recognises off the front of text_. A step that fails may have taken a
// part, so whoever wants to try something else must restore text_.
class TTimeStampReader {
public:
    TTimeStampReader(std::string_view text, const TFormatSettings& settings) : text_(Trim(text)), settings_(settings) {}

    bool Read(TSQLTimeStamp& value) {
        // Day zero of TDateTime, which stays when the text has only a time.
        value = {1899, 12, 30, 0, 0, 0, 0};
        const std::string_view start = text_;
        if (ReadDate(value)) {
            if (text_.empty()) return true;
            const size_t size = text_.size();
            SkipBlanks();
            // A blank must part date and time, so "2026-01-05T10:30" is refused.
            if (text_.size() == size) return false;
            if (text_.empty() || text_.front() == '+' || text_.front() == '-') return true;
        } else {
            // With "10:30", ReadDate can take the 10 before it misses the date separator.
            text_ = start;
        }
        return ReadTime(value);
    }

    // The offset at the end, or none.
    bool ReadOffset(TSQLTimeStampOffset& value) {
        SkipBlanks();
        // Without an offset the value keeps the one it had, which is why
        // TryStrToSQLTimeStampOffset clears it first.
        if (text_.empty()) return true;
        const bool isWest = text_.front() == '-';
        if (!isWest && text_.front() != '+') return false;
        text_.remove_prefix(1);
        int hour, minute = 0;
        // Minutes need the separator in front: "+0530" leaves 30 unread, and AtEnd then fails.
        if (!ReadNumber(hour, 2) || (Take(settings_.TimeSeparator) && !ReadNumber(minute, 2))) return false;
        value.TimeZoneHour = int16_t(isWest ? -hour : hour);
        value.TimeZoneMinute = int16_t(minute);
        return true;
    }

    bool AtEnd() {
        SkipBlanks();
        return text_.empty();
    }

private:
    bool ReadDate(TSQLTimeStamp& value) {
        // The first letters of the format give the order: "ymd", "dmy", "mdy".
        std::string order;
        for (char c : settings_.ShortDateFormat) {
            c = AsciiLower(c);
            if ((c == 'y' || c == 'm' || c == 'd') && order.find(c) == order.npos) order += c;
        }
        if (order.size() != 3) order = "ymd";
        int year = 0, month = 0, day = 0;
        for (size_t i = 0; i < 3; ++i) {
            if (i > 0 && !Take(settings_.DateSeparator ? settings_.DateSeparator : '-')) return false;
            const size_t size = text_.size();
            int& part = order[i] == 'y' ? year : order[i] == 'm' ? month : day;
            if (!ReadNumber(part, order[i] == 'y' ? 4 : 2)) return false;
            // Counts the digits read, not the value: "26" is completed, "0026" stays the year 26.
            if (order[i] == 'y' && size - text_.size() <= 2) year = FullYear(year);
        }
        if (day < 1 || day > DaysInMonth(year, month)) return false;
        value.Year = int16_t(year);
        value.Month = uint16_t(month);
        value.Day = uint16_t(day);
        return year > 0;
    }

    // Two digits mean a year of the hundred that began 50 years ago.
    static int FullYear(int year) {
        const std::time_t now = std::time(nullptr);
        std::tm today{};
        localtime_r(&now, &today);
        // If this year is 2026, `first` is 1976: 75 gives 1975, which is too early, and so 2075,
        // while 80 stays 1980.
        const int first = today.tm_year + 1900 - 50;
        year += first / 100 * 100;
        return year < first ? year + 100 : year;
    }

    bool ReadTime(TSQLTimeStamp& value) {
        int hour, minute = 0, second = 0;
        if (!ReadNumber(hour, 2) || !Take(settings_.TimeSeparator) || !ReadNumber(minute, 2)) return false;
        if (Take(settings_.TimeSeparator)) {
            if (!ReadNumber(second, 2)) return false;
            // A fraction needs seconds in front of it. A point is accepted whatever the settings
            // say.
            if (Take(settings_.DecimalSeparator) || Take('.')) ReadFraction(value);
        }
        const std::string_view rest = text_;
        SkipBlanks();
        for (const bool isAfternoon : {false, true}) {
            const std::string& marker = isAfternoon ? settings_.TimePMString : settings_.TimeAMString;
            // An empty marker would match any text.
            if (marker.empty() || !SameText(text_.substr(0, marker.size()), marker)) continue;
            if (hour < 1 || hour > 12) return false;
            // 12 AM becomes 0, 12 PM stays 12 and 1 PM becomes 13.
            hour = hour % 12 + (isAfternoon ? 12 : 0);
            text_.remove_prefix(marker.size());
            return SetTime(value, hour, minute, second);
        }
        text_ = rest;
        return SetTime(value, hour, minute, second);
    }

    static bool SetTime(TSQLTimeStamp& value, int hour, int minute, int second) {
        value.Hour = uint16_t(hour);
        value.Minute = uint16_t(minute);
        value.Second = uint16_t(second);
        return IsTime(value);
    }

    void ReadFraction(TSQLTimeStamp& value) {
        // Fills up to six digits: ".5" becomes 500000, and digits after the sixth are read but
        // dropped. It builds on Fractions, which Read has set to 0.
        int digits = 0;
        for (; !text_.empty() && IsDigit(text_.front()); text_.remove_prefix(1), ++digits)
            if (digits < 6) value.Fractions = value.Fractions * 10 + uint32_t(text_.front() - '0');
        for (; digits < 6; ++digits) value.Fractions *= 10;
    }

    static bool IsDigit(char c) { return c >= '0' && c <= '9'; }

    // Stops after maxDigits even if more follow, so the number can't overflow: 123 with 2 gives 12
    // and leaves the 3.
    bool ReadNumber(int& value, size_t maxDigits) {
        size_t digits = 0;
        for (value = 0; digits < maxDigits && !text_.empty() && IsDigit(text_.front()); ++digits) {
            value = value * 10 + text_.front() - '0';
            text_.remove_prefix(1);
        }
        return digits > 0;
    }

    bool Take(char c) {
        if (text_.empty() || text_.front() != c) return false;
        text_.remove_prefix(1);
        return true;
    }

    void SkipBlanks() { text_ = TrimLeft(text_); }

    std::string_view text_;
    const TFormatSettings& settings_;
};

}  // namespace

std::string FormatSQLTimeStamp(std::string_view format, const TSQLTimeStamp& value, const TFormatSettings& settings) {
    return TFormatter(value, settings).Run(format.empty() ? "C" : format);
}

bool TryStrToSQLTimeStamp(std::string_view text, TSQLTimeStamp& value, const TFormatSettings& settings) {
    TTimeStampReader reader(text, settings);
    if (reader.Read(value) && reader.AtEnd()) return true;
    value = {};
    return false;
}

TSQLTimeStamp StrToSQLTimeStamp(std::string_view text) {
    TSQLTimeStamp value;
    if (TryStrToSQLTimeStamp(text, value)) return value;
    throw EConvertError("Could not parse SQL TimeStamp string");
}

bool TryStrToSQLTimeStampOffset(std::string_view text, TSQLTimeStampOffset& value, const TFormatSettings& settings) {
    value = {};
    TTimeStampReader reader(text, settings);
    if (reader.Read(value.Time) && reader.ReadOffset(value) && reader.AtEnd() && IsValidSQLTimeStampOffset(value))
        return true;
    value = {};
    return false;
}

TSQLTimeStampOffset StrToSQLTimeStampOffset(std::string_view text) {
    TSQLTimeStampOffset value;
    if (TryStrToSQLTimeStampOffset(text, value)) return value;
    throw EConvertError("Could not parse SQL TimeStamp Offset string");
}

TSQLTimeStamp VarToSQLTimeStamp(const TVariant& value) {
    if (const auto* time = value.Get<TSQLTimeStamp>()) return *time;
    if (!value.HasValue()) return {};
    // A number counts as TDateTime days. Text is not taken here and ends in the throw.
    if (value.Is<TDateTime>() || value.Is<double>()) return ToSQLTimeStamp({value.AsDouble()});
    throw EVariantError("Invalid variant type cast");
}

TSQLTimeStampOffset VarToSQLTimeStampOffset(const TVariant& value) {
    if (const auto* time = value.Get<TSQLTimeStampOffset>()) return *time;
    if (!value.HasValue()) return {};
    // Text without an offset gets offset 0, while a plain timestamp below gets that of local time.
    if (value.IsText()) return StrToSQLTimeStampOffset(value.AsText());
    return WithLocalOffset(VarToSQLTimeStamp(value));
}

}  // namespace lumaris
