// Field values as variants.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/Text.h"
#include "memdata/RecordFormat.h"
#include "memdata/TimeStamps.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {
namespace {

// Converts field values between the raw bytes of a record and TVariant. Reading starts at
// GetFieldAsVariant or GetMappedFieldAsVariant, which settle null and find the data, and ends in
// GetDataAsVariant, which switches on the data type. Writing starts at PutFieldAsVariant, which
// picks the place of the value (inside a referenced object, in a child field or directly in the
// record) and has PutDataAsVariant convert and store it. The helpers check kind, range and size
// before anything is stored, so a refused value throws before its slot is touched. For values
// directly in the record, the null and changed flags follow only after a successful store.
constexpr std::string_view CannotConvert = "Cannot convert type";
// What a GUID field of length zero reads as, so that callers get a well-formed GUID text instead
// of an empty one.
constexpr std::string_view NullGuid = "{00000000-0000-0000-0000-000000000000}";

// Gate for ToInteger and ToFloat: a value that is neither one of these kinds nor text is refused
// there, whatever AsInt64 or AsDouble would make of it.
bool IsNumber(const TVariant& value) {
    return value.IsInteger() || value.Is<float>() || value.Is<double>() || value.Is<TCurrency>();
}

// A number or its text as an integer of exactly this width.
template <class T>
T ToInteger(const TVariant& value) {
    if (!IsNumber(value) && !value.IsText()) throw EConvertError(std::string(CannotConvert));
    if constexpr (std::is_unsigned_v<T>) {
        // Unsigned widths go through uint64_t because numbers from 2^63 up have no place in
        // int64_t. For uint8_t, 255 passes the range test and 256 ends in the throw below.
        const uint64_t number = value.AsUInt64();
        if (std::in_range<T>(number)) return T(number);
    } else {
        const int64_t number = value.AsInt64();
        // in_range compares the true values without wrapping, so for int8_t the number 128 is
        // refused rather than stored as -128.
        if (std::in_range<T>(number)) return T(number);
    }
    throw EConvertError("Value is out of range");
}

double ToFloat(const TVariant& value, int scale, bool noRounding) {
    if (!IsNumber(value) && !value.IsText()) throw EConvertError(std::string(CannotConvert));
    const double number = value.AsDouble();
    // Integers skip the rounding because they have no decimals to lose; other values are brought
    // to the field's scale unless the caller wants them unchanged.
    return noRounding || value.IsInteger() ? number : RoundToScale(number, scale);
}

// Gives the fixed-point form of fdtBCD, a count of ten-thousandths: the integer 12 becomes 120000
// and the double 12.5 becomes 125000.
int64_t ToTenThousandths(const TVariant& value) {
    // A currency already holds this count. Taking it directly avoids a double, whose 53 bits of
    // precision can't hold every int64_t.
    if (const auto* currency = value.Get<TCurrency>()) return currency->TenThousandths;
    if (value.IsInteger()) {
        const int64_t number = value.AsInt64();
        int64_t result;
        // The largest integer that gets through is 922337203685477; one more, times 10000, exceeds
        // int64_t.
        if (__builtin_mul_overflow(number, 10000, &result)) throw EConvertError("Value is out of range");
        return result;
    }
    // nearbyint follows the current rounding mode, by default ties to even: 0.03125 gives 312.5
    // and so 312.
    const double number = std::nearbyint(value.AsDouble() * 10000);
    // Written as a negated "less than" so that NaN, for which each comparison is false, is refused
    // too. The cast below would be undefined for NaN or for numbers outside int64_t.
    if (!(std::fabs(number) < 0x1p63)) throw EConvertError("Value is out of range");
    return int64_t(number);
}

// UTF-16 text is copied as it is; other values take the way through their UTF-8 text.
std::u16string ToWideText(const TVariant& value) {
    const auto* text = value.Get<std::u16string>();
    return text ? *text : Utf8ToUtf16(value.AsText());
}

// Texts are cut to their field, bytes never are.
std::string TextFor(const TValueKind& kind, const TVariant& value, size_t limit) {
    // A subtype of fdtVarBytes marks a text field that holds bytes as hex digits. Other texts are
    // returned whole, and the caller cuts them.
    if (kind.SubDataType != fdtVarBytes) return value.AsText();
    std::string digits = HexDigitsOf(value);
    // The limit counts digits, not bytes. Cutting digits would quietly change the binary value, so
    // a value that is too long throws instead.
    if (digits.size() > limit) throw EConvertError("Invalid data size (MemData)");
    return digits;
}

// The result refers into the variant, so it must not outlive value. Text isn't accepted in place
// of bytes.
const TBytes& ToBytes(const TVariant& value, size_t limit) {
    const auto* bytes = value.Get<TBytes>();
    if (!bytes) throw EAssertionFailed("Invalid VType (MemData)");
    // The callers copy bytes.size() bytes without another test, so this check is what keeps them
    // inside the field.
    if (bytes->size() > limit) throw EAssertionFailed("Invalid data size (MemData)");
    return *bytes;
}

TVariant BlobToVariant(TBlob& blob, uint16_t dataType) {
    if (blob.IsNull()) return TNull();
    if (dataType == fdtBlob) return blob.GetAsBytes();
    if (dataType == fdtMemo) return blob.GetAsString();
    return blob.GetAsWideString();
}

}  // namespace

