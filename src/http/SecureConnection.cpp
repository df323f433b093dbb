#include "http/SecureConnection.h"

#include <cerrno>

#include "base/HxErrors.h"
#include "base/Text.h"
#include "http/ConnectionPool.h"

namespace lumaris {

std::shared_ptr<TQVIOHandler>& DefaultTlsHandler() {
    static std::shared_ptr<TQVIOHandler> handler;
    return handler;
}

bool operator==(const THxSecureConnectionParameters& a, const THxSecureConnectionParameters& b) {
    return a.ProxyOptions == b.ProxyOptions && a.SSLOptions == b.SSLOptions && a.MinPoolSize == b.MinPoolSize &&
           a.MaxPoolSize == b.MaxPoolSize && a.ConnectionLifetime == b.ConnectionLifetime && a.Port == b.Port &&
           a.IPVersion == b.IPVersion && a.IsSecure == b.IsSecure && a.AsyncReading == b.AsyncReading &&
           a.IOHandler == b.IOHandler && SameText(a.ConnectionGroupName, b.ConnectionGroupName) &&
           SameText(a.UserAgent, b.UserAgent) && SameText(a.BindAddress, b.BindAddress) &&
           SameText(a.HostName, b.HostName) && SameText(a.TunnelTo, b.TunnelTo);
}

THxSecureConnection::~THxSecureConnection() {
    try {
        Close();
    } catch (const std::exception&) {
        // Nobody is left who would care.
    }
}

void THxSecureConnection::Connect(const THxSecureConnectionParameters& parameters) {
    if (transport_) throw EError("Secure connection is already created");
    if (parameters.IsSecure) {
        auto ioHandler = parameters.IOHandler ? parameters.IOHandler : DefaultTlsHandler();
        if (!ioHandler) throw EError("Secure connection is not available");
        auto transport = std::make_unique<TQVVioHandler>(TIOTarget{.Hostname = parameters.HostName,
                                                                   .Port = parameters.Port,
                                                                   .IPVersion = parameters.IPVersion,
                                                                   .BindAddress = parameters.BindAddress,
                                                                   .Proxy = parameters.ProxyOptions,
                                                                   .SSL = parameters.SSLOptions},
                                                         ioHandler);
        handler_ = transport.get();
        transport_ = std::move(transport);
    } else {
        auto transport = std::make_unique<TQVVioTcp>(parameters.ProxyOptions, parameters.UserAgent, parameters.HostName,
                                                     parameters.Port, parameters.IPVersion);
        if (!parameters.BindAddress.empty()) {
            transport->SetBindAddress(parameters.BindAddress);
            transport->Bind();
        }
        transport_ = std::move(transport);
    }
    SetTimeout(parameters.Timeout);
}

void THxSecureConnection::ConnectOver(const THxSecureConnectionParameters& parameters,
                                      std::unique_ptr<TQVVio> transport) {
    if (!transport) throw EError("Invalid input arguments");
    if (parameters.IsSecure || transport_) return Connect(parameters);
    transport_ = std::move(transport);
    SetTimeout(parameters.Timeout);
}

void THxSecureConnection::Open() {
    openedAt_ = GetTickCount();
    if (!released_) transport_->Connect();
    valid_ = true;
    if (!released_) return;
    // The close came before the transport was able to notice.
    valid_ = false;
    transport_->Close();
    throw OperationCanceledException("Operation canceled");
}

std::shared_ptr<THxConnectionPool> THxSecureConnection::TakePool() {
    std::lock_guard guard(poolLock_);
    return std::exchange(pool_, {}).lock();
}

bool THxSecureConnection::IsPooled() {
    std::lock_guard guard(poolLock_);
    return !pool_.expired();
}

void THxSecureConnection::Close() {
    if (released_.exchange(true)) return;
    valid_ = false;
    if (auto pool = TakePool()) pool->GiveUpPlace();
    if (transport_) transport_->Close();
}

void THxSecureConnection::ReturnToPool() {
    if (auto pool = TakePool()) pool->PutConnection(shared_from_this());
    else Close();
}

bool THxSecureConnection::CheckIsValid() {
    try {
        valid_ = GetIsConnected() && transport_->GetConnected() && !WaitForData(0);
    } catch (const EError&) { valid_ = false; }
    return valid_;
}

void THxSecureConnection::SetIsSecure(bool value) {
    if (handler_ && handler_->GetIsSecure() != value) handler_->SetIsSecure(value);
}

std::shared_ptr<const THxSSLSessionInfo> THxSecureConnection::GetSessionInfo() const {
    return handler_ ? handler_->GetSessionInfo() : nullptr;
}

void THxSecureConnection::SetSessionInfo(std::shared_ptr<const THxSSLSessionInfo> session) {
    if (!session) throw EHxError(heInvalidInputArgs);
    if (!handler_) throw EHxError(heConnectionNotSecure);
    handler_->SetSessionInfo(std::move(session));
}

void THxSecureConnection::SetSessionInfoFrom(const THxSecureConnection& source) {
    if (!source.handler_) throw EHxError(heSourceConnectionNotSecure);
    if (auto session = source.GetSessionInfo()) SetSessionInfo(std::move(session));
}

void THxSecureConnection::SetTimeout(int seconds) {
    transport_->SetTimeout(seconds);
    transport_->SetSendTimeout(seconds);
}

size_t THxSecureConnection::ReadSome(std::span<uint8_t> buffer) {
    if (size_t buffered = BufferedCount()) buffer = buffer.first(std::min(buffer.size(), buffered));
    return Read(buffer);
}

void THxSecureConnection::SetOnAsyncReceive(std::function<void()> event) {
    bool on = event != nullptr;
    if (on) transport_->OnAsyncReceive = [event = std::move(event)](TQVVio&) { event(); };
    if (on || transport_->GetAsyncReceive()) transport_->SetAsyncReceive(on);
}

void THxSecureConnection::SetOnClose(std::function<void()> event) {
    transport_->SetOnClose(event ? [event = std::move(event)](TQVVio&) { event(); } : std::function<void(TQVVio&)>());
}

bool THxSecureConnection::SystemProxyFound() const {
    TQVVioTcp* tcp = Socket();
    return tcp && tcp->SystemProxyFound();
}

TQVVioTcp* THxSecureConnection::Socket() const {
    TQVVioTcp* tcp = transport_ ? transport_->GetTcp() : nullptr;
    return tcp && tcp->GetConnected() ? tcp : nullptr;
}

void THxSecureConnection::RaiseLastError() {
    if (!transport_->GetLastErrorMessage().empty()) transport_->RaiseLastError();
    throw SocketException("Error on data reading from the connection: \r\nAn existing connection was forcibly closed");
}

bool THxSecureConnection::WaitForData(int milliseconds) {
    return BufferedCount() > 0 || (transport_->GetConnected() && transport_->WaitForData(milliseconds));
}

void THxSecureConnection::InternalWrite(TByteView bytes) {
    if (!transport_) throw EAssertionFailed("A connection is written to before it is made");
    if (transport_->Write(bytes) < bytes.size()) RaiseLastError();
}

size_t THxSecureConnection::InternalRead(std::span<uint8_t> buffer) {
    if (deadline_.Passed() || (!deadline_.Never() && !transport_->WaitForData(deadline_.Left())))
        throw SocketException("Connection timed out", EAGAIN);
    size_t count = transport_->ReadNoWait(buffer);
    if (count == 0) transport_->RaiseReadError();
    return count;
}

THxSecureConnectionStream::THxSecureConnectionStream(THxSecureConnection* connection)
    : connection_(connection ? *connection : throw EAssertionFailed("QVSecureConnection")) {}

}  // namespace lumaris
