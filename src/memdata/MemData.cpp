// The list of records, navigation, editing, the filter's verdicts and record numbers.
// Sorting is in Sorting.cpp, cached updates in CachedUpdates.cpp.
#include "memdata/MemData.h"

#include <algorithm>
#include <atomic>

#include "memdata/Expression.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {
namespace {

// Keeps records as a list of items and moves a cursor made of currentItem_, bof_ and eof_ over
// them, fetching further blocks when the list runs out. Edits made through a view are carried out
// by its source; without cached updates they go to the data source first and to the list
// afterwards. The filter's verdict is kept in each item until JudgeAnew or JudgeAllAnew drops it,
// and navigation skips omitted items. The numbers drawn here go into refreshIteration_, are shared
// by all instances and start at 1, so a bookmark can tell whether its item pointer belongs to the
// present data.
int32_t NextIteration() {
    static std::atomic<int32_t> iteration{0};
    return ++iteration;
}

void CheckCurrent(const TItem* item) {
    if (!item) throw EAssertionFailed("No current record (MemData)");
}

}  // namespace

TMemData::TMemData(const TTypeRules& rules)
    : TData(rules),
      list_(MakeList()),
      refreshIteration_(NextIteration()),
      indexFields_(std::make_shared<std::vector<TSortColumn>>()) {}

// Closing has to start here: once the base destructor runs, virtual calls no longer reach this
// class and its members are gone.
TMemData::~TMemData() { CloseAtEnd(); }

// The list keeps a pointer to its maker for the verdicts. A view that shares the list therefore
// gets the verdicts of its source, and the maker must exist as long as the list asks for them.
std::shared_ptr<TRecordList> TMemData::MakeList() {
    return std::make_shared<TRecordList>([this](TItem* item) { return OmitRecord(item); });
}

void TMemData::CreateInternalObjects() {
    TData::CreateInternalObjects();
    // New objects instead of cleared ones, because after AttachToData the old list and index
    // columns may be shared with a source, which must keep its contents.
    list_ = MakeList();
    indexFields_ = std::make_shared<std::vector<TSortColumn>>();
    indexFieldNames_.clear();
    currentItem_ = nullptr;
}

