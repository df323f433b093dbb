/*
 * Supplies the transports for TLS, SSH and HTTP tunnels and enters their makers in the table of
 * the network layer. A maker checks its options and hands the transport a callback that builds the
 * carrier, with TLS on top where asked for. A successful connect sets the `Enabled` flag of the
 * options by reference, so they must outlive the transport.
 */
#include "python/Transports.h"

#include "base/Text.h"
#include "http/SecureConnection.h"
#include "http/Tunnel.h"
#include "oranet/NetTransport.h"
#include "ssh/SSHIOHandler.h"
#include "tls/SSLIOHandler.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

enum class TWay { Tcp, Ssh, Http };

// What the connection to the database runs on, TLS or the protocol itself.
std::unique_ptr<TQVVio> MakeCarrier(TWay way, const TNetTransportOptions& options, TIPVersion ipVersion,
                                    const std::string& host, int port) {
    const TProxyOptions proxy = options.ProxyOptions ? *options.ProxyOptions : TProxyOptions();
    if (way == TWay::Tcp) return std::make_unique<TQVVioTcp>(proxy, "", host, port, ipVersion);
    // Plain TCP has left already, so HTTP options play no part there.
    const THttpOptions http = options.HttpOptions ? *options.HttpOptions : THttpOptions();
    // An SSH server may itself be reached through the script.
    if ((way == TWay::Http || http.Enabled) && Trim(http.Url).empty())
        throw EError("HttpUrl is not specified: UseHttp needs the address of a tunnel script");
    if (way == TWay::Http) return std::make_unique<TQVVioHttp>(nullptr, http, proxy, host, port, ipVersion);
    // This writes to the options that the caller shares, so the name is visible there afterwards.
    if (options.SSHOptions->Username.empty()) options.SSHOptions->Username = "opc";
    TIOTarget target{.Hostname = host, .Port = port, .IPVersion = ipVersion, .SSH = *options.SSHOptions};
    target.Http = http;
    target.Proxy = proxy;
    return std::make_unique<TQVVioHandler>(std::move(target), std::make_shared<TSSHIOHandler>());
}

class TTunnelTransport : public TNetVioTransport {
public:
    // `enabled` is switched on by a successful connect only: then it counts for every address
    // that is tried.
    TTunnelTransport(bool& enabled, TMaker makeVio, bool detour)
        : TNetVioTransport(std::move(makeVio), detour), enabled_(enabled) {}

    void Connect(TIPVersion ipVersion, const std::string& host, int port, int timeout) override {
        TNetVioTransport::Connect(ipVersion, host, port, timeout);
        // Reached only when the connect didn't throw.
        enabled_ = true;
    }

    // The listener has handed the connection to somebody who knows nothing of the first handshake.
    bool Renegotiate() override {
        auto* stream = IsOpen() ? dynamic_cast<TTlsStream*>(vio_.get()) : nullptr;
        if (!stream) return true;
        // Switching TLS off and on makes a new handshake over the same carrier.
        stream->SetIsSecure(false);
        try {
            stream->SetIsSecure(true);
        } catch (const EError& error) {
            auto* failure = dynamic_cast<const EHxError*>(&error);
            const bool isRefused = failure && failure->ErrorCode() == heFailureAlert;
            // False is left for silence: no suite agreed, no alert, and the stream still open.
            if (stream->State().Suite || isRefused || stream->IsClosed()) throw;  // somebody has answered, or left
            return false;
        }
        return true;
    }

private:
    bool& enabled_;
};

// Through a script on a web server. Each write would be a request: so they collect until
// somebody reads, which is how this protocol takes turns.
class THttpTransport : public TTunnelTransport {
public:
    using TTunnelTransport::TTunnelTransport;

    void Connect(TIPVersion ipVersion, const std::string& host, int port, int timeout) override {
        // Bytes left from an earlier connection must not reach the new one.
        unsent_.clear();
        TTunnelTransport::Connect(ipVersion, host, port, timeout);
    }

    size_t Read(std::span<uint8_t> buffer) override {
        {
            // The lock covers the flush and the flag, but not the waiting read, or a break could
            // never get through. A concurrent write is thus either flushed here or sees `reading_`
            // and goes out at once.
            std::lock_guard guard(lock_);
            Flush();
            reading_ = true;
        }
        // Resets the flag also when the read throws.
        struct TEnd {
            std::atomic<bool>& Reading;
            ~TEnd() { Reading = false; }
        } end{reading_};
        return TNetVioTransport::Read(buffer);
    }

