// Any sequence of edits, sorts, filters and cached updates, against a list of plain rows.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <optional>
#include <random>

#include "Records.h"
#include "base/Text.h"

using namespace lumaris;

namespace {

// The part of a record that edits can change. The id stands outside, in TRow, because nothing
// changes it and rows are looked up by it.
struct TValues {
    int Key = 0;
    std::string Name, Memo;
};

// One record as the model sees it. A deleted row stays in the list with the status isDeleted until
// its change is committed or cancelled, because cancelling has to bring it back.
struct TRow {
    int Id;
    TValues Now;
    TItemStatus Status = isUnmodified;
    bool IsApplied = false;
    std::optional<TValues> Old, Restore;  // before the change, and before the apply
    int Place = 0;                        // in the fetch order, when a sort has saved it
};

enum TField { Id, Key, Name, Memo };

// Runs the same random operation on data_ and on rows_, then compares what both of them show. Each
// operation of the model has to follow the one of data_ step by step, since the two share nothing
// but the random values, the ids and the settings that the handlers read.
class TModelTest {
public:
    explicit TModelTest(unsigned seed) : random_(seed) {
        data_.SetItemBuffers(newRecord_, oldRecord_);
        // Plays the data source for ApplyUpdates and CommitUpdates. Apply must mirror it exactly:
        // refused ids fail, and an accepted insert or update whose id divides by 3 comes back with
        // its key one higher, written straight into newRecord_.
        data_.OnApplyRecord = [this](TUpdateRecKind kind, TUpdateRecAction& action, bool) {
            const int id = data_.Value(Id).AsInt32();
            action = std::count(refused_.begin(), refused_.end(), id) ? urFail : urApplied;
            uint8_t* key = data_.Field(Key).Value(newRecord_.Get());
            if (Completes(id) && action == urApplied && kind != ukDelete) Store<int32_t>(key, Load<int32_t>(key) + 1);
        };
        // The seed chooses which of the three filter hooks is used, so seeds 1 to 12 try each of
        // them four times.
        static constexpr TData::TFilterFunc TData::*filters[] = {&TData::FilterFunc, &TData::ExtraFilterFunc,
                                                                 &TData::FinalFilterFunc};
        // Keeps a record by returning true. The countdown works only above zero: with failIn_ at 3
        // two judgements pass and the third raises, and then it rests at 0.
        data_.*filters[seed % 3] = [this](uint8_t* record) {
            if (failIn_ > 0 && --failIn_ == 0) throw EError("filter");
            return data_.GetFieldAsVariant(data_.Field(Key), record).AsInt32() % hidden_ != 0;
        };
    }

    // A failed ASSERT leaves only the method in which it stands, so the loop has to ask for a
    // fatal failure itself before it goes on.
    void Run(int steps) {
        for (int step = 0; step < steps && !::testing::Test::HasFatalFailure(); ++step) {
            const std::string what = Step();
            // Sometimes several changes pass before anybody looks.
            if (Random(4) == 0) LookWithAFailingFilter();
            if (Random(3)) Check(std::to_string(step) + " " + what);
        }
    }

private:
    // The data source changes some records when it takes them, as triggers do.
    static bool Completes(int id) { return id % 3 == 0; }

    // A number from 0 to below - 1. The argument must not be zero, because it is a divisor; Go
    // therefore returns early when nothing is visible.
    int Random(size_t below) { return int(random_() % below); }
    TValues RandomValues() {
        // Some texts are too long for the pages of the heap.
        const std::string text(size_t(Random(20) ? Random(30) : 2500), char('a' + Random(26)));
        return {Random(50), text, "memo " + text.substr(0, 9)};
    }

