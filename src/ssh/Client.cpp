#include "ssh/Client.h"

#include <sys/socket.h>

#include "http/Tunnel.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {
constexpr int DefaultBufferSize = 32768;
}  // namespace

void THxSSHClient::SetSettings(THxSSHClientSettings settings) {
    std::lock_guard guard(lock_);
    if (GetConnected()) throw EHxError(heClientOpened);
    auto trim = [](std::string& text) { text = std::string(Trim(text)); };
    trim(settings.HostName);
    trim(settings.BindAddress);
    trim(settings.Connection.User);
    trim(settings.Connection.Password);
    if (settings.HostName.empty()) settings.HostName = "localhost";
    if (settings.Port == 0) settings.Port = 22;
    settings.Connection.RekeyLimit = ParseSize(AsciiUpper(Trim(settings.RekeyLimit)));
    // A percentage, whatever is given.
    settings.Connection.MsgIgnoreRate = std::abs(settings.Connection.MsgIgnoreRate % 101);
    settings_ = std::move(settings);
}

void THxSSHClient::SetSocketBufferSizes(int receive, int send) {
    std::lock_guard guard(lock_);
    settings_.SocketReceiveBufferSize = receive;
    settings_.SocketSendBufferSize = send;
    TQVVioTcp* tcp = GetConnected() ? connection_->GetTcp() : nullptr;
    if (tcp && receive > 0) tcp->SetReceiveBufferSize(receive);
    if (tcp && send > 0) tcp->SetSendBufferSize(send);
}

void THxSSHClient::Connect(const TDeadline& deadline, THxCancellationToken* token) {
    std::lock_guard guard(lock_);
    if (GetConnected()) return;
    Close();
    if (BeforeConnect) BeforeConnect();
    acceptedKey_ = nullptr;
    const int limit = deadline.Left();
    try {
        DoConnect(deadline, token);
    } catch (const EError& error) {
        // While somebody looked at the new key, the server may have lost its patience, or the
        // time may have run out.
        const auto* refusal = dynamic_cast<const EHxError*>(&error);
        if (!acceptedKey_ || (refusal && refusal->ErrorCode() == heAuthenticationFailed)) throw;
        if (token && token->IsCancellationRequested()) throw;
        const int64_t left = std::min<int64_t>(limit, deadline.Left() + thinkingTime_);
        if (!deadline.Never() && left < 1000) throw;
        DoConnect(deadline.Never() ? deadline : TDeadline::After(left), token);
    }
    if (AfterConnect) AfterConnect();
}

std::shared_ptr<TQVVio> THxSSHClient::OpenVio(const TDeadline& deadline, THxCancellationToken* token,
                                              int& registration) const {
    const THxSSHClientSettings& s = settings_;
    std::shared_ptr<TQVVio> vio;
    std::shared_ptr<TQVVioTcp> tcp;
    if (s.Http.Enabled) vio = std::make_shared<TQVVioHttp>(nullptr, s.Http, s.Proxy, s.HostName, s.Port, s.IPVersion);
    else vio = tcp = std::make_shared<TQVVioTcp>(s.Proxy, "", s.HostName, s.Port, s.IPVersion);
    if (!deadline.Never()) vio->SetConnectionTimeout(std::max(1, (deadline.Left() + 999) / 1000));
    if (token) registration = token->Register([vio] { vio->Close(); });
    if (tcp && s.SocketReceiveBufferSize != DefaultBufferSize) tcp->SetReceiveBufferSize(s.SocketReceiveBufferSize);
    if (tcp && s.SocketSendBufferSize != DefaultBufferSize) tcp->SetSendBufferSize(s.SocketSendBufferSize);
    if (tcp && !s.BindAddress.empty()) {
        tcp->SetBindAddress(s.BindAddress);
        tcp->Bind();
    }
    vio->Connect();
    if (tcp) tcp->SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, s.TCPKeepAlive);
    if (token) token->ThrowIfCancellationRequested();
    return vio;
}

void THxSSHClient::DoConnect(const TDeadline& deadline, THxCancellationToken* token) {
    TSshConnectionParameters parameters = settings_.Connection;
    if (parameters.User.empty()) throw EHxError(heEmptyUsername);
    if (acceptedKey_) parameters.HostKey = acceptedKey_;
    if (auto validate = parameters.OnServerKeyValidate) {
        parameters.OnServerKeyValidate = [this, validate](const TKeyRef& key) {
            const uint64_t start = GetTickCount();
            if (!validate(key)) return false;
            thinkingTime_ = int64_t(GetTickCount() - start);
            acceptedKey_ = key;
            return true;
        };
    }
    if (!parameters.OnRemoteChannelOpen) {
        parameters.OnRemoteChannelOpen = [this](TSsh2Connection& connection, const TChannelRequest& request) {
            ForwardLocally(connection, request);
        };
    }
    auto connection = std::make_shared<TSsh2Connection>(std::move(parameters));
    struct TRegistration {
        THxCancellationToken* Token;
        int Number = 0;
        ~TRegistration() {
            if (Token) Token->Unregister(Number);
        }
    } registration{token};
    try {
        connection->Open(OpenVio(deadline, token, registration.Number), deadline);
    } catch (...) {
        authMethods_ = connection->AuthMethods();
        throw;
    }
    connection_ = std::move(connection);
}

void THxSSHClient::Disconnect() {
    if (GetConnected() && BeforeDisconnect) BeforeDisconnect();
    Close();
}

void THxSSHClient::Close() {
    std::unique_lock guard(lock_);
    auto connection = std::move(connection_);
    guard.unlock();
    if (connection) connection->Disconnect();
    flows_.StopAll();
}

void THxSSHClient::ForwardLocally(TSsh2Connection& connection, const TChannelRequest& request) {
    auto open = [request, connection = connection.shared_from_this(), version = settings_.IPVersion,
                 timeout = settings_.Timeout](TRelayFlow& flow) {
        auto socket = std::make_shared<TQVVioTcp>(TProxyOptions(), "", request.DestHost, request.DestPort, version);
        socket->SetConnectionTimeout(timeout);
        socket->SetReceiveTimeout(0);
        flow.SetSocket(socket);
        try {
            socket->Connect();
        } catch (const SocketException&) {
            connection->RefuseChannelOpen(request.RemoteChannel, 2);
            throw;
        }
        flow.SetChannel(connection->ConfirmChannelOpen(request));
    };
    flows_.AddFlow(open, {});
}

bool THxSSHClient::GetConnected() const {
    std::lock_guard guard(lock_);
    return connection_ && !connection_->IsClosed();
}

std::shared_ptr<TSsh2Connection> THxSSHClient::Connection() const {
    std::lock_guard guard(lock_);
    if (!connection_) throw EHxError(heConnectionNotDefined);
    return connection_;
}

std::string THxSSHClient::ServerVersion() const {
    std::lock_guard guard(lock_);
    return connection_ ? connection_->Info().ServerVersion : "";
}

}  // namespace lumaris
