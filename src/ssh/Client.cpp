/*
 * Manages the life of one SSH connection at a time for callers on several threads. Connect marks
 * its thread in `connecting_`, builds the transport and the connection without holding `lock_`,
 * and publishes the result in `connection_`. Close can break into this from another thread: it
 * sets `unwanted_` and closes the transport in `opening_`, and the connecting thread notices at
 * its next check. Closed connections move to `ended_` until a thread that isn't their own can
 * finish them.
 */
#include "ssh/Client.h"

#include <sys/socket.h>

#include <algorithm>

#include "http/Tunnel.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {
constexpr int DefaultBufferSize = 32768;
}  // namespace

THxSSHClient::~THxSSHClient() {
    // Set before Close, so that the wrapped OnDisconnected in DoConnect stays silent and no new
    // Connect starts.
    ending_ = true;
    Close();
}

THxSSHClient::TGuard THxSSHClient::LockSettings() {
    TGuard guard(lock_);
    // The connecting thread itself passes, so an event inside Connect can call methods that use
    // this lock without waiting for itself.
    changed_.wait(guard,
                  [this] { return connecting_ == std::thread::id() || connecting_ == std::this_thread::get_id(); });
    return guard;
}

void THxSSHClient::SetSettings(THxSSHClientSettings settings) {
    TGuard guard = LockSettings();
    if (IsConnected()) throw EHxError(heClientOpened);
    auto trim = [](std::string& text) { text = std::string(Trim(text)); };
    trim(settings.HostName);
    trim(settings.BindAddress);
    trim(settings.Connection.User);
    trim(settings.Connection.Password);
    if (settings.HostName.empty()) settings.HostName = "localhost";
    if (settings.Port == 0) settings.Port = 22;
    // May raise. As `settings_` is only assigned at the end, the former settings then stay whole.
    settings.Connection.RekeyLimit = ParseSize(AsciiUpper(Trim(settings.RekeyLimit)));
    // A percentage, whatever is given.
    settings.Connection.MsgIgnoreRate = std::abs(settings.Connection.MsgIgnoreRate % 101);
    settings_ = std::move(settings);
}

void THxSSHClient::SetSocketBufferSizes(int receive, int send) {
    TGuard guard = LockSettings();
    settings_.SocketReceiveBufferSize = receive;
    settings_.SocketSendBufferSize = send;
    // The new sizes are stored for later connections in any case; a live socket is changed only
    // for sizes above 0.
    TQVVioTcp* tcp = IsConnected() ? connection_->GetTcp() : nullptr;
    if (tcp && receive > 0) tcp->SetReceiveBufferSize(receive);
    if (tcp && send > 0) tcp->SetSendBufferSize(send);
}

void THxSSHClient::Connect(const TDeadline& deadline, THxCancellationToken* token) {
    {
        TGuard guard = LockSettings();
        // The first test is for an event that calls Connect from within Connect; it would
        // otherwise start a second attempt inside the first.
        if (connecting_ == std::this_thread::get_id() || IsConnected()) return;
        if (ending_) throw OperationCanceledException("Operation canceled");
        std::erase_if(ended_, [](auto& each) {
            if (each->IsFinished()) each->Disconnect();
            return each->IsFinished();
        });
        // A lost connection is kept rather than dropped, since its threads may still be running.
        if (connection_) ended_.push_back(std::move(connection_));
        // Set under the same lock as the tests above, so that two threads can't both begin to
        // connect.
        connecting_ = std::this_thread::get_id();
        unwanted_ = false;
    }
    try {
        if (BeforeConnect) BeforeConnect();
        ConnectAnew(deadline, token);
    } catch (...) {
        // Must run on failure too, or the threads in LockSettings would wait forever. When
        // Disconnect caused the failure, the error of the closed transport is replaced by a
        // cancellation.
        const bool unwanted = EndConnecting();
        if (unwanted) throw OperationCanceledException("Operation canceled");
        throw;
    }
    // The result isn't needed here: a Disconnect that comes after the last check in DoConnect
    // waits in LockSettings and then closes the new connection itself.
    EndConnecting();
    if (AfterConnect) AfterConnect();
}