    // Must give the same answer as the filter set in the constructor, with deleted rows hidden as
    // well. A key of 0 is hidden by every divisor.
    bool IsVisible(const TRow& row) const { return row.Status != isDeleted && row.Now.Key % hidden_ != 0; }
    // The id settles ties, so each row has exactly one right place and the order can be compared
    // strictly. An empty order_ must be handled by the caller, for here it would count as the
    // order by name.
    bool Before(const TRow& a, const TRow& b) const {
        if (order_ == "Key; Id") return std::pair(a.Now.Key, a.Id) < std::pair(b.Now.Key, b.Id);
        if (order_ == "Memo BIN; Id") return std::pair(a.Now.Memo, a.Id) < std::pair(b.Now.Memo, b.Id);
        const int names = b.Now.Name.compare(a.Now.Name);  // Name DESC; Id
        return names ? names < 0 : a.Id < b.Id;
    }
    // Works on a copy, since the row is erased before it is put back, and expects the other rows
    // to be in order already. With keys 3, 5, 9 and the 5 changed to 12, erasing leaves 3, 9; no
    // row comes after 12, so it goes to the end. References into rows_ are not valid afterwards.
    void Place(size_t index) {  // a changed row to where it belongs
        if (order_.empty()) return;
        TRow row = rows_[index];
        rows_.erase(rows_.begin() + long(index));
        rows_.insert(std::find_if(rows_.begin(), rows_.end(), [&](const TRow& r) { return Before(row, r); }), row);
    }
    // Without an order the rows return to their saved places. A row inserted while a sort was in
    // force has no place, counts as INT_MAX and goes to the end; the stable sort leaves several
    // such rows as they stood to each other.
    void Sort() {
        const auto place = [](const TRow& row) { return row.Place ? row.Place : INT_MAX; };
        std::stable_sort(rows_.begin(), rows_.end(), [&](const TRow& a, const TRow& b) {
            return order_.empty() ? place(a) < place(b) : Before(a, b);
        });
    }
    // Gives rows_.size() for an id that is no longer there, which Check relies on for old
    // bookmarks.
    size_t IndexOf(int id) const {
        const auto row = std::find_if(rows_.begin(), rows_.end(), [&](const TRow& r) { return r.Id == id; });
        return size_t(row - rows_.begin());
    }

    // Goes to a visible record by its number; its index in the model.
    size_t Go() {
        std::vector<size_t> visible;
        for (size_t i = 0; i < rows_.size(); ++i)
            if (IsVisible(rows_[i])) visible.push_back(i);
        // Nothing is visible, so there is no current record to work on; Step takes this index as a
        // reason to insert.
        if (visible.empty()) return rows_.size();
        const int number = Random(visible.size());
        // A number must lead to the same record whether or not FillRecordNoCache has run just
        // before.
        if (Random(2)) data_.FillRecordNoCache();
        data_.SetRecNo(number + 1);
        EXPECT_EQ(data_.GetRecNo(), number + 1);
        // EXPECT and not ASSERT, because a fatal assertion can only stand in a function that
        // returns nothing.
        EXPECT_EQ(data_.Value(Id).AsInt32(), rows_[visible[size_t(number)]].Id);
        return visible[size_t(number)];
    }

    // An index at the end appends; any other one is the row that Go has just made current, and the
    // new record goes before it. In a sorted list that place is only provisional, and Place moves
    // the row on.
    void Insert(size_t index) {
        const TRow row{++lastId_, RandomValues(), cached_ ? isAppended : isUnmodified, false, {}, {}, 0};
        TRecordBuffer record(data_);
        data_.Fill(record, {row.Id, row.Now.Key, row.Now.Name, row.Now.Memo});
        if (index == rows_.size()) data_.AppendRecord(record);
        else data_.InsertRecord(record);
        rows_.insert(rows_.begin() + long(index), row);
        if (cached_) changes_.push_back(row.Id);
        Place(index);
    }

