// One piece of code for two widths of vectors: 4 and 8 lanes of 64 bits, in which the
// processor multiplies 32-bit numbers.
#include <immintrin.h>

#include "crypto/Poly1305.h"

#define INLINE TARGET inline __attribute__((always_inline))

namespace lumaris::hardware {

#define TARGET __attribute__((target("avx2")))
namespace avx2 {
constexpr size_t Lanes = 4;
typedef uint64_t TVector __attribute__((vector_size(32)));
INLINE TVector Multiply(TVector a, TVector b) { return TVector(_mm256_mul_epu32(__m256i(a), __m256i(b))); }
INLINE TVector EvenWords(TVector a, TVector b) { return __builtin_shufflevector(a, b, 0, 4, 2, 6); }
INLINE TVector OddWords(TVector a, TVector b) { return __builtin_shufflevector(a, b, 1, 5, 3, 7); }
#include "crypto/Poly1305Lanes.inc"
}  // namespace avx2

TARGET void Poly1305UpdateAvx2(uint64_t* sum, const uint64_t (*powers)[5], const uint8_t* data, size_t blocks) {
    avx2::Update(sum, powers, data, blocks);
}
#undef TARGET

#define TARGET __attribute__((target("avx512f,avx512bw")))
namespace avx512 {
constexpr size_t Lanes = 8;
typedef uint64_t TVector __attribute__((vector_size(64)));
// The form with a mask: the plain one makes GCC 12 warn about its own header.
INLINE TVector Multiply(TVector a, TVector b) { return TVector(_mm512_maskz_mul_epu32(0xFF, __m512i(a), __m512i(b))); }
INLINE TVector EvenWords(TVector a, TVector b) { return __builtin_shufflevector(a, b, 0, 8, 2, 10, 4, 12, 6, 14); }
INLINE TVector OddWords(TVector a, TVector b) { return __builtin_shufflevector(a, b, 1, 9, 3, 11, 5, 13, 7, 15); }
#include "crypto/Poly1305Lanes.inc"
}  // namespace avx512

TARGET void Poly1305UpdateAvx512(uint64_t* sum, const uint64_t (*powers)[5], const uint8_t* data, size_t blocks) {
    avx512::Update(sum, powers, data, blocks);
}
#undef TARGET

}  // namespace lumaris::hardware
