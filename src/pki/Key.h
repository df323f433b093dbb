// Key pairs: RSA, DSA and elliptic curves; what they sign, verify and encrypt.
//
//   TKeyRef key = LoadKeyFile("client.pem", password);         // KeyFiles.h
//   TBytes signature = key->Sign(message, {.Hash = haSHA2_256});
//
// Keys never change: threads share them through TKeyRef.
#pragma once

#include <memory>
#include <variant>

#include "crypto/ECCryptography.h"

namespace lumaris {

enum class THxPaddingMode { pmPKCS1, pmPKCS2, pmOAEP, pmPSS, pmNone };
using enum THxPaddingMode;

// How something is signed.
struct TSignatureKind {
    THxHashAlgorithm Hash = haSHA2_256;  // Ed25519 signs the data itself, whatever stands here
    THxPaddingMode Padding = pmPKCS1;    // of RSA: pmPKCS1, pmPSS
    int SaltLength = -1;                 // of pmPSS; -1: as long as the hash
    // The data is the digest. With haNone those of MD5 and SHA-1 in a row, as TLS 1.0 signs.
    bool IsDigest = false;
    bool SSHForm = false;  // EC and DSA: the numbers as SSH writes them, not in DER
};

// Private parts are 0 in a public key. The factors may be missing in a private one.
struct TRsaKey {
    TBigInteger Modulus, PublicExponent, PrivateExponent;
    TBigInteger P, Q, DP, DQ, QInv;
    bool OnlyPSS = false;  // the key's own identifier is RSASSA-PSS
};

struct TDsaKey {
    TBigInteger P, Q, G, Y, X;
};

class THxKey;
using TKeyRef = std::shared_ptr<const THxKey>;

class THxKey {
public:
    // They raise heBrokenKey for numbers that are no key. The public point or number that
    // belongs to a private one is worked out: a signature under another gives the key away.
    // A curve needs its name only.
    explicit THxKey(TRsaKey key);
    explicit THxKey(TDsaKey key);
    explicit THxKey(THxECData key);

    THxAsymmetricAlgorithm GetAlgorithm() const;
    size_t GetBitCount() const;
    bool GetIsPrivate() const;
    bool Equals(const THxKey& other) const;  // the public parts: a pair equals its public key

    // Raises hePrivateKeyNotFound for a public key.
    TBytes Sign(TByteView data, const TSignatureKind& kind) const;
    // False also for bytes that are no signature at all.
    bool Verify(TByteView data, TByteView signature, const TSignatureKind& kind) const;

    // RSA with the padding of PKCS #1 v1.5. A padding that is wrong gives no hint of itself:
    // Decrypt returns random bytes of the wanted size then.
    TBytes Encrypt(TByteView data) const;
    TSecretBytes Decrypt(TByteView data, size_t wantedSize) const;

    // The numbers, or null for a key of another kind.
    const TRsaKey* Rsa() const { return std::get_if<TRsaKey>(&key_); }
    const TDsaKey* Dsa() const { return std::get_if<TDsaKey>(&key_); }
    const THxECData* EC() const { return std::get_if<THxECData>(&key_); }

private:
    std::variant<TRsaKey, TDsaKey, THxECData> key_;
};

}  // namespace lumaris
