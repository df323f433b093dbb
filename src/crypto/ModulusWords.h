// The loops beneath TModulus. N is the number of words, known to the compiler, or 0 for
// `words` of them. All arguments are below n; the result may be any of them.
#pragma once

#include <immintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "crypto/CryptoUtil.h"

namespace lumaris {

using TWord = unsigned long long;  // as the processor's intrinsics want it

// r = a + (b & mask) or a - (b & mask); returns the carry.
template <bool Add>
inline unsigned char AddWithCarry(uint64_t* r, const uint64_t* a, const uint64_t* b, uint64_t mask, size_t words) {
    unsigned char carry = 0;
#pragma GCC unroll 16
    for (size_t i = 0; i < words; ++i) {
        TWord word;
        carry = Add ? _addcarry_u64(carry, a[i], b[i] & mask, &word) : _subborrow_u64(carry, a[i], b[i] & mask, &word);
        r[i] = word;
    }
    return carry;
}

// r = a - n when that isn't negative or `carry` stands above a, else a.
template <size_t N>
inline void ReduceWords(uint64_t* r, const uint64_t* a, uint64_t carry, const uint64_t* n, size_t words) {
    if (N) words = N;
    unsigned char borrow = 0;
    TWord unused;
#pragma GCC unroll 16
    for (size_t i = 0; i < words; ++i) borrow = _subborrow_u64(borrow, a[i], n[i], &unused);
    // Subtracts either n or 0. (Choosing one of two results would make the compiler read words
    // back as vectors, which waits for the memory.)
    AddWithCarry<false>(r, a, n, 0 - (carry | (borrow ^ 1)), words);
}

template <size_t N>
inline void AddWords(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* n, size_t words = N) {
    if (N) words = N;
    uint64_t carry = AddWithCarry<true>(r, a, b, ~uint64_t(0), words);
    ReduceWords<N>(r, r, carry, n, words);
}

template <size_t N>
inline void SubtractWords(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* n, size_t words = N) {
    if (N) words = N;
    uint64_t borrow = AddWithCarry<false>(r, a, b, ~uint64_t(0), words);
    AddWithCarry<true>(r, r, n, 0 - borrow, words);
}

// A sum of products, three words long.
struct TProductSum {
    uint64_t Low = 0, Middle = 0, High = 0;

    inline __attribute__((always_inline)) void Add(uint64_t a, uint64_t b) {
        asm("mulq %[b]\n\t"
            "addq %%rax, %[low]\n\t"
            "adcq %%rdx, %[middle]\n\t"
            "adcq $0, %[high]"
            : [low] "+&r"(Low), [middle] "+&r"(Middle), [high] "+&r"(High), "+&a"(a)
            : [b] "rm"(b)
            : "rdx", "cc");
    }
    inline void AddTwice(const TProductSum& other) {
        unsigned char carry = 0;
        TWord low, middle;
        carry = _addcarry_u64(0, Low, other.Low << 1, &low);
        carry = _addcarry_u64(carry, Middle, other.Middle << 1 | other.Low >> 63, &middle);
        Low = low, Middle = middle;
        High += (other.High << 1 | other.Middle >> 63) + carry;
    }
    inline uint64_t Shift() {
        uint64_t word = Low;
        Low = Middle, Middle = High, High = 0;
        return word;
    }
};

// r = a * b / 2^(64 * words) mod n, with `inverse` = -1/n mod 2^64. Square tells that b is a:
// half of the products then come twice.
//
// Column by column, the lowest first: all products that end in one word of the result are
// added up. For the lower half `m` is chosen such that adding m * n leaves zeros there.
template <size_t N, bool Square = false>
inline void MultiplyWords(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* n, uint64_t inverse,
                          size_t words = N) {
    constexpr size_t usual = 128;  // numbers of 8192 bits
    if (N) words = N;
    uint64_t local[N ? N : usual];
    std::vector<uint64_t, TWipingAllocator<uint64_t>> large;
    uint64_t* m = local;
    if (N == 0 && words > usual) {
        large.resize(words);
        m = large.data();
    }
    TProductSum sum;
    // The products of column i whose first word is `first` to `last` - 1.
    auto add = [&](const uint64_t* x, const uint64_t* y, size_t i, size_t first, size_t last)
        __attribute__((always_inline)) {
#pragma GCC unroll 16
        for (size_t j = first; j < last; ++j) sum.Add(x[j], y[i - j]);
    };
    auto addOwn = [&](size_t i, size_t first, size_t last) __attribute__((always_inline)) {
        if (!Square) return add(a, b, i, first, last);
        TProductSum half;
#pragma GCC unroll 16
        for (size_t j = first; 2 * j < i; ++j) half.Add(a[j], a[i - j]);
        sum.AddTwice(half);
        if (i % 2 == 0) sum.Add(a[i / 2], a[i / 2]);
    };
#pragma GCC unroll 16
    for (size_t i = 0; i < words; ++i) {
        addOwn(i, 0, i + 1);
        add(m, n, i, 0, i);
        m[i] = sum.Low * inverse;
        sum.Add(m[i], n[0]);
        sum.Shift();
    }
    // Column i needs m from i - words + 1 on: the words below make room for the result.
#pragma GCC unroll 16
    for (size_t i = words; i < 2 * words - 1; ++i) {
        addOwn(i, i - words + 1, words);
        add(m, n, i, i - words + 1, words);
        m[i - words] = sum.Shift();
    }
    m[words - 1] = sum.Shift();
    ReduceWords<N>(r, m, sum.Low, n, words);
}

// The same for the prime of P-256, 2^256 - 2^224 + 2^192 + 2^96 - 1: its products are mostly
// shifts.
inline void MultiplyP256(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* n) {
    uint64_t t[8];
    TProductSum sum;
#pragma GCC unroll 7
    for (size_t i = 0; i < 7; ++i) {
#pragma GCC unroll 4
        for (size_t j = i < 4 ? 0 : i - 3; j < (i < 4 ? i + 1 : 4); ++j) sum.Add(a[j], b[i - j]);
        t[i] = sum.Shift();
    }
    t[7] = sum.Shift();
    unsigned char top = 0;
#pragma GCC unroll 4
    for (size_t i = 0; i < 4; ++i) {
        // Adding t[i] times the prime makes a zero of t[i].
        uint64_t m = t[i];
        unsigned __int128 high = static_cast<unsigned __int128>(m) * 0xFFFFFFFF00000001;
        const uint64_t addends[4] = {m << 32, m >> 32, uint64_t(high), uint64_t(high >> 64) + top};
        top = AddWithCarry<true>(t + i + 1, t + i + 1, addends, ~uint64_t(0), 4);
    }
    ReduceWords<4>(r, t + 4, top, n, 4);
}

}  // namespace lumaris
