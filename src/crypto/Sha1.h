// SHA-1 (FIPS 180-4).
#pragma once

#include "crypto/HashAlgorithm.h"

namespace lumaris {

class THash_SHA1 final : public TBlockHash<THash_SHA1, 20, 64> {
public:
    THash_SHA1() { Initialize(); }
    using THashAlgorithm::Final;
    void Initialize() override;
    void Final(std::span<uint8_t> digest) override;

private:
    // Opens the private Compress to the base, which knows this class by its template argument.
    friend TBlockHash;
    void Compress(const uint8_t* data, size_t blocks);
    // Five words hold exactly the 20 bytes of a digest.
    uint32_t state_[5];
};

}  // namespace lumaris
