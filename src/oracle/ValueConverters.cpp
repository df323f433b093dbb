/*
 * Turns NUMBER and interval values in a record into the common field types and back, and lets
 * large objects pass between the two worlds by sharing them. ValueConverters hands out a table of
 * pairs, each with a function for the way there and one for the way back. Each function reads
 * info.Source, writes info.Dest and answers with a status. In the NUMBER converters that can lose
 * something, a loss leaves the destination untouched unless IgnoreConvertErrors is set; then the
 * nearest usable value is stored and the status still tells of the loss. Decimal text is the
 * common ground for whatever doesn't fit 64 signed bits or a double.
 */
#include "oracle/ValueConverters.h"

#include <charconv>
#include <cstring>
#include <limits>

#include "base/SharedObject.h"
#include "base/Text.h"
#include "memdata/StringHeap.h"
#include "memdata/TimeStamps.h"
#include "oracle/DataTypes.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"
#include "typemap/Numbers.h"

namespace lumaris {

namespace {

TByteView SourceNumber(const TConvertInfo& info) { return OCINumberBytes(info.Source); }

// --- NUMBER to the others ---

// Of a NUMBER asked for as an integer the fraction is dropped. A FLOAT is refused, as other floats are.
TConvertStatus WithoutFraction(const TConvertInfo& info) {
    // A source scale of 127 marks a FLOAT. 12.7 from a NUMBER with scale 2 gives 12 and success,
    // while from a FLOAT it gives csFractionTruncated, and the 12 is stored only with
    // IgnoreConvertErrors.
    constexpr int32_t scaleOfFloats = 127;
    return info.SourceScale == scaleOfFloats ? csFractionTruncated : csSuccess;
}

// T is the value's range, TSlot what a record holds for it.
template <class T, class TSlot>
TConvertStatus ToInteger(TConvertInfo& info) {
    int64_t value = 0;
    TByteView number = SourceNumber(info);
    TNumberFit fit = TOCINumber::ToInt(number, value);
    using TLimits = std::numeric_limits<T>;
    // The first byte of a NUMBER has its high bit set for zero and positive values. The sign is
    // taken from there because `value` can't be relied on after an overflow.
    bool isNegative = !number.empty() && number[0] < 0x80;
    // The upper limit is compared only for narrower types. For eight bytes int64_t is the range
    // itself, and ToInt has already reported what lies beyond it.
    bool fits = fit != TNumberFit::Overflow && value >= int64_t(TLimits::min()) &&
                (sizeof(T) == 8 || value <= int64_t(TLimits::max()));
    if (!fits) {
        if (!info.IgnoreConvertErrors) return csValueOutOfRange;
        // 300 asked for as an int8_t becomes 127 and -300 becomes -128, both still reported as
        // csValueOutOfRange.
        value = int64_t(isNegative ? TLimits::min() : TLimits::max());
    }
    const TConvertStatus status = !fits                          ? csValueOutOfRange
                                  : fit == TNumberFit::Truncated ? WithoutFraction(info)
                                                                 : csSuccess;
    if (status == csSuccess || info.IgnoreConvertErrors) Store<TSlot>(info.Dest, TSlot(value));
    return status;
}

// Goes through text because TOCINumber::ToInt fills a signed value and would call the upper half
// of the unsigned range an overflow. "12.7" is cut at its point to "12" and then parsed.
TConvertStatus ToUInt64(TConvertInfo& info) {
    std::string text = TOCINumber::ToText(SourceNumber(info));
    const size_t point = std::min(text.size(), text.find('.'));
    const TConvertStatus status = point < text.size() ? WithoutFraction(info) : csSuccess;
    text.resize(point);
    uint64_t value = 0;
    // The parse must use up the whole text without an error. An unsigned from_chars takes no minus
    // sign, so "-5" fails here and counts as out of range.
    const char* end = text.data() + text.size();
    // ".5" and "-.5" have no whole digits.
    const bool fits =
        text.empty() || text == "-" || std::from_chars(text.data(), end, value) == std::from_chars_result{end, {}};
    if (!fits) {
        if (!info.IgnoreConvertErrors) return csValueOutOfRange;
        // Below the range the nearest value is 0, above it UINT64_MAX; the infinities "-~" and "~"
        // fall to the same two ends.
        value = text.starts_with('-') ? 0 : UINT64_MAX;
    }
    if (fits && status != csSuccess && !info.IgnoreConvertErrors) return status;
    Store<uint64_t>(info.Dest, value);
    return fits ? status : csValueOutOfRange;
}

// Digits that the binary type can't hold are rounded away without a status, unlike the losses in
// the decimal and integer converters.
template <class T>
TConvertStatus ToReal(TConvertInfo& info) {
    Store<T>(info.Dest, T(TOCINumber::ToReal(SourceNumber(info))));
    return csSuccess;
}

// What is left of a decimal when it is cut to the precision and scale that the destination
// asks for; the largest one that fits when the whole digits are too many.
TConvertStatus FitDecimal(std::string& text, const TConvertInfo& info) {
    TConvertStatus status = csSuccess;
    size_t point = text.find('.');
    size_t places = point == text.npos ? 0 : text.size() - point - 1;
    // With neither a precision nor a scale asked for there is no limit, and the text stays as it
    // is.
    if (info.DestLen <= 0 && info.DestScale <= 0) return status;
    if (info.DestScale >= 0 && places > size_t(info.DestScale)) {
        status = csInvalidValueScale;
        // For a scale of 0 the point goes as well: "123.456" becomes "123", and with a scale of 2
        // it becomes "123.45". Digits are cut, not rounded.
        text.resize(info.DestScale ? point + 1 + info.DestScale : point);
        places = size_t(info.DestScale);
    }
    bool isNegative = text[0] == '-';
    size_t whole = std::min(text.find('.'), text.size()) - isNegative;
    // The zero before the point in "0.5" is no digit of precision, so a destination with precision
    // 2 and scale 2 can still take "0.25".
    if (text[size_t(isNegative)] == '0') whole = 0;
    // "123.456" for precision 5 and scale 2 is cut to "123.45", which has 3 + 2 digits and fits.
    // For precision 4 it doesn't, and the text becomes "99.99", two digits being left before the
    // point.
    if (info.DestLen > 0 && whole + places > size_t(info.DestLen)) {
        size_t scale = size_t(std::max(info.DestScale, 0));
        size_t digits = size_t(info.DestLen) > scale ? size_t(info.DestLen) - scale : 0;
        text = std::string(isNegative ? "-" : "") + (digits ? std::string(digits, '9') : "0");
        if (scale) text += "." + std::string(scale, '9');
        return csValueOutOfRange;
    }
    return status;
}

// The status of FitDecimal decides whether the cut value is stored. A text that TryBcdFromText
// refuses is never stored, not even with IgnoreConvertErrors, since there is no value to put in
// its place.
TConvertStatus ToFMTBCD(TConvertInfo& info) {
    std::string text = NumberToText(SourceNumber(info));
    TConvertStatus status = FitDecimal(text, info);
    TBcd value;
    if (!TryBcdFromText(text, value)) return csValueOutOfRange;
    if (status == csSuccess || info.IgnoreConvertErrors) Store<TBcd>(info.Dest, value);
    return status;
}

// The destination is a 64-bit count of ten-thousandths, so at most four places survive. They are
// cut from the text first, which leaves NumberToTenThousandths nothing to round: 1.23456 gives
// 12345, not 12346.
TConvertStatus ToBCD(TConvertInfo& info) {
    std::string text = NumberToText(SourceNumber(info));
    size_t point = text.find('.');
    TConvertStatus status = csSuccess;
    if (point != text.npos && text.size() - point - 1 > 4) {
        status = csFractionTruncated;
        text.resize(point + 5);
    }
    TConvertInfo scaleOnly;
    scaleOnly.DestScale = info.DestScale;
    // FitDecimal does nothing when both limits are 0, so a length of 38 stands in for the real
    // precision. That way a scale of 0 still cuts "1.5" to "1", while DestLen itself doesn't limit
    // the whole digits.
    scaleOnly.DestLen = info.DestLen > 0 || info.DestScale > 0 ? 38 : 0;
    if (info.DestScale < 4) {
        if (TConvertStatus cut = FitDecimal(text, scaleOnly); cut != csSuccess) status = cut;
    }
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    TOCINumberValue number = TOCINumber::FromText(text);
    try {
        // A number beyond 64 bits throws and is reported as out of range with nothing stored,
        // whatever IgnoreConvertErrors says.
        Store<int64_t>(info.Dest, NumberToTenThousandths(number));
    } catch (const EConvertError&) { return csValueOutOfRange; }
    return status;
}

// Record means that the characters stand in the record itself. Heap means that the record holds a
// pointer to a buffer from info.StringHeap.
enum class TPlace { Record, Heap };

// Texts end with a zero character that the capacity doesn't count.
template <class TChar, TPlace Place>
TConvertStatus StoreText(TConvertInfo& info, std::string text, TConvertStatus ifTooLong) {
    TConvertStatus status = csSuccess;
    // A negative DestLen means no limit. Otherwise it counts characters, and a record must have
    // room for one more, the closing zero.
    if (info.DestLen >= 0 && text.size() > size_t(info.DestLen)) {
        status = ifTooLong;
        if (!info.IgnoreConvertErrors) return status;
        text.resize(size_t(info.DestLen));
    }
    // Characters are widened one by one without decoding, so the text must be plain ASCII, as
    // numbers and intervals are.
    std::basic_string<TChar> result(text.begin(), text.end());
    // DestLen goes in as the capacity and comes out as the length stored. When the text is refused
    // above, it keeps the capacity.
    info.DestLen = int32_t(result.size());
    size_t size = (result.size() + 1) * sizeof(TChar);
    if constexpr (Place == TPlace::Heap) {
        // The new buffer is filled before the old one is given back. The slot must already hold a
        // pointer that DisposeBuf can take.
        char* buffer = info.StringHeap->NewBuf(size);
        std::memcpy(buffer, result.c_str(), size);
        info.StringHeap->DisposeBuf(Load<char*>(info.Dest));
        Store<char*>(info.Dest, buffer);
    } else {
        std::memcpy(info.Dest, result.c_str(), size);
    }
    return status;
}

template <class TChar, TPlace Place>
TConvertStatus ToTextType(TConvertInfo& info) {
    const TByteView number = SourceNumber(info);
    std::string text = NumberToText(number);
    TConvertStatus status = csSuccess;
    if (const size_t room = size_t(info.DestLen); info.DestLen >= 0 && text.size() > room) {
        // Cut before its point, or down to zeros, it would be another number: "1E30" isn't. But zeros
        // are nearer to a small number than digits that have lost their exponent.
        auto scientific = [&] { return DoubleToText(TOCINumber::ToReal(number)); };
        auto keepsExponent = [&](std::string form) { return FitNumberText(form, info.DestLen) != csValueOverflow; };
        // A point beyond the room, or none at all, means that whole digits would be lost:
        // "12345678" for 5 characters can't become "12345". The second test catches small numbers
        // of which only zeros would remain, and turns to the exponent only if that form fits with
        // its exponent whole.
        if (text.find('.') > room || (text.find_first_of("123456789") >= room && keepsExponent(scientific()))) {
            text = scientific();
            // The scientific form comes from a double, which may have fewer digits than the
            // NUMBER. Reading it back and comparing shows whether anything was lost on the way.
            const TOCINumberValue shown = TOCINumber::FromText(text);
            if (TOCINumber::Compare(OCINumberBytes(&shown), number) != 0) status = csFractionTruncated;
        }
        if (const TConvertStatus fit = FitNumberText(text, info.DestLen); fit != csSuccess) status = fit;
        if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    }
    // FitNumberText has already dealt with the length, and `status` holds what was lost, so the
    // answer of StoreText isn't used.
    StoreText<TChar, Place>(info, std::move(text), status);
    return status;
}

template <int Type, class TChar>
TConvertStatus IntervalToTextType(TConvertInfo& info) {
    // The size of the view tells IntervalToText which of the two kinds it has. SourceLen and
    // SourceScale serve as the least number of leading digits and as the decimal places.
    TByteView bytes(static_cast<const uint8_t*>(info.Source), Type == itYearToMonth ? IntervalYMSize : IntervalDSSize);
    return StoreText<TChar, TPlace::Record>(info, IntervalToText(bytes, info.SourceLen, info.SourceScale),
                                            csStringTruncated);
}

// --- and back ---

TConvertStatus Put(TConvertInfo& info, const TOCINumberValue& number) {
    Store<TOCINumberValue>(info.Dest, number);
    return csSuccess;
}

// The slot is narrowed to T before it is widened, so T decides the sign: a 16-bit slot holding
// 0x00FF gives -1 as an int8_t and 255 as a uint8_t.
template <class T, class TSlot>
TConvertStatus FromInteger(TConvertInfo& info) {
    return Put(info, TOCINumber::FromInt(int64_t(T(Load<TSlot>(info.Source)))));
}

// Text keeps the upper half of the range; cast to int64_t for FromInt, 18446744073709551615 would
// become -1.
TConvertStatus FromUInt64(TConvertInfo& info) {
    return Put(info, TOCINumber::FromText(std::to_string(Load<uint64_t>(info.Source))));
}

template <class T>
TConvertStatus FromReal(TConvertInfo& info) {
    return Put(info, TOCINumber::FromReal(Load<T>(info.Source)));
}

TConvertStatus FromFMTBCD(TConvertInfo& info) { return Put(info, TOCINumber::FromBCD(Load<TBcd>(info.Source))); }

// The stored integer counts ten-thousandths, so 12345 is read as "12345E-4", which is 1.2345. No
// double comes between, and every digit is kept.
TConvertStatus FromBCD(TConvertInfo& info) {
    std::string text = Format("%d", Load<int64_t>(info.Source)) + "E-4";
    return Put(info, TOCINumber::FromText(text));
}

// The length comes from SourceLen and not from a closing zero. For Heap the source is the address
// of a pointer, which is followed first; with a length of 0 or less the characters aren't touched.
template <class TChar, TPlace Place>
std::string SourceText(const TConvertInfo& info) {
    const void* source = Place == TPlace::Heap ? Load<const void*>(info.Source) : info.Source;
    std::basic_string<TChar> text(size_t(std::max(info.SourceLen, 0)), TChar());
    if (!text.empty()) std::memcpy(text.data(), source, text.size() * sizeof(TChar));
    if constexpr (sizeof(TChar) == 1) return text;
    else return Utf16ToUtf8(text);
}

template <int Type, class TChar>
TConvertStatus IntervalFromTextType(TConvertInfo& info) {
    const TOCIInterval interval = TOCIInterval::OfText(Type, SourceText<TChar, TPlace::Record>(info));
    std::memcpy(info.Dest, interval.Bytes().data(), interval.Bytes().size());
    return csSuccess;
}

template <class TChar, TPlace Place>
TConvertStatus FromTextType(TConvertInfo& info) {
    try {
        return Put(info, TOCINumber::FromText(SourceText<TChar, Place>(info)));
    } catch (const EConvertError&) {
        // A text that is no number leaves 0 in the destination when errors are ignored, and the
        // status reports it in both cases.
        if (info.IgnoreConvertErrors) Put(info, TOCINumber::FromInt(0));
        return csInvalidNumericValue;
    }
}

// Large values of the common types and of Oracle's are the same objects.
TConvertStatus ShareObject(TConvertInfo& info) {
    auto* source = static_cast<const uint8_t*>(info.Source);
    SetSlotObject(static_cast<uint8_t*>(info.Dest), TRef<TSharedObject>(SlotObject(source)));
    return csSuccess;
}

}  // namespace

// TOCINumber::ToText leaves out the zero before the point. It is added here after any minus sign,
// so ".5" becomes "0.5" and "-.5" becomes "-0.5".
std::string NumberToText(TByteView number) {
    std::string text = TOCINumber::ToText(number);
    if (text.starts_with('.')) text.insert(0, 1, '0');
    else if (text.starts_with("-.")) text.insert(1, 1, '0');
    return text;
}

std::string IntervalToText(TByteView bytes, int digits, int places) {
    // Any size other than IntervalYMSize is taken for a day-to-second interval.
    TOCIInterval interval(bytes.size() == IntervalYMSize ? itYearToMonth : itDayToSecond);
    interval.SetBytes(bytes);
    return interval.ToText(digits, places);
}

// A value with an offset gives its time as written; the offset is dropped and not applied. Types
// that aren't handled here end in EConvertError.
TSQLTimeStamp VariantToTimeStamp(const TVariant& value) {
    if (auto stamp = value.Get<TSQLTimeStamp>()) return *stamp;
    if (auto stamp = value.Get<TSQLTimeStampOffset>()) return stamp->Time;
    if (auto date = value.Get<TDateTime>()) return ToSQLTimeStamp(*date);
    if (value.IsText()) return StrToSQLTimeStamp(value.AsText());
    throw EConvertError("Cannot convert type");
}

TDateTimeBytes VariantToOraDate(const TVariant& value, bool withZone) {
    if (!withZone) return SQLTimeStampToOraDate(VariantToTimeStamp(value));
    // Values that carry an offset must be caught before VariantToTimeStamp, which would lose it.
    // What remains gets an offset of zero.
    if (auto stamp = value.Get<TSQLTimeStampOffset>()) return SQLTimeStampOffsetToOraDate(*stamp);
    if (value.IsText()) return SQLTimeStampOffsetToOraDate(StrToSQLTimeStampOffset(value.AsText()));
    return SQLTimeStampOffsetToOraDate({VariantToTimeStamp(value), 0, 0});
}

// Works on the digits as text, so no double can blur them. 1.23456 splits into "1" and "23456";
// the fifth place, 6, asks for rounding up, "1" + "2345" gives 12345, and the result is 12346.
int64_t NumberToTenThousandths(TByteView number) {
    std::string text = TOCINumber::ToText(number);
    size_t point = text.find('.');
    bool roundUp = false;
    std::string places;
    if (point != text.npos) {
        places = text.substr(point + 1);
        text.resize(point);
        roundUp = places.size() > 4 && places[4] >= '5';
    }
    places.resize(4, '0');
    int64_t value = ToInt64(text + places);
    // Halves go away from zero. The sign is read from the text because the value may have lost it:
    // -0.00005 gives "-0000", which is 0, and must still become -1.
    return !roundUp ? value : text.starts_with('-') ? value - 1 : value + 1;
}

// The third function of an entry leads from the first type to the second, the fourth leads back.
// Large objects are entered both ways round. The table is built on the first call and lives to the
// end of the program, so the reference may be kept.
const std::vector<TOnDemandConverter>& ValueConverters() {
    static const std::vector<TOnDemandConverter> table = {
        {fdtOraBlob, fdtBlob, ShareObject, ShareObject},
        {fdtBlob, fdtOraBlob, ShareObject, ShareObject},
        {fdtBFile, fdtBlob, ShareObject, ShareObject},
        {fdtBlob, fdtBFile, ShareObject, ShareObject},
        {fdtOraClob, fdtMemo, ShareObject, ShareObject},
        {fdtMemo, fdtOraClob, ShareObject, ShareObject},
        {fdtWideOraClob, fdtWideMemo, ShareObject, ShareObject},
        {fdtWideMemo, fdtWideOraClob, ShareObject, ShareObject},
        {fdtNClob, fdtMemo, ShareObject, ShareObject},
        {fdtMemo, fdtNClob, ShareObject, ShareObject},
        {fdtNumber, fdtInt8, ToInteger<int8_t, int16_t>, FromInteger<int8_t, int16_t>},
        {fdtNumber, fdtUInt8, ToInteger<uint8_t, uint16_t>, FromInteger<uint8_t, uint16_t>},
        {fdtNumber, fdtInt16, ToInteger<int16_t, int16_t>, FromInteger<int16_t, int16_t>},
        {fdtNumber, fdtUInt16, ToInteger<uint16_t, uint16_t>, FromInteger<uint16_t, uint16_t>},
        {fdtNumber, fdtInt32, ToInteger<int32_t, int32_t>, FromInteger<int32_t, int32_t>},
        {fdtNumber, fdtUInt32, ToInteger<uint32_t, uint32_t>, FromInteger<uint32_t, uint32_t>},
        {fdtNumber, fdtInt64, ToInteger<int64_t, int64_t>, FromInteger<int64_t, int64_t>},
        {fdtNumber, fdtUInt64, ToUInt64, FromUInt64},
        {fdtNumber, fdtFloat, ToReal<double>, FromReal<double>},
        {fdtNumber, fdtSingle, ToReal<float>, FromReal<float>},
        {fdtNumber, fdtCurrency, ToReal<double>, FromReal<double>},
        {fdtNumber, fdtBCD, ToBCD, FromBCD},
        {fdtNumber, fdtFMTBCD, ToFMTBCD, FromFMTBCD},
        {fdtNumber, fdtString, ToTextType<char, TPlace::Record>, FromTextType<char, TPlace::Record>},
        {fdtNumber, fdtExtString, ToTextType<char, TPlace::Heap>, FromTextType<char, TPlace::Heap>},
        {fdtNumber, fdtWideString, ToTextType<char16_t, TPlace::Record>, FromTextType<char16_t, TPlace::Record>},
        {fdtNumber, fdtExtWideString, ToTextType<char16_t, TPlace::Heap>, FromTextType<char16_t, TPlace::Heap>},
        {fdtIntervalYM, fdtString, IntervalToTextType<itYearToMonth, char>, IntervalFromTextType<itYearToMonth, char>},
        {fdtIntervalYM, fdtWideString, IntervalToTextType<itYearToMonth, char16_t>,
         IntervalFromTextType<itYearToMonth, char16_t>},
        {fdtIntervalDS, fdtString, IntervalToTextType<itDayToSecond, char>, IntervalFromTextType<itDayToSecond, char>},
        {fdtIntervalDS, fdtWideString, IntervalToTextType<itDayToSecond, char16_t>,
         IntervalFromTextType<itDayToSecond, char16_t>},
    };
    return table;
}

}  // namespace lumaris
