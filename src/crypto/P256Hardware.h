// The products of MultiplyP256 for processors with MULX, ADCX and ADOX: these leave the flags
// alone, or use one each, so that two sums with their carries run side by side.
#pragma once

#include <cstdint>

namespace lumaris {

// Names: r0 to r7 hold the product, x and y parts of it. "a" and "b" are the factors' addresses.
// clang-format off

// Adds a[j] * rdx at two neighbouring words.
#define LUMARIS_ADD(j, low, high) \
    "mulxq 8*" #j "(%[a]), %[x], %[y]\n\t" \
    "adcxq %[x], %[" #low "]\n\t" \
    "adoxq %[y], %[" #high "]\n\t"

// Adds a * b[i]; the sum's highest word is new.
#define LUMARIS_ROW(i, r0, r1, r2, r3, r4) \
    "movq 8*" #i "(%[b]), %%rdx\n\t" \
    "xorl %k[" #r4 "], %k[" #r4 "]\n\t" \
    LUMARIS_ADD(0, r0, r1) LUMARIS_ADD(1, r1, r2) LUMARIS_ADD(2, r2, r3) LUMARIS_ADD(3, r3, r4) \
    "movl $0, %k[x]\n\t" \
    "adcxq %[x], %[" #r4 "]\n\t"

// Adding r0 times the prime makes a zero of r0, which then takes the sum's new highest word.
#define LUMARIS_REDUCE(r0, r1, r2, r3) \
    "movq %[" #r0 "], %%rdx\n\t" \
    "movq %[" #r0 "], %[x]\n\t" \
    "shlq $32, %[x]\n\t" \
    "shrq $32, %[" #r0 "]\n\t" \
    "addq %[x], %[" #r1 "]\n\t" \
    "adcq %[" #r0 "], %[" #r2 "]\n\t" \
    "mulxq %[p3], %[x], %[" #r0 "]\n\t" \
    "adcq %[x], %[" #r3 "]\n\t" \
    "adcq $0, %[" #r0 "]\n\t"

// Joins the reduced half with the upper one, and subtracts the prime when that isn't negative.
#define LUMARIS_FINISH \
    LUMARIS_REDUCE(r0, r1, r2, r3) LUMARIS_REDUCE(r1, r2, r3, r0) \
    LUMARIS_REDUCE(r2, r3, r0, r1) LUMARIS_REDUCE(r3, r0, r1, r2) \
    "xorl %k[x], %k[x]\n\t" \
    "addq %[r0], %[r4]\n\t  adcq %[r1], %[r5]\n\t  adcq %[r2], %[r6]\n\t  adcq %[r3], %[r7]\n\t  adcq $0, %[x]\n\t" \
    "movq %[r4], %[r0]\n\t  movq %[r5], %[r1]\n\t  movq %[r6], %[r2]\n\t  movq %[r7], %[r3]\n\t" \
    "subq $-1, %[r0]\n\t  sbbq %[p1], %[r1]\n\t  sbbq $0, %[r2]\n\t  sbbq %[p3], %[r3]\n\t  sbbq $0, %[x]\n\t" \
    "cmovcq %[r4], %[r0]\n\t  cmovcq %[r5], %[r1]\n\t  cmovcq %[r6], %[r2]\n\t  cmovcq %[r7], %[r3]\n\t"

// clang-format on

constexpr uint64_t P256Word1 = 0xFFFFFFFF, P256Word3 = 0xFFFFFFFF00000001;

inline __attribute__((always_inline)) void MultiplyP256Hardware(uint64_t* r, const uint64_t* a, const uint64_t* b) {
    uint64_t r0, r1, r2, r3, r4, r5, r6, r7, x, y;
    asm("movq (%[b]), %%rdx\n\t"
        "mulxq (%[a]), %[r0], %[r1]\n\t"
        "mulxq 8(%[a]), %[x], %[r2]\n\t addq %[x], %[r1]\n\t"
        "mulxq 16(%[a]), %[x], %[r3]\n\t adcq %[x], %[r2]\n\t"
        "mulxq 24(%[a]), %[x], %[r4]\n\t adcq %[x], %[r3]\n\t adcq $0, %[r4]\n\t"  //
        LUMARIS_ROW(1, r1, r2, r3, r4, r5) LUMARIS_ROW(2, r2, r3, r4, r5, r6) LUMARIS_ROW(3, r3, r4, r5, r6, r7)
            LUMARIS_FINISH
        : [r0] "=&r"(r0), [r1] "=&r"(r1), [r2] "=&r"(r2), [r3] "=&r"(r3), [r4] "=&r"(r4), [r5] "=&r"(r5),
          [r6] "=&r"(r6), [r7] "=&r"(r7), [x] "=&r"(x), [y] "=&r"(y)
        : [a] "r"(a), [b] "r"(b), [p1] "m"(P256Word1), [p3] "m"(P256Word3)
        : "rdx", "cc", "memory");
    r[0] = r0, r[1] = r1, r[2] = r2, r[3] = r3;
}

// The products of different words come twice.
inline __attribute__((always_inline)) void SquareP256Hardware(uint64_t* r, const uint64_t* a) {
    uint64_t r0, r1, r2, r3, r4, r5, r6, r7, x, y;
    asm("movq (%[a]), %%rdx\n\t"
        "mulxq 8(%[a]), %[r1], %[r2]\n\t"
        "mulxq 16(%[a]), %[x], %[r3]\n\t addq %[x], %[r2]\n\t"
        "mulxq 24(%[a]), %[x], %[r4]\n\t adcq %[x], %[r3]\n\t adcq $0, %[r4]\n\t"
        "movq 8(%[a]), %%rdx\n\t xorl %k[r5], %k[r5]\n\t"
        "mulxq 16(%[a]), %[x], %[y]\n\t adcxq %[x], %[r3]\n\t adoxq %[y], %[r4]\n\t"
        "mulxq 24(%[a]), %[x], %[y]\n\t adcxq %[x], %[r4]\n\t adoxq %[y], %[r5]\n\t"
        "movl $0, %k[r7]\n\t adcxq %[r7], %[r5]\n\t"
        "movq 16(%[a]), %%rdx\n\t"
        "mulxq 24(%[a]), %[x], %[r6]\n\t addq %[x], %[r5]\n\t adcq $0, %[r6]\n\t"
        // Twice the sum, while the squares are added.
        "movq (%[a]), %%rdx\n\t xorl %k[r7], %k[r7]\n\t"
        "mulxq %%rdx, %[r0], %[y]\n\t adcxq %[r1], %[r1]\n\t adoxq %[y], %[r1]\n\t"
        "movq 8(%[a]), %%rdx\n\t"
        "mulxq %%rdx, %[x], %[y]\n\t adcxq %[r2], %[r2]\n\t adoxq %[x], %[r2]\n\t"
        "adcxq %[r3], %[r3]\n\t adoxq %[y], %[r3]\n\t"
        "movq 16(%[a]), %%rdx\n\t"
        "mulxq %%rdx, %[x], %[y]\n\t adcxq %[r4], %[r4]\n\t adoxq %[x], %[r4]\n\t"
        "adcxq %[r5], %[r5]\n\t adoxq %[y], %[r5]\n\t"
        "movq 24(%[a]), %%rdx\n\t"
        "mulxq %%rdx, %[x], %[y]\n\t adcxq %[r6], %[r6]\n\t adoxq %[x], %[r6]\n\t"
        "adcxq %[r7], %[r7]\n\t adoxq %[y], %[r7]\n\t"  //
        LUMARIS_FINISH
        : [r0] "=&r"(r0), [r1] "=&r"(r1), [r2] "=&r"(r2), [r3] "=&r"(r3), [r4] "=&r"(r4), [r5] "=&r"(r5),
          [r6] "=&r"(r6), [r7] "=&r"(r7), [x] "=&r"(x), [y] "=&r"(y)
        : [a] "r"(a), [p1] "m"(P256Word1), [p3] "m"(P256Word3)
        : "rdx", "cc", "memory");
    r[0] = r0, r[1] = r1, r[2] = r2, r[3] = r3;
}

#undef LUMARIS_ADD
#undef LUMARIS_ROW
#undef LUMARIS_REDUCE
#undef LUMARIS_FINISH

}  // namespace lumaris
