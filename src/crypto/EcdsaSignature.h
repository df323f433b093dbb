// The two numbers of an ECDSA or DSA signature, as X.509 and TLS write them (a DER sequence)
// and as SSH does.
#pragma once

#include "crypto/Modulus.h"

namespace lumaris {

struct TEcdsaSignature {
    TBigInteger R, S;

    TBytes ToDer() const;
    TBytes ToSsh() const;
    static TEcdsaSignature FromDer(TByteView bytes);  // heWrongDataFormat
    static TEcdsaSignature FromSsh(TByteView bytes);  // heUnexpectedEOP; bytes behind are left alone
};

// What DSA and ECDSA share. `order` is how many elements the group has: R and S are below it.
TBigInteger DigestToNumber(TByteView digest, const TBigInteger& order);
TBigInteger RandomScalar(const TBigInteger& order);  // from 1 on
// S = (digest + secret * R) / nonce
TBigInteger SolveSignature(const TModulus& order, const TBigInteger& digest, const TBigInteger& secret,
                           const TBigInteger& r, const TBigInteger& nonce);

}  // namespace lumaris
