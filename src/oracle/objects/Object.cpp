#include "oracle/objects/Object.h"

#include "base/Text.h"
#include "oracle/File.h"
#include "oracle/objects/AnyData.h"
#include "oracle/objects/Collection.h"
#include "oracle/objects/Reference.h"
#include "oracle/objects/Xml.h"

namespace lumaris {

using namespace oci;

namespace {

TOraType* TypeOf(const lumaris::TAttribute& attribute) { return static_cast<TOraType*>(attribute.ObjectType.Get()); }

}  // namespace

// ---------------------------------------------------------------- type and instance

TOraObject::TOraObject(TSvcCtxRef svcCtx, TRef<TOraType> type) : svcCtx_(std::move(svcCtx)) {
    TDBObject::SetObjectType(std::move(type));
}

TOraObject::~TOraObject() {
    FreeChildren();
    if (ownsInstance_) FreeInstance(instance_);
}

void TOraObject::SetSvcCtx(TSvcCtxRef svcCtx) {
    if (svcCtx == svcCtx_) return;
    FreeObject();
    svcCtx_ = std::move(svcCtx);
}

void TOraObject::SetObjectType(TRef<TObjectType> type) {
    if (type == ObjectType()) return;
    FreeObject();
    TDBObject::SetObjectType(std::move(type));
}

void TOraObject::CheckType() {
    if (!OraType()) throw EError("Type of object must be defined");
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    if (OraType()->SvcCtx() != svcCtx_.get())
        TDBObject::SetObjectType(TOraType::Reattach(svcCtx_, TRef<TOraType>(OraType())));
}

void* TOraObject::NewInstance(const TOraType& type, uint16_t typeCode) const {
    void* instance = nullptr;
    Check(API().OCIObjectNew(Env(), Err(), svcCtx_->Handle(), typeCode ? typeCode : type.TypeCode, type.Descriptor,
                             nullptr, DurationSession, true, &instance));
    return instance;
}

// What a client library has in its cache goes with the session.
void TOraObject::FreeInstance(void* instance) const noexcept {
    if (!instance || !svcCtx_) return;
    if (!IsDirect(*svcCtx_) && (isCached_ || !svcCtx_->Handle())) return;
    constexpr uint16_t force = 1;
    try {
        API().OCIObjectFree(Env(), Err(), instance, force);
    } catch (...) {
        // Nothing else can be done for it.
    }
}

void TOraObject::AllocObject() {
    CheckType();
    if (IsChild()) {
        OwnPlace(ToCreate);
    } else if (!instance_) {
        instance_ = NewInstance(*OraType());
        ownsInstance_ = true;
    }
}

void TOraObject::AllocObject(std::string_view typeName) {
    if (!typeName.empty()) SetObjectType(TOraType::Get(svcCtx_, typeName));
    AllocObject();
}

void TOraObject::CheckAlloc() {
    if (AutoCreate) AllocObject();
    else CheckType();
    if (!IsChild() && !instance_) throw EError("Object is not allocated");
}

void TOraObject::FreeObject() {
    FreeChildren();
    if (ownsInstance_) FreeInstance(instance_);
    instance_ = nullptr;
    ownsInstance_ = false;
}

void TOraObject::Disconnect() {
    FreeObject();
    svcCtx_.reset();
}

void TOraObject::TakeInstance(void* instance) {
    FreeObject();
    instance_ = instance;
    ownsInstance_ = instance != nullptr;
}

void TOraObject::AttachInstance(void* instance) {
    FreeObject();
    instance_ = instance;
}

void* TOraObject::GetInstance() const { return IsChild() ? OwnPlace(ToRead).Handle() : instance_; }

void** TOraObject::GetIndicatorPtr() {
    indicator_ = nullptr;
    if (instance_) Check(API().OCIObjectGetInd(Env(), Err(), instance_, &indicator_));
    return &indicator_;
}

void* TOraObject::InstanceInCache(bool mayBeCached) {
    CheckAlloc();
    if (isCached_ && !mayBeCached) throw EError("Object is cached");
    return CachedInstance();
}

void* TOraObject::GetObjectRef() {
    constexpr uint16_t durationDefault = 8;
    void* instance = InstanceInCache(true);
    void* ref = nullptr;
    Check(API().OCIObjectNew(Env(), Err(), svcCtx_->Handle(), tcReference, OraType()->Descriptor, nullptr,
                             durationDefault, true, &ref));
    auto free = [this](void* r) { FreeInstance(r); };
    std::unique_ptr<void, decltype(free)> owner(ref, free);
    Check(API().OCIObjectGetObjectRef(Env(), Err(), instance, ref));
    return owner.release();
}

int32_t GetObjectCacheMaxSize(const TOCISvcCtx& svcCtx) {
    return int32_t(svcCtx.GetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheMaxSize));
}
void SetObjectCacheMaxSize(const TOCISvcCtx& svcCtx, int32_t size) {
    svcCtx.SetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheMaxSize, size);
}
int32_t GetObjectCacheOptSize(const TOCISvcCtx& svcCtx) {
    return int32_t(svcCtx.GetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheOptSize));
}
void SetObjectCacheOptSize(const TOCISvcCtx& svcCtx, int32_t size) {
    svcCtx.SetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheOptSize, size);
}

