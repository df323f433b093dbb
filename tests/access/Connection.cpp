// Connections, commands and names, without rows.
#include "access/Connection.h"

#include <gtest/gtest.h>

#include "SqliteDriver.h"
#include "access/Loader.h"

using namespace lumaris;

namespace {

struct Connection : testing::Test {
    TSqliteConnection Session;
    Connection() {
        Session.Server = ":memory:";
        Session.Connect();
        Session.Run("CREATE TABLE t (id INTEGER PRIMARY KEY)");
    }
    int Count() {
        auto rows = Session.OpenInternalRecordSet("SELECT id FROM t");
        return rows ? rows->GetRecordCount() : 0;
    }
};

// A driver whose server comes back at the attempt that is told.
struct TLostConnection : TSqliteConnection {
    int Attempts = 0, WorksAt = 1;
    void Connect(const std::string& text = {}) override {
        if (Connected) return;
        if (++Attempts < WorksAt) throw EError("still gone");
        TSqliteConnection::Connect(text);
    }
};

}  // namespace

TEST_F(Connection, PropertiesReachTheOptions) {
    using enum TQVConnection::TProp;
    const std::pair<int, TVariant> cases[] = {
        {PropUsername, "scott"},
        {PropAutoCommit, false},
        {PropHttpEnabled, true},
        {PropHttpAuthenticationType, 1},
        {PropProxyPort, 3128},
        {PropProxySocksVersion, 2},
        {PropSSLEnabled, true},
        {PropSSLIgnoreServerCertificateValidity, true},
        {PropSSLIgnoreServerCertificateInsecurity, true},
        {PropSSHPort, 22},
        {PropSSHClientKeyPassword, "secret"},
        {PropTimeKind, 1},
    };
    for (auto& [code, value] : cases) {
        Session.SetProp(code, value);
        EXPECT_EQ(Session.GetProp(code), value) << code;
    }
    EXPECT_EQ(Session.SSHOptions.ClientKeyPassword, "secret");
    Session.SetProp(PropConvertLineBreaks, true);
    for (int code : {0, int(PropConvertLineBreaks), 102}) EXPECT_THROW(Session.GetProp(code), EError);
    try {
        Session.SetProp(102, 1);
        FAIL();
    } catch (const EError& e) {
        EXPECT_STREQ(e.what(), "Internal error in TQVConnection.SetProp.\r\nInvalid Prop: 102");
    }
}

TEST_F(Connection, KeepsItsInternalCommand) {
    TQVCommand* first = Session.AcquireInternalCommand().get();
    {
        auto a = Session.AcquireInternalCommand(), b = Session.AcquireInternalCommand();
        EXPECT_EQ(a.get(), first);
        EXPECT_NE(b.get(), first);
    }
    EXPECT_EQ(Count(), 0);
    EXPECT_THROW(Session.ExecuteInternalSQL("INSERT INTO missing VALUES (1)"), EQVError);
    Session.ExecuteInternalSQL("INSERT INTO t VALUES (1)");
    EXPECT_EQ(Count(), 1);
}

