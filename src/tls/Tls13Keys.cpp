/*
 * Runs the key schedule of TLS 1.3 on HKDF. TTls13Keys holds one current secret that Advance
 * replaces, so the calls have a fixed order: the constructor, the handshake secrets, the
 * application secrets, then the resumption secret. The free functions turn a traffic secret into
 * record keys or into its successor, and a resumption secret into the key for a later session.
 */
#include "tls/Tls13Keys.h"

#include <string>

#include "crypto/CipherFactory.h"
#include "crypto/Hkdf.h"
#include "tls/Messages.h"

namespace lumaris {

using namespace CipherFactory;

TSecretBytes HkdfExpandLabel(THxHashAlgorithm hash, TByteView secret, std::string_view label, TByteView context,
                             size_t size) {
    // The size and label are part of the input, so keys for different uses come out unrelated. For
    // "key" with 16 bytes: 00 10, then 09 and "tls13 key", then 00 for the empty context.
    TMessageWriter info;
    info.U16(uint16_t(size));
    info.List<1>(AsBytes("tls13 " + std::string(label)));
    info.List<1>(context);
    return HkdfExpand(GetHashClass(hash), secret, info.Bytes, size);
}

TTls13Keys::TTls13Keys(THxHashAlgorithm hash, TByteView preSharedKey) : hash_(hash) {
    TBytes zeros(GetHashSize(hash));
    secret_ = HkdfExtract(GetHashClass(hash), {}, preSharedKey.empty() ? TByteView(zeros) : preSharedKey);
    // The binder key must be taken now, as the first Advance overwrites the secret it comes from.
    // Without an earlier session it stays empty.
    if (!preSharedKey.empty()) binderKey_ = DeriveSecret("res binder", CreateHash(hash)->Final());
}

TSecretBytes TTls13Keys::DeriveSecret(std::string_view label, TByteView hash) const {
    return HkdfExpandLabel(hash_, secret_, label, hash, GetHashSize(hash_));
}

void TTls13Keys::Advance(TByteView input) {
    TSecretBytes derived = DeriveSecret("derived", CreateHash(hash_)->Final());
    secret_ = HkdfExtract(GetHashClass(hash_), derived, input);
}

void TTls13Keys::DeriveHandshakeSecrets(TByteView sharedSecret, TByteView hash) {
    Advance(sharedSecret);
    handshake_[0] = DeriveSecret("c hs traffic", hash);
    handshake_[1] = DeriveSecret("s hs traffic", hash);
}

void TTls13Keys::DeriveApplicationSecrets(TByteView hash) {
    // There is no further shared secret to mix in, so zeros of the hash's length stand in for it.
    Advance(TBytes(GetHashSize(hash_)));
    application_[0] = DeriveSecret("c ap traffic", hash);
    application_[1] = DeriveSecret("s ap traffic", hash);
}

// Needs DeriveApplicationSecrets to have run, or it would derive from the handshake's secret.
TSecretBytes TTls13Keys::DeriveResumptionSecret(TByteView hash) const { return DeriveSecret("res master", hash); }

TBytes TTls13Keys::MakeVerifyData(TByteView trafficSecret, TByteView hash) const {
    TSecretBytes key = HkdfExpandLabel(hash_, trafficSecret, "finished", {}, GetHashSize(hash_));
    return THMAC(GetHashClass(hash_), key).ComputeHash(hash);
}

std::unique_ptr<TProtection> DeriveProtection(const TCipherDefinition& suite, TByteView trafficSecret) {
    THxHashAlgorithm hash = suite.PrfHash();
    return MakeProtection(spTls13, suite,
                          {.MacKey = {},
                           .Key = HkdfExpandLabel(hash, trafficSecret, "key", {}, suite.KeySize),
                           .IV = HkdfExpandLabel(hash, trafficSecret, "iv", {}, suite.IVSize)});
}

TSecretBytes NextTrafficSecret(const TCipherDefinition& suite, TByteView trafficSecret) {
    // Both ends must take this step at the same record, or the receiver can no longer decrypt.
    return HkdfExpandLabel(suite.PrfHash(), trafficSecret, "traffic upd", {}, trafficSecret.size());
}

TSecretBytes DerivePreSharedKey(THxHashAlgorithm hash, TByteView resumptionSecret, TByteView ticketNonce) {
    return HkdfExpandLabel(hash, resumptionSecret, "resumption", ticketNonce, GetHashSize(hash));
}

}  // namespace lumaris
