// Blowfish with keys of 4 to 56 bytes, and the slow key expansion of bcrypt.
#pragma once

#include "crypto/SymmetricAlgorithm.h"

namespace lumaris {

class TCipher_Blowfish : public TSymmetricAlgorithm {
public:
    TCipher_Blowfish();
    ~TCipher_Blowfish() override;

protected:
    // `littleEndian` is the order of the bytes in each half of a block.
    TCipher_Blowfish(const char* name, bool littleEndian);

    void ExpandKey(TByteView key) override;
    void EncodeBlocks(uint8_t* data, size_t blocks) override;
    void DecodeBlocks(uint8_t* data, size_t blocks) override;

    void LoadTables();
    void MixKey(TByteView key);
    // Replaces the whole schedule by the encryption of a running block, into which the salt's
    // words are mixed before each step.
    void Churn(std::span<const uint32_t> salt);

private:
    struct TSchedule {
        uint32_t Keys[18], Boxes[4][256];
    };
    uint32_t Substitute(uint32_t x) const;
    void Encode(uint32_t& left, uint32_t& right) const;
    void Decode(uint32_t& left, uint32_t& right) const;
    template <void (TCipher_Blowfish::*Step)(uint32_t&, uint32_t&) const>
    void RunBlocks(uint8_t* data, size_t blocks) const;

    TSchedule schedule_{};
    bool littleEndian_;
};

// The steps that bcrypt is built from, for encrypted private keys. The keys' halves of blocks
// are little-endian here.
class TCipher_BlowfishLE : public TCipher_Blowfish {
public:
    TCipher_BlowfishLE() : TCipher_Blowfish("TCipher_BlowfishLE", true) {}

    // Expands key and salt into the present schedule. Without a key, it begins with the
    // cipher's own tables, and the cipher has its key then. "Invalid Initialization Vector"
    // for a salt that isn't a whole number of 4-byte words, or has none.
    void ExpandState(TByteView key, TByteView salt);
    void ExpandZeroState(TByteView key);
};

}  // namespace lumaris
