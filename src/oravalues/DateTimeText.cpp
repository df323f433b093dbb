// Date-time values as text under the format models of the server.
//
// A model is made of elements, of literals in double quotes and of separators. Which letters
// of a word are capitals follows the element as it is written: MONTH, Month, month. FM switches
// the padding with zeros and blanks off and on again.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <optional>

#include "base/Text.h"
#include "oravalues/OCIDateTime.h"

namespace lumaris {

namespace {

// clang-format off
enum class TElement {
    AD, ADDots, AM, AMDots, CC, DDD, DD, DY, DAY, D, FM, FX, FF, HH24, HH12, IYear, IW, WW, W, J, MI, MM, MONTH, MON,
    Q, RM, RRRR, RR, SYYYY, SSSSS, SS, TZH, TZM, TZR, TZD, X, YCommaYYY, YYYY, YYY, YY, Y
};
using enum TElement;

struct TSpelling {
    std::string_view Text;
    TElement Element;
};
// The first one that fits counts: longer ones come before their beginnings.
constexpr TSpelling Spellings[] = {
    {"A.D.", ADDots}, {"B.C.", ADDots}, {"A.M.", AMDots}, {"P.M.", AMDots}, {"AD", AD}, {"BC", AD}, {"AM", AM},
    {"PM", AM}, {"CC", CC}, {"DDD", DDD}, {"DD", DD}, {"DY", DY}, {"DAY", DAY}, {"D", D}, {"FM", FM}, {"FX", FX},
    {"FF", FF}, {"HH24", HH24}, {"HH12", HH12}, {"HH", HH12}, {"IYYY", IYear}, {"IYY", IYear}, {"IY", IYear},
    {"IW", IW}, {"I", IYear}, {"J", J}, {"MI", MI}, {"MM", MM}, {"MONTH", MONTH}, {"MON", MON}, {"Q", Q}, {"RM", RM},
    {"RRRR", RRRR}, {"RR", RR}, {"SYYYY", SYYYY}, {"SSSSS", SSSSS}, {"SS", SS}, {"TZH", TZH}, {"TZM", TZM},
    {"TZR", TZR}, {"TZD", TZD}, {"WW", WW}, {"W", W}, {"X", X}, {"Y,YYY", YCommaYYY}, {"YYYY", YYYY}, {"YYY", YYY},
    {"YY", YY}, {"Y", Y},
};
// clang-format on

constexpr std::string_view Months[] = {"JANUARY", "FEBRUARY", "MARCH",     "APRIL",   "MAY",      "JUNE",
                                       "JULY",    "AUGUST",   "SEPTEMBER", "OCTOBER", "NOVEMBER", "DECEMBER"};
constexpr std::string_view Days[] = {"SUNDAY", "MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY", "SATURDAY"};
constexpr std::string_view Romans[] = {"I", "II", "III", "IV", "V", "VI", "VII", "VIII", "IX", "X", "XI", "XII"};

constexpr auto BadFormat = "ORA-01821 date format not recognized";
constexpr auto NoDigit = "ORA-01858 a non-numeric character was found where a numeric was expected";
constexpr auto BadMonth = "ORA-01843 not a valid month";
constexpr auto BadDay = "ORA-01846 not a valid day of the week";
constexpr auto BadYear = "ORA-01841 (full) year must be between -4713 and +9999, and not be 0";
constexpr auto SignedEra = "ORA-01819 signed year precludes use of BC/AD";
constexpr auto HourWithMeridian = "ORA-01818 'HH24' precludes use of meridian indicator";

[[noreturn]] void Fail(const char* message) { throw EConvertError(message); }

bool IsSeparator(char c) { return std::string_view(" -+/,.;:'").find(c) != std::string_view::npos; }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsLower(char c) { return c >= 'a' && c <= 'z'; }

// Day 1 is a Monday. The calendar repeats after 400 years, so that early years have days too.
int DayOfWeek(int year, int month, int day) { return DayNumber((year + 8000) % 400 + 400, month, day) % 7; }
int DayOfYear(int year, int month, int day) {
    year = (year + 8000) % 400 + 400;
    return DayNumber(year, month, day) - DayNumber(year, 1, 1) + 1;
}
int DaysIn(int year, int month) { return DaysInMonth((year + 8000) % 400 + 400, month); }

// Goes through a model: each element, literal or separator goes to the handler.
template <class T>
void ReadModel(std::string_view format, T& handler) {
    std::string upper = AsciiUpper(format);
    for (size_t i = 0; i < format.size();) {
        if (format[i] == '"') {
            size_t end = std::min(format.find('"', i + 1), format.size());
            handler.Literal(format.substr(i + 1, end - i - 1));
            i = end + 1;
            continue;
        }
        std::string_view rest = std::string_view(upper).substr(i);
        auto found = std::ranges::find_if(Spellings, [&](auto& spelling) { return rest.starts_with(spelling.Text); });
        if (found != std::end(Spellings)) {
            size_t length = found->Text.size();
            // FF may name its digits.
            if (found->Element == FF && rest.size() > 2 && rest[2] >= '1' && rest[2] <= '9') ++length;
            handler.Element(found->Element, format.substr(i, length),
                            rest.size() > length && IsSeparator(rest[length]));
            i += length;
        } else if (IsSeparator(format[i])) {
            handler.Separator(format[i++]);
        } else {
            Fail(BadFormat);
        }
    }
}

class TFormatter {
public:
    TFormatter(const TDateTimeFields& fields, int zone, int precision)
        : f_(fields), zone_(zone), precision_(precision) {}
    std::string Result;

