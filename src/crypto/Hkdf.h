// HKDF of RFC 5869: keys from a shared secret, over HMAC.
#pragma once

#include <algorithm>

#include "crypto/CryptoUtil.h"
#include "crypto/Hmac.h"

namespace lumaris {

inline TSecretBytes HkdfExtract(THashFactory hash, TByteView salt, TByteView input) {
    THMAC mac(hash, salt);
    TSecretBytes key(mac.HashSize());
    mac.Update(input);
    mac.Final(key);
    return key;
}

// REQUIRES: size is at most 255 digests
inline TSecretBytes HkdfExpand(THashFactory hash, TByteView key, TByteView info, size_t size) {
    THMAC mac(hash, key);
    TSecretBytes result, block;
    result.reserve(size);
    for (uint8_t number = 1; result.size() < size; ++number) {
        mac.Update(block);
        mac.Update(info);
        mac.Update({&number, 1});
        block.resize(mac.HashSize());
        mac.Final(block);
        result.insert(result.end(), block.begin(), block.begin() + std::min(block.size(), size - result.size()));
    }
    return result;
}

}  // namespace lumaris
