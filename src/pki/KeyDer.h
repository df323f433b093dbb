// The DER forms of keys. Failures are those of TDerReader and of the keys' constructors.
#pragma once

#include "crypto/Der.h"
#include "pki/Key.h"

namespace lumaris {

// Tells apart: PKCS #8, also encrypted, PKCS #1, SEC 1, DSA's own form, public keys alone and
// those in certificates. hePasswordNotSpecified for an encrypted one without a password.
TKeyRef DecodeKey(TByteView der, std::string_view password = {});

// PKCS #8's form of a private key, without encryption.
TKeyRef DecodePrivateKeyInfo(TByteView der);

// A public key with the identifier of its kind, as it stands in certificates.
TKeyRef DecodePublicKeyInfo(TByteView der);

}  // namespace lumaris
