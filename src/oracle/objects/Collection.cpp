#include "oracle/objects/Collection.h"

#include "base/Text.h"
#include "oracle/objects/Reference.h"

namespace lumaris {

void TOraArray::CheckType() {
    TOraObject::CheckType();
    if (!OraType()->IsCollection()) throw EError("Type of object must be Array");
}

void TOraNestTable::CheckType() {
    TOraArray::CheckType();
    if (OraType()->DataType != fdtTable) throw EError("Type of object must be Table");
}

void* TOraArray::Collection() const {
    const_cast<TOraArray*>(this)->CheckAlloc();
    void* collection = GetInstance();
    if (!collection) throw EError("Object is not allocated");
    return collection;
}

// ---------------------------------------------------------------- size

int32_t TOraArray::GetSize() const {
    int32_t size = 0;
    Check(API().OCICollSize(Env(), Err(), Collection(), &size));
    return size;
}

int32_t TOraNestTable::GetSize() const {
    int32_t size = 0;
    Check(API().OCITableSize(Env(), Err(), Collection(), &size));
    return size;
}

void TOraArray::SetSize(int32_t size) {
    const int32_t now = GetSize();
    if (size > now) {
        if (AppendItem() + 1 < size) Extend(Collection(), *OraType(), size);
        return;
    }
    if (size < now) FreeChildren();
    Check(API().OCICollTrim(Env(), Err(), now - size, Collection()));
}

void TOraArray::Clear() {
    FreeChildren();
    Check(API().OCICollTrim(Env(), Err(), GetSize(), Collection()));
}

int32_t TOraArray::GetMaxSize() const { return API().OCICollMax(Env(), Collection()); }

uint16_t TOraArray::ItemType() const {
    const_cast<TOraArray*>(this)->CheckType();
    return OraType()->Attribute(0).DataType;
}

uint16_t TOraArray::ItemSubType() const {
    const_cast<TOraArray*>(this)->CheckType();
    return OraType()->Attribute(0).SubDataType;
}

int32_t TOraArray::AppendItem() {
    const uint16_t type = ItemType();
    if (type == fdtReference || type == fdtArray || type == fdtTable)
        throw EError(Format("Internal error in %s.\r\nInvalid %s: %s", "TOraArray.AppendItem", "ItemType",
                            std::to_string(type)));
    void* collection = Collection();
    int32_t size = GetSize();
    Extend(collection, *OraType(), size + 1);
    return size;
}

void TOraNestTable::DeleteItem(int32_t index) {
    FreeChildren();
    Check(API().OCITableDelete(Env(), Err(), index, Collection()));
}

// ---------------------------------------------------------------- elements

TOraPlace TOraArray::Item(int32_t index) const {
    Collection();
    return StepFrom(OwnPlace(ToRead), *OraType(), StepTo(index), ToRead);
}

TOraPlace TOraArray::ItemToSet(int32_t index) {
    CheckType();
    return StepFrom(OwnPlace(ToSet), *OraType(), StepTo(index), ToSet);
}

bool TOraArray::GetItemIsNull(int32_t index) const {
    TOraPlace place = Item(index);
    return place.Slot && place.IsNull;
}

void TOraArray::SetItemIsNull(int32_t index, bool isNull) {
    TOraPlace place = StepFrom(OwnPlace(isNull ? ToCreate : ToSet), *OraType(), StepTo(index), ToCreate);
    SetNullAt(place, isNull);
}

template <class T>
T& TOraArray::ItemAs(int32_t index, const char* what) {
    const uint16_t type = ItemType();
    const bool isPlain = !HasLocator(type) && !IsStructuredType(type);
    auto* child = isPlain ? nullptr : dynamic_cast<T*>(&Child(StepTo(index)));
    if (!child) throw EConvertError(Format("Cannot convert type to %s", what));
    StepFrom(OwnPlace(ToSet), *OraType(), StepTo(index), ToCreate);
    return *child;
}
template TOraObject& TOraArray::ItemAs(int32_t, const char*);
template TOraArray& TOraArray::ItemAs(int32_t, const char*);
template TOraLob& TOraArray::ItemAs(int32_t, const char*);

TOraRef& TOraArray::GetItemAsRef(int32_t index) { return ItemAs<TOraRef>(index, "Reference"); }

void TOraArray::SetItem(int32_t index, TOraObject& source) { ItemAs<TOraObject>(index, "Object").Assign(source); }

void TOraArray::Assign(TOraObject& source) {
    auto* other = dynamic_cast<TOraArray*>(&source);
    if (!other) return TOraObject::Assign(source);
    if (other == this) return;
    const bool isNull = other->GetIsNull();
    if (!isNull) {
        FreeChildren();
        Check(API().OCICollAssign(Env(), Err(), other->Collection(), Collection()));
    }
    SetIsNull(isNull);
}

}  // namespace lumaris