void TMemData::InitData() {
    list_->Clear();
    origOrderSaved_ = false;
    // Bookmarks taken earlier carry the old number, so HasItem turns them down without looking at
    // their item.
    refreshIteration_ = NextIteration();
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

// Gives up the values that the record and its rollback copy refer to. The memory of the items
// stays, so a loop may still call Next on an item after this.
void TMemData::FreeRecord(TItem* item) {
    FreeComplexFields(item->Record(), true);
    if (TItem* old = Rollback(item)) FreeComplexFields(old->Record(), true);
}

// The order matters: the lent record is compared with the edited one and goes first, then the
// values the records refer to, then the cursor and the cache entries, and only then the blocks
// that hold the items.
void TMemData::FreeData() {
    FreeItemBuffers();
    FreeLentRecord();
    // Without large buffers the whole text heap can go at once, and NeedsVisit looks for other
    // references only. With them the records must be walked while the heap still exists; the
    // second Clear then takes the rest.
    if (!StringHeap().HasLargeBuffers()) StringHeap().Clear();
    if (NeedsVisit()) {
        for (TItem* item = GetFirstItem(); item; item = Next(item)) FreeRecord(item);
        // Restore items aren't reached by the walk through the list, so their values are freed
        // separately.
        for (auto& [number, entry] : cacheItems_)
            if (entry.RestoreItem) FreeComplexFields(entry.RestoreItem->Record(), true);
    }
    LeaveItem(nullptr);
    cacheItems_.clear();
    StringHeap().Clear();
    BlockMan().FreeAllBlocks();
    InitData();
}

void TMemData::InitFields() {
    const TEpoch::TMark mark = rows_.Mark();
    TData::InitFields();
    // The base call may end with these rows closed or replaced; then the sizes and index fields
    // below are no longer this call's business.
    if (!mark.IsCurrent()) return;
    // Comes after the base call, which has set up the fields that determine the record size.
    BlockMan().SetRecordSize(RecordSize());
    UpdateIndexFields();
}

void TMemData::ClearFields() {
    if (active_ || opening_) FreeData();  // without fields nobody can read the records, or free them
    ClearIndexFields();
    TData::ClearFields();
}

void TMemData::SettleRecords() {
    TData::SettleRecords();
    if (IsFiltered()) JudgeAllAnew();
    if (!IndexFields().empty()) SortItems();
}

// Views

void TMemData::AttachToData(TData* source) {
    TData::AttachToData(source);
    if (!source) return;
    auto& data = static_cast<TMemData&>(*source);
    // List and index columns are shared, not copied, so edits and sorting in the source show in
    // the view. The cursor belongs to the view alone.
    list_ = data.list_;
    indexFields_ = data.indexFields_;
    indexFieldNames_ = data.indexFieldNames_;
    // With the same iteration, bookmarks are valid in both view and source, which SourceDoes
    // relies on when it hands places over.
    refreshIteration_ = data.refreshIteration_;
    currentItem_ = nullptr;
    bof_ = true;
    eof_ = !GetLastItem();
    active_ = true;
}

void TMemData::DetachFromData() {
    active_ = false;
    TData::DetachFromData();
}

// Must be called while the item is still linked, since its neighbours are read here. Leaving B in
// A, B, C puts the cursor on C; leaving C puts it on B. Null means that all items go.
void TMemData::LeaveItem(TItem* item) {
    if (!item) currentItem_ = nullptr;
    else if (item == currentItem_) currentItem_ = Next(item) ? Next(item) : Prev(item);
    TData::LeaveItem(item);
}

// Whoever edits through a view edits the source's records, where the view stands. False when
// this is no view.
bool TMemData::SourceDoes(const std::function<void(TMemData&)>& edit) {
    TMemData* source = Source();
    if (!source) return false;
    struct TVisit {  // the source goes back afterwards
        TMemData &View, &Source;
        // These members are initialized before the constructor's body runs, so they hold the
        // source's own cursor, not the view's that Move puts there.
        TRecBookmark Place = Source.GetPlace();
        bool Bof = Source.bof_, Eof = Source.eof_;
        TVisit(TMemData& view, TMemData& source) : View(view), Source(source) { Move(Source, View); }
        // Runs as well when the edit throws, so the source doesn't keep the view's cursor.
        ~TVisit() {
            if (View.parent_ != &Source) return;  // closed meanwhile
            Move(View, Source);
            // The old place is restored only if the data weren't reloaded and its item still
            // exists. A place without an item, before the first or behind the last record, needs
            // no such test.
            if (Place.RefreshIteration != Source.refreshIteration_ || (Place.Item && !Source.HasItem(Place))) return;
            Source.currentItem_ = Place.Item;
            Source.bof_ = Bof;
            Source.eof_ = Eof;
        }
        static void Move(TMemData& to, const TMemData& from) {
            to.currentItem_ = from.currentItem_;
            to.bof_ = from.bof_;
            to.eof_ = from.eof_;
        }
    } visit(*this, *source);
    edit(*source);
    return true;
}

// The list

void TMemData::DeleteItem(TItem* item) {
    // Has to precede the freeing below, because FreeLentRecord compares its references with those
    // of this item.
    if (item == lent_.Edited) FreeLentRecord();
    LeaveItem(item);
    list_->Remove(item);
    if (!GetFirstItem()) bof_ = eof_ = true;
    // Frees the values of the rollback copy too, so both items must still exist. The copy is found
    // through the item and is therefore released before it.
    FreeRecord(item);
    if (TItem* old = Rollback(item)) BlockMan().FreeItem(old);
    BlockMan().FreeItem(item);
}

void TMemData::LinkBlock(TBlock* block, uint32_t count, bool fetchBack, bool replace) {
    TBlockManager& blocks = BlockMan();
    // Old records are replaced only if there are no changes that would be lost; otherwise the new
    // block is added to them.
    if (replace && GetFirstItem() && !HasChanges()) {
        for (TItem* item = GetFirstItem(); item; item = Next(item)) FreeRecord(item);
        LeaveItem(nullptr);
        list_->Pass();
        // The new block is passed along because it has to survive the release of the others.
        blocks.FreeAllBlocks(block);
    }
    // Records from count on are not linked, so their values are freed here: with 25 items and a
    // count of 10, those are 10 to 24. Without complex fields the loop starts at its end and does
    // nothing.
    for (uint32_t i = HasComplexFields() ? count : block->ItemCount; i < block->ItemCount; ++i)
        FreeComplexFields(blocks.Record(block, i), true);
    // AddBlock may hand back another block, so the items below are taken from its result. The
    // count must be at least 1 for count - 1 to name an item.
    block = list_->AddBlock(block, count, fetchBack, IsFiltered());
    fetchedFirst_ = blocks.Item(block, 0);
    fetchedLast_ = blocks.Item(block, count - 1);
    if (!fetchBack && OnGetCachedBuffer && CalcRecordSize() == 0)
        for (uint32_t i = 0; i < count; ++i) OnGetCachedBuffer(blocks.Record(block, i), nullptr);
}

void TMemData::FreeBlockValues(TBlock* block) {
    if (!HasComplexFields()) return;
    for (uint32_t i = 0; i < block->ItemCount; ++i) FreeComplexFields(BlockMan().Record(block, i), true);
}

// Navigation

// Finds the next record on the way, none at the end of the data. False when an event of the fetch
// has closed these rows: then there is nothing to go on with.
bool TMemData::FetchNext(TItem*& item, bool fetchBack) {
    // A view has the source fetch, and reads the fetched items from there as well.
    TMemData& data = parent_ ? *Source() : *this;
    const TEpoch::TMark mark = rows_.Mark();
    item = nullptr;
    try {
        const bool hasMore = data.FetchBlock(fetchBack);
        if (!mark.IsCurrent()) return false;
        // The nearest record in the direction of travel: going back from record 51, a block with
        // 26 to 50 continues at 50.
        if (hasMore) item = fetchBack ? data.fetchedLast_ : data.fetchedFirst_;
    } catch (...) {
        // If the rows are gone, the cursor no longer belongs to this call and stays untouched.
        if (!mark.IsCurrent()) throw;
        // Whoever reads on in spite of the error doesn't fetch again and again.
        currentItem_ = nullptr;
        (fetchBack ? bof_ : eof_) = true;
        throw;
    }
    return true;
}

void TMemData::SetCurrentItem(TItem* item) {
    currentItem_ = item;
    bof_ = eof_ = false;
}

void TMemData::GetNextRecord(uint8_t* record) {
    // Both flags set means that there was no record at the last look. If the list has one by now,
    // reading goes on with the first instead of stopping.
    if (GetEof() && !(bof_ && GetFirstItem())) return;
    TItem* item = currentItem_ ? Next(currentItem_) : GetFirstItem();
    for (;; item = Next(item)) {
        // At the end of the list more records are fetched. A result of false leaves the cursor
        // alone; true without an item is the real end of the data.
        if (!item && !FetchNext(item)) return;
        if (!item) {
            currentItem_ = nullptr;
            eof_ = true;
            bof_ = !GetFirstItem();
            return;
        }
        if (!OmitRecord(item)) break;
    }
    SetCurrentItem(item);
    if (record) GetRecord(record);
}

void TMemData::GetPriorRecord(uint8_t* record) {
    if (GetBof()) return;
    // Without a current item the cursor is behind the last record, as after SetToEnd, so the way
    // back starts at the last item.
    TItem* item = currentItem_ ? Prev(currentItem_) : GetLastItem();
    for (;; item = Prev(item)) {
        if (!item && !FetchNext(item, true)) return;
        if (!item) {
            currentItem_ = nullptr;
            bof_ = true;
            eof_ = !GetLastItem();
            return;
        }
        if (!OmitRecord(item)) break;
    }
    SetCurrentItem(item);
    if (record) GetRecord(record);
}

void TMemData::GetRecord(uint8_t* record) {
    if (GetEof() || GetBof()) return;
    // A missing or omitted current record is replaced by the next accepted one; GetNextRecord then
    // calls back here to copy it.
    if (!currentItem_ || OmitRecord(currentItem_)) return GetNextRecord(record);
    // Before the copy, so that the caller's buffer gets the same blob references as the record.
    CreateMissingBlobs(currentItem_->Record());
    std::memcpy(record, currentItem_->Record(), size_t(RecordSize()));
}

// In an empty list eof_ is left as it is, so that both ends can hold at once. SetToEnd does the
// same for bof_.
void TMemData::SetToBegin() {
    currentItem_ = nullptr;
    bof_ = true;
    if (GetLastItem()) eof_ = false;
}

void TMemData::SetToEnd() {
    currentItem_ = nullptr;
    eof_ = true;
    if (GetFirstItem()) bof_ = false;
}

// Order stays -1, which BookmarkValid takes as having no record number. GetBookmark adds the
// number when the bookmark has to outlast a reload.
TRecBookmark TMemData::GetPlace() const {
    return {refreshIteration_, currentItem_, currentItem_ ? BlockMan().Serial(currentItem_) : 0, -1};
}

TRecBookmark TMemData::GetBookmark() {
    TRecBookmark bookmark = GetPlace();
    if (currentItem_) bookmark.Order = GetRecNo();
    return bookmark;
}

void TMemData::SetToBookmark(const TRecBookmark& bookmark) {
    if (HasItem(bookmark)) SetCurrentItem(bookmark.Item);
    else TData::SetToBookmark(bookmark);
}

bool TMemData::HasItem(const TRecBookmark& bookmark) const {
    // The iteration is compared first, since an item pointer from earlier data means nothing to
    // the present blocks.
    return bookmark.RefreshIteration == refreshIteration_ && bookmark.Item &&
           BlockMan().IsItem(bookmark.Item, bookmark.Serial);
}

// Within the same data the item must exist and pass the filter. After a reload only the number is
// left to go by: order 7 is invalid if there are now 5 records.
bool TMemData::BookmarkValid(const TRecBookmark* bookmark) {
    if (!bookmark) return false;
    if (bookmark->RefreshIteration == refreshIteration_) return HasItem(*bookmark) && !OmitRecord(bookmark->Item);
    return bookmark->Order != -1 && bookmark->Order <= GetRecordCount();
}

int TMemData::CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b) {
    if (!a || !b || !HasItem(*a) || !HasItem(*b)) return TData::CompareBookmarks(a, b);
    const int32_t left = list_->NumberOf(a->Item), right = list_->NumberOf(b->Item);
    // Gives -1, 0 or 1 without a subtraction of the numbers: for 3 and 8 it is 0 - 1.
    return (left > right) - (left < right);
}

