// The two numbers of an ECDSA or DSA signature, as X.509 and TLS write them (a DER sequence)
// and as SSH does.
#pragma once

#include "crypto/BigInteger.h"

namespace lumaris {

struct TEcdsaSignature {
    TBigInteger R, S;

    TBytes ToDer() const;
    TBytes ToSsh() const;
    static TEcdsaSignature FromDer(TByteView bytes);  // heWrongDataFormat
    static TEcdsaSignature FromSsh(TByteView bytes);  // heUnexpectedEOP; bytes behind are left alone
};

}  // namespace lumaris
