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
// mostly the thread that receives. While an event holds that thread up, directly or with
// ecSynchronous, nothing can arrive: so within it Ping raises, receiving finds only what is queued,
// and Close says farewell and returns; the answer is waited for once the event has returned.
#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>

#include "base/HxTypes.h"
#include "http/Request.h"
#include "transport/EventProcessor.h"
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
    // Ends the connection without a farewell, and without an event. REQUIRES: no event of this
    // client is running on the caller's thread.
    ~THxWebSocketClient();
    THxWebSocketClient(const THxWebSocketClient&) = delete;
    THxWebSocketClient& operator=(const THxWebSocketClient&) = delete;

    // While the client is open only ReadWriteTimeout and MaxFragmentSize may change.
    THxWebSocketSettings Settings() const;
    void SetSettings(THxWebSocketSettings settings);

    // Raises, too, when it is called off by Close or Abort.
    void Connect(THxCancellationToken* token = nullptr) { Open(token, false); }
    // Tells the server, waits for its answer, and closes. A server that gives none is waited for
    // as long as the options say, and for 3 seconds when they set no limit.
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
    // One connection, from the attempt to open it on. Each Connect makes a new one, so nothing of
    // the one before gets into it.
    struct TLink;
    class TSender;
    using TLinkPtr = std::shared_ptr<TLink>;
    using TGuard = std::unique_lock<std::mutex>;
    using TThread = THxWSConnectionIntervalThread;
    enum TEventKind { ekEvery, ekDisconnect, ekConnectFail, ekError };

    void Open(THxCancellationToken* token, bool isRepair);
    void SayFarewell(TGuard& guard, const TLinkPtr& link, uint16_t code, std::string_view description,
                     const TDeadline& limit);
    void End(const TLinkPtr& link);
    void End(TGuard& guard, const TLinkPtr& link, bool isAbort);
    void GiveUp(const TLinkPtr& link);

    template <class F>
    void Deliver(TEventKind kind, F call);
    void ReportError(std::exception_ptr error);

    bool Receive(const TLinkPtr& link, int milliseconds);
    void HandleFrame(const TLinkPtr& link, THxWebSocketFrame frame);
    void SendFrame(THxWebSocketFrameType type, bool isFinal, TByteView payload);
    void SendFrame(const TLinkPtr& link, THxWebSocketFrameType type, bool isFinal, TByteView payload);

    // REQUIRE: the lock.
    bool IsIdle() const;
    bool IsHeldUp() const;
    int TimeoutMilliseconds() const;
    TLinkPtr LinkToReceive() const;
    template <class F>
    void WaitUntil(TGuard& guard, const TDeadline& deadline, F condition);
    bool WaitForFrame(TGuard& guard, const TLinkPtr& link, size_t count, int milliseconds);

    TStatus Status() const override;
    bool Listen(int milliseconds) override;
    void SendPing() override { SendFrame(ftPing, true, {}); }
    void GiveUp() override;
    void Reconnect() override { Open(nullptr, true); }
    void HandleWatchError(std::exception_ptr error) override { ReportError(error); }
    void HandleWatchEnd() override;

    // Guards all that follows, and the links. Nobody calls out, sends or waits for another thread
    // while he holds it.
    mutable std::mutex lock_;
    std::condition_variable changed_;

    THxWebSocketSettings settings_;
    TLinkPtr link_;             // the last one; null before the first
    bool isLost_ = false;       // it ended without a farewell: something for the watchdog
    bool isDestroyed_ = false;  // nothing begins any more
    TLinkPtr received_;         // which the thread is dealing with
    bool awaitsEvent_ = false;  // the thread waits for one that was posted
    std::exception_ptr pendingError_;

    TEventCalls events_;
    std::unique_ptr<TThread> thread_;  // from the first Connect on
};

}  // namespace lumaris
