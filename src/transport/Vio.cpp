#include "transport/Vio.h"

#include <chrono>
#include <thread>

#include "transport/ReceiveThread.h"

namespace lumaris {

namespace {

constexpr size_t BufferSize = 32768;
constexpr size_t LargeRead = 2048;  // from here on bytes go straight to the caller

}  // namespace

TQVVio::TQVVio() = default;
TQVVio::~TQVVio() { StopReceiveThread(); }

void TQVVio::Reset() {
    closed_ = false;
    bufferCount_ = bufferPosition_ = 0;
    ClearError(Receiving);
    ClearError(Sending);
}

void TQVVio::Close() {
    if (closed_.exchange(true)) return StopReceiveThread();
    CloseSocket();
    StopReceiveThread();

    std::function<void(TQVVio&)> event;
    {
        std::lock_guard guard(lock_);
        event.swap(onClose_);
    }
    try {
        if (event) event(*this);
    } catch (...) {
        // The stream is closed all the same.
    }
}

std::function<void(TQVVio&)> TQVVio::SetOnClose(std::function<void(TQVVio&)> event) {
    std::lock_guard guard(lock_);
    return std::exchange(onClose_, std::move(event));
}

size_t TQVVio::TakeBuffered(std::span<uint8_t>& buffer) {
    size_t count = std::min(buffer.size(), bufferCount_ - bufferPosition_);
    std::copy_n(buffer_.get() + bufferPosition_, count, buffer.data());
    buffer = buffer.subspan(count);
    bufferPosition_ += count;
    if (bufferPosition_ == bufferCount_) bufferPosition_ = bufferCount_ = 0;
    return count;
}

size_t TQVVio::Read(std::span<uint8_t> buffer) {
    size_t result = TakeBuffered(buffer);
    while (!buffer.empty()) {
        if (buffer.size() < LargeRead) {
            if (!buffer_) buffer_ = std::make_unique_for_overwrite<uint8_t[]>(BufferSize);
            bufferCount_ = ReadNoWait({buffer_.get(), BufferSize});
            if (bufferCount_ == 0) break;
            result += TakeBuffered(buffer);
        } else {
            size_t count = ReadNoWait(buffer);
            if (count == 0) break;
            result += count;
            buffer = buffer.subspan(count);
        }
    }
    return result;
}

// A send that moves nothing and names no error is tried three times in a row.
size_t TQVVio::Write(TByteView bytes) {
    size_t sent = 0;
    int tries = 3;
    while (sent < bytes.size()) {
        size_t count = WriteNoWait(bytes.subspan(sent));
        sent += count;
        if (count > 0) {
            tries = 3;
        } else {
            if (failed_[Sending] || --tries == 0) break;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
    return sent;
}

void TQVVio::ClearError(TDirection direction) {
    if (!failed_[direction]) return;
    std::lock_guard guard(errorLock_);
    failures_[direction] = {};
    failed_[direction] = false;
}

void TQVVio::SetError(TDirection direction, int code, std::string message) {
    std::lock_guard guard(errorLock_);
    failures_[direction] = {code, std::move(message)};
    failed_[direction] = true;
    lastFailed_ = direction;
}

TQVVio::TFailure TQVVio::LastFailure() const {
    std::lock_guard guard(errorLock_);
    return failures_[failed_[lastFailed_] ? lastFailed_ : Receiving + Sending - lastFailed_];
}

int TQVVio::GetLastError() const { return LastFailure().Code; }
std::string TQVVio::GetLastErrorMessage() const { return LastFailure().Message; }

void TQVVio::RaiseLastError() const {
    TFailure failure = LastFailure();
    throw SocketException(failure.Message, failure.Code);
}

std::shared_ptr<TReceiveThread> TQVVio::ReceiveThread() {
    std::lock_guard guard(lock_);
    if (receiveThread_ && receiveThread_->Finished()) StopReceiveThread();
    if (!receiveThread_) receiveThread_ = std::make_shared<TReceiveThread>(*this);
    return receiveThread_;
}

// A thread can't wait for itself: closed from its own callback, it stays until the
// next Close or the destructor.
void TQVVio::StopReceiveThread() {
    std::shared_ptr<TReceiveThread> thread;
    {
        std::lock_guard guard(lock_);
        if (!receiveThread_ || receiveThread_->IsCurrent()) return;
        thread.swap(receiveThread_);
    }
    thread->Stop();
}

void TQVVio::TerminateAsyncThread() {
    std::lock_guard guard(lock_);
    if (receiveThread_) receiveThread_->Terminate();
}

void TQVVio::BeginRead(std::span<uint8_t> buffer, std::function<void()> callback) {
    if (!ReceiveThread()->Request(std::move(callback), buffer)) throw EError("Input/Output error");
}

size_t TQVVio::EndRead() {
    auto thread = ReceiveThread();
    std::span<uint8_t> buffer;
    if (!thread->Cancel(&buffer)) throw EError("Input/Output error");
    size_t count = GetConnected() ? ReadNoWait(buffer) : 0;
    if (count == 0) {
        thread->Terminate();
        if (!closed_ && !GetLastErrorMessage().empty()) RaiseLastError();
    }
    return count;
}

void TQVVio::SetAsyncReceive(bool value) {
    asyncReceive_ = value;
    if (value) {
        ReceiveThread()->Request(
            [this] {
                if (OnAsyncReceive) OnAsyncReceive(*this);
            },
            {});
        return;
    }
    std::unique_lock guard(lock_);
    auto thread = receiveThread_;
    guard.unlock();
    if (thread) thread->Cancel();
}

}  // namespace lumaris
