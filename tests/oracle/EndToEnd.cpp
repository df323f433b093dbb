// What Python programs don't reach, from the connection down to the stand-in database.
#include <gtest/gtest.h>

#include <chrono>

#include "../server/StandIn.h"
#include "access/ConnectionPool.h"
#include "base/Text.h"
#include "oracle/Alerter.h"
#include "oracle/Connection.h"
#include "oracle/Descriptors.h"
#include "oracle/File.h"
#include "oracle/Loader.h"
#include "oracle/MetaData.h"
#include "oracle/RecordSet.h"
#include "oracle/Transaction.h"
#include "oranet/DirectApi.h"
#include "oravalues/DateTime.h"
#include "python/Transports.h"

namespace lumaris {
namespace {

struct EndToEnd : testing::Test {
    static void SetUpTestSuite() { server = new TStandIn; }
    static void TearDownTestSuite() { delete server; }

    EndToEnd() {
        // The direct table has to be in place before the first direct connection, and it is taken
        // away only after the Disconnect in the destructor.
        SetDirectTable(&DirectTable());
        Prepare(Connection);
        Connection.Connect();
    }
    ~EndToEnd() override {
        Connection.Disconnect();
        SetDirectTable(nullptr);
    }
    // Static, so that tests can set up further connections to the same server. It only fills in
    // the settings, the caller connects.
    static void Prepare(TOCIConnection& connection) {
        connection.Direct = true;
        connection.Server = server->Address();
        connection.Username = server->User();
        connection.Password = server->Password();
    }
    // Returns the first field of the first row as text. On the way it checks that the field is a
    // wide text exactly when the caller expects UTF-16, so a call that names no flag also asks
    // that it isn't one.
    std::string Ask(const std::string& sql, bool inUtf16 = false) {
        TOCIRecordSet rows;
        rows.SetConnection(&Connection);
        rows.SetSQL(sql);
        rows.Open();
        // Behind Open the rows stand before the first record, so one step is needed to reach it.
        rows.GetNextRecord();
        EXPECT_EQ(rows.FieldDescs()[0].DataType == fdtWideString, inUtf16);
        return rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsText();
    }
    void Run(const std::string& sql) { Connection.ExecuteInternalSQL(sql); }
    // Gives 0 when the body runs through and the server's code when it fails. Other exceptions
    // pass on and fail the test.
    static int CodeOf(const std::function<void()>& body) {
        try {
            body();
        } catch (const EOraError& error) { return error.ErrorCode(); }
        return 0;
    }

    static inline TStandIn* server = nullptr;
    TOCIConnection Connection;
};

// Directly, and through client libraries of two releases.
struct EveryWay : EndToEnd, testing::WithParamInterface<int> {
    // The base has already logged on directly, which is all that parameter 0 needs. For a client
    // library that session is ended and a new one is opened through a home.
    EveryWay() {
        if (!GetParam()) return;
        Connection.Disconnect();
        Connection.Direct = false;
        Connection.HomeName = "client " + std::to_string(GetParam());
        TOracleHomes& homes = TOracleHomes::Instance();
        // Tells the library which release to play, and so has to be set before the home is made
        // and used.
        setenv("CLIENT_MAJOR_VERSION", std::to_string(GetParam()).c_str(), 1);
        // The list of homes outlives the single test, so a name is added only once.
        if (!homes.FindHome(Connection.HomeName))
            homes.AddHome(std::make_shared<TOracleHome>(Connection.HomeName, "", CLIENT_LIBRARY));
        Connection.Connect();
    }
};

TEST_P(EveryWay, LateCallsAreBroken) {
    // A second script beside the database: a way through HTTP whose port goes into the Url below.
    TStandIn script({}, "tunnel.py");
    SetTransportMakers();
    // The process id in the name keeps test runs at the same time from writing the same file.
    const std::string certificate = testing::TempDir() + "breaks" + std::to_string(getpid()) + ".pem";
    // Makes one file that holds both the key and the certificate. openssl writes the key into it,
    // the certificate goes to a second file first and is then appended.
    ASSERT_EQ(
        std::system(("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=db -keyout " +
                     certificate + " -out - 2>/dev/null >" + certificate + ".crt && cat " + certificate + ".crt >>" +
                     certificate)
                        .c_str()),
        0);
    TStandIn secured({"--tls", certificate});
    for (std::string way : {"plain", "tunnel", "tls"}) {
        SCOPED_TRACE(way);
        // Tunnel and TLS are tried only directly. The client libraries stop after the plain way.
        if (way != "plain" && GetParam()) break;
        Connection.Disconnect();
        Connection.HttpOptions.Enabled = way == "tunnel";
        Connection.SSLOptions.Enabled = way == "tls";
        // The certificate made above is signed by itself, so no chain could confirm it.
        Connection.SSLOptions.TrustServerCertificate = true;
        if (way == "tls") Connection.Server = "tcps://" + secured.Address();
        Connection.HttpOptions.Url = "http://127.0.0.1:" + std::to_string(script.Port());
        Connection.Connect();
        TOCICommand command;
        command.SetConnection(&Connection);
        // The call may take 1 second and the block sleeps 30. The break must come from the
        // timeout, with error 1013, and well before the sleep would end by itself.
        command.SetProp(TOCICommand::PropCallTimeout, 1);
        command.SetSQL("begin dbms_lock.sleep(:seconds); end;");
        command.Params()[0].SetValue(30);
        auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(CodeOf([&] { command.Execute(); }), 1013);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
        // The same command runs again without the long sleep. A break that was left over would hit
        // this call or the query behind it.
        command.Params()[0].SetValue(0);
        command.Execute();
        EXPECT_EQ(Ask("select 'still here' from dual"), "still here");
    }
    // The two servers of this test end with its scope, before the fixture's destructor runs, so
    // the session is closed while they are still there.
    Connection.Disconnect();
    std::remove(certificate.c_str());
    std::remove((certificate + ".crt").c_str());
}

// The fields and all rows that are left, as one text.
std::string Contents(TOCIRecordSet& rows) {
    std::string text;
    for (const auto& field : rows.FieldDescs()) text += field->Name + " ";
    for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
        text += "|";
        for (const auto& field : rows.FieldDescs()) {
            const TVariant value = rows.GetFieldAsVariant(*field, rows.CurrentRecord());
            text += " " + (value.HasValue() ? value.AsText() : "null");
        }
    }
    return text;
}

TEST_P(EveryWay, ReopenedRowsAreThoseOfANewOpen) {
    // The value of :n decides which cursor comes back, and the two differ in the number, the names
    // and the types of their columns.
    constexpr const char* openCursor =
        "begin if :n = 1 then open :c for select 1 id from dual; "
        "else open :c for select 'Rome' town, 3 tall from dual; end if; end;";
    constexpr const char* returnCursor =
        "declare c sys_refcursor; begin open c for select a from reopened order by a; dbms_sql.return_result(c); end;";
    using TRows = TOCIRecordSet;
    const struct {
        const char* Name;
        const char* Sql;
        // What happens between Open and Reopen. The expected text is then the one that a new Open
        // would give under the changed conditions.
        std::function<void(TRows&)> Meanwhile;
        const char* Expected;
    } cases[] = {
        {"nothing", "select a, b from reopened order by a", [](TRows&) {}, "A B | 1 one| 2 two| 3 three"},
        {"disconnected", "select a, b from reopened order by a", [](TRows& rows) { rows.Disconnect(); },
         "A B | 1 one| 2 two| 3 three"},
        {"at the end", "select a, b from reopened order by a",
         [](TRows& rows) {
             // The statement is given up as soon as the last row has been read, so Reopen finds
             // none and has to prepare it anew.
             rows.SetProp(TRows::PropUnprepareAfterFetch, true);
             rows.FetchAll();
         },
         "A B | 1 one| 2 two| 3 three"},
        {"a new session", "select a, b from reopened order by a",
         [&](TRows&) {
             // Ends the session under the open rows. Neither the cursor nor a prepared statement
             // of the old one can be used by Reopen.
             Connection.Disconnect();
             Connection.Connect();
         },
         "A B | 1 one| 2 two| 3 three"},
        {"another rule", "select a, b from reopened order by a",
         [](TRows& rows) { rows.MapRules.AddRule({.FieldName = "A", .DataType = fdtString, .FieldLength = 10}); },
         "A B | 1 one| 2 two| 3 three"},
        {"another cursor", openCursor, [](TRows& rows) { rows.Command().Params()[0].SetValue(2); },
         "TOWN TALL | Rome 3"},
        {"a returned result", returnCursor, [](TRows&) {}, "A | 1| 2| 3"},
    };
    Run("create table reopened (a number(5), b varchar2(40))");
    for (const char* row : {"1, 'one'", "2, 'two'", "3, 'three'"})
        Run("insert into reopened values (" + std::string(row) + ")");
    for (const auto& test : cases) {
        // Compares the pointers and not the texts, which works because the cases hold these very
        // constants.
        if (test.Sql == returnCursor && GetParam() == 11) continue;  // came with release 12
        for (bool prepared : {false, true}) {
            SCOPED_TRACE(std::string(test.Name) + (prepared ? ", prepared" : ""));
            TRows rows;
            rows.SetConnection(&Connection);
            // Blocks of two for three rows: behind Open the cursor still has a row to give, so
            // Reopen comes in the middle of a fetch.
            rows.SetProp(TQVRecordSet::PropFetchRows, 2);
            rows.SetSQL(test.Sql);
            if (test.Sql == openCursor) {
                rows.Command().Params()[0].SetValue(1);
                // Parameter 0 is :n and parameter 1 is :c, by their first appearance. The cursor
                // has to be declared as an output before the statement is prepared.
                rows.Command().Params()[1].SetDataType(fdtCursor);
                rows.Command().Params()[1].SetParamType(pdOutput);
            }
            if (prepared) rows.Prepare();
            rows.Open();
            test.Meanwhile(rows);
            rows.Reopen();
            EXPECT_EQ(Contents(rows), test.Expected);
            // Once more, as the first Reopen may itself have left something behind that only the
            // next one meets. The same holds for the Close and Open that follow.
            rows.Reopen();
            EXPECT_EQ(Contents(rows), test.Expected);
            rows.Close();
            rows.Open();
            EXPECT_EQ(Contents(rows), test.Expected);
            rows.Close();
        }
    }
    Run("drop table reopened");

    // The first table gives b ten characters. A buffer that kept its old width would cut these
    // fifty.
    const std::string text(50, 'x');  // longer than any before
    const struct {
        const char* Columns;
        std::string Values, Expected;
    } tables[] = {
        {"c varchar2(60), a number(5), d number(5)", "'" + text + "', 7, 8", "C A D | " + text + " 7 8"},
        {"a number(9, 2), b varchar2(60)", "1.25, '" + text + "'", "A B | 1.25 " + text},
        {"b varchar2(60)", "'" + text + "'", "B | " + text},
    };
    for (const auto& table : tables) {
        for (bool prepared : {false, true}) {
            SCOPED_TRACE(std::string(table.Columns) + (prepared ? ", prepared" : ""));
            Run("create table reopened (a number(5), b varchar2(10))");
            Run("insert into reopened values (1, 'one')");
            TRows rows;
            rows.SetConnection(&Connection);
            rows.SetSQL("select * from reopened");
            if (prepared) rows.Prepare();
            rows.Open();
            // The table is replaced while its rows are open. The SQL text stays the same, so
            // nothing but a new description can tell Reopen of the other columns.
            Run("drop table reopened");
            Run("create table reopened (" + std::string(table.Columns) + ")");
            Run("insert into reopened values (" + table.Values + ")");
            rows.Reopen();
            EXPECT_EQ(Contents(rows), table.Expected);
            // Closed before the table is dropped, so that the next round starts without an open
            // cursor on it.
            rows.Close();
            Run("drop table reopened");
        }
    }
}

// Whoever reads a date before the common era gets an error; a filter and an order don't. For them it
// is 1899-12-30.
TEST_F(EndToEnd, DatesThatCantBeReadHideNoOtherRow) {
    // Goes through three types of column and four ways to show them, as each pair may store the
    // date in its own form within the record.
    for (const char* type : {"date", "timestamp", "timestamp with time zone"}) {
        for (const uint16_t rule : {fdtUnknown, fdtDateTime, fdtSQLTimeStamp, fdtString}) {
            SCOPED_TRACE(testing::Message() << type << " as " << rule);
            TOCIRecordSet rows;
            rows.SetConnection(&Connection);
            // A type of zero adds no rule, so the column keeps the type that the database gives
            // it.
            if (rule) rows.MapRules.AddRule({.FieldName = "D", .DataType = rule});
            rows.SetSQL("select level id, cast(date '1800-01-02' + 40000 * level as " + std::string(type) +
                        ") d from dual connect by level <= 4");  // 1909 to 2238
            rows.Open();
            TFieldDesc& field = rows.FieldByName("D");
            rows.SetRecNo(2);
            uint8_t* date = field.Value(rows.CurrentRecord());
            // Changes the year right in the record, as no statement of the test supplies such a
            // date. One form begins with a year of two bytes, the others with a single byte that
            // is enough to move the date.
            if (field.DataType == fdtSQLTimeStamp) Store<int16_t>(date, -43);
            else date[0] = 56;
            // The structured time stamp can hold a negative year and is read without an error, so
            // only the other forms are expected to throw.
            if (field.DataType != fdtSQLTimeStamp) {
                EXPECT_THROW(rows.GetFieldAsVariant(field, rows.CurrentRecord()), EConvertError);
            }
            const auto ids = [&] {
                std::string text;
                // Goes back before the first row, since the same lambda reads the rows after the
                // sort and again after the filter.
                rows.SetToBegin();
                for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord())
                    text += rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsText();
                return text;
            };
            rows.SetIndexFieldNames("D");
            // Row 2 counts as 1899 and so comes before row 1 of 1909. Rows 3 and 4 follow in their
            // order.
            EXPECT_EQ(ids(), "2134");
            if (rule == fdtString) continue;  // texts have another order
            rows.SetFilterText("D > '1950-01-01'");
            rows.FilterUpdated();
            // Row 2 with its 1899 and row 1 with 1909 both fail the condition, the two later ones
            // remain. The unreadable row is dropped without an error that would end the whole
            // filter.
            EXPECT_EQ(ids(), "34");
        }
    }
}