// Editing

// Has a change written to the data source. False when that has closed or reopened the data. Else
// the current record is the same as before, if it is still there.
bool TMemData::WriteOut(void (TMemData::*write)(uint8_t*), uint8_t* record, TLent lent) {
    const TRecBookmark place = GetPlace();
    const TEpoch::TMark mark = rows_.Mark();
    {
        // For the time of the write, lent_ names the caller's buffer, so that FreeLentRecord can
        // find its values if the data are closed during the call.
        TMeanwhile lending(lent_, lent);
        (this->*write)(record);
    }
    if (!mark.IsCurrent()) return false;
    // Handlers may have moved the cursor during the write.
    if (HasItem(place)) currentItem_ = place.Item;
    return true;
}

// The data, or the edited record, goes before the values of the caller's buffer have come to a
// record. A value that the edited record holds too has one reference for both; a post gives the
// buffer references of its own, except for blobs.
void TMemData::FreeLentRecord() {
    // lent_ is emptied first, so that a second call finds nothing and can't free the same values
    // again.
    const TLent lent = std::exchange(lent_, {});
    if (!lent.Record || !HasComplexFields()) return;
    for (const auto& field : FieldDescs()) {
        if (!field->IsByRef || !field->InRecord()) continue;
        uint8_t* slot = field->Value(lent.Record);
        const bool isShared = lent.Edited && SlotObject(slot) == SlotObject(field->Value(lent.Edited->Record())) &&
                              (field->IsBlob || !oldValuesMode_);
        // The edited record still owns the shared reference and will release it; freeing it here
        // too would release it twice. The buffer merely forgets it.
        if (isShared) Store<void*>(slot, nullptr);
        else FreeComplexField(lent.Record, *field);
    }
}

