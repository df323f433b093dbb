// Elliptic curves as keys, TLS and SSH see them: one class for every family of curves.
//
//   auto curve = CreateCurve(THxECName::secp256r1);              // ECCurves.h
//   THxECKeyPair own = curve->GenerateKeyPair();
//   TBytes shared = curve->EncodePoint(curve->MulPoint(curve->DecodePoint(peer), own.PrivateKey));
//
// Points and private keys are values. Those of Curve25519 have types of their own; a curve
// that is given the wrong ones raises heInvalidInputArgs.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <variant>

#include "base/HxTypes.h"
#include "crypto/BigInteger.h"

namespace lumaris {

// 32 bytes: the scalar of X25519 or the seed of Ed25519.
struct T32BytesField {
    std::array<uint8_t, 32> Data{};

    T32BytesField() = default;
    T32BytesField(const T32BytesField&) = default;
    T32BytesField& operator=(const T32BytesField&) = default;
    ~T32BytesField() { SecureZero(Data.data(), Data.size()); }
    // The first 32 bytes; fewer leave all of it zero.
    explicit T32BytesField(TByteView bytes) {
        if (bytes.size() >= Data.size()) std::memcpy(Data.data(), bytes.data(), Data.size());
    }
    bool operator==(const T32BytesField&) const = default;
};

struct THxECPointBI {
    TBigInteger X, Y;
    bool IsInfinity = false;  // X and Y are 0 then
    bool operator==(const THxECPointBI&) const = default;
};

// The u-coordinate of X25519 or the compressed point of Ed25519.
struct THxECPointX25519 {
    std::array<uint8_t, 32> Data{};
    bool operator==(const THxECPointX25519&) const = default;
};

using THxECPoint = std::variant<THxECPointBI, THxECPointX25519>;
using THxECPrivateKey = std::variant<TBigInteger, T32BytesField>;

struct THxECKeyPair {
    THxECPrivateKey PrivateKey;
    THxECPoint PublicPoint;
};

class THxCustomECCryptography {
public:
    virtual ~THxCustomECCryptography() = default;
    virtual std::unique_ptr<THxCustomECCryptography> Clone() const = 0;
    // Whether both are the same curve.
    virtual bool Equals(const THxCustomECCryptography& other) const = 0;

    // Made from the table of named curves, so that its name stands for its parameters.
    virtual bool IsNamedCurve() const = 0;
    virtual size_t Size() const = 0;         // bytes of a coordinate
    virtual size_t GetBitCount() const = 0;  // of a binary field one more than its degree

    // hePointInfinitive when the product is the point at infinity.
    virtual THxECPoint MulPoint(const THxECPoint& point, const THxECPrivateKey& scalar) const = 0;
    // heWrongECPointFormat for anything but a point of this curve in the uncompressed form.
    virtual THxECPoint DecodePoint(TByteView bytes) const = 0;
    virtual TBytes EncodePoint(const THxECPoint& point) const = 0;

    virtual THxECKeyPair GenerateKeyPair() const = 0;
    virtual THxECPoint PublicPointFromPrivate(const THxECPrivateKey& key) const = 0;

    // `hash` is a message's digest, or with Ed25519 the message itself. The public point must
    // be the private key's own: Ed25519 gives the key away otherwise.
    virtual TBytes Sign(TByteView hash, const THxECPrivateKey& key, const THxECPoint& publicPoint) const = 0;
    // Raises heWrongDataFormat (or heUnexpectedEOP in SSH's form) for bytes that are no
    // signature at all.
    virtual bool Verify(TByteView hash, TByteView signature, const THxECPoint& publicPoint) const = 0;

    // The form of ECDSA signatures: two SSH numbers in place of DER.
    bool UseSSHSignatureFormat = false;
};

// What a key holds of its curve.
struct THxECData {
    THxECName Name = THxECName::x25519;
    std::unique_ptr<THxCustomECCryptography> Cryptography;
    THxECPoint PublicPoint;
    std::optional<THxECPrivateKey> PrivateKey;
};

}  // namespace lumaris
