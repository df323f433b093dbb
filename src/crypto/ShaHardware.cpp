// Each instruction does two (SHA-256) or four (SHA-1) steps. Four vectors hold the last 16
// words of the schedule; `message[i]` is replaced by the words that come 16 later.
#include "crypto/ShaHardware.h"

#include <immintrin.h>

// Allows these instructions in single functions, whatever processor the rest is compiled for.
#define TARGET __attribute__((target("sha,sse4.1")))
#define INLINE TARGET inline __attribute__((always_inline))

namespace lumaris::hardware {

namespace {

constexpr uint64_t RoundConstants[80] = {
#include "crypto/Sha2Constants.inc"
};
struct TConstants {
    alignas(16) uint32_t Word[64];
};
constexpr TConstants Constants = [] {
    TConstants result{};
    for (int i = 0; i < 64; ++i) result.Word[i] = uint32_t(RoundConstants[i] >> 32);
    return result;
}();

// Unaligned, for neither the state nor the data has to begin at a multiple of 16.
INLINE __m128i Get(const void* p) { return _mm_loadu_si128(static_cast<const __m128i*>(p)); }
INLINE void Put(void* p, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(p), value); }

// The steps of SHA-1 come in four kinds of five times four.
template <int Kind>
INLINE void Sha1Steps(__m128i& abcd, __m128i& e, __m128i& previous, __m128i* message, int first, int count) {
    for (int i = first; i < first + count; ++i) {
        // `i` counts groups of four steps. At i = 5, slot 1 still holds words 4 to 7 and receives
        // words 20 to 23.
        __m128i& word = message[i & 3];
        if (i >= 4) {
            // For word t, msg1 joins words t-16 and t-14, the XOR adds t-8, and msg2 adds t-3 and
            // rotates by 1.
            __m128i next = _mm_sha1msg1_epu32(word, message[(i + 1) & 3]);
            next = _mm_xor_si128(next, message[(i + 2) & 3]);
            word = _mm_sha1msg2_epu32(next, message[(i + 3) & 3]);
        }
        // After four steps, e is the a of four steps before, rotated by 30. So it comes from
        // `previous`, which must be saved before abcd changes; only the first group has e at hand.
        e = i == 0 ? _mm_add_epi32(e, word) : _mm_sha1nexte_epu32(previous, word);
        previous = abcd;
        abcd = _mm_sha1rnds4_epu32(abcd, e, Kind);
    }
}

}  // namespace

TARGET void Sha1Compress(uint32_t* state, const uint8_t* data, size_t blocks) {
    // Reverses all 16 bytes: this turns big-endian words into numbers and also puts the first word
    // into the highest lane, where SHA-1 wants it.
    const __m128i reversed = _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    __m128i abcd = _mm_shuffle_epi32(Get(state), 0x1B), e = _mm_set_epi32(int(state[4]), 0, 0, 0);
    for (; blocks > 0; --blocks, data += 64) {
        __m128i message[4], startAbcd = abcd, startE = e, previous = abcd;
        for (int i = 0; i < 4; ++i) message[i] = _mm_shuffle_epi8(Get(data + 16 * i), reversed);
        Sha1Steps<0>(abcd, e, previous, message, 0, 5);
        Sha1Steps<1>(abcd, e, previous, message, 5, 5);
        Sha1Steps<2>(abcd, e, previous, message, 10, 5);
        Sha1Steps<3>(abcd, e, previous, message, 15, 5);
        // Rotates the last e into place and adds the block's starting value at once.
        e = _mm_sha1nexte_epu32(previous, startE);
        abcd = _mm_add_epi32(abcd, startAbcd);
    }
    Put(state, _mm_shuffle_epi32(abcd, 0x1B));
    state[4] = uint32_t(_mm_extract_epi32(e, 3));
}

TARGET void Sha256Compress(uint32_t* state, const uint8_t* data, size_t blocks) {
    // Swaps the bytes within each word only, as SHA-256 wants the first word in the lowest lane.
    const __m128i reversed = _mm_set_epi8(12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3);
    // The instructions want the words as ABEF and CDGH.
    __m128i cdab = _mm_shuffle_epi32(Get(state), 0xB1), efgh = _mm_shuffle_epi32(Get(state + 4), 0x1B);
    // Names read from the highest lane down. The low half of cdab (a, b) joins the high half of
    // efgh (e, f); the blend puts c, d above g, h.
    __m128i abef = _mm_alignr_epi8(cdab, efgh, 8), cdgh = _mm_blend_epi16(efgh, cdab, 0xF0);
    for (; blocks > 0; --blocks, data += 64) {
        __m128i message[4], startAbef = abef, startCdgh = cdgh;
        for (int i = 0; i < 4; ++i) message[i] = _mm_shuffle_epi8(Get(data + 16 * i), reversed);
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) {
            __m128i& word = message[i & 3];
            if (i >= 4) {
                __m128i next = _mm_sha256msg1_epu32(word, message[(i + 1) & 3]);
                // The shift by one word yields words t-7: for 16 to 19 these are 9 to 12.
                next = _mm_add_epi32(next, _mm_alignr_epi8(message[(i + 3) & 3], message[(i + 2) & 3], 4));
                word = _mm_sha256msg2_epu32(next, message[(i + 3) & 3]);
            }
            __m128i sum = _mm_add_epi32(word, Get(Constants.Word + 4 * i));
            // Two steps make the old abef the new cdgh, so the result goes into the other
            // variable. The second call swaps the roles back, using the upper two sums, which the
            // shuffle moves down.
            cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
            abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0E));
        }
        abef = _mm_add_epi32(abef, startAbef);
        cdgh = _mm_add_epi32(cdgh, startCdgh);
    }
    __m128i feba = _mm_shuffle_epi32(abef, 0x1B), dchg = _mm_shuffle_epi32(cdgh, 0xB1);
    Put(state, _mm_blend_epi16(feba, dchg, 0xF0));
    Put(state + 4, _mm_alignr_epi8(dchg, feba, 8));
}

}  // namespace lumaris::hardware
