// What handlers and other threads do to sessions at the wrong moment.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "../server/StandIn.h"
#include "FakeClient.h"
#include "oracle/Alerter.h"
#include "oracle/Connection.h"
#include "oracle/RecordSet.h"
#include "oracle/Transaction.h"
#include "oranet/DirectApi.h"
#include "python/Transports.h"

namespace lumaris {
namespace {

// The tests here call connections, transactions and an alerter from inside their own event
// handlers and from competing threads, then check which session is left and which error comes out.
// The early tests script a fake client library by the text of a call, so a handler can lose the
// session or give it back. The SharedSession tests replace single entries of a fake call table,
// and the later ones talk to server processes that can be paused or stopped. Test threads share
// plain atomics, and each test joins them before its connection goes away.
struct Handlers : Client {
    Handlers() {
        Library.Version = "19.3.0.0.0";
        Library.Connect(Connection);
    }

    // The session is lost, and so is every new one until `Return`.
    void Lose() {
        // Scripted errors are keyed by the text of a statement, or by "logon". Failing the logon
        // too matters: with the first error alone, a reconnect would succeed at once and the
        // connection wouldn't stay lost.
        Library.Errors["select lost"] = {3113, "ORA-03113: end-of-file on communication channel"};
        Library.Errors["logon"] = {12541, "ORA-12541: TNS:no listener"};
    }
    // This drops every scripted error, also those that a test has set itself.
    void Return() { Library.Errors.clear(); }
};

// Who takes part in a transaction leaves its end to the other, but only that one.
TEST_F(Handlers, ACommitCountsAfterTheSessionWasShared) {
    TOCIConnection other;
    Library.Connect(other);
    TOCITransaction outer;  // works on the same connection
    outer.AddConnection(&other);
    TQVTransaction& source = Connection.GetInternalTransaction();
    // Clearing the log first leaves just the calls of this one Commit. The result is true only if
    // exactly one commit reached the library, and false if the transaction left it to the one that
    // started it.
    auto commits = [&](TQVTransaction& transaction) {
        Library.Log.clear();
        transaction.Commit();
        return Library.Log == TCalls{"commit 0"};
    };
    // Both ways to take part are tried: the internal transaction of a connection that shares the
    // session, and a separate transaction joined to the source. The cast gives the list a single
    // pointer type.
    for (TQVTransaction* transaction : {&other.GetInternalTransaction(), static_cast<TQVTransaction*>(&outer)}) {
        // The source starts first, then the connection and the separate transaction join it. From
        // there on neither owns the transaction, which NativeTransaction confirms for the one
        // under test.
        auto share = [&] {
            source.StartTransaction();
            other.AssignConnect(&Connection);
            outer.AssignConnect(source);
            EXPECT_FALSE(transaction->NativeTransaction());
        };
        share();
        EXPECT_FALSE(commits(*transaction));
        share();
        // Once the source has ended the transaction, the participant stands for itself again, so
        // its next Commit has to reach the library.
        source.Rollback();
        EXPECT_TRUE(commits(*transaction));
        share();
        // Here the participant loses its session while the source's transaction is still open. Its
        // Commit must raise an error rather than pass for one that was left to the source.
        other.Disconnect();
        EXPECT_THROW(transaction->Commit(), EError);
        share();
        other.Disconnect();
        Library.Connect(other);  // a session of its own
        EXPECT_TRUE(commits(*transaction));
        // The source's transaction is still open after the participant has moved to its own
        // session, so it is ended before the next participant's turn.
        source.Rollback();
    }
}

// Whoever asks a connection that is lost gets an error; who connects it, has it.
TEST_F(Handlers, TheLostConnectionMayBeAskedAndConnected) {
    // Action runs inside the handler of a failed reconnect. Raises tells whether it must throw
    // there, IsConnected what the connection must say after the failed statement has returned.
    struct TCase {
        std::function<void()> Action;
        bool Raises, IsConnected;
    };
    const TCase cases[] = {
        {[&] { Connection.Ping(); }, true, false},
        {[&] { Connection.GetServerVersion(); }, false, false},
        {[&] { Connection.GetInternalTransaction().Rollback(); }, false, false},
        {[&] { Connection.ExecuteInternalSQL("begin null; end;"); }, true, false},
        {[&] { Connection.LimitWaiting({}); }, false, false},
        {[&] { Connection.Disconnect(); }, false, false},
        {[&] { Return(), Connection.Disconnect(), Connection.Connect(); }, false, true},
    };
    // One reconnect is asked for: attempt 0 gives true, attempt 1 gives false. Without that bound
    // the handler would go on asking while the logon keeps failing.
    Connection.OnError = [](TErrorEvent& event) { event.Reconnect = event.ReconnectAttempt < 1; };
    for (const TCase& c : cases) {
        SCOPED_TRACE(&c - cases);
        // The case before has left its scripted errors behind, so they go before Connect and are
        // set again once the session is there.
        Return();
        Connection.Connect();
        Lose();
        bool hasRaised = false;
        // The handler refers to this round's case and flag, so it is set anew in each round. It
        // catches the error itself, because only the fact that the action threw is of interest.
        Connection.OnReconnectError = [&] {
            try {
                c.Action();
            } catch (const EError&) { hasRaised = true; }
        };
        // The statement fails in all cases, even in the last one, where the handler has connected
        // again: a new session doesn't make up for the lost call.
        EXPECT_THROW(Connection.ExecuteInternalSQL("select lost"), EOraError);
        EXPECT_EQ(hasRaised, c.Raises);
        EXPECT_EQ(Connection.GetConnected(), c.IsConnected);
        if (c.IsConnected) Connection.Ping();
    }
}

// Four combinations are run: the handler connects by itself or asks for it, each with and without
// Reexecute. Connect must return normally in all of them, although its first logon was refused.
TEST_F(Handlers, AConnectThatAHookSavedHasSucceeded) {
    for (bool byItself : {false, true}) {
        for (bool reexecutes : {false, true}) {
            Connection.Disconnect();
            Lose();
            Connection.OnError = [&](TErrorEvent& event) {
                // The handler removes the very function it is running from and goes on using its
                // captures. This works only as long as the caller keeps that function alive until
                // it returns.
                Connection.OnError = nullptr;  // it isn't needed again
                Return();
                if (byItself) Connection.Connect();
                // A handler that has connected already asks for no further reconnect.
                event.Reconnect = !byItself;
                event.Reexecute = reexecutes;
            };
            Connection.Connect();
            EXPECT_TRUE(Connection.GetConnected());
            Connection.Ping();
            // Exactly one attachment shows that the refused logon left none behind and that no
            // second session was opened beside the handler's.
            EXPECT_EQ(Library.Attached, 1);
        }
    }
}

// What the session refuses is refused again, and forgotten by the next one.
TEST_F(Handlers, RefusedSettingsAreForgotten) {
    using enum TOCIConnection::TProp;
    // The keys are the exact statements that SetProp has to send: the schema goes without quotes,
    // the date format with them. Other text wouldn't match, and the setting would be accepted.
    Library.Errors["ALTER SESSION SET CURRENT_SCHEMA = nobody"] = {1435, "ORA-01435: user does not exist"};
    Library.Errors["ALTER SESSION SET NLS_DATE_FORMAT='X'"] = {1821, "ORA-01821: date format not recognized"};
    // The session's parameters are answered with two columns and no rows, so a value that GetProp
    // returns can't have come from the server.
    Library.Queries["SELECT PARAMETER, VALUE FROM nls_session_parameters"] = {{{"PARAMETER", 1, 30}, {"VALUE", 1, 64}},
                                                                              {}};
    for (auto [code, wrong] : {std::pair(PropSchema, "nobody"), std::pair(PropDateFormat, "X")}) {
        // The second try must fail like the first. If the refused value were remembered as set,
        // the repeated SetProp could pass without asking the server.
        for (int i = 0; i < 2; ++i) EXPECT_THROW(Connection.SetProp(code, wrong), EOraError);
        EXPECT_EQ(Connection.GetProp(code).AsText(), "");
        Connection.Disconnect();
        // The errors are still scripted, so this Connect would fail if the refused value were kept
        // and sent to the new session.
        Connection.Connect();
    }
}

class TFakeBreaks : public TFakeServer {
public:
    // The table holds plain function pointers, so the replacement can't capture anything and the
    // flag has to be static. That is also why the constructor resets it: it would otherwise carry
    // over from one test to the next.
    static inline std::atomic<bool> IsBroken;

