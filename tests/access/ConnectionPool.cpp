// Connections kept between users. The whole file is also meant for ThreadSanitizer.
#include "access/ConnectionPool.h"

#include <gtest/gtest.h>

#include <atomic>

#include "SqliteDriver.h"

using namespace lumaris;
using namespace std::chrono_literals;

namespace {

// Drives a connection pool with fake connections that count how many are alive, how often they
// were checked and how often rolled back, so that a test sees what the pool did with them.
// Connected() makes an open one; a test hands it to GetConnection, which falls back on it if no
// idle one will do, or gives the function itself to the pool as its connector. Return passes
// ownership back and tells whether the connection was kept. Threads share the counters, hence the
// atomics. One test needs real SQL and uses SQLite connections instead.
std::atomic<int> Alive, Checks, Rollbacks;

struct TFakeTransaction : TQVTransaction {
    void StartTransaction() override {}
    void Commit() override {}
    void Rollback() override { ++Rollbacks; }
};

struct TFakeConnection : TQVConnection {
    TFakeConnection() : TQVConnection(std::make_unique<TFakeTransaction>()) {
        ++Alive;
        AutoCommit = true;
    }
    ~TFakeConnection() override {
        // Has to run here, while the object is still a TFakeConnection: from the base destructor,
        // virtual calls would no longer reach these overrides.
        Shutdown();
        --Alive;
    }
    void Connect(const std::string& text = {}) override {
        if (Connected) return;
        Connected = true;
        TQVConnection::Connect(text);
    }
    void Disconnect() override { Connected = false; }
    void Ping() override {}
    bool CheckIsValid() override {
        ++Checks;
        return IsValid;
    }
    std::string GetServerVersion() override { return ""; }
    std::string GetServerVersionFull() override { return ""; }
    std::string GetClientVersion() override { return ""; }
    std::unique_ptr<TQVCommand> CreateCommand() override { return nullptr; }
    std::unique_ptr<TQVRecordSet> CreateRecordSet() override { return nullptr; }
};

std::unique_ptr<TQVConnection> Connected() {
    auto connection = std::make_unique<TFakeConnection>();
    connection->Connect();
    return connection;
}

struct ConnectionPool : testing::Test {
    // The counters are globals and outlive a test, so each test starts by clearing them.
    ConnectionPool() { Alive = Checks = Rollbacks = 0; }
    // Runs after the test body, when its pools and connections are gone; a count above zero means
    // that one was never destroyed.
    ~ConnectionPool() override { EXPECT_EQ(Alive, 0); }

    static std::shared_ptr<TQVConnectionPool> MakePool(TQVConnectionParameters parameters,
                                                       TQVConnectionPool::TConnector connector = nullptr) {
        return std::make_shared<TQVConnectionPool>(parameters, connector);
    }
    // Leaves `count` idle connections.
    static void Fill(TQVConnectionPool& pool, int count) {
        // Takes them all before the first goes back. One at a time, the second call would get the
        // first connection again and the pool would end up with a single idle one.
        std::vector<std::unique_ptr<TQVConnection>> connections;
        while (count-- > 0) connections.push_back(pool.GetConnection(Connected()));
        for (auto& connection : connections) TQVConnectionPool::Return(std::move(connection));
    }
};

}  // namespace

TEST_F(ConnectionPool, HandsOutWhatCameBackFirst) {
    auto pool = MakePool({});
    auto a = pool->GetConnection(Connected()), b = pool->GetConnection(Connected());
    TQVConnection *first = a.get(), *second = b.get();
    EXPECT_FALSE(a->Reused);
    EXPECT_EQ(pool->GetTotalCount(), 2u);
    EXPECT_TRUE(TQVConnectionPool::Return(std::move(b)));
    EXPECT_TRUE(TQVConnectionPool::Return(std::move(a)));
    // b went back before a, so this call gets the former b. The new connection passed in isn't
    // needed and is destroyed.
    a = pool->GetConnection(Connected());
    b = pool->GetConnection(Connected());
    EXPECT_EQ(a.get(), second);
    EXPECT_EQ(b.get(), first);
    EXPECT_TRUE(a->Reused);
    TQVConnectionPool::Return(std::move(a));
    pool->Shutdown();
    // After Shutdown the pool keeps nothing: Return answers false and the connection is destroyed.
    EXPECT_FALSE(TQVConnectionPool::Return(std::move(b)));
}

