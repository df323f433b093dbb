/*
 * Converts single values between C++ types and the bytes, handles and descriptors inside an
 * instance of the call interface. Readers check the kind and answer a NULL with an empty value.
 * Setters for plain values check the kind, require a slot, encode the value and end in Finish,
 * which sets the null state and hands an element to its collection where a client library is used.
 * Numbers and dates stand in the slot itself, while texts, time stamps, intervals and locators
 * stand behind a handle in it. CopyFrom and SetRawValue are built on the same readers and setters.
 */
#include "oracle/objects/Place.h"

#include <cmath>

#include "base/Text.h"
#include "base/Variant.h"
#include "memdata/ValueHelpers.h"
#include "oravalues/Number.h"

namespace lumaris {

namespace {

bool IsNumeric(uint16_t type) { return type == fdtInt32 || type == fdtInt64 || type == fdtFloat; }

// The date of the call interface: a signed 16-bit year, then a byte for each part.
struct TOCIDate {
    int16_t Year;
    uint8_t Month, Day, Hour, Minute, Second;
};
// Second at offset 6 proves that there is no padding between the parts: 2 bytes of year and 4
// single bytes come before it.
static_assert(offsetof(TOCIDate, Second) == 6);
// The 16-bit year makes the compiler pad the struct to 8 bytes. Copies take these 7 instead of
// sizeof, so that the byte behind a date in the instance is left alone.
constexpr size_t DateSize = 7;

}  // namespace

uint32_t DescriptorTypeOf(uint16_t dataType) {
    switch (dataType) {
        case fdtTimeStamp: return oci::DescriptorTimeStamp;
        case fdtTimeStampTZ: return oci::DescriptorTimeStampTZ;
        case fdtTimeStampLTZ: return oci::DescriptorTimeStampLTZ;
        case fdtIntervalYM: return oci::DescriptorIntervalYM;
        case fdtIntervalDS: return oci::DescriptorIntervalDS;
        default: break;
    }
    if (IsFileType(dataType)) return oci::DescriptorFile;
    return IsLobType(dataType) ? uint32_t(oci::DescriptorLob) : 0;
}

// Attributes name the types of the call interface, elements their own.
void TOraPlace::Need(bool fits, const char* attribute, const char* element) const {
    // A text read as a number, for instance, gives "Cannot convert type to OCINumber" for an
    // attribute and "Cannot convert type to Float" for an element.
    if (!fits) throw EConvertError(Format("Cannot convert type to %s", Collection ? element : attribute));
}

// Readers can answer a missing slot with an empty value, but a setter has nowhere to write and
// must refuse.
void TOraPlace::NeedSlot() const {
    if (!Slot) throw EError("Object is not allocated");
}

// REQUIRES: a slot, and a type for which DescriptorTypeOf isn't 0. Setters therefore call NeedSlot
// first. A new descriptor is stored in the slot, so that the next call finds it there.
void* TOraPlace::Descriptor() const {
    if (!Handle()) {
        void* descriptor = nullptr;
        SvcCtx->Check(
            SvcCtx->API.OCIDescriptorAlloc(SvcCtx->EnvHandle(), &descriptor, DescriptorTypeOf(Type()), 0, nullptr));
        Store<void*>(Slot, descriptor);
    }
    return Handle();
}

const void* TOraPlace::RawValue() const {
    const bool standsHere = IsNumeric(Type()) || Type() == fdtDateTime;
    // A NULL gives no address, whatever the slot still holds.
    if (IsNull) return nullptr;
    return standsHere ? Slot : Handle();
}

// ---------------------------------------------------------------- reading

double TOraPlace::AsFloat() const {
    // The kind only matters when there is a value: a NULL of another kind reads as 0 and raises
    // nothing.
    Need(IsNumeric(Type()) || IsNull, "OCINumber", "Float");
    if (IsNull || !Slot) return 0;
    if (Attribute->SubDataType == fdtBinaryFloat) return Load<float>(Slot);
    if (Attribute->SubDataType == fdtBinaryDouble) return Load<double>(Slot);
    return TOCINumber::ToReal(OCINumberBytes(Slot));
}

int64_t TOraPlace::AsInteger() const {
    Need(IsNumeric(Type()) || IsNull, "OCINumber", "Integer");
    if (IsNull || !Slot) return 0;
    const uint16_t sub = Attribute->SubDataType;
    // An OCINumber is converted directly, since a double would lose digits of integers beyond
    // 2^53.
    if (sub != fdtBinaryFloat && sub != fdtBinaryDouble) return TOCINumber::ToInt(OCINumberBytes(Slot));
    const double value = std::trunc(AsFloat());
    // The upper bound is excluded because 2^63 itself doesn't fit, while -2^63 does. Written as a
    // negation, the test also catches NaN, for which both comparisons are false.
    if (!(value >= -0x1p63 && value < 0x1p63))
        throw EConvertError("ORA-01455: converting column overflows integer datatype");
    return int64_t(value);
}

int32_t TOraPlace::AsInt32() const {
    const int64_t value = AsInteger();
    // The cast shows whether anything is lost: 4294967296 becomes 0, which differs from the value.
    if (value != int32_t(value)) throw EConvertError("ORA-01455: converting column overflows integer datatype");
    return int32_t(value);
}

TDateTime TOraPlace::AsDateTime() const {
    if (IsNull || !Slot) return {};
    if (IsTimeStampType(Type())) {
        int year, month, day, hour, minute, second;
        uint32_t nanoseconds;
        TOCIDateTime value = AsTimeStamp();
        value.GetDate(year, month, day);
        value.GetTime(hour, minute, second, nanoseconds);
        // The fraction is passed on in microseconds: 123456789 nanoseconds become 123456, and the
        // rest is cut off.
        return ToDateTime(TSQLTimeStamp{int16_t(year), uint16_t(month), uint16_t(day), uint16_t(hour), uint16_t(minute),
                                        uint16_t(second), nanoseconds / 1000});
    }
    Need(Type() == fdtDateTime, "OCIDate", "DateTime");
    TOCIDate date;
    // Copied bytewise, since a date in a packed instance may stand at an address that doesn't suit
    // a 16-bit year.
    std::memcpy(&date, Slot, DateSize);
    return ToDateTime(TSQLTimeStamp{date.Year, date.Month, date.Day, date.Hour, date.Minute, date.Second, 0});
}

TBytes TOraPlace::AsBytes() const {
    if (IsNull || !Slot) return {};
    Need(IsText(), "OCIString", "String");
    void* string = Handle();
    if (!string) return {};
    // The slot holds the handle of a string, not its characters. The pointer belongs to that
    // string, so the result is a copy that outlives changes to it.
    const uint8_t* bytes = static_cast<const uint8_t*>(SvcCtx->API.OCIStringPtr(SvcCtx->EnvHandle(), string));
    if (!bytes) return {};
    // The size of a text ends at its first zero, that of a RAW mustn't.
    uint32_t size = 0;
    if (IsRaw())
        SvcCtx->Check(SvcCtx->API.OCIStringAllocSize(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), string, &size));
    else size = SvcCtx->API.OCIStringSize(SvcCtx->EnvHandle(), string);
    return {bytes, bytes + size};
}

