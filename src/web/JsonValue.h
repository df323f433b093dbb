// JSON documents in memory: trees of values. Beside what plain JSON has there are kinds for
// object identifiers, dates, 64-bit integers and others, which the text form writes with
// names that begin with "$" and the binary form with types of their own.
//
//   auto document = TJSONDeserializer().FromText(R"({"a":{"b":[1,2]}})");   // JsonReader.h
//   document->FindValue("a.b.1")->GetAsString();                           // "2"
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"
#include "base/TimeStamp.h"

namespace lumaris {

// The kinds of values, and what else a reader meets between them.
enum TQVJSONTag : uint8_t {
    jtNone,
    jtObject,
    jtObjectEnd,
    jtPair,
    jtArray,
    jtArrayEnd,
    jtString,
    jtNumber,
    jtBoolean,
    jtNull,
    jtComma,
    jtColon,
    jtObjectId,
    jtInt32,
    jtInt64,
    jtDateTime,
    jtJavaCode,
    jtUndefined,
    jtJavaScopeCode,
    jtRegex,
    jtTimestamp,
    jtBinary,
    jtDouble,
    jtBytes,
    jtMinKey,
    jtMaxKey,
    jtDBPointer,
    jtDecimal128,
};

std::string_view ClassNameOfTag(TQVJSONTag tag);  // "TQVJSONInt32"

using TJSONOid = std::array<uint8_t, 12>;

// A value owns what it consists of. Every part knows its holder, so a value stays where it was
// made; Clone makes one to put elsewhere.
class TQVJSONValue {
public:
    virtual ~TQVJSONValue() = default;
    TQVJSONValue& operator=(const TQVJSONValue&) = delete;

    TQVJSONTag Tag() const { return tag_; }
    TQVJSONValue* Parent() const { return parent_; }  // null for a root
    // "a.b.1.c": the names and indexes that lead here. A root has none, nor has a pair.
    std::string Path() const;

    virtual std::unique_ptr<TQVJSONValue> Clone() const = 0;
    // Takes over the contents of a value of the same class, text also from another kind of
    // text. Objects and arrays take them by name and by index: nothing is added or removed.
    virtual void Assign(const TQVJSONValue& source) = 0;
    virtual bool IsEqual(const TQVJSONValue& other) const = 0;
    // Texts and numbers as they are, everything else as JSON.
    virtual std::string GetAsString() const;

    // Looks through the value's parts, depth first: for the one with this path, or for the
    // first member of this name. The case of ASCII letters doesn't count.
    TQVJSONValue* FindValue(std::string_view path);

protected:
    explicit TQVJSONValue(TQVJSONTag tag) : tag_(tag) {}
    TQVJSONValue(const TQVJSONValue& other) : tag_(other.tag_) {}

    void Hold(TQVJSONValue& part) { part.parent_ = this; }

    // Calls with each part and its key, until one call returns true.
    using TVisitor = std::function<bool(std::string_view key, TQVJSONValue& part)>;
    virtual bool VisitParts(const TVisitor&) const { return false; }

private:
    static TQVJSONValue* Find(const TQVJSONValue& where, std::string_view name, const std::string_view* rest);

    TQVJSONTag tag_;
    TQVJSONValue* parent_ = nullptr;
};
using TJSONValueRef = std::unique_ptr<TQVJSONValue>;

template <class T, TQVJSONTag Kind>
class TQVJSONScalar : public TQVJSONValue {
public:
    TQVJSONScalar() : TQVJSONValue(Kind) {}
    explicit TQVJSONScalar(T value) : TQVJSONValue(Kind), Value(std::move(value)) {}

    T Value{};

    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONScalar>(*this); }
    void Assign(const TQVJSONValue& source) override { Value = dynamic_cast<const TQVJSONScalar&>(source).Value; }
    bool IsEqual(const TQVJSONValue& other) const override {
        return other.Tag() == Kind && static_cast<const TQVJSONScalar&>(other).Value == Value;
    }
};