TEST_F(Connection, TheErrorHookDecides) {
    struct TCase {
        const char* Name;
        int WorksAt, GiveUpAt;
        bool Reexecute, Silence;
        int Hooks;  // how often the hook is asked
        bool Connected, FailOver, Raised;
    };
    const TCase cases[] = {
        {"silenced", 1, 0, false, true, 1, true, false, false},
        {"back at once", 2, 9, false, false, 1, true, false, true},
        {"back at once, repeat", 2, 9, true, false, 1, true, true, false},
        {"back later", 4, 9, true, false, 3, true, true, false},
        {"given up", 99, 3, true, false, 4, false, false, true},
    };
    for (const TCase& c : cases) {
        SCOPED_TRACE(c.Name);
        TLostConnection session;
        session.Server = ":memory:";
        session.Connect();
        session.WorksAt = c.WorksAt;
        int hooks = 0, successes = 0, failures = 0;
        session.OnError = [&](TErrorEvent& event) {
            EXPECT_EQ(event.ReconnectAttempt, hooks++);
            EXPECT_EQ(event.Reconnect, hooks > 1);
            bool fail = true;
            session.DoError(event.Error, fail);  // an error inside the hook asks nobody
            EXPECT_TRUE(fail);
            event.Reconnect = event.ReconnectAttempt < c.GiveUpAt;
            event.Reexecute = c.Reexecute;
            event.ConnLostCause = clExecute;
            if (c.Silence) event.Fail = false;
        };
        session.OnReconnectSuccess = [&] { ++successes; };
        session.OnReconnectError = [&] { ++failures; };
        bool fail = true, failOver = false;
        try {
            session.DoError(EQVError(3113, "end of file"), fail);
        } catch (const EFailOver& e) {
            failOver = true;
            EXPECT_EQ(e.ConnLostCause, clExecute);
            fail = false;
        }
        EXPECT_EQ(hooks, c.Hooks);
        EXPECT_EQ(session.GetConnected(), c.Connected);
        EXPECT_EQ(failOver, c.FailOver);
        EXPECT_EQ(fail, c.Raised);
        EXPECT_EQ(successes, c.Connected && !c.Silence);
        EXPECT_EQ(failures, !c.Connected);
    }
}

TEST_F(Connection, HandlersMayConnectByThemselves) {
    for (bool givesUp : {false, true}) {
        TLostConnection session;
        session.Server = ":memory:";
        session.Connect();
        session.WorksAt = givesUp ? 3 : 1;
        auto connect = [&] {
            EXPECT_FALSE(givesUp && session.GetConnected());
            session.Disconnect();
            session.Connect();
        };
        session.OnError = [&](TErrorEvent& event) {
            event.Reconnect = givesUp && event.ReconnectAttempt == 0;
            if (!givesUp) connect();
        };
        session.OnReconnectError = connect;
        bool fail = true;
        session.DoError(EQVError(3113, "end of file"), fail);
        EXPECT_TRUE(session.GetConnected());
        EXPECT_EQ(session.GetServerVersion(), sqlite3_libversion());
        session.Ping();
    }
}

TEST_F(Connection, FindsParametersInTheText) {
    const char* cases[][3] = {
        // text, as the server gets it, names
        {"SELECT 1", "SELECT 1", ""},
        {"select * from t where a = :a and b = :\"B c\"", "select * from t where a = ? and b = ?", "a,B c,"},
        {"x := 1", "x := 1", ""},
        {"SELECT a::int, ':no' -- :no\n, :select", "SELECT a::int, ':no' -- :no\n, ?", "select,"},
        {"VALUES (?, ?,:1abc, ? )", "VALUES (?, ?,?, ? )", "p0,p1,1abc,p3,"},
        {"SELECT :@v", "SELECT ?", "@v,"},
    };
    for (auto& [text, sql, names] : cases) {
        TSqliteCommand command;
        command.SetSQL(text);
        EXPECT_EQ(command.GetSQL(), sql);
        std::string found;
        for (const auto& param : command.Params()) found += param->GetName() + ",";
        EXPECT_EQ(found, names) << text;
        for (const TRKParamInfo& info : command.ParamsInfo())
            EXPECT_EQ(command.GetSQL().at(info.StartPosition - 1), '?');
    }
}

TEST_F(Connection, ClassifiesStatements) {
    const std::pair<const char*, TParsedSQLType> cases[] = {{"SELECT a FROM t", qtSelect},
                                                            {"/* c */ with x as (select 1) select 2 from x", qtSelect},
                                                            {"SELECT f(1)", qtSelectProc},
                                                            {"SELECT a INTO b FROM t", qtSelectInto},
                                                            {"select a from t into b", qtSelectInto},
                                                            {"insert into t values (1)", qtInsert},
                                                            {"INSERT INTO t VALUES (:a)", qtInsert},
                                                            {"Update t set a = :a", qtUpdate},
                                                            {"DELETE FROM t", qtDelete},
                                                            {"CREATE TABLE x (a)", qtUnknown}};
    for (auto& [text, type] : cases) {
        TSqliteCommand command;
        command.SetSQL(text);
        command.IsBatchStatement();
        EXPECT_EQ(command.ParsedSQLType, type) << text;
    }
}

