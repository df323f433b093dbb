// The ways to sign in TLS 1.2 and 1.3, and which of them a key can use.
#pragma once

#include <span>
#include <vector>

#include "pki/Key.h"
#include "tls/Types.h"

namespace lumaris {

// All that are known, in the order in which they are offered.
std::span<const THxSSLSignatureScheme> AllSignatureSchemes();
bool IsKnownScheme(uint16_t code);

// Whether such a key signs handshakes in this way under the protocol (TLS 1.2 or 1.3).
bool SchemeFits(THxSSLSignatureScheme scheme, const THxKey& key, THxSSLProtocol protocol);
// SHA-1 counts only in the key exchange of TLS 1.2.
bool IsSha1Scheme(THxSSLSignatureScheme scheme);
TSignatureKind KindOf(THxSSLSignatureScheme scheme);

// The first one of the other end's list that this key can use; unsupported_certificate when
// there is none.
THxSSLSignatureScheme ChooseScheme(const std::vector<THxSSLSignatureScheme>& accepted, const THxKey& key,
                                   THxSSLProtocol protocol);

}  // namespace lumaris
