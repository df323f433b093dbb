#include "python/Transports.h"

#include "http/SecureConnection.h"
#include "http/Tunnel.h"
#include "oranet/NetTransport.h"
#include "ssh/SSHIOHandler.h"
#include "tls/SSLIOHandler.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

// Options are switched on by a successful connect only: enabled, they count for every
// address that is tried.
class TTunnelTransport : public TNetVioTransport {
public:
    TTunnelTransport(bool& enabled, TMaker makeVio) : TNetVioTransport(std::move(makeVio)), enabled_(enabled) {}

    void Connect(TIPVersion ipVersion, const std::string& host, int port, int timeout) override {
        TNetVioTransport::Connect(ipVersion, host, port, timeout);
        enabled_ = true;
    }

private:
    bool& enabled_;
};

std::unique_ptr<TNetTransport> MakeSshTransport(const TNetTransportOptions& options, const std::string&) {
    if (!options.SSHOptions) throw EError("SSHOptions is not specified");
    if (options.SSHOptions->Username.empty()) options.SSHOptions->Username = "opc";
    auto makeVio = [options](TIPVersion ipVersion, const std::string& host, int port) {
        TIOTarget target{.Hostname = host, .Port = port, .IPVersion = ipVersion, .SSH = *options.SSHOptions};
        if (options.HttpOptions) target.Http = *options.HttpOptions;
        if (options.ProxyOptions) target.Proxy = *options.ProxyOptions;
        return std::make_unique<TQVVioHandler>(std::move(target), std::make_shared<TSSHIOHandler>());
    };
    return std::make_unique<TTunnelTransport>(options.SSHOptions->Enabled, makeVio);
}

// Through a script on a web server. Each write would be a request: so they collect until
// somebody reads, which is how this protocol takes turns.
class THttpTransport : public TTunnelTransport {
public:
    using TTunnelTransport::TTunnelTransport;

    void Connect(TIPVersion ipVersion, const std::string& host, int port, int timeout) override {
        unsent_.clear();
        TTunnelTransport::Connect(ipVersion, host, port, timeout);
    }

    size_t Read(std::span<uint8_t> buffer) override {
        {
            std::lock_guard guard(lock_);
            Flush();
            reading_ = true;
        }
        struct TEnd {
            std::atomic<bool>& Reading;
            ~TEnd() { Reading = false; }
        } end{reading_};
        return TNetVioTransport::Read(buffer);  // also tells why the write failed
    }

    size_t Write(TByteView bytes) override {
        std::lock_guard guard(lock_);
        if (reading_) return TNetVioTransport::Write(bytes);  // a break
        unsent_.insert(unsent_.end(), bytes.begin(), bytes.end());
        return unsent_.size() < MaxUnsent || Flush() ? bytes.size() : 0;
    }

private:
    static constexpr size_t MaxUnsent = 1 << 21;

    bool Flush() {
        TBytes bytes;
        bytes.swap(unsent_);
        return bytes.empty() || TNetVioTransport::Write(bytes) == bytes.size();
    }

    std::mutex lock_;
    TBytes unsent_;
    std::atomic<bool> reading_ = false;
};

std::unique_ptr<TNetTransport> MakeHttpTransport(const TNetTransportOptions& options, const std::string&) {
    if (!options.HttpOptions) throw EError("HttpOptions is not specified");
    auto makeVio = [options](TIPVersion ipVersion, const std::string& host, int port) {
        TProxyOptions proxy = options.ProxyOptions ? *options.ProxyOptions : TProxyOptions();
        return std::make_unique<TQVVioHttp>(nullptr, *options.HttpOptions, proxy, host, port, ipVersion);
    };
    return std::make_unique<THttpTransport>(options.HttpOptions->Enabled, makeVio);
}

class TTlsTransport : public TTunnelTransport {
public:
    using TTunnelTransport::TTunnelTransport;

    // The listener has handed the connection to somebody who knows nothing of the first handshake.
    void Renegotiate() override {
        auto& stream = static_cast<TTlsStream&>(*vio_);
        stream.SetIsSecure(false);
        stream.SetIsSecure(true);
    }
};

std::unique_ptr<TNetTransport> MakeTlsTransport(const TNetTransportOptions& options, const std::string& certDN) {
    if (!options.SSLOptions) throw EError("SSLOptions is not specified");
    auto makeVio = [options, certDN](TIPVersion ipVersion, const std::string& host, int port) {
        THxSecurityOptions security = MakeSecurityOptions(*options.SSLOptions, host, certDN);
        TProxyOptions proxy = options.ProxyOptions ? *options.ProxyOptions : TProxyOptions();
        std::unique_ptr<TQVVio> carrier;
        if (options.HttpOptions && options.HttpOptions->Enabled)
            carrier = std::make_unique<TQVVioHttp>(nullptr, *options.HttpOptions, proxy, host, port, ipVersion);
        else carrier = std::make_unique<TQVVioTcp>(proxy, "", host, port, ipVersion);
        auto stream = std::make_unique<TTlsStream>(std::move(carrier), std::move(security));
        stream->SetIsSecure(true);
        return stream;
    };
    return std::make_unique<TTlsTransport>(options.SSLOptions->Enabled, makeVio);
}

}  // namespace

void SetTransportMakers() {
    TNetTransportMakers& makers = NetTransportMakers();
    makers.TCPS = MakeTlsTransport;
    if (!DefaultTlsHandler()) DefaultTlsHandler() = std::make_shared<TSSLIOHandler>();
    makers.SSH = MakeSshTransport;
    makers.HTTP = makers.HTTPS = MakeHttpTransport;
}

}  // namespace lumaris