// The null flag is tested first, so the bytes of a null field are never interpreted.
TVariant TRecordFormat::GetFieldAsVariant(const TFieldDesc& field, uint8_t* record, bool useRollback) {
    if (GetNull(field, record)) return TNull();
    if (field.HasParent()) {
        const TValueRef value = GetChildField(field, record);
        return value.Data ? GetDataAsVariant(value.Data, value.Length, value.Kind, useRollback) : TVariant(TNull());
    }
    // HasParent is false here because child fields have left above. The date cases pass this flag
    // on to GetDateFromBuf, so it has to match where the data comes from.
    return GetDataAsVariant(field.Value(record), field.ValueLen(record),
                            {field.DataType, field.SubDataType, false, field.Fixed}, useRollback);
}

// Unlike GetFieldAsVariant, this takes the null state, the position and the kind all from
// GetMappedData.
TVariant TRecordFormat::GetMappedFieldAsVariant(const TFieldDesc& field, uint8_t* record, bool useRollback) {
    const TValueRef value = GetMappedData(field, record);
    if (value.IsNull || !value.Data) return TNull();
    return GetDataAsVariant(value.Data, value.Length, value.Kind, useRollback);
}

TVariant TRecordFormat::GetDataAsVariant(const uint8_t* data, uint16_t length, const TValueKind& kind,
                                         bool useRollback) {
    const uint8_t* slot = data;
    // Heap types keep only a pointer in the record. From here on data is the text or the bytes
    // themselves, while slot still points to the reference.
    if (IsHeapDataType(kind.DataType)) data = Load<const uint8_t*>(slot);
    // A null heap pointer reads as an empty value: with a stored length of 5 it would otherwise be
    // read through for 5 characters.
    if (!data) length = 0;

    const bool trim = RightTrimText(kind.Fixed);
    switch (kind.DataType) {
        case fdtString:
        case fdtExtString: {
            const std::string_view text(reinterpret_cast<const char*>(data), length);
            return trim ? TrimRightText(text) : text;
        }
        case fdtWideString:
        case fdtExtWideString: {
            // The length counts UTF-16 units, so 3 means 6 bytes. Copying with memcpy avoids any
            // demand on the alignment of the data.
            std::u16string text(length, u'\0');
            if (length) std::memcpy(text.data(), data, size_t(length) * 2);
            if (trim) text.resize(TrimRightText(std::u16string_view(text)).size());
            return text;
        }
        // PutDataAsVariant stores this type in two bytes, and one is read. On a little-endian
        // machine that is the low byte: -1 is stored as FF FF and comes back from FF as -1.
        case fdtInt8: return Load<int8_t>(data);
        case fdtInt16: return Load<int16_t>(data);
        case fdtInt32: return Load<int32_t>(data);
        case fdtInt64: return Load<int64_t>(data);
        case fdtUInt8: return Load<uint8_t>(data);
        case fdtUInt16: return Load<uint16_t>(data);
        case fdtUInt32: return Load<uint32_t>(data);
        case fdtUInt64: return Load<uint64_t>(data);
        case fdtSingle: return Load<float>(data);
        case fdtFloat:
        case fdtCurrency: return Load<double>(data);
        case fdtExtended: {
            // Ten bytes are the size of an x87 extended number. The variable starts at zero
            // because the copy doesn't fill its padding, and the result is narrowed to double.
            long double value = 0;
            std::memcpy(&value, data, 10);
            return double(value);
        }
        case fdtBCD: return TCurrency{Load<int64_t>(data)};
        case fdtFMTBCD: return Load<TBcd>(data);
        case fdtDate: {
            int32_t day;
            GetDateFromBuf(data, &day, kind.HasParent, dfDate);
            // The stored day count has another day zero than TDateTime; DateDelta is the distance
            // between the two.
            return TDateTime{double(day - DateDelta)};
        }
        case fdtTime: {
            int32_t msecs;
            GetDateFromBuf(data, &msecs, kind.HasParent, dfTime);
            // A time is a fraction of a day: 21600000 milliseconds, six hours, become 0.25.
            return TDateTime{double(msecs) / MSecsPerDay};
        }
        case fdtDateTime: {
            double value;
            GetDateFromBuf(data, &value, kind.HasParent, dfDateTime);
            return TDateTime{value};
        }
        case fdtSQLTimeStamp: return Load<TSQLTimeStamp>(data);
        case fdtSQLTimeStampOffset: return Load<TSQLTimeStampOffset>(data);
        // Booleans take 16 bits, and any value other than zero is true.
        case fdtBoolean: return Load<uint16_t>(data) != 0;
        case fdtBytes:
        case fdtVarBytes:
        case fdtExtVarBytes: return TBytes(data, data + length);
        case fdtBlob:
        case fdtMemo:
        case fdtWideMemo: {
            auto* blob = static_cast<TBlob*>(SlotObject(slot));
            if (!blob) return TNull();
            // This guard must be alive while BlobToVariant reads under useRollback. The return
            // value is built before the guard is destroyed.
            const TOldContents old(*blob, useRollback);
            return BlobToVariant(*blob, kind.DataType);
        }
        case fdtVariant: return static_cast<TVariantObject*>(SlotObject(slot))->Value;
        case fdtGuid: return length ? std::string_view(reinterpret_cast<const char*>(data), length) : NullGuid;
        default: throw EConvertError(Format("%s %d", CannotConvert, kind.DataType));
    }
}