    void Literal(std::string_view text) { Result += text; }
    void Separator(char c) { Result += c; }
    void Element(TElement element, std::string_view written, bool) {
        int year = std::abs(f_.Year), day = DayOfYear(f_.Year, f_.Month, f_.Day);
        switch (element) {
            case AD: return Marker(f_.Year < 0 ? "BC" : "AD", written);
            case ADDots: return Marker(f_.Year < 0 ? "B.C." : "A.D.", written);
            case AM: return Marker(f_.Hour < 12 ? "AM" : "PM", written);
            case AMDots: return Marker(f_.Hour < 12 ? "A.M." : "P.M.", written);
            case CC: return Number((year - 1) / 100 + 1, 2);
            case DDD: return Number(day, 3);
            case DD: return Number(f_.Day, 2);
            case DY: return Word(Days[DayOfWeek(f_.Year, f_.Month, f_.Day)].substr(0, 3), written, 0);
            case DAY: return Word(Days[DayOfWeek(f_.Year, f_.Month, f_.Day)], written, 9);
            case D: return Number(DayOfWeek(f_.Year, f_.Month, f_.Day) + 1, 1);
            case FM: fill_ = !fill_; return;
            case FX:
            case TZD: return;
            case FF: {
                std::string digits = Format("%.9d", f_.Nanoseconds);
                Result += digits.substr(0, size_t(written.size() > 2 ? written[2] - '0' : precision_));
                return;
            }
            case HH24: return Number(f_.Hour, 2);
            case HH12: return Number((f_.Hour + 11) % 12 + 1, 2);
            case IYear: return LastDigits(year, written.size());
            case IW: return Number(IsoWeek(day), 2);
            case WW: return Number((day - 1) / 7 + 1, 2);
            case W: return Number((f_.Day - 1) / 7 + 1, 1);
            case J: {
                int shift = f_.Year < 1 ? 8000 : 0;  // 2921940 days
                return Number(DayNumber(f_.Year + shift, f_.Month, f_.Day) - (shift ? 2921940 : 0) + 1721425, 7);
            }
            case MI: return Number(f_.Minute, 2);
            case MM: return Number(f_.Month, 2);
            case MONTH: return Word(Months[f_.Month - 1], written, 9);
            case MON: return Word(Months[f_.Month - 1].substr(0, 3), written, 0);
            case Q: return Number((f_.Month - 1) / 3 + 1, 1);
            case RM: return Word(Romans[f_.Month - 1], written, 0);
            case RRRR:
            case YYYY: return Number(year, 4);
            case SYYYY: Result += f_.Year < 0 ? '-' : ' '; return Number(year, 4);
            case SSSSS: return Number(f_.Hour * 3600 + f_.Minute * 60 + f_.Second, 5);
            case SS: return Number(f_.Second, 2);
            case TZH: Result += zone_ < 0 ? '-' : '+'; return Number(std::abs(zone_) / 60, 2);
            case TZM: return Number(std::abs(zone_) % 60, 2);
            case TZR:
                Result += Format("%s%.2d:%.2d", zone_ < 0 ? "-" : "+", std::abs(zone_) / 60, std::abs(zone_) % 60);
                return;
            case X: Result += '.'; return;
            case YCommaYYY: Result += Format("%d,%.3d", year / 1000, year % 1000); return;
            case YYY:
            case YY:
            case Y: return LastDigits(year, written.size());
            case RR: return LastDigits(year, 2);
        }
    }

private:
    void Number(int value, int width) {
        std::string digits = std::to_string(value);
        if (fill_ && int(digits.size()) < width) Result.append(size_t(width) - digits.size(), '0');
        Result += digits;
    }
    void LastDigits(int value, size_t count) {
        int limit = 1;
        for (size_t i = 0; i < count; ++i) limit *= 10;
        Number(value % limit, int(count));
    }
    void Marker(std::string_view word, std::string_view written) {
        Result += IsLower(written[0]) ? AsciiLower(word) : std::string(word);
    }
    void Word(std::string_view word, std::string_view written, size_t width) {
        bool lower = IsLower(written[0]) || IsLower(written[1]);
        std::string text = lower ? AsciiLower(word) : std::string(word);
        if (!IsLower(written[0])) text[0] = word[0];
        if (fill_ && text.size() < width) text.resize(width, ' ');
        Result += text;
    }
    // Weeks begin on Monday; the first one has the year's first Thursday.
    int IsoWeek(int dayOfYear) const {
        int weekday = (DayOfWeek(f_.Year, f_.Month, f_.Day) + 6) % 7;  // Monday is 0
        int thursday = dayOfYear - weekday + 3;
        if (thursday < 1) return (thursday + DayOfYear(f_.Year - 1, 12, 31) - 1) / 7 + 1;
        return thursday > DayOfYear(f_.Year, 12, 31) ? 1 : (thursday - 1) / 7 + 1;
    }

