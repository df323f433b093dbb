// Changes that wait in the cache. Each changed record has an entry in the order of the
// first changes. An updated one keeps in Rollback what it was before: that is the old
// record for the next apply. Once applied, Rollback is what was applied, and the
// entry's RestoreItem what was there before, until the commit.
#include <algorithm>

#include "memdata/MemData.h"

namespace lumaris {

void TMemData::SetCachedUpdates(bool on) {
    if (on == cachedUpdates_) return;
    if (!on) CancelUpdates();
    cachedUpdates_ = on;
    SetFilterItemTypes(1 << isUnmodified | 1 << isUpdated | 1 << isAppended);
}

void TMemData::AddCacheItem(TItem* item) {
    const uint32_t number = cacheItems_->empty() ? 1 : cacheItems_->rbegin()->first + 1;
    (*cacheItems_)[number] = {item, nullptr};
    BlockMan().Extra(item).CacheNumber = number;
}

TMemData::TCacheItems::iterator TMemData::FindCacheItem(const TItem* item) const {
    const auto entry = cacheItems_->find(BlockMan().CacheNumber(item));
    return entry != cacheItems_->end() && entry->second.Item == item ? entry : cacheItems_->end();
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
    if (entry == cacheItems_->end()) return;
    FreeCopy(entry->second.RestoreItem);
    cacheItems_->erase(entry);
}

void TMemData::PrepareCachedUpdate(TItem* item) {
    const bool isNew = item->Status == isAppended && item->UpdateResult != urApplied;
    if (item->Status == isUnmodified) AddCacheItem(item);
    item->UpdateResult = urNone;
    if (isNew) return;
    item->Status = isUpdated;
    TItem* restoreItem = Rollback(item) ? FindCacheItem(item)->second.RestoreItem : nullptr;
    if (!Rollback(item)) BlockMan().Extra(item).Rollback = CopyItem(item);
    if (!HasBlobFields()) return;
    // The caller edits blobs in place: at the first change the copies that still share
    // one get its old contents.
    for (const auto& field : FieldDescs()) {
        if (!field->IsBlob || !field->InRecord()) continue;
        auto* blob = static_cast<TBlob*>(SlotObject(field->Value(item->Record())));
        if (!blob || !blob->HasRollback()) continue;
        for (TItem* copy : {Rollback(item), restoreItem})
            if (copy && SlotObject(field->Value(copy->Record())) == blob)
                SetSlotObject(field->Value(copy->Record()), blob->Clone(true));
        blob->Commit();
    }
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
        item->FilterResult = fsNotChecked;
    }
}

void TMemData::RevertRecord() {
    TItem* item = currentItem_;
    if (!item || item->Status == isUnmodified) return;
    RemoveCacheItem(FindCacheItem(item));
    const bool wasOmitted = OmitRecord(item), goes = item->Status == isAppended;
    RevertItem(item);
    const bool isOmitted = goes || OmitRecord(item);
    CountChange(wasOmitted - isOmitted);
    if (OnRevertRecord) OnRevertRecord();
}

void TMemData::CancelUpdates() {
    if (cacheItems_->empty()) return;
    if (OnBeforeCancelUpdates) OnBeforeCancelUpdates();
    while (!cacheItems_->empty()) {
        TItem* item = cacheItems_->begin()->second.Item;
        RemoveCacheItem(cacheItems_->begin());
        RevertItem(item);
        if (OnRevertRecord) OnRevertRecord();
    }
    RenumberAll();
}

void TMemData::CachedDelete() {
    TItem* item = currentItem_;
    if (item->Status == isDeleted) return;
    const bool wasOmitted = OmitRecord(item);
    TItem* next = Next(item);
    if (item->Status == isAppended && item->UpdateResult != urApplied) {
        RemoveCacheItem(FindCacheItem(item));
        DeleteItem(item);
        return ShiftNumbers(next, wasOmitted ? 0 : -1);
    }
    if (item->Status == isUnmodified) AddCacheItem(item);
    if (Rollback(item)) RevertItemData(item);
    item->Status = isDeleted;
    item->UpdateResult = urNone;
    item->FilterResult = fsNotChecked;
    if (Next(item) != next) currentItem_ = next ? next : lastItem_;  // the old data took it elsewhere
    const bool isOmitted = OmitRecord(item);
    CountChange(wasOmitted - isOmitted);
}

void TMemData::DiscardRecordUpdate(const uint8_t* record) {
    if (!currentItem_) throw EAssertionFailed("No current record (MemData)");
    RemoveCacheItem(FindCacheItem(currentItem_));
    FreeRollback(currentItem_);
    currentItem_->Status = isUnmodified;
    currentItem_->UpdateResult = urNone;
    PutRecord(record);
}

