// MD5 (RFC 1321) and its forerunner MD4 (RFC 1320): broken, but still asked for.
#pragma once

#include "crypto/HashAlgorithm.h"

namespace lumaris {

// The class hands itself to its base as a template argument, so its Compress need not be virtual.
class THash_MD4 final : public TBlockHash<THash_MD4, 16, 64> {
public:
    // state_ has no initializer, so the start values must be loaded here.
    THash_MD4() { Initialize(); }
    using THashAlgorithm::Final;
    void Initialize() override;
    void Final(std::span<uint8_t> digest) override;

private:
    friend TBlockHash;
    void Compress(const uint8_t* data, size_t blocks);
    uint32_t state_[4];
};

class THash_MD5 final : public TBlockHash<THash_MD5, 16, 64> {
public:
    THash_MD5() { Initialize(); }
    using THashAlgorithm::Final;
    void Initialize() override;
    void Final(std::span<uint8_t> digest) override;

private:
    // Compress is private; this lets the base class call it.
    friend TBlockHash;
    void Compress(const uint8_t* data, size_t blocks);
    uint32_t state_[4];
};

}  // namespace lumaris