std::string TOraPlace::AsText(bool fillFixed) const {
    if (IsNull || !Slot) return "";
    // Intervals are dealt with before AsBytes, which would refuse them as no text.
    if (IsIntervalType(Type())) {
        TOCIInterval value = AsInterval();
        return value.ToText(value.LeadingPrecision, value.FractionalPrecision);
    }
    TBytes bytes = AsBytes();
    if (IsRaw()) return ToHex(bytes.data(), bytes.size());
    std::string text = TextFromOCI(bytes.data(), bytes.size(), SvcCtx->Environment->Unicode);
    if (fillFixed && Attribute->Fixed) {
        // The length is counted in UTF-16 units, not in bytes of UTF-8. With Characters at 5, "ab"
        // gets three blanks, and a text that is long enough stays as it is.
        const size_t length = Utf8ToUtf16(text).size();
        if (length < Attribute->Characters) text.append(Attribute->Characters - length, ' ');
    }
    return text;
}

TOCIDateTime TOraPlace::AsTimeStamp() const {
    const uint16_t type = Type();
    Need(IsTimeStampType(type) || IsNull, "TimeStamp", "OraTimeStamp");
    const bool hasZone = type == fdtTimeStampTZ;
    // The kind is settled before the test for NULL, so that a NULL also comes back as an empty
    // value of the right kind.
    TOCIDateTime value(hasZone ? dtTimeStampTZ : type == fdtTimeStampLTZ ? dtTimeStampLTZ : dtTimeStamp);
    void* descriptor = IsNull ? nullptr : Handle();
    if (!descriptor) return value;
    const TOciTable& api = SvcCtx->API;
    void *env = SvcCtx->EnvHandle(), *err = SvcCtx->ErrorHandle();
    int16_t year;
    uint8_t month, day, hour, minute, second;
    uint32_t nanoseconds;
    int8_t zoneHour = 0, zoneMinute = 0;
    SvcCtx->Check(api.OCIDateTimeGetDate(env, err, descriptor, &year, &month, &day));
    SvcCtx->Check(api.OCIDateTimeGetTime(env, err, descriptor, &hour, &minute, &second, &nanoseconds));
    std::string zone;
    if (hasZone) {
        SvcCtx->Check(api.OCIDateTimeGetTimeZoneOffset(env, err, descriptor, &zoneHour, &zoneMinute));
        // Hour and minute are joined before the sign is taken, because an hour of 0 can't carry
        // it: 0 and -30 give "-0:30", and -5 and -30 make -330 and so "-5:30".
        const int minutes = zoneHour * 60 + zoneMinute;
        zone = Format("%s%d:%d", minutes < 0 ? "-" : "+", std::abs(minutes) / 60, std::abs(minutes) % 60);
    }
    value.Construct(year, month, day, hour, minute, second, nanoseconds, zone);
    return value;
}

