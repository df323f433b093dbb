// X.509 certificates as far as checking a peer needs them. They never change: threads share
// them through TCertificateRef.
#pragma once

#include <bitset>
#include <optional>
#include <string>
#include <vector>

#include "pki/Key.h"
#include "pki/Name.h"

namespace lumaris {

class THxCertificate;
using TCertificateRef = std::shared_ptr<const THxCertificate>;
using TCertificateList = std::vector<TCertificateRef>;  // the owner's own first, each followed by its issuer

// What can be wrong with a certificate. In this order: the highest one found is the error that
// is shown.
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
    void Add(const THxCertificateStatusSet& others) { bits_ |= others.bits_; }
    void Remove(THxCertificateStatus status) { bits_.reset(size_t(status)); }
    bool Has(THxCertificateStatus status) const { return bits_.test(size_t(status)); }
    bool IsEmpty() const { return bits_.none(); }
    bool operator==(const THxCertificateStatusSet&) const = default;

private:
    std::bitset<16> bits_;
};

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

// How a certificate or a revocation list is signed.
struct TSignatureAlgorithm {
    std::string Oid;
    THxAsymmetricAlgorithm KeyKind = aaRSA;
    std::optional<TSignatureKind> Kind;  // nothing for an algorithm that isn't known

    static TSignatureAlgorithm Decode(TByteView der);
    bool Verify(const THxKey& key, TByteView data, TByteView signature) const;
};

// The names that a CA may certify: all under the permitted ones of a kind, if there are any,
// but those under the excluded ones.
struct TNameConstraints {
    struct TNames {
        std::vector<std::string> Dns;
        std::vector<TBytes> Addresses;  // each with its mask behind it
        std::vector<THxDistinguishedName> Subjects;
    };
    TNames Permitted, Excluded;
    uint32_t UnknownKinds = 0;  // other kinds that are limited, when the extension is critical
};

class THxCertificate {
public:
    // Takes the DER form. Raises heWrongDataFormat for anything else, and the errors of keys.
    static TCertificateRef Decode(TByteView der);
    THxCertificate() = default;
    THxCertificate(const THxCertificate&) = delete;
    THxCertificate& operator=(const THxCertificate&) = delete;

    TByteView GetRawData() const { return raw_; }
    int Version() const { return version_; }                  // 1 to 3
    TByteView SerialNumber() const { return serialNumber_; }  // as it stands there; may be negative
    const THxDistinguishedName& GetSubjectName() const { return subject_; }
    const THxDistinguishedName& GetIssuerName() const { return issuer_; }
    const TKeyRef& GetKey() const { return key_; }    // the public key
    int64_t NotBefore() const { return notBefore_; }  // seconds since 1970, UTC
    int64_t NotAfter() const { return notAfter_; }
    const TSignatureAlgorithm& GetSignatureAlgorithm() const { return algorithm_; }
    bool IsSignedBy(const THxKey& key) const { return algorithm_.Verify(key, signedPart_, signature_); }
    // Issuer and subject are equal and the signature is by its own key.
    bool GetIsSelfSigned() const { return issuer_.Equals(subject_) && IsSignedBy(*key_); }

    // What the extensions say; nothing where they are absent.
    std::optional<uint16_t> KeyUsage;           // THxKeyUsage
    std::vector<std::string> ExtendedKeyUsage;  // object identifiers; empty: any
    std::vector<std::string> DnsNames;          // alternative names
    std::vector<TBytes> IPAddresses;            // 4 or 16 bytes each
    uint32_t OtherNameKinds = 0;                // alternative names of other kinds: a bit for each
    bool IsCA = false;
    std::optional<int64_t> PathLength;  // how many CAs may stand between this one and a server
    std::optional<TNameConstraints> NameConstraints;
    std::vector<std::string> RevocationLists;  // their addresses
    // Doubled, unreadable and critical but unfamiliar extensions.
    THxCertificateStatusSet Faults;

private:
    void ReadExtensions(TByteView der);

    TBytes raw_;
    TByteView signedPart_, serialNumber_, signature_;  // parts of raw_
    int version_ = 1;
    TSignatureAlgorithm algorithm_;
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
