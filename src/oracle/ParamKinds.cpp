// What each data type means to a parameter: how a value stands in its slot and is bound, and how
// it gets in and out as a variant. A new type is a line in this table.

#include <algorithm>

#include "base/Text.h"
#include "memdata/TimeStamps.h"
#include "memdata/ValueHelpers.h"
#include "oci/OciTypes.h"
#include "oracle/Command.h"
#include "oracle/Lob.h"
#include "oracle/ObjectValue.h"
#include "oracle/ValueConverters.h"
#include "oravalues/DateTime.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"

namespace lumaris {

// Ties a data type's layout in the slot to the two functions that convert it. FormOf reads the
// layout, SetItemValue calls Set and GetItemValue calls Get; both callers have dealt with NULL by
// then, so the functions meet real values. Being nested, the functions reach the parameter's
// private slots, lengths and objects. Layout and functions of a line must agree: a setter that
// stores 4 bytes needs a SlotSize of 4.
struct TOraParamDesc::TKind {
    using TParam = TOraParamDesc;

    uint16_t DataType;
    uint16_t ExternalType;                            // oci::TExternalType
    int32_t SlotSize;                                 // bytes; of texts and bytes those of one character
    // Fixed keeps no length. Counted stores one, but the slot has the same size whatever the
    // parameter's size. Sized multiplies SlotSize by that size.
    enum : uint8_t { Fixed, Counted, Sized } Length;  // Sized: counted, and as long as the parameter's size
    // SetItemValue turns a null into EConvertError.
    void (*Set)(TParam& param, int32_t index, const TVariant& value);  // null: takes none
    TVariant (*Get)(TParam& param, int32_t index);                     // of a value that isn't NULL

    // Defined behind the struct, since an array of TKind needs the complete type.
    static const TKind Table[];

    // --- The ways in ---

