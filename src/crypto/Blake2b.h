// BLAKE2b (RFC 7693), with digests of 1 to 64 bytes and an optional key.
#pragma once

#include "crypto/CryptoUtil.h"
#include "crypto/HashAlgorithm.h"

namespace lumaris {

class THash_Blake2b final : public THashAlgorithm {
public:
    THash_Blake2b() { Start(); }
    ~THash_Blake2b() override { SecureZero(buffer_, sizeof buffer_), SecureZero(state_, sizeof state_); }

    // The digest's length from the next message on; "Invalid input arguments" outside 1 to 64.
    void SetDigestSize(size_t size);
    // For the message that follows, and that one only. At most 64 bytes, none for no key.
    // REQUIRES: nothing of the message was given yet
    void SetKey(TByteView key);

    // The largest, 64. Digests have the size that was set.
    size_t HashSize() const override { return 64; }
    size_t BlockSize() const override { return Block; }
    void Initialize() override { Start(); }
    void Update(TByteView data) override;
    void Final(std::span<uint8_t> digest) override;
    TBytes Final() override;
    std::unique_ptr<THashAlgorithm> Clone() const override { return std::make_unique<THash_Blake2b>(*this); }
    void CopyFrom(const THashAlgorithm& other) override { *this = dynamic_cast<const THash_Blake2b&>(other); }

private:
    static constexpr size_t Block = 128;
    void Start();
    void Compress(const uint8_t* block, bool last);

    size_t digestSize_ = 64, waiting_ = 0;
    uint64_t length_ = 0;  // of what was compressed, the current block included
    uint64_t state_[8];
    uint8_t buffer_[Block];
};

}  // namespace lumaris
