#include "oracle/objects/Collection.h"

#include "base/Text.h"
#include "oracle/objects/Reference.h"

namespace lumaris {

void TOraArray::CheckKind(const TOraType& type) const {
    if (!type.IsCollection()) throw EError("Type of object must be Array");
}

void TOraNestTable::CheckKind(const TOraType& type) const {
    TOraArray::CheckKind(type);
    if (type.DataType != fdtTable) throw EError("Type of object must be Table");
}

void* TOraArray::Collection() const {
    const_cast<TOraArray*>(this)->CheckAlloc();
    void* collection = GetInstance();
    if (!collection) throw EError("Object is not allocated");
    // Elements whose contents were set by path count before they are sent.
    if (!Parts().IsEmpty()) {
        int32_t size = 0;
        Check(API().OCICollSize(Env(), Err(), collection, &size));
        if (const int32_t end = Parts().EndOfContents(size); end > size)
            ExtendCollection(*SvcCtx(), collection, *OraType(), end);
    }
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

int32_t TOraArray::End() const { return TOraArray::GetSize(); }

void TOraArray::SetSize(int32_t size) {
    const int32_t now = End();
    if (size > now) {
        if (AppendItem() + 1 < size) ExtendCollection(*SvcCtx(), Collection(), *OraType(), size);
        return;
    }
    Check(API().OCICollTrim(Env(), Err(), now - size, Collection()));
    Parts().FreeFrom(size);
}

void TOraArray::Clear() {
    Parts().Free();
    Check(API().OCICollTrim(Env(), Err(), End(), Collection()));
}

int32_t TOraArray::GetMaxSize() const { return API().OCICollMax(Env(), Collection()); }

uint16_t TOraArray::ItemType() {
    CheckType();
    return OraType()->Attribute(0).DataType;
}

uint16_t TOraArray::ItemSubType() {
    CheckType();
    return OraType()->Attribute(0).SubDataType;
}

int32_t TOraArray::AppendItem() {
    const uint16_t type = ItemType();
    if (type == fdtReference || type == fdtArray || type == fdtTable)
        throw EError(Format("Internal error in %s.\r\nInvalid %s: %s", "TOraArray.AppendItem", "ItemType",
                            std::to_string(type)));
    void* collection = Collection();
    const int32_t end = End();
    ExtendCollection(*SvcCtx(), collection, *OraType(), end + 1);
    return end;
}

void TOraNestTable::DeleteItem(int32_t index) {
    Check(API().OCITableDelete(Env(), Err(), index, Collection()));
    Parts().Free(index, IsDirect(*SvcCtx()));
}

// ---------------------------------------------------------------- elements

TOraPlace TOraArray::Item(int32_t index) const {
    Collection();
    return PartPlace(index, ToRead);
}

TOraPlace TOraArray::ItemToSet(int32_t index) {
    CheckType();
    return PartPlace(index, ToSet);
}

bool TOraArray::GetItemIsNull(int32_t index) const {
    TOraPlace place = Item(index);
    return place.Slot && place.IsNull && !Parts().HasContents(index);
}

void TOraArray::SetItemIsNull(int32_t index, bool isNull) {
    CheckType();
    PartPlace(index, isNull ? ToCreate : ToSet).SetNull(isNull);
    if (isNull) Parts().Clear(index);
}

template <class T>
T& TOraArray::ItemAs(int32_t index, const char* what) {
    const uint16_t type = ItemType();
    const bool hasValue = HasLocator(type) || IsStructuredType(type);
    if (hasValue && index < 0) throw EError(Format("Invalid index: %d", index));
    if (hasValue) OwnPlace(ToSet).Part(*OraType(), index, ToCreate);
    auto* part = hasValue ? dynamic_cast<T*>(&Parts().Get(index)) : nullptr;
    if (!part) throw EConvertError(Format("Cannot convert type to %s", what));
    return *part;
}
template TOraObject& TOraArray::ItemAs(int32_t, const char*);
template TOraArray& TOraArray::ItemAs(int32_t, const char*);
template TOraLob& TOraArray::ItemAs(int32_t, const char*);

TOraRef& TOraArray::GetItemAsRef(int32_t index) { return ItemAs<TOraRef>(index, "Reference"); }

void TOraArray::SetItem(int32_t index, TOraObject& source) { ItemAs<TOraObject>(index, "Object").Assign(source); }

void TOraArray::SetItemAsLob(int32_t index, TOraLob& source) {
    if (!HasLocator(ItemType())) throw EConvertError("Cannot convert type to Lob");
    PartPlace(index, ToSet).SetLocator(source.GetOCILobLocator());
    Parts().Free(index, false);
}

void TOraArray::ExchangeItem(int32_t index, TOraObject& value) {
    TRef<TOraObject> old(&GetItemAsObject(index));
    if (old.Get() == &value) return;
    const TRef<TOraObject> given = value.MakeCopy(), before = old->MakeCopy();
    Parts().Put(index, value);
    value.Assign(*given);
    old->Assign(*before);
}

void TOraArray::Replace(TOraObject& source) {
    auto* other = dynamic_cast<TOraArray*>(&source);
    if (!other) return TOraObject::Replace(source);
    CheckSource(source);
    if (other->GetIsNull()) return SetIsNull(true);
    if (other->SvcCtx() != SvcCtx()) other->LoadContents();
    Parts().Free();
    SetIsNull(false);
    const bool asWhole = SharesFormOf(source);
    if (asWhole) Check(API().OCICollAssign(Env(), Err(), other->Collection(), Collection()));
    else Clear();
    SetIsNull(false);
    // A client library doesn't copy the nested tables inside of elements.
    if (!asWhole || (!IsDirect(*SvcCtx()) && IsStructuredType(ItemType()) && ItemType() != fdtReference)) {
        for (int32_t i = 0; i < other->End(); ++i) CopyPart(*other, i);
    }
    CopyContents(source);
}

}  // namespace lumaris
