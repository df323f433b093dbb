/*
 * Answers questions about signature schemes from a single table that ties each one to its hash,
 * type of key, padding and curve. ChooseScheme combines these answers to find what a key can sign
 * with. A code from outside is first looked up with IsKnownScheme, since the functions that take a
 * scheme expect it to be in the table.
 */
#include "tls/Signatures.h"

#include <algorithm>
#include <array>

namespace lumaris {

namespace {

// Rows that name no curve get x25519: for RSA it is never looked at, and for ssEd25519 it is the
// value that SchemeFits compares with.
struct TScheme {
    THxSSLSignatureScheme Scheme;
    THxHashAlgorithm Hash;
    THxAsymmetricAlgorithm KeyAlgorithm;
    THxPaddingMode Padding;
    THxECName Curve = THxECName::x25519;  // that TLS 1.3 binds the scheme to
    bool OnlyPSSKeys = false;
};
// clang-format off
constexpr TScheme Schemes[] = {
    {ssRSA_PKCS1_SHA256,       haSHA2_256, aaRSA, pmPKCS1},
    {ssRSA_PKCS1_SHA384,       haSHA2_384, aaRSA, pmPKCS1},
    {ssRSA_PKCS1_SHA512,       haSHA2_512, aaRSA, pmPKCS1},
    {ssECDSA_SECP256r1_SHA256, haSHA2_256, aaEC,  pmNone, THxECName::secp256r1},
    {ssECDSA_SECP384r1_SHA384, haSHA2_384, aaEC,  pmNone, THxECName::secp384r1},
    {ssECDSA_SECP521r1_SHA512, haSHA2_512, aaEC,  pmNone, THxECName::secp521r1},
    {ssRSA_PSS_RSAE_SHA256,    haSHA2_256, aaRSA, pmPSS},
    {ssRSA_PSS_RSAE_SHA384,    haSHA2_384, aaRSA, pmPSS},
    {ssRSA_PSS_RSAE_SHA512,    haSHA2_512, aaRSA, pmPSS},
    {ssRSA_PSS_PSS_SHA256,     haSHA2_256, aaRSA, pmPSS,  THxECName::x25519, true},
    {ssRSA_PSS_PSS_SHA384,     haSHA2_384, aaRSA, pmPSS,  THxECName::x25519, true},
    {ssRSA_PSS_PSS_SHA512,     haSHA2_512, aaRSA, pmPSS,  THxECName::x25519, true},
    {ssEd25519,                haNone,     aaEC,  pmNone},
    {ssRSA_PKCS1_SHA1,         haSHA1,     aaRSA, pmPKCS1},
    {ssECDSA_SHA1,             haSHA1,     aaEC,  pmNone, THxECName::secp256r1},
};
// clang-format on

const TScheme& Properties(THxSSLSignatureScheme scheme) {
    // The search result is dereferenced directly, so the scheme has to be one of the table's.
    return *std::ranges::find(Schemes, scheme, &TScheme::Scheme);
}

}  // namespace

std::span<const THxSSLSignatureScheme> AllSignatureSchemes() {
    // Built once and kept, so the returned span stays valid.
    static const auto schemes = [] {
        std::array<THxSSLSignatureScheme, std::size(Schemes)> result;
        std::ranges::transform(Schemes, result.begin(), &TScheme::Scheme);
        return result;
    }();
    return schemes;
}

bool IsKnownScheme(uint16_t code) {
    return std::ranges::find(Schemes, THxSSLSignatureScheme(code), &TScheme::Scheme) != std::end(Schemes);
}

bool SchemeFits(THxSSLSignatureScheme scheme, const THxKey& key, THxSSLProtocol protocol) {
    const TScheme& properties = Properties(scheme);
    if (key.GetAlgorithm() != properties.KeyAlgorithm) return false;
    if (auto* rsa = key.Rsa())
        return rsa->OnlyPSS == properties.OnlyPSSKeys && (protocol < spTls13 || properties.Padding == pmPSS);
    // x25519 stands for Ed25519, which has a scheme of its own in every protocol.
    THxECName curve = key.EC()->Name;
    // TLS 1.3 ties an ECDSA scheme to one curve, TLS 1.2 doesn't: a secp384r1 key fits
    // ssECDSA_SECP256r1_SHA256 in 1.2 only.
    if (protocol >= spTls13 || curve == THxECName::x25519 || scheme == ssEd25519) return curve == properties.Curve;
    return true;
}

bool IsSha1Scheme(THxSSLSignatureScheme scheme) { return Properties(scheme).Hash == haSHA1; }

TSignatureKind KindOf(THxSSLSignatureScheme scheme) {
    const TScheme& properties = Properties(scheme);
    return {.Hash = properties.Hash, .Padding = properties.Padding};
}

THxSSLSignatureScheme ChooseScheme(const std::vector<THxSSLSignatureScheme>& accepted, const THxKey& key,
                                   THxSSLProtocol protocol) {
    // The order of the other end decides, not the table's. For an ordinary RSA key in TLS 1.3, a
    // list of ssRSA_PKCS1_SHA256 and ssRSA_PSS_RSAE_SHA256 gives the second.
    for (THxSSLSignatureScheme scheme : accepted)
        if (!IsSha1Scheme(scheme) && SchemeFits(scheme, key, protocol)) return scheme;
    Fail(adUnsupportedCertificate, heCertificateNotCorrespondToCertificateRequest);
}

}  // namespace lumaris
