/*
 * Mixes message blocks into the four state words of MD4 and MD5. Both functions copy the state,
 * run their steps over the 16 words of a block, and add the outcome to the old state. The caller
 * keeps the state and passes whole blocks of 64 bytes; nothing else lasts between calls but the
 * table in Sines.
 */
#include <array>
#include <bit>
#include <cmath>

#include "crypto/Hash.h"

namespace lumaris {

namespace {

// 2^32 times the sine of 1, 2, ... 64.
const std::array<uint32_t, 64>& Sines() {
    // Filled on the first call, and only once even if several threads arrive together.
    static const auto sines = [] {
        std::array<uint32_t, 64> result;
        for (size_t i = 0; i < 64; ++i) result[i] = uint32_t(std::floor(std::fabs(std::sin(double(i + 1))) * 0x1p32));
        return result;
    }();
    return sines;
}

}  // namespace

void TMd4::Compress(uint32_t* state, const uint8_t* data, size_t blocks) {
    static constexpr uint8_t shifts[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
    // The word that each step reads, by round: step 1 of the second round takes word 4, at byte 16
    // of the block.
    static constexpr uint8_t order[3][16] = {
        {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
        {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
        {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15},
    };
    for (; blocks > 0; --blocks, data += 64) {
        uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
        for (uint32_t i = 0; i < 48; ++i) {
            uint32_t f = a + Load<uint32_t>(data + 4 * order[i / 16][i % 16]);
            if (i < 16) f += (b & c) | (~b & d);
            else if (i < 32) f += ((b & c) | (b & d) | (c & d)) + 0x5A827999;
            else f += (b ^ c ^ d) + 0x6ED9EBA1;
            a = d, d = c, c = b;
            // Unlike in MD5, the old b is not added to the rotated sum.
            b = std::rotl(f, shifts[i / 16][i % 4]);
        }
        state[0] += a, state[1] += b, state[2] += c, state[3] += d;
    }
}

void TMd5::Compress(uint32_t* state, const uint8_t* data, size_t blocks) {
    static constexpr uint8_t shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    const std::array<uint32_t, 64>& constants = Sines();
    for (; blocks > 0; --blocks, data += 64) {
        uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
        // One round: which word each step takes, and how it mixes.
        auto run = [&](uint32_t round, uint32_t first, uint32_t step, auto mix) {
            // The steps 1, 5, 3 and 7 are odd, so each round meets all 16 words once. The second
            // starts with words 1, 6, 11 and, as 16 % 16, 0.
            for (uint32_t i = 0; i < 16; ++i) {
                uint32_t f =
                    mix(b, c, d) + a + constants[16 * round + i] + Load<uint32_t>(data + 4 * ((first + step * i) % 16));
                a = d, d = c, c = b;
                b += std::rotl(f, shifts[round][i % 4]);
            }
        };
        run(0, 0, 1, [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (~x & z); });
        run(1, 1, 5, [](uint32_t x, uint32_t y, uint32_t z) { return (z & x) | (~z & y); });
        run(2, 5, 3, [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; });
        run(3, 0, 7, [](uint32_t x, uint32_t y, uint32_t z) { return y ^ (x | ~z); });
        state[0] += a, state[1] += b, state[2] += c, state[3] += d;
    }
}

}  // namespace lumaris