TOCIInterval TOraPlace::AsInterval() const {
    const bool months = Type() == fdtIntervalYM;
    Need(months || Type() == fdtIntervalDS || IsNull, "Interval", "OraInterval");
    TOCIInterval value(months ? itYearToMonth : itDayToSecond);
    // A slot without a descriptor reads like a NULL, as an interval of the right kind with nothing
    // set.
    void* descriptor = IsNull ? nullptr : Handle();
    if (!descriptor) return value;
    const TOciTable& api = SvcCtx->API;
    void *env = SvcCtx->EnvHandle(), *err = SvcCtx->ErrorHandle();
    if (months) {
        int32_t year, month;
        SvcCtx->Check(api.OCIIntervalGetYearMonth(env, err, &year, &month, descriptor));
        value.SetYearMonth(year, month);
    } else {
        int32_t day, hour, minute, second, nanoseconds;
        SvcCtx->Check(api.OCIIntervalGetDaySecond(env, err, &day, &hour, &minute, &second, &nanoseconds, descriptor));
        value.SetDaySecond(day, hour, minute, second, nanoseconds);
    }
    return value;
}

TVariant TOraPlace::AsVariant() const {
    if (IsNull || !Slot) return TNull{};
    switch (Type()) {
        case fdtString:
        // A RAW has the data type of a text and is told apart by its type code. It is passed on as
        // bytes, not as the hexadecimal text that AsText makes.
        case fdtWideString: return IsRaw() ? TVariant(AsBytes()) : TVariant(AsText());
        // Not AsInt32, so a number beyond 32 bits is returned and raises nothing.
        case fdtInt32: return AsInteger();
        case fdtInt64: return AsInteger();
        case fdtFloat: return AsFloat();
        case fdtDateTime:
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: return AsDateTime();
        case fdtIntervalYM:
        case fdtIntervalDS: return AsText();
        default: throw EConvertError("Cannot convert type to Variant");
    }
}

// ---------------------------------------------------------------- writing

void TOraPlace::AssignElement(const void* value, bool isNull) const {
    // The call interface marks a NULL by an indicator of -1 and a value by 0.
    const int16_t indicator = isNull ? -1 : 0;
    SvcCtx->Check(SvcCtx->API.OCICollAssignElem(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), Index, value, &indicator,
                                                Collection));
}

