// Field values as bytes: between the slots of a record and the form that callers use.
#include <algorithm>
#include <cmath>

#include "memdata/RecordFormat.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {
namespace {

template <class TChar>
std::basic_string_view<TChar> TextAt(const void* p, size_t length) {
    return {static_cast<const TChar*>(p), length};
}

// Text in records may stand at odd addresses: UTF-16 is copied before it is looked at.
std::u16string WideTextAt(const void* p, size_t length) {
    // The length counts characters, so twice as many bytes are copied.
    std::u16string text(length, u'\0');
    std::memcpy(text.data(), p, length * 2);
    return text;
}

// Writes a text with its zero; returns its length.
uint16_t StoreText(uint8_t* dest, std::string_view text) {
    // The returned length leaves out the zero, so dest needs room for one byte more than the text.
    std::memcpy(dest, text.data(), text.size());
    dest[text.size()] = 0;
    return uint16_t(text.size());
}
uint16_t StoreText(uint8_t* dest, std::u16string_view text) {
    // Here the length is in characters while the copy is in bytes; the zero takes two more bytes
    // and goes through Store because dest may be unaligned.
    std::memcpy(dest, text.data(), text.size() * 2);
    Store<char16_t>(dest + text.size() * 2, 0);
    return uint16_t(text.size());
}

// Day number and time of day become one count of milliseconds: day 2 at one second past midnight
// gives 2 * MSecsPerDay + 1000. PutDateToBuf splits it again.
double MSecsOf(TTimeStamp value) { return double(value.Date) * MSecsPerDay + value.Time; }

}  // namespace

// Returns false for NULL and true for a value. Without dest it only answers that question and
// leaves length at 0.
bool TRecordFormat::GetField(const TFieldDesc& field, uint8_t* record, void* dest, uint16_t& length, bool convert) {
    length = 0;
    const bool isNull = GetNull(field, record);
    if (!dest) return !isNull;
    if (isNull) {  // large values and objects are handed out all the same
        const uint16_t shown = convert ? field.GetDataType() : field.DataType;
        // A by-reference field that is neither heap text or bytes nor a variant goes on even when
        // NULL: dest then receives the reference, and the result is still false.
        const bool hasObject = rules_.IsPointerDataType(shown) && !IsHeapDataType(shown) && shown != fdtVariant;
        if (!field.IsByRef || !hasObject) return false;
    }

    auto* out = static_cast<uint8_t*>(dest);
    if (field.HasParent()) {
        const TValueRef value = GetChildField(field, record);
        length = value.Length;
        if (value.Data) GetFieldData(field, value.Data, length, out, convert);
    } else {
        length = field.ValueLen(record);
        GetFieldData(field, field.Value(record), length, out, convert);
    }
    if (isNull) return false;

    // The finishing touches go by the type that users see, because dest already holds the outgoing
    // form. They work on dest alone, so the record keeps its trailing blanks.
    switch (const uint16_t dataType = field.GetDataType()) {
        case fdtString:
        case fdtExtString:
            if (length && RightTrimText(field.Fixed)) {
                // The zero moves along with the end: "AB" followed by two blanks comes with length
                // 4 and leaves with length 2 and the zero at out[2].
                length = uint16_t(TrimRightText(TextAt<char>(out, length)).size());
                out[length] = 0;
            }
            break;
        case fdtWideString:
        case fdtExtWideString:
            if (length && RightTrimText(field.Fixed)) {
                length = uint16_t(TrimRightText(std::u16string_view(WideTextAt(out, length))).size());
                Store<char16_t>(out + 2 * length, 0);
            }
            break;
        default:
            // A short value is filled up with zeros to the declared length, but length still
            // reports the stored bytes: 4 bytes in a field of 10 get 6 zeros and length stays 4.
            if (dataType == fdtBytes && length && length < field.GetLength())
                std::memset(out + length, 0, size_t(field.GetLength() - length));
    }
    return true;
}

