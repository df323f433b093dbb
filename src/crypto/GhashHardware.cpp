// Carry-less products by the processor. Eight blocks are multiplied by the key's powers 8 to
// 1 and added before the sum is reduced once.
//
// The powers are kept multiplied by x. That makes up for GCM's reversed order of bits, and
// allows the reduction from below: two products with the polynomial's constant.
#include <immintrin.h>

#include "crypto/Ghash.h"

#define TARGET __attribute__((target("pclmul,sse4.1")))
#define INLINE TARGET inline __attribute__((always_inline))

namespace lumaris::hardware {

namespace {

INLINE __m128i Get(const uint64_t* number) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(number)); }
INLINE void Put(uint64_t* number, __m128i value) { _mm_storeu_si128(reinterpret_cast<__m128i*>(number), value); }

struct TProduct {
    __m128i Low, Middle, High;
};

INLINE void Add(TProduct& sum, __m128i a, __m128i b) {
    sum.Low = _mm_xor_si128(sum.Low, _mm_clmulepi64_si128(a, b, 0x00));
    sum.High = _mm_xor_si128(sum.High, _mm_clmulepi64_si128(a, b, 0x11));
    sum.Middle =
        _mm_xor_si128(sum.Middle, _mm_xor_si128(_mm_clmulepi64_si128(a, b, 0x01), _mm_clmulepi64_si128(a, b, 0x10)));
}

INLINE __m128i Reduce(const TProduct& sum) {
    const __m128i polynomial = _mm_set_epi64x(int64_t(0xC200000000000000), 1);
    __m128i low = _mm_xor_si128(sum.Low, _mm_slli_si128(sum.Middle, 8));
    __m128i high = _mm_xor_si128(sum.High, _mm_srli_si128(sum.Middle, 8));
    for (int i = 0; i < 2; ++i) {
        __m128i folded = _mm_clmulepi64_si128(low, polynomial, 0x10);
        low = _mm_xor_si128(_mm_shuffle_epi32(low, 0x4E), folded);
    }
    return _mm_xor_si128(high, low);
}

}  // namespace

TARGET void GhashPowers(const uint64_t* key, uint64_t (*powers)[2]) {
    uint64_t carry = 0 - (key[1] >> 63);
    powers[0][0] = key[0] << 1 ^ (carry & 1);
    powers[0][1] = (key[1] << 1 | key[0] >> 63) ^ (carry & 0xC200000000000000);
    __m128i first = Get(powers[0]), power = first;
    for (size_t i = 1; i < TGhash::Powers; ++i) {
        TProduct product{};
        Add(product, power, first);
        power = Reduce(product);
        Put(powers[i], power);
    }
}

TARGET void GhashUpdate(uint64_t* sum, const uint64_t (*powers)[2], const uint8_t* data, size_t blocks) {
    const __m128i reversed = _mm_set_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    __m128i total = Get(sum);
    while (blocks > 0) {
        size_t count = blocks < TGhash::Powers ? blocks : TGhash::Powers;
        TProduct product{};
        for (size_t i = 0; i < count; ++i, data += 16) {
            __m128i block = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data)), reversed);
            if (i == 0) block = _mm_xor_si128(block, total);
            Add(product, block, Get(powers[count - 1 - i]));
        }
        total = Reduce(product);
        blocks -= count;
    }
    Put(sum, total);
}

}  // namespace lumaris::hardware
