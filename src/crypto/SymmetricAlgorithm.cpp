/*
 * Checks keys and IVs, and leads Encrypt and Decrypt through Transform, which chooses the mode and
 * hands blocks to the derived cipher. What lasts from call to call is iv_, which serves as the
 * counter in CTR and GCM, and chain_, the block that CBC goes on from. A key must be set before
 * any data, and setting one clears both, so the IV comes after it.
 */
#include "crypto/SymmetricAlgorithm.h"

#include <algorithm>

#include "base/HxErrors.h"
#include "crypto/CryptoUtil.h"
#include "crypto/Random.h"

namespace lumaris {

namespace {
constexpr char InvalidKeySize[] = "Length from Encryption key is invalid.\r\nKeysize for %s must be %d-%d bytes";
constexpr char NotInitialized[] = "%s is not initialized. Set Key first";
constexpr size_t MaxBlock = 64;
}  // namespace

TSymmetricAlgorithm::TSymmetricAlgorithm(const char* name, TSizes sizes)
    : iv_(sizes.Block), chain_(sizes.Block), name_(name), sizes_(sizes), keySize_(sizes.MaxKey) {}

TSymmetricAlgorithm::~TSymmetricAlgorithm() { ClearIV(); }

void TSymmetricAlgorithm::ClearIV() {
    SecureZero(iv_);
    SecureZero(chain_);
    tag_ = {};
}

void TSymmetricAlgorithm::CheckKey() const {
    if (!keySet_) throw EError(Format(NotInitialized, name_));
}

void TSymmetricAlgorithm::SetMode(TCipherMode mode) {
    if (mode == mode_) return;
    if (mode == TCipherMode::cmGCM) {
        // RC4 passes the first test with its blocks of 32 bytes; its BlockSize() of 1 is what
        // keeps it out.
        if (sizes_.Block % 16 != 0 || BlockSize() == 1)
            throw EError("GCM supports only symmetric block ciphers whose block size is 128 bits");
        // SetKey prepares this only if the mode is cmGCM already; here the key came first.
        if (keySet_) PrepareAuthKey();
    }
    mode_ = mode;
}

void TSymmetricAlgorithm::SetKey(TByteView key) {
    // Stays false until ExpandKey has returned, so after an exception CheckKey refuses to work.
    keySet_ = false;
    ClearIV();
    size_t size = key.size();
    // A step of 0 allows MinKey alone and must be tested before the division. With sizes 16 to 32
    // and step 8, 24 passes, but 20 leaves 4 and fails.
    bool valid = size == sizes_.MinKey || (sizes_.KeyStep > 0 && size > sizes_.MinKey && size <= sizes_.MaxKey &&
                                           (size - sizes_.MinKey) % sizes_.KeyStep == 0);
    if (!valid) throw EError(Format(InvalidKeySize, name_, sizes_.MinKey, sizes_.MaxKey));
    ExpandKey(key);
    keySet_ = true;
    keySize_ = size;
    if (mode_ == TCipherMode::cmGCM) PrepareAuthKey();
}

void TSymmetricAlgorithm::GenerateKey() {
    TBytes key = RandomBytes(keySize_);
    SetKey(key);
    SecureZero(key);
}

void TSymmetricAlgorithm::GenerateIV() { SetIV(RandomBytes(sizes_.Block)); }

void TSymmetricAlgorithm::SetIV(TByteView iv) {
    if (iv.empty() && mode_ != TCipherMode::cmGCM) return;
    if (iv.empty() || iv.size() > sizes_.Block) throw EError("Invalid Initialization Vector");
    std::copy(iv.begin(), iv.end(), iv_.begin());
    chain_ = iv_;
}

void TSymmetricAlgorithm::IncrementCounter() {
    // Counts from the last byte and carries while a byte becomes 0: 00 FF turns into 01 00. In
    // cmGCM the carry ends at the last four bytes, which wrap to zero and leave the bytes before
    // them alone.
    size_t fixed = mode_ == TCipherMode::cmGCM ? iv_.size() - 4 : 0;
    size_t i = iv_.size();
    while (i-- > fixed && ++iv_[i] == 0) continue;
}

void TSymmetricAlgorithm::IncrementIV() {
    if (iv_.size() < 12) throw EError("Invalid Initialization Vector");
    StoreBE<uint64_t>(&iv_[4], LoadBE<uint64_t>(&iv_[4]) + 1);
}

// ---------------------------------------------------------------- modes

void TSymmetricAlgorithm::EncodeTail(std::span<uint8_t>) { throw EError("A whole number of blocks is needed"); }

void TSymmetricAlgorithm::EncryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) {
    size_t size = sizes_.Block;
    const uint8_t* previous = chain;
    for (size_t i = 0; i < blocks; ++i, data += size) {
        XorInto(data, previous, size);
        EncodeBlocks(data, 1);
        // Points at the encrypted block in the data itself, so only the last one has to be copied.
        previous = data;
    }
    std::memcpy(chain, previous, size);
}

