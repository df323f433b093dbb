// Commands and alerters against scripted servers and clients.
#include <atomic>
#include <thread>

#include "FakeClient.h"
#include "oracle/Alerter.h"
#include "oracle/ObjectValue.h"
#include "oracle/Oci7Table.h"
#include "transport/VioHandler.h"

namespace lumaris {
namespace {

// Turns the outcome of a statement into a number that a test can compare: 0 when it ran through,
// else the code of the EOraError. Exceptions of other types pass on to the caller and fail the
// test.
int CodeOf(TQVConnection& connection, const std::string& sql) {
    try {
        connection.ExecuteInternalSQL(sql);
    } catch (const EOraError& error) { return error.ErrorCode(); }
    return 0;
}

// A client answers "no data" for statements that touch no row, and for blocks that fail with it.
TEST_F(Client, BlocksFailWhenTheyFindNoData) {
    Library.Connect(Connection);
    // The three statements get the same error, so that only their kind can decide the outcome: the
    // block and the call report 1403, the delete counts as done and gives 0.
    for (const char* sql : {"begin p; end;", "delete from t", "call p()"})
        Library.Errors[sql] = {1403, "ORA-01403: no data found"};
    EXPECT_EQ(CodeOf(Connection, "begin p; end;"), 1403);
    EXPECT_EQ(CodeOf(Connection, "call p()"), 1403);
    EXPECT_EQ(CodeOf(Connection, "delete from t"), 0);
}

TEST_F(Client, EnvironmentsAreSharedUnlessTheyAreUnique) {
    // The fourth argument asks for an environment of one's own. Without it the same arguments lead
    // to the same object, with it two calls in a row give two different ones.
    auto shared = Library.Home->GetEnvironment(false), unique = Library.Home->GetEnvironment(false, 0, false, true);
    EXPECT_EQ(Library.Home->GetEnvironment(false), shared);
    EXPECT_NE(unique, shared);
    EXPECT_NE(Library.Home->GetEnvironment(false, 0, false, true), unique);
    // The weak pointer watches without owning. After the reset below it expires only if the home
    // has kept no strong reference of its own.
    std::weak_ptr<TOCIEnvironment> rest = unique;
    unique.reset();
    EXPECT_TRUE(rest.expired());  // the home keeps only what it can share
}

TEST(Logon, NobodyStaysAttached) {
    TFakeServer server;
    TOCIConnection connection;
    connection.Direct = true;
    connection.Username = "scott";
    // Counted after the connection was built and before its first logon, so that the last check
    // covers the successful change as well as the two failures.
    const int handles = server.LiveHandles;
    // There is no session yet. The change logs on with the new password in the same step, which is
    // why the log has no "logon" of its own, and it logs off again at once.
    connection.ChangePassword("lion");
    EXPECT_EQ(server.Calls, (TCalls{"new password", "logoff"}));
    EXPECT_EQ(server.Attached, 0);
    // One assignment makes both ways in fail, the change of the password and the plain logon.
    // After either failure the server must be detached and the handles freed, as an exception
    // skips the usual logoff.
    server.Errors["new password"] = server.Errors["logon"] = {1017, "ORA-01017: invalid username/password"};
    EXPECT_THROW(connection.ChangePassword("lion"), EOraError);
    EXPECT_EQ(server.Attached, 0);
    EXPECT_THROW(connection.Connect(), EOraError);
    EXPECT_EQ(server.Attached, 0);
    EXPECT_EQ(server.LiveHandles, handles);
}

TEST_F(Client, TellsTheBannersOfItsHandles) {
    Library.Connect(Connection);
    // The expected texts differ in wording and in number, so neither banner can pass for the
    // other.
    EXPECT_EQ(Connection.GetAuditBanner(), "audit of 9");
    EXPECT_EQ(Connection.GetUnauthorizedAccessBanner(), "unauthorized of 8");

    // The home borrows the function table of the fake library and differs only in its version,
    // 10204. The refusal thus comes from comparing versions and not from a function that isn't
    // there.
    TOracleHomes::Instance().AddHome(std::make_shared<TOracleHome>("older", Library.Home->API(), 10204));
    TOCIConnection older;
    older.HomeName = "older";
    older.Connect();
    try {
        older.GetAuditBanner();
        // Reached only when no exception came. The failure is recorded here because a try block
        // that simply ends would let the test pass.
        ADD_FAILURE();
    } catch (const EError& error) {
        EXPECT_STREQ(error.what(), "OCI 11.1 or higher is required to receive the Audit action banner");
    }
}

// The wait in the server ends with the break, while the call that breaks is still under way.
class TFakeAlerts : public TFakeServer {
public:
    // Atomic, as the thread that waits and the thread that breaks both use them.
    std::atomic<bool> IsWaiting = false, IsBreaking = false, HasOvertaken = false;

