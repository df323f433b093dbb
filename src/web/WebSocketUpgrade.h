// The HTTP request that a WebSocket connection begins as.
#pragma once

#include "web/WebSocketClient.h"

namespace lumaris {

struct TWebSocketUpgrade {
    std::shared_ptr<THxSecureConnection> Stream;  // its read buffer may hold the first frames
    std::string SubProtocol, Extensions;          // as the server chose them
    THxWebHeaderCollection Headers;
};
// Raises for an answer that doesn't agree, and at once when the token is cancelled.
TWebSocketUpgrade OpenWebSocket(const THxWebSocketSettings& settings, THxCancellationToken& token);

}  // namespace lumaris
