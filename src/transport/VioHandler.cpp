#include "transport/VioHandler.h"

#include <cerrno>

namespace lumaris {

TQVVioHandler::TQVVioHandler(TIOTarget target, std::shared_ptr<TQVIOHandler> handler)
    : target_(std::move(target)), handler_(std::move(handler)) {
    if (!handler_) throw EAssertionFailed("A handler transport needs its handler");
}

TQVVioHandler::~TQVVioHandler() { Close(); }

void TQVVioHandler::Connect() {
    Reset();
    connected_ = false;
    connection_.reset();
    connecting_.Reset();
    connection_ = handler_->Connect(target_, connecting_);
    if (timeout_) connection_->SetTimeout(*timeout_);
    connected_ = true;
    // A close that came too late to end the opening.
    if (connecting_.IsCancellationRequested()) {
        CloseSocket();
        connecting_.ThrowIfCancellationRequested();
    }
}

void TQVVioHandler::CloseSocket() {
    connecting_.Cancel();
    if (connected_.exchange(false)) connection_->Disconnect();
}

void TQVVioHandler::SetReceiveTimeout(int seconds) {
    if (connection_) connection_->SetTimeout(seconds);
    else timeout_ = seconds;
}

template <class F>
size_t TQVVioHandler::Guarded(TDirection direction, F transfer) {
    ClearError(direction);
    try {
        return transfer();
    } catch (const SocketException& error) {
        if (error.ErrorCode() != EAGAIN) connected_ = false;
        SetError(direction, error.ErrorCode(), error.what());
    } catch (const std::exception& error) {
        connected_ = false;
        SetError(direction, 0, error.what());
    }
    return 0;
}

size_t TQVVioHandler::ReadNoWait(std::span<uint8_t> buffer) {
    if (!connection_ || buffer.empty()) return 0;
    return Guarded(Receiving, [&] {
        size_t count = connection_->ReadNoWait(buffer);
        if (count == 0) connected_ = false;
        return count;
    });
}

size_t TQVVioHandler::WriteNoWait(TByteView bytes) {
    if (!connection_) return 0;
    return Guarded(Sending, [&] {
        size_t count = connection_->Write(bytes);
        if (count < bytes.size()) connected_ = false;
        return count;
    });
}

bool TQVVioHandler::WaitForData(int milliseconds) {
    return HasBufferedData() || (connection_ && connection_->WaitForData(milliseconds));
}

void TQVVioHandler::BeginRead(std::span<uint8_t>, std::function<void()>) { throw EError("Input/Output error"); }
size_t TQVVioHandler::EndRead() { throw EError("Input/Output error"); }

}  // namespace lumaris
