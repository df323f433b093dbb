// Generated statements: their texts, and what the stand-in database makes of them.
#include "oracle/SQLGenerator.h"

#include <gtest/gtest.h>

#include <map>

#include "../server/StandIn.h"
#include "oracle/Connection.h"
#include "oranet/DirectApi.h"

namespace lumaris {
namespace {

// The generator works on the text of the record set alone here, so no connection is needed.
TEST(RecordCount, CountsTheQueryAsItIs) {
    TOCIRecordSet rows;
    TCustomOraSQLGenerator sql(rows);
    // No query has been set yet, so there is nothing to count.
    EXPECT_THROW(sql.GenerateRecCountSQL(), EError);
    // Sorting does not change a count and FOR UPDATE is not allowed in a subquery, so both are cut
    // off, as is a semicolon with what follows it. A comment at the end may stay.
    const char* cases[][2] = {
        {"select a from t order by a", "select a from t"},
        {"select a from t for update nowait", "select a from t"},
        {"select a from t order by a for update", "select a from t"},
        {"select a from t partition for (1) x", "select a from t partition for (1) x"},
        {"select a from t -- all", "select a from t -- all"},
        {"select a from t; -- all", "select a from t"},
    };
    for (auto& [query, counted] : cases) {
        rows.SetSQL(query);
        // The line break before the closing bracket matters: after "select a from t -- all" the
        // bracket would otherwise belong to the comment.
        EXPECT_EQ(sql.GenerateRecCountSQL(), Format("SELECT Count(*) FROM (\n%s\n)", counted));
    }
}

// A table with one row, a record set open on it and a generator built on that record set. Tests
// generate a text, compare it, let Run execute it and look at the result with Ask.
struct OraGenerator : testing::Test {
    TStandIn Server;
    TOCIConnection Connection;
    std::unique_ptr<TOCIRecordSet> Rows;
    std::unique_ptr<TCustomOraSQLGenerator> SQL;

