#include <bit>

#include "crypto/Cpu.h"
#include "crypto/Hash.h"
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

void TSha256::Compress(uint32_t* state, const uint8_t* data, size_t blocks) {
    if (Cpu().Sha) hardware::Sha256Compress(state, data, blocks);
    else CompressSha2(state, data, blocks);
}

void TSha512::Compress(uint64_t* state, const uint8_t* data, size_t blocks) {
    if (Cpu().Bmi2) CompressBmi2(state, data, blocks);
    else CompressSha2(state, data, blocks);
}

}  // namespace lumaris
