// Where a value stands inside an instance of the call interface, and how it is read and
// written there: an attribute, an element of a collection, the contents of an ANYDATA.
#pragma once

#include "base/Variant.h"
#include "oracle/objects/ObjectTypes.h"
#include "oravalues/Interval.h"
#include "oravalues/OCIDateTime.h"

namespace lumaris {

// The value is a locator, its contents are on the server.
constexpr bool HasLocator(uint16_t type) { return IsLobType(type) || IsFileType(type); }

// Numbers, dates, texts and the rest convert as far as their kinds allow; the others raise
// EConvertError "Cannot convert type to ...". A NULL reads as 0, "" or an empty value.
//
// Good until the value around it changes.
struct TOraPlace {
    const TOCISvcCtx* SvcCtx = nullptr;
    const TOraAttribute* Attribute = nullptr;  // null: a value of its own
    uint8_t* Slot = nullptr;                   // null: there is no such element
    int16_t* Indicator = nullptr;
    bool IsNull = true;       // it, or something around it
    bool IsEmbedded = false;  // the slot is the memory of the attributes, not a handle

    void* Collection = nullptr;  // of an element
    int32_t Index = 0;

    void* Handle() const { return Slot && !IsEmbedded ? Load<void*>(Slot) : nullptr; }
    void SetNull(bool isNull) const {
        if (Indicator) Store<int16_t>(Indicator, isNull ? -1 : 0);
    }

    double AsFloat() const;
    int64_t AsInteger() const;  // toward zero; ORA-01455 when it doesn't fit
    TBcd AsNumber() const;      // all digits
    TDateTime AsDateTime() const;
    std::string AsText() const;
    TBytes AsBytes() const;  // of a RAW, or of a text
    TOCIDateTime AsTimeStamp() const;
    TOCIInterval AsInterval() const;
    // By the kind of the value; structured values and LOBs raise EConvertError.
    TVariant AsVariant() const;

    // These make the value not null.
    void SetFloat(double value) const;
    void SetInteger(int64_t value) const;
    void SetNumber(const TBcd& value) const;
    void SetDateTime(TDateTime value) const;
    void SetText(std::string_view value) const;
    void SetBytes(TByteView value) const;
    void SetTimeStamp(const TOCIDateTime& value) const;
    void SetInterval(const TOCIInterval& value) const;
    void CopyFrom(const TOraPlace& source) const;  // of the same kind, and not null

    bool IsRaw() const { return Attribute && Attribute->TypeCode == 95; }

private:
    uint16_t Type() const { return Attribute ? Attribute->DataType : uint16_t(fdtUnknown); }
    bool IsText() const { return Type() == fdtString || Type() == fdtWideString; }
    void Need(bool fits, const char* what) const;
    void NeedSlot() const;
    template <class TWrite>
    void WriteNumber(double value, TWrite write) const;
    void AssignString(TByteView bytes) const;
    void Finish() const;  // of every setter
};

}  // namespace lumaris