TEST_F(Connection, ABatchIsDoneAsAWholeOrNotAtAll) {
    TSqliteCommand command;
    command.SetConnection(&Session);
    command.SetSQL("INSERT INTO t VALUES (:id)");
    TParamDesc& id = command.Params()[0];
    id.SetArraySize(4);
    for (int i = 0; i < 4; ++i) id.SetItemValue(i, i < 3 ? 10 + i : 10);  // the last one fails
    command.ExecuteBatch(2, 1);
    EXPECT_EQ(command.RowsProcessed, 2);
    EXPECT_EQ(Count(), 2);
    EXPECT_THROW(command.ExecuteBatch(4, 1), EError);

    Session.ExecuteInternalSQL("DELETE FROM t");
    TQVTransaction& transaction = Session.GetInternalTransaction();
    transaction.StartTransaction();
    Session.ExecuteInternalSQL("INSERT INTO t VALUES (1)");
    command.AutoCommit = true;
    int failed = 0;
    command.AfterExecute = [&](bool succeeded) { failed += !succeeded; };
    EXPECT_THROW(command.ExecuteBatch(4), EQVError);
    EXPECT_EQ(failed, 1);
    transaction.Commit();
    EXPECT_EQ(Count(), 1);
}

TEST_F(Connection, ALoaderSendsRowByRow) {
    Session.ExecuteInternalSQL("create table loaded (a integer, b text)");
    TQVSimpleLoader loader;
    loader.SetConnection(&Session);
    loader.TableName = " ";
    EXPECT_THROW(loader.Prepare(), EError);
    loader.TableName = "loaded";
    loader.AddColumn("a", fdtInt32);
    loader.AddColumn("b", fdtString, 10);
    loader.Prepare();
    EXPECT_THROW(loader.PutColumnData(2, 1, 1), EError);
    EXPECT_THROW(loader.PutColumnData(0, 2, 1), EError);
    loader.PutColumnData(1, 1, "wrong");
    loader.PutColumnData(1, 1, "x");
    loader.PutColumnData(0, 1, 1);
    loader.PutColumnData(0, 2, 2);
    EXPECT_EQ(loader.LoadedRows(), 1);
    loader.ClearValuesAfterRow = false;
    loader.PutColumnData(0, 3, 3);
    loader.PutColumnData(1, 3, "y");
    loader.PutColumnData(0, 4, 4);
    loader.FlushPending();
    loader.FlushPending();
    loader.Finish();
    auto rows = Session.OpenInternalRecordSet("select b from loaded order by a");
    std::string all;
    for (rows->GetNextRecord(); !rows->GetEof(); rows->GetNextRecord())
        all += rows->GetFieldAsVariant(rows->FieldDescs()[0], rows->CurrentRecord()).AsText() + ",";
    EXPECT_EQ(all, "x,,y,y,");
}