TEST_F(EndToEnd, LargeTextsHaveRoomForEachCharacter) {
    for (const bool inUtf16 : {false, true}) {
        Connection.Disconnect();
        Connection.UseUnicode = inUtf16;
        Connection.Connect();
        for (const uint16_t type : {fdtMemo, fdtWideMemo}) {
            TOCIRecordSet rows;
            rows.SetConnection(&Connection);
            rows.MapRules.AddRule({.FieldName = "T", .DataType = type});
            // Ten characters of two bytes each in UTF-8, so 20 bytes. Room counted in characters
            // alone would hold half of them.
            rows.SetSQL("select cast('äöüäöüäöüß' as varchar2(10 char)) t from dual");
            rows.Open();
            rows.GetNextRecord();
            EXPECT_EQ(rows.GetMappedFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsText(), "äöüäöüäöüß");
        }
    }
}

TEST_F(EndToEnd, WideTextsKeepTheirColumns) {
    for (const char* charset : {"873", "178"}) {
        for (const std::string strings : {"", "--standard-strings"}) {
            SCOPED_TRACE(charset + strings);
            std::vector<std::string> options{"--charset", charset};
            if (!strings.empty()) options.push_back(strings);
            // Character set and options belong to a whole server, so each combination gets its
            // own, and the connection moves over to it.
            TStandIn other(options);
            Connection.Disconnect();
            Connection.Server = other.Address();
            Connection.Connect();
            Run("create table wide (a varchar2(4000), b varchar2(9))");
            // A wide text takes two bytes for each of these letters: 1400 of them make 2800 bytes
            // and 2500 make 5000, more than the column's 4000, although the text itself would fit.
            for (size_t length : {200, 1400, 2500, 4000}) {
                TOCICommand command;
                command.SetConnection(&Connection);
                // The second column is there to be checked too. If the long first value were bound
                // in a way that disturbs its neighbour, "xz" would not arrive.
                command.SetSQL("insert into wide values (:a, 'x' || :b)");
                command.Params()[0].SetDataType(fdtWideString);
                command.Params()[0].SetParamType(pdInput);
                command.Params()[0].SetValue(std::string(length, 'y'));
                command.Params()[1].SetValue("z");
                command.Execute();
                EXPECT_EQ(Ask("select a from wide"), std::string(length, 'y'));
                EXPECT_EQ(Ask("select b from wide"), "xz");
                // Ask reads just the first row, so the old one has to go before the next length is
                // tried.
                Run("delete from wide");
            }
        }
    }
}

// Of queries, which may end in the middle of a fetch.
TEST_P(EveryWay, HandlersMayCloseAndReopenTheirRows) {
    using TRows = TOCIRecordSet;
    TRows rows;
    rows.SetConnection(&Connection);
    // Five rows in blocks of two leave the query unfinished at every call that Open and Reopen
    // make to the handlers.
    rows.SetProp(TQVRecordSet::PropFetchRows, 2);
    rows.SetSQL("select level n, to_clob('text') t from dual connect by level <= 5");
    int calls = 0, closesAt = 0;
    bool reopens = false;
    // Counts the calls of the four hooks together and acts at exactly one of them. The calls that
    // its own Open causes are counted too, but can't match again, as the number only grows.
    auto handler = [&] {
        if (++calls != closesAt) return;
        rows.Close();
        if (reopens) rows.Open();
    };
    rows.OnBeforeFetch = [&](bool&) { handler(); };
    rows.OnAfterFetch = handler;
    rows.OnAfterExecFetch = [&](bool) { handler(); };
    rows.OnReopen = handler;
    for (bool prepared : {false, true}) {
        // Runs twice, first closing only and then opening again too. The variable is the one that
        // the handler has captured, so it can't be declared by a range loop.
        for (reopens = false;; reopens = true) {
            for (closesAt = 1; closesAt <= 7; ++closesAt) {
                SCOPED_TRACE(testing::Message() << prepared << reopens << " at call " << closesAt);
                rows.Close();
                rows.Unprepare();
                if (prepared) rows.Prepare();
                // Set back only after the cleaning up and the Prepare, so that the count starts
                // with Open.
                calls = 0;
                rows.Open();    // three calls: around a fetch, and behind it
                rows.Reopen();  // one more in front
                // Calls 1 to 3 belong to Open: rows closed there are opened again by the Reopen
                // that follows. Calls 4 to 7 belong to Reopen, and rows closed there stay closed
                // unless the handler opens them.
                EXPECT_EQ(rows.Active(), reopens || closesAt < 4 || closesAt > 7);
                if (rows.Active()) {
                    // Rows that are open must be complete and begin with the first, whether they
                    // come from Reopen or from the handler's own Open.
                    const std::string all = "N T | 1 text| 2 text| 3 text| 4 text| 5 text";
                    EXPECT_EQ(Contents(rows), all);
                }
            }
            if (reopens) break;
        }
    }
}

TEST_F(EndToEnd, TheErrorHookOfAFetchMayCloseAndReopenItsRows) {
    for (bool reopens : {false, true}) {
        SCOPED_TRACE(reopens);
        // A server of its own, as it is stopped below. The shared one goes on and takes over the
        // connection later.
        TStandIn first;
        TOCIConnection connection;
        Prepare(connection);
        connection.Server = first.Address();
        connection.Connect();
        TOCIRecordSet rows;
        rows.SetConnection(&connection);
        // Open brings two of the five rows, so reading on needs the server that is gone by then.
        rows.SetProp(TQVRecordSet::PropFetchRows, 2);
        rows.SetSQL("select level n, to_clob('text') t from dual connect by level <= 5");
        if (reopens) rows.Prepare();
        rows.Open();
        first.Stop();
        // Runs inside the fetch that has failed. It takes the rows away from under it and, in the
        // second round, leaves them open on another server.
        connection.OnError = [&](TErrorEvent&) {
            rows.Close();
            if (!reopens) return;
            connection.Disconnect();
            connection.Server = server->Address();
            connection.Connect();
            rows.Open();
        };
        // The caller still gets the error of the broken fetch, 3113, even when the hook has opened
        // the rows again. The fetch must not go on with the new ones as if they were its own.
        EXPECT_EQ(CodeOf([&] { Contents(rows); }), 3113);
        EXPECT_EQ(rows.Active(), reopens);
        if (reopens) { EXPECT_EQ(Contents(rows), "N T | 1 text| 2 text| 3 text| 4 text| 5 text"); }
        rows.Close();
        // The hook has references to locals of this round and would close the rows again, so it is
        // taken off before the logoff.
        connection.OnError = nullptr;
        if (connection.GetConnected()) connection.Disconnect();
    }
}

TEST_F(EndToEnd, PoolsEndThoughTheirServerIsSilent) {
    using namespace std::chrono_literals;
    TStandIn silent;
    // The interval of one second decides how soon unused connections are looked at.
    TQVConnectionPoolManager pools(nullptr, 1s);
    std::vector<std::unique_ptr<TQVConnection>> connections;
    for (int i = 0; i < 10; ++i) {
        auto own = std::make_unique<TOCIConnection>();
        Prepare(*own);
        own->Server = silent.Address();
        // The pool is handed the new connection and returns the one to use, which here is opened
        // against the server that will fall silent.
        connections.push_back(pools.GetConnection({}, std::move(own)));
        connections.back()->Connect();
    }
    // Returned together, so that the pool has ten idle connections to ask.
    for (auto& connection : connections) TQVConnectionPool::Return(std::move(connection));
    // The server stops answering, but its connections stay open. Whoever asks one waits and gets
    // no error that would end the wait.
    silent.Pause();
    std::this_thread::sleep_for(2500ms);  // unused since the last time, they are being asked now
    auto start = std::chrono::steady_clock::now();
    pools.Shutdown();
    // The limit is for all ten connections together, so the shutdown can't sit out a long wait for
    // each of them in turn.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST_P(EveryWay, PasswordsChangeWithAndWithoutASession) {
    // Within a session the password changes on the server only. The property keeps the old one, so
    // the next logon fails with 1017 until it is set by hand.
    Connection.ChangePassword("lion");
    Connection.Disconnect();
    EXPECT_EQ(CodeOf([&] { Connection.Connect(); }), 1017);
    Connection.Password = "lion";
    // Without a session the change logs on just for itself and leaves the connection closed. It
    // also restores the password that the other tests of the suite need.
    Connection.ChangePassword(server->Password());
    EXPECT_FALSE(Connection.GetConnected());
    Connection.Password = server->Password();
    Connection.Connect();
}

TEST_P(EveryWay, TransactionsFollowTheServer) {
    auto& transaction = static_cast<TOCITransaction&>(Connection.GetInternalTransaction());
    Run("create table t (a number)");
    Connection.AutoCommit = false;
    // Without AutoCommit a transaction begins with the first change, so before any statement none
    // is found.
    EXPECT_FALSE(transaction.DetectInTransaction(true));
    transaction.IsolationLevel = ilSnapshot;
    // The apostrophe has to be doubled or bound on the way to the server, or the statement that
    // names the transaction would break.
    transaction.Name = "it's mine";
    transaction.StartTransaction();
    Run("insert into t values (1)");
    transaction.Savepoint("one");
    Run("insert into t values (2)");
    // Takes back the 2 and keeps the 1, so the sum at the end is 1.
    transaction.RollbackToSavepoint("one");
    EXPECT_TRUE(transaction.DetectInTransaction(false));
    // Ends the transaction by a plain statement, past the transaction object. The object has to
    // learn of it from the server and not from its own notes.
    Run("commit");
    EXPECT_FALSE(transaction.DetectInTransaction(false));
    EXPECT_EQ(Ask("select to_char(sum(a)) from t"), "1");
    Run("drop table t");
}

