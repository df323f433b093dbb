// Structured values (objects, REFs, collections, XMLTYPE, ANYDATA) as record sets and
// commands see them. What they are is told in oracle/objects, the room above this one.
#pragma once

#include "base/Variant.h"
#include "memdata/ObjectType.h"
#include "oracle/Contexts.h"

namespace lumaris {

class TOraObjectValue : public TDBObject {
public:
    // Takes over a handle that a fetch has made; null for NULL.
    virtual void TakeInstance(void* instance) = 0;
    virtual void SetIsNull(bool isNull) = 0;
    // Becomes a copy of a value of the same data type.
    virtual void CopyFrom(TOraObjectValue& source) = 0;
    // The instance belongs to a client library's object cache, which alone changes it.
    virtual void MarkCached() = 0;

    // Around the run of a statement that has the value as a parameter. The handle stands at
    // GetInstancePtr for that long, and may be another one afterwards.
    virtual void BeforeBind(const TSvcCtxRef& svcCtx) = 0;
    virtual void** GetInstancePtr() = 0;
    virtual void** GetIndicatorPtr() = 0;
    virtual void AfterRun() = 0;

    // The text of a document, what an ANYDATA contains. Others raise EConvertError.
    virtual TVariant GetAsVariant();
    virtual void SetAsVariant(const TVariant& value);
};

struct TObjectRoom {
    // The type of that name ("SCHEMA.NAME"), described when the session doesn't know it yet.
    TRef<TObjectType> (*GetType)(const TSvcCtxRef& svcCtx, std::string_view name);
    // What binds and defines want to know of it.
    void* (*GetDescriptor)(const TObjectType& type);
    // A value of an object data type: fdtObject, fdtReference... The type may be missing.
    TRef<TOraObjectValue> (*Create)(uint16_t dataType, const TSvcCtxRef& svcCtx, TRef<TObjectType> type);
    // The session is about to end.
    void (*EndSession)(const TOCISvcCtx& svcCtx, bool keepTypes);
};

// Hands over the functions, once, before the first connection. Without them values of object
// types have no contents: they are NULL or they aren't.
void SetObjectRoom(const TObjectRoom* room);
const TObjectRoom* ObjectRoom();

}  // namespace lumaris