bool TMemData::GetUpdatesPending() const {
    return std::any_of(cacheItems_->begin(), cacheItems_->end(),
                       [](const auto& entry) { return entry.second.Item->UpdateResult != urApplied; });
}

bool TMemData::HasPendingUpdateOrDelete() const {
    return std::any_of(cacheItems_->begin(), cacheItems_->end(), [](const auto& entry) {
        return entry.second.Item->Status != isAppended && entry.second.Item->UpdateResult != urApplied;
    });
}

// Hands one change to the handler. Returns whether that changed the record.
bool TMemData::ApplyItem(uint32_t number, TUpdateRecAction& action) {
    TItem* item = cacheItems_->at(number).Item;
    const TItemStatus status = item->Status;
    const bool isLast = std::none_of(cacheItems_->upper_bound(number), cacheItems_->end(),
                                     [&](const auto& entry) { return entry.second.Item->Status == status; });
    TRecordBuffer own(*this);
    uint8_t* record = newItemBuf_ ? newItemBuf_ : own.Get();
    const size_t size = size_t(RecordSize());
    std::memcpy(record, item->Record(), size);
    if (oldItemBuf_) std::memcpy(oldItemBuf_, (status == isUpdated ? Rollback(item) : item)->Record(), size);

    if (OnApplyRecord)
        OnApplyRecord(status == isUpdated ? ukUpdate : status == isAppended ? ukInsert : ukDelete, action, isLast);

    // The handler may have closed the data, taken back the change, or changed the record.
    if (!Active() || !cacheItems_->contains(number) || status == isDeleted || action == urSkip) return false;
    if (std::memcmp(item->Record(), record, size) == 0) return false;
    std::memcpy(item->Record(), record, size);
    item->FilterResult = fsNotChecked;
    MoveSortedItem(item);
    return true;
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
    if (!CachedUpdates()) return;
    static constexpr TUpdateRecKinds kindOf[] = {0, 1 << ukUpdate, 1 << ukInsert, 1 << ukDelete};  // by status
    const TRecBookmark place = GetBookmark();
    bool changed = false;
    uint32_t firstSuspended = 0;
    // By numbers, since the handler may remove entries.
    for (auto entry = cacheItems_->begin(); entry != cacheItems_->end();) {
        const uint32_t number = entry->first;
        TItem* item = entry->second.Item;
        if (item->UpdateResult == urApplied || !(kinds & kindOf[item->Status])) {
            ++entry;
            continue;
        }
        SetCurrentItem(item);  // and it stays there when the handler raises
        TUpdateRecAction action = urFail;
        try {
            changed |= ApplyItem(number, action);
        } catch (...) {
            if (changed) RenumberAll();
            throw;
        }
        if (!Active()) return;
        entry = cacheItems_->upper_bound(number);
        if (!cacheItems_->contains(number)) continue;
        if (action == urSuspended) {
            item->UpdateResult = action;
            if (!firstSuspended) firstSuspended = number;
            continue;
        }
        // The suspended ones before it share its fate.
        const auto first = cacheItems_->lower_bound(firstSuspended ? firstSuspended : number);
        for (auto each = first; each != entry; ++each)
            if (each->second.Item->UpdateResult == urSuspended || each->first == number)
                SetUpdateResult(each->second, action);
        firstSuspended = 0;
        if (action == urRetry) entry = first;
    }
    if (OnUpdatesApplied) OnUpdatesApplied();
    if (HasItem(place)) SetCurrentItem(place.Item);
    else if (!place.Item) currentItem_ = nullptr;
    if (changed) RenumberAll();
    if (OnAfterApplyUpdates) OnAfterApplyUpdates();
}

void TMemData::CommitUpdates() {
    if (GetUpdatesPending()) ApplyUpdates(ukAll);
    for (auto entry = cacheItems_->begin(); entry != cacheItems_->end();) {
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
            item->FilterResult = fsNotChecked;
        }
    }
    RenumberAll();  // the filter may look at the status
}

void TMemData::RestoreUpdates() {
    if (!CachedUpdates()) return;
    for (auto& [number, entry] : *cacheItems_) {
        if (entry.RestoreItem) {
            FreeRollback(entry.Item);
            BlockMan().Extra(entry.Item).Rollback = std::exchange(entry.RestoreItem, nullptr);
        }
        entry.Item->UpdateResult = urNone;
    }
}

}  // namespace lumaris
