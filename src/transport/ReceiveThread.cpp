#include "transport/ReceiveThread.h"

#include "transport/Vio.h"

namespace lumaris {

TReceiveThread::TReceiveThread(TQVVio& vio) : vio_(vio) {
    std::lock_guard guard(lock_);  // Run begins with this lock: so it sees thread_ set
    thread_ = std::thread([this] { Run(); });
}

void TReceiveThread::Stop() {
    Terminate();
    thread_.join();
}

bool TReceiveThread::Request(std::function<void()> callback, std::span<uint8_t> buffer) {
    std::lock_guard guard(lock_);
    if (callback_) return false;
    callback_ = std::move(callback);
    buffer_ = buffer;
    changed_.notify_all();
    return true;
}

bool TReceiveThread::Cancel(std::span<uint8_t>* buffer) {
    std::lock_guard running(callbackLock_);
    std::lock_guard guard(lock_);
    if (!callback_) return false;
    callback_ = nullptr;
    if (buffer) *buffer = buffer_;
    return true;
}

void TReceiveThread::Terminate() {
    std::lock_guard guard(lock_);
    terminated_ = true;
    changed_.notify_all();
}

bool TReceiveThread::Finished() const {
    std::lock_guard guard(lock_);
    return finished_;
}

void TReceiveThread::Run() {
    auto stopped = [this] { return terminated_ || vio_.IsClosed(); };
    try {
        while (true) {
            {
                std::unique_lock guard(lock_);
                changed_.wait(guard, [&] { return callback_ || stopped(); });
                if (stopped()) break;
            }
            if (!vio_.WaitForData(-1)) break;
            std::lock_guard running(callbackLock_);
            std::unique_lock guard(lock_);
            if (stopped()) break;
            std::function<void()> callback = callback_;
            guard.unlock();
            if (callback) callback();
        }
    } catch (...) {
        // The requester sees a closed transport.
    }
    vio_.Close();
    std::lock_guard guard(lock_);
    callback_ = nullptr;
    finished_ = true;
}

}  // namespace lumaris
