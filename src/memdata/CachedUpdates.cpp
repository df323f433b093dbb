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
    cacheItems_->push_back({item, nullptr, cacheItems_->empty() ? 1 : cacheItems_->back().Number + 1});
}

// The first entry from this number on, or nullptr.
TCacheItem* TMemData::CacheItemFrom(uint32_t number) const {
    const auto entry = std::lower_bound(cacheItems_->begin(), cacheItems_->end(), number,
                                        [](const TCacheItem& e, uint32_t n) { return e.Number < n; });
    return entry == cacheItems_->end() ? nullptr : &*entry;
}

// A copy of the record with references of its own.
TItem* TMemData::CopyItem(TItem* source) {
    TItem* item = BlockMan().AllocItem();
    InitItem(item);
    std::memcpy(item->Record(), source->Record(), size_t(RecordSize()));
    AddRefComplexFields(item->Record());
    return item;
}

void TMemData::FreeCopy(TItem*& item) {
    if (!item) return;
    FreeComplexFields(item->Record(), true);
    BlockMan().FreeItem(std::exchange(item, nullptr));
}

void TMemData::RemoveCacheItem(TItem* item) {
    const auto entry = std::find_if(cacheItems_->begin(), cacheItems_->end(),
                                    [&](const TCacheItem& e) { return e.Item == item; });
    if (entry == cacheItems_->end()) return;
    FreeCopy(entry->RestoreItem);
    cacheItems_->erase(entry);
}

void TMemData::PrepareCachedUpdate(TItem* item) {
    const bool isNew = item->Status == isAppended && item->UpdateResult != urApplied;
    if (item->Status == isUnmodified) AddCacheItem(item);
    item->UpdateResult = urNone;
    if (isNew) return;
    item->Status = isUpdated;
    if (!item->Rollback) item->Rollback = CopyItem(item);
    if (!HasBlobFields()) return;
    // The caller edits blobs in place: at the first change the copy, which still shares
    // them, gets their old contents.
    for (const auto& field : FieldDescs()) {
        if (!field->IsBlob || !field->InRecord()) continue;
        auto* blob = static_cast<TBlob*>(SlotObject(field->Value(item->Record())));
        uint8_t* oldSlot = field->Value(item->Rollback->Record());
        if (!blob || !blob->HasRollback() || SlotObject(oldSlot) != blob) continue;
        SetSlotObject(oldSlot, blob->Clone(true));
        blob->Commit();
    }
}

// Gives an updated record its old data back.
void TMemData::RevertItemData(TItem* item) {
    uint8_t *record = item->Record(), *old = item->Rollback->Record();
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
    BlockMan().FreeItem(std::exchange(item->Rollback, nullptr));  // its references are the record's now
    MoveSortedItem(item);
}

void TMemData::RevertItem(TItem* item) {
    if (item->Status == isAppended) {
        DeleteItem(item);
    } else {
        if (item->Rollback) RevertItemData(item);
        item->Status = isUnmodified;
        item->UpdateResult = urNone;
        item->FilterResult = fsNotChecked;
    }
    if (OnRevertRecord) OnRevertRecord();
}

void TMemData::RevertRecord() {
    TItem* item = currentItem_;
    if (!item || item->Status == isUnmodified) return;
    RemoveCacheItem(item);
    RevertItem(item);
    RenumberAll();
}

void TMemData::CancelUpdates() {
    if (cacheItems_->empty()) return;
    if (OnBeforeCancelUpdates) OnBeforeCancelUpdates();
    while (!cacheItems_->empty()) {
        TItem* item = cacheItems_->front().Item;
        RemoveCacheItem(item);
        RevertItem(item);
    }
    RenumberAll();
}

void TMemData::CachedDelete() {
    TItem* item = currentItem_;
    if (item->Status == isDeleted) return;
    const bool wasOmitted = OmitRecord(item);
    TItem* next = item->Next;
    if (item->Status == isAppended && item->UpdateResult != urApplied) {
        RemoveCacheItem(item);
        DeleteItem(item);
        return ShiftNumbers(next, wasOmitted ? 0 : -1);
    }
    if (item->Status == isUnmodified) AddCacheItem(item);
    if (item->Rollback) RevertItemData(item);
    item->Status = isDeleted;
    item->UpdateResult = urNone;
    item->FilterResult = fsNotChecked;
    if (item->Next != next) currentItem_ = next ? next : lastItem_;  // the old data took it elsewhere
    RenumberAll();
}

void TMemData::DiscardRecordUpdate(const uint8_t* record) {
    if (!currentItem_) throw EAssertionFailed("No current record (MemData)");
    RemoveCacheItem(currentItem_);
    FreeCopy(currentItem_->Rollback);
    currentItem_->Status = isUnmodified;
    currentItem_->UpdateResult = urNone;
    PutRecord(record);
}

bool TMemData::GetUpdatesPending() const {
    return std::any_of(cacheItems_->begin(), cacheItems_->end(),
                       [](const TCacheItem& entry) { return entry.Item->UpdateResult != urApplied; });
}

