// Reading JSON: text or binary documents, as trees of values or piece by piece.
//
//   TJSONValueRef value = TJSONDeserializer::FromText(R"({"a":[1,true]})");
//
// Text may leave out commas and the quotes of a word; comments are refused. What stands behind
// the first value isn't looked at.
#pragma once

#include <string>
#include <string_view>

#include "base/Lexer.h"
#include "web/JsonValue.h"

namespace lumaris {

// Delivers the kind of what comes next, then what is asked for. All raise JSONException for
// anything else than that.
class TCustomJSONReader {
public:
    virtual ~TCustomJSONReader() = default;

    virtual TQVJSONTag ReadTag() = 0;  // jtNone for what starts no value, and at the end
    // The tag of the value whose name was read; `nameTag` came before the name.
    virtual TQVJSONTag ReadValueTag(TQVJSONTag nameTag) = 0;
    virtual bool EndsArray(TQVJSONTag tag) const = 0;

    virtual void ReadObjectBegin() {}
    virtual void ReadArrayBegin() {}
    virtual void ReadIndex() {}  // the name of an array's element
    virtual bool ReadNameSeparator() { return true; }

    virtual std::string ReadName() = 0;
    virtual std::string ReadString() = 0;
    virtual std::string ReadNumber(TQVJSONTag& numberType) = 0;
    virtual bool ReadBoolean() = 0;
    virtual int32_t ReadInt32() = 0;
    virtual int64_t ReadInt64() = 0;
    virtual double ReadDouble() = 0;
    virtual TDateTime ReadDateTime() = 0;
    virtual TJSONOid ReadObjectId() = 0;
    virtual std::string ReadDecimal128() = 0;
    virtual void ReadUndefined() {}
    virtual void ReadMinMaxKey() {}
    virtual void ReadRegex(std::string& pattern, std::string& options) = 0;
    virtual void ReadTimestamp(uint32_t& time, uint32_t& increment) = 0;
    virtual TBytes ReadBinary(int32_t& subtype) = 0;
    virtual void ReadDBPointer(std::string& ref, TJSONOid& id) = 0;
    // With a scope, its object comes next, and then ReadScopeEnd.
    virtual std::string ReadJavaCode(TQVJSONTag tag, bool& hasScope) = 0;
    virtual void ReadScopeEnd() {}
};

class TJSONParser : public TParser {
public:
    template <class T>
    explicit TJSONParser(T&& text) : TParser(std::forward<T>(text)) {
        QuotedString = true;
    }

protected:
    int ReadLexem() override;
    void ToRightQuote(char quote) override;  // a backslash keeps a quote from ending the string
};

class TJSONTextReader final : public TCustomJSONReader {
public:
    explicit TJSONTextReader(std::string_view text) : parser_(text) {}
    explicit TJSONTextReader(TParser::TSource source) : parser_(std::move(source)) {}

    TQVJSONTag ReadTag() override;
    TQVJSONTag ReadValueTag(TQVJSONTag) override { return ReadTag(); }
    bool EndsArray(TQVJSONTag tag) const override;
    bool ReadNameSeparator() override;
    std::string ReadName() override { return ReadString(); }
    std::string ReadString() override;
    std::string ReadNumber(TQVJSONTag& numberType) override;
    bool ReadBoolean() override;
    int32_t ReadInt32() override;  // text has no such kinds, only numbers
    double ReadDouble() override;
    int64_t ReadInt64() override;
    TDateTime ReadDateTime() override;
    TJSONOid ReadObjectId() override;
    std::string ReadDecimal128() override;
    void ReadUndefined() override;
    void ReadMinMaxKey() override;
    void ReadRegex(std::string& pattern, std::string& options) override;
    void ReadTimestamp(uint32_t& time, uint32_t& increment) override;
    TBytes ReadBinary(int32_t& subtype) override;
    void ReadDBPointer(std::string& ref, TJSONOid& id) override;
    std::string ReadJavaCode(TQVJSONTag tag, bool& hasScope) override;
    void ReadScopeEnd() override;

    // Passes over the value of the member whose name and separator were read, whatever it holds.
    void SkipValue();
    bool EndOfText() const { return code_ == lcEnd; }

private:
    int Next();
    void Back() { back_ = true; }  // the last lexem comes again
    void Expect(int code, std::string_view text, const char* message);
    void ExpectKey(std::string_view key, const char* message);
    std::string ExpectString(const char* message);
    uint32_t ExpectUInt32(const char* message);

    TJSONParser parser_;
    const std::string_view& lexem_ = parser_.Lexem();
    int code_ = 0;
    bool back_ = false;
};

class TJSONBinaryReader final : public TCustomJSONReader {
public:
    explicit TJSONBinaryReader(TByteView document) : data_(document) {}

    TQVJSONTag ReadTag() override;  // first that of the document itself
    TQVJSONTag ReadValueTag(TQVJSONTag nameTag) override { return nameTag; }
    bool EndsArray(TQVJSONTag tag) const override { return tag == jtObjectEnd; }
    void ReadObjectBegin() override { data_.Skip(4); }
    void ReadArrayBegin() override { data_.Skip(4); }
    void ReadIndex() override { ReadName(); }
    std::string ReadName() override;
    std::string ReadString() override;
    std::string ReadNumber(TQVJSONTag& numberType) override;  // documents have no such kind
    bool ReadBoolean() override { return data_.U8() == 1; }
    int32_t ReadInt32() override { return int32_t(data_.U32LE()); }
    int64_t ReadInt64() override { return Load<int64_t>(data_.Bytes(8).data()); }
    double ReadDouble() override { return Load<double>(data_.Bytes(8).data()); }
    TDateTime ReadDateTime() override;
    TJSONOid ReadObjectId() override { return Load<TJSONOid>(data_.Bytes(12).data()); }
    std::string ReadDecimal128() override;
    void ReadRegex(std::string& pattern, std::string& options) override;
    void ReadTimestamp(uint32_t& time, uint32_t& increment) override;
    TBytes ReadBinary(int32_t& subtype) override;
    void ReadDBPointer(std::string& ref, TJSONOid& id) override;
    std::string ReadJavaCode(TQVJSONTag tag, bool& hasScope) override;

private:
    size_t ReadLength();

    TByteReader data_;
    bool started_ = false;
};

// Makes values of what a reader delivers. Null when the input starts with nothing that makes
// one. More than 512 levels raise JSONException "Invalid value".
class TJSONDeserializer {
public:
    static TJSONValueRef FromText(std::string_view text);
    static TJSONValueRef FromBinary(TByteView document);
    static TJSONValueRef FromReader(TCustomJSONReader& reader);

private:
    explicit TJSONDeserializer(TCustomJSONReader& reader) : reader_(reader) {}
    TJSONValueRef ReadValue(TQVJSONTag tag);
    TJSONValueRef ReadJavaCode(TQVJSONTag tag);
    void ReadObject(TQVJSONObject& object);
    void ReadArray(TQVJSONArray& array);
    void Enter();

    TCustomJSONReader& reader_;
    int depth_ = 0;
};

}  // namespace lumaris