    // Whatever was half done when the filter raised is right when somebody looks again.
    void LookWithAFailingFilter() {
        for (int i = 0; i < 3; ++i) {
            // The filter raises at the first to eighth judgement, so it can stop the work at its
            // start or well inside it.
            failIn_ = 1 + Random(8);
            try {
                switch (Random(4)) {
                    case 0: data_.FilterUpdated(); break;
                    // The number may lie beyond the last visible record, since rows_ also counts
                    // the hidden and deleted ones.
                    case 1: data_.SetRecNo(1 + Random(rows_.size() + 1)); break;
                    case 2: data_.FillRecordNoCache(); break;
                    default: data_.Column(Id);
                }
                (void)data_.GetRecNo();
            } catch (const EError&) {}
        }
        // The countdown may not have run out, and what is left of it would raise in the middle of
        // a later step.
        failIn_ = 0;
    }

    // A block of rows, not always full, at one end of the list.
    void Fetch() {
        constexpr uint32_t size = 6;
        const uint32_t count = 1 + uint32_t(Random(size));
        const bool fetchBack = Random(2);
        TBlock* block = data_.BlockMan().AllocBlock(size);
        std::vector<TRow> rows;
        // All records of the block are initialised, but only the first count of them get values
        // and a row in the model.
        for (uint32_t i = 0; i < size; ++i) {
            uint8_t* record = data_.BlockMan().Record(block, i);
            data_.InitRecord(record);
            if (i >= count) continue;
            const TRow& row = rows.emplace_back(TRow{++lastId_, RandomValues(), isUnmodified, false, {}, {}, 0});
            data_.Fill(record, {row.Id, row.Now.Key, row.Now.Name, row.Now.Memo});
            data_.GetBlob(data_.Field(Memo), record).Commit();
        }
        failIn_ = Random(8);
        try {
            // The rows enter the model even when the filter raises in here, so the block has to be
            // linked by then.
            data_.LinkBlock(block, count, fetchBack);
        } catch (const EError&) {}
        failIn_ = 0;
        rows_.insert(fetchBack ? rows_.begin() : rows_.end(), rows.begin(), rows.end());
    }

    // Changes one field of the current record in both lists. The reference to the row is good only
    // until Place moves it.
    void Update(size_t index) {
        TRow& row = rows_[index];
        const TValues old = row.Now, values = RandomValues();
        switch (Random(4)) {
            case 0:
                row.Now.Key = values.Key;
                data_.Edit(Key, values.Key);
                break;
            case 1:
                row.Now.Name = values.Name;
                data_.Edit(Name, values.Name);
                break;
            case 2:
                row.Now.Memo = values.Memo;
                data_.Edit(Memo, values.Memo);
                break;
            // The edit is given up, so the row must keep its values, its status and its place
            // among the changes.
            default: data_.Edit(Memo, values.Memo, false); return;  // thinks better of it
        }
        if (cached_) {
            if (row.Status == isUnmodified) changes_.push_back(row.Id);
            // Has to be worked out before IsApplied is cleared. A new row that the source has not
            // taken yet stays an insert however often it is edited; once taken, it becomes an
            // update.
            const bool isNew = row.Status == isAppended && !row.IsApplied;
            row.IsApplied = false;
            if (!isNew) {
                row.Status = isUpdated;
                // Only the first change saves the old values: a key going from 5 to 8 to 9 leaves
                // 5 in Old.
                if (!row.Old) row.Old = old;
            }
        }
        Place(index);
    }

    void Delete(size_t index) {
        TRow& row = rows_[index];
        data_.DeleteRecord();
        // A row that the source has never seen leaves no trace, and neither does any row when
        // updates are not cached.
        if (!cached_ || (row.Status == isAppended && !row.IsApplied)) {
            std::erase(changes_, row.Id);
            rows_.erase(rows_.begin() + long(index));
            return;
        }
        if (row.Status == isUnmodified) changes_.push_back(row.Id);
        // A deleted row takes back its old values, so a later Revert finds nothing in Old and just
        // makes it visible again. Its sort key may change by this, hence the Place below.
        if (row.Old) row.Now = *std::exchange(row.Old, std::nullopt);
        row.Status = isDeleted;
        row.IsApplied = false;
        Place(index);
    }

