// The converters between the common data types.
//
// There is one function for all of them, Convert, which takes the two types; a converter
// is that function with its types filled in. Which pairs are registered says a table.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

#include "memdata/Data.h"
#include "memdata/ValueHelpers.h"
#include "typemap/Buffers.h"
#include "typemap/ConverterManager.h"
#include "typemap/DateTimes.h"
#include "typemap/Numbers.h"

namespace lumaris {

namespace {

// The size of a value as it lies in a record. PutImage copies this many bytes and ToBytes exposes
// them, so it must agree with what Store writes for the type: 4 for a date, 10 for an extended.
int32_t ValueSize(uint16_t type) {
    switch (type) {
        case fdtInt8:
        case fdtUInt8: return 1;
        case fdtDate:
        case fdtTime: return 4;
        case fdtExtended: return 10;
        default: return TTypeRules::Engine().GetBufferSize(type, 0);
    }
}

// The cast is unchecked: the slot must already hold a variant object, also when it is the
// destination.
TVariant& VariantAt(const void* slot) { return static_cast<TVariantObject*>(SlotObject(slot))->Value; }

// --- bytes as the image of a value ---

// An empty blob is a value of zeros, empty bytes are none. What the bytes don't fill of a
// value that is stored all the same is 0.
TConvertStatus PutImage(TConvertInfo& info, uint16_t source, uint16_t dest) {
    TByteView bytes = SourceBytes(info, source);
    bool isBlob = source == fdtBlob;
    auto size = size_t(ValueSize(dest));
    // Big enough for the largest destination, and zeroed, so that short input is filled up with 0.
    // Three bytes for an Int32 leave the fourth at 0 and count as a fault.
    uint8_t image[sizeof(TBcd)] = {};
    std::copy_n(bytes.begin(), std::min(bytes.size(), size), image);
    TConvertStatus status = csSuccess;
    if (bytes.size() != size && !(isBlob && bytes.empty())) status = isBlob ? csInvalidBlobValue : csInvalidBinaryValue;
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;

    switch (dest) {
        // Any nonzero 16 bits become -1, the one form in which true is stored.
        case fdtBoolean: Store<int16_t>(image, Load<int16_t>(image) ? -1 : 0); break;
        case fdtDate:
        case fdtTime:
        case fdtDateTime:
            // A wrong length is not looked at further: the value is replaced as a whole, because a
            // date built from part of its bytes would be arbitrary. An empty blob passes the
            // length test, but as a date its 0 is refused by LoadMoment.
            if (status == csSuccess) status = LoadMoment(dest, image).Status;
            if (status == csSuccess) break;
            if (dest == fdtDateTime) Store<double>(image, double(DateDelta) * MSecsPerDay);
            else Store<int32_t>(image, dest == fdtDate ? DateDelta : 0);
            break;
        case fdtSQLTimeStamp:
        case fdtSQLTimeStampOffset: {
            // Both timestamp types are read as the longer one. For a plain timestamp the zone
            // comes from the zeros behind the copied bytes, so it passes the check of the minutes,
            // and the final copy of `size` bytes leaves it out.
            auto value = Load<TSQLTimeStampOffset>(image);
            // Asked for as a plain timestamp on purpose: with the offset type LoadMoment would
            // shift the time to the local zone, while an image has to keep its own time and zone.
            TMoment moment = LoadMoment(fdtSQLTimeStamp, image);
            if (moment.Status != csSuccess) {
                value.Time = moment.Time;
            } else if (value.TimeZoneMinute < 0 || value.TimeZoneMinute > 59) {
                value.TimeZoneMinute = 0;
                moment.Status = csInvalidSQLTimeStampValue;
            }
            // A wrong length, found earlier, remains the reported fault.
            if (status == csSuccess) status = moment.Status;
            Store<TSQLTimeStampOffset>(image, value);
            break;
        }
        default: break;
    }
    if (status == csSuccess || info.IgnoreConvertErrors) std::memcpy(info.Dest, image, size);
    return status;
}

// --- variants ---

// What a variant holds as bytes. False for kinds that have none.
bool VariantBytes(const TVariant& value, TBytes& bytes) {
    // Null and unassigned variants succeed and leave `bytes` as it came, so the caller has to pass
    // it empty. Numbers give their bytes in memory. Kinds such as decimals and timestamps end in
    // the last branch.
    return std::visit(
        [&]<class T>(const T& held) {
            auto assign = [&](const void* data, size_t size) {
                auto* first = static_cast<const uint8_t*>(data);
                bytes.assign(first, first + size);
                // With the terminator "AB" takes 3 bytes as a std::string and 6 as a
                // std::u16string.
                return true;
            };
            if constexpr (std::is_same_v<T, std::monostate> || std::is_same_v<T, TNull>) return true;
            else if constexpr (std::is_same_v<T, TBytes>) return bytes = held, true;
            else if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, std::u16string>)
                return assign(held.c_str(), (held.size() + 1) * sizeof held[0]);  // with the character that ends it
            else if constexpr (std::is_arithmetic_v<T> || std::is_same_v<T, TCurrency> || std::is_same_v<T, TDateTime>)
                return assign(&held, sizeof held);
            else return false;
        },
        value.Value());
}

TConvertStatus FromVariant(TConvertInfo& info, uint16_t dest) {
    const TVariant& value = VariantAt(info.Source);
    if (IsNumberType(dest)) return PutNumberVariant(info, dest, value);
    if (IsDateTimeType(dest)) return PutMoment(info, dest, MomentOfVariant(value));
    if (!IsTextType(dest)) {
        TBytes bytes;
        // A variant without a byte form fails even when errors are ignored, and nothing is
        // written.
        return VariantBytes(value, bytes) ? PutBytes(info, dest, bytes) : csInvalidDataMapping;
    }
    std::string text;
    TConvertStatus status = csSuccess;
    try {
        text = value.AsText();
    } catch (const EError&) {
        if (!info.IgnoreConvertErrors) return csInvalidDataMapping;
        // The text stays empty and is still written below, but this status is what the caller
        // gets, whatever the copy reports.
        status = csInvalidDataMapping;
    }
    TConvertStatus copied = PutText(info, dest, text);
    return status == csSuccess ? copied : status;
}

TConvertStatus ToVariant(TConvertInfo& info, uint16_t source) {
    TVariant& value = VariantAt(info.Dest);
    if (IsNumberType(source)) {
        value = NumberVariant(source, info.Source);
    } else if (IsDateTimeType(source)) {
        TMoment moment = LoadMoment(source, info.Source);
        // With errors ignored the variant receives the replacement time, and the fault is still
        // returned.
        if (moment.Status != csSuccess && !info.IgnoreConvertErrors) return moment.Status;
        value = ToDateTime(moment.Time);
        return moment.Status;
    } else if (IsWideType(source)) {
        value = SourceUtf16(info, source);
    } else if (IsTextType(source)) {
        // Backs the text when it has to be converted to UTF-8, so it must outlive the assignment.
        std::string own;
        value = SourceUtf8(info, source, own);
    } else {
        TByteView bytes = SourceBytes(info, source);
        value = TBytes(bytes.begin(), bytes.end());
        // Tells the caller how many bytes were read.
        info.SourceLen = int32_t(bytes.size());
    }
    return csSuccess;
}

// --- the rest, by destination ---

// The text that shows a number or a date.
TConvertStatus PutValueText(TConvertInfo& info, uint16_t source, uint16_t dest) {
    std::string text;
    TConvertStatus status = csSuccess;
    bool hasFraction = false;
    if (IsNumberType(source)) {
        text = NumberText(source, info.Source);
        // Relies on the order of the type codes: from fdtSingle to fdtFMTBCD lie the types that
        // can lose places and still show roughly the same number.
        hasFraction = source >= fdtSingle && source <= fdtFMTBCD;
        // For a large destination a length of 0 means no limit, so the text isn't shortened; for a
        // text column 0 is a limit like any other.
        if (hasFraction && (info.DestLen > 0 || !IsLargeType(dest))) status = FitNumberText(text, info.DestLen);
    } else {
        // Timestamps have codes above fdtDateTime and are written unchecked. For the others
        // DateTimeText needs a valid value; after a fault the text stays empty.
        if (source <= fdtDateTime) status = LoadMoment(source, info.Source).Status;
        if (status == csSuccess) text = DateTimeText(info, source);
    }
    if (status != csSuccess && !info.IgnoreConvertErrors) return status;
    TConvertStatus copied = PutText(info, dest, text);
    // An integer or a date that lost characters would read as a different value, so it is reported
    // as an overflow: 12345 doesn't fit into 3 characters, whereas a plain string would just be
    // cut.
    if (copied == csStringTruncated && !hasFraction && !IsLargeType(dest)) copied = csValueOverflow;
    return status == csSuccess ? copied : status;
}

TConvertStatus ToText(TConvertInfo& info, uint16_t source, uint16_t dest) {
    if (IsNumberType(source) || IsDateTimeType(source)) return PutValueText(info, source, dest);
    // Raw bytes go into a memo or blob as they are, without passing through a character set.
    if (IsBytesType(source) && IsLargeType(dest)) return PutBytes(info, dest, SourceBytes(info, source));
    // Bytes bound for a wide text are taken as UTF-16 units, two bytes to a character, which is
    // also how BytesToChars computes the length.
    if (IsWideType(source) || (IsWideType(dest) && (IsBytesType(source) || source == fdtBlob)))
        return PutText(info, dest, SourceUtf16(info, source));
    std::string own;
    return PutText(info, dest, SourceUtf8(info, source, own));
}

TConvertStatus ToBytes(TConvertInfo& info, uint16_t source, uint16_t dest) {
    // A GUID is kept as text in the record, so it is parsed into its binary form first.
    if (source == fdtGuid) {
        std::string own;
        return PutBytes(info, dest, GuidBytes(SourceUtf8(info, source, own)));
    }
    // True is stored as -1 but goes out as the bytes 1, 0. PutImage turns any nonzero pair back
    // into -1, so the value survives the way there and back.
    if (source == fdtBoolean) return PutBytes(info, dest, TBytes{uint8_t(Load<uint16_t>(info.Source) != 0), 0});
    if (IsNumberType(source) || IsDateTimeType(source))
        return PutBytes(info, dest, {static_cast<const uint8_t*>(info.Source), size_t(ValueSize(source))});
    return PutBytes(info, dest, SourceBytes(info, source));
}

// The order of the tests matters, as each one relies on those before it. Variants come ahead of
// texts and bytes because they need their own access; after the test for bytes and blobs the
// destination is a number, a Boolean, a date, a time or a GUID.
TConvertStatus Convert(TConvertInfo& info, uint16_t source, uint16_t dest) {
    if (IsLargeType(source) && IsLargeType(dest)) {
        // One object in two slots, whatever the form of its text.
        SetSlotObject(info.Dest, TRef<TSharedObject>(SlotObject(info.Source)));
        return csSuccess;
    }
    if (source == fdtVariant) return FromVariant(info, dest);
    if (dest == fdtVariant) return ToVariant(info, source);
    if (IsTextType(dest) || dest == fdtMemo || dest == fdtWideMemo || (dest == fdtBlob && IsTextType(source)))
        return ToText(info, source, dest);
    if (IsBytesType(dest) || dest == fdtBlob) return ToBytes(info, source, dest);

    // Bytes and blobs hold the binary image of a value here, not its text.
    bool isImage = IsBytesType(source) || source == fdtBlob;
    if (dest == fdtGuid && isImage) return PutGuid(info, GuidText(SourceBytes(info, source)));
    if (isImage) return PutImage(info, source, dest);
    if (IsNumberType(source)) return PutNumber(info, dest, LoadNumber(source, info.Source, dest));
    if (IsDateTimeType(source)) return PutMoment(info, dest, LoadMoment(source, info.Source));

    // What remains is text, from a string or a memo, to be parsed for the destination.
    std::string own;
    std::string_view text = SourceUtf8(info, source, own);
    if (dest == fdtGuid) return PutGuid(info, text);
    return IsNumberType(dest) ? PutNumberText(info, dest, text) : PutDateTimeText(info, dest, text);
}

// Filling in the types makes each pair a plain function that takes just the info, which is what
// the table stores.
template <uint16_t Source, uint16_t Dest>
TConvertStatus Converter(TConvertInfo& info) {
    // Amounts in binary floating point carry noise behind the fourth place, which PutCurrencyAsBCD
    // tolerates and the general way would report.
    if constexpr (Source == fdtCurrency && Dest == fdtBCD) return PutCurrencyAsBCD(info, Load<double>(info.Source));
    else return Convert(info, Source, Dest);
}

// --- the table ---

using TTypeSet = uint64_t;  // bit n for code n
// Types(3, 5) is ((2 << 2) - 1) << 3 = 56, the bits 3, 4 and 5. Starting from 2 avoids a shift by
// 64 when the range is the full 0 to 63. Codes must be below 64.
constexpr TTypeSet Types(int first, int last) { return ((TTypeSet(2) << (last - first)) - 1) << first; }
constexpr TTypeSet Types(int type) { return Types(type, type); }

constexpr TTypeSet Texts = Types(fdtString, fdtExtWideString);
constexpr TTypeSet Numbers = Types(fdtInt8, fdtFMTBCD);  // without Booleans
constexpr TTypeSet Decimals = Types(fdtBCD, fdtFMTBCD);
constexpr TTypeSet DateTimes = Types(fdtDate, fdtSQLTimeStampOffset);
constexpr TTypeSet Boolean = Types(fdtBoolean);
constexpr TTypeSet Bytes = Types(fdtBytes, fdtExtVarBytes);
constexpr TTypeSet BytesWithEnd = Bytes & ~Types(fdtExtBytes);  // those that tell their length
constexpr TTypeSet Memos = Types(fdtMemo, fdtWideMemo);
constexpr TTypeSet Variant = Types(fdtVariant);
constexpr TTypeSet Guid = Types(fdtGuid);

// Stands for all pairs of one of its sources with one of its destinations.
struct TRow {
    TTypeSet Sources;
    TTypeSet Dests;
};
// The rows must not overlap: ForEachPair drops no duplicates, so a pair named by two rows would
// enter the table twice.
constexpr TRow Matrix[] = {
    {Texts, Texts | Numbers | DateTimes | Boolean | BytesWithEnd | Memos | Variant | Guid},
    {Numbers | Boolean, Texts | Numbers | BytesWithEnd | Variant},
    {Numbers, Boolean},
    {Types(fdtDate, fdtTime), Texts | Types(fdtDateTime, fdtSQLTimeStampOffset) | BytesWithEnd | Variant},
    {Types(fdtDateTime), Texts | DateTimes | BytesWithEnd | Variant},
    {Types(fdtSQLTimeStamp, fdtSQLTimeStampOffset), Texts | DateTimes | BytesWithEnd},
    {Bytes, Texts | Numbers | DateTimes | Boolean | Bytes | Types(fdtBlob) | Variant | Guid},
    {Types(fdtBlob), Texts | Numbers | DateTimes | Boolean | BytesWithEnd | Memos | Variant},
    {Memos, Texts | Numbers | DateTimes | Boolean | Bytes | Memos},
    {Variant, Texts | Numbers | Types(fdtDate, fdtDateTime) | Boolean | BytesWithEnd},
    {Guid, Texts | BytesWithEnd},
};
// Types that convert into themselves: to another length, precision or scale.
constexpr TTypeSet Sized = Texts | Decimals | Bytes;

constexpr bool Has(TTypeSet types, uint16_t type) { return types >> type & 1; }

struct TPair {
    uint16_t Source = 0;
    uint16_t Dest = 0;
};

// A type is paired with itself only if it is in Sized: String to String is added, Int32 to Int32
// is not. PairCount and Pairs both rely on this walk giving the same pairs each time.
template <class F>
constexpr void ForEachPair(F add) {
    for (const TRow& row : Matrix)
        for (uint16_t source = 0; source < 64; ++source)
            for (uint16_t dest = 0; dest < 64; ++dest)
                if (Has(row.Sources, source) && Has(row.Dests, dest) && (source != dest || Has(Sized, source)))
                    add(TPair{source, dest});
}

// Counted in a pass of its own, because the array below needs its size at compile time.
constexpr size_t PairCount = [] {
    size_t count = 0;
    ForEachPair([&](TPair) { ++count; });
    return count;
}();
// Has to be a constant, since MakeTable uses its entries as template arguments.
constexpr auto Pairs = [] {
    std::array<TPair, PairCount> pairs;
    size_t count = 0;
    ForEachPair([&](TPair pair) { pairs[count++] = pair; });
    return pairs;
}();

int32_t SameSize(int32_t value) { return value; }
int32_t CharsToBytes(int32_t value) { return value * 2; }
// One UTF-16 unit takes at most 3 bytes in UTF-8; a surrogate pair takes 4 bytes for its two
// units, which is within 6.
int32_t CharsToUtf8(int32_t value) { return value * 3; }
int32_t BytesToChars(int32_t value) { return value / 2; }
int32_t ZeroSize(int32_t) { return 0; }  // unchecked
// 32 hex digits, 4 hyphens and 2 braces.
int32_t GuidTextSize(int32_t) { return 38; }

// The tests go from special to general: decimals, then GUIDs, then texts and bytes; null means
// that there is no length to compute. A wide string of 10 becomes 20 bytes or a narrow string of
// 30, and 10 bytes become a wide string of 5.
TCalcSizeFunc LengthSizeFunc(TPair pair) {
    if (Has(Decimals, pair.Dest)) return Has(Decimals, pair.Source) ? SameSize : ZeroSize;
    if (pair.Source == fdtGuid || pair.Dest == fdtGuid) return GuidTextSize;
    if (!Has(Texts | Bytes, pair.Source) || !Has(Texts | Bytes, pair.Dest)) return nullptr;
    if (IsWideType(pair.Source) && Has(Bytes, pair.Dest)) return CharsToBytes;
    if (IsWideType(pair.Source) && !IsWideType(pair.Dest)) return CharsToUtf8;
    return Has(Bytes, pair.Source) && IsWideType(pair.Dest) ? BytesToChars : SameSize;
}

template <size_t... I>
std::vector<TOnDemandConverter> MakeTable(std::index_sequence<I...>) {
    // Each entry carries the converter of the pair and, for writing back, the one with the types
    // swapped. The second size function is set for decimal destinations alone.
    std::vector<TOnDemandConverter> table = {{Pairs[I].Source, Pairs[I].Dest, Converter<Pairs[I].Source, Pairs[I].Dest>,
                                              Converter<Pairs[I].Dest, Pairs[I].Source>, LengthSizeFunc(Pairs[I]),
                                              Has(Decimals, Pairs[I].Dest) ? LengthSizeFunc(Pairs[I]) : nullptr}...};
    // Float and currency are both stored as a double, so the float converter reads the same bytes
    // but allows no excess places: 1.234509 is a fault here, while the currency converter would
    // let it pass.
    for (TOnDemandConverter& converter : table)
        // What is written back into a decimal column must fit exactly.
        if (converter.SourceDataType == fdtBCD && converter.DestDataType == fdtCurrency)
            converter.PutConverter = Converter<fdtFloat, fdtBCD>;
    return table;
}

}  // namespace

// Built on the first call and kept for the rest of the process, so the reference stays valid.
const std::vector<TOnDemandConverter>& GenericConverters() {
    static const std::vector<TOnDemandConverter> table = MakeTable(std::make_index_sequence<PairCount>());
    return table;
}

}  // namespace lumaris
