/*
 * Computes BLAKE2b digests by folding 128-byte blocks into eight state words. Update gathers bytes
 * in a buffer and compresses it only when more data follows; Final pads and compresses what is
 * left, then begins the next message without a key. SetDigestSize starts anew and would drop a
 * key, so it comes before SetKey, and both before the first Update.
 */
#include "crypto/Blake2b.h"

#include <algorithm>
#include <bit>

namespace lumaris {

namespace {

constexpr uint64_t StartWords[8] = {0x6A09E667F3BCC908, 0xBB67AE8584CAA73B, 0x3C6EF372FE94F82B, 0xA54FF53A5F1D36F1,
                                    0x510E527FADE682D1, 0x9B05688C2B3E6C1F, 0x1F83D9ABFB41BD6B, 0x5BE0CD19137E2179};
constexpr uint8_t Orders[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4}, {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13}, {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11}, {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5}, {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0}};

}  // namespace

void THash_Blake2b::SetDigestSize(size_t size) {
    if (size < 1 || size > 64) throw EError("Invalid input arguments");
    digestSize_ = size;
    Initialize();
}

void THash_Blake2b::Start() {
    waiting_ = length_ = 0;
    std::memcpy(state_, StartWords, sizeof state_);
    // The digest's size is part of the starting state, so a short digest isn't just the beginning
    // of a longer one.
    state_[0] ^= 0x01010000 ^ digestSize_;
}

void THash_Blake2b::SetKey(TByteView key) {
    if (key.size() > 64) throw EError("Invalid input arguments");
    if (key.empty()) return;
    state_[0] ^= key.size() << 8;
    std::memset(buffer_, 0, Block);
    std::copy(key.begin(), key.end(), buffer_);
    // The padded key counts as a full block that waits. The first data pushes it through; for an
    // empty message Final compresses it as the last block.
    waiting_ = Block;
}

void THash_Blake2b::Update(TByteView data) {
    // A full block waits until more follows: it may be the last one.
    while (!data.empty()) {
        if (waiting_ == Block) {
            Compress(buffer_, false);
            waiting_ = 0;
        }
        size_t count = std::min(data.size(), Block - waiting_);
        std::memcpy(buffer_ + waiting_, data.data(), count);
        waiting_ += count;
        data = data.subspan(count);
    }
}

void THash_Blake2b::Final(std::span<uint8_t> digest) {
    // The padding isn't counted: Compress adds only `waiting_` to the length.
    std::memset(buffer_ + waiting_, 0, Block - waiting_);
    Compress(buffer_, true);
    std::memcpy(digest.data(), state_, digest.size());
    Initialize();
}

TBytes THash_Blake2b::Final() {
    TBytes digest(digestSize_);
    Final(std::span(digest));
    return digest;
}

void THash_Blake2b::Compress(const uint8_t* block, bool last) {
    // Must come before the caller resets `waiting_`. A message of 130 bytes without a key is
    // compressed with length 128, then 130.
    length_ += waiting_;
    uint64_t words[16], v[16];
    std::memcpy(words, block, sizeof words);
    std::memcpy(v, state_, sizeof state_);
    std::memcpy(v + 8, StartWords, sizeof StartWords);
    v[12] ^= length_;
    if (last) v[14] = ~v[14];
    for (int round = 0; round < 12; ++round) {
        // Twelve rounds share ten orders, so the last two use the first two again.
        const uint8_t* order = Orders[round % 10];
        auto mix = [&](int a, int b, int c, int d) {
            v[a] += v[b] + words[*order++], v[d] = std::rotr(v[d] ^ v[a], 32);
            v[c] += v[d], v[b] = std::rotr(v[b] ^ v[c], 24);
            v[a] += v[b] + words[*order++], v[d] = std::rotr(v[d] ^ v[a], 16);
            v[c] += v[d], v[b] = std::rotr(v[b] ^ v[c], 63);
        };
        for (int i = 0; i < 4; ++i) mix(i, i + 4, i + 8, i + 12);
        // The first four calls mix the columns of a 4 by 4 square, these its diagonals: i = 1
        // takes 1, 6, 11 and 12.
        for (int i = 0; i < 4; ++i) mix(i, (i + 1) % 4 + 4, (i + 2) % 4 + 8, (i + 3) % 4 + 12);
    }
    for (int i = 0; i < 8; ++i) state_[i] ^= v[i] ^ v[i + 8];
}

}  // namespace lumaris
