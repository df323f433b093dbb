// RC2 (RFC 2268) with keys of 1 to 128 bytes, whose effective strength is their length.
#pragma once

#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

class TCipher_RC2 : public TSymmetricAlgorithm {
public:
    TCipher_RC2();
    ~TCipher_RC2() override;

protected:
    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override;
    void DecodeBlocks(uint8_t* data, size_t blocks) override;

private:
    uint16_t keys_[64];
};

}  // namespace lumaris
