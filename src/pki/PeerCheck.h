// Whether the certificates that the other end shows can be trusted.
#pragma once

#include <string>
#include <string_view>

#include "pki/Certificate.h"

namespace lumaris {

// Who is trusted, and who the peer has to be.
struct TPeerDemands {
    bool IsClient = false;                     // its certificate serves another purpose, and has no host name
    TCertificateList CACertificates = {};      // when there are any, nobody else is trusted
    TCertificateList WalletCertificates = {};  // trusted beside the system's own
    bool TrustSelfSigned = false;
    std::string HostName = {};      // a name or an IP address
    std::string ServerCertDN = {};  // when set, the subject is compared with it and not the host name
    bool CheckRevocation = true;
    int RevocationWait = 1000;  // milliseconds, for all lists that have to be fetched
    // What the key must be allowed to do, when its certificate says anything about that. A
    // cipher suite without a signature of the server asks for kfKeyEncipherment.
    uint16_t KeyUsage = kfDigitalSignature;
};

// `received`: the peer's own certificate first, the others in any order. Everything is
// checked whatever is found first: callers may ignore some of it. heCertificateNotExists for an
// empty list, heInvalidInputArg for a ServerCertDN that can't be read.
THxCertificateStatusSet CheckPeerCertificate(const TCertificateList& received, const TPeerDemands& demands);

// Without regard to case. A "*" in place of the whole first label of the pattern stands for
// exactly one label, when at least two follow.
bool MatchHostName(std::string_view host, std::string_view pattern);

}  // namespace lumaris