// ---------------------------------------------------------------- places

TOraPlace TOraObject::OwnPlace(TAccess access) const {
    if (owner_) {
        TOraPlace around = owner_->AttributesPlace(access);
        return owner_->StepFrom(around, *owner_->OraType(), step_, access);
    }
    if (access != ToRead) const_cast<TOraObject*>(this)->CheckAlloc();
    TOraPlace place;
    place.SvcCtx = svcCtx_.get();
    if (!instance_) return place;
    void* indicators = nullptr;
    Check(API().OCIObjectGetInd(Env(), Err(), instance_, &indicators));
    place.Slot = reinterpret_cast<uint8_t*>(const_cast<void**>(&instance_));
    place.Indicator = static_cast<int16_t*>(indicators);
    if (access == ToSet) place.SetNull(false);
    place.IsNull = !indicators || Load<int16_t>(indicators) != 0;
    return place;
}

void TOraObject::Extend(void* collection, const TOraType& type, int32_t count) const {
    // A client library wants to see a value and indicators, of which nothing stays.
    TBytes empty;
    std::vector<int16_t> indicators{-1};
    if (!IsDirect(*svcCtx_)) {
        const TOraType* element = TypeOf(type.Attribute(0));
        constexpr size_t plain = 24;
        empty.resize(element ? std::max(plain, size_t(element->DataSize)) : plain);
        indicators.assign(element ? size_t(element->IndicatorSize) / 2 : 1, -1);
    }
    int32_t size = 0;
    Check(API().OCICollSize(Env(), Err(), collection, &size));
    for (; size < count; ++size)
        Check(API().OCICollAppend(Env(), Err(), empty.empty() ? nullptr : empty.data(), indicators.data(), collection));
}

TOraPlace TOraObject::StepFrom(const TOraPlace& around, const TOraType& type, TAttributeStep step,
                               TAccess access) const {
    TOraPlace place;
    place.SvcCtx = svcCtx_.get();
    place.Attribute = static_cast<const TOraAttribute*>(step.Attribute);
    if (!around.Slot) return place;
    void* indicators = around.Indicator;
    if (type.IsCollection()) {
        void* collection = around.Handle();
        if (!collection) return place;
        if (access != ToRead) Extend(collection, type, step.Index + 1);
        int32_t exists = 0;
        void* element = nullptr;
        Check(API().OCICollGetElem(Env(), Err(), collection, step.Index, &exists, &element, &indicators));
        if (!exists) return place;
        place.Slot = static_cast<uint8_t*>(element);
        place.Indicator = static_cast<int16_t*>(indicators);
        place.Collection = collection;
        place.Index = step.Index;
        place.IsEmbedded = place.Attribute->DataType == fdtObject && !IsDirect(*svcCtx_);
    } else {
        auto* values = around.Slot;
        if (!around.IsEmbedded) {
            void* instance = around.Handle();
            if (!instance && access != ToRead) {
                instance = NewInstance(type);
                Store<void*>(around.Slot, instance);
            }
            if (!instance) return place;
            Check(API().OCIObjectGetInd(Env(), Err(), instance, &indicators));
            if (access == ToSet) Store<int16_t>(indicators, 0);
            values = static_cast<uint8_t*>(IsDirect(*svcCtx_) ? API().OCIObjectPtr(Env(), Err(), instance) : instance);
        }
        place.Slot = values + place.Attribute->Offset;
        place.Indicator =
            reinterpret_cast<int16_t*>(static_cast<uint8_t*>(indicators) + place.Attribute->IndicatorOffset);
        place.IsEmbedded = place.Attribute->IsEmbedded;
    }
    if (access == ToSet) place.SetNull(false);
    place.IsNull = around.IsNull || Load<int16_t>(place.Indicator) != 0;
    return place;
}

