// How a proxy is asked for a tunnel: HTTP CONNECT, SOCKS 4 and SOCKS 5, from the client's
// side, and the two SOCKS versions from the server's side too.
//
// All read byte-exactly: what follows the handshake stays in the socket. Failures raise
// SocketException.
#pragma once

#include <string>

#include "transport/Vio.h"

namespace lumaris {

// Asks the proxy at the other end of `vio` for a tunnel to host:port, by the SocksVersion
// of the options, whose address an error names. Afterwards the stream carries the tunnelled
// connection.
void AskProxyForTunnel(TQVVio& vio, const TProxyOptions& proxy, std::string_view userAgent, const std::string& host,
                       int port, TIPVersion version);

struct TSocksRequest {
    TQVSocksVersion Version = svNoSocks;
    std::string Host;
    int Port = 0;
};
// Reads a client's request on an accepted connection.
TSocksRequest ReadSocksRequest(TQVVio& vio);
// Answers it, once the tunnel to request.Host is open.
void SendSocksReply(TQVVio& vio, const TSocksRequest& request);

}  // namespace lumaris
