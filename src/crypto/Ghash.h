// GHASH, the checksum of AES-GCM: each block is added to the sum, which is then multiplied
// by the key in a field of 2^128 elements.
#pragma once

#include "base/Bytes.h"

namespace lumaris {

class TGhash {
public:
    ~TGhash();
    void SetKey(const uint8_t* key);  // 16 bytes
    void Reset() { sum_[0] = sum_[1] = 0; }
    // A last part of less than 16 bytes is filled up with zeros.
    void Update(TByteView data);
    void Get(uint8_t* sum) const;  // 16 bytes

    static constexpr size_t Powers = 8;

private:
    void UpdateBlocks(const uint8_t* data, size_t blocks);

    // Numbers as two 64-bit halves, the lower one first.
    uint64_t key_[2]{}, sum_[2]{};
    uint64_t powers_[Powers][2]{};  // of the key, for the hardware's form
    bool hardware_ = false;
};

namespace hardware {
// REQUIRES: Cpu().CarrylessMultiply
void GhashPowers(const uint64_t* key, uint64_t (*powers)[2]);
void GhashUpdate(uint64_t* sum, const uint64_t (*powers)[2], const uint8_t* data, size_t blocks);
}  // namespace hardware

}  // namespace lumaris
