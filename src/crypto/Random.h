// Random bytes from the operating system: never seeded, never repeated after a fork.
#pragma once

#include <span>

#include "base/Bytes.h"

namespace lumaris {

// Fills the buffer; raises EError when the system has no random bytes to give.
void RandomBytes(std::span<uint8_t> buffer);
TBytes RandomBytes(size_t count);

}  // namespace lumaris
