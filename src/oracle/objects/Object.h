// Values of Oracle's object types.
//
// The module shows them by way of fields and variants. The functions for each kind of value, here
// and in Collection.h, AnyData.h and Xml.h, are for programs that work with the classes themselves.
#pragma once

#include <span>

#include "oracle/ObjectValue.h"
#include "oracle/objects/Instance.h"
#include "oracle/objects/Parts.h"

namespace lumaris {

class TOraArray;
class TOraRef;

// An object, with its attributes by path: ADDRESS.STREET, PHONES[2], PHONES[0].NUMBER. Names
// match without regard to case. A path leads on through a REF, to the object behind it.
//
// Reading changes nothing. Writing makes what is missing on the way: the instance, elements up to
// the index, and everything around the attribute is not null afterwards.
//
// An attribute or element that is itself structured is a value like this one, which looks into
// the one around it: GetAttrAsObject and the like return the same object each time. It belongs
// to the value around it and is of no use after that is gone.
class TOraObject : public TOraObjectValue {
public:
    explicit TOraObject(TSvcCtxRef svcCtx = nullptr, TRef<TOraType> type = nullptr);

    // Another session or type drops the instance. A value can be made without either.
    void SetSvcCtx(TSvcCtxRef svcCtx);
    const TSvcCtxRef& SvcCtx() const { return svcCtx_; }
    void SetObjectType(TRef<TObjectType> type) override;
    TOraType* OraType() const { return static_cast<TOraType*>(ObjectType().Get()); }

    bool AutoCreate = true;     // a missing instance is made when it is needed
    bool TrimFixedChar = true;  // CHAR attributes come as they are, and not filled up with blanks

    // Raise what is missing: "Type of object must be defined", "OCISvcCtx is not defined",
    // "Object is not allocated". The type of an earlier session is looked up in this one, and
    // that of a document or ANYDATA is found by its name. What the value holds stays.
    void CheckType();
    void CheckAlloc();

    virtual void AllocObject();  // NULL until an attribute is set
    void AllocObject(std::string_view typeName);
    virtual void FreeObject() { DropInstance(); }
    void Disconnect() override;
    void* GetInstance() const;
    // Looks at an instance that somebody else owns.
    void AttachInstance(void* instance);

    bool GetIsNull() const override;
    void SetIsNull(bool isNull) override;

    // Becomes a copy, also of what wasn't sent yet, and keeps nothing else. The source may be a part
    // of this value, or belong to another session, from which nothing is needed afterwards: the copy
    // has types and large values of its own session. A source that is neither of the same type nor of
    // a subtype raises EError and changes nothing.
    void Assign(TOraObject& source);
    // A copy that stands by itself. That of a REF leads to the same object, or is that object.
    TRef<TOraObject> MakeCopy(bool followRef = false);
    void CopyFrom(TOraObjectValue& source) override { Assign(static_cast<TOraObject&>(source)); }

    // --- Objects that stand in tables of their own, by way of the object cache of a client
    // library. Direct sessions raise "OCI function is not linked".
    void MarkCached() override { instance_.MarkCached(); }  // it belongs to the cache, which alone changes it
    void Lock() { CallCache(&TOciTable::OCIObjectLock); }
    void Flush() { CallCache(&TOciTable::OCIObjectFlush); }
    void Refresh() { CallCache(&TOciTable::OCIObjectRefresh); }
    void MarkDelete() { CallCache(&TOciTable::OCIObjectMarkDelete); }
    void MarkUpdate() { CallCache(&TOciTable::OCIObjectMarkUpdate); }
    void Unmark() { CallCache(&TOciTable::OCIObjectUnmark); }
    bool Exists() { return AskCache(&TOciTable::OCIObjectExists, true); }
    bool IsLocked() { return AskCache(&TOciTable::OCIObjectIsLocked, true); }
    bool IsDirty() { return AskCache(&TOciTable::OCIObjectIsDirty, false); }
    void* GetObjectRef();  // a new REF, for the caller to free

    // --- Attributes

    TOraPlace Attribute(std::string_view path) const;  // to be read
    TOraPlace AttributeToSet(std::string_view path);   // made, and not null

    bool GetAttrIsNull(std::string_view path) override;
    void SetAttrIsNull(std::string_view path, bool isNull);
    double GetAttrAsFloat(std::string_view path) const { return Attribute(path).AsFloat(); }
    int32_t GetAttrAsInteger(std::string_view path) const { return Attribute(path).AsInt32(); }
    int64_t GetAttrAsLargeInt(std::string_view path) const { return Attribute(path).AsInteger(); }
    TDateTime GetAttrAsDateTime(std::string_view path) const { return Attribute(path).AsDateTime(); }
    std::string GetAttrAsString(std::string_view path) const { return Attribute(path).AsText(!TrimFixedChar); }
    TOCIDateTime GetAttrAsTimeStamp(std::string_view path) const { return Attribute(path).AsTimeStamp(); }
    TOCIInterval GetAttrAsInterval(std::string_view path) const { return Attribute(path).AsInterval(); }
    std::u16string GetAttrAsWideString(std::string_view path) const { return Utf8ToUtf16(GetAttrAsString(path)); }
    // Numbers, dates and strings of the call interface, where they stand; null for NULL.
    const void* GetAttrAsOCIValue(std::string_view path) const { return Attribute(path).RawValue(); }
    void SetAttrAsOCIValue(std::string_view path, const void* value) { AttributeToSet(path).SetRawValue(value); }
    void SetAttrAsWideString(std::string_view path, std::u16string_view value) {
        SetAttrAsString(path, Utf16ToUtf8(value));
    }
    void SetAttrAsFloat(std::string_view path, double value) { AttributeToSet(path).SetFloat(value); }
    void SetAttrAsInteger(std::string_view path, int32_t value) { AttributeToSet(path).SetInteger(value); }
    void SetAttrAsLargeInt(std::string_view path, int64_t value) { AttributeToSet(path).SetInteger(value); }
    void SetAttrAsDateTime(std::string_view path, TDateTime value) { AttributeToSet(path).SetDateTime(value); }
    void SetAttrAsString(std::string_view path, std::string_view value) { AttributeToSet(path).SetText(value); }
    void SetAttrAsTimeStamp(std::string_view path, const TOCIDateTime& value) {
        AttributeToSet(path).SetTimeStamp(value);
    }
    void SetAttrAsInterval(std::string_view path, const TOCIInterval& value) {
        AttributeToSet(path).SetInterval(value);
    }

