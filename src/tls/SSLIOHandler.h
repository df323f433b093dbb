// TLS as a plug for whoever opens connections: the HTTP client, its tunnel, WebSockets.
#pragma once

#include "tls/TlsStream.h"
#include "transport/VioHandler.h"

namespace lumaris {

// The settings for a server from a connection's options, whose files are read here. The server
// has to be `host`, unless the options or `certDN` say otherwise; the latter wins. What the
// options know nothing of is that of `base`.
THxSecurityOptions MakeSecurityOptions(const TSSLOptions& options, const std::string& host,
                                       const std::string& certDN = {}, THxSecurityOptions base = {});

// What web clients start from.
THxSecurityOptions WebSecurityOptions();

// Remembers the last session with each server, and offers it to the next connection that has the
// same options. One that the server turns down is forgotten.
class TSSLIOHandler : public TQVIOHandler {
public:
    // TLS runs over what the inner handler opens; without one over TCP. `base`: as above.
    explicit TSSLIOHandler(std::shared_ptr<TQVIOHandler> internalIOHandler = nullptr,
                           THxSecurityOptions base = WebSecurityOptions());

    std::string GetHandlerType() const override { return "ssl"; }
    std::unique_ptr<TIOConnection> Connect(const TIOTarget& target, THxCancellationToken& token) override;

private:
    class TSessions;

    std::shared_ptr<TQVIOHandler> internalIOHandler_;
    const THxSecurityOptions base_;
    const std::shared_ptr<TSessions> sessions_;  // connections may outlive the handler
};

}  // namespace lumaris
