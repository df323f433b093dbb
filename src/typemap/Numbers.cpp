/*
 * Converts numbers between integers, floats, decimals, Booleans, text and variants. A source is
 * first read into a TNumber, which holds a wide integer, a long double or a decimal, and PutNumber
 * passes it to the writer for the destination's kind, where range, precision and scale are
 * checked. The writers share one rule: a faulty value is reported, and a clamped, cut or zero
 * value is stored only if errors are ignored. Text and variants may skip TNumber for integers and
 * Booleans, so that their own faults can be told apart.
 */
#include "typemap/Numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr size_t kMaxNumberText = 255;
constexpr long double kMaxSingle = 3.4E38L;
constexpr int64_t kMaxWholeInBCD = 922337203685477;  // times 10000 it still fits 64 bits

// Needs the eight integer codes in a row, the signed ones first and each group in order of size:
// the remainder 0 to 3 gives 1, 2, 4 or 8 bytes.
constexpr int SizeOfInteger(uint16_t type) { return 1 << (type - fdtInt8) % 4; }
constexpr bool IsUnsigned(uint16_t type) { return type >= fdtUInt8; }

// A value and what is wrong with it.
template <class T>
struct TChecked {
    T Value{};
    TConvertStatus Status = csSuccess;
};

// --- between the kinds of numbers ---

TChecked<TWhole> WholeOf(TWhole value, uint16_t) { return {value}; }

// The window of 64 bits comes first: a value beyond it counts as 0.
TChecked<TWhole> WholeOf(long double value, uint16_t dest) {
    // NaN takes the lowest 64-bit value, which PutWhole then clamps to the minimum of the
    // destination.
    if (std::isnan(value)) return {std::numeric_limits<int64_t>::min(), csFractionTruncated};
    bool isUnsigned = dest == fdtUInt64;
    // For fdtUInt64 the window is 0 up to 2^64, for other types -2^63 up to 2^63, the upper end
    // excluded. Narrower limits are left to PutWhole.
    if (value >= (isUnsigned ? 0x1p64L : 0x1p63L) || value < (isUnsigned ? 0 : -0x1p63L)) return {0, csValueOutOfRange};
    long double whole = std::trunc(value);
    // Cut toward zero: 2.7 gives 2 and -2.7 gives -2, both with csFractionTruncated.
    return {TWhole(whole), whole == value ? csSuccess : csFractionTruncated};
}

TChecked<TWhole> WholeOf(const TBcd& value, uint16_t) {
    TWhole whole = 0;
    constexpr TWhole enough = TWhole(1) << 100;  // out of every range
    // Takes the digits in front of the point. The early stop keeps long decimals from overflowing
    // TWhole; the unfinished number is still too large for any destination, so PutWhole clamps it
    // properly.
    for (int i = 0; i < value.Precision - value.Places() && whole < enough; ++i) whole = whole * 10 + value.Digit(i);
    return {value.Negative() ? -whole : whole, IsBcdInteger(value) ? csSuccess : csFractionTruncated};
}

// Decimal text, "Inf" or "Nan" as a float of T's precision; beyond its range infinity or 0.
template <class T>
bool ParseReal(std::string_view text, long double& value) {
    text = Trim(text);
    if (text.size() > kMaxNumberText) return false;
    // The sign is taken off by hand, because from_chars doesn't accept a leading '+'.
    bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
    T magnitude;
    if (SameText(text, "Inf")) {
        magnitude = std::numeric_limits<T>::infinity();
    } else if (SameText(text, "Nan")) {
        magnitude = std::numeric_limits<T>::quiet_NaN();
    } else {
        // Keeps from_chars from accepting its own spellings of infinity and NaN, and refuses a
        // second minus sign.
        if (text.find_first_not_of("0123456789.eE+-") != text.npos || text.starts_with('-')) return false;
        auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), magnitude);
        // An empty text fails here, and so does one with anything left over behind the number.
        if (error == std::errc::invalid_argument || end != text.data() + text.size()) return false;
        // Out of range can mean too large or too small. The leading sign is gone, so a '-' still
        // in the text belongs to the exponent: "1e999" gives infinity, "1e-999" gives 0.
        if (error != std::errc()) magnitude = text.find('-') == text.npos ? std::numeric_limits<T>::infinity() : 0;
    }
    value = isNegative ? -magnitude : magnitude;
    return true;
}

