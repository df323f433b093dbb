// Whether the certificates that a server shows can be trusted.
#pragma once

#include <bitset>
#include <string>

#include "pki/Certificate.h"

namespace lumaris {

// In this order: the highest one found is the error that is shown.
enum class THxCertificateStatus {
    csValid,
    csOtherError,
    csExpired,
    csInsecureSignature,
    csForbiddenSignature,
    csInvalidPolicies,
    csUnknownCriticalExtension,
    csCRLNotFound,
    csCRLIsNotValid,
    csCertificateIsRevoked,
    csInvalidBasicConstraints,
    csInvalidKeyUsage,
    csIssuerNotEqualSubject,
    csInvalidSubjectName,
    csUntrustedRoot,
    csInvalidSignature,
};
using enum THxCertificateStatus;

// Without any: entirely trusted.
class THxCertificateStatusSet {
public:
    void Add(THxCertificateStatus status) { bits_.set(size_t(status)); }
    void Remove(THxCertificateStatus status) { bits_.reset(size_t(status)); }
    bool Has(THxCertificateStatus status) const { return bits_.test(size_t(status)); }
    bool IsEmpty() const { return bits_.none(); }
    bool operator==(const THxCertificateStatusSet&) const = default;

private:
    std::bitset<16> bits_;
};

// Who is trusted, and who the peer has to be.
struct TPeerDemands {
    TCertificateList CACertificates;      // when there are any, nobody else is trusted
    TCertificateList WalletCertificates;  // trusted beside the system's own
    bool TrustSelfSigned = false;
    std::string HostName;      // a name or an IP address
    std::string ServerCertDN;  // when set, the subject is compared with it and not the host name
    bool CheckRevocation = true;
};

// `received`: the server's own certificate first, the others in any order.
THxCertificateStatusSet CheckServerCertificate(const TCertificateList& received, const TPeerDemands& demands);

}  // namespace lumaris
