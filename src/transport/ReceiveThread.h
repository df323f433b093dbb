// The thread of a TAsyncReceiver. It serves requests one after the other until the
// transport closes.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <span>
#include <thread>

namespace lumaris {

class TQVVio;

class TReceiveThread {
public:
    explicit TReceiveThread(TQVVio& vio);
    // REQUIRES: Stop has been called.
    ~TReceiveThread() = default;

    // Calls `callback` whenever data is waiting, until Cancel. False when there is a
    // request already.
    bool Request(std::function<void()> callback, std::span<uint8_t> buffer);
    // Ends the request and hands back its buffer; false when there is none. A callback
    // that runs on the thread has returned then, unless this is called from it.
    bool Cancel(std::span<uint8_t>* buffer = nullptr);

    void Terminate();
    void Stop();  // and waits for the end of the thread; REQUIRES: not IsCurrent()
    bool Finished() const;
    bool IsCurrent() const { return thread_.get_id() == std::this_thread::get_id(); }

private:
    void Run();

    TQVVio& vio_;
    std::recursive_mutex callbackLock_;  // held while the callback runs; taken first
    mutable std::mutex lock_;            // guards all below
    std::condition_variable changed_;
    std::function<void()> callback_;
    std::span<uint8_t> buffer_;
    bool terminated_ = false;
    bool finished_ = false;
    std::thread thread_;
};

}  // namespace lumaris
