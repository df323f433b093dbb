// What handlers and other threads do to sessions at the wrong moment.
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "../server/StandIn.h"
#include "FakeClient.h"
#include "oracle/Alerter.h"
#include "oracle/Connection.h"
#include "oracle/Transaction.h"
#include "oranet/DirectApi.h"

namespace lumaris {
namespace {

struct Handlers : Client {
    Handlers() {
        Library.Version = "19.3.0.0.0";
        Library.Connect(Connection);
    }

    // The session is lost, and so is every new one until `Return`.
    void Lose() {
        Library.Errors["select lost"] = {3113, "ORA-03113: end-of-file on communication channel"};
        Library.Errors["logon"] = {12541, "ORA-12541: TNS:no listener"};
    }
    void Return() { Library.Errors.clear(); }
};

// Who takes part in a transaction leaves its end to the other, but only that one.
TEST_F(Handlers, ACommitCountsAfterTheSessionWasShared) {
    TOCIConnection other;
    Library.Connect(other);
    TOCITransaction outer;  // works on the same connection
    outer.AddConnection(&other);
    TQVTransaction& source = Connection.GetInternalTransaction();
    auto commits = [&](TQVTransaction& transaction) {
        Library.Log.clear();
        transaction.Commit();
        return Library.Log == TCalls{"commit 0"};
    };
    for (TQVTransaction* transaction : {&other.GetInternalTransaction(), static_cast<TQVTransaction*>(&outer)}) {
        auto share = [&] {
            source.StartTransaction();
            other.AssignConnect(&Connection);
            outer.AssignConnect(source);
            EXPECT_FALSE(transaction->NativeTransaction());
        };
        share();
        EXPECT_FALSE(commits(*transaction));
        share();
        source.Rollback();
        EXPECT_TRUE(commits(*transaction));
        share();
        other.Disconnect();
        EXPECT_THROW(transaction->Commit(), EError);
        share();
        other.Disconnect();
        Library.Connect(other);  // a session of its own
        EXPECT_TRUE(commits(*transaction));
        source.Rollback();
    }
}

// Whoever asks a connection that is lost gets an error; who connects it, has it.
TEST_F(Handlers, TheLostConnectionMayBeAskedAndConnected) {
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
    Connection.OnError = [](TErrorEvent& event) { event.Reconnect = event.ReconnectAttempt < 1; };
    for (const TCase& c : cases) {
        SCOPED_TRACE(&c - cases);
        Return();
        Connection.Connect();
        Lose();
        bool hasRaised = false;
        Connection.OnReconnectError = [&] {
            try {
                c.Action();
            } catch (const EError&) { hasRaised = true; }
        };
        EXPECT_THROW(Connection.ExecuteInternalSQL("select lost"), EOraError);
        EXPECT_EQ(hasRaised, c.Raises);
        EXPECT_EQ(Connection.GetConnected(), c.IsConnected);
        if (c.IsConnected) Connection.Ping();
    }
}

TEST_F(Handlers, AConnectThatAHookSavedHasSucceeded) {
    for (bool byItself : {false, true}) {
        for (bool reexecutes : {false, true}) {
            Connection.Disconnect();
            Lose();
            Connection.OnError = [&](TErrorEvent& event) {
                Connection.OnError = nullptr;  // it isn't needed again
                Return();
                if (byItself) Connection.Connect();
                event.Reconnect = !byItself;
                event.Reexecute = reexecutes;
            };
            Connection.Connect();
            EXPECT_TRUE(Connection.GetConnected());
            Connection.Ping();
            EXPECT_EQ(Library.Attached, 1);
        }
    }
}

// What the session refuses is refused again, and forgotten by the next one.
TEST_F(Handlers, RefusedSettingsAreForgotten) {
    using enum TOCIConnection::TProp;
    Library.Errors["ALTER SESSION SET CURRENT_SCHEMA = nobody"] = {1435, "ORA-01435: user does not exist"};
    Library.Errors["ALTER SESSION SET NLS_DATE_FORMAT='X'"] = {1821, "ORA-01821: date format not recognized"};
    Library.Queries["SELECT PARAMETER, VALUE FROM nls_session_parameters"] = {{{"PARAMETER", 1, 30}, {"VALUE", 1, 64}},
                                                                              {}};
    for (auto [code, wrong] : {std::pair(PropSchema, "nobody"), std::pair(PropDateFormat, "X")}) {
        for (int i = 0; i < 2; ++i) EXPECT_THROW(Connection.SetProp(code, wrong), EOraError);
        EXPECT_EQ(Connection.GetProp(code).AsText(), "");
        Connection.Disconnect();
        Connection.Connect();
    }
}

class TFakeBreaks : public TFakeServer {
public:
    static inline std::atomic<bool> IsBroken;

