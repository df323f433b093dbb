/*
 * Opens, uses and closes a TCP socket, with a proxy's tunnel in between when the options ask for
 * one. Connect and Bind both go through Open, which resolves the name, makes or reuses the socket
 * and publishes it in socket_ as its last step. Reads, writes and waits fetch their own reference
 * from OpenSocket, so a close in another thread can't pull the descriptor from under them.
 * CloseSocket wakes an opening that is still under way and shuts down a socket already published.
 * For incoming connections the order is Bind, Listen, Accept.
 */
#include "transport/TcpVio.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>

#include "base/Text.h"
#include "transport/ProxyHandshake.h"

namespace lumaris {

namespace {

constexpr std::string_view UnknownHost = "Unknown host '%s'.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotCreate = "Cannot create TCP/IP socket:\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotConnect =
    "Cannot connect to server on host '%s':\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotBind = "Cannot bind to address '%s':\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view ConnectTimedOut = "Cannot connect to server on host '%s': Connection timed out";
constexpr std::string_view CannotListen =
    "Error on listening for incoming connection:\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotAccept =
    "Error on accepting of incoming connection attempt:\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotGetOption = "Error on retrieving socket options:\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotRead =
    "Error on data reading from the connection:\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotWrite =
    "Error on data writing to the connection:\r\n%s.\r\nSocket Error Code: %d($%X)";
constexpr std::string_view CannotWait =
    "Error on data waiting from the connection:\r\n%s.\r\nSocket Error Code: %d($%X)";

// Works as a marker: ApplyOptions skips setsockopt for a size that equals it, so the system goes
// on tuning that buffer by itself.
constexpr int SystemBufferSize = 8192;  // asks for what the system has

bool SetOption(int fd, int level, int name, int value) {
    return setsockopt(fd, level, name, &value, sizeof value) == 0;
}

// A limit of 0 seconds means no limit to the system, so passing 0 also takes away a limit set
// before.
void SetTimeLimit(int fd, int name, int seconds) {
    timeval limit{seconds, 0};
    setsockopt(fd, SOL_SOCKET, name, &limit, sizeof limit);
}

// Reads the flags first and changes one bit, so that the descriptor's other status flags survive.
void SetBlocking(int fd, bool blocking) {
    int flags = fcntl(fd, F_GETFL);
    fcntl(fd, F_SETFL, blocking ? flags & ~O_NONBLOCK : flags | O_NONBLOCK);
}

}  // namespace

TQVVioTcp::TQVVioTcp(const TProxyOptions& proxy, std::string userAgent, std::string host, int port, TIPVersion version)
    : host_(std::move(host)), port_(port), ipVersion_(version), userAgent_(std::move(userAgent)), proxy_(proxy) {}

TQVVioTcp::~TQVVioTcp() { CloseForGood(); }

// The copy is made under lock_, because CloseSocket may clear the member at the same moment.
// Holding the copy keeps the descriptor number from being closed and given to another file during
// a system call.
TSocketRef TQVVioTcp::Socket() const {
    std::lock_guard guard(lock_);
    return socket_;
}

TSocketRef TQVVioTcp::OpenSocket() const {
    TSocketRef socket = Socket();
    if (!socket) throw SocketException("Socket not connected");
    return socket;
}

// --- Settings

void TQVVioTcp::RefuseWhileConnected(std::string_view message) {
    // A bound socket counts as connected here too, since GetConnected asks just whether there is a
    // socket. Host, port and IP version for a later Connect must therefore be set before Bind.
    if (!GetConnected()) return;
    SetError(Receiving, 0, std::string(message));
    RaiseLastError();
}

void TQVVioTcp::SetHost(std::string host) {
    RefuseWhileConnected("Cannot change host for the active connection");
    host_ = std::move(host);
}

void TQVVioTcp::SetBindAddress(std::string address) {
    RefuseWhileConnected("Cannot change host for the active connection");
    bindAddress_ = std::move(address);
}

void TQVVioTcp::SetPort(int port) {
    RefuseWhileConnected("Cannot change port for the active connection");
    port_ = port;
}

void TQVVioTcp::SetBindPort(int port) {
    RefuseWhileConnected("Cannot change port for the active connection");
    bindPort_ = port;
}

void TQVVioTcp::SetIPVersion(TIPVersion version) {
    RefuseWhileConnected("Cannot change TCP/IP version for the active connection");
    ipVersion_ = version;
}

// The value is kept for the next Open, where ApplyOptions uses it, and is also put on a socket
// that is open now.
void TQVVioTcp::SetSendTimeout(int seconds) {
    sendTimeout_ = seconds;
    TSocketRef socket = Socket();
    if (socket && seconds > 0) SetTimeLimit(socket->Fd(), SO_SNDTIMEO, seconds);
}

void TQVVioTcp::SetReceiveTimeout(int seconds) {
    receiveTimeout_ = seconds;
    if (TSocketRef socket = Socket()) SetTimeLimit(socket->Fd(), SO_RCVTIMEO, seconds);
}

void TQVVioTcp::SetSendBufferSize(int bytes) {
    // The new size is stored in any case. The system is asked when it differs from the old one and
    // is positive.
    if (std::exchange(sendBufferSize_, bytes) == bytes || bytes <= 0) return;
    if (TSocketRef socket = Socket()) SetOption(socket->Fd(), SOL_SOCKET, SO_SNDBUF, bytes);
}

void TQVVioTcp::SetReceiveBufferSize(int bytes) {
    if (std::exchange(receiveBufferSize_, bytes) == bytes) return;
    if (TSocketRef socket = Socket()) SetOption(socket->Fd(), SOL_SOCKET, SO_RCVBUF, bytes);
}

// Brings a socket in line with the settings made before it existed. The receive limit is set even
// when it is 0, while a send limit of 0 leaves the socket as it is.
void TQVVioTcp::ApplyOptions(int fd) {
    if (sendTimeout_ > 0) SetTimeLimit(fd, SO_SNDTIMEO, sendTimeout_);
    SetTimeLimit(fd, SO_RCVTIMEO, receiveTimeout_);
    if (sendBufferSize_ != SystemBufferSize && sendBufferSize_ > 0)
        SetOption(fd, SOL_SOCKET, SO_SNDBUF, sendBufferSize_);
    if (receiveBufferSize_ != SystemBufferSize) SetOption(fd, SOL_SOCKET, SO_RCVBUF, receiveBufferSize_);
}

// --- Opening and closing

// Records the failure and raises it. The message is filled with the name, when one is
// given, the system's text and the code.
void TQVVioTcp::Fail(std::string_view format, int code, const std::string* name) {
    std::string message =
        name ? Format(format, *name, ErrorText(code), code, code) : Format(format, ErrorText(code), code, code);
    SetError(Receiving, code, message);
    throw SocketException(message, code);
}

TDeadline TQVVioTcp::OpeningLimit() const {
    // Below 1 second there is no limit, which is -1 for After; 5 seconds become 5000 ms. The cast
    // widens before multiplying, as an int would overflow from 2147484 seconds on.
    return TDeadline::After(connectionTimeout_ < 1 ? -1 : int64_t(connectionTimeout_) * 1000);
}

// Takes one of three ways. Without a proxy host, it opens the target itself. With a system proxy
// and a caller that speaks to proxies, it opens the proxy and leaves the talking to the caller.
// Otherwise it opens the proxy and has AskProxyForTunnel negotiate the way to host_ over this very
// object, whose read and write methods already work by then.
void TQVVioTcp::Connect() {
    if (host_.empty()) host_ = "localhost";
    bool callerSpeaks = proxy_.CallerSpeaksToProxy && proxy_.SocksVersion == svNoSocks;
    std::string proxyHost;
    int proxyPort;
    systemProxyFound_ = proxy_.UseSystemSettings && proxy_.GetSystemProxy(proxyHost, proxyPort);
    if (!systemProxyFound_) {
        proxyHost = callerSpeaks ? "" : proxy_.Hostname;
        proxyPort = proxy_.Port;
    }
    if (proxyHost.empty()) return Open(TMode::Connect, host_, port_);

    // Taken before Open, so that reaching the proxy and negotiating with it share one allowance.
    // With a time-out of 10 seconds, a connection that took 4 leaves about 6 for the handshake.
    const TDeadline limit = OpeningLimit();
    Open(TMode::Connect, proxyHost, proxyPort);
    if (callerSpeaks) return;
    // From here on ReadNoWait keeps to this limit. It must be cleared on both ways out, or later
    // reads would fail as soon as the limit has passed.
    opening_ = limit;
    try {
        // Changes a copy: a proxy found in the system's settings must not replace the configured
        // one, which the next Connect may need.
        TProxyOptions proxy = proxy_;
        proxy.Hostname = proxyHost;
        proxy.Port = proxyPort;
        AskProxyForTunnel(*this, proxy, userAgent_, host_, port_, ipVersion_);
    } catch (...) {
        opening_ = {};
        // Open has already published the socket, so without this the object would count as
        // connected although no tunnel exists.
        CloseSocket();
        if (limit.Passed()) throw SocketException(Format(ConnectTimedOut, proxyHost));
        throw;
    }
    opening_ = {};
}

// Refuses when there is a socket already, since Open would otherwise take it over and bind it a
// second time. With port 0 the system picks a free one, which GetLocalSockAddr then tells.
void TQVVioTcp::Bind() {
    if (GetConnected()) throw SocketException("Socket error");
    if (bindAddress_.empty()) bindAddress_ = ipVersion_ == ivIPv4 ? "0.0.0.0" : "::";
    Open(TMode::Bind, bindAddress_, bindPort_);
}

// Does the common work of Connect and Bind. The waker stored in connecting_ stands for this one
// attempt: CloseSocket wakes and removes it, which ends the waits for the name and the connection
// and prevents the publishing at the end. A socket bound earlier is reused, so that its local
// address holds for the outgoing connection.
void TQVVioTcp::Open(TMode mode, std::string host, int port) {
    auto waker = std::make_shared<const TWaker>();
    TSocketRef socket;
    {
        std::lock_guard guard(lock_);
        connecting_ = waker;
        socket = socket_;  // bound before
        Reset();
    }
    try {
        TDeadline deadline = OpeningLimit();
        TSockAddr address;
        int code = 0;
        switch (ResolveHost(host, ipVersion_, deadline, *waker, address, code)) {
            case TWaitResult::Ready: break;
            case TWaitResult::TimedOut: throw SocketException(Format(ConnectTimedOut, host));
            case TWaitResult::Woken: throw SocketException("Socket was aborted");
            case TWaitResult::Failed: throw SocketException(Format(UnknownHost, host, code, code), code);
        }
        address.SetPort(port);

        if (!socket) {
            // Close-on-exec is set in the same call, so a program started by another thread at
            // that moment can't inherit the descriptor.
            int fd = ::socket(address.Family(), SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP);
            if (fd < 0) Fail(CannotCreate, errno);
            socket = std::make_shared<const TDescriptor>(fd);
            SetOption(fd, SOL_SOCKET, SO_KEEPALIVE, 1);
        }
        if (mode == TMode::Connect) {
            ConnectTo(socket, address, host, deadline, *waker);
            // Sends short writes at once instead of holding them until earlier data is
            // acknowledged, which would slow exchanges of small messages.
            SetOption(socket->Fd(), IPPROTO_TCP, TCP_NODELAY, 1);
        } else {
            // Must come before bind. It lets a restarted program take its port again while old
            // connections on it are still in TIME_WAIT.
            SetOption(socket->Fd(), SOL_SOCKET, SO_REUSEADDR, 1);
            if (bind(socket->Fd(), address.Data(), address.Length()) < 0) Fail(CannotBind, errno, &host);
        }
        ApplyOptions(socket->Fd());

        std::lock_guard guard(lock_);
        // A close may arrive after the last wait has ended, when waking has no effect any more. It
        // has then cleared connecting_, and publishing the socket would bring a closed object back
        // to life.
        if (connecting_ != waker) throw SocketException("Socket was aborted");
        connecting_ = nullptr;
        socket_ = socket;
        remoteAddress_ = address;
    } catch (const SocketException& error) {
        // Also drops a socket that was bound before, so after a failed Connect a new Bind is
        // needed. The error is recorded here because some of the exceptions above were thrown
        // without Fail.
        CloseSocket();
        SetError(Receiving, error.ErrorCode(), error.what());
        throw;
    }
}

// Doesn't block in connect(): so a time-out and a close of another thread end it, and an
// interruption doesn't.
void TQVVioTcp::ConnectTo(const TSocketRef& socket, const TSockAddr& address, const std::string& host,
                          const TDeadline& deadline, const TWaker& waker) {
    int fd = socket->Fd();
    SetBlocking(fd, false);
    int code = connect(fd, address.Data(), address.Length()) < 0 ? errno : 0;
    // An interrupted connect goes on in the system, and a second call would just report that it is
    // in progress. So both codes lead to waiting for the outcome.
    if (code == EINPROGRESS || code == EINTR) {
        switch (WaitForSocket(fd, POLLOUT, deadline, &waker)) {
            case TWaitResult::Ready: {
                socklen_t size = sizeof code;
                // Writable means that the attempt is over, not that it succeeded. SO_ERROR gives
                // the result and replaces the old code, with 0 for success.
                getsockopt(fd, SOL_SOCKET, SO_ERROR, &code, &size);
                break;
            }
            case TWaitResult::TimedOut: throw SocketException(Format(ConnectTimedOut, host));
            case TWaitResult::Woken: throw SocketException("Socket was aborted");
            case TWaitResult::Failed: code = errno;
        }
    }
    if (code != 0) Fail(CannotConnect, code, &host);
    // recv and send rely on blocking together with the socket's time limits. After a failure this
    // isn't restored, as Open drops the socket.
    SetBlocking(fd, true);
}

// The shutdown makes a recv that is blocked in another thread return. The descriptor itself lives
// on until the last reference is gone.
void TQVVioTcp::CloseSocket() {
    std::lock_guard guard(lock_);
    if (connecting_) connecting_->Wake();
    connecting_ = nullptr;
    if (socket_) shutdown(socket_->Fd(), SHUT_RDWR);
    socket_ = nullptr;
    remoteAddress_ = {};
}

// Uses close and not shutdown, because a shutdown would end the connection for the parent as well.
// It takes no lock: a thread that held lock_ at the fork doesn't exist in the child and would
// never release it.
void TQVVioTcp::LeaveToParent() noexcept {
    if (socket_) close(socket_->Fd());
}

void TQVVioTcp::ShutdownSocket(int how) {
    if (TSocketRef socket = Socket()) shutdown(socket->Fd(), how);
}

// --- Bytes

// Peers may hold back the last, short segment of an answer until the ones before are acknowledged,
// which the system would delay by 40 ms. It forgets the wish from time to time.
void TQVVioTcp::Acknowledge(int fd) {
    // The exchange limits this to one system call after received data, however often reads and
    // waits follow each other.
    if (unacknowledged_.exchange(false)) SetOption(fd, IPPROTO_TCP, TCP_QUICKACK, 1);
}

size_t TQVVioTcp::ReadNoWait(std::span<uint8_t> buffer) {
    TSocketRef socket = OpenSocket();
    ClearError(Receiving);
    Acknowledge(socket->Fd());
    // While a proxy is asked, this wait keeps a reply that trickles in from stretching the
    // opening, since the socket's own limit starts afresh with each recv.
    if (!opening_.Never() && WaitForSocket(socket->Fd(), POLLIN, opening_) == TWaitResult::TimedOut) {
        SetError(Receiving, EAGAIN, std::string(ErrorText(EAGAIN)));
        return 0;
    }
    TDeadline deadline = TDeadline::After(receiveTimeout_ > 0 ? receiveTimeout_ * int64_t(1000) : -1);
    while (true) {
        ssize_t count = recv(socket->Fd(), buffer.data(), buffer.size(), 0);
        if (count > 0) unacknowledged_ = true;
        // A count of 0 is returned without an error, which is how callers tell the end of the
        // stream from a failure.
        if (count >= 0) return size_t(count);
        int code = errno;
        if (code == EINTR) {
            // The socket's own time limit begins anew with each recv.
            if (deadline.Never() || WaitForSocket(socket->Fd(), POLLIN, deadline) != TWaitResult::TimedOut) continue;
            code = EAGAIN;
        }
        SetError(Receiving, code, Format(CannotRead, ErrorText(code), code, code));
        return 0;
    }
}

size_t TQVVioTcp::WriteNoWait(TByteView bytes) {
    TSocketRef socket = OpenSocket();
    ClearError(Sending);
    // Outgoing data carries the acknowledgement along, so no separate one has to be asked for.
    unacknowledged_ = false;
    while (true) {
        // Without MSG_NOSIGNAL, writing to a connection that the peer has closed would raise
        // SIGPIPE, which ends the process by default. This way it is an ordinary EPIPE.
        ssize_t count = send(socket->Fd(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (count >= 0) return size_t(count);
        int code = errno;
        if (code == EINTR) continue;
        SetError(Sending, code, Format(CannotWrite, ErrorText(code), code, code));
        return 0;
    }
}

size_t TQVVioTcp::Write(TByteView bytes) {
    if (GetConnected()) return TQVVio::Write(bytes);
    SetError(Sending, 0, "Error on data writing to the connection: Invalid socket");
    return 0;
}

bool TQVVioTcp::WaitForData(int milliseconds) {
    TSocketRef socket = OpenSocket();
    // Bytes in the buffer of Read have left the socket, so poll would not see them and could wait
    // in vain.
    if (HasBufferedData()) return true;
    ClearError(Receiving);
    Acknowledge(socket->Fd());
    TWaitResult result = WaitForSocket(socket->Fd(), POLLIN, TDeadline::After(milliseconds));
    if (result == TWaitResult::Failed) Fail(CannotWait, errno);
    return result == TWaitResult::Ready;
}

// --- Being called

void TQVVioTcp::Listen(int backlog) {
    TSocketRef socket = OpenSocket();
    // Makes closing this socket wait up to 5 seconds for data not yet delivered.
    linger wait{1, 5};
    setsockopt(socket->Fd(), SOL_SOCKET, SO_LINGER, &wait, sizeof wait);
    if (listen(socket->Fd(), backlog) == 0) return;
    // Saved first, since the calls in CloseSocket may overwrite errno.
    int code = errno;
    CloseSocket();
    Fail(CannotListen, code);
}

std::unique_ptr<TQVVioTcp> TQVVioTcp::Accept() {
    TSocketRef listener = OpenSocket();
    auto result = std::make_unique<TQVVioTcp>();
    int fd;
    do {
        // Set anew for each try, because accept4 writes the actual length into it. The new
        // object's fields are filled without its lock, as no other thread knows the object yet.
        socklen_t length = sizeof(sockaddr_storage);
        fd = accept4(listener->Fd(), result->remoteAddress_.Data(), &length, SOCK_CLOEXEC);
    } while (fd < 0 && errno == EINTR);
    if (fd < 0) Fail(CannotAccept, errno);
    result->socket_ = std::make_shared<const TDescriptor>(fd);
    result->ipVersion_ = ipVersion_;
    result->receiveTimeout_ = 0;  // as the new socket has it
    SetOption(fd, IPPROTO_TCP, TCP_NODELAY, 1);
    SetOption(fd, SOL_SOCKET, SO_KEEPALIVE, GetSocketOption(SOL_SOCKET, SO_KEEPALIVE));
    return result;
}

int TQVVioTcp::GetSocketOption(int level, int name) const {
    TSocketRef socket = OpenSocket();
    int value = 0;
    socklen_t size = sizeof value;
    if (getsockopt(socket->Fd(), level, name, &value, &size) == 0) return value;
    int code = errno;
    throw SocketException(Format(CannotGetOption, ErrorText(code), code, code), code);
}

bool TQVVioTcp::SetSocketOption(int level, int name, int value) {
    return SetOption(OpenSocket()->Fd(), level, name, value);
}

TSockAddr TQVVioTcp::GetLocalSockAddr() const {
    TSocketRef socket = OpenSocket();
    TSockAddr address;
    socklen_t length = sizeof(sockaddr_storage);
    if (getsockname(socket->Fd(), address.Data(), &length) == 0) return address;
    int code = errno;
    throw SocketException(Format("Socket error.\r\nSocket Error Code = %d($%X)", code, code), code);
}

// Gives the address that Open resolved or Accept received. Through a proxy this is the proxy's
// address, not that of host_.
TSockAddr TQVVioTcp::GetRemoteSockAddr() const {
    std::lock_guard guard(lock_);
    if (!socket_) throw SocketException("Socket not connected");
    return remoteAddress_;
}

}  // namespace lumaris
