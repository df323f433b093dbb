#include "crypto/Sha1.h"

#include <bit>

#include "crypto/Cpu.h"
#include "crypto/ShaHardware.h"

namespace lumaris {

void THash_SHA1::Initialize() {
    Restart();
    state_[0] = 0x67452301, state_[1] = 0xEFCDAB89, state_[2] = 0x98BADCFE, state_[3] = 0x10325476,
    state_[4] = 0xC3D2E1F0;
}

void THash_SHA1::Final(std::span<uint8_t> digest) {
    Pad(true);
    StoreState(digest, state_);
    Initialize();
}

void THash_SHA1::Compress(const uint8_t* data, size_t blocks) {
    if (Cpu().Sha) return hardware::Sha1Compress(state_, data, blocks);
    for (; blocks > 0; --blocks, data += 64) {
        uint32_t w[80];
        for (int i = 0; i < 16; ++i) w[i] = LoadBE<uint32_t>(data + 4 * i);
        for (int i = 16; i < 80; ++i) w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
        uint32_t a = state_[0], b = state_[1], c = state_[2], d = state_[3], e = state_[4];
        auto round = [&](uint32_t f, uint32_t k, uint32_t word) {
            uint32_t next = std::rotl(a, 5) + f + e + k + word;
            e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
        };
        for (int i = 0; i < 20; ++i) round((b & c) | (~b & d), 0x5A827999, w[i]);
        for (int i = 20; i < 40; ++i) round(b ^ c ^ d, 0x6ED9EBA1, w[i]);
        for (int i = 40; i < 60; ++i) round((b & c) | (b & d) | (c & d), 0x8F1BBCDC, w[i]);
        for (int i = 60; i < 80; ++i) round(b ^ c ^ d, 0xCA62C1D6, w[i]);
        state_[0] += a, state_[1] += b, state_[2] += c, state_[3] += d, state_[4] += e;
    }
}

}  // namespace lumaris