void TMemData::PutRecord(const uint8_t* record) {
    CheckCurrent(currentItem_);
    if (SourceDoes([&](TMemData& source) { source.PutRecord(record); })) return;
    // The bytes are copied with the references in them, and no new ones are taken. From here the
    // record holds the caller's values, which is why the error paths of the callers don't free
    // them.
    std::memcpy(currentItem_->Record(), record, size_t(RecordSize()));
    JudgeAnew(currentItem_);
}

void TMemData::AppendRecord(uint8_t* record) {
    SetToEnd();
    InsertRecord(record);
}

void TMemData::InsertRecord(uint8_t* record) {
    if (SourceDoes([&](TMemData& source) { source.InsertRecord(record); })) return;
    // The data source comes first: if it throws or the rows are closed, the list hasn't been
    // touched.
    if (!CachedUpdates() && !WriteOut(&TMemData::DoInsertRecord, record, {record})) return;

    TItem* item = BlockMan().AllocItem();
    // The new item goes before the current one. Without a current one it goes to the end if the
    // cursor is there, as AppendRecord arranges, else before the first.
    list_->Insert(item, currentItem_ ? currentItem_ : GetEof() ? nullptr : GetFirstItem());
    // PutRecord writes to the current item, so the new one has to be current first.
    SetCurrentItem(item);
    if (CachedUpdates()) item->Status = isAppended;
    try {
        PutRecord(record);
        // Called for its effect, not its result: a filter that throws does so inside this try,
        // where the insertion can still be undone.
        OmitRecord(item);
        MoveSortedItem(item);
    } catch (...) {  // the values are still the caller's
        LeaveItem(item);
        list_->Remove(item);
        BlockMan().FreeItem(item);
        throw;
    }
    CommitBlobs(record);
    if (CachedUpdates()) AddCacheItem(item);
}

