// What a server gives its clients to keep for it: a session, sealed with keys that only this
// process has.
//
//    0  the key's name (16)      48  protocol (1)
//   16  initial value (16)       49  cipher suite (2)
//   32  time of creation (4)     51  compression (1): always 0
//   36  added to ages (4)        52  session id with its length in front (33)
//   40  nonce (8)                85  secret with its length in front (49)
//                               134  extended master secret (1), client's certificate found good (1)
//                               136  random bytes (24)
//                               160  HMAC-SHA-256 of all before (32)
//
// Bytes 32 to 159 are encrypted with AES-128 in CBC mode. Their times are little-endian.
#pragma once

#include <mutex>

#include "tls/SecurityOptions.h"

namespace lumaris {

// Keys that change each day. Those of the process serve whoever has none of his own.
class TTicketKeys {
public:
    static TTicketKeys& Instance();

    TTicketKey Current(int64_t now);
    TSecretBytes Find(TByteView name);  // empty for a name that is older than the last one

private:
    std::mutex lock_;
    TTicketKey current_, previous_;
    int64_t creationTime_ = 0;
};

uint32_t TicketLifetime(const THxServerOptions& options);  // seconds

// Adds the ticket to its session, and numbers it there.
const THxNewSessionTicket& SealTicket(const THxServerOptions& options, THxSSLSessionInfo& session, int64_t now);
// The session with this ticket; nothing for one that is too old or unknown.
std::optional<THxSSLSessionInfo> OpenTicket(const THxServerOptions& options, TByteView ticket, int64_t now);

}  // namespace lumaris
