// ANYDATA values.
#pragma once

#include "oracle/objects/Object.h"

namespace lumaris {

// A value of any type together with that type. What is stored replaces what was there.
//
// The contents stand in a place, as an attribute does; structured ones and LOBs are the only part.
class TOraAnyData final : public TOraObject {
public:
    using TOraObject::TOraObject;

    // The internal data type of what it contains; 0 for NULL.
    uint16_t GetValueType() const;
    void SetValueType(uint16_t dataType) {
        if (GetValueType() != dataType) PrepareValue(dataType);
    }
    // Drops the contents and makes room: for a LOB, to be filled by way of GetAsOraLob, or an empty
    // object or collection of the named type. Other types need none.
    void PrepareValue(uint16_t dataType, std::string_view typeName = {});

    TVariant GetAsVariant() override { return Value().AsVariant(); }
    double GetAsFloat() const { return Value().AsFloat(); }
    int32_t GetAsInteger() const { return Value().AsInt32(); }
    int64_t GetAsLargeInt() const { return Value().AsInteger(); }
    std::string GetAsString() const { return Value().AsText(); }
    std::u16string GetAsWideString() const { return Utf8ToUtf16(GetAsString()); }
    TDateTime GetAsDateTime() const { return Value().AsDateTime(); }
    TOCIDateTime GetAsTimeStamp() const { return Value().AsTimeStamp(); }
    TOCIInterval GetAsInterval() const { return Value().AsInterval(); }
    // A structured value or LOB that it contains, as long as nothing else is stored.
    TOraObject& GetAsOraObject() { return ValueAs<TOraObject>("Object"); }
    TOraArray& GetAsOraArray();
    TOraRef& GetAsOraRef();
    TOraLob& GetAsOraLob() { return ValueAs<TOraLob>("Lob"); }

    void SetAsVariant(const TVariant& value) override;
    void SetAsFloat(double value);
    void SetAsInteger(int32_t value);
    void SetAsLargeInt(int64_t value);
    void SetAsString(std::string_view value);
    void SetAsWideString(std::u16string_view value) { SetAsString(Utf16ToUtf8(value)); }
    void SetAsDateTime(TDateTime value);
    void SetAsTimeStamp(const TOCIDateTime& value);
    void SetAsInterval(const TOCIInterval& value);
    void SetAsOraObject(TOraObject& value);  // a copy of an object, collection, REF or document

    void AllocObject() override { CheckType(); }  // the first value makes the instance
    bool GetIsNull() const override;
    void SetIsNull(bool) override;  // null either way

protected:
    std::string_view TypeName() const override { return "SYS.ANYDATA"; }
    void CheckKind(const TOraType& type) const override;
    void DropInstance() override;
    TOraPlace PartPlace(int32_t, TAccess) const override { return Value(); }
    bool HasPart(int32_t) const override { return attribute_ != nullptr; }
    void ClearContents() override { Forget(); }
    void Replace(TOraObject& source) override;
    void CopyContents(const TOraObject& source) override;
    void LoadContents() override;
    void SendContents() override;
    void ReadBack() override { Forget(); }

private:
    using TAttributeRef = std::unique_ptr<TOraAttribute>;

    bool HasInstance() const { return GetInstance() && !OwnPlace(ToRead).IsNull; }
    void Read() const;
    TOraPlace Value() const;
    template <class T>
    T& ValueAs(const char* what);
    TAttributeRef Describe(uint16_t typeCode, int32_t size = 0, TRef<TOraType> type = nullptr) const;
    template <class F>
    void SetPlain(uint16_t typeCode, uint16_t dataType, F&& write);
    void Store(const TOraAttribute& attribute, const void* value, const void* indicators = nullptr);
    void Store(const TOraPlace& value);
    void Forget() const;

    // What it contains, once that was asked for or set.
    mutable TAttributeRef attribute_;
    mutable void* value_ = nullptr;       // where a number stands, or a handle
    mutable void* indicators_ = nullptr;  // of an object whose attributes stand at the value
    mutable uint8_t buffer_[8] = {};
};

}  // namespace lumaris
