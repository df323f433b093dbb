// Collections: VARRAYs and nested tables.
#pragma once

#include "oracle/objects/Object.h"

namespace lumaris {

// A VARRAY, or any collection. Indexes count from 0.
//
// An element that isn't there reads as 0, "" or an empty value. Writing one makes those before it
// as well, which are NULL. Elements that are values themselves are made by asking for them.
class TOraArray : public TOraObject {
public:
    using TOraObject::TOraObject;

    virtual int32_t GetSize() const;
    int32_t End() const;         // one behind the last index: the size and the gaps
    void SetSize(int32_t size);  // elements go and come at the end
    int32_t GetMaxSize() const;  // client libraries only
    uint16_t ItemType();         // an internal data type
    uint16_t ItemSubType();
    int32_t AppendItem();  // NULL; returns its index
    void Clear();

    TOraPlace Item(int32_t index) const;  // to be read
    TOraPlace ItemToSet(int32_t index);   // made, and not null

    bool GetItemExists(int32_t index) const { return Item(index).Slot; }
    bool GetItemIsNull(int32_t index) const;  // false when there is none
    void SetItemIsNull(int32_t index, bool isNull);
    double GetItemAsFloat(int32_t index) const { return Item(index).AsFloat(); }
    int32_t GetItemAsInteger(int32_t index) const { return Item(index).AsInt32(); }
    int64_t GetItemAsLargeInt(int32_t index) const { return Item(index).AsInteger(); }
    TDateTime GetItemAsDateTime(int32_t index) const { return Item(index).AsDateTime(); }
    std::string GetItemAsString(int32_t index) const { return Item(index).AsText(); }
    TOCIDateTime GetItemAsTimeStamp(int32_t index) const { return Item(index).AsTimeStamp(); }
    TOCIInterval GetItemAsInterval(int32_t index) const { return Item(index).AsInterval(); }
    std::u16string GetItemAsWideString(int32_t index) const { return Utf8ToUtf16(GetItemAsString(index)); }
    // As the call interface has it: where a number or date stands, or a handle; null for NULL.
    const void* GetItemOCIValue(int32_t index) const { return Item(index).RawValue(); }
    void SetItemOCIValue(int32_t index, const void* value) { ItemToSet(index).SetRawValue(value); }
    void SetItemAsWideString(int32_t index, std::u16string_view value) { SetItemAsString(index, Utf16ToUtf8(value)); }
    void SetItemAsFloat(int32_t index, double value) { ItemToSet(index).SetFloat(value); }
    void SetItemAsInteger(int32_t index, int32_t value) { ItemToSet(index).SetInteger(value); }
    void SetItemAsLargeInt(int32_t index, int64_t value) { ItemToSet(index).SetInteger(value); }
    void SetItemAsDateTime(int32_t index, TDateTime value) { ItemToSet(index).SetDateTime(value); }
    void SetItemAsString(int32_t index, std::string_view value) { ItemToSet(index).SetText(value); }
    void SetItemAsTimeStamp(int32_t index, const TOCIDateTime& value) { ItemToSet(index).SetTimeStamp(value); }
    void SetItemAsInterval(int32_t index, const TOCIInterval& value) { ItemToSet(index).SetInterval(value); }

    // The same object each time, as long as the element is there.
    TOraObject& GetItemAsObject(int32_t index) { return ItemAs<TOraObject>(index, "Object"); }
    TOraRef& GetItemAsRef(int32_t index);
    TOraArray& GetItemAsArray(int32_t index) { return ItemAs<TOraArray>(index, "Array"); }
    TOraLob& GetItemAsLob(int32_t index) { return ItemAs<TOraLob>(index, "Lob"); }
    // The element becomes a copy.
    void SetItem(int32_t index, TOraObject& source);
    // The element becomes the same value on the server.
    void SetItemAsLob(int32_t index, TOraLob& source);

    // REQUIRES: elements that are values themselves. The element becomes a copy of the value, and the value looks at
    // the element from then on, as GetItemAsObject does. The old element stands by itself.
    void ExchangeItem(int32_t index, TOraObject& value);

protected:
    void CheckKind(const TOraType& type) const override;
    void Replace(TOraObject& source) override;
    void ClearContents() override { Parts().Free(); }  // they go with the elements
    template <class T>
    T& ItemAs(int32_t index, const char* what);
    void* Collection() const;
};

class TOraNestTable final : public TOraArray {
public:
    using TOraArray::TOraArray;

    int32_t GetSize() const override;
    void DeleteItem(int32_t index);  // those behind it move up; with a client library it leaves a gap

protected:
    void CheckKind(const TOraType& type) const override;
};

}  // namespace lumaris
