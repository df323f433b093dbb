// Calls that run on a thread of their own: deferred ones, and those of a timer.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "base/HxTypes.h"

namespace lumaris {

// Runs posted calls one at a time, in their order, on one thread of the process, which starts
// with the first of them. What a call raises is logged, and the next one runs.
//
// Does nothing when a call of the same owner and kind waits already; kind 0 never does that. So
// a burst of arrivals leaves one notification.
void PostAsyncEvent(const void* owner, int kind, std::function<void()> call);
// Forgets the owner's calls and waits for one that runs, unless it is called from inside it.
// REQUIRES: the caller holds no lock that such a call may wait for.
void RemoveAsyncEvents(const void* owner);
// Whether the caller runs on the thread of posted calls: all others wait for him.
bool IsAsyncEventThread();

// The events of one object. When they have ended, nothing calls into it any more. Any thread may
// call anything.
class TEventCalls {
public:
    TEventCalls() = default;
    ~TEventCalls() { End(); }
    TEventCalls(const TEventCalls&) = delete;
    TEventCalls& operator=(const TEventCalls&) = delete;

    // Makes the call where the mode says: posted (ecAsynchronous; `kind` as above); posted too,
    // while the caller waits for it and gets what it raises (ecSynchronous); or here.
    void Call(THxEventCallMode mode, int kind, std::function<void()> call);
    // Does with posted calls as RemoveAsyncEvents does. Who waits for one that is forgotten goes on.
    void End();

private:
    std::mutex lock_;
    bool ended_ = false;
};

// Calls OnTimer again and again, on a thread of its own. An exception from there is logged and
// ends the timer for good.
class THxIntervalProcessor {
public:
    explicit THxIntervalProcessor(std::function<void()> onTimer, int milliseconds = 1000);
    // Waits for a call that runs, unless it comes from there.
    ~THxIntervalProcessor();

    // Each change starts the interval anew.
    void SetInterval(int milliseconds);  // 0 stops the timer
    void SetEnabled(bool value);

private:
    struct TState {
        std::mutex Lock;
        std::condition_variable Changed;
        std::function<void()> OnTimer;
        int Interval = 1000;
        bool Enabled = true;
        bool Ended = false;
        int Changes = 0;
    };
    static void Run(TState& state);
    template <class T>
    void Set(T TState::*setting, T value);

    std::shared_ptr<TState> state_;  // a thread that destroys its own timer outlives it
    std::thread thread_;
};

}  // namespace lumaris
