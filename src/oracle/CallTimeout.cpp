#include "oracle/CallTimeout.h"

#include "oracle/Connection.h"

namespace lumaris {

TCallTimeout::TCallTimeout(std::function<void()> breakCall)
    : breakCall_(std::move(breakCall)), thread_([this] { Run(); }) {}

TCallTimeout::~TCallTimeout() {
    {
        std::lock_guard lock(mutex_);
        ending_ = true;
    }
    changed_.notify_one();
    thread_.join();
}

void TCallTimeout::Start(std::chrono::milliseconds limit) {
    {
        std::lock_guard lock(mutex_);
        deadline_ = std::chrono::steady_clock::now() + limit;
        running_ = true;
    }
    changed_.notify_one();
}

void TCallTimeout::Stop() {
    std::lock_guard lock(mutex_);
    running_ = false;
}

void TCallTimeout::Run() {
    std::unique_lock lock(mutex_);
    while (!ending_) {
        if (!running_) {
            changed_.wait(lock);
        } else if (std::chrono::steady_clock::now() < deadline_) {
            changed_.wait_until(lock, deadline_);
        } else {
            // Under the lock, so that a call that ends now waits in Stop, and the next one
            // isn't hit.
            running_ = false;
            breakCall_();
        }
    }
}

TCallWatch::TCallWatch(TOCIConnection& connection, int32_t seconds) {
    if (seconds <= 0) return;
    if (!connection.timeout_) {
        connection.timeout_ = std::make_unique<TCallTimeout>([&connection] {
            try {
                connection.BreakExec();
            } catch (...) {
                // The call that should have been broken tells what is wrong.
            }
        });
    }
    timeout_ = connection.timeout_.get();
    timeout_->Start(std::chrono::seconds(seconds));
}

}  // namespace lumaris
