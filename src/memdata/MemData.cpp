// The list of records, navigation, editing, the filter's verdicts and record numbers.
// Sorting is in Sorting.cpp, cached updates in CachedUpdates.cpp.
#include "memdata/MemData.h"

#include <algorithm>
#include <atomic>

#include "memdata/Expression.h"

namespace lumaris {
namespace {

int32_t NextIteration() {
    static std::atomic<int32_t> iteration{0};
    return ++iteration;
}

// Gives a variable a value until the end of the block.
template <class T>
class TMeanwhile {
public:
    TMeanwhile(T& variable, T value) : variable_(variable), old_(std::exchange(variable, value)) {}
    ~TMeanwhile() { variable_ = old_; }
    TMeanwhile(const TMeanwhile&) = delete;

private:
    T& variable_;
    T old_;
};

constexpr int32_t ShortWay = 100;  // records that get new numbers at once

void CheckCurrent(const TItem* item) {
    if (!item) throw EAssertionFailed("No current record (MemData)");
}

}  // namespace

TMemData::TMemData(const TTypeRules& rules)
    : TData(rules),
      blockMan_(std::make_shared<TBlockManager>()),
      refreshIteration_(NextIteration()),
      indexFields_(std::make_shared<std::vector<TSortColumn>>()),
      cacheItems_(std::make_shared<TCacheItems>()) {}

TMemData::~TMemData() { CloseAtEnd(); }

void TMemData::CreateInternalObjects() {
    TData::CreateInternalObjects();
    blockMan_ = std::make_shared<TBlockManager>();
    indexFields_ = std::make_shared<std::vector<TSortColumn>>();
    cacheItems_ = std::make_shared<TCacheItems>();
    indexFieldNames_.clear();
    firstItem_ = lastItem_ = currentItem_ = nullptr;
}

void TMemData::InitData() {
    firstItem_ = lastItem_ = currentItem_ = nullptr;
    origOrderSaved_ = false;
    recordNoCache_.clear();
    numbered_ = true;
    if (!IsAttached()) refreshIteration_ = NextIteration();
    TData::InitData();
}

// Text in the heap goes with its pages; only other values, and buffers above the size of
// a page, make a walk through the records necessary.
bool TMemData::NeedsVisit() const {
    return std::any_of(FieldDescs().begin(), FieldDescs().end(), [&](const auto& field) {
        return field->IsByRef && field->InRecord() &&
               (!IsHeapDataType(field->DataType) || StringHeap().HasLargeBuffers());
    });
}

void TMemData::FreeRecord(TItem* item) {
    FreeComplexFields(item->Record(), true);
    if (TItem* old = Rollback(item)) FreeComplexFields(old->Record(), true);
}

void TMemData::FreeData() {
    if (!IsAttached()) {
        if (!StringHeap().HasLargeBuffers()) StringHeap().Clear();
        if (NeedsVisit()) {
            for (TItem* item = firstItem_; item; item = Next(item)) FreeRecord(item);
            for (auto& [number, entry] : *cacheItems_)
                if (entry.RestoreItem) FreeComplexFields(entry.RestoreItem->Record(), true);
        }
        cacheItems_->clear();
        StringHeap().Clear();
        BlockMan().FreeAllBlocks();
    }
    InitData();
}

void TMemData::InitFields() {
    TData::InitFields();
    BlockMan().SetRecordSize(RecordSize());
    UpdateIndexFields();
}

void TMemData::ClearFields() {
    ClearIndexFields();
    TData::ClearFields();
}

void TMemData::Reopen() {
    TData::Reopen();
    if (!GetFilterText().empty()) FilterUpdated();
    if (!IndexFields().empty()) SortItems();
}

// Views

void TMemData::AttachToData(TData* source) {
    TData::AttachToData(source);
    if (!source) return;
    auto& data = static_cast<TMemData&>(*source);
    blockMan_ = data.blockMan_;
    indexFields_ = data.indexFields_;
    indexFieldNames_ = data.indexFieldNames_;
    cacheItems_ = data.cacheItems_;
    refreshIteration_ = data.refreshIteration_;
    origOrderSaved_ = data.origOrderSaved_;
    firstItem_ = data.firstItem_;
    lastItem_ = data.lastItem_;
    currentItem_ = nullptr;
    bof_ = true;
    eof_ = !lastItem_;
    active_ = true;
}

void TMemData::DetachFromData() {
    active_ = false;
    TData::DetachFromData();
}

void TMemData::SyncPosition() {
    if (parent_) {
        const auto& data = static_cast<const TMemData&>(*parent_);
        firstItem_ = data.firstItem_;
        lastItem_ = data.lastItem_;
        recordNo_ = data.recordNo_;
        recordCount_ = data.recordCount_;
        numbered_ = data.numbered_;
        origOrderSaved_ = data.origOrderSaved_;
        recordNoCache_.clear();
    }
    SyncViews();
}

void TMemData::LeaveItem(TItem* item) {
    if (!item) {
        firstItem_ = lastItem_ = currentItem_ = nullptr;
        replaced_ = true;
    } else if (item == currentItem_) {
        currentItem_ = Next(item) ? Next(item) : Prev(item);
    }
    TData::LeaveItem(item);
}

// The list

void TMemData::Link(TItem* first, TItem* last, TItem* next) {
    TItem* before = next ? Prev(next) : lastItem_;
    BlockMan().SetPrev(first, before);
    BlockMan().SetNext(last, next);
    if (before) BlockMan().SetNext(before, first);
    else firstItem_ = first;
    if (next) BlockMan().SetPrev(next, last);
    else lastItem_ = last;
}

void TMemData::Unlink(TItem* item) {
    TItem *before = Prev(item), *next = Next(item);
    if (before) BlockMan().SetNext(before, next);
    else firstItem_ = next;
    if (next) BlockMan().SetPrev(next, before);
    else lastItem_ = before;
}

TItem* TMemData::AppendItem() {
    TItem* item = BlockMan().AllocItem();
    Link(item, item, nullptr);
    const TItem* before = KeptBefore(item);
    item->Order = before ? before->Order + 1 : 1;
    recordNoCache_.clear();
    return item;
}

void TMemData::DeleteItem(TItem* item) {
    if (!item) return;
    recordNoCache_.clear();
    LeaveItem(item);
    Unlink(item);
    if (!firstItem_) bof_ = eof_ = true;
    FreeRecord(item);
    if (TItem* old = Rollback(item)) BlockMan().FreeItem(old);
    BlockMan().FreeItem(item);
}

void TMemData::LinkBlock(TBlock* block, uint32_t count, bool fetchBack, bool replace) {
    TBlockManager& blocks = BlockMan();
    if (replace && firstItem_ && cacheItems_->empty()) {
        for (TItem* item = firstItem_; item; item = Next(item)) FreeRecord(item);
        blocks.FreeAllBlocks(block);
        LeaveItem(nullptr);
    }
    for (uint32_t i = count; i < block->ItemCount; ++i) FreeComplexFields(blocks.Record(block, i), true);

    const int32_t order = !fetchBack ? recordCount_ + 1 - recordNo_
                                     : (firstItem_ ? firstItem_->Order : recordCount_ + 1) - int32_t(count);
    block = blocks.TakeItems(block, count, order);
    Link(blocks.Item(block, 0), blocks.Item(block, count - 1), fetchBack ? firstItem_ : nullptr);
    if (!fetchBack) {
        if (OnGetCachedBuffer && CalcRecordSize() == 0)
            for (uint32_t i = 0; i < count; ++i) OnGetCachedBuffer(blocks.Record(block, i), nullptr);
        uint32_t kept = count;
        if (IsFiltered()) {
            kept = 0;
            for (uint32_t i = 0; i < count; ++i) {
                TItem* item = blocks.Item(block, i);
                item->Order = OmitRecord(item) ? 0 : order + int32_t(kept++);
            }
        }
        recordCount_ += int32_t(kept);
    }
    recordNoCache_.clear();
    SyncViews();
}

void TMemData::FreeBlockValues(TBlock* block) {
    if (!HasComplexFields()) return;
    for (uint32_t i = 0; i < block->ItemCount; ++i) FreeComplexFields(BlockMan().Record(block, i), true);
}

// Navigation

// The first record of the next block, or nullptr at the end of the data.
TItem* TMemData::FetchNext() {
    TItem* last = lastItem_;
    replaced_ = false;
    if (!FetchBlock(false)) return nullptr;
    return last && !replaced_ ? Next(last) : firstItem_;
}

void TMemData::SetCurrentItem(TItem* item) {
    currentItem_ = item;
    bof_ = eof_ = false;
}

void TMemData::GetNextRecord(uint8_t* record) {
    if (GetEof() && !(bof_ && firstItem_)) return;
    TItem* item = currentItem_ ? Next(currentItem_) : firstItem_;
    for (;; item = Next(item)) {
        if (!item && !(item = FetchNext())) {
            currentItem_ = nullptr;
            eof_ = true;
            bof_ = !firstItem_;
            return;
        }
        if (!OmitRecord(item)) break;
    }
    SetCurrentItem(item);
    if (record) GetRecord(record);
}

void TMemData::GetPriorRecord(uint8_t* record) {
    if (GetBof()) return;
    TItem* item = currentItem_ ? Prev(currentItem_) : lastItem_;
    for (;; item = Prev(item)) {
        if (!item) {
            const TItem* first = firstItem_;
            replaced_ = false;
            if (FetchBlock(true)) item = first && !replaced_ ? Prev(first) : lastItem_;
        }
        if (!item) {
            currentItem_ = nullptr;
            bof_ = true;
            eof_ = !lastItem_;
            return;
        }
        if (!OmitRecord(item)) break;
    }
    SetCurrentItem(item);
    if (record) GetRecord(record);
}

void TMemData::GetRecord(uint8_t* record) {
    if (GetEof() || GetBof()) return;
    if (!currentItem_ || OmitRecord(currentItem_)) GetNextRecord(record);
    else std::memcpy(record, currentItem_->Record(), size_t(RecordSize()));
}

void TMemData::SetToBegin() {
    currentItem_ = nullptr;
    bof_ = true;
    if (lastItem_) eof_ = false;
}

void TMemData::SetToEnd() {
    currentItem_ = nullptr;
    eof_ = true;
    if (firstItem_) bof_ = false;
}

TRecBookmark TMemData::GetBookmark() {
    if (!currentItem_) return {refreshIteration_, nullptr, 0, -1};
    return {refreshIteration_, currentItem_, BlockMan().Serial(currentItem_), NumberOf(currentItem_)};
}

void TMemData::SetToBookmark(const TRecBookmark& bookmark) {
    if (HasItem(bookmark)) SetCurrentItem(bookmark.Item);
    else TData::SetToBookmark(bookmark);
}

bool TMemData::HasItem(const TRecBookmark& bookmark) const {
    return bookmark.RefreshIteration == refreshIteration_ && bookmark.Item &&
           BlockMan().IsItem(bookmark.Item, bookmark.Serial);
}

bool TMemData::BookmarkValid(const TRecBookmark* bookmark) {
    if (!bookmark) return false;
    if (bookmark->RefreshIteration == refreshIteration_) return HasItem(*bookmark) && !OmitRecord(bookmark->Item);
    return bookmark->Order != -1 && bookmark->Order <= GetRecordCount();
}

int TMemData::CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) {
    if (!a || !b || !HasItem(*a) || !HasItem(*b)) return TData::CompareBookmarks(a, b);
    return (NumberOf(a->Item) > NumberOf(b->Item)) - (NumberOf(a->Item) < NumberOf(b->Item));
}

