// The record cache: the rows of a record set in memory.
#pragma once

#include <map>

#include "memdata/Data.h"
#include "memdata/RecordList.h"

namespace lumaris {

enum TSortType : uint8_t { stCaseSensitive, stCaseInsensitive, stBinary };

struct TSortColumn {
    const TFieldDesc* FieldDesc = nullptr;
    bool DescendingOrder = false;
    TSortType SortType = stCaseSensitive;
};

// One pending change.
struct TCacheItem {
    TItem* Item = nullptr;
    TItem* RestoreItem = nullptr;  // the record as it was before the apply
};

// A list of records in fetch order, or in the order of the index fields, with a current
// position. The position may also be before the first or behind the last record.
//
// The fast way through the rows copies nothing:
//
//     for (data.GetNextRecord(); !data.GetEof(); data.GetNextRecord()) {
//         const uint8_t* record = data.CurrentRecord();
//         if (!field.IsNullIn(record)) use(field.Value(record), field.ValueLen(record));
//     }
//
// Rows arrive in blocks. A record set that fetches overrides FetchBlock, allocates a
// block from BlockMan(), fills its records and calls LinkBlock.
class TMemData : public TData {
public:
    explicit TMemData(const TTypeRules& rules = TTypeRules::Engine());
    ~TMemData() override;

    // The current record in place, or nullptr.
    uint8_t* CurrentRecord() const { return currentItem_ ? currentItem_->Record() : nullptr; }
    TItem* GetCurrentItem() const { return currentItem_; }
    TItem* GetFirstItem() const { return list_->First(); }
    TItem* GetLastItem() const { return list_->Last(); }
    TItem* Next(const TItem* item) const { return list_->Next(item); }
    void SetCurrentItem(TItem* item);  // REQUIRES: one of this cache's items
    TBlockManager& BlockMan() const { return list_->Blocks; }

    void GetRecord(uint8_t* record) override;
    void GetNextRecord(uint8_t* record = nullptr) override;
    void GetPriorRecord(uint8_t* record = nullptr) override;
    void PutRecord(const uint8_t* record) override;
    void AppendRecord(uint8_t* record) override;
    void InsertRecord(uint8_t* record) override;
    void UpdateRecord(uint8_t* record) override;
    void DeleteRecord() override;
    void PostRecord(uint8_t* record) override;

    void SetToBegin() override;
    void SetToEnd() override;
    bool GetEof() const override { return !currentItem_ && eof_; }
    bool GetBof() const override { return !currentItem_ && bof_; }
    int32_t GetRecordCount() const override { return list_->Count(); }
    int32_t GetRecNo() const override { return currentItem_ ? list_->NumberOf(currentItem_) : 0; }
    void SetRecNo(int32_t number) override;
    TRecBookmark GetBookmark() override;
    void SetToBookmark(const TRecBookmark& bookmark) override;
    bool BookmarkValid(const TRecBookmark* bookmark) override;
    int CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) override;
    void SetExprRecBuf(uint8_t* record) override;

    void InitFields() override;
    void ClearFields() override;
    void AttachToData(TData* source) override;
    void DetachFromData() override;

    // --- Filter ---
    bool IsFilterActive() const;
    bool OmitRecord(TItem* item);  // hidden by the filter
    void FilterUpdated() override;
    void SetFilterItemTypes(uint8_t types) override;
    // Builds the table that makes SetRecNo direct until the list changes.
    int32_t FillRecordNoCache() { return list_->FillTable(); }

    // --- Sorting ---
    //
    // Field names separated by ";" or ",", each with options: ASC or DESC; CS, CIS (no
    // regard to case) or BIN. An empty text brings back the fetch order. EError "Invalid
    // IndexFieldNames format!" or "Field %s not found".
    void SetIndexFieldNames(std::string_view names);
    const std::string& IndexFieldNames() const { return indexFieldNames_; }
    const std::vector<TSortColumn>& IndexFields() const { return *indexFields_; }
    int CompareRecords(uint8_t* record1, uint8_t* record2);
    virtual void SortItems();

    // --- Cached updates: changes wait in the cache until they are applied ---
    //
    // Apply hands each change to OnApplyRecord; commit applies what is left and makes
    // the applied ones final; restore makes applied changes pending again.
    void SetCachedUpdates(bool on);  // off: cancels what is pending
    void ApplyUpdates(TUpdateRecKinds kinds = ukAll);
    void CommitUpdates();
    void CancelUpdates();
    void RestoreUpdates();
    void RevertRecord();  // of the current record
    bool GetUpdatesPending() const;
    bool HasPendingUpdateOrDelete() const;
    TItemStatus GetUpdateStatus() const { return currentItem_ ? currentItem_->Status : isUnmodified; }
    TUpdateRecAction GetUpdateResult() const { return currentItem_ ? currentItem_->UpdateResult : urNone; }
    // The buffers in which OnApplyRecord finds the new and the old record.
    void SetItemBuffers(uint8_t* newBuf, uint8_t* oldBuf) {
        newItemBuf_ = newBuf;
        oldItemBuf_ = oldBuf;
    }
    void DiscardRecordUpdate(const uint8_t* record);
    // Moves off a hidden record; then copies the record as it was before its change.
    void MoveToAvailableRecord(uint8_t* record);

protected:
    // Brings more rows, before the first record or behind the last. False when none came.
    virtual bool FetchBlock(bool /*fetchBack*/) { return false; }