    const TDateTimeFields& f_;
    int zone_;  // minutes
    int precision_;
    bool fill_ = true;
};

class TTextReader {
public:
    TTextReader(std::string_view text, bool hasZone) : text_(AsciiUpper(text)), hasZone_(hasZone) {
        std::time_t now = std::time(nullptr);
        std::tm local{};
        localtime_r(&now, &local);
        currentYear_ = local.tm_year + 1900;
        currentMonth_ = local.tm_mon + 1;
    }

    void Literal(std::string_view text) {
        for (char c : text) {
            if (position_ == text_.size()) return;
            if (text_[position_++] != AsciiUpper(c)) Fail("ORA-01861 literal does not match format string");
        }
    }
    void Separator(char) {
        for (; position_ < text_.size() && IsSeparator(text_[position_]); ++position_) minus_ = text_[position_] == '-';
    }
    void Element(TElement element, std::string_view written, bool separated) {
        switch (element) {
            case AD:
            case ADDots:
                if (signedYear_) Fail(SignedEra);
                beforeChrist_ = Marker(written.size(), 'B', 'A', "CD", "ORA-01856 BC/B.C. or AD/A.D. required");
                return;
            case AM:
            case AMDots:
                if (hour24_) Fail(HourWithMeridian);
                afternoon_ = Marker(written.size(), 'P', 'A', "MM", "ORA-01855 AM/A.M. or PM/P.M. required");
                return;
            case CC:
            case FM:
            case FX: return;
            case DDD:
                dayOfYear_ = Number(3, 1, 366, "ORA-01848 day of year must be between 1 and 365 (366 for leap year)");
                return;
            case DD: day_ = Number(2, 1, 31, "ORA-01847 day of month must be between 1 and last day of month"); return;
            case DY: dayOfWeek_ = Name(Days, 3, separated, BadDay); return;
            case DAY: dayOfWeek_ = Name(Days, 9, separated, BadDay); return;
            case D: dayOfWeek_ = Number(1, 1, 7, BadDay) - 1; return;
            case FF: return Fraction(written.size() > 2 ? written[2] - '0' : 9);
            case HH24:
                if (afternoon_) Fail(HourWithMeridian);
                hour24_ = Number(2, 0, 23, "ORA-01850 hour must be between 0 and 23");
                return;
            case HH12: hour12_ = Number(2, 1, 12, "ORA-01849 hour must be between 1 and 12"); return;
            case MI: minute_ = Number(2, 0, 59, "ORA-01851 minutes must be between 0 and 59"); return;
            case SS: second_ = Number(2, 0, 59, "ORA-01852 seconds must be between 0 and 59"); return;
            case MM: month_ = Number(2, 1, 12, BadMonth); return;
            case MONTH: month_ = Name(Months, 9, separated, BadMonth) + 1; return;
            case MON: month_ = Name(Months, 3, separated, BadMonth) + 1; return;
            case RM: month_ = Name(Romans, 4, separated, BadMonth) + 1; return;
            case RRRR:
            case RR: year_ = Near(Number(4)); return;
            case SYYYY: {
                if (beforeChrist_) Fail(SignedEra);
                signedYear_ = true;
                if (position_ < text_.size() && IsSeparator(text_[position_])) minus_ = text_[position_++] == '-';
                int year = Number(4);
                year_ = minus_ ? -year : year;
                if (*year_ < -4713) Fail(BadYear);
                return;
            }
            case YYYY: year_ = Number(4); return;
            case YYY: year_ = Number(3) + currentYear_ / 1000 * 1000; return;
            case YY: {
                int year = Number(4);
                year_ = year < 100 ? year + currentYear_ / 100 * 100 : year;
                return;
            }
            case Y: year_ = Number(1) + currentYear_ / 10 * 10; return;
            case TZH:
            case TZR: return Zone(element == TZR);
            case TZM:
                RequireZone();
                Sign();
                if (!zoneHour_ && AtBlank()) return;
                zoneMinute_ = ZoneMinute();
                return;
            case TZD: return RequireZone();
            case X: {
                size_t point = position_;
                while (point < text_.size() && IsSeparator(text_[point]) && text_[point] != '.') ++point;
                hasFraction_ = point < text_.size() && text_[point] == '.';
                return Separator('.');
            }
            default: Fail(BadFormat);  // only written, never read
        }
    }

