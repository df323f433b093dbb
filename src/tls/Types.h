// The vocabulary of TLS: its numbers on the wire, and the exception that ends a connection.
#pragma once

#include <initializer_list>
#include <optional>

#include "base/Bytes.h"
#include "base/HxErrors.h"
#include "base/HxTypes.h"

namespace lumaris {

// clang-format off

enum class THxSSLProtocol : uint8_t { spSsl3, spTls1, spTls11, spTls12, spTls13 };

enum class THxContentType : uint8_t {
    ctUnknown = 0, ctChangeCipherSpec = 20, ctAlert = 21, ctHandshake = 22, ctApplicationData = 23, ctHeartBeat = 24
};

enum class THxHandshakeType : uint8_t {
    htHelloRequest = 0, htClientHello = 1, htServerHello = 2, htNewSessionTicket = 4, htEndOfEarlyData = 5,
    htEncryptedExtensions = 8, htCertificate = 11, htServerKeyExchange = 12, htCertificateRequest = 13,
    htServerHelloDone = 14, htCertificateVerify = 15, htClientKeyExchange = 16, htFinished = 20, htKeyUpdate = 24,
    htChangeCipherSpec = 204,  // no message on the wire, but a record that takes part in their order
    htMessageHash = 254
};

enum class THxAlertDescription : uint8_t {
    adCloseNotify = 0, adUnexpectedMessage = 10, adBadRecordMac = 20, adDecryptionFailed = 21, adRecordOverflow = 22,
    adDecompressionFailure = 30, adHandshakeFailure = 40, adBadCertificate = 42, adUnsupportedCertificate = 43,
    adCertificateRevoked = 44, adCertificateExpired = 45, adCertificateUnknown = 46, adIllegalParameter = 47,
    adUnknownCa = 48, adAccessDenied = 49, adDecodeError = 50, adDecryptError = 51, adExportRestriction = 60,
    adProtocolVersion = 70, adInsufficientSecurity = 71, adInternalError = 80, adInappropriateFallback = 86,
    adUserCanceled = 90, adNoRenegotiation = 100, adMissingExtension = 109, adUnsupportedExtension = 110,
    adUnrecognizedName = 112, adBadCertificateStatusResponse = 113, adUnknownPskIdentity = 115,
    adCertificateRequired = 116, adNoApplicationProtocol = 120
};

// In the PKCS1 and ECDSA entries the high byte tells the hash and the low byte the kind of
// signature: 0x0401 and 0x0403 share SHA-256, 0x0401 and 0x0501 share RSA. The values that begin
// with 0x08 don't split that way.
enum class THxSSLSignatureScheme : uint16_t {
    ssRSA_PKCS1_SHA256 = 0x0401, ssRSA_PKCS1_SHA384 = 0x0501, ssRSA_PKCS1_SHA512 = 0x0601,
    ssECDSA_SECP256r1_SHA256 = 0x0403, ssECDSA_SECP384r1_SHA384 = 0x0503, ssECDSA_SECP521r1_SHA512 = 0x0603,
    ssRSA_PSS_RSAE_SHA256 = 0x0804, ssRSA_PSS_RSAE_SHA384 = 0x0805, ssRSA_PSS_RSAE_SHA512 = 0x0806,
    ssRSA_PSS_PSS_SHA256 = 0x0809, ssRSA_PSS_PSS_SHA384 = 0x080A, ssRSA_PSS_PSS_SHA512 = 0x080B,
    ssEd25519 = 0x0807, ssRSA_PKCS1_SHA1 = 0x0201, ssECDSA_SHA1 = 0x0203
};

// Groups for the exchange of keys: curves, and primes from 256 on.
enum class THxKExNamedGroupType : uint16_t {
    // Names without a number count on from the one before, so kex_secp256r1 is 23 and
    // kex_secp521r1 is 25. Their order is therefore part of the protocol: a name put in between or
    // moved changes the wire numbers of those behind it, up to the next explicit value.
    kex_sect163k1 = 1, kex_sect163r1, kex_sect163r2, kex_sect193r1, kex_sect193r2, kex_sect233k1, kex_sect233r1,
    kex_sect239k1, kex_sect283k1, kex_sect283r1, kex_sect409k1, kex_sect409r1, kex_sect571k1, kex_sect571r1,
    kex_secp160k1, kex_secp160r1, kex_secp160r2, kex_secp192k1, kex_secp192r1, kex_secp224k1, kex_secp224r1,
    kex_secp256k1, kex_secp256r1, kex_secp384r1, kex_secp521r1, kex_x25519 = 29,
    kex_ffDHE2048 = 256, kex_ffDHE3072, kex_ffDHE4096, kex_ffDHE6144, kex_ffDHE8192
};

// clang-format on

enum class THxSSLConnectionEnd { ceClient, ceServer };
enum class THxExtendedMasterSecretMode { emsmDisable, emsmAllow, emsmRequire };

using enum THxSSLProtocol;
using enum THxContentType;
using enum THxHandshakeType;
using enum THxAlertDescription;
using enum THxSSLSignatureScheme;
using enum THxKExNamedGroupType;
using enum THxSSLConnectionEnd;
using enum THxExtendedMasterSecretMode;

// Both ends raise it for what the other one did wrong. Whoever runs the connection tells the
// other end with the alert and ends it.
class EHxAlertError : public EHxError {
public:
    // Takes over the whole error and adds the alert, so a handler for EHxError catches it too and
    // finds the same error there.
    EHxAlertError(THxAlertDescription alert, const EHxError& error) : EHxError(error), alert_(alert) {}
    THxAlertDescription Alert() const { return alert_; }

private:
    THxAlertDescription alert_;
};

// One call names both sides of a failure: the alert is for the other end, the code and its
// arguments make the error for this one.
template <class... Args>
[[noreturn]] void Fail(THxAlertDescription alert, THxErrorCode code, const Args&... args) {
    throw EHxAlertError(alert, HxError(code, args...));
}

// A set kept as bits, where bit n stands for the protocol with the enumerator n: {spTls12,
// spTls13} is 8 + 16 = 24. Because the enumerators ascend with the version, a higher bit is a
// newer protocol, and the searches below depend on that.
class THxSSLProtocols {
public:
    constexpr THxSSLProtocols(std::initializer_list<THxSSLProtocol> protocols) {
        for (THxSSLProtocol protocol : protocols) Add(protocol);
    }
    constexpr void Add(THxSSLProtocol protocol) { bits_ |= uint8_t(1 << int(protocol)); }
    constexpr bool IsEmpty() const { return bits_ == 0; }
    constexpr bool Has(THxSSLProtocol protocol) const { return bits_ >> int(protocol) & 1; }
    // True when at least one protocol is in both sets; an empty set meets nothing.
    constexpr bool Meets(THxSSLProtocols other) const { return bits_ & other.bits_; }
    // REQUIRES: not empty
    constexpr THxSSLProtocol Lowest() const { return THxSSLProtocol(std::countr_zero(bits_)); }
    // For 24 the width is 5, which gives 4, spTls13. This too needs a set that isn't empty: there
    // the width is 0, and the result would be no protocol at all.
    constexpr THxSSLProtocol Highest() const { return THxSSLProtocol(std::bit_width(bits_) - 1); }
    // The highest one that isn't above the one offered.
    constexpr std::optional<THxSSLProtocol> Common(THxSSLProtocol offered) const {
        // The mask keeps the bits up to the offered one. With the set 24 and spTls12 offered it is
        // (2 << 3) - 1 = 15, which leaves 8 and so spTls12. With spTls11 offered it is 7, nothing
        // is left, and the result is nullopt.
        uint8_t common = bits_ & uint8_t((2 << int(offered)) - 1);
        if (!common) return std::nullopt;
        return THxSSLProtocol(std::bit_width(common) - 1);
    }

private:
    uint8_t bits_ = 0;
};

// TLS 1.3 calls itself 1.2 everywhere but in the extension supported_versions.
constexpr uint16_t ProtocolToWire(THxSSLProtocol protocol) {
    return uint16_t(0x0300 + (protocol == spTls13 ? int(spTls12) : int(protocol)));
}
// Not the full inverse of ProtocolToWire: 0x0303 and all above it give spTls12, so spTls13 never
// comes out of here and has to be learned from the extension. 0x0302 gives spTls11, and whatever
// is below 0x0301 counts as spSsl3.
constexpr THxSSLProtocol WireToProtocol(uint16_t version) {
    if (version >= 0x0303) return spTls12;
    return version >= 0x0301 ? THxSSLProtocol(version - 0x0300) : spSsl3;
}

}  // namespace lumaris
