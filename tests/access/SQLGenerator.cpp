// Generated statements, run by a real database.
#include "access/SQLGenerator.h"

#include <gtest/gtest.h>

#include "SqliteDriver.h"

using namespace lumaris;

namespace {

// Each test gets a new fixture, so its own in-memory database and tables. Rows must stay declared
// before SQL, which is built from it, and the destructor body can still use Rows because members
// go only afterwards.
struct Generator : testing::Test {
    TSqliteConnection Connection;
    TSqliteRecordSet Rows;
    TRKSQLGenerator SQL{Rows};
    std::unique_ptr<TRecordBuffer> Changed;

    Generator() {
        Connection.Server = ":memory:";
        Connection.Connect();
        Connection.Run("CREATE TABLE emp (id INTEGER, \"last name\" TEXT, dept INTEGER)");
        Connection.Run("CREATE TABLE dept (id INTEGER, town TEXT)");
        // id carries no unique constraint, and the NULL one is there on purpose to test keys that
        // an ordinary comparison never matches.
        Connection.Run("INSERT INTO emp VALUES (1, 'Ann', 7), (2, 'Bob', 7), (NULL, 'Cid', 8)");
        Connection.Run("INSERT INTO dept VALUES (7, 'Rome'), (8, 'Oslo')");
        Rows.SetConnection(&Connection);
        Rows.SetProp(TQVRecordSet::PropKeyFields, "id");
    }
    ~Generator() override { Free(); }
    void Free() {
        if (Changed) Rows.FreeComplexFields(*Changed, true);
        Changed.reset();
    }
    // The given row is the one to change.
    void Open(std::string_view sql, int32_t row = 1) {
        // The old copy is released through Rows, so this comes before Rows is closed and given
        // other SQL.
        Free();
        Rows.Close();
        // Prepare returns at once for a command that counts as prepared, so a statement left over
        // would run in place of the new SQL.
        Rows.GetCommand().Unprepare();
        Rows.SetSQL(sql);
        Rows.Open();
        Rows.SetRecNo(row);
        Changed = std::make_unique<TRecordBuffer>(Rows);
        Rows.GetRecord(*Changed);
        // This is the reference that Free gives back through FreeComplexFields.
        Rows.AddRefComplexFields(*Changed);
        // The row as read and the copy start out equal. Set writes to the copy alone, so the
        // generator finds the changes by comparing the two.
        SQL.OldRecord = Rows.CurrentRecord();
        SQL.NewRecord = *Changed;
    }
    void Set(std::string_view field, const TVariant& value) {
        Rows.PutFieldAsVariant(Rows.FieldByName(field), *Changed, value);
    }
    // Values are matched by position, so the command must hold the SQL of the latest GenerateSQL
    // call. Old parameters, such as a key in WHERE, take the value as read, the others the changed
    // one.
    void Fill(TQVCommand& command) {
        ASSERT_EQ(command.Params().Count(), SQL.Params().size());
        for (size_t i = 0; i < SQL.Params().size(); ++i) {
            const TGeneratedParam& param = SQL.Params()[i];
            // Positions count from 1 and the end is exclusive: a marker that opens the text has
            // start 1, end 2 and index 0.
            EXPECT_EQ(param.EndPosition, param.StartPosition + 1);
            EXPECT_EQ(command.GetUserSQL()[size_t(param.StartPosition) - 1], '?');
            command.Params()[i].SetValue(Rows.GetFieldAsVariant(*param.Field, param.Old ? SQL.OldRecord : *Changed));
        }
    }
    int Run(TStatementType type) {
        auto command = Connection.CreateCommand();
        command->SetConnection(&Connection);
        command->SetSQL(SQL.GenerateSQL(type, true));
        Fill(*command);
        command->Execute();
        return command->RowsProcessed;
    }
    // All rows of a statement.
    std::string Ask(const std::string& sql, bool withParams = false) {
        TSqliteRecordSet rows;
        rows.SetConnection(&Connection);
        rows.SetSQL(sql);
        if (withParams) Fill(rows.GetCommand());
        rows.Open();
        // Each value is followed by a space and each row by "; ". A NULL adds no text, so a row
        // with just a NULL reads " ; ", and no rows at all give an empty string.
        std::string text;
        for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
            for (const auto& field : rows.FieldDescs())
                text += rows.GetFieldAsVariant(*field, rows.CurrentRecord()).AsText() + " ";
            text += "; ";
        }
        return text;
    }
};

}  // namespace

