/*
 * Checks a record cache held in memory: moving through it, fetching blocks on demand, sharing
 * records with attached views, filtering, sorting, and holding changes back until they are
 * applied. Tests fill a TTestData from a list of fields and rows, then act on the current record,
 * which SetRecNo or a step selects. With SetCachedUpdates on, edits wait until ApplyUpdates or
 * CommitUpdates passes them to OnApplyRecord, or CancelUpdates takes them back. Rows added before
 * that switch are the settled state to which a cancel returns. Several handlers change the data
 * while it is calling them, which the cache has to survive.
 */
#include <gtest/gtest.h>

#include <chrono>

#include "Records.h"
#include "memdata/Expression.h"

using namespace lumaris;

namespace {

TEST(Cache, EmptyCacheAndItsEnds) {
    TTestData data({{"K", fdtInt32}});
    data.GetNextRecord();
    EXPECT_TRUE(data.GetEof());
    data.GetPriorRecord();
    EXPECT_TRUE(data.GetBof());
    EXPECT_EQ(data.GetRecNo(), 0);
    EXPECT_THROW(data.PutRecord(nullptr), EAssertionFailed);

    for (int key : {1, 2, 3}) data.Add({key});
    // The end is a place behind the last record, so one step back lands on record 3.
    data.SetToEnd();
    data.GetPriorRecord();
    EXPECT_EQ(data.GetRecNo(), 3);
    data.GetNextRecord();
    EXPECT_TRUE(data.GetEof());
    // The comma operator moves to record 2 first and then takes the bookmark there.
    const TRecBookmark bookmark = (data.SetRecNo(2), data.GetBookmark());
    // A bookmark sorts before a null one, and two null ones are equal.
    EXPECT_EQ(data.CompareBookmarks(&bookmark, nullptr), -1);
    EXPECT_EQ(data.CompareBookmarks(nullptr, nullptr), 0);

    data.Close();
    data.Open();
    // New keys tell the lives apart: number 2 held key 2 before and holds 5 now.
    for (int key : {4, 5, 6}) data.Add({key});
    data.SetToBookmark(bookmark);  // of an earlier life: by number
    EXPECT_EQ(data.Value(0).AsInt32(), 5);
}

// Rows that come in blocks when the reader gets there.
class TFetchingData : public TTestData {
public:
    TFetchingData(int rows, bool oneBlock)
        : TTestData({{"K", fdtInt32}, {"S", fdtExtString, 9}}), rows_(rows), oneBlock_(oneBlock) {
        // With the end flag set, moving forward would not ask FetchBlock for rows.
        eof_ = false;  // there may be rows
    }
    // Closing happens here because overrides of this class are no longer reached once the base
    // destructor runs.
    ~TFetchingData() override { CloseAtEnd(); }

protected:
    // Delivers keys counted up from 1 in blocks of four: 10 rows come as 4, 4 and 2, and the next
    // call returns false. It never fetches backwards.
    bool FetchBlock(bool fetchBack) override {
        const int count = std::min(rows_ - fetched_, 4);
        if (fetchBack || count == 0) return false;
        TBlock* block = BlockMan().AllocBlock(4);
        for (int i = 0; i < 4; ++i) {
            uint8_t* record = BlockMan().Record(block, size_t(i));
            // Slots without a row are initialised too: the last block of 10 rows has two of them,
            // and LinkBlock is told that only two records count.
            InitRecord(record);
            if (i >= count) continue;
            PutFieldAsVariant(Field(0), record, ++fetched_);
            PutFieldAsVariant(Field(1), record, "row");
        }
        // The last argument chooses whether a new block joins the earlier ones or is the only one
        // kept.
        LinkBlock(block, uint32_t(count), false, oneBlock_);
        return true;
    }

private:
    int rows_, fetched_ = 0;
    bool oneBlock_;
};

TEST(Cache, FetchesOnDemand) {
    for (const bool oneBlock : {false, true}) {
        TFetchingData data(10, oneBlock);
        // The filter reads the key straight from the record it is given, which need not be the
        // current one.
        data.FilterFunc = [&](uint8_t* record) { return Load<int32_t>(data.Field(0).Value(record)) != 5; };
        std::vector<int32_t> keys, numbers;
        data.SetToBegin();
        for (data.GetNextRecord(); !data.GetEof(); data.GetNextRecord()) {
            keys.push_back(data.Value(0).AsInt32());
            numbers.push_back(data.GetRecNo());
            ASSERT_EQ(data.Value(1).AsText(), "row");
        }
        EXPECT_EQ(keys, (std::vector<int32_t>{1, 2, 3, 4, 6, 7, 8, 9, 10}));
        // Numbers count accepted records only: key 5 is refused, so key 6 gets number 5.
        EXPECT_EQ(numbers, (std::vector<int32_t>{1, 2, 3, 4, 5, 6, 7, 8, 9}));
    }
    TFetchingData data(10, false);
    data.SetToBegin();
    data.GetNextRecord();
    // Only the first block has been asked for so far, so this jump has to fetch the other two.
    data.SetRecNo(9);
    EXPECT_EQ(data.Value(0).AsInt32(), 9);
    // There is no record 11 even after all rows are fetched, so the position stays at 9.
    data.SetRecNo(11);
    EXPECT_EQ(data.Value(0).AsInt32(), 9);
}

// The change of a record that has left the memory would be lost.
TEST(Cache, OneBlockInMemoryKeepsWhatWaitsForTheApply) {
    TFetchingData data(10, true);
    data.SetCachedUpdates(true);
    std::string log;
    data.OnApplyRecord = [&](TUpdateRecKind kind, TUpdateRecAction& action, bool) {
        log += "UID"[kind] + data.Value(0).AsText();
        action = urApplied;
    };
    data.SetToBegin();
    for (int i = 0; i < 4; ++i) data.GetNextRecord();
    data.DeleteRecord();  // the last one of its block
    data.GetNextRecord();
    EXPECT_EQ(data.Value(0).AsInt32(), 5);
    EXPECT_EQ(data.GetRecNo(), 4);
    // Four steps from key 5 reach key 9 in the third block. The block of key 4 must outlive this,
    // as the handler still reads the key of the deleted record.
    for (int i = 0; i < 4; ++i) data.GetNextRecord();
    EXPECT_EQ(data.Value(0).AsInt32(), 9);
    data.ApplyUpdates();
    EXPECT_EQ(log, "D4");
}

TEST(Cache, EditsThroughAViewAreItsSources) {
    TTestData data({{"K", fdtInt32}, {"S", fdtExtString, 3000}});
    for (int key : {1, 2, 3, 4}) data.Add({key, std::string(2500, 'a')});
    TTestData view({{"X", fdtInt32}});
    view.AttachToData(&data);
    data.SetRecNo(4);
    // The two stand on different records, so a deletion by one must also correct the number of the
    // other: record 4 of data becomes record 3.
    view.SetRecNo(2);
    view.DeleteRecord();
    EXPECT_EQ(view.Value(0).AsInt32(), 3);
    // The view stands on key 3 after the deletion, so this turns 3 into 5 for both.
    view.Edit(0, 5);
    EXPECT_EQ(data.GetRecNo(), 3);
    for (TTestData* each : {&data, &view}) {
        EXPECT_EQ(each->Column(0), (std::vector<std::string>{"1", "5", "4"}));
        EXPECT_EQ(each->GetRecordCount(), 3);
    }
    data.SetCachedUpdates(true);
    view.SetRecNo(1);
    // Cached updates were switched on at the source, yet the deletion through the view waits there
    // and the view can cancel it.
    view.DeleteRecord();
    EXPECT_TRUE(data.GetUpdatesPending());
    view.CancelUpdates();
    EXPECT_EQ(data.GetRecordCount(), 3);
}

TEST(Cache, WithoutFieldsNothingPointsAtThem) {
    TTestData data({{"K", fdtInt32}, {"M", fdtMemo}});
    data.Add({1, "m"});
    data.SetFilterText("K = 1");
    // The filter refers to the field K, which is gone after this; updating the filter must then
    // leave no expression behind.
    data.Unprepare();
    data.FilterUpdated();
    EXPECT_EQ(data.GetFilterExpression(), nullptr);
    EXPECT_EQ(data.GetRecordCount(), 0);
}

TEST(Cache, CopiesTheValuesOfARecord) {
    TTestData data({{"K", fdtInt32}, {"S", fdtExtString, 3000}, {"V", fdtVariant}});
    data.Add({1, std::string(2500, 'a'), "x"});
    data.Add({2, std::string(2500, 'b'), std::string(50, 'y')});
    data.SetRecNo(1);
    TRecordBuffer source(data);
    data.GetRecord(source);
    data.SetRecNo(2);
    // Overwrites record 2 with the values of record 1, including the long text and the variant.
    data.CopyRecordValues(source);
    data.SetRecNo(1);
    // Record 1 goes, and the former record 2 becomes current. Its copied texts must not depend on
    // the deleted record.
    data.DeleteRecord();
    EXPECT_EQ(data.Value(1).AsText(), std::string(2500, 'a'));
    EXPECT_EQ(data.Value(2).AsText(), "x");
}

TEST(Cache, AViewSharesTheRecordsUntilItsSourceCloses) {
    TTestData data({{"K", fdtInt32}, {"S", fdtExtString, 9}});
    data.Add({1, "one"});
    TTestData view({{"X", fdtString, 5}});
    view.AttachToData(&data);
    data.Add({2, "two"});
    // Column 1 exists only in the source: an attached view works with the source's fields, not
    // with its own X.
    EXPECT_EQ(view.Column(1), (std::vector<std::string>{"one", "two"}));
    data.SetRecNo(1);
    view.SetRecNo(1);
    data.DeleteRecord();  // under the feet of the view
    EXPECT_EQ(view.Value(1).AsText(), "two");
    // Closing the source detaches and closes the view, which then shows no rows.
    data.Close();
    EXPECT_FALSE(view.IsAttached());
    EXPECT_FALSE(view.Active());
    EXPECT_EQ(view.Column(1), (std::vector<std::string>{}));
}

TEST(Cache, AViewThatFailsToCloseKeepsNoneOpen) {
    TTestData data({{"K", fdtInt32}, {"S", fdtExtString, 9}});
    data.Add({1, "one"});
    TTestData first({{"X", fdtInt32}}), second({{"X", fdtInt32}}), third({{"X", fdtInt32}});
    for (TTestData* view : {&first, &second, &third}) {
        view->AttachToData(&data);
        // Each view raises during the close. The error reaches the caller of Close, but only after
        // all three views and the source are closed.
        view->OnParentClose = [] { throw EError("no"); };
    }
    EXPECT_THROW(data.Close(), EError);
    for (TTestData* view : {&first, &second, &third}) {
        EXPECT_FALSE(view->IsAttached());
        EXPECT_FALSE(view->Active());
    }
    EXPECT_FALSE(data.Active());
    data.Open();
    EXPECT_EQ(data.GetRecordCount(), 0);
}

TEST(Cache, AnOrderThatFailsLeavesTheRecordToItsCaller) {
    const TVariant list = std::make_shared<std::vector<TVariant>>();  // there is no order among lists
    for (bool cached : {false, true}) {
        TTestData data({{"V", fdtVariant}, {"S", fdtExtString, 9}, {"M", fdtMemo}});
        data.SetIndexFieldNames("V");
        // The first list finds nothing to be compared with, and the number added next sorts before
        // it. Only a second list fails.
        data.Add({list, "a", "a"});
        data.Add({1, "b", "b"});
        // Switched on after the two rows are in, so anything pending at the end would stem from
        // the failed calls.
        data.SetCachedUpdates(cached);
        TRecordBuffer record(data);
        data.Fill(record, {list, "x", "x"});
        EXPECT_THROW(data.AppendRecord(record), EError);
        // A failed append does not take over the texts and memos of the buffer, so the caller has
        // to free them.
        data.FreeComplexFields(record, true);
        data.SetRecNo(1);
        // Record 1 holds the number. As a list it would have to be compared with the other list,
        // so the edit fails and must restore the value.
        EXPECT_THROW(data.Edit(0, list), EError);
        EXPECT_EQ(data.Column(1), (std::vector<std::string>{"b", "a"}));
        EXPECT_FALSE(data.GetUpdatesPending());
    }
}

TEST(Cache, AFilterThatFailsLeavesTheRecordToItsCaller) {
    TTestData data({{"K", fdtInt32}, {"S", fdtExtString, 9}, {"M", fdtMemo}});
    data.Add({1, "7", "m"});
    data.SetFilterText("S > 5");  // not every text is a number
    data.FilterUpdated();
    TRecordBuffer record(data);
    data.Fill(record, {2, "x", "m"});
    // The filter runs on the new record and cannot convert "x", so the insert fails and the buffer
    // stays with the caller.
    EXPECT_THROW(data.InsertRecord(record), EConvertError);
    data.FreeComplexFields(record, true);
    data.SetRecNo(1);
    // The same failure in an edit must bring back "7", which the filter accepts.
    EXPECT_THROW(data.Edit(1, "x"), EConvertError);
    EXPECT_EQ(data.Column(1), std::vector<std::string>{"7"});
    EXPECT_EQ(data.GetRecordCount(), 1);
}

// What callers compute from a record can be filtered and sorted by.
TEST(Sorting, ByCalculatedFields) {
    TTestData data({{"K", fdtInt32}, {"TWICE", fdtInt32, 0, fdkCalculated}});
    // Builds the full record in buffer: the stored fields are copied first, since the calculation
    // reads K from there. The null flag must be cleared, or the result would count as no value.
    data.OnGetCachedBuffer = [&](uint8_t* buffer, const uint8_t* source) {
        std::memcpy(buffer, source, size_t(data.RecordSize()));
        const int32_t key = Load<int32_t>(data.Field(0).Value(buffer));
        Store<int32_t>(data.Field(1).Value(buffer), key * 2 % 7);
        data.Field(1).SetNullIn(buffer, false);
    };
    for (int key : {1, 2, 3, 4, 5, 6}) data.Add({key});  // 2 4 6 1 3 5
    // Drops key 4, whose value is 1. Descending order then gives 6 5 4 3 2, which are keys 3 6 2 5
    // 1.
    data.SetFilterText("TWICE > 1");
    data.FilterUpdated();
    EXPECT_EQ(data.GetRecordCount(), 5);
    data.SetIndexFieldNames("TWICE DESC");
    EXPECT_EQ(data.Column(0), (std::vector<std::string>{"3", "6", "2", "5", "1"}));
}

TEST(Sorting, ByFieldsAndBackToTheFetchOrder) {
    TTestData data({{"N", fdtString, 10}, {"Order Date", fdtInt32}});
    const std::vector<std::vector<TVariant>> rows = {{"b", 1}, {"B", 2}, {"a", 3}, {TNull(), 4}, {"a", 5}};
    for (const auto& row : rows) data.Add(row);
    // The digits are the dates in the expected order. Null comes first, plain N puts B before a,
    // and cis treats b and B as equal, so the date decides. Empty separators are skipped, and no
    // names give the fetch order.
    const std::pair<const char*, std::string> cases[] = {{"N", "42351"},
                                                         {"n cis; [Order Date] desc", "45321"},
                                                         {";;N DESC,", "15324"},
                                                         {"'Order Date' DESC BIN", "54321"},
                                                         {"", "12345"}};
    for (const auto& [names, expected] : cases) {
        data.SetIndexFieldNames(names);
        std::string order;
        for (const std::string& key : data.Column(1)) order += key;
        EXPECT_EQ(order, expected) << names;
    }
    // Unknown words, repeated or conflicting options, stray signs and an unknown field are all
    // refused, and no order remains set.
    for (const char* names : {"N up", "N DESC DESC", "N CS BIN", "N +", "X", "+N"}) {
        EXPECT_THROW(data.SetIndexFieldNames(names), EError) << names;
        EXPECT_THROW(data.SetIndexFieldNames(names), EError) << names;  // again, not taken for known
        EXPECT_TRUE(data.IndexFields().empty());
    }
}

// A large text is edited where it stands. Other edits move nothing, not even among equals.
TEST(Sorting, ByLargeTexts) {
    for (const bool cached : {false, true}) {
        TTestData data({{"K", fdtInt32}, {"M", fdtMemo}});
        data.SetIndexFieldNames("M");
        data.SetCachedUpdates(cached);
        for (int key : {1, 2, 3}) data.Add({key, "a"});
        // All memos are equal, so the order found here is taken as it is instead of being assumed.
        const std::vector<std::string> before = data.Column(0);
        for (int i = 1; i <= 3; ++i) {
            data.SetRecNo(i);
            // Writes the same key back; the record must keep its place among its equals.
            data.Edit(0, data.Value(0));
            EXPECT_EQ(data.Column(0), before);
        }
        data.SetRecNo(1);
        // "z" sorts behind both "a", so the first record moves to the end and the others close up.
        data.Edit(1, "z");
        EXPECT_EQ(data.Column(0), (std::vector{before[1], before[2], before[0]}));
    }
}

// Whoever writes a change to the data source may close the data, open it again, or go elsewhere.
TEST(Editing, TheWriterMayLeaveOtherRecordsBehind) {
    enum { Closes, Reopens, Moves, Deletes };
    for (const int way : {Closes, Reopens, Moves, Deletes}) {
        for (const bool byView : {false, true}) {
            SCOPED_TRACE(Format("%d %d", way, int(byView)));
            TTestData data({{"K", fdtInt32}, {"S", fdtExtString, 3000}, {"M", fdtMemo}, {"V", fdtVariant}});
            TTestData view({{"K", fdtInt32}});
            TTestData& editor = byView ? view : data;
            const auto fill = [&] {
                // The handlers are removed first, or closing and filling for the next case would
                // already run them.
                data.OnInsertRecord = data.OnUpdateRecord = data.OnDeleteRecord = nullptr;
                data.Close();
                data.Open();
                for (int key : {1, 2, 3}) data.Add({key, std::string(2500, 'a'), "memo", "variant"});
                if (byView) view.AttachToData(&data);
                data.OnInsertRecord = data.OnUpdateRecord = data.OnDeleteRecord = [&](uint8_t*) {
                    if (way == Closes) data.Close();
                    if (way == Reopens) {
                        // Without this the Add below would call the same handler again, without
                        // end.
                        data.OnInsertRecord = nullptr;
                        data.Reopen();
                        data.Add({7, "new", "new", "new"});
                    }
                    if (way == Moves) data.SetRecNo(1);
                    if (way == Deletes) {
                        // The handler now deletes the very record that the editor is working on,
                        // and must not be called for that again.
                        data.OnDeleteRecord = nullptr;
                        data.SetRecNo(2);
                        data.DeleteRecord();
                    }
                };
                editor.SetRecNo(2);
            };
            // Expected keys by way. Moves has no entry of its own, as its result depends on the
            // operation.
            const std::vector<std::string> after[] = {{}, {"7"}, {}, {"1", "3"}};
            fill();
            editor.DeleteRecord();
            // After Moves the cursor stands on record 1, but record 2 is the one that goes. After
            // Deletes, key 3 must not go as well.
            EXPECT_EQ(data.Column(0), way == Moves ? (std::vector<std::string>{"1", "3"}) : after[way]);
            for (const size_t field : {1, 2, 3}) {
                fill();
                if (way == Deletes) {
                    // The edited record no longer exists, which is an error; after a close or a
                    // reopen the edit ends without one.
                    EXPECT_THROW(editor.Edit(field, std::string(2600, 'b')), EError);
                } else editor.Edit(field, std::string(2600, 'b'));
                EXPECT_EQ(data.Column(0), way == Moves ? (std::vector<std::string>{"1", "2", "3"}) : after[way]);
                if (way != Moves) continue;
                // The handler left the cursor on record 1, but the new text must have gone into
                // record 2.
                data.SetRecNo(2);
                EXPECT_EQ(data.Value(field).AsText(), std::string(2600, 'b'));
            }
            fill();
            TRecordBuffer record(data);
            data.Fill(record, {9, std::string(2600, 'b'), "b", "b"});
            editor.InsertRecord(record);
            if (way < Moves) { EXPECT_EQ(data.Column(0), after[way]); }
            // The new record goes before the one that was current at the call, wherever the
            // handler went. It keeps that place even when the handler deletes record 2.
            if (way == Moves) { EXPECT_EQ(data.Column(0), (std::vector<std::string>{"1", "9", "2", "3"})); }
            if (way == Deletes) { EXPECT_EQ(data.Column(0), (std::vector<std::string>{"1", "9", "3"})); }
        }
    }
}

// Three settled rows with cached updates on top. The handler logs each change it is offered and
// gives the next of the prepared answers, or urApplied when there are none left.
class CachedUpdates : public ::testing::Test {
protected:
    CachedUpdates() : data({{"K", fdtInt32}, {"S", fdtExtString, 3000}, {"M", fdtMemo}}) {
        for (int key : {1, 2, 3}) data.Add({key, "s" + std::to_string(key), "m" + std::to_string(key)});
        data.SetCachedUpdates(true);
        data.OnApplyRecord = [this](TUpdateRecKind kind, TUpdateRecAction& action, bool) {
            log += "UID"[kind] + data.Value(0).AsText();
            action = answers.empty() ? urApplied : answers.front();
            if (!answers.empty()) answers.erase(answers.begin());
        };
    }
    // Leaves one change of each kind. The two edits of row 1 merge into one update, so a full
    // apply logs U1D2I4, and the keys read 134.
    void Change() {
        data.SetRecNo(1);
        data.Edit(1, "new");
        data.Edit(1, std::string(2500, 'x'));
        data.SetRecNo(2);
        data.DeleteRecord();
        data.Add({4, "s4", "m4"});
    }
    std::string Keys() {
        std::string keys;
        for (const std::string& key : data.Column(0)) keys += key;
        return keys;
    }

