#include "web/JsonReader.h"

#include <algorithm>

#include "base/Base64.h"
#include "base/Text.h"
#include "web/JsonBinary.h"
#include "web/JsonText.h"

namespace lumaris {

namespace {

constexpr int MaxDepth = 512;

struct TExtendedKey {
    std::string_view Name;
    TQVJSONTag Tag;
};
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
        for (char c; (c = CharAt(Position())) == ' ' || c == '\n' || c == '\r';) {
            if (c == ' ') Skip(1);
            else Advance();
        }
    }
    size_t start = Position();
    if (CharAt(start) == '"') {
        Skip(1);
        ToRightQuote('"');
        if (!AtEnd()) Skip(1);
        return Cut(start, Position(), lcString);
    }
    if (TagOfSymbol(CharAt(start)) == jtNone) return TParser::ReadLexem();
    Skip(1);
    return Cut(start, start + 1, lcSymbol);
}

void TJSONParser::ToRightQuote(char quote) {
    while (!AtEnd()) {
        std::string_view rest = Text().substr(Position());
        size_t plain = 0;
        while (plain < rest.size() && rest[plain] != quote && rest[plain] != '\\' && rest[plain] != '\n' &&
               rest[plain] != '\r') {
            ++plain;
        }
        Skip(plain);
        if (plain == rest.size()) continue;
        if (rest[plain] == quote) return;
        if (rest[plain] == '\\') Skip(1);
        if (!AtEnd()) Advance();
    }
}

int TJSONTextReader::Next() {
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
            Next();
            std::string_view key = Unquote(lexem_);
            if (key.starts_with('$')) {
                for (auto& extended : ExtendedKeys) {
                    if (SameText(key, extended.Name)) return extended.Tag;
                }
            }
            Back();
            return jtObject;
        }
        case lcString:
            if (lexem_.size() < 2 || lexem_.front() != '"' || lexem_.back() != '"') return jtNone;
            Back();
            return jtString;
        case lcNumber:
        case scMinus:
        case scPlus: Back(); return jtNumber;
        case lcIdent:
            if (SameText(lexem_, "null")) return jtNull;
            Back();
            return SameText(lexem_, "true") || SameText(lexem_, "false") ? jtBoolean : jtString;
        default: return jtNone;
    }
}

bool TJSONTextReader::EndsArray(TQVJSONTag tag) const {
    if (tag == jtObjectEnd) throw JSONException("Invalid Array");
    return tag == jtArrayEnd;
}

bool TJSONTextReader::ReadNameSeparator() {
    if (Next() == lcSymbol && lexem_ == ":") return true;
    Back();
    return false;
}

std::string TJSONTextReader::ReadString() {
    if (Next() == lcEnd) return {};
    return Unescaped(Unquote(lexem_));
}

// "-5" and "1E+5" are several lexems in a row.
std::string TJSONTextReader::ReadNumber(TQVJSONTag& numberType) {
    if (Next() == lcEnd) throw JSONException("Invalid Number");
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
    if (code_ != lcBlank) Back();
    size_t digit = text.find_first_of("0123456789");
    bool isDouble = text.find('.') != text.npos || (digit != text.npos && text.find_first_of("eE", digit) != text.npos);
    numberType = isDouble ? jtDouble : jtInt32;
    return text;
}

void TJSONTextReader::Expect(int code, std::string_view text, const char* message) {
    if (Next() != code || !SameText(lexem_, text)) throw JSONException(message);
}

void TJSONTextReader::ExpectKey(std::string_view key, const char* message) {
    if (Next() != lcString || !SameText(Unquote(lexem_), key) || !ReadNameSeparator()) throw JSONException(message);
}

std::string TJSONTextReader::ExpectString(const char* message) {
    if (Next() != lcString) throw JSONException(message);
    return Unescaped(Unquote(lexem_));
}

uint32_t TJSONTextReader::ExpectUInt32(const char* message) {
    uint64_t value = 0;
    if (Next() != lcNumber || !TryToUInt64(lexem_, value) || value > UINT32_MAX) throw JSONException(message);
    return uint32_t(value);
}

bool TJSONTextReader::ReadBoolean() {
    Next();
    if (!SameText(lexem_, "true") && !SameText(lexem_, "false")) throw JSONException("Invalid Boolean");
    return lexem_.size() == 4;
}

int32_t TJSONTextReader::ReadInt32() { throw JSONException("Invalid Integer"); }
double TJSONTextReader::ReadDouble() { throw JSONException("Invalid Double"); }

int64_t TJSONTextReader::ReadInt64() {
    constexpr auto message = "Invalid Int64";
    Expect(lcSymbol, ":", message);
    int64_t value;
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
    Expect(lcSymbol, "}", message);
}