void TMemData::UpdateRecord(uint8_t* record) {
    CheckCurrent(currentItem_);
    if (SourceDoes([&](TMemData& source) { source.UpdateRecord(record); })) return;
    // Read before PrepareCachedUpdate, since the error path must know whether the cache entry and
    // rollback copy come from this call.
    const bool isFirstChange = CachedUpdates() && currentItem_->Status == isUnmodified;
    if (CachedUpdates()) {
        PrepareCachedUpdate(currentItem_);
    } else {
        const TRecBookmark place = GetPlace();
        if (!WriteOut(&TMemData::DoUpdateRecord, record, {record, currentItem_})) return;
        // WriteOut vouches only for the rows as a whole; the record itself may have been deleted
        // by a handler.
        if (!HasItem(place)) throw EError("The record has been deleted while it was updated");
    }

    oldValuesMode_ = false;
    // A plain copy of the bytes, references included, with which the error path puts the old
    // values back.
    const TBytes old(currentItem_->Record(), currentItem_->Record() + RecordSize());
    try {
        PutRecord(record);
        OmitRecord(currentItem_);
        MoveSortedItem(currentItem_);
    } catch (...) {  // the new values are still the caller's
        // Only what this call has created is removed. After an earlier cached change, the entry
        // and the rollback copy belong to that change and must stay.
        if (isFirstChange) {
            RemoveCacheItem(FindCacheItem(currentItem_));
            FreeRollback(currentItem_);
            currentItem_->Status = isUnmodified;
        }
        PutRecord(old.data());
        throw;
    }
    if (CachedUpdates()) KeepBlobs(currentItem_);
}

void TMemData::PostRecord(uint8_t* record) {
    if (SourceDoes([&](TMemData& source) { source.PostRecord(record); })) return;
    if (!FilterFunc) return TData::PostRecord(record);

    {
        // The record stays where the caller can see it until the post is through.
        TMeanwhile posting(postedItem_, currentItem_);
        TData::PostRecord(record);
    }
    // postedItem_ is reset by now, so FilterFunc has its say again and the record may drop out of
    // view.
    if (currentItem_) JudgeAnew(currentItem_);
}

void TMemData::DeleteRecord() {
    CheckCurrent(currentItem_);
    if (SourceDoes([](TMemData& source) { source.DeleteRecord(); })) return;
    if (!CachedUpdates()) {
        PrepareRecordCopy(currentItem_->Record());
        const TRecBookmark place = GetPlace();
        if (!WriteOut(&TMemData::DoDeleteRecord, currentItem_->Record(), {}) || !HasItem(place)) return;
    }
    // Asked before DeleteItem, which frees the item.
    const bool wasLast = !Next(currentItem_);
    const bool stays = CachedUpdates() && CachedDelete();
    if (!CachedUpdates()) DeleteItem(currentItem_);
    // The row behind the last one takes its place.
    if (!wasLast) return;
    // After the last loaded record has gone, the cursor is on the one before it. If 25 of 40
    // records are loaded and the 25th is deleted, the fetch brings the 26th and makes it current;
    // with nothing more to fetch, the cursor stays on the 24th.
    TItem* next = nullptr;
    if (FetchNext(next) && next && !stays) SetCurrentItem(next);
}

void TMemData::MoveToAvailableRecord(uint8_t* record) {
    if (GetEof() || GetBof() || !currentItem_) return;
    if (OmitRecord(currentItem_)) GetNextRecord(record);
    if (!currentItem_) return;
    // A changed record is handed out with its values from before the change, if a rollback copy
    // exists.
    const TItem* old = Rollback(currentItem_);
    std::memcpy(record, (old ? old : currentItem_)->Record(), size_t(RecordSize()));
}

