// Timestamps and intervals in descriptors of the call interface.
//
// Parameters and records hold these values as the server sends them; descriptors are what
// client libraries and the attributes of objects know. TOraTimeStamp and TOraInterval are
// values that may live in either, for those who share one.
#pragma once

#include <optional>
#include <string>

#include "base/SharedObject.h"
#include "oracle/Contexts.h"
#include "oravalues/Interval.h"
#include "oravalues/OCIDateTime.h"

namespace lumaris {

// Between a descriptor and a value of its type.
void ReadDescriptor(const TOCISvcCtx& svcCtx, const void* descriptor, TOCIDateTime& value);
void ReadDescriptor(const TOCISvcCtx& svcCtx, const void* descriptor, TOCIInterval& value);
void WriteDescriptor(const TOCISvcCtx& svcCtx, void* descriptor, const TOCIDateTime& value);
void WriteDescriptor(const TOCISvcCtx& svcCtx, void* descriptor, const TOCIInterval& value);

// The value stands here until somebody asks for its descriptor, and there from then on. Null at
// first.
template <class TValue>
class TOraDescriptorValue : public TSharedObject {
public:
    bool GetIsNull() const { return isNull_; }
    void SetIsNull(bool value) { isNull_ = value; }

    int DescriptorType() const { return local_.DescriptorType(); }
    void SetDescriptorType(int type);  // another type empties the value

    // REQUIRES: a service context, for all that speak of descriptors.
    void* GetDescriptor() { return *GetDescriptorPtr(); }
    void** GetDescriptorPtr();  // for binds and defines, until the value is made empty
    // One that belongs to somebody else; null lets go of it.
    void SetDescriptor(void* descriptor);

    TValue Value() const;  // empty when it is null
    void SetValue(const TValue& value);

    // Takes the value along to another session, or to none.
    void SetSvcCtx(TSvcCtxRef svcCtx);
    void Disconnect() override { SetSvcCtx(nullptr); }

    // With the type. Values of different types, and null ones, can't be compared: ORA-01870.
    void Assign(const TOraDescriptorValue& source);
    int Compare(const TOraDescriptorValue& other) const { return Value().Compare(other.Value()); }

protected:
    TOraDescriptorValue(int descriptorType, TSvcCtxRef svcCtx) : svcCtx_(std::move(svcCtx)), local_(descriptorType) {}
    ~TOraDescriptorValue() override { FreeDescriptor(); }

private:
    void FreeDescriptor() noexcept;

    TSvcCtxRef svcCtx_;
    TValue local_;  // while there is no descriptor; it always tells the type
    void* descriptor_ = nullptr;
    bool isOwn_ = false;
    bool isNull_ = true;
};

class TOraTimeStamp final : public TOraDescriptorValue<TOCIDateTime> {
public:
    explicit TOraTimeStamp(int descriptorType = dtTimeStamp, TSvcCtxRef svcCtx = nullptr)
        : TOraDescriptorValue(descriptorType, std::move(svcCtx)) {}

    std::string Format;     // a format model; empty: the date, the time and what belongs to the type
    uint8_t Precision = 6;  // digits of the fraction

    std::string GetAsString() const;  // "" for null, and back
    void SetAsString(std::string_view text);
    TDateTime GetAsDateTime() const;  // 0 for null
    void SetAsDateTime(TDateTime value);
    void Validate() const;  // EError "Invalid timestamp"

private:
    std::string Model() const;
};

class TOraInterval final : public TOraDescriptorValue<TOCIInterval> {
public:
    explicit TOraInterval(int descriptorType, TSvcCtxRef svcCtx = nullptr)
        : TOraDescriptorValue(descriptorType, std::move(svcCtx)) {}

    uint8_t LeadingPrecision = 2, FractionalPrecision = 6;

    std::string GetAsString() const;
    void SetAsString(std::string_view text);
    void Validate() const;  // EError "Invalid interval"
};

}  // namespace lumaris
