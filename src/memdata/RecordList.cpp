/*
 * Keeps records as a linked list and turns a record into its number and back; only records that
 * the filter keeps are numbered. A change notes the first doubtful record in unsure_, and Settle,
 * run when somebody next asks for a number, calls the filter and repairs what follows. A number is
 * stored as Order plus the shared offset_, so a change near the start touches few records.
 * Whatever changes links or verdicts clears table_ too.
 */
#include "memdata/RecordList.h"

#include <algorithm>
#include <cstdlib>

namespace lumaris {
namespace {

constexpr int32_t Omitted = TItem::Omitted;
constexpr int ShortWay = 100;  // records at the start that get new numbers in place of all others

}  // namespace

void TRecordList::Link(TItem* first, TItem* last, TItem* next) {
    TItem* before = next ? Prev(next) : last_;
    Blocks.SetPrev(first, before);
    Blocks.SetNext(last, next);
    (before ? Blocks.SetNext(before, first) : void(first_ = first));
    (next ? Blocks.SetPrev(next, last) : void(last_ = last));
}

void TRecordList::Insert(TItem* item, TItem* next) {
    Link(item, item, next);
    item->Order = Omitted;  // until it is judged
    JudgeAnew(item);
}

void TRecordList::Remove(TItem* item) {
    table_.clear();
    TItem *before = Prev(item), *next = Next(item);
    // The numbers behind it still fit its old Order, so the doubt can be dropped and the record
    // goes like a settled one.
    if (item == unsure_ && !restIsUnsure_) unsure_ = nullptr;
    // MoveStart walks back from the record, so it must run while the record is still linked.
    const bool shifts = !unsure_ && item->Order != Omitted && !MoveStart(item, -1);
    const int32_t kept = shifts ? KeptUpTo(before) : count_;

    (before ? Blocks.SetNext(before, next) : void(first_ = next));
    (next ? Blocks.SetPrev(next, before) : void(last_ = before));
    if (shifts) SettleFrom(next, kept);
    else if (item == unsure_) unsure_ = next;
    else if (unsure_) JudgeAllAnew();
}

void TRecordList::Reorder(const std::vector<TItem*>& items) {
    for (size_t i = 0; i < items.size(); ++i) {
        Blocks.SetPrev(items[i], i ? items[i - 1] : nullptr);
        Blocks.SetNext(items[i], i + 1 < items.size() ? items[i + 1] : nullptr);
    }
    first_ = items.front();
    last_ = items.back();
    JudgeAllAnew();
}

TBlock* TRecordList::AddBlock(TBlock* block, uint32_t count, bool inFront, bool isFiltered) {
    table_.clear();
    // The third argument is the Order that belongs to number count_ + 1. The plain append below
    // relies on the orders set here and only raises count_.
    block = Blocks.TakeItems(block, count, count_ + 1 - offset_);
    TItem* first = Blocks.Item(block, 0);
    Link(first, Blocks.Item(block, count - 1), inFront ? first_ : nullptr);
    if (inFront) {
        before_ = std::max(before_ - int32_t(count), 0);
        JudgeAllAnew();
    } else if (unsure_) {
        if (!restIsUnsure_) SettleFrom(unsure_, KeptUpTo(Prev(unsure_)));
    } else if (isFiltered) {
        SettleFrom(first, count_);
    } else {
        count_ += int32_t(count);
    }
    if (!inFront) after_ = std::max(after_ - int32_t(count), 0);
    return block;
}

void TRecordList::Pass() {
    try {
        Settle();
    } catch (...) {  // nobody has got past a record that can't be judged
    }
    // The numbers go on from here: after records 1 to 50 have passed, before_ and count_ are 50
    // and the next kept record gets 51.
    before_ = count_;
    first_ = last_ = unsure_ = nullptr;
    table_.clear();
}

void TRecordList::Clear() {
    first_ = last_ = unsure_ = nullptr;
    offset_ = before_ = after_ = count_ = 0;
    table_.clear();
}

void TRecordList::JudgeAnew(TItem* item) {
    table_.clear();
    if (item == unsure_) return;
    // Only one doubtful place is remembered, so a second one puts all records in doubt.
    if (unsure_) return JudgeAllAnew();
    unsure_ = item;
    restIsUnsure_ = false;
}

void TRecordList::JudgeAllAnew() {
    table_.clear();
    SettleFrom(first_, before_);
}

void TRecordList::SetPlace(int32_t before, int32_t count) {
    // Numbers, before_ and count_ move together, so table_, indexed by number - before_, stays
    // right. With before_ 0 and count_ 3, SetPlace(10, 50) turns numbers 1 to 3 into 11 to 13 and
    // sets after_ to 37.
    const int32_t distance = before - before_;
    before_ += distance;
    offset_ += distance;
    count_ += distance;
    after_ = std::max(count - count_, 0);
}

// Numbers are made anew from this record on, behind `before` ones.
void TRecordList::SettleFrom(TItem* item, int32_t before) {
    unsure_ = item;
    restIsUnsure_ = true;
    count_ = before;
}

int32_t TRecordList::KeptUpTo(const TItem* item) const {
    while (item && item->Order == Omitted) item = Prev(item);
    return item ? item->Order + offset_ : before_;
}

// After a record near the start came (1) or went (-1), the few in front of it get new
// orders, and the offset moves for all others.
bool TRecordList::MoveStart(TItem* item, int change) {
    int distance = 0;
    for (const TItem* each = Prev(item); each; each = Prev(each))
        if (++distance > ShortWay) return false;
    // Read before offset_ moves. Say the orders are 1, 2, 3, 4 with offset_ 0 and the third record
    // goes: offset_ becomes -1, the first two orders become 2 and 3, still numbers 1 and 2, and
    // the fourth record turns into number 3 untouched.
    const int32_t before = KeptUpTo(Prev(item));
    offset_ += change;
    count_ += change;
    for (TItem* each = Prev(item); each; each = Prev(each))
        if (each->Order != Omitted) each->Order -= change;
    item->Order = change > 0 ? before + 1 - offset_ : Omitted;
    return true;
}

void TRecordList::Settle() {
    if (!unsure_ || IsJudging) return;
    if (!restIsUnsure_) {
        // 1 if a hidden record is now kept, -1 if a kept one is now hidden, 0 if the verdict
        // stands.
        const int change = !omits_(unsure_) - (unsure_->Order != Omitted);
        if (change == 0 || MoveStart(unsure_, change)) {
            unsure_ = nullptr;
            return;
        }
        SettleFrom(unsure_, KeptUpTo(Prev(unsure_)));
    }
    while (unsure_) {
        // omits_ may raise, so it is called before Order, count_ and unsure_ change; the next
        // Settle then goes on at this very record.
        unsure_->Order = omits_(unsure_) ? Omitted : count_ + 1 - offset_;
        count_ += unsure_->Order != Omitted;
        unsure_ = Next(unsure_);
    }
}

int32_t TRecordList::Count() {
    Settle();
    return count_ + after_;
}

int32_t TRecordList::NumberOf(TItem* item) {
    try {
        Settle();
    } catch (...) {
        // The numbers in front of the record that can't be judged are right.
        const TItem* each = unsure_ ? Prev(unsure_) : nullptr;
        while (each && each != item) each = Prev(each);
        if (!each) throw;
    }
    return item->Order == Omitted ? 0 : item->Order + offset_;
}

int32_t TRecordList::FillTable() {
    Settle();
    if (table_.empty())
        for (TItem* item = first_; item; item = Next(item))
            if (item->Order != Omitted) table_.push_back(item);
    return int32_t(table_.size());
}

TItem* TRecordList::Find(int32_t number, TItem* near) {
    Settle();
    // Kept records here bear all numbers from before_ + 1 to count_, so within this range the walk
    // below must meet the one sought.
    if (number <= before_ || number > count_) return nullptr;
    if (!table_.empty()) return table_[size_t(number - before_) - 1];

    // From the nearest of the first record, the last one and `near`.
    TItem* item = first_;
    int32_t distance = number - before_;
    bool forward = true;
    if (count_ - number < distance) {
        item = last_;
        distance = count_ - number;
        forward = false;
    }
    if (near && near->Order != Omitted && std::abs(number - near->Order - offset_) < distance) {
        item = near;
        forward = near->Order + offset_ <= number;
    }
    while (item->Order == Omitted || item->Order + offset_ != number) item = forward ? Next(item) : Prev(item);
    return item;
}

}  // namespace lumaris