bool THxSSHClient::EndConnecting() {
    TGuard guard(lock_);
    connecting_ = {};
    opening_.reset();
    changed_.notify_all();
    return unwanted_;
}

void THxSSHClient::ConnectAnew(const TDeadline& deadline, THxCancellationToken* token) {
    acceptedKey_ = nullptr;
    const int limit = deadline.Left();
    try {
        DoConnect(deadline, token);
    } catch (const EError& error) {
        // While somebody looked at the new key, the server may have lost its patience, or the
        // time may have run out.
        const auto* refusal = dynamic_cast<const EHxError*>(&error);
        // A second attempt is made only if a key was accepted during the first, and not after a
        // failed login, which would fail again.
        if (!acceptedKey_ || (refusal && refusal->ErrorCode() == heAuthenticationFailed)) throw;
        if (token && token->IsCancellationRequested()) throw;
        CheckWanted();
        // Gives back the time spent on the key, but never more than there was at the start. With
        // 30000 ms at first, 25000 spent on the key and 2000 left, the second attempt gets 27000.
        const int64_t left = std::min<int64_t>(limit, deadline.Left() + thinkingTime_);
        if (!deadline.Never() && left < 1000) throw;
        DoConnect(deadline.Never() ? deadline : TDeadline::After(left), token);
    }
}

void THxSSHClient::CheckWanted() const {
    TGuard guard(lock_);
    if (unwanted_) throw OperationCanceledException("Operation canceled");
}

std::shared_ptr<TQVVio> THxSSHClient::OpenVio(const TDeadline& deadline, THxCancellationToken* token,
                                              int& registration) {
    const THxSSHClientSettings& s = settings_;
    std::shared_ptr<TQVVio> vio;
    std::shared_ptr<TQVVioTcp> tcp;
    if (s.Http.Enabled) vio = std::make_shared<TQVVioHttp>(nullptr, s.Http, s.Proxy, s.HostName, s.Port, s.IPVersion);
    else vio = tcp = std::make_shared<TQVVioTcp>(s.Proxy, "", s.HostName, s.Port, s.IPVersion);
    // Whole seconds, rounded up: 1500 ms become 2. At least 1, so that a nearly spent deadline
    // doesn't turn into 0.
    if (!deadline.Never()) vio->SetConnectionTimeout(std::max(1, (deadline.Left() + 999) / 1000));
    // The number goes out through the reference at once, so DoConnect can unregister the callback
    // even when a later step here raises.
    if (token) registration = token->Register([vio] { vio->Close(); });
    if (tcp && s.SocketReceiveBufferSize != DefaultBufferSize) tcp->SetReceiveBufferSize(s.SocketReceiveBufferSize);
    if (tcp && s.SocketSendBufferSize != DefaultBufferSize) tcp->SetSendBufferSize(s.SocketSendBufferSize);
    if (tcp && !s.BindAddress.empty()) {
        tcp->SetBindAddress(s.BindAddress);
        tcp->Bind();
    }
    {
        TGuard guard(lock_);
        opening_ = vio;
    }
    // Checked after `opening_` is set. A Disconnect before that is noticed here, and a later one
    // finds the transport and closes it.
    CheckWanted();
    vio->Connect();
    if (tcp) tcp->SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, s.TCPKeepAlive);
    if (token) token->ThrowIfCancellationRequested();
    CheckWanted();
    return vio;
}

