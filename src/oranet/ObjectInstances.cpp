/*
 * Creates the instances of structured types, copies them and keeps the slots in which their values
 * stand. An object holds its attributes in one flat buffer with a list of indicators, a collection
 * holds a growing list of elements, and both leave it to TNetSlots to make, copy and free what a
 * slot points to. Assign unpacks both sides before the kind's own AssignValue copies the content,
 * so that no waiting image can replace it later. A REF keeps just its bytes until Pin fetches the
 * object with a query, and holds that object until the REF changes.
 */
#include "oranet/ObjectInstances.h"

#include <algorithm>

#include "base/Text.h"
#include "oranet/Descriptors.h"
#include "oranet/NetErrors.h"
#include "oranet/NetString.h"
#include "oranet/Statement.h"

namespace lumaris {

using namespace oci;

// Gives null for a collection whose element type isn't known and for type codes that aren't
// structured; TNetSlots::Create then leaves the slot empty.
std::unique_ptr<TNetObjectInstance> TNetObjectType::CreateInstance(uint16_t duration) {
    switch (TypeCode) {
        case CodeObject: return std::make_unique<TNetADTInstance>(*this, duration);
        case CodeOpaque:
            if (IsAnyData()) return std::make_unique<TNetAnyDataInstance>(*this, duration);
            return std::make_unique<TNetOpaqueInstance>(*this, duration);
        case CodeCollection:
            if (Element) return std::make_unique<TNetCollectionInstance>(*this, duration);
            [[fallthrough]];
        default: return nullptr;
    }
}

// The kinds must match exactly, since each AssignValue casts the source without a check. The
// target is unpacked too: an image still waiting in it would otherwise overwrite the assigned
// values when unpacked later.
void TNetObjectInstance::Assign(TNetObjectInstance& source) {
    if (this == &source) return;
    if (typeid(*this) != typeid(source)) throw EAssertionFailed("Objects of different kinds");
    source.Unpack();
    Unpack();
    AssignValue(source);
    SetIndicator(source.IsNull() ? -1 : 0);
}

// Compares with declared_ and not with Type, so a target that now holds a value of a subtype can
// still take any value that fits its declaration.
void TNetObjectInstance::CheckType(const TNetObjectInstance& source) const {
    if (!source.Type->BeginsLike(*declared_))
        throw EError(Format("Type %s.%s has changed since the value was made", declared_->Schema, declared_->Name));
}

// ---------------------------------------------------------------- slots

void TNetSlots::Create(TNetHandle* parent, const TNetTypeAttribute& attribute, uint8_t* slot, int16_t* indicator) {
    constexpr uint16_t duration = 10;
    TNetHandle* object = nullptr;
    switch (attribute.Slot) {
        // Without a type there is nothing to create, and the slot is left as it is.
        case TSlotKind::Instance: {
            if (!attribute.ObjectType) return;
            std::unique_ptr<TNetObjectInstance> instance;
            if (attribute.TypeCode == CodeRef)
                instance = std::make_unique<TNetRefInstance>(*attribute.ObjectType, duration);
            else instance = attribute.ObjectType->CreateInstance(duration);
            // Tells the nested instance where the indicator of its attribute stands in the object
            // around it. Elements of a collection pass null here.
            if (instance) instance->OwnerIndicator = indicator;
            // From here on the slot owns the instance, and Free deletes it.
            object = instance.release();
            break;
        }
        case TSlotKind::Lob: object = new TNetLobLocator(parent, attribute.LobType()); break;
        case TSlotKind::DateTime: object = new TNetDateTimeDescriptor(parent, attribute.DescriptorType()); break;
        case TSlotKind::Interval: object = new TNetIntervalDescriptor(parent, attribute.DescriptorType()); break;
        // Numbers, dates and floats lie in the slot itself, and strings are made when the first
        // value arrives.
        default: return;
    }
    if (object) Store<void*>(slot, object->GetHandle());
}

namespace {
// The kinds whose slot is a pointer to an object that it owns. Free and Copy rely on this list: a
// kind left out would leak, and copying its bytes would give one object two owners.
bool HasHandle(TSlotKind kind) {
    return kind == TSlotKind::String || kind == TSlotKind::Lob || kind == TSlotKind::DateTime ||
           kind == TSlotKind::Interval || kind == TSlotKind::Instance;
}

// Raises when either slot has no object, which also covers a target that Create couldn't fill. The
// same object on both sides is left alone.
template <class T, class F>
void CopyObject(const uint8_t* source, uint8_t* target, F assign) {
    T *from = TNetSlots::Object<T>(source), *to = TNetSlots::Object<T>(target);
    if (!from || !to) throw EAssertionFailed("Invalid value of an attribute");
    if (from != to) assign(*from, *to);
}
}  // namespace

// The slot is set to null afterwards, so freeing it again does nothing.
void TNetSlots::Free(const TNetTypeAttribute& attribute, uint8_t* slot) noexcept {
    if (!HasHandle(attribute.Slot)) return;
    delete Object<TNetHandle>(slot);
    Store<void*>(slot, nullptr);
}

void TNetSlots::Copy(TNetHandle* parent, const TNetTypeAttribute& attribute, const uint8_t* source, uint8_t* target) {
    if (!HasHandle(attribute.Slot)) {
        // memmove, because source and target may be the same slot.
        std::memmove(target, source, attribute.ValueSize());
        return;
    }
    TNetHandle* from = Object<TNetHandle>(source);
    // A source without an object leaves the target without one too.
    if (!from) return Free(attribute, target);
    // Create makes no strings, so a missing one is made here, in the environment of the source.
    if (!Object<TNetHandle>(target)) {
        if (attribute.Slot == TSlotKind::String)
            Store<void*>(target, (new TNetString(from->Environment()))->GetHandle());
        else Create(parent, attribute, target, nullptr);
    }
    switch (attribute.Slot) {
        case TSlotKind::String: return CopyObject<TNetString>(source, target, [](auto& a, auto& b) { b.Assign(a); });
        case TSlotKind::Lob:
            return CopyObject<TNetLobLocator>(source, target, [](auto& a, auto& b) { b.AssignLocator(a); });
        case TSlotKind::DateTime:
            return CopyObject<TNetDateTimeDescriptor>(source, target,
                                                      [](auto& a, auto& b) { b.Value.Assign(a.Value); });
        case TSlotKind::Interval:
            return CopyObject<TNetIntervalDescriptor>(source, target,
                                                      [](auto& a, auto& b) { b.Value.SetBytes(a.Value.Bytes()); });
        // Nested instances are copied in depth through Assign, so the two sides share nothing.
        default: return CopyObject<TNetObjectInstance>(source, target, [](auto& a, auto& b) { b.Assign(a); });
    }
}

// ---------------------------------------------------------------- objects

void TNetADTInstance::Init() {
    // Entry 0 is the indicator of the object itself and outlives the reset; attribute i stands at
    // i + 1, so three attributes need four entries. The list must have its final size before
    // Create, which hands out pointers into it.
    const int16_t own = Indicators[0];
    Indicators.assign(Type->Attributes.size() + 1, -1);
    Indicators[0] = own;
    // Zeroed slots hold null pointers, so those that Create leaves alone can be freed and tested
    // like the others.
    Values.assign(Type->DataSize, 0);
    for (size_t i = 0; i < Type->Attributes.size(); ++i)
        TNetSlots::Create(Parent, *Type->Attributes[i], Slot(i), Indicator(i));
}

void TNetADTInstance::ChangeType(TNetObjectType& type) {
    // The old slots must be freed while Type still describes them.
    ClearValues();
    Type = &type;
    Init();
}

void TNetADTInstance::ClearValues() {
    // An empty buffer means that there are no slots to free, as before the first Init or after an
    // earlier call.
    if (Values.empty()) return;
    for (size_t i = 0; i < Type->Attributes.size(); ++i) TNetSlots::Free(*Type->Attributes[i], Slot(i));
    Values.clear();
}

void TNetADTInstance::AssignValue(TNetObjectInstance& other) {
    CheckType(other);
    auto& source = static_cast<TNetADTInstance&>(other);
    // The target takes over the actual type of the source, as its own cache knows it, so that a
    // subtype's value keeps its additional attributes. After that both sides have matching
    // attributes at each index.
    TNetObjectType& type = Type->Cache.GetOwn(*source.Type);
    if (Type != &type) ChangeType(type);
    for (size_t i = 0; i < Type->Attributes.size(); ++i) {
        TNetSlots::Copy(Parent, *Type->Attributes[i], source.Slot(i), Slot(i));
        *Indicator(i) = *source.Indicator(i);
    }
}

// ---------------------------------------------------------------- collections

size_t TNetCollectionInstance::Limit() const { return Type->IsVArray() ? Element().ElementLimit : SIZE_MAX; }

// A nested instance answers with its own first indicator. It is unpacked beforehand because Init
// refills that list and may move it. For other elements the pointer leads into elements_ and is
// stale once the collection grows.
int16_t* TNetCollectionInstance::Indicator(size_t index) {
    if (Element().Slot == TSlotKind::Instance)
        if (auto* instance = TNetSlots::Object<TNetObjectInstance>(Slot(index))) {
            instance->Unpack();
            return instance->Indicators.data();
        }
    return &elements_[index].Indicator;
}

void TNetCollectionInstance::Reserve(size_t count) { elements_.reserve(std::min(count, Limit())); }

bool TNetCollectionInstance::AppendElement() {
    if (elements_.size() >= Limit()) return false;
    // Room for 8 at first, then twice as much each time, held to the limit by Reserve: a VARRAY of
    // 10 gets 8 and then 10.
    if (elements_.size() == elements_.capacity()) Reserve(std::max<size_t>(8, 2 * elements_.size()));
    elements_.emplace_back();
    // No owner indicator is passed, because the elements move when the list grows and the pointer
    // would dangle.
    TNetSlots::Create(Parent, Element(), elements_.back().Value, nullptr);
    return true;
}

// Takes elements from the end; a count larger than the collection just empties it.
void TNetCollectionInstance::TrimElements(size_t count) {
    for (; count > 0 && !elements_.empty(); --count) {
        TNetSlots::Free(Element(), elements_.back().Value);
        elements_.pop_back();
    }
}

// The elements behind the deleted one move down by one index. An index past the end is ignored.
void TNetCollectionInstance::DeleteElement(size_t index) {
    if (Type->IsVArray()) throw EAssertionFailed("Elements of a VARRAY can't be deleted");
    if (index >= elements_.size()) return;
    TNetSlots::Free(Element(), elements_[index].Value);
    elements_.erase(elements_.begin() + ptrdiff_t(index));
}

void TNetCollectionInstance::AssignValue(TNetObjectInstance& other) {
    CheckType(other);
    auto& source = static_cast<TNetCollectionInstance&>(other);
    ClearValues();
    Reserve(source.GetCount());
    for (size_t i = 0; i < source.GetCount() && AppendElement(); ++i) {
        TNetSlots::Copy(Parent, Element(), source.Slot(i), Slot(i));
        // The field is copied directly and not through Indicator: a nested instance got its own
        // indicator from Assign when the slot was copied.
        elements_[i].Indicator = source.elements_[i].Indicator;
    }
}

// ---------------------------------------------------------------- REFs and opaque values

void TNetRefInstance::SetRef(TByteView ref) {
    // Unpacking first keeps a waiting image from replacing the new bytes later. The object fetched
    // for the old REF is dropped with them.
    Unpack();
    Image.assign(ref.begin(), ref.end());
    target_.reset();
    SetIndicator(ref.empty() ? -1 : 0);
}

void TNetRefInstance::AssignValue(TNetObjectInstance& source) { SetRef(static_cast<TNetRefInstance&>(source).Image); }

// Returns the object that the REF points to, which stays owned by this instance. It is fetched
// once; later calls get the same object until SetRef drops it.
TNetObjectInstance* TNetRefInstance::Pin(TNetSvcCtx& svc, TNetErrorHandle* error) {
    if (target_) return target_.get();
    auto check = [&](int32_t status) {
        if (status == Error) throw EDBError(error ? error->ErrorCode : 0, error ? error->ErrorText : "");
        if (status == NoData) RaiseNoDataFound();
    };
    TNetStmt statement(svc.Env());
    statement.SvcCtx = &svc;
    check(statement.Prepare(error, "SELECT DEREF(:1) FROM SYS.DUAL"));
    // The bind takes the address of this variable, so it must live until the statement has been
    // executed.
    void* self = GetHandle();
    TNetParam* param = nullptr;
    check(statement.BindByPos(
        error, 1, {.DataType = TypeRef, .Value = reinterpret_cast<uint8_t*>(&self), .ValueSize = sizeof self}, &param));
    param->SetObjectType(Type);
    // Asks for no rows yet: the place for the object is defined between this and the Fetch.
    check(statement.Execute(error, 0));
    void* object = nullptr;
    check(statement.DefineByPos(
        error, 1, {.DataType = TypeObject, .Value = reinterpret_cast<uint8_t*>(&object), .ValueSize = sizeof object},
        &param));
    param->SetObjectType(Type);
    int32_t status = statement.Fetch(error, 1);
    // Owned before the status is looked at, so an object that arrived can't leak when something
    // raises.
    std::unique_ptr<TNetObjectInstance> target(NetHandle<TNetObjectInstance>(object));
    // An object that arrived counts as success whatever the status. Without one an error is raised
    // as such, and a row with NULL in it ends as "no data found" just like no row.
    check(target ? Success : status);
    if (!target) RaiseNoDataFound();
    target_ = std::move(target);
    return target_.get();
}

void TNetOpaqueInstance::AssignValue(TNetObjectInstance& source) {
    Image = static_cast<TNetOpaqueInstance&>(source).Image;
}

}  // namespace lumaris
