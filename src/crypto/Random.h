// Random bytes from the operating system: never seeded, never repeated after a fork.
#pragma once

#include <span>

#include "base/Bytes.h"

namespace lumaris {

// Fills the buffer; raises EError when the system has no random bytes to give.
void RandomBytes(std::span<uint8_t> buffer);
TBytes RandomBytes(size_t count);

// The same as an object, for code that takes its generator from outside. Seeds are accepted
// and not needed: they don't change what comes.
struct THxRandom {
    void Randomize(TByteView) const {}
    void Random(std::span<uint8_t> buffer) const { RandomBytes(buffer); }
};
inline constexpr THxRandom DefaultRandom;

}  // namespace lumaris
