// The plug for secure transports. TLS and SSH are handlers; a handler opens connections,
// and TQVVioHandler makes a transport of one.
#pragma once

#include <memory>
#include <string>

#include "transport/Vio.h"

namespace lumaris {

// One open connection of a handler. One thread may read while another one writes, and any
// thread may disconnect.
class TIOConnection {
public:
    virtual ~TIOConnection() = default;

    // Ends the connection for whoever reads or writes. The object stays.
    virtual void Disconnect() = 0;
    virtual size_t ReadNoWait(std::span<uint8_t> buffer) = 0;  // one read; 0 at the end
    virtual size_t Write(TByteView bytes) = 0;                 // all of them; fewer: it failed
    virtual bool WaitForData(int milliseconds) = 0;            // -1: no limit
    virtual int GetTimeout() const = 0;                        // of receiving, in seconds
    virtual void SetTimeout(int seconds) = 0;

    // Encryption may be switched on, and off, while the connection is open.
    virtual bool GetIsSecure() const { return false; }
    virtual void SetIsSecure(bool) {}
    virtual void Renegotiate() { throw EError("The TQVIOHandler.Renegotiate procedure must be overriden"); }
};

// Holds settings only: it serves any number of connections, also at once.
class TQVIOHandler {
public:
    virtual ~TQVIOHandler() = default;
    virtual std::string GetHandlerType() const { return {}; }  // "ssl", "ssh"
    // Raises when the connection can't be opened.
    virtual std::unique_ptr<TIOConnection> Connect(const std::string& hostname, int port, const THttpOptions& http,
                                                   const TProxyOptions& proxy, const TSSLOptions& ssl,
                                                   const TSSHOptions& ssh, TIPVersion version) = 0;
};

class TQVVioHandler : public TQVVio {
public:
    TQVVioHandler(std::string hostname, int port, std::shared_ptr<TQVIOHandler> handler, THttpOptions http = {},
                  TProxyOptions proxy = {}, TSSLOptions ssl = {}, TSSHOptions ssh = {}, TIPVersion version = ivIPv4);
    ~TQVVioHandler() override;

    void Connect() override;
    // False again after Close and after a read or a write that failed.
    bool GetConnected() const override { return connected_; }

    // Kept for the next connection while there is none.
    int GetReceiveTimeout() const override { return connection_ ? connection_->GetTimeout() : timeout_; }
    void SetReceiveTimeout(int seconds) override;

    // Without a connection they return 0 and false.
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

protected:
    void CloseSocket() override;

private:
    std::string hostname_;
    int port_;
    std::shared_ptr<TQVIOHandler> handler_;
    THttpOptions http_;
    TProxyOptions proxy_;
    TSSLOptions ssl_;
    TSSHOptions ssh_;
    TIPVersion version_;
    int timeout_ = 0;

    std::unique_ptr<TIOConnection> connection_;  // closed, it stays until the next Connect
    std::atomic<bool> connected_ = false;
};

}  // namespace lumaris
