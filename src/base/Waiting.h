// Time limits and signals between threads, on the steady clock.
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <utility>

namespace lumaris {

// Milliseconds of a clock that never steps: good for differences only.
inline uint64_t GetTickCount() {
    using namespace std::chrono;
    return uint64_t(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

// A point in time at which a wait gives up, or never.
class TDeadline {
public:
    using TClock = std::chrono::steady_clock;

    TDeadline() = default;                          // never
    static TDeadline After(int64_t milliseconds) {  // negative: never
        TDeadline result;
        if (milliseconds >= 0) result.end_ = TClock::now() + std::chrono::milliseconds(milliseconds);
        return result;
    }

    bool Never() const { return end_ == TClock::time_point::max(); }
    bool Passed() const { return !Never() && TClock::now() >= end_; }
    TClock::time_point End() const { return end_; }

    // What is left, rounded up, as poll() wants it: -1 without limit.
    int Left() const {
        if (Never()) return -1;
        auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - TClock::now()).count();
        return int(std::clamp<int64_t>(left, 0, INT32_MAX));
    }

private:
    TClock::time_point end_ = TClock::time_point::max();
};

// Milliseconds that a peer gets for an answer that nobody needs, as to a farewell.
inline constexpr int64_t MaxSilence = 3000;

// Stays set, and lets everybody pass, until it is reset.
class TEvent {
public:
    explicit TEvent(bool set = false) : set_(set) {}

    void Set() {
        std::lock_guard guard(mutex_);
        set_ = true;
        changed_.notify_all();
    }
    void Reset() {
        std::lock_guard guard(mutex_);
        set_ = false;
    }
    // False when the limit (-1: none) passes first.
    bool WaitFor(int64_t milliseconds = -1) {
        std::unique_lock guard(mutex_);
        auto isSet = [this] { return set_; };
        TDeadline deadline = TDeadline::After(milliseconds);
        if (!deadline.Never()) return changed_.wait_until(guard, deadline.End(), isSet);
        changed_.wait(guard, isSet);
        return true;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    bool set_;
};

// A lock that its thread may take again, and that the others don't have to wait for without a limit.
class TRecursiveLock {
public:
    void lock() { LockBefore({}); }
    // False when the deadline passes first.
    bool LockBefore(const TDeadline& deadline) {
        std::unique_lock guard(mutex_);
        const auto self = std::this_thread::get_id();
        auto isMine = [&] { return depth_ == 0 || owner_ == self; };
        if (deadline.Never()) released_.wait(guard, isMine);
        else if (!released_.wait_until(guard, deadline.End(), isMine)) return false;
        owner_ = self;
        ++depth_;
        return true;
    }
    bool try_lock() { return LockBefore(TDeadline::After(0)); }
    void unlock() {
        std::lock_guard guard(mutex_);
        if (--depth_ == 0) released_.notify_one();
    }
    // Lets the others in, however often this thread has it. Returns how often; 0 when it hasn't.
    int Leave() {
        std::lock_guard guard(mutex_);
        if (depth_ == 0 || owner_ != std::this_thread::get_id()) return 0;
        released_.notify_one();
        return std::exchange(depth_, 0);
    }

private:
    std::mutex mutex_;
    std::condition_variable released_;
    std::thread::id owner_;
    int depth_ = 0;
};

}  // namespace lumaris
