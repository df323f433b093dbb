/*
 * Folds blocks of 64 bytes into the five words of a SHA-1 state, with the processor's own
 * instructions if it has them, else in plain code. Padding isn't done here, so callers pass whole
 * blocks.
 */
#include <bit>

#include "crypto/Cpu.h"
#include "crypto/Hash.h"
#include "crypto/ShaHardware.h"

namespace lumaris {

void TSha1::Compress(uint32_t* state, const uint8_t* data, size_t blocks) {
    if (Cpu().Sha) return hardware::Sha1Compress(state, data, blocks);
    for (; blocks > 0; --blocks, data += 64) {
        uint32_t w[80];
        for (int i = 0; i < 16; ++i) w[i] = LoadBE<uint32_t>(data + 4 * i);
        for (int i = 16; i < 80; ++i) w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
        uint32_t a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
        auto round = [&](uint32_t f, uint32_t k, uint32_t word) {
            uint32_t next = std::rotl(a, 5) + f + e + k + word;
            // Each word takes its neighbour's old value, so e must go first and a last; `next` was
            // worked out before any of them changed.
            e = d, d = c, c = std::rotl(b, 30), b = a, a = next;
        };
        for (int i = 0; i < 20; ++i) round((b & c) | (~b & d), 0x5A827999, w[i]);
        for (int i = 20; i < 40; ++i) round(b ^ c ^ d, 0x6ED9EBA1, w[i]);
        for (int i = 40; i < 60; ++i) round((b & c) | (b & d) | (c & d), 0x8F1BBCDC, w[i]);
        for (int i = 60; i < 80; ++i) round(b ^ c ^ d, 0xCA62C1D6, w[i]);
        state[0] += a, state[1] += b, state[2] += c, state[3] += d, state[4] += e;
    }
}

}  // namespace lumaris
