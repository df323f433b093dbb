// Where the fields of a query come from, by the data dictionary.
#include <gtest/gtest.h>

#include "../server/StandIn.h"
#include "FakeServer.h"
#include "oracle/RecordSet.h"
#include "oranet/DirectApi.h"

namespace lumaris {
namespace {

// "name=table.column" of each field, with its default value.
std::string OriginsOf(TOCIRecordSet& rows) {
    std::string text;
    // The fill runs on each call, so a second call on the same open rows sees an option changed in
    // between, as the test with links needs.
    rows.FillExtFieldsInfo();
    for (const auto& each : rows.FieldDescs()) {
        auto& field = static_cast<TQVFieldDesc&>(*each);
        text += field.Name + "=";
        // A negative index means that no table is known, as for the expression TOWN||NAME, which
        // gives just "TOWN||NAME= ". The test has to come before the cast, which would turn -1
        // into a huge index.
        if (field.TableIndex >= 0)
            text += rows.TablesInfo()[size_t(field.TableIndex)].TableName + "." + field.ActualName;
        // A default follows its column after a colon, and a blank ends each field, the last one
        // too, so the expected texts end in a blank.
        text += (field.DefaultValue.empty() ? "" : ":" + field.DefaultValue) + " ";
    }
    return text;
}

TEST(Origins, ComeFromTheDictionary) {
    TStandIn server;
    // Set before the connection logs on and taken back after the inner block, when the connection
    // and its rows are gone.
    SetDirectTable(&DirectTable());
    {
        TOCIConnection connection;
        connection.Direct = true;
        connection.Server = server.Address();
        connection.Username = server.User();
        connection.Password = server.Password();
        connection.Connect();
        for (const char* sql :
             {"create table staff (id number(5) primary key, name varchar2(20) default 'N', office number(5))",
              "create table offices (no number(5), town varchar2(20))", "create synonym people for staff"})
            connection.ExecuteInternalSQL(sql);

        // The synonym keeps its own name, PEOPLE, and does not become STAFF. The default 'N' is
        // expected where the column's table comes first in FROM; in the last case STAFF is second
        // and NAME has none.
        const char* cases[][2] = {
            {"select * from staff", "ID=STAFF.ID NAME=STAFF.NAME:'N' OFFICE=STAFF.OFFICE "},
            {"select town, name n, town || name from people, offices where office = no",
             "TOWN=OFFICES.TOWN N=PEOPLE.NAME:'N' TOWN||NAME= "},
            {"select * from offices, staff where office = no",
             "NO=OFFICES.NO TOWN=OFFICES.TOWN ID=STAFF.ID NAME=STAFF.NAME OFFICE=STAFF.OFFICE "},
        };
        for (auto& [sql, origins] : cases) {
            TOCIRecordSet rows;
            rows.SetConnection(&connection);
            rows.SetProp(TQVRecordSet::PropRequestDefaultValues, true);
            rows.SetProp(TQVRecordSet::PropFieldOrigins, 1);
            rows.SetSQL(sql);
            rows.Open();
            EXPECT_EQ(OriginsOf(rows), origins) << sql;
        }
        TOCIRecordSet rows;
        rows.SetConnection(&connection);
        rows.SetSQL("select name, id as no from staff");
        rows.Open();
        // No key field was named, so the key is found through the primary key of STAFF. That is
        // ID, reported under the alias NO that the query gives it.
        ASSERT_EQ(rows.GetKeyFieldDescs().size(), 1u);
        EXPECT_EQ(rows.GetKeyFieldDescs()[0]->Name, "NO");
        connection.Disconnect();
    }
    SetDirectTable(nullptr);
}

TEST(Origins, OwnersBehindLinksAreFound) {
    TFakeServer server;
    const TFakeColumn text{"TEXT", 1, 128};
    server.Queries["select * from t@far, \"it's\"@far.away"] = {{{"A", 2}, {"B", 2}}, {}};
    // Both links are looked up in one query, with the user's own before public ones. The username
    // of a link is the owner to search for behind it: THEM for FAR, US for FAR.AWAY.
    server.Queries
        ["SELECT username, db_link FROM sys.all_db_links WHERE owner IN ('HERE', 'PUBLIC') AND db_link IN "
         "('FAR', 'FAR.AWAY') ORDER BY DECODE(owner, 'PUBLIC', 2, 1)"] = {{text, text},
                                                                          {{"THEM", "FAR"}, {"US", "FAR.AWAY"}}};
    server.Queries
        ["SELECT owner, table_name, column_name FROM sys.all_tab_columns@FAR WHERE (table_name = 'T' AND "
         "owner = 'THEM') ORDER BY owner, table_name, column_id"] = {{text, text, text}, {{"THEM", "T", "A"}}};
    // The quoted name keeps its case and has its quote doubled in the literal, while the plain t
    // above became 'T'.
    server.Queries
        ["SELECT owner, table_name, column_name FROM sys.all_tab_columns@FAR.AWAY WHERE (table_name = "
         "'it''s' AND owner = 'US') ORDER BY owner, table_name, column_id"] = {{text, text, text},
                                                                               {{"US", "it's", "B"}}};
    // Fills each bind with HERE, which is how that name gets into the search for links above.
    server.OnExecute = [](const std::string&, std::map<std::string, TFakeValue>& binds) {
        for (auto& [name, value] : binds) value = "HERE";
        return 0;
    };
    TOCIConnection connection;
    connection.Direct = true;
    connection.Server = "db:1521/orcl";
    connection.Username = "u";
    connection.Password = "p";
    connection.Connect();
    {
        TOCIRecordSet rows;
        rows.SetConnection(&connection);
        rows.SetSQL("select * from t@far, \"it's\"@far.away");
        rows.Open();
        // Counted after Open, so that the comparison below sees just the calls made by OriginsOf.
        const size_t calls = server.Calls.size();
        EXPECT_EQ(OriginsOf(rows), "A=T@FAR.A B=T@FAR.B ");  // the text alone can't tell more
        EXPECT_EQ(server.Calls.size(), calls);
        // Switched on while the rows are open: the next fill asks the dictionary, and B moves from
        // the first table to the second.
        rows.SetProp(TQVRecordSet::PropFieldOrigins, 1);
        EXPECT_EQ(OriginsOf(rows), "A=T@FAR.A B=\"it's\"@FAR.AWAY.B ");
    }
    connection.Disconnect();
}

}  // namespace
}  // namespace lumaris
