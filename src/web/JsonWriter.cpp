/*
 * Walks a tree of JSON values and appends it to a caller's buffer, as compact text or as a binary
 * document. WriteJSON picks the writer call by the value's tag, and objects and arrays send their
 * elements back through it. The walk makes the calls for both forms: the text writer ignores tags
 * and indexes, the binary one ignores separators. The text writer remembers what it wrote last to
 * place commas; the binary one keeps a stack of open documents and fills in each size at the end.
 */
#include "web/JsonWriter.h"

#include <algorithm>
#include <cmath>

#include "base/Base64.h"
#include "base/Text.h"
#include "web/JsonBinary.h"

namespace lumaris {

void TJSONTextWriter::WriteObjectEnd() {
    if (last_ == TLast::Comma) target_.pop_back();
    Write("}");
}

void TJSONTextWriter::WriteValueSeparator() {
    if (last_ != TLast::Other) return;
    // Appended directly, because Write would set last_ to Other and WriteObjectEnd could no longer
    // see the comma.
    target_ += ',';
    last_ = TLast::Comma;
}

void TJSONTextWriter::WriteText(std::string_view text, bool escapeSlash) {
    target_ += '"';
    AppendEscaped(target_, text, escapeSlash);
    Write("\"");
}

void TJSONTextWriter::WriteInt64(int64_t value, bool extended) {
    Write(Format(extended ? R"({"$numberLong":"%d"})" : "%d", value));
}

void TJSONTextWriter::WriteDouble(double value) {
    if (!std::isfinite(value)) return WriteNull();
    // Most values need 15 digits at most, and none needs more than 17.
    std::string text = DoubleToText(value);
    double read;
    // Adds digits until the text reads back as the same double. The sum 0.1 + 0.2 gives 0.3 with
    // 15 or 16 digits, which is another double, and 0.30000000000000004 with 17. TryToDouble has
    // to come first, as read has no value until it succeeds.
    for (int digits = 16; digits <= 17 && !(TryToDouble(text, read) && read == value); ++digits)
        text = DoubleToText(value, digits);
    Write(text);
}
void TJSONTextWriter::WriteDateTime(TDateTime value) { Write(Format(R"({"$date":"%s"})", FormatJSONDate(value))); }
void TJSONTextWriter::WriteObjectId(const TJSONOid& value) {
    Write(Format(R"({"$oid":"%s"})", ToHex(value.data(), value.size())));
}

void TJSONTextWriter::WriteDecimal128(std::string_view text) {
    Write(R"({"$numberDecimal":)");
    WriteName(text);
    Write("}");
}

void TJSONTextWriter::WriteJavaCode(std::string_view code) {
    Write(R"({"$code":)");
    WriteString(code);
    Write("}");
}

// Leaves the outer brace open: the scope object comes next and WriteJavaScopeCodeEnd closes it, as
// in {"$code":"f()","$scope":{"x":1}}.
void TJSONTextWriter::WriteJavaScopeCodeBegin(std::string_view code) {
    Write(R"({"$code":)");
    WriteString(code);
    Write(R"(,"$scope":)");
}

void TJSONTextWriter::WriteRegex(std::string_view pattern, std::string_view options) {
    Write(R"({"$regex":)");
    WriteString(pattern);
    Write(R"(,"$options":)");
    WriteString(options);
    Write("}");
}

void TJSONTextWriter::WriteTimestamp(uint32_t time, uint32_t increment) {
    Write(Format(R"({"$timestamp":{"t":%u,"i":%u}})", time, increment));
}

void TJSONTextWriter::WriteBinary(TByteView data, uint8_t subtype) {
    Write(R"({"$binary":")");
    // Base64 has no quotes or backslashes, so it needs no escaping here.
    Write(Base64Encode(data));
    Write(Format(R"(","$type":"%d"})", subtype));
}

void TJSONTextWriter::WriteDBPointer(std::string_view ref, const TJSONOid& id) {
    Write(R"({"$ref":)");
    WriteName(ref);
    Write(Format(R"(,"$id":"%s"})", ToHex(id.data(), id.size())));
}

namespace {

// A number's text as the element that it becomes: a double, or the smallest integer.
TJSONBinaryType TypeOfNumber(const TQVJSONNumber& value) {
    if (value.NumberType == jtDouble) return btDouble;
    int64_t number = ToInt64(value.Value);
    // The cast shows whether the value fits: 3000000000 becomes -1294967296 as int32_t, differs,
    // and is written as btInt64.
    return value.NumberType == jtInt32 && number == int32_t(number) ? btInt32 : btInt64;
}

}  // namespace

// A jtNumber isn't looked up in the table, because its type depends on its value. WriteNumber asks
// TypeOfNumber too, so the type byte and the width of the value agree.
void TJSONBinaryWriter::WriteTag(const TQVJSONValue& value) {
    if (value.Tag() == jtNumber) {
        target_.push_back(TypeOfNumber(static_cast<const TQVJSONNumber&>(value)));
        return;
    }
    auto kind = std::ranges::find(JSONBinaryKinds, value.Tag(), &TJSONBinaryKind::Tag);
    if (kind == std::end(JSONBinaryKinds) || kind->Type == btDocumentEnd) {
        throw EError(Format("Internal error in %s.\r\nInvalid %s: %s", "TJSONBinaryWriter.WriteTag", "Value.Tag",
                            int(value.Tag())));
    }
    target_.push_back(kind->Type);
}

void TJSONBinaryWriter::Begin() {
    // An offset and not a pointer, because target_ may move its storage as it grows.
    starts_.push_back(target_.size());
    Write<uint32_t>(0);
}

// Closes the innermost open document; there must be one, as starts_ isn't checked. The size counts
// its own four bytes, so an empty object has 5: four for the size and one zero byte.
void TJSONBinaryWriter::End() {
    size_t start = starts_.back(), size = target_.size() - start;
    if (size > INT32_MAX) throw JSONException("Invalid value");
    Store<uint32_t>(&target_[start], uint32_t(size));
    starts_.pop_back();
}

void TJSONBinaryWriter::WriteObjectEnd() {
    // Has to come before End, which counts this byte in the size.
    target_.push_back(0);
    End();
}

void TJSONBinaryWriter::WriteName(std::string_view text) {
    // A name has no length in front, so a zero byte inside would end it early and the rest would
    // be read as the value.
    if (text.find('\0') != text.npos) throw JSONException("Invalid value");
    Append(AsBytes(text));
    target_.push_back(0);
}

void TJSONBinaryWriter::WriteString(std::string_view text) {
    // The length counts the closing zero byte: "abc" gives 4.
    Write<uint32_t>(uint32_t(text.size() + 1));
    Append(AsBytes(text));
    target_.push_back(0);
}

void TJSONBinaryWriter::WriteNumber(const TQVJSONNumber& value) {
    switch (TypeOfNumber(value)) {
        case btDouble: return Write(ToDouble(value.Value));
        case btInt32: return Write(int32_t(ToInt64(value.Value)));
        default: return Write(ToInt64(value.Value));
    }
}

void TJSONBinaryWriter::WriteDateTime(TDateTime value) {
    // Milliseconds since 1970. The time of day counts forward also before 1899-12-30.
    double days = std::trunc(value.Days);
    // 25569 is the day number of 1970-01-01, so 25570.5 gives one day and 43200000 ms, 129600000
    // in all. For -1.25, trunc gives day -1 and the fraction counts as 06:00 on that day; floor
    // would give day -2.
    Write(int64_t(days - 25569) * 86400000 + int64_t(std::llround(std::abs(value.Days - days) * 86400000)));
}

void TJSONBinaryWriter::WriteDecimal128(std::string_view text) {
    TDecimal128 value;
    StrToDecimal128(text, value);  // NaN stands for what is no number
    Write(value);
}

// Opens a size that covers the code and the scope document behind it. WriteJavaScopeCodeEnd calls
// End directly, so no zero byte follows the scope's own.
void TJSONBinaryWriter::WriteJavaScopeCodeBegin(std::string_view code) {
    Begin();
    WriteString(code);
}

void TJSONBinaryWriter::WriteRegex(std::string_view pattern, std::string_view options) {
    // Both parts go out as names, so a zero byte in either one throws.
    WriteName(pattern);
    WriteName(options);
}

void TJSONBinaryWriter::WriteTimestamp(uint32_t time, uint32_t increment) {
    // The increment goes first, as the low half of a little-endian 64-bit value.
    Write(increment);
    Write(time);
}

void TJSONBinaryWriter::WriteBinary(TByteView data, uint8_t subtype) {
    Write<uint32_t>(uint32_t(data.size()));
    target_.push_back(subtype);
    Append(data);
}

void TJSONBinaryWriter::WriteDBPointer(std::string_view ref, const TJSONOid& id) {
    WriteString(ref);
    Append(id);
}

namespace {

// REQUIRES: the value's tag is the one of T.
template <class T>
const T& As(const TQVJSONValue& value) {
    return static_cast<const T&>(value);
}

void WriteObject(TCustomJSONWriter& writer, const TQVJSONObject& object) {
    writer.WriteObjectBegin();
    for (size_t i = 0; i < object.Count(); ++i) {
        if (i > 0) writer.WriteValueSeparator();
        writer.WriteTag(object[i].Value());
        writer.WriteName(object[i].Name);
        writer.WriteNameSeparator();
        WriteJSON(writer, object[i].Value());
    }
    writer.WriteObjectEnd();
}

void WriteArray(TCustomJSONWriter& writer, const TQVJSONArray& array) {
    writer.WriteArrayBegin();
    for (size_t i = 0; i < array.Count(); ++i) {
        if (i > 0) writer.WriteValueSeparator();
        writer.WriteTag(array[i]);
        writer.WriteIndex(i);
        WriteJSON(writer, array[i]);
    }
    writer.WriteArrayEnd();
}

}  // namespace

// Writes the value alone; the tag and name of an element have to be written before. In the binary
// form null, undefined and the minimum and maximum keys add no bytes here, as their type byte says
// it all. Each level of nesting takes stack.
void WriteJSON(TCustomJSONWriter& writer, const TQVJSONValue& value) {
    switch (value.Tag()) {
        case jtObject: return WriteObject(writer, As<TQVJSONObject>(value));
        case jtArray: return WriteArray(writer, As<TQVJSONArray>(value));
        case jtString: return writer.WriteString(As<TQVJSONString>(value).Value);
        case jtNumber: return writer.WriteNumber(As<TQVJSONNumber>(value));
        case jtBoolean: return writer.WriteBoolean(As<TQVJSONBoolean>(value).Value);
        case jtNull: return writer.WriteNull();
        case jtObjectId: return writer.WriteObjectId(As<TQVJSONObjectId>(value).Value);
        case jtInt32: return writer.WriteInt32(As<TQVJSONInt32>(value).Value);
        case jtInt64: return writer.WriteInt64(As<TQVJSONInt64>(value).Value, true);
        case jtDateTime: return writer.WriteDateTime(As<TQVJSONDateTime>(value).Value);
        case jtJavaCode: return writer.WriteJavaCode(As<TQVJSONJavaCode>(value).Code().Value);
        case jtUndefined: return writer.WriteUndefined();
        case jtJavaScopeCode:
            writer.WriteJavaScopeCodeBegin(As<TQVJSONJavaScopeCode>(value).Code().Value);
            // Written without WriteTag and WriteName, since the scope is a part of this value and
            // not an element.
            WriteObject(writer, As<TQVJSONJavaScopeCode>(value).Scope());
            return writer.WriteJavaScopeCodeEnd();
        case jtRegex:
            return writer.WriteRegex(As<TQVJSONRegex>(value).Pattern().Value, As<TQVJSONRegex>(value).Options().Value);
        case jtTimestamp:
            return writer.WriteTimestamp(uint32_t(As<TQVJSONTimestamp>(value).Time().Value),
                                         uint32_t(As<TQVJSONTimestamp>(value).Increment().Value));
        case jtBinary:
            return writer.WriteBinary(As<TQVJSONBinary>(value).Data().Value,
                                      uint8_t(As<TQVJSONBinary>(value).Subtype().Value));
        case jtDouble: return writer.WriteDouble(As<TQVJSONDouble>(value).Value);
        case jtMinKey: return writer.WriteMinKey();
        case jtMaxKey: return writer.WriteMaxKey();
        case jtDBPointer:
            return writer.WriteDBPointer(As<TQVJSONDBPointer>(value).Ref().Value,
                                         As<TQVJSONDBPointer>(value).Id().Value);
        case jtDecimal128: return writer.WriteDecimal128(As<TQVJSONDecimal128>(value).Value);
        default: return;
    }
}

std::string ToJSONText(const TQVJSONValue& value) {
    std::string text;
    TJSONTextWriter writer(text);
    WriteJSON(writer, value);
    return text;
}

TBytes ToJSONBinary(const TQVJSONValue& value) {
    TBytes bytes;
    TJSONBinaryWriter writer(bytes);
    WriteJSON(writer, value);
    return bytes;
}

}  // namespace lumaris
