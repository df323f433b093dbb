// Curves over prime fields: y^2 = x^3 + Ax + B modulo P.
#pragma once

#include <mutex>

#include "crypto/ECCryptographyBI.h"

namespace lumaris {

class THxECCryptographyFp final : public THxECCryptographyBI {
public:
    explicit THxECCryptographyFp(THxECParameters parameters);

    std::unique_ptr<THxCustomECCryptography> Clone() const override {
        return std::make_unique<THxECCryptographyFp>(*this);
    }
    bool IsPointOnCurve(const THxECPointBI& point) const override;
    THxECPointBI AddPoints(const THxECPointBI& a, const THxECPointBI& b) const override;
    // The time depends on the lengths of the scalar and of N alone.
    THxECPointBI Multiply(const THxECPointBI& point, const TBigInteger& scalar) const override;
    THxECPointBI MultiplyBase(const TBigInteger& scalar) const override;
    THxECPointBI MultiplySum(const TBigInteger& ofBase, const THxECPointBI& point,
                             const TBigInteger& ofPoint) const override;

private:
    const std::vector<uint64_t>& BaseTable() const;

    TModulus field_;
    struct TBase {
        std::once_flag Once;
        std::vector<uint64_t> Points;  // multiples of the base point
    };
    std::shared_ptr<TBase> base_ = std::make_shared<TBase>();  // shared by copies
};

}  // namespace lumaris