// Whatever comes in between: a break that was meant for the call before, or a server that refuses.
TEST_P(EveryWay, WhatShouldBeUndoneIsNeverCommitted) {
    TQVTransaction& transaction = Connection.GetInternalTransaction();
    const struct {
        const char* Name;
        // Holds for the stray break only. A rollback gets over it by itself, a commit and the lost
        // call report it. The other code, 2049, reaches the caller in all four cases.
        int ErrorAfterBreak;
        std::function<void()> Action;
    } cases[] = {
        {"rollback", 0, [&] { transaction.Rollback(); }},
        {"commit", 1013, [&] { transaction.Commit(); }},
        {"savepoint", 0, [&] { transaction.RollbackToSavepoint("start"), transaction.Commit(); }},
        {"reconnect", 1013,
         [&] {
             // Allows one new logon. The repeated block then runs in a session that doesn't have
             // the insert, and so an error has to be reported.
             Connection.OnError = [](TErrorEvent& event) { event.Reconnect = event.ReconnectAttempt < 1; };
             Run("begin null; end;");
         }},
    };
    // A second session sees only what was committed, so it can tell whether the row has survived.
    TOCIConnection other;
    Prepare(other);
    other.Connect();
    other.ExecuteInternalSQL("create table undone (a number)");
    for (auto& [name, errorAfterBreak, action] : cases) {
        for (int code : {1013, 2049}) {
            SCOPED_TRACE(Format("%s %d", name, code));
            // Each round ends with a logoff and begins with a session of its own.
            Connection.Connect();
            Connection.AutoCommit = false;
            // Stands before the insert, so that the savepoint case can take exactly this row back.
            Run("savepoint start");
            Run("insert into undone values (1)");
            Run(Format("begin standin.refuse(%d, 1); end;", code));
            EXPECT_EQ(CodeOf(action), code == 1013 ? errorAfterBreak : code);
            Connection.OnError = nullptr;
            Connection.Disconnect();
            // Gives nothing when the query has no rows. The logoff has happened by then, so a row
            // that it had committed would show as well.
            EXPECT_FALSE(other.OpenInternalRecordSet("select * from undone"));
        }
    }
    other.ExecuteInternalSQL("drop table undone");
}

TEST_P(EveryWay, RowsGoWithTheLobsThatCantBeWritten) {
    Run("create table undone (c clob)");
    TOCICommand insert;
    insert.SetConnection(&Connection);
    // The refusal is arranged inside the block, behind the insert. The row is thus made without
    // trouble, and the writing of the text into its LOB, which comes after the statement, fails.
    insert.SetSQL("begin insert into undone values (empty_clob()) returning c into :c; standin.refuse(1691, 1); end;");
    insert.Params()[0].SetDataType(fdtOraClob);
    insert.Params()[0].SetParamType(pdInput);
    insert.Params()[0].SetValue("a text");
    EXPECT_EQ(CodeOf([&] { insert.Execute(); }), 1691);
    // Asked in the same session, which would see its own uncommitted row. The insert has therefore
    // really been undone.
    EXPECT_FALSE(Connection.OpenInternalRecordSet("select * from undone"));
    Run("drop table undone");
}

TEST_P(EveryWay, TextsThatTheServerMakesTakeOneExecution) {
    Run("create sequence steps");
    // Each execution of the query draws a number from the sequence. If the statement ran once more
    // just to learn its columns, the second round would not read "2".
    for (const char* expected : {"1", "2"}) {
        TOCIRecordSet rows;
        rows.SetConnection(&Connection);
        rows.Command().NumbersAsText = true;
        rows.SetSQL("select steps.nextval from dual");
        rows.Open();
        rows.GetNextRecord();
        EXPECT_EQ(rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsText(), expected);
    }
    Run("drop sequence steps");
}

TEST_P(EveryWay, SessionAnswersQuestions) {
    EXPECT_EQ(Connection.GetCachedSchema(), "SCOTT");
    EXPECT_EQ(Connection.GetCachedSessionUser(), "SCOTT");
    // The quotes keep the small letters of the name. An empty text leads back to the schema of the
    // user.
    Connection.SetProp(TOCIConnection::PropSchema, "\"Other\"");
    EXPECT_EQ(Connection.GetCachedSchema(), "Other");
    Connection.SetProp(TOCIConnection::PropSchema, "");
    EXPECT_EQ(Connection.GetCachedSchema(), "SCOTT");
    // The apostrophe shows that the value arrives as a text and doesn't end the statement.
    Connection.SetProp(TOCIConnection::PropClientIdentifier, "it's me");
    EXPECT_EQ(Ask("select sys_context('userenv', 'client_identifier') from dual"), "it's me");
    EXPECT_EQ(Connection.GetProp(TOCIConnection::PropDateFormat).AsText(), "DD-MON-RR");
    Connection.SetProp(TOCIConnection::PropDateFormat, "YYYY");
    EXPECT_EQ(Ask("select to_char(date '2024-02-29') from dual"), "2024");
    Run("create table k (a number, b number, c number, primary key (b, a))");
    // The columns come in the order of the key and not of the table, and in capitals, as they were
    // written without quotes.
    EXPECT_EQ(Connection.GetKeyList("scott.k"), "B;A");
    Run("drop table k");
    EXPECT_TRUE(Connection.CheckIsValid());
}

TEST_P(EveryWay, LobsAreFilledBehindTheStatementThatMadeThem) {
    Run("create table l (c clob)");
    TOCICommand command;
    command.SetConnection(&Connection);
    // The row is made with an empty LOB whose locator comes back. The 10000 characters are written
    // into it afterwards, which is why the parameter is an input although the statement returns
    // it.
    command.SetSQL("insert into l values (empty_clob()) returning c into :c");
    command.Params()[0].SetDataType(fdtOraClob);
    command.Params()[0].SetParamType(pdInput);
    command.Params()[0].SetValue(std::string(10000, 'x'));
    command.Execute();
    EXPECT_EQ(Ask("select to_char(length(c)) from l"), "10000");
    // As an input and output the parameter would have to send and receive in one statement that
    // only returns. This is refused.
    command.Params()[0].SetParamType(pdInputOutput);
    EXPECT_THROW(command.Execute(), EError);

    // The other way round: a temporary LOB is filled first and handed to the statement, which
    // copies it into the column.
    auto temporary = MakeRef<TOraLob>(Connection.SvcCtx(), ltClob);
    temporary->CreateTemporary();
    temporary->SetAsString("copied by the statement");
    command.SetSQL("update l set c = :c");
    command.Params()[0].SetDataType(fdtOraClob);
    command.Params()[0].SetParamType(pdInput);
    // Passes the LOB object itself. SetValue would have handed over only a text.
    static_cast<TOraParamDesc&>(command.Params()[0]).SetItemObject(0, TRef<TSharedObject>(temporary));
    command.Execute();
    EXPECT_EQ(Ask("select to_char(c) from l"), "copied by the statement");
    Run("drop table l");
}

TEST_P(EveryWay, TablesEndWhereTheServerEndsThem) {
    // The table type exists only in PL/SQL and is indexed by integers, so its items arrive through
    // an array parameter.
    Run("create package cuts as type nums is table of number index by binary_integer; "
        "procedure cut(b out nums); end;");
    Run("create package body cuts as procedure cut(b out nums) is begin b(1) := 7; end; end;");
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("begin cuts.cut(:b); end;");
    auto& param = static_cast<TOraParamDesc&>(command.Params()[0]);
    for (uint16_t type : {fdtInt32, fdtInt64, fdtUInt64}) {
        param.SetDataType(type);
        param.SetParamType(pdOutput);
        param.IsTable = true;
        // There is room for three items, and the procedure sets only b(1), which is item 0 here.
        param.SetArraySize(3);
        command.Prepare();
        for (int run = 0; run < 2; ++run) {
            // Filled before each run, so that the NULL of items 1 and 2 can come only from the
            // server's shorter table and not from items that were empty anyway.
            for (int i = 0; i < 3; ++i) param.SetItemValue(i, 10 + i);
            command.Execute();
            EXPECT_EQ(param.GetItemValue(0).AsInt32(), 7);
            EXPECT_TRUE(param.GetItemNull(1));
            EXPECT_TRUE(param.GetItemNull(2));
        }
        // The type of the parameter changes in the next round, so the statement bound with the old
        // one is given up first.
        command.Unprepare();
    }
    Run("drop package cuts");
}

TEST_P(EveryWay, OutputsAreWhatTheStatementSets) {
    const std::string text(50, 'x');
    const struct {
        uint16_t Type;
        std::string Expression, Value;
    } cases[] = {
        {fdtInt32, "7", "7"},
        {fdtInt64, "7", "7"},
        {fdtNumber, "7.5", "7.5"},
        {fdtFloat, "7.5", "7.5"},
        {fdtString, "'" + text + "'", text},
        {fdtWideString, "'" + text + "'", text},
        {fdtBytes, "hextoraw('" + std::string(80, '4') + "')", std::string(40, 'D')},
        {fdtMemo, "'" + text + "'", text},
        {fdtWideMemo, "'" + text + "'", text},
        {fdtOraClob, "to_clob('" + text + "')", text},
        {fdtIntervalDS, "interval '365 00:00:00' day(3) to second", "+365 00:00:00.000000"},
    };
    for (auto& [type, expression, value] : cases) {
        SCOPED_TRACE(type);
        TOCICommand command;
        command.SetConnection(&Connection);
        // The output is set only when :sets is 1, otherwise the block leaves it untouched.
        // Parameter 0 is :sets, parameter 1 the output.
        command.SetSQL("begin if :sets = 1 then :x := " + expression + "; end if; end;");
        TParamDesc& output = command.Params()[1];
        output.SetDataType(type);
        output.SetParamType(pdOutput);
        // Alternates so that a run that sets nothing follows one that did. The value of the run
        // before must not show again.
        for (int sets : {1, 0, 1, 0}) {
            command.Params()[0].SetValue(sets);
            command.Execute();
            EXPECT_EQ(output.GetNull(), !sets);
            if (sets) { EXPECT_EQ(output.GetValue().AsText(), value); }
        }
    }
}

TEST_P(EveryWay, EachRunOfAnArrayHasItsOutputs) {
    // The arrays have four items and the batch covers items 1 to 3. Item 0 lies in front of it,
    // which makes a forgotten offset visible.
    constexpr int32_t first = 1, runs = 3;
    const std::pair<uint16_t, const char*> types[] = {
        {fdtInt32, "number(9)"},  {fdtString, "varchar2(9)"},    {fdtWideString, "nvarchar2(9)"},
        {fdtMemo, "varchar2(9)"}, {fdtWideMemo, "nvarchar2(9)"}, {fdtOraClob, "clob"},
    };
    for (auto& [type, column] : types) {
        Run(std::string("create table runs (v ") + column + ")");
        for (const char* sql : {"begin :a := :b; end;", "insert into runs values (:b) returning v into :a"}) {
            SCOPED_TRACE(std::string(column) + " " + sql);
            TOCICommand command;
            command.SetConnection(&Connection);
            command.TemporaryLobs = true;
            command.SetSQL(sql);
            // Looked up by name, as the two statements mention them in opposite order.
            auto& a = static_cast<TOraParamDesc&>(*command.Params().FindParam("a"));
            auto& b = static_cast<TOraParamDesc&>(*command.Params().FindParam("b"));
            for (TOraParamDesc* param : {&a, &b}) {
                param->SetDataType(type);
                param->SetParamType(param == &a ? pdOutput : pdInput);
                param->SetSize(9);
                param->SetArraySize(first + runs);
            }
            command.Prepare();
            // Round 10 sends 11, NULL and 13, round 20 sends 21, NULL and 23. An output left from
            // the first round would differ from what the second expects.
            for (int round : {10, 20}) {
                for (int32_t i = 0; i < first + runs; ++i) b.SetItemValue(i, std::to_string(round + i));
                // Comes after the loop that gives values to all items, so that the NULL isn't
                // overwritten.
                b.SetItemNull(2, true);
                command.BatchIters = runs;
                // Set before each Execute together with the number of runs. Only the items from
                // the offset on are checked below.
                command.BatchOffset = first;
                command.Execute();
                for (int32_t i = first; i < first + runs; ++i) {
                    EXPECT_EQ(a.GetItemNull(i), i == 2);
                    if (i != 2) { EXPECT_EQ(a.GetItemValue(i).AsText(), std::to_string(round + i)); }
                }
            }
        }
        Run("drop table runs");
    }
}

