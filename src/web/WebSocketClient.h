// A WebSocket connection: messages in both directions over what began as an HTTP request.
//
//   THxWebSocketClient client("wss://server/chat");
//   client.OnMessage = [](const TBytes& data, THxWebSocketMessageType type, bool endOfMessage) { ... };
//   client.Connect();
//   client.Send("hello");
//   client.Close();
//
// Without an OnMessage handler messages wait for ReceiveMessage. The client answers pings and
// the server's close by itself. With a heartbeat it notices a server that went away, with a
// watchdog it connects again after a loss.
//
// Any thread may call anything. Events run where EventsCallMode says; with ecDirectly that is
// the thread that receives, where nobody can wait for a message or a pong.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "base/HxTypes.h"
#include "http/Request.h"
#include "web/WebSocketFrames.h"
#include "web/WebSocketWatchdog.h"

namespace lumaris {

enum class THxWebSocketState { sConnecting, sOpen, sCloseSent, sCloseReceived, sClosed, sAborted };
enum class THxWebSocketMessageType { mtBinary, mtText, mtClose };
enum class THxWebSocketControlMessageType { cmtPing, cmtPong };
enum class THxWebSocketCloseStatus {
    csNormalClosure,
    csEndpointUnavailable,
    csProtocolError,
    csUnsupportedData,
    csEmpty,
    csAbnormalClosure,
    csInvalidPayloadData,
    csPolicyViolation,
    csMessageTooBig,
    csMandatoryExtension,
    csInternalServerError,
    csTLSHandshakeError,
    csUnknown,  // a code without a name
};
using enum THxWebSocketState;
using enum THxWebSocketMessageType;
using enum THxWebSocketControlMessageType;
using enum THxWebSocketCloseStatus;

struct THxWebSocketClientOptions {
    TIPVersion IPVersion = ivIPv4;
    int ReadWriteTimeout = 30;  // seconds, for the request and for every wait; negative: no limit
    THxNetworkCredential Credentials;
    std::string Origin;
    std::string SubProtocols;  // offered, with commas between
    std::string Extensions;    // likewise
    std::string Cookies;       // with semicolons between
    std::string UserAgent;
    std::vector<std::pair<std::string, std::string>> RequestHeaders;
    uint32_t MaxFragmentSize = 0;  // of a frame's payload; 0: no limit
    friend bool operator==(const THxWebSocketClientOptions&, const THxWebSocketClientOptions&) = default;
};

struct THxWebSocketSettings {
    std::string RequestUri;  // "ws:" or "wss:"
    THxEventCallMode EventsCallMode = ecAsynchronous;
    THxWebSocketClientOptions Options;
    THxWebProxy Proxy;
    TSSLOptions SSLOptions;
    std::shared_ptr<TQVIOHandler> IOHandler;  // does TLS; null: the default one
    THxHeartBeatOptions HeartBeat;
    THxWatchDogOptions WatchDog;
    friend bool operator==(const THxWebSocketSettings&, const THxWebSocketSettings&) = default;
};

class THxWebSocketClient : private TWatchedConnection {
public:
    explicit THxWebSocketClient(std::string requestUri = {});
    // Ends the connection without a farewell. REQUIRES: no event of this client is running on
    // the caller's thread.
    ~THxWebSocketClient();
    THxWebSocketClient(const THxWebSocketClient&) = delete;
    THxWebSocketClient& operator=(const THxWebSocketClient&) = delete;

    // While the client is open only ReadWriteTimeout and MaxFragmentSize may change.
    THxWebSocketSettings Settings() const;
    void SetSettings(THxWebSocketSettings settings);

    void Connect(THxCancellationToken* token = nullptr);
    // Tells the server, waits for its answer, and closes.
    void Close(THxWebSocketCloseStatus status = csNormalClosure, std::string_view description = {});
    void Abort();

    // A message may be sent in several calls of the same type; the last one ends it.
    void Send(std::string_view text) { Send(AsBytes(text), mtText, true); }
    void Send(TByteView data, THxWebSocketMessageType type, bool endOfMessage);
    void Ping(TByteView payload = {});  // and waits for a pong
    void Pong(TByteView payload = {}) { SendFrame(ftPong, true, payload); }