    // Takes the id by value, since both the row and its entry in changes_ may go. An appended row
    // disappears; any other one becomes unmodified with its old values.
    void Revert(int id) {
        const size_t index = IndexOf(id);
        TRow& row = rows_[index];
        std::erase(changes_, id);
        if (row.Status == isAppended) {
            rows_.erase(rows_.begin() + long(index));
            return;
        }
        if (row.Old) row.Now = *row.Old;
        row.Old = row.Restore = std::nullopt;
        row.Status = isUnmodified;
        row.IsApplied = false;
        Place(index);
    }
    void Cancel() {
        // Goes through a copy, because Revert erases from changes_.
        for (int id : std::vector(changes_)) Revert(id);
    }

    // Marks as applied what the source takes. Refused rows, kinds not asked for and rows already
    // applied stay as they are.
    void Apply(unsigned kinds) {
        // Indexed by the status of the row, so the entries must keep the order of TItemStatus.
        static constexpr unsigned bit[] = {0, 1 << ukUpdate, 1 << ukInsert, 1 << ukDelete};
        for (int id : changes_) {
            if (const TRow& row = rows_[IndexOf(id)]; row.IsApplied || !(bit[row.Status] & kinds)) continue;
            if (std::count(refused_.begin(), refused_.end(), id)) continue;
            if (Completes(id) && rows_[IndexOf(id)].Status != isDeleted) {
                ++rows_[IndexOf(id)].Now.Key;
                Place(IndexOf(id));
            }
            // Looked up again, because Place may have moved the row.
            TRow& row = rows_[IndexOf(id)];
            row.IsApplied = true;
            if (!row.Old) continue;
            // Repeated applies must not overwrite the first saved values. A key edited from 5 to 8
            // and applied has 8 in Old and 5 in Restore, and restoring puts the 5 back into Old.
            if (!row.Restore) row.Restore = row.Old;
            row.Old = row.Now;
        }
    }
    // Applies what is left, then forgets the history of each applied row. Refused rows remain in
    // changes_ for a later attempt.
    void Commit() {
        Apply(ukAll);
        for (int id : std::vector(changes_)) {
            TRow& row = rows_[IndexOf(id)];
            if (!row.IsApplied) continue;
            std::erase(changes_, id);
            if (row.Status == isDeleted) {
                rows_.erase(rows_.begin() + long(IndexOf(id)));
                continue;
            }
            // The saved place survives, since a sort may still be in force and the fetch order is
            // needed when it ends.
            row = {row.Id, row.Now, isUnmodified, false, {}, {}, row.Place};
        }
    }

