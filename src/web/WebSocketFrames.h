// The frames of a WebSocket connection (RFC 6455), from the client's side: those it sends are
// masked, those it receives are not.
//
//   final (1 bit) | 0 0 0 | opcode (4 bits)
//   masked (1 bit) | length (7 bits); 126: 2 more bytes hold it, 127: 8 more
//   key (4 bytes, when masked) | payload
#pragma once

#include <array>
#include <optional>

#include "base/Bytes.h"

namespace lumaris {

// A failure of the client, or of what the server sends.
class WebSocketException : public EError {
public:
    using EError::EError;
};

enum class THxWebSocketFrameType { ftContinue, ftText, ftBinary, ftClose, ftPing, ftPong };
using enum THxWebSocketFrameType;

struct THxWebSocketFrame {
    THxWebSocketFrameType Type;
    bool IsFinal;
    TBytes Payload;
};

// Writes a frame into `target`, in place of what it holds.
void BuildFrame(TBytes& target, THxWebSocketFrameType type, bool isFinal, TByteView payload,
                const std::array<uint8_t, 4>& key);

// Cuts what arrives into frames.
class THxWebSocketFrameReader {
public:
    void Append(TByteView bytes) { buffer_.insert(buffer_.end(), bytes.begin(), bytes.end()); }
    // The next whole frame; none while bytes are missing. WebSocketException for what can't be one.
    std::optional<THxWebSocketFrame> Next();
    void Clear() { buffer_.clear(), position_ = 0; }

private:
    TBytes buffer_;
    size_t position_ = 0;
};

}  // namespace lumaris
