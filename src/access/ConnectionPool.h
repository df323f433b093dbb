// Keeps connections open between their users.
//
//     auto own = std::make_unique<TSomeConnection>();        // not connected yet
//     auto connection = pools.GetConnection(parameters, std::move(own));
//     connection->Connect();                                 // nothing to do for a reused one
//     ...
//     TQVConnectionPool::Return(std::move(connection));
//
// Everything here may be called from any thread.
#pragma once

#include <array>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "access/Connection.h"

namespace lumaris {

// Connections with equal parameters share a pool.
struct TQVConnectionParameters {
    int32_t PoolId = 0;
    std::string ConnectionString = {};  // the canonical one
    int32_t MinPoolSize = 0;            // idle connections that ageing leaves
    int32_t MaxPoolSize = 100;          // most idle connections; most in use of a pool that connects
    int32_t ConnectionLifeTime = 0;     // milliseconds since it was connected; 0: no limit
    bool Validate = false;              // ask the server before each reuse

    friend bool operator==(const TQVConnectionParameters&, const TQVConnectionParameters&) = default;
};

class TQVConnectionPool : public std::enable_shared_from_this<TQVConnectionPool> {
public:
    // Makes a connected connection. A pool without one never connects and never refuses:
    // its users bring their own connections.
    using TConnector = std::function<std::unique_ptr<TQVConnection>()>;

    TQVConnectionPool(const TQVConnectionParameters& parameters, TConnector connector)
        : parameters_(parameters), connector_(std::move(connector)) {}

    const TQVConnectionParameters& Parameters() const { return parameters_; }

    // The connection that has been idle for longest, or else `own`, or a new one. A pool
    // that connects waits while MaxPoolSize connections are in use. Whichever it is
    // belongs to the pool from now on.
    std::unique_ptr<TQVConnection> GetConnection(std::unique_ptr<TQVConnection> own = nullptr);

    // Gives a connection back to its pool, rid of what its user left behind: handlers,
    // open work, a switched-off AutoCommit. False when the pool had no use for it: then
    // it is disconnected. Waits for a silent server until `limit`.
    // REQUIRES: connection->Pool is set.
    static bool Return(std::unique_ptr<TQVConnection> connection,
                       const TDeadline& limit = TDeadline::After(MaxSilence));

    // Closes idle connections: outworn ones, those unused for eight calls, and an eighth
    // of what is above MinPoolSize. Meant to be called every 30 seconds.
    void Validate(const std::stop_token& stop = {});

    void Invalidate();         // no connection made until now is used again
    void MarkForValidation();  // each is checked once before it is used again
    // Closes the idle connections. Silent servers hold that up until `limit`, all together.
    void Clear(const TDeadline& limit = TDeadline::After(MaxSilence));
    // And, once they return, those in use too.
    void Shutdown(const TDeadline& limit = TDeadline::After(MaxSilence));

    size_t GetIdleCount() const;
    size_t GetTotalCount() const;  // idle and in use

private:
    struct TIdle {
        std::unique_ptr<TQVConnection> Connection;
        uint64_t Stamp;  // the count of returns when it came back
    };
    using TLock = std::unique_lock<std::mutex>;

    bool PutConnection(std::unique_ptr<TQVConnection> connection, const TDeadline& limit);
    bool IsAlive(const TQVConnection& connection) const;
    bool IsUsable(TQVConnection& connection, bool check);
    TIdle TakeIdle();
    bool PutIdle(TIdle& idle);
    void ReleaseSlot();

    const TQVConnectionParameters parameters_;
    const TConnector connector_;

    mutable std::mutex mutex_;
    std::condition_variable slotFree_;
    std::deque<TIdle> idle_;
    int32_t inUse_ = 0;  // with those under examination
    uint32_t version_ = 0;
    uint32_t minVersion_ = 0;
    bool closed_ = false;

    uint64_t returns_ = 0;
    std::array<uint64_t, 8> history_{};  // returns_ at the last validations, newest first
    int32_t surplus_ = 0;
};

// The pools of a process, and the thread that ages their connections. Its owner destroys
// it, or calls Shutdown, before the connections' own world ends.
class TQVConnectionPoolManager {
public:
    explicit TQVConnectionPoolManager(TQVConnectionPool::TConnector connector = nullptr,
                                      std::chrono::milliseconds validationPeriod = std::chrono::seconds(30));
    ~TQVConnectionPoolManager() { Shutdown(); }
    TQVConnectionPoolManager(const TQVConnectionPoolManager&) = delete;
    TQVConnectionPoolManager& operator=(const TQVConnectionPoolManager&) = delete;

    // See TQVConnectionPool::GetConnection.
    std::unique_ptr<TQVConnection> GetConnection(const TQVConnectionParameters& parameters,
                                                 std::unique_ptr<TQVConnection> own = nullptr);
    void InvalidatePools();
    void ClearPools(const TDeadline& limit = TDeadline::After(MaxSilence));
    // Stops the thread and closes every pool. Connections in use stay usable, and are
    // disconnected when they return.
    void Shutdown(const TDeadline& limit = TDeadline::After(MaxSilence));

    size_t PoolCount() const;

private:
    using TPools = std::vector<std::shared_ptr<TQVConnectionPool>>;

    void Run(std::stop_token stop);
    void ValidatePools(const std::stop_token& stop);
    TPools CopyPools() const;

    const TQVConnectionPool::TConnector connector_;
    const std::chrono::milliseconds validationPeriod_;
    mutable std::mutex mutex_;
    std::condition_variable_any wake_;
    TPools pools_;
    std::jthread thread_;  // started with the first pool
};

}  // namespace lumaris