// The filter

void TMemData::SetExprRecBuf(uint8_t* record) { exprRecBuf_ = record ? record : CurrentRecord(); }

bool TMemData::IsFilterActive() const {
    // Cached updates count as a filter because records are then also judged by their status, even
    // with no condition set.
    return CachedUpdates() || FilterFunc || ExtraFilterFunc || (filter_ && filter_->Root());
}

bool TMemData::OmitRecord(TItem* item) {
    if (parent_) return Source()->OmitRecord(item);
    // No item counts as omitted; without a filter each existing item is shown.
    if (!item || !IsFiltered()) return !item;
    if (item->FilterResult != fsNotChecked && !IgnoreFilterCache) return item->FilterResult == fsOmitted;
    const bool isOmitted = !JudgeRecord(item);
    // With IgnoreFilterCache the verdict is neither read nor kept, so the filter runs again on
    // each call.
    if (!IgnoreFilterCache) item->FilterResult = isOmitted ? fsOmitted : fsNotOmitted;
    return isOmitted;
}

bool TMemData::JudgeRecord(TItem* item) {
    // The types are a bit mask indexed by status, and the shift binds tighter than the &. With
    // types 5 (binary 101), statuses 0 and 2 pass and status 1 is omitted.
    if (CachedUpdates() && !(filterItemTypes_ >> item->Status & 1)) return false;

    TMeanwhile judging(list_->IsJudging, true);
    const TExpressionNode* root = filter_ ? filter_->Root() : nullptr;
    const bool wantsCalculated = FilterFunc || ExtraFilterFunc || (root && filter_->UsesCalcFields());
    // The calculated copy is made only if there are calculated fields and some condition may read
    // them; otherwise the record itself is judged.
    exprRecBuf_ = CalcRecordSize() > 0 && wantsCalculated ? CalcBuffer(calcRecBuf_, item->Record()) : item->Record();
    // A record being posted is exempt from FilterFunc, but not from the other conditions.
    if (FilterFunc && item != postedItem_ && !FilterFunc(exprRecBuf_)) return false;
    if (ExtraFilterFunc && !ExtraFilterFunc(exprRecBuf_)) return false;
    if (root) {
        const TVariant verdict = EvaluateExpression(*root);
        // An expression that yields null omits the record, as false does.
        if (!verdict.HasValue() || !verdict.AsBool()) return false;
    }
    // Sees only records that all the other conditions have accepted.
    return !FinalFilterFunc || FinalFilterFunc(exprRecBuf_);
}

uint8_t* TMemData::CalcBuffer(TBytes& buffer, const uint8_t* record) {
    // The calculated fields follow the record in the buffer; without a hook only the record part
    // is written. The returned pointer holds until the buffer is resized or destroyed.
    buffer.resize(size_t(RecordSize()) + CalcRecordSize());
    if (OnGetCachedBuffer) OnGetCachedBuffer(buffer.data(), record);
    else std::memcpy(buffer.data(), record, size_t(RecordSize()));
    return buffer.data();
}

void TMemData::JudgeAnew(TItem* item) {
    item->FilterResult = fsNotChecked;
    if (IsFiltered()) list_->JudgeAnew(item);
}

void TMemData::JudgeAllAnew() {
    // All verdicts are dropped before the list judges, so no outdated one is reused.
    for (TItem* item = GetFirstItem(); item; item = Next(item)) item->FilterResult = fsNotChecked;
    list_->JudgeAllAnew();
}

void TMemData::FilterUpdated() {
    JudgeAllAnew();
    eof_ = GetRecordCount() == 0;
}

void TMemData::SetFilterItemTypes(uint8_t types) {
    if (types == filterItemTypes_) return;
    TData::SetFilterItemTypes(types);
    if (Active()) FilterUpdated();
}

void TMemData::SetRecNo(int32_t number) {
    if (number <= list_->CountBefore()) return;
    TItem* item;
    // Each fetch adds a block and the search is repeated: with 50 records loaded, number 60 is
    // found once the next block brings enough. The item from FetchNext only tells whether anything
    // came.
    while (!(item = list_->Find(number, currentItem_))) {
        if (!FetchNext(item)) return;
        if (!item) break;
    }
    if (item) SetCurrentItem(item);
    else if (!currentItem_ && !bof_) SetToEnd();  // the fetches have taken the record away
}

}  // namespace lumaris
