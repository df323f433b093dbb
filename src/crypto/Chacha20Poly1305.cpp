// Vectors hold one row of the 4 x 4 words of a block, and so of as many blocks as fit: a
// step of the four columns is a step of four vectors. The same code serves every width; the
// processor chooses.
#include "crypto/Chacha20Poly1305.h"

#include <algorithm>
#include <utility>

#include "crypto/Cpu.h"
#include "crypto/CryptoUtil.h"
#include "crypto/Random.h"

// Forced inlining puts the templates below into XorAvx512 and XorAvx2, where the target attribute
// decides the instructions. Compiled as functions of their own, they would be limited to the
// baseline instruction set.
#define INLINE inline __attribute__((always_inline))

namespace lumaris {

namespace {

constexpr size_t StreamBlock = 64;

template <size_t Lanes>
struct TRow {
    // The size is in bytes: with four lanes a vector has 64 bytes, the same row of four blocks
    // side by side.
    typedef uint32_t TVector __attribute__((vector_size(16 * Lanes)));
};

template <class V>
INLINE void Rotate(V& value, int bits) {
    // Bits must lie between 1 and 31, as a shift by 32 is undefined.
    value = value << bits | value >> (32 - bits);
}

template <class V>
INLINE void MixColumns(V& a, V& b, V& c, V& d) {
    a += b, d ^= a, Rotate(d, 16);
    c += d, b ^= c, Rotate(b, 12);
    a += b, d ^= a, Rotate(d, 8);
    c += d, b ^= c, Rotate(b, 7);
}

// Moves the words of each lane down by Count, around.
template <int Count, class V, size_t... Index>
INLINE void Turn(V& row, std::index_sequence<Index...>) {
    // The upper bits of Index keep the lane, the lower two go round within it. With a Count of 1,
    // word 7 comes from 4 | (8 & 3) = 4, the first word of its own lane.
    row = __builtin_shufflevector(row, row, int((Index & ~size_t(3)) | ((Index + Count) & 3))...);
}

// XORs the stream onto as many groups of Lanes * Groups blocks as there are, and counts them.
template <size_t Lanes, size_t Groups>
INLINE size_t XorBlocks(uint32_t* state, uint8_t* data, size_t blocks) {
    using V = typename TRow<Lanes>::TVector;
    constexpr auto words = std::make_index_sequence<4 * Lanes>();
    V start[4], step{};
    for (size_t i = 0; i < 4 * Lanes; ++i)
        for (size_t row = 0; row < 4; ++row) start[row][i] = state[4 * row + i % 4];
    for (size_t lane = 0; lane < Lanes; ++lane) {
        // Word 0 of the last row is the block counter, so lane n begins n blocks further on. A
        // step then moves all lanes on by Lanes blocks.
        start[3][4 * lane] += uint32_t(lane);
        step[4 * lane] = uint32_t(Lanes);
    }
    size_t done = 0;
    // Blocks that don't fill a round of Lanes * Groups are left to the caller. `done` can't pass
    // `blocks`, so the subtraction doesn't wrap.
    for (; blocks - done >= Lanes * Groups; done += Lanes * Groups) {
        V rows[Groups][4];
        for (size_t group = 0; group < Groups; ++group) {
            for (size_t row = 0; row < 4; ++row) rows[group][row] = start[row];
            rows[group][3] += step * uint32_t(group);
        }
        for (int round = 0; round < 20; round += 2) {
            for (auto& [a, b, c, d] : rows) MixColumns(a, b, c, d);
            // Diagonals become columns, and back.
            for (auto& [a, b, c, d] : rows) Turn<1>(b, words), Turn<2>(c, words), Turn<3>(d, words);
            for (auto& [a, b, c, d] : rows) MixColumns(a, b, c, d);
            for (auto& [a, b, c, d] : rows) Turn<3>(b, words), Turn<2>(c, words), Turn<1>(d, words);
        }
        for (size_t group = 0; group < Groups; ++group) {
            for (size_t row = 0; row < 4; ++row) rows[group][row] += start[row];
            // The input is added back with the very counters that went into the rounds; start[3]
            // holds those of group 0 alone.
            rows[group][3] += step * uint32_t(group);
            // Lanes outside and rows inside give the stream in the order of the blocks. The copies
            // through `text` allow data of any alignment.
            for (size_t lane = 0; lane < Lanes; ++lane) {
                for (size_t row = 0; row < 4; ++row, data += 16) {
                    typename TRow<1>::TVector text;
                    std::memcpy(&text, data, 16);
                    text ^= Load<typename TRow<1>::TVector>(reinterpret_cast<const uint8_t*>(&rows[group][row]) +
                                                            16 * lane);
                    std::memcpy(data, &text, 16);
                }
            }
        }
        start[3] += step * uint32_t(Groups);
    }
    // The counter goes on where this call stopped, so a narrower version or a later call continues
    // the same stream.
    state[12] += uint32_t(done);
    return done;
}

__attribute__((target("avx512f,avx512bw"))) size_t XorAvx512(uint32_t* state, uint8_t* data, size_t blocks) {
    return XorBlocks<4, 4>(state, data, blocks);
}
__attribute__((target("avx2"))) size_t XorAvx2(uint32_t* state, uint8_t* data, size_t blocks) {
    return XorBlocks<2, 3>(state, data, blocks);
}

// Whole blocks.
void Xor(uint32_t* state, uint8_t* data, size_t blocks) {
    // Each width takes what it can and leaves the rest to the next. Of 23 blocks, AVX-512 takes
    // 16, AVX2 takes 6 and the last loop 1.
    size_t done = 0;
    if (Cpu().Avx512) done += XorAvx512(state, data, blocks);
    if (Cpu().Avx2) done += XorAvx2(state, data + StreamBlock * done, blocks - done);
    XorBlocks<1, 1>(state, data + StreamBlock * done, blocks - done);
}

}  // namespace

TCipher_Chacha20Poly1305::TCipher_Chacha20Poly1305()
    : TSymmetricAlgorithm("TCipher_Chacha20Poly1305", {64, 32, 32, 0}) {}

TCipher_Chacha20Poly1305::~TCipher_Chacha20Poly1305() { SecureZero(state_, sizeof state_); }

void TCipher_Chacha20Poly1305::ExpandKey(TByteView key) {
    std::memcpy(state_, "expand 32-byte k", 16);
    std::memcpy(state_ + 4, key.data(), 32);
    // Counter and nonce are cleared here, so SetIV has to come after the key.
    std::fill_n(state_ + 12, 4, 0);
}

void TCipher_Chacha20Poly1305::SetIV(TByteView nonce) {
    if (nonce.size() != NonceSize) throw EError("Invalid Initialization Vector");
    state_[12] = 0;
    std::memcpy(state_ + 13, nonce.data(), NonceSize);
}

void TCipher_Chacha20Poly1305::GenerateIV() { SetIV(RandomBytes(NonceSize)); }

void TCipher_Chacha20Poly1305::XorStream(std::span<uint8_t> data) {
    size_t whole = data.size() / StreamBlock * StreamBlock;
    Xor(state_, data.data(), whole / StreamBlock);
    // The rest of a partial block's stream is dropped while the counter moves past it. Only the
    // last piece of a message may therefore have a length that isn't a multiple of 64.
    if (data.size() == whole) return;
    uint8_t last[StreamBlock] = {};
    Xor(state_, last, 1);
    XorInto(data.data() + whole, last, data.size() - whole);
}

void TCipher_Chacha20Poly1305::StartAuth() {
    uint8_t key[StreamBlock] = {};
    state_[12] = 0;
    Xor(state_, key, 1);
    // The stream of block 0 has become the Poly1305 key and must not cover text as well. The
    // counter is put back to 0 here, so the step to block 1 has to come from outside, as by
    // IncrementCounter.
    state_[12] = 0;
    poly_.SetKey(key);
    SecureZero(key, sizeof key);
    poly_.Update(aad_, true);
}

void TCipher_Chacha20Poly1305::FinishAuth(size_t length) {
    // RFC 8439 ends the authenticated data with two 64-bit lengths, first that of the additional
    // data, then that of the text. With polyPadding_ set, the tag is finished without them.
    if (!polyPadding_) {
        uint8_t lengths[16];
        Store<uint64_t>(lengths, aad_.size());
        Store<uint64_t>(lengths + 8, length);
        poly_.Update(lengths, true);
    }
    poly_.Finish(tag_.data());
}

}  // namespace lumaris