// Editing

void TMemData::PutRecord(const uint8_t* record) {
    CheckCurrent(currentItem_);
    recordNoCache_.clear();
    currentItem_->FilterResult = fsNotChecked;
    std::memcpy(currentItem_->Record(), record, size_t(RecordSize()));
}

void TMemData::AppendRecord(uint8_t* record) {
    SetToEnd();
    InsertRecord(record);
}

void TMemData::InsertRecord(uint8_t* record) {
    if (!CachedUpdates()) DoInsertRecord(record);

    TItem* next = currentItem_ ? currentItem_ : GetEof() ? nullptr : firstItem_;
    TItem* item = BlockMan().AllocItem();
    Link(item, item, next);
    SetCurrentItem(item);
    PutRecord(record);
    if (CachedUpdates()) item->Status = isAppended;
    bool isOmitted;
    try {
        isOmitted = OmitRecord(item);
    } catch (...) {  // the values are still the caller's
        LeaveItem(item);
        Unlink(item);
        BlockMan().FreeItem(item);
        throw;
    }
    CommitBlobs(record);
    MoveSortedItem(item);
    if (CachedUpdates()) AddCacheItem(item);
    ShiftNumbers(item, isOmitted ? 0 : 1);
}

void TMemData::CommitBlobs(uint8_t* record) {
    if (!HasBlobFields()) return;
    for (const auto& field : FieldDescs())
        if (field->IsBlob && field->InRecord())
            if (auto* blob = static_cast<TBlob*>(SlotObject(field->Value(record)))) blob->Commit();
}

