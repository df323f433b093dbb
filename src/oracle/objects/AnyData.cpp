/*
 * Holds one value of whatever type inside an Oracle ANYDATA instance. Reading is lazy: Value asks
 * the library for the type and address of the content once, keeps them in attribute_, value_ and
 * indicators_, and presents them as a TOraPlace, like an attribute of an object. Writing goes
 * through Store, which has the library convert a value into the instance; the setters then call
 * Forget and only afterwards put the new description in attribute_, since Forget clears it.
 * Objects, references and LOBs are handed out as part 0, and changes made there reach the instance
 * through SendContents.
 */
#include "oracle/objects/AnyData.h"

#include "base/Text.h"
#include "oracle/objects/Collection.h"
#include "oracle/objects/Reference.h"

namespace lumaris {

using namespace oci;

namespace {

// For these types the address that the library gives is that of the value itself. For the others
// it is a handle, and a place needs a slot that holds the handle.
bool StandsInPlace(uint16_t code) {
    return code == tcNumber || code == tcInteger || code == tcFloat || code == tcDecimal || code == tcDouble ||
           code == tcDate || code == tcBinaryFloat || code == tcBinaryDouble;
}

}  // namespace

void TOraAnyData::CheckKind(const TOraType& type) const {
    if (type.DataType != fdtAnyData) throw EError("Type of object must be ANYDATA");
}

// Clears what was learned from the instance but leaves the instance alone, so the next Value reads
// it again.
void TOraAnyData::Forget() const {
    Parts().Free();
    attribute_.reset();
    value_ = indicators_ = nullptr;
}

void TOraAnyData::DropInstance() {
    // Comes first, so that no part or address kept here outlives the instance.
    Forget();
    TOraObject::DropInstance();
}

// Contents that haven't been sent yet count as a value although no instance exists so far, as with
// a LOB that PrepareValue has made ready.
bool TOraAnyData::GetIsNull() const { return !HasInstance() && !HasContents(); }

// The argument isn't looked at: either way the object ends up NULL. A part is marked so in the
// place of its owner, a free-standing object gives up its instance.
void TOraAnyData::SetIsNull(bool) {
    Forget();
    if (IsPart()) OwnPlace(ToRead).SetNull(true);
    else FreeObject();
}

// ---------------------------------------------------------------- the contents

TOraAnyData::TAttributeRef TOraAnyData::Describe(uint16_t typeCode, int32_t size, TRef<TOraType> type) const {
    constexpr int32_t digits = 39;  // a NUMBER here has no precision of its own
    auto attribute = std::make_unique<TOraAttribute>();
    TOraType::SetAttributeType(SvcCtx(), *attribute, typeCode, false, size, digits, digits, std::move(type));
    return attribute;
}

void TOraAnyData::Read() const {
    auto lock = SvcCtx()->Lock();
    void *instance = GetInstance(), *type = nullptr, *indicator = nullptr;
    uint16_t code = 0;
    uint32_t size = 0;
    Check(API().OCIAnyDataGetType(SvcCtx()->Handle(), Err(), instance, &code, &type));
    // Without a type code there is nothing to read, and the fields stay as they are.
    if (!code) return;
    // A client library wants a place for floats, and tells of a plain value whether it is NULL.
    const bool isClient = !IsDirect(*SvcCtx());
    void* value = isClient && (code == tcBinaryFloat || code == tcBinaryDouble) ? buffer_ : nullptr;
    Check(API().OCIAnyDataAccess(SvcCtx()->Handle(), Err(), instance, code, type, &indicator, &value, &size));
    // A description with the same type code is kept, because a setter may have put a narrower
    // DataType in it. After SetAsInteger the code is that of a NUMBER but the type reported is
    // fdtInt32, and a new description would lose that.
    if (!attribute_ || attribute_->TypeCode != code)
        attribute_ = Describe(code, int32_t(size), type ? TOraType::Get(SvcCtx(), type) : nullptr);
    // For a value without a type descriptor the flag stands in the pointer variable itself, not
    // behind it; -1 means NULL.
    const bool isNull = isClient && !type && Load<int16_t>(&indicator) == -1;
    value_ = isNull ? nullptr : value;
    // A client library answers with the memory of an object, which is no instance of its own.
    indicators_ = isClient && code == tcObject ? indicator : nullptr;
}

// The place may point into this object and into the instance, so it is good only until the next
// Store or Forget.
TOraPlace TOraAnyData::Value() const {
    if (!value_ && HasInstance()) Read();
    TOraPlace place;
    place.SvcCtx = SvcCtx().get();
    // Nothing is known of a value, and the place goes back without an attribute; callers that may
    // meet this have to test for it.
    if (!attribute_) return place;
    place.Attribute = attribute_.get();
    place.IsNull = !value_;
    // The memory of an object and its null flags come apart here, so they are passed on as an
    // embedded object and not through a handle.
    if (indicators_) {
        place.Slot = static_cast<uint8_t*>(value_);
        place.Indicator = static_cast<int16_t*>(indicators_);
        place.IsEmbedded = true;
        return place;
    }
    // For a NUMBER the slot is the address of its bytes. For a string value_ is the handle, so the
    // slot is the address of value_, just as an attribute in an object holds its handle.
    place.Slot =
        StandsInPlace(attribute_->TypeCode) ? static_cast<uint8_t*>(value_) : reinterpret_cast<uint8_t*>(&value_);
    return place;
}

uint16_t TOraAnyData::GetValueType() const {
    const TOraPlace place = Value();
    return place.IsNull && !HasContents() ? uint16_t(fdtUnknown) : place.Attribute->DataType;
}

template <class T>
T& TOraAnyData::ValueAs(const char* what) {
    const TOraPlace place = Value();
    const uint16_t type = place.Attribute ? place.Attribute->DataType : uint16_t(fdtUnknown);
    // A LOB may be asked for while it is NULL, so that it can be filled. An object, array or
    // reference must have a value.
    const bool hasValue = HasLocator(type) || (IsStructuredType(type) && !place.IsNull);
    // The content is the only part and has index 0. The cast fails when it is of another class,
    // say an array asked for as a reference, and that ends in the same error as a missing value.
    T* value = hasValue ? dynamic_cast<T*>(&Parts().Get(0)) : nullptr;
    if (!value) throw EConvertError(Format("Cannot convert type to %s", what));
    return *value;
}
template TOraObject& TOraAnyData::ValueAs(const char*);
template TOraLob& TOraAnyData::ValueAs(const char*);

TOraArray& TOraAnyData::GetAsOraArray() { return ValueAs<TOraArray>("Array"); }
TOraRef& TOraAnyData::GetAsOraRef() { return ValueAs<TOraRef>("Reference"); }

// ---------------------------------------------------------------- writing

void TOraAnyData::Store(const TOraPlace& value) {
    if (value.IsEmbedded) return Store(*value.Attribute, value.Slot, value.Indicator);
    void* indicators = nullptr;
    const uint16_t type = value.Attribute->DataType;
    // A client library keeps the null flags of objects and collections apart from their data, and
    // OCIAnyDataConvert needs both. A reference has no such structure.
    if (!IsDirect(*SvcCtx()) && IsStructuredType(type) && type != fdtReference)
        Check(API().OCIObjectGetInd(Env(), Err(), value.Handle(), &indicators));
    Store(*value.Attribute, value.RawValue(), indicators);
}

// `indicators` are the null flags of a structured value.
void TOraAnyData::Store(const TOraAttribute& attribute, const void* value, const void* indicators) {
    CheckType();
    auto lock = SvcCtx()->Lock();
    const TOraPlace place = IsPart() ? OwnPlace(ToSet) : TOraPlace();
    // A part has its instance in the slot of its owner, any other object in instance_. The
    // conversion gets the present one and may fill it or answer with a new one.
    void* const before = IsPart() ? place.Handle() : instance_.Get();
    void* instance = before;
    const auto* type = static_cast<TOraType*>(attribute.ObjectType.Get());
    const int16_t notNull = 0;
    // A value that comes without null flags is passed as not NULL.
    Check(API().OCIAnyDataConvert(SvcCtx()->Handle(), Err(), attribute.TypeCode, type ? type->Descriptor : nullptr,
                                  DurationSession, indicators ? indicators : &notNull, value, attribute.DataSize,
                                  &instance));
    // Addresses from an earlier read no longer hold after the conversion. attribute_ is left to
    // the caller.
    value_ = indicators_ = nullptr;
    if (instance == before) return;
    // The qualified name is needed because the member functions called Store hide the free one.
    if (IsPart()) lumaris::Store<void*>(place.Slot, instance);
    else instance_.Own(SvcCtx(), instance);
}

// `write` fills a place as it would one of an object.
template <class F>
void TOraAnyData::SetPlain(uint16_t typeCode, uint16_t dataType, F&& write) {
    CheckType();
    TAttributeRef attribute = Describe(typeCode);
    // Taken before DataType is replaced below, since the kind of descriptor follows from the type
    // that is stored and not from the one reported.
    const uint32_t descriptor = DescriptorTypeOf(attribute->DataType);
    // Room for a value that stands in place or for a handle; the zeros mean that no handle has
    // been made yet.
    uint8_t slot[24] = {};
    TOraPlace place;
    place.SvcCtx = SvcCtx().get();
    place.Attribute = attribute.get();
    place.Slot = slot;
    place.IsNull = false;
    auto free = [&](TOraPlace* p) {
        // A value in place owns nothing. A descriptor, such as that of a timestamp, is freed as
        // one; other handles, such as strings, are instances and are dropped.
        void* handle = StandsInPlace(typeCode) ? nullptr : p->Handle();
        if (handle && descriptor) API().OCIDescriptorFree(handle, descriptor);
        else if (handle) TInstance(SvcCtx(), handle).Drop();
    };
    // Frees the handle at the end of the scope, also when `write` or Store throws. By then Store
    // has converted the value into the instance.
    const std::unique_ptr<TOraPlace, decltype(free)> owner(&place, free);
    write(place);
    Store(*attribute, place.RawValue());
    Forget();
    // The type reported may be narrower than the one stored: an int32_t is kept as a NUMBER but
    // shows as fdtInt32.
    attribute->DataType = dataType;
    attribute_ = std::move(attribute);
}

void TOraAnyData::SetAsFloat(double value) {
    SetPlain(tcNumber, fdtFloat, [&](const TOraPlace& place) { place.SetFloat(value); });
}
void TOraAnyData::SetAsInteger(int32_t value) {
    SetPlain(tcNumber, fdtInt32, [&](const TOraPlace& place) { place.SetInteger(value); });
}
void TOraAnyData::SetAsLargeInt(int64_t value) {
    SetPlain(tcNumber, fdtInt64, [&](const TOraPlace& place) { place.SetInteger(value); });
}
void TOraAnyData::SetAsString(std::string_view value) {
    // The stored type is the same in both cases; only the type reported to the caller follows the
    // environment.
    const uint16_t type = SvcCtx() && SvcCtx()->Environment->Unicode ? fdtWideString : fdtString;
    SetPlain(tcVarchar, type, [&](const TOraPlace& place) { place.SetText(value); });
}
void TOraAnyData::SetAsDateTime(TDateTime value) {
    SetPlain(tcDate, fdtDateTime, [&](const TOraPlace& place) { place.SetDateTime(value); });
}
void TOraAnyData::SetAsTimeStamp(const TOCIDateTime& value) {
    // Any other kind of descriptor is written as a timestamp without a zone.
    const bool hasZone = value.DescriptorType() == dtTimeStampTZ;
    SetPlain(hasZone ? TypeTimeStampTZ : TypeTimeStamp, hasZone ? fdtTimeStampTZ : fdtTimeStamp,
             [&](const TOraPlace& place) { place.SetTimeStamp(value); });
}
void TOraAnyData::SetAsInterval(const TOCIInterval& value) {
    const bool isMonths = value.DescriptorType() == itYearToMonth;
    SetPlain(isMonths ? TypeIntervalYM : TypeIntervalDS, isMonths ? fdtIntervalYM : fdtIntervalDS,
             [&](const TOraPlace& place) { place.SetInterval(value); });
}

void TOraAnyData::SetAsOraObject(TOraObject& value) {
    CheckType();
    if (!value.SvcCtx()) value.SetSvcCtx(SvcCtx());
    value.AllocObject();
    if (value.GetIsNull()) return SetIsNull(true);
    const bool isRef = dynamic_cast<TOraRef*>(&value);
    // A part has no instance of its own to pass on, and one from another connection can't be used
    // here. The copy is free-standing and belongs to this connection, so the second call doesn't
    // come this way again.
    if (value.IsPart() || value.SvcCtx() != SvcCtx()) {
        TRef<TOraType> type = TOraType::Reattach(SvcCtx(), TRef<TOraType>(value.OraType()));
        auto copy = NewOraObject(isRef ? uint16_t(fdtReference) : type->DataType, SvcCtx(), type);
        copy->Assign(value);
        return SetAsOraObject(*copy);
    }
    // A reference carries the type of the object it points to, so its own code can't be taken from
    // there.
    const uint16_t code = isRef ? uint16_t(tcReference) : value.OraType()->TypeCode;
    TAttributeRef attribute = Describe(code, 0, TRef<TOraType>(value.OraType()));
    void* instance = value.GetInstance();
    // The place refers to the local `instance` and mustn't be used after this call.
    TOraPlace place = TOraPlace::OfInstance(*SvcCtx(), &instance, nullptr);
    place.Attribute = attribute.get();
    place.IsNull = false;
    Store(place);
    Forget();
    attribute_ = std::move(attribute);
    // What wasn't sent yet is sent with this value, whether the other one lives or not.
    if (value.HasContents()) static_cast<TOraObject&>(Parts().Get(0)).CopyContents(value);
}

// Gets a NULL value ready to be filled. A LOB receives only a description, and its instance comes
// with SendContents; a structured type with a name gets an empty value at once. Other types are
// simply left NULL.
void TOraAnyData::PrepareValue(uint16_t dataType, std::string_view typeName) {
    CheckType();
    SetIsNull(true);
    if (IsLobType(dataType)) {
        const uint16_t text = dataType == fdtNClob ? uint16_t(tcNationalClob) : uint16_t(TypeClob);
        attribute_ = Describe(dataType == fdtOraBlob ? uint16_t(TypeBlob) : text);
    } else if (IsStructuredType(dataType) && !typeName.empty()) {
        auto value = NewOraObject(dataType, SvcCtx(), TOraType::Get(SvcCtx(), typeName));
        // Without this SetAsOraObject would find a NULL object and clear the ANYDATA again.
        value->SetIsNull(false);
        SetAsOraObject(*value);
    }
}

void TOraAnyData::SetAsVariant(const TVariant& value) {
    if (!value.HasValue()) return SetIsNull(true);
    // Objects are sorted out first; one that is no TOraObject is refused. Integers of all sizes
    // are then stored as 64-bit values, and Single and Currency go through a double.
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

void TOraAnyData::LoadContents() {
    if (GetIsNull()) return;
    const uint16_t type = Value().Attribute->DataType;
    if (HasLocator(type)) static_cast<TOraLob&>(Parts().Get(0)).CheckValue();
    else if (IsStructuredType(type)) static_cast<TOraObject&>(Parts().Get(0)).LoadContents();
}

void TOraAnyData::CopyContents(const TOraObject& source) {
    // Replace calls back into this function only when both sides share a connection, so the two
    // can't call each other without end.
    if (source.SvcCtx() != SvcCtx()) Replace(const_cast<TOraObject&>(source));
    else TOraObject::CopyContents(source);
}

void TOraAnyData::Replace(TOraObject& source) {
    auto* other = dynamic_cast<TOraAnyData*>(&source);
    if (!other) throw EError("Type of object must be ANYDATA");
    CheckType();
    const TOraPlace value = other->Value();
    if (value.IsNull && !other->HasContents()) return SetIsNull(true);
    const uint16_t type = value.Attribute->DataType;
    // Handles and locators belong to their connection, so each kind is rebuilt here: objects
    // through a copy, LOBs by their data, plain values by filling a new place.
    if (other->SvcCtx() != SvcCtx()) {
        if (IsStructuredType(type)) return SetAsOraObject(other->ValueAs<TOraObject>("Object"));
        if (IsLobType(type)) {
            TOraLob& lob = other->GetAsOraLob();
            lob.CheckValue();
            // PrepareValue needs to know a national LOB from the others, which for text is read
            // from SubDataType.
            PrepareValue(type == fdtOraBlob ? type : value.Attribute->SubDataType);
            return GetAsOraLob().Assign(lob);
        }
        return SetPlain(value.Attribute->TypeCode, type, [&](const TOraPlace& place) { place.CopyFrom(value); });
    }
    // Copied before anything is changed. It keeps the reported DataType, which reading the
    // instance again wouldn't give back.
    auto attribute = std::make_unique<TOraAttribute>(*value.Attribute);
    if (value.IsNull) SetIsNull(true);
    else Store(value);
    Forget();
    attribute_ = std::move(attribute);
    CopyContents(*other);
}

// A value that somebody has asked for may have been changed where it stands.
void TOraAnyData::SendContents() {
    // Find doesn't create the part. If nobody has asked for the value, the instance is already up
    // to date.
    TSharedObject* part = Parts().Find(0);
    if (!part || GetIsNull()) return;
    auto* lob = dynamic_cast<TPartLob*>(part);
    if (!lob) {
        // Nested changes go into the value first; only then is the whole converted into the
        // ANYDATA again.
        Parts().Send();
        return Store(Value());
    }
    if (!lob->IsSetHere()) return;
    if (lob->IsNull()) return SetIsNull(true);
    // The data must be in a temporary LOB before its locator is stored, because the ANYDATA takes
    // the locator and not the data.
    lob->CreateTemporary();
    lob->WriteLob();
    Store(*attribute_, lob->GetOCILobLocator());
}

}  // namespace lumaris
