/*
 * Reads JSON text step by step: TJSONParser cuts it into lexems, TJSONTextReader makes tags and
 * values of them. ReadTag looks just far enough ahead to tell what comes next, and the Read method
 * for that tag takes the value. One lexem can be put back, after which Next returns the same code
 * again and lexem_ is unchanged. For kinds written as an object with a "$" name ReadTag has
 * already taken the brace and the name, so their Read methods start at the colon.
 */
#include "web/JsonReader.h"

#include "base/Base64.h"
#include "base/Text.h"
#include "web/JsonText.h"

namespace lumaris {

namespace {

struct TExtendedKey {
    std::string_view Name;
    TQVJSONTag Tag;
};
// Compared without regard to case. A "$" name that isn't listed makes ReadTag report an ordinary
// object.
constexpr TExtendedKey ExtendedKeys[] = {
    {"$oid", jtObjectId},
    {"$numberLong", jtInt64},
    {"$date", jtDateTime},
    {"$regex", jtRegex},
    {"$timestamp", jtTimestamp},
    {"$binary", jtBinary},
    {"$undefined", jtUndefined},
    {"$code", jtJavaCode},
    {"$scope", jtJavaScopeCode},
    {"$minkey", jtMinKey},
    {"$maxkey", jtMaxKey},
    {"$ref", jtDBPointer},
    {"$numberDecimal", jtDecimal128},
};

TQVJSONTag TagOfSymbol(char c) {
    switch (c) {
        case '{': return jtObject;
        case '}': return jtObjectEnd;
        case '[': return jtArray;
        case ']': return jtArrayEnd;
        case ',': return jtComma;
        case ':': return jtColon;
        default: return jtNone;
    }
}

}  // namespace

int TJSONParser::ReadLexem() {
    // Punctuation and strings are most of all lexems: a short way for them.
    if (OmitBlank) {
        for (char c; (c = CharAt(Position())) == ' ' || c == '\t' || c == '\n' || c == '\r';) {
            if (c == ' ' || c == '\t') Skip(1);
            else Advance();
        }
    }
    size_t start = Position();
    if (CharAt(start) == '"') {
        // The lexem keeps its quotes, by which ReadTag recognizes a complete string. Without a
        // closing quote it extends to the end of the text.
        Skip(1);
        ToRightQuote('"');
        if (!AtEnd()) Skip(1);
        return Cut(start, Position(), lcString);
    }
    if (TagOfSymbol(CharAt(start)) == jtNone) return TParser::ReadLexem();
    Skip(1);
    return Cut(start, start + 1, lcSymbol);
}

// Stops on the quote, not behind it; ReadLexem takes the quote itself. Plain characters are
// skipped in one run, while line breaks go through Advance.
void TJSONParser::ToRightQuote(char quote) {
    while (!AtEnd()) {
        std::string_view rest = Text().substr(Position());
        size_t plain = 0;
        while (plain < rest.size() && rest[plain] != quote && rest[plain] != '\\' && rest[plain] != '\n' &&
               rest[plain] != '\r') {
            ++plain;
        }
        Skip(plain);
        // Nothing is left to look at, and rest[plain] would be out of range; the loop condition
        // then ends the scan.
        if (plain == rest.size()) continue;
        if (rest[plain] == quote) return;
        // The backslash goes here and the character after it in the next line, so an escaped quote
        // doesn't end the string.
        if (rest[plain] == '\\') Skip(1);
        if (!AtEnd()) Advance();
    }
}

int TJSONTextReader::Next() {
    // After a lexem was put back the parser isn't asked again; code_ and lexem_ still describe it.
    if (!back_) code_ = parser_.GetNextCode();
    back_ = false;
    return code_;
}

TQVJSONTag TJSONTextReader::ReadTag() {
    int code = Next();
    switch (code) {
        case lcSymbol: {
            TQVJSONTag tag = TagOfSymbol(lexem_[0]);
            if (tag != jtObject) return tag;
            // The first name decides between an object and an extended kind. For a known "$" name
            // it stays consumed.
            Next();
            std::string_view key = Unquote(lexem_);
            if (key.starts_with('$')) {
                for (auto& extended : ExtendedKeys) {
                    if (SameText(key, extended.Name)) return extended.Tag;
                }
            }
            // The lexem behind the brace, a name or the closing brace of an empty object, belongs
            // to the contents and is read again.
            Back();
            return jtObject;
        }
        case lcString:
            if (lexem_.size() < 2 || lexem_.front() != '"' || lexem_.back() != '"') return jtNone;
            Back();
            return jtString;
        case lcNumber:
        case scMinus:
        // The sign or the first digits go back, because ReadNumber collects the whole number from
        // its first lexem.
        case scPlus: Back(); return jtNumber;
        case lcIdent:
            // The tag says everything about null, so it stays consumed; the other words go back
            // for ReadBoolean or ReadString.
            if (SameText(lexem_, "null")) return jtNull;
            Back();
            // A bare word other than these three counts as a string.
            return SameText(lexem_, "true") || SameText(lexem_, "false") ? jtBoolean : jtString;
        default: return jtNone;
    }
}

// Expects the tag just read where an element or the end may stand. A closing brace there means
// that the brackets don't match.
bool TJSONTextReader::EndsArray(TQVJSONTag tag) const {
    if (tag == jtObjectEnd) throw JSONException("Invalid Array");
    return tag == jtArrayEnd;
}

// Takes the colon if it is next; otherwise the lexem stays for the next call.
bool TJSONTextReader::ReadNameSeparator() {
    if (Next() == lcSymbol && lexem_ == ":") return true;
    Back();
    return false;
}

std::string TJSONTextReader::ReadString() {
    // Gives "" at the end of the text. Any other lexem is accepted, quoted or not; ExpectString is
    // the strict form.
    if (Next() == lcEnd) return {};
    return Unescaped(Unquote(lexem_));
}

// "-5" and "1E+5" are several lexems in a row.
std::string TJSONTextReader::ReadNumber(TQVJSONTag& numberType) {
    if (Next() == lcEnd) throw JSONException("Invalid Number");
    // Blanks must show up as lexems here, or "1 2" would be joined to "12". The destructor
    // switches OmitBlank on again even when reading throws.
    struct TWithBlanks {
        TParser& Parser;
        explicit TWithBlanks(TParser& parser) : Parser(parser) { Parser.OmitBlank = false; }
        ~TWithBlanks() { Parser.OmitBlank = true; }
    } withBlanks(parser_);
    std::string text;
    while (code_ != lcEnd && code_ != lcBlank && lexem_ != "," && lexem_ != "]" && lexem_ != "}") {
        text += lexem_;
        Next();
    }
    // A comma, a bracket or the end still has to be seen by the next reader; a blank has done its
    // work and is dropped.
    if (code_ != lcBlank) Back();
    size_t digit = text.find_first_of("0123456789");
    // A point, or an e behind the first digit, makes it a double: "1E+5" does, "-5" gives jtInt32.
    bool isDouble = text.find('.') != text.npos || (digit != text.npos && text.find_first_of("eE", digit) != text.npos);
    numberType = isDouble ? jtDouble : jtInt32;
    return text;
}

void TJSONTextReader::Expect(int code, std::string_view text, const char* message) {
    if (Next() != code || !SameText(lexem_, text)) throw JSONException(message);
}

// Takes the colon as well, so the value is next.
void TJSONTextReader::ExpectKey(std::string_view key, const char* message) {
    if (Next() != lcString || !SameText(Unquote(lexem_), key) || !ReadNameSeparator()) throw JSONException(message);
}

std::string TJSONTextReader::ExpectString(const char* message) {
    if (Next() != lcString) throw JSONException(message);
    return Unescaped(Unquote(lexem_));
}

uint32_t TJSONTextReader::ExpectUInt32(const char* message) {
    uint64_t value = 0;
    // A minus is a lexem of its own, so negative numbers fail at the first test.
    if (Next() != lcNumber || !TryToUInt64(lexem_, value) || value > UINT32_MAX) throw JSONException(message);
    return uint32_t(value);
}

bool TJSONTextReader::ReadBoolean() {
    Next();
    if (!SameText(lexem_, "true") && !SameText(lexem_, "false")) throw JSONException("Invalid Boolean");
    // Only "true" and "false" get this far, and the length tells them apart.
    return lexem_.size() == 4;
}

// ReadTag never answers jtInt32 or jtDouble: plain numbers come as jtNumber and go through
// ReadNumber.
int32_t TJSONTextReader::ReadInt32() { throw JSONException("Invalid Integer"); }
double TJSONTextReader::ReadDouble() { throw JSONException("Invalid Double"); }

int64_t TJSONTextReader::ReadInt64() {
    constexpr auto message = "Invalid Int64";
    Expect(lcSymbol, ":", message);
    int64_t value;
    // The number must be in quotes, as in {"$numberLong":"5"}.
    if (!TryToInt64(ExpectString(message), value)) throw JSONException(message);
    Expect(lcSymbol, "}", message);
    return value;
}

TDateTime TJSONTextReader::ReadDateTime() {
    constexpr auto message = "Invalid DateTime";
    Expect(lcSymbol, ":", message);
    TDateTime value;
    if (!ParseJSONDate(ExpectString(message), value)) throw JSONException(message);
    Expect(lcSymbol, "}", message);
    return value;
}

TJSONOid TJSONTextReader::ReadObjectId() {
    constexpr auto message = "Invalid ObjectId";
    Expect(lcSymbol, ":", message);
    TJSONOid id = HexToObjectId(ExpectString(message));
    Expect(lcSymbol, "}", message);
    return id;
}

// Hands the text on as it is, without converting it to a TDecimal128.
std::string TJSONTextReader::ReadDecimal128() {
    constexpr auto message = "Invalid Decimal128";
    Expect(lcSymbol, ":", message);
    std::string text = ReadString();
    Expect(lcSymbol, "}", message);
    return text;
}

void TJSONTextReader::ReadUndefined() {
    constexpr auto message = "Invalid Undefined";
    Expect(lcSymbol, ":", message);
    Expect(lcIdent, "true", message);
    Expect(lcSymbol, "}", message);
}

void TJSONTextReader::ReadMinMaxKey() {
    constexpr auto message = "Invalid Key";
    Expect(lcSymbol, ":", message);
    Expect(lcNumber, "1", message);
    Expect(lcSymbol, "}", message);
}

void TJSONTextReader::ReadRegex(std::string& pattern, std::string& options) {
    constexpr auto message = "Invalid Regex";
    Expect(lcSymbol, ":", message);
    pattern = ReadString();
    Expect(lcSymbol, ",", message);
    // The order is fixed: the pattern first, then the options, which may be empty but not missing.
    ExpectKey("$options", message);
    options = ReadString();
    Expect(lcSymbol, "}", message);
}

void TJSONTextReader::ReadTimestamp(uint32_t& time, uint32_t& increment) {
    constexpr auto message = "Invalid TimeStamp";
    Expect(lcSymbol, ":", message);
    Expect(lcSymbol, "{", message);
    ExpectKey("t", message);
    time = ExpectUInt32(message);
    Expect(lcSymbol, ",", message);
    ExpectKey("i", message);
    increment = ExpectUInt32(message);
    Expect(lcSymbol, "}", message);
    // The first brace closes the inner object with t and i, this one the object around it.
    Expect(lcSymbol, "}", message);
}

TBytes TJSONTextReader::ReadBinary(int32_t& subtype) {
    constexpr auto message = "Invalid Binary";
    Expect(lcSymbol, ":", message);
    TBytes data = Base64Decode(ExpectString(message));
    Expect(lcSymbol, ",", message);
    ExpectKey("$type", message);
    int64_t value;
    // The subtype stands in quotes, and the comparison refuses what doesn't fit 32 signed bits.
    if (!TryToInt64(ExpectString(message), value) || value != int32_t(value)) throw JSONException(message);
    subtype = int32_t(value);
    Expect(lcSymbol, "}", message);
    return data;
}

void TJSONTextReader::ReadDBPointer(std::string& ref, TJSONOid& id) {
    constexpr auto message = "Invalid DBPointer";
    Expect(lcSymbol, ":", message);
    ref = ReadString();
    Expect(lcSymbol, ",", message);
    // ExpectKey would take the colon too, but ReadObjectId starts with it. ReadObjectId also takes
    // the brace that closes the whole pointer.
    if (Next() != lcString || !SameText(Unquote(lexem_), "$id")) throw JSONException(message);
    id = ReadObjectId();
}

std::string TJSONTextReader::ReadJavaCode(TQVJSONTag, bool& hasScope) {
    constexpr auto message = "Invalid JavaScript";
    Expect(lcSymbol, ":", message);
    std::string code = ReadString();
    // A comma announces the scope; a closing brace ends the value and is consumed with this call.
    TQVJSONTag tag = ReadTag();
    hasScope = tag == jtComma;
    if (hasScope) {
        ExpectKey("$scope", message);
        // Taken with Next and not with ReadTag, which would also look at the first name in the
        // scope. The members are left to be read by the caller, and ReadScopeEnd then takes the
        // outer brace.
        if (Next() != lcSymbol || lexem_ != "{") throw JSONException(message);
    } else if (tag != jtObjectEnd) {
        throw JSONException(message);
    }
    return code;
}

void TJSONTextReader::SkipValue() {
    // Strings are single lexems, so brackets inside them don't count. For [1,{"a":2}] the depth
    // goes 1, 2, 1, 0, and the method returns with the lexem behind the value unread.
    for (int depth = 0; Next() != lcEnd;) {
        const TQVJSONTag tag = code_ == lcSymbol ? TagOfSymbol(lexem_[0]) : jtNone;
        const bool isEnd = tag == jtObjectEnd || tag == jtArrayEnd;
        // A plain value has no end of its own: it lasts until the comma or bracket that follows,
        // which is put back.
        if (depth == 0 && (isEnd || tag == jtComma)) return Back();  // the object's own
        if (tag == jtObject || tag == jtArray) ++depth;
        if (isEnd && --depth == 0) return;
    }
}

void TJSONTextReader::ReadScopeEnd() { Expect(lcSymbol, "}", "Invalid JavaScript"); }

}  // namespace lumaris
