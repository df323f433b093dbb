#include "transport/VioHandler.h"

namespace lumaris {

TQVVioHandler::TQVVioHandler(std::string hostname, int port, std::shared_ptr<TQVIOHandler> handler, THttpOptions http,
                             TProxyOptions proxy, TSSLOptions ssl, TSSHOptions ssh, TIPVersion version)
    : hostname_(std::move(hostname)),
      port_(port),
      handler_(std::move(handler)),
      http_(std::move(http)),
      proxy_(std::move(proxy)),
      ssl_(std::move(ssl)),
      ssh_(std::move(ssh)),
      version_(version) {
    if (!handler_) throw EAssertionFailed("A handler transport needs its handler");
}

TQVVioHandler::~TQVVioHandler() { Close(); }

void TQVVioHandler::Connect() {
    Reset();
    connected_ = false;
    connection_.reset();
    connection_ = handler_->Connect(hostname_, port_, http_, proxy_, ssl_, ssh_, version_);
    connected_ = true;
    if (timeout_ > 0) connection_->SetTimeout(timeout_);
}

void TQVVioHandler::CloseSocket() {
    if (connected_.exchange(false)) connection_->Disconnect();
}

void TQVVioHandler::SetReceiveTimeout(int seconds) {
    if (connection_) connection_->SetTimeout(seconds);
    else timeout_ = seconds;
}

size_t TQVVioHandler::ReadNoWait(std::span<uint8_t> buffer) {
    size_t count = connection_ ? connection_->ReadNoWait(buffer) : 0;
    if (count == 0 && !buffer.empty()) connected_ = false;
    return count;
}

size_t TQVVioHandler::WriteNoWait(TByteView bytes) {
    size_t count = connection_ ? connection_->Write(bytes) : 0;
    if (count < bytes.size()) connected_ = false;
    return count;
}

bool TQVVioHandler::WaitForData(int milliseconds) {
    return HasBufferedData() || (connection_ && connection_->WaitForData(milliseconds));
}

void TQVVioHandler::BeginRead(std::span<uint8_t>, std::function<void()>) { throw EError("Input/Output error"); }
size_t TQVVioHandler::EndRead() { throw EError("Input/Output error"); }

}  // namespace lumaris
