// The entry points for object types and their values.
#include <algorithm>

#include "oranet/DescribeObject.h"
#include "oranet/DirectApi.h"
#include "oranet/NetErrors.h"
#include "oranet/NetString.h"
#include "oranet/NetText.h"
#include "oranet/ObjectInstances.h"
#include "oranet/Statement.h"

namespace lumaris {

using namespace oci;

namespace {

// A type code equal to this makes OCIObjectNew skip the type handle altogether, so the caller may
// pass none.
constexpr uint16_t CodeString = 1;  // for OCIObjectNew: a string and no instance

// A null handle, or one without an environment, counts as not wide, so callers can pass on what
// they have without checking it first.
bool IsWide(TNetHandle* handle) {
    TNetEnvHandle* env = handle ? handle->Environment() : nullptr;
    return env && env->UTF16Mode;
}

// Runs `body`, which answers a status or nothing. What it raises goes into the error handle.
template <class F>
int32_t Guard(void* err, F&& body) {
    // The error handle may turn out to be null. The message is then dropped and the caller gets
    // plain Error, so a failure is still reported.
    auto* error = NetHandle<TNetErrorHandle>(err);
    auto store = [&](int32_t code, const char* text) { return error ? error->Store(code, text) : int32_t(Error); };
    try {
        // A body that returns nothing counts as successful once it ends without an exception, so
        // an early `return;` in such a body means Success. A body with a status has it passed on
        // unchanged, and an Error returned that way leaves no message in the error handle.
        if constexpr (std::is_void_v<decltype(body())>) {
            body();
            return Success;
        } else {
            return body();
        }
    } catch (const EDBError& e) { return store(e.CodeForCaller(), e.what()); } catch (const std::exception& e) {
        // Exceptions other than EDBError carry no database code, so they are stored under -1 with
        // their text alone.
        return store(-1, e.what());
    }
}

// Turns a handle from the caller into a reference and throws when NetHandle finds no T behind it.
// Object instances are unpacked before anyone touches their slots or indicators, so code that
// reaches an instance by another way has to see to that itself. The exception is meant to end in
// Guard, which is why the calls mostly sit inside its body.
template <class T>
T& Object(const void* handle) {
    T* object = NetHandle<T>(handle);
    if (!object) throw EAssertionFailed("Invalid object handle");
    if constexpr (std::is_base_of_v<TNetObjectInstance, T>) object->Unpack();
    return *object;
}
TNetCollectionInstance& Collection(const void* handle) { return Object<TNetCollectionInstance>(handle); }
TNetErrorHandle* ErrorOf(void* handle) { return NetHandle<TNetErrorHandle>(handle); }

// Copies a caller's value into a slot: the address of a number, or a handle.
void SetSlot(TNetHandle* parent, const TNetTypeAttribute& attribute, const void* value, uint8_t* slot) {
    // This relies on the order of TSlotKind: the kinds up to Double are plain numbers, the later
    // ones hold handles. Copy wants the address of the data. For a Double slot `value` already is
    // that address, while for a later kind `value` is the handle itself, so the address of the
    // parameter is passed instead.
    const bool isHandle = attribute.Slot > TSlotKind::Double;
    TNetSlots::Copy(parent, attribute, static_cast<const uint8_t*>(isHandle ? static_cast<const void*>(&value) : value),
                    slot);
}

// ---------------------------------------------------------------- types and objects

int32_t DescribeType(TNetSvcCtx& svc, TNetDescribeHandle& describe, void* object, uint32_t size, uint8_t kind,
                     void* err) {
    constexpr uint8_t byName = 1, byPointer = 3;
    return Guard(err, [&] {
        // Cleared first, so that a failed lookup doesn't leave the type of an earlier describe in
        // the handle.
        describe.ObjectType = nullptr;
        if (kind == byPointer) {
            describe.ObjectType = &Object<TNetObjectType>(object);
        } else if (kind == byName) {
            // The text may hold schema and object in one name. It is split first and each part is
            // normalized on its own, unlike in OCITypeByName, which gets the two parts separately
            // and looks them up as given.
            TObjectName name = SplitObjectName(OCITextToStr(IsWide(&svc), object, size));
            describe.ObjectType =
                &svc.Types().GetTypeByName(NormalizeName(name.Schema), NormalizeName(name.Object), ErrorOf(err));
        } else {
            // Other object kinds are refused by status alone, with nothing stored in the error
            // handle.
            return int32_t(InvalidHandle);
        }
        return int32_t(Success);
    });
}

// One attribute of one instance. The slot and indicator point into the instance's own storage, so
// a place is only good while that instance lives and keeps its layout.
struct TAttributePlace {
    const TNetTypeAttribute& Attribute;
    uint8_t* Slot;
    int16_t* Indicator;
};

// Calls `use` for each of the names, until one isn't found.
template <class F>
int32_t ForAttributes(void* err, void* instance, void* type, const void** names, const uint32_t* sizes, uint32_t count,
                      F&& use) {
    return Guard(err, [&] {
        auto& object = Object<TNetADTInstance>(instance);
        // Names are looked up in the caller's type if there is one, but the attribute, slot and
        // indicator are then taken from the instance by the same index. The two types therefore
        // have to agree in the order of their attributes.
        const TNetObjectType& shape = type ? Object<TNetObjectType>(type) : *object.Type;
        for (uint32_t i = 0; i < count; ++i) {
            int index = shape.IndexOfAttribute(OCITextToStr(IsWide(&object), names[i], sizes[i]));
            // The upper bound matters when the caller's type has more attributes than the
            // instance. Nothing is undone on a miss: with the names A, X, B and X unknown, A has
            // been handled, B is never reached and the result is Error without a message.
            if (index < 0 || size_t(index) >= object.Type->Attributes.size()) return int32_t(Error);
            use(object, TAttributePlace{*object.Type->Attributes[size_t(index)], object.Slot(size_t(index)),
                                        object.Indicator(size_t(index))});
        }
        return int32_t(Success);
    });
}

// Fills the entries for types, instances and references. Where an entry hands back a new or found
// object, it sets the output to null before Guard starts, so a caller sees null after any failure
// inside the body.
void LinkTypesAndObjects(TOciTable& table) {
    table.OCIDescribeAny = [](void* svc, void* err, void* object, uint32_t size, uint8_t objectKind, uint8_t,
                              uint8_t kind, void* describe) {
        auto* context = NetHandle<TNetSvcCtx>(svc);
        auto* result = NetHandle<TNetDescribeHandle>(describe);
        if (!context || !result) return int32_t(InvalidHandle);
        // Only types can be described by pointer as well as by name, so only they need
        // `objectKind`. For the other kinds `object` is read as the text of a name.
        if (kind == KindType) return DescribeType(*context, *result, object, size, objectKind, err);
        // The range test depends on the numeric order of the kind constants from KindProcedure to
        // KindPackage. KindPlaceholder is let through separately.
        if (kind != KindPlaceholder && (kind < KindProcedure || kind > KindPackage)) return int32_t(InvalidHandle);
        return DescribeObject(*context, *result, OCITextToStr(IsWide(context), object, size), kind, ErrorOf(err));
    };
    table.OCITypeByName = [](void*, void* err, const void* svc, const void* schema, uint32_t schemaSize,
                             const void* name, uint32_t nameSize, const void*, uint32_t, uint16_t, int32_t,
                             void** type) {
        *type = nullptr;
        // The names go to the lookup without NormalizeName, so they have to be spelled as the type
        // cache expects them.
        return Guard(err, [&] {
            auto& context = Object<TNetSvcCtx>(svc);
            *type = context.Types()
                        .GetTypeByName(OCITextToStr(IsWide(&context), schema, schemaSize),
                                       OCITextToStr(IsWide(&context), name, nameSize), ErrorOf(err))
                        .GetHandle();
        });
    };
    table.OCIObjectNew = [](void* env, void* err, const void*, uint16_t typeCode, void* type, void*, uint16_t duration,
                            int32_t, void** instance) {
        *instance = nullptr;
        return Guard(err, [&] {
            if (typeCode == CodeString) {
                *instance = (new TNetString(&Object<TNetEnvHandle>(env)))->GetHandle();
                return;
            }
            auto& shape = Object<TNetObjectType>(type);
            // The caller gets Success and a null instance here. OCIAnyDataConvert creates the
            // instance when it is handed that null.
            if (shape.IsAnyData()) return;  // made with its value
            std::unique_ptr<TNetObjectInstance> object;
            if (typeCode == CodeRef) object = std::make_unique<TNetRefInstance>(shape, duration);
            else object = shape.CreateInstance(duration);
            // Ownership passes to the caller only here; until then an exception frees the object.
            // The caller gives it back through OCIObjectFree.
            if (object) *instance = object.release()->GetHandle();
        });
    };
    table.OCIObjectCopy = [](void*, void* err, const void*, void* source, void*, void* target, void*, void*, uint16_t,
                             uint8_t) {
        // The target has to exist already, since the copy is an assignment into it and not a new
        // instance.
        return Guard(err, [&] { Object<TNetObjectInstance>(target).Assign(Object<TNetObjectInstance>(source)); });
    };
    table.OCIObjectFree = [](void*, void*, void* instance, uint16_t) {
        // Deletes through the common handle base, so the strings made by OCIObjectNew go the same
        // way as instances. If NetHandle finds nothing, deleting null does nothing and the answer
        // is still Success.
        delete NetHandle<TNetHandle>(instance);
        return int32_t(Success);
    };
    table.OCIObjectPtr = [](void*, void*, void* instance) -> void* {
        // Null has to be answered before Object, which would throw on it.
        if (!instance) return nullptr;
        auto& object = Object<TNetObjectInstance>(instance);
        // Instances with attributes give the address of their value block. For others, such as
        // collections and references, the handle itself is the answer.
        auto* values = dynamic_cast<TNetADTInstance*>(&object);
        return values ? values->Values.data() : instance;
    };
    table.OCIObjectGetInd = [](void*, void* err, void* instance, void** indicator) {
        *indicator = nullptr;
        // The caller gets the instance's own indicators and not a copy, so writing through the
        // pointer changes the instance.
        return Guard(err, [&] { *indicator = Object<TNetObjectInstance>(instance).Indicators.data(); });
    };
    table.OCIObjectSetAttr = [](void*, void* err, void* instance, void*, void* type, const void** names,
                                const uint32_t* sizes, uint32_t count, const uint32_t*, uint32_t, int16_t isNull,
                                const void*, const void* value) {
        return ForAttributes(err, instance, type, names, sizes, count, [&](TNetADTInstance& object, auto place) {
            // Without a value only the indicator changes, which is how an attribute is set to null
            // without supplying data. The old slot content stays behind it.
            if (value) SetSlot(object.Parent, place.Attribute, value, place.Slot);
            *place.Indicator = isNull;
        });
    };
    table.OCIObjectGetAttr = [](void*, void* err, void* instance, void*, void* type, const void** names,
                                const uint32_t* sizes, uint32_t count, const uint32_t*, uint32_t, int16_t* isNull,
                                void** indicator, void** value, void** attributeType) {
        return ForAttributes(err, instance, type, names, sizes, count, [&](TNetADTInstance&, auto place) {
            if (isNull) *isNull = *place.Indicator;
            if (indicator) *indicator = place.Indicator;
            // The caller gets the address of the slot, so for an attribute held by handle there is
            // one more step to the handle itself. With several names the outputs are overwritten
            // each time and the last name wins.
            if (value) *value = place.Slot;
            if (attributeType) *attributeType = place.Attribute.ObjectType;
        });
    };
    table.OCIRefIsNull = [](void*, const void* ref) { return int32_t(Object<TNetRefInstance>(ref).IsNull()); };
    table.OCIObjectPin2 = [](void*, const void* svc, void* err, void* ref, void*, int32_t, uint16_t, int32_t,
                             void** object) {
        *object = nullptr;
        return Guard(err, [&] {
            auto& reference = Object<TNetRefInstance>(ref);
            // A null reference is no error: the object stays null and the call succeeds.
            if (reference.IsNull()) return;
            *object = reference.Pin(Object<TNetSvcCtx>(svc), ErrorOf(err))->GetHandle();
        });
    };
    table.OCIBindObject = [](void* bind, void* err, const void* type, void** instance, uint32_t*, void**, uint32_t*) {
        return Guard(err, [&] {
            auto& param = Object<TNetParam>(bind);
            param.SetObjectType(type ? &Object<TNetObjectType>(type) : nullptr);
            // The parameter keeps the address of the caller's pointer variable, not the instance
            // it points to at this moment. That variable has to stay in place for as long as the
            // parameter is used, and the value size is accordingly that of one pointer.
            param.Buffers.Value = reinterpret_cast<uint8_t*>(instance);
            param.Buffers.ValueSize = sizeof(void*);
        });
    };
    // Binding and defining both work on a TNetParam, so one entry serves both. This line has to
    // follow the assignment of OCIBindObject.
    table.OCIDefineObject = table.OCIBindObject;
}

// ---------------------------------------------------------------- collections

int32_t AssignElement(TNetCollectionInstance& collection, size_t index, const void* value, const void* indicator) {
    // A bad index is answered by status and not by an exception, which leaves the choice of
    // message to the caller. A null `value` or `indicator` leaves that half of the element as it
    // is.
    if (index >= collection.GetCount()) return Error;
    if (value) SetSlot(collection.Parent, collection.Element(), value, collection.Slot(index));
    if (indicator) *collection.Indicator(index) = Load<int16_t>(indicator);
    return Success;
}

// Fills the collection entries. Indexes are zero-based, so a collection of 3 elements has the
// indexes 0 to 2.
void LinkCollections(TOciTable& table) {
    table.OCICollSize = [](void*, void* err, const void* collection, int32_t* size) {
        return Guard(err, [&] { *size = int32_t(Collection(collection).GetCount()); });
    };
    table.OCITableSize = table.OCICollSize;
    table.OCITableNext = [](void*, void* err, int32_t index, const void* collection, int32_t* next, int32_t* exists) {
        // With 3 elements, index 1 gives exists 1 and next 2. Index 2 is the last, so exists
        // becomes 0 and next stays 2. Starting from -1 gives 0 unless the collection is empty.
        return Guard(err, [&] {
            *exists = index + 1 < int32_t(Collection(collection).GetCount());
            *next = *exists ? index + 1 : index;
        });
    };
    table.OCITableDelete = [](void*, void* err, int32_t index, void* collection) {
        return Guard(err, [&] {
            // A negative index is ignored and reported as Success; cast to size_t it would become
            // a huge number.
            if (index >= 0) Collection(collection).DeleteElement(size_t(index));
        });
    };
    table.OCICollTrim = [](void*, void* err, int32_t count, void* collection) {
        return Guard(err, [&] {
            auto& object = Collection(collection);
            // The sign is tested first because the cast would hide it. A count equal to the size
            // is allowed, and a refused count leaves the collection unchanged.
            if (count < 0 || size_t(count) > object.GetCount())
                throw EDBError(22164, "OCI-22164: delete element operation is not allowed for this size");
            object.TrimElements(size_t(count));
        });
    };
    table.OCICollAppend = [](void*, void* err, const void* value, const void* indicator, void* collection) {
        return Guard(err, [&] {
            auto& object = Collection(collection);
            if (!object.AppendElement())
                throw EDBError(22165, "OCI-22165: the collection has no room for another element");
            // The count already includes the new element: appending to 3 elements makes 4, and the
            // value goes to index 3. If value and indicator are both null, the element stays as
            // AppendElement made it.
            return AssignElement(object, object.GetCount() - 1, value, indicator);
        });
    };
    table.OCICollAssign = [](void*, void* err, const void* source, void* target) {
        return Guard(err, [&] { Collection(target).Assign(Collection(source)); });
    };
    table.OCICollAssignElem = [](void*, void* err, int32_t index, const void* value, const void* indicator,
                                 void* collection) {
        return Guard(err, [&] {
            // Going through uint32_t lets one bounds test cover negative indexes too: -1 becomes
            // 4294967295, which lies past the end. AssignElement then answers Error, which is
            // turned into the exception below.
            if (AssignElement(Collection(collection), size_t(uint32_t(index)), value, indicator) == Success) return;
            throw EDBError(22160, "OCI-22160: element at this index doesn't exist");
        });
    };
    table.OCICollGetElem = [](void*, void* err, const void* collection, int32_t index, int32_t* exists, void** value,
                              void** indicator) {
        *exists = 0;
        *value = nullptr;
        if (indicator) *indicator = nullptr;
        return Guard(err, [&] {
            auto& object = Collection(collection);
            // An index out of range is an answer here and not a failure: exists stays 0, the
            // pointers stay null and the call succeeds.
            if (index < 0 || size_t(index) >= object.GetCount()) return;
            *exists = 1;
            *value = object.Slot(size_t(index));
            if (indicator) *indicator = object.Indicator(size_t(index));
        });
    };
}

// ---------------------------------------------------------------- XMLTYPE and ANYDATA

void LinkOpaqueValues(TOciTable& table) {
    // Being static, it can be used inside the lambdas below without a capture. The result still
    // owns the new document, so callers release it only when they hand it out.
    static constexpr auto newDocument = [](TNetSvcCtx& svc, uint16_t duration, void* err) {
        return svc.Types().GetTypeByName("SYS", "XMLTYPE", ErrorOf(err)).CreateInstance(duration);
    };
    table.OCIXMLTypeNew = [](void* svc, void* err, uint16_t duration, void*, uint32_t, void*, uint32_t,
                             void** instance) {
        *instance = nullptr;
        return Guard(err,
                     [&] { *instance = newDocument(Object<TNetSvcCtx>(svc), duration, err).release()->GetHandle(); });
    };
    table.OCIXMLTypeCreateFromSrc = [](void* svc, void* err, uint16_t duration, uint8_t sourceKind, void* source,
                                       int32_t, void** instance) {
        constexpr uint8_t fromText = 1, fromClob = 2;
        *instance = nullptr;
        return Guard(err, [&] {
            // An unknown source kind is refused before any handle is looked at, with no message
            // stored.
            if (sourceKind != fromText && sourceKind != fromClob) return int32_t(Error);
            auto& context = Object<TNetSvcCtx>(svc);
            // The document stays owned here while it is being filled. If filling it throws or
            // returns another status than Success, it is freed and the caller's instance stays
            // null.
            auto document = newDocument(context, duration, err);
            // The source kind also decides what `source` must be: a string handle for text, a LOB
            // locator for a CLOB. A handle of the wrong kind makes Object throw.
            int32_t status =
                sourceKind == fromText
                    ? TNetXMLStream::CreateFromText(context, Object<TNetString>(source).GetBytes(), *document,
                                                    ErrorOf(err))
                    : TNetXMLStream::CreateFromClob(context, Object<TNetLobLocator>(source), *document, ErrorOf(err));
            if (status == Success) *instance = document.release()->GetHandle();
            return status;
        });
    };
    table.OCIPStreamFromXMLType = [](void* err, void* stream, void* document, int32_t) {
        return Guard(err, [&] {
            auto& xml = Object<TNetXMLStream>(stream);
            // The stream has to be opened with a document here before OCIPStreamRead can deliver
            // its content. Passing a null document closes the stream instead, as OCIPStreamClose
            // does.
            if (document) return xml.Open(Object<TNetObjectInstance>(document), ErrorOf(err));
            xml.Close();
            return int32_t(Success);
        });
    };
    table.OCIPStreamRead = [](void* err, void* stream, void* buffer, int64_t* size, int32_t) {
        // The status of ReadPiece reaches the caller as it is, since Guard only replaces it when
        // something is raised.
        return Guard(err, [&] { return Object<TNetXMLStream>(stream).ReadPiece(ErrorOf(err), buffer, *size); });
    };
    table.OCIPStreamClose = [](void* err, void* stream) {
        return Guard(err, [&] { Object<TNetXMLStream>(stream).Close(); });
    };

    table.OCIAnyDataGetType = [](void*, void* err, void* anyData, uint16_t* typeCode, void** type) {
        *typeCode = 0;
        *type = nullptr;
        return Guard(err, [&] {
            auto& any = Object<TNetAnyDataInstance>(anyData);
            // An ANYDATA without a value answers Success with type code 0 and a null type.
            if (!any.ValueType()) return;
            *typeCode = any.ValueType()->TypeCode;
            // Values without an object type leave `type` null. The type code is set before this
            // lookup, so it is still filled in if the lookup throws.
            if (TNetObjectType* found = any.ObjectType(ErrorOf(err))) *type = found->GetHandle();
        });
    };
    // The indicator is the structure of an object or collection, and null for plain values.
    table.OCIAnyDataAccess = [](void*, void* err, void* anyData, uint16_t, void*, void* indicator, void* value,
                                uint32_t* size) {
        return Guard(err, [&] {
            auto& any = Object<TNetAnyDataInstance>(anyData);
            void* found = any.Access(ErrorOf(err));
            *size = any.ValueLength();
            Store<void*>(value, found);
            if (!indicator) return;
            // `found` is tested first, so the value type is only looked at when there is a value.
            // The slot kind then tells whether `found` may be treated as an instance with
            // indicators.
            const bool isInstance = found && any.ValueType()->Slot == TSlotKind::Instance;
            Store<void*>(indicator, isInstance ? Object<TNetObjectInstance>(found).Indicators.data() : nullptr);
        });
    };
    table.OCIAnyDataConvert = [](void* svc, void* err, uint16_t typeCode, void* type, uint16_t duration, const void*,
                                 const void* value, uint32_t, void** anyData) {
        return Guard(err, [&] {
            std::unique_ptr<TNetObjectInstance> created;
            // A null on entry asks for a new instance, while an existing one is reused and takes
            // the new value. Only the first case needs the service context, which is why it is not
            // resolved earlier.
            if (!*anyData) {
                created = std::make_unique<TNetAnyDataInstance>(
                    Object<TNetSvcCtx>(svc).Types().GetTypeByName("SYS", "ANYDATA", ErrorOf(err)), duration);
            }
            auto& any = Object<TNetAnyDataInstance>(created ? created->GetHandle() : *anyData);
            any.Convert(typeCode, type ? &Object<TNetObjectType>(type) : nullptr, value);
            // A new instance is handed over only after Convert has succeeded. If Convert throws,
            // the instance is freed and the caller's pointer stays null.
            if (created) *anyData = created.release()->GetHandle();
        });
    };
}

}  // namespace

// The three groups set different entries of the table, so their order doesn't matter. Entries that
// none of them sets keep what the table held before.
void LinkObjectEntries(TOciTable& table) {
    LinkTypesAndObjects(table);
    LinkCollections(table);
    LinkOpaqueValues(table);
}

}  // namespace lumaris
