/*
 * Runs callbacks on threads other than the one that causes them. Posted calls go through a single
 * queue that one detached thread empties in order; TEventCalls puts an object's own calls there,
 * using its address as the owner, and takes them out again at its end. THxIntervalProcessor is
 * independent of that queue: it has its own thread, which shares a state block with the object and
 * wakes up when a setting changes.
 */
#include "transport/EventProcessor.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <future>

#include "base/Process.h"
#include "transport/Logger.h"

namespace lumaris {

namespace {

struct TPostedCall {
    const void* Owner;
    int Kind;
    std::function<void()> Call;
};

thread_local bool isEventThread = false;

class TAsyncEventProcessor {
public:
    // Never destroyed: a call may still run when the process ends. A forked child has no thread
    // of its parent's, and gets a processor of its own.
    static TAsyncEventProcessor& Instance() {
        static std::mutex lock;
        static TAsyncEventProcessor* instance = nullptr;
        static TProcessMark owner;
        std::lock_guard guard(lock);
        if (!instance || !owner.IsCurrent()) {
            instance = new TAsyncEventProcessor;
            owner = {};
        }
        return *instance;
    }

    void Post(TPostedCall posted) {
        std::lock_guard guard(lock_);
        // Only calls still in the queue count. One that runs has left it already, so news that
        // comes during its run is posted again and not lost.
        bool waits = posted.Kind != 0 && std::any_of(queue_.begin(), queue_.end(), [&](const TPostedCall& other) {
                         return other.Owner == posted.Owner && other.Kind == posted.Kind;
                     });
        if (waits) return;
        queue_.push_back(std::move(posted));
        changed_.notify_all();
    }

    void Remove(const void* owner) {
        std::unique_lock guard(lock_);
        std::erase_if(queue_, [&](const TPostedCall& posted) { return posted.Owner == owner; });
        // running_ names the owner from the moment its call leaves the queue until it has
        // returned. The event thread must not wait here, since it would wait for itself.
        if (!isEventThread) changed_.wait(guard, [&] { return running_ != owner; });
    }

private:
    TAsyncEventProcessor() {
        std::thread([this] { Run(); }).detach();
    }

    [[noreturn]] void Run() {
        isEventThread = true;
        std::unique_lock guard(lock_);
        while (true) {
            changed_.wait(guard, [&] { return !queue_.empty(); });
            TPostedCall posted = std::move(queue_.front());
            queue_.pop_front();
            running_ = posted.Owner;
            // The call runs without the lock, so it may post or remove calls itself.
            guard.unlock();
            try {
                posted.Call();
            } catch (...) {
                THxLogger::Instance().LogException("An asynchronous call failed", std::current_exception());
            }
            posted.Call = nullptr;  // what it holds goes before its owner is told that it has ended
            guard.lock();
            running_ = nullptr;
            changed_.notify_all();
        }
    }

    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<TPostedCall> queue_;
    const void* running_ = nullptr;
};

}  // namespace

void PostAsyncEvent(const void* owner, int kind, std::function<void()> call) {
    TAsyncEventProcessor::Instance().Post({owner, kind, std::move(call)});
}

void RemoveAsyncEvents(const void* owner) { TAsyncEventProcessor::Instance().Remove(owner); }

bool IsAsyncEventThread() { return isEventThread; }

void TEventCalls::Call(THxEventCallMode mode, int kind, std::function<void()> call) {
    // Held until the call is in the queue: End then either finds it there or has set ended_
    // before, and no call slips in behind it.
    std::unique_lock guard(lock_);
    if (ended_) return;
    if (mode == ecAsynchronous) return PostAsyncEvent(this, kind, std::move(call));
    // On the event thread a synchronous call has to run here, because waiting for a posted one
    // would block the thread that should run it.
    if (mode == ecDirectly || isEventThread) {
        guard.unlock();
        return call();
    }
    auto task = std::make_shared<std::packaged_task<void()>>(std::move(call));
    std::future<void> done = task->get_future();
    // The queued function becomes the only holder of the task. If it is removed unrun, the task
    // dies with it, and get() below ends with a future_error instead of waiting forever. Kind 0
    // keeps it from being dropped as a duplicate.
    PostAsyncEvent(this, 0, [task = std::move(task)] { (*task)(); });
    guard.unlock();
    try {
        done.get();
    } catch (const std::future_error&) {
        // The call was forgotten.
    }
}

void TEventCalls::End() {
    {
        std::lock_guard guard(lock_);
        ended_ = true;
    }
    // Outside lock_, because a running call that is waited for may itself be about to enter Call.
    RemoveAsyncEvents(this);
}

THxIntervalProcessor::THxIntervalProcessor(std::function<void()> onTimer, int milliseconds)
    : state_(std::make_shared<TState>()) {
    state_->OnTimer = std::move(onTimer);
    state_->Interval = milliseconds;
    thread_ = std::thread([state = state_] { Run(*state); });
}

THxIntervalProcessor::~THxIntervalProcessor() {
    Set(&TState::Ended, true);
    // The timer's own callback may destroy the object, and a thread can't join itself. It goes on
    // with its own reference to the state and finds Ended set.
    if (thread_.get_id() == std::this_thread::get_id()) thread_.detach();
    else thread_.join();
}

template <class T>
void THxIntervalProcessor::Set(T TState::*setting, T value) {
    std::lock_guard guard(state_->Lock);
    // Setting the same value again is no change, so the running interval goes on.
    if ((*state_).*setting == value) return;
    (*state_).*setting = value;
    ++state_->Changes;
    state_->Changed.notify_all();
}

void THxIntervalProcessor::SetInterval(int milliseconds) { Set(&TState::Interval, milliseconds); }
void THxIntervalProcessor::SetEnabled(bool value) { Set(&TState::Enabled, value); }

void THxIntervalProcessor::Run(TState& state) {
    std::unique_lock guard(state.Lock);
    while (!state.Ended) {
        // Compares with the count at the start of the wait, so any change ends it and the loop
        // reads the settings afresh. With 1000 ms, a change to 200 after 600 ms leads to a call at
        // about 800.
        auto isChanged = [&, changes = state.Changes] { return state.Changes != changes; };
        if (state.Interval <= 0 || !state.Enabled) {
            state.Changed.wait(guard, isChanged);
        } else if (!state.Changed.wait_for(guard, std::chrono::milliseconds(state.Interval), isChanged)) {
            // Unlocked, so that OnTimer may change the settings. The next interval begins after it
            // returns.
            guard.unlock();
            try {
                state.OnTimer();
            } catch (...) {
                THxLogger::Instance().LogException("A timer failed", std::current_exception());
                return;
            }
            guard.lock();
        }
    }
}

}  // namespace lumaris
