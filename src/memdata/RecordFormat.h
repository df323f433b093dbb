// What a record looks like: its fields, their layout, and values in and out of a record
// buffer. Where the records are kept is the business of TData.
//
// A record is RecordSize() bytes: the slots of the fields in order, then one null flag
// for each field, then a pad byte to an even size. A slot is a 2-byte length, when the
// type has one, and the value or its address. Buffers with room for CalcRecordSize()
// bytes more hold the calculated fields and their flags there.
#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "base/Variant.h"
#include "memdata/Blob.h"
#include "memdata/FieldDesc.h"
#include "memdata/StringHeap.h"

namespace lumaris {

// What a record keeps of a variant field.
class TVariantObject final : public TSharedObject {
public:
    TVariant Value;
};

enum TDateFormat : uint8_t {
    dfMSecs,     // double: milliseconds since the start of 0001-01-01, which is day 1
    dfDateTime,  // double: days since 1899-12-30
    dfTime,      // int32: milliseconds since midnight
    dfDate,      // int32: day number, 0001-01-01 is 1
};

// Options of a comparison; a partial match gives 0 and no match 1.
enum TCompareOptions : uint8_t {
    coNone = 0,
    coCaseInsensitive = 1,
    coPartialKey = 2,      // the key begins the field's value
    coPartialCompare = 4,  // the key occurs in it
    coOrdinalCompare = 8,  // by code, not by the locale
    coInvertNullOrder = 16,
};
constexpr TCompareOptions operator|(TCompareOptions a, TCompareOptions b) { return TCompareOptions(int(a) | int(b)); }

class TRecordFormat {
public:
    explicit TRecordFormat(const TTypeRules& rules);
    virtual ~TRecordFormat() = default;
    TRecordFormat(const TRecordFormat&) = delete;
    TRecordFormat& operator=(const TRecordFormat&) = delete;

    // --- Fields and layout ---
    const TTypeRules& TypeRules() const { return rules_; }
    TFieldDescs& FieldDescs() const { return *fieldDescs_; }
    TStringHeap& StringHeap() const { return *stringHeap_; }
    TFieldDesc* FindField(std::string_view name) const { return fieldDescs_->FindField(name); }
    TFieldDesc& FieldByName(std::string_view name) const { return fieldDescs_->FieldByName(name); }
    bool HasFieldOfTypes(std::initializer_list<uint16_t> dataTypes) const;
    int32_t RecordSize() const { return recordSize_; }
    int32_t CalcRecordSize() const { return calcRecordSize_; }
    bool HasBlobFields() const { return hasBlobFields_; }
    bool HasComplexFields() const { return hasComplexFields_; }  // some slot holds an address

    // A field of the class that the record set describes its columns with.
    virtual std::unique_ptr<TFieldDesc> CreateFieldDesc() const { return std::make_unique<TFieldDesc>(rules_); }
    // Adds a field for each attribute of the type, and for theirs; of an array type one
    // for each element, at most 100, named "[0]" on.
    void InitObjectFields(const TObjectType& type, TFieldDesc* parent);

    // --- Null flags ---
    virtual bool GetNull(const TFieldDesc& field, uint8_t* record);
    virtual void SetNull(const TFieldDesc& field, uint8_t* record, bool isNull);
    virtual bool GetChanged(const TFieldDesc&, const uint8_t*) { return false; }
    virtual void SetChanged(const TFieldDesc&, uint8_t*, bool) {}

    // --- Values as bytes, in the form that callers and converters use ---
    //
    // Text comes with a zero character, and is up to twice as long as its field when line
    // feeds are converted (GetConvertEOL); numbers as their type says, but fdtUInt32 as
    // uint64 and fdtSingle as double; fdtDate and fdtTime as int32 and fdtDateTime as
    // double (dfDate, dfTime, dfMSecs); fdtVarBytes and fdtExtVarBytes as a 2-byte
    // length and the bytes; a blob or object as its address.

    // False when the field is null; the address of an object is handed out all the same.
    // Without `dest` only tells that.
    bool GetField(const TFieldDesc& field, uint8_t* record, void* dest, uint16_t& length, bool convert = true);
    // A nullptr stores null.
    void PutField(const TFieldDesc& field, uint8_t* record, const void* source, uint16_t length, bool convert = true,
                  bool noRounding = false);
    // One value from its slot into the caller's form, and back. `convert` is for record
    // sets that attach converters to fields.
    virtual void GetFieldData(const TFieldDesc& field, const uint8_t* slot, uint16_t& length, uint8_t* dest,
                              bool convert);
    virtual void PutFieldData(const TFieldDesc& field, uint8_t* slot, uint8_t* lengthSlot, const uint8_t* source,
                              uint16_t length, bool convert, bool noRounding);
    // Between a date in a record and the other forms.
    virtual void GetDateFromBuf(const uint8_t* slot, void* dest, bool hasParent, TDateFormat format) const;
    virtual void PutDateToBuf(uint8_t* slot, const void* source, bool hasParent, TDateFormat format) const;

    // The value where it stands, converted when the field has a converter.
    TValueRef GetMappedData(const TFieldDesc& field, uint8_t* record);
    // Converts `value` for GetMappedData; its Kind must say what the result is.
    virtual TValueRef GetMappedDataBuf(const TFieldDesc&, TValueRef value) { return value; }

    // An attribute of a structured field.
    TValueRef GetChildField(const TFieldDesc& field, uint8_t* record);
    bool GetChildFieldIsNull(const TFieldDesc& field, uint8_t* record);
    void PutChildField(const TFieldDesc& field, uint8_t* record, const uint8_t* source, uint16_t length);
    // The same for a value that write(slot, lengthSlot) puts into a slot of the field's type.
    void WriteChildField(const TFieldDesc& field, uint8_t* record,
                         const std::function<void(uint8_t* slot, uint8_t* lengthSlot)>& write);