    TFakeBreaks() {
        IsBroken = false;
        table_.OCIBreak = [](void* svc, void*) -> int32_t {
            EXPECT_EQ(H(svc).Type, uint32_t(oci::HandleSvcCtx));
            IsBroken = true;
            return oci::Success;
        };
    }
};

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
    hasEnded = true;
    breaker.join();
}

// Who disconnects waits for the calls of other threads; those can still be broken.
TEST(SharedSession, MayBeBrokenWhileSomebodyDisconnects) {
    TFakeBreaks server;
    std::atomic<bool> isRunning = false;
    server.OnExecute = [&](const std::string&, auto&) {
        isRunning = true;
        for (int i = 0; i < 3000 && !server.IsBroken; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return 1;
    };
    TOCIConnection connection;
    connection.Direct = true;
    connection.Connect();
    std::thread caller([&] { connection.Ping(); });
    while (!isRunning) std::this_thread::yield();
    std::thread leaver([&] { connection.Disconnect(); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    connection.BreakExec();
    EXPECT_TRUE(server.IsBroken);
    caller.join();
    leaver.join();
    EXPECT_FALSE(connection.GetConnected());
}

TEST_F(Handlers, MayReconnectInsideOfACall) {
    for (bool reexecutes : {false, true}) {
        Library.Statuses["ping"] = oci::Error;
        Connection.OnError = [&](TErrorEvent& event) {
            event.Reconnect = true;
            event.Reexecute = reexecutes;
            Library.Statuses.clear();
        };
        if (reexecutes) EXPECT_THROW(Connection.Ping(), EFailOver);
        else EXPECT_THROW(Connection.Ping(), EOraError);
        Connection.Ping();
    }
}

// Nobody else calls through a session until the error of a call has been read.
class TFakeErrors : public TFakeServer {
public:
    std::function<void()> OnErrorGet;

    TFakeErrors() {
        errors = this;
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
    auto codeOf = [&](const std::string& sql) {
        try {
            connection.ExecuteInternalSQL(sql);
        } catch (const EOraError& error) { return error.ErrorCode(); }
        return 0;
    };
    std::future<int> other;
    server.OnErrorGet = [&] {
        other = std::async(std::launch::async, codeOf, "begin other; end;");
        EXPECT_EQ(other.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    };
    // While a handler runs, the others go on.
    connection.OnError = [&, self = std::this_thread::get_id()](TErrorEvent&) {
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
        Alerter.Stop();
        Connection.Disconnect();
        SetDirectTable(nullptr);
    }
    // Sends until somebody hears it: who listens again may not do so yet.
    bool Arrives(const std::string& message) {
        TOCIAlerter sender;
        sender.SetConnection(&Connection);
        for (int i = 0; i < 400 && Heard.load() != message; ++i) {
            sender.SendEvent("NEWS", message);
            std::this_thread::sleep_for(std::chrono::milliseconds(25));
        }
        return Heard.load() == message;
    }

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
    EXPECT_THROW(TOCIAlerter().Start(), EError);
    Connection.Connect();
    Alerter.OnEvent = [&](const std::string&, const std::string& message) {
        Heard.store(message);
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
        EXPECT_FALSE(Alerter.IsActive());
        if (errors == 2) Connection.Server = Server.Address();
        Alerter.Start();
        ++errors;
    };
    Alerter.Start();
    lost.Stop();
    for (int i = 0; i < 400 && errors < 3; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(25));
    ASSERT_EQ(errors, 3);
    Connection.Connect();
    EXPECT_TRUE(Arrives("back"));
}

TEST_F(AlerterEvents, StopDoesntWaitForASilentServer) {
    Alerter.Start();
    Server.Pause();
    const auto start = std::chrono::steady_clock::now();
    Alerter.Stop();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(12));
    EXPECT_FALSE(Alerter.IsActive());
}

}  // namespace
}  // namespace lumaris