    TFakeBreaks() {
        IsBroken = false;
        table_.OCIBreak = [](void* svc, void*) -> int32_t {
            // A break has to arrive with a service context. A handle of another kind, or one that
            // has been put to another use, fails the test.
            EXPECT_EQ(H(svc).Type, uint32_t(oci::HandleSvcCtx));
            IsBroken = true;
            return oci::Success;
        };
    }
};

// Nothing is expected of a single break, as it may find a session or none. The test passes if
// 20000 rounds of connecting and disconnecting never hand OCIBreak a wrong handle, crash or hang.
TEST(SharedSession, MayBeBrokenWhileItComesAndGoes) {
    TFakeBreaks server;
    TOCIConnection connection;
    connection.Direct = true;
    std::atomic<bool> hasEnded = false;
    std::thread breaker([&] {
        while (!hasEnded) connection.BreakExec();
    });
    for (int i = 0; i < 20000; ++i) {
        connection.Connect();
        connection.Disconnect();
    }
    // The flag has to be set before the join, since the breaker leaves its loop for no other
    // reason.
    hasEnded = true;
    breaker.join();
}

TEST(SharedSession, MayBeCommittedWhileItComesAndGoes) {
    struct TCommits : TFakeServer {
        TCommits() {
            // The commit itself does nothing, which keeps the rounds short and leaves the race
            // between Commit and the changing session as the thing under test.
            table_.OCITransCommit = [](void*, void*, uint32_t) -> int32_t { return oci::Success; };
        }
    } server;
    TOCIConnection connection;
    connection.Direct = true;
    std::atomic<bool> hasEnded = false;
    std::thread committer([&] {
        while (!hasEnded) {
            try {
                connection.GetInternalTransaction().Commit();
            } catch (const EError&) {}  // there is no session
        }
    });
    for (int i = 0; i < 5000; ++i) {
        connection.Connect();
        connection.Disconnect();
    }
    hasEnded = true;
    committer.join();
}

// Who disconnects waits for the calls of other threads; those can still be broken.
TEST(SharedSession, MayBeBrokenWhileSomebodyDisconnects) {
    TFakeBreaks server;
    std::atomic<bool> isRunning = false;
    server.OnExecute = [&](const std::string&, auto&) {
        isRunning = true;
        // The call stays in the server until a break arrives, but for no more than 3000 waits of a
        // millisecond. If the break is held up, the test fails after some seconds instead of
        // hanging.
        for (int i = 0; i < 3000 && !server.IsBroken; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return 1;
    };
    TOCIConnection connection;
    connection.Direct = true;
    connection.Connect();
    std::thread caller([&] { connection.Ping(); });
    while (!isRunning) std::this_thread::yield();
    std::thread leaver([&] { connection.Disconnect(); });
    // The pause gives the leaver time to get into Disconnect and wait there for the running Ping.
    // The break that follows must not queue up behind it.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    connection.BreakExec();
    EXPECT_TRUE(server.IsBroken);
    caller.join();
    leaver.join();
    EXPECT_FALSE(connection.GetConnected());
}

// Who comes second to a disconnect finds it done, and may connect.
TEST(SharedSession, MayBeReconnectedWhileItEnds) {
    static std::atomic<bool> isEnding, hasEnded;
    // Static flags keep their values when the test is repeated in one process, so they are reset
    // before any thread starts.
    isEnding = hasEnded = false;
    struct TSlowServer : TFakeServer {
        TSlowServer() {
            table_.OCISessionEnd = [](void*, void*, void*, uint32_t) -> int32_t {
                isEnding = true;
                // The delay holds the first Disconnect in the middle of ending the session.
                // isEnding opens that window and hasEnded closes it.
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
                hasEnded = true;
                return oci::Success;
            };
        }
    } server;
    TOCIConnection connection;
    connection.Direct = true;
    connection.Connect();
    std::thread first([&] { connection.Disconnect(); });
    while (!isEnding) std::this_thread::yield();
    // This call begins while the first thread is still ending the session. Returning before
    // hasEnded is set would mean that it took a half ended session for a finished one.
    connection.Disconnect();
    EXPECT_TRUE(hasEnded);
    // The first thread may not have left its Disconnect yet. What remains of that call must not
    // touch the new session, which the Ping after the join confirms.
    connection.Connect();
    first.join();
    ASSERT_TRUE(connection.GetConnected());
    connection.Ping();
}

// These tests use the direct table with real transports, so a paused server leaves a caller truly
// waiting on a socket. The destructor removes the table again for the tests that follow.
struct SilentServer : testing::Test {
    SilentServer() {
        SetDirectTable(&DirectTable());
        SetTransportMakers();
    }
    ~SilentServer() override { SetDirectTable(nullptr); }

    struct TSession {
        explicit TSession(const std::string& server) {
            Connection.Direct = true;
            Connection.Username = "scott";
            Connection.Password = "tiger";
            Connection.Server = server;
        }
        // Whoever is held up by the server fails once the connection is closed.
        void ExpectEndOf(const std::function<void()>& action, const std::function<void()>& close) {
            // The launch policy is needed: a deferred action would never start by itself, and
            // wait_for would report that instead of a timeout. The action must still be stuck
            // after 500 ms, otherwise closing it would prove nothing. The final get waits for its
            // end.
            auto stuck = std::async(std::launch::async, [&] { EXPECT_THROW(action(), EError); });
            EXPECT_EQ(stuck.wait_for(std::chrono::milliseconds(500)), std::future_status::timeout);
            close();
            stuck.get();
            EXPECT_FALSE(Connection.GetConnected());
        }
        TOCIConnection Connection;
    };
};

TEST_F(SilentServer, HoldsUpNobodyWhoCloses) {
    using TAction = void (*)(TOCIConnection&);
    const TAction ping = [](auto& connection) { connection.Ping(); };
    // Thirty million bytes are meant to exceed what the buffers on the way take in, so the sender
    // gets stuck in writing rather than in waiting for an answer.
    const TAction write = [](auto& connection) { connection.ExecuteInternalSQL(std::string(30000000, ' ') + "x"); };
    const TAction disconnect = [](auto& connection) { connection.Disconnect(); };
    const TAction abandon = [](auto& connection) {
        connection.BreakExec();
        connection.AbandonServer();
        connection.Disconnect();
    };
    // With a deadline set, the rollback fails instead of waiting for the silent server, and
    // Disconnect can then close what is left.
    const TAction rollBack = [](auto& connection) {
        connection.LimitWaiting(TDeadline::After(100));
        EXPECT_THROW(connection.GetInternalTransaction().Rollback(), EError);
        connection.Disconnect();
    };
    struct TCase {
        bool IsTunnel;
        TAction Action, Close;
    };
    std::vector<std::future<void>> cases;
    for (const TCase& c : {TCase{false, ping, disconnect}, TCase{false, write, abandon}, TCase{false, ping, rollBack},
                           TCase{true, write, disconnect}, TCase{true, ping, abandon}}) {
        // The cases run side by side because each spends at least half a second waiting. The case
        // is copied into the closure, since the list it comes from is gone once the loop ends.
        cases.push_back(std::async(std::launch::async, [=] {
            TStandIn server, script({}, "tunnel.py");
            // The session is declared after its servers and therefore destroyed before them.
            TSession session(server.Address());
            session.Connection.HttpOptions.Enabled = c.IsTunnel;
            session.Connection.HttpOptions.Url = "http://127.0.0.1:" + std::to_string(script.Port());
            session.Connection.Connect();
            (c.IsTunnel ? script : server).Pause();
            // The pause comes after Connect, so it is the action that gets stuck and not the
            // logon. With a tunnel it is the script that falls silent, otherwise the server
            // itself.
            session.ExpectEndOf([&] { c.Action(session.Connection); }, [&] { c.Close(session.Connection); });
        }));
    }
    for (auto& each : cases) each.get();
}

TEST_F(SilentServer, EndsNoConnectThatIsntWanted) {
    TStandIn hung, other;
    hung.Pause();
    TSession session("127.0.0.1," + hung.Address());  // the second address isn't tried any more
    // The same connection is used for both rounds, so a connect that was given up must leave it
    // able to try again.
    auto connect = [&] { session.Connection.Connect(); };
    session.ExpectEndOf(connect, [&] { session.Connection.Disconnect(); });
    session.ExpectEndOf(connect, [&] {
        TSession(other.Address()).Connection.Connect();  // doesn't wait for the one that hangs
        session.Connection.AbandonServer();
    });
    // After two abandoned attempts the connection is pointed at a server that answers and has to
    // work normally.
    session.Connection.Server = other.Address();
    session.Connection.Connect();
    session.Connection.Ping();
}

// The stream is the parent's, too.
TEST_F(SilentServer, IsNotAbandonedByAForkedChild) {
    TStandIn server;
    TSession session(server.Address());
    session.Connection.Connect();
    const pid_t child = fork();
    if (child == 0) {
        session.Connection.AbandonServer();
        // _exit skips destructors and exit handlers. A normal exit would let the child clean up
        // the session and the server that belong to the parent.
        _exit(0);
    }
    // Waiting for the child makes sure that it has abandoned its copy before the parent uses the
    // stream again.
    waitpid(child, nullptr, 0);
    session.Connection.Ping();
}

TEST_F(Handlers, MayReconnectInsideOfACall) {
    for (bool reexecutes : {false, true}) {
        Library.Statuses["ping"] = oci::Error;
        Connection.OnError = [&](TErrorEvent& event) {
            event.Reconnect = true;
            event.Reexecute = reexecutes;
            // The handler removes the failure before it returns, so the reconnect and the next
            // Ping find a working library.
            Library.Statuses.clear();
        };
        // The failed Ping throws either way, so the caller learns that its session has changed.
        // With Reexecute it is EFailOver, without it the error of the server.
        if (reexecutes) EXPECT_THROW(Connection.Ping(), EFailOver);
        else EXPECT_THROW(Connection.Ping(), EOraError);
        Connection.Ping();
    }
}

// Nobody else calls through a session until the error of a call has been read.
class TFakeErrors : public TFakeServer {
public:
    // This runs once, just before an error is read. It is taken out before it is called, so the
    // error that the other thread reads later doesn't start it again.
    std::function<void()> OnErrorGet;

    TFakeErrors() {
        errors = this;
        // The original function is kept in a static, because the replacement is a plain function
        // pointer without captures.
        static auto getBefore = table_.OCIErrorGet;
        table_.OCIErrorGet = [](void* handle, uint32_t record, void* state, int32_t* code, void* buffer, uint32_t size,
                                uint32_t type) -> int32_t {
            if (auto action = std::exchange(errors->OnErrorGet, nullptr)) action();
            return getBefore(handle, record, state, code, buffer, size, type);
        };
    }

private:
    static inline TFakeErrors* errors = nullptr;
};

TEST(SharedSession, ErrorsStayWithTheirThread) {
    TFakeErrors server;
    TOCIConnection connection;
    connection.Direct = true;
    connection.Connect();
    server.Errors["begin mine; end;"] = {20001, "ORA-20001: mine"};
    server.Errors["begin other; end;"] = {20002, "ORA-20002: other"};
    // Returns the server's code, or 0 if the statement went through.
    auto codeOf = [&](const std::string& sql) {
        try {
            connection.ExecuteInternalSQL(sql);
        } catch (const EOraError& error) { return error.ErrorCode(); }
        return 0;
    };
    std::future<int> other;
    server.OnErrorGet = [&] {
        // The second statement starts while the first one's error is still unread. It must not get
        // through within 50 ms, or its own error could take the place of the first.
        other = std::async(std::launch::async, codeOf, "begin other; end;");
        EXPECT_EQ(other.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    };
    // While a handler runs, the others go on.
    connection.OnError = [&, self = std::this_thread::get_id()](TErrorEvent&) {
        // Only the first thread waits here. The handler also runs in the second thread, which
        // would wait for its own result forever. That the wait ends at all shows that the session
        // is free while a handler runs.
        if (std::this_thread::get_id() == self) { EXPECT_EQ(other.get(), 20002); }
    };
    EXPECT_EQ(codeOf("begin mine; end;"), 20001);
}

struct AlerterEvents : testing::Test {
    AlerterEvents() {
        SetDirectTable(&DirectTable());
        Connection.Direct = true;
        Connection.Username = Server.User();
        Connection.Password = Server.Password();
        Connection.Server = Server.Address();
        Alerter.SetConnection(&Connection);
        Alerter.EventNames = {"NEWS"};
    }
    ~AlerterEvents() override {
        // The alerter is stopped while its connection and the table are still there, as its
        // listening depends on both.
        Alerter.Stop();
        Connection.Disconnect();
        SetDirectTable(nullptr);
    }
    // Sends until somebody hears it: who listens again may not do so yet.
    bool Arrives(const std::string& message) {
        // The sender is an alerter of its own on the same connection, so the one under test is
        // left to listen. The tries are bounded: 400 waits of 25 ms make about ten seconds.
        TOCIAlerter sender;
        sender.SetConnection(&Connection);
        for (int i = 0; i < 400 && Heard.load() != message; ++i) {
            sender.SendEvent("NEWS", message);
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        }
        return Heard.load() == message;
    }

    // The alerter's handler writes the text while the test polls it, so both go through the lock,
    // and load returns a copy.
    struct TText {
        std::string load() {
            std::lock_guard guard(Lock);
            return Text;
        }
        void store(const std::string& text) {
            std::lock_guard guard(Lock);
            Text = text;
        }
        std::mutex Lock;
        std::string Text;
    } Heard;
    TStandIn Server;
    TOCIConnection Connection;
    TOCIAlerter Alerter;
};

TEST_F(AlerterEvents, MayStopAndStartIt) {
    // An alerter without a connection can't be started.
    EXPECT_THROW(TOCIAlerter().Start(), EError);
    Connection.Connect();
    Alerter.OnEvent = [&](const std::string&, const std::string& message) {
        Heard.store(message);
        // Stop is called from within the handler here, so it can't wait for that handler to
        // return: it would wait for itself. Start then has to work before the handler is left.
        if (message == "again") Alerter.Stop(), Alerter.Start();
        if (message == "stop") Alerter.Stop();
    };
    Alerter.Start();
    EXPECT_TRUE(Arrives("again"));
    EXPECT_TRUE(Arrives("still here"));
    EXPECT_TRUE(Arrives("stop"));
    EXPECT_FALSE(Alerter.IsActive());
    Alerter.Start();
    EXPECT_TRUE(Arrives("back"));
}

TEST_F(AlerterEvents, BeginsAgainElsewhereAfterErrors) {
    TStandIn lost;
    Connection.Server = lost.Address();
    Alerter.OnEvent = [&](const std::string&, const std::string& message) { Heard.store(message); };
    std::atomic<int> errors = 0;
    Alerter.OnError = [&](std::exception_ptr) {
        // By the time the error is reported, the alerter no longer counts as active, which is what
        // allows the handler to start it again.
        EXPECT_FALSE(Alerter.IsActive());
        // The first two errors restart it against the server that was stopped, so each leads to
        // the next one. At the third, errors is 2 and the address changes to a server that runs.
        if (errors == 2) Connection.Server = Server.Address();
        Alerter.Start();
        // Counting after Start means that whoever sees 3 knows that the last restart has been
        // made.
        ++errors;
    };
    Alerter.Start();
    lost.Stop();
    for (int i = 0; i < 400 && errors < 3; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(25));
    ASSERT_EQ(errors, 3);
    // The connection itself is needed only now, for sending, and takes the address that the
    // handler has set.
    Connection.Connect();
    EXPECT_TRUE(Arrives("back"));
}

TEST_F(AlerterEvents, SeveralThreadsMayStopIt) {
    for (int i = 0; i < 5; ++i) {
        Alerter.Start();
        // The future's destructor waits for its thread at the end of the round, so the second Stop
        // can't reach into the next Start.
        auto other = std::async(std::launch::async, [&] { Alerter.Stop(); });
        Alerter.Stop();
    }
    EXPECT_FALSE(Alerter.IsActive());
}

// The session that Stop finds half open doesn't even end without an error.
TEST(StartingAlerter, MayBeStopped) {
    static TOCIAlerter* starting;
    static std::future<void> stop;
    struct TFailingServer : TFakeServer {
        TFailingServer() {
            static auto beginBefore = table_.OCISessionBegin;
            table_.OCISessionBegin = [](void* svc, void* err, void* session, uint32_t kind, uint32_t mode) -> int32_t {
                // Stop is called from another thread while the alerter's logon is under way. The
                // 100 ms give it time to meet the session half open.
                stop = std::async(std::launch::async, [] { starting->Stop(); });
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
                return beginBefore(svc, err, session, kind, mode);
            };
            table_.OCISessionEnd = [](void*, void*, void*, uint32_t) -> int32_t { return oci::Error; };
        }
    } server;
    TOCIConnection connection;
    connection.Direct = true;
    TOCIAlerter alerter;
    starting = &alerter;
    alerter.SetConnection(&connection);
    alerter.EventNames = {"NEWS"};
    // Either outcome is right: Start may finish before Stop takes effect, or be cut off with an
    // error.
    try {
        alerter.Start();
    } catch (const EError&) {
        // Stop came first.
    }
    // The stopping thread uses the alerter, so it must be done before the alerter leaves its
    // scope.
    stop.get();
    EXPECT_FALSE(alerter.IsActive());
}

TEST_F(AlerterEvents, StopDoesntWaitForASilentServer) {
    Alerter.Start();
    Server.Pause();
    const auto start = std::chrono::steady_clock::now();
    Alerter.Stop();
    // The server never answers, so a Stop that waited for it would not return. The bound leaves
    // room for a limited wait.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(12));
    EXPECT_FALSE(Alerter.IsActive());
}

TEST_F(AlerterEvents, StopEndsAConnectToASilentServer) {
    TStandIn lost, hung;
    hung.Pause();
    Connection.Server = lost.Address();
    TEvent isAgain;
    Alerter.OnError = [&](std::exception_ptr) {
        // The restart goes to a paused server, so the alerter is caught in connecting when the
        // test calls Stop.
        Connection.Server = hung.Address();
        Alerter.Start();
        isAgain.Set();
    };
    Alerter.Start();
    lost.Stop();
    ASSERT_TRUE(isAgain.WaitFor(20000));
    Alerter.Stop();
    EXPECT_FALSE(Alerter.IsActive());
    Connection.Server = Server.Address();
}

// Threads that use a connection while another one connects it anew find a session or none.
TEST_F(AlerterEvents, EverybodyMayUseAConnectionThatReconnects) {
    Connection.Connect();
    std::atomic<bool> hasEnded = false;
    std::vector<std::future<void>> users;
    for (int i = 0; i < 3; ++i) {
        users.push_back(std::async(std::launch::async, [&, i] {
            for (int round = 0; !hasEnded; ++round) {
                try {
                    Connection.GetServerVersionNumber();
                    TOCIRecordSet rows;
                    rows.SetConnection(&Connection);
                    // The condition holds in all rounds, as i is at most 2 and the right side at
                    // least 10, so a row comes back each time. The changing number makes the text
                    // differ by round, for example "1 < 10" and then "1 < 11".
                    rows.SetSQL(Format("select to_clob('x') from dual where %d < %d", i, round + 10));
                    rows.Open();
                } catch (const EError&) {
                    // It was being connected.
                }
            }
        }));
    }
    for (int i = 0; i < 30; ++i) {
        Connection.Disconnect();
        Connection.Connect();
        // Only this thread connects and disconnects, so its own Ping must succeed in each round,
        // whatever the others are doing.
        Connection.Ping();
    }
    hasEnded = true;
    // The users swallow EError alone. Anything else they throw comes out of get and fails the
    // test.
    for (auto& user : users) user.get();
}

}  // namespace
}  // namespace lumaris
