// Open connections that wait for the next request to the same server.
#pragma once

#include <condition_variable>
#include <deque>
#include <thread>

#include "base/Cancellation.h"
#include "http/SecureConnection.h"

namespace lumaris {

// The connections of one set of parameters.
class THxConnectionPool : public std::enable_shared_from_this<THxConnectionPool> {
public:
    // Connections that were idle for longer than `maxIdle` milliseconds aren't handed out;
    // 0: no limit.
    explicit THxConnectionPool(const THxSecureConnectionParameters& parameters, int maxIdle = 0)
        : parameters_(parameters), maxIdle_(maxIdle) {}

    const THxSecureConnectionParameters& Parameters() const { return parameters_; }

    // An idle connection, or a new one that is yet to be opened. Waits while MaxPoolSize of
    // them are in use; cancelling the token ends that.
    std::shared_ptr<THxSecureConnection> GetConnection(THxCancellationToken* token = nullptr);

    // Closes what nobody used during the last eight passes, what has ended, and an eighth of
    // what stood idle above MinPoolSize at the last pass.
    void Validate();

    size_t Count() const;  // in use and idle

private:
    friend class THxSecureConnection;
    struct TIdle {
        std::shared_ptr<THxSecureConnection> Connection;
        uint64_t Since;
        int Pass;
    };

    void TakePlace(THxCancellationToken* token);
    std::shared_ptr<THxSecureConnection> TakeIdle();
    void PutConnection(std::shared_ptr<THxSecureConnection> connection);
    void GiveUpPlace();
    bool IsTooOld(const THxSecureConnection& connection) const;

    const THxSecureConnectionParameters parameters_;
    const int maxIdle_;
    mutable std::mutex lock_;
    std::condition_variable placeFree_;
    std::deque<TIdle> idle_;  // the longest waiting first
    int inUse_ = 0;
    int pass_ = 0;
    int excess_ = 0;
};

// All pools of one owner; most share those of the process.
class THxConnectionPoolManager {
public:
    // With a limit for idle connections it needs no thread that ages them.
    explicit THxConnectionPoolManager(int maxIdle = 0) : maxIdle_(maxIdle) {}
    ~THxConnectionPoolManager() { Clear(); }

    // A forked child begins with one of its own.
    static THxConnectionPoolManager& Instance();

    std::shared_ptr<THxSecureConnection> GetConnection(const THxSecureConnectionParameters& parameters,
                                                       THxCancellationToken* token = nullptr);
    // Closes what is idle. Connections in use close when they come back.
    void Clear();

private:
    void Age(std::stop_token ended);

    const int maxIdle_;
    std::mutex lock_;
    std::condition_variable_any ended_;
    std::vector<std::shared_ptr<THxConnectionPool>> pools_;
    std::jthread thread_;
};

}  // namespace lumaris
