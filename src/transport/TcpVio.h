// A TCP connection, direct or through a proxy.
#pragma once

#include <string>

#include "transport/Socket.h"
#include "transport/Vio.h"

namespace lumaris {

class TQVVioTcp : public TQVVio {
public:
    TQVVioTcp() = default;
    TQVVioTcp(const TProxyOptions& proxy, std::string userAgent, std::string host, int port, TIPVersion version);
    ~TQVVioTcp() override;

    // Where to connect to, and where to bind. They raise SocketException while connected.
    // An empty host is "localhost".
    void SetHost(std::string host);
    void SetPort(int port);
    void SetBindAddress(std::string address);
    void SetBindPort(int port);
    void SetIPVersion(TIPVersion version);
    const std::string& Host() const { return host_; }
    int Port() const { return port_; }

    // Seconds, and they act at once on an open connection. 0 is no limit, except that
    // SetSendTimeout(0) leaves an open connection's limit as it is.
    int GetConnectionTimeout() const override { return connectionTimeout_; }
    void SetConnectionTimeout(int seconds) override { connectionTimeout_ = seconds; }
    int GetSendTimeout() const override { return sendTimeout_; }
    void SetSendTimeout(int seconds) override;
    int GetReceiveTimeout() const override { return receiveTimeout_; }
    void SetReceiveTimeout(int seconds) override;
    // The system's own sizes, which grow with the connection, stay when this isn't called
    // or is called with 8192.
    void SetSendBufferSize(int bytes);
    void SetReceiveBufferSize(int bytes);

    bool GetConnected() const override { return Socket() != nullptr; }
    void Connect() override;
    size_t ReadNoWait(std::span<uint8_t> buffer) override;  // "Socket not connected" is raised
    size_t WriteNoWait(TByteView bytes) override;           // likewise
    size_t Write(TByteView bytes) override;                 // without a socket: 0 and an error text
    bool WaitForData(int milliseconds) override;

    // A socket to be called: Bind, Listen, then Accept for each caller. A bound socket may
    // also Connect.
    void Bind();
    void Listen(int backlog);
    std::unique_ptr<TQVVioTcp> Accept();

    TQVVioTcp* GetTcp() override { return this; }
    // In a forked child: closes its copy of the descriptor, and the connection stays open. The object
    // is not to be touched again, nor destroyed.
    void LeaveToParent() noexcept;
    void ShutdownSocket(int how);
    int GetSocketOption(int level, int name) const;
    bool SetSocketOption(int level, int name, int value);

    // "Socket not connected" is raised when there is none.
    TSockAddr GetLocalSockAddr() const;
    TSockAddr GetRemoteSockAddr() const;
    std::string GetLocalAddress() const { return GetLocalSockAddr().ToText(); }
    std::string GetRemoteAddress() const { return GetRemoteSockAddr().ToText(); }
    int GetLocalPort() const { return GetLocalSockAddr().Port(); }
    int GetRemotePort() const { return GetRemoteSockAddr().Port(); }

    // The connection goes through the proxy that the system's settings name.
    bool SystemProxyFound() const { return systemProxyFound_; }

protected:
    void CloseSocket() override;

private:
    enum class TMode { Connect, Bind };

    TSocketRef Socket() const;
    TSocketRef OpenSocket() const;  // raises without one
    void RefuseWhileConnected(std::string_view message);
    [[noreturn]] void Fail(std::string_view format, int code, const std::string* name = nullptr);

    TDeadline OpeningLimit() const;
    void Open(TMode mode, std::string host, int port);
    void ConnectTo(const TSocketRef& socket, const TSockAddr& address, const std::string& host,
                   const TDeadline& deadline, const TWaker& waker);
    void ApplyOptions(int fd);
    void Acknowledge(int fd);

    std::string host_;
    int port_ = 0;
    std::string bindAddress_;
    int bindPort_ = 0;
    TIPVersion ipVersion_ = ivIPv4;
    std::string userAgent_;
    TProxyOptions proxy_;
    bool systemProxyFound_ = false;
    TDeadline opening_;  // set while a proxy is asked

    std::atomic<int> connectionTimeout_ = 0;
    std::atomic<int> sendTimeout_ = 0;
    std::atomic<int> receiveTimeout_ = 30;
    int sendBufferSize_ = 8192;
    int receiveBufferSize_ = 8192;
    std::atomic<bool> unacknowledged_ = false;  // received, and nothing sent since, which acknowledges too

    // Guarded by lock_. An operation works on its own reference: so a close of another
    // thread takes effect when the last operation has ended.
    TSocketRef socket_;
    TSockAddr remoteAddress_;
    std::shared_ptr<const TWaker> connecting_;  // ends a connect in progress
};

}  // namespace lumaris
