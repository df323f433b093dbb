// Being called when a transport has data: a thread that sleeps until somebody asks, waits
// for data, and calls back. Every transport has a receiver, few ever start its thread.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <span>

namespace lumaris {

class TQVVio;
class TReceiveThread;

// The functions are those of TQVVio, which says what they do.
class TAsyncReceiver {
public:
    explicit TAsyncReceiver(TQVVio& vio) : vio_(vio) {}
    ~TAsyncReceiver() { Stop(); }
    TAsyncReceiver(const TAsyncReceiver&) = delete;
    TAsyncReceiver& operator=(const TAsyncReceiver&) = delete;

    void BeginRead(std::span<uint8_t> buffer, std::function<void()> callback);
    size_t EndRead();
    void SetAsyncReceive(bool value);
    bool GetAsyncReceive() const { return asyncReceive_; }

    // Asks the thread to end, which closes the transport.
    void Terminate();
    // And waits for its end. Called on the thread itself it does neither: that one stays
    // until the next Stop.
    void Stop();

private:
    std::shared_ptr<TReceiveThread> Thread();

    TQVVio& vio_;
    std::recursive_mutex lock_;
    std::shared_ptr<TReceiveThread> thread_;
    std::atomic<bool> asyncReceive_ = false;
};

}  // namespace lumaris
