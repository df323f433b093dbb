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

    uint64_t sum_[3];
    TFactor key_, square_;
    uint64_t addend_[2];
};

}  // namespace lumaris