TOraPlace TOraObject::Walk(const TAttributePath& path, TAccess access) const {
    TOraPlace place = AttributesPlace(access);
    const TOraType* type = OraType();
    for (const TAttributeStep& step : path) {
        place = StepFrom(place, *type, step, access);
        type = TypeOf(*step.Attribute);
    }
    return place;
}

TOraPlace TOraObject::Attribute(std::string_view path) const {
    const_cast<TOraObject*>(this)->CheckType();
    return Walk(OraType()->AttributePathByName(path), ToRead);
}

TOraPlace TOraObject::AttributeToSet(std::string_view path) {
    CheckType();
    return Walk(OraType()->AttributePathByName(path), ToSet);
}

// ---------------------------------------------------------------- null

bool TOraObject::GetIsNull() const {
    if (!IsChild() && !instance_) return true;
    return OwnPlace(ToRead).IsNull;
}

// An object held by handle has a flag of its own besides that of the attribute.
void TOraObject::SetNullAt(const TOraPlace& place, bool isNull) const {
    place.SetNull(isNull);
    const bool hasOwn = place.Attribute && place.Attribute->DataType == fdtObject && !place.IsEmbedded;
    if (!hasOwn || !place.Handle()) return;
    void* indicators = nullptr;
    Check(API().OCIObjectGetInd(Env(), Err(), place.Handle(), &indicators));
    Store<int16_t>(indicators, isNull ? -1 : 0);
}

void TOraObject::SetIsNull(bool isNull) {
    if (isNull && !IsChild() && !instance_) return;
    SetNullAt(OwnPlace(isNull ? ToCreate : ToSet), isNull);
}

bool TOraObject::GetAttrIsNull(std::string_view path) { return Attribute(path).IsNull; }

void TOraObject::SetAttrIsNull(std::string_view path, bool isNull) {
    if (!isNull) return SetNullAt(AttributeToSet(path), false);
    TOraPlace place = Attribute(path);
    if (!place.Slot) return;
    SetNullAt(place, true);
    if (IsLobType(place.Attribute->DataType)) GetAttrAsLob(path).Clear();
}

// ---------------------------------------------------------------- attributes

int32_t TOraObject::GetAttrAsInteger(std::string_view path) const {
    const int64_t value = Attribute(path).AsInteger();
    if (value != int32_t(value)) throw EConvertError("ORA-01455: converting column overflows integer datatype");
    return int32_t(value);
}

std::string TOraObject::GetAttrAsString(std::string_view path) const {
    TOraPlace place = Attribute(path);
    std::string text = place.AsText();
    if (!TrimFixedChar && !place.IsNull && place.Attribute->Fixed) {
        const size_t length = Utf8ToUtf16(text).size();
        if (length < place.Attribute->Length) text.append(place.Attribute->Length - length, ' ');
    }
    return text;
}

// ---------------------------------------------------------------- children

TRef<TOraLob> TOraObject::NewLob(const TOraPlace& place) const {
    const uint16_t type = place.Attribute->DataType;
    auto create = [&]() -> TRef<TOraLob> {
        if (IsFileType(type)) return MakeRef<TOraFile>(svcCtx_);
        const TLobType kind = type == fdtOraBlob ? ltBlob : place.Attribute->SubDataType == fdtNClob ? ltNClob : ltClob;
        return MakeRef<TOraLob>(svcCtx_, kind, type == fdtWideOraClob || svcCtx_->Environment->Unicode);
    };
    TRef<TOraLob> lob = create();
    if (place.IsNull || !place.Handle()) return lob;
    Check(API().OCILobAssign(Env(), Err(), place.Handle(), lob->GetOCILobLocatorPtr()));
    lob->NeedRead();
    return lob;
}

void TOraObject::StoreLocator(TOraLob& lob, const TOraPlace& place) const {
    void* locator = place.Handle();
    if (!locator)
        Store<void*>(place.Slot, locator = TOraLob::AllocLocator(*svcCtx_, IsFileType(place.Attribute->DataType)));
    Check(API().OCILobAssign(Env(), Err(), lob.GetOCILobLocator(), &locator));
}

