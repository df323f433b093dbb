// The tables, keys and columns that record sets read from their statement.
#include <gtest/gtest.h>

#include "SqliteDriver.h"

using namespace lumaris;

namespace {

// Checks which tables and columns are read from a SELECT and how a record set uses them to tell
// key fields from data fields. TablesOf and ColumnsOf flatten the parser's lists into one text, so
// that a case is a pair of strings. The Origins fixture opens real queries in an in-memory SQLite
// database, with a callback in place of the database's own key information. The updating table,
// set as a property, decides whose columns count as keys and data.
std::string TablesOf(std::string_view sql) {
    TSQLParser parser(sql);
    std::string text;
    for (const auto& table : ParseTablesInfo(TSQLInfo(), parser))
        text += (text.empty() ? "" : ", ") + table.TableName + (table.TableAlias.empty() ? "" : " " + table.TableAlias);
    return text;
}

// Writes a column as table.name[expression] alias and leaves out what is empty, so "x + 1 n"
// becomes "[x+1] n".
std::string ColumnsOf(std::string_view sql) {
    TSQLParser parser(sql);
    std::string text;
    for (const auto& column : ParseColumnsInfo(TSQLInfo(), parser)) {
        text += (text.empty() ? "" : ", ") + (column.Table.empty() ? "" : column.Table + ".") + column.Name;
        if (!column.Expr.empty()) text += "[" + column.Expr + "]";
        if (!column.Alias.empty()) text += " " + column.Alias;
    }
    return text;
}

}  // namespace

TEST(QueryTables, AreReadFromFrom) {
    // Names are compared without case, so "a, A" is one table, but "a b" is another since its
    // alias differs. Subqueries, functions and comments add no table, while the name of a WITH
    // query does. PARTITION without brackets is an alias, and reading stops at INTERSECT.
    const char* cases[][2] = {
        {"SELECT 1", ""},
        {"SELECT * FROM a x, b JOIN c ON (b.i = c.i) AND b.j = c.j WHERE d = 1", "a x, b, c"},
        {"SELECT * FROM a, A, a b ORDER BY 1, 2", "a, a b"},
        {"SELECT (SELECT x FROM no) FROM s.\"t, u\" AS \"x y\", f(1) z /* , no */ , c -- , no",
         "s.\"t, u\" \"x y\", c"},
        {"WITH w AS (SELECT * FROM no) SELECT * FROM w, (SELECT * FROM no, nor) v, a", "w, a"},
        {"SELECT * FROM ((a LEFT OUTER JOIN b USING (i)) CROSS JOIN c) NATURAL JOIN d FETCH FIRST 1 ROWS ONLY",
         "a, b, c, d"},
        {"SELECT * FROM a AS OF SCN 12, b PARTITION (p) INTERSECT SELECT x, y FROM no", "a, b"},
        {"SELECT * FROM a PARTITION (p1) x, b PARTITION FOR (3, 'x') y, c PARTITION", "a x, b y, c PARTITION"},
        {"SELECT * FROM ((a", "a"},
    };
    for (auto& [sql, tables] : cases) EXPECT_EQ(TablesOf(sql), tables) << sql;
}

TEST(QueryTables, ColumnsAreReadFromTheSelectList) {
    // Expressions are put together from their tokens without spaces, while a quoted text keeps its
    // doubled quote. A quoted name loses its quotes, so "from" is a plain column here.
    const char* cases[][2] = {
        {"SELECT t.a, b AS c, x + 1 n FROM t", "t.a, b c, [x+1] n"},
        {"SELECT DISTINCT s.t.*, \"from\" \"a b\", count(*) n, count(*) FROM t",
         "s.t.*, from a b, [count(*)] n, [count(*)]"},
        {"SELECT CASE WHEN a = 'it''s' THEN 1 ELSE 2 END, NULL, extract(year FROM d) y FROM t",
         "[CASEWHENa='it''s'THEN1ELSE2END], [NULL], [extract(yearFROMd)] y"},
        {"WITH w AS (SELECT no FROM t) SELECT a FROM w", "a"},
        {"UPDATE t SET a = 1", ""},
    };
    for (auto& [sql, columns] : cases) EXPECT_EQ(ColumnsOf(sql), columns) << sql;
}

namespace {

struct Origins : testing::Test {
    TSqliteConnection Connection;
    // Declared after the connection that it uses, and so destroyed before it.
    TSqliteRecordSet Rows;

