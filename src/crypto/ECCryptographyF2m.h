// Curves over binary fields: y^2 + xy = x^3 + Ax^2 + B, where P is the field's polynomial.
#pragma once

#include "crypto/BinaryField.h"
#include "crypto/ECCryptographyBI.h"

namespace lumaris {

class THxECCryptographyF2m final : public THxECCryptographyBI {
public:
    explicit THxECCryptographyF2m(THxECParameters parameters);

    // For writing the curve's parameters down.
    const TBinaryField& Field() const { return field_; }

    std::unique_ptr<THxCustomECCryptography> Clone() const override {
        return std::make_unique<THxECCryptographyF2m>(*this);
    }
    bool IsPointOnCurve(const THxECPointBI& point) const override;
    THxECPointBI AddPoints(const THxECPointBI& a, const THxECPointBI& b) const override;
    // The time depends on the lengths of the scalar and of N alone.
    THxECPointBI Multiply(const THxECPointBI& point, const TBigInteger& scalar) const override;

private:
    TBinaryField field_;
    TBinaryField::TElement a_, b_;
};

}  // namespace lumaris