TEST_F(Generator, ChangesReachTheirRow) {
    Open("SELECT * FROM emp", 2);
    // Nothing differs yet, so there is nothing to update.
    EXPECT_EQ(SQL.GenerateSQL(stUpdate, true), "");
    Set("last name", "it's");
    Set("id", 5);
    EXPECT_EQ(Run(stUpdate), 1);
    EXPECT_EQ(SQL.GenerateSQL(stUpdate, true), "UPDATE emp\nSET\n  id = ?, \"last name\" = ?\nWHERE\n  id = ?");
    // The key itself changes here: SET takes the new id 5, while WHERE has to look for the old 2.
    EXPECT_EQ(SQL.Params()[2].Name, "Old_id");
    EXPECT_EQ(Ask("SELECT * FROM emp WHERE id = 5"), "5 it's 7 ; ");

    Set("dept", TVariant());
    Set("id", 6);
    EXPECT_EQ(Run(stInsert), 1);
    EXPECT_EQ(SQL.GenerateSQL(stInsert, true, 0), "INSERT INTO emp\n  (id, \"last name\")\nVALUES\n  (?, ?)");
    // The 0 passed above becomes part of the names. "last name" has a space in it, and its
    // parameter gets a number instead.
    EXPECT_EQ(SQL.Params()[0].Name, "P_0_id");
    EXPECT_EQ(SQL.Params()[1].Name, "P_0_2");
    EXPECT_EQ(Ask("SELECT id FROM emp WHERE dept IS NULL"), "6 ; ");

    // A NULL that was written goes along, where changes are tracked.
    Rows.SetProp(TQVRecordSet::PropTrackFieldChanges, true);
    Open("SELECT * FROM emp WHERE id < 3", 2);
    EXPECT_EQ(SQL.GenerateSQL(stInsert, true), "INSERT INTO emp\n  (id, \"last name\", dept)\nVALUES\n  (?, ?, ?)");
    // From here only written fields count: "last name" is left out, while dept goes along though
    // its value is NULL.
    Rows.InitRecord(*Changed);
    Set("id", 9);
    Set("dept", TVariant());
    EXPECT_EQ(SQL.GenerateSQL(stInsert, true), "INSERT INTO emp\n  (id, dept)\nVALUES\n  (?, ?)");
    Rows.SetProp(TQVRecordSet::PropTrackFieldChanges, false);

    Open("SELECT * FROM emp", 3);
    // With "id = NULL" no row would match, so a count of 1 shows that the condition handles a NULL
    // key.
    EXPECT_EQ(Run(stDelete), 1);  // its key is NULL
    EXPECT_EQ(Ask("SELECT count(*) FROM emp WHERE id IS NULL"), "0 ; ");
    for (const char* name : {"id", "last name", "dept"}) Set(name, TVariant());
    // All fields are NULL and untracked, yet the statement must still be one that SQLite accepts
    // and that adds a row.
    EXPECT_EQ(Run(stInsert), 1);
}

