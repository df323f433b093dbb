// TLS as a plug for whoever opens connections: the HTTP client and its tunnel.
#pragma once

#include "tls/TlsStream.h"
#include "transport/VioHandler.h"

namespace lumaris {

// The settings for a server from a connection's options, whose files are read here. The server
// has to be `host`, unless the options or `certDN` say otherwise; the latter wins.
THxSecurityOptions MakeSecurityOptions(const TSSLOptions& options, const std::string& host,
                                       const std::string& certDN = {});

class TSSLIOHandler : public TQVIOHandler {
public:
    // TLS runs over what the inner handler opens; without one over TCP.
    explicit TSSLIOHandler(std::shared_ptr<TQVIOHandler> internalIOHandler = nullptr)
        : internalIOHandler_(std::move(internalIOHandler)) {}

    std::string GetHandlerType() const override { return "ssl"; }
    std::unique_ptr<TIOConnection> Connect(const TIOTarget& target, THxCancellationToken& token) override;

private:
    std::shared_ptr<TQVIOHandler> internalIOHandler_;
};

}  // namespace lumaris
