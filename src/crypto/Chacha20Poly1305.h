// ChaCha20 with Poly1305 tags, in two constructions:
// - RFC 8439 and TLS: the mode cmGCM, used as AES-GCM is;
// - SSH: two objects in the mode cmCTR with SetPolyPadding(true), one for the packets'
//   lengths and one for the rest. ComputeTag of the latter seals the encrypted packet and
//   leaves the object at the first byte of its text.
#pragma once

#include "crypto/Poly1305.h"
#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

class TCipher_Chacha20Poly1305 : public TSymmetricAlgorithm {
public:
    TCipher_Chacha20Poly1305();
    ~TCipher_Chacha20Poly1305() override;

    void SetPolyPadding(bool on) { polyPadding_ = on; }

    static constexpr size_t NonceSize = 12;
    // Starts at the first block. Only 12 bytes are taken: two nonces must never share a stream.
    void SetIV(TByteView nonce) override;
    void GenerateIV() override;
    void IncrementCounter() override { ++state_[12]; }

protected:
    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override { XorStream({data, 64 * blocks}); }
    void DecodeBlocks(uint8_t* data, size_t blocks) override { XorStream({data, 64 * blocks}); }
    void XorStream(std::span<uint8_t> data) override;

    void StartAuth() override;
    void UpdateAuth(TByteView data) override { poly_.Update(data, !polyPadding_); }
    void FinishAuth(size_t length) override;

private:
    uint32_t state_[16];  // constants, key, counter, nonce
    TPoly1305 poly_;
    bool polyPadding_ = false;
};

}  // namespace lumaris
