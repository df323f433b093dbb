// The standard numbers bits from 1, the most significant one.
#include "crypto/Des.h"

#include <array>
#include <utility>

#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {

// Each box has four rows of 16 digits. The outer two of the six input bits choose the row.
// clang-format off
constexpr const char* Boxes[8] = {
    "E4D12FB83A6C5907" "0F74E2D1A6CB9538" "41E8D62BFC973A50" "FC8249175B3EA06D",
    "F18E6B34972DC05A" "3D47F28EC01A69B5" "0E7BA4D158C6932F" "D8A13F42B67C05E9",
    "A09E63F51DC7B428" "D709346A285ECBF1" "D6498F30B12C5AE7" "1AD069874FE3B52C",
    "7DE3069A1285BC4F" "D8B56F03472C1AE9" "A690CB7DF13E5284" "3F06A1D8945BC72E",
    "2C417AB6853FD0E9" "EB2C47D150FA3986" "421BAD78F9C5630E" "B8C71E2D6F09A453",
    "C1AF92680D34E75B" "AF427C9561DE0B38" "9EF528C3704A1DB6" "432C95FABE17608D",
    "4B2EF08D3C975A61" "D0B7491AE35C2F86" "14BDC37EAF680592" "6BD814A7950FE23C",
    "D2846FB1A93E50C7" "1FD8A374C56B0E92" "7B419CE206ADF358" "21E74A8DFC90356B",
};
// clang-format on
constexpr uint8_t Permutation[32] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                     2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
constexpr uint8_t KeyChoice1[56] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
                                    35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
                                    46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
// The first 24 entries pick from the left half of the key and the others from the right half, so
// boxes 0 to 3 depend on the left half alone.
constexpr uint8_t KeyChoice2[48] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                    26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                    51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};

// What each box gives for its six bits, already permuted.
constexpr auto MakeTable() {
    // Worked out at compile time. Entries of different boxes have no bits in common, so Run can
    // join them with XOR.
    std::array<std::array<uint32_t, 64>, 8> table{};
    for (size_t box = 0; box < 8; ++box) {
        for (size_t input = 0; input < 64; ++input) {
            // The input 011011 has the outer bits 0 and 1, so row 1, and the inner bits 1101, so
            // column 13: the first box gives 5.
            size_t row = (input >> 4 & 2) | (input & 1), column = input >> 1 & 15;
            char digit = Boxes[box][16 * row + column];
            uint32_t value = uint32_t(digit <= '9' ? digit - '0' : digit - 'A' + 10) << (28 - 4 * box);
            // Entry i names the bit that moves to place i. Bit 1, the highest of the first box,
            // stands at index 8 and so lands 31 - 8 = 23 places above the lowest.
            for (size_t i = 0; i < 32; ++i) table[box][input] |= (value >> (32 - Permutation[i]) & 1) << (31 - i);
        }
    }
    return table;
}
constexpr auto Table = MakeTable();

// Exchanges the bits of a under the mask with those of b that lie `shift` higher.
void Exchange(uint32_t& a, uint32_t& b, int shift, uint32_t mask) {
    // Holds a one where the two bits differ, and flipping both there swaps them. The same call
    // made again restores the old state.
    uint32_t difference = (b >> shift ^ a) & mask;
    a ^= difference;
    b ^= difference << shift;
}

// Runs the keys one after another between the two outer permutations.
void RunBlocks(uint8_t* data, size_t blocks, std::span<const TDesSchedule> keys) {
    for (; blocks > 0; --blocks, data += 8) {
        uint32_t left = LoadBE<uint32_t>(data), right = LoadBE<uint32_t>(data + 4);
        // These five exchanges make up the initial permutation. As each is its own inverse, the
        // same five in reverse order after the rounds make the final one.
        Exchange(right, left, 4, 0x0F0F0F0F);
        Exchange(right, left, 16, 0x0000FFFF);
        Exchange(left, right, 2, 0x33333333);
        Exchange(left, right, 8, 0x00FF00FF);
        Exchange(right, left, 1, 0x55555555);
        // Between two ciphers in a row the final permutation of one and the initial one of the
        // next would cancel out, so several schedules need the outer pair only once.
        for (const TDesSchedule& key : keys) key.Run(left, right);
        Exchange(right, left, 1, 0x55555555);
        Exchange(left, right, 8, 0x00FF00FF);
        Exchange(left, right, 2, 0x33333333);
        Exchange(right, left, 16, 0x0000FFFF);
        Exchange(right, left, 4, 0x0F0F0F0F);
        StoreBE<uint32_t>(data, left);
        StoreBE<uint32_t>(data + 4, right);
    }
}

}  // namespace

