// How SSL 3.0 makes its keys and authenticates, before HMAC was invented.
#pragma once

#include "base/HxTypes.h"
#include "crypto/CryptoUtil.h"
#include "crypto/HashAlgorithm.h"

namespace lumaris {

// The first `size` bytes from a secret and the two randoms; heSsl3PseudoRandomError for more
// than 416.
TSecretBytes Ssl3DeriveBytes(TByteView secret, TByteView randoms, size_t size);

// What a Finished (with "CLNT" or "SRVR" as the sender) and a CertificateVerify (without one)
// say of all messages before: 16 bytes of MD5, 20 of SHA-1.
TBytes Ssl3HandshakeMac(TByteView masterSecret, TByteView messages, std::string_view sender);

// The MAC of a record, over MD5 or SHA-1.
class TSsl3RecordMAC final : public THashAlgorithm {
public:
    TSsl3RecordMAC(THxHashAlgorithm hash, TByteView secret);
    using THashAlgorithm::Final;

    size_t HashSize() const override { return inner_->HashSize(); }
    size_t BlockSize() const override { return inner_->BlockSize(); }
    void Initialize() override;
    void Update(TByteView data) override { inner_->Update(data); }
    void Final(std::span<uint8_t> digest) override;
    std::unique_ptr<THashAlgorithm> Clone() const override;
    void CopyFrom(const THashAlgorithm& other) override;

private:
    THxHashAlgorithm hash_;
    TSecretBytes secret_;
    std::unique_ptr<THashAlgorithm> inner_;
};

}  // namespace lumaris
