// Values of Oracle's object types.
#pragma once

#include <map>

#include "oracle/Lob.h"
#include "oracle/ObjectValue.h"
#include "oracle/objects/Place.h"

namespace lumaris {

class TOraArray;
class TOraRef;

// An object, with its attributes by path: ADDRESS.STREET, PHONES[2], PHONES[0].NUMBER. Names
// match without regard to case.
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

    // The service context, for a value that was made without one or outlived its session.
    void SetSvcCtx(TSvcCtxRef svcCtx);
    const TSvcCtxRef& SvcCtx() const { return svcCtx_; }
    void SetObjectType(TRef<TObjectType> type) override;  // drops the instance
    TOraType* OraType() const { return static_cast<TOraType*>(ObjectType().Get()); }

    bool AutoCreate = true;     // a missing instance is made when it is needed
    bool TrimFixedChar = true;  // CHAR attributes come as they are, and not filled up with blanks

    // Raise what is missing: "Type of object must be defined", "OCISvcCtx is not defined",
    // "Object is not allocated".
    virtual void CheckType();
    void CheckAlloc();

    virtual void AllocObject();  // NULL until an attribute is set
    void AllocObject(std::string_view typeName);
    virtual void FreeObject();
    void Disconnect() override;
    void* GetInstance() const;
    // Looks at an instance that somebody else owns.
    void AttachInstance(void* instance);

    bool GetIsNull() const override;
    void SetIsNull(bool isNull) override;

    // Becomes a copy. A source without an instance changes nothing.
    virtual void Assign(TOraObject& source);

    // --- Objects that stand in tables of their own, by way of the object cache of a client
    // library. Direct sessions raise "OCI function is not linked".
    void MarkCached() { isCached_ = true; }  // it belongs to the cache, which alone changes it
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
    int32_t GetAttrAsInteger(std::string_view path) const;
    int64_t GetAttrAsLargeInt(std::string_view path) const { return Attribute(path).AsInteger(); }
    TDateTime GetAttrAsDateTime(std::string_view path) const { return Attribute(path).AsDateTime(); }
    std::string GetAttrAsString(std::string_view path) const;
    TOCIDateTime GetAttrAsTimeStamp(std::string_view path) const { return Attribute(path).AsTimeStamp(); }
    TOCIInterval GetAttrAsInterval(std::string_view path) const { return Attribute(path).AsInterval(); }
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
    void** GetInstancePtr() override { return &instance_; }
    void** GetIndicatorPtr() override;
    void AfterRun() override;

    // The child of an attribute (from 0) or element; made on first use.
    TSharedObject& Child(TAttributeStep step);

protected:
    ~TOraObject() override;

    enum TAccess { ToRead, ToCreate, ToSet };
    // Where the value itself stands, what its attributes hang on, and one of those or an element.
    TOraPlace OwnPlace(TAccess access) const;
    virtual TOraPlace AttributesPlace(TAccess access) const { return OwnPlace(access); }
    TOraPlace StepFrom(const TOraPlace& place, const TOraType& type, TAttributeStep step, TAccess access) const;
    // Adds null elements until there are `count`.
    void Extend(void* collection, const TOraType& type, int32_t count) const;

    bool IsChild() const { return owner_; }
    void* NewInstance(const TOraType& type, uint16_t typeCode = 0) const;
    void FreeInstance(void* instance) const noexcept;
    virtual void* CachedInstance() const { return GetInstance(); }
    void SetNullAt(const TOraPlace& place, bool isNull) const;
    void FreeChildren() noexcept;
    // Of a value whose handle a run may have set.
    void OwnNewInstance() {
        if (instance_ && instance_ != bound_) ownsInstance_ = true;
    }
    // Sends the contents of LOBs and documents ahead, and reads LOBs back.
    virtual void WriteChildren();
    virtual void ReadChildren();

    // A LOB value for the locator that stands in a place, and back.
    TRef<TOraLob> NewLob(const TOraPlace& place) const;
    void StoreLocator(TOraLob& lob, const TOraPlace& place) const;

    void Check(int32_t status) const { svcCtx_->Check(status); }
    const TOciTable& API() const { return svcCtx_->API; }
    void* Env() const { return svcCtx_->EnvHandle(); }
    void* Err() const { return svcCtx_->ErrorHandle(); }

    void* instance_ = nullptr;
    bool ownsInstance_ = false;
    void* bound_ = nullptr;  // the handle that went into the last run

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
    TOraPlace Walk(const TAttributePath& path, TAccess access) const;
    template <class T>
    T& ChildAs(std::string_view path, const char* what);
    TRef<TSharedObject> NewChild(TAttributeStep step) const;
    TAttributeStep StepOf(int32_t child) const;

    TSvcCtxRef svcCtx_;
    void* indicator_ = nullptr;
    bool isCached_ = false;
    const TOraObject* owner_ = nullptr;  // of a child; it forgets the owner when that goes
    TAttributeStep step_;
    std::map<int32_t, TRef<TSharedObject>> children_;  // by attribute or element, from 0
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