bool ParseReal(std::string_view text, uint16_t dest, long double& value) {
    return dest == fdtExtended ? ParseReal<long double>(text, value) : ParseReal<double>(text, value);
}

long double RealOf(const TNumber& number, uint16_t dest) {
    if (auto real = std::get_if<long double>(&number)) return *real;
    if (auto whole = std::get_if<TWhole>(&number)) return static_cast<long double>(*whole);
    // A decimal goes through its text, so that it is rounded to the precision of the destination.
    long double value = 0;
    ParseReal(BcdToText(std::get<TBcd>(number)), dest, value);
    return value;
}

// The 15 digits that the float's text shows.
TChecked<TBcd> DecimalOf(const TNumber& number) {
    if (auto decimal = std::get_if<TBcd>(&number)) return {*decimal};
    // The two branches together cover the signed and the unsigned 64-bit range; values from 2^63
    // up would not fit the signed call.
    if (auto whole = std::get_if<TWhole>(&number))
        return {*whole < 0 ? BcdFromInt64(int64_t(*whole)) : BcdFromUInt64(uint64_t(*whole))};
    TChecked<TBcd> result;
    if (!TryBcdFromText(ExtendedToText(std::get<long double>(number)), result.Value)) result.Status = csValueOutOfRange;
    return result;
}

// --- into the destinations ---

// The first fault counts, or the last one for texts.
TConvertStatus PutWhole(TConvertInfo& info, uint16_t dest, TChecked<TWhole> whole, bool lastFaultCounts = false) {
    if (whole.Status != csSuccess && !info.IgnoreConvertErrors) return whole.Status;
    // A signed type gives one bit to the sign: Int8 has 7 bits, so max is 127 and min is -128;
    // UInt8 has 8 and goes from 0 to 255.
    int size = SizeOfInteger(dest), bits = 8 * size - !IsUnsigned(dest);
    TWhole max = (TWhole(1) << bits) - 1, min = IsUnsigned(dest) ? TWhole(0) : -max - 1;
    TWhole value = std::clamp(whole.Value, min, max);
    if (value != whole.Value) {
        if (!info.IgnoreConvertErrors) return csValueOutOfRange;
        // The text "300.5" for an Int8 has lost its fraction and is too large. As text it reports
        // csValueOutOfRange; a float of that value would report csFractionTruncated.
        if (whole.Status == csSuccess || lastFaultCounts) whole.Status = csValueOutOfRange;
    }
    // Copies the low bytes of the wide integer, which lie first on a little-endian machine. The
    // clamp has made sure that the rest holds nothing but the sign.
    std::memcpy(info.Dest, &value, size_t(size));
    return whole.Status;
}

TConvertStatus PutReal(TConvertInfo& info, uint16_t dest, long double value) {
    switch (dest) {
        case fdtSingle:
            // Infinity is caught here, but NaN compares false and is stored as NaN.
            if (std::fabs(value) > kMaxSingle) {
                if (info.IgnoreConvertErrors) Store<float>(info.Dest, float(std::copysign(kMaxSingle, value)));
                return csValueOutOfRange;
            }
            Store<float>(info.Dest, float(value));
            break;
        // An extended has 10 significant bytes; the rest of a long double is padding.
        case fdtExtended: std::memcpy(info.Dest, &value, 10); break;
        default: Store<double>(info.Dest, double(value));
    }
    return csSuccess;
}

