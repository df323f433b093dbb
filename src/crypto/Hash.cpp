/*
 * Implements MD5, SHA-1 and four sizes of SHA-2, together with the THashAlgorithm calls that
 * return a digest as TBytes. In each class Initialize loads the start values, Compress mixes whole
 * blocks into state_, and Final pads, writes out the state and calls Initialize again for the next
 * message. The SHA-2 classes share CompressSha2, which takes from TSha2 whatever depends on the
 * width of a word.
 */
#include "crypto/Hash.h"

#include <array>
#include <bit>
#include <cmath>

namespace lumaris {

TBytes THashAlgorithm::Final() {
    TBytes digest(HashSize());
    Final(std::span(digest));
    return digest;
}

// Initialize is not called first, so bytes given to Update earlier count as the start of this
// message.
TBytes THashAlgorithm::ComputeHash(TByteView message) {
    Update(message);
    return Final();
}

namespace {

// The state as big-endian bytes, as many as the digest holds.
template <class Word>
void StoreState(std::span<uint8_t> digest, const Word* state) {
    // The digest's size sets the end, not the state's: 28 bytes with 32-bit words take seven of
    // the eight words.
    for (size_t i = 0; i < digest.size(); i += sizeof(Word)) {
        uint8_t word[sizeof(Word)];
        StoreBE<Word>(word, state[i / sizeof(Word)]);
        // The last word may fit only in part: for 28 bytes of 64-bit words, i = 24 leaves room for
        // 4 bytes, the upper half of the word.
        std::memcpy(digest.data() + i, word, std::min(sizeof word, digest.size() - i));
    }
}

// The first 64 bits of the fractions of the cube roots of the first 80 primes: the
// round constants of SHA-2. The smaller hashes use their upper halves.
constexpr uint64_t RoundConstants[80] = {
#include "crypto/Sha2Constants.inc"
};

}  // namespace

void THash_MD5::Initialize() {
    Restart();
    state_[0] = 0x67452301, state_[1] = 0xEFCDAB89, state_[2] = 0x98BADCFE, state_[3] = 0x10325476;
}

void THash_MD5::Final(std::span<uint8_t> digest) {
    Pad(false);
    // MD5 stores its words low byte first, so on a little-endian processor they are copied as they
    // stand. The whole state is copied whatever digest.size() is, so the span needs room for it.
    std::memcpy(digest.data(), state_, sizeof state_);
    Initialize();
}

void THash_MD5::Compress(const uint8_t* data, size_t blocks) {
    static constexpr uint8_t shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    // 2^32 times the sine of 1, 2, ... 64.
    static const auto constants = [] {
        std::array<uint32_t, 64> result;
        for (size_t i = 0; i < 64; ++i) result[i] = uint32_t(std::floor(std::fabs(std::sin(double(i + 1))) * 0x1p32));
        return result;
    }();
    for (; blocks > 0; --blocks, data += 64) {
        uint32_t a = state_[0], b = state_[1], c = state_[2], d = state_[3];
        for (uint32_t i = 0; i < 64; ++i) {
            uint32_t f, word;
            // Each round reads all 16 words once, in an order of its own. In the second, i = 16
            // gives word 81 % 16 = 1 and i = 17 gives 86 % 16 = 6.
            switch (i / 16) {
                case 0: f = (b & c) | (~b & d), word = i; break;
                case 1: f = (d & b) | (~d & c), word = (5 * i + 1) % 16; break;
                case 2: f = b ^ c ^ d, word = (3 * i + 5) % 16; break;
                default: f = c ^ (b | ~d), word = 7 * i % 16;
            }
            // The sum has to be complete before the variables move on, since a is overwritten
            // next.
            f += a + constants[i] + Load<uint32_t>(data + 4 * word);
            a = d, d = c, c = b;
            // b still has its old value here, which c has just received as well.
            b += std::rotl(f, shifts[i / 16][i % 4]);
        }
        // Adding to the old state chains the blocks, and keeps the steps from simply being run
        // backwards.
        state_[0] += a, state_[1] += b, state_[2] += c, state_[3] += d;
    }
}

void THash_SHA1::Initialize() {
    Restart();
    state_[0] = 0x67452301, state_[1] = 0xEFCDAB89, state_[2] = 0x98BADCFE, state_[3] = 0x10325476, state_[4] = 0xC3D2E1F0;
}

void THash_SHA1::Final(std::span<uint8_t> digest) {
    Pad(true);
    StoreState(digest, state_);
    Initialize();
}

void THash_SHA1::Compress(const uint8_t* data, size_t blocks) {
    for (; blocks > 0; --blocks, data += 64) {
        uint32_t w[80];
        for (int i = 0; i < 16; ++i) w[i] = LoadBE<uint32_t>(data + 4 * i);
        // Each word needs those 3 to 16 places before it, so the table is filled upwards from the
        // 16 words of the block.
        for (int i = 16; i < 80; ++i) w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
        uint32_t a = state_[0], b = state_[1], c = state_[2], d = state_[3], e = state_[4];
        auto round = [&](uint32_t f, uint32_t k, uint32_t word) {
            // Worked out before the shift below, which overwrites a and e.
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

namespace {

// Both sizes of SHA-2 are one algorithm with other widths, rounds and rotations.
template <class Word>
struct TSha2;
template <>
struct TSha2<uint32_t> {
    static constexpr int Rounds = 64;
    static uint32_t Constant(int i) { return uint32_t(RoundConstants[i] >> 32); }
    static uint32_t Big0(uint32_t x) { return std::rotr(x, 2) ^ std::rotr(x, 13) ^ std::rotr(x, 22); }
    static uint32_t Big1(uint32_t x) { return std::rotr(x, 6) ^ std::rotr(x, 11) ^ std::rotr(x, 25); }
    // The last term is a plain shift, not a rotation, and binds tighter than the xor: its low bits
    // are lost. The same holds for Small1.
    static uint32_t Small0(uint32_t x) { return std::rotr(x, 7) ^ std::rotr(x, 18) ^ x >> 3; }
    static uint32_t Small1(uint32_t x) { return std::rotr(x, 17) ^ std::rotr(x, 19) ^ x >> 10; }
};
template <>
struct TSha2<uint64_t> {
    static constexpr int Rounds = 80;
    static uint64_t Constant(int i) { return RoundConstants[i]; }
    static uint64_t Big0(uint64_t x) { return std::rotr(x, 28) ^ std::rotr(x, 34) ^ std::rotr(x, 39); }
    static uint64_t Big1(uint64_t x) { return std::rotr(x, 14) ^ std::rotr(x, 18) ^ std::rotr(x, 41); }
    static uint64_t Small0(uint64_t x) { return std::rotr(x, 1) ^ std::rotr(x, 8) ^ x >> 7; }
    static uint64_t Small1(uint64_t x) { return std::rotr(x, 19) ^ std::rotr(x, 61) ^ x >> 6; }
};

// The word's width also sets the block: 64 bytes for uint32_t, 128 for uint64_t. All sums wrap at
// that width, as SHA-2 requires.
template <class Word>
void CompressSha2(Word* state, const uint8_t* data, size_t blocks) {
    using S = TSha2<Word>;
    for (; blocks > 0; --blocks, data += 16 * sizeof(Word)) {
        Word w[S::Rounds];
        for (size_t i = 0; i < 16; ++i) w[i] = LoadBE<Word>(data + sizeof(Word) * i);
        for (int i = 16; i < S::Rounds; ++i) w[i] = S::Small1(w[i - 2]) + w[i - 7] + S::Small0(w[i - 15]) + w[i - 16];
        Word v[8];
        std::memcpy(v, state, sizeof v);
        for (int i = 0; i < S::Rounds; ++i) {
            // Both sums are taken from the old v, before any of its words moves.
            Word t1 = v[7] + S::Big1(v[4]) + ((v[4] & v[5]) ^ (~v[4] & v[6])) + S::Constant(i) + w[i];
            Word t2 = S::Big0(v[0]) + ((v[0] & v[1]) ^ (v[0] & v[2]) ^ (v[1] & v[2]));
            // Moved from the end to the front, so that each word is read before it is replaced;
            // v[3] must still be the old one when t1 is added.
            v[7] = v[6], v[6] = v[5], v[5] = v[4], v[4] = v[3] + t1;
            v[3] = v[2], v[2] = v[1], v[1] = v[0], v[0] = t1 + t2;
        }
        for (int i = 0; i < 8; ++i) state[i] += v[i];
    }
}

}  // namespace

template <size_t Digest>
void TSha2Small<Digest>::Initialize() {
    static constexpr uint32_t start224[] = {0xC1059ED8, 0x367CD507, 0x3070DD17, 0xF70E5939, 0xFFC00B31, 0x68581511, 0x64F98FA7, 0xBEFA4FA4};
    static constexpr uint32_t start256[] = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
    this->Restart();
    // Only the start values and the length of the digest tell the two sizes apart; the rounds are
    // the same.
    std::memcpy(state_, Digest == 28 ? start224 : start256, sizeof state_);
}

template <size_t Digest>
void TSha2Small<Digest>::Final(std::span<uint8_t> digest) {
    this->Pad(true);
    StoreState(digest, state_);
    Initialize();
}

template <size_t Digest>
void TSha2Small<Digest>::Compress(const uint8_t* data, size_t blocks) { CompressSha2(state_, data, blocks); }

template <size_t Digest>
void TSha2Large<Digest>::Initialize() {
    static constexpr uint64_t start384[] = {0xCBBB9D5DC1059ED8, 0x629A292A367CD507, 0x9159015A3070DD17, 0x152FECD8F70E5939,
                                            0x67332667FFC00B31, 0x8EB44A8768581511, 0xDB0C2E0D64F98FA7, 0x47B5481DBEFA4FA4};
    static constexpr uint64_t start512[] = {0x6A09E667F3BCC908, 0xBB67AE8584CAA73B, 0x3C6EF372FE94F82B, 0xA54FF53A5F1D36F1,
                                            0x510E527FADE682D1, 0x9B05688C2B3E6C1F, 0x1F83D9ABFB41BD6B, 0x5BE0CD19137E2179};
    this->Restart();
    std::memcpy(state_, Digest == 48 ? start384 : start512, sizeof state_);
}

template <size_t Digest>
void TSha2Large<Digest>::Final(std::span<uint8_t> digest) {
    this->Pad(true);
    // With a Digest of 48 this writes six of the eight words.
    StoreState(digest, state_);
    Initialize();
}

template <size_t Digest>
void TSha2Large<Digest>::Compress(const uint8_t* data, size_t blocks) { CompressSha2(state_, data, blocks); }

// The bodies of these templates stand in this file, so code elsewhere can link only with the sizes
// named here. A new size needs its own line, and its own start values in Initialize.
template class TSha2Small<28>;
template class TSha2Small<32>;
template class TSha2Large<48>;
template class TSha2Large<64>;

}  // namespace lumaris