// A single value is that of the last row; of an array the rows that have no item are dropped.
TEST_P(EveryWay, MoreRowsMayReturnThanThereIsRoomFor) {
    Run("create table many (n number(9))");
    // Fifty rows meet a room of one or two items, and yet the update must run to its end.
    Run("insert into many select level from dual connect by level <= 50");
    for (uint16_t type : {fdtInt32, fdtString, fdtMemo, fdtWideMemo}) {
        for (int32_t size : {1, 2}) {
            SCOPED_TRACE(Format("%d %d", type, size));
            TOCICommand command;
            command.SetConnection(&Connection);
            // Changes nothing in the values but touches each row, so each returns one.
            command.SetSQL("update many set n = n returning to_char(n) into :n");
            auto& param = static_cast<TOraParamDesc&>(command.Params()[0]);
            param.SetDataType(type);
            param.SetParamType(pdOutput);
            param.SetArraySize(size);
            command.Execute();
            // Counts the rows that were updated and not the items that found room.
            EXPECT_EQ(command.GetRowsProcessed(), 50);
            EXPECT_EQ(command.GetProp(TQVCommand::PropRowsProcessed).AsInt32(), 50);
            if (size == 1) { EXPECT_EQ(param.GetValue().AsText(), "50"); }
        }
    }
    Run("drop table many");
}

TEST_P(EveryWay, ReturnedValuesComeWhole) {
    Run("create table r (t varchar2(100), n number(38), b raw(100))");
    // The text has 50 characters but 53 bytes in UTF-8. The number has 38 digits, more than a
    // double could keep, and is therefore fetched as text.
    const std::string text = "Grüße, gut fünfzig Zeichen lang, an alle Bewohner!", number(38, '7');
    const TBytes bytes(60, 0xAB);
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("insert into r values ('" + text + "', " + number + ", hextoraw('" +
                   ToHex(bytes.data(), bytes.size()) + "')) returning t, n, b, t into :t, :n, :b, :w");
    TParamDescs& params = command.Params();
    // The last one asks for the first column again, this time as a wide text. No sizes are given,
    // so the room has to suffice without a hint.
    const uint16_t types[] = {fdtString, fdtString, fdtBytes, fdtWideString};
    for (size_t i = 0; i < 4; ++i) {
        params[i].SetDataType(types[i]);
        params[i].SetParamType(pdOutput);
    }
    command.Execute();
    EXPECT_EQ(params[0].GetValue().AsText(), text);
    EXPECT_EQ(params[1].GetValue().AsText(), number);
    EXPECT_EQ(params[2].GetValue().AsBytes(), bytes);
    EXPECT_EQ(params[3].GetValue().AsText(), text);
    // Arrays take their room from the size. What is longer isn't cut.
    for (size_t i = 0; i < 4; ++i) {
        for (TParamDesc* param : {&params[0], &params[1], &params[2], &params[3]}) {
            param->SetArraySize(1);  // a smaller size alone would leave the room
            param->SetArraySize(2);
            // Only the parameter of this round gets 30, too little for the 50 characters, 38
            // digits or 60 bytes. The other three have enough, so the error 1406 can be traced to
            // this one.
            param->SetSize(param == &params[i] ? 30 : 100);
        }
        EXPECT_EQ(CodeOf([&] { command.Execute(); }), 1406) << i;
    }
    // Nor is one that nobody has called an output; but it may go unread.
    command.SetSQL("insert into r values ('" + text + "', 1, null) returning t into :t");
    // A plain value and no word about the direction, though the statement returns into it. Execute
    // goes through, and the cut value is reported only to the one who reads it.
    params[0].SetValue("x");
    command.Execute();
    EXPECT_EQ(CodeOf([&] { params[0].GetValue(); }), 1406);
    // Its room is that of its size, rounded up further than an input's.
    Run("create procedure fill(v in out varchar2) is begin v := rpad('y', 2000, 'y'); end;");
    for (const char* sql :
         {"call fill(:t)", "insert into r values ('x', 1, null) returning rpad('y', 2000, 'y') into :t"}) {
        command.SetSQL(sql);
        // A value of 129 characters goes in and 2000 come out, so the room must be far larger than
        // what the input itself needs.
        params[0].SetValue(std::string(129, 'x'));
        command.Execute();
        EXPECT_EQ(params[0].GetValue().AsText(), std::string(2000, 'y')) << sql;
    }
    // The two objects are shared with the suite's other tests by their names, so they go again.
    Run("drop procedure fill");
    Run("drop table r");
}

TEST_P(EveryWay, LobsMayBeHandedOn) {
    TOCICommand command;
    command.SetConnection(&Connection);
    command.TemporaryLobs = true;
    command.SetSQL("begin :b := :a; end;");
    for (auto& param : command.Params()) param->SetDataType(fdtOraClob);
    // The target stands first in the text, so parameter 0 is :b and parameter 1 is :a.
    command.Params()[0].SetParamType(pdOutput);
    command.Params()[1].SetParamType(pdInput);
    // The short value follows the long one. If the LOB of the first run were used again without
    // being shortened, the result would be too long.
    for (size_t length : {5000, 10}) {
        command.Params()[1].SetValue(std::string(length, 'x'));
        command.Execute();
        EXPECT_EQ(command.Params()[0].GetValue().AsText(), std::string(length, 'x'));
    }
}

TEST_F(EndToEnd, CommandsTakeValuesBeforeTheyHaveASession) {
    Run("create table early (c clob)");
    TOCIConnection later;
    TOCICommand command;
    // Without a connection, and below with one that isn't open, running the command is an error
    // and not a crash.
    EXPECT_THROW(command.ExecuteBatch(1), EError);
    command.SetConnection(&later);
    command.SetSQL("insert into early values (:c)");
    EXPECT_THROW(command.ExecuteBatch(1), EError);
    // In the first round the value is given while there is no session, in the second the session
    // is already open. Both have to end up in the table.
    for (const char* value : {"set early", "set late"}) {
        command.Params()[0].SetDataType(fdtOraClob);
        command.Params()[0].SetValue(value);
        Prepare(later);
        later.Connect();
        command.TemporaryLobs = true;
        command.Execute();
    }
    // The command lets go of the connection first, and only then the session ends.
    command.SetConnection(nullptr);
    later.Disconnect();
    // Read through another session, so both rows have been committed. The order makes "set early"
    // come first.
    EXPECT_EQ(Ask("select listagg(to_char(c), ',') within group (order by to_char(c)) from early"),
              "set early,set late");
    Run("drop table early");
}

TEST_P(EveryWay, RowsHaveAddresses) {
    Run("create table r (id number(5))");
    TOCICommand insert;
    insert.SetConnection(&Connection);
    insert.KeepRowId = true;
    insert.SetSQL("insert into r values (1)");
    insert.Execute();
    // The id kept by the insert has to be the same text that the server writes for the row.
    EXPECT_EQ(insert.GetRowId(), Ask("select rowid from r"));
    Run("drop table r");
}

TEST_P(EveryWay, ArgumentsMayBeNamed) {
    Run("create procedure twice(a number, b out number) is begin b := 2 * a; end;");
    TOCICommand command;
    command.SetConnection(&Connection);
    // Has to be set before the call is built, as the SQL text is written by CreateProcCall.
    command.NamedNotation = true;
    command.CreateProcCall("twice");
    EXPECT_NE(command.GetSQL().find("(A => :A, B => :B)"), std::string::npos) << command.GetSQL();
    command.Params()[0].SetValue(21);
    command.Execute();
    EXPECT_EQ(command.Params()[1].GetValue().AsText(), "42");
    Run("drop procedure twice");

    // Those whose parameters have other names.
    Run("create function thrice(result number, \"aB-c d\" number, \"1st\" number) return number is begin return 3 * "
        "result; end;");
    command.CreateProcCall("thrice");
    EXPECT_EQ(command.GetSQL(),
              "begin\r  :RESULT := thrice(RESULT => :RESULT_1, \"aB-c d\" => :aB_c_d, \"1st\" => :P1st);\rend;");
    // Parameter 0 is the function's result, so the argument is parameter 1. Three times 14 makes
    // 42.
    command.Params()[1].SetValue(14);
    command.Execute();
    EXPECT_EQ(command.Params()[0].GetValue().AsText(), "42");
    command.Params()[1].SetName("X");
    // With false the server isn't asked, and there is no such function anyway. The call is written
    // from the parameters at hand: the renamed one goes by its new name, the other two still know
    // the names they had.
    command.CreateProcCall("another", false);
    EXPECT_EQ(command.GetSQL(), "begin\r  :RESULT := another(X => :X, \"aB-c d\" => :aB_c_d, \"1st\" => :P1st);\rend;");
    Run("drop function thrice");
}

// Whoever repeats an operation after a new logon needn't prepare its statement again.
TEST_P(EveryWay, PreparedStatementsOutliveTheirSession) {
    Run("create table p (id number(5), c clob)");
    TOCICommand insert;
    insert.SetConnection(&Connection);
    insert.SetSQL("insert into p values (:id, :c)");
    insert.TemporaryLobs = true;
    insert.Params()[0].SetValue(1);
    insert.Params()[1].SetDataType(fdtOraClob);
    insert.Params()[1].SetValue("a text");
    // Prepared only here, and never again in this test. What follows has to manage with that one
    // call.
    insert.Prepare();
    insert.Execute();
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetSQL("select c, id from p order by id");
    rows.Prepare();
    rows.Open();
    rows.Close();
    Connection.Disconnect();
    // Without a session the command fails and doesn't log on by itself.
    EXPECT_THROW(insert.Execute(), EError);
    Connection.Connect();
    // The statement is prepared in the new session behind the scenes, with the values and the LOB
    // type that were set for the old one.
    insert.Execute();
    rows.Open();
    // One row from each session. The first was committed before the logoff.
    EXPECT_EQ(rows.GetRecordCount(), 2);
    rows.GetNextRecord();
    rows.GetNextRecord();
    EXPECT_EQ(rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsText(), "a text");
    rows.Close();
    rows.Unprepare();
    insert.Unprepare();
    Run("drop table p");
}

TEST_P(EveryWay, CursorsAreReadOnWhereTheyStand) {
    TOCIRecordSet outer;
    outer.SetConnection(&Connection);
    outer.SetSQL("select cursor(select level from dual connect by level <= 30) c from dual");
    outer.Open();
    outer.GetNextRecord();
    // Holds a reference of its own to the cursor, so that it lives on while one record set after
    // another reads from it.
    TRef<TOraCursor> cursor(
        static_cast<TOraCursor*>(outer.GetFieldObject(outer.FieldDescs()[0], outer.CurrentRecord())));
    // The number is advanced by the inner loop. Three record sets of ten rows cover the thirty.
    for (int32_t number = 1; number <= 30;) {
        TOCIRecordSet rows;  // each reads one block
        rows.SetConnection(&Connection);
        // A block of ten takes exactly ten rows off the cursor. If a record set read ahead, the
        // next one would miss those rows and the numbers would jump.
        rows.SetProp(TQVRecordSet::PropFetchRows, 10);
        rows.Command().SetCursor(cursor);
        rows.Open();
        EXPECT_EQ(rows.GetRecordCount(), 10);
        for (int i = 0; i < 10; ++i) {
            rows.GetNextRecord();
            EXPECT_EQ(rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsInt32(), number++);
        }
    }
}