TRef<TSharedObject> TOraObject::NewChild(TAttributeStep step) const {
    const auto& attribute = static_cast<const TOraAttribute&>(*step.Attribute);
    const uint16_t type = attribute.DataType;
    if (HasLocator(type)) return NewLob(StepFrom(AttributesPlace(ToCreate), *OraType(), step, ToCreate));
    if (!IsStructuredType(type)) return nullptr;
    TRef<TOraObject> child = NewOraObject(type, svcCtx_, TRef<TOraType>(TypeOf(attribute)));
    child->owner_ = this;
    child->step_ = step;
    child->TrimFixedChar = TrimFixedChar;
    return child;
}

TSharedObject& TOraObject::Child(TAttributeStep step) {
    TRef<TSharedObject>& child = children_[step.Index >= 0 ? step.Index : step.Attribute->AttributeNo - 1];
    if (!child) child = NewChild(step);
    if (!child) throw EConvertError("Cannot convert type to Object");
    return *child;
}

TAttributeStep TOraObject::StepOf(int32_t child) const {
    if (OraType()->IsCollection()) return {&OraType()->Attribute(0), child};
    return {&OraType()->Attribute(size_t(child)), -1};
}

template <class T>
T& TOraObject::ChildAs(std::string_view path, const char* what) {
    CheckType();
    TAttributePath steps = OraType()->AttributePathByName(path);
    const uint16_t type = steps.back().Attribute->DataType;
    if (!IsStructuredType(type) && !HasLocator(type)) throw EConvertError(Format("Cannot convert type to %s", what));
    TOraObject* object = this;
    for (size_t i = 0; i + 1 < steps.size(); ++i) {
        object = dynamic_cast<TOraObject*>(&object->Child(steps[i]));
        if (!object) throw EError("Invalid attribute name");
    }
    auto* child = dynamic_cast<T*>(&object->Child(steps.back()));
    if (!child) throw EConvertError(Format("Cannot convert type to %s", what));
    return *child;
}

TOraObject& TOraObject::GetAttrAsObject(std::string_view path) { return ChildAs<TOraObject>(path, "Object"); }
TOraRef& TOraObject::GetAttrAsRef(std::string_view path) { return ChildAs<TOraRef>(path, "Reference"); }
TOraArray& TOraObject::GetAttrAsArray(std::string_view path) { return ChildAs<TOraArray>(path, "Array"); }
TOraLob& TOraObject::GetAttrAsLob(std::string_view path) { return ChildAs<TOraLob>(path, "Lob"); }

void TOraObject::FreeChildren() noexcept {
    for (auto& [place, child] : children_) {
        if (auto* object = dynamic_cast<TOraObject*>(child.Get())) {
            object->FreeChildren();
            object->owner_ = nullptr;
        }
    }
    children_.clear();
}

// ---------------------------------------------------------------- parameters

void TOraObject::WriteChildren() {
    for (auto& [index, child] : children_) {
        if (auto* object = dynamic_cast<TOraObject*>(child.Get())) {
            object->WriteChildren();
        } else if (auto* file = dynamic_cast<TOraFile*>(child.Get())) {
            const TAccess access = file->HasNames() ? ToSet : ToRead;
            TOraPlace place = StepFrom(AttributesPlace(access), *OraType(), StepOf(index), access);
            if (access == ToSet) StoreLocator(*file, place);
            else if (place.Slot) place.SetNull(true);
        } else if (auto* lob = dynamic_cast<TOraLob*>(child.Get()); lob && lob->HasContents()) {
            const bool isNull = lob->IsNull();
            TOraPlace place =
                StepFrom(AttributesPlace(isNull ? ToRead : ToSet), *OraType(), StepOf(index), isNull ? ToRead : ToSet);
            if (isNull) {
                place.SetNull(true);
                continue;
            }
            lob->CreateTemporary();
            lob->WriteLob();
            StoreLocator(*lob, place);
        }
    }
}

