// Small things that ciphers, hashes and protocols share.
#pragma once

#include <string.h>

#include "base/Bytes.h"

namespace lumaris {

// Overwrites secret bytes; never optimised away.
inline void SecureZero(void* data, size_t size) { ::explicit_bzero(data, size); }
inline void SecureZero(TBytes& bytes) { SecureZero(bytes.data(), bytes.size()); }

// True when both hold the same bytes. Takes the same time wherever they differ.
inline bool SafeEqual(TByteView a, TByteView b) {
    if (a.size() != b.size()) return false;
    volatile uint8_t difference = 0;
    for (size_t i = 0; i < a.size(); ++i) difference = difference | (a[i] ^ b[i]);
    return difference == 0;
}

inline void XorInto(uint8_t* target, const uint8_t* source, size_t count) {
    for (size_t i = 0; i < count; ++i) target[i] ^= source[i];
}

}  // namespace lumaris
