#include "web/WebSocketWatchdog.h"

#include <algorithm>

#include "base/Bytes.h"
#include "base/Waiting.h"
#include "crypto/Random.h"

namespace lumaris {

THxWSConnectionIntervalThread::THxWSConnectionIntervalThread(TWatchedConnection& watched)
    : watched_(watched), thread_([this] { Execute(); }) {}

void THxWSConnectionIntervalThread::Wake() {
    std::lock_guard guard(lock_);
    isAwake_ = true;
    wake_.notify_all();
}

void THxWSConnectionIntervalThread::Terminate() {
    std::lock_guard guard(lock_);
    isTerminated_ = true;
    wake_.notify_all();
}

bool THxWSConnectionIntervalThread::IsTerminated() const {
    std::lock_guard guard(lock_);
    return isTerminated_;
}

// Each pass looks at the status anew and says how long the next one may wait.
void THxWSConnectionIntervalThread::Execute() {
    while (!IsTerminated()) {
        const TStatus status = watched_.Status();
        const bool isWatchingLoss = status.IsLost && status.WatchDog.Enabled;
        if (!isWatchingLoss) waitsSince_ = 0;
        if (status.HasConnection) {
            const int64_t wait = status.IsOpen && status.HeartBeat.Enabled ? KeepAlive(status) : Forever;
            hasHeard_ = watched_.Listen(int(std::min<int64_t>(wait, INT32_MAX)));
            continue;
        }
        const int64_t wait = isWatchingLoss ? WatchLoss(status) : Forever;
        std::unique_lock guard(lock_);
        auto isOver = [&] { return isAwake_ || isTerminated_; };
        if (wait == Forever) wake_.wait(guard, isOver);
        else wake_.wait_for(guard, std::chrono::milliseconds(wait), isOver);
        isAwake_ = false;
    }
}

int64_t THxWSConnectionIntervalThread::KeepAlive(const TStatus& status) {
    const uint64_t now = GetTickCount();
    if (generation_ != status.Generation) {
        generation_ = status.Generation;
        lastPing_ = now;
        firstUnanswered_ = 0;
    }
    if (status.Pongs != answered_) firstUnanswered_ = 0;
    const uint64_t next = lastPing_ + uint64_t(std::max(status.HeartBeat.Interval, 1)) * 1000;
    const uint64_t end = firstUnanswered_ + uint64_t(std::max(status.HeartBeat.Timeout, 0) + 1) * 1000;
    if (firstUnanswered_ > 0 && now >= end) {
        if (!hasHeard_) watched_.GiveUp();
        return 0;
    }
    if (now < next) return int64_t((firstUnanswered_ > 0 ? std::min(next, end) : next) - now);
    lastPing_ = now;
    if (firstUnanswered_ == 0) firstUnanswered_ = now;
    answered_ = status.Pongs;
    try {
        watched_.SendPing();
    } catch (...) { watched_.HandleWatchError(std::current_exception()); }
    return 0;
}

int64_t THxWSConnectionIntervalThread::WatchLoss(const TStatus& status) {
    const uint64_t now = GetTickCount();
    if (waitsSince_ == 0) {
        waitsSince_ = now;
        attempts_ = 0;
        randomDelay_ = 1 + Load<uint32_t>(RandomBytes(4).data()) % 5000;
    }
    const int interval = status.WatchDog.Interval;
    const uint64_t due = waitsSince_ + (interval < 0 ? randomDelay_ : uint64_t(interval) * 1000);
    if (now < due) return int64_t(due - now);
    Attempt(status);
    return 0;
}

void THxWSConnectionIntervalThread::Attempt(const TStatus& status) {
    try {
        return watched_.Reconnect();
    } catch (...) {
        if (!watched_.Status().IsLost) return;  // called off, or connected by somebody else
        watched_.HandleWatchError(std::current_exception());
    }
    if (++attempts_ >= status.WatchDog.Attempts && status.WatchDog.Attempts > 0) return watched_.HandleWatchEnd();
    waitsSince_ = GetTickCount();
    if (status.WatchDog.Interval < 0 && randomDelay_ < 120000) randomDelay_ += randomDelay_ / 2;
}

}  // namespace lumaris