// On entry length is the stored length; on return it is the length of what was written to dest.
// The caller must provide a dest large enough, as no size is checked here.
void TRecordFormat::GetFieldData(const TFieldDesc& field, const uint8_t* slot, uint16_t& length, uint8_t* dest, bool) {
    // Behind an empty heap slot stands an empty value.
    const uint8_t* data = IsHeapDataType(field.DataType) ? Load<const uint8_t*>(slot) : slot;
    if (!data) length = 0;

    switch (field.DataType) {
        case fdtString:
        case fdtExtString:
            // Expansion can make the text longer than the stored one, so length is taken anew:
            // "a", LF, "b" has 3 characters in the record and 4 in dest.
            if (GetConvertEOL()) length = StoreText(dest, ExpandLFToCRLF(TextAt<char>(data, length)));
            else StoreText(dest, TextAt<char>(data, length));
            break;
        case fdtWideString:
        case fdtExtWideString:
            if (GetConvertEOL()) length = StoreText(dest, ExpandLFToCRLF(WideTextAt(data, length)));
            else StoreText(dest, WideTextAt(data, length));
            break;
        // Callers see this type as 64 bits and fdtSingle as a double; PutFieldData narrows both
        // again, so source and dest buffers need 8 bytes.
        case fdtUInt32: Store<uint64_t>(dest, Load<uint32_t>(slot)); break;
        case fdtSingle: Store<double>(dest, Load<float>(slot)); break;
        case fdtDate: GetDateFromBuf(slot, dest, field.HasParent(), dfDate); break;
        case fdtTime: GetDateFromBuf(slot, dest, field.HasParent(), dfTime); break;
        case fdtDateTime: GetDateFromBuf(slot, dest, field.HasParent(), dfMSecs); break;
        case fdtBytes: std::memcpy(dest, data, length); break;
        case fdtVarBytes:
        case fdtExtVarBytes:
            // The length is written in front of the bytes, the same layout that PutFieldData
            // expects from its source. An empty value is just the two length bytes.
            Store<uint16_t>(dest, length);
            if (length) std::memcpy(dest + 2, data, length);
            break;
        case fdtVariant:
            *reinterpret_cast<TVariant*>(dest) = static_cast<TVariantObject*>(SlotObject(slot))->Value;
            break;
        case fdtGuid: StoreText(dest, TextAt<char>(slot, length)); break;
        // A blob slot is copied as its raw 8 bytes, so dest gets the same reference as the record
        // and no reference count is touched here.
        default: std::memcpy(dest, slot, field.IsBlob ? 8 : size_t(field.Size));
    }
}

void TRecordFormat::PutField(const TFieldDesc& field, uint8_t* record, const void* source, uint16_t length,
                             bool convert, bool noRounding) {
    // No source means NULL. The old contents of the slot stay where they are; only the null and
    // changed flags are set.
    if (!source) {
        SetNull(field, record, true);
        SetChanged(field, record, true);
    } else if (field.HasParent()) {
        // An attribute has no slot in the record, so the value is first built in a temporary one
        // and then handed to the object.
        WriteChildField(field, record, [&](uint8_t* slot, uint8_t* lengthSlot) {
            PutFieldData(field, slot, lengthSlot, static_cast<const uint8_t*>(source), length, convert, noRounding);
        });
    } else {
        PutFieldData(field, field.Value(record), field.HasValueLen ? record + field.Offset : nullptr,
                     static_cast<const uint8_t*>(source), length, convert, noRounding);
        // Relies on the four text types standing next to each other in the type numbering, from
        // fdtString to fdtExtWideString.
        const bool isText = field.DataType >= fdtString && field.DataType <= fdtExtWideString;
        // Must follow PutFieldData, which stores the length that ValueLen reads here. Either
        // setting turns an empty text into NULL; any other value clears the null flag.
        SetNull(field, record, isText && (SetEmptyStrToNull || EmptyStrIsNull) && field.ValueLen(record) == 0);
        SetChanged(field, record, true);
    }
}

