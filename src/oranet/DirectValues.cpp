/*
 * Fills the value slots of a TOciTable with captureless functions that compute on the caller's
 * values. Numbers lie as plain bytes in the caller's memory, while date-times, intervals and
 * strings are found through checked handles. Texts enter through OCITextToStr and leave through
 * StrToOCIBuffer, in the form of the environment above the error handle. A bad handle leaves as an
 * exception, not as a status; OCIDateTimeToText is the one entry that can return Error. The four
 * Link functions fill separate slots, so their order is free.
 */
#include "base/Text.h"
#include "oranet/Descriptors.h"
#include "oranet/DirectApi.h"
#include "oranet/NetString.h"
#include "oranet/NetText.h"
#include "oravalues/Number.h"

namespace lumaris {

using namespace oci;

namespace {

// The text form of the environment that the error handle belongs to.
bool IsWide(void* err) {
    // A null handle, one that is no error handle, or one whose topmost parent is no environment
    // counts as narrow text. Entries called without a usable error handle therefore still convert,
    // just not as UTF-16.
    auto* error = NetHandle<TNetErrorHandle>(err);
    TNetEnvHandle* env = error ? error->Environment() : nullptr;
    return env && env->UTF16Mode;
}

// NetHandle compares mark and class before the cast, so a live handle of another class ends in the
// exception. The result is a reference into the descriptor: what the entries write through it
// changes the caller's own value.
template <class T>
auto& ValueOf(const void* handle) {
    T* descriptor = NetHandle<T>(handle);
    if (!descriptor) throw EAssertionFailed("Invalid descriptor");
    return descriptor->Value;
}
TOCIDateTime& DateTime(const void* handle) { return ValueOf<TNetDateTimeDescriptor>(handle); }
TOCIInterval& Interval(const void* handle) { return ValueOf<TNetIntervalDescriptor>(handle); }

// ---------------------------------------------------------------- numbers

void StoreNumber(void* target, const TOCINumberValue& value) { Store<TOCINumberValue>(target, value); }

// The number itself needs no handle: these entries work on the address given. The error handle
// matters just for texts, where it decides the encoding.
void LinkNumbers(TOciTable& table) {
    table.OCINumberAssign = [](void*, const void* source, void* target) {
        // memmove, since source and target may be the same number, and memcpy doesn't allow an
        // overlap.
        std::memmove(target, source, sizeof(TOCINumberValue));
        return int32_t(Success);
    };
    table.OCINumberCmp = [](void*, const void* a, const void* b, int32_t* result) {
        *result = TOCINumber::Compare(OCINumberBytes(a), OCINumberBytes(b));
        return int32_t(Success);
    };
    table.OCINumberFromInt = [](void*, const void* value, uint32_t size, uint32_t sign, void* number) {
        // The argument of read only picks the type; its value is not used. Load takes that many
        // bytes from the caller, and the signedness chooses the conversion: the byte 0xFF with
        // size 1 becomes -1 when sign is set and 255 when it is 0.
        auto read = [&](auto integer) {
            auto loaded = Load<decltype(integer)>(value);
            StoreNumber(number, std::is_signed_v<decltype(integer)> ? TOCINumber::FromInt(int64_t(loaded))
                                                                    : TOCINumber::FromUInt(loaded));
        };
        switch (size) {
            case 1: sign ? read(int8_t()) : read(uint8_t()); break;
            case 2: sign ? read(int16_t()) : read(uint16_t()); break;
            case 4: sign ? read(int32_t()) : read(uint32_t()); break;
            // Sizes other than 1, 2 and 4 are read as eight bytes, so the caller must have that
            // many there.
            default: sign ? read(int64_t()) : read(uint64_t());
        }
        return int32_t(Success);
    };
    table.OCINumberFromReal = [](void*, const void* value, uint32_t size, void* number) {
        StoreNumber(number, TOCINumber::FromReal(size == 4 ? double(Load<float>(value)) : Load<double>(value)));
        return int32_t(Success);
    };
    table.OCINumberFromText = [](void* err, const void* text, uint32_t size, const void*, uint32_t, const void*,
                                 uint32_t, void* number) {
        // The format and language parameters have no names here and play no part: FromText sees
        // the text of the number alone.
        StoreNumber(number, TOCINumber::FromText(OCITextToStr(IsWide(err), text, size)));
        return int32_t(Success);
    };
    table.OCINumberToInt = [](void*, const void* number, uint32_t size, uint32_t, void* value) {
        int64_t result = TOCINumber::ToInt(OCINumberBytes(number));
        // The result has 64 bits whatever the target is, and its first bytes are copied, eight at
        // most. On a little-endian machine these are the low ones: -1 with size 2 gives FF FF.
        std::memcpy(value, &result, std::min<size_t>(size, sizeof result));
        return int32_t(Success);
    };
    table.OCINumberToReal = [](void*, const void* number, uint32_t size, void* value) {
        double result = TOCINumber::ToReal(OCINumberBytes(number));
        if (size == 4) {
            Store<float>(value, float(result));
        } else {
            Store<double>(value, result);
        }
        return int32_t(Success);
    };
    // size works both ways: on entry it is the room in the buffer, on exit the length that
    // StrToOCIBuffer returns.
    table.OCINumberToText = [](void* err, const void* number, const void*, uint32_t, const void*, uint32_t,
                               uint32_t* size, void* buffer) {
        *size = uint32_t(StrToOCIBuffer(TOCINumber::ToText(OCINumberBytes(number)), buffer, *size, IsWide(err)));
        return int32_t(Success);
    };
}

// ---------------------------------------------------------------- date-times

void LinkDateTimes(TOciTable& table) {
    table.OCIDateTimeAssign = [](void*, void*, const void* source, void* target) {
        // Both handles are resolved before Assign runs, so a bad source leaves the target as it
        // was.
        DateTime(target).Assign(DateTime(source));
        return int32_t(Success);
    };
    // A faulty value still gives Success; the caller has to look at faults.
    table.OCIDateTimeCheck = [](void*, void*, const void* value, uint32_t* faults) {
        *faults = DateTime(value).Check();
        return int32_t(Success);
    };
    table.OCIDateTimeCompare = [](void*, void*, const void* a, const void* b, int32_t* result) {
        *result = DateTime(a).Compare(DateTime(b));
        return int32_t(Success);
    };
    table.OCIDateTimeConstruct = [](void*, void* err, void* value, int16_t year, uint8_t month, uint8_t day,
                                    uint8_t hour, uint8_t minute, uint8_t second, uint32_t fraction, const void* zone,
                                    size_t zoneSize) {
        DateTime(value).Construct(year, month, day, hour, minute, second, fraction,
                                  OCITextToStr(IsWide(err), zone, zoneSize));
        return int32_t(Success);
    };
    table.OCIDateTimeFromText = [](void*, void* err, const void* text, size_t textSize, const void* format,
                                   uint8_t formatSize, const void*, size_t, void* value) {
        DateTime(value).FromText(OCITextToStr(IsWide(err), text, textSize),
                                 OCITextToStr(IsWide(err), format, formatSize));
        return int32_t(Success);
    };
    table.OCIDateTimeToText = [](void*, void* err, const void* value, const void* format, uint8_t formatSize,
                                 uint8_t precision, const void*, size_t, uint32_t* size, void* buffer) {
        // The precision applies to this one text. It is set on a copy, so that the caller's
        // descriptor keeps its own.
        TOCIDateTime copy = DateTime(value);
        copy.Precision = precision;
        // A failed conversion gives a status instead of an exception: Error, with 1877 in the
        // error handle if there is one. size is assigned after both conversions have succeeded, so
        // on failure it still holds the caller's figure. The exception for an invalid descriptor
        // arises above, outside this block, and passes through.
        try {
            std::string text = copy.ToText(OCITextToStr(IsWide(err), format, formatSize));
            *size = uint32_t(StrToOCIBuffer(text, buffer, *size, IsWide(err)));
            return int32_t(Success);
        } catch (const EConvertError&) {
            if (auto* error = NetHandle<TNetErrorHandle>(err)) error->ErrorCode = 1877;
            return int32_t(Error);
        }
    };
    table.OCIDateTimeGetDate = [](void*, void*, const void* value, int16_t* year, uint8_t* month, uint8_t* day) {
        TDateTimeFields fields = DateTime(value).GetDateTime();
        *year = int16_t(fields.Year);
        *month = uint8_t(fields.Month);
        *day = uint8_t(fields.Day);
        return int32_t(Success);
    };
    table.OCIDateTimeGetTime = [](void*, void*, void* value, uint8_t* hour, uint8_t* minute, uint8_t* second,
                                  uint32_t* fraction) {
        TDateTimeFields fields = DateTime(value).GetDateTime();
        *hour = uint8_t(fields.Hour);
        *minute = uint8_t(fields.Minute);
        *second = uint8_t(fields.Second);
        *fraction = fields.Nanoseconds;
        return int32_t(Success);
    };
    table.OCIDateTimeGetTimeZoneOffset = [](void*, void*, const void* value, int8_t* hour, int8_t* minute) {
        // GetTimeZoneOffset fills plain ints by reference, so locals stand between it and the
        // caller's one-byte fields. Those are signed, since zones west of UTC lie below zero.
        int hours, minutes;
        DateTime(value).GetTimeZoneOffset(hours, minutes);
        *hour = int8_t(hours);
        *minute = int8_t(minutes);
        return int32_t(Success);
    };
    table.OCIDateTimeGetTimeZoneName = [](void*, void* err, const void* value, uint8_t* buffer, uint32_t* size) {
        *size = uint32_t(StrToOCIBuffer(DateTime(value).GetTimeZoneName(), buffer, *size, IsWide(err)));
        return int32_t(Success);
    };
}

// ---------------------------------------------------------------- intervals

void LinkIntervals(TOciTable& table) {
    table.OCIIntervalAssign = [](void*, void*, const void* source, void* target) {
        Interval(target).Assign(Interval(source));
        return int32_t(Success);
    };
    table.OCIIntervalCheck = [](void*, void*, const void* value, uint32_t* faults) {
        *faults = Interval(value).Check();
        return int32_t(Success);
    };
    table.OCIIntervalCompare = [](void*, void*, const void* a, const void* b, int32_t* result) {
        *result = Interval(a).Compare(Interval(b));
        return int32_t(Success);
    };
    table.OCIIntervalFromText = [](void*, void* err, const void* text, size_t size, void* value) {
        Interval(value).FromText(OCITextToStr(IsWide(err), text, size));
        return int32_t(Success);
    };
    // Unlike in the date-time entry, room and length are separate here: size comes by value and
    // written receives the length.
    table.OCIIntervalToText = [](void*, void* err, const void* value, uint8_t leading, uint8_t fraction, void* buffer,
                                 size_t size, size_t* written) {
        *written = StrToOCIBuffer(Interval(value).ToText(leading, fraction), buffer, size, IsWide(err));
        return int32_t(Success);
    };
    table.OCIIntervalSetYearMonth = [](void*, void*, int32_t years, int32_t months, void* value) {
        Interval(value).SetYearMonth(years, months);
        return int32_t(Success);
    };
    table.OCIIntervalGetYearMonth = [](void*, void*, int32_t* years, int32_t* months, const void* value) {
        // The pointers become references, so GetYearMonth writes straight into the caller's
        // variables, and neither pointer may be null.
        Interval(value).GetYearMonth(*years, *months);
        return int32_t(Success);
    };
    table.OCIIntervalSetDaySecond = [](void*, void*, int32_t days, int32_t hours, int32_t minutes, int32_t seconds,
                                       int32_t fraction, void* value) {
        Interval(value).SetDaySecond(days, hours, minutes, seconds, fraction);
        return int32_t(Success);
    };
    table.OCIIntervalGetDaySecond = [](void*, void*, int32_t* days, int32_t* hours, int32_t* minutes, int32_t* seconds,
                                       int32_t* fraction, const void* value) {
        Interval(value).GetDaySecond(*days, *hours, *minutes, *seconds, *fraction);
        return int32_t(Success);
    };
    table.OCIIntervalFromNumber = [](void*, void*, void*, void*) { return int32_t(Success); };
}

// ---------------------------------------------------------------- strings

TNetString& String(const void* handle) {
    // Works as ValueOf does, but hands out the object itself, since a TNetString is handle and
    // value in one.
    auto* string = NetHandle<TNetString>(handle);
    if (!string) throw EAssertionFailed("Invalid string");
    return *string;
}

void LinkStrings(TOciTable& table) {
    // This entry answers with Size(), while OCIStringSize answers with Length().
    table.OCIStringAllocSize = [](void*, void*, const void* string, uint32_t* size) {
        *size = String(string).Size();
        return int32_t(Success);
    };
    table.OCIStringAssign = [](void*, void*, const void* source, void** target) {
        // The target must exist already: a null one ends in the exception from String.
        String(*target).Assign(String(source));
        return int32_t(Success);
    };
    table.OCIStringAssignText = [](void* env, void*, const void* text, uint32_t size, void** target) {
        // A null target asks for a new string, whose handle is written back for the caller to
        // hold; an existing one is refilled and keeps its handle. GetHandle gives the address as a
        // TNetHandle, which is what NetHandle expects when the handle comes back.
        if (!*target) *target = (new TNetString(NetHandle<TNetEnvHandle>(env)))->GetHandle();
        // The bytes go in without conversion, in the form in which the caller passed them.
        String(*target).SetBytes({static_cast<const uint8_t*>(text), size});
        return int32_t(Success);
    };
    table.OCIStringPtr = [](void*, const void* string) -> void* { return String(string).Ptr(); };
    table.OCIStringResize = [](void*, void*, uint32_t size, void** string) {
        String(*string).Resize(size);
        return int32_t(Success);
    };
    table.OCIStringSize = [](void*, const void* string) { return String(string).Length(); };
}

}  // namespace

// The way in from outside the anonymous namespace. Pointers already in these slots are
// overwritten, so a second call gives the same table.
void LinkValueEntries(TOciTable& table) {
    LinkStrings(table);
    LinkNumbers(table);
    LinkDateTimes(table);
    LinkIntervals(table);
}

}  // namespace lumaris
