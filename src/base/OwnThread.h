// Whether a thread works for an object: then the object can't wait for it.
//
//   thread_ = std::thread([this] { TOwnThread own(this); Run(); });
//   ...
//   void Stop() { ask it to end; if (!TOwnThread::Of(this)) thread_.join(); }
#pragma once

namespace lumaris {

class TOwnThread {
public:
    explicit TOwnThread(const void* owner) : owner_(owner), outer_(innermost_) { innermost_ = this; }
    ~TOwnThread() { innermost_ = outer_; }
    TOwnThread(const TOwnThread&) = delete;
    TOwnThread& operator=(const TOwnThread&) = delete;

    static bool Of(const void* owner) {
        const TOwnThread* each = innermost_;
        while (each && each->owner_ != owner) each = each->outer_;
        return each != nullptr;
    }

private:
    const void* const owner_;
    const TOwnThread* const outer_;
    static inline thread_local const TOwnThread* innermost_ = nullptr;
};

}  // namespace lumaris
