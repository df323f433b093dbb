// X.509 certificates as far as checking a peer needs them. They never change: threads share
// them through TCertificateRef.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "pki/Key.h"
#include "pki/Name.h"

namespace lumaris {

class THxCertificate;
using TCertificateRef = std::shared_ptr<const THxCertificate>;
using TCertificateList = std::vector<TCertificateRef>;  // the owner's own first, each followed by its issuer

// Bits of the key usage, in the order of X.509.
enum THxKeyUsage : uint16_t {
    kfDigitalSignature = 1 << 0,
    kfNonRepudiation = 1 << 1,
    kfKeyEncipherment = 1 << 2,
    kfDataEncipherment = 1 << 3,
    kfKeyAgreement = 1 << 4,
    kfKeyCertSign = 1 << 5,
    kfCRLSign = 1 << 6,
    kfEncipherOnly = 1 << 7,
    kfDecipherOnly = 1 << 8,
};

class THxCertificate {
public:
    // Takes the DER form. Raises heWrongDataFormat for anything else.
    static TCertificateRef Decode(TByteView der);

    TByteView GetRawData() const { return raw_; }
    const THxDistinguishedName& GetSubjectName() const { return subject_; }
    const THxDistinguishedName& GetIssuerName() const { return issuer_; }
    const TKeyRef& GetKey() const { return key_; }    // the public key
    int64_t NotBefore() const { return notBefore_; }  // seconds since 1970, UTC
    int64_t NotAfter() const { return notAfter_; }
    // Issuer and subject are equal and the signature is by its own key.
    bool GetIsSelfSigned() const;

    // What the extensions say; nothing where they are absent.
    std::optional<uint16_t> KeyUsage;           // THxKeyUsage
    std::vector<std::string> ExtendedKeyUsage;  // object identifiers; empty: any
    std::vector<std::string> DnsNames;          // alternative names
    std::vector<TBytes> IPAddresses;            // 4 or 16 bytes each

private:
    TBytes raw_;
    THxDistinguishedName subject_, issuer_;
    TKeyRef key_;
    int64_t notBefore_ = 0, notAfter_ = 0;
};

// Certificates in PEM (any number) or one in DER. Raises with the file's name.
TCertificateList LoadCertificateFile(const std::string& path);

// A private key and the certificates that prove it.
struct TIdentity {
    TCertificateList Chain;
    TKeyRef Key;
};

}  // namespace lumaris