// Ten-thousandths. Places behind the fourth are cut; they count as a fault when, read as
// text, they are above `tolerance`.
TConvertStatus PutBCD(TConvertInfo& info, const TNumber& number, std::string_view tolerance = "") {
    constexpr TWhole max = std::numeric_limits<int64_t>::max(), min = std::numeric_limits<int64_t>::min();
    constexpr long double maxReal = kMaxWholeInBCD;
    TConvertStatus status = csSuccess;
    TWhole value = 0;
    auto real = std::get_if<long double>(&number);
    // NaN leaves the value at 0 when errors are ignored.
    if (real && std::isnan(*real)) {
        status = csFractionTruncated;
    } else if (real && std::fabs(*real) > maxReal) {
        status = csValueOutOfRange;
        value = TWhole(kMaxWholeInBCD) * (*real < 0 ? -10000 : 10000);
    } else if (auto whole = std::get_if<TWhole>(&number)) {
        // Clamped before the multiplication, so that the product fits the 64 bits that are stored.
        TWhole fitting = std::clamp<TWhole>(*whole, -kMaxWholeInBCD, kMaxWholeInBCD);
        if (fitting != *whole) status = csValueOutOfRange;
        value = fitting * 10000;
    } else {
        TBcd decimal = DecimalOf(number).Value;
        std::string text = BcdToText(decimal);
        size_t point = text.find('.');
        std::string places = point == text.npos ? "" : text.substr(point + 1);
        // Without trailing zeros any place left behind the fourth is a real loss. If there are
        // only zeros, npos + 1 is 0 and the text becomes empty.
        places.resize(places.find_last_not_of('0') + 1);
        // Comparing as text orders digits behind the point correctly: with the tolerance "09" the
        // rest "05" passes and "1" is a fault. An empty tolerance lets no rest pass.
        if (places.size() > 4 && places.substr(4) > tolerance) status = csFractionTruncated;
        // Filled up to four places, "5" becomes 5000, so 12.5 is stored as 12 * 10000 + 5000 =
        // 125000.
        places.resize(4, '0');
        TWhole fraction = std::stoi(places);
        // The fraction gets its sign separately, since the whole part of -0.5 is 0 and has none.
        value = WholeOf(decimal, fdtBCD).Value * 10000 + (decimal.Negative() ? -fraction : fraction);
        if (TWhole fitting = std::clamp(value, min, max); fitting != value) {
            status = csValueOutOfRange;
            value = fitting;
        }
    }
    // A length and scale of 0 together mean no limit. With scale 2, 12.3456 is 123456; the
    // remainder by 100 is 56, which leaves 123400. The remainder has the sign of the value, so
    // negative numbers are cut toward zero too.
    if ((info.DestLen > 0 || info.DestScale > 0) && info.DestScale >= 0 && info.DestScale < 4) {
        constexpr int divisors[] = {10000, 1000, 100, 10};
        if (TWhole rest = value % divisors[info.DestScale]; rest != 0) {
            value -= rest;
            if (status == csSuccess) status = csInvalidValueScale;
        }
    }
    if (status == csSuccess || info.IgnoreConvertErrors) Store<int64_t>(info.Dest, int64_t(value));
    return status;
}

// Cut to the scale; the largest value of the precision in place of one that has more digits.
TConvertStatus PutFMTBCD(TConvertInfo& info, TChecked<TBcd> decimal) {
    auto [value, status] = decimal;
    int precision = info.DestLen, scale = info.DestScale;
    if (scale >= 0 && (precision > 0 || scale > 0) && GetBcdScaleUsed(value) > scale) {
        // Keeps the digits in front of the point: 12.345 at scale 2 needs a precision of 2 + 2. At
        // scale 0 at least one digit must remain, as in 0.57, which becomes 0.
        int whole = std::max(value.Precision - value.Places(), scale > 0 ? 0 : 1);
        NormalizeBcd(value, value, whole + scale, scale);
        status = csInvalidValueScale;
    }
    // Checked after the cut, so that removed places don't count as digits.
    if (precision > 0 && GetBcdSignificantDigits(value) > precision) {
        std::string text = value.Negative() ? "-" : "";
        scale = std::max(scale, 0);
        // Precision 5 with scale 2 gives 999.99; when the scale uses up the precision, as in 2 and
        // 2, it is 0.99.
        text += scale < precision ? std::string(size_t(precision - scale), '9') : "0";
        if (scale > 0) text += "." + std::string(size_t(scale), '9');
        value = BcdFromText(text);
        status = csValueOutOfRange;
    }
    if (status == csSuccess || info.IgnoreConvertErrors) Store<TBcd>(info.Dest, value);
    return status;
}

