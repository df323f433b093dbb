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

class THxSSHClient {
public:
    explicit THxSSHClient(THxSSHClientSettings settings = {}) { SetSettings(std::move(settings)); }
    ~THxSSHClient() { Close(); }

    // Host, user and password lose the blanks around them. Raises heClientOpened while
    // connected, and EConvertError for a limit that is no size.
    void SetSettings(THxSSHClientSettings settings);
    // These may change at any time.
    void SetSocketBufferSizes(int receive, int send);
    const THxSSHClientSettings& Settings() const { return settings_; }

    // Does nothing while connected. A cancelled token ends it. The time in which
    // OnServerKeyValidate accepts a key doesn't count.
    void Connect() { Connect(TDeadline::After(settings_.Timeout > 0 ? settings_.Timeout * int64_t(1000) : -1)); }
    void Connect(const TDeadline& deadline, THxCancellationToken* token = nullptr);
    void Disconnect();
    bool GetConnected() const;

    // Also called when a channel connects the client. After a connection comes its
    // OnDisconnected, which tells of lost ones, too.
    std::function<void()> BeforeConnect, AfterConnect, BeforeDisconnect;

    // heConnectionNotDefined when there is none.
    std::shared_ptr<TSsh2Connection> Connection() const;
    std::string ServerVersion() const;  // its identification line, or ""
    // The methods that the server named when it refused the last login.
    const std::string& AuthMethods() const { return authMethods_; }

private:
    std::shared_ptr<TQVVio> OpenVio(const TDeadline& deadline, THxCancellationToken* token, int& registration) const;
    void ForwardLocally(TSsh2Connection& connection, const TChannelRequest& request);
    void DoConnect(const TDeadline& deadline, THxCancellationToken* token);
    void Close();

    THxSSHClientSettings settings_;
    mutable std::recursive_mutex lock_;
    std::shared_ptr<TSsh2Connection> connection_;
    TListRWFlows flows_;        // of what the server forwards
    TKeyRef acceptedKey_;       // by OnServerKeyValidate, in this attempt
    int64_t thinkingTime_ = 0;  // milliseconds that this took
    std::string authMethods_;
};

}  // namespace lumaris