    TTestData data;
    std::string log;
    std::vector<TUpdateRecAction> answers;
};

TEST(ManyCachedUpdates, CostTheirNumberNotItsSquare) {
    constexpr int Count = 100'000;
    TTestData data({{"K", fdtInt32}});
    for (int i = 1; i <= Count; ++i) data.Add({i});
    data.SetCachedUpdates(true);
    const auto start = std::chrono::steady_clock::now();
    data.SetRecNo(Count / 2);
    // Deletes keys 50,000 to 99,999. Reading the record each time makes the cache settle on the
    // next one; stepping over all earlier deletions for that would cost over a billion steps in
    // all.
    for (int i = 0; i < Count / 2; ++i) {  // what is behind the middle
        data.DeleteRecord();
        TRecordBuffer record(data);
        data.GetRecord(record);
    }
    EXPECT_EQ(data.GetRecordCount(), Count / 2);
    data.SetRecNo(Count / 4);
    // Each record goes before the current one and becomes current, so keys 0 to -49,999 stack up
    // at number 25,000.
    for (int i = 0; i < Count / 2; ++i) {
        TRecordBuffer record(data);
        data.Fill(record, {-i});
        data.InsertRecord(record);
    }
    EXPECT_EQ(data.GetRecordCount(), Count);
    // Undoes keys -49,999 to -25,000, newest first, which leaves -24,999 current, still at number
    // 25,000.
    for (int i = 0; i < Count / 4; ++i) data.RevertRecord();  // takes back the last ones
    EXPECT_EQ(data.GetRecordCount(), Count - Count / 4);
    EXPECT_EQ(data.GetRecNo(), Count / 4);
    EXPECT_EQ(data.Value(0).AsInt32(), 1 - Count / 4);
    data.CancelUpdates();
    EXPECT_EQ(data.GetRecordCount(), Count);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
}

TEST_F(CachedUpdates, CancelBringsBackEverything) {
    Change();
    EXPECT_EQ(Keys(), "134");
    EXPECT_EQ(data.GetRecordCount(), 3);
    data.SetRecNo(1);
    // Changes the memo directly and not through Edit. The edit after it must keep the memo, and
    // the cancel must still find "m1".
    data.GetBlob(data.Field(2), data.CurrentRecord()).SetAsString("changed");
    data.Edit(1, "again");
    EXPECT_EQ(data.Value(2).AsText(), "changed");
    data.CancelUpdates();
    EXPECT_EQ(data.Column(1), (std::vector<std::string>{"s1", "s2", "s3"}));
    EXPECT_EQ(data.Column(2), (std::vector<std::string>{"m1", "m2", "m3"}));
    EXPECT_EQ(log, "");
}

TEST_F(CachedUpdates, ApplyByKindThenRestoreThenCommit) {
    Change();
    // The argument is a mask with one bit for each kind, so only the insert is sent and the other
    // two stay pending.
    data.ApplyUpdates(1 << ukInsert);
    EXPECT_EQ(log, "I4");
    data.ApplyUpdates();
    EXPECT_EQ(log, "I4U1D2");
    EXPECT_FALSE(data.GetUpdatesPending());
    // Applied changes can be made pending again until they are committed.
    data.RestoreUpdates();
    EXPECT_TRUE(data.GetUpdatesPending());
    log.clear();
    // Sends what is pending, in the order in which it was made, and makes it final: the cancel
    // below has nothing to undo.
    data.CommitUpdates();
    EXPECT_EQ(log, "U1D2I4");
    data.CancelUpdates();
    EXPECT_EQ(Keys(), "134");
}

TEST_F(CachedUpdates, AnInsertTakenBackLeavesNoTrace) {
    data.Add({9, "s9", "m9"});
    // The insert was never sent, so its deletion removes both and there is nothing to tell the
    // data source.
    data.DeleteRecord();
    EXPECT_FALSE(data.GetUpdatesPending());
    data.SetRecNo(2);
    data.Edit(1, "new");
    data.RevertRecord();
    EXPECT_EQ(data.Value(1).AsText(), "s2");
    data.CommitUpdates();
    EXPECT_EQ(log, "");
    EXPECT_EQ(Keys(), "123");
}

TEST_F(CachedUpdates, SuspendedOnesShareTheNextAnswer) {
    Change();
    // The first two changes wait for the answer to the third. urRetry sends all three again, and
    // the final urApplied then settles all three, which makes six calls.
    answers = {urSuspended, urSuspended, urRetry, urSuspended, urSuspended, urApplied};
    data.ApplyUpdates();
    EXPECT_EQ(log, "U1D2I4U1D2I4");
    EXPECT_FALSE(data.GetUpdatesPending());
}

TEST_F(CachedUpdates, AFailureKeepsTheChangePendingAndRevertible) {
    Change();
    answers = {urFail, urFail, urFail};
    // Refused changes raise no error here; they stay pending with their old values.
    data.ApplyUpdates();
    EXPECT_TRUE(data.GetUpdatesPending());
    data.CancelUpdates();
    EXPECT_EQ(data.Column(1), (std::vector<std::string>{"s1", "s2", "s3"}));
}

TEST_F(CachedUpdates, TheHandlerMayTakeBackChanges) {
    Change();
    data.OnApplyRecord = [&](TUpdateRecKind, TUpdateRecAction& action, bool) {
        log += "x";
        action = urApplied;
        // Removes the change being applied and the two behind it, so the apply must stop after
        // this one call.
        data.CancelUpdates();
    };
    data.ApplyUpdates();
    EXPECT_EQ(log, "x");
    EXPECT_EQ(Keys(), "123");
}

TEST_F(CachedUpdates, AChangeMayTakeThePlaceOfTheAppliedOne) {
    data.SetRecNo(1);
    data.Edit(1, "ONE");
    data.OnApplyRecord = [&](TUpdateRecKind, TUpdateRecAction& action, bool) {
        action = urApplied;
        log += data.Value(1).AsText() + " ";
        // Only the first call swaps the changes; the second, for "TWO", merely applies.
        if (log != "ONE ") return;
        // The change in progress disappears and another takes its place. The answer for "ONE" must
        // not count for it, so "TWO" is offered on its own.
        data.RevertRecord();
        data.SetRecNo(2);
        data.Edit(1, "TWO");
    };
    data.ApplyUpdates();
    EXPECT_EQ(log, "ONE TWO ");
    EXPECT_EQ(data.Column(1), (std::vector<std::string>{"s1", "TWO", "s3"}));
}

// A memo that the data source adds is as final as one that was there, and so is the old one of an
// edit that a filter refuses.
TEST_F(CachedUpdates, OnlyAcceptedMemosStay) {
    TRecordBuffer newRecord(data), oldRecord(data), record(data);
    // Registers the buffers in which a handler finds the old values and may put new ones for the
    // record being applied.
    data.SetItemBuffers(newRecord, oldRecord);
    data.InitRecord(record);  // no memo, not even an empty one
    data.PutFieldAsVariant(data.Field(0), record, 9);
    data.AppendRecord(record);
    data.OnApplyRecord = [&](TUpdateRecKind, TUpdateRecAction& action, bool) {
        data.PutFieldAsVariant(data.Field(2), newRecord, "from server");
        action = urApplied;
    };
    data.CommitUpdates();
    data.SetRecNo(4);
    // With false the edit is not kept, and the text must go back to the one that the handler
    // supplied.
    data.Edit(2, "draft", false);
    EXPECT_EQ(data.Value(2).AsText(), "from server");

    // Other texts pass by the first half, so the second is not evaluated. For 'refused' it is, and
    // the conversion to a number fails.
    data.SetFilterText("M <> 'refused' or M > 5");
    data.FilterUpdated();
    EXPECT_THROW(data.Edit(2, "refused"), EConvertError);
    EXPECT_EQ(data.Value(2).AsText(), "from server");
    EXPECT_FALSE(data.GetUpdatesPending());
}

// What a handler puts into the new record belongs to that record only, or to nobody.
TEST_F(CachedUpdates, TheHandlersTextsStayWhereTheyBelong) {
    TRecordBuffer newRecord(data), oldRecord(data);
    data.SetItemBuffers(newRecord, oldRecord);
    enum { Skips, Raises, Deletes, Accepts };
    for (const int way : {Skips, Raises, Deletes, Accepts}) {
        data.SetRecNo(1);
        if (way == Deletes) data.DeleteRecord();
        else data.Edit(1, "ONE");
        data.OnApplyRecord = [&](TUpdateRecKind, TUpdateRecAction& action, bool) {
            // The old values are there for an update and for a deletion alike.
            EXPECT_EQ(data.GetFieldAsVariant(data.Field(1), oldRecord).AsText(), "s1");
            data.PutFieldAsVariant(data.Field(1), newRecord, "from server");
            data.PutFieldAsVariant(data.Field(2), newRecord, "memo");
            if (way == Raises) throw EError("no");
            action = way == Skips ? urSkip : urApplied;
        };
        if (way == Raises) EXPECT_THROW(data.ApplyUpdates(), EError);
        else data.ApplyUpdates();
        // Adds a row after the handler has run: it must show its own text and nothing left over in
        // the buffers.
        data.Add({9, "xyz"});
        data.SetToEnd();
        data.GetPriorRecord();
        EXPECT_EQ(data.Value(1).AsText(), "xyz") << way;
        data.RevertRecord();
        // Only an accepted update takes over the handler's texts. A skipped or failed one keeps
        // "ONE" and the old memo; after the deletion, row 2 stands first.
        const bool isNew = way == Accepts;
        data.SetRecNo(1);
        EXPECT_EQ(data.Value(1).AsText(), isNew ? "from server" : way == Deletes ? "s2" : "ONE") << way;
        EXPECT_EQ(data.Value(2).AsText(), isNew ? "memo" : way == Deletes ? "m2" : "m1") << way;
        // Also undoes the applied deletion, as it was not committed, so the next way starts from
        // row 1 again.
        data.CancelUpdates();
        data.SetRecNo(1);
        if (!isNew) { EXPECT_EQ(data.Value(1).AsText() + data.Value(2).AsText(), "s1m1") << way; }
    }
}

TEST_F(CachedUpdates, SortedRecordsGoBackToTheirPlace) {
    data.SetIndexFieldNames("K");
    data.SetRecNo(1);
    // Key 7 moves behind 3. Record 1 is then key 2, and as 9 it goes to the end, which gives 379.
    data.Edit(0, 7);
    EXPECT_EQ(Keys(), "237");
    data.SetRecNo(1);
    data.Edit(0, 9);
    EXPECT_EQ(Keys(), "379");
    data.CancelUpdates();
    EXPECT_EQ(Keys(), "123");

    // What the data source answers counts too.
    TRecordBuffer newRecord(data), oldRecord(data);
    data.SetItemBuffers(newRecord, oldRecord);
    data.SetIndexFieldNames("M");
    data.SetRecNo(1);
    // This edit leaves the sort field alone, so the record stays first until the handler's "n"
    // puts it behind m2 and m3.
    data.Edit(1, "edited");
    data.OnApplyRecord = [&](TUpdateRecKind, TUpdateRecAction& action, bool) {
        data.PutFieldAsVariant(data.Field(2), newRecord, "n");
        action = urApplied;
    };
    data.ApplyUpdates();
    EXPECT_EQ(Keys(), "231");
}

}  // namespace
