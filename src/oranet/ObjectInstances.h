// Objects, collections, REFs and opaque values of direct mode, in memory.
//
// An instance that came from the server keeps its image until somebody looks inside: then
// Unpack takes it apart. The entry points do that for their callers.
#pragma once

#include "oranet/Lob.h"
#include "oranet/ObjectTypes.h"
#include "oranet/SvcCtx.h"
#include "oravalues/Number.h"

namespace lumaris {

class TNetObjectInstance : public TNetDescriptor {
public:
    TNetObjectInstance(TNetObjectType& type, uint16_t duration)
        : TNetDescriptor(type.Parent),
          Type(&type),
          Duration(duration),
          declared_(&type),
          types_(type.Cache.shared_from_this()) {}

    TNetObjectType* Type;  // a subtype's, when the image says so
    const uint16_t Duration;

    // -1: NULL. An object has one more for each of Type->Attributes, which a caller writes.
    std::vector<int16_t> Indicators{-1};
    // Also tells the object that has this one as an attribute.
    void SetIndicator(int16_t value) {
        Indicators[0] = value;
        if (OwnerIndicator) *OwnerIndicator = value;
    }
    // A caller of an object held by handle may have changed either of the two.
    bool IsNull() const {
        if (!OwnerIndicator) return Indicators[0] != 0;
        return *OwnerIndicator != 0 || (Indicators.size() > 1 && Indicators[0] != 0);
    }
    int16_t* OwnerIndicator = nullptr;  // stays where it is

    // Takes the image of a value that isn't NULL.
    void SetImage(TByteView image);
    // Appends the image to send. `depth` counts the values around this one.
    void AppendImage(TBytes& target, int depth = 0);
    // REQUIRED by everything below, of a new instance too. Raises what is wrong with the
    // image, each time.
    void Unpack() {
        if (!unpacked_) UnpackImage();
    }

    // Becomes a copy of an instance of the same class.
    void Assign(TNetObjectInstance& source);
    virtual void ClearValues() = 0;

protected:
    virtual void Init() {}  // the empty value
    virtual void AssignValue(TNetObjectInstance& source) = 0;
    // Raises for a type that only has the same name: callers would look for other values here.
    void CheckType(const TNetObjectInstance& source) const;

private:
    void UnpackImage();

    TNetObjectType* const declared_;        // what an image is of that doesn't say more
    std::shared_ptr<TNetTypeCache> types_;  // keeps both types
    TBytes image_;
    bool unpacked_ = false;
};

// The handles and values in slots; see ObjectTypes.h for their layout.
struct TNetSlots {
    // Puts the object that an attribute needs into its empty slot.
    static void Create(TNetHandle* parent, const TNetTypeAttribute& attribute, uint8_t* slot, int16_t* indicator);
    static void Free(const TNetTypeAttribute& attribute, uint8_t* slot) noexcept;
    static void Copy(TNetHandle* parent, const TNetTypeAttribute& attribute, const uint8_t* source, uint8_t* target);

    template <class T>
    static T* Object(const uint8_t* slot) {
        return NetHandle<T>(lumaris::Load<void*>(slot));
    }
};

class TNetADTInstance final : public TNetObjectInstance {
public:
    using TNetObjectInstance::TNetObjectInstance;
    ~TNetADTInstance() override { ClearValues(); }
    void ClearValues() override;
    void ChangeType(TNetObjectType& type);

    uint8_t* Slot(size_t attribute) { return Values.data() + Type->Attributes[attribute]->Offset; }
    int16_t* Indicator(size_t attribute) { return &Indicators[attribute + 1]; }
    TBytes Values;

private:
    void Init() override;
    void AssignValue(TNetObjectInstance& source) override;
};

class TNetCollectionInstance final : public TNetObjectInstance {
public:
    using TNetObjectInstance::TNetObjectInstance;
    ~TNetCollectionInstance() override { ClearValues(); }
    void ClearValues() override { TrimElements(elements_.size()); }

