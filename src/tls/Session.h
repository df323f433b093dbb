// What a handshake leaves behind, so that a later connection to the same server can skip most
// of its own.
#pragma once

#include <string>
#include <vector>

#include "crypto/CryptoUtil.h"
#include "tls/CipherSuites.h"

namespace lumaris {

struct THxNewSessionTicket {
    int64_t CreationTime = 0;  // UTC seconds
    uint32_t Lifetime = 0;     // seconds; up to TLS 1.2, 0 means that it isn't known
    uint32_t AgeAdd = 0;
    TBytes Nonce;
    TBytes Ticket;
};

// Seals tickets: whoever has it can open them.
struct TTicketKey {
    TBytes Name;          // 16 bytes, which tickets show
    TSecretBytes Secret;  // 16 bytes
};

struct THxSSLSessionInfo {
    THxSSLProtocol Protocol = spTls12;
    THxSSLCipherAlgorithm CipherAlgorithm = caNone;
    TBytes SessionId;
    TSecretBytes MasterSecret;  // of TLS 1.3 the one for resumption
    bool ExtendedMasterSecret = false;
    std::vector<THxNewSessionTicket> Tickets;  // the newest last
    uint8_t TicketCount = 0;                   // that a server gave out

    // A resumed session shows no certificate: it serves only who it was made for.
    std::string HostName;
    bool Verified = false;  // the other end had one that was found good

    bool IsResumable() const { return !MasterSecret.empty() && (!Tickets.empty() || !SessionId.empty()); }
    void AddTicket(THxNewSessionTicket ticket) {
        if (Tickets.size() == 4) Tickets.erase(Tickets.begin());
        Tickets.push_back(std::move(ticket));
    }
};

}  // namespace lumaris