    Origins() {
        Connection.Server = ":memory:";
        Connection.Connect();
        Connection.Run("CREATE TABLE emp (id INTEGER, name TEXT, dept INTEGER)");
        Connection.Run("CREATE TABLE dept (id INTEGER, name TEXT)");
        Rows.SetConnection(&Connection);
        // The two lists differ on purpose: one in capitals, the other with two columns and a
        // separator at the end. Both forms have to be understood.
        Rows.OnGetDBKeyList = [](const std::string& table, const std::string&) {
            return table == "emp" ? "ID" : "id;name;";
        };
    }
    // Closes and unprepares first, so that tables and fields are read from the new statement and
    // not kept from the last.
    void Open(std::string_view sql) {
        Rows.Close();
        Rows.GetCommand().Unprepare();
        Rows.SetSQL(sql);
        Rows.Open();
    }
    static std::string Names(const TQVRecordSet::TFields& fields) {
        std::string text;
        // Pairs the name in the result with the column in the table: "id AS no" gives "no=id;".
        for (auto field : fields) text += field->Name + "=" + field->ActualName + ";";
        return text;
    }
};

}  // namespace

TEST_F(Origins, FieldsBelongToTheirTables) {
    const char* cases[][4] = {
        // statement, updating table, its key, its data
        {"SELECT * FROM emp", "", "id=id;", "id=id;name=name;dept=dept;"},
        {"SELECT name AS id, id AS no FROM emp", "", "no=id;", "id=name;no=id;"},
        // The department's name isn't the employee's.
        {"SELECT e.*, d.name FROM emp e, dept d", "emp", "id=id;", "id=id;name=name;dept=dept;"},
        {"SELECT e.id, d.name n, d.id, 1 + 1 FROM emp e, dept d", "D", "id_1=id;n=name;", "n=name;id_1=id;"},
        {"SELECT e.id, d.id FROM emp e, dept d", "dept", "", "id_1=id;"},  // a part of a key is none
    };
    for (auto& [sql, table, keys, data] : cases) {
        // Cleared before opening, as the table of the last case need not occur in the next
        // statement.
        Rows.SetProp(TQVRecordSet::PropUpdatingTable, "");
        Open(sql);
        Rows.SetProp(TQVRecordSet::PropUpdatingTable, table);
        // Keys are matched by the column behind a field and come in the order of the key list,
        // data fields in that of the SELECT. "D" finds dept by its alias, and its id is id_1
        // because emp's id took the name.
        EXPECT_EQ(Names(Rows.GetKeyFieldDescs()), keys) << sql;
        EXPECT_EQ(Names(Rows.GetDataFieldDescs()), data) << sql;
    }
}

TEST_F(Origins, KeysAndTablesCanBeNamed) {
    Open("SELECT id, name, dept FROM emp");
    Rows.SetProp(TQVRecordSet::PropKeyFields, " dept ; name;");
    EXPECT_EQ(Names(Rows.GetKeyFieldDescs()), "dept=dept;name=name;");
    EXPECT_EQ(Rows.SequenceKeyField()->Name, "dept");
    // A missing key field is accepted here and raises when the keys are read; a missing updating
    // table raises at once.
    Rows.SetProp(TQVRecordSet::PropKeyFields, "missing");
    EXPECT_THROW(Rows.GetKeyFieldDescs(), EError);
    Rows.SetProp(TQVRecordSet::PropKeyFields, "");
    EXPECT_EQ(Rows.SequenceKeyField(), nullptr);
    // With no key fields named, the auto-increment field becomes the key in place of the listed
    // id, and leaves the data fields.
    static_cast<TQVFieldDesc&>(Rows.FieldByName("dept")).AutoIncrement = true;
    EXPECT_EQ(Names(Rows.GetKeyFieldDescs()), "dept=dept;");
    EXPECT_EQ(Names(Rows.GetDataFieldDescs()), "id=id;name=name;");
    EXPECT_EQ(Rows.GetDataFieldDescs(false, true).size(), 3u);
    EXPECT_THROW(Rows.SetProp(TQVRecordSet::PropUpdatingTable, "missing"), EError);
    Rows.SetProp(TQVRecordSet::PropUpdatingTable, "emp");
    EXPECT_EQ(Rows.GetUpdatingTableInfo()->TableName, "emp");

    Rows.SetProp(TQVRecordSet::PropUpdatingTable, "");
    Open("SELECT 1");
    EXPECT_EQ(Rows.GetUpdatingTableInfo(), nullptr);
    EXPECT_TRUE(Rows.GetKeyFieldDescs().empty());
    // The statement has no table, so the named one is added as its first, at index 0.
    Rows.SetProp(TQVRecordSet::PropUpdatingTable, "dept");
    EXPECT_EQ(Rows.TablesInfo().size(), 1u);
    EXPECT_EQ(Rows.UpdatingTableIndex(), 0);
}
