// The byte stream to a listener, whatever carries it. TCP is made here; TLS, an SSH tunnel
// and an HTTP tunnel by whoever knows them.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/Process.h"
#include "transport/Vio.h"

namespace lumaris {

class TNetTransport {
public:
    virtual ~TNetTransport() = default;

    // Opens the stream; `timeout` is in seconds. Raises the transport's exceptions and
    // then holds no stream.
    virtual void Connect(TIPVersion ipVersion, const std::string& host, int port, int timeout) = 0;
    // A fresh handshake on the same stream, where there is one: the listener said RESEND. False
    // when nobody answers it, which ends the stream; raises what is wrong with who does.
    virtual bool Renegotiate() { return true; }
    virtual void Close() = 0;  // safe to call twice
    virtual bool GetConnected() const = 0;
    // Ends the stream for good, for the threads that connect, read or write; Close still follows. Any
    // thread may do so.
    virtual void Interrupt() {}

    // Limits how long a Read waits, in seconds; 0 doesn't. After Connect there is no limit.
    virtual void SetReceiveTimeout(int seconds) = 0;

    // Some bytes, as they come; 0 when the stream ended or failed. Raises SocketException
    // with ETIMEDOUT when none came in time.
    virtual size_t Read(std::span<uint8_t> buffer) = 0;
    // All of it; fewer bytes when the stream failed. One thread may write while another reads.
    virtual size_t Write(TByteView bytes) = 0;
};

// The same over any byte stream. In a forked child it is no longer connected: the stream is the
// parent's, which hears nothing of what the child does.
class TNetVioTransport : public TNetTransport {
public:
    // Makes the stream to a host, not yet connected.
    using TMaker = std::function<std::unique_ptr<TQVVio>(TIPVersion ipVersion, const std::string& host, int port)>;
    // `detour`: the stream is opened at a proxy or a tunnel. Who couldn't be reached is told by
    // their own text then: EError in place of SocketException, which speaks of the host.
    TNetVioTransport(TMaker makeVio, bool detour) : makeVio_(std::move(makeVio)), detour_(detour) {}

    void Connect(TIPVersion ipVersion, const std::string& host, int port, int timeout) override;
    ~TNetVioTransport() override { Close(); }
    void Close() override {
        if (IsOpen()) Hold(nullptr);
    }
    void Interrupt() override {
        std::lock_guard guard(lock_);
        interrupted_ = true;
        if (vio_ && process_.IsCurrent()) vio_->Close();
    }
    bool GetConnected() const override { return vio_ && process_.IsCurrent() && vio_->GetConnected(); }
    void SetReceiveTimeout(int seconds) override {
        if (IsOpen()) vio_->SetReceiveTimeout(seconds);
    }
    // Both also raise the reason that a tunnel gives for its end.
    size_t Read(std::span<uint8_t> buffer) override;
    size_t Write(TByteView bytes) override;

protected:
    // Whether there is a stream to work with. Gives up one that isn't this process's.
    bool IsOpen() {
        if (vio_ && !process_.IsCurrent()) LeaveToParent();
        return vio_ != nullptr;
    }

    std::unique_ptr<TQVVio> vio_;

private:
    void LeaveToParent() noexcept;
    void RaiseReason() const;
    void Hold(std::unique_ptr<TQVVio> vio);
    void CheckWanted() const;  // raises after Interrupt

    TMaker makeVio_;
    std::mutex lock_;                        // who ends vio_ holds it, and who replaces it
    std::atomic<bool> interrupted_ = false;  // what fails then is no more than the end
    bool detour_;
    TProcessMark process_;  // that connected
};

// What the Oracle layer sets for a connection. Not owned.
struct TNetTransportOptions {
    void* Argument = nullptr;
    TSSLOptions* SSLOptions = nullptr;
    TSSHOptions* SSHOptions = nullptr;
    THttpOptions* HttpOptions = nullptr;
    TProxyOptions* ProxyOptions = nullptr;
};

// Makes a transport of another kind; `certDN` is the certificate name that the address
// demands, or empty. The module sets these at its start. The one for TCPS puts TLS into the
// tunnel whose options are enabled.
using TNetTransportMaker = std::unique_ptr<TNetTransport> (*)(const TNetTransportOptions& options,
                                                              const std::string& certDN);
struct TNetTransportMakers {
    TNetTransportMaker TCPS = nullptr;
    TNetTransportMaker SSH = nullptr;
    TNetTransportMaker HTTP = nullptr;
    TNetTransportMaker HTTPS = nullptr;
};
TNetTransportMakers& NetTransportMakers();

// The transport for an address of this protocol; ORA-12538 when there is none. The protocol
// and the enabled options count together: TLS runs inside a tunnel. `protocol` becomes the one
// that the connect descriptor names: TCPS over TLS, else TCP.
std::unique_ptr<TNetTransport> CreateNetTransport(std::string& protocol, const std::string& certDN,
                                                  const TNetTransportOptions& options);

}  // namespace lumaris
