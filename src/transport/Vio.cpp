/*
 * Implements what streams have in common: buffered reading, complete writing, the record of
 * failures and an orderly close. Read and Write loop over ReadNoWait and WriteNoWait of the
 * derived class, which report failures through SetError. Close ends the socket through
 * CloseSocket, stops the receiver and then calls the close event. Reset has to run before a closed
 * stream is used again.
 */
#include "transport/Vio.h"

#include <chrono>
#include <thread>

#include "transport/AsyncReceiver.h"

namespace lumaris {

namespace {

constexpr size_t BufferSize = 32768;
constexpr size_t LargeRead = 2048;  // from here on bytes go straight to the caller

}  // namespace

TQVVio::TQVVio() : receiver_(std::make_unique<TAsyncReceiver>(*this)) {}
TQVVio::~TQVVio() { receiver_->Stop(); }

void TQVVio::Reset() {
    closed_ = false;
    bufferCount_ = bufferPosition_ = 0;
    ClearError(Receiving);
    ClearError(Sending);
}

void TQVVio::Close() {
    // Whoever comes second does no more than wait for the receiver, so the socket is ended and the
    // event called once for each opening.
    if (closed_.exchange(true)) return receiver_->Stop();
    CloseSocket();
    receiver_->Stop();

    std::function<void(TQVVio&)> event;
    {
        std::lock_guard guard(lock_);
        // Taking the event out under the lock ensures a single call. It runs after the lock is
        // released, so a handler may set a new event or connect again without holding up other
        // threads.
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

// Moves the caller's view forward along with the position. With 100 bytes buffered and 60 wanted,
// the position becomes 60 and 40 bytes stay for the next call.
size_t TQVVio::TakeBuffered(std::span<uint8_t>& buffer) {
    size_t count = std::min(buffer.size(), bufferCount_ - bufferPosition_);
    std::copy_n(buffer_.get() + bufferPosition_, count, buffer.data());
    buffer = buffer.subspan(count);
    bufferPosition_ += count;
    if (bufferPosition_ == bufferCount_) bufferPosition_ = bufferCount_ = 0;
    return count;
}

// For 5000 bytes with 100 buffered, the remaining 4900 are received straight into the caller's
// memory. If 3000 arrive, the last 1900 go through the buffer, which may then hold more than was
// asked for. Refilling loses nothing, as the loop is entered after the buffer was emptied.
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
            // A recorded failure ends the loop at once. Otherwise the third empty send in a row
            // does, after two pauses of 10 ms; any progress starts the count again.
            if (failed_[Sending] || --tries == 0) break;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }
    return sent;
}

void TQVVio::ClearError(TDirection direction) {
    // Tested without the lock, which keeps the usual case cheap, as this runs at every read and
    // write.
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
    // The directions are 0 and 1, so the subtraction gives the other one. If the latest failure
    // has been cleared, an older one of the other direction still counts; with neither, the record
    // is empty.
    return failures_[failed_[lastFailed_] ? lastFailed_ : Receiving + Sending - lastFailed_];
}

int TQVVio::GetLastError() const { return LastFailure().Code; }
std::string TQVVio::GetLastErrorMessage() const { return LastFailure().Message; }

void TQVVio::RaiseLastError() const {
    TFailure failure = LastFailure();
    throw SocketException(failure.Message, failure.Code);
}

void TQVVio::RaiseReadError() const {
    std::lock_guard guard(errorLock_);
    const TFailure& failure = failures_[Receiving];
    if (failed_[Receiving]) throw SocketException(failure.Message, failure.Code);
}

// Being called when there is data

void TQVVio::BeginRead(std::span<uint8_t> buffer, std::function<void()> callback) {
    receiver_->BeginRead(buffer, std::move(callback));
}
size_t TQVVio::EndRead() { return receiver_->EndRead(); }
void TQVVio::SetAsyncReceive(bool value) { receiver_->SetAsyncReceive(value); }
bool TQVVio::GetAsyncReceive() const { return receiver_->GetAsyncReceive(); }
void TQVVio::TerminateAsyncThread() { receiver_->Terminate(); }

}  // namespace lumaris