// A client library has elements assigned; the slot of a direct one is the element.
void TOraPlace::Finish(bool isNull) const {
    SetNull(isNull);
    // Has to come last in a setter, because RawValue takes what the slot holds by then.
    if (Collection && !IsDirect(*SvcCtx)) AssignElement(RawValue(), isNull);
}

// Takes the number in two forms: the double is for the two binary formats, and the function makes
// the OCINumber. It is called only when the attribute needs that format.
template <class TWrite>
void TOraPlace::WriteNumber(double value, TWrite write) const {
    Need(IsNumeric(Type()), "OCINumber", "Float");
    NeedSlot();
    if (Attribute->SubDataType == fdtBinaryFloat) Store<float>(Slot, float(value));
    else if (Attribute->SubDataType == fdtBinaryDouble) Store<double>(Slot, value);
    else Store<TOCINumberValue>(Slot, write());
    Finish();
}

void TOraPlace::SetFloat(double value) const {
    WriteNumber(value, [&] { return TOCINumber::FromReal(value); });
}
// The integer reaches an OCINumber without passing through the double, which would turn
// 9007199254740993 into 9007199254740992. In a binary format that rounding remains.
void TOraPlace::SetInteger(int64_t value) const {
    WriteNumber(double(value), [&] { return TOCINumber::FromInt(value); });
}
// The decimal digits go straight into the OCINumber. The double is derived from it and used only
// for the binary formats.
void TOraPlace::SetNumber(const TBcd& value) const {
    TOCINumberValue number = TOCINumber::FromBCD(value);
    WriteNumber(TOCINumber::ToReal(number), [&] { return number; });
}

void TOraPlace::SetDateTime(TDateTime value) const {
    Need(Type() == fdtDateTime, "OCIDate", "DateTime");
    NeedSlot();
    // A date of the call interface ends at whole seconds, so any fraction of the value is dropped
    // here.
    const TSQLTimeStamp stamp = ToSQLTimeStamp(value);
    const TOCIDate date{stamp.Year,          uint8_t(stamp.Month),  uint8_t(stamp.Day),
                        uint8_t(stamp.Hour), uint8_t(stamp.Minute), uint8_t(stamp.Second)};
    std::memcpy(Slot, &date, DateSize);
    Finish();
}

void TOraPlace::AssignString(TByteView bytes) const {
    Need(IsText(), "OCIString", "String");
    NeedSlot();
    void* string = Handle();
    // The handle is passed by address because the call makes a string where there is none and may
    // replace one that is too small. That is why the slot is written again afterwards.
    SvcCtx->Check(SvcCtx->API.OCIStringAssignText(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), bytes.data(),
                                                  uint32_t(bytes.size()), &string));
    Store<void*>(Slot, string);
    Finish(bytes.empty());  // as the server will see it
}

// The bytes go in without conversion, so for a text they must already be in the encoding of the
// environment. SetText does convert.
void TOraPlace::SetBytes(TByteView value) const { AssignString(value); }

void TOraPlace::SetText(std::string_view value) const {
    // Intervals have to be sorted out before the test for text, which would refuse them.
    if (IsIntervalType(Type()))
        return SetInterval(TOCIInterval::OfText(Type() == fdtIntervalYM ? itYearToMonth : itDayToSecond, value));
    Need(IsText(), "OCIString", "String");
    // The reverse of AsText: "FF00" sets the two bytes FF and 00.
    if (IsRaw()) return AssignString(HexToBytes(HexDigitsOf(value)));
    // Has to live until AssignString returns, which gets only a view of it.
    TOCIText text(value, SvcCtx->Environment->Unicode);
    AssignString({static_cast<const uint8_t*>(text.Data()), text.Size()});
}

