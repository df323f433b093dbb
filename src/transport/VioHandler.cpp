/*
 * Runs a stream over a connection that a user-supplied handler opens, instead of over a socket of
 * its own. Connect obtains connection_ from the handler, and reads and writes pass through
 * Guarded, which turns exceptions into recorded errors. state_ goes from Closed to Open, perhaps
 * to Failed, and back to Closed.
 */
#include "transport/VioHandler.h"

#include <cerrno>

namespace lumaris {

TQVVioHandler::TQVVioHandler(TIOTarget target, std::shared_ptr<TQVIOHandler> handler)
    : target_(std::move(target)), handler_(std::move(handler)) {
    if (!handler_) throw EAssertionFailed("A handler transport needs its handler");
}

TQVVioHandler::~TQVVioHandler() { CloseForGood(); }

void TQVVioHandler::Connect() {
    Reset();
    state_ = TState::Closed;
    connection_.reset();
    connecting_.Reset();
    connection_ = handler_->Connect(target_, connecting_);
    if (timeout_) connection_->SetTimeout(*timeout_);
    if (sendTimeout_ > 0) connection_->SetSendTimeout(sendTimeout_);
    // Set before the check below. A close cancels first and looks at state_ second, so either it
    // sees Open and disconnects, or the check here sees the cancellation.
    state_ = TState::Open;
    // A close that came too late to end the opening.
    if (connecting_.IsCancellationRequested()) {
        CloseSocket();
        connecting_.ThrowIfCancellationRequested();
    }
}

void TQVVioHandler::CloseSocket() {
    connecting_.Cancel();
    // The exchange lets one caller disconnect, also after a failure. connection_ itself stays,
    // since another thread may still be using it.
    if (state_.exchange(TState::Closed) != TState::Closed) connection_->Disconnect();
}

void TQVVioHandler::SetReceiveTimeout(int seconds) {
    if (connection_) connection_->SetTimeout(seconds);
    else timeout_ = seconds;
}

void TQVVioHandler::SetSendTimeout(int seconds) {
    sendTimeout_ = seconds;
    if (connection_) connection_->SetSendTimeout(seconds);
}

// A read may be tried again when it took too long. A write may not: who knows how much of it is
// gone.
template <class F>
size_t TQVVioHandler::Guarded(TDirection direction, size_t wanted, F transfer) {
    ClearError(direction);
    size_t count = 0;
    bool isPause = false;
    try {
        count = transfer();
    } catch (const SocketException& error) {
        isPause = error.ErrorCode() == EAGAIN && direction == Receiving;
        SetError(direction, error.ErrorCode(), error.what());
    } catch (const std::exception& error) { SetError(direction, 0, error.what()); }
    TState open = TState::Open;
    // Changes Open and nothing else, so a Closed set by another thread meanwhile isn't
    // overwritten.
    if (count < wanted && !isPause) state_.compare_exchange_strong(open, TState::Failed);
    return count;
}

size_t TQVVioHandler::ReadNoWait(std::span<uint8_t> buffer) {
    // An empty buffer would yield 0 bytes, which Guarded would take for the end of the stream.
    if (!connection_ || buffer.empty()) return 0;
    return Guarded(Receiving, 1, [&] { return connection_->ReadNoWait(buffer); });
}

size_t TQVVioHandler::WriteNoWait(TByteView bytes) {
    if (!connection_) return 0;
    return Guarded(Sending, bytes.size(), [&] { return connection_->Write(bytes); });
}

bool TQVVioHandler::WaitForData(int milliseconds) {
    return HasBufferedData() || (connection_ && connection_->WaitForData(milliseconds));
}

void TQVVioHandler::BeginRead(std::span<uint8_t>, std::function<void()>) { throw EError("Input/Output error"); }
size_t TQVVioHandler::EndRead() { throw EError("Input/Output error"); }

}  // namespace lumaris
