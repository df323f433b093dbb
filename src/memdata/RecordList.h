// The records of a cache in their order, and their numbers.
#pragma once

#include <functional>
#include <vector>

#include "memdata/Blocks.h"

namespace lumaris {

// Only this list numbers records: 1 for the first one that the filter keeps. After a change
// it just remembers where numbers may be wrong, and makes them right when somebody asks for
// one. So thousands of edits cost no more than one, and a filter that raises does so to
// whoever asks, with nothing half done.
//
// A cache may hold only a part of its records. Those that have gone, or wait further on,
// count too.
class TRecordList {
public:
    // Tells whether the filter hides a record. It may raise.
    explicit TRecordList(std::function<bool(TItem*)> omits) : omits_(std::move(omits)) {}

    TBlockManager Blocks;

    TItem* First() const { return first_; }
    TItem* Last() const { return last_; }
    TItem* Next(const TItem* item) const { return Blocks.Next(item); }
    TItem* Prev(const TItem* item) const { return Blocks.Prev(item); }

    // One record in front of `next`, or at the end.
    void Insert(TItem* item, TItem* next);
    void Remove(TItem* item);
    void Reorder(const std::vector<TItem*>& items);  // REQUIRES: all that are there
    // The first `count` records of a fetched block, whose unused memory is given back, at the
    // end or `inFront`. Returns the block, which may have moved. `isFiltered`: the filter
    // may hide some.
    TBlock* AddBlock(TBlock* block, uint32_t count, bool inFront, bool isFiltered);
    // Forgets the records, which the caller frees. Their numbers stay taken.
    void Pass();
    void Clear();

    int32_t Count();
    int32_t NumberOf(TItem* item);
    // The record with that number if it is here. `near` is a good place to begin, or nullptr.
    TItem* Find(int32_t number, TItem* near);
    // Makes Find direct until the list changes.
    int32_t FillTable();
    int32_t CountBefore() const { return before_; }  // records that have gone

    // The filter may judge this record, or every one, differently from now on.
    void JudgeAnew(TItem* item);
    void JudgeAllAnew();
    // Says that the first record here is number `before` + 1, of at least `count` records.
    void SetPlace(int32_t before, int32_t count);

    // While a filter is at work it sees the numbers as they were.
    bool IsJudging = false;

private:
    void Link(TItem* first, TItem* last, TItem* next);
    void Settle();
    void SettleFrom(TItem* item, int32_t before);
    int32_t KeptUpTo(const TItem* item) const;
    bool MoveStart(TItem* item, int change);

    std::function<bool(TItem*)> omits_;
    TItem* first_ = nullptr;
    TItem* last_ = nullptr;

    // A record's number is its Order + offset_, so that the start of the list can be
    // renumbered in place of all that follows.
    int32_t offset_ = 0;
    int32_t before_ = 0;  // records in front of the first one here,
    int32_t after_ = 0;   //   and known ones behind the last
    int32_t count_ = 0;   // the number of the last record here

    // The first record whose number may be wrong. If only its own verdict is in doubt, the
    // numbers behind it fit the old one; else count_ is the number in front of it.
    TItem* unsure_ = nullptr;
    bool restIsUnsure_ = false;

    std::vector<TItem*> table_;  // of all kept records, or empty
};

}  // namespace lumaris