TEST_F(ConnectionPool, KeepsOnlyConnectionsOfUse) {
    auto pool = MakePool({.MaxPoolSize = 1, .ConnectionLifeTime = 60000});
    // Takes a connection, lets spoil change it and tells whether the pool kept it.
    auto returned = [&](auto spoil) {
        auto connection = pool->GetConnection(Connected());
        spoil(*connection);
        return TQVConnectionPool::Return(std::move(connection));
    };
    EXPECT_FALSE(returned([](TQVConnection& c) { c.Disconnect(); }));
    EXPECT_FALSE(returned([](TQVConnection& c) { c.IsValid = false; }));
    // Makes it look 61 s older, past the lifetime of 60000 ms.
    EXPECT_FALSE(returned([](TQVConnection& c) { c.ConnectionTime -= 61s; }));
    // The connection is out when the pool is invalidated, so it is stale by the time it returns.
    EXPECT_FALSE(returned([&](TQVConnection&) { pool->Invalidate(); }));
    EXPECT_EQ(Checks, 0);
    EXPECT_TRUE(returned([&](TQVConnection&) { pool->MarkForValidation(); }));
    EXPECT_EQ(Checks, 1);
    EXPECT_EQ(Rollbacks, 4);  // of all that were connected, kept or not
    EXPECT_EQ(pool->GetTotalCount(), 1u);

    // Without a connector, MaxPoolSize doesn't hold back a second connection; it limits what is
    // kept idle. The first is the idle one left above, the second is new.
    auto one = pool->GetConnection(Connected()), two = pool->GetConnection(Connected());
    EXPECT_TRUE(TQVConnectionPool::Return(std::move(one)));
    EXPECT_FALSE(TQVConnectionPool::Return(std::move(two)));  // one idle connection is enough
}

TEST_F(ConnectionPool, ChecksIdleConnectionsWhenTheyAreDue) {
    auto pool = MakePool({});
    Fill(*pool, 1);
    pool->MarkForValidation();
    auto connection = pool->GetConnection(Connected());
    EXPECT_TRUE(connection->Reused);
    EXPECT_EQ(Checks, 1);
    TQVConnectionPool::Return(std::move(connection));
    EXPECT_EQ(Checks, 1);  // it counts as current now
    pool->Invalidate();
    connection = pool->GetConnection(Connected());
    EXPECT_FALSE(connection->Reused);
    TQVConnectionPool::Return(std::move(connection));

    auto careful = MakePool({.Validate = true});
    // Checks still stands at 1 from the first pool. Filling, taking and returning add one check
    // together, not one for each step.
    Fill(*careful, 1);
    TQVConnectionPool::Return(careful->GetConnection(Connected()));
    EXPECT_EQ(Checks, 2);
}

TEST_F(ConnectionPool, ReturnedConnectionsAreAsNew) {
    TQVConnectionPoolManager pools;
    // A file and not :memory:, because the table has to outlive its connection: it is read again
    // after Shutdown.
    const std::string file = testing::TempDir() + "lumaris_pool.db";
    std::remove(file.c_str());
    auto connect = [&] {
        auto own = std::make_unique<TSqliteConnection>();
        own->Server = file;
        auto connection = pools.GetConnection({}, std::move(own));
        connection->Connect();
        return connection;
    };
    auto connection = connect();
    connection->ExecuteInternalSQL("CREATE TABLE t (id INTEGER)");
    // From here on the connection is changed in ways that its next user must not see. The handlers
    // fail the test if they are still in place when "nonsense" raises an error below.
    connection->AutoCommit = false;
    connection->OnError = [](TErrorEvent&) { ADD_FAILURE(); };
    connection->ConvertLineBreaks = true;
    connection->GetInternalTransaction().ReadOnly = true;
    connection->GetInternalTransaction().OnError = [](const EQVError&, bool&) { ADD_FAILURE(); };
    // Stays uncommitted, as AutoCommit is off; returning the connection has to roll it back.
    connection->ExecuteInternalSQL("INSERT INTO t VALUES (1)");
    TQVConnectionPool::Return(std::move(connection));

    connection = connect();
    EXPECT_TRUE(connection->Reused);
    EXPECT_TRUE(connection->AutoCommit);
    EXPECT_FALSE(connection->ConvertLineBreaks);
    EXPECT_FALSE(connection->GetInternalTransaction().ReadOnly);
    EXPECT_FALSE(connection->GetInternalTransaction().OnError);
    EXPECT_THROW(connection->ExecuteInternalSQL("nonsense"), EQVError);
    connection->ExecuteInternalSQL("INSERT INTO t VALUES (2)");
    TQVConnectionPool::Return(std::move(connection));
    pools.Shutdown();

    connection = connect();
    auto rows = connection->OpenInternalRecordSet("SELECT * FROM t");
    ASSERT_TRUE(rows);
    rows->GetNextRecord();
    // Row 1 was rolled back and row 2 committed by the restored AutoCommit, which leaves one
    // record.
    EXPECT_EQ(rows->GetRecordCount(), 1);
    EXPECT_EQ(Load<int64_t>(rows->CurrentRecord()), 2);
    // The record set reads through the connection, so it goes first.
    rows = nullptr;
    TQVConnectionPool::Return(std::move(connection));
    std::remove(file.c_str());
}

