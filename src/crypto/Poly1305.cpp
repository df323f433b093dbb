// sum = (sum + block) * key mod 2^130 - 5 for each block. Two blocks at a time are
// (sum + first) * key^2 + second * key: the processor works on both products at once.
#include "crypto/Poly1305.h"

#include <algorithm>

#include "crypto/Cpu.h"
#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {

using TWide = unsigned __int128;
constexpr uint64_t Mask44 = (uint64_t(1) << 44) - 1, Mask42 = (uint64_t(1) << 42) - 1;
constexpr uint64_t Mask26 = (uint64_t(1) << 26) - 1;
constexpr uint64_t BlockTop = uint64_t(1) << 40;  // 2^128 in the third part

// Cuts 16 bytes, given as two words, into 44 + 44 + 40 bits. `top` goes above them in the third
// part, at 88 + 40 = 128.
inline void Split(uint64_t low, uint64_t high, uint64_t top, uint64_t* parts) {
    parts[0] = low & Mask44;
    parts[1] = (low >> 44 | high << 20) & Mask44;
    parts[2] = high >> 24 | top;
}

// From parts of 44, 44 and 42 bits, of which the middle one may be a little longer, to five of
// 26; and back from parts of any length below 40 bits.
void Widen(const uint64_t* parts, uint64_t* five) {
    // `rest` starts at bit 26, so the second part goes 44 - 26 = 18 places up; later it starts at
    // 78, and the third goes up 88 - 78 = 10.
    uint64_t rest = (parts[0] >> 26) + (parts[1] << 18);
    five[0] = parts[0] & Mask26;
    five[1] = rest & Mask26;
    five[2] = rest >> 26 & Mask26;
    rest = (rest >> 52) + (parts[2] << 10);
    five[3] = rest & Mask26;
    five[4] = rest >> 26;
}
void Narrow(uint64_t* five, uint64_t* parts) {
    for (int i = 0; i < 4; ++i) {
        five[i + 1] += five[i] >> 26;
        five[i] &= Mask26;
    }
    uint64_t rest = five[0] + (five[1] << 26);
    parts[0] = rest & Mask44;
    rest = (rest >> 44) + (five[2] << 8) + (five[3] << 34);
    parts[1] = rest & Mask44;
    rest = (rest >> 44) + (five[4] << 16);
    parts[2] = rest & Mask42;
    // The bits from 2^130 on return fivefold, as 2^130 is 5 modulo the prime. This may leave the
    // first part slightly above 44 bits.
    parts[0] += (rest >> 42) * 5;
}

}  // namespace

TPoly1305::~TPoly1305() { SecureZero(this, sizeof *this); }

void TPoly1305::TFactor::Set(uint64_t a, uint64_t b, uint64_t c) {
    uint64_t parts[] = {a, b, c};
    for (int i = 0; i < 3; ++i) {
        Part[i] = parts[i];
        // a[1] * Part[2] stands at 2^(44 + 88) = 2^132, which is 4 * 2^130 and so counts 4 * 5 =
        // 20.
        Folded[i] = parts[i] * 20;
    }
}

// Adds to `sums`, which the caller must have zeroed; thus two products can share one Carry.
inline void TPoly1305::Multiply(const uint64_t* a, const TFactor& by, TWide* sums) const {
    const uint64_t *r = by.Part, *s = by.Folded;
    sums[0] += TWide(a[0]) * r[0] + TWide(a[1]) * s[2] + TWide(a[2]) * s[1];
    sums[1] += TWide(a[0]) * r[1] + TWide(a[1]) * r[0] + TWide(a[2]) * s[2];
    sums[2] += TWide(a[0]) * r[2] + TWide(a[1]) * r[1] + TWide(a[2]) * r[0];
}

inline void TPoly1305::Carry(const TWide* sums) {
    TWide second = sums[1] + uint64_t(sums[0] >> 44), third = sums[2] + uint64_t(second >> 44);
    uint64_t first = (uint64_t(sums[0]) & Mask44) + uint64_t(third >> 42) * 5;
    sum_[0] = first & Mask44;
    // The carry ends here, so the middle part may pass 44 bits a little; Widen and the next
    // Multiply have room for that.
    sum_[1] = (uint64_t(second) & Mask44) + (first >> 44);
    sum_[2] = uint64_t(third) & Mask42;
}

void TPoly1305::SetKey(const uint8_t* key) {
    uint64_t parts[3];
    Split(Load<uint64_t>(key) & 0x0FFFFFFC0FFFFFFF, Load<uint64_t>(key + 8) & 0x0FFFFFFC0FFFFFFC, 0, parts);
    key_.Set(parts[0], parts[1], parts[2]);
    TWide square[3] = {};
    Multiply(parts, key_, square);
    // Carry writes to sum_, which serves as scratch space here and is cleared below before the
    // first block.
    Carry(square);
    square_.Set(sum_[0], sum_[1], sum_[2]);
    addend_[0] = Load<uint64_t>(key + 16);
    addend_[1] = Load<uint64_t>(key + 24);
    sum_[0] = sum_[1] = sum_[2] = 0;
    powersKnown_ = false;
}

