/*
 * Lets one thread call off work that others poll for, wait on or attach callbacks to. Cancel sets
 * the flag and the event under lock_ but calls the callbacks after releasing it, so they may query
 * the token. It holds running_ all the while, which is what makes Unregister wait for them.
 */
#include "base/Cancellation.h"

#include <string>

namespace lumaris {

namespace {

std::string JoinMessages(const std::vector<std::exception_ptr>& failures) {
    std::string text;
    for (const std::exception_ptr& failure : failures) {
        if (!text.empty()) text += "\r\n";
        try {
            std::rethrow_exception(failure);
        } catch (const std::exception& error) { text += error.what(); } catch (...) {
            text += "Unknown error";
        }
    }
    return text;
}

}  // namespace

AggregateException::AggregateException(std::vector<std::exception_ptr> inner)
    : EError(JoinMessages(inner)), inner_(std::move(inner)) {}

bool THxCancellationToken::IsCancellationRequested() const {
    std::lock_guard guard(lock_);
    return cancelled_;
}

void THxCancellationToken::ThrowIfCancellationRequested() const {
    if (IsCancellationRequested()) throw OperationCanceledException("Operation canceled");
}

void THxCancellationToken::Cancel() {
    // Recursive, so that a callback may itself call Cancel or Unregister.
    std::lock_guard running(running_);
    decltype(callbacks_) callbacks;
    {
        std::lock_guard guard(lock_);
        if (cancelled_) return;
        cancelled_ = true;
        // Taking the list out keeps the loop below valid when a callback registers or unregisters
        // others.
        callbacks.swap(callbacks_);
        event_.Set();
    }
    std::vector<std::exception_ptr> failures;
    for (TCallback& callback : callbacks) {
        try {
            callback.Call();
        } catch (...) { failures.push_back(std::current_exception()); }
    }
    if (!failures.empty()) throw AggregateException(std::move(failures));
}

int THxCancellationToken::Register(std::function<void()> callback, const void* identity) {
    {
        std::lock_guard guard(lock_);
        if (!cancelled_) {
            for (const TCallback& other : callbacks_)
                if (identity && other.Identity == identity) return other.Number;
            callbacks_.push_back({++lastNumber_, std::move(callback), identity});
            return lastNumber_;
        }
    }
    // Called without a lock, and what it raises goes straight to the caller. Numbers start at 1,
    // so passing this 0 to Unregister removes nothing.
    callback();
    return 0;
}

void THxCancellationToken::Unregister(int number) {
    // Don't call this while holding a lock that a running callback needs: both would wait forever.
    std::lock_guard running(running_);
    std::lock_guard guard(lock_);
    std::erase_if(callbacks_, [number](const TCallback& callback) { return callback.Number == number; });
}

void THxCancellationToken::Wait(int milliseconds) {
    event_.WaitFor(milliseconds);
    ThrowIfCancellationRequested();
}

void THxCancellationToken::Reset() {
    std::lock_guard guard(lock_);
    cancelled_ = false;
    callbacks_.clear();
    event_.Reset();
}

}  // namespace lumaris