    // Go comes before every choice, so that index and the current record of data_ mean the same
    // row. When a sort is in force, the share of the fetches falls to the inserts.
    std::string Step() {
        const int choice = Random(100);
        const size_t index = Go();
        if (choice < 5 && order_.empty()) return Fetch(), "fetch";
        if (choice < 25 || index == rows_.size()) return Insert(choice % 3 ? rows_.size() : index), "insert";
        if (choice < 55) return Update(index), "update";
        if (choice < 70) return Delete(index), "delete";
        // Bookmarks are kept even after their rows are gone. Ids are never used twice, so an old
        // one cannot match a newer row.
        if (choice < 75) return bookmarks_.emplace_back(rows_[index].Id, data_.GetBookmark()), "bookmark";
        if (choice < 80) {
            static constexpr int divisors[] = {3, 7, 1000};
            hidden_ = divisors[Random(3)];
            // The filter reads hidden_ directly, so data_ has to be told that earlier judgements
            // no longer hold.
            data_.FilterUpdated();
            return "filter";
        }
        if (choice < 85) {
            static constexpr const char* orders[] = {"", "Key; Id", "Name DESC BIN; Id", "Memo BIN; Id"};
            const std::string old = std::exchange(order_, orders[Random(4)]);
            data_.SetIndexFieldNames(order_);
            if (order_ == old) return "sort";
            // Only leaving the fetch order saves the places. Going from one sort to another must
            // not, or the sorted order would be taken for the fetched one.
            if (old.empty())
                for (size_t i = 0; i < rows_.size(); ++i) rows_[i].Place = int(i) + 1;
            Sort();
            // Later inserts and fetches would make the saved places wrong, so they are dropped as
            // soon as they have served.
            if (order_.empty())
                for (TRow& row : rows_) row.Place = 0;
            return "sort by " + order_;
        }
        if (choice < 87) {
            cached_ = !cached_;
            data_.SetCachedUpdates(cached_);
            Cancel();
            return "cached";
        }
        if (!cached_) return "";
        if (choice < 90) {
            // Go never stops at a deleted row, so deletions are taken back only by cancelling
            // everything.
            if (rows_[index].Status == isUnmodified) return "";
            data_.RevertRecord();
            return Revert(rows_[index].Id), "revert";
        }
        if (choice < 91) return data_.CancelUpdates(), Cancel(), "cancel";
        if (choice < 93) {
            data_.RestoreUpdates();
            for (int id : changes_) {
                TRow& row = rows_[IndexOf(id)];
                row.IsApplied = false;
                if (row.Restore) row.Old = std::exchange(row.Restore, std::nullopt);
            }
            return "restore";
        }
        // Drawn before data_ applies anything, because both the handler and the model read this
        // list.
        refused_.clear();
        for (int id : changes_)
            if (Random(4) == 0) refused_.push_back(id);
        if (choice < 97) {
            const auto kinds = TUpdateRecKinds(Random(8));
            return data_.ApplyUpdates(kinds), Apply(kinds), "apply";
        }
        return data_.CommitUpdates(), Commit(), "commit";
    }

    // Compares the visible rows with their numbers, the count, the pending state and the
    // bookmarks. The whole list is compared as one text, so a failure shows both versions in full.
    void Check(const std::string& step) {
        std::string expected, found;
        int count = 0;
        for (const TRow& row : rows_)
            if (IsVisible(row))
                expected += Format("%d: %d %d %s %s\n", ++count, row.Id, row.Now.Key, row.Now.Name, row.Now.Memo);
        data_.SetToBegin();
        for (data_.GetNextRecord(); !data_.GetEof(); data_.GetNextRecord())
            found += Format("%d: %d %d %s %s\n", data_.GetRecNo(), data_.Value(Id).AsInt32(),
                            data_.Value(Key).AsInt32(), data_.Value(Name).AsText(), data_.Value(Memo).AsText());
        ASSERT_EQ(found, expected) << step;
        ASSERT_EQ(data_.GetRecordCount(), count) << step;
        // Changes that are applied but not committed do not count as pending.
        ASSERT_EQ(data_.GetUpdatesPending(),
                  std::any_of(changes_.begin(), changes_.end(), [&](int id) { return !rows_[IndexOf(id)].IsApplied; }))
            << step;
        for (const auto& [id, bookmark] : bookmarks_) {
            const size_t index = IndexOf(id);
            const bool isVisible = index < rows_.size() && IsVisible(rows_[index]);
            // A bookmark is valid exactly while its row is visible: hiding the row makes it
            // invalid, and a later filter can make it valid again.
            ASSERT_EQ(data_.BookmarkValid(&bookmark), isVisible) << step;
            if (!isVisible) continue;
            data_.SetToBookmark(bookmark);
            ASSERT_EQ(data_.Value(Id).AsInt32(), id) << step;
        }
    }

