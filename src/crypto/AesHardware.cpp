// A round takes several cycles, but a new one can begin in each: eight blocks at a time
// keep the unit busy.
#include "crypto/AesHardware.h"

#include <immintrin.h>

// Lets single functions use the AES instructions without enabling them for the whole build, so
// callers have to check the processor first.
#define TARGET __attribute__((target("aes,sse4.1")))
#define INLINE TARGET inline __attribute__((always_inline))

namespace lumaris::hardware {

namespace {

constexpr size_t Lanes = 8;

// Unaligned access, since callers pass plain byte pointers.
INLINE __m128i LoadBlock(const uint8_t* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
INLINE void StoreBlock(uint8_t* p, __m128i block) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), block); }

template <bool Encode, size_t Count>
INLINE void Run(__m128i* blocks, const uint8_t* keys, int rounds) {
    __m128i key = LoadBlock(keys);
    for (size_t i = 0; i < Count; ++i) blocks[i] = _mm_xor_si128(blocks[i], key);
    // All blocks take one round before any takes the next; they don't depend on each other, so
    // their instructions can overlap.
    for (int round = 1; round < rounds; ++round) {
        key = LoadBlock(keys + 16 * round);
        for (size_t i = 0; i < Count; ++i)
            blocks[i] = Encode ? _mm_aesenc_si128(blocks[i], key) : _mm_aesdec_si128(blocks[i], key);
    }
    // The last round has its own instruction, which leaves out the column mixing.
    key = LoadBlock(keys + 16 * rounds);
    for (size_t i = 0; i < Count; ++i)
        blocks[i] = Encode ? _mm_aesenclast_si128(blocks[i], key) : _mm_aesdeclast_si128(blocks[i], key);
}

template <bool Encode, size_t Count>
INLINE void RunInPlace(uint8_t* data, const uint8_t* keys, int rounds) {
    __m128i blocks[Count];
    for (size_t i = 0; i < Count; ++i) blocks[i] = LoadBlock(data + 16 * i);
    Run<Encode, Count>(blocks, keys, rounds);
    for (size_t i = 0; i < Count; ++i) StoreBlock(data + 16 * i, blocks[i]);
}

template <size_t Count>
INLINE __m128i DecodeCbc(uint8_t* data, __m128i chain, const uint8_t* keys, int rounds) {
    // previous[0] is the incoming chain and previous[i + 1] the ciphertext of block i. They are
    // kept because the plaintext is stored over the same memory.
    __m128i blocks[Count], previous[Count + 1] = {chain};
    for (size_t i = 0; i < Count; ++i) previous[i + 1] = blocks[i] = LoadBlock(data + 16 * i);
    Run<false, Count>(blocks, keys, rounds);
    for (size_t i = 0; i < Count; ++i) StoreBlock(data + 16 * i, _mm_xor_si128(blocks[i], previous[i]));
    return previous[Count];
}

}  // namespace

// The instruction substitutes word 1 of its operand into word 0 of the result; filling all words
// with the input puts it there. The constant is 0 because ExpandKey rotates and adds its own.
TARGET uint32_t AesSubstitute(uint32_t word) {
    return uint32_t(_mm_cvtsi128_si32(_mm_aeskeygenassist_si128(_mm_set1_epi32(int(word)), 0)));
}

TARGET void AesInvertKey(uint8_t* key) { StoreBlock(key, _mm_aesimc_si128(LoadBlock(key))); }

TARGET void AesEncode(uint8_t* data, size_t blocks, const uint8_t* keys, int rounds) {
    // Twenty blocks go as two groups of eight and then four single ones.
    for (; blocks >= Lanes; blocks -= Lanes, data += 16 * Lanes) RunInPlace<true, Lanes>(data, keys, rounds);
    for (; blocks > 0; --blocks, data += 16) RunInPlace<true, 1>(data, keys, rounds);
}

// Expects the reversed keys with the inner ones mixed, since the decoding instruction mixes the
// state before it adds the key.
TARGET void AesDecode(uint8_t* data, size_t blocks, const uint8_t* keys, int rounds) {
    for (; blocks >= Lanes; blocks -= Lanes, data += 16 * Lanes) RunInPlace<false, Lanes>(data, keys, rounds);
    for (; blocks > 0; --blocks, data += 16) RunInPlace<false, 1>(data, keys, rounds);
}

TARGET void AesEncodeCbc(uint8_t* data, size_t blocks, uint8_t* chain, const uint8_t* keys, int rounds) {
    __m128i block = LoadBlock(chain);
    // Each block needs the ciphertext before it, so encoding can't work on several at a time.
    for (; blocks > 0; --blocks, data += 16) {
        block = _mm_xor_si128(block, LoadBlock(data));
        Run<true, 1>(&block, keys, rounds);
        StoreBlock(data, block);
    }
    // The last ciphertext block lets the next call continue the chain; with no blocks the chain
    // stays the same.
    StoreBlock(chain, block);
}

TARGET void AesDecodeCbc(uint8_t* data, size_t blocks, uint8_t* chain, const uint8_t* keys, int rounds) {
    __m128i previous = LoadBlock(chain);
    // Unlike encoding, all ciphertext is known beforehand, so eight blocks can be decoded together
    // and XORed with their predecessors afterwards.
    for (; blocks >= Lanes; blocks -= Lanes, data += 16 * Lanes)
        previous = DecodeCbc<Lanes>(data, previous, keys, rounds);
    for (; blocks > 0; --blocks, data += 16) previous = DecodeCbc<1>(data, previous, keys, rounds);
    StoreBlock(chain, previous);
}

}  // namespace lumaris::hardware