TConvertStatus PutBoolean(TConvertInfo& info, TChecked<bool> value) {
    if (value.Status == csSuccess || info.IgnoreConvertErrors) Store<int16_t>(info.Dest, value.Value ? -1 : 0);
    return value.Status;
}

// --- texts ---

// "42", "$2A", "0x2A", "x2A", "%101010", "&52". Other radixes than 10 give the 64 bits as
// they stand.
bool ParseWhole(std::string_view text, bool isUnsigned, TWhole& value) {
    text = text.substr(0, text.find('\0'));
    if (text.size() > kMaxNumberText) return false;
    bool isNegative = text.starts_with('-');
    // Not yet a failure for the caller: WholeOfText tries the text once more as a float.
    if (isNegative && isUnsigned) return false;
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);

    static constexpr struct {
        std::string_view Prefix;
        int Radix;
    } radixes[] = {{"0x", 16}, {"0X", 16}, {"$", 16}, {"x", 16}, {"X", 16}, {"%", 2}, {"&", 8}};
    int radix = 10;
    for (const auto& known : radixes) {
        if (!text.starts_with(known.Prefix)) continue;
        text.remove_prefix(known.Prefix.size());
        radix = known.Radix;
        break;
    }
    uint64_t magnitude;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), magnitude, radix);
    if (error != std::errc() || end != text.data() + text.size()) return false;
    // "$FFFFFFFFFFFFFFFF" is -1 for a signed destination and 2^64 - 1 for an unsigned one. A
    // decimal keeps its magnitude, so that the range check below can refuse 9223372036854775808.
    value = isUnsigned || radix == 10 ? TWhole(magnitude) : TWhole(int64_t(magnitude));
    if (isNegative) value = -value;
    return isUnsigned || (value >= INT64_MIN && value <= INT64_MAX);
}

TChecked<TWhole> WholeOfText(std::string_view text, uint16_t dest) {
    TWhole whole;
    if (ParseWhole(text, dest == fdtUInt64, whole)) return {whole};
    // The second try serves texts like "12.0" or "1e3", and integers beyond 64 bits, which are
    // then reported as out of range and not as unreadable. "Nan" counts as unreadable.
    long double real;
    if (!ParseReal<long double>(text, real) || std::isnan(real)) return {0, csInvalidIntegerValue};
    return WholeOf(real, dest);
}

TChecked<bool> BooleanOfText(std::string_view text) {
    long double number;
    // Numbers come first: "0" is false and "2.5" is true. A word other than True or False gives
    // false with a fault.
    if (ParseReal<long double>(text, number)) return {number != 0};
    if (SameText(text, "True")) return {true};
    return {false, SameText(text, "False") ? csSuccess : csInvalidBooleanValue};
}

// The number whose text is the shortest that gives the same float: 0.1, not 0.100000001490116.
double DecimalSingle(float value) {
    // Infinity and NaN have no decimal digits to go through.
    if (!std::isfinite(value)) return value;
    char buffer[32];
    auto written = std::to_chars(buffer, buffer + sizeof buffer, value);
    return ToDouble({buffer, size_t(written.ptr - buffer)});
}

// Runs a conversion that raises when the variant can't serve.
template <class F>
auto Try(F convert, TConvertStatus failure) -> TChecked<decltype(convert())> {
    // Catches EError alone; other exceptions pass. On failure the value is the zero of its type.
    try {
        return {convert()};
    } catch (const EError&) { return {{}, failure}; }
}

}  // namespace

