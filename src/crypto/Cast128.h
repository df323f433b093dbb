// CAST-128 (RFC 2144) with keys of 5 to 16 bytes.
#pragma once

#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

class TCipher_Cast128 : public TSymmetricAlgorithm {
public:
    TCipher_Cast128();
    ~TCipher_Cast128() override;

protected:
    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override;
    void DecodeBlocks(uint8_t* data, size_t blocks) override;

private:
    uint32_t Mix(int round, uint32_t half) const;

    int rounds_ = 0;  // 12 for keys of up to 10 bytes, else 16
    uint32_t masks_[16], rotations_[16];
};

}  // namespace lumaris