    TFakeAlerts() {
        // The break below is a lambda without captures, so it finds the server by this static
        // pointer. The object built last is the one it works on.
        alerts = this;
        table_.OCIBreak = [](void*, void*) -> int32_t {
            alerts->IsBreaking = true;
            // Holds the break open for 50 ms. The wait ends as soon as IsBreaking is set, so an
            // alerter that doesn't wait for the end of the break has ample time to send its next
            // statement into it.
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            alerts->IsBreaking = false;
            return oci::Success;
        };
        OnExecute = [this](const std::string& sql, auto&) {
            // A statement that begins while the break is still running would be hit by it in place
            // of the wait. That is what the test looks for.
            if (IsBreaking) HasOvertaken = true;
            // Statements other than the wait succeed at once. The wait itself spins until a break
            // comes, so without one from Stop the test would hang.
            if (sql.find("WaitAny") == sql.npos) return 1;
            IsWaiting = true;
            while (!IsBreaking) std::this_thread::yield();
            IsWaiting = false;
            return 1;
        };
    }

private:
    static inline TFakeAlerts* alerts = nullptr;
};

TEST(Alerter, BreaksNothingButItsWait) {
    // Declared first and so destroyed last: the connection and the alerter can still call the
    // server while they are being destroyed.
    TFakeAlerts server;
    TOCIConnection connection;
    connection.Direct = true;
    connection.Connect();
    TOCIAlerter alerter;
    alerter.SetConnection(&connection);
    alerter.EventNames = {"NEWS"};
    // Starts again on the same connection right after a stop, so that a break which came too late
    // would meet the statements of the next round.
    for (int i = 0; i < 3; ++i) {
        alerter.Start();
        while (!server.IsWaiting) std::this_thread::yield();
        // Called only when the server is known to be inside the wait, so there is something to
        // break.
        alerter.Stop();
    }
    EXPECT_FALSE(server.HasOvertaken);
}

TEST(Alerter, NoEventStartsWhatIsBeingStopped) {
    TFakeServer server;
    // Each wait is over at once, with an event.
    server.OnExecute = [](const std::string&, auto& binds) {
        // Statements that have a Status among their binds are told "0", which counts as an event.
        // The others just succeed.
        if (binds.contains("Status")) binds["Status"] = "0";
        return 1;
    };
    TOCIConnection connection;
    connection.Direct = true;
    connection.Connect();
    TOCIAlerter alerter;
    alerter.SetConnection(&connection);
    alerter.EventNames = {"NEWS"};
    std::atomic<bool> isHeard = false, hasBegunAgain = false;
    // Holds the event until the stop shows in IsActive, then tries to start from within the
    // handler. If that start took effect, the next event would find the alerter active with nobody
    // stopping it. The deadline would pass, and hasBegunAgain tells of it.
    alerter.OnEvent = [&](auto&, auto&) {
        const TDeadline limit = TDeadline::After(10000);
        isHeard = true;
        while (alerter.IsActive() && !limit.Passed()) {}
        if (limit.Passed()) {
            hasBegunAgain = true;
            // Ends the alerter that has begun again, as otherwise its events would go on behind
            // the test.
            return alerter.Stop();
        }
        try {
            alerter.Start();
        } catch (const EError&) {
            // It is just being stopped.
        }
    };
    // The moment between the stop and the end of the thread is short, so many rounds are needed to
    // hit it. The first failure ends the loop.
    for (int i = 0; i < 300 && !hasBegunAgain; ++i) {
        isHeard = false;
        alerter.Start();
        while (!isHeard) std::this_thread::yield();
        // Comes while the handler is still spinning on IsActive, since isHeard is set before that
        // loop. This is what lets the handler go on.
        alerter.Stop();
    }
    EXPECT_FALSE(hasBegunAgain);
}

TEST(Logon, EndsWhenOtherThreadsCallsHaveEnded) {
    TFakeServer server;
    TOCIConnection connection;
    connection.Direct = true;
    connection.Connect();
    std::atomic<bool> isCalled = false;
    bool isOpen = false;
    // Looks at the server only after its sleep. A Disconnect that didn't wait for this call would
    // have detached by then, Attached would be 0 and isOpen false.
    server.OnExecute = [&](const std::string&, auto&) {
        isCalled = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        isOpen = server.Attached == 1;
        return 1;
    };
    std::thread other([&] {
        TOCICommand command;
        command.SetConnection(&connection);
        command.SetSQL("begin p; end;");
        // An exception that leaves the function of a thread ends the program, so the error of a
        // session that is gone has to be caught here.
        try {
            command.Execute();
        } catch (const EError&) {
            // The session has ended since.
        }
    });
    while (!isCalled) std::this_thread::yield();
    // Called while the other thread is inside its 50 ms sleep, as isCalled is set just before it.
    connection.Disconnect();
    // isOpen is a plain bool. It may be read only after the join, which makes the write of the
    // other thread visible here.
    other.join();
    EXPECT_TRUE(isOpen);
}

TEST_F(Client, InformationIsNoError) {
    Library.Connect(Connection);
    int heard = 0;
    // Takes the place of an exception for 24347: the statement counts as done and the handler
    // hears the code. 24344 is thrown to the caller instead.
    Connection.OnInfoMessage = [&](const EOraError& error) { heard = error.ErrorCode(); };
    Library.Errors["select sum(n) from t"] = {24347, "ORA-24347: Warning of a NULL column in an aggregate function"};
    Library.Errors["create procedure p"] = {24344, "ORA-24344: success with compilation error"};
    EXPECT_EQ(CodeOf(Connection, "select sum(n) from t"), 0);
    EXPECT_EQ(heard, 24347);
    EXPECT_EQ(CodeOf(Connection, "create procedure p"), 24344);
}

TEST_F(Client, WarningsMayCloseWhatTheyAreAbout) {
    TOCICommand command;
    command.SetConnection(&Connection);
    Library.Errors["select sum(n) from t"] = {24347, "ORA-24347: Warning of a NULL column in an aggregate function"};
    // Two things a handler may do in the middle of Execute: drop the statement, or end the whole
    // session. Execute has to notice either when the handler returns and throw, and not go on with
    // what is gone.
    const std::function<void()> steps[] = {[&] { command.Unprepare(); }, [&] { Connection.Disconnect(); }};
    for (auto& step : steps) {
        Library.Connect(Connection);
        Connection.OnInfoMessage = [&](const EOraError&) { step(); };
        command.SetSQL("select sum(n) from t");
        EXPECT_THROW(command.Execute(), EError);
        // For the second step the session has already ended, so this also asks that a second
        // Disconnect does no harm.
        Connection.Disconnect();
    }
}

TEST_F(Client, SomeStatementsRunWithoutTheirParameters) {
    Library.Connect(Connection);
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("unbound :a");
    command.Execute();
    // The SQL text has a parameter, yet nothing was bound, and the statement went out with its
    // ":a" as written.
    EXPECT_EQ(Library.BindCount, 0);
    EXPECT_EQ(Library.Calls.back(), "execute unbound :a");
}

TEST_F(Client, ExtendedFloatsAreNull) {
    Library.Connect(Connection);
    TOCICommand command;
    command.SetConnection(&Connection);
    command.SetSQL("delete from t where n = :n");
    command.Params()[0].SetDataType(fdtExtended);
    // The value is refused with an exception, but the parameter stays usable: Execute still binds
    // it, as a VarNum.
    EXPECT_THROW(command.Params()[0].SetValue(1.5), EConvertError);
    command.Execute();
    EXPECT_EQ(Library.BindTypes["n"], oci::TypeVarNum);
}

TEST_F(Client, OlderOnesLetTheServerWriteRowIds) {
    // The same functions under an older version number, 8170, which alone makes the command take
    // the other way to its row id.
    TOracleHomes::Instance().AddHome(std::make_shared<TOracleHome>("old", Library.Home->API(), 8170));
    Connection.HomeName = "old";
    Connection.Connect();
    // The delete has no bind called "id", so only the statement that translates the row id gets an
    // answer here. The fake's id reads "a row", which makes "the text of a row".
    Library.OnExecute = [](const std::string&, auto& binds) {
        if (binds.contains("id")) binds["text"] = "the text of " + *binds["id"];
        return 1;
    };
    TOCICommand command;
    command.SetConnection(&Connection);
    command.KeepRowId = true;
    command.SetSQL("delete from t");
    command.Execute();
    EXPECT_EQ(command.GetRowId(), "the text of a row");
}

TEST_F(Client, WorksInSomebodyElsesEnvironment) {
    void* handle = nullptr;
    Library.Home->API().OCIEnvCreate(&handle, 0, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
    // Counted with the foreign handle already there. An environment that freed it along with its
    // own would leave the count one too low after the block.
    const int handles = Library.LiveHandles;
    {
        auto environment = Library.Home->GetEnvironmentByHandle(handle);
        EXPECT_TRUE(environment->Unicode);
        // A second request for the same handle finds the object that is still in use.
        EXPECT_EQ(Library.Home->GetEnvironmentByHandle(handle), environment);
        EXPECT_TRUE(environment->AllocHandle(oci::HandleSession));
    }
    EXPECT_EQ(Library.LiveHandles, handles);
    // The handle belongs to whoever created it, here the test, so it is freed by hand after the
    // environment object has gone.
    Library.Home->API().OCIHandleFree(handle, oci::HandleEnv);
}

// One session, used by turns through its handles and through its logon area.
TEST_F(Client, SessionsGoThroughLogonAreas) {
    Library.Connect(Connection);
    EXPECT_THROW(Connection.GetLDA(), EError);  // no functions of release 7
    // This home has the functions of release 7 as well, which the logon area needs.
    TOracleHomes::Instance().AddHome(
        std::make_shared<TOracleHome>("both", Library.Home->API(), 19300, std::make_shared<TOci7Table>()));
    Connection.SetProp(TOCIConnection::PropHomeName, "both");
    Connection.Connect();
    TOCIConnection other;
    other.HomeName = "both";
    // Leaves only the moves between handles and logon area in the log, which are compared as a
    // whole at the end.
    Library.Log.clear();
    void* area = Connection.GetLDA();
    // Asking twice gives the same area and moves nothing: the log goes from its first "to area"
    // straight to a "from area 7".
    EXPECT_EQ(Connection.GetLDA(), area);
    other.SetLDA(area);
    EXPECT_TRUE(other.GetConnected());
    other.Disconnect();
    Connection.SetLDA(area);
    Connection.GetLDA();
    EXPECT_TRUE(Connection.GetConnected());
    Connection.Disconnect();
    EXPECT_EQ(Library.Log, (TCalls{"to area", "from area 7", "from area 7", "to area", "from area 7"}));
}

TEST_F(Client, TransactionsAreAskedFirst) {
    Library.Connect(Connection);
    Library.Statuses["rollback"] = oci::Error;
    TQVTransaction& transaction = Connection.GetInternalTransaction();
    std::string asked;
    Connection.OnError = [&](TErrorEvent&) { asked += "connection "; };
    // In the first round the transaction's handler lets the error stand, so the connection's
    // handler is asked too and the error is thrown. In the second it clears the flag: the
    // connection isn't asked and a silent EAbort comes out.
    for (bool fails : {true, false}) {
        transaction.OnError = [&](const EQVError&, bool& fail) {
            asked += "transaction ";
            fail = fails;
        };
        if (fails) {
            EXPECT_THROW(transaction.Rollback(), EOraError);
        } else {
            EXPECT_THROW(transaction.Rollback(), EAbort);
        }
    }
    EXPECT_EQ(asked, "transaction connection transaction ");
}

TEST_F(Client, PingsWhereItCan) {
    for (const char* version : {"11.2.0.1.0", "9.2.0.8.0"}) {
        Library.Version = version;
        Library.Connect(Connection);
        Connection.Ping();
        Connection.Disconnect();
    }
    EXPECT_EQ(Library.Log, TCalls());
    // The entry before the last is the ping of release 9.2, an empty block, as only the logoff
    // follows it. Release 11.2 has a function of its own for this.
    EXPECT_EQ(Library.Calls[Library.Calls.size() - 2], "execute Begin Null; End;");
}

// Members are destroyed in reverse order, so the server outlives the connection that still talks
// to it.
struct DirectSession : testing::Test {
    TFakeServer Server;
    TOCIConnection Connection;
    DirectSession() {
        Connection.Direct = true;
        Connection.Username = "scott";
    }
};

TEST_F(DirectSession, AsksServersForWhatTheyHave) {
    const std::string optimizer = "execute ALTER SESSION SET OPTIMIZER_MODE = ",
                      identifier = "execute BEGIN DBMS_SESSION.SET_IDENTIFIER(:a); END;",
                      schema = "execute begin  :Result := SYS_CONTEXT ('USERENV', 'CURRENT_SCHEMA');end;";
    // What each release is sent. FIRST_ROWS_10 becomes plain FIRST_ROWS before release 9, the
    // identifier is left out there, and 8.0 isn't even asked for its schema.
    const std::pair<const char*, TCalls> cases[] = {
        {"9.2.0.1.0", {optimizer + "FIRST_ROWS_10", identifier, schema}},
        {"8.1.7.0.0", {optimizer + "FIRST_ROWS", schema}},
        {"8.0.6.0.0", {optimizer + "FIRST_ROWS"}},
    };
    for (auto& [version, calls] : cases) {
        SCOPED_TRACE(version);
        Server.Version = version;
        // Both settings go back to their defaults, or the next logon would start with the values
        // of the round before.
        Connection.OptimizerMode = omDefault;
        Connection.ClientIdentifier.clear();
        Connection.Connect();
        // Drops what the logon has sent, so that the comparison sees only the three requests
        // below.
        Server.Calls.clear();
        Connection.SetProp(TOCIConnection::PropOptimizerMode, omFirstRows10);
        Connection.SetProp(TOCIConnection::PropClientIdentifier, "me");
        const std::string current = Connection.GetCachedSchema();
        EXPECT_EQ(Server.Calls, calls);
        // Only the 8.0 case has a single call. There the schema and the user come from the user
        // name, "scott" put in capitals, without asking the server.
        if (calls.size() == 1) {
            EXPECT_EQ(current, "SCOTT");
            EXPECT_EQ(Connection.GetCachedSessionUser(), "SCOTT");
        }
        Connection.Disconnect();
    }
}

TEST_F(DirectSession, AnOldPackageDescribesProcedures) {
    Server.Version = "8.0.5.0.0";
    Connection.Connect();
    // function f(a in number(9), b in out varchar2(20), t in table of date) return date, and f(c)
    Server.Tables = {{"overload", {"1", "1", "1", "1", "1", "2"}},     {"position", {"0", "1", "2", "3", "1", "1"}},
                     {"level", {"0", "0", "0", "0", "1", "0"}},        {"argument", {{}, "A", "B", "T", {}, "C"}},
                     {"datatype", {"12", "2", "1", "251", "12", "2"}}, {"default", {"0", "0", "1", "0", "0", "0"}},
                     {"in_out", {"1", "0", "2", "0", "0", "0"}},       {"length", {"7", "22", "20", "0", "7", "22"}},
                     {"precision", {"0", "9", "0", "0", "0", "9"}},    {"scale", {"0", "0", "0", "0", "0", "0"}}};
    TOCICommand command;
    command.SetConnection(&Connection);
    command.CreateProcCall("f");
    EXPECT_EQ(command.GetSQL(), "begin\r  :RESULT := f(:A, :B, :T);\rend;");
    // The third entry of the lists above: position 2, name B, in_out "2", length "20" and default
    // "1". They come back as an input and output of size 20 with a default. Parameter 0 is the
    // result, so B is parameter 2.
    auto& b = static_cast<TOraParamDesc&>(command.Params()[2]);
    EXPECT_EQ(b.GetParamType(), pdInputOutput);
    EXPECT_EQ(b.GetSize(), 20);
    EXPECT_TRUE(b.HasDefault);
    // T takes two rows of the description, its own with type 251 and one at level 1 with type 12.
    // The first makes it a table, the second gives the type of its items.
    auto& table = static_cast<TOraParamDesc&>(command.Params()[3]);
    EXPECT_TRUE(table.IsTable);
    EXPECT_EQ(table.GetDataType(), fdtDateTime);
    command.NamedNotation = true;
    // The number behind the colon picks the second overload. That one has no row at position 0, so
    // the call is built without a result.
    command.CreateProcCall("f:2");
    EXPECT_EQ(command.GetSQL(), "begin\r  f(C => :C);\rend;");
    EXPECT_EQ(Connection.GetTableFields("t"), TCalls());
}

// The package tells that arguments are objects, the dictionary of which type.
TEST_F(DirectSession, AnOldPackageLeavesTypesToTheDictionary) {
    // Static, as the lambda below has to do without captures. It outlives the test and is
    // therefore cleared before use.
    static TCalls asked;
    asked.clear();
    TObjectRoom room{};
    room.GetType = [](const TSvcCtxRef&, std::string_view name) {
        asked.emplace_back(name);
        auto type = MakeRef<TObjectType>();
        type->DataType = name.ends_with("XMLTYPE") ? uint16_t(fdtXML) : uint16_t(fdtArray);
        return type;
    };
    room.EndSession = [](const TOCISvcCtx&, bool) {};
    // Registers a pointer to a local object. It has to be taken back before the room goes out of
    // scope, and after the Disconnect, which may still use it.
    SetObjectRoom(&room);
    Server.Version = "8.0.5.0.0";
    Connection.Connect();
    // function f("the list" in "phones", r in ref addr) return xmltype
    Server.Tables = {{"overload", {"0", "0", "0"}},      {"position", {"0", "1", "2"}},
                     {"level", {"0", "0", "0"}},         {"argument", {{}, "the list", "R"}},
                     {"datatype", {"58", "121", "110"}}, {"default", {"0", "0", "0"}},
                     {"in_out", {"1", "0", "0"}},        {"length", {"0", "0", "0"}},
                     {"precision", {"0", "0", "0"}},     {"scale", {"0", "0", "0"}}};
    const std::string start = "select ARGUMENT_NAME, TYPE_OWNER, TYPE_NAME from ",
                      end = "nvl(OVERLOAD, '1') = '1' and DATA_LEVEL = 0 order by POSITION";
    const std::vector<TFakeColumn> columns = {{"ARGUMENT_NAME", 1, 30}, {"TYPE_OWNER", 1, 30}, {"TYPE_NAME", 1, 30}};
    const TFakeResult types{columns, {{{}, "SYS", "XMLTYPE"}, {"the list", {}, "phones"}, {"R", "SCOTT", "ADDR"}}};
    // What two parts mean tells the dictionary.
    Server.Queries[start + "USER_ARGUMENTS where PACKAGE_NAME = :PACKAGE_NAME and OBJECT_NAME = :OBJECT_NAME and " +
                   end] = {columns, {}};
    Server.Queries[start +
                   "ALL_ARGUMENTS where OWNER = :OWNER and OBJECT_NAME = :OBJECT_NAME and PACKAGE_NAME is null "
                   "and " +
                   end] = types;
    TOCICommand command;
    command.SetConnection(&Connection);
    command.CreateProcCall("scott.\"f\"");
    // Shows the binds of the last query: the unquoted owner is in capitals, the quoted name has
    // kept its small letter.
    EXPECT_EQ(Server.QueryBinds, (std::map<std::string, TFakeValue>{{"OWNER", "SCOTT"}, {"OBJECT_NAME", "f"}}));
    EXPECT_EQ(asked, (TCalls{"SYS.XMLTYPE", "\"phones\"", "SCOTT.ADDR"}));
    // The room calls ADDR an array like the rest, yet a reference is expected: for that argument
    // the type told by the package wins.
    const uint16_t expected[] = {fdtXML, fdtArray, fdtReference};
    for (size_t i = 0; i < 3; ++i) {
        auto& param = static_cast<TOraParamDesc&>(command.Params()[i]);
        EXPECT_EQ(param.GetDataType(), expected[i]) << i;
        EXPECT_TRUE(param.ObjectType) << i;
    }
    Connection.Disconnect();
    SetObjectRoom(nullptr);
}

TEST_F(DirectSession, CharactersHaveALength) {
    std::map<std::string, std::string> sets = {{"WE8ISO8859P1", "31"}, {"AL32UTF8", "873"}};
    // Gives every set the same lengths, 3 and 1. Results of 1 and 4 thus come from the id that is
    // returned for the two known sets. For "unknown" there is no id, and the server's maximum of 3
    // is used.
    Server.OnExecute = [&](const std::string&, auto& binds) {
        auto known = sets.find(binds["CharsetName"].value_or(""));
        if (known != sets.end()) binds["CharsetId"] = known->second;
        binds["MaxCharLength"] = "3";
        binds["MinCharLength"] = "1";
        return 1;
    };
    // Without a session nobody can be asked, so the length is 0.
    EXPECT_EQ(Connection.GetCharLength(), 0);
    Connection.Connect();
    EXPECT_EQ(Connection.GetCharLength(), 4);  // UTF-8
    for (auto& [name, length] : std::map<std::string, int>{{"WE8ISO8859P1", 1}, {"AL32UTF8", 4}, {"unknown", 3}}) {
        Connection.SetProp(TOCIConnection::PropCharsetName, name);
        EXPECT_EQ(Connection.GetCharLength(), length) << name;
    }
    // A length set by hand goes before what was found out.
    Connection.SetProp(TOCIConnection::PropCharLength, 2);
    EXPECT_EQ(Connection.GetCharLength(), 2);
}

TEST_F(DirectSession, HandsOverItsHandler) {
    struct THandler : TQVIOHandler {
        std::unique_ptr<TIOConnection> Connect(const TIOTarget&, THxCancellationToken&) override { return nullptr; }
    };
    TOCIConnection source;
    source.Direct = true;
    source.IOHandler = std::make_shared<THandler>();
    // Takes over the handler by sharing it: the server later sees the very same object, compared
    // by its address.
    Connection.Assign(source);
    Connection.Owner = this;
    Connection.Connect();
    EXPECT_EQ(Server.IOHandler, source.IOHandler.get());
    // Commands that the connection makes for itself carry its owner on.
    EXPECT_EQ(Connection.AcquireInternalCommand()->Owner, this);
}

}  // namespace
}  // namespace lumaris