TEST(SQLInfo, Names) {
    struct TUpperInfo : TSQLInfo {
        TIdentCase IdentCase() const override { return icUpper; }
    } upper;
    TSQLInfo mixed;
    EXPECT_FALSE(mixed.QuotesNeeded("abc"));
    EXPECT_TRUE(upper.QuotesNeeded("abc"));
    EXPECT_TRUE(mixed.QuotesNeeded("a b"));

    // A name is quoted only when nothing in it ends the quotes early.
    EXPECT_EQ(TSQLInfo::Quote("\"a\" x, \"b\""), "\"\"\"a\"\" x, \"\"b\"\"\"");
    EXPECT_EQ(TSQLInfo::Quote("a\"b"), "\"a\"\"b\"");
    EXPECT_EQ(TSQLInfo::Quote("\"a\"\"b\""), "\"a\"\"b\"");
    EXPECT_EQ(TSQLInfo::UnQuote("\"a\"\"b\""), "a\"b");

    const char* cases[][5] = {
        // name; then by (quoteNames, unquoteNames): 00, 01, 10, 11
        {"scott.Emp", "SCOTT.EMP", "SCOTT.EMP", "\"scott\".\"Emp\"", "\"scott\".\"Emp\""},
        {"\"a b.c\".x", "\"a b.c\".X", "a b.c.X", "\"a b.c\".\"x\"", "\"a b.c\".\"x\""},
        {"\"ORDER\"", "\"ORDER\"", "ORDER", "\"ORDER\"", "ORDER"},
        {"", "", "", "", ""},
    };
    for (auto& c : cases)
        for (int i = 0; i < 4; ++i) EXPECT_EQ(upper.NormalizeName(c[0], i & 2, i & 1), c[i + 1]) << c[0] << i;

    TSQLObjectInfo info = mixed.SplitObjectName("a.b.\"c.x\".d");
    EXPECT_EQ(info.Name + "|" + info.Schema + "|" + info.Catalog, "d|\"c.x\"|b");

    const std::vector<std::string> names = upper.NamesToList(" id; \"a b\",,town;", true);
    EXPECT_EQ(names, (std::vector<std::string>{"ID", "a b", "TOWN"}));
    EXPECT_EQ(upper.NamesFromList(names, false, ";"), "ID;a b;TOWN");
}

TEST(Params, AnArrayBringsItsLength) {
    TParamDesc param;
    const auto values = std::make_shared<std::vector<TVariant>>(std::vector<TVariant>{1, TNull(), "three"});
    param.SetValue(values);
    EXPECT_EQ(param.GetArraySize(), 3);
    EXPECT_TRUE(param.GetItemNull(1));
    EXPECT_EQ(**param.GetValue().Get<TVariantArray>(), *values);
    param.SetValueArray({});
    EXPECT_EQ(param.GetArraySize(), 0);
    EXPECT_TRUE(param.GetNull());
}

TEST(Params, ResetToASingleValue) {
    TParamDesc param;
    param.SetDataType(fdtInt32);
    param.SetArraySize(3);
    param.SetItemValue(2, 7);
    param.Reset();
    EXPECT_EQ(param.GetArraySize(), 1);
    param.SetValue(5);
    param.Reset();
    EXPECT_EQ(param.GetValue().AsInt32(), 5);
    param.SetDataType(fdtMemo);
    param.SetValue("long");
    param.Reset();
    EXPECT_TRUE(param.GetNull());
}

TEST(Params, PassThroughAnEncryptor) {
    TParamDesc param;
    std::vector<uint16_t> kinds;
    param.SetEncryptor([&](TByteView bytes, uint16_t kind) {
        kinds.push_back(kind);
        TBytes result(bytes.begin(), bytes.end());
        for (uint8_t& byte : result) byte ^= 1;
        return result;
    });
    param.SetDataType(fdtString);
    param.SetValue("abc");
    EXPECT_EQ(AsText(param.GetValue().AsBytes()), "`cb");
    param.SetValue(TNull());
    EXPECT_TRUE(param.GetNull());
    param.SetDataType(fdtMemo);
    auto memo = MakeRef<TBlob>(false);
    memo->SetAsBytes(AsBytes("abc"));
    param.SetItemObject(0, memo);
    EXPECT_EQ(AsText(dynamic_cast<TBlob&>(*param.GetItemObject(0)).GetAsBytes()), "`cb");
    EXPECT_EQ(AsText(memo->GetAsBytes()), "abc");
    EXPECT_EQ(kinds, (std::vector<uint16_t>{fdtString, fdtMemo}));
    param.SetDataType(fdtFloat);
    EXPECT_THROW(param.SetValue(1.5), EError);
}