// Conversions may throw, so the flags below are set only after the store: a refused value leaves
// the field's null state alone.
void TRecordFormat::PutFieldAsVariant(const TFieldDesc& field, uint8_t* record, const TVariant& value,
                                      bool noRounding) {
    if (!value.HasValue()) {
        SetNull(field, record, true);
        SetChanged(field, record, true);
        return;
    }
    const TValueKind kind{field.DataType, field.SubDataType, field.HasParent(), field.Fixed};
    // The limit matters to texts and bytes only. It is the declared Length where a length is
    // stored with the value, else the size of the field.
    const uint16_t limit = field.HasValueLen ? field.Length : uint16_t(field.Size);
    if (field.IsByRef && !IsHeapDataType(field.DataType)) {
        // Written into the value itself, which an attribute finds in the object around it.
        if (!field.HasParent() && !SlotObject(field.Value(record))) CreateComplexField(record, field);
        // PutDataAsVariant expects the address of a reference, so the object gets a temporary
        // slot. The contents of the object change, not which object the field refers to.
        uint8_t slot[sizeof(TSharedObject*)];
        Store<TSharedObject*>(slot, GetFieldObject(field, record));
        if (!SlotObject(slot)) throw EConvertError(std::string(CannotConvert));
        PutDataAsVariant(slot, nullptr, kind, limit, field.Scale, value, noRounding);
        if (!field.HasParent()) SetNull(field, record, false);
        SetChanged(field, record, true);
        return;
    }
    if (field.HasParent()) {
        // WriteChildField supplies the place of the value and of its length. This way returns
        // before the flag calls at the end.
        return WriteChildField(field, record, [&](uint8_t* slot, uint8_t* lengthSlot) {
            PutDataAsVariant(slot, lengthSlot, kind, limit, field.Scale, value, noRounding);
        });
    }
    // The length, where there is one, stands at the field's offset; field.Value gives the place of
    // the value itself.
    PutDataAsVariant(field.Value(record), field.HasValueLen ? record + field.Offset : nullptr, kind, limit, field.Scale,
                     value, noRounding);
    SetNull(field, record, false);
    SetChanged(field, record, true);
}