    const TNetTypeAttribute& Element() const { return *Type->Element; }
    size_t GetCount() const { return elements_.size(); }
    // A NULL element at the end; false when a VARRAY is full.
    bool AppendElement();
    void Reserve(size_t count);
    void TrimElements(size_t count);
    void DeleteElement(size_t index);  // REQUIRES: a nested table

    // Good until the collection changes its size. REQUIRES: index < GetCount().
    uint8_t* Slot(size_t index) { return elements_[index].Value; }
    int16_t* Indicator(size_t index);

private:
    struct TElement {
        int16_t Indicator = -1;
        uint8_t Value[sizeof(TOCINumberValue)] = {};
    };
    void AssignValue(TNetObjectInstance& source) override;
    size_t Limit() const;
    std::vector<TElement> elements_;
};

class TNetRefInstance final : public TNetObjectInstance {
public:
    using TNetObjectInstance::TNetObjectInstance;
    void ClearValues() override { Image.clear(), target_.reset(); }
    void SetRef(TByteView ref);
    // The object that it refers to, fetched once. Raises the server's error.
    TNetObjectInstance* Pin(TNetSvcCtx& svc, TNetErrorHandle* error);

    TBytes Image;

private:
    void AssignValue(TNetObjectInstance& source) override;

    std::unique_ptr<TNetObjectInstance> target_;
};

// XMLTYPE and other opaque values, which only the server understands.
class TNetOpaqueInstance : public TNetObjectInstance {
public:
    using TNetObjectInstance::TNetObjectInstance;
    void ClearValues() override { Image.clear(); }

    TBytes Image;

protected:
    void AssignValue(TNetObjectInstance& source) override;
};

// A value of any type together with its type. The contained value is built when it is asked for.
class TNetAnyDataInstance final : public TNetOpaqueInstance {
public:
    using TNetOpaqueInstance::TNetOpaqueInstance;
    ~TNetAnyDataInstance() override { ClearValues(); }
    void ClearValues() override;

    void SetValue(uint16_t typeCode, TNetObjectType* type, TByteView oid, TBytes image);
    // Null when there is no value yet.
    const TNetTypeAttribute* ValueType() const { return valueType_.get(); }
    // The type of an object or collection; null for others.
    TNetObjectType* ObjectType(TNetErrorHandle* error);
    uint32_t ValueLength() const;
    // The value as a slot has it: where a number stands, or the handle of anything else.
    void* Access(TNetErrorHandle* error);
    // Takes a copy of such a value, which may be the one that it has.
    void Convert(uint16_t typeCode, TNetObjectType* type, const void* value);

private:
    void AssignValue(TNetObjectInstance& source) override;

    std::unique_ptr<TNetTypeAttribute> valueType_;
    bool hasValue_ = false;
    uint8_t value_[sizeof(TOCINumberValue)] = {};
};

// The text of an XMLTYPE, read through a CLOB that the server makes.
class TNetXMLStream final : public TNetDescriptor {
public:
    using TNetDescriptor::TNetDescriptor;

    int32_t Open(TNetObjectInstance& document, TNetErrorHandle* error);
    // `size` is the room in the buffer, then the bytes that came: 0 at the end.
    int32_t ReadPiece(TNetErrorHandle* error, void* buffer, int64_t& size);
    // REQUIRES: the session of Open, when there was one.
    void Close() {
        if (lob_ && svc_) lob_->FreeTemporary(*svc_, nullptr);
        svc_ = nullptr, lob_.reset();
    }

    // Fill a new document.
    static int32_t CreateFromText(TNetSvcCtx& svc, TByteView text, TNetObjectInstance& document,
                                  TNetErrorHandle* error);
    static int32_t CreateFromClob(TNetSvcCtx& svc, TNetLobLocator& clob, TNetObjectInstance& document,
                                  TNetErrorHandle* error);

private:
    TSessionRef svc_;
    std::unique_ptr<TNetLobLocator> lob_;
    uint32_t length_ = 0, position_ = 0;  // in characters
};

}  // namespace lumaris
