// AES with keys of 16, 24 and 32 bytes.
#pragma once

#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

class TCipher_Rijndael : public TSymmetricAlgorithm {
public:
    TCipher_Rijndael();
    ~TCipher_Rijndael() override;

protected:
    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override;
    void DecodeBlocks(uint8_t* data, size_t blocks) override;

private:
    uint32_t encodeKeys_[60], decodeKeys_[60];
    int rounds_ = 0;
};

}  // namespace lumaris
