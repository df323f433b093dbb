// SHA-1 and SHA-256 by the processor's own instructions. REQUIRES: Cpu().Sha
#pragma once

#include <cstddef>
#include <cstdint>

namespace lumaris::hardware {

void Sha1Compress(uint32_t* state, const uint8_t* data, size_t blocks);
void Sha256Compress(uint32_t* state, const uint8_t* data, size_t blocks);

}  // namespace lumaris::hardware
