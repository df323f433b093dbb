/*
 * Puts X25519 and Ed25519 behind the common curve interface by passing 32-byte values to the
 * functions that do the arithmetic. DataOf first checks that a point or key is of the 32-byte
 * type. CurveKind decides how a private key yields its public point, and GenerateKeyPair gets its
 * point the same way.
 */
#include "crypto/ECCryptographyX25519.h"

#include "base/HxErrors.h"
#include "crypto/Ed25519.h"
#include "crypto/Random.h"

namespace lumaris {

namespace {

// The reference points into the caller's variant, so it is valid only as long as that value lives.
template <class T, class TAny>
const T32Bytes& Data(const TAny& value) {
    auto* result = std::get_if<T>(&value);
    if (!result) throw EHxError(heInvalidInputArgs);
    return result->Data;
}
const T32Bytes& DataOf(const THxECPoint& point) { return Data<THxECPointX25519>(point); }
const T32Bytes& DataOf(const THxECPrivateKey& key) { return Data<T32BytesField>(key); }

}  // namespace

bool THxECCryptographyX25519::Equals(const THxCustomECCryptography& other) const {
    return dynamic_cast<const THxECCryptographyX25519*>(&other) != nullptr;
}

THxECPoint THxECCryptographyX25519::MulPoint(const THxECPoint& point, const THxECPrivateKey& scalar) const {
    T32Bytes product = X25519ScalarMult(DataOf(scalar), DataOf(point));
    // An all-zero result would be the same whatever the private scalar, so it can't serve as a
    // shared secret.
    if (product == T32Bytes{}) throw EHxError(hePointInfinitive);  // the peer chose a point of small order
    return THxECPointX25519{product};
}

THxECPoint THxECCryptographyX25519::DecodePoint(TByteView bytes) const {
    THxECPointX25519 point;
    // The copy below takes its length from the input, so only exactly 32 bytes may reach it.
    if (bytes.size() != point.Data.size()) throw EHxError(heWrongECPointFormat);
    std::memcpy(point.Data.data(), bytes.data(), bytes.size());
    return point;
}

TBytes THxECCryptographyX25519::EncodePoint(const THxECPoint& point) const {
    const T32Bytes& data = DataOf(point);
    return TBytes(data.begin(), data.end());
}

THxECKeyPair THxECCryptographyX25519::GenerateKeyPair() const {
    T32BytesField key;
    // Any 32 bytes will do as a scalar or seed, so there is no range check or retry.
    RandomBytes(std::span(key.Data));
    return {key, PublicPointFromPrivate(key)};
}

THxECPoint THxECCryptographyX25519::PublicPointFromPrivate(const THxECPrivateKey& key) const {
    const T32Bytes& data = DataOf(key);
    switch (CurveKind) {
        // The list sets the first byte to 9 and the rest to 0: the base point's u-coordinate,
        // lowest byte first.
        case KeyAgreement: return THxECPointX25519{X25519ScalarMult(data, {9})};
        case Signatures: return THxECPointX25519{Ed25519PublicKeyFromSeed(data)};
        default: throw EHxError(hePreHashTypeNotSupported);
    }
}

TBytes THxECCryptographyX25519::Sign(TByteView message, const THxECPrivateKey& key,
                                     const THxECPoint& publicPoint) const {
    // Ed25519 derives its nonce from the seed and message alone but hashes the public point into
    // the signature. Two different points with one message would thus share a nonce.
    return Ed25519Sign(message, DataOf(key), DataOf(publicPoint));
}

bool THxECCryptographyX25519::Verify(TByteView message, TByteView signature, const THxECPoint& publicPoint) const {
    // The signature goes on as it is: UseSSHSignatureFormat has no effect here.
    return Ed25519Verify(message, signature, DataOf(publicPoint));
}

}  // namespace lumaris
