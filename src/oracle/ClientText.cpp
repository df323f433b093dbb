/*
 * Looks up Oracle character sets for code pages, and rewrites display formats for dates and times
 * as Oracle format models. The format functions walk through the text once with a single index,
 * which the helpers move past whatever they have used up. The combined formats are put together
 * from the date and the time function. Nothing is kept between calls; results depend on the
 * arguments alone.
 */
#include "oracle/ClientText.h"

#include <algorithm>

#include "base/Text.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

namespace {

// One row of the table below: {1252, 178} makes code page 1252 character set 178. No row has
// character set 0, so 0 is free to mean "not found".
struct TCodePage {
    int CodePage;
    uint16_t Charset;
};
// clang-format off
constexpr TCodePage CodePages[] = {
    {37, 5}, {437, 4}, {500, 6}, {850, 10}, {852, 150}, {855, 155}, {857, 156}, {858, 28}, {860, 160}, {861,
    161}, {862, 154}, {863, 390}, {865, 190}, {866, 152}, {869, 385}, {870, 184}, {874, 41}, {921, 176}, {923,
    172}, {932, 832}, {936, 852}, {949, 846}, {950, 867}, {1026, 93}, {1140, 7}, {1141, 189}, {1142, 198},
    {1143, 199}, {1144, 200}, {1145, 98}, {1146, 9}, {1147, 208}, {1148, 27}, {1200, 1000}, {1201, 2000}, {1250,
    170}, {1251, 171}, {1252, 178}, {1253, 174}, {1254, 177}, {1255, 175}, {1256, 560}, {1257, 179}, {1258, 45},
    {10000, 351}, {20106, 11}, {20107, 15}, {20108, 204}, {20127, 1}, {20273, 180}, {20277, 182}, {20278, 183},
    {20280, 181}, {20284, 95}, {20285, 8}, {20297, 186}, {20420, 70}, {20423, 327}, {20424, 92}, {20866, 196},
    {20871, 94}, {20924, 101}, {21866, 51}, {28591, 31}, {28592, 32}, {28593, 33}, {28594, 34}, {28595, 35},
    {28596, 36}, {28597, 37}, {28599, 39}, {28603, 47}, {28605, 46}, {38598, 38}, {51932, 829}, {51949, 840},
    {54936, 854}};
// clang-format on

// One kind of field: so many of its letters in a row give so many models.
std::string Repeat(std::string_view format, size_t& at, std::string_view letters) {
    // The letters must be given in lower case, because only the format's characters are lowered.
    // For "MMM yy" at 0 the result is "MMM", and the index ends at 3.
    const size_t start = at;
    while (at < format.size() && letters.find(AsciiLower(format[at])) != letters.npos) ++at;
    return std::string(format.substr(start, at - start));
}

// Copies a quoted literal, or one character that means nothing.
void CopyOther(std::string& result, std::string_view format, size_t& at) {
    // Letters without a rule of their own pass through here in upper case, one by one: this is how
    // "yyyy" becomes "YYYY".
    const char quote = format[at];
    if (quote != '\'' && quote != '"') {
        result += AsciiUpper(format[at++]);
        return;
    }
    // Both kinds of quotes become double ones, which format models want. Without a closing quote
    // the literal runs to the end of the format: 'de gives "de".
    size_t end = std::min(format.find(quote, at + 1), format.size());
    result.append("\"").append(format.substr(at + 1, end - at - 1)).append("\"");
    at = std::min(end + 1, format.size());
}

// Without leading zeros when the field has one letter.
std::string Model(const std::string& field, const std::string& model) {
    // "fm" is a switch: the first one turns padding off, the second turns it on again. Without the
    // second, the fields behind would lose their zeros too.
    return field.size() == 1 ? "fm" + model + "fm" : model;
}

}  // namespace

uint16_t GetUTF8CharsetId(uint16_t clientVersion) {
    // Versions are numbers like 9200 for 9.2. Below 7000 there is no answer but 0.
    if (clientVersion < 7000) return 0;
    return clientVersion >= 9000 ? CharsetUtf8 : clientVersion >= 8000 ? CharsetSurrogateUtf8 : CharsetOldUtf8;
}