    static void SetText(TParam& param, int32_t index, const TVariant& value) {
        // Text that is already a std::string goes in without conversion; other kinds of value take
        // the way through AsText.
        if (auto text = value.Get<std::string>()) return param.SetItemText(index, *text);
        param.SetItemText(index, value.AsText());
    }
    static void SetWideText(TParam& param, int32_t index, const TVariant& value) {
        if (auto text = value.Get<std::u16string>()) return param.SetItemWideText(index, *text);
        param.SetItemWideText(index, Utf8ToUtf16(value.AsText()));
    }
    static void SetBytes(TParam& param, int32_t index, const TVariant& value) {
        param.SetItemBytes(index, value.AsBytes());
    }
    template <class T>
    static void SetInteger(TParam& param, int32_t index, const TVariant& value) {
        // Has a way of its own, because int64_t ends at 9223372036854775807 and the upper half of
        // uint64_t would not pass through AsInt64.
        if constexpr (std::is_same_v<T, uint64_t>) return SetPlain(param, index, value.AsUInt64());
        const int64_t number = value.AsInt64();
        // Checks before the cast, which would otherwise wrap silently: 200 for an int8_t would
        // become -56, and -1 for a uint8_t would become 255. Both raise instead.
        if (!std::in_range<T>(number)) throw EConvertError("Cannot convert type");
        SetPlain(param, index, T(number));
    }
    // Serves fdtSingle as well: its slot is 8 bytes wide and holds a double, which
    // GetPlain<double, float> narrows on the way out.
    static void SetReal(TParam& param, int32_t index, const TVariant& value) {
        param.SetItemFloat(index, value.AsDouble());
    }
    static void SetNumber(TParam& param, int32_t index, const TVariant& value) {
        // Takes the most exact source that the value offers. A TBcd keeps its decimal digits, and
        // uint64_t is asked for by name, as its upper half doesn't fit the int64_t of the next
        // case. Reals go by way of double, and whatever is left is read as text.
        auto number = [&]() -> TOCINumberValue {
            if (auto bcd = value.Get<TBcd>()) return TOCINumber::FromBCD(*bcd);
            if (value.Is<uint64_t>()) return TOCINumber::FromUInt(value.AsUInt64());
            if (value.IsInteger() || value.Is<bool>()) return TOCINumber::FromInt(value.AsInt64());
            if (value.Is<double>() || value.Is<float>()) return TOCINumber::FromReal(value.AsDouble());
            return TOCINumber::FromText(value.AsText());
        };
        SetPlain(param, index, number());
    }
    // Stored as a 4-byte integer, 1 or 0, to match the slot of fdtBoolean. On the way out
    // GetPlain<int32_t, bool> takes any number but 0 as true.
    static void SetBoolean(TParam& param, int32_t index, const TVariant& value) {
        SetPlain(param, index, int32_t(value.AsBool()));
    }
    // A double is taken as the number inside a TDateTime. Values that are neither of the two go
    // through a timestamp, which is brought to whole milliseconds before it becomes a TDateTime.
    static void SetDate(TParam& param, int32_t index, const TVariant& value) {
        if (value.Is<TDateTime>()) return param.SetItemDateTime(index, *value.Get<TDateTime>());
        if (value.Is<double>()) return param.SetItemDateTime(index, {value.AsDouble()});
        param.SetItemDateTime(index, ToWholeMilliseconds(VariantToTimeStamp(value)));
    }
    // The line in the table picks WithZone, and it must fit the external type there: the bytes
    // with a zone belong to TypeTimeStampTZBytes. The length is stored with the value, because
    // GetTimeStamp and GetZonedTime read as many bytes as it says.
    template <bool WithZone>
    static void SetTimeStamp(TParam& param, int32_t index, const TVariant& value) {
        const TDateTimeBytes bytes = VariantToOraDate(value, WithZone);
        param.Alloc();
        param.SetItemWithLength(index, bytes.Bytes, bytes.Length, bytes.Length);
    }
    // Whatever the variant holds is read as the text of an interval. DescriptorType comes from the
    // line in the table and decides whether that text means years and months or days and seconds.
    template <int DescriptorType>
    static void SetInterval(TParam& param, int32_t index, const TVariant& value) {
        const TOCIInterval interval = TOCIInterval::OfText(DescriptorType, value.AsText());
        param.SetItem(index, interval.Bytes().data(), interval.Bytes().size());
    }
    static void SetObject(TParam& param, int32_t index, const TVariant& value) {
        param.SetItemObject(index, value.AsObject());
    }
    // A shared object becomes the item's value itself; any other value is written into the
    // structure that the item has.
    static void SetStructure(TParam& param, int32_t index, const TVariant& value) {
        if (value.Is<TRef<TSharedObject>>()) return SetObject(param, index, value);
        param.ItemStructure(index).SetAsVariant(value);
        // No slot setter runs on this path, so the indicator is set here. An item that was NULL
        // has -1 and would otherwise go on counting as NULL.
        param.indicators_[index] = 0;
    }
    static void SetLarge(TParam& param, int32_t index, const TVariant& value) {
        if (value.Is<TRef<TSharedObject>>()) return SetObject(param, index, value);
        // Must come before the next line, which dereferences the item's object. The cast there
        // relies on the objects of these data types being TBlobs.
        param.CreateValueObjects();
        auto& blob = static_cast<TBlob&>(*param.objects_[index]);
        if (value.Is<TBytes>()) blob.SetAsBytes(*value.Get<TBytes>());
        else blob.SetAsString(value.AsText());
        param.indicators_[index] = 0;
    }
    // A file takes no contents from a variant, not even a shared object. SetItemObject and
    // GetItemLob are the ways to it.
    static void RefuseFile(TParam&, int32_t, const TVariant&) { throw EError("unsupported value type"); }

    // --- The ways out ---