TBytes TJSONTextReader::ReadBinary(int32_t& subtype) {
    constexpr auto message = "Invalid Binary";
    Expect(lcSymbol, ":", message);
    TBytes data = Base64Decode(ExpectString(message));
    Expect(lcSymbol, ",", message);
    ExpectKey("$type", message);
    int64_t value;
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
    if (Next() != lcString || !SameText(Unquote(lexem_), "$id")) throw JSONException(message);
    id = ReadObjectId();
}

std::string TJSONTextReader::ReadJavaCode(TQVJSONTag, bool& hasScope) {
    constexpr auto message = "Invalid JavaScript";
    Expect(lcSymbol, ":", message);
    std::string code = ReadString();
    TQVJSONTag tag = ReadTag();
    hasScope = tag == jtComma;
    if (hasScope) {
        ExpectKey("$scope", message);
        if (Next() != lcSymbol || lexem_ != "{") throw JSONException(message);
    } else if (tag != jtObjectEnd) {
        throw JSONException(message);
    }
    return code;
}

void TJSONTextReader::SkipValue() {
    for (int depth = 0; Next() != lcEnd;) {
        const TQVJSONTag tag = code_ == lcSymbol ? TagOfSymbol(lexem_[0]) : jtNone;
        const bool isEnd = tag == jtObjectEnd || tag == jtArrayEnd;
        if (depth == 0 && (isEnd || tag == jtComma)) return Back();  // the object's own
        if (tag == jtObject || tag == jtArray) ++depth;
        if (isEnd && --depth == 0) return;
    }
}

void TJSONTextReader::ReadScopeEnd() { Expect(lcSymbol, "}", "Invalid JavaScript"); }

TQVJSONTag TJSONBinaryReader::ReadTag() {
    if (!started_) {
        started_ = true;
        return jtObject;
    }
    uint8_t type = data_.U8();
    auto kind = std::ranges::find(JSONBinaryKinds, type, &TJSONBinaryKind::Type);
    if (kind == std::end(JSONBinaryKinds)) {
        throw JSONException(
            Format("Internal error in %s.\r\nInvalid %s: %s", "TJSONBinaryReader.ReadTag", "Tag", int(type)));
    }
    return kind->Tag;
}

size_t TJSONBinaryReader::ReadLength() {
    auto length = int32_t(data_.U32LE());
    if (length < 0) throw JSONException("Unexpected end of data");
    return size_t(length);
}

std::string TJSONBinaryReader::ReadName() {
    std::string name;
    while (char c = char(data_.U8())) name += c;
    return name;
}

std::string TJSONBinaryReader::ReadString() {
    TByteView bytes = data_.Bytes(ReadLength());
    return std::string(AsText(bytes.first(bytes.empty() ? 0 : bytes.size() - 1)));  // a zero byte ends it
}

std::string TJSONBinaryReader::ReadNumber(TQVJSONTag&) { throw JSONException("Invalid Number"); }

TDateTime TJSONBinaryReader::ReadDateTime() {
    int64_t milliseconds = ReadInt64(), day = milliseconds / 86400000, time = milliseconds % 86400000;
    if (time < 0) {
        time += 86400000;
        --day;
    }
    double days = double(day) + 25569, fraction = double(time) / 86400000;
    return {days < 0 ? days - fraction : days + fraction};
}

std::string TJSONBinaryReader::ReadDecimal128() {
    return Decimal128ToString(Load<TDecimal128>(data_.Bytes(sizeof(TDecimal128)).data()));
}

void TJSONBinaryReader::ReadRegex(std::string& pattern, std::string& options) {
    pattern = ReadName();
    options = ReadName();
}

void TJSONBinaryReader::ReadTimestamp(uint32_t& time, uint32_t& increment) {
    increment = data_.U32LE();
    time = data_.U32LE();
}

TBytes TJSONBinaryReader::ReadBinary(int32_t& subtype) {
    size_t length = ReadLength();
    subtype = data_.U8();
    TByteView bytes = data_.Bytes(length);
    return {bytes.begin(), bytes.end()};
}

void TJSONBinaryReader::ReadDBPointer(std::string& ref, TJSONOid& id) {
    ref = ReadString();
    id = ReadObjectId();
}

std::string TJSONBinaryReader::ReadJavaCode(TQVJSONTag tag, bool& hasScope) {
    hasScope = tag == jtJavaScopeCode;
    if (hasScope) data_.Skip(4);  // the size of all that follows
    return ReadString();
}

TJSONValueRef TJSONDeserializer::FromText(std::string_view text) {
    TJSONTextReader reader(text);
    return FromReader(reader);
}

TJSONValueRef TJSONDeserializer::FromBinary(TByteView document) {
    TJSONBinaryReader reader(document);
    return FromReader(reader);
}

TJSONValueRef TJSONDeserializer::FromReader(TCustomJSONReader& reader) {
    try {
        return TJSONDeserializer(reader).ReadValue(reader.ReadTag());
    } catch (const JSONException&) { throw; } catch (const EError& error) {
        throw JSONException(error.what());
    }
}

