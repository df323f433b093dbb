// The frame against a real database.
#include <gtest/gtest.h>

#include "SqliteDriver.h"

using namespace lumaris;

namespace {

struct RecordSet : testing::Test {
    TSqliteConnection Connection;
    TSqliteRecordSet Rows;

    RecordSet() {
        Connection.Server = ":memory:";
        Connection.Connect();
        Connection.Run("CREATE TABLE t (id INTEGER, name TEXT, price REAL, data BLOB)");
        Rows.SetConnection(&Connection);
    }
    void Fill(int count) {
        Connection.Run("DELETE FROM t");
        Connection.Run("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < " + std::to_string(count) +
                       ") INSERT INTO t SELECT i, CASE WHEN i % 3 THEN 'row ' || i END, i / 4.0, CAST('b' || i AS BLOB) "
                       "FROM n WHERE i <= " + std::to_string(count));
    }
    // Walks from the first row to the last and checks each.
    int Walk() {
        int count = 0;
        TFieldDesc &id = Rows.FieldByName("ID"), &name = Rows.FieldByName("name"), &data = Rows.FieldByName("data");
        for (Rows.GetNextRecord(); !Rows.GetEof(); Rows.GetNextRecord()) {
            uint8_t* record = Rows.CurrentRecord();
            std::string number = std::to_string(++count);
            EXPECT_EQ(Load<int64_t>(id.Value(record)), count);
            EXPECT_EQ(Rows.GetRecNo(), count);
            EXPECT_EQ(name.IsNullIn(record), count % 3 == 0);
            if (count % 3) {
                EXPECT_EQ(name.HeapValue(record), "row " + number);
            }
            EXPECT_EQ(Rows.GetBlob(data, record).GetAsString(), "b" + number);
        }
        return count;
    }
    std::string Value(std::string_view field) {
        return Rows.GetMappedFieldAsVariant(Rows.FieldByName(field), Rows.CurrentRecord()).AsText();
    }
};

}  // namespace

TEST_F(RecordSet, FetchesBlocksAsTheReaderGetsThere) {
    Rows.SetProp(11, 10);
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    const int cases[][3] = {{0, 1, 1}, {9, 1, 1}, {10, 1, 2}, {11, 1, 2}, {35, 1, 4}};  // rows, fetches at open and in all
    for (auto [rows, first, all] : cases) {
        Fill(rows);
        for (bool reopened : {false, true}) {
            Rows.FetchCount = 0;
            if (reopened) Rows.Reopen();
            else Rows.Open();
            EXPECT_EQ(Rows.FetchCount, first);
            EXPECT_EQ(Walk(), rows);
            EXPECT_EQ(Rows.FetchCount, all);
            EXPECT_EQ(Rows.GetRecordCount(), rows);
            EXPECT_TRUE(Rows.FetchedAll());
        }
        Rows.Close();
    }
}

TEST_F(RecordSet, FetchesAllAtOnceWhenAsked) {
    Fill(60);
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    Rows.SetProp(12, true);
    Rows.Open();
    EXPECT_EQ(Rows.GetRecordCount(), 60);
    EXPECT_EQ(Rows.FetchCount, 3);
    EXPECT_EQ(Walk(), 60);
    EXPECT_EQ(Rows.FetchCount, 3);
}

TEST_F(RecordSet, UniDirectionalKeepsOneBlock) {
    Fill(60);
    Rows.SetProp(12, true);
    Rows.SetProp(10, true);
    Rows.SetProp(12, true);
    EXPECT_FALSE(Rows.GetProp(12).AsBool());
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    Rows.Open();
    EXPECT_EQ(Walk(), 60);
    EXPECT_THROW(Rows.SetProp(17, "id"), EError);
}

TEST_F(RecordSet, AFailedFetchKeepsTheRowsThatAreThere) {
    Fill(60);
    Rows.SetSQL("SELECT * FROM t ORDER BY id");
    Rows.Open();
    Rows.OnFetch = [] { throw EError("line cut"); };
    int count = 0;
    EXPECT_THROW(
        for (Rows.GetNextRecord(); !Rows.GetEof(); Rows.GetNextRecord()) ++count, EError);
    EXPECT_EQ(count, 25);
    EXPECT_EQ(Rows.GetRecordCount(), 25);
    Rows.OnFetch = nullptr;
    Rows.BreakFetch();
    EXPECT_THROW(Rows.FetchAll(), EError);
}

TEST_F(RecordSet, AFailedOpenLeavesNothingBehind) {
    Rows.SetSQL("SELECT * FROM missing");
    EXPECT_THROW(Rows.Open(), EQVError);
    EXPECT_FALSE(Rows.Active());
    Rows.SetSQL("SELECT id FROM t");
    Rows.OnFetch = [] { throw EError("line cut"); };
    EXPECT_THROW(Rows.Open(), EError);
    EXPECT_EQ(Rows.GetCommand().GetCursorState(), csInactive);
    Rows.OnFetch = nullptr;
    Rows.Open();
    EXPECT_EQ(Rows.GetRecordCount(), 0);
}

TEST_F(RecordSet, BindsParameters) {
    Fill(9);
    Rows.SetSQL("SELECT * FROM t WHERE id = :id OR name = :name ORDER BY id");
    Rows.GetCommand().Params().ParamByName("ID").SetValue(3);
    Rows.GetCommand().Params().ParamByName("name").SetValue("row 7");
    Rows.Open();
    EXPECT_EQ(Rows.GetRecordCount(), 2);
}
