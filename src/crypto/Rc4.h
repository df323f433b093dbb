// The RC4 stream cipher, for servers that know nothing newer. Plain RC4 is the mode
// cmECB: any number of bytes, the stream going on from call to call.
#pragma once

#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

class TCipher_RC4 : public TSymmetricAlgorithm {
public:
    TCipher_RC4();
    ~TCipher_RC4() override;

    size_t BlockSize() const override { return 1; }
    void Reset() override;  // back to the beginning of the stream

protected:
    void ExpandKey(TByteView key) override;
    // The other modes see blocks of 32 bytes.
    void EncodeBlocks(uint8_t* data, size_t blocks) override { Apply({data, 32 * blocks}); }
    void DecodeBlocks(uint8_t* data, size_t blocks) override { Apply({data, 32 * blocks}); }
    void EncodeTail(std::span<uint8_t> data) override { Apply(data); }

private:
    struct TState {
        uint8_t Table[256];
        uint8_t I = 0, J = 0;
    };
    void Apply(std::span<uint8_t> data);

    TState state_, start_;
};

}  // namespace lumaris
