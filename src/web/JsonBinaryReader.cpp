/*
 * Reads a BSON document front to back, as TJSONDeserializer asks for its parts. An element is a
 * type byte, a name and a value, so ReadTag, ReadName and the method for the value must be called
 * in this order: each moves the one position in data_.
 */
#include "web/JsonReader.h"

#include <algorithm>

#include "base/Text.h"
#include "web/JsonBinary.h"
#include "web/JsonText.h"

namespace lumaris {

TQVJSONTag TJSONBinaryReader::ReadTag() {
    // The document itself has no type byte, so the first call answers without reading.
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
    // Checked before the cast, which would turn -1 into a huge size.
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
    // The length counts the ending zero: "ab" has 3. With a length of 0, size() - 1 would wrap
    // around.
    return std::string(AsText(bytes.first(bytes.empty() ? 0 : bytes.size() - 1)));  // a zero byte ends it
}

std::string TJSONBinaryReader::ReadNumber(TQVJSONTag&) { throw JSONException("Invalid Number"); }

TDateTime TJSONBinaryReader::ReadDateTime() {
    int64_t milliseconds = ReadInt64(), day = milliseconds / 86400000, time = milliseconds % 86400000;
    // Division rounds toward zero, so times before 1970 are moved to the day before: -1 ms gives
    // day 0 and time -1, then day -1 and time 86399999.
    if (time < 0) {
        time += 86400000;
        --day;
    }
    double days = double(day) + 25569, fraction = double(time) / 86400000;
    // Day 0 is 1899-12-30, 25569 days before 1970. The fraction of a negative TDateTime counts
    // away from zero: six o'clock on day -1 is -1.25.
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
    // The subtype stands between the length and the bytes and isn't counted in the length.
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

}  // namespace lumaris