    // Line feeds come out of text fields as pairs of carriage return and line feed.
    virtual bool GetConvertEOL() const { return false; }
    virtual void SetRightTrimFixedText(bool on) { rightTrimFixedText_ = on; }
    void SetRightTrimVarText(bool on) { rightTrimVarText_ = on; }
    bool RightTrimText(bool fixed) const { return fixed ? rightTrimFixedText_ : rightTrimVarText_; }

    // --- Values as variants ---
    TVariant GetFieldAsVariant(const TFieldDesc& field, uint8_t* record, bool useRollback = false);
    TVariant GetMappedFieldAsVariant(const TFieldDesc& field, uint8_t* record, bool useRollback = false);
    void PutFieldAsVariant(const TFieldDesc& field, uint8_t* record, const TVariant& value, bool noRounding = false);
    // EConvertError "Cannot convert type" for a kind that has no variant form.
    virtual TVariant GetDataAsVariant(const uint8_t* data, uint16_t length, const TValueKind& kind,
                                      bool useRollback = false);
    // `limit` is the field's length when it has a length word, else the slot's size. On
    // an error the slot keeps its value.
    virtual void PutDataAsVariant(uint8_t* slot, uint8_t* lengthSlot, const TValueKind& kind, uint16_t limit,
                                  uint16_t scale, const TVariant& value, bool noRounding = false);

    // --- Large and shared values ---
    // What the field holds: a TBlob, a TDBObject... The record keeps its reference.
    TSharedObject* GetFieldObject(const TFieldDesc& field, uint8_t* record);
    TBlob& GetBlob(const TFieldDesc& field, uint8_t* record);  // EError "Field is not BLOB"
    // The slot takes over the reference and releases what it held.
    void SetBlob(const TFieldDesc& field, uint8_t* record, TRef<TBlob> blob);  // BlobText.h reads and writes

    // --- Record buffers. A buffer owns one reference of every value it points at, and
    //     gives them up before the data closes: to a record (Data.h), or with
    //     FreeComplexFields. ---
    //
    // A fresh record: no values, every field null.
    virtual void InitRecord(uint8_t* record);
    // The values behind the slots that hold addresses; blobs only `withBlobs`. After a
    // copy of the bytes that is to live on, AddRefComplexFields gives it its references.
    void CreateComplexFields(uint8_t* record, bool withBlobs);
    // Blobs for the fields that have none yet. Copies of the record that are to be edited then
    // share them with it.
    void CreateMissingBlobs(uint8_t* record);
    void AddRefComplexFields(uint8_t* record, bool createMissing = false);
    void FreeComplexFields(uint8_t* record, bool withBlobs);
    void CopyComplexFields(const uint8_t* source, uint8_t* dest, bool withBlobs);
    // The steps for one field. Free leaves an empty slot and knows every kind of
    // TSharedObject; the other two are extended by whoever adds types.
    virtual void CreateComplexField(uint8_t* record, const TFieldDesc& field);
    virtual void FreeComplexField(uint8_t* record, const TFieldDesc& field);
    virtual void CopyComplexField(const uint8_t* source, uint8_t* dest, const TFieldDesc& field);

    // --- Comparison: the sign of key - value; whole fields are compared in Comparison.h. ---
    virtual int InternalCompareFieldValue(const uint8_t* key, int32_t keyLength, uint16_t keyType, const uint8_t* value,
                                          int32_t valueLength, const TValueKind& kind, TCompareOptions options);

    // Set while a filter or an order looks at values. A date that can't be read (one before the common
    // era, a damaged one) counts as 1899-12-30 then; who reads it himself gets the error.
    bool IsComparing = false;

    bool SetEmptyStrToNull = false;  // either one: empty text is stored as null
    bool EmptyStrIsNull = false;

protected:
    // Lays out the record for the fields as they are described now.
    void LayOutFields();
    // Sets the offsets of the fields and recordSize_. An override may enlarge
    // recordSize_ for areas of its own behind the null flags.
    virtual void InitRecordSize();
    // From now on the fields, their layout and the heap are those of the source.
    void ShareFormat(const TRecordFormat& source);
    void ResetFormat();  // fields and a heap of its own again

    // Ends changes of a record's blobs: they stay, or the old contents come back.
    void CommitBlobs(uint8_t* record);
    void CancelBlobs(uint8_t* record);

    const TTypeRules& rules_;
    std::shared_ptr<TFieldDescs> fieldDescs_;
    std::shared_ptr<TStringHeap> stringHeap_;
    int32_t dataSize_ = 0, recordSize_ = 0, calcDataSize_ = 0, calcRecordSize_ = 0;
    bool hasBlobFields_ = false, hasComplexFields_ = false;

private:
    void LayOutCalculated();
    TDBObject* FindObjectPath(const TFieldDesc& field, uint8_t* record, std::string& path) const;
    template <class TStep>
    void ForComplexFields(bool withBlobs, TStep step) const;

    bool rightTrimFixedText_ = false, rightTrimVarText_ = false;
};

// A record buffer of a caller, with room for the calculated fields. It owns its bytes,
// not the values they point at: those go to a record, or with FreeComplexFields.
class TRecordBuffer {
public:
    explicit TRecordBuffer(const TRecordFormat& format);
    uint8_t* Get() { return bytes_.data(); }
    operator uint8_t*() { return bytes_.data(); }

private:
    TBytes bytes_;
};

}  // namespace lumaris