void THxSSHClient::DoConnect(const TDeadline& deadline, THxCancellationToken* token) {
    // Works on a copy, so the wrappers below don't pile up in `settings_` with each attempt.
    TSshConnectionParameters parameters = settings_.Connection;
    if (parameters.User.empty()) throw EHxError(heEmptyUsername);
    if (acceptedKey_) parameters.HostKey = acceptedKey_;
    if (auto validate = parameters.OnServerKeyValidate) {
        parameters.OnServerKeyValidate = [this, validate](const TKeyRef& key) {
            const uint64_t start = GetTickCount();
            // A rejected key leaves `acceptedKey_` empty, and so ConnectAnew doesn't try again.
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
    if (auto tell = parameters.OnDisconnected) {
        parameters.OnDisconnected = [this, tell] {
            if (!ending_) tell();
        };
    }
    auto connection = std::make_shared<TSsh2Connection>(std::move(parameters));
    // Unregisters on every way out, exceptions included, so a later cancellation doesn't close the
    // transport of a finished Connect.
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
        // Copied now, as this connection is given up when the exception leaves.
        authMethods_ = connection->AuthMethods();
        throw;
    }
    TGuard guard(lock_);
    connection_ = std::move(connection);
    // Disconnect may have come while the login ran. The connection is already published, so Close
    // finds it, and CheckWanted then raises because `unwanted_` is still set.
    if (!unwanted_) return;
    guard.unlock();
    Close();
    CheckWanted();
}

void THxSSHClient::Disconnect() {
    if (GetConnected() && BeforeDisconnect) BeforeDisconnect();
    Close();
}

void THxSSHClient::Close() {
    TGuard guard(lock_);
    if (connecting_ != std::thread::id()) {
        unwanted_ = true;
        // The copy keeps the transport alive while it is closed without the lock, even if the
        // connecting thread resets `opening_` meanwhile.
        if (auto vio = opening_) {
            guard.unlock();
            vio->Close();
            guard.lock();
        }
    }
    guard.unlock();
    // Waits until the interrupted Connect has returned, unless this is the connecting thread. Only
    // then is it certain which connection there is to close.
    guard = LockSettings();
    auto connection = std::move(connection_);
    connection_ = nullptr;
    if (connection) ended_.push_back(connection);
    guard.unlock();
    // Called without the lock, because events of the connection may call back into the client.
    if (connection) connection->Close();

    // The threads of the client wait for nobody: that is left to the next one from elsewhere.
    guard.lock();
    // A connection's own thread can't wait for its own end. The list then stays as it is for a
    // later call.
    const bool own = std::ranges::any_of(ended_, [](auto& each) { return each->IsOwnThread(); });
    auto ended = own ? decltype(ended_)() : std::exchange(ended_, {});
    guard.unlock();
    for (auto& each : ended) each->Disconnect();
    flows_.StopAll(!own);
}

void THxSSHClient::ForwardLocally(TSsh2Connection& connection, const TChannelRequest& request) {
    // Runs later in a flow, so it holds the connection by shared pointer and has its own copies of
    // the request and the settings.
    auto open = [request, connection = connection.shared_from_this(), version = settings_.IPVersion,
                 timeout = settings_.Timeout](TRelayFlow& flow) {
        auto socket = std::make_shared<TQVVioTcp>(TProxyOptions(), "", request.DestHost, request.DestPort, version);
        socket->SetConnectionTimeout(timeout);
        socket->SetReceiveTimeout(0);
        flow.SetSocket(socket);
        try {
            socket->Connect();
        } catch (const SocketException&) {
            // Reason 2 is "connection failed". The server gets its confirmation only after the
            // local socket is connected, so its caller never sees a channel that leads nowhere.
            connection->RefuseChannelOpen(request.RemoteChannel, 2);
            throw;
        }
        flow.SetChannel(connection->ConfirmChannelOpen(request));
    };
    flows_.AddFlow(open, {});
}

bool THxSSHClient::GetConnected() const {
    TGuard guard(lock_);
    return IsConnected();
}

std::shared_ptr<TSsh2Connection> THxSSHClient::Connection() const {
    TGuard guard(lock_);
    if (!connection_) throw EHxError(heConnectionNotDefined);
    // The shared pointer keeps the connection object alive for the caller, even if the client
    // closes it meanwhile.
    return connection_;
}

std::string THxSSHClient::ServerVersion() const {
    TGuard guard(lock_);
    return connection_ ? connection_->Info().ServerVersion : "";
}

}  // namespace lumaris
