// HMAC over any hash, and the key derivation built on it.
#pragma once

#include "base/Waiting.h"
#include "crypto/HashAlgorithm.h"

namespace lumaris {

// Used like a hash; the key serves every message.
class THMAC final : public THashAlgorithm {
public:
    THMAC(THashFactory hash, TByteView key);
    using THashAlgorithm::Final;

    size_t HashSize() const override { return hash_->HashSize(); }
    size_t BlockSize() const override { return hash_->BlockSize(); }
    void Initialize() override { hash_->CopyFrom(*inner_); }
    void Update(TByteView data) override { hash_->Update(data); }
    void Final(std::span<uint8_t> digest) override;
    std::unique_ptr<THashAlgorithm> Clone() const override { return std::unique_ptr<THMAC>(new THMAC(*this)); }
    void CopyFrom(const THashAlgorithm& other) override;

private:
    THMAC(const THMAC& other);

    // The hash after the key's inner and outer block: copied for each message.
    std::unique_ptr<THashAlgorithm> inner_, outer_, hash_;
};

// PBKDF2 of RFC 8018: `size` bytes from a password. A peer may have asked for more iterations than
// there is time: past the limit it raises SocketException with ETIMEDOUT. REQUIRES: iterations > 0
TBytes Pbkdf2(THashFactory hash, TByteView password, TByteView salt, uint32_t iterations, size_t size,
              const TDeadline& limit = {});

}  // namespace lumaris