TEST_F(Generator, RowsAreReadAnew) {
    // The trailing comment must not swallow or split the condition that is added behind it.
    Open("SELECT dept, id FROM emp e -- all", 2);
    EXPECT_EQ(SQL.GenerateSQL(stRefresh), "SELECT dept AS _0, id AS _1 FROM emp e\nWHERE\n  id = ?");
    EXPECT_EQ(Ask(SQL.GenerateSQL(stRefresh), true), "7 2 ; ");
    EXPECT_EQ(Ask(SQL.GenerateSQL(stRefreshQuick), true), "7 2 ; ");
    // The ids come back sorted, and SQLite puts NULL first; in stored order they would read 1, 2,
    // NULL.
    EXPECT_EQ(Ask(SQL.GenerateSQL(stRefreshCheckDeleted)), " ; 1 ; 2 ; ");
    EXPECT_EQ(Ask(SQL.GenerateRecCountSQL()), "3 ; ");
    EXPECT_EQ(Ask(SQL.GenerateEmptyResultSQL()), "");

    // Both tables have an id; the user's OR stays together.
    Rows.SetProp(TQVRecordSet::PropRefreshAllTables, true);
    // The join gives 2 Rome, 1 Rome and NULL Oslo, in that order. AND binds tighter than OR, so a
    // key condition added without parentheses would restrict only the last part, and 1 Rome would
    // come back as well.
    Open("SELECT e.id, town FROM emp e, dept d WHERE dept = d.id AND e.id = 1 OR dept = d.id -- more\nORDER BY 1 DESC");
    EXPECT_EQ(Ask(SQL.GenerateSQL(stRefresh), true), "2 Rome ; ");
    EXPECT_EQ(Ask(SQL.GenerateSQL(stRefreshQuick), true), "2 Rome ; ");
    auto& town = static_cast<TQVFieldDesc&>(Rows.FieldByName("town"));
    // The field's own table is spared; -1 spares none, so the second pass makes it read-only.
    for (int32_t table : {town.TableIndex, -1}) {
        town.SetReadOnlyForTable(true, table);
        EXPECT_EQ(town.ReadOnly, table < 0);
    }
    town.Required = true;
    town.SetReadOnlyForTable(false, town.TableIndex + 1);
    EXPECT_FALSE(town.ReadOnly || town.Required);
    EXPECT_EQ(Ask(SQL.GenerateSQL(stRefreshCheckDeleted)), " ; 1 ; 2 ; ");
}

TEST_F(Generator, WhatCantBeWrittenIsRefused) {
    Open("SELECT 1 AS id");
    EXPECT_EQ(SQL.GenerateSQL(stDelete), "");
    Rows.SetProp(TQVRecordSet::PropKeyFields, "");
    Open("SELECT count(*) FROM emp");
    EXPECT_EQ(SQL.GenerateSQL(stUpdate), "");
    // Without key fields there is no condition to add.
    EXPECT_THROW(SQL.GenerateSQL(stDelete), EError);  // would empty the table
    EXPECT_THROW(SQL.GenerateSQL(TStatementType(9)), EError);
}

TEST_F(Generator, TablesAreReadAndEmptied) {
    EXPECT_EQ(SQL.GenerateTableSQL("dept", " "), "SELECT * FROM dept\n");
    // Rome was inserted first, so Oslo in front proves the sorting.
    EXPECT_EQ(Ask(SQL.GenerateTableSQL("dept", "town")), "8 Oslo ; 7 Rome ; ");
    EXPECT_THROW(Ask(SQL.GenerateTableSQL("dept; DROP TABLE emp")), EError);
    Connection.Run(SQL.GenerateEmptyTableSQL("dept"));
    EXPECT_EQ(Ask(SQL.GenerateSelectValues("(SELECT count(*) FROM dept)")), "0 ; ");
    // These are the aliases of the refresh statements, such as _0 and _1, turned back into an
    // index. Anything but an underscore and digits gives -1.
    EXPECT_EQ(SQL.GetAliasIndex("_3"), 3);
    for (const char* alias : {"_", "_a", "3", "_-1"}) EXPECT_EQ(SQL.GetAliasIndex(alias), -1) << alias;
}
