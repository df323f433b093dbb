// Small things that ciphers, hashes and protocols share.
#pragma once

#include <string.h>

#include <memory>

#include "base/Bytes.h"

namespace lumaris {

// Overwrites secret bytes; never optimised away.
inline void SecureZero(void* data, size_t size) {
    if (size > 0) ::explicit_bzero(data, size);
}
inline void SecureZero(TBytes& bytes) { SecureZero(bytes.data(), bytes.size()); }

// For containers of secrets: memory is overwritten before it is given back, also when a
// container grows.
template <class T>
struct TWipingAllocator {
    using value_type = T;
    TWipingAllocator() = default;
    template <class U>
    TWipingAllocator(const TWipingAllocator<U>&) {}
    T* allocate(size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* memory, size_t count) {
        SecureZero(memory, count * sizeof(T));
        std::allocator<T>().deallocate(memory, count);
    }
    bool operator==(const TWipingAllocator&) const { return true; }
};
using TSecretBytes = std::vector<uint8_t, TWipingAllocator<uint8_t>>;

// True when both hold the same bytes. Takes the same time wherever they differ.
inline bool SafeEqual(TByteView a, TByteView b) {
    if (a.size() != b.size()) return false;
    volatile uint8_t difference = 0;
    for (size_t i = 0; i < a.size(); ++i) difference = difference | (a[i] ^ b[i]);
    return difference == 0;
}

inline void XorInto(uint8_t* target, const uint8_t* source, size_t count) {
    for (size_t i = 0; i < count; ++i) target[i] ^= source[i];
}

}  // namespace lumaris