void TOraPlace::SetTimeStamp(const TOCIDateTime& value) const {
    Need(IsTimeStampType(Type()), "TimeStamp", "OraTimeStamp");
    NeedSlot();
    int year, month, day, hour, minute, second;
    uint32_t nanoseconds;
    value.GetDate(year, month, day);
    value.GetTime(hour, minute, second, nanoseconds);
    // Stays empty for the kinds that carry no zone of their own.
    std::string zone;
    if (Type() == fdtTimeStampTZ) {
        int zoneHour = 0, zoneMinute = 0;
        value.GetZoneOffsetOrLocal(zoneHour, zoneMinute);
        // Either part may carry the sign: -5 and -30 give "-5:30", and 0 and -30 give "-0:30". The
        // numbers are written without it.
        zone = Format("%s%d:%d", zoneHour < 0 || zoneMinute < 0 ? "-" : "+", std::abs(zoneHour), std::abs(zoneMinute));
    }
    TOCIText text(zone, SvcCtx->Environment->Unicode);
    SvcCtx->Check(SvcCtx->API.OCIDateTimeConstruct(
        SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), Descriptor(), int16_t(year), uint8_t(month), uint8_t(day),
        uint8_t(hour), uint8_t(minute), uint8_t(second), nanoseconds, text.Data(), text.Size()));
    Finish();
}

// The kind of the place, not that of the value, decides which parts are taken.
void TOraPlace::SetInterval(const TOCIInterval& value) const {
    const bool months = Type() == fdtIntervalYM;
    Need(months || Type() == fdtIntervalDS, "Interval", "OraInterval");
    NeedSlot();
    const TOciTable& api = SvcCtx->API;
    void *env = SvcCtx->EnvHandle(), *err = SvcCtx->ErrorHandle();
    if (months) {
        int32_t year, month;
        value.GetYearMonth(year, month);
        SvcCtx->Check(api.OCIIntervalSetYearMonth(env, err, year, month, Descriptor()));
    } else {
        int32_t day, hour, minute, second, nanoseconds;
        value.GetDaySecond(day, hour, minute, second, nanoseconds);
        SvcCtx->Check(api.OCIIntervalSetDaySecond(env, err, day, hour, minute, second, nanoseconds, Descriptor()));
    }
    Finish();
}

void TOraPlace::SetLocator(void* locator) const {
    NeedSlot();
    // OCILobAssign copies into a locator that must exist already, so one is made where the slot
    // has none.
    void* own = Descriptor();
    SvcCtx->Check(SvcCtx->API.OCILobAssign(SvcCtx->EnvHandle(), SvcCtx->ErrorHandle(), locator, &own));
    Finish();
}

void TOraPlace::SetRawValue(const void* value) const {
    NeedSlot();
    // A structured value is taken only as an element, and the collection gets it directly, without
    // a detour through the slot.
    if (IsStructuredType(Type())) {
        if (!Collection) throw EConvertError("Cannot convert type");
        return AssignElement(value, false);
    }
    TOraPlace source = *this;
    const bool standsHere = IsNumeric(Type()) || Type() == fdtDateTime;
    // CopyFrom reads from a slot, so a place is built around the value. The address of a number or
    // date serves as the slot itself. A handle has to stand in a cell, and the parameter is that
    // cell, which is why the source is good only within this call.
    source.Slot = static_cast<uint8_t*>(const_cast<void*>(standsHere ? value : &value));
    // The null state was copied from the target and would make the readers return empty values.
    source.IsNull = source.IsEmbedded = false;
    CopyFrom(source);
}

void TOraPlace::CopyFrom(const TOraPlace& source) const {
    NeedSlot();
    if (HasLocator(Type())) return SetLocator(source.Handle());
    // Bytes may be taken over as they are when both environments have the same encoding, and for a
    // RAW regardless of it. Other texts go through AsText and SetText, which convert.
    const bool sameText = IsRaw() || source.SvcCtx->Environment->Unicode == SvcCtx->Environment->Unicode;
    if (IsText()) return sameText ? AssignString(source.AsBytes()) : SetText(source.AsText());
    // The slot of a time stamp or interval holds a handle. Copying that would leave two values
    // with one descriptor, so the contents are read and set anew.
    if (IsTimeStampType(Type())) return SetTimeStamp(source.AsTimeStamp());
    if (IsIntervalType(Type())) return SetInterval(source.AsInterval());
    // What is left are numbers and dates, which stand in the slot itself. The bytes aren't
    // converted, so both sides must have the same number format.
    std::memcpy(Slot, source.Slot, Attribute->DataSize);
    Finish();
}

}  // namespace lumaris
