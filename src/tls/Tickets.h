// What a server gives its clients to keep for it: a session, sealed with keys that only this
// process has.
//
//    0  the key's name (16)      48  protocol (1)
//   16  initial value (16)       49  cipher suite (2)
//   32  time of creation (4)     51  compression (1): always 0
//   36  added to ages (4)        52  session id with its length in front (33)
//   40  nonce (8)                85  secret with its length in front (49)
//                               134  extended master secret (1), random bytes (25)
//                               160  HMAC-SHA-256 of all before (32)
//
// Bytes 32 to 159 are encrypted with AES-128 in CBC mode. Their times are little-endian.
#pragma once

#include <mutex>

#include "tls/Session.h"

namespace lumaris {

class TTicketKeys {
public:
    // The keys of this process.
    static TTicketKeys& Instance();

    // Adds the ticket to its session, and numbers it there.
    const THxNewSessionTicket& Seal(THxSSLSessionInfo& session, uint32_t lifetime, int64_t now);
    // The session with this ticket; nothing for one that is too old or wasn't sealed here.
    std::optional<THxSSLSessionInfo> Open(TByteView ticket, uint32_t lifetime, int64_t now);

private:
    struct TKey {
        uint8_t Name[16] = {};
        TSecretBytes Secret;  // 16 bytes; none yet when it is empty
        int64_t CreationTime = 0;
    };

    TKey Current(int64_t now);

    std::mutex lock_;
    TKey current_, previous_;
};

}  // namespace lumaris