struct TJSONNothing {
    friend bool operator==(TJSONNothing, TJSONNothing) = default;
};
using TQVJSONNull = TQVJSONScalar<TJSONNothing, jtNull>;
using TQVJSONUndefined = TQVJSONScalar<TJSONNothing, jtUndefined>;
using TQVJSONMinKey = TQVJSONScalar<TJSONNothing, jtMinKey>;
using TQVJSONMaxKey = TQVJSONScalar<TJSONNothing, jtMaxKey>;
using TQVJSONBoolean = TQVJSONScalar<bool, jtBoolean>;
using TQVJSONInt32 = TQVJSONScalar<int32_t, jtInt32>;
using TQVJSONInt64 = TQVJSONScalar<int64_t, jtInt64>;
using TQVJSONDouble = TQVJSONScalar<double, jtDouble>;
using TQVJSONDateTime = TQVJSONScalar<TDateTime, jtDateTime>;
using TQVJSONObjectId = TQVJSONScalar<TJSONOid, jtObjectId>;
using TQVJSONBytes = TQVJSONScalar<TBytes, jtBytes>;

// Text, and what is kept as text.
class TQVJSONString : public TQVJSONValue {
public:
    explicit TQVJSONString(std::string value = {}) : TQVJSONString(jtString, std::move(value)) {}

    std::string Value;  // UTF-8

    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONString>(*this); }
    void Assign(const TQVJSONValue& source) override { Value = dynamic_cast<const TQVJSONString&>(source).Value; }
    bool IsEqual(const TQVJSONValue& other) const override {
        return other.Tag() == Tag() && static_cast<const TQVJSONString&>(other).Value == Value;
    }
    std::string GetAsString() const override { return Value; }

protected:
    TQVJSONString(TQVJSONTag tag, std::string value) : TQVJSONValue(tag), Value(std::move(value)) {}
};

// A number as the text spells it.
class TQVJSONNumber : public TQVJSONString {
public:
    explicit TQVJSONNumber(std::string value = "0", TQVJSONTag numberType = jtInt32)
        : TQVJSONString(jtNumber, std::move(value)), NumberType(numberType) {}

    TQVJSONTag NumberType;  // jtInt32 for all whole numbers, or jtDouble

    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONNumber>(*this); }
};

// See Decimal128ToString in JsonText.h.
class TQVJSONDecimal128 : public TQVJSONString {
public:
    explicit TQVJSONDecimal128(std::string value = "0") : TQVJSONString(jtDecimal128, std::move(value)) {}
    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONDecimal128>(*this); }
};

// A member of an object. One without a value can't be added to an object.
class TQVJSONPair : public TQVJSONValue {
public:
    TQVJSONPair(std::string name, TJSONValueRef value);
    TQVJSONPair(const TQVJSONPair& other);

    std::string Name;

    TQVJSONValue& Value() const { return *value_; }
    void SetValue(TJSONValueRef value);  // JSONException "Invalid value" for none

    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONPair>(*this); }
    void Assign(const TQVJSONValue& source) override;
    bool IsEqual(const TQVJSONValue& other) const override;

protected:
    bool VisitParts(const TVisitor& visitor) const override { return visitor(Name, *value_); }

private:
    TJSONValueRef value_;
};

class TQVJSONObject : public TQVJSONValue {
public:
    TQVJSONObject() : TQVJSONValue(jtObject) {}
    TQVJSONObject(const TQVJSONObject& other);

    size_t Count() const { return pairs_.size(); }
    TQVJSONPair& operator[](size_t index) const { return *pairs_.at(index); }
    TQVJSONPair& AddPair(std::unique_ptr<TQVJSONPair> pair);
    TQVJSONPair& AddPair(std::string name, TJSONValueRef value) {
        return AddPair(std::make_unique<TQVJSONPair>(std::move(name), std::move(value)));
    }
    void RemovePair(const TQVJSONPair& pair);           // nothing when it isn't here
    TQVJSONPair* GetPair(std::string_view name) const;  // the case of ASCII letters doesn't count

    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONObject>(*this); }
    void Assign(const TQVJSONValue& source) override;
    bool IsEqual(const TQVJSONValue& other) const override;

protected:
    bool VisitParts(const TVisitor& visitor) const override;

private:
    std::vector<std::unique_ptr<TQVJSONPair>> pairs_;
};

class TQVJSONArray : public TQVJSONValue {
public:
    TQVJSONArray() : TQVJSONValue(jtArray) {}
    TQVJSONArray(const TQVJSONArray& other);

    size_t Count() const { return elements_.size(); }
    TQVJSONValue& operator[](size_t index) const { return *elements_.at(index); }
    size_t AddElement(TJSONValueRef value);  // its index; JSONException "Invalid value" for none
    void RemoveElement(const TQVJSONValue& value);

    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONArray>(*this); }
    void Assign(const TQVJSONValue& source) override;
    bool IsEqual(const TQVJSONValue& other) const override;

