// MD2 (RFC 1319), for old certificates.
#pragma once

#include "crypto/HashAlgorithm.h"

namespace lumaris {

class THash_MD2 final : public THashAlgorithm {
public:
    using THashAlgorithm::Final;
    size_t HashSize() const override { return Block; }
    size_t BlockSize() const override { return Block; }
    // Assigning a new object sets the state, checksum, buffer and count back to zero together.
    void Initialize() override { *this = {}; }
    void Update(TByteView data) override;
    void Final(std::span<uint8_t> digest) override;
    std::unique_ptr<THashAlgorithm> Clone() const override { return std::make_unique<THash_MD2>(*this); }
    void CopyFrom(const THashAlgorithm& other) override { *this = dynamic_cast<const THash_MD2&>(other); }

private:
    static constexpr size_t Block = 16;
    void Compress(const uint8_t* block);

    // The first third of state_ is carried from block to block and becomes the digest; Compress
    // refills the other two.
    uint8_t state_[3 * Block] = {}, checksum_[Block] = {}, buffer_[Block] = {};
    // Below Block between calls, so Final can add at least one byte.
    size_t waiting_ = 0;  // bytes in the buffer
};

}  // namespace lumaris
