/*
 * Lends a transport a background thread that waits for data, while the data itself is read by
 * whoever calls EndRead. BeginRead leaves a buffer and a callback with the thread, and EndRead
 * takes the buffer back and fills it. The thread is made on first use and replaced once it has
 * finished.
 */
#include "transport/AsyncReceiver.h"

#include "transport/ReceiveThread.h"
#include "transport/Vio.h"

namespace lumaris {

std::shared_ptr<TReceiveThread> TAsyncReceiver::Thread() {
    std::lock_guard guard(lock_);
    if (thread_ && thread_->Finished()) Stop();
    if (!thread_) thread_ = std::make_shared<TReceiveThread>(vio_);
    return thread_;
}

void TAsyncReceiver::Stop() {
    std::shared_ptr<TReceiveThread> thread;
    {
        std::lock_guard guard(lock_);
        if (!thread_ || thread_->IsCurrent()) return;
        // Taken out under the lock but awaited after this block, so that a callback which needs
        // lock_ can still come to its end.
        thread.swap(thread_);
    }
    thread->Stop();
}

void TAsyncReceiver::Terminate() {
    std::lock_guard guard(lock_);
    if (thread_) thread_->Terminate();
}

void TAsyncReceiver::BeginRead(std::span<uint8_t> buffer, std::function<void()> callback) {
    if (!Thread()->Request(std::move(callback), buffer)) throw EError("Input/Output error");
}

size_t TAsyncReceiver::EndRead() {
    auto thread = Thread();
    std::span<uint8_t> buffer;
    if (!thread->Cancel(&buffer)) throw EError("Input/Output error");
    size_t count = vio_.GetConnected() ? vio_.ReadNoWait(buffer) : 0;
    // Nothing read means that the connection is over, so the thread has to end as well.
    if (count == 0) {
        thread->Terminate();
        if (!vio_.IsClosed() && !vio_.GetLastErrorMessage().empty()) vio_.RaiseLastError();
    }
    return count;
}

void TAsyncReceiver::SetAsyncReceive(bool value) {
    asyncReceive_ = value;
    if (value) {
        Thread()->Request(
            [this] {
                if (vio_.OnAsyncReceive) vio_.OnAsyncReceive(vio_);
            },
            {});
        return;
    }
    std::unique_lock guard(lock_);
    auto thread = thread_;
    guard.unlock();
    if (thread) thread->Cancel();
}

}  // namespace lumaris
