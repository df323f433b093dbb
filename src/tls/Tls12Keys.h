// The secrets of SSL 3.0 to TLS 1.2: from what the two ends agreed on, over the master
// secret, to the keys of the records and the proof at the end of a handshake.
#pragma once

#include "tls/Records.h"

namespace lumaris {

// The pseudo-random function of TLS 1.0 to 1.2; `hash` counts from 1.2 on.
TSecretBytes Prf(THxSSLProtocol protocol, THxHashAlgorithm hash, TByteView secret, std::string_view label,
                 TByteView seed, size_t size);

// What the keys depend on besides the secret.
struct TKeyContext {
    THxSSLProtocol Protocol = spTls12;
    const TCipherDefinition* Suite = nullptr;
    uint8_t Randoms[64] = {};  // the client's 32 bytes, the server's
};

// MD5 and SHA-1 in a row, or from TLS 1.2 on the suite's hash.
TBytes TranscriptHash(const TKeyContext& context, TByteView messages);
TBytes Md5Sha1(TByteView data);

// 48 bytes. With messages, which end with the client's key exchange, the extended one.
TSecretBytes MakeMasterSecret(const TKeyContext& context, TByteView preMasterSecret, TByteView extendedMessages);

// The protection of what one end sends.
std::unique_ptr<TProtection> DeriveProtection(const TKeyContext& context, TByteView masterSecret,
                                              THxSSLConnectionEnd sender);

// What a Finished says of the messages before it.
TBytes MakeVerifyData(const TKeyContext& context, TByteView masterSecret, TByteView messages,
                      THxSSLConnectionEnd sender);

}  // namespace lumaris
