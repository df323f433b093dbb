#include "oracle/objects/Object.h"

#include "base/Text.h"
#include "oracle/objects/AnyData.h"
#include "oracle/objects/Collection.h"
#include "oracle/objects/Reference.h"
#include "oracle/objects/Xml.h"

namespace lumaris {

// ---------------------------------------------------------------- type and instance

TOraObject::TOraObject(TSvcCtxRef svcCtx, TRef<TOraType> type) : svcCtx_(std::move(svcCtx)) {
    TDBObject::SetObjectType(std::move(type));
}

void TOraObject::SetSvcCtx(TSvcCtxRef svcCtx) {
    if (svcCtx == svcCtx_) return;
    DropInstance();
    svcCtx_ = std::move(svcCtx);
}

void TOraObject::SetObjectType(TRef<TObjectType> type) {
    if (type == ObjectType()) return;
    DropInstance();
    TDBObject::SetObjectType(std::move(type));
}

void TOraObject::CheckType() {
    if (!OraType() && svcCtx_ && !TypeName().empty()) TDBObject::SetObjectType(TOraType::Get(svcCtx_, TypeName()));
    if (!OraType()) throw EError("Type of object must be defined");
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    if (OraType()->SvcCtx() != svcCtx_.get())
        TDBObject::SetObjectType(TOraType::Reattach(svcCtx_, TRef<TOraType>(OraType())));
    CheckKind(*OraType());
}

void TOraObject::AllocObject() {
    CheckType();
    if (IsPart()) OwnPlace(ToCreate).MakeInstance(*OraType());
    else if (!instance_) instance_.Own(svcCtx_, NewInstance(*svcCtx_, *OraType()));
}

void TOraObject::AllocObject(std::string_view typeName) {
    if (!typeName.empty()) SetObjectType(TOraType::Get(svcCtx_, typeName));
    AllocObject();
}

void TOraObject::CheckAlloc() {
    if (AutoCreate) AllocObject();
    else CheckType();
    if (!IsPart() && !instance_) throw EError("Object is not allocated");
}

void TOraObject::DropInstance() {
    parts_.Free();
    instance_.Drop();
}

void TOraObject::Disconnect() {
    FreeObject();
    svcCtx_.reset();
}

void TOraObject::TakeInstance(void* instance) {
    FreeObject();
    if (instance) instance_.Own(svcCtx_, instance);
}

void TOraObject::AttachInstance(void* instance) {
    FreeObject();
    instance_.Borrow(instance);
}

void* TOraObject::GetInstance() const { return IsPart() ? OwnPlace(ToRead).Handle() : instance_.Get(); }

// ---------------------------------------------------------------- places

TOraPlace TOraObject::OwnPlace(TAccess access) const {
    if (owner_) return owner_->PartPlace(index_, access);
    if (access != ToRead) const_cast<TOraObject*>(this)->CheckAlloc();
    TOraPlace place = TOraPlace::OfInstance(*svcCtx_, instance_.Cell(), OraType());
    if (access == ToSet) {
        place.SetNull(false);
        place.IsNull = false;
    }
    return place;
}

TOraPlace TOraObject::PartPlace(int32_t index, TAccess access) const {
    return AttributesPlace(access).Part(*OraType(), index, access);
}

bool TOraObject::HasPart(int32_t index) const {
    return OraType()->IsCollection() || size_t(index) < OraType()->Attributes.size();
}

TOraObject* TOraObject::Around(TSteps path, bool make) const {
    auto* object = const_cast<TOraObject*>(this);
    for (const TAttributeStep& step : path.first(path.size() - 1)) {
        TSharedObject* part = make ? &object->parts_.Get(PartIndex(step)) : object->parts_.Find(PartIndex(step));
        if (!part) return nullptr;
        object = dynamic_cast<TOraObject*>(part);
        if (!object) throw EError("Invalid attribute name");
    }
    return object;
}

TOraPlace TOraObject::Walk(TSteps path, TAccess access) const {
    // Behind a REF another object begins.
    for (size_t i = 0; i + 1 < path.size(); ++i) {
        if (path[i].Attribute->DataType == fdtReference)
            return Around(path.first(i + 2), true)->Walk(path.subspan(i + 1), access);
    }
    TOraPlace place = AttributesPlace(access);
    const TObjectType* type = OraType();
    for (const TAttributeStep& step : path) {
        place = place.Part(static_cast<const TOraType&>(*type), PartIndex(step), access);
        type = step.Attribute->ObjectType.Get();
    }
    return place;
}

// ---------------------------------------------------------------- null

bool TOraObject::GetIsNull() const {
    const bool isNull = (!IsPart() && !instance_) || OwnPlace(ToRead).IsNull;
    return isNull && !HasContents();
}

void TOraObject::SetIsNull(bool isNull) {
    if (isNull) ClearContents();
    if (isNull && !IsPart() && !instance_) return;
    OwnPlace(isNull ? ToRead : ToSet).SetNull(isNull);
}

bool TOraObject::GetAttrIsNull(std::string_view path) {
    CheckType();
    const TAttributePath steps = OraType()->AttributePathByName(path);
    if (!Walk(steps, ToRead).IsNull) return false;
    const TOraObject* around = Around(steps, false);
    return !around || !around->parts_.HasContents(PartIndex(steps.back()));
}

void TOraObject::SetAttrIsNull(std::string_view path, bool isNull) {
    CheckType();
    const TAttributePath steps = OraType()->AttributePathByName(path);
    Walk(steps, isNull ? ToRead : ToSet).SetNull(isNull);
    if (!isNull) return;
    if (const TOraObject* around = Around(steps, false)) around->parts_.Clear(PartIndex(steps.back()));
}

// ---------------------------------------------------------------- attributes

TOraPlace TOraObject::Attribute(std::string_view path) const {
    const_cast<TOraObject*>(this)->CheckType();
    return Walk(OraType()->AttributePathByName(path), ToRead);
}

TOraPlace TOraObject::AttributeToSet(std::string_view path) {
    CheckType();
    return Walk(OraType()->AttributePathByName(path), ToSet);
}

template <class T>
T& TOraObject::PartAs(std::string_view path, const char* what) {
    CheckType();
    const TAttributePath steps = OraType()->AttributePathByName(path);
    const uint16_t type = steps.back().Attribute->DataType;
    const bool hasValue = IsStructuredType(type) || HasLocator(type);
    auto* part = hasValue ? dynamic_cast<T*>(&Around(steps, true)->parts_.Get(PartIndex(steps.back()))) : nullptr;
    if (!part) throw EConvertError(Format("Cannot convert type to %s", what));
    return *part;
}

TOraObject& TOraObject::GetAttrAsObject(std::string_view path) { return PartAs<TOraObject>(path, "Object"); }
TOraRef& TOraObject::GetAttrAsRef(std::string_view path) { return PartAs<TOraRef>(path, "Reference"); }
TOraArray& TOraObject::GetAttrAsArray(std::string_view path) { return PartAs<TOraArray>(path, "Array"); }
TOraLob& TOraObject::GetAttrAsLob(std::string_view path) { return PartAs<TOraLob>(path, "Lob"); }

// ---------------------------------------------------------------- parameters

void TOraObject::BeforeBind(const TSvcCtxRef& svcCtx) {
    if (!svcCtx_) SetSvcCtx(svcCtx);
    AllocObject();
    SendContents();
    if (IsPart()) {
        const TOraPlace place = OwnPlace(ToRead);
        instance_.Borrow(place.Handle());
        if (!instance_ && OraType()->DataType == fdtObject) {  // it lies in its owner's memory
            boundCopy_ = MakeCopy(false);
            boundCopy_->BeforeBind(svcCtx);
            instance_.Borrow(boundCopy_->GetInstance());
            GetIndicatorPtr();
        }
        if (!instance_ && !place.IsNull) throw EError("Object is not allocated");
    }
    instance_.Bind(svcCtx_);
}

void** TOraObject::GetIndicatorPtr() {
    indicators_ = nullptr;
    if (instance_) Check(API().OCIObjectGetInd(Env(), Err(), instance_.Get(), &indicators_));
    return &indicators_;
}

void TOraObject::AfterRun() {
    instance_.TakeResult();
    if (const TRef<TOraObject> copy = std::exchange(boundCopy_, nullptr)) {
        if (instance_.Get() != copy->GetInstance()) copy->TakeInstance(instance_.Release());
        copy->ReadBack();
        Assign(*copy);
        return;
    }
    ReadBack();
}

// ---------------------------------------------------------------- copies

void TOraObject::CheckSource(TOraObject& source) {
    CheckType();
    source.CheckType();
    if (!source.OraType()->IsA(*OraType())) throw EError(Format("Type of object must be %s", OraType()->Name));
}

bool TOraObject::SharesFormOf(const TOraObject& source) const {
    const TOCISvcCtx &from = *source.svcCtx_, &to = *svcCtx_;
    return &from == &to || (IsDirect(from) && IsDirect(to) && from.Environment->Unicode == to.Environment->Unicode);
}

void TOraObject::CopyPart(const TOraObject& source, int32_t index) {
    const TOraPlace from = source.PartPlace(index, ToRead);
    if (from.IsNull) return PartPlace(index, ToCreate).SetNull(true);
    const uint16_t type = from.Attribute->DataType;
    if (IsStructuredType(type))
        return static_cast<TOraObject&>(parts_.Get(index)).Replace(static_cast<TOraObject&>(source.parts_.Get(index)));
    const bool comesWithContents = HasLocator(type) && source.svcCtx_ != svcCtx_;
    if (!comesWithContents) PartPlace(index, ToSet).CopyFrom(from);
}

TRef<TOraObject> TOraObject::MakeCopy(bool followRef) {
    CheckType();
    const bool isRef = !followRef && dynamic_cast<TOraRef*>(this);
    auto copy = NewOraObject(isRef ? uint16_t(fdtReference) : OraType()->DataType, svcCtx_, TRef<TOraType>(OraType()));
    copy->Replace(*this);
    return copy;
}

void TOraObject::Assign(TOraObject& given) {
    if (&given == this) return;
    TRef<TOraObject> source(&given);
    for (const TOraObject* around = given.owner_; around; around = around->owner_) {
        if (around != this) continue;
        source = given.MakeCopy(!dynamic_cast<TOraRef*>(this));  // it would go with the old contents
        break;
    }
    Replace(*source);
}

void TOraObject::Replace(TOraObject& source) {
    if (!source.IsPart() && !source.instance_ && !source.HasContents()) return SetIsNull(true);
    CheckSource(source);
    if (source.OraType()->Name != OraType()->Name) {
        if (!IsDirect(*svcCtx_))
            throw EError(Format("Values of %s don't go into %s", source.OraType()->Name, OraType()->Name));
        // What a subtype adds is only copied with a whole instance.
        if (!source.GetInstance() || !SharesFormOf(source)) {
            auto copy = NewOraObject(OraType()->DataType, svcCtx_,
                                     TOraType::Reattach(svcCtx_, TRef<TOraType>(source.OraType())));
            copy->Replace(source);
            return Replace(*copy);
        }
    }
    const bool isForeign = source.svcCtx_ != svcCtx_;
    if (isForeign) source.LoadContents();
    CheckAlloc();
    source.CheckAlloc();
    parts_.Free();
    AttributesPlace(ToCreate).SetNull(true);
    const TOraPlace from = source.AttributesPlace(ToRead);
    const TOraPlace to = AttributesPlace(from.IsNull ? ToCreate : ToSet);
    // An object that is embedded in another one has no handle.
    const bool asWhole = !from.IsNull && from.Handle() && to.Handle() && SharesFormOf(source);
    if (asWhole) {
        void *fromIndicators = nullptr, *toIndicators = nullptr;
        Check(API().OCIObjectGetInd(Env(), Err(), from.Handle(), &fromIndicators));
        Check(API().OCIObjectGetInd(Env(), Err(), to.Handle(), &toIndicators));
        Check(API().OCIObjectCopy(Env(), Err(), svcCtx_->Handle(), from.Handle(), fromIndicators, to.Handle(),
                                  toIndicators, OraType()->Descriptor, DurationSession, 0));
    }
    for (int32_t i = 0; !from.IsNull && i < int32_t(OraType()->Attributes.size()); ++i) {
        // A client library doesn't copy nested tables.
        const bool isLeftOut = !IsDirect(*svcCtx_) && OraType()->Attribute(size_t(i)).DataType == fdtTable;
        if (!asWhole || isLeftOut) CopyPart(source, i);
    }
    CopyContents(source);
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