TNumber LoadNumber(uint16_t type, const void* source, uint16_t dest) {
    switch (type) {
        case fdtInt8: return TWhole(Load<int8_t>(source));
        case fdtInt16: return TWhole(Load<int16_t>(source));
        case fdtInt32: return TWhole(Load<int32_t>(source));
        case fdtInt64: return TWhole(Load<int64_t>(source));
        case fdtUInt8: return TWhole(Load<uint8_t>(source));
        case fdtUInt16: return TWhole(Load<uint16_t>(source));
        case fdtUInt32: return TWhole(Load<uint32_t>(source));
        case fdtUInt64: return TWhole(Load<uint64_t>(source));
        case fdtBoolean: return TWhole(Load<uint16_t>(source) != 0);
        case fdtSingle: {
            // A decimal destination would otherwise show the binary error of the float: 0.1 must
            // arrive as 0.1. Other destinations get the exact value.
            const bool toDecimal = dest == fdtBCD || dest == fdtFMTBCD;
            return static_cast<long double>(toDecimal ? DecimalSingle(Load<float>(source)) : Load<float>(source));
        }
        case fdtExtended: {
            // Zeroed first, because the copy fills just 10 of its bytes.
            long double value = 0;
            std::memcpy(&value, source, 10);
            return value;
        }
        case fdtBCD: {
            TBcd value = BcdFromInt64(Load<int64_t>(source));
            // The integer counts ten-thousandths, so four places are set beside the sign: 12500
            // becomes 1.2500.
            value.SignPlaces |= 4;
            return value;
        }
        case fdtFMTBCD: return Load<TBcd>(source);
        default: return static_cast<long double>(Load<double>(source));
    }
}

std::string NumberText(uint16_t type, const void* source) {
    switch (type) {
        // Handled apart, because the signed cast at the end would turn values from 2^63 up into
        // negative ones.
        case fdtUInt64: return std::to_string(Load<uint64_t>(source));
        case fdtBoolean: return Load<uint16_t>(source) ? "True" : "False";
        case fdtSingle: return DoubleToText(DecimalSingle(Load<float>(source)));
        case fdtFloat:
        case fdtCurrency: return DoubleToText(Load<double>(source));
        case fdtBCD: {
            std::string text = BcdToText(std::get<TBcd>(LoadNumber(type, source)));  // always four places
            // The point is always there to stop the search, so zeros in front of it survive:
            // "100.0000" becomes "100." and then "100".
            text.resize(text.find_last_not_of('0') + 1);
            if (text.back() == '.') text.pop_back();
            return text;
        }
        case fdtFMTBCD: return BcdToText(Load<TBcd>(source));
        default: break;
    }
    TNumber number = LoadNumber(type, source);
    if (auto real = std::get_if<long double>(&number)) return ExtendedToText(*real);
    return std::to_string(int64_t(std::get<TWhole>(number)));
}

TVariant NumberVariant(uint16_t type, const void* source) {
    switch (type) {
        case fdtInt8: return Load<int8_t>(source);
        case fdtInt16: return Load<int16_t>(source);
        case fdtInt32: return Load<int32_t>(source);
        case fdtInt64: return Load<int64_t>(source);
        case fdtUInt8: return Load<uint8_t>(source);
        case fdtUInt16: return Load<uint16_t>(source);
        case fdtUInt32: return Load<uint32_t>(source);
        case fdtUInt64: return Load<uint64_t>(source);
        case fdtBoolean: return Load<uint16_t>(source) != 0;
        // Floats and decimals all become a double; digits of a decimal beyond its precision are
        // lost.
        default: return double(RealOf(LoadNumber(type, source), fdtFloat));
    }
}

TConvertStatus PutNumber(TConvertInfo& info, uint16_t dest, const TNumber& number) {
    auto whole = [&] { return std::visit([&](const auto& value) { return WholeOf(value, dest); }, number); };
    if (IsIntegerType(dest)) return PutWhole(info, dest, whole());
    if (IsRealType(dest)) return PutReal(info, dest, RealOf(number, dest));
    if (dest == fdtBCD) return PutBCD(info, number);
    if (dest == fdtFMTBCD) return PutFMTBCD(info, DecimalOf(number));
    // A float is tested as it is, so 0.5 is true. A decimal is tested by its whole part: 0.5 gives
    // false with csFractionTruncated.
    if (auto real = std::get_if<long double>(&number)) return PutBoolean(info, {*real != 0});
    return PutBoolean(info, {whole().Value != 0, whole().Status});
}

