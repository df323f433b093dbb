// Argon2 (RFC 9106): makes keys of passwords, at a price in memory and time that the caller sets.
#pragma once

#include "crypto/CryptoUtil.h"

namespace lumaris {

enum class TArgon2Kind : uint32_t { d, i, id };

struct TArgon2Cost {
    uint32_t Memory = 8192;  // in KB, at least 8 for each lane
    uint32_t Passes = 3;
    uint32_t Lanes = 1;  // work that could be done side by side; here it isn't
};

// `secret` and `data`: what else the result depends on. "Invalid input arguments" for a cost of
// nothing.
TSecretBytes Argon2(TArgon2Kind kind, const TArgon2Cost& cost, TByteView password, TByteView salt, size_t size,
                    TByteView secret = {}, TByteView data = {});

}  // namespace lumaris