    // Some bytes of the next message, never beyond its end; 0 when none came in time. An empty
    // buffer only asks for the type.
    size_t Receive(std::span<uint8_t> buffer, THxWebSocketMessageType& type, bool& endOfMessage);
    // A whole message. Waits for each frame at most so many milliseconds (-1: no limit).
    TBytes ReceiveMessage(THxWebSocketMessageType& type, int milliseconds);
    TBytes ReceiveMessage(THxWebSocketMessageType& type);  // as long as the options say

    THxWebSocketState State() const;
    THxWebSocketCloseStatus CloseStatus() const;
    std::string CloseStatusDescription() const;
    std::string NegotiatedSubProtocol() const;
    std::string NegotiatedExtensions() const;
    THxWebHeaderCollection ResponseHeaders() const;
    bool IsSecure() const;

    // Set them while the client is closed. The first two run on the thread that connects.
    std::function<void()> BeforeConnect, AfterConnect;
    std::function<void()> AfterDisconnect;
    std::function<void()> OnConnectFail;  // the watchdog gave up
    std::function<void(std::exception_ptr error)> OnAsyncError;
    std::function<void(const TBytes& data, THxWebSocketMessageType type, bool endOfMessage)> OnMessage;
    std::function<void(THxWebSocketControlMessageType type)> OnControlMessage;

private:
    using TConnection = std::shared_ptr<THxSecureConnection>;
    using TGuard = std::unique_lock<std::mutex>;
    struct TQueuedFrame {
        TBytes Payload;
        THxWebSocketMessageType Type;
        bool EndOfMessage;
        size_t Taken = 0;
    };
    // What a connection's receiving thread knows: an event may connect anew while it works.
    struct TReception {
        THxWebSocketFrameReader Reader;
        THxWebSocketMessageType Type = mtBinary;  // of the message whose frames arrive
    };
    using TWatcher = THxWSConnectionIntervalThread;
    enum TEventKind { ekEvery, ekDisconnect, ekConnectFail, ekError };

    bool IsIdle() const { return state_ == sClosed || state_ == sAborted; }
    int TimeoutMilliseconds() const;
    void Deliver(TEventKind kind, std::function<void()> call);
    void ReportError(std::exception_ptr error);

    TConnection Upgrade(const THxWebSocketSettings& settings, THxCancellationToken* token);
    void CheckUpgrade(const TQVHttpWebResponse& response, const THxWebSocketSettings& settings,
                      const std::string& accept);
    void CloseConnection();
    void HandleLoss(int generation);
    void HandleReceive(const TConnection& connection, TReception& reception);
    void HandleFrame(THxWebSocketFrame frame, const TConnection& connection, TReception& reception);
    void NoteClose(const TBytes& payload);
    void SendClose(uint16_t code, std::string_view description);
    void GiveUp(const TConnection& connection);

    void SendFrame(THxWebSocketFrameType type, bool isFinal, TByteView payload);
    void WriteFrame(const TConnection& connection, THxWebSocketFrameType type, bool isFinal, TByteView payload);
    void CheckReceive() const;
    bool WaitForFrame(TGuard& guard, size_t count, int milliseconds);

    void JoinEndedWatcher();
    void EndWatcher(TGuard& guard);
    TStatus Status() const override;
    void SendPing() override { SendFrame(ftPing, true, {}); }
    void GiveUp() override;
    void Reconnect(THxCancellationToken& token) override { Connect(&token); }
    void HandleWatchError(std::exception_ptr error) override { ReportError(error); }
    void HandleWatchEnd() override;

    // Taken in this order. Nobody calls out or writes while lock_ is held.
    std::mutex connectLock_;
    std::mutex sendLock_;
    mutable std::mutex lock_;
    std::condition_variable changed_;  // of anything below

    THxWebSocketSettings settings_;
    THxWebSocketState state_ = sClosed;
    TConnection connection_;  // stays until the next Connect
    int generation_ = 0;      // of the connection
    uint16_t closeCode_ = 0;
    std::string closeDescription_;
    std::string subProtocol_, extensions_;
    THxWebHeaderCollection responseHeaders_;
    std::deque<TQueuedFrame> queue_;
    std::exception_ptr pendingError_;
    bool givenUp_ = false;  // closed by this side for want of an answer, or for a fault
    bool isLost_ = false;   // ended without a farewell: something for the watchdog
    uint64_t pongs_ = 0;
    std::shared_ptr<TWatcher> watcher_;

    TBytes sendBuffer_;  // guarded by sendLock_, like the next two
    bool messageComplete_ = true;
    THxWebSocketFrameType sentType_ = ftText;
};

}  // namespace lumaris