    size_t Write(TByteView bytes) override {
        std::lock_guard guard(lock_);
        if (reading_) return TNetVioTransport::Write(bytes);  // a break
        // With 999000 bytes waiting, 2000 more would pass the limit, so the old ones go first and
        // the new ones wait. A single larger write is still kept whole.
        if (unsent_.size() + bytes.size() > MaxUnsent && !Flush()) return 0;
        unsent_.insert(unsent_.end(), bytes.begin(), bytes.end());
        // Counted as written though still waiting; a failure shows only at a later flush.
        return bytes.size();
    }

private:
    static constexpr size_t MaxUnsent = 1000000;  // what the tunnel sends as one request

    // The caller holds `lock_`. The buffer is emptied before the write, so a failed one isn't
    // repeated.
    bool Flush() {
        TBytes bytes;
        bytes.swap(unsent_);
        return bytes.empty() || TNetVioTransport::Write(bytes) == bytes.size();
    }

    std::mutex lock_;
    TBytes unsent_;
    // Atomic because the end of a read resets it without the lock.
    std::atomic<bool> reading_ = false;
};

std::unique_ptr<TNetTransport> MakeTransport(TWay way, const TNetTransportOptions& options, bool& enabled,
                                             TNetVioTransport::TMaker makeVio) {
    const bool detour = way != TWay::Tcp || (options.ProxyOptions && !options.ProxyOptions->Hostname.empty());
    // Only here are writes collected; SSH through a script doesn't use this class.
    if (way == TWay::Http) return std::make_unique<THttpTransport>(enabled, std::move(makeVio), detour);
    return std::make_unique<TTunnelTransport>(enabled, std::move(makeVio), detour);
}

template <TWay way>
std::unique_ptr<TNetTransport> MakeTunnel(const TNetTransportOptions& options, const std::string&) {
    if (way == TWay::Ssh && !options.SSHOptions) throw EError("SSHOptions is not specified");
    if (way == TWay::Http && !options.HttpOptions) throw EError("HttpOptions is not specified");
    // The options are copied, since the callback runs after this function has returned.
    auto makeVio = [options](TIPVersion ipVersion, const std::string& host, int port) {
        return MakeCarrier(way, options, ipVersion, host, port);
    };
    return MakeTransport(way, options, way == TWay::Ssh ? options.SSHOptions->Enabled : options.HttpOptions->Enabled,
                         makeVio);
}

// TLS goes all the way to the database, also inside a tunnel.
std::unique_ptr<TNetTransport> MakeTlsTransport(const TNetTransportOptions& options, const std::string& certDN) {
    if (!options.SSLOptions) throw EError("SSLOptions is not specified");
    // With both enabled SSH wins, and `MakeCarrier` then leads it through the script.
    const TWay way = options.SSHOptions && options.SSHOptions->Enabled     ? TWay::Ssh
                     : options.HttpOptions && options.HttpOptions->Enabled ? TWay::Http
                                                                           : TWay::Tcp;
    auto makeVio = [=](TIPVersion ipVersion, const std::string& host, int port) {
        auto stream = std::make_unique<TTlsStream>(MakeCarrier(way, options, ipVersion, host, port),
                                                   MakeSecurityOptions(*options.SSLOptions, host, certDN));
        // The handshake happens here, so a stream that fails it never reaches the transport.
        stream->SetIsSecure(true);
        return stream;
    };
    return MakeTransport(way, options, options.SSLOptions->Enabled, makeVio);
}

}  // namespace

void SetTransportMakers() {
    TNetTransportMakers& makers = NetTransportMakers();
    makers.TCPS = MakeTlsTransport;
    // A handler that is already set stays, so this may run again.
    if (!DefaultTlsHandler()) DefaultTlsHandler() = std::make_shared<TSSLIOHandler>();
    makers.SSH = MakeTunnel<TWay::Ssh>;
    makers.HTTP = makers.HTTPS = MakeTunnel<TWay::Http>;
}

}  // namespace lumaris
