// The powers that RSA keys need. Each is what ModPow gives, but comes faster on processors that
// multiply numbers of 52 bits in vectors.
#pragma once

#include <utility>

#include "crypto/BigInteger.h"

namespace lumaris {

struct TPower {
    const TBigInteger &Base, &Exponent, &Modulus;
};

// Two at once, for moduli of about the same length: the halves of a private operation.
std::pair<TBigInteger, TBigInteger> ModPowPair(const TPower& first, const TPower& second);

// With an exponent that everybody knows.
TBigInteger ModPowPublic(const TPower& power);

}  // namespace lumaris