    // EConvertError "Cannot convert type to Object" for an attribute of another kind.
    TOraObject& GetAttrAsObject(std::string_view path);
    TOraRef& GetAttrAsRef(std::string_view path);
    TOraArray& GetAttrAsArray(std::string_view path);
    TOraLob& GetAttrAsLob(std::string_view path);

    // --- For record sets, which show attributes as fields, and for commands.

    TValueRef GetAttributeValue(std::string_view path) override;
    void SetAttributeValue(std::string_view path, const uint8_t* source, uint16_t length) override;
    void TakeInstance(void* instance) override;
    void BeforeBind(const TSvcCtxRef& svcCtx) override;
    void** GetInstancePtr() override { return instance_.Cell(); }
    void** GetIndicatorPtr() override;
    void AfterRun() override;

protected:
    friend class TOraParts;
    friend class TOraAnyData;  // a value holds another one

    ~TOraObject() override = default;

    // For CheckType: the name of the type that any value of the class has, and whether a type fits.
    virtual std::string_view TypeName() const { return {}; }
    virtual void CheckKind(const TOraType&) const {}

    // The handle goes, with all that looks at it. What isn't part of the instance stays.
    virtual void DropInstance();
    bool IsPart() const { return owner_; }

    // Where the value itself stands, what its attributes hang on, and one of its parts.
    TOraPlace OwnPlace(TAccess access) const;
    virtual TOraPlace AttributesPlace(TAccess access) const { return OwnPlace(access); }
    virtual TOraPlace PartPlace(int32_t index, TAccess access) const;
    virtual bool HasPart(int32_t index) const;
    TOraParts& Parts() const { return parts_; }

    // Contents that were set in parts, and wait to be sent; see TOraParts.
    virtual bool HasContents() const { return parts_.HaveContents(); }
    virtual void ClearContents() { parts_.Clear(); }
    virtual void CopyContents(const TOraObject& source) { parts_.Copy(source.parts_); }
    virtual void SendContents() { parts_.Send(); }
    virtual void ReadBack() { parts_.ReadBack(); }

    // Assign, for a source that stands by itself.
    virtual void Replace(TOraObject& source);
    void CheckSource(TOraObject& source);  // of a copy
    // Whether an instance can be copied as a whole, and not only its parts one by one.
    bool SharesFormOf(const TOraObject& source) const;
    void CopyPart(const TOraObject& source, int32_t index);
    virtual void LoadContents() { parts_.Load(); }  // for a copy in another session

    void Check(int32_t status) const { svcCtx_->Check(status); }
    const TOciTable& API() const { return svcCtx_->API; }
    void* Env() const { return svcCtx_->EnvHandle(); }
    void* Err() const { return svcCtx_->ErrorHandle(); }

    mutable TInstance instance_;  // of a part: only while it is bound
    TRef<TOraObject> boundCopy_;  // what a statement gets for an embedded object, which has no handle

private:
    void* InstanceInCache(bool mayBeCached);
    void CallCache(TOciTable::FOCIObjectLock TOciTable::*entry) {
        void* instance = InstanceInCache(false);
        Check((API().*entry)(Env(), Err(), instance));
    }
    bool AskCache(TOciTable::FOCIObjectExists TOciTable::*entry, bool refuseCached) {
        int32_t answer = 0;
        void* instance = InstanceInCache(!refuseCached);
        Check((API().*entry)(Env(), Err(), instance, &answer));
        return answer == 1;
    }

    using TSteps = std::span<const TAttributeStep>;
    TOraPlace Walk(TSteps path, TAccess access) const;
    // The value that the last step of a path starts from; null when nobody has asked for it yet and
    // `make` is off.
    TOraObject* Around(TSteps path, bool make) const;
    template <class T>
    T& PartAs(std::string_view path, const char* what);

    TSvcCtxRef svcCtx_;
    void* indicators_ = nullptr;         // while it is bound
    const TOraObject* owner_ = nullptr;  // of a part; it forgets the owner when that goes
    int32_t index_ = 0;
    mutable TOraParts parts_{*this};
};

// A value of one of the object data types: fdtObject, fdtReference...
TRef<TOraObject> NewOraObject(uint16_t dataType, const TSvcCtxRef& svcCtx, TRef<TOraType> type = nullptr);

// Sizes of a client library's object cache.
int32_t GetObjectCacheMaxSize(const TOCISvcCtx& svcCtx);
void SetObjectCacheMaxSize(const TOCISvcCtx& svcCtx, int32_t size);
int32_t GetObjectCacheOptSize(const TOCISvcCtx& svcCtx);
void SetObjectCacheOptSize(const TOCISvcCtx& svcCtx, int32_t size);

// Makes these values known to record sets and commands; see ObjectValue.h.
void OpenObjectRoom();

}  // namespace lumaris
