// How two ends agree on a secret that nobody else learns: on curves, and with powers modulo a
// prime.
#pragma once

#include <memory>

#include "crypto/ECCryptography.h"
#include "tls/Types.h"

namespace lumaris {

bool IsKnownGroup(uint16_t code);
// Whether a public value has the length that everybody gives it. Curves check theirs when it is
// decoded.
bool HasRightLength(THxKExNamedGroupType group, TByteView value);

// One end's half.
class TKeyShare {
public:
    explicit TKeyShare(THxKExNamedGroupType group);
    TKeyShare(TBigInteger prime, TBigInteger generator);

    const TBytes& Public() const { return public_; }  // as the other end wants it
    // With the other end's public value. Raises EHxAlertError for one that gives no secret.
    TSecretBytes SharedSecret(TByteView peer) const;

    const TBigInteger& Prime() const { return prime_; }
    const TBigInteger& Generator() const { return generator_; }

private:
    void MakePower();

    std::unique_ptr<THxCustomECCryptography> curve_;
    THxECPrivateKey private_;
    TBigInteger prime_, generator_;
    THxErrorCode outOfRange_ = heWrongExtensionData;
    TBytes public_;
};

}  // namespace lumaris
