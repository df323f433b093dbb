// Whether something is still what it was, after somebody else's code has run.
//
// An object that calls out (an event, a hook), or that others rely on (a session), has a TEpoch.
// It renews it whenever what went before is over: closed, reopened, disconnected, connected again.
// Whoever must know takes a mark first and asks it afterwards:
//
//   auto mark = epoch_.Mark();
//   OnAfterFetch();                       // may close us, or destroy us
//   if (!mark.IsCurrent()) return;        // touches no member when we are gone
//
// Any thread may ask. An answer holds only as long as nobody renews meanwhile: where another
// thread may, ask under the lock that it takes for that.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace lumaris {

class TEpoch {
    using TState = std::atomic<uint64_t>;

public:
    class TMark {
    public:
        TMark() = default;  // of nothing: never current
        bool IsCurrent() const { return state_ && state_->load(std::memory_order_acquire) == number_; }

    private:
        friend class TEpoch;
        explicit TMark(std::shared_ptr<const TState> state) : state_(std::move(state)), number_(*state_) {}

        std::shared_ptr<const TState> state_;
        uint64_t number_ = 0;
    };

    TEpoch() = default;
    ~TEpoch() { Renew(); }
    TEpoch(const TEpoch&) = delete;
    TEpoch& operator=(const TEpoch&) = delete;

    TMark Mark() const { return TMark(state_); }
    void Renew() noexcept { state_->fetch_add(1, std::memory_order_acq_rel); }

private:
    const std::shared_ptr<TState> state_ = std::make_shared<TState>(0);
};

}  // namespace lumaris
