// The base of every record set: its life, views of it, the position in its records, and
// filters. What a record looks like, and how values get in and out, is in RecordFormat.h.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/Epoch.h"
#include "base/Variant.h"
#include "memdata/Blocks.h"
#include "memdata/RecordFormat.h"

namespace lumaris {

class TFilter;
class TConstraint;
struct TExpressionNode;
struct TSortColumn;

enum TUpdateRecKind : uint8_t { ukUpdate, ukInsert, ukDelete };
using TUpdateRecKinds = uint8_t;  // bit n for kind n
constexpr TUpdateRecKinds ukAll = 7;

// `Order` is -1 when there was no current record.
struct TRecBookmark {
    int32_t RefreshIteration = 0;
    TItem* Item = nullptr;
    uint32_t Serial = 0;
    int32_t Order = -1;
};

// Handlers may close this data and open it again, in the middle of an Open too: what was going
// on then ends, and leaves the new rows alone. The values of a record that was being written go
// with the old ones. REQUIRES: no handler destroys its own data, and what is asked for an answer
// (filters, OnGetCachedBuffer) only looks.
//
// REQUIRES of every concrete class: its destructor calls CloseAtEnd, while the hooks
// that it overrides are still there.
class TData : public TRecordFormat {
public:
    explicit TData(const TTypeRules& rules = TTypeRules::Engine());
    ~TData() override;

    // --- Life: Prepare, Open, Close, Unprepare. Open alone is enough. ---
    virtual void Prepare();
    virtual void Unprepare();
    void Open();
    void Close();
    virtual void Reopen();
    virtual bool IsFullReopen() { return true; }
    bool Active() const { return active_; }
    bool Prepared() const { return prepared_; }

    // Makes this data a view of another: fields, heap, filter and records are shared.
    // The source closes its views, the last one first.
    virtual void AttachToData(TData* source);
    virtual void DetachFromData();
    bool IsAttached() const { return parent_ != nullptr; }

    // Describes the fields again and lays out the record.
    virtual void InitFields();
    virtual void ClearFields();

    // --- Records and position. Without a buffer the functions only move. ---

    // Copies the bytes: the values that they point at stay the record's. A copy that is to be edited
    // needs its own of all but the blobs, which it shares with the record until it is posted:
    //
    //     data.GetRecord(old);
    //     TRecordBuffer edited(old);
    //     data.CreateComplexFields(edited, false);
    //     data.CopyComplexFields(old, edited, false);
    virtual void GetRecord(uint8_t* record) = 0;
    virtual void GetNextRecord(uint8_t* record = nullptr) = 0;
    virtual void GetPriorRecord(uint8_t* record = nullptr) = 0;
    virtual void PutRecord(const uint8_t* record) = 0;
    // The new record takes the buffer's values over: the caller doesn't free them. When an error is
    // raised they are still the caller's, for FreeComplexFields with the blobs.
    virtual void AppendRecord(uint8_t* record) = 0;
    virtual void InsertRecord(uint8_t* record) = 0;
    // The part of PostRecord that writes: the values from before, blobs aside, are the caller's then.
    virtual void UpdateRecord(uint8_t* record) = 0;
    virtual void DeleteRecord() = 0;
    // Ends an edit of the current record: its blobs keep their changes, or lose them. A post takes the
    // other values of the edited copy over and frees those from before; when it raises an error, they
    // are still the caller's, for CancelRecord, which frees them.
    virtual void PostRecord(uint8_t* record);
    virtual void CancelRecord(uint8_t* record);
    // Gives the current record its own copies of the source's values, blobs aside.
    void CopyRecordValues(const uint8_t* source);
    virtual void PrepareRecordCopy(const uint8_t*) {}

    virtual void SetToBegin() {
        bof_ = true;
        eof_ = false;
    }
    virtual void SetToEnd() {
        eof_ = true;
        bof_ = false;
    }
    virtual bool GetEof() const { return eof_; }
    virtual bool GetBof() const { return bof_; }
    virtual int32_t GetRecordCount() const = 0;
    virtual int32_t GetRecNo() const { return -1; }
    virtual void SetRecNo(int32_t) {}
    virtual TRecBookmark GetBookmark();
    virtual void SetToBookmark(const TRecBookmark& bookmark);
    virtual bool BookmarkValid(const TRecBookmark* bookmark);
    virtual int CompareBookmarks(const TRecBookmark* a, const TRecBookmark* b);

