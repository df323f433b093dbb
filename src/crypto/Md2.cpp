/*
 * Collects input into blocks of 16 bytes, works each into the state and a running checksum, and
 * ends with padding and that checksum as last blocks.
 */
#include "crypto/Md2.h"

namespace lumaris {

namespace {
constexpr uint8_t Table[256] = {
#include "crypto/Md2Table.inc"
};
}  // namespace

void THash_MD2::Update(TByteView data) {
    for (uint8_t byte : data) {
        buffer_[waiting_++] = byte;
        if (waiting_ < Block) continue;
        Compress(buffer_);
        waiting_ = 0;
    }
}

// The message is always padded, and its checksum follows as one more block.
void THash_MD2::Final(std::span<uint8_t> digest) {
    // From 1 to 16, and also the value of each padding byte: 5 waiting bytes get eleven bytes of
    // 11, none waiting a whole block of 16.
    size_t missing = Block - waiting_;
    std::memset(buffer_ + waiting_, int(missing), missing);
    Compress(buffer_);
    std::memcpy(buffer_, checksum_, Block);
    Compress(buffer_);
    std::memcpy(digest.data(), state_, Block);
    Initialize();
}

void THash_MD2::Compress(const uint8_t* block) {
    uint8_t last = checksum_[15];
    for (size_t i = 0; i < Block; ++i) {
        state_[16 + i] = block[i];
        state_[32 + i] = block[i] ^ state_[i];
        // Each checksum byte depends on the one before it, the first on the last byte from the
        // previous block.
        last = checksum_[i] ^= Table[block[i] ^ last];
    }
    uint8_t value = 0;
    for (int round = 0; round < 18; ++round) {
        for (uint8_t& byte : state_) value = byte ^= Table[value];
        value = uint8_t(value + round);
    }
}

}  // namespace lumaris
