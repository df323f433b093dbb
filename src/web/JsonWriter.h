// Writing JSON: compact text, or binary documents.
//
//   std::string text;
//   TJSONTextWriter writer(text);
//   writer.WriteObjectBegin();
//   writer.WriteString("id");
//   writer.WriteNameSeparator();
//   writer.WriteInt32(5);
//   writer.WriteObjectEnd();           // {"id":5}
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "web/JsonText.h"
#include "web/JsonValue.h"

namespace lumaris {

// The calls in the order of the text. The binary form needs to know more than the text: the
// type of a value before its name (WriteTag) and the index of an array's element.
class TCustomJSONWriter {
public:
    virtual ~TCustomJSONWriter() = default;

    virtual void WriteTag(const TQVJSONValue&) {}
    virtual void WriteIndex(size_t) {}
    virtual void WriteObjectBegin() = 0;
    virtual void WriteObjectEnd() = 0;
    virtual void WriteArrayBegin() = 0;
    virtual void WriteArrayEnd() = 0;
    virtual void WriteNameSeparator() {}
    virtual void WriteValueSeparator() {}

    // A name, or a text that is a value.
    virtual void WriteName(std::string_view text) = 0;
    virtual void WriteString(std::string_view text) = 0;
    virtual void WriteNumber(const TQVJSONNumber& value) = 0;
    virtual void WriteBoolean(bool value) = 0;
    virtual void WriteNull() {}
    virtual void WriteInt32(int32_t value) = 0;
    virtual void WriteInt64(int64_t value, bool extended) = 0;  // extended: {"$numberLong":"5"}
    virtual void WriteDouble(double value) = 0;
    virtual void WriteDateTime(TDateTime value) = 0;
    virtual void WriteObjectId(const TJSONOid& value) = 0;
    virtual void WriteDecimal128(std::string_view text) = 0;
    virtual void WriteUndefined() {}
    virtual void WriteMinKey() {}
    virtual void WriteMaxKey() {}
    virtual void WriteJavaCode(std::string_view code) = 0;
    // The scope follows as an object, then the end.
    virtual void WriteJavaScopeCodeBegin(std::string_view code) = 0;
    virtual void WriteJavaScopeCodeEnd() = 0;
    virtual void WriteRegex(std::string_view pattern, std::string_view options) = 0;
    virtual void WriteTimestamp(uint32_t time, uint32_t increment) = 0;
    virtual void WriteBinary(TByteView data, uint8_t subtype) = 0;
    virtual void WriteDBPointer(std::string_view ref, const TJSONOid& id) = 0;
};

// UTF-8 without blanks or line breaks. A separator before a closing brace goes.
class TJSONTextWriter final : public TCustomJSONWriter {
public:
    explicit TJSONTextWriter(std::string& target) : target_(target) {}

    void WriteObjectBegin() override { Open('{'); }
    void WriteObjectEnd() override;
    void WriteArrayBegin() override { Open('['); }
    void WriteArrayEnd() override { Write("]"); }
    void WriteNameSeparator() override { Write(":"); }
    void WriteValueSeparator() override;  // none behind an opening bracket or another separator
    void WriteName(std::string_view text) override { WriteText(text, false); }
    void WriteString(std::string_view text) override { WriteText(text, true); }
    void WriteNumber(const TQVJSONNumber& value) override { Write(value.Value); }
    void WriteBoolean(bool value) override { Write(value ? "true" : "false"); }
    void WriteNull() override { Write("null"); }
    void WriteInt32(int32_t value) override { Write(std::to_string(value)); }
    void WriteInt64(int64_t value, bool extended) override;
    void WriteDouble(double value) override;  // what isn't finite is null
    void WriteDateTime(TDateTime value) override;
    void WriteObjectId(const TJSONOid& value) override;
    void WriteDecimal128(std::string_view text) override;
    void WriteUndefined() override { Write(R"({"$undefined":true})"); }
    void WriteMinKey() override { Write(R"({"$minkey":1})"); }
    void WriteMaxKey() override { Write(R"({"$maxkey":1})"); }
    void WriteJavaCode(std::string_view code) override;
    void WriteJavaScopeCodeBegin(std::string_view code) override;
    void WriteJavaScopeCodeEnd() override { Write("}"); }
    void WriteRegex(std::string_view pattern, std::string_view options) override;
    void WriteTimestamp(uint32_t time, uint32_t increment) override;
    void WriteBinary(TByteView data, uint8_t subtype) override;
    void WriteDBPointer(std::string_view ref, const TJSONOid& id) override;

private:
    enum class TLast { Opening, Comma, Other };

    void Write(std::string_view text) {
        target_ += text;
        last_ = TLast::Other;
    }
    void Open(char bracket) {
        target_ += bracket;
        last_ = TLast::Opening;
    }
    void WriteText(std::string_view text, bool escapeSlash);

    std::string& target_;
    TLast last_ = TLast::Other;
};

// A document is its size (4 bytes, little-endian like all numbers), its elements and a zero
// byte; an element is a type byte, its name ended by a zero byte, and the value. An array is a
// document whose names are the indexes. Texts that end with a zero byte must not hold one:
// JSONException "Invalid value".
class TJSONBinaryWriter final : public TCustomJSONWriter {
public:
    explicit TJSONBinaryWriter(TBytes& target) : target_(target) {}

    void WriteTag(const TQVJSONValue& value) override;
    void WriteIndex(size_t index) override { WriteName(std::to_string(index)); }
    void WriteObjectBegin() override { Begin(); }
    void WriteObjectEnd() override;
    void WriteArrayBegin() override { Begin(); }
    void WriteArrayEnd() override { WriteObjectEnd(); }
    void WriteName(std::string_view text) override;
    void WriteString(std::string_view text) override;
    void WriteNumber(const TQVJSONNumber& value) override;
    void WriteBoolean(bool value) override { target_.push_back(value ? 1 : 0); }
    void WriteInt32(int32_t value) override { Write(value); }
    void WriteInt64(int64_t value, bool) override { Write(value); }
    void WriteDouble(double value) override { Write(value); }
    void WriteDateTime(TDateTime value) override;
    void WriteObjectId(const TJSONOid& value) override { Append(value); }
    void WriteDecimal128(std::string_view text) override;
    void WriteJavaCode(std::string_view code) override { WriteString(code); }
    void WriteJavaScopeCodeBegin(std::string_view code) override;
    void WriteJavaScopeCodeEnd() override { End(); }
    void WriteRegex(std::string_view pattern, std::string_view options) override;
    void WriteTimestamp(uint32_t time, uint32_t increment) override;
    void WriteBinary(TByteView data, uint8_t subtype) override;
    void WriteDBPointer(std::string_view ref, const TJSONOid& id) override;

private:
    template <class T>
    void Write(T value) {
        Append({reinterpret_cast<const uint8_t*>(&value), sizeof value});
    }
    void Append(TByteView bytes) { target_.insert(target_.end(), bytes.begin(), bytes.end()); }
    void Begin();  // notes where a size has to be filled in
    void End();

    TBytes& target_;
    std::vector<size_t> starts_;
};

void WriteJSON(TCustomJSONWriter& writer, const TQVJSONValue& value);
std::string ToJSONText(const TQVJSONValue& value);
// The root is an object; another value is written without type and name.
TBytes ToJSONBinary(const TQVJSONValue& value);

}  // namespace lumaris
