#include "crypto/Md2.h"

namespace lumaris {

namespace {
constexpr uint8_t Table[256] = {
#include "crypto/Md2Table.inc"
};
}  // namespace

void THash_MD2::Initialize() {
    Restart();
    std::memset(state_, 0, sizeof state_);
    std::memset(checksum_, 0, sizeof checksum_);
}

// The message is always padded, and its checksum follows as one more block.
void THash_MD2::Final(std::span<uint8_t> digest) {
    size_t missing = 16 - Waiting();
    Update(TBytes(missing, uint8_t(missing)));
    uint8_t checksum[16];
    std::memcpy(checksum, checksum_, sizeof checksum);
    Compress(checksum, 1);
    std::memcpy(digest.data(), state_, 16);
    Initialize();
}

void THash_MD2::Compress(const uint8_t* data, size_t blocks) {
    for (; blocks > 0; --blocks, data += 16) {
        uint8_t last = checksum_[15];
        for (size_t i = 0; i < 16; ++i) {
            state_[16 + i] = data[i];
            state_[32 + i] = data[i] ^ state_[i];
            last = checksum_[i] ^= Table[data[i] ^ last];
        }
        uint8_t value = 0;
        for (int round = 0; round < 18; ++round) {
            for (uint8_t& byte : state_) value = byte ^= Table[value];
            value = uint8_t(value + round);
        }
    }
}

}  // namespace lumaris
