// The base of every symmetric cipher: keys, initial values and modes of operation.
//
// Order of use: SetMode, SetKey, SetIV, then any number of Encrypt or Decrypt calls,
// each of which goes on where the last one ended.
//
// In cmGCM each call is one whole message, with SetAAD before it, and SetTag too before
// a decryption. The mode is AES-GCM with one cipher, ChaCha20-Poly1305 with the other.
#pragma once

#include <array>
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
    using TTag = std::array<uint8_t, 16>;

    virtual ~TSymmetricAlgorithm();
    TSymmetricAlgorithm(const TSymmetricAlgorithm&) = delete;
    TSymmetricAlgorithm& operator=(const TSymmetricAlgorithm&) = delete;

    virtual size_t BlockSize() const { return sizes_.Block; }
    TCipherMode Mode() const { return mode_; }
    void SetMode(TCipherMode mode);

    // Sets the key and zeroes the IV. A key of another length is refused, and leaves
    // the cipher without any key.
    void SetKey(TByteView key);
    // A random one, as long as the last key, or else the longest.
    void GenerateKey();

    // 1 to BlockSize bytes; bytes beyond them keep their value. Without any nothing changes,
    // but cmGCM refuses that: no two messages may share an IV.
    virtual void SetIV(TByteView iv);
    virtual void GenerateIV();  // a random block
    void ClearIV();

    // Starts again from the IV.
    virtual void Reset() { chain_ = iv_; }

    // In place. A message that ends within a block is allowed in every mode but ECB.
    // Nothing is ever padded: in CBC the rest is XORed with the encrypted chaining block,
    // in CTR it uses up a whole counter value.
    void Encrypt(std::span<uint8_t> data) { Transform(data, true); }
    // heInvalidEncData in cmGCM when the message is not the one that was sealed; `data`
    // is then worthless.
    void Decrypt(std::span<uint8_t> data) { Transform(data, false); }

    // What the next messages authenticate besides their text, until it is replaced.
    void SetAAD(TByteView data) { aad_.assign(data.begin(), data.end()); }
    // The tag that the next decryptions expect: 16 bytes.
    void SetTag(TByteView tag) { expectedTag_.assign(tag.begin(), tag.end()); }
    // The tag of the last message.
    TTag GetTag() const;
    // The tag of a text that is encrypted already. In CTR mode the cipher then stands at the
    // first block of the same message.
    TTag ComputeTag(TByteView data);

    // The next value of the counter; in cmGCM only its last four bytes count.
    virtual void IncrementCounter();
    // SSH's packet counter: the 64-bit number in bytes 4 to 11 of the IV. For large blocks.
    void IncrementIV();

protected:
    // `name` stands in error texts.
    TSymmetricAlgorithm(const char* name, TSizes sizes);

    virtual void ExpandKey(TByteView key) = 0;
    bool HasKey() const { return keySet_; }
    void KeyIsReady() { keySet_ = true; }  // for a key that didn't come by SetKey
    // One or more whole blocks in place.
    virtual void EncodeBlocks(uint8_t* data, size_t blocks) = 0;
    virtual void DecodeBlocks(uint8_t* data, size_t blocks) = 0;
    // What is left of a message in ECB: only a stream cipher can take it.
    virtual void EncodeTail(std::span<uint8_t> data);
    // Whole blocks in CBC mode; `chain` is the block before them and is moved on.
    virtual void EncryptCbc(uint8_t* data, size_t blocks, uint8_t* chain);
    virtual void DecryptCbc(uint8_t* data, size_t blocks, uint8_t* chain);
    // XORs the encrypted counter onto the data, stepping it after each block.
    virtual void XorStream(std::span<uint8_t> data);

    // The authentication of cmGCM. The key's part, after each new key:
    virtual void PrepareAuthKey() {}
    // and a message's: StartAuth leaves the counter one before the first block of text.
    virtual void StartAuth() {}
    virtual void UpdateAuth(TByteView) {}  // whole blocks but for the last call
    virtual void FinishAuth(size_t) {}     // the text's length; leaves the tag in tag_

    virtual void Transform(std::span<uint8_t> data, bool encrypt);

    TBytes iv_, chain_;
    TBytes aad_;
    TTag tag_{};

private:
    void TransformGcm(std::span<uint8_t> data, bool encrypt);
    void CheckKey() const;

    const char* name_;
    TSizes sizes_;
    TCipherMode mode_ = TCipherMode::cmCBC;
    bool keySet_ = false;
    size_t keySize_;
    TBytes expectedTag_;
};

}  // namespace lumaris
