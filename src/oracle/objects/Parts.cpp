/*
 * Keeps the sub-values of one structured value in a vector sorted by index, each made on first
 * request and handed out again later. What is set in a part waits there until Send writes it into
 * the instance, and ReadBack takes over what a run has left in the instance. Objects among the
 * parts hold the address of their owner and their own index, so code that removes or moves an
 * entry has to keep both right. Load, Copy, Send and ReadBack pass nested objects on to the
 * methods of TOraObject.
 */
#include "oracle/objects/Parts.h"

#include <algorithm>

#include "oracle/objects/Object.h"

namespace lumaris {

namespace {

// The value behind the locator that stands in a place.
void ReadLocator(const TOraPlace& place, TOraLob& lob) {
    // A NULL or a missing handle leaves the LOB as it was made, with no locator.
    if (place.IsNull || !place.Handle()) return;
    place.SvcCtx->Check(place.SvcCtx->API.OCILobAssign(place.SvcCtx->EnvHandle(), place.SvcCtx->ErrorHandle(),
                                                       place.Handle(), lob.GetOCILobLocatorPtr()));
    // Only the locator was copied, the contents are still to be fetched.
    lob.NeedRead();
}

}  // namespace

TOraParts::TOraParts(const TOraObject& owner) : owner_(owner) {}
TOraParts::~TOraParts() { Free(); }

// New and Put fill just one of the three references, so the order of the tests doesn't matter.
TSharedObject* TOraParts::TPart::Value() const {
    if (Object) return Object.Get();
    if (Lob) return Lob.Get();
    return File.Get();
}

// Makes a part from what stands in the instance now, without entering it in entries_. Get enters
// the result, while ReadBack uses it for a moment to look at the instance again.
TOraParts::TPart TOraParts::New(int32_t index) const {
    const TOraPlace place = owner_.PartPlace(index, ToRead);
    const TOraAttribute& attribute = *place.Attribute;
    const uint16_t type = attribute.DataType;
    const TSvcCtxRef& svcCtx = owner_.SvcCtx();
    TPart part;
    if (IsFileType(type)) {
        part.File = MakeRef<TOraFile>(svcCtx);
        ReadLocator(place, *part.File);
    } else if (IsLobType(type)) {
        const TLobType kind = type == fdtOraBlob ? ltBlob : attribute.SubDataType == fdtNClob ? ltNClob : ltClob;
        part.Lob = MakeRef<TPartLob>(svcCtx, kind, type == fdtWideOraClob || svcCtx->Environment->Unicode);
        ReadLocator(place, *part.Lob);
    } else if (IsStructuredType(type)) {
        part.Object = NewOraObject(type, svcCtx, TRef<TOraType>(static_cast<TOraType*>(attribute.ObjectType.Get())));
        // The object keeps the address of its owner, which Release must take back when the entry
        // goes.
        part.Object->owner_ = &owner_;
        part.Object->index_ = index;
        part.Object->TrimFixedChar = owner_.TrimFixedChar;
    } else {
        throw EConvertError("Cannot convert type to Object");
    }
    return part;
}

// A binary search, which relies on the order of entries_. The result is also where an entry for
// the index has to be inserted: with entries 0, 2 and 5, index 3 gives the position of 5.
TOraParts::TEntries::iterator TOraParts::Position(int32_t index) const {
    return std::ranges::lower_bound(entries_, index, {}, &TEntry::Index);
}

const TOraParts::TPart* TOraParts::FindPart(int32_t index) const {
    const auto found = Position(index);
    return found == entries_.end() || found->Index != index ? nullptr : &found->Part;
}

TSharedObject& TOraParts::Get(int32_t index) {
    if (TSharedObject* part = Find(index)) return *part;
    TPart part = New(index);
    // New has run before anything is inserted, so an exception from it leaves entries_ as it was.
    // The reference stays good when the vector grows, because it is to the shared object and not
    // to the entry.
    return *entries_.insert(Position(index), {index, std::move(part)})->Part.Value();
}

void TOraParts::Put(int32_t index, TOraObject& object) {
    // The old entry goes first, so that no index stands twice. The gap stays open because the new
    // object takes the same index.
    Free(index, false);
    object.FreeObject();
    entries_.insert(Position(index), {index, {.Object = TRef<TOraObject>(&object), .Lob = {}, .File = {}}});
    object.owner_ = &owner_;
    object.index_ = index;
}

TSharedObject* TOraParts::Find(int32_t index) const {
    const TPart* part = FindPart(index);
    return part ? part->Value() : nullptr;
}

// ---------------------------------------------------------------- the end of a part

// Whoever still holds the value of a part has an empty one from then on.
void TOraParts::Release(TEntry& entry) noexcept {
    // LOBs and files have no link to the owner that would have to be cut.
    if (!entry.Part.Object) return;
    // Goes down first, so that objects at deeper levels lose their links as well.
    entry.Part.Object->parts_.Free();
    entry.Part.Object->owner_ = nullptr;
}

// No index is below INT32_MIN, so this takes all entries.
void TOraParts::Free() noexcept { FreeFrom(INT32_MIN); }

void TOraParts::FreeFrom(int32_t index) noexcept {
    while (!entries_.empty() && entries_.back().Index >= index) {
        // The entry leaves the vector before its value is released, so that entries_ is in order
        // whatever the release sets off.
        TEntry gone = std::move(entries_.back());
        entries_.pop_back();
        Release(gone);
    }
}

// Entries behind the index move up even when the index itself has none. With entries 1 and 4,
// closing the gap at 2 leaves 1 and 3.
void TOraParts::Free(int32_t index, bool closeGap) noexcept {
    auto next = Position(index);
    if (next != entries_.end() && next->Index == index) {
        TEntry gone = std::move(*next);
        next = entries_.erase(next);
        Release(gone);
    }
    if (!closeGap) return;
    for (; next != entries_.end(); ++next) {
        --next->Index;
        // The object has its own copy of the index, which must follow the entry.
        if (next->Part.Object) next->Part.Object->index_ = next->Index;
    }
}

// ---------------------------------------------------------------- contents

// Files have no contents here: their names are what is set.
bool TOraParts::IsSetHere(int32_t index, TOraFile& file) const {
    // A second file takes the locator that is in the instance now, so the names are compared with
    // the current state and not with remembered ones.
    auto stored = MakeRef<TOraFile>(owner_.SvcCtx());
    ReadLocator(owner_.PartPlace(index, ToRead), *stored);
    return file.GetFileName() != stored->GetFileName() || file.GetFileDir() != stored->GetFileDir();
}

bool TOraParts::HasContents(int32_t index, const TPart& part) const {
    if (part.Object) return part.Object->HasContents();
    if (part.Lob) return part.Lob->IsSetHere() && !part.Lob->IsNull();
    // Asking for names first spares a file without them the look at the instance.
    return part.File->HasNames() && IsSetHere(index, *part.File);
}

bool TOraParts::HasContents(int32_t index) const {
    const TPart* part = FindPart(index);
    return part && HasContents(index, *part);
}

bool TOraParts::HaveContents() const {
    return std::ranges::any_of(entries_, [this](const TEntry& entry) { return HasContents(entry.Index, entry.Part); });
}

// Goes backwards and stops at the first hit. If of the entries 0, 3 and 6 only 3 has contents,
// from 2 gives 4, and from 4 gives 4 again.
int32_t TOraParts::EndOfContents(int32_t from) const {
    for (auto last = entries_.rbegin(); last != entries_.rend() && last->Index >= from; ++last)
        if (HasContents(last->Index, last->Part)) return last->Index + 1;
    return from;
}

// The entry stays and only its value is emptied, so holders of the value see the change. Nothing
// is made just to be cleared.
void TOraParts::Clear(int32_t index) {
    const TPart* part = FindPart(index);
    if (!part) return;
    if (part->Object) part->Object->ClearContents();
    else if (part->Lob) part->Lob->Clear();
    else part->File->SetFileNames({}, {});
}

void TOraParts::Clear() {
    for (const auto& [index, part] : entries_) Clear(index);
}

namespace {

// Whether values of the type can hold something that has contents of its own.
bool HoldsLargeValues(const TOraType& type) {
    return std::ranges::any_of(type.Attributes, [](const auto& attribute) {
        const uint16_t kind = attribute->DataType;
        if (HasLocator(kind) || kind == fdtXML || kind == fdtAnyData) return true;
        // REFs are not followed: a type may refer to itself through one, and the recursion would
        // not end.
        return kind != fdtReference && attribute->ObjectType &&
               HoldsLargeValues(static_cast<const TOraType&>(*attribute->ObjectType));
    });
}

}  // namespace

void TOraParts::Load() {
    const TOraType* type = owner_.OraType();
    // Spares a walk over each element of a collection whose values are all plain.
    if (!HoldsLargeValues(*type)) return;
    for (int32_t i = 0; owner_.HasPart(i); ++i) {
        const TOraPlace place = owner_.PartPlace(i, ToRead);
        // The place of an element without a slot marks the end of the collection.
        if (type->IsCollection() && !place.Slot) break;
        const uint16_t kind = place.Attribute->DataType;
        if (place.IsNull || kind == fdtReference || !(IsStructuredType(kind) || HasLocator(kind))) continue;
        TSharedObject& part = Get(i);
        if (IsStructuredType(kind)) static_cast<TOraObject&>(part).LoadContents();
        else static_cast<TOraLob&>(part).CheckValue();
    }
}

void TOraParts::Copy(const TOraParts& source) {
    const bool isForeign = source.owner_.SvcCtx() != owner_.SvcCtx();
    for (const auto& [index, part] : source.entries_) {
        if (!owner_.HasPart(index)) {  // of a subtype
            if (source.HasContents(index, part))
                throw EError("LOBs of a subtype must be stored before they are copied");
            continue;
        }
        if (part.Object) {
            static_cast<TOraObject&>(Get(index)).CopyContents(*part.Object);
        } else if (part.Lob) {
            // In other cases no part is made here, and a later Get reads the locator from the
            // instance.
            if (part.Lob->IsSetHere() || (isForeign && !part.Lob->IsNull()))
                static_cast<TPartLob&>(Get(index)).Assign(*part.Lob);
        } else if (isForeign || source.IsSetHere(index, *part.File)) {
            static_cast<TOraFile&>(Get(index)).SetFileNames(part.File->GetFileDir(), part.File->GetFileName());
        }
    }
}

void TOraParts::Send() {
    for (const auto& [index, part] : entries_) {
        if (part.Object) {
            part.Object->SendContents();
            continue;
        }
        // An unchanged part is passed over, so the instance keeps the locator it has.
        if (part.Lob ? !part.Lob->IsSetHere() : !IsSetHere(index, *part.File)) continue;
        // The part was changed here, so having no contents means that it was set to NULL or, for a
        // file, to no names.
        if (!HasContents(index, part)) {
            // ToRead and not ToSet, because writing a NULL must not make the values around it not
            // null.
            owner_.PartPlace(index, ToRead).SetNull(true);
            continue;
        }
        // A LOB needs its data on the server before the instance can take its locator. A file has
        // only the locator to hand over.
        if (part.Lob) {
            part.Lob->CreateTemporary();
            part.Lob->WriteLob();
        }
        TOraLob& lob = part.Lob ? static_cast<TOraLob&>(*part.Lob) : *part.File;
        owner_.PartPlace(index, ToSet).SetLocator(lob.GetOCILobLocator());
    }
}

// What came back is read before the LOBs that were sent go: they may be the same ones.
void TOraParts::ReadBack() {
    for (const auto& [index, part] : entries_) {
        if (part.Object) {
            part.Object->ReadBack();
            continue;
        }
        const TPart result = New(index);
        if (part.Lob) {
            result.Lob->CheckValue();
            part.Lob->FreeLob();
            part.Lob->Clear();
            // The part stays the same object and takes over the data, so that whoever holds it
            // sees the result.
            part.Lob->SetData(result.Lob->GetData());
        } else {
            part.File->SetFileNames(result.File->GetFileDir(), result.File->GetFileName());
        }
    }
}

}  // namespace lumaris
