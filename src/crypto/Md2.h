// MD2 (RFC 1319), for old certificates.
#pragma once

#include "crypto/HashAlgorithm.h"

namespace lumaris {

class THash_MD2 final : public TBlockHash<THash_MD2, 16, 16> {
public:
    THash_MD2() { Initialize(); }
    using THashAlgorithm::Final;
    void Initialize() override;
    void Final(std::span<uint8_t> digest) override;

private:
    friend TBlockHash;
    void Compress(const uint8_t* data, size_t blocks);
    uint8_t state_[48], checksum_[16];
};

}  // namespace lumaris
