// The cipher suites that can be negotiated, and what each stands for.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "crypto/SymmetricAlgorithm.h"
#include "tls/Types.h"

namespace lumaris {

// clang-format off
enum class THxSSLCipherAlgorithm : uint8_t {
    caNone, caAnon_RC4_128_MD5, caAnon_3DES_168_CBC_SHA, caAnon_AES_128_CBC_SHA, caAnon_AES_256_CBC_SHA,
    caAnon_AES_128_CBC_SHA256, caAnon_AES_256_CBC_SHA256, caRSA_RC4_128_MD5, caRSA_RC4_128_SHA,
    caRSA_DES_56_CBC_SHA, caRSA_3DES_168_CBC_SHA, caRSA_AES_128_CBC_SHA, caRSA_AES_256_CBC_SHA,
    caRSA_AES_128_CBC_SHA256, caRSA_AES_256_CBC_SHA256, caRSA_AES_128_GCM_SHA256, caRSA_AES_256_GCM_SHA384,
    caDHE_RSA_DES_56_CBC_SHA, caDHE_RSA_3DES_168_CBC_SHA, caDHE_RSA_AES_128_CBC_SHA, caDHE_RSA_AES_256_CBC_SHA,
    caDHE_RSA_AES_128_CBC_SHA256, caDHE_RSA_AES_256_CBC_SHA256, caDHE_RSA_AES_128_GCM_SHA256,
    caDHE_RSA_AES_256_GCM_SHA384, caDHE_RSA_CHACHA20_POLY1305_SHA256, caECDHE_RSA_RC4_128_SHA,
    caECDHE_RSA_3DES_168_CBC_SHA, caECDHE_RSA_AES_128_CBC_SHA, caECDHE_RSA_AES_256_CBC_SHA,
    caECDHE_RSA_AES_128_CBC_SHA256, caECDHE_RSA_AES_256_CBC_SHA384, caECDHE_RSA_AES_128_GCM_SHA256,
    caECDHE_RSA_AES_256_GCM_SHA384, caECDHE_RSA_CHACHA20_POLY1305_SHA256, caECDHE_ECDSA_RC4_128_SHA,
    caECDHE_ECDSA_3DES_168_CBC_SHA, caECDHE_ECDSA_AES_128_CBC_SHA, caECDHE_ECDSA_AES_256_CBC_SHA,
    caECDHE_ECDSA_AES_128_CBC_SHA256, caECDHE_ECDSA_AES_256_CBC_SHA384, caECDHE_ECDSA_AES_128_GCM_SHA256,
    caECDHE_ECDSA_AES_256_GCM_SHA384, caECDHE_ECDSA_CHACHA20_POLY1305_SHA256, caAES_128_GCM_SHA256,
    caAES_256_GCM_SHA384, caCHACHA20_POLY1305_SHA256
};
// clang-format on
using enum THxSSLCipherAlgorithm;

// How the keys are agreed on, and the kind of the certificate's key. TLS 1.3 leaves both open.
enum class TKeyExchange : uint8_t { kxAny, kxRSA, kxDHE_RSA, kxECDHE_RSA, kxECDHE_ECDSA, kxAnonymous };
using enum TKeyExchange;

struct TCipherDefinition {
    THxSSLCipherAlgorithm Algorithm;
    uint16_t Code;
    std::string_view Name;
    TKeyExchange Exchange;
    std::unique_ptr<TSymmetricAlgorithm> (*MakeCipher)();
    TCipherMode CipherMode;  // cmGCM: any cipher that authenticates; cmECB: a stream cipher
    uint8_t KeySize;
    uint8_t IVSize;  // of the part that the keys' derivation gives
    THxHashAlgorithm HashAlgorithm;
    THxSSLProtocols Protocols;

    bool IsAead() const { return CipherMode == TCipherMode::cmGCM; }
    bool IsDHE() const { return Exchange == kxDHE_RSA || Exchange == kxAnonymous; }
    bool IsECDHE() const { return Exchange == kxECDHE_RSA || Exchange == kxECDHE_ECDSA; }
    // The hash that derives keys and runs over the handshake, from TLS 1.2 on.
    THxHashAlgorithm PrfHash() const { return HashAlgorithm == haSHA2_384 ? haSHA2_384 : haSHA2_256; }
};

namespace CipherSuites {

// Null for a code that isn't known.
const TCipherDefinition* FindByCode(uint16_t code);
const TCipherDefinition& Get(THxSSLCipherAlgorithm algorithm);  // REQUIRES: not caNone

std::string_view CipherAlgorithmToName(THxSSLCipherAlgorithm algorithm);
// Also takes IANA's names, in letters of either case: "TLS_RSA_WITH_AES_128_CBC_SHA" is
// "rsa-aes-128-cbc-sha". heInvalidCipherAlgorithm for others.
THxSSLCipherAlgorithm NameToCipherAlgorithm(std::string_view name);

// A list as one text, "AES_256_GCM_SHA384,...". Read, blanks around the names and empty ones don't
// count.
std::string ToText(std::span<const THxSSLCipherAlgorithm> suites);
std::vector<THxSSLCipherAlgorithm> FromText(std::string_view text);

// What a client offers unless it is told otherwise, the best first.
std::span<const THxSSLCipherAlgorithm> Defaults();
// The same suites as web clients offer them: ChaCha20 right behind the AES of its kind.
std::vector<THxSSLCipherAlgorithm> WebDefaults();

}  // namespace CipherSuites

}  // namespace lumaris
