// Poly1305 of RFC 8439: a tag of 16 bytes under a key that serves one message.
#pragma once

#include "base/Bytes.h"

namespace lumaris {

class TPoly1305 {
public:
    ~TPoly1305();
    void SetKey(const uint8_t* key);  // 32 bytes; begins a message
    // Whole blocks of 16 bytes. The last call may end within a block, which is filled up
    // with zeros when `padded`, or else marked as short.
    void Update(TByteView data, bool padded);
    void Finish(uint8_t* tag);

private:
    // Numbers of 130 bits in parts of 44, 44 and 42.
    struct TFactor {
        uint64_t Part[3], Folded[3];  // the same times 20: what lies beyond 2^130 comes back fivefold
        void Set(uint64_t a, uint64_t b, uint64_t c);
    };
    void Multiply(const uint64_t* a, const TFactor& by, unsigned __int128* sums) const;
    void Carry(const unsigned __int128* sums);
    void UpdateBlock(const uint8_t* block, uint64_t top);
    size_t UpdateLanes(TByteView data);  // what it took of the data

    uint64_t sum_[3];
    TFactor key_, square_;
    uint64_t addend_[2];
    // The key's powers 1 to 8 in parts of 26 bits, for long messages.
    static constexpr size_t Powers = 8;
    uint64_t powers_[Powers][5];
    bool powersKnown_ = false;
};

// Any number of blocks that fills the lanes, 4 or 8; numbers in five parts of 26 bits.
// REQUIRES: Cpu().Avx2, Cpu().Avx512
namespace hardware {
void Poly1305UpdateAvx2(uint64_t* sum, const uint64_t (*powers)[5], const uint8_t* data, size_t blocks);
void Poly1305UpdateAvx512(uint64_t* sum, const uint64_t (*powers)[5], const uint8_t* data, size_t blocks);
}  // namespace hardware

}  // namespace lumaris