void TMemData::UpdateRecord(uint8_t* record) {
    CheckCurrent(currentItem_);
    const bool wasOmitted = OmitRecord(currentItem_);
    if (CachedUpdates()) PrepareCachedUpdate(currentItem_);
    else DoUpdateRecord(record);

    oldValuesMode_ = false;
    const bool moves = !IndexFields().empty() && CompareRecords(record, currentItem_->Record()) != 0;
    const TBytes old(currentItem_->Record(), currentItem_->Record() + RecordSize());
    PutRecord(record);
    bool isOmitted;
    try {
        isOmitted = OmitRecord(currentItem_);
    } catch (...) {  // the new values are still the caller's
        PutRecord(old.data());
        throw;
    }
    if (moves) MoveSortedItem(currentItem_);
    if (moves || isOmitted != wasOmitted) CountChange(wasOmitted - isOmitted);
}

void TMemData::PostRecord(uint8_t* record) {
    if (!FilterFunc) return TData::PostRecord(record);

    {
        // The record stays where the caller can see it until the post is through.
        TMeanwhile posting(postedItem_, currentItem_);
        TData::PostRecord(record);
    }
    if (!currentItem_) return;
    currentItem_->FilterResult = fsNotChecked;
    if (OmitRecord(currentItem_)) RenumberAll();
}