TEST_P(EveryWay, CursorsGoBackToTheServer) {
    TOCICommand opens;
    opens.SetConnection(&Connection);
    opens.SetSQL("begin open :c for select 'first' x from dual union all select 'second' from dual; end;");
    opens.Params()[0].SetDataType(fdtCursor);
    opens.Params()[0].SetParamType(pdOutput);
    opens.Prepare();
    opens.Execute();
    TOCICommand reads;
    reads.SetConnection(&Connection);
    reads.SetSQL("begin fetch :c into :x; end;");
    reads.Params()[0].SetDataType(fdtCursor);
    reads.Params()[0].SetParamType(pdInput);
    // Hands over the cursor object that the first command has opened. It is now an input, and the
    // server goes on with it where it stands.
    reads.Params()[0].SetItemObject(0, opens.Params()[0].GetItemObject(0));
    reads.Params()[1].SetDataType(fdtString);
    reads.Params()[1].SetParamType(pdOutput);
    reads.Execute();
    EXPECT_EQ(reads.Params()[1].GetValue().AsText(), "first");

    TOCIRecordSet rest;
    rest.SetConnection(&Connection);
    // The same cursor once more, now read on this side. The block has already taken "first", so
    // one row remains.
    rest.Command().SetCursor(TRef<TOraCursor>(static_cast<TOraCursor*>(opens.Params()[0].GetItemObject(0).Get())));
    rest.Open();
    EXPECT_EQ(rest.GetRecordCount(), 1);
    // The rows came from a cursor that was handed in, and there is no statement that could be run
    // to get them again.
    EXPECT_THROW(rest.Reopen(), EError);
}

TEST_P(EveryWay, RowsOutliveTheirSession) {
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetSQL("select to_clob('a text') c from dual");
    rows.Open();
    rows.GetNextRecord();
    auto text = [&] { return rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).AsText(); };
    // Read once while the session is there. The same call must give the same text after the rows
    // and then the connection have let go of the server.
    EXPECT_EQ(text(), "a text");
    rows.Disconnect();
    Connection.Disconnect();
    EXPECT_EQ(text(), "a text");
    rows.Close();
    // Gives the fixture back the open connection that it started with.
    Connection.Connect();
}

TEST_P(EveryWay, LobsStayOnTheServerWhenAskedTo) {
    Run("create table l (b blob, c clob)");
    Run("insert into l values (hextoraw('0102030405'), 'Käse 😀 und Brot')");
    // Makes texts count in units of UTF-16, which the lengths and offsets below rely on.
    Connection.UseUnicode = Connection.UnicodeLobs = true;
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    // Only locators are fetched. The contents stay with the server until someone reads them.
    rows.Command().LobsInMemory = false;
    rows.SetSQL("select * from l");
    rows.Open();
    rows.GetNextRecord();
    // Fetches the reference from the record anew at each call, so it also works after the rows
    // have been disconnected.
    auto lob = [&](size_t i) -> TOraLob& {
        return static_cast<TOraLob&>(rows.GetBlob(rows.FieldDescs()[i], rows.CurrentRecord()));
    };
    TBytes part(3);
    EXPECT_EQ(lob(0).GetSize(), 5u);
    // Offsets begin at 0, so 1 skips the first byte and gives 2, 3, 4. From offset 4 one byte is
    // left of the five, and at offset 5 the answer is 0 and no error.
    EXPECT_EQ(lob(0).Read(1, part), 3u);
    EXPECT_EQ(part, (TBytes{2, 3, 4}));
    EXPECT_EQ(lob(0).Read(4, part), 1u);
    EXPECT_EQ(lob(0).Read(5, part), 0u);
    // Sixteen units, as the emoji takes two of them, and so 32 bytes.
    EXPECT_EQ(lob(1).GetLength(), 16u);
    EXPECT_EQ(lob(1).GetSize(), 32u);
    std::u16string text(3, u' ');
    // Offset and length are bytes for texts as well: 2 skips the K, and 6 bytes make three
    // characters.
    EXPECT_EQ(lob(1).Read(2, {reinterpret_cast<uint8_t*>(text.data()), 6}), 6u);
    EXPECT_EQ(text, u"äse");
    // Reading parts must not load the whole value, neither for bytes nor for text.
    EXPECT_FALSE(lob(0).IsCached() || lob(1).IsCached() || lob(0).HasContents());

    // A change in the middle needs what surrounds it, so the value is loaded first and is cached
    // from here on.
    lob(0).Write(1, TBytes{9});  // into the whole value
    EXPECT_TRUE(lob(0).IsCached());
    EXPECT_EQ(lob(0).GetAsBytes(), (TBytes{1, 9, 3, 4, 5}));
    // Drops the change. With the cache off again the next read goes to the server, which still has
    // the old 2 at this place.
    lob(0).Cancel();
    lob(0).SetCached(false);
    EXPECT_EQ(lob(0).Read(1, part), 3u);
    EXPECT_EQ(part[0], 2);
    EXPECT_FALSE(lob(0).IsTemporary());
    auto temporary = MakeRef<TOraLob>(Connection.SvcCtx(), ltBlob);
    temporary->CreateTemporary();
    EXPECT_TRUE(temporary->IsTemporary());
    // Gives up the only reference while the session is still there.
    temporary = nullptr;

    // What was never read is missed, and not empty.
    rows.Disconnect();
    // Asked twice, as the first failure might leave the LOB marked as read and the second would
    // then find an empty value.
    for (int i = 0; i < 2; ++i) {
        try {
            lob(0).GetAsBytes();
            ADD_FAILURE();
        } catch (const EError& error) { EXPECT_STREQ(error.what(), "Lob is not allocated"); }
    }
    Run("drop table l");
}

// Whatever happens to a LOB whose contents are still on the server.
TEST_P(EveryWay, UnreadLobsAreChangedAsIfTheyHadBeenRead) {
    const struct {
        const char* Name;
        // Runs on a LOB whose contents nobody has fetched. Each of the changes needs them, or has
        // to leave them where they are.
        std::function<void(TOraLob&)> Change;
        std::string Contents;
    } cases[] = {
        {"a load that is cancelled",
         [](TOraLob& lob) {
             std::istringstream draft("a draft");
             lob.LoadFromStream(draft);
             lob.Cancel();
         },
         "precious"},
        {"another size", [](TOraLob& lob) { lob.SetSize(3); }, "pre"},
        {"written back", [](TOraLob& lob) { lob.WriteLob(); }, "precious"},
        {"copied into a temporary one",
         [](TOraLob& lob) {
             // The locator now means another, empty LOB. The old contents have to be fetched
             // first, so that WriteLob can fill the new one and the read after NeedRead finds them
             // there.
             lob.CreateTemporary();
             lob.WriteLob();
             lob.NeedRead();
         },
         "precious"},
    };
    Run("create table l (b blob, c clob)");
    Run("insert into l values (utl_raw.cast_to_raw('precious'), 'precious')");
    for (const auto& each : cases) {
        // Two ways to leave a LOB unread: loaded on demand into memory, or kept on the server for
        // good.
        for (const bool stays : {false, true}) {
            TOCIRecordSet rows;
            rows.SetConnection(&Connection);
            rows.SetProp(TOCIRecordSet::PropDeferLobs, true);
            rows.Command().LobsInMemory = !stays;
            // The server lets a LOB be written through its locator only when the row is locked.
            rows.SetSQL("select * from l for update");
            rows.Open();
            rows.GetNextRecord();
            // The first column is a BLOB, the second a CLOB, both with the same text.
            for (size_t i : {0, 1}) {
                auto& lob = static_cast<TOraLob&>(rows.GetBlob(rows.FieldDescs()[i], rows.CurrentRecord()));
                each.Change(lob);
                EXPECT_EQ(lob.GetAsString(), each.Contents) << each.Name << i << stays;
            }
        }
    }
    Run("drop table l");
}

TEST_P(EveryWay, CancelledUpdatesBringBackUnreadLobs) {
    // The second round ends the session before the cancel, when the old LOB can no longer be read.
    for (const bool sessionEnds : {false, true}) {
        SCOPED_TRACE(sessionEnds);
        TOCIRecordSet rows;
        rows.SetConnection(&Connection);
        // The LOB stays unread, so the record kept for the cancel has a locator and not the text.
        rows.SetProp(TOCIRecordSet::PropDeferLobs, true);
        rows.SetSQL("select 1 n, to_clob('precious') c from dual");
        rows.Open();
        rows.SetCachedUpdates(true);
        rows.GetNextRecord();
        const TFieldDesc &number = rows.FieldDescs()[0], &text = rows.FieldDescs()[1];
        TRecordBuffer newRecord(rows), oldRecord(rows);
        // Changes the number only, on a copy of the current record. The LOB is left alone and is
        // still unread when the copy is posted.
        auto edit = [&] {
            TRecordBuffer edited(rows);
            rows.GetRecord(edited);
            rows.PutFieldAsVariant(number, edited, 2);
            rows.PostRecord(edited);
        };
        auto value = [&](const TFieldDesc& field) {
            return rows.GetFieldAsVariant(field, rows.CurrentRecord()).AsText();
        };
        edit();
        // These two buffers are what the handler below works with. The new LOB is put into the
        // first of them.
        rows.SetItemBuffers(newRecord, oldRecord);
        rows.OnApplyRecord = [&](TUpdateRecKind, TUpdateRecAction& action, bool) {
            auto other = MakeRef<TBlob>();
            other->SetAsString("from the handler");
            rows.SetBlob(text, newRecord, std::move(other));
            // The update is refused after the handler has already exchanged the LOB, so the change
            // stays pending and the cancel has something to take back.
            action = urFail;
        };
        rows.ApplyUpdates();
        EXPECT_EQ(value(text), "from the handler");
        if (sessionEnds) Connection.Disconnect();
        // Taking back must not need the server. It succeeds even without a session.
        EXPECT_NO_THROW(rows.CancelUpdates());
        EXPECT_EQ(value(number), "1");
        // The original LOB is back in the record. Its text can be read while the session lives,
        // otherwise there is an error and no empty value.
        if (sessionEnds) EXPECT_THROW(value(text), EError);
        else EXPECT_EQ(value(text), "precious");
        // The record can be changed again after the cancel, and that change is noted as pending.
        edit();
        EXPECT_TRUE(rows.GetUpdatesPending());
        rows.Close();
    }
    Connection.Connect();
}

TEST_P(EveryWay, LobsThatCantBeReadDontLookEmpty) {
    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetProp(TOCIRecordSet::PropDeferLobs, true);
    rows.SetSQL("select to_clob(rpad('x', 50000, 'x')) c from dual");
    rows.Open();
    rows.GetNextRecord();
    // Keeps the LOB alive beyond the Close of its rows, for the checks at the end.
    const TRef<TOraLob> lob(static_cast<TOraLob*>(&rows.GetBlob(rows.FieldDescs()[0], rows.CurrentRecord())));
    Connection.Disconnect();
    for (int i = 0; i < 2; ++i)
        EXPECT_THROW(rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()), EError);
    rows.Close();
    Connection.Connect();
    // The new session doesn't know the contents that were never read from the old one. A temporary
    // LOB made now would be empty, so this has to fail.
    lob->SetSvcCtx(Connection.SvcCtx());
    EXPECT_THROW(lob->CreateTemporary(), EError);
}

