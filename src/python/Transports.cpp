#include "python/Transports.h"

#include "oranet/NetTransport.h"
#include "ssh/SSHIOHandler.h"
#include "transport/VioHandler.h"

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

}  // namespace

void SetTransportMakers() {
    TNetTransportMakers& makers = NetTransportMakers();
    makers.SSH = MakeSshTransport;
}

}  // namespace lumaris