void TMemData::DeleteRecord() {
    CheckCurrent(currentItem_);
    if (!CachedUpdates()) {
        PrepareRecordCopy(currentItem_->Record());
        DoDeleteRecord(currentItem_->Record());
    }
    replaced_ = false;
    // The row behind the last one takes its place.
    if (!Next(currentItem_)) FetchBlock(false);
    if (replaced_) {
        --recordNo_;
        --recordCount_;
        currentItem_ = firstItem_;
    } else if (CachedUpdates()) {
        CachedDelete();
    } else {
        TItem* next = Next(currentItem_);
        const bool wasOmitted = OmitRecord(currentItem_);
        DeleteItem(currentItem_);
        ShiftNumbers(next, wasOmitted ? 0 : -1);
    }
}

void TMemData::MoveToAvailableRecord(uint8_t* record) {
    if (GetEof() || GetBof() || !currentItem_) return;
    if (OmitRecord(currentItem_)) GetNextRecord(record);
    if (!currentItem_) return;
    const TItem* old = Rollback(currentItem_);
    std::memcpy(record, (old ? old : currentItem_)->Record(), size_t(RecordSize()));
}

// The filter

void TMemData::SetExprRecBuf(uint8_t* record) { exprRecBuf_ = record ? record : CurrentRecord(); }

bool TMemData::IsFilterActive() const {
    return CachedUpdates() || FilterFunc || ExtraFilterFunc || (filter_ && filter_->Root());
}

bool TMemData::OmitRecord(TItem* item) {
    if (!item) return true;
    if (!IsFiltered()) return false;
    if (item->FilterResult != fsNotChecked && !IgnoreFilterCache) return item->FilterResult == fsOmitted;
    const bool isOmitted = !JudgeRecord(item);
    if (!IgnoreFilterCache) item->FilterResult = isOmitted ? fsOmitted : fsNotOmitted;
    return isOmitted;
}

bool TMemData::JudgeRecord(TItem* item) {
    if (CachedUpdates() && !(filterItemTypes_ >> item->Status & 1)) return false;

    TMeanwhile judging(judging_, true);
    const TExpressionNode* root = filter_ ? filter_->Root() : nullptr;
    const bool wantsCalculated = FilterFunc || ExtraFilterFunc || (root && filter_->UsesCalcFields());
    exprRecBuf_ = CalcRecordSize() > 0 && wantsCalculated ? CalcBuffer(calcRecBuf_, item->Record()) : item->Record();
    if (FilterFunc && item != postedItem_ && !FilterFunc(exprRecBuf_)) return false;
    if (ExtraFilterFunc && !ExtraFilterFunc(exprRecBuf_)) return false;
    if (root) {
        const TVariant verdict = EvaluateExpression(*root);
        if (!verdict.HasValue() || !verdict.AsBool()) return false;
    }
    return !FinalFilterFunc || FinalFilterFunc(exprRecBuf_);
}