// What came back is read before the LOBs that were sent go: they may be the same ones.
void TOraObject::ReadChildren() {
    for (auto& [index, child] : children_) {
        if (dynamic_cast<TOraFile*>(child.Get())) {
            child = NewChild(StepOf(index));
        } else if (auto* lob = dynamic_cast<TOraLob*>(child.Get())) {
            TRef<TOraLob> result = NewLob(StepFrom(AttributesPlace(ToRead), *OraType(), StepOf(index), ToRead));
            result->CheckValue();
            lob->FreeLob();
            lob->Clear();
            lob->SetData(result->GetData());
        } else {
            static_cast<TOraObject&>(*child).ReadChildren();
        }
    }
}

void TOraObject::BeforeBind(const TSvcCtxRef& svcCtx) {
    if (!svcCtx_) SetSvcCtx(svcCtx);
    AllocObject();
    if (IsChild()) {
        instance_ = OwnPlace(ToRead).Handle();
        if (!instance_) throw EError("Object is not allocated");
    }
    if (!GetIsNull()) WriteChildren();
    bound_ = instance_;
}

void TOraObject::AfterRun() {
    OwnNewInstance();
    ReadChildren();
}

// ---------------------------------------------------------------- copies

void TOraObject::Assign(TOraObject& source) {
    if (&source == this) return;
    if (!source.GetInstance() && !source.IsChild()) return;
    CheckAlloc();
    void *from = source.GetInstance(), *to = GetInstance();
    if (from && to) {
        FreeChildren();
        void *fromIndicators = nullptr, *toIndicators = nullptr;
        Check(API().OCIObjectGetInd(Env(), Err(), from, &fromIndicators));
        Check(API().OCIObjectGetInd(Env(), Err(), to, &toIndicators));
        Check(API().OCIObjectCopy(Env(), Err(), svcCtx_->Handle(), from, fromIndicators, to, toIndicators,
                                  OraType()->Descriptor, DurationSession, 0));
        if (IsDirect(*svcCtx_)) return;
    }
    // One of them is part of another object. Nor does a client library copy nested tables.
    const bool tablesOnly = from && to;
    if (!tablesOnly) SetIsNull(source.GetIsNull());
    if (source.GetIsNull()) return;
    for (const auto& attribute : OraType()->Attributes) {
        if (tablesOnly && attribute->DataType != fdtTable) continue;
        const TAttributeStep step{attribute.get(), -1};
        TOraPlace place = source.StepFrom(source.AttributesPlace(ToRead), *source.OraType(), step, ToRead);
        if (place.IsNull) {
            SetNullAt(StepFrom(AttributesPlace(ToCreate), *OraType(), step, ToCreate), true);
        } else if (IsLobType(attribute->DataType)) {
            static_cast<TOraLob&>(Child(step)).Assign(static_cast<TOraLob&>(source.Child(step)));
        } else if (IsFileType(attribute->DataType)) {
            auto& file = static_cast<TOraFile&>(source.Child(step));
            static_cast<TOraFile&>(Child(step)).SetFileNames(file.GetFileDir(), file.GetFileName());
        } else if (IsStructuredType(attribute->DataType)) {
            static_cast<TOraObject&>(Child(step)).Assign(static_cast<TOraObject&>(source.Child(step)));
        } else {
            StepFrom(AttributesPlace(ToSet), *OraType(), step, ToSet).CopyFrom(place);
        }
    }
}

// ---------------------------------------------------------------- fields of record sets