bool TMemData::HasPendingUpdateOrDelete() const {
    return std::any_of(cacheItems_->begin(), cacheItems_->end(), [](const TCacheItem& entry) {
        return entry.Item->Status != isAppended && entry.Item->UpdateResult != urApplied;
    });
}

// Hands one change to the handler. Returns whether it moved the record in the order.
bool TMemData::ApplyItem(uint32_t number, TUpdateRecAction& action) {
    TItem* item = CacheItemFrom(number)->Item;
    const TItemStatus status = item->Status;
    const bool isLast = std::none_of(cacheItems_->begin(), cacheItems_->end(), [&](const TCacheItem& entry) {
        return entry.Number > number && entry.Item->Status == status;
    });
    TRecordBuffer own(*this);
    uint8_t* record = newItemBuf_ ? newItemBuf_ : own.Get();
    const size_t size = size_t(RecordSize());
    std::memcpy(record, item->Record(), size);
    if (oldItemBuf_) std::memcpy(oldItemBuf_, (status == isUpdated ? item->Rollback : item)->Record(), size);

    if (OnApplyRecord)
        OnApplyRecord(status == isUpdated ? ukUpdate : status == isAppended ? ukInsert : ukDelete, action, isLast);

    // The handler may have closed the data, taken back the change, or changed the record.
    if (!Active() || !HasCacheItem(number) || status == isDeleted || action == urSkip) return false;
    const bool moves = CompareRecords(record, item->Record()) != 0;
    std::memcpy(item->Record(), record, size);
    item->FilterResult = fsNotChecked;
    if (moves) MoveSortedItem(item);
    return moves;
}

void TMemData::SetUpdateResult(TCacheItem& entry, TUpdateRecAction result) {
    TItem* item = entry.Item;
    item->UpdateResult = result;
    if (result != urApplied || !item->Rollback) return;
    if (entry.RestoreItem) FreeCopy(item->Rollback);
    else entry.RestoreItem = item->Rollback;
    item->Rollback = CopyItem(item);
}

void TMemData::ApplyUpdates(TUpdateRecKinds kinds) {
    if (!CachedUpdates()) return;
    static constexpr TUpdateRecKinds kindOf[] = {0, 1 << ukUpdate, 1 << ukInsert, 1 << ukDelete};  // by status
    const TRecBookmark place = GetBookmark();
    bool moved = false;
    uint32_t firstSuspended = 0;
    uint32_t number = 0;
    while (TCacheItem* entry = CacheItemFrom(number)) {
        number = entry->Number;
        if (entry->Item->UpdateResult == urApplied || !(kinds & kindOf[entry->Item->Status])) {
            ++number;
            continue;
        }
        SetCurrentItem(entry->Item);  // and it stays there when the handler raises
        TUpdateRecAction action = urFail;
        moved |= ApplyItem(number, action);
        if (!Active()) return;
        if (!HasCacheItem(number)) {
            ++number;
            continue;
        }
        if (action == urSuspended) {
            CacheItemFrom(number)->Item->UpdateResult = action;
            if (!firstSuspended) firstSuspended = number;
            ++number;
            continue;
        }
        // The suspended ones before it share its fate.
        const uint32_t first = firstSuspended ? firstSuspended : number;
        for (TCacheItem* each = CacheItemFrom(first); each && each->Number <= number;
             each = CacheItemFrom(each->Number + 1))
            if (each->Item->UpdateResult == urSuspended || each->Number == number) SetUpdateResult(*each, action);
        firstSuspended = 0;
        number = action == urRetry ? first : number + 1;
    }
    if (OnUpdatesApplied) OnUpdatesApplied();
    if (HasItem(place)) SetCurrentItem(place.Item);
    else if (!place.Item) currentItem_ = nullptr;
    if (moved) RenumberAll();
    if (OnAfterApplyUpdates) OnAfterApplyUpdates();
}

void TMemData::CommitUpdates() {
    if (GetUpdatesPending()) ApplyUpdates(ukAll);
    for (size_t i = 0; i < cacheItems_->size();) {
        TItem* item = (*cacheItems_)[i].Item;
        if (item->UpdateResult != urApplied) {
            ++i;
            continue;
        }
        RemoveCacheItem(item);
        if (item->Status == isDeleted) {
            DeleteItem(item);
        } else {
            FreeCopy(item->Rollback);
            item->Status = isUnmodified;
            item->UpdateResult = urNone;
            item->FilterResult = fsNotChecked;
        }
    }
}

void TMemData::RestoreUpdates() {
    if (!CachedUpdates()) return;
    for (TCacheItem& entry : *cacheItems_) {
        if (entry.RestoreItem) {
            FreeCopy(entry.Item->Rollback);
            entry.Item->Rollback = std::exchange(entry.RestoreItem, nullptr);
        }
        entry.Item->UpdateResult = urNone;
    }
}

}  // namespace lumaris
