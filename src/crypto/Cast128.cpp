#include "crypto/Cast128.h"

#include <algorithm>
#include <bit>

#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {

// The boxes of RFC 2144, appendix A: S1 to S4 serve the rounds, S5 to S8 the keys.
constexpr uint32_t Boxes[8][256] = {
#include "crypto/Cast128Tables.inc"
};

// A word made of five bytes, each through a box: the first four through S5 to S8, the last
// one through the box `Extra`, counted from S5.
struct TLookUp {
    uint8_t Index[4], Extra, ExtraIndex;

    uint32_t Find(const uint8_t* bytes, const uint8_t* extraBytes) const {
        uint32_t word = Boxes[4 + Extra][extraBytes[ExtraIndex]];
        for (int i = 0; i < 4; ++i) word ^= Boxes[4 + i][bytes[Index[i]]];
        return word;
    }
};

// Sixteen bytes are made anew from the sixteen before, word by word. The first word looks up
// old bytes in one direction, new ones come after.
struct TStep {
    uint8_t Source;  // the old word that goes in
    TLookUp LookUp;
};
constexpr TStep Forward[4] = {
    {0, {{13, 15, 12, 14}, 2, 8}}, {2, {{0, 2, 1, 3}, 3, 10}}, {3, {{7, 6, 5, 4}, 0, 9}}, {1, {{10, 9, 11, 8}, 1, 11}}};
constexpr TStep Back[4] = {
    {2, {{5, 7, 4, 6}, 2, 0}}, {0, {{0, 2, 1, 3}, 3, 2}}, {1, {{7, 6, 5, 4}, 0, 1}}, {3, {{10, 9, 11, 8}, 1, 3}}};

// Four subkeys come from each generation of bytes; the cycle has four.
constexpr TLookUp Subkeys[4][4] = {
    {{{8, 9, 7, 6}, 0, 2}, {{10, 11, 5, 4}, 1, 6}, {{12, 13, 3, 2}, 2, 9}, {{14, 15, 1, 0}, 3, 12}},
    {{{3, 2, 12, 13}, 0, 8}, {{1, 0, 14, 15}, 1, 13}, {{7, 6, 8, 9}, 2, 3}, {{5, 4, 10, 11}, 3, 7}},
    {{{3, 2, 12, 13}, 0, 9}, {{1, 0, 14, 15}, 1, 12}, {{7, 6, 8, 9}, 2, 2}, {{5, 4, 10, 11}, 3, 6}},
    {{{8, 9, 7, 6}, 0, 3}, {{10, 11, 5, 4}, 1, 7}, {{12, 13, 3, 2}, 2, 8}, {{14, 15, 1, 0}, 3, 13}}};

}  // namespace

TCipher_Cast128::TCipher_Cast128() : TSymmetricAlgorithm("TCipher_Cast128", {8, 5, 16, 1}) {}

TCipher_Cast128::~TCipher_Cast128() {
    SecureZero(masks_, sizeof masks_);
    SecureZero(rotations_, sizeof rotations_);
}

void TCipher_Cast128::ExpandKey(TByteView key) {
    rounds_ = key.size() > 10 ? 16 : 12;
    uint8_t bytes[16] = {}, next[16];
    std::copy(key.begin(), key.end(), bytes);
    for (size_t generation = 0; generation < 8; ++generation) {
        const TStep* steps = generation % 2 == 0 ? Forward : Back;
        for (size_t i = 0; i < 4; ++i) {
            const uint8_t* lookedUp = i == 0 ? bytes : next;
            StoreBE<uint32_t>(next + 4 * i,
                              LoadBE<uint32_t>(bytes + 4 * steps[i].Source) ^ steps[i].LookUp.Find(lookedUp, bytes));
        }
        std::copy_n(next, 16, bytes);
        for (size_t i = 0; i < 4; ++i) {
            uint32_t subkey = Subkeys[generation % 4][i].Find(bytes, bytes);
            if (generation < 4) masks_[4 * generation + i] = subkey;
            else rotations_[4 * (generation - 4) + i] = subkey & 31;
        }
    }
    SecureZero(bytes, sizeof bytes);
    SecureZero(next, sizeof next);
}

uint32_t TCipher_Cast128::Mix(int round, uint32_t half) const {
    uint32_t mask = masks_[round], x;
    int kind = round % 3;
    x = std::rotl(kind == 0 ? mask + half : kind == 1 ? mask ^ half : mask - half, int(rotations_[round]));
    uint32_t a = Boxes[0][x >> 24], b = Boxes[1][x >> 16 & 255], c = Boxes[2][x >> 8 & 255], d = Boxes[3][x & 255];
    return kind == 0 ? ((a ^ b) - c) + d : kind == 1 ? ((a - b) + c) ^ d : ((a + b) ^ c) - d;
}

void TCipher_Cast128::EncodeBlocks(uint8_t* data, size_t blocks) {
    for (; blocks > 0; --blocks, data += 8) {
        uint32_t left = LoadBE<uint32_t>(data), right = LoadBE<uint32_t>(data + 4);
        for (int round = 0; round < rounds_; round += 2) {
            left ^= Mix(round, right);
            right ^= Mix(round + 1, left);
        }
        StoreBE<uint32_t>(data, right);
        StoreBE<uint32_t>(data + 4, left);
    }
}

void TCipher_Cast128::DecodeBlocks(uint8_t* data, size_t blocks) {
    for (; blocks > 0; --blocks, data += 8) {
        uint32_t right = LoadBE<uint32_t>(data), left = LoadBE<uint32_t>(data + 4);
        for (int round = rounds_; round > 0; round -= 2) {
            right ^= Mix(round - 1, left);
            left ^= Mix(round - 2, right);
        }
        StoreBE<uint32_t>(data, left);
        StoreBE<uint32_t>(data + 4, right);
    }
}

}  // namespace lumaris
