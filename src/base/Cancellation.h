// A way to call off a long operation from another thread.
#pragma once

#include <exception>
#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include "base/Errors.h"
#include "base/Waiting.h"

namespace lumaris {

// Several failures as one: their messages line by line.
class AggregateException : public EError {
public:
    explicit AggregateException(std::vector<std::exception_ptr> inner);
    const std::vector<std::exception_ptr>& InnerExceptions() const { return inner_; }

private:
    std::vector<std::exception_ptr> inner_;
};

// Operations that can be called off take a pointer to one; null means that they can't be.
// Any thread may call anything.
class THxCancellationToken {
public:
    static constexpr bool CanBeCanceled = true;
    bool IsCancellationRequested() const;
    void ThrowIfCancellationRequested() const;  // OperationCanceledException "Operation canceled"

    // Runs the callbacks in the order of their registration. What they raise is collected
    // and raised at the end as AggregateException. Further calls do nothing.
    void Cancel();

    // Calls the callback when the token is cancelled; at once when it is already. The
    // number that it returns takes it back. Of callbacks with the same identity only the first
    // one counts, whose number they share; null has none.
    int Register(std::function<void()> callback, const void* identity = nullptr);
    // One that runs on another thread has returned then: so a callback may use what goes next.
    void Unregister(int number);

    // Waits for a cancellation, which it raises. Returns when the time (-1: no limit) is up.
    void Wait(int milliseconds);

    // Makes the token new again.
    void Reset();

private:
    std::recursive_mutex running_;  // held while callbacks run; taken first
    mutable std::mutex lock_;
    bool cancelled_ = false;
    int lastNumber_ = 0;
    struct TCallback {
        int Number;
        std::function<void()> Call;
        const void* Identity;
    };
    std::vector<TCallback> callbacks_;
    TEvent event_;
};

}  // namespace lumaris