// Up to 0.09 of a ten-thousandth is taken as noise of the binary float and cut without a fault.
TConvertStatus PutCurrencyAsBCD(TConvertInfo& info, long double amount) { return PutBCD(info, amount, "09"); }

TConvertStatus PutNumberText(TConvertInfo& info, uint16_t dest, std::string_view text) {
    text = Trim(text);
    if (IsIntegerType(dest)) return PutWhole(info, dest, WholeOfText(text, dest), true);
    if (dest == fdtBoolean) return PutBoolean(info, BooleanOfText(text));
    TNumber number = TWhole(0);
    bool isNumber;
    if (IsRealType(dest)) isNumber = ParseReal(text, dest, number.emplace<long double>());
    else isNumber = TryBcdFromText(text.substr(0, kMaxNumberText), number.emplace<TBcd>());
    if (isNumber) return PutNumber(info, dest, number);
    // Stores the destination's own form of 0; the result is dropped, because the unreadable text
    // is the fault to report.
    if (info.IgnoreConvertErrors) PutNumber(info, dest, TWhole(0));
    return csInvalidNumericValue;
}

TConvertStatus PutNumberVariant(TConvertInfo& info, uint16_t dest, const TVariant& value) {
    if (IsIntegerType(dest)) {
        auto whole = Try(
            [&]() -> TWhole {
                if (dest == fdtUInt64) return value.AsUInt64();
                // fdtUInt32 is read through 64 bits, as its upper half doesn't fit an int32_t.
                // Smaller types are read as 32 bits and left to PutWhole for the range check.
                return dest == fdtInt64 || dest == fdtUInt32 ? value.AsInt64() : value.AsInt32();
            },
            csInvalidIntegerValue);
        return PutWhole(info, dest, whole);
    }
    if (dest == fdtBoolean) return PutBoolean(info, Try([&] { return value.AsBool(); }, csInvalidBooleanValue));
    // Exact values keep all their digits in a decimal.
    bool isExact = value.IsInteger() || value.IsText() || value.Is<TBcd>() || value.Is<TCurrency>();
    auto number = Try(
        [&]() -> TNumber {
            if (!IsRealType(dest) && isExact) return value.AsBcd();
            return static_cast<long double>(value.AsDouble());
        },
        csInvalidNumericValue);
    if (number.Status == csSuccess) return PutNumber(info, dest, number.Value);
    if (info.IgnoreConvertErrors) PutNumber(info, dest, TWhole(0));
    return number.Status;
}

TConvertStatus FitNumberText(std::string& text, int32_t length) {
    size_t room = size_t(std::max(length, 0));
    if (text.size() <= room) return csSuccess;
    // The shortest useful number: one digit, with its sign if it has one.
    size_t oneDigit = text.starts_with('-') ? 2 : 1;
    if (size_t exponent = text.find('E'); exponent != text.npos && text.size() - exponent + oneDigit <= room) {
        // The exponent must survive, so places are cut in front of it: "1.23456E-10" with room for
        // 8 keeps 8 - 4 = 4 characters and becomes "1.23E-10". A point left at the end is dropped
        // as well.
        size_t kept = room - (text.size() - exponent);
        if (text[kept - 1] == '.') --kept;
        text.erase(kept, exponent - kept);
        return csFractionTruncated;
    } else {
        size_t point = exponent == text.npos ? text.find('.') : text.npos;
        text.resize(room);
        // If the point was at or before the cut, just places were lost: "123.45" with room for 3
        // is "123". With room for 2 it would be "12", which is an overflow, and so is a number
        // that lost its exponent.
        return point <= room ? csFractionTruncated : csValueOverflow;
    }
}

}  // namespace lumaris
