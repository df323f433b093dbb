// Changes that wait in the cache. Each changed record has an entry in the order of the
// first changes. An updated one keeps in Rollback what it was before: that is the old
// record for the next apply. Once applied, Rollback is what was applied, and the
// entry's RestoreItem what was there before, until the commit.
//
// A record and its copies share a blob until it changes. A change stands in the blob itself,
// with the old contents beside it (TBlob::EnableRollback):
//
//   record ----> blob: contents, old contents <---- Rollback, RestoreItem
//
// There it is taken back (CancelBlobs), or accepted by KeepBlobs, which alone gives old
// contents away: each copy gets a blob of its own with them.
//
//   record ----> blob: contents      Rollback ----> blob: the old contents
#include <algorithm>

#include "memdata/MemData.h"

namespace lumaris {

void TMemData::SetCachedUpdates(bool on) {
    if (parent_) return Source()->SetCachedUpdates(on);
    if (on == cachedUpdates_) return;
    if (!on) CancelUpdates();
    cachedUpdates_ = on;
    SetFilterItemTypes(1 << isUnmodified | 1 << isUpdated | 1 << isAppended);
}

void TMemData::AddCacheItem(TItem* item) {
    // Never used again: a handler may take back a change and make another one.
    const uint32_t number = ++lastCacheNumber_;
    cacheItems_[number] = {item, nullptr};
    BlockMan().Extra(item).CacheNumber = number;
}

TMemData::TCacheItems::iterator TMemData::FindCacheItem(const TItem* item) {
    const auto entry = cacheItems_.find(BlockMan().CacheNumber(item));
    return entry != cacheItems_.end() && entry->second.Item == item ? entry : cacheItems_.end();
}

// A copy of the record with references of its own.
TItem* TMemData::CopyItem(TItem* source) {
    TItem* item = BlockMan().AllocItem();
    std::memcpy(item->Record(), source->Record(), size_t(RecordSize()));
    AddRefComplexFields(item->Record());
    return item;
}

void TMemData::FreeCopy(TItem*& item) {
    if (!item) return;
    FreeComplexFields(item->Record(), true);
    BlockMan().FreeItem(std::exchange(item, nullptr));
}

void TMemData::FreeRollback(TItem* item) {
    if (Rollback(item)) FreeCopy(BlockMan().Extra(item).Rollback);
}

void TMemData::RemoveCacheItem(TCacheItems::iterator entry) {
    if (entry == cacheItems_.end()) return;
    FreeCopy(entry->second.RestoreItem);
    cacheItems_.erase(entry);
}

void TMemData::PrepareCachedUpdate(TItem* item) {
    const bool isNew = item->Status == isAppended && item->UpdateResult != urApplied;
    if (item->Status == isUnmodified) AddCacheItem(item);
    item->UpdateResult = urNone;
    if (isNew) return;
    item->Status = isUpdated;
    if (!Rollback(item)) BlockMan().Extra(item).Rollback = CopyItem(item);
}

// What has been written into the record's blobs belongs to it from now on. Returns whether there
// was anything.
bool TMemData::KeepBlobs(TItem* item) {
    if (!HasBlobFields()) return false;
    bool hasWritten = false;
    TItem* restoreItem = FindCacheItem(item)->second.RestoreItem;
    for (const auto& field : FieldDescs()) {
        if (!field->IsBlob || !field->InRecord()) continue;
        auto* blob = static_cast<TBlob*>(SlotObject(field->Value(item->Record())));
        if (!blob || !blob->HasRollback()) continue;
        for (TItem* copy : {Rollback(item), restoreItem})
            if (copy && SlotObject(field->Value(copy->Record())) == blob)
                SetSlotObject(field->Value(copy->Record()), blob->Clone(true));
        blob->Commit();
        hasWritten = true;
    }
    return hasWritten;
}

// Gives an updated record its old data back.
void TMemData::RevertItemData(TItem* item) {
    uint8_t *record = item->Record(), *old = Rollback(item)->Record();
    for (const auto& field : FieldDescs()) {
        if (!field->IsBlob || !field->InRecord()) continue;
        // Others may hold the record's blob: it stays, with the old contents.
        auto* blob = static_cast<TBlob*>(SlotObject(field->Value(record)));
        auto* oldBlob = static_cast<TBlob*>(SlotObject(field->Value(old)));
        if (!blob || !oldBlob || blob == oldBlob) continue;
        try {
            oldBlob->CheckValue();
        } catch (const EError&) {
            // The change is out of the cache already, so this must go on: the old blob itself comes
            // back, and raises for whoever reads it.
            continue;
        }
        blob->SetData(oldBlob->GetData());
        SetSlotObject(field->Value(old), TRef<TSharedObject>(blob));
    }
    FreeComplexFields(record, true);
    std::memcpy(record, old, size_t(RecordSize()));
    // Its references are the record's now.
    BlockMan().FreeItem(std::exchange(BlockMan().Extra(item).Rollback, nullptr));
    MoveSortedItem(item);
}

void TMemData::RevertItem(TItem* item) {
    if (item->Status == isAppended) {
        DeleteItem(item);
    } else {
        if (Rollback(item)) RevertItemData(item);
        item->Status = isUnmodified;
        item->UpdateResult = urNone;
        JudgeAnew(item);
    }
}

void TMemData::RevertRecord() {
    if (SourceDoes([](TMemData& source) { source.RevertRecord(); })) return;
    TItem* item = currentItem_;
    if (!item || item->Status == isUnmodified) return;
    RemoveCacheItem(FindCacheItem(item));
    RevertItem(item);
    if (OnRevertRecord) OnRevertRecord();
}

void TMemData::CancelUpdates() {
    if (SourceDoes([](TMemData& source) { source.CancelUpdates(); })) return;
    if (cacheItems_.empty()) return;
    if (OnBeforeCancelUpdates) OnBeforeCancelUpdates();
    while (!cacheItems_.empty()) {
        TItem* item = cacheItems_.begin()->second.Item;
        RemoveCacheItem(cacheItems_.begin());
        RevertItem(item);
        if (OnRevertRecord) OnRevertRecord();
    }
}

// Returns whether the record stays in the list, marked as deleted.
bool TMemData::CachedDelete() {
    TItem* item = currentItem_;
    if (item->Status == isDeleted) return true;
    if (item->Status == isAppended && item->UpdateResult != urApplied) {
        RemoveCacheItem(FindCacheItem(item));
        DeleteItem(item);
        return false;
    }
    if (item->Status == isUnmodified) AddCacheItem(item);
    TItem* next = Next(item);
    if (Rollback(item)) RevertItemData(item);
    item->Status = isDeleted;
    item->UpdateResult = urNone;
    JudgeAnew(item);
    if (Next(item) != next) currentItem_ = next ? next : GetLastItem();  // the old data took it elsewhere
    return true;
}

void TMemData::DiscardRecordUpdate(const uint8_t* record) {
    if (!currentItem_) throw EAssertionFailed("No current record (MemData)");
    if (SourceDoes([&](TMemData& source) { source.DiscardRecordUpdate(record); })) return;
    RemoveCacheItem(FindCacheItem(currentItem_));
    FreeRollback(currentItem_);
    currentItem_->Status = isUnmodified;
    currentItem_->UpdateResult = urNone;
    PutRecord(record);
}

bool TMemData::GetUpdatesPending() const {
    if (parent_) return Source()->GetUpdatesPending();
    return std::any_of(cacheItems_.begin(), cacheItems_.end(),
                       [](const auto& entry) { return entry.second.Item->UpdateResult != urApplied; });
}

bool TMemData::HasPendingUpdateOrDelete() const {
    if (parent_) return Source()->HasPendingUpdateOrDelete();
    return std::any_of(cacheItems_.begin(), cacheItems_.end(), [](const auto& entry) {
        return entry.second.Item->Status != isAppended && entry.second.Item->UpdateResult != urApplied;
    });
}

// Lends the handler both records, with references of their own: it may put new values into
// the first.
void TMemData::FillItemBuffers(TItem* item) {
    FreeItemBuffers();
    const auto fill = [&](uint8_t* buffer, const TItem* source) {
        if (!buffer) return;
        std::memcpy(buffer, source->Record(), size_t(RecordSize()));
        AddRefComplexFields(buffer);
    };
    fill(newItemBuf_, item);
    fill(oldItemBuf_, item->Status == isUpdated ? Rollback(item) : item);
    itemBuffersFilled_ = true;
}

// What was written into a blob, and not kept, goes.
void TMemData::FreeItemBuffers() {
    if (!std::exchange(itemBuffersFilled_, false)) return;
    if (newItemBuf_) CancelBlobs(newItemBuf_);
    for (uint8_t* buffer : {newItemBuf_, oldItemBuf_}) {
        if (!buffer) continue;
        FreeComplexFields(buffer, true);
        InitRecord(buffer);
    }
}

// Hands one change to the handler, and takes over what it has put into the record.
void TMemData::ApplyItem(uint32_t number, TUpdateRecAction& action) {
    TItem* item = cacheItems_.at(number).Item;
    const TItemStatus status = item->Status;
    const bool isLast = std::none_of(cacheItems_.upper_bound(number), cacheItems_.end(),
                                     [&](const auto& entry) { return entry.second.Item->Status == status; });
    FillItemBuffers(item);
    try {
        if (OnApplyRecord)
            OnApplyRecord(status == isUpdated ? ukUpdate : status == isAppended ? ukInsert : ukDelete, action, isLast);
    } catch (...) {
        FreeItemBuffers();
        throw;
    }
    // The handler may have closed the data or taken back the change.
    const bool accepts = itemBuffersFilled_ && cacheItems_.contains(number) && status != isDeleted && action != urSkip;
    if (accepts && newItemBuf_) {
        const size_t size = size_t(RecordSize());
        const bool isOther = std::memcmp(item->Record(), newItemBuf_, size) != 0;
        if (isOther) std::swap_ranges(newItemBuf_, newItemBuf_ + size, item->Record());
        if (KeepBlobs(item) || isOther) {
            JudgeAnew(item);
            MoveSortedItem(item);
        }
    }
    FreeItemBuffers();
}

void TMemData::SetUpdateResult(TCacheItem& entry, TUpdateRecAction result) {
    TItem* item = entry.Item;
    item->UpdateResult = result;
    if (result != urApplied || !Rollback(item)) return;
    if (entry.RestoreItem) FreeRollback(item);
    else entry.RestoreItem = Rollback(item);
    BlockMan().Extra(item).Rollback = CopyItem(item);
}

void TMemData::ApplyUpdates(TUpdateRecKinds kinds) {
    if (SourceDoes([&](TMemData& source) { source.ApplyUpdates(kinds); }) || !CachedUpdates()) return;
    static constexpr TUpdateRecKinds kindOf[] = {0, 1 << ukUpdate, 1 << ukInsert, 1 << ukDelete};  // by status
    const TRecBookmark place = GetPlace();
    uint32_t firstSuspended = 0;
    // By numbers, since the handler may remove entries.
    for (auto entry = cacheItems_.begin(); entry != cacheItems_.end();) {
        const uint32_t number = entry->first;
        TItem* item = entry->second.Item;
        if (item->UpdateResult == urApplied || !(kinds & kindOf[item->Status])) {
            ++entry;
            continue;
        }
        SetCurrentItem(item);  // and it stays there when the handler raises
        TUpdateRecAction action = urFail;
        ApplyItem(number, action);
        if (!Active()) return;
        entry = cacheItems_.upper_bound(number);
        if (!cacheItems_.contains(number)) continue;
        if (action == urSuspended) {
            item->UpdateResult = action;
            if (!firstSuspended) firstSuspended = number;
            continue;
        }
        // The suspended ones before it share its fate.
        const auto first = cacheItems_.lower_bound(firstSuspended ? firstSuspended : number);
        for (auto each = first; each != entry; ++each)
            if (each->second.Item->UpdateResult == urSuspended || each->first == number)
                SetUpdateResult(each->second, action);
        firstSuspended = 0;
        if (action == urRetry) entry = first;
    }
    if (OnUpdatesApplied) OnUpdatesApplied();
    if (HasItem(place)) SetCurrentItem(place.Item);
    else if (!place.Item) currentItem_ = nullptr;
    if (OnAfterApplyUpdates) OnAfterApplyUpdates();
}

void TMemData::CommitUpdates() {
    if (SourceDoes([](TMemData& source) { source.CommitUpdates(); })) return;
    if (GetUpdatesPending()) ApplyUpdates(ukAll);
    for (auto entry = cacheItems_.begin(); entry != cacheItems_.end();) {
        const auto applied = entry++;
        TItem* item = applied->second.Item;
        if (item->UpdateResult != urApplied) continue;
        RemoveCacheItem(applied);
        if (item->Status == isDeleted) {
            DeleteItem(item);
        } else {
            FreeRollback(item);
            item->Status = isUnmodified;
            item->UpdateResult = urNone;
            JudgeAnew(item);
        }
    }
}

void TMemData::RestoreUpdates() {
    if (SourceDoes([](TMemData& source) { source.RestoreUpdates(); }) || !CachedUpdates()) return;
    for (auto& [number, entry] : cacheItems_) {
        if (entry.RestoreItem) {
            FreeRollback(entry.Item);
            BlockMan().Extra(entry.Item).Rollback = std::exchange(entry.RestoreItem, nullptr);
        }
        entry.Item->UpdateResult = urNone;
    }
}

}  // namespace lumaris
