#include "oracle/objects/Parts.h"

#include <algorithm>

#include "oracle/objects/Object.h"

namespace lumaris {

namespace {

// The value behind the locator that stands in a place.
void ReadLocator(const TOraPlace& place, TOraLob& lob) {
    if (place.IsNull || !place.Handle()) return;
    place.SvcCtx->Check(place.SvcCtx->API.OCILobAssign(place.SvcCtx->EnvHandle(), place.SvcCtx->ErrorHandle(),
                                                       place.Handle(), lob.GetOCILobLocatorPtr()));
    lob.NeedRead();
}

}  // namespace

TOraParts::TOraParts(const TOraObject& owner) : owner_(owner) {}
TOraParts::~TOraParts() { Free(); }

TSharedObject* TOraParts::TPart::Value() const {
    if (Object) return Object.Get();
    if (Lob) return Lob.Get();
    return File.Get();
}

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
        part.Object->owner_ = &owner_;
        part.Object->index_ = index;
        part.Object->TrimFixedChar = owner_.TrimFixedChar;
    } else {
        throw EConvertError("Cannot convert type to Object");
    }
    return part;
}

TSharedObject& TOraParts::Get(int32_t index) {
    auto found = parts_.find(index);
    if (found == parts_.end()) found = parts_.emplace(index, New(index)).first;
    return *found->second.Value();
}

TSharedObject* TOraParts::Find(int32_t index) const {
    const auto found = parts_.find(index);
    return found == parts_.end() ? nullptr : found->second.Value();
}

// ---------------------------------------------------------------- the end of a part

// Whoever still holds the value of a part has an empty one from then on.
void TOraParts::Free() noexcept { FreeFrom(INT32_MIN); }

void TOraParts::FreeFrom(int32_t index) noexcept {
    while (!parts_.empty() && parts_.rbegin()->first >= index) Free(parts_.rbegin()->first, false);
}

void TOraParts::Free(int32_t index, bool closeGap) noexcept {
    if (auto part = parts_.extract(index); part && part.mapped().Object) {
        part.mapped().Object->parts_.Free();
        part.mapped().Object->owner_ = nullptr;
    }
    if (!closeGap) return;
    for (auto next = parts_.upper_bound(index); next != parts_.end();) {
        auto part = parts_.extract(next++);
        if (part.mapped().Object) part.mapped().Object->index_ = part.key() - 1;
        --part.key();
        parts_.insert(std::move(part));
    }
}

// ---------------------------------------------------------------- contents

// Files have no contents here: their names are what is set.
bool TOraParts::IsSetHere(int32_t index, TOraFile& file) const {
    auto stored = MakeRef<TOraFile>(owner_.SvcCtx());
    ReadLocator(owner_.PartPlace(index, ToRead), *stored);
    return file.GetFileName() != stored->GetFileName() || file.GetFileDir() != stored->GetFileDir();
}

bool TOraParts::HasContents(int32_t index, const TPart& part) const {
    if (part.Object) return part.Object->HasContents();
    if (part.Lob) return part.Lob->IsSetHere() && !part.Lob->IsNull();
    return part.File->HasNames() && IsSetHere(index, *part.File);
}

bool TOraParts::HasContents(int32_t index) const {
    const auto found = parts_.find(index);
    return found != parts_.end() && HasContents(index, found->second);
}

bool TOraParts::HaveContents() const {
    return std::ranges::any_of(parts_, [this](const auto& part) { return HasContents(part.first, part.second); });
}

void TOraParts::Clear(int32_t index) {
    const auto found = parts_.find(index);
    if (found == parts_.end()) return;
    const TPart& part = found->second;
    if (part.Object) part.Object->ClearContents();
    else if (part.Lob) part.Lob->Clear();
    else part.File->SetFileNames({}, {});
}

void TOraParts::Clear() {
    for (const auto& [index, part] : parts_) Clear(index);
}

void TOraParts::Copy(const TOraParts& source) {
    for (const auto& [index, part] : source.parts_) {
        if (!owner_.HasPart(index)) continue;  // of a subtype
        if (part.Object) {
            static_cast<TOraObject&>(Get(index)).CopyContents(*part.Object);
        } else if (part.Lob) {
            if (part.Lob->IsSetHere()) static_cast<TPartLob&>(Get(index)).Assign(*part.Lob);
        } else if (source.IsSetHere(index, *part.File)) {
            static_cast<TOraFile&>(Get(index)).SetFileNames(part.File->GetFileDir(), part.File->GetFileName());
        }
    }
}

void TOraParts::Send() {
    for (const auto& [index, part] : parts_) {
        if (part.Object) {
            part.Object->SendContents();
            continue;
        }
        if (part.Lob ? !part.Lob->IsSetHere() : !IsSetHere(index, *part.File)) continue;
        if (!HasContents(index, part)) {
            owner_.PartPlace(index, ToRead).SetNull(true);
            continue;
        }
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
    for (const auto& [index, part] : parts_) {
        if (part.Object) {
            part.Object->ReadBack();
            continue;
        }
        const TPart result = New(index);
        if (part.Lob) {
            result.Lob->CheckValue();
            part.Lob->FreeLob();
            part.Lob->Clear();
            part.Lob->SetData(result.Lob->GetData());
        } else {
            part.File->SetFileNames(result.File->GetFileDir(), result.File->GetFileName());
        }
    }
}

}  // namespace lumaris
