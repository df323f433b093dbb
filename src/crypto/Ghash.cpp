/*
 * Computes GHASH over 16-byte blocks, either with the portable Multiply or through the functions
 * in the hardware namespace. SetKey makes that choice and has to come before Update, since
 * UpdateBlocks reads the key or its powers. Get writes the sum out and leaves it unchanged, while
 * the key is wiped with the object.
 */
#include "crypto/Ghash.h"

#include "crypto/Carryless.h"
#include "crypto/Cpu.h"
#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {

// Karatsuba's way: the two cross products come from one product of the xored halves, less the
// outer two.
void Multiply(uint64_t* a, const uint64_t* b) {
    uint64_t low = CarrylessLow(a[0], b[0]), lowHigh = CarrylessHigh(a[0], b[0]);
    uint64_t high = CarrylessLow(a[1], b[1]), highHigh = CarrylessHigh(a[1], b[1]);
    uint64_t middle = CarrylessLow(a[0] ^ a[1], b[0] ^ b[1]) ^ low ^ high;
    uint64_t middleHigh = CarrylessHigh(a[0] ^ a[1], b[0] ^ b[1]) ^ lowHigh ^ highHigh;
    uint64_t v0 = low, v1 = lowHigh ^ middle, v2 = high ^ middleHigh, v3 = highHigh;
    // GCM counts bits from the other end: the product stands one bit too low.
    v3 = v3 << 1 | v2 >> 63, v2 = v2 << 1 | v1 >> 63, v1 = v1 << 1 | v0 >> 63, v0 <<= 1;
    // Folds the lower half back by x^128 = x^7 + x^2 + x + 1.
    v2 ^= v0 ^ v0 >> 1 ^ v0 >> 2 ^ v0 >> 7;
    // These are the bits that the shifts of v0 pushed out. They land in v1, so v1 can be folded
    // only afterwards.
    v1 ^= v0 << 63 ^ v0 << 62 ^ v0 << 57;
    v3 ^= v1 ^ v1 >> 1 ^ v1 >> 2 ^ v1 >> 7;
    v2 ^= v1 << 63 ^ v1 << 62 ^ v1 << 57;
    a[0] = v2;
    a[1] = v3;
}

}  // namespace

TGhash::~TGhash() {
    SecureZero(key_, sizeof key_);
    SecureZero(powers_, sizeof powers_);
}

// The sum is not touched here; Reset clears it.
void TGhash::SetKey(const uint8_t* key) {
    key_[1] = LoadBE<uint64_t>(key);
    key_[0] = LoadBE<uint64_t>(key + 8);
    hardware_ = Cpu().CarrylessMultiply;
    if (hardware_) hardware::GhashPowers(key_, powers_);
}

void TGhash::UpdateBlocks(const uint8_t* data, size_t blocks) {
    if (hardware_) return hardware::GhashUpdate(sum_, powers_, data, blocks);
    for (; blocks > 0; --blocks, data += 16) {
        sum_[1] ^= LoadBE<uint64_t>(data);
        sum_[0] ^= LoadBE<uint64_t>(data + 8);
        Multiply(sum_, key_);
    }
}

// Padding happens in each call, so data split at other than multiples of 16 gives another sum: 20
// bytes make two blocks, the second with 12 zeros.
void TGhash::Update(TByteView data) {
    size_t blocks = data.size() / 16;
    if (blocks > 0) UpdateBlocks(data.data(), blocks);
    TByteView rest = data.subspan(16 * blocks);
    if (rest.empty()) return;
    uint8_t last[16] = {};
    std::memcpy(last, rest.data(), rest.size());
    UpdateBlocks(last, 1);
}

void TGhash::Get(uint8_t* sum) const {
    StoreBE<uint64_t>(sum, sum_[1]);
    StoreBE<uint64_t>(sum + 8, sum_[0]);
}

}  // namespace lumaris