TValueRef TOraObject::GetAttributeValue(std::string_view path) {
    TOraPlace place = Attribute(path);
    TValueRef result;
    result.IsNull = place.IsNull;
    const uint16_t type = place.Attribute->DataType;
    auto give = [&](const void* bytes, size_t size, size_t length) {
        auto* from = static_cast<const uint8_t*>(bytes);
        result.Copy.assign(from, from + size);
        result.Data = result.Copy.data();
        result.Length = uint16_t(length);
    };
    if (IsStructuredType(type) || HasLocator(type)) {
        TAttributePath steps = OraType()->AttributePathByName(path);
        TOraObject* object = this;
        for (size_t i = 0; i + 1 < steps.size(); ++i) object = &dynamic_cast<TOraObject&>(object->Child(steps[i]));
        TSharedObject* child = &object->Child(steps.back());
        give(&child, sizeof child, 0);
        return result;
    }
    if (place.IsNull) return result;
    switch (type) {
        case fdtString: {
            std::string text = place.IsRaw() ? std::string(AsText(place.AsBytes())) : GetAttrAsString(path);
            give(text.c_str(), text.size() + 1, text.size());
            break;
        }
        case fdtWideString: {
            std::u16string text = Utf8ToUtf16(GetAttrAsString(path));
            give(text.c_str(), 2 * text.size() + 2, text.size());
            break;
        }
        case fdtInt32: {
            int32_t value = GetAttrAsInteger(path);
            give(&value, sizeof value, 0);
            break;
        }
        case fdtInt64: {
            int64_t value = place.AsInteger();
            give(&value, sizeof value, 0);
            break;
        }
        case fdtFloat: {
            double value = place.AsFloat();
            give(&value, sizeof value, 0);
            break;
        }
        case fdtDateTime: {
            double value = place.AsDateTime().Days;
            give(&value, sizeof value, 0);
            break;
        }
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: {
            TOCIDateTime value = place.AsTimeStamp();
            give(value.Bytes().data(), value.Bytes().size(), value.Bytes().size());
            break;
        }
        case fdtIntervalYM:
        case fdtIntervalDS: {
            TOCIInterval value = place.AsInterval();
            give(value.Bytes().data(), value.Bytes().size(), value.Bytes().size());
            break;
        }
        default: throw EAssertionFailed("Unknown data type");
    }
    return result;
}

void TOraObject::SetAttributeValue(std::string_view path, const uint8_t* source, uint16_t length) {
    if (!source) return SetAttrIsNull(path, true);
    const uint16_t type = Attribute(path).Attribute->DataType;
    switch (type) {
        case fdtString: return AttributeToSet(path).SetText(AsText({source, length}));
        case fdtWideString: {
            std::u16string text(length, u'\0');
            std::memcpy(text.data(), source, 2 * text.size());
            return AttributeToSet(path).SetText(Utf16ToUtf8(text));
        }
        case fdtInt32: return SetAttrAsInteger(path, Load<int32_t>(source));
        case fdtInt64: return SetAttrAsLargeInt(path, Load<int64_t>(source));
        case fdtFloat: return SetAttrAsFloat(path, Load<double>(source));
        case fdtDateTime: return SetAttrAsDateTime(path, {Load<double>(source)});
        case fdtOraBlob:
        case fdtOraClob:
        case fdtWideOraClob: return;  // written through the LOB itself
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: {
            TOCIDateTime value(type == fdtTimeStampTZ ? dtTimeStampTZ : dtTimeStamp);
            value.SetBytes({source, length});
            return SetAttrAsTimeStamp(path, value);
        }
        case fdtIntervalYM:
        case fdtIntervalDS: {
            TOCIInterval value(type == fdtIntervalYM ? itYearToMonth : itDayToSecond);
            value.SetBytes({source, length});
            return SetAttrAsInterval(path, value);
        }
        default: throw EError("Unknown data type");
    }
}

// ---------------------------------------------------------------- the room

TRef<TOraObject> NewOraObject(uint16_t dataType, const TSvcCtxRef& svcCtx, TRef<TOraType> type) {
    switch (dataType) {
        case fdtObject: return MakeRef<TOraObject>(svcCtx, std::move(type));
        case fdtReference: return MakeRef<TOraRef>(svcCtx, std::move(type));
        case fdtArray: return MakeRef<TOraArray>(svcCtx, std::move(type));
        case fdtTable: return MakeRef<TOraNestTable>(svcCtx, std::move(type));
        case fdtXML: return MakeRef<TOraXML>(svcCtx, std::move(type));
        case fdtAnyData: return MakeRef<TOraAnyData>(svcCtx, std::move(type));
        default: throw EError("Invalid object type");
    }
}

void OpenObjectRoom() {
    static constexpr TObjectRoom room = {
        [](const TSvcCtxRef& svcCtx, std::string_view name) -> TRef<TObjectType> {
            return TOraType::Get(svcCtx, name);
        },
        [](const TObjectType& type) { return static_cast<const TOraType&>(type).Descriptor; },
        [](uint16_t dataType, const TSvcCtxRef& svcCtx, TRef<TObjectType> type) -> TRef<TOraObjectValue> {
            return NewOraObject(dataType, svcCtx, TRef<TOraType>(static_cast<TOraType*>(type.Get())));
        },
        TOraType::ClearTypes};
    SetObjectRoom(&room);
}

}  // namespace lumaris
