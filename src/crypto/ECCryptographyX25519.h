// Curve25519 behind the interface of all curves: MulPoint is X25519, Sign and Verify are
// Ed25519. The two kinds of keys are made differently: CurveKind tells which.
#pragma once

#include "crypto/ECCryptography.h"

namespace lumaris {

class THxECCryptographyX25519 final : public THxCustomECCryptography {
public:
    enum TKind : uint8_t { KeyAgreement, Signatures };

    std::unique_ptr<THxCustomECCryptography> Clone() const override {
        return std::make_unique<THxECCryptographyX25519>(*this);
    }
    bool Equals(const THxCustomECCryptography& other) const override;
    bool IsNamedCurve() const override { return false; }
    size_t Size() const override { return 32; }
    size_t GetBitCount() const override { return 256; }

    // hePointInfinitive for a point of small order: what comes out would be no secret.
    THxECPoint MulPoint(const THxECPoint& point, const THxECPrivateKey& scalar) const override;
    THxECPoint DecodePoint(TByteView bytes) const override;  // any 32 bytes
    TBytes EncodePoint(const THxECPoint& point) const override;
    THxECKeyPair GenerateKeyPair() const override;
    THxECPoint PublicPointFromPrivate(const THxECPrivateKey& key) const override;
    TBytes Sign(TByteView message, const THxECPrivateKey& key, const THxECPoint& publicPoint) const override;
    bool Verify(TByteView message, TByteView signature, const THxECPoint& publicPoint) const override;

    uint8_t CurveKind = KeyAgreement;
};

}  // namespace lumaris