    OraGenerator() {
        SetDirectTable(&DirectTable());
        Connection.Direct = true;
        Connection.Server = Server.Address();
        Connection.Username = Server.User();
        Connection.Password = Server.Password();
        Connection.Connect();
        Connection.ExecuteInternalSQL("create table t (id number(5), b blob, c clob, \"it's\" varchar2(20))");
        Connection.ExecuteInternalSQL("create sequence ids");
        Connection.ExecuteInternalSQL("insert into t values (7, null, 'text', 'x')");
        Rows = std::make_unique<TOCIRecordSet>();
        Rows->SetConnection(&Connection);
        // Names the key before the rows are opened; it becomes the WHERE part "ID = :Old_ID" of
        // the generated statements.
        Rows->SetProp(TQVRecordSet::PropKeyFields, "ID");
        Rows->SetSQL("select * from t");
        Rows->Open();
        // The generator refers to this record set, so tests that need another query close and
        // reopen it in place and do not make a new one.
        SQL = std::make_unique<TCustomOraSQLGenerator>(*Rows);
    }
    ~OraGenerator() override {
        // Taken down in the reverse order: the rows before the session they were read in, the
        // direct table last.
        Rows.reset();
        Connection.Disconnect();
        SetDirectTable(nullptr);
    }
    // Params() describes the statement generated last, so Run has to follow the GenerateSQL call
    // whose text it gets, with no other in between. Values are found by name, and a name left out
    // of the map throws.
    void Run(const std::string& text, std::map<std::string, TVariant> values) {
        TOCICommand command;
        command.SetConnection(&Connection);
        command.SetSQL(text);
        ASSERT_EQ(command.Params().Count(), SQL->Params().size()) << text;
        for (size_t i = 0; i < SQL->Params().size(); ++i) {
            const TGeneratedParam& known = SQL->Params()[i];
            // Positions count from 1 and the end is one past the name: an ":ID" that starts at 10
            // ends at 13, which gives substr(9, 3).
            EXPECT_EQ(text.substr(size_t(known.StartPosition) - 1, size_t(known.EndPosition - known.StartPosition)),
                      ":" + known.Name);
            TParamDesc& param = command.Params()[i];
            EXPECT_EQ(param.GetName(), known.Name);
            param.SetDataType(known.Field->DataType);
            param.SetParamType(known.Direction);
            // The data type comes first, then the LOB object that the value is written to, then
            // the value.
            if (IsLobType(known.Field->DataType)) param.CreateValueObjects();
            param.SetValue(values.at(known.Name));
        }
        command.Execute();
        EXPECT_EQ(command.GetRowsProcessed(), 1) << text;
    }
    // Gives the first field of the first row as text; further rows are not looked at.
    std::string Ask(const std::string& text) {
        TOCIRecordSet rows;
        rows.SetConnection(&Connection);
        rows.SetSQL(text);
        rows.Open();
        rows.GetNextRecord();
        return rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsText();
    }
};

TEST_F(OraGenerator, LobsGoThroughTheirLocators) {
    // LOB columns are inserted empty and their locators returned, to be filled through :B and :C.
    // The name it's can't be a bind name, so the position of the column, 4, takes its place.
    std::string text = SQL->GenerateSQL(stInsert);
    EXPECT_EQ(text,
              "INSERT INTO T\n  (ID, B, C, \"it's\")\nVALUES\n  (:ID, EMPTY_BLOB(), EMPTY_CLOB(), :4)"
              "\r\nRETURNING\r\n  B, C\r\nINTO\r\n  :B, :C");
    Run(text, {{"ID", 1}, {"4", "y"}, {"B", "bytes"}, {"C", "long"}});
    EXPECT_EQ(Ask("select c from t where id = 1"), "long");

    // With temporary LOBs the values are bound directly, and the RETURNING part is not needed.
    Rows->Command().TemporaryLobs = true;
    text = SQL->GenerateSQL(stUpdate);
    EXPECT_EQ(text, "UPDATE T\nSET\n  ID = :ID, B = :B, C = :C, \"it's\" = :4\nWHERE\n  ID = :Old_ID");

    // A value that became NULL
    Rows->Command().TemporaryLobs = false;
    // The old record is the stored row, whose C is 'text'. The new one has nothing but its ID, so
    // C changed to NULL and is written as such, with no parameter.
    Rows->GetNextRecord();
    TRecordBuffer changed(*Rows);
    Rows->InitRecord(changed);
    SQL->OldRecord = Rows->CurrentRecord();
    SQL->NewRecord = changed;
    Rows->PutFieldAsVariant(Rows->FieldByName("ID"), changed, 7);
    EXPECT_NE(SQL->GenerateSQL(stUpdate, true).find("C=NULL"), std::string::npos);
    Rows->FreeComplexFields(changed, true);
}

TEST_F(OraGenerator, KeysComeFromSequences) {
    TRecordBuffer fresh(*Rows);
    Rows->InitRecord(fresh);
    SQL->NewRecord = fresh;
    SQL->SequenceName = "ids";
    // The name of a sequence is not enough; until the mode is set, the key is not taken from it.
    EXPECT_EQ(SQL->GenerateSQL(stInsert, true).find("NEXTVAL"), std::string::npos);
    SQL->SequenceMode = SQL->smPost;
    // With true, just the fields that have a value in the new record are written. It is empty, so
    // the key is the one column left.
    std::string text = SQL->GenerateSQL(stInsert, true);
    EXPECT_EQ(text, "INSERT INTO T\n  (ID)\nVALUES\n  (IDS.NEXTVAL)\r\nRETURNING\r\n  ID\r\nINTO\r\n  :ID");
    Run(text, {{"ID", TVariant()}});
    // A new sequence starts at 1, so this row is the one with id 1.
    EXPECT_EQ(Ask("select to_char(count(*)) from t where id = 1"), "1");
    Rows->FreeComplexFields(fresh, true);
}

TEST_F(OraGenerator, ValuesComeBackAsTheServerMadeThem) {
    SQL->ReturnValues = true;
    Rows->Command().TemporaryLobs = true;
    Rows->Close();
    Rows->SetSQL("select id, \"it's\" from t");
    Rows->Open();
    std::string text = SQL->GenerateSQL(stUpdate);
    EXPECT_TRUE(text.ends_with("\r\nRETURNING\r\n  ID, \"it's\"\r\nINTO\r\n  :ID, :2")) << text;
    // ID is both set and returned under one name, so its parameter goes in both directions.
    EXPECT_EQ(SQL->Params()[0].Direction, pdInputOutput);
    Run(text, {{"ID", 8}, {"2", "y"}, {"Old_ID", 7}});
    EXPECT_EQ(Ask("select \"it's\" from t where id = 8"), "y");
}

TEST_F(OraGenerator, RowIdsAreKeys) {
    Rows->Close();
    // Without named key fields, the rowid in the query identifies the row.
    Rows->SetProp(TQVRecordSet::PropKeyFields, "");
    Rows->SetSQL("select t.*, rowid from t");
    Rows->Open();
    Rows->GetNextRecord();
    ASSERT_NE(Rows->IdentityField(), nullptr);
    TRecordBuffer changed(*Rows);
    Rows->GetRecord(changed);
    // The copy shares its LOB objects with the current record, so it takes references of its own,
    // which FreeComplexFields gives back at the end.
    Rows->AddRefComplexFields(changed);
    SQL->OldRecord = Rows->CurrentRecord();
    SQL->NewRecord = changed;
    const TVariant rowId = Rows->GetFieldAsVariant(*Rows->IdentityField(), changed);
    Rows->PutFieldAsVariant(Rows->FieldByName("it's"), changed, "z");
    std::string text = SQL->GenerateSQL(stUpdate, true);
    // The changed column alone is set, yet it keeps the number of its place in the query, 4.
    EXPECT_EQ(text, "UPDATE T\nSET\n  \"it's\" = :4\nWHERE\n  ROWID = :Old_ROWID");
    Run(text, {{"4", "z"}, {"Old_ROWID", rowId}});
    EXPECT_EQ(Ask("select \"it's\" from t where id = 7"), "z");
    Rows->FreeComplexFields(changed, true);
}

TEST_F(OraGenerator, ServiceStatementsAreOracles) {
    EXPECT_EQ(SQL->GenerateSQL(stLock), "SELECT ID AS \"_0\" FROM T\r\nWHERE\r\n  ID = :Old_ID\r\nFOR UPDATE NOWAIT");
    Run(SQL->GenerateSQL(stDelete), {{"Old_ID", 7}});
    EXPECT_EQ(Ask(SQL->GenerateSelectValues("'x'")), "x");
    EXPECT_EQ(SQL->GenerateTableSQL("t", "id;b"), "SELECT T.*\r\nFROM T T\r\nORDER BY id,b\r\n");
    // A rowid as key is added to the selected columns, and there is no ORDER BY as with the keys
    // above.
    Rows->SetProp(TQVRecordSet::PropKeyFields, "RowId");
    EXPECT_EQ(SQL->GenerateTableSQL("t"), "SELECT T.RowId, T.*\r\nFROM T T\r\n");
    // The whole name is quoted, so the semicolon stays part of it and can't begin a second
    // statement.
    EXPECT_EQ(SQL->GenerateEmptyTableSQL("t; x"), "TRUNCATE TABLE \"T; X\"");
}

}  // namespace
}  // namespace lumaris
