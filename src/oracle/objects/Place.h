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

// Of the descriptor that holds a date-time, an interval or a locator; 0 for values that have none.
uint32_t DescriptorTypeOf(uint16_t dataType);

// What a look at a place may change: nothing; make what is missing on the way, as NULL; or make
// it all not null as well.
enum TAccess : uint8_t { ToRead, ToCreate, ToSet };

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

    const TOraType* OwnType = nullptr;  // of a value of its own

    // The value of its own whose handle stands in the cell.
    static TOraPlace OfInstance(const TOCISvcCtx& svcCtx, void** cell, const TOraType* type);
    // An attribute or element of the structured value here, which is of the type; from 0.
    TOraPlace Part(const TOraType& type, int32_t index, TAccess access) const;

    // Of a structured value: puts a new one, which is NULL, where there is none.
    void MakeInstance(const TOraType& type) const;

    void* Handle() const { return Slot && !IsEmbedded ? Load<void*>(Slot) : nullptr; }
    // What was inside of a NULL is gone: an object that is no longer NULL begins with attributes
    // that are.
    void SetNull(bool isNull) const;
    // As the call interface takes it: the address of a number or date, or the handle of anything else.
    const void* RawValue() const;

    double AsFloat() const;
    int64_t AsInteger() const;  // toward zero; ORA-01455 when it doesn't fit
    int32_t AsInt32() const;    // the same
    TDateTime AsDateTime() const;
    std::string AsText(bool fillFixed = false) const;  // a RAW in hexadecimal; CHARs with their blanks
    TBytes AsBytes() const;                            // of a RAW, or of a text
    TOCIDateTime AsTimeStamp() const;
    TOCIInterval AsInterval() const;
    // By the kind of the value; structured values and LOBs raise EConvertError.
    TVariant AsVariant() const;

    // These make the value not null, but for an empty text.
    void SetFloat(double value) const;
    void SetInteger(int64_t value) const;
    void SetNumber(const TBcd& value) const;
    void SetDateTime(TDateTime value) const;
    void SetText(std::string_view value) const;
    void SetBytes(TByteView value) const;
    void SetTimeStamp(const TOCIDateTime& value) const;
    void SetInterval(const TOCIInterval& value) const;
    // Takes the locator of a LOB or file, which stays its owner's.
    void SetLocator(void* locator) const;
    void SetRawValue(const void* value) const;  // takes a copy; see CopyFrom
    // REQUIRES: a source of the same kind that isn't null, and has no structure.
    void CopyFrom(const TOraPlace& source) const;

    bool IsRaw() const { return Attribute && Attribute->TypeCode == 95; }

private:
    const TOraType* Structure() const;
    void Empty(const TOraType& type) const;
    TOraPlace Element(const TOraType& type, int32_t index, TAccess access) const;
    TOraPlace AttributeOf(const TOraType& type, size_t index, TAccess access) const;
    void* Descriptor() const;  // of a date-time or interval, or of a LOB; made when it is missing
    uint16_t Type() const { return Attribute ? Attribute->DataType : uint16_t(fdtUnknown); }
    bool IsText() const { return Type() == fdtString || Type() == fdtWideString; }
    void Need(bool fits, const char* attribute, const char* element) const;
    void NeedSlot() const;
    template <class TWrite>
    void WriteNumber(double value, TWrite write) const;
    void AssignString(TByteView bytes) const;
    void AssignElement(const void* value, bool isNull) const;
    void Finish(bool isNull = false) const;  // of every setter
};

// Adds null elements until there are `count`.
void ExtendCollection(const TOCISvcCtx& svcCtx, void* collection, const TOraType& type, int32_t count);

}  // namespace lumaris