// Writes one value into a slot, in the record or in the temporary buffer of WriteChildField. Texts
// and bytes are cut to field.Length, and the length after the cut goes to lengthSlot unless that
// is nullptr.
void TRecordFormat::PutFieldData(const TFieldDesc& field, uint8_t* slot, uint8_t* lengthSlot, const uint8_t* source,
                                 uint16_t length, bool, bool noRounding) {
    switch (field.DataType) {
        case fdtString:
        case fdtGuid: length = StoreText(slot, CutUtf8(TextAt<char>(source, length), field.Length)); break;
        case fdtExtString: {
            const std::string_view text = CutUtf8(TextAt<char>(source, length), field.Length);
            length = uint16_t(text.size());
            // The new string is allocated before SetSlot replaces the old address, so the source
            // may even be the text that the slot holds now.
            stringHeap_->SetSlot(slot, stringHeap_->AllocStr(text));
            break;
        }
        case fdtWideString: length = StoreText(slot, WideTextAt(source, std::min(length, field.Length))); break;
        case fdtExtWideString:
            length = std::min(length, field.Length);
            stringHeap_->SetSlot(slot, stringHeap_->AllocWideStr(WideTextAt(source, length)));
            break;
        case fdtUInt32: Store<uint32_t>(slot, uint32_t(Load<uint64_t>(source))); break;
        case fdtSingle: Store<float>(slot, float(Load<double>(source))); break;
        case fdtFloat: {
            const double value = Load<double>(source);
            Store<double>(slot, noRounding ? value : RoundToScale(value, field.Scale));
            break;
        }
        case fdtDate: PutDateToBuf(slot, source, field.HasParent(), dfDate); break;
        case fdtTime: PutDateToBuf(slot, source, field.HasParent(), dfTime); break;
        case fdtDateTime: PutDateToBuf(slot, source, field.HasParent(), dfMSecs); break;
        case fdtBytes:
            length = std::min(length, field.Length);
            // memmove allows the source to overlap the slot, as when a field is written from its
            // own record.
            std::memmove(slot, source, length);
            break;
        case fdtVarBytes:
            // The length comes from the first two bytes of the source; the length argument is not
            // used for this type or for fdtExtVarBytes.
            length = std::min(Load<uint16_t>(source), field.Length);
            std::memmove(slot, source + 2, length);
            break;
        case fdtExtVarBytes: {
            length = std::min(Load<uint16_t>(source), field.Length);
            char* buffer = stringHeap_->NewBuf(length);
            if (length) std::memcpy(buffer, source + 2, length);
            stringHeap_->SetSlot(slot, buffer);
            break;
        }
        case fdtVariant:
            static_cast<TVariantObject*>(SlotObject(slot))->Value = *reinterpret_cast<const TVariant*>(source);
            break;
        default: std::memcpy(slot, source, field.IsBlob ? 8 : size_t(field.Size));
    }
    if (lengthSlot) Store<uint16_t>(lengthSlot, length);
}

// The slot holds date and time as one double, whatever the field's type. The format picks what
// dest gets: an 8-byte double for dfMSecs and dfDateTime, a 4-byte integer for dfTime and dfDate.
void TRecordFormat::GetDateFromBuf(const uint8_t* slot, void* dest, bool, TDateFormat format) const {
    const double value = Load<double>(slot);
    switch (format) {
        case dfMSecs: Store<double>(dest, MSecsOf(DateTimeToTimeStamp(value))); break;
        case dfDateTime: Store<double>(dest, value); break;
        case dfTime: Store<int32_t>(dest, DateTimeToTimeStamp(value).Time); break;
        case dfDate: Store<int32_t>(dest, DateTimeToTimeStamp(value).Date); break;
    }
}

void TRecordFormat::PutDateToBuf(uint8_t* slot, const void* source, bool, TDateFormat format) const {
    double value = 0;
    switch (format) {
        case dfMSecs: {
            // Fractions of a millisecond are dropped. Floor keeps the time of day from going
            // negative before day 0: -1 gives day -1 and time MSecsPerDay - 1, where plain
            // truncation would give day 0 and time -1.
            const double msecs = std::trunc(Load<double>(source)), day = std::floor(msecs / MSecsPerDay);
            // Checked before the cast to int32_t, which is undefined for values out of range. The
            // negated form also catches NaN, for which every comparison is false.
            if (!(std::fabs(day) < INT32_MAX)) throw EConvertError("Value is out of range");
            value = TimeStampToDateTime({int32_t(msecs - day * MSecsPerDay), int32_t(day)});
            break;
        }
        case dfDateTime: value = Load<double>(source); break;
        // A time alone is placed on day DateDelta, and a date alone gets time 0, so the slot is a
        // complete date-time in both cases.
        case dfTime: value = TimeStampToDateTime({Load<int32_t>(source), DateDelta}); break;
        case dfDate: value = TimeStampToDateTime({0, Load<int32_t>(source)}); break;
    }
    Store<double>(slot, value);
}

