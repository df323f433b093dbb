// Curves whose coordinates are big integers: what prime and binary fields have in common.
#pragma once

#include "crypto/ECCryptography.h"
#include "crypto/Modulus.h"

namespace lumaris {

// A curve, named or from a certificate.
struct THxECParameters {
    TBigInteger P;     // the prime, or the polynomial of a binary field: bit i stands for x^i
    TBigInteger A, B;  // y^2 = x^3 + Ax + B, or y^2 + xy = x^3 + Ax^2 + B
    TBigInteger N;     // how many multiples the base point has
    TBytes G;          // the base point, encoded
    size_t Size = 0;   // bytes of a coordinate
    TBytes Seed;       // this and the next only stand in keys that spell out their curve
    int Cofactor = 0;
    bool IsNamedCurve = false;
};

class THxECCryptographyBI : public THxCustomECCryptography {
public:
    const THxECParameters& Parameters() const { return parameters_; }
    const THxECPointBI& G() const { return g_; }

    bool Equals(const THxCustomECCryptography& other) const override;
    bool IsNamedCurve() const override { return parameters_.IsNamedCurve; }
    size_t Size() const override { return parameters_.Size; }
    size_t GetBitCount() const override { return parameters_.P.BitCount(); }

    THxECPoint MulPoint(const THxECPoint& point, const THxECPrivateKey& scalar) const override;
    // The single byte 0 is the point at infinity.
    THxECPoint DecodePoint(TByteView bytes) const override;
    TBytes EncodePoint(const THxECPoint& point) const override;
    THxECKeyPair GenerateKeyPair() const override;
    THxECPoint PublicPointFromPrivate(const THxECPrivateKey& key) const override;
    TBytes Sign(TByteView hash, const THxECPrivateKey& key, const THxECPoint& publicPoint) const override;
    bool Verify(TByteView hash, TByteView signature, const THxECPoint& publicPoint) const override;

    virtual bool IsPointOnCurve(const THxECPointBI& point) const = 0;
    // Both may give the point at infinity, and take it.
    virtual THxECPointBI AddPoints(const THxECPointBI& a, const THxECPointBI& b) const = 0;
    virtual THxECPointBI Multiply(const THxECPointBI& point, const TBigInteger& scalar) const = 0;
    // The base point is known beforehand. REQUIRES: the scalars are below N
    virtual THxECPointBI MultiplyBase(const TBigInteger& scalar) const { return Multiply(g_, scalar); }
    virtual THxECPointBI MultiplySum(const TBigInteger& ofBase, const THxECPointBI& point,
                                     const TBigInteger& ofPoint) const {
        return AddPoints(MultiplyBase(ofBase), Multiply(point, ofPoint));
    }

protected:
    // Curves come from outside too: heWrongEllipticCurvesParameters for impossible numbers.
    explicit THxECCryptographyBI(THxECParameters parameters);
    // The last step of construction. REQUIRES: the descendant can tell points of its curve
    void SetBasePoint();

private:
    THxECParameters parameters_;
    THxECPointBI g_;
    TModulus order_;
};

}  // namespace lumaris