void TSymmetricAlgorithm::DecryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) {
    size_t size = sizes_.Block;
    uint8_t previous[MaxBlock], current[MaxBlock];
    std::memcpy(previous, chain, size);
    for (; blocks > 0; --blocks, data += size) {
        // Decoding overwrites the block in place, yet the next one needs it as it was encrypted.
        std::memcpy(current, data, size);
        DecodeBlocks(data, 1);
        XorInto(data, previous, size);
        std::memcpy(previous, current, size);
    }
    std::memcpy(chain, previous, size);
}

void TSymmetricAlgorithm::XorStream(std::span<uint8_t> data) {
    uint8_t stream[512];
    size_t size = sizes_.Block;
    while (!data.empty()) {
        // Rounds up: 100 bytes with blocks of 16 take 7 counter values, and the last 12 stream
        // bytes are dropped. The block size must divide 512, or the rounding could run past
        // `stream`.
        size_t count = std::min(data.size(), sizeof stream), blocks = (count + size - 1) / size;
        for (size_t i = 0; i < blocks; ++i) {
            std::memcpy(stream + i * size, iv_.data(), size);
            IncrementCounter();
        }
        EncodeBlocks(stream, blocks);
        XorInto(data.data(), stream, count);
        data = data.subspan(count);
    }
}

void TSymmetricAlgorithm::TransformGcm(std::span<uint8_t> data, bool encrypt) {
    StartAuth();
    IncrementCounter();
    // In pieces, so that the second pass finds them in the cache.
    for (std::span<uint8_t> rest = data; !rest.empty();) {
        std::span<uint8_t> piece = rest.first(std::min<size_t>(rest.size(), 4096));
        // The tag covers the encrypted text, so it is read before decryption but after encryption.
        // Pieces of 4096 bytes keep blocks whole for UpdateAuth until the last.
        if (!encrypt) UpdateAuth(piece);
        XorStream(piece);
        if (encrypt) UpdateAuth(piece);
        rest = rest.subspan(piece.size());
    }
    FinishAuth(data.size());
    if (!encrypt && !SafeEqual(tag_, expectedTag_)) throw EHxError(heInvalidEncData);
}

void TSymmetricAlgorithm::Transform(std::span<uint8_t> data, bool encrypt) {
    CheckKey();
    if (mode_ == TCipherMode::cmGCM) return TransformGcm(data, encrypt);
    // XORing the same stream again undoes it, so the direction doesn't matter.
    if (mode_ == TCipherMode::cmCTR) return XorStream(data);
    size_t blocks = data.size() / sizes_.Block;
    std::span<uint8_t> tail = data.subspan(blocks * sizes_.Block);
    if (mode_ == TCipherMode::cmECB) {
        if (blocks > 0) encrypt ? EncodeBlocks(data.data(), blocks) : DecodeBlocks(data.data(), blocks);
        if (!tail.empty()) EncodeTail(tail);
        return;
    }
    if (blocks > 0) {
        if (encrypt) EncryptCbc(data.data(), blocks, chain_.data());
        else DecryptCbc(data.data(), blocks, chain_.data());
    }
    if (!tail.empty()) {
        uint8_t stream[MaxBlock];
        std::memcpy(stream, chain_.data(), sizes_.Block);
        // Encodes in both directions, since the rest is only XORed with the result. The chain then
        // changes by the same stream, independent of the text, which keeps both sides in step.
        EncodeBlocks(stream, 1);
        XorInto(tail.data(), stream, tail.size());
        XorInto(chain_.data(), stream, sizes_.Block);
    }
}

// ---------------------------------------------------------------- tags

TSymmetricAlgorithm::TTag TSymmetricAlgorithm::GetTag() const {
    if (mode_ != TCipherMode::cmGCM) throw EError("GCM mode must be used");
    return tag_;
}

TSymmetricAlgorithm::TTag TSymmetricAlgorithm::ComputeTag(TByteView data) {
    CheckKey();
    StartAuth();
    IncrementCounter();
    // One call takes the whole text, so it is also the last and may end within a block.
    UpdateAuth(data);
    FinishAuth(data.size());
    return tag_;
}

}  // namespace lumaris