TEST_P(EveryWay, AStoppedFetchKeepsItsRows) {
    for (bool unprepares : {false, true}) {
        TOCIRecordSet rows;
        rows.SetConnection(&Connection);
        // Open brings the first ten of a hundred rows.
        rows.SetProp(TQVRecordSet::PropFetchRows, 10);
        rows.SetProp(TOCIRecordSet::PropUnprepareAfterFetch, unprepares);
        rows.SetSQL("select level n from dual connect by level <= 100");
        rows.Prepare();
        rows.Open();
        rows.GetNextRecord();
        // Stops the fetch while the first record is the current one. The loop below starts with
        // that one and counts the ten that are already here, without asking the server for more.
        rows.BreakFetch();
        int count = 0;
        for (; !rows.GetEof(); rows.GetNextRecord()) ++count;
        EXPECT_EQ(count, 10);
        EXPECT_EQ(rows.Prepared(), !unprepares);
        rows.FetchAll();
        // A statement that is still prepared goes on to the full hundred. When the end of the
        // fetch has given it up, there is nothing left to read from.
        EXPECT_EQ(rows.GetRecordCount(), unprepares ? 10 : 100);
    }
}

TEST_P(EveryWay, TextsAreUtf16WhenAskedFor) {
    // The rows are to look the same whether the whole environment works in UTF-16 or only the
    // texts do.
    for (bool environment : {false, true}) {
        Connection.Disconnect();
        Connection.UseUnicode = true;
        Connection.UnicodeEnvironment = environment;
        Connection.Connect();
        // The second argument makes Ask insist on a wide field. The emoji needs two units, the
        // umlaut one.
        EXPECT_EQ(Ask("select 'Käse 😀' from dual", true), "Käse 😀");
        EXPECT_EQ(Connection.QueryText("begin :x := 'Grüße'; end;"), "Grüße");
    }
}

TEST_P(EveryWay, Files) {
    Run("create table files (id number(5), f bfile)");
    TOCICommand insert;
    insert.SetConnection(&Connection);
    insert.SetSQL("insert into files values (1, :f)");
    auto& param = static_cast<TOraParamDesc&>(insert.Params()[0]);
    param.SetDataType(fdtBFile);
    param.SetParamType(pdInput);
    // The parameter provides the file object itself, at first without a name. Directory and name
    // are put into it before the statement runs.
    auto& file = static_cast<TOraFile&>(*param.GetItemLob(0));
    EXPECT_EQ(file.GetFileName(), "");
    file.SetFileDir("docs");
    file.SetFileName("readme.txt");
    insert.Execute();
    // Names a file that doesn't exist. The third row has no file at all, which is something else.
    Run("insert into files values (2, bfilename('DOCS', 'gone.txt'))");
    Run("insert into files values (3, null)");

    TOCIRecordSet rows;
    rows.SetConnection(&Connection);
    rows.SetSQL("select f from files order by id");
    rows.Open();
    // Steps on and takes the object straight out of the record. The pointer belongs to the record
    // and is used only while the rows are open.
    auto next = [&]() -> TOraFile* {
        rows.GetNextRecord();
        return static_cast<TOraFile*>(SlotObject(rows.FieldDescs()[0].Value(rows.CurrentRecord())));
    };
    TOraFile* read = next();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetFileDir(), "DOCS");
    EXPECT_EQ(read->GetFileName(), "readme.txt");
    EXPECT_TRUE(read->Exists());
    EXPECT_EQ(read->GetSize(), 76800u);
    EXPECT_EQ(read->Contents()[1000], 1000 % 256);
    // From here on the name is remembered. After two changes Cancel goes back to the one from the
    // database and not to "other".
    read->EnableNameRollback();
    read->SetFileName("other");
    read->SetFileName("another");
    // The new name leads to no contents, and those of the old file must not be shown under it.
    EXPECT_TRUE(read->IsEmpty());
    read->Cancel();
    EXPECT_EQ(read->GetFileName(), "readme.txt");
    EXPECT_EQ(read->GetSize(), 76800u);

    read = next();
    EXPECT_FALSE(read->Exists());
    EXPECT_TRUE(read->IsEmpty());  // and no error
    rows.GetNextRecord();
    EXPECT_TRUE(rows.GetFieldAsVariant(rows.FieldDescs()[0], rows.CurrentRecord()).IsNull());
    rows.Close();
    Run("drop table files");
}

TEST_P(EveryWay, SharedTimesAndIntervals) {
    TSvcCtxRef svcCtx = Connection.SvcCtx();
    // The first round begins without a session's context and gets one later, the second loses the
    // one it began with. The value has to survive the move in both directions.
    for (const TSvcCtxRef& home : {TSvcCtxRef(), svcCtx}) {
        TRef<TOraTimeStamp> time = MakeRef<TOraTimeStamp>(dtTimeStampTZ, home);
        // Makes the server's form of the value exist from the start, so that the change of context
        // has something to convert.
        if (home) time->GetDescriptor();
        EXPECT_EQ(time->GetAsString(), "");
        time->SetAsString("2024-03-05 14:07:09.5 -00:30");
        time->SetSvcCtx(home ? nullptr : svcCtx);
        EXPECT_EQ(time->GetAsString(), "2024-03-05 14:07:09.500000 -00:30");
        // A text that can't be read throws and leaves the old value in place, so the time isn't
        // NULL afterwards.
        EXPECT_THROW(time->SetAsString("tomorrow"), EConvertError);
        EXPECT_FALSE(time->GetIsNull());
        TRef<TOraTimeStamp> copy = MakeRef<TOraTimeStamp>();
        copy->Assign(*time);
        EXPECT_EQ(copy->Compare(*time), 0);
        // Days and the fraction of a day: 45356 is the same 5th of March and .75 is 18:00, later
        // than the 14:07 it is compared with.
        copy->SetAsDateTime({45356.75});
        EXPECT_EQ(copy->GetAsDateTime().Days, 45356.75);
        EXPECT_LT(time->Compare(*copy), 0);
        // Takes over NULL. Clearing the flag by hand then shows whether the old time was still
        // lying beneath it.
        time->Assign(*MakeRef<TOraTimeStamp>(dtTimeStampTZ));
        time->SetIsNull(false);
        EXPECT_EQ(time->GetAsString(), "");  // and not the old time

        TRef<TOraInterval> interval = MakeRef<TOraInterval>(itDayToSecond, home);
        if (home) interval->GetDescriptor();
        interval->SetAsString("-3 04:05:06.5");
        interval->SetSvcCtx(home ? nullptr : svcCtx);
        EXPECT_EQ(interval->GetAsString(), "-03 04:05:06.500000");
        interval->SetAsString("");
        EXPECT_TRUE(interval->GetIsNull());
        // NULL can't be compared, not even with itself.
        EXPECT_THROW(interval->Compare(*interval), EConvertError);
    }
}

TEST_F(EndToEnd, LoadsManyRows) {
    Run("create table loaded (id number(9), big number, name varchar2(60), price binary_double, day date, "
        "at timestamp, data raw(10), body clob, \"odd name\" nvarchar2(20))");
    TOCILoader loader;
    loader.SetConnection(&Connection);
    // Without a table name there is nothing to prepare for.
    EXPECT_THROW(loader.Prepare(), EError);
    loader.TableName = "loaded";
    TOCIRecordSet fields;
    fields.SetConnection(&Connection);
    fields.SetSQL("select * from loaded");
    fields.Open();
    // Takes the columns from an open query on the table, and with them the types that the values
    // are converted to.
    loader.AddColumns(fields.FieldDescs());
    // An ASSERT, since the columns are addressed by number below and a missing one would make the
    // rest meaningless.
    ASSERT_EQ(loader.Columns().size(), 9u);
    EXPECT_THROW(loader.Prepare(), EError);  // a direct connection has no direct path
    loader.SetProp(TOCILoader::PropDirectPath, false);
    loader.Prepare();
    constexpr int32_t count = 100000;
    for (int32_t row = 1; row <= count; ++row) {
        // Rows have to come in order and without a gap. Behind row 1 a value for row 4 is refused,
        // and after that the loading goes on as if nothing had happened.
        if (row == 2) { EXPECT_THROW(loader.PutColumnData(0, 4, 1), EError); }
        loader.PutColumnData(0, row, row);
        // Every third row has just its id. Of 100000 rows 33333 are left so, which gives the 66667
        // names counted below.
        if (row % 3 == 0) continue;  // the others are NULL
        loader.PutColumnData(1, row, 123456789012.5);
        loader.PutColumnData(2, row, "Größe " + std::to_string(row));
        loader.PutColumnData(3, row, row * 0.25);
        loader.PutColumnData(4, row, TDateTime{45356.5});
        loader.PutColumnData(5, row, TSQLTimeStamp{2024, 3, 5, 14, 7, 9, 123456});
        loader.PutColumnData(6, row, "010203");
        loader.PutColumnData(8, row, "ß");
    }
    // The last row is still open, so a further column may be filled. It is also the only row with
    // a body.
    loader.PutColumnData(7, count, "a text");
    // Going back to a row that is already done is refused as well.
    EXPECT_THROW(loader.PutColumnData(0, 5, 1), EError);
    // Sends what is still waiting in memory. Only then does the number of loaded rows reach the
    // total.
    loader.FlushPending();
    EXPECT_EQ(loader.LoadedRows(), count);
    loader.Finish();
    EXPECT_EQ(Ask("select to_char(count(*)) || ' ' || count(name) || ' ' || count(distinct name) from loaded"),
              "100000 66667 66667");
    // Row 4 in one text: its name, the raw bytes given as hex digits, the national text, and the
    // time cut to milliseconds.
    EXPECT_EQ(Ask("select name || data || \"odd name\" || to_char(at, 'HH24:MI:SS.FF3') from loaded where id = 4"),
              "Größe 4010203ß14:07:09.123");
    EXPECT_EQ(Ask("select body from loaded where id = 100000"), "a text");
}

// The loaders by way of SQL: with arrays, and row by row.
TEST_F(EndToEnd, LoadedColumnsKeepTheirValues) {
    Run("create table kept (id number(9), name varchar2(2000), data raw(10), body clob)");
    TOCIRecordSet fields;
    fields.SetConnection(&Connection);
    fields.SetSQL("select * from kept");
    fields.SetProp(TQVRecordSet::PropInlineStrings, false);
    fields.Open();
    TOCILoader arrays;
    // Without direct path this loader sends arrays to an INSERT. The other one runs a statement
    // for each row.
    arrays.DirectPath = false;
    TQVSimpleLoader rows;
    for (TQVLoader* loader : std::initializer_list<TQVLoader*>{&arrays, &rows}) {
        SCOPED_TRACE(loader == &rows);
        loader->SetConnection(&Connection);
        loader->TableName = "kept";
        // Columns that a row doesn't set keep the value of the row before, where they would
        // otherwise become NULL.
        loader->ClearValuesAfterRow = false;
        loader->AddColumns(fields.FieldDescs());
        // Values are refused until Prepare has been called.
        EXPECT_THROW(loader->PutColumnData(0, 1, 1), EError);
        loader->Prepare();
        for (int32_t row = 1; row <= 203; ++row) {
            loader->PutColumnData(0, row, row);
            // Only rows 1 and 200 name the other columns. Rows 2 to 199 repeat those of row 1, and
            // 201 to 203 those of row 200.
            if (row != 1 && row != 200) continue;
            loader->PutColumnData(1, row, "name " + std::to_string(row));
            // Bytes and hex digits are two ways to the same raw value, 4142.
            loader->PutColumnData(2, row, row == 1 ? TVariant(TBytes{0x41, 0x42}) : TVariant("4142"));
            loader->PutColumnData(3, row, "body " + std::to_string(row));
        }
        loader->FlushPending();
        loader->Finish();
        // Pairs of a row and the row whose values it must show, chosen on both sides of the change
        // at 200.
        for (auto [id, put] : {std::pair(1, 1), {2, 1}, {199, 1}, {200, 200}, {201, 200}, {203, 200}}) {
            const std::string number = std::to_string(put);
            EXPECT_EQ(Ask("select name || rawtohex(data) || to_char(body) from kept where id = " + std::to_string(id)),
                      "name " + number + "4142body " + number)
                << id;
        }
        EXPECT_THROW(loader->PutColumnData(0, 1, 1000), EError);  // after the end, too
        // Nothing is waiting any more, and the refused value must not have left a row: the count
        // stays at 203.
        loader->FlushPending();
        EXPECT_EQ(Ask("select to_char(count(*)) from kept"), "203");
        // The second loader starts with an empty table and the same ids.
        Run("delete from kept");
    }
    fields.Close();
    Run("drop table kept");
}

