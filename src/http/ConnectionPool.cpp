#include "http/ConnectionPool.h"

#include <algorithm>

#include "base/Process.h"

namespace lumaris {

namespace {

constexpr auto PassInterval = std::chrono::seconds(30);
constexpr int IdlePasses = 8;

}  // namespace

void THxConnectionPool::TakePlace(THxCancellationToken* token) {
    auto wake = [this] {
        std::lock_guard guard(lock_);
        placeFree_.notify_all();
    };
    int number = token ? token->Register(wake) : 0;
    auto cancelled = [&] { return token && token->IsCancellationRequested(); };
    bool taken = false;
    {
        std::unique_lock guard(lock_);
        placeFree_.wait(guard, [&] { return inUse_ < parameters_.MaxPoolSize || cancelled(); });
        if (!cancelled()) taken = ++inUse_;
    }
    if (token) token->Unregister(number);
    if (!taken) throw OperationCanceledException("Operation canceled");
}

void THxConnectionPool::GiveUpPlace() {
    std::lock_guard guard(lock_);
    --inUse_;
    placeFree_.notify_one();
}

// The one that came back last is the likeliest to be open still. Null without a good one.
std::shared_ptr<THxSecureConnection> THxConnectionPool::TakeIdle() {
    while (true) {
        TIdle idle;
        {
            std::lock_guard guard(lock_);
            if (idle_.empty()) return nullptr;
            idle = std::move(idle_.back());
            idle_.pop_back();
        }
        bool idleTooLong = maxIdle_ > 0 && GetTickCount() - idle.Since > uint64_t(maxIdle_);
        if (!idleTooLong && !IsTooOld(*idle.Connection) && idle.Connection->CheckIsValid()) return idle.Connection;
        idle.Connection->Close();
    }
}

std::shared_ptr<THxSecureConnection> THxConnectionPool::GetConnection(THxCancellationToken* token) {
    TakePlace(token);
    try {
        auto connection = TakeIdle();
        if (!connection) {
            connection = std::make_shared<THxSecureConnection>();
            connection->Connect(parameters_);
        }
        connection->pool_ = weak_from_this();
        return connection;
    } catch (...) {
        GiveUpPlace();
        throw;
    }
}

bool THxConnectionPool::IsTooOld(const THxSecureConnection& connection) const {
    int limit = parameters_.ConnectionLifetime;
    return limit > 0 && GetTickCount() - connection.OpenedAt() > uint64_t(limit);
}

void THxConnectionPool::PutConnection(std::shared_ptr<THxSecureConnection> connection) {
    bool keep = !IsTooOld(*connection) && connection->CheckIsValid();
    {
        std::lock_guard guard(lock_);
        if (keep) idle_.push_back({connection, GetTickCount(), pass_});
        --inUse_;
        placeFree_.notify_one();
    }
    if (!keep) connection->Close();
}

void THxConnectionPool::Validate() {
    std::vector<std::shared_ptr<THxSecureConnection>> closed;  // outside of the lock: TLS says farewell
    {
        std::lock_guard guard(lock_);
        ++pass_;
        auto surplus = size_t(std::max(0, (excess_ + 6) / 8));
        excess_ = int(idle_.size()) - parameters_.MinPoolSize - int(surplus);
        std::erase_if(idle_, [&](TIdle& idle) {
            if (pass_ - idle.Pass <= IdlePasses && !IsTooOld(*idle.Connection) && idle.Connection->CheckIsValid())
                return false;
            closed.push_back(std::move(idle.Connection));
            return true;
        });
        for (; closed.size() < surplus && !idle_.empty(); idle_.pop_front())
            closed.push_back(std::move(idle_.front().Connection));
    }
    for (auto& connection : closed) connection->Close();
}

size_t THxConnectionPool::Count() const {
    std::lock_guard guard(lock_);
    return idle_.size() + size_t(inUse_);
}

// Never destroyed: its thread may outlive what runs at the end of a program.
THxConnectionPoolManager& THxConnectionPoolManager::Instance() {
    struct TOwned {
        TProcessMark Process;
        THxConnectionPoolManager* Manager = nullptr;
    };
    static std::mutex lock;
    static TOwned owned;
    std::lock_guard guard(lock);
    if (!owned.Manager || !owned.Process.IsCurrent()) owned = {{}, new THxConnectionPoolManager};
    return *owned.Manager;
}

std::shared_ptr<THxSecureConnection> THxConnectionPoolManager::GetConnection(
    const THxSecureConnectionParameters& parameters, THxCancellationToken* token) {
    std::shared_ptr<THxConnectionPool> pool;
    {
        std::lock_guard guard(lock_);
        for (auto& candidate : pools_)
            if (candidate->Parameters() == parameters) pool = candidate;
        if (!pool) pool = pools_.emplace_back(std::make_shared<THxConnectionPool>(parameters, maxIdle_));
        if (maxIdle_ == 0 && !thread_.joinable()) thread_ = std::jthread([this](std::stop_token ended) { Age(ended); });
    }
    auto connection = pool->GetConnection(token);
    connection->SetTimeout(parameters.Timeout);
    return connection;
}

void THxConnectionPoolManager::Age(std::stop_token ended) {
    std::unique_lock guard(lock_);
    while (true) {
        ended_.wait_for(guard, ended, PassInterval, [] { return false; });
        if (ended.stop_requested()) return;
        auto pools = pools_;
        guard.unlock();
        for (auto& pool : pools) pool->Validate();
        pools.clear();
        guard.lock();
        // Nobody else holds a pool that is only listed here.
        std::erase_if(pools_, [](auto& pool) { return pool.use_count() == 1 && pool->Count() == 0; });
    }
}

void THxConnectionPoolManager::Clear() {
    std::vector<std::shared_ptr<THxConnectionPool>> pools;
    std::jthread thread;  // ends and is waited for when it goes
    std::lock_guard guard(lock_);
    pools.swap(pools_);
    thread.swap(thread_);
}

}  // namespace lumaris