protected:
    bool VisitParts(const TVisitor& visitor) const override;

private:
    std::vector<TJSONValueRef> elements_;
};

// A value of two parts that have keys of their own.
template <class TSelf, class A, class B, TQVJSONTag Kind>
class TJSONTwoParts : public TQVJSONValue {
public:
    TJSONValueRef Clone() const override { return std::make_unique<TSelf>(static_cast<const TSelf&>(*this)); }
    void Assign(const TQVJSONValue& source) override {
        auto& other = dynamic_cast<const TSelf&>(source);
        first_.Assign(other.first_);
        second_.Assign(other.second_);
    }
    bool IsEqual(const TQVJSONValue& value) const override {
        if (value.Tag() != Kind) return false;
        auto& other = static_cast<const TSelf&>(value);
        return first_.IsEqual(other.first_) && second_.IsEqual(other.second_);
    }

protected:
    TJSONTwoParts() : TQVJSONValue(Kind) { HoldParts(); }
    TJSONTwoParts(const TJSONTwoParts& other) : TQVJSONValue(other), first_(other.first_), second_(other.second_) {
        HoldParts();
    }
    bool VisitParts(const TVisitor& visitor) const override {
        return visitor(TSelf::Keys[0], first_) || visitor(TSelf::Keys[1], second_);
    }

    mutable A first_;
    mutable B second_;

private:
    void HoldParts() {
        Hold(first_);
        Hold(second_);
    }
};

class TQVJSONJavaScopeCode : public TJSONTwoParts<TQVJSONJavaScopeCode, TQVJSONString, TQVJSONObject, jtJavaScopeCode> {
public:
    static constexpr std::string_view Keys[] = {"code", "scope"};
    TQVJSONString& Code() const { return first_; }
    TQVJSONObject& Scope() const { return second_; }
};

class TQVJSONRegex : public TJSONTwoParts<TQVJSONRegex, TQVJSONString, TQVJSONString, jtRegex> {
public:
    static constexpr std::string_view Keys[] = {"regex", "options"};
    TQVJSONString& Pattern() const { return first_; }
    TQVJSONString& Options() const { return second_; }
};

// Two unsigned 32-bit numbers, held as signed ones.
class TQVJSONTimestamp : public TJSONTwoParts<TQVJSONTimestamp, TQVJSONInt32, TQVJSONInt32, jtTimestamp> {
public:
    static constexpr std::string_view Keys[] = {"t", "i"};
    TQVJSONInt32& Time() const { return first_; }
    TQVJSONInt32& Increment() const { return second_; }
};

class TQVJSONBinary : public TJSONTwoParts<TQVJSONBinary, TQVJSONBytes, TQVJSONInt32, jtBinary> {
public:
    static constexpr std::string_view Keys[] = {"binary", "type"};
    TQVJSONBytes& Data() const { return first_; }
    TQVJSONInt32& Subtype() const { return second_; }
};

class TQVJSONDBPointer : public TJSONTwoParts<TQVJSONDBPointer, TQVJSONString, TQVJSONObjectId, jtDBPointer> {
public:
    static constexpr std::string_view Keys[] = {"ref", "id"};
    TQVJSONString& Ref() const { return first_; }
    TQVJSONObjectId& Id() const { return second_; }
};

class TQVJSONJavaCode : public TQVJSONValue {
public:
    TQVJSONJavaCode() : TQVJSONValue(jtJavaCode) { Hold(code_); }
    TQVJSONJavaCode(const TQVJSONJavaCode& other) : TQVJSONValue(other), code_(other.code_) { Hold(code_); }

    TQVJSONString& Code() const { return code_; }

    TJSONValueRef Clone() const override { return std::make_unique<TQVJSONJavaCode>(*this); }
    void Assign(const TQVJSONValue& source) override {
        code_.Assign(dynamic_cast<const TQVJSONJavaCode&>(source).code_);
    }
    bool IsEqual(const TQVJSONValue& other) const override {
        return other.Tag() == jtJavaCode && code_.IsEqual(static_cast<const TQVJSONJavaCode&>(other).code_);
    }

protected:
    bool VisitParts(const TVisitor& visitor) const override { return visitor("code", code_); }

private:
    mutable TQVJSONString code_;
};

}  // namespace lumaris