// Whatever the columns are shown as.
TEST_P(EveryWay, LoadedValuesKeepEveryDigit) {
    const struct {
        const char* Type;
        TVariant Value;
        std::string Loaded;
    } cases[] = {
        {"number(18)", int64_t(9007199254740993), "9007199254740993"},
        {"number", "12345678901234567890123.5", "12345678901234567890123.5"},
        {"number", UINT64_MAX, "18446744073709551615"},
        {"number(20,4)", BcdFromText("1234567890123456.7891"), "1234567890123456.7891"},
        {"float", int64_t(9007199254740993), "9007199254740993"},
        {"number", "0." + std::string(60, '3'), ".3333333333333333"},  // more than a NUMBER holds
        {"number", TDateTime{45356.5}, "45356.5"},
        {"binary_double", 1e300, "1E300"},
    };
    for (const auto& test : cases) {
        // The one real value is read from the column itself, the others by the server's to_char,
        // so that no reading on this side can round them.
        const bool isReal = test.Value.Is<double>();
        Run(Format("create table digits (x %s)", test.Type));
        TOCIRecordSet fields;
        fields.SetConnection(&Connection);
        fields.SetSQL("select * from digits");
        fields.Open();
        TOCILoader arrays;
        arrays.DirectPath = false;
        TQVSimpleLoader rows;
        for (TQVLoader* loader : std::initializer_list<TQVLoader*>{&arrays, &rows}) {
            SCOPED_TRACE(testing::Message() << test.Type << (loader == &rows));
            loader->SetConnection(&Connection);
            loader->TableName = "digits";
            loader->AddColumns(fields.FieldDescs());
            loader->Prepare();
            loader->PutColumnData(0, 1, test.Value);
            loader->FlushPending();
            loader->Finish();
            // Done for both loaders, since they send their values in different ways.
            EXPECT_EQ(Ask(isReal ? "select x from digits" : "select to_char(x) from digits"), test.Loaded);
            Run("delete from digits");
        }
        fields.Close();
        Run("drop table digits");
    }
}

TEST_F(EndToEnd, LoadedNationalTextsKeepTheirCharacters) {
    // The database gets another character set, while the column is of the national one. The text
    // must not go through the database's own set on its way.
    const TStandIn western({"--charset", "178"});
    Connection.Disconnect();
    Connection.Server = western.Address();
    Connection.Connect();
    Run("create table national (x nvarchar2(9))");
    TOCIRecordSet fields;
    fields.SetConnection(&Connection);
    fields.SetSQL("select * from national");
    fields.Open();
    TQVSimpleLoader loader;
    loader.SetConnection(&Connection);
    loader.TableName = "national";
    loader.AddColumns(fields.FieldDescs());
    loader.Prepare();
    loader.PutColumnData(0, 1, "Łódź");
    loader.FlushPending();
    loader.Finish();
    EXPECT_EQ(Ask("select x from national"), "Łódź");
    fields.Close();
    // The local server ends before the fixture's destructor runs, so the session is closed here.
    Connection.Disconnect();
}

TEST_F(EndToEnd, NamesHaveTheServersLetterCase) {
    // The names are written without quotes, so the server stores them in capitals, the umlauts
    // too.
    Run("create table mönche (länge number(5) primary key)");
    TOCILoader loader;
    loader.SetConnection(&Connection);
    loader.DirectPath = false;
    loader.TableName = "mönche";
    // The loader gets the name in small letters and has to fold it as the server does. Folding
    // only the letters a to z would miss LÄNGE.
    loader.AddColumn("länge", fdtInt32);
    loader.Prepare();
    loader.PutColumnData(0, 1, 180);
    loader.FlushPending();
    loader.Finish();
    EXPECT_EQ(Ask("select to_char(länge) from mönche"), "180");
    EXPECT_EQ(Connection.GetKeyList("mönche"), "LÄNGE");
    Run("drop table mönche");
}

TEST_F(EndToEnd, TellsWhatTheDatabaseHolds) {
    // The quoted name has small letters and an apostrophe, so it fails wherever a name is folded
    // or put into SQL without care.
    Run("create table \"it's\" (id number(9) constraint its_pk primary key, name varchar2(20) not null)");
    Run("create unique index its_names on \"it's\" (name, id)");
    Run("create sequence its_numbers");
    TOCIMetaData metaData;
    using TRestrictions = TQVMetaData::TRestrictions;
    // Writes the named fields of each row with blanks between them and a semicolon behind the
    // last, as in "NAME 1;ID 2;".
    auto ask = [&](std::string_view kind, const TRestrictions& restrictions, std::initializer_list<const char*> names) {
        TMemData& rows = metaData.GetMetaData(Connection, kind, restrictions);
        std::string text;
        for (rows.GetNextRecord(); !rows.GetEof(); rows.GetNextRecord()) {
            for (const char* name : names)
                text += rows.GetFieldAsVariant(rows.FieldByName(name), rows.CurrentRecord()).AsText() + " ";
            // Replaces the blank that the last field has left at the end.
            text.back() = ';';
        }
        return text;
    };
    // Without a kind the answer is the list of kinds.
    EXPECT_EQ(ask("", {}, {"METADATA_NAME"}),
              "Columns;ConstraintColumns;Constraints;DataTypes;IndexColumns;Indexes;MetaDataKinds;Packages;"
              "ProcedureParameters;Procedures;Restrictions;Sequences;Synonyms;Tables;UserDefinedTypes;Users;");
    EXPECT_EQ(ask("Restrictions", {{"METAINFO_NAME", "Users"}}, {"METADATA_NAME", "RESTRICTION_NAME"}),
              "users USER_NAME;");

    const std::string user = Connection.GetCachedSchema();
    // One set of restrictions serves several kinds, so a kind has to put up with those it has no
    // use for: Tables is asked with an INDEX_NAME too. Quoted names are taken as they are, the
    // others in capitals.
    const TRestrictions mine = {{"SCOPE", "local"}, {"TABLE_NAME", "\"it's\""}, {"INDEX_NAME", "its_names"}};
    struct {
        const char* Kind;
        TRestrictions Restrictions;
        std::initializer_list<const char*> Names;
        std::string Expected;
    } cases[] = {
        {"Tables", mine, {"TABLE_SCHEMA", "TABLE_NAME", "TABLE_TYPE"}, user + " it's TABLE;"},
        {"tables", {{"TABLE_NAME", "\"it's\""}, {"TABLE_TYPE", "view, synonym"}}, {"TABLE_NAME"}, ""},
        {"Columns", mine, {"COLUMN_NAME", "POSITION", "DATA_TYPE", "NULLABLE"}, "ID 1 NUMBER 0;NAME 2 VARCHAR2 0;"},
        {"Indexes", mine, {"INDEX_NAME", "UNIQUE"}, "ITS_NAMES 1;"},
        {"IndexColumns", mine, {"COLUMN_NAME", "COLUMN_POSITION"}, "NAME 1;ID 2;"},
        {"Constraints",
         {{"TABLE_NAME", "\"it's\""}, {"CONSTRAINT_TYPE", "primary key,unique"}},
         {"CONSTRAINT_NAME", "CONSTRAINT_TYPE", "ENABLED"},
         "ITS_PK PRIMARY KEY 1;"},
        {"ConstraintColumns", {{"CONSTRAINT_NAME", "its_pk"}}, {"TABLE_NAME", "COLUMN_NAME"}, "it's ID;"},
        {"Sequences", {{"SEQUENCE_NAME", "ITS_NUMBERS"}}, {"SEQUENCE_SCHEMA"}, user + ";"},
        {"Users", {{"USER_NAME", user}}, {"USER_NAME"}, user + ";"},
        {"Tables", {{"TABLE_NAME", "x' or 1 = 1 or 'x' = 'x"}}, {"TABLE_NAME"}, ""},
    };
    for (auto& each : cases) {
        SCOPED_TRACE(each.Kind);
        // The last case has apostrophes and an "or" in its table name. It is searched for as a
        // name, finds nothing, and doesn't widen the query to all tables.
        EXPECT_EQ(ask(each.Kind, each.Restrictions, each.Names), each.Expected);
    }
    // What the stand-in can't run stands in its text.
    EXPECT_EQ(metaData.QueryText(Connection, "procedures",
                                 {{"SCOPE", "LOCAL"}, {"PROCEDURE_PACKAGE", "pack"}, {"PROCEDURE_TYPE", "FUNCTION"}}),
              "SELECT * FROM ( SELECT '' PROCEDURE_CATALOG, OWNER PROCEDURE_SCHEMA, OBJECT_NAME PROCEDURE_NAME, "
              "DECODE(POSITION, 0, 'FUNCTION', 'PROCEDURE') PROCEDURE_TYPE, PACKAGE_NAME PROCEDURE_PACKAGE, "
              "TO_DATE(NULL) CREATED, TO_DATE(NULL) LAST_DDL_TIME, '' STATUS, OVERLOAD FROM ( "
              "SELECT OWNER, PACKAGE_NAME, OBJECT_NAME, OVERLOAD, MIN(POSITION) POSITION FROM SYS.ALL_ARGUMENTS "
              "WHERE OWNER = '" +
                  user +
                  "' AND PACKAGE_NAME = 'PACK' AND DATA_LEVEL = 0 "
                  "GROUP BY OWNER, PACKAGE_NAME, OBJECT_NAME, OVERLOAD ) WHERE POSITION = 0\n) ORDER BY\n"
                  "PROCEDURE_SCHEMA, PROCEDURE_PACKAGE, PROCEDURE_NAME");
    // Kinds that aren't known are an error and not an empty answer.
    EXPECT_THROW(metaData.GetMetaData(Connection, "secrets"), EError);
}

TEST_F(EndToEnd, HearsEvents) {
    // Events are sent from a second session, while the listener is occupied with waiting on the
    // first connection.
    TOCIConnection other;
    Prepare(other);
    other.Connect();
    for (TEventType type : {etAlert, etPipe}) {
        TOCIAlerter listener, sender;
        listener.SetConnection(&Connection);
        sender.SetConnection(&other);
        listener.EventType = sender.EventType = type;
        // The name for the alert would end a text and a call if it were put into the SQL
        // unchanged.
        listener.EventNames = {type == etAlert ? "it's'); x" : "PIPE"};
        std::mutex lock;
        std::condition_variable changed;
        std::vector<std::string> heard;
        // The events may arrive on another thread, so the list is changed under the lock and the
        // waiting test is woken.
        listener.OnEvent = [&](const std::string& name, const std::string& message) {
            std::lock_guard guard(lock);
            heard.push_back(name + ": " + message);
            changed.notify_all();
        };
        // Checks the number before it sleeps, so an event that came earlier isn't missed. The 20
        // seconds only limit how long a failure takes.
        auto wait = [&](size_t count) {
            std::unique_lock guard(lock);
            return changed.wait_for(guard, std::chrono::seconds(20), [&] { return heard.size() >= count; });
        };
        listener.Start();
        EXPECT_TRUE(listener.IsActive());
        sender.SendEvent(listener.EventNames[0], "Grüße");
        EXPECT_TRUE(wait(1));
        if (type == etPipe) {
            sender.PackMessage(7);
            sender.PackMessage("text");
            // Two items packed into one message are heard as two events. With the first text that
            // makes three.
            sender.SendPipeMessage("PIPE");
            EXPECT_TRUE(wait(3));
            EXPECT_EQ(heard, (std::vector<std::string>{"PIPE: Grüße", "PIPE: 7", "PIPE: text"}));
        } else {
            // Alerts come back with their name in capitals, the message unchanged.
            EXPECT_EQ(heard[0], "IT'S'); X: Grüße");
        }
        auto start = std::chrono::steady_clock::now();
        listener.Stop();
        // At this moment the listener is waiting with nothing to come. Stop has to break that wait
        // and not sit it out.
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
        EXPECT_FALSE(listener.IsActive());
    }

    // Ends by itself, and begins anew.
    TOCIAlerter listener;
    listener.SetConnection(&Connection);
    listener.EventNames = {"QUIET"};
    // Each wait is over at once, so OnTimeOut decides alone whether the listener goes on.
    listener.TimeOut = 0;
    std::atomic<int> waits = 0;
    listener.OnTimeOut = [&] { return ++waits < 3; };
    for (int i = 1; i <= 2; ++i) {
        listener.Start();
        for (int t = 0; t < 500 && listener.IsActive(); ++t) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        // The first start ends with the third wait, when the handler returns false. The count
        // isn't set back, so the second start ends after a single wait, with 4.
        EXPECT_EQ(waits, 2 + i);
    }
}

