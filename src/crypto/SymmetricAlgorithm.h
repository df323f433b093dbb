// The base of every symmetric cipher: keys, initial values and modes of operation.
//
// Order of use: SetMode, SetKey, SetIV, then any number of Encrypt or Decrypt calls,
// each of which goes on where the last one ended.
#pragma once

#include <span>

#include "base/Bytes.h"

namespace lumaris {

enum class TCipherMode : uint8_t { cmECB, cmCBC, cmCTR, cmGCM };

class TSymmetricAlgorithm {
public:
    // Allowed key lengths in bytes: Min, Min + Step, ... up to Max.
    struct TSizes {
        size_t Block, MinKey, MaxKey, KeyStep;
    };

    virtual ~TSymmetricAlgorithm();
    TSymmetricAlgorithm(const TSymmetricAlgorithm&) = delete;
    TSymmetricAlgorithm& operator=(const TSymmetricAlgorithm&) = delete;

    size_t BlockSize() const { return sizes_.Block; }
    TCipherMode Mode() const { return mode_; }
    virtual void SetMode(TCipherMode mode) { mode_ = mode; }

    // Sets the key and zeroes the IV. A key of another length is refused, and leaves
    // the cipher without any key.
    void SetKey(TByteView key);

    // 1 to BlockSize bytes; nothing when empty. Bytes beyond them keep their value.
    virtual void SetIV(TByteView iv);

    // Starts again from the IV.
    virtual void Reset() { chain_ = iv_; }

    // In place. A message that ends within a block is allowed in every mode but ECB:
    // the rest is XORed with the encrypted chaining block. Nothing is ever padded.
    void Encrypt(std::span<uint8_t> data) { Transform(data, true); }
    void Decrypt(std::span<uint8_t> data) { Transform(data, false); }

protected:
    // `name` stands in error texts.
    TSymmetricAlgorithm(const char* name, TSizes sizes);

    virtual void ExpandKey(TByteView key) = 0;
    // One or more whole blocks in place.
    virtual void EncodeBlocks(uint8_t* data, size_t blocks) = 0;
    virtual void DecodeBlocks(uint8_t* data, size_t blocks) = 0;
    // Whole blocks in CBC mode; `chain` is the block before them and is moved on.
    virtual void EncryptCbc(uint8_t* data, size_t blocks, uint8_t* chain);
    virtual void DecryptCbc(uint8_t* data, size_t blocks, uint8_t* chain);

    virtual void Transform(std::span<uint8_t> data, bool encrypt);

    TBytes iv_, chain_;

private:
    const char* name_;
    TSizes sizes_;
    TCipherMode mode_ = TCipherMode::cmCBC;
    bool keySet_ = false;
};

}  // namespace lumaris
