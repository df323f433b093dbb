#include "oracle/objects/AnyData.h"

#include "base/Text.h"
#include "oracle/objects/Collection.h"
#include "oracle/objects/Reference.h"

namespace lumaris {

using namespace oci;

namespace {

enum : uint16_t { CodeVarchar = 9, CodeNumber = 2, CodeDate = 12 };
constexpr int32_t NumberDigits = 39;  // a NUMBER here has no precision of its own

bool StandsInPlace(uint16_t code) {
    return code == CodeNumber || code == 3 || code == 4 || code == 7 || code == 22 || code == CodeDate || code == 100 ||
           code == 101;
}

// The descriptor that holds a date-time or interval; 0 for other types.
uint32_t DescriptorOf(uint16_t code) {
    switch (code) {
        case TypeTimeStamp: return DescriptorTimeStamp;
        case TypeTimeStampTZ: return DescriptorTimeStampTZ;
        case 232: return DescriptorTimeStampLTZ;
        case TypeIntervalYM: return DescriptorIntervalYM;
        case TypeIntervalDS: return DescriptorIntervalDS;
        default: return 0;
    }
}

}  // namespace

void TOraAnyData::CheckType() {
    if (!OraType() && SvcCtx()) SetObjectType(TOraType::Get(SvcCtx(), "SYS.ANYDATA"));
    TOraObject::CheckType();
    if (OraType()->DataType != fdtAnyData) throw EError("Type of object must be ANYDATA");
}

void TOraAnyData::Forget() {
    FreeChildren();
    if (auto* object = dynamic_cast<TOraObject*>(object_.Get())) object->AttachInstance(nullptr);
    object_ = nullptr;
    attribute_.reset();
    value_ = nullptr;
}

void TOraAnyData::FreeObject() {
    Forget();
    TOraObject::FreeObject();
}

void TOraAnyData::SetIsNull(bool) {
    Forget();
    if (IsChild()) SetNullAt(OwnPlace(ToRead), true);
    else FreeObject();
}

// ---------------------------------------------------------------- reading

TOraPlace TOraAnyData::Value() const {
    TOraPlace place;
    place.SvcCtx = SvcCtx().get();
    if (GetIsNull()) return place;
    if (!attribute_) {
        auto lock = SvcCtx()->Lock();
        // A client library wants a place for floats, and tells of a plain value whether it is NULL.
        void *instance = GetInstance(), *type = nullptr, *value = buffer_, *indicator = nullptr;
        uint16_t code = 0;
        uint32_t size = 0;
        Check(API().OCIAnyDataGetType(SvcCtx()->Handle(), Err(), instance, &code, &type));
        if (!code) return place;
        Check(API().OCIAnyDataAccess(SvcCtx()->Handle(), Err(), instance, code, type, &indicator, &value, &size));
        auto attribute = std::make_unique<TOraAttribute>();
        TOraType::SetAttributeType(SvcCtx(), *attribute, code, false, int32_t(size), NumberDigits, NumberDigits,
                                   type ? TOraType::Get(SvcCtx(), type) : nullptr);
        attribute_ = std::move(attribute);
        const bool isNull = !IsDirect(*SvcCtx()) && !type && Load<int16_t>(&indicator) == -1;
        value_ = isNull ? nullptr : value;
    }
    place.Attribute = attribute_.get();
    place.IsNull = !value_;
    place.Slot =
        StandsInPlace(attribute_->TypeCode) ? static_cast<uint8_t*>(value_) : reinterpret_cast<uint8_t*>(&value_);
    return place;
}

uint16_t TOraAnyData::GetValueType() const {
    TOraPlace place = Value();
    return place.IsNull ? uint16_t(fdtUnknown) : place.Attribute->DataType;
}

template <class T>
T& TOraAnyData::ValueAs(const char* what) {
    if (!object_) {
        TOraPlace place = Value();
        const uint16_t type = place.IsNull ? uint16_t(fdtUnknown) : place.Attribute->DataType;
        if (HasLocator(type)) {
            object_ = NewLob(place);
        } else if (IsStructuredType(type) && place.Attribute->ObjectType) {
            auto object =
                NewOraObject(type, SvcCtx(), TRef<TOraType>(static_cast<TOraType*>(place.Attribute->ObjectType.Get())));
            object->AttachInstance(place.Handle());
            object_ = object;
        }
    }
    auto* value = dynamic_cast<T*>(object_.Get());
    if (!value) throw EConvertError(Format("Cannot convert type to %s", what));
    return *value;
}
template TOraObject& TOraAnyData::ValueAs(const char*);
template TOraLob& TOraAnyData::ValueAs(const char*);

TOraArray& TOraAnyData::GetAsOraArray() { return ValueAs<TOraArray>("Array"); }
TOraRef& TOraAnyData::GetAsOraRef() { return ValueAs<TOraRef>("Reference"); }

// ---------------------------------------------------------------- writing

void TOraAnyData::Store(uint16_t typeCode, void* type, const void* value, size_t size) {
    CheckType();
    auto lock = SvcCtx()->Lock();
    const int16_t notNull = 0;
    void* instance = GetInstance();
    const bool isNew = !instance;
    Check(API().OCIAnyDataConvert(SvcCtx()->Handle(), Err(), typeCode, type, DurationSession, &notNull, value,
                                  uint32_t(size), &instance));
    Forget();
    if (IsChild()) {
        TOraPlace place = OwnPlace(ToSet);
        lumaris::Store<void*>(place.Slot, instance);
    } else if (isNew) {
        instance_ = instance;
        ownsInstance_ = true;
    }
}

// `write` fills a place as it would one of an object.
template <class F>
void TOraAnyData::SetPlain(uint16_t typeCode, F&& write) {
    CheckType();
    TOraAttribute attribute;
    TOraType::SetAttributeType(SvcCtx(), attribute, typeCode, false, 0, NumberDigits, NumberDigits, nullptr);
    uint8_t slot[24] = {};
    int16_t indicator = -1;
    TOraPlace place;
    place.SvcCtx = SvcCtx().get();
    place.Attribute = &attribute;
    place.Slot = slot;
    place.Indicator = &indicator;
    const uint32_t descriptor = DescriptorOf(typeCode);
    if (descriptor) {
        void* handle = nullptr;
        Check(API().OCIDescriptorAlloc(Env(), &handle, descriptor, 0, nullptr));
        lumaris::Store<void*>(slot, handle);
    }
    const bool inPlace = StandsInPlace(typeCode);
    auto free = [&](uint8_t* s) {
        if (inPlace) return;
        if (descriptor) API().OCIDescriptorFree(Load<void*>(s), descriptor);
        else FreeInstance(Load<void*>(s));
    };
    std::unique_ptr<uint8_t, decltype(free)> owner(slot, free);
    write(place);
    Store(typeCode, nullptr, inPlace ? static_cast<void*>(slot) : Load<void*>(slot), attribute.DataSize);
}

void TOraAnyData::SetAsFloat(double value) {
    SetPlain(CodeNumber, [&](const TOraPlace& place) { place.SetFloat(value); });
}
void TOraAnyData::SetAsLargeInt(int64_t value) {
    SetPlain(CodeNumber, [&](const TOraPlace& place) { place.SetInteger(value); });
}
void TOraAnyData::SetAsString(std::string_view value) {
    SetPlain(CodeVarchar, [&](const TOraPlace& place) { place.SetText(value); });
}
void TOraAnyData::SetAsDateTime(TDateTime value) {
    SetPlain(CodeDate, [&](const TOraPlace& place) { place.SetDateTime(value); });
}
void TOraAnyData::SetAsTimeStamp(const TOCIDateTime& value) {
    const uint16_t code = value.DescriptorType() == dtTimeStampTZ ? TypeTimeStampTZ : TypeTimeStamp;
    SetPlain(code, [&](const TOraPlace& place) { place.SetTimeStamp(value); });
}
void TOraAnyData::SetAsInterval(const TOCIInterval& value) {
    const uint16_t code = value.DescriptorType() == itYearToMonth ? TypeIntervalYM : TypeIntervalDS;
    SetPlain(code, [&](const TOraPlace& place) { place.SetInterval(value); });
}

void TOraAnyData::SetAsOraObject(TOraObject& value) {
    value.BeforeBind(SvcCtx());
    const uint16_t code = dynamic_cast<TOraRef*>(&value) ? uint16_t(tcReference) : value.OraType()->TypeCode;
    Store(code, value.OraType()->Descriptor, value.GetInstance(), 0);
}

void TOraAnyData::SetAsVariant(const TVariant& value) {
    if (!value.HasValue()) return SetIsNull(true);
    if (value.Is<TRef<TSharedObject>>()) {
        auto* object = dynamic_cast<TOraObject*>(value.AsObject().Get());
        if (!object) throw EConvertError("Cannot convert type");
        return SetAsOraObject(*object);
    }
    if (value.IsInteger()) return SetAsLargeInt(value.AsInt64());
    if (value.IsText()) return SetAsString(value.AsText());
    switch (value.Type()) {
        case TVariantType::Single:
        case TVariantType::Double:
        case TVariantType::Currency: return SetAsFloat(value.AsDouble());
        case TVariantType::Date: return SetAsDateTime(*value.Get<TDateTime>());
        default: throw EConvertError("Cannot convert type");
    }
}

void TOraAnyData::Assign(TOraObject& source) {
    auto* other = dynamic_cast<TOraAnyData*>(&source);
    if (!other) throw EError("Type of object must be ANYDATA");
    if (other == this) return;
    if (other->GetIsNull()) return SetIsNull(true);
    if (IsStructuredType(other->GetValueType())) return SetAsOraObject(other->GetAsOraObject());
    TOraPlace place = other->Value();
    SetPlain(place.Attribute->TypeCode, [&](const TOraPlace& own) { own.CopyFrom(place); });
}

void TOraAnyData::WriteChildren() {
    if (auto* object = dynamic_cast<TOraObject*>(object_.Get())) {
        TRef<TSharedObject> keep = object_;
        SetAsOraObject(*object);
    } else if (auto* lob = dynamic_cast<TOraLob*>(object_.Get()); lob && lob->HasContents()) {
        TRef<TOraLob> keep(lob);
        lob->CreateTemporary();
        lob->WriteLob();
        Store(attribute_->TypeCode, nullptr, lob->GetOCILobLocator(), 0);
    }
}

void TOraAnyData::BeforeBind(const TSvcCtxRef& svcCtx) {
    if (!SvcCtx()) SetSvcCtx(svcCtx);
    CheckType();
    if (!GetIsNull()) WriteChildren();
    if (IsChild()) instance_ = GetInstance();
    bound_ = instance_;
}

}  // namespace lumaris
