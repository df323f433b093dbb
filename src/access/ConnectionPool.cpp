/*
 * Keeps idle connections in a queue and hands them out again, with a manager that holds one pool
 * for each distinct set of parameters. A connection goes from GetConnection to its user, and
 * through Return and PutConnection back into idle_ or to its end. While a user has it or it is
 * being examined, it counts in inUse_, which PutIdle and ReleaseSlot lower again. Version numbers
 * settle whether an older connection may stay. The manager's thread calls Validate on the pools
 * periodically and then drops those that nobody uses.
 */
#include "access/ConnectionPool.h"

#include <algorithm>

namespace lumaris {

// The lock is never held while a connection talks to its server or is destroyed.

std::unique_ptr<TQVConnection> TQVConnectionPool::GetConnection(std::unique_ptr<TQVConnection> own) {
    // With a maximum of 0 the wait below would never end, as inUse_ < 0 can't hold.
    if (connector_ && parameters_.MaxPoolSize < 1) throw EError("Maximum connections reached in pool");
    std::unique_ptr<TQVConnection> connection;
    {
        TLock lock(mutex_);
        if (connector_) slotFree_.wait(lock, [this] { return inUse_ < parameters_.MaxPoolSize; });
        // The slot is taken before the checks and the connecting, which run without the lock, so
        // that other callers can't pass the limit meanwhile. From here on a failure has to give it
        // back.
        ++inUse_;
        if (!idle_.empty()) {
            connection = std::move(idle_.front().Connection);
            idle_.pop_front();
        }
    }
    try {
        if (connection && !(IsAlive(*connection) && IsUsable(*connection, parameters_.Validate))) connection.reset();
        if (connection) {
            connection->Reused = true;
        } else {
            // A rejected idle connection is replaced within the same slot; no second idle one is
            // tried.
            connection = connector_ ? connector_() : std::move(own);
            if (!connection) throw EAssertionFailed("The pool got no connection to keep");
        }
    } catch (...) {
        ReleaseSlot();
        throw;
    }
    TLock lock(mutex_);
    connection->Pool = shared_from_this();
    connection->PoolVersion = version_;
    return connection;
}

bool TQVConnectionPool::Return(std::unique_ptr<TQVConnection> connection, const TDeadline& limit) {
    // Only a connection in use refers to its pool. Idle ones would form a ring of owners with it,
    // and ValidatePools would never see a use count of 1. The local pointer keeps the pool alive
    // during the call.
    std::shared_ptr<TQVConnectionPool> pool = std::exchange(connection->Pool, nullptr);
    if (!pool) throw EAssertionFailed("The connection belongs to no pool");
    connection->ForgetUser();
    return pool->PutConnection(std::move(connection), limit);
}

bool TQVConnectionPool::PutConnection(std::unique_ptr<TQVConnection> connection, const TDeadline& limit) {
    bool keep = connection->GetConnected();
    if (keep) {
        try {
            connection->LimitWaiting(limit);
            // Also before a logoff, which may commit what is pending.
            connection->GetInternalTransaction().Rollback();
            connection->AutoCommit = true;
            keep = IsAlive(*connection) && connection->IsValid && IsUsable(*connection, false);
            if (keep) connection->LimitWaiting({});
        } catch (...) { keep = false; }
    }
    if (keep) {
        TIdle idle{std::move(connection), 0};
        {
            TLock lock(mutex_);
            idle.Stamp = ++returns_;
        }
        return PutIdle(idle);
    }
    // Destroyed before the slot is free, so that a waiting caller doesn't connect while this one
    // is still open.
    connection.reset();
    ReleaseSlot();
    return false;
}

bool TQVConnectionPool::IsAlive(const TQVConnection& connection) const {
    auto age = std::chrono::steady_clock::now() - connection.ConnectionTime;
    return parameters_.ConnectionLifeTime == 0 || age <= std::chrono::milliseconds(parameters_.ConnectionLifeTime);
}

// Whether the versions let a connection stay. One that is due for a check, or has to be
// checked anyway, is asked and then counts as current.
bool TQVConnectionPool::IsUsable(TQVConnection& connection, bool check) {
    uint32_t version;
    {
        TLock lock(mutex_);
        if (closed_ || connection.PoolVersion < minVersion_) return false;
        // Copied before the server is asked. If MarkForValidation raises version_ from 3 to 4
        // meanwhile, an idle connection under ageing goes back with 3 and is still due for a
        // check.
        version = version_;
    }
    if (!check && connection.PoolVersion >= version) return true;
    try {
        connection.LimitWaiting(TDeadline::After(MaxSilence));
        if (!connection.CheckIsValid()) return false;
        connection.LimitWaiting({});
    } catch (...) { return false; }
    connection.PoolVersion = version;
    return true;
}

void TQVConnectionPool::ReleaseSlot() {
    TLock lock(mutex_);
    --inUse_;
    slotFree_.notify_one();
}

// Ageing

// The next idle connection, counted as in use from now on, or none.
TQVConnectionPool::TIdle TQVConnectionPool::TakeIdle() {
    TLock lock(mutex_);
    if (idle_.empty() || inUse_ >= parameters_.MaxPoolSize) return {nullptr, 0};
    TIdle idle = std::move(idle_.front());
    idle_.pop_front();
    ++inUse_;
    return idle;
}

// Stores a connection that was in use. False when there was no room.
bool TQVConnectionPool::PutIdle(TIdle& idle) {
    {
        TLock lock(mutex_);
        // The maximum is signed: without the floor at 0, -1 would become a huge size_t and the
        // queue would have no bound.
        if (!closed_ && idle_.size() < size_t(std::max(parameters_.MaxPoolSize, 0))) {
            idle_.push_back(std::move(idle));
            --inUse_;
            slotFree_.notify_one();
            return true;
        }
    }
    idle.Connection.reset();
    ReleaseSlot();
    return false;
}

void TQVConnectionPool::Validate(const std::stop_token& stop) {
    uint64_t previous, oldest;
    size_t count;
    int32_t toClose;
    {
        TLock lock(mutex_);
        // Before the shift, the front holds the count of returns at the last call and the back
        // that of eight calls ago. Stamps start at 1 and history_ at 0, so the first eight calls
        // close nothing for disuse.
        previous = history_.front();
        oldest = history_.back();
        std::shift_right(history_.begin(), history_.end(), 1);
        history_.front() = returns_;
        count = idle_.size();
        // The surplus comes from the call before. With 10 idle and a minimum of 2, the first call
        // gets 0 here and notes 8; the next gets (8 + 6) / 8 = 1 and notes 7. A surplus of 1 gives
        // 7 / 8 = 0, so nothing is closed.
        toClose = (surplus_ + 6) / 8;
        surplus_ = int32_t(count) - parameters_.MinPoolSize - toClose;
    }
    int32_t closed = 0;
    // Taking from the front and storing at the back makes count steps one round of the queue.
    for (; count > 0 && !stop.stop_requested(); --count) {
        TIdle idle = TakeIdle();
        if (!idle.Connection) break;
        bool usedLately = idle.Stamp > previous;
        if (idle.Stamp > oldest && IsAlive(*idle.Connection) && IsUsable(*idle.Connection, !usedLately)) {
            // A fresh stamp keeps the limit of eight calls from emptying a pool that has a
            // minimum.
            if (parameters_.MinPoolSize > 0) {
                TLock lock(mutex_);
                idle.Stamp = ++returns_;
            }
            PutIdle(idle);
        } else {
            idle.Connection.reset();
            ReleaseSlot();
            ++closed;
        }
    }
    // What the round above closed counts towards toClose, so only the remainder is closed here.
    for (; closed < toClose && !stop.stop_requested(); ++closed) {
        TIdle idle = TakeIdle();
        if (!idle.Connection) break;
        idle.Connection.reset();
        ReleaseSlot();
    }
}

void TQVConnectionPool::Invalidate() {
    TLock lock(mutex_);
    // With the minimum raised too, IsUsable refuses earlier connections without asking the server:
    // idle ones when they are taken, others when they return.
    minVersion_ = ++version_;
}

void TQVConnectionPool::MarkForValidation() {
    TLock lock(mutex_);
    ++version_;
}

void TQVConnectionPool::Clear(const TDeadline& limit) {
    std::deque<TIdle> idle;
    {
        TLock lock(mutex_);
        idle.swap(idle_);
    }
    for (TIdle& each : idle) {
        each.Connection->LimitWaiting(limit);
        each.Connection.reset();
    }
}

void TQVConnectionPool::Shutdown(const TDeadline& limit) {
    {
        TLock lock(mutex_);
        // Set before the queue is emptied: a connection returned in between would otherwise be
        // stored and stay open.
        closed_ = true;
    }
    Clear(limit);
}

size_t TQVConnectionPool::GetIdleCount() const {
    TLock lock(mutex_);
    return idle_.size();
}

size_t TQVConnectionPool::GetTotalCount() const {
    TLock lock(mutex_);
    return idle_.size() + size_t(inUse_);
}

// The manager

TQVConnectionPoolManager::TQVConnectionPoolManager(TQVConnectionPool::TConnector connector,
                                                   std::chrono::milliseconds validationPeriod)
    : connector_(std::move(connector)), validationPeriod_(validationPeriod) {}

std::unique_ptr<TQVConnection> TQVConnectionPoolManager::GetConnection(const TQVConnectionParameters& parameters,
                                                                       std::unique_ptr<TQVConnection> own) {
    std::shared_ptr<TQVConnectionPool> pool;
    {
        std::lock_guard lock(mutex_);
        auto found = std::ranges::find_if(pools_, [&](const auto& other) { return other->Parameters() == parameters; });
        if (found != pools_.end()) pool = *found;
        else pool = pools_.emplace_back(std::make_shared<TQVConnectionPool>(parameters, connector_));
        if (!thread_.joinable()) thread_ = std::jthread([this](std::stop_token stop) { Run(stop); });
    }
    // Called without the manager's lock, as it may wait for a slot or a server.
    return pool->GetConnection(std::move(own));
}

void TQVConnectionPoolManager::Run(std::stop_token stop) {
    auto next = std::chrono::steady_clock::now() + validationPeriod_;
    std::unique_lock lock(mutex_);
    while (!stop.stop_requested()) {
        // The predicate is never true, so the wait ends only at the set time or on a stop request.
        if (wake_.wait_until(lock, stop, next, [] { return false; }) || stop.stop_requested()) return;
        next = std::chrono::steady_clock::now() + validationPeriod_;
        lock.unlock();
        ValidatePools(stop);
        lock.lock();
    }
}

void TQVConnectionPoolManager::ValidatePools(const std::stop_token& stop) {
    // The copy dies with the loop. If it lived on, no pool could have a use count of 1 below.
    for (const auto& pool : CopyPools()) {
        if (stop.stop_requested()) return;
        pool->Validate(stop);
    }
    // A pool that nobody else knows has no connection in use, and gets none while the
    // lock is held.
    std::lock_guard lock(mutex_);
    std::erase_if(pools_, [](const auto& pool) { return pool.use_count() == 1 && pool->GetTotalCount() == 0; });
}

TQVConnectionPoolManager::TPools TQVConnectionPoolManager::CopyPools() const {
    std::lock_guard lock(mutex_);
    return pools_;
}

void TQVConnectionPoolManager::InvalidatePools() {
    for (const auto& pool : CopyPools()) pool->Invalidate();
}

void TQVConnectionPoolManager::ClearPools(const TDeadline& limit) {
    TPools pools;
    {
        std::lock_guard lock(mutex_);
        pools.swap(pools_);
    }
    for (const auto& pool : pools) pool->Shutdown(limit);
}

void TQVConnectionPoolManager::Shutdown(const TDeadline& limit) {
    std::jthread thread;
    {
        std::lock_guard lock(mutex_);
        thread = std::move(thread_);
    }
    // Joined without the lock, which Run needs to leave its wait, and before ClearPools, so that
    // no validation is running by then.
    if (thread.joinable()) {
        thread.request_stop();
        thread.join();
    }
    ClearPools(limit);
}

size_t TQVConnectionPoolManager::PoolCount() const {
    std::lock_guard lock(mutex_);
    return pools_.size();
}

}  // namespace lumaris
