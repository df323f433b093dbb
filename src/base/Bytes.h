// Bytes: arrays, typed access to raw memory, and a reader that can't be led
// astray by what a peer sent.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/Errors.h"

namespace lumaris {

using TBytes = std::vector<uint8_t>;
using TByteView = std::span<const uint8_t>;

inline TByteView AsBytes(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
inline std::string_view AsText(TByteView bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// Typed access at an address that may be unaligned, in the machine's byte order.
template <class T>
T Load(const void* p) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
}
template <class T>
void Store(void* p, const std::type_identity_t<T>& value) {
    static_assert(std::is_trivially_copyable_v<T>);
    std::memcpy(p, &value, sizeof(T));
}

template <class T>
constexpr T SwapBytes(T value) {
    static_assert(std::is_unsigned_v<T>);
    if constexpr (sizeof(T) == 1) return value;
    else if constexpr (sizeof(T) == 2) return __builtin_bswap16(value);
    else if constexpr (sizeof(T) == 4) return __builtin_bswap32(value);
    else return __builtin_bswap64(value);
}

// The same in big-endian order, as most network formats want it. T is unsigned.
template <class T>
T LoadBE(const void* p) {
    return SwapBytes(Load<T>(p));
}
template <class T>
void StoreBE(void* p, std::type_identity_t<T> value) {
    Store<T>(p, SwapBytes<T>(value));
}

// Copies 16-bit units into the other byte order; the two may be the same memory.
inline void CopySwapWordBytes(const void* source, void* target, size_t byteCount) {
    auto *from = static_cast<const char*>(source), *end = from + byteCount / 2 * 2;
    for (auto* to = static_cast<char*>(target); from != end; from += 2, to += 2)
        Store<uint16_t>(to, LoadBE<uint16_t>(from));
}

static_assert(std::endian::native == std::endian::little, "this system is built for little-endian machines");

// Reads a message from outside. Every read checks what is left first and raises
// EError "Unexpected end of data" when it isn't enough; nothing is reserved for a
// length that the data doesn't hold.
class TByteReader {
public:
    explicit TByteReader(TByteView data) : data_(data) {}

    size_t Position() const { return position_; }
    size_t Left() const { return data_.size() - position_; }
    bool AtEnd() const { return Left() == 0; }

    TByteView Bytes(size_t count) {
        if (count > Left()) throw EError("Unexpected end of data");
        TByteView result = data_.subspan(position_, count);
        position_ += count;
        return result;
    }
    void Skip(size_t count) { Bytes(count); }

    uint8_t U8() { return Bytes(1)[0]; }
    uint16_t U16BE() { return LoadBE<uint16_t>(Bytes(2).data()); }
    uint32_t U24BE() {
        uint32_t high = U8();
        return high << 16 | U16BE();
    }
    uint32_t U32BE() { return LoadBE<uint32_t>(Bytes(4).data()); }
    uint16_t U16LE() { return Load<uint16_t>(Bytes(2).data()); }
    uint32_t U32LE() { return Load<uint32_t>(Bytes(4).data()); }

private:
    TByteView data_;
    size_t position_ = 0;
};

}  // namespace lumaris