// An attribute is reached through the object of its top-level field: returns the
// object, or nullptr, and the path inside it, such as ADDRESS.PHONES[2].
TDBObject* TRecordFormat::FindObjectPath(const TFieldDesc& field, uint8_t* record, std::string& path) const {
    // The field must have a parent. The path grows from the inside out, with no dot after an
    // array: "[2]" becomes "PHONES[2]", then "ADDRESS.PHONES[2]". The name of the top-level field
    // is left out, since its object is where the path starts.
    path = field.Name;
    const TFieldDesc* top = field.ParentField;
    for (; top->ParentField; top = top->ParentField)
        path.insert(0, top->DataType == fdtArray ? top->Name : top->Name + ".");
    return static_cast<TDBObject*>(SlotObject(top->Value(record)));
}

TValueRef TRecordFormat::GetChildField(const TFieldDesc& field, uint8_t* record) {
    std::string path;
    TDBObject* object = FindObjectPath(field, record, path);
    TValueRef value;
    try {
        if (object) value = object->GetAttributeValue(path);
    } catch (const EError&) {
        // While records are compared, a date-time attribute that cannot be read counts as 0 so
        // that the comparison can go on. Outside comparing, and for other types, the error is
        // passed on.
        if (!IsComparing || field.DataType != fdtDateTime) throw;
        value.Copy.assign(sizeof(double), 0);
        value.Data = value.Copy.data();
        value.IsNull = false;
    }
    // Set last, because the assignment from GetAttributeValue replaces the whole value, its Kind
    // included.
    value.Kind = {field.DataType, field.SubDataType, true, field.Fixed};
    return value;
}

bool TRecordFormat::GetChildFieldIsNull(const TFieldDesc& field, uint8_t* record) {
    std::string path;
    TDBObject* object = FindObjectPath(field, record, path);
    // An attribute without an object counts as NULL.
    return !object || object->GetAttrIsNull(path);
}

void TRecordFormat::PutChildField(const TFieldDesc& field, uint8_t* record, const uint8_t* source, uint16_t length) {
    std::string path;
    if (TDBObject* object = FindObjectPath(field, record, path)) object->SetAttributeValue(path, source, length);
}

void TRecordFormat::WriteChildField(const TFieldDesc& field, uint8_t* record,
                                    const std::function<void(uint8_t* slot, uint8_t* lengthSlot)>& write) {
    const size_t lengthSize = field.HasValueLen ? 2 : 0;
    // One buffer holds the optional 2-byte length and the slot behind it, as in a record. The slot
    // has at least 8 bytes, even where GetBufferSize gives less.
    TBytes buffer(lengthSize + size_t(std::max<int32_t>(rules_.GetBufferSize(field.DataType, field.Length), 8)));
    uint8_t* slot = buffer.data() + lengthSize;
    write(slot, lengthSize ? buffer.data() : nullptr);
    PutChildField(field, record, slot, lengthSize ? Load<uint16_t>(buffer.data()) : 0);
    // The temporary slot's heap string is given up only after PutChildField has read it; the
    // buffer itself would not release it.
    if (IsHeapDataType(field.DataType)) stringHeap_->SetSlot(slot, nullptr);
    SetChanged(field, record, true);
}

TValueRef TRecordFormat::GetMappedData(const TFieldDesc& field, uint8_t* record) {
    if (field.HasParent()) return GetChildField(field, record);
    TValueRef value;
    value.Kind = {field.DataType, field.SubDataType, false, field.Fixed};
    value.IsNull = GetNull(field, record);
    // A NULL goes back without Data, except for objects held by reference, whose slot is still
    // passed on, much as GetField does.
    if (value.IsNull && (!field.IsByRef || IsHeapDataType(field.DataType))) return value;
    // At this point Data points into the record and nothing has been copied, so the record must
    // stay in place while the value is in use.
    value.Data = field.Value(record);
    value.Length = field.ValueLen(record);
    return GetMappedDataBuf(field, std::move(value));
}

}  // namespace lumaris