    // Stands before the two buffers, which are built from it. A name of 2500 letters still fits in
    // its 3000.
    TTestData data_{{{"Id", fdtInt32}, {"Key", fdtInt32}, {"Name", fdtExtString, 3000}, {"Memo", fdtMemo}}};
    TRecordBuffer newRecord_{data_}, oldRecord_{data_};
    std::mt19937 random_;
    std::vector<TRow> rows_;    // hidden and deleted ones included
    std::vector<int> changes_;  // in the order of the first changes
    std::vector<int> refused_;  // by the data source
    std::vector<std::pair<int, TRecBookmark>> bookmarks_;
    std::string order_;
    int failIn_ = 0;     // judgements until the filter raises
    int hidden_ = 1000;  // keys divisible by it are
    int lastId_ = 0;
    bool cached_ = false;
};

TEST(CacheModel, AgreesWithPlainRows) {
    for (unsigned seed = 1; seed <= 12 && !HasFatalFailure(); ++seed) {
        // The seed fixes all random choices, so the one named in a failure is enough to repeat the
        // run.
        SCOPED_TRACE(seed);
        TModelTest(seed).Run(600);
    }
}

// Rows of which only the last fetched ones are in memory keep the numbers that they have in
// the whole list.
class TOneBlock : public TTestData {
public:
    explicit TOneBlock(unsigned seed) : TTestData({{"K", fdtInt32}}), random_(seed) {
        eof_ = false;
        FilterFunc = [this](uint8_t* record) {
            if (failIn_ > 0 && --failIn_ == 0) throw EError("filter");
            return IsVisible(Load<int32_t>(Field(0).Value(record)));
        };
        // Odd seeds cache the updates, even ones do not.
        SetCachedUpdates(seed % 2);
        OnApplyRecord = [](TUpdateRecKind, TUpdateRecAction& action, bool) { action = urApplied; };
    }
    // Closes in the body of the destructor, while the members that the filter reads still exist.
    ~TOneBlock() override { CloseAtEnd(); }

    void Run() {
        SetToBegin();
        GetNextRecord();
        while (!GetEof() && !::testing::Test::HasFailure()) {
            const int32_t key = Value(0).AsInt32();
            const auto row = std::find(rows_.begin(), rows_.end(), key);
            ASSERT_NE(row, rows_.end());
            // The number counts all visible rows up to this one, also those no longer in memory.
            ASSERT_EQ(GetRecNo(), row - rows_.begin() + 1);
            ASSERT_EQ(GetRecordCount(), int32_t(rows_.size()));
            TRecordBuffer record(*this);
            switch (random_() % 6) {
                case 0:
                    rows_.erase(row);
                    DeleteRecord();
                    GetRecord(record);  // moves off a hidden one
                    break;
                case 1:
                    // Skips keys that the filter would hide: after 1003 comes 1004, then 1006.
                    last_ += IsVisible(last_ + 1) ? 1 : 2;
                    rows_.insert(row, last_);
                    Fill(record, {last_});
                    InsertRecord(record);
                    break;
                case 2: CommitUpdates(); break;
                default:
                    failIn_ = int(random_() % 9);
                    try {
                        GetNextRecord();
                    } catch (const EError&) {}
                    failIn_ = 0;
                    // If the failure left no current record, the step is repeated with the filter
                    // working, for the loop reads a value first.
                    if (!GetCurrentItem()) GetNextRecord();
            }
        }
    }

protected:
    bool FetchBlock(bool fetchBack) override {
        if (fetchBack || fetched_ == 300) return false;
        TBlock* block = BlockMan().AllocBlock(6);
        for (uint32_t i = 0; i < 6; ++i) {
            uint8_t* record = BlockMan().Record(block, i);
            Fill(record, {++fetched_});
            // Noted before the block is linked, since the filter may raise in LinkBlock and the
            // rows count all the same.
            if (IsVisible(fetched_)) rows_.push_back(fetched_);
        }
        LinkBlock(block, 6, false, true);
        return true;
    }

private:
    static bool IsVisible(int key) { return key % 5 != 0; }

    std::mt19937 random_;
    std::vector<int> rows_;
    // Fetched keys end at 300 and inserted ones begin above 1000, so a key is found only once in
    // rows_.
    int fetched_ = 0, last_ = 1000, failIn_ = 0;
};

TEST(CacheModel, OneBlockInMemoryIsNumberedAsPartOfAll) {
    for (unsigned seed = 1; seed <= 40 && !HasFatalFailure(); ++seed) {
        SCOPED_TRACE(seed);
        TOneBlock(seed).Run();
    }
}

}  // namespace