    static TVariant GetText(TParam& param, int32_t index) {
        const std::string_view text = AsText(Bytes(param, index));
        return param.ConvertsLineBreaks() ? ExpandLFToCRLF(text) : std::string(text);
    }
    // For wide text the length counts characters, not bytes: with a length of 3, 6 bytes are
    // copied. That is why Bytes() isn't used here.
    static TVariant GetWideText(TParam& param, int32_t index) {
        std::u16string text(param.lengths_[index], u'\0');
        std::memcpy(text.data(), param.Slot(index), 2 * text.size());
        return param.ConvertsLineBreaks() ? ExpandLFToCRLF(std::u16string_view(text)) : text;
    }
    static TVariant GetBytes(TParam& param, int32_t index) {
        const TByteView bytes = Bytes(param, index);
        return TBytes(bytes.begin(), bytes.end());
    }
    // T is how the value stands in the slot, TResult what the variant gets. GetPlain<double,
    // float> reads 8 bytes and returns a float.
    template <class T, class TResult = T>
    static TVariant GetPlain(TParam& param, int32_t index) {
        return TResult(Load<T>(param.Slot(index)));
    }
    static TVariant GetDecimal(TParam& param, int32_t index) {
        return TOCINumber::ToBCD(OCINumberBytes(param.Slot(index)));
    }
    // The kind of the variant depends on the value: a TBcd where the number fits one, else a
    // double that may lose digits. fdtBCD and fdtFMTBCD use GetDecimal directly, so there the
    // EConvertError reaches the caller.
    static TVariant GetNumber(TParam& param, int32_t index) {
        try {
            return GetDecimal(param, index);
        } catch (const EConvertError&) { return TOCINumber::ToReal(OCINumberBytes(param.Slot(index))); }
    }
    static TVariant GetDate(TParam& param, int32_t index) { return OraDateToDateTime(param.Slot(index)); }
    static TVariant GetTimeStamp(TParam& param, int32_t index) { return OraDateToSQLTimeStamp(Bytes(param, index)); }
    static TVariant GetZonedTime(TParam& param, int32_t index) {
        return OraDateToSQLTimeStampOffset(Bytes(param, index));
    }
    // Intervals are Fixed and have no length of their own, so the size of the slot says how many
    // bytes to read.
    static TVariant GetInterval(TParam& param, int32_t index) {
        return IntervalToText({param.Slot(index), size_t(param.form_.ItemSize)});
    }
    // Without objects the result is an empty variant, as an index into the empty vector would be
    // out of range.
    static TVariant GetObject(TParam& param, int32_t index) {
        return param.objects_.empty() ? TVariant() : TVariant(param.objects_[index]);
    }
    // For XMLTYPE and ANYDATA the caller gets the contents, where GetObject hands out the object
    // itself.
    static TVariant GetContents(TParam& param, int32_t index) { return param.ItemStructure(index).GetAsVariant(); }
    // An item without an object gives an empty variant. The object is asked first whether it is
    // Unicode, so that answer outweighs the data type; after that the two binary types give bytes
    // and the rest a string.
    static TVariant GetLarge(TParam& param, int32_t index) {
        if (!param.objects_[index]) return {};
        auto& blob = static_cast<TBlob&>(*param.objects_[index]);
        if (blob.IsUnicode()) return blob.GetAsWideString();
        if (param.dataType_ == fdtBlob || param.dataType_ == fdtOraBlob) return blob.GetAsBytes();
        return blob.GetAsString();
    }
    static TVariant RefuseToRead(TParam&, int32_t) { throw EError("unsupported value type"); }
    static TVariant GetNothing(TParam&, int32_t) { return {}; }

private:
    // The view points into the slot and lasts no longer than the buffer. Fits where the length
    // counts bytes, so not wide text.
    static TByteView Bytes(TParam& param, int32_t index) { return {param.Slot(index), param.lengths_[index]}; }
    // The size of T is the number of bytes stored, so callers cast to the exact type of the slot
    // first, as SetBoolean does with int32_t.
    template <class T>
    static void SetPlain(TParam& param, int32_t index, const T& value) {
        param.SetItem(index, &value, sizeof value);
    }
};

// clang-format off
constexpr TOraParamDesc::TKind TOraParamDesc::TKind::Table[] = {
    {fdtUnknown,       oci::TypeChar,      1, Sized, nullptr, GetNothing},  // a NULL
    {fdtString,        oci::TypeChar,      1, Sized, SetText, GetText},
    {fdtFixedChar,     oci::TypeFixedChar, 1, Sized, SetText, GetText},
    {fdtWideString,    oci::TypeChar,      2, Sized, SetWideText, GetWideText},
    {fdtFixedWideChar, oci::TypeFixedChar, 2, Sized, SetWideText, GetWideText},
    {fdtBytes,         oci::TypeRaw,       1, Sized, SetBytes, GetBytes},
    {fdtVarBytes,      oci::TypeRaw,       1, Sized, SetBytes, GetBytes},

    {fdtInt8,     oci::TypeInteger,  1, Fixed, SetInteger<int8_t>,   GetPlain<int8_t>},
    {fdtInt16,    oci::TypeInteger,  2, Fixed, SetInteger<int16_t>,  GetPlain<int16_t>},
    {fdtInt32,    oci::TypeInteger,  4, Fixed, SetInteger<int32_t>,  GetPlain<int32_t>},
    {fdtInt64,    oci::TypeInteger,  8, Fixed, SetInteger<int64_t>,  GetPlain<int64_t>},
    {fdtUInt8,    oci::TypeUnsigned, 1, Fixed, SetInteger<uint8_t>,  GetPlain<uint8_t>},
    {fdtUInt16,   oci::TypeUnsigned, 2, Fixed, SetInteger<uint16_t>, GetPlain<uint16_t>},
    {fdtUInt32,   oci::TypeUnsigned, 4, Fixed, SetInteger<uint32_t>, GetPlain<uint32_t>},
    {fdtUInt64,   oci::TypeUnsigned, 8, Fixed, SetInteger<uint64_t>, GetPlain<uint64_t>},
    {fdtBoolean,  oci::TypeInteger,  4, Fixed, SetBoolean, GetPlain<int32_t, bool>},
    {fdtSingle,   oci::TypeFloat,    8, Fixed, SetReal, GetPlain<double, float>},
    {fdtFloat,    oci::TypeFloat,    8, Fixed, SetReal, GetPlain<double>},
    {fdtCurrency, oci::TypeFloat,    8, Fixed, SetReal, GetPlain<double>},
    {fdtExtended, oci::TypeVarNum,  10, Fixed, nullptr, GetNothing},
    {fdtBCD,      oci::TypeVarNum, sizeof(TOCINumberValue), Fixed, SetNumber, GetDecimal},
    {fdtFMTBCD,   oci::TypeVarNum, sizeof(TOCINumberValue), Fixed, SetNumber, GetDecimal},
    {fdtNumber,   oci::TypeVarNum, sizeof(TOCINumberValue), Fixed, SetNumber, GetNumber},  // decimal where that holds it

    {fdtDate,               oci::TypeDate,             OraDateSize,        Fixed,   SetDate, GetDate},
    {fdtTime,               oci::TypeDate,             OraDateSize,        Fixed,   SetDate, GetDate},
    {fdtDateTime,           oci::TypeDate,             OraDateSize,        Fixed,   SetDate, GetDate},
    {fdtSQLTimeStamp,       oci::TypeTimeStampBytes,   OraTimeStampSize,   Counted, SetTimeStamp<false>, GetTimeStamp},
    {fdtTimeStamp,          oci::TypeTimeStampBytes,   OraTimeStampSize,   Counted, SetTimeStamp<false>, GetTimeStamp},
    {fdtTimeStampLTZ,       oci::TypeTimeStampBytes,   OraTimeStampSize,   Counted, SetTimeStamp<false>, GetTimeStamp},
    {fdtSQLTimeStampOffset, oci::TypeTimeStampTZBytes, OraTimeStampTZSize, Counted, SetTimeStamp<true>, GetZonedTime},
    {fdtTimeStampTZ,        oci::TypeTimeStampTZBytes, OraTimeStampTZSize, Counted, SetTimeStamp<true>, GetZonedTime},
    {fdtIntervalYM,         oci::TypeIntervalYMBytes,  IntervalYMSize,     Fixed,   SetInterval<itYearToMonth>, GetInterval},
    {fdtIntervalDS,         oci::TypeIntervalDSBytes,  IntervalDSSize,     Fixed,   SetInterval<itDayToSecond>, GetInterval},

    // Shared objects: the slot has the handle of a LOB, and nothing of the others.
    {fdtBlob,        oci::TypeLongRaw, 0, Fixed, SetLarge, GetLarge},
    {fdtMemo,        oci::TypeLong,    0, Fixed, SetLarge, GetLarge},
    {fdtWideMemo,    oci::TypeLong,    0, Fixed, SetLarge, GetLarge},
    {fdtOraBlob,     oci::TypeBlob,  sizeof(void*), Fixed, SetLarge, GetLarge},
    {fdtOraClob,     oci::TypeClob,  sizeof(void*), Fixed, SetLarge, GetLarge},
    {fdtWideOraClob, oci::TypeClob,  sizeof(void*), Fixed, SetLarge, GetLarge},
    {fdtNClob,       oci::TypeClob,  sizeof(void*), Fixed, SetLarge, GetLarge},
    {fdtBFile,       oci::TypeBFile, sizeof(void*), Fixed, RefuseFile, RefuseToRead},
    {fdtCFile,       oci::TypeCFile, sizeof(void*), Fixed, RefuseFile, RefuseToRead},
    {fdtCursor,      oci::TypeCursor, 0, Fixed, SetObject, GetObject},
    {fdtReference,   oci::TypeRef,    0, Fixed, SetStructure, GetObject},
    {fdtObject,      oci::TypeObject, 0, Fixed, SetStructure, GetObject},
    {fdtArray,       oci::TypeObject, 0, Fixed, SetStructure, GetObject},
    {fdtTable,       oci::TypeObject, 0, Fixed, SetStructure, GetObject},
    {fdtXML,         oci::TypeObject, 0, Fixed, SetStructure, GetContents},
    {fdtAnyData,     oci::TypeObject, 0, Fixed, SetStructure, GetContents},
};
// clang-format on

const TOraParamDesc::TKind* TOraParamDesc::FindKind() const {
    // By data type, so that a value costs no search.
    static const auto kinds = [] {
        // One entry for each number up to the highest data type in the table, counted at compile
        // time. Numbers without a line stay null: with the types 1 and 4 alone there would be 5
        // entries, of which 0, 2 and 3 are null.
        std::array<const TKind*, std::ranges::max(TKind::Table, {}, &TKind::DataType).DataType + 1> all{};
        for (const TKind& kind : TKind::Table) all[kind.DataType] = &kind;
        return all;
    }();
    // A data type above the highest one in the table would be out of range, and gets null like the
    // gaps.
    return dataType_ < kinds.size() ? kinds[dataType_] : nullptr;
}

// For a size of 10, fdtWideString gets slots of 2 * 10 = 20 bytes with a length, fdtInt32 gets 4
// bytes without one, and fdtSQLTimeStamp gets OraTimeStampSize bytes with one.
TOraParamDesc::TForm TOraParamDesc::FormOf(int32_t size) const {
    const TKind* kind = FindKind();
    if (!kind) throw EError(IsOpaqueType(dataType_) ? "unsupported value type" : "Unknown data type");
    TForm form{kind->ExternalType, kind->SlotSize, kind->Length != TKind::Fixed};
    // A size of 0 still makes room for one character; slots of 0 bytes would all lie at the same
    // address.
    if (kind->Length == TKind::Sized) form.ItemSize *= std::max(size, 1);
    // Both binary types are bound as a double, since the slot holds 8 bytes even for
    // fdtBinaryFloat. Types that aren't bound as TypeFloat, such as fdtNumber, keep their external
    // type.
    const bool isBinary = subDataType_ == fdtBinaryFloat || subDataType_ == fdtBinaryDouble;
    if (isBinary && form.ExternalType == oci::TypeFloat) form.ExternalType = oci::TypeBinaryDouble;
    return form;
}

void TOraParamDesc::SetItemValue(int32_t index, const TVariant& value) {
    CheckIndex(index);
    // Comes before the type is chosen: a NULL says nothing about the type, so an unknown one stays
    // open for a later value.
    if (!value.HasValue()) return SetItemNull(index, true);
    // Has to happen before FindKind, which looks up dataType_. The line for fdtUnknown has no
    // setter and would raise.
    if (dataType_ == fdtUnknown) ChooseDataType(value);
    const TKind* kind = FindKind();
    if (!kind || !kind->Set) throw EConvertError("Cannot convert type");
    kind->Set(*this, index, value);
}

TVariant TOraParamDesc::GetItemValue(int32_t index) {
    // NULL is answered first, so that no getter reads a slot without a value.
    if (GetItemNull(index)) return TNull{};
    if (!indicators_.empty()) CheckWhole(index);
    const TKind* kind = FindKind();
    // A data type without a line gives an empty variant here, whereas SetItemValue raises for it.
    return kind ? kind->Get(*this, index) : TVariant();
}

}  // namespace lumaris