void TJSONDeserializer::Enter() {
    if (++depth_ > MaxDepth) throw JSONException("Invalid value");
}

TJSONValueRef TJSONDeserializer::ReadValue(TQVJSONTag tag) {
    switch (tag) {
        case jtObject: {
            auto object = std::make_unique<TQVJSONObject>();
            ReadObject(*object);
            return object;
        }
        case jtArray: {
            auto array = std::make_unique<TQVJSONArray>();
            ReadArray(*array);
            return array;
        }
        case jtString: return std::make_unique<TQVJSONString>(reader_.ReadString());
        case jtNumber: {
            TQVJSONTag type;
            std::string text = reader_.ReadNumber(type);
            return std::make_unique<TQVJSONNumber>(std::move(text), type);
        }
        case jtBoolean: return std::make_unique<TQVJSONBoolean>(reader_.ReadBoolean());
        case jtNull: return std::make_unique<TQVJSONNull>();
        case jtObjectId: return std::make_unique<TQVJSONObjectId>(reader_.ReadObjectId());
        case jtInt32: return std::make_unique<TQVJSONInt32>(reader_.ReadInt32());
        case jtInt64: return std::make_unique<TQVJSONInt64>(reader_.ReadInt64());
        case jtDateTime: return std::make_unique<TQVJSONDateTime>(reader_.ReadDateTime());
        case jtDouble: return std::make_unique<TQVJSONDouble>(reader_.ReadDouble());
        case jtDecimal128: return std::make_unique<TQVJSONDecimal128>(reader_.ReadDecimal128());
        case jtUndefined: reader_.ReadUndefined(); return std::make_unique<TQVJSONUndefined>();
        case jtMinKey: reader_.ReadMinMaxKey(); return std::make_unique<TQVJSONMinKey>();
        case jtMaxKey: reader_.ReadMinMaxKey(); return std::make_unique<TQVJSONMaxKey>();
        case jtJavaCode:
        case jtJavaScopeCode: return ReadJavaCode(tag);
        case jtRegex: {
            auto regex = std::make_unique<TQVJSONRegex>();
            reader_.ReadRegex(regex->Pattern().Value, regex->Options().Value);
            return regex;
        }
        case jtTimestamp: {
            auto timestamp = std::make_unique<TQVJSONTimestamp>();
            uint32_t time, increment;
            reader_.ReadTimestamp(time, increment);
            timestamp->Time().Value = int32_t(time);
            timestamp->Increment().Value = int32_t(increment);
            return timestamp;
        }
        case jtBinary: {
            auto binary = std::make_unique<TQVJSONBinary>();
            binary->Data().Value = reader_.ReadBinary(binary->Subtype().Value);
            return binary;
        }
        case jtDBPointer: {
            auto pointer = std::make_unique<TQVJSONDBPointer>();
            reader_.ReadDBPointer(pointer->Ref().Value, pointer->Id().Value);
            return pointer;
        }
        default: return nullptr;
    }
}

TJSONValueRef TJSONDeserializer::ReadJavaCode(TQVJSONTag tag) {
    bool hasScope = false;
    std::string code = reader_.ReadJavaCode(tag, hasScope);
    if (hasScope) {
        auto value = std::make_unique<TQVJSONJavaScopeCode>();
        value->Code().Value = std::move(code);
        ReadObject(value->Scope());
        reader_.ReadScopeEnd();
        return value;
    }
    auto value = std::make_unique<TQVJSONJavaCode>();
    value->Code().Value = std::move(code);
    return value;
}

void TJSONDeserializer::ReadObject(TQVJSONObject& object) {
    Enter();
    reader_.ReadObjectBegin();
    while (true) {
        TQVJSONTag tag = reader_.ReadTag();
        if (tag == jtObjectEnd) break;
        if (tag == jtComma) continue;
        if (tag == jtNone || tag == jtArrayEnd) throw JSONException("Invalid Object");
        std::string name = reader_.ReadName();
        if (name.empty()) throw JSONException("Invalid value");
        if (!reader_.ReadNameSeparator()) throw JSONException("Invalid Object");
        object.AddPair(std::move(name), ReadValue(reader_.ReadValueTag(tag)));
    }
    --depth_;
}

void TJSONDeserializer::ReadArray(TQVJSONArray& array) {
    Enter();
    reader_.ReadArrayBegin();
    while (true) {
        TQVJSONTag tag = reader_.ReadTag();
        if (tag == jtNone) throw JSONException("Invalid Array");
        if (reader_.EndsArray(tag)) break;
        if (tag == jtComma) continue;
        reader_.ReadIndex();
        array.AddElement(ReadValue(tag));
    }
    --depth_;
}

}  // namespace lumaris
