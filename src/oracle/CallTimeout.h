// Breaks calls to the server that take too long.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace lumaris {

class TOCIConnection;

// Watches one call after the other, on a thread of its own.
class TCallTimeout {
public:
    // `breakCall` is called on the thread of the watch, at most once for each call.
    explicit TCallTimeout(std::function<void()> breakCall);
    ~TCallTimeout();

    void Start(std::chrono::milliseconds limit);
    // After it the call that was started is no longer broken.
    void Stop();

private:
    void Run();

    std::function<void()> breakCall_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::chrono::steady_clock::time_point deadline_;
    bool running_ = false;  // a call is watched
    bool ending_ = false;
    std::thread thread_;  // last: starts when the rest is there
};

// Limits the calls of its scope to so many seconds each; 0 doesn't.
class TCallWatch {
public:
    TCallWatch(TOCIConnection& connection, int32_t seconds);
    ~TCallWatch() {
        if (timeout_) timeout_->Stop();
    }
    TCallWatch(const TCallWatch&) = delete;
    TCallWatch& operator=(const TCallWatch&) = delete;

private:
    TCallTimeout* timeout_ = nullptr;
};

}  // namespace lumaris