    TDateTimeFields Fields() const {
        TDateTimeFields fields;
        fields.Year = year_.value_or(currentYear_);
        if (beforeChrist_ && *beforeChrist_) fields.Year = -fields.Year;
        if (fields.Year == 0 || fields.Year > 9999) Fail(BadYear);
        fields.Month = month_.value_or(dayOfYear_ ? 0 : currentMonth_);
        fields.Day = day_.value_or(dayOfYear_ ? 0 : 1);
        if (dayOfYear_) ApplyDayOfYear(fields);
        if (fields.Day > DaysIn(fields.Year, fields.Month)) Fail("ORA-01839 date not valid for month specified");
        if (dayOfWeek_ && *dayOfWeek_ != DayOfWeek(fields.Year, fields.Month, fields.Day))
            Fail("ORA-01835 day of week conflicts with Julian date");
        fields.Hour = hour24_.value_or(hour12_.value_or(0));
        if (!hour24_ || afternoon_) fields.Hour = fields.Hour % 12 + (afternoon_ && *afternoon_ ? 12 : 0);
        fields.Minute = minute_;
        fields.Second = second_;
        fields.Nanoseconds = nanoseconds_;
        return fields;
    }
    // "" when the text names none.
    std::string ZoneText() const {
        return zoneHour_ ? Format("%s%d:%d", zoneBehind_ ? "-" : "+", *zoneHour_, zoneMinute_) : "";
    }

private:
    int Number(int digits, int least = 0, int most = 0, const char* message = nullptr) {
        if (position_ == text_.size() || !IsDigit(text_[position_])) Fail(NoDigit);
        int value = 0;
        for (; digits > 0 && position_ < text_.size() && IsDigit(text_[position_]); --digits)
            value = value * 10 + text_[position_++] - '0';
        if (message && (value < least || value > most)) Fail(message);
        return value;
    }

    // Two letters, perhaps with a point behind each: whether the first is `yes`, not `no`. The
    // second letter is seconds[0] behind `yes`, else seconds[1].
    bool Marker(size_t length, char yes, char no, std::string_view seconds, const char* message) {
        if (text_.size() - position_ < length) Fail("ORA-01840 input value not long enough for date format");
        std::string_view word = std::string_view(text_).substr(position_, length);
        size_t second = length / 2;
        bool isYes = word[0] == yes && word[second] == seconds[0], isNo = word[0] == no && word[second] == seconds[1];
        if ((!isYes && !isNo) || (length == 4 && (word[1] != '.' || word[3] != '.'))) Fail(message);
        position_ += length;
        return isYes;
    }

