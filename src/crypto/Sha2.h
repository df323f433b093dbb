// SHA-224, SHA-256, SHA-384 and SHA-512 (FIPS 180-4).
#pragma once

#include "crypto/HashAlgorithm.h"

namespace lumaris {

// SHA-224 and SHA-256.
template <size_t Digest>
class TSha2Small final : public TBlockHash<TSha2Small<Digest>, Digest, 64> {
public:
    // Within a constructor the virtual call reaches this class's own Initialize.
    TSha2Small() { Initialize(); }
    using THashAlgorithm::Final;
    void Initialize() override;
    void Final(std::span<uint8_t> digest) override;

private:
    // The base gets at the private Compress through this.
    friend TBlockHash<TSha2Small<Digest>, Digest, 64>;
    void Compress(const uint8_t* data, size_t blocks);
    // Eight words are needed for both digests; SHA-224 gives out only the first seven, 28 of 32
    // bytes.
    uint32_t state_[8];
};
using THash_SHA2_224 = TSha2Small<28>;
using THash_SHA2_256 = TSha2Small<32>;

// SHA-384 and SHA-512.
template <size_t Digest>
class TSha2Large final : public TBlockHash<TSha2Large<Digest>, Digest, 128> {
public:
    TSha2Large() { Initialize(); }
    using THashAlgorithm::Final;
    void Initialize() override;
    void Final(std::span<uint8_t> digest) override;

private:
    friend TBlockHash<TSha2Large<Digest>, Digest, 128>;
    void Compress(const uint8_t* data, size_t blocks);
    // Again eight words for both: SHA-384 gives out the first six, 48 of 64 bytes.
    uint64_t state_[8];
};
using THash_SHA2_384 = TSha2Large<48>;
using THash_SHA2_512 = TSha2Large<64>;

}  // namespace lumaris
