// An SSH client: its settings, the way to the server, and one connection at a time. It also
// connects the callers that the server forwards to their local destinations.
//
//   THxSSHClient client({.HostName = "gate", .Connection = {.User = "scott", .Password = "tiger"}});
//   client.Connect();
//   auto channel = client.Connection()->OpenDirectTcpip("db", 1521);
#pragma once

#include "base/Cancellation.h"
#include "ssh/Relay.h"

namespace lumaris {

struct THxSSHClientSettings {
    std::string HostName;  // empty: "localhost"
    int Port = 22;
    int Timeout = 30;  // seconds for all that connecting takes, and for each wait of a channel
    TSshConnectionParameters Connection{};
    std::string RekeyLimit{};  // a size such as "1G", see ParseSize; empty: no limit

    TIPVersion IPVersion = ivIPv4;
    std::string BindAddress{};  // of this machine
    bool TCPKeepAlive = true;
    // The system's own sizes grow with the connection; they stay unless these are changed.
    int SocketReceiveBufferSize = 32768, SocketSendBufferSize = 32768;
    THttpOptions Http{};  // enabled: a tunnel script leads to the server
    TProxyOptions Proxy{};
};

// Any thread may call anything, events included; only destroying needs another thread than those
// of the client. One thread connects at a time; the others wait for it and find the client
// connected.
class THxSSHClient {
public:
    explicit THxSSHClient(THxSSHClientSettings settings = {}) { SetSettings(std::move(settings)); }
    ~THxSSHClient();  // no event tells of it

    // Host, user and password lose the blanks around them. Raises heClientOpened while
    // connected, and EConvertError for a limit that is no size.
    void SetSettings(THxSSHClientSettings settings);
    // These may change at any time.
    void SetSocketBufferSizes(int receive, int send);
    const THxSSHClientSettings& Settings() const { return settings_; }

    // Does nothing while connected, or from an event of a Connect that is under way. A cancelled
    // token ends it, as does Disconnect: OperationCanceledException. The time in which
    // OnServerKeyValidate accepts a key doesn't count.
    void Connect() { Connect(TDeadline::After(settings_.Timeout > 0 ? settings_.Timeout * int64_t(1000) : -1)); }
    void Connect(const TDeadline& deadline, THxCancellationToken* token = nullptr);
    void Disconnect();
    bool GetConnected() const;

    // Also called when a channel connects the client. After a connection comes its
    // OnDisconnected, which tells of lost ones, too. REQUIRES: BeforeDisconnect doesn't disconnect.
    std::function<void()> BeforeConnect, AfterConnect, BeforeDisconnect;

    // heConnectionNotDefined when there is none.
    std::shared_ptr<TSsh2Connection> Connection() const;
    std::string ServerVersion() const;  // its identification line, or ""
    // The methods that the server named when it refused the last login.
    const std::string& AuthMethods() const { return authMethods_; }

private:
    using TGuard = std::unique_lock<std::mutex>;
    bool IsConnected() const { return connection_ && !connection_->IsClosed(); }
    TGuard LockSettings();
    void ConnectAnew(const TDeadline& deadline, THxCancellationToken* token);
    bool EndConnecting();
    void CheckWanted() const;  // raises when Disconnect was called meanwhile
    std::shared_ptr<TQVVio> OpenVio(const TDeadline& deadline, THxCancellationToken* token, int& registration);
    void ForwardLocally(TSsh2Connection& connection, const TChannelRequest& request);
    void DoConnect(const TDeadline& deadline, THxCancellationToken* token);
    void Close();

    // Held for moments only, never while an event runs.
    mutable std::mutex lock_;
    std::condition_variable changed_;
    std::thread::id connecting_;  // who is inside Connect; it alone works with the settings then
    bool unwanted_ = false;       // Disconnect was called meanwhile
    std::atomic<bool> ending_ = false;
    std::shared_ptr<TQVVio> opening_;
    std::shared_ptr<TSsh2Connection> connection_;
    // Closed ones, whose threads may still be in an event.
    std::vector<std::shared_ptr<TSsh2Connection>> ended_;

    THxSSHClientSettings settings_;
    TListRWFlows flows_;        // of what the server forwards
    TKeyRef acceptedKey_;       // by OnServerKeyValidate, in this attempt
    int64_t thinkingTime_ = 0;  // milliseconds that this took
    std::string authMethods_;
};

}  // namespace lumaris