TDesSchedule::~TDesSchedule() { SecureZero(keys_, sizeof keys_); }

void TDesSchedule::Expand(const uint8_t* key, bool decrypt) {
    uint64_t source = LoadBE<uint64_t>(key);
    uint32_t halves[2] = {};  // 28 bits each
    for (size_t i = 0; i < 56; ++i) halves[i / 28] = halves[i / 28] << 1 | uint32_t(source >> (64 - KeyChoice1[i]) & 1);
    for (int round = 0; round < 16; ++round) {
        // The shifts add up to 4 * 1 + 12 * 2 = 28, one full turn of each half.
        int shift = round < 2 || round == 8 || round == 15 ? 1 : 2;
        for (uint32_t& half : halves) half = (half << shift | half >> (28 - shift)) & 0x0FFFFFFF;
        uint64_t both = uint64_t(halves[0]) << 28 | halves[1];
        // Decryption is the same 16 rounds with their keys in reverse order, so `decrypt` changes
        // only where a round's key is stored.
        uint8_t* groups = keys_[decrypt ? 15 - round : round];
        for (size_t i = 0; i < 48; ++i) {
            // Each group of six starts from 0, not from what keys_ held before: it isn't
            // initialised, and may hold an earlier key.
            uint8_t before = i % 6 == 0 ? 0 : groups[i / 6];
            groups[i / 6] = uint8_t(before << 1 | (both >> (56 - KeyChoice2[i]) & 1));
        }
    }
}

void TDesSchedule::Run(uint32_t& left, uint32_t& right) const {
    for (const uint8_t(&key)[8] : keys_) {
        // Each box sees four bits and their neighbours on either side.
        uint32_t bits = std::rotr(right, 1), value = 0;
        // Turning by one puts bit 32 before bit 1, so the first box sees bits 32 and 1 to 5, the
        // second 4 to 9, and the last 28 to 32 and 1. The shift leaves six bits and the key has
        // six, so the index stays below 64.
        for (int box = 0; box < 8; ++box) value ^= Table[size_t(box)][std::rotl(bits, 4 * box) >> 26 ^ key[box]];
        left ^= value;
        std::swap(left, right);
    }
    // Undoes the swap of the last round, which the cipher doesn't have. This is also what lets a
    // schedule with reversed keys undo the block, and the next schedule take it over directly.
    std::swap(left, right);
}

TCipher_1DES::TCipher_1DES() : TSymmetricAlgorithm("TCipher_1DES", {8, 8, 8, 0}) {}

// Reads 8 bytes without looking at the size, so the key must have them.
void TCipher_1DES::ExpandKey(TByteView key) {
    encode_.Expand(key.data(), false);
    decode_.Expand(key.data(), true);
}

void TCipher_1DES::EncodeBlocks(uint8_t* data, size_t blocks) { RunBlocks(data, blocks, {&encode_, 1}); }
void TCipher_1DES::DecodeBlocks(uint8_t* data, size_t blocks) { RunBlocks(data, blocks, {&decode_, 1}); }

TCipher_3DES::TCipher_3DES() : TSymmetricAlgorithm("TCipher_3DES", {8, 16, 24, 8}) {}

void TCipher_3DES::ExpandKey(TByteView key) {
    // Any key longer than 16 bytes is read up to byte 24, so the length must be 16 or 24.
    const uint8_t* parts[3] = {key.data(), key.data() + 8, key.size() > 16 ? key.data() + 16 : key.data()};
    for (size_t i = 0; i < 3; ++i) {
        encode_[i].Expand(parts[i], i == 1);
        // Undoing goes backwards: decrypt with the third key, encrypt with the second, decrypt
        // with the first. If all three are the same, two steps cancel out and single DES remains.
        decode_[2 - i].Expand(parts[i], i != 1);
    }
}

void TCipher_3DES::EncodeBlocks(uint8_t* data, size_t blocks) { RunBlocks(data, blocks, encode_); }
void TCipher_3DES::DecodeBlocks(uint8_t* data, size_t blocks) { RunBlocks(data, blocks, decode_); }

}  // namespace lumaris