    // How records are compared when they are sorted by the column.
    virtual TCompareOptions GetSortCompareOptions(const TSortColumn& column) const;

    // --- Filters ---
    //
    // An expression such as "PRICE > 10 AND NAME LIKE 'A%'"; see Expression.h.
    virtual void SetFilterText(std::string_view text);
    std::string GetFilterText() const;
    const TExpressionNode* GetFilterExpression() const;
    using TFilterFunc = std::function<bool(uint8_t* record)>;  // true keeps the record
    TFilterFunc FilterFunc, ExtraFilterFunc, FinalFilterFunc;
    bool FilterCaseInsensitive = false;
    bool FilterNoPartialCompare = false;  // "=" takes * and % as they are
    bool IgnoreFilterCache = false;       // judge every record anew
    TVariant EvaluateExpression(const TExpressionNode& node, bool* calcFieldUsed = nullptr);
    void CheckConstraint(uint8_t* record, const TConstraint& constraint);  // raises its message
    // All in order; entries may be null.
    void CheckConstraints(uint8_t* record, std::span<const TConstraint* const> constraints);
    // The record that expressions read.
    virtual void SetExprRecBuf(uint8_t* record) { exprRecBuf_ = record; }
    virtual void FilterUpdated() {}

    // --- Cached updates; see TMemData ---
    bool CachedUpdates() const { return cachedUpdates_; }
    virtual void SetFilterItemTypes(uint8_t types) { filterItemTypes_ = types; }  // bit n for TItemStatus n

    // --- Notifications ---
    std::function<void()> OnFieldsChanged;
    std::function<void()> OnFieldDescsInitialized;  // before names are made unique
    std::function<void()> OnParentClose;            // in place of Close, when the source of a view closes
    // Fills `buffer`, calculated fields included, from a record; source nullptr: in place.
    std::function<void(uint8_t* buffer, const uint8_t* source)> OnGetCachedBuffer;
    std::function<void(TUpdateRecKind kind, TUpdateRecAction& action, bool lastItem)> OnApplyRecord;
    std::function<void(uint8_t*record)> OnInsertRecord, OnUpdateRecord, OnDeleteRecord;
    std::function<void()> OnRevertRecord, OnUpdatesApplied, OnAfterApplyUpdates, OnBeforeCancelUpdates;

    bool AutoInitFields = true;  // fields come from InternalInitFieldDescs

protected:
    // What a record set does at each step of its life.
    virtual void InternalPrepare() {}
    virtual void InternalUnprepare() {}
    virtual void InternalOpen(bool /*reopen: the fields are known*/ = false) {}
    virtual void InternalClose() {}
    virtual void InternalInitFieldDescs() {}  // fills FieldDescs
    virtual void InternalInitFields();
    virtual void InitData();
    virtual void FreeData() { InitData(); }
    virtual void CreateInternalObjects();  // after a view is detached
    // At the end of Open and Reopen: filter and order become what was asked for before.
    virtual void SettleRecords();
    // The record is about to be freed, or with nullptr all of them: whoever is there, here
    // or in a view, moves on.
    virtual void LeaveItem(TItem* item) {
        for (TData* view : attachedDatas_) view->LeaveItem(item);
    }

    // Written to the data source here, unless updates are cached.
    virtual void DoInsertRecord(uint8_t* record) {
        if (OnInsertRecord) OnInsertRecord(record);
    }
    virtual void DoUpdateRecord(uint8_t* record) {
        if (OnUpdateRecord) OnUpdateRecord(record);
    }
    virtual void DoDeleteRecord(uint8_t* record) {
        if (OnDeleteRecord) OnDeleteRecord(record);
    }

    void CloseAtEnd() noexcept;  // Close, with no exception and no event

    TEpoch rows_;  // renewed when all records go: whoever calls a handler asks it before going on
    std::shared_ptr<TFilter> filter_;
    bool active_ = false, prepared_ = false;
    bool opening_ = false;  // not active yet
    bool bof_ = true, eof_ = true;
    uint8_t* exprRecBuf_ = nullptr;
    bool cachedUpdates_ = false;
    uint8_t filterItemTypes_ = 1 << isUnmodified | 1 << isUpdated | 1 << isAppended;
    bool oldValuesMode_ = false;  // expressions read the old contents of blobs
    TData* parent_ = nullptr;
    std::vector<TData*> attachedDatas_;

private:
    void CloseViews();
};

}  // namespace lumaris
