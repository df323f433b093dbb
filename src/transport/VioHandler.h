// The plug for secure transports. TLS and SSH are handlers; a handler opens connections,
// and TQVVioHandler makes a transport of one.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Cancellation.h"
#include "base/HxErrors.h"
#include "transport/Vio.h"

namespace lumaris {

struct THxSSLSessionInfo;  // tls/Session.h

// Where a handler connects to, and with which settings.
struct TIOTarget {
    std::string Hostname{};
    int Port = 0;
    TIPVersion IPVersion = ivIPv4;
    std::string BindAddress{};  // of this end; empty: any
    int ConnectionTimeout = 0;  // seconds for all that opening takes; 0: no limit
    THttpOptions Http{};
    TProxyOptions Proxy{};
    TSSLOptions SSL{};
    TSSHOptions SSH{};
};

// The server turned down a connection that offered it an earlier session. The next one offers none
// and may succeed.
class ESessionRefused : public EHxError {
public:
    explicit ESessionRefused(const EHxError& error) : EHxError(error) {}
};

// One open connection of a handler. One thread may read while another one writes, and any
// thread may disconnect.
//
// Reads and writes raise what ended them. A SocketException with EAGAIN is a passed limit:
// the connection stays usable.
class TIOConnection {
public:
    virtual ~TIOConnection() = default;

    // Ends the connection for whoever reads or writes. The object stays.
    virtual void Disconnect() = 0;
    virtual size_t ReadNoWait(std::span<uint8_t> buffer) = 0;  // one read; 0 at the end
    virtual size_t Write(TByteView bytes) = 0;                 // all of them
    virtual bool WaitForData(int milliseconds) = 0;            // -1: no limit
    virtual int GetTimeout() const = 0;                        // of receiving, in seconds; 0: no limit
    virtual void SetTimeout(int seconds) = 0;
    virtual void SetSendTimeout(int) {}
    virtual TQVVioTcp* GetTcp() { return nullptr; }  // the socket beneath, if there is one

    // Encryption may be switched on, and off, while the connection is open.
    //
    // A handler for TLS opens the plain connection only: what passes before
    // SetIsSecure(true), which does the whole handshake, is sent as it is. The certificate
    // is checked for SSL.ServerCertName of the target, or without one for its Hostname.
    virtual bool GetIsSecure() const { return false; }
    virtual void SetIsSecure(bool) {}
    virtual void Renegotiate() { throw EError("The TQVIOHandler.Renegotiate procedure must be overriden"); }
    // What a later connection can resume; null without encryption. Set before that is switched on.
    virtual std::shared_ptr<const THxSSLSessionInfo> GetSessionInfo() const { return nullptr; }
    virtual void SetSessionInfo(std::shared_ptr<const THxSSLSessionInfo>) {}
};

// Holds settings only: it serves any number of connections, also at once.
class TQVIOHandler {
public:
    virtual ~TQVIOHandler() = default;
    virtual std::string GetHandlerType() const { return {}; }  // "ssl", "ssh"
    // Raises when the connection can't be opened: within the target's time, and at once when
    // the token is cancelled.
    virtual std::unique_ptr<TIOConnection> Connect(const TIOTarget& target, THxCancellationToken& token) = 0;

    std::vector<const void*> Clients;  // who says that he uses it; for information only
};

class TQVIOHandlerUtils {
public:
    static void RegisterClient(TQVIOHandler& handler, const void* client) { handler.Clients.push_back(client); }
    static void UnRegisterClient(TQVIOHandler& handler, const void* client) { std::erase(handler.Clients, client); }
};

class TQVVioHandler : public TQVVio {
public:
    TQVVioHandler(TIOTarget target, std::shared_ptr<TQVIOHandler> handler);
    ~TQVVioHandler() override;

    int GetConnectionTimeout() const override { return target_.ConnectionTimeout; }
    void SetConnectionTimeout(int seconds) override { target_.ConnectionTimeout = seconds; }

    // Another thread's Close ends it.
    void Connect() override;
    // False again after Close and after a read or a write that failed.
    bool GetConnected() const override { return state_ == TState::Open; }

    // Kept for the next connection while there is none. Unless it is set, a connection has
    // the limit that its handler gives it.
    int GetReceiveTimeout() const override { return connection_ ? connection_->GetTimeout() : timeout_.value_or(0); }
    void SetReceiveTimeout(int seconds) override;
    int GetSendTimeout() const override { return sendTimeout_; }
    void SetSendTimeout(int seconds) override;
    TQVVioTcp* GetTcp() override { return connection_ ? connection_->GetTcp() : nullptr; }

    // Without a connection they return 0 and false. What the connection raised is the last
    // error; what isn't the system's has the code 0.
    size_t ReadNoWait(std::span<uint8_t> buffer) override;
    size_t WriteNoWait(TByteView bytes) override;
    bool WaitForData(int milliseconds) override;

    // Not supported: "Input/Output error".
    void BeginRead(std::span<uint8_t> buffer, std::function<void()> callback) override;
    size_t EndRead() override;

    bool GetIsSecure() const { return connection_ && connection_->GetIsSecure(); }
    void SetIsSecure(bool value) {
        if (connection_) connection_->SetIsSecure(value);
    }
    void Renegotiate() {
        if (connection_) connection_->Renegotiate();
    }
    std::shared_ptr<const THxSSLSessionInfo> GetSessionInfo() const {
        return connection_ ? connection_->GetSessionInfo() : nullptr;
    }
    void SetSessionInfo(std::shared_ptr<const THxSSLSessionInfo> session) {
        if (connection_) connection_->SetSessionInfo(std::move(session));
    }

protected:
    void CloseSocket() override;

private:
    enum class TState { Closed, Open, Failed };

    template <class F>
    size_t Guarded(TDirection direction, size_t wanted, F transfer);

    TIOTarget target_;
    std::shared_ptr<TQVIOHandler> handler_;
    THxCancellationToken connecting_;
    std::optional<int> timeout_;
    int sendTimeout_ = 0;

    std::unique_ptr<TIOConnection> connection_;  // closed, it stays until the next Connect
    std::atomic<TState> state_ = TState::Closed;
};

}  // namespace lumaris
