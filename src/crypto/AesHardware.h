// AES by the processor's own instructions: faster than tables, and free of memory accesses
// that depend on the key. The round keys are those of Aes.cpp as bytes in memory order.
// REQUIRES: Cpu().Aes
#pragma once

#include <cstddef>
#include <cstdint>

namespace lumaris::hardware {

uint32_t AesSubstitute(uint32_t word);
// Mixes the columns of a round key backwards, as decryption wants it.
void AesInvertKey(uint8_t* key);

void AesEncode(uint8_t* data, size_t blocks, const uint8_t* keys, int rounds);
void AesDecode(uint8_t* data, size_t blocks, const uint8_t* keys, int rounds);
void AesEncodeCbc(uint8_t* data, size_t blocks, uint8_t* chain, const uint8_t* keys, int rounds);
void AesDecodeCbc(uint8_t* data, size_t blocks, uint8_t* chain, const uint8_t* keys, int rounds);

}  // namespace lumaris::hardware
