// The secrets of TLS 1.3 (RFC 8446, section 7.1): each grows out of the one before and what
// was said until then.
#pragma once

#include "tls/Records.h"

namespace lumaris {

class TTls13Keys {
public:
    // With the secret of an earlier session when it is resumed.
    explicit TTls13Keys(THxHashAlgorithm hash, TByteView preSharedKey = {});

    // What proves that a client knows the earlier session's secret; `hash` is that of its hello
    // up to the proofs.
    TBytes MakeBinder(TByteView hash) const { return MakeVerifyData(binderKey_, hash); }

    // `hash` is always that of all messages so far: through the server's hello, through the
    // server's Finished, through the client's.
    void DeriveHandshakeSecrets(TByteView sharedSecret, TByteView hash);
    void DeriveApplicationSecrets(TByteView hash);
    TSecretBytes DeriveResumptionSecret(TByteView hash) const;

    // The traffic secret of what one end sends now: in the handshake, and after it.
    const TSecretBytes& Handshake(THxSSLConnectionEnd sender) const { return handshake_[sender == ceServer]; }
    const TSecretBytes& Application(THxSSLConnectionEnd sender) const { return application_[sender == ceServer]; }

    // What a Finished says, under the sender's traffic secret.
    TBytes MakeVerifyData(TByteView trafficSecret, TByteView hash) const;

private:
    TSecretBytes DeriveSecret(std::string_view label, TByteView hash) const;
    void Advance(TByteView input);

    THxHashAlgorithm hash_;
    TSecretBytes secret_, binderKey_;
    TSecretBytes handshake_[2], application_[2];
};

TSecretBytes HkdfExpandLabel(THxHashAlgorithm hash, TByteView secret, std::string_view label, TByteView context,
                             size_t size);
std::unique_ptr<TProtection> DeriveProtection(const TCipherDefinition& suite, TByteView trafficSecret);
TSecretBytes NextTrafficSecret(const TCipherDefinition& suite, TByteView trafficSecret);
// The key that resumes a session with one of its tickets.
TSecretBytes DerivePreSharedKey(THxHashAlgorithm hash, TByteView resumptionSecret, TByteView ticketNonce);

}  // namespace lumaris
