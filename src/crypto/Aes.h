// AES with keys of 16, 24 and 32 bytes. In the mode cmGCM it is AES-GCM.
//
// On processors without AES instructions it reads tables at places that depend on the key:
// a program on the same processor could learn about the key from how long that takes.
#pragma once

#include "crypto/Ghash.h"
#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

class TCipher_Rijndael : public TSymmetricAlgorithm {
public:
    TCipher_Rijndael();
    ~TCipher_Rijndael() override;

    // In cmGCM an IV of 12 bytes is the usual one; others, up to 16, cost more. Messages that
    // follow each other need a new IV each, or IncrementIV.
    void SetIV(TByteView iv) override;

protected:
    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override;
    void DecodeBlocks(uint8_t* data, size_t blocks) override;
    void EncryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) override;
    void DecryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) override;
    void XorStream(std::span<uint8_t> data) override;

    void PrepareAuthKey() override;
    void StartAuth() override;
    void UpdateAuth(TByteView data) override { ghash_.Update(data); }
    void FinishAuth(size_t length) override;

private:
    bool hardware_ = false;  // the keys are bytes for the processor, not words for the tables
    int rounds_ = 0;
    uint32_t encodeKeys_[60], decodeKeys_[60];

    TGhash ghash_;
    bool usualIV_ = true;
    TTag firstCounter_{};  // made from an unusual IV
};

}  // namespace lumaris