TEST_P(EveryWay, ValuesKeepEveryDigit) {
    // The largest and smallest cases that a detour through a double would change: both limits of
    // 64 bits, and minus 2 to the power of 53 minus 1.
    constexpr struct {
        const char* Expression;
        uint16_t Type;
        const char* Value;
    } cases[] = {
        {"number", fdtInt64, "9223372036854775807"},
        {"number", fdtInt64, "-9007199254740993"},
        {"number", fdtUInt64, "18446744073709551615"},
        {"interval day to second", fdtIntervalDS, "-03 04:05:06.700000"},
        {"interval year to month", fdtIntervalYM, "+01-06"},
    };
    for (auto& c : cases) {
        TOCICommand command;
        command.SetConnection(&Connection);
        command.SetSQL("begin :a := :b; end;");
        // Both sides get the same type, so the value makes the whole way there and back in it.
        for (int i : {0, 1}) command.Params()[i].SetDataType(c.Type);
        command.Params()[0].SetParamType(pdOutput);
        command.Params()[1].SetParamType(pdInput);
        command.Params()[1].SetValue(c.Value);
        command.Execute();
        EXPECT_EQ(command.Params()[0].GetValue().AsText(), c.Value);
    }
}

// Types down, ways across: what is written in any way is read in any other.
TEST_P(EveryWay, ValuesComeBackAsTheyWentIn) {
    auto times = [](int count, std::string_view text) {
        std::string result;
        while (count--) result += text;
        return result;
    };
    // Values at the edge of their types: characters of several bytes at full length, ten emojis
    // that fill 20 units, and texts and bytes far longer than one piece. number(5,-3) holds five
    // digits above the thousands, number(5,8) five digits that end at the eighth decimal.
    const struct {
        const char* Type;
        TVariant Value;
    } cases[] = {
        {"varchar2(20 char)", times(20, "€")},
        {"varchar2(4000)", times(4000, "x")},
        {"char(10 char)", times(10, "é")},
        {"nvarchar2(20)", times(10, "😀")},
        {"clob", times(30000, "€")},
        {"long", times(30000, "€")},
        {"raw(40)", TBytes(40, 0xF8)},
        {"blob", TBytes(70000, 0x80)},
        {"long raw", TBytes(70000, 0xFF)},
        {"number(5,-3)", "-99999000"},
        {"number(5,8)", "-0.00099999"},
        {"number(18)", "-999999999999999999"},
        {"integer", "-3000000000"},
        {"binary_double", "-0.1"},
        {"interval year(4) to month", "-9999-11"},
        {"interval day(4) to second", "-9999 23:59:59.999999"},
    };
    // Brings both sides into one form: bytes as hex digits, NULL as a word, and "-0.1" as "-.1" by
    // erasing the zero at index 1.
    auto text = [](const TVariant& value) {
        if (const auto* bytes = value.Get<TBytes>()) return ToHex(bytes->data(), bytes->size());
        std::string result = value.HasValue() ? value.AsText() : "null";
        if (result.starts_with("-0.")) result.erase(1, 1);  // the server's texts are without
        return result;
    };
    Connection.EnableNumbers = Connection.EnableInt64 = true;
    using TRows = TOCIRecordSet;
    // Different ways to fetch the same column. The texts may lie inside the record or outside it,
    // come in pieces of 10, or be made by the server.
    const std::pair<const char*, std::function<void(TRows&)>> reads[] = {
        {"plain", [](TRows&) {}},
        {"out of records", [](TRows& rows) { rows.SetProp(TRows::PropInlineStrings, false); }},
        {"in pieces",
         [](TRows& rows) {
             rows.SetProp(TRows::PropInlineStrings, false);
             rows.SetProp(TRows::PropPieceLength, 10);
         }},
        {"as text", [](TRows& rows) { rows.Command().AllAsText = true; }},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.Type);
        const std::string expected = text(test.Value);
        // The column "way" tells who wrote the row, 1 for the command and 2 for the loader.
        Run(Format("create table v (way number(5), x %s)", test.Type));
        TRows rows;
        rows.SetConnection(&Connection);
        rows.Command().RawAsText = false;
        rows.SetSQL("select * from v order by way");
        // Opened on the empty table, just for the descriptions of its columns. The parameter, the
        // loader and the record below take their types from them, so the rows stay open until all
        // three are done.
        rows.Open();
        const TFieldDesc& field = rows.FieldDescs()[1];

        TOCICommand command;
        command.SetConnection(&Connection);
        command.TemporaryLobs = true;
        command.SetSQL("insert into v values (1, :x)");
        command.Params()[0].SetDataType(field.DataType);
        command.Params()[0].SetParamType(pdInput);
        command.Params()[0].SetValue(test.Value);
        command.Execute();

        TOCILoader loader;
        // Loads the same value by arrays, so that the two rows must be equal whichever way they
        // are read.
        loader.SetConnection(&Connection);
        loader.DirectPath = false;
        loader.TableName = "v";
        loader.AddColumns(rows.FieldDescs());
        loader.Prepare();
        loader.PutColumnData(0, 1, 2);
        loader.PutColumnData(1, 1, test.Value);
        loader.FlushPending();
        loader.Finish();

        TRecordBuffer record(rows);
        rows.InitRecord(record);
        // Values such as LOBs live in objects beside the record. They have to be created before
        // the value is put in and freed again after it was read.
        rows.CreateComplexFields(record, true);
        rows.PutFieldAsVariant(field, record, test.Value);
        EXPECT_EQ(text(rows.GetFieldAsVariant(field, record)), expected) << "in a record";
        rows.FreeComplexFields(record, true);
        rows.Close();

        for (const auto& [way, set] : reads) {
            SCOPED_TRACE(way);
            TRows read;
            read.SetConnection(&Connection);
            read.Command().RawAsText = false;
            set(read);
            read.SetSQL("select * from v order by way");
            read.Open();
            for (read.GetNextRecord(); !read.GetEof(); read.GetNextRecord())
                EXPECT_EQ(text(read.GetFieldAsVariant(read.FieldDescs()[1], read.CurrentRecord())), expected);
            // Also guards the loop above, which would pass without a look at anything if no rows
            // came.
            EXPECT_EQ(read.GetRecordCount(), 2);
        }
        Run("drop table v");
    }
}

TEST_P(EveryWay, ColumnsOfOtherTypesKeepTheirValues) {
    Run("create table mapped (id number(5), n number(20), m number(18), v varchar2(10 char), c clob, l long)");
    Run("insert into mapped values (1, 18446744073709551615, 999999999999999999, 'Straßenöle', '12', '13')");
    // A row with nothing but its id, for the checks of NULL at the end.
    Run("insert into mapped (id) values (2)");
    for (bool wide : {false, true}) {
        // The setting is changed between two sessions, so that the new one begins with it.
        Connection.Disconnect();
        Connection.UseUnicode = wide;
        Connection.Connect();
        for (uint16_t memo : {fdtMemo, fdtWideMemo}) {
            SCOPED_TRACE(testing::Message() << wide << " " << memo);
            TOCIRecordSet rows;
            rows.SetConnection(&Connection);
            rows.MapRules.AddRule({.FieldName = "N", .DataType = fdtUInt64});
            rows.MapRules.AddRule({.FieldName = "M", .DataType = fdtUInt64});
            rows.MapRules.AddRule({.FieldName = "V", .DataType = memo});
            // The CLOB and the LONG hold digits and are asked for as numbers, so their text has to
            // be read and converted.
            for (const char* name : {"C", "L"}) rows.MapRules.AddRule({.FieldName = name, .DataType = fdtInt32});
            rows.SetSQL("select * from mapped order by id");
            rows.Open();
            const std::pair<const char*, std::string> expected[] = {{"N", "18446744073709551615"},
                                                                    {"M", "999999999999999999"},
                                                                    {"V", "Straßenöle"},
                                                                    {"C", "12"},
                                                                    {"L", "13"}};
            rows.GetNextRecord();
            for (const auto& [name, text] : expected)
                EXPECT_EQ(rows.GetMappedFieldAsVariant(rows.FieldByName(name), rows.CurrentRecord()).AsText(), text);

            const TFieldDesc& number = rows.FieldByName("N");
            TRecordBuffer record(rows);
            rows.InitRecord(record);
            // Lies above the range of a signed 64-bit number and has its lowest bit set, so both a
            // wrong sign and a detour through a double would show.
            const uint64_t large = (1ull << 63) + 1;
            uint64_t read = 0;
            uint16_t length = 0;
            rows.PutField(number, record, &large, 0);
            // GetField tells by its result whether there is a value and writes it into the buffer.
            // For the NULLs of the second row it has to return false.
            EXPECT_TRUE(rows.GetField(number, record, &read, length));
            EXPECT_EQ(read, large);

            rows.GetNextRecord();
            for (const auto& [name, text] : expected) {
                // Large enough for any of the mapped types, as each of the five fields writes in
                // its own format.
                uint8_t value[64] = {};
                EXPECT_FALSE(rows.GetField(rows.FieldByName(name), rows.CurrentRecord(), value, length)) << name;
            }
            rows.Close();
        }
    }
    Run("drop table mapped");
}

TEST_P(EveryWay, TimesKeepTheirZones) {
    Run("create table z (at timestamp with time zone, n number(18), d interval day to second)");
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("insert into z values (:at, 123456789012345678, interval '1 2:3:4.5' day to second)");
    command.Params()[0].SetDataType(fdtTimeStampTZ);
    // A time with parts of a second and a zone that isn't made of whole hours, so that the loss of
    // any part makes the comparison fail.
    const TSQLTimeStampOffset at{{2024, 2, 29, 23, 30, 15, 123456}, -5, 30};
    command.Params()[0].SetValue(at);
    command.Execute();
    TOCIRecordSet rows;
    // Lets the 18 digits of the second column arrive as a whole number. A double would round the
    // last ones.
    Connection.EnableInt64 = true;
    rows.SetConnection(&Connection);
    rows.SetSQL("select * from z");
    rows.Open();
    rows.GetNextRecord();
    const TFieldDescs& fields = rows.FieldDescs();
    uint8_t* record = rows.CurrentRecord();
    // Reads the 13 bytes of the record directly. The zone is still in them, and no conversion to a
    // variant lies between.
    EXPECT_EQ(OraDateToSQLTimeStampOffset({fields[0].Value(record), 13}), at);
    EXPECT_EQ(rows.GetFieldAsVariant(fields[1], record).AsInt64(), 123456789012345678);
    EXPECT_EQ(rows.GetFieldAsVariant(fields[2], record).AsText(), "+01 02:03:04.500000");
    rows.Close();
    Run("drop table z");
}

// The numbers go to the constructor of EveryWay: 0 stays with the direct session, 19 and 11 become
// the releases of the client library. The tests are listed as Direct, Client19 and Client11.
INSTANTIATE_TEST_SUITE_P(, EveryWay, testing::Values(0, 19, 11),
                         [](auto& info) { return info.param ? Format("Client%d", info.param) : "Direct"; });

}  // namespace
}  // namespace lumaris
