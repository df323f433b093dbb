// ANYDATA values.
#pragma once

#include "oracle/objects/Object.h"

namespace lumaris {

// A value of any type together with that type. What is stored replaces what was there.
class TOraAnyData final : public TOraObject {
public:
    using TOraObject::TOraObject;

    // The internal data type of what it contains; 0 for NULL.
    uint16_t GetValueType() const;

    TVariant GetAsVariant() override { return Value().AsVariant(); }
    double GetAsFloat() const { return Value().AsFloat(); }
    int64_t GetAsLargeInt() const { return Value().AsInteger(); }
    std::string GetAsString() const { return Value().AsText(); }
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
    void SetAsLargeInt(int64_t value);
    void SetAsString(std::string_view value);
    void SetAsDateTime(TDateTime value);
    void SetAsTimeStamp(const TOCIDateTime& value);
    void SetAsInterval(const TOCIInterval& value);
    void SetAsOraObject(TOraObject& value);  // objects, collections, REFs and documents

    void CheckType() override;                    // without a type it is SYS.ANYDATA
    void AllocObject() override { CheckType(); }  // the first value makes the instance
    void FreeObject() override;
    bool GetIsNull() const override { return !GetInstance() || TOraObject::GetIsNull(); }
    void SetIsNull(bool) override;  // null either way
    void Assign(TOraObject& source) override;
    void BeforeBind(const TSvcCtxRef& svcCtx) override;
    void AfterRun() override { Forget(), OwnNewInstance(); }

protected:
    // Sends back what was changed in the value object.
    void WriteChildren() override;
    void ReadChildren() override { Forget(); }

private:
    TOraPlace Value() const;
    template <class T>
    T& ValueAs(const char* what);
    template <class F>
    void SetPlain(uint16_t typeCode, F&& write);
    void Store(uint16_t typeCode, void* type, const void* value, size_t size);
    void Forget();

    // The contents, once they were asked for.
    mutable std::unique_ptr<TOraAttribute> attribute_;
    mutable void* value_ = nullptr;  // where a number stands, or a handle
    mutable uint8_t buffer_[8] = {};
    TRef<TSharedObject> object_;
};

}  // namespace lumaris