void TPoly1305::UpdateBlock(const uint8_t* block, uint64_t top) {
    uint64_t parts[3];
    Split(Load<uint64_t>(block), Load<uint64_t>(block + 8), top, parts);
    for (int i = 0; i < 3; ++i) parts[i] += sum_[i];
    TWide sums[3] = {};
    Multiply(parts, key_, sums);
    Carry(sums);
}

size_t TPoly1305::UpdateLanes(TByteView data) {
    constexpr size_t leastBlocks = 32;  // the powers cost as much as some blocks
    size_t lanes = Cpu().Avx512 ? 8 : Cpu().Avx2 ? 4 : 0, blocks = data.size() / 16;
    if (lanes == 0 || blocks < leastBlocks) return 0;
    // With 8 lanes, 1000 bytes are 62 blocks, of which 56 go to the lanes: 896 bytes are taken and
    // 104 left to the caller.
    blocks -= blocks % lanes;
    uint64_t sum[5];
    // Has to precede the powers, whose computation overwrites sum_; Narrow puts the sum back.
    Widen(sum_, sum);
    if (!powersKnown_) {
        std::copy(key_.Part, key_.Part + 3, sum_);
        for (size_t i = 0; i < Powers; ++i) {
            Widen(sum_, powers_[i]);
            TWide product[3] = {};
            Multiply(sum_, key_, product);
            Carry(product);
        }
        powersKnown_ = true;
    }
    if (lanes == 8) hardware::Poly1305UpdateAvx512(sum, powers_, data.data(), blocks);
    else hardware::Poly1305UpdateAvx2(sum, powers_, data.data(), blocks);
    Narrow(sum, sum_);
    return 16 * blocks;
}

void TPoly1305::Update(TByteView data, bool padded) {
    data = data.subspan(UpdateLanes(data));
    const uint8_t* block = data.data();
    size_t left = data.size();
    for (; left >= 32; left -= 32, block += 32) {
        uint64_t first[3], second[3];
        Split(Load<uint64_t>(block), Load<uint64_t>(block + 8), BlockTop, first);
        Split(Load<uint64_t>(block + 16), Load<uint64_t>(block + 24), BlockTop, second);
        // The sum joins the first block only: both are multiplied by key^2, the second block by
        // key.
        for (int i = 0; i < 3; ++i) first[i] += sum_[i];
        TWide sums[3] = {};
        Multiply(second, key_, sums);
        Multiply(first, square_, sums);
        Carry(sums);
    }
    for (; left >= 16; left -= 16, block += 16) UpdateBlock(block, BlockTop);
    if (left == 0) return;
    uint8_t last[16] = {};
    std::memcpy(last, block, left);
    // Five bytes unpadded get a 1 as the sixth and no 2^128; padded, they count as a whole block
    // ending in zeros.
    if (!padded) last[left] = 1;
    UpdateBlock(last, padded ? BlockTop : 0);
}

void TPoly1305::Finish(uint8_t* tag) {
    uint64_t carry = 0, *h = sum_;
    for (int pass = 0; pass < 2; ++pass) {
        h[0] += carry * 5;
        h[1] += h[0] >> 44, h[0] &= Mask44;
        h[2] += h[1] >> 44, h[1] &= Mask44;
        carry = h[2] >> 42, h[2] &= Mask42;
    }
    // A carry after the second pass means the number has just wrapped past 2^130, so h[0] is tiny
    // and takes the 5 without a further carry.
    h[0] += carry * 5;
    // Takes sum - (2^130 - 5) when that isn't negative.
    uint64_t g0 = h[0] + 5, g1 = h[1] + (g0 >> 44), g2 = h[2] + (g1 >> 44), mask = 0 - (g2 >> 42);
    // g is the sum plus 5, and its bit 130 fills the mask. For a sum of 2^130 - 5 the bits of g
    // below that are 0, and this 0 is taken.
    h[0] = (h[0] & ~mask) | (g0 & Mask44 & mask);
    h[1] = (h[1] & ~mask) | (g1 & Mask44 & mask);
    h[2] = (h[2] & ~mask) | (g2 & Mask42 & mask);
    // The addition wraps at 2^128, so the top two bits of h[2] and the last carry drop out.
    TWide number = TWide(h[0]) + (TWide(h[1]) << 44) + (TWide(h[2]) << 88) + addend_[0] + (TWide(addend_[1]) << 64);
    Store<uint64_t>(tag, uint64_t(number));
    Store<uint64_t>(tag + 8, uint64_t(number >> 64));
}

}  // namespace lumaris
