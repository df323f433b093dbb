// Ed25519 signatures (RFC 8032, the pure variant): of the message itself, not of a digest.
#pragma once

#include "crypto/Curve25519.h"

namespace lumaris {

T32Bytes Ed25519PublicKeyFromSeed(const T32Bytes& seed);

// REQUIRES: the public key belongs to the seed. Two signatures of one message under different
// public keys give the private key away.
TBytes Ed25519Sign(TByteView message, const T32Bytes& seed, const T32Bytes& publicKey);

bool Ed25519Verify(TByteView message, TByteView signature, const T32Bytes& publicKey);

}  // namespace lumaris