uint16_t CodePageToCharsetId(int codePage, uint16_t clientVersion) {
    // The code page of UTF-8 isn't in the table, because its character set depends on the client's
    // version.
    constexpr int utf8 = 65001;
    if (codePage == utf8) return GetUTF8CharsetId(clientVersion);
    auto found = std::ranges::find(CodePages, codePage, &TCodePage::CodePage);
    return found == std::end(CodePages) ? 0 : found->Charset;
}

// With "." as separator, "d/m/yyyy" gives "fmDDfm.fmMMfm.YYYY".
std::string DateFormatToOracle(const TFormatSettings& settings) {
    std::string_view format = settings.ShortDateFormat;
    std::string result;
    for (size_t i = 0; i < format.size();) {
        constexpr const char* days[] = {"DD", "DD", "DY", "fmDAYfm"};
        constexpr const char* months[] = {"MM", "MM", "MON", "MONTH"};
        const char letter = AsciiLower(format[i]);
        if (letter == 'd' || letter == 'm') {
            std::string field = Repeat(format, i, std::string_view(&letter, 1));
            // Runs of one to three letters take entries 0 to 2, longer ones take the last: "dddd"
            // gives the day's name, with "fm" against the blanks that would fill it up.
            const size_t last = field.size() < 4 ? field.size() - 1 : 3;
            result += Model(field, letter == 'd' ? days[last] : months[last]);
        } else if (letter == 'g' || letter == '/') {
            result += letter == 'g' ? 'E' : settings.DateSeparator;
            ++i;
        } else {
            CopyOther(result, format, i);
        }
    }
    return result;
}

std::string TimeFormatToOracle(const TFormatSettings& settings, bool withFraction) {
    std::string_view format = settings.LongTimeFormat;
    const std::string upper = AsciiUpper(format);
    // A format with "z" says itself where the fraction goes. Otherwise, if it is wanted, it
    // follows the seconds: "hh:nn:ss" becomes "HH24:MI:SS.FF" with ":" and "." as separators.
    const bool hasOwnFraction = upper.find('Z') != upper.npos;
    const std::string fraction = withFraction && !hasOwnFraction ? settings.DecimalSeparator + std::string("FF") : "";
    std::string result;
    for (size_t i = 0; i < format.size();) {
        const std::string_view rest = std::string_view(upper).substr(i);
        const std::string_view noon = rest.starts_with("AM/PM") ? "AM/PM" : rest.starts_with("AMPM") ? "AMPM" : "A/P";
        const char letter = AsciiLower(format[i]);
        // Has to come before the single letters, or the "m" of "ampm" would be taken for minutes.
        // Each spelling gives "AM", which stands for either half of the day.
        if (rest.starts_with(noon)) {
            result += "AM";
            i += noon.size();
        } else if (letter == 'h') {
            std::string field = Repeat(format, i, "h");
            // The hour is written before its half-day mark is reached, so the rest of the format
            // is searched for one: "h:nn ampm" gives "fmHH12fm:MI AM".
            std::string_view behind = std::string_view(upper).substr(i);
            const bool isHalfDay = behind.find("A/P") != behind.npos || behind.find("AMPM") != behind.npos ||
                                   behind.find("AM/PM") != behind.npos || format.find('t', i) != format.npos;
            result += Model(field, isHalfDay ? "HH12" : "HH24");
        } else if (letter == 'm' || letter == 'n') {
            // In times "m" means minutes as "n" does, while in dates it is the month.
            result += Model(Repeat(format, i, "mn"), "MI");
        } else if (letter == 's') {
            result += Model(Repeat(format, i, "s"), "SS") + fraction;
        } else if (letter == 't' || letter == 'z') {
            // A run counts once, however long: "zzz" gives a single "FF".
            Repeat(format, i, std::string_view(&letter, 1));
            result += letter == 't' ? "AM" : "FF";
        } else if (letter == ':') {
            result += settings.TimeSeparator;
            ++i;
        } else {
            CopyOther(result, format, i);
        }
    }
    return result;
}

std::string DateTimeFormatToOracle(const TFormatSettings& settings, bool withFraction) {
    return DateFormatToOracle(settings) + " " + TimeFormatToOracle(settings, withFraction);
}

// The colon in the offset is fixed, whatever TimeSeparator is.
std::string TimeStampTZFormatToOracle(const TFormatSettings& settings) {
    return DateTimeFormatToOracle(settings, true) + " TZH:TZM";
}

}  // namespace lumaris