    // Makes the first `count` records of a fetched block the next ones of the list, or with
    // `fetchBack` the ones before the first. The memory of the rest is given back, so the
    // block may move. `replace` frees the older records and their
    // blocks first: for caches that hold one block at a time. Where changes wait in the
    // cache, nothing is freed. REQUIRES: count > 0.
    void LinkBlock(TBlock* block, uint32_t count, bool fetchBack = false, bool replace = false);
    // Releases what the records of a block point at, before the block is freed or filled
    // again.
    void FreeBlockValues(TBlock* block);

    bool HasChanges() const { return !cacheItems_.empty(); }  // applied ones included
    void DeleteItem(TItem* item);                             // with its values

    virtual void CheckIndexFieldNames() {}  // may refuse index fields
    virtual void InitSortColumn(TSortColumn&) {}

    void InitData() override;
    void FreeData() override;
    void CreateInternalObjects() override;
    void SettleRecords() override;
    void LeaveItem(TItem* item) override;

    std::shared_ptr<TRecordList> list_;  // a view has that of its source
    TItem* currentItem_ = nullptr;

private:
    struct TLent {                      // while a change is being written to the data source:
        uint8_t* Record = nullptr;      // the caller's buffer,
        const TItem* Edited = nullptr;  //   and the record that it will replace
    };

    TItem* Prev(const TItem* item) const { return list_->Prev(item); }
    TItem* Rollback(const TItem* item) const { return BlockMan().Rollback(item); }
    std::shared_ptr<TRecordList> MakeList();
    bool NeedsVisit() const;
    void FreeRecord(TItem* item);
    bool WriteOut(void (TMemData::*write)(uint8_t*), uint8_t* record, TLent lent);
    void FreeLentRecord();
    TMemData* Source() const { return static_cast<TMemData*>(parent_); }
    bool SourceDoes(const std::function<void(TMemData&)>& edit);
    bool FetchNext(TItem*& item, bool fetchBack = false);
    void JudgeAnew(TItem* item);
    void JudgeAllAnew();
    bool IsFiltered() const { return IsFilterActive() || FinalFilterFunc; }
    bool JudgeRecord(TItem* item);
    TRecBookmark GetPlace() const;  // without a number
    bool HasItem(const TRecBookmark& bookmark) const;

    void UpdateIndexFields();
    void ClearIndexFields();
    void MoveSortedItem(TItem* item);
    uint8_t* CalcBuffer(TBytes& buffer, const uint8_t* record);

    using TCacheItems = std::map<uint32_t, TCacheItem>;  // numbered in the order they were made
    void AddCacheItem(TItem* item);
    TCacheItems::iterator FindCacheItem(const TItem* item);
    void RemoveCacheItem(TCacheItems::iterator entry);  // the end: nothing
    bool KeepBlobs(TItem* item);
    TItem* CopyItem(TItem* source);
    void FreeCopy(TItem*& item);
    void FreeRollback(TItem* item);
    void PrepareCachedUpdate(TItem* item);
    bool CachedDelete();
    void RevertItemData(TItem* item);
    void RevertItem(TItem* item);
    void ApplyItem(uint32_t number, TUpdateRecAction& action);
    void FillItemBuffers(TItem* item);
    void FreeItemBuffers();
    void SetUpdateResult(TCacheItem& entry, TUpdateRecAction result);

    int32_t refreshIteration_ = 0;
    std::shared_ptr<std::vector<TSortColumn>> indexFields_;
    TCacheItems cacheItems_;
    uint32_t lastCacheNumber_ = 0;
    std::string indexFieldNames_;
    bool indexFieldsFailed_ = false;
    bool origOrderSaved_ = false;
    TItem* fetchedFirst_ = nullptr;  // what LinkBlock added last
    TItem* fetchedLast_ = nullptr;
    TItem* postedItem_ = nullptr;  // FilterFunc doesn't judge it meanwhile
    TLent lent_;
    TBytes calcRecBuf_, calcRecBuf2_;
    uint8_t* newItemBuf_ = nullptr;
    uint8_t* oldItemBuf_ = nullptr;
    bool itemBuffersFilled_ = false;  // they hold references
};

}  // namespace lumaris
