#include "web/WebSocketFrames.h"

#include <algorithm>

namespace lumaris {

namespace {

constexpr uint8_t Opcodes[] = {0x0, 0x1, 0x2, 0x8, 0x9, 0xA};  // in the order of the types

}  // namespace

void BuildFrame(TBytes& target, THxWebSocketFrameType type, bool isFinal, TByteView payload,
                const std::array<uint8_t, 4>& key) {
    size_t count = payload.size(), lengthBytes = count < 126 ? 0 : count <= UINT16_MAX ? 2 : 8;
    size_t start = 2 + lengthBytes + 4;
    target.resize(start + count);
    target[0] = uint8_t((isFinal ? 0x80 : 0) | Opcodes[size_t(type)]);
    target[1] = uint8_t(0x80 | (lengthBytes == 0 ? count : lengthBytes == 2 ? 126 : 127));
    if (lengthBytes == 2) StoreBE<uint16_t>(&target[2], uint16_t(count));
    if (lengthBytes == 8) StoreBE<uint64_t>(&target[2], count);
    std::copy(key.begin(), key.end(), &target[start - 4]);

    uint32_t half = Load<uint32_t>(key.data());
    uint64_t mask = uint64_t(half) << 32 | half;
    uint8_t* to = target.data() + start;
    size_t i = 0;
    for (; i + 8 <= count; i += 8) Store<uint64_t>(to + i, Load<uint64_t>(payload.data() + i) ^ mask);
    for (; i < count; ++i) to[i] = payload[i] ^ key[i % 4];
}

std::optional<THxWebSocketFrame> THxWebSocketFrameReader::Next() {
    TByteView data = TByteView(buffer_).subspan(position_);
    if (data.size() < 2) return std::nullopt;
    auto opcode = std::ranges::find(Opcodes, uint8_t(data[0] & 0x0F));
    if (opcode == std::end(Opcodes)) throw WebSocketException("Protocol error: frame type is invalid");
    if (data[1] & 0x80) throw WebSocketException("The client detects a masked frame from the server");
    uint64_t length = data[1] & 0x7F;
    size_t start = length < 126 ? 2 : length == 126 ? 4 : 10;
    if (data.size() < start) return std::nullopt;
    if (start == 4) length = LoadBE<uint16_t>(&data[2]);
    if (start == 10) length = LoadBE<uint64_t>(&data[2]);
    if (length > INT32_MAX) throw WebSocketException("Protocol error: frame length is invalid");
    if (data.size() - start < length) return std::nullopt;

    TByteView payload = data.subspan(start, length);
    THxWebSocketFrame frame{
        THxWebSocketFrameType(opcode - Opcodes), (data[0] & 0x80) != 0, {payload.begin(), payload.end()}};
    position_ += start + length;
    // Bytes move to the front only when that costs little.
    if (position_ * 2 >= buffer_.size()) {
        buffer_.erase(buffer_.begin(), buffer_.begin() + ptrdiff_t(position_));
        position_ = 0;
    }
    return frame;
}

}  // namespace lumaris
