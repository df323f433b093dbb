// One value of any kind: a connection property, a parameter's value, a default.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/Bcd.h"
#include "base/Bytes.h"
#include "base/SharedObject.h"
#include "base/TimeStamp.h"

namespace lumaris {

class TVariant;

struct TNull {
    friend bool operator==(TNull, TNull) = default;
};
// An amount of money in ten-thousandths.
struct TCurrency {
    int64_t TenThousandths = 0;
    friend bool operator==(TCurrency, TCurrency) = default;
};
using TVariantArray = std::shared_ptr<std::vector<TVariant>>;

// The numbers by which messages and converters name the kinds.
enum class TVariantType : int {
    Empty = 0,
    Null = 1,
    Int16 = 2,
    Int32 = 3,
    Single = 4,
    Double = 5,
    Currency = 6,
    Date = 7,
    Boolean = 11,
    Int8 = 16,
    UInt8 = 17,
    UInt16 = 18,
    UInt32 = 19,
    Int64 = 20,
    UInt64 = 21,
    Text = 256,
    WideText = 258,
    Bcd = 271,
    TimeStamp = 272,
    TimeStampOffset = 273,
    Array = 0x200C,
    Bytes = 0x2011,
    SharedObject = 0x400D,
};

class TVariant {
public:
    using Storage =
        std::variant<std::monostate, TNull, bool, int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t,
                     uint64_t, float, double, TCurrency, TDateTime, TBcd, TSQLTimeStamp, TSQLTimeStampOffset,
                     std::string, std::u16string, TBytes, TRef<TSharedObject>, TVariantArray>;

    TVariant() = default;
    template <class T>
    requires(!std::is_same_v<std::remove_cvref_t<T>, TVariant> && !std::is_pointer_v<std::decay_t<T>> &&
             std::is_constructible_v<Storage, T>) TVariant(T&& value)
        : value_(std::forward<T>(value)) {}
    TVariant(const char* text) : value_(std::string(text)) {}
    TVariant(const char16_t* text) : value_(std::u16string(text)) {}
    TVariant(std::string_view text) : value_(std::string(text)) {}

    TVariantType Type() const;
    bool IsEmpty() const { return value_.index() == 0; }
    bool IsNull() const { return value_.index() == 1; }
    bool HasValue() const { return value_.index() > 1; }  // neither empty nor null
    bool IsText() const { return Is<std::string>() || Is<std::u16string>(); }
    bool IsInteger() const;  // any integer kind; Boolean is none

    // The value when it is stored as exactly T, and null otherwise.
    template <class T>
    const T* Get() const {
        return std::get_if<T>(&value_);
    }
    template <class T>
    T* Get() {
        return std::get_if<T>(&value_);
    }
    template <class T>
    bool Is() const {
        return std::holds_alternative<T>(value_);
    }

    // The value as another kind. Numbers convert into each other (a fraction rounds to
    // the nearest, halves to even) and into and out of text; Booleans are -1 and 0 as
    // numbers, "True" and "False" as text. Null and empty, shared objects and arrays
    // raise EVariantError; text that is no number, or a number out of range, raises
    // EConvertError.
    int64_t AsInt64() const;
    uint64_t AsUInt64() const;
    int32_t AsInt32() const;
    double AsDouble() const;
    bool AsBool() const;                   // numbers: not 0; text: "True"/"False" or a number
    TBcd AsBcd() const;                    // other kinds than numbers and text: EConvertError
    std::string AsText() const;            // empty and null give ""
    TBytes AsBytes() const;                // text gives its UTF-8 bytes
    TRef<TSharedObject> AsObject() const;  // empty and null give none

    // Same kind and same value; integers compare across widths, texts across encodings.
    friend bool operator==(const TVariant& a, const TVariant& b);

    const Storage& Value() const { return value_; }

private:
    Storage value_;
};

}  // namespace lumaris
