/*
 * Fills buffers from the kernel's getrandom, looping because a call can be interrupted or deliver
 * fewer bytes than asked for.
 */
#include "crypto/Random.h"

#include <sys/random.h>

#include <cerrno>

namespace lumaris {

void RandomBytes(std::span<uint8_t> buffer) {
    while (!buffer.empty()) {
        ssize_t count = ::getrandom(buffer.data(), buffer.size(), 0);
        if (count < 0 && errno == EINTR) continue;
        // Zero counts as failure too, or the loop might never end.
        if (count <= 0) throw EError("The system's random source can't be read");
        buffer = buffer.subspan(size_t(count));
    }
}

TBytes RandomBytes(size_t count) {
    TBytes bytes(count);
    RandomBytes(std::span(bytes));
    return bytes;
}

}  // namespace lumaris