    template <size_t N>
    int Name(const std::string_view (&names)[N], size_t length, bool separated, const char* message) {
        size_t least = length == 3 ? 3 : 1;
        if (text_.size() - position_ < least) Fail("ORA-01840 input value not long enough for date format");
        size_t end = position_;
        while (end < text_.size() && end - position_ < length && !(separated && IsSeparator(text_[end]))) ++end;
        std::string_view word = TrimRight(std::string_view(text_).substr(position_, end - position_));
        for (size_t i = 0; i < N; ++i) {
            if (word != (length == 3 ? names[i].substr(0, 3) : names[i])) continue;
            position_ = end;
            return int(i);
        }
        Fail(message);
    }

    void Fraction(int digits) {
        if (!hasFraction_) return;
        size_t start = position_;
        Number(digits);
        nanoseconds_ = 0;
        for (size_t i = 0; i < 9; ++i)
            nanoseconds_ = nanoseconds_ * 10 + (start + i < position_ ? uint32_t(text_[start + i] - '0') : 0);
    }

    // Years of two digits lie between 50 years back and 49 ahead.
    int Near(int year) const {
        if (year >= 100) return year;
        int century = currentYear_ / 100, now = currentYear_ % 100;
        if (year < 50 && now >= 50) ++century;
        if (year >= 50 && now < 50) --century;
        return century * 100 + year;
    }

    void RequireZone() const {
        if (!hasZone_) Fail(BadFormat);
    }
    bool AtBlank() const { return position_ == text_.size() || text_[position_] == ' '; }
    bool Sign() {
        if (position_ == text_.size() || (text_[position_] != '-' && text_[position_] != '+')) return minus_;
        return text_[position_++] == '-';
    }
    void Zone(bool withMinute) {
        RequireZone();
        bool behind = Sign();
        if (AtBlank()) return;
        zoneHour_ = Number(2, 0, behind ? 12 : 14, "ORA-01874 time zone hour must be between -12 and 13");
        zoneBehind_ = behind;
        if (!withMinute) return;
        if (position_ == text_.size() || text_[position_++] != ':') Fail(BadFormat);
        Sign();
        zoneMinute_ = AtBlank() ? 0 : ZoneMinute();
    }
    int ZoneMinute() { return Number(2, 0, 59, "ORA-01875 time zone minute must be between -59 and 59"); }

    void ApplyDayOfYear(TDateTimeFields& fields) const {
        if (*dayOfYear_ > DayOfYear(fields.Year, 12, 31))
            Fail("ORA-01848 day of year must be between 1 and 365 (366 for leap year)");
        int month = 1, day = *dayOfYear_;
        for (; day > DaysIn(fields.Year, month); ++month) day -= DaysIn(fields.Year, month);
        if (month_ && *month_ != month) Fail("ORA-01833 month conflicts with Julian date");
        if (day_ && *day_ != day) Fail("ORA-01834 day of month conflicts with Julian date");
        fields.Month = month;
        fields.Day = day;
    }

    std::string text_;
    size_t position_ = 0;
    bool hasZone_;
    int currentYear_, currentMonth_;

    std::optional<int> year_, month_, day_, dayOfYear_, dayOfWeek_, hour24_, hour12_, zoneHour_;
    std::optional<bool> beforeChrist_, afternoon_;
    int minute_ = 0, second_ = 0, zoneMinute_ = 0;
    uint32_t nanoseconds_ = 0;
    bool signedYear_ = false;
    bool zoneBehind_ = false;
    bool minus_ = false;       // the last separator was one
    bool hasFraction_ = true;  // X found a decimal point, or wasn't there
};

}  // namespace

std::string TOCIDateTime::ToText(std::string_view format) const {
    TDateTimeFields fields = GetDateTime();
    if (fields.Month < 1 || fields.Month > 12 || fields.Day < 1 || fields.Day > DaysIn(fields.Year, fields.Month))
        Fail("Invalid argument to date encode");
    if (fields.Hour > 23 || fields.Minute > 59 || fields.Second > 59) Fail("Invalid argument to time encode");
    int hour, minute;
    GetZoneOffsetOrLocal(hour, minute);
    TFormatter formatter(fields, hour * 60 + minute, std::clamp<int>(Precision, 0, 9));
    ReadModel(format, formatter);
    return std::move(formatter.Result);
}

void TOCIDateTime::FromText(std::string_view text, std::string_view format) {
    TTextReader reader(text, type_ == dtTimeStampTZ);
    ReadModel(format, reader);
    TDateTimeFields fields = reader.Fields();
    Construct(fields.Year, fields.Month, fields.Day, fields.Hour, fields.Minute, fields.Second, fields.Nanoseconds,
              reader.ZoneText());
}

}  // namespace lumaris