TEST_F(ConnectionPool, AgeingClosesAnEighthOfTheSurplus) {
    auto pool = MakePool({.MinPoolSize = 5});
    Fill(*pool, 13);
    std::vector<size_t> idle;
    for (int i = 0; i < 10; ++i) {
        pool->Validate();
        idle.push_back(pool->GetIdleCount());
    }
    // 13 idle against a minimum of 5 is a surplus of 8, and an eighth of that is 1. The first pass
    // closes none, the next seven close one each, and then it stays at 6.
    EXPECT_EQ(idle, (std::vector<size_t>{13, 12, 11, 10, 9, 8, 7, 6, 6, 6}));
    pool->Clear();
}

TEST_F(ConnectionPool, AgeingClosesWhatNobodyUses) {
    auto pool = MakePool({});
    Fill(*pool, 1);
    int validations = 0;
    // The limit of 20 ends the loop if the connection is never closed.
    while (pool->GetIdleCount() && validations < 20) {
        pool->Validate();
        ++validations;
    }
    EXPECT_EQ(validations, 9);
}

TEST_F(ConnectionPool, AFullPoolWaits) {
    auto pool = MakePool({.MaxPoolSize = 2}, Connected);
    auto a = pool->GetConnection(), b = pool->GetConnection();
    TQVConnection* expected = b.get();
    std::atomic<bool> got = false;
    std::thread waiter([&] {
        auto c = pool->GetConnection();
        got = true;
        EXPECT_EQ(c.get(), expected);
        TQVConnectionPool::Return(std::move(c));
    });
    // Gives the waiter time to block. If it starts later than this, the check below still passes,
    // so a slow machine causes no false alarm.
    std::this_thread::sleep_for(20ms);
    EXPECT_FALSE(got);
    // a stays out until the waiter has finished, so b is the one connection that it can get.
    TQVConnectionPool::Return(std::move(b));
    waiter.join();
    TQVConnectionPool::Return(std::move(a));
    pool->Clear();

    EXPECT_THROW(MakePool({.MaxPoolSize = 0}, Connected)->GetConnection(), EError);
    auto broken = MakePool({.MaxPoolSize = 1}, []() -> std::unique_ptr<TQVConnection> { throw EError("no listener"); });
    EXPECT_THROW(broken->GetConnection(), EError);
    EXPECT_THROW(broken->GetConnection(), EError);  // the failed one took no place
}

TEST_F(ConnectionPool, ManyThreadsShareIt) {
    for (bool connects : {false, true}) {
        TQVConnectionPoolManager pools(connects ? Connected : TQVConnectionPool::TConnector(), 1ms);
        std::vector<std::thread> threads;
        for (int t = 0; t < 6; ++t) {
            threads.emplace_back([&, t] {
                for (int i = 0; i < 300; ++i) {
                    // Three threads share each pool of two, so with a connector some of them have
                    // to wait for a return.
                    auto connection =
                        pools.GetConnection({.PoolId = t % 2, .MaxPoolSize = 2}, connects ? nullptr : Connected());
                    EXPECT_TRUE(connection->GetConnected());
                    // Each thread does this in turns of its own: thread 3 invalidates at 3, 53,
                    // 103 and so on, and clears at 3, 73, 143.
                    if (i % 50 == t) pools.InvalidatePools();
                    if (i % 70 == t) pools.ClearPools();
                    TQVConnectionPool::Return(std::move(connection));
                }
            });
        }
        for (auto& thread : threads) thread.join();
    }
}

TEST_F(ConnectionPool, EmptyPoolsGoAndLateReturnsAreSafe) {
    // Declared outside the block so that it outlives the manager and its pools.
    std::unique_ptr<TQVConnection> late;
    {
        TQVConnectionPoolManager pools(nullptr, 1ms);
        late = pools.GetConnection({.PoolId = 1}, Connected());
        TQVConnectionPool::Return(pools.GetConnection({.PoolId = 2, .ConnectionString = "Host=a"}, Connected()));
        // The test makes no call for upkeep; the manager does that by itself. The loop just waits,
        // for at most 5000 turns, until the pool with the idle connection has gone.
        for (int i = 0; i < 5000 && pools.PoolCount() > 1; ++i) std::this_thread::sleep_for(1ms);
        EXPECT_EQ(pools.PoolCount(), 1u);  // the one with a connection in use
    }
    EXPECT_FALSE(TQVConnectionPool::Return(std::move(late)));
}