uint8_t* TMemData::CalcBuffer(TBytes& buffer, const uint8_t* record) {
    buffer.resize(size_t(RecordSize()) + CalcRecordSize());
    if (OnGetCachedBuffer) OnGetCachedBuffer(buffer.data(), record);
    else std::memcpy(buffer.data(), record, size_t(RecordSize()));
    return buffer.data();
}

void TMemData::FilterUpdated() {
    for (TItem* item = firstItem_; item; item = Next(item)) item->FilterResult = fsNotChecked;
    RenumberAll();
    eof_ = GetRecordCount() == 0;
}

void TMemData::SetFilterItemTypes(uint8_t types) {
    if (types == filterItemTypes_) return;
    TData::SetFilterItemTypes(types);
    if (Active()) FilterUpdated();
}

// Record numbers

// The nearest record that the filter keeps before `item`, or before the end.
TItem* TMemData::KeptBefore(TItem* item) {
    item = item ? Prev(item) : lastItem_;
    while (item && OmitRecord(item)) item = Prev(item);
    return item;
}

void TMemData::RenumberAll() {
    recordNoCache_.clear();
    numbered_ = true;
    recordNo_ = recordCount_ = 0;
    for (TItem* item = firstItem_; item; item = Next(item)) item->Order = OmitRecord(item) ? 0 : ++recordCount_;
    SyncViews();
}

void TMemData::Renumber() {
    if (judging_) return;  // a filter sees the numbers as they were
    auto* source = static_cast<TMemData*>(parent_);
    if (source && !source->numbered_) source->Renumber();
    if (!numbered_) RenumberAll();
}

// After a change that moved the numbers of many records. Thousands may follow before
// somebody asks for a number.
void TMemData::CountChange(int change) {
    recordNoCache_.clear();
    recordCount_ += change;
    numbered_ = false;
    SyncViews();
}

// After one record came in at `from` (change 1) or went in front of it (-1). Only the
// shorter side gets new numbers: towards the start, the offset moves instead.
void TMemData::ShiftNumbers(TItem* from, int change) {
    recordNoCache_.clear();
    if (!firstItem_) recordNo_ = 0;
    if (change == 0) return SyncViews();
    if (!numbered_) return CountChange(change);
    const TItem* before = KeptBefore(from);
    int32_t number = before ? NumberOf(before) : 0;
    if (CachedUpdates() && std::min(number, recordCount_ - number) > ShortWay) return CountChange(change);
    recordCount_ += change;
    if (number >= recordCount_ / 2) {
        for (TItem* item = from; item; item = Next(item)) item->Order = OmitRecord(item) ? 0 : ++number - recordNo_;
    } else {
        recordNo_ += change;
        if (change > 0) from->Order = ++number - recordNo_;
        for (TItem* item = from ? Prev(from) : lastItem_; item; item = Prev(item))
            if (!OmitRecord(item)) item->Order -= change;
    }
    SyncViews();
}

int32_t TMemData::FillRecordNoCache() {
    if (recordNoCache_.empty()) {
        recordNoCache_.reserve(size_t(std::max(recordCount_, 0)));
        for (TItem* item = firstItem_; item; item = Next(item))
            if (!OmitRecord(item)) recordNoCache_.push_back(item);
    }
    return int32_t(recordNoCache_.size());
}

void TMemData::SetRecNo(int32_t number) {
    if (!firstItem_ || number < 1) return;
    if (size_t(number) <= recordNoCache_.size()) return SetCurrentItem(recordNoCache_[size_t(number) - 1]);

    // From the nearest of the first record, the current one and the last one.
    TItem* item = firstItem_;
    int32_t distance = number;
    TItem* current = currentItem_ && !OmitRecord(currentItem_) ? currentItem_ : nullptr;
    for (TItem* start : {current, KeptBefore(nullptr)}) {
        if (!start || std::abs(number - NumberOf(start)) >= distance) continue;
        item = start;
        distance = std::abs(number - NumberOf(start));
    }
    const bool forward = item == firstItem_ || NumberOf(item) <= number;
    while (item && (OmitRecord(item) || NumberOf(item) != number)) {
        item = forward ? Next(item) : Prev(item);
        if (!item && forward) item = FetchNext();
    }
    if (item) SetCurrentItem(item);
}

}  // namespace lumaris
