#include "crypto/Sha2.h"

#include <bit>

#include "crypto/Cpu.h"
#include "crypto/ShaHardware.h"

#define INLINE inline __attribute__((always_inline))

namespace lumaris {

namespace {

// The first 64 bits of the fractions of the cube roots of the first 80 primes: the
// round constants of SHA-2. The smaller hashes use their upper halves.
constexpr uint64_t RoundConstants[80] = {
#include "crypto/Sha2Constants.inc"
};

// Both sizes of SHA-2 are one algorithm with other widths, rounds and rotations.
template <class Word>
struct TSha2;
template <>
struct TSha2<uint32_t> {
    static constexpr int Rounds = 64;
    static INLINE uint32_t Constant(int i) { return uint32_t(RoundConstants[i] >> 32); }
    static INLINE uint32_t Big0(uint32_t x) { return std::rotr(x, 2) ^ std::rotr(x, 13) ^ std::rotr(x, 22); }
    static INLINE uint32_t Big1(uint32_t x) { return std::rotr(x, 6) ^ std::rotr(x, 11) ^ std::rotr(x, 25); }
    static INLINE uint32_t Small0(uint32_t x) { return std::rotr(x, 7) ^ std::rotr(x, 18) ^ x >> 3; }
    static INLINE uint32_t Small1(uint32_t x) { return std::rotr(x, 17) ^ std::rotr(x, 19) ^ x >> 10; }
};
template <>
struct TSha2<uint64_t> {
    static constexpr int Rounds = 80;
    static INLINE uint64_t Constant(int i) { return RoundConstants[i]; }
    static INLINE uint64_t Big0(uint64_t x) { return std::rotr(x, 28) ^ std::rotr(x, 34) ^ std::rotr(x, 39); }
    static INLINE uint64_t Big1(uint64_t x) { return std::rotr(x, 14) ^ std::rotr(x, 18) ^ std::rotr(x, 41); }
    static INLINE uint64_t Small0(uint64_t x) { return std::rotr(x, 1) ^ std::rotr(x, 8) ^ x >> 7; }
    static INLINE uint64_t Small1(uint64_t x) { return std::rotr(x, 19) ^ std::rotr(x, 61) ^ x >> 6; }
};

// One step. The roles of the eight words move on by one each time, so nothing is copied.
template <class Word>
INLINE void Step(Word* v, int i, Word word) {
    using S = TSha2<Word>;
    auto role = [&](int index) -> Word& { return v[(index - i) & 7]; };
    Word a = role(0), b = role(1), c = role(2), e = role(4), f = role(5), g = role(6), &h = role(7);
    h += S::Big1(e) + (g ^ (e & (f ^ g))) + S::Constant(i) + word;
    role(3) += h;
    h += S::Big0(a) + ((a & b) | (c & (a | b)));
}

template <class Word>
INLINE void CompressSha2(Word* state, const uint8_t* data, size_t blocks) {
    using S = TSha2<Word>;
    for (; blocks > 0; --blocks, data += 16 * sizeof(Word)) {
        Word w[16], v[8];
        std::memcpy(v, state, sizeof v);
        for (size_t i = 0; i < 16; ++i) w[i] = LoadBE<Word>(data + sizeof(Word) * i);
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) Step(v, i, w[i]);
        for (int round = 16; round < S::Rounds; round += 16) {
#pragma GCC unroll 16
            for (int i = 0; i < 16; ++i) {
                w[i] += S::Small1(w[(i + 14) & 15]) + w[(i + 9) & 15] + S::Small0(w[(i + 1) & 15]);
                Step(v, round + i, w[i]);
            }
        }
        for (int i = 0; i < 8; ++i) state[i] += v[i];
    }
}

// The same code with the rotations that leave their operand alone.
__attribute__((target("bmi2"))) void CompressBmi2(uint64_t* state, const uint8_t* data, size_t blocks) {
    CompressSha2(state, data, blocks);
}

}  // namespace

template <size_t Digest>
void TSha2Small<Digest>::Initialize() {
    static constexpr uint32_t start224[] = {0xC1059ED8, 0x367CD507, 0x3070DD17, 0xF70E5939,
                                            0xFFC00B31, 0x68581511, 0x64F98FA7, 0xBEFA4FA4};
    static constexpr uint32_t start256[] = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                                            0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
    this->Restart();
    std::memcpy(state_, Digest == 28 ? start224 : start256, sizeof state_);
}

template <size_t Digest>
void TSha2Small<Digest>::Final(std::span<uint8_t> digest) {
    this->Pad(true);
    this->StoreState(digest, state_);
    Initialize();
}

template <size_t Digest>
void TSha2Small<Digest>::Compress(const uint8_t* data, size_t blocks) {
    if (Cpu().Sha)
        hardware::Sha256Compress(state_, data, blocks);
    else
        CompressSha2(state_, data, blocks);
}

template <size_t Digest>
void TSha2Large<Digest>::Initialize() {
    static constexpr uint64_t start384[] = {0xCBBB9D5DC1059ED8, 0x629A292A367CD507, 0x9159015A3070DD17,
                                            0x152FECD8F70E5939, 0x67332667FFC00B31, 0x8EB44A8768581511,
                                            0xDB0C2E0D64F98FA7, 0x47B5481DBEFA4FA4};
    static constexpr uint64_t start512[] = {0x6A09E667F3BCC908, 0xBB67AE8584CAA73B, 0x3C6EF372FE94F82B,
                                            0xA54FF53A5F1D36F1, 0x510E527FADE682D1, 0x9B05688C2B3E6C1F,
                                            0x1F83D9ABFB41BD6B, 0x5BE0CD19137E2179};
    this->Restart();
    std::memcpy(state_, Digest == 48 ? start384 : start512, sizeof state_);
}

template <size_t Digest>
void TSha2Large<Digest>::Final(std::span<uint8_t> digest) {
    this->Pad(true);
    this->StoreState(digest, state_);
    Initialize();
}

template <size_t Digest>
void TSha2Large<Digest>::Compress(const uint8_t* data, size_t blocks) {
    if (Cpu().Bmi2)
        CompressBmi2(state_, data, blocks);
    else
        CompressSha2(state_, data, blocks);
}

template class TSha2Small<28>;
template class TSha2Small<32>;
template class TSha2Large<48>;
template class TSha2Large<64>;

}  // namespace lumaris
