#include "crypto/SymmetricAlgorithm.h"

#include "base/Text.h"
#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {
constexpr char InvalidKeySize[] = "Length from Encryption key is invalid.\r\nKeysize for %s must be %d-%d bytes";
constexpr char NotInitialized[] = "%s is not initialized. Set Key first";
constexpr size_t MaxBlock = 64;
}  // namespace

TSymmetricAlgorithm::TSymmetricAlgorithm(const char* name, TSizes sizes)
    : iv_(sizes.Block), chain_(sizes.Block), name_(name), sizes_(sizes) {}

TSymmetricAlgorithm::~TSymmetricAlgorithm() {
    SecureZero(iv_);
    SecureZero(chain_);
}

void TSymmetricAlgorithm::SetKey(TByteView key) {
    keySet_ = false;
    SecureZero(iv_);
    SecureZero(chain_);
    size_t size = key.size();
    bool valid = size == sizes_.MinKey ||
                 (sizes_.KeyStep > 0 && size > sizes_.MinKey && size <= sizes_.MaxKey && (size - sizes_.MinKey) % sizes_.KeyStep == 0);
    if (!valid) throw EError(Format(InvalidKeySize, name_, sizes_.MinKey, sizes_.MaxKey));
    ExpandKey(key);
    keySet_ = true;
}

void TSymmetricAlgorithm::SetIV(TByteView iv) {
    if (iv.empty()) return;
    if (iv.size() > sizes_.Block) throw EError("Invalid Initialization Vector");
    std::copy(iv.begin(), iv.end(), iv_.begin());
    chain_ = iv_;
}

void TSymmetricAlgorithm::EncryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) {
    size_t size = sizes_.Block;
    const uint8_t* previous = chain;
    for (size_t i = 0; i < blocks; ++i, data += size) {
        XorInto(data, previous, size);
        EncodeBlocks(data, 1);
        previous = data;
    }
    std::memcpy(chain, previous, size);
}

void TSymmetricAlgorithm::DecryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) {
    size_t size = sizes_.Block;
    uint8_t saved[MaxBlock];
    std::memcpy(saved, data + (blocks - 1) * size, size);
    // From the end, so that the ciphertext of the block before is still there.
    for (size_t i = blocks; i-- > 0;) {
        DecodeBlocks(data + i * size, 1);
        XorInto(data + i * size, i > 0 ? data + (i - 1) * size : chain, size);
    }
    std::memcpy(chain, saved, size);
}

void TSymmetricAlgorithm::Transform(std::span<uint8_t> data, bool encrypt) {
    if (!keySet_) throw EError(Format(NotInitialized, name_));
    size_t blocks = data.size() / sizes_.Block;
    std::span<uint8_t> tail = data.subspan(blocks * sizes_.Block);
    if (mode_ == TCipherMode::cmECB) {
        if (!tail.empty()) throw EError("A whole number of blocks is needed");
        if (blocks > 0) encrypt ? EncodeBlocks(data.data(), blocks) : DecodeBlocks(data.data(), blocks);
        return;
    }
    if (blocks > 0) {
        if (encrypt) EncryptCbc(data.data(), blocks, chain_.data());
        else DecryptCbc(data.data(), blocks, chain_.data());
    }
    if (!tail.empty()) {
        uint8_t stream[MaxBlock];
        std::memcpy(stream, chain_.data(), sizes_.Block);
        EncodeBlocks(stream, 1);
        XorInto(tail.data(), stream, tail.size());
        XorInto(chain_.data(), stream, sizes_.Block);
    }
}

}  // namespace lumaris
