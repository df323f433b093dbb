/*
 * Turns the value of a TVariant into the type a caller asks for, and compares two variants. Each
 * conversion visits the stored alternative with a set of lambdas, one for each kind it accepts,
 * and a last one that raises an error for the rest. Integers, amounts and decimals reach an
 * integer without passing through a double, so that no digits are lost, and what doesn't fit
 * raises EConvertError instead of wrapping. AsInt32, AsBool and AsBytes build on the wider
 * conversions and share their rules.
 */
#include "base/Variant.h"

#include <cmath>

#include "base/Text.h"

namespace lumaris {

namespace {

// Joins lambdas into one overload set for std::visit. A lambda for the exact type, or one with a
// constraint, wins over the plain `const auto&`, which therefore gets only what no other line
// takes.
template <class... F>
struct Overload : F... {
    using F::operator()...;
};
template <class... F>
Overload(F...) -> Overload<F...>;

// To C++ bool is arithmetic too; it is kept out because the conversions give it a meaning of its
// own, such as -1 for true.
template <class T>
constexpr bool IsNumber = std::is_arithmetic_v<T> && !std::is_same_v<T, bool>;

[[noreturn]] void BadCast() { throw EVariantError("Invalid variant type cast"); }
[[noreturn]] void OutOfRange() { throw EConvertError("Value is out of range"); }

// T is int64_t or uint64_t.
template <class T>
T RoundTo(double value) {
    // In the default rounding mode halves go to the even neighbour: 2.5 becomes 2 and 3.5 becomes
    // 4.
    double rounded = std::nearbyint(value);
    // The first double beyond T. The largest T itself has no exact double, so the test must be
    // "less than"; written with "!", it also catches NaN.
    constexpr double limit = std::is_signed_v<T> ? 0x1p63 : 0x1p64;
    if (!(rounded < limit) || rounded < (std::is_signed_v<T> ? -0x1p63 : 0.0)) OutOfRange();
    return T(rounded);
}

template <class T, class N>
T ConvertNumber(N value) {
    if constexpr (std::is_floating_point_v<N>) {
        return RoundTo<T>(value);
    } else {
        // Compares by value, whatever the signs: -1 is refused for uint64_t instead of becoming a
        // huge number.
        if (!std::in_range<T>(value)) OutOfRange();
        return T(value);
    }
}

// Exact, where a double would lose digits.
template <class T>
T RoundTo(const TBcd& value) {
    const std::string text = BcdToText(value);
    // Without a point the whole text is the integer part. `start` skips the minus sign, since the
    // magnitude is parsed as unsigned.
    const size_t point = std::min(text.find('.'), text.size()), start = value.Negative();
    std::string_view fraction(text);
    fraction.remove_prefix(std::min(point + 1, text.size()));
    while (fraction.ends_with('0')) fraction.remove_suffix(1);
    uint64_t size;
    if (!TryToUInt64(text.substr(start, point - start), size)) OutOfRange();
    // Digits compare as text once the trailing zeros are gone: "49" < "5" < "51". An exact half
    // goes to the even neighbour, as with doubles: 2.5 gives 2, 3.5 gives 4, 2.51 gives 3.
    if (fraction > "5" || (fraction == "5" && size % 2)) {
        // Rounding up the largest uint64_t wraps to 0.
        if (++size == 0) OutOfRange();
    }
    if (!value.Negative()) {
        if (!std::in_range<T>(size)) OutOfRange();
        return T(size);
    }
    // A negative number may reach 2^63 in int64_t, one more than a positive one. For uint64_t only
    // what rounded to 0 passes, such as -0.4.
    if (size > (std::is_signed_v<T> ? uint64_t(1) << 63 : 0)) OutOfRange();
    // Negated while unsigned, because 2^63 has no positive int64_t.
    return T(0 - size);
}

template <class T>
T ParseInteger(const std::string& text) {
    TBcd value;
    return TryBcdFromText(text, value) ? RoundTo<T>(value) : RoundTo<T>(ToDouble(text));
}

// A float is good for about 7 digits; with 15, 0.1f would read 0.100000001490116.
template <class N>
std::string NumberText(N value) {
    if constexpr (std::is_floating_point_v<N>) return DoubleToText(value, std::is_same_v<N, float> ? 7 : 15);
    else return std::to_string(value);
}

// Unsigned values need their own call: the upper half of uint64_t would turn negative in an
// int64_t.
template <class N>
TBcd NumberToBcd(N value) {
    if constexpr (std::is_floating_point_v<N>) return BcdFromDouble(value);
    else if constexpr (std::is_signed_v<N>) return BcdFromInt64(value);
    else return BcdFromUInt64(value);
}

std::string AmountText(TCurrency value) {
    bool negative = value.TenThousandths < 0;
    // Negated as unsigned, since the smallest int64_t has no positive counterpart.
    uint64_t size = negative ? 0 - uint64_t(value.TenThousandths) : uint64_t(value.TenThousandths);
    // The four decimals are always written first, so the point stops the loop below before it
    // reaches the integer part: 100000 goes from "10.0000" to "10." and then "10", -12500 becomes
    // "-1.25".
    std::string text = Format("%s%u.%04u", negative ? "-" : "", size / 10000, size % 10000);
    while (text.back() == '0') text.pop_back();
    if (text.back() == '.') text.pop_back();
    return text;
}

std::string TimeText(const TSQLTimeStamp& value) {
    std::string text = Format("%04d-%02d-%02d %02d:%02d:%02d", value.Year, value.Month, value.Day, value.Hour,
                              value.Minute, value.Second);
    // Padded to six digits, as the fraction counts microseconds: 1500 is ".001500".
    return value.Fractions ? text + Format(".%06d", value.Fractions) : text;
}

std::string TimeText(const TSQLTimeStampOffset& value) {
    // The sign is written by itself, so the hour goes in as a magnitude: -5 and 30 give " -05:30".
    return TimeText(value.Time) + Format(" %s%02d:%02d", value.TimeZoneHour < 0 ? "-" : "+",
                                         std::abs(value.TimeZoneHour), value.TimeZoneMinute);
}

// What each kind becomes: a line for each. The formatter doesn't know templates of lambdas.
// clang-format off

template <class T>
T ToInteger(const TVariant& variant) {
    // True is -1, which as uint64_t has all bits set. An amount takes the way over its text to a
    // TBcd, so that its halves round exactly. Empty, null, timestamps, bytes, objects and arrays
    // raise EVariantError.
    return std::visit(Overload{
        [](bool value) -> T { return value ? T(-1) : 0; },
        []<class N>(const N& value) -> T requires IsNumber<N> { return ConvertNumber<T>(value); },
        [](TCurrency value) -> T { return RoundTo<T>(BcdFromText(AmountText(value))); },
        [](TDateTime value) -> T { return RoundTo<T>(value.Days); },
        [](const TBcd& value) -> T { return RoundTo<T>(value); },
        [](const std::string& text) -> T { return ParseInteger<T>(text); },
        [](const std::u16string& text) -> T { return ParseInteger<T>(Utf16ToUtf8(text)); },
        [](const auto&) -> T { BadCast(); },
    }, variant.Value());
}

}  // namespace

TVariantType TVariant::Type() const {
    using enum TVariantType;
    // Indexed by the position of the alternative, so the order must be that of Storage. The
    // assertion below compares only the number of entries: a new kind has to go to the same place
    // in both.
    static constexpr TVariantType types[] = {
        Empty, Null, Boolean,
        Int8, Int16, Int32, Int64,
        UInt8, UInt16, UInt32, UInt64,
        Single, Double, Currency, Date, Bcd, TimeStamp, TimeStampOffset,
        Text, WideText, Bytes, SharedObject, Array,
    };
    static_assert(std::size(types) == std::variant_size_v<Storage>);
    return types[value_.index()];
}

// A timestamp with an offset gives its wall time; the offset is not applied. Empty and null are
// errors here, not 0.
double TVariant::AsDouble() const {
    return std::visit(Overload{
        [](bool value) -> double { return value ? -1 : 0; },
        []<class N>(const N& value) -> double requires IsNumber<N> { return double(value); },
        [](TCurrency value) { return double(value.TenThousandths) / 10000; },
        [](TDateTime value) { return value.Days; },
        [](const TBcd& value) { return BcdToDouble(value); },
        [](const TSQLTimeStamp& value) { return ToDateTime(value).Days; },
        [](const TSQLTimeStampOffset& value) { return ToDateTime(value.Time).Days; },
        [](const std::string& text) { return ToDouble(text); },
        [](const std::u16string& text) { return ToDouble(Utf16ToUtf8(text)); },
        [](const auto&) -> double { BadCast(); },
    }, value_);
}

// Stricter than the other conversions: booleans and dates are refused as well, with EConvertError
// instead of EVariantError.
TBcd TVariant::AsBcd() const {
    return std::visit(Overload{
        []<class N>(const N& value) -> TBcd requires IsNumber<N> { return NumberToBcd(value); },
        [](const TBcd& value) { return value; },
        [](TCurrency value) { return BcdFromText(AmountText(value)); },
        [](const std::string& text) { return BcdFromText(text); },
        [](const std::u16string& text) { return BcdFromText(Utf16ToUtf8(text)); },
        [](const auto&) -> TBcd { throw EConvertError("Cannot convert type"); },
    }, value_);
}

// Empty and null give an empty text, where the numeric conversions raise an error. The call for
// bytes names the namespace because this member hides the free function AsText.
std::string TVariant::AsText() const {
    return std::visit(Overload{
        [](std::monostate) { return std::string(); },
        [](TNull) { return std::string(); },
        [](bool value) { return std::string(value ? "True" : "False"); },
        []<class N>(const N& value) -> std::string requires IsNumber<N> { return NumberText(value); },
        [](TCurrency value) { return AmountText(value); },
        [](TDateTime value) { return TimeText(ToSQLTimeStamp(value)); },
        [](const TBcd& value) { return BcdToText(value); },
        [](const TSQLTimeStamp& value) { return TimeText(value); },
        [](const TSQLTimeStampOffset& value) { return TimeText(value); },
        [](const std::string& text) { return text; },
        [](const std::u16string& text) { return Utf16ToUtf8(text); },
        [](const TBytes& bytes) { return std::string(lumaris::AsText(bytes)); },
        [](const auto&) -> std::string { BadCast(); },
    }, value_);
}

// clang-format on

bool TVariant::IsInteger() const {
    return std::visit([]<class T>(const T&) { return std::is_integral_v<T> && IsNumber<T>; }, value_);
}

int64_t TVariant::AsInt64() const { return ToInteger<int64_t>(*this); }
uint64_t TVariant::AsUInt64() const { return ToInteger<uint64_t>(*this); }

// Goes through int64_t, so rounding and parsing are the same, and only the range is narrower.
int32_t TVariant::AsInt32() const {
    int64_t value = AsInt64();
    if (!std::in_range<int32_t>(value)) OutOfRange();
    return int32_t(value);
}

bool TVariant::AsBool() const {
    if (auto value = Get<bool>()) return *value;
    // The two words must be tried before AsDouble, which would raise EConvertError for them. Other
    // text counts as a number: "0" is false, "2" is true.
    if (IsText()) {
        std::string text = AsText();
        if (SameText(text, "True")) return true;
        if (SameText(text, "False")) return false;
    }
    return AsDouble() != 0;
}

TBytes TVariant::AsBytes() const {
    if (auto bytes = Get<TBytes>()) return *bytes;
    if (!HasValue()) return {};
    // Other kinds give the characters of their text, not their memory: the integer 12 becomes the
    // bytes 31 32.
    std::string text = AsText();
    return TBytes(text.begin(), text.end());
}

TRef<TSharedObject> TVariant::AsObject() const {
    if (auto object = Get<TRef<TSharedObject>>()) return *object;
    if (!HasValue()) return nullptr;
    BadCast();
}

// Integers of different widths can be equal, and so can the two kinds of text. Otherwise the kinds
// must match: an Int32 of 1 differs from a Double of 1.
bool operator==(const TVariant& a, const TVariant& b) {
    if (a.IsInteger() && b.IsInteger()) {
        return std::visit(
            []<class X, class Y>(const X& x, const Y& y) {
                // std::visit compiles this for each pair of alternatives, so those that aren't
                // integers need a branch too, though the test above keeps them from getting here.
                // cmp_equal keeps -1 apart from the largest uint64_t.
                if constexpr (std::is_integral_v<X> && std::is_integral_v<Y> && IsNumber<X> && IsNumber<Y>)
                    return std::cmp_equal(x, y);
                else return false;
            },
            a.value_, b.value_);
    }
    if (a.IsText() && b.IsText()) return a.AsText() == b.AsText();
    if (a.value_.index() != b.value_.index()) return false;
    return std::visit(
        [&]<class T>(const T& x) {
            // The indexes are equal by now, so std::get finds the same type in `b`.
            const T& y = std::get<T>(b.value_);
            if constexpr (std::is_same_v<T, TBcd>) return CompareBcd(x, y) == 0;
            else return x == y;
        },
        a.value_);
}

}  // namespace lumaris