// Knows nothing of null or changed flags; those are the caller's. For object types the slot must
// already refer to an object, which the by-reference branch of PutFieldAsVariant makes sure of.
void TRecordFormat::PutDataAsVariant(uint8_t* slot, uint8_t* lengthSlot, const TValueKind& kind, uint16_t limit,
                                     uint16_t scale, const TVariant& value, bool noRounding) {
    // The sizes passed here have been held to a 16-bit limit, so the cast loses nothing. Wide
    // texts pass units, as GetDataAsVariant expects.
    const auto setLength = [&](size_t length) {
        if (lengthSlot) Store<uint16_t>(lengthSlot, uint16_t(length));
    };
    switch (kind.DataType) {
        case fdtString:
        case fdtExtString:
        case fdtGuid: {
            const std::string whole = TextFor(kind, value, limit);
            const std::string_view text = CutUtf8(whole, limit);
            if (kind.DataType == fdtExtString) {
                stringHeap_->SetSlot(slot, stringHeap_->AllocStr(text));
            } else {
                // A text stored in place gets a terminator behind it, so a text of 10 bytes writes
                // 11.
                std::memcpy(slot, text.data(), text.size());
                slot[text.size()] = 0;
            }
            setLength(text.size());
            break;
        }
        case fdtWideString:
        case fdtExtWideString: {
            std::u16string text =
                kind.SubDataType == fdtVarBytes ? Utf8ToUtf16(TextFor(kind, value, limit)) : ToWideText(value);
            // The limit counts UTF-16 units, and a character outside the basic plane uses two of
            // them. Hex digits were already checked in TextFor and aren't cut here.
            text.resize(std::min<size_t>(text.size(), limit));
            if (kind.DataType == fdtExtWideString) stringHeap_->SetSlot(slot, stringHeap_->AllocWideStr(text));
            else std::memcpy(slot, text.c_str(), text.size() * 2 + 2);
            setLength(text.size());
            break;
        }
        // The range is that of 8 bits although 16 are stored: 200 is refused for fdtInt8 and
        // accepted for fdtUInt8.
        case fdtInt8: Store<int16_t>(slot, ToInteger<int8_t>(value)); break;
        case fdtUInt8: Store<uint16_t>(slot, ToInteger<uint8_t>(value)); break;
        case fdtInt16: Store<int16_t>(slot, ToInteger<int16_t>(value)); break;
        case fdtUInt16: Store<uint16_t>(slot, ToInteger<uint16_t>(value)); break;
        case fdtInt32: Store<int32_t>(slot, ToInteger<int32_t>(value)); break;
        case fdtUInt32: Store<uint32_t>(slot, ToInteger<uint32_t>(value)); break;
        case fdtInt64: Store<int64_t>(slot, ToInteger<int64_t>(value)); break;
        case fdtUInt64: Store<uint64_t>(slot, ToInteger<uint64_t>(value)); break;
        case fdtSingle: Store<float>(slot, float(ToFloat(value, scale, noRounding))); break;
        case fdtFloat:
        case fdtCurrency: Store<double>(slot, ToFloat(value, scale, noRounding)); break;
        case fdtExtended: {
            const long double number = ToFloat(value, scale, noRounding);
            // A long double usually takes more memory than its ten significant bytes; copying
            // sizeof(number) would write beyond the slot.
            std::memcpy(slot, &number, 10);
            break;
        }
        case fdtBCD: Store<int64_t>(slot, ToTenThousandths(value)); break;
        case fdtFMTBCD: Store<TBcd>(slot, value.AsBcd()); break;
        case fdtDate:
        case fdtTime:
        case fdtDateTime: {
            // A timestamp with an offset contributes its Time part, and the offset itself isn't
            // used. Values that are no timestamps go through AsDouble as a number of days.
            const auto* zoned = value.Get<TSQLTimeStampOffset>();
            const auto* time = zoned ? &zoned->Time : value.Get<TSQLTimeStamp>();
            const double days = time ? ToWholeMilliseconds(*time).Days : value.AsDouble();
            PutDateToBuf(slot, &days, kind.HasParent, dfDateTime);
            break;
        }
        case fdtSQLTimeStamp: Store<TSQLTimeStamp>(slot, VarToSQLTimeStamp(value)); break;
        case fdtSQLTimeStampOffset: Store<TSQLTimeStampOffset>(slot, VarToSQLTimeStampOffset(value)); break;
        case fdtBoolean:
            // Booleans and texts are handled first, as ToInteger would parse a text as a number.
            // For the rest, any integer other than zero is true.
            if (const auto* boolean = value.Get<bool>()) Store<uint16_t>(slot, *boolean);
            else if (value.IsText()) Store<uint16_t>(slot, value.AsBool());
            else Store<uint16_t>(slot, ToInteger<int64_t>(value) != 0);
            break;
        case fdtBytes:
        case fdtVarBytes: {
            const TBytes& bytes = ToBytes(value, limit);
            std::copy(bytes.begin(), bytes.end(), slot);
            setLength(bytes.size());
            break;
        }
        case fdtExtVarBytes: {
            const TBytes& bytes = ToBytes(value, limit);
            char* buffer = stringHeap_->NewBuf(bytes.size());
            std::copy(bytes.begin(), bytes.end(), buffer);
            // The buffer is filled before the slot takes it, so the record doesn't refer to
            // unfinished bytes.
            stringHeap_->SetSlot(slot, buffer);
            setLength(bytes.size());
            break;
        }
        case fdtBlob:
        // The blob object is changed in place, so whoever shares the reference sees the new
        // contents. Both types take the value as text.
        case fdtMemo: static_cast<TBlob*>(SlotObject(slot))->SetAsString(value.AsText()); break;
        case fdtWideMemo: static_cast<TBlob*>(SlotObject(slot))->SetAsWideString(ToWideText(value)); break;
        case fdtVariant: static_cast<TVariantObject*>(SlotObject(slot))->Value = value; break;
        default: throw EConvertError(std::string(CannotConvert));
    }
}

}  // namespace lumaris
