// DES and triple DES, for servers that know nothing newer. The lowest bit of each key
// byte plays no part.
#pragma once

#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

// One 8-byte key, ready for use in one direction: six bits for each of eight boxes in each
// of 16 rounds.
class TDesSchedule {
public:
    ~TDesSchedule();
    void Expand(const uint8_t* key, bool decrypt);
    // One block, as it stands between the initial and the final permutation.
    void Run(uint32_t& left, uint32_t& right) const;

private:
    uint8_t keys_[16][8];
};

class TCipher_1DES : public TSymmetricAlgorithm {
public:
    TCipher_1DES();

protected:
    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override;
    void DecodeBlocks(uint8_t* data, size_t blocks) override;

private:
    TDesSchedule encode_, decode_;
};

// Encrypts with the first key, decrypts with the second, encrypts with the third. A key of
// 16 bytes uses its first half again as the third.
class TCipher_3DES : public TSymmetricAlgorithm {
public:
    TCipher_3DES();

protected:
    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override;
    void DecodeBlocks(uint8_t* data, size_t blocks) override;

private:
    TDesSchedule encode_[3], decode_[3];  // in the order of use
};

}  // namespace lumaris
