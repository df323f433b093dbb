#include "web/WebSocketClient.h"

#include <algorithm>

#include "base/Base64.h"
#include "base/Text.h"
#include "crypto/Hash.h"
#include "crypto/Random.h"
#include "http/HttpText.h"
#include "transport/EventProcessor.h"

namespace lumaris {

namespace {

constexpr uint16_t CloseCodes[] = {1000, 1001, 1002, 1003, 1005, 1006, 1007, 1008, 1009, 1010, 1011, 1015};

constexpr auto WhenClosed = "The operation is not allowed when the client is closed";
constexpr auto NotEnoughData = "There is no enough data to read";

std::string ExpectedAccept(const std::string& key) {
    return Base64Encode(THash_SHA1().ComputeHash(AsBytes(key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11")));
}

}  // namespace

THxWebSocketClient::THxWebSocketClient(std::string requestUri) { settings_.RequestUri = std::move(requestUri); }

THxWebSocketClient::~THxWebSocketClient() {
    TGuard guard(lock_);
    std::shared_ptr<TWatcher> watcher = std::move(watcher_);
    state_ = sClosed;
    changed_.notify_all();
    guard.unlock();
    if (watcher) {
        watcher->Terminate();
        watcher->Join();
    }
    CloseConnection();
    RemoveAsyncEvents(this);
}

THxWebSocketSettings THxWebSocketClient::Settings() const {
    std::lock_guard guard(lock_);
    return settings_;
}

void THxWebSocketClient::SetSettings(THxWebSocketSettings settings) {
    TGuard guard(lock_);
    if (!IsIdle()) {
        THxWebSocketSettings allowed = settings_;
        allowed.Options.ReadWriteTimeout = settings.Options.ReadWriteTimeout;
        allowed.Options.MaxFragmentSize = settings.Options.MaxFragmentSize;
        if (settings != allowed) throw WebSocketException("Changing an option is not allowed when the client is open");
    }
    settings_ = std::move(settings);
    TConnection connection = connection_;
    int timeout = std::max(settings_.Options.ReadWriteTimeout, 0);
    if (watcher_) watcher_->Wake();
    guard.unlock();
    if (connection) connection->SetTimeout(timeout);
}

int THxWebSocketClient::TimeoutMilliseconds() const {
    std::lock_guard guard(lock_);
    int seconds = settings_.Options.ReadWriteTimeout;
    return seconds < 0 ? -1 : seconds < 2147484 ? seconds * 1000 : INT32_MAX;
}

void THxWebSocketClient::Deliver(TEventKind kind, std::function<void()> call) {
    switch (Settings().EventsCallMode) {
        case ecAsynchronous: return PostAsyncEvent(this, kind, std::move(call));
        case ecSynchronous: return RunAsyncEvent(std::move(call));
        case ecDirectly: return call();
    }
}

// A later error takes the place of one that nobody was told yet.
void THxWebSocketClient::ReportError(std::exception_ptr error) {
    if (!OnAsyncError) return;
    {
        std::lock_guard guard(lock_);
        pendingError_ = error;
    }
    try {
        Deliver(ekError, [this] {
            TGuard guard(lock_);
            std::exception_ptr pending = std::exchange(pendingError_, nullptr);
            guard.unlock();
            if (pending) OnAsyncError(pending);
        });
    } catch (...) {
        // There is nobody left to tell.
    }
}

void THxWebSocketClient::Connect(THxCancellationToken* token) {
    JoinEndedWatcher();
    std::unique_lock connecting(connectLock_);
    if (token) token->ThrowIfCancellationRequested();
    TGuard guard(lock_);
    if (settings_.RequestUri.empty()) throw WebSocketException("The RequestUri cannot be empty");
    if (!IsIdle()) throw WebSocketException("The operation is not allowed when the client is open");
    state_ = sConnecting;
    ++generation_;
    guard.unlock();

    CloseConnection();
    guard.lock();
    const THxWebSocketSettings settings = settings_;
    connection_ = nullptr;
    pendingError_ = nullptr;
    givenUp_ = false;
    closeCode_ = 0;
    closeDescription_ = subProtocol_ = extensions_ = "";
    responseHeaders_.Clear();
    queue_.clear();
    guard.unlock();
    {
        std::lock_guard sending(sendLock_);
        messageComplete_ = true;
    }

    TConnection connection;
    try {
        if (BeforeConnect) BeforeConnect();
        connection = Upgrade(settings, token);
    } catch (...) {
        guard.lock();
        state_ = sAborted;
        changed_.notify_all();
        throw;
    }
    connection->SetOnClose([this, generation = generation_] { HandleLoss(generation); });
    guard.lock();
    connection_ = connection;
    state_ = sOpen;
    isLost_ = false;
    if (watcher_) watcher_->Wake();
    else if (settings.HeartBeat.Enabled || settings.WatchDog.Enabled)
        watcher_ = std::make_shared<TWatcher>(static_cast<TWatchedConnection&>(*this));
    changed_.notify_all();
    guard.unlock();
    // An event may call Connect from here on.
    connecting.unlock();

    // Frames may have come together with the answer, where no further arrival tells of them.
    auto reception = std::make_shared<TReception>();
    HandleReceive(connection, *reception);
    if (connection->IsOpen()) {
        connection->SetOnAsyncReceive([this, weak = std::weak_ptr(connection), reception] {
            TConnection connection = weak.lock();
            if (!connection) return;
            HandleReceive(connection, *reception);
            // An event may have connected anew. A connection can't be destroyed on its own thread.
            std::lock_guard guard(lock_);
            if (connection != connection_)
                PostAsyncEvent(nullptr, 0, [connection = std::move(connection)] { connection->Close(); });
        });
    }
    if (AfterConnect) AfterConnect();
}

THxWebSocketClient::TConnection THxWebSocketClient::Upgrade(const THxWebSocketSettings& settings,
                                                            THxCancellationToken* token) {
    const THxWebSocketClientOptions& options = settings.Options;
    std::string key = Base64Encode(RandomBytes(16));
    TQVHttpWebRequest request(settings.RequestUri);
    request.ReadWriteTimeout = std::max(options.ReadWriteTimeout, 0);
    request.Credentials = options.Credentials;
    request.Proxy = settings.Proxy;
    request.SSLOptions = settings.SSLOptions;
    request.IOHandler = settings.IOHandler;
    request.IPVersion = options.IPVersion;
    request.UserAgent = options.UserAgent;
    std::vector<std::string> cookies;
    for (std::string_view cookie : THxHttpParser::SplitValues(options.Cookies, ';')) cookies.emplace_back(cookie);
    request.Cookies = cookies;
    request.Upgrade = "websocket";
    request.Connection = "Upgrade";

    request.Headers.OnCheckNewStrValue = [](std::string_view, std::string_view) {};
    for (auto& [name, value] : options.RequestHeaders) request.Headers.Add(name, value);
    auto add = [&](std::string_view name, const std::string& value) {
        if (!value.empty()) request.Headers.Add(name, value);
    };
    add("Origin", options.Origin);
    add("Sec-WebSocket-Key", key);
    add("Sec-WebSocket-Protocol", options.SubProtocols);
    add("Sec-WebSocket-Version", "13");
    add("Sec-WebSocket-Extensions", options.Extensions);

    auto response = request.GetResponse(token);
    CheckUpgrade(*response, settings, ExpectedAccept(key));
    return response->DetachConnection();
}

void THxWebSocketClient::CheckUpgrade(const TQVHttpWebResponse& response, const THxWebSocketSettings& settings,
                                      const std::string& accept) {
    if (response.StatusCode != 101) throw WebSocketException("WebSocket protocol is not used by the server");
    auto check = [](std::string_view name, bool isRight) {
        if (!isRight) throw WebSocketException(Format("\"%s\" header field is incorrect", name));
    };
    auto require = [&](std::string_view name) {
        const std::string* value = response.Headers.Find(name);
        if (!value) throw WebSocketException(Format("\"%s\" header field is not found", name));
        return *value;
    };
    check("Upgrade", SameText(require("Upgrade"), "websocket"));
    check("Connection", THxHttpParser::IsValueInList("Upgrade", require("Connection")));
    check("Sec-WebSocket-Accept", SameText(require("Sec-WebSocket-Accept"), accept));
    auto negotiated = [&](std::string_view name, const std::string& offered) -> std::string {
        const std::string* value = response.Headers.Find(name);
        if (!value) return {};
        check(name, !offered.empty() && THxHttpParser::IsValueInList(*value, offered));
        return *value;
    };
    std::string extensions = negotiated("Sec-WebSocket-Extensions", settings.Options.Extensions);
    std::string subProtocol = negotiated("Sec-WebSocket-Protocol", settings.Options.SubProtocols);
    std::lock_guard guard(lock_);
    extensions_ = extensions;
    subProtocol_ = subProtocol;
    responseHeaders_ = response.Headers;
}

void THxWebSocketClient::CloseConnection() {
    TGuard guard(lock_);
    TConnection connection = connection_;
    guard.unlock();
    if (!connection) return;
    connection->Close();
    // When the receiving thread was closing it already, this waits until that needs neither the
    // connection nor this client.
    connection->SetOnAsyncReceive(nullptr);
}

void THxWebSocketClient::Close(THxWebSocketCloseStatus status, std::string_view description) {
    if (status == csUnknown) throw WebSocketException(Format("Invalid input argument: %s", "Status"));
    int timeout = TimeoutMilliseconds();
    TGuard guard(lock_);
    TConnection connection = connection_;
    if (state_ != sOpen) EndWatcher(guard);  // which may be about to connect again
    else guard.unlock();
    if (!connection) throw WebSocketException(WhenClosed);
    struct TCloser {
        TConnection& Connection;
        ~TCloser() { Connection->Close(); }
    } closer{connection};

    SendClose(CloseCodes[size_t(status)], description);
    TGuard waiting(lock_);  // given back before the connection is closed
    TDeadline deadline = TDeadline::After(timeout);
    auto isOver = [&] { return state_ != sCloseSent || connection_ != connection; };
    if (deadline.Never()) changed_.wait(waiting, isOver);
    else changed_.wait_until(waiting, deadline.End(), isOver);
}

void THxWebSocketClient::Abort() {
    TGuard guard(lock_);
    TConnection connection = connection_;
    if (connection) state_ = sAborted;
    EndWatcher(guard);
    if (connection) connection->Close();
}

// The close frame is claimed under the lock and sent afterwards: a server that doesn't read
// holds up nobody but the caller.
void THxWebSocketClient::SendClose(uint16_t code, std::string_view description) {
    TGuard guard(lock_);
    if (state_ != sOpen && state_ != sCloseReceived) return;
    state_ = state_ == sOpen ? sCloseSent : sClosed;
    closeCode_ = code;
    closeDescription_ = description;
    TConnection connection = connection_;
    changed_.notify_all();
    if (!givenUp_) EndWatcher(guard);
    else guard.unlock();

    TBytes payload;
    if (code != 1005 && code != 1006 && code != 1015) {  // these stand for an end without a code
        payload = {uint8_t(code >> 8), uint8_t(code)};
        payload.insert(payload.end(), description.begin(), description.end());
    }
    std::lock_guard sending(sendLock_);
    WriteFrame(connection, ftClose, true, payload);
}

// Ends a connection that doesn't answer, or whose server broke the rules.
void THxWebSocketClient::GiveUp(const TConnection& connection) {
    {
        std::lock_guard guard(lock_);
        if (connection != connection_) return;
        givenUp_ = true;
    }
    try {
        SendClose(1006, {});
    } catch (...) {
        // It was lost before.
    }
    connection->Close();
}

// Runs once, when the connection has closed.
void THxWebSocketClient::HandleLoss(int generation) {
    TGuard guard(lock_);
    if (generation != generation_) {
        // There is another connection already.
    } else if (state_ == sCloseReceived || state_ == sClosed) {
        state_ = sClosed;
    } else {
        isLost_ = state_ != sAborted && (state_ != sCloseSent || givenUp_);
        closeCode_ = 1006;
        state_ = sAborted;
    }
    changed_.notify_all();
    if (watcher_) watcher_->Wake();
    guard.unlock();
    if (AfterDisconnect) Deliver(ekDisconnect, [this] { AfterDisconnect(); });
}

void THxWebSocketClient::HandleReceive(const TConnection& connection, TReception& reception) {
    try {
        uint8_t buffer[16384];
        while (connection->IsOpen()) {
            while (auto frame = reception.Reader.Next()) HandleFrame(std::move(*frame), connection, reception);
            if (!connection->IsOpen() || !connection->WaitForData(0)) return;
            size_t count = connection->ReadSome(buffer);
            if (count == 0) {
                // The server may close the connection as soon as both sides have said farewell.
                if (State() == sClosed) return connection->Close();
                throw WebSocketException("The server closed the connection");
            }
            reception.Reader.Append({buffer, count});
        }
    } catch (...) {
        THxWebSocketState state = State();
        if (state != sClosed && state != sAborted) ReportError(std::current_exception());
        GiveUp(connection);
    }
}

void THxWebSocketClient::HandleFrame(THxWebSocketFrame frame, const TConnection& connection, TReception& reception) {
    if (frame.Type == ftPing || frame.Type == ftPong) {
        if (frame.Type == ftPong) {
            std::lock_guard guard(lock_);
            ++pongs_;
            changed_.notify_all();
        }
        if (OnControlMessage) {
            auto type = frame.Type == ftPing ? cmtPing : cmtPong;
            Deliver(ekEvery, [this, type] { OnControlMessage(type); });
        }
        if (frame.Type == ftPing && State() == sOpen) Pong(frame.Payload);
        return;
    }

    bool isClose = frame.Type == ftClose;
    if (frame.Type == ftText || frame.Type == ftBinary) reception.Type = frame.Type == ftText ? mtText : mtBinary;
    TQueuedFrame message{std::move(frame.Payload), isClose ? mtClose : reception.Type, frame.IsFinal};
    TGuard guard(lock_);
    if (isClose) NoteClose(message.Payload);
    uint16_t code = closeCode_;
    std::string description = closeDescription_;
    if (!OnMessage) queue_.push_back(std::move(message));
    changed_.notify_all();
    if (isClose && !givenUp_) EndWatcher(guard);
    else guard.unlock();

    if (OnMessage) {
        Deliver(ekEvery, [this, message = std::move(message)] {
            OnMessage(message.Payload, message.Type, message.EndOfMessage);
        });
    }
    if (!isClose) return;
    SendClose(code, description);
    connection->Close();
}

// REQUIRES: the lock.
void THxWebSocketClient::NoteClose(const TBytes& payload) {
    closeCode_ = payload.size() < 2 ? 1005 : LoadBE<uint16_t>(payload.data());
    closeDescription_ = payload.size() < 3 ? "" : std::string(AsText(TByteView(payload).subspan(2)));
    if (state_ != sClosed) state_ = state_ == sCloseSent ? sClosed : sCloseReceived;
}

void THxWebSocketClient::WriteFrame(const TConnection& connection, THxWebSocketFrameType type, bool isFinal,
                                    TByteView payload) {
    std::array<uint8_t, 4> key;
    std::ranges::copy(RandomBytes(key.size()), key.begin());
    BuildFrame(sendBuffer_, type, isFinal, payload, key);
    connection->Write(sendBuffer_);
}

// Whoever has the send lock sees the state that holds for all bytes he writes: no frame follows
// the one that closes.
void THxWebSocketClient::SendFrame(THxWebSocketFrameType type, bool isFinal, TByteView payload) {
    std::lock_guard sending(sendLock_);
    TGuard guard(lock_);
    if (!connection_ || (state_ != sOpen && state_ != sCloseReceived)) throw WebSocketException(WhenClosed);
    TConnection connection = connection_;
    size_t limit = settings_.Options.MaxFragmentSize;
    guard.unlock();
    if (type == ftPing || type == ftPong) return WriteFrame(connection, type, true, payload);

    if (!messageComplete_ && type != sentType_)
        throw WebSocketException("The MessageType argument is not equal to the previous value");
    bool isFirst = std::exchange(messageComplete_, isFinal);
    sentType_ = type;
    do {
        size_t count = limit == 0 ? payload.size() : std::min(limit, payload.size());
        bool isLast = count == payload.size();
        WriteFrame(connection, isFirst ? type : ftContinue, isLast && isFinal, payload.first(count));
        payload = payload.subspan(count);
        isFirst = false;
    } while (!payload.empty());
}

void THxWebSocketClient::Send(TByteView data, THxWebSocketMessageType type, bool endOfMessage) {
    if (type == mtClose) throw WebSocketException("Use the Close method to send the close message");
    if (data.size() > INT32_MAX) throw WebSocketException(Format("Invalid input argument: %s", "Data"));
    SendFrame(type == mtText ? ftText : ftBinary, endOfMessage, data);
}

void THxWebSocketClient::Ping(TByteView payload) {
    TDeadline deadline = TDeadline::After(TimeoutMilliseconds());
    TGuard guard(lock_);
    uint64_t before = pongs_;
    guard.unlock();
    SendFrame(ftPing, true, payload);
    guard.lock();
    auto isOver = [&] { return pongs_ != before || IsIdle(); };
    if (deadline.Never()) changed_.wait(guard, isOver);
    else changed_.wait_until(guard, deadline.End(), isOver);
    if (pongs_ == before || IsIdle()) throw WebSocketException("Timeout expired, server has not responded");
}

void THxWebSocketClient::CheckReceive() const {
    if (!connection_) throw WebSocketException(WhenClosed);
    if (OnMessage) {
        throw WebSocketException("Calling the Receive method is prohibited when the OnMessage event handler is set");
    }
}

// Until so many frames are queued. False when the time is up first, or no more can come.
bool THxWebSocketClient::WaitForFrame(TGuard& guard, size_t count, int milliseconds) {
    TDeadline deadline = TDeadline::After(milliseconds);
    auto isOver = [&] { return queue_.size() >= count || state_ != sOpen; };
    if (deadline.Never()) changed_.wait(guard, isOver);
    else changed_.wait_until(guard, deadline.End(), isOver);
    return queue_.size() >= count;
}

size_t THxWebSocketClient::Receive(std::span<uint8_t> buffer, THxWebSocketMessageType& type, bool& endOfMessage) {
    int timeout = TimeoutMilliseconds();
    TGuard guard(lock_);
    CheckReceive();
    endOfMessage = false;
    if (!WaitForFrame(guard, 1, timeout)) {
        if (state_ == sOpen) return 0;
        throw WebSocketException(NotEnoughData);
    }
    type = queue_.front().Type;
    size_t total = 0;
    while (total < buffer.size() && !endOfMessage && !queue_.empty() && queue_.front().Type == type) {
        TQueuedFrame& frame = queue_.front();
        size_t count = std::min(buffer.size() - total, frame.Payload.size() - frame.Taken);
        std::copy_n(frame.Payload.begin() + ptrdiff_t(frame.Taken), count, buffer.begin() + ptrdiff_t(total));
        total += count;
        frame.Taken += count;
        if (frame.Taken < frame.Payload.size()) break;
        endOfMessage = frame.EndOfMessage;
        queue_.pop_front();
    }
    return total;
}

TBytes THxWebSocketClient::ReceiveMessage(THxWebSocketMessageType& type) {
    return ReceiveMessage(type, TimeoutMilliseconds());
}

TBytes THxWebSocketClient::ReceiveMessage(THxWebSocketMessageType& type, int milliseconds) {
    TGuard guard(lock_);
    CheckReceive();
    size_t frames = 0, size = 0;
    do {
        if (!WaitForFrame(guard, frames + 1, milliseconds)) throw WebSocketException(NotEnoughData);
        if (frames > 0 && queue_[frames].Type == mtClose) {  // cuts the message off
            queue_.erase(queue_.begin(), queue_.begin() + ptrdiff_t(frames));
            throw WebSocketException(NotEnoughData);
        }
        size += queue_[frames].Payload.size() - queue_[frames].Taken;
    } while (!queue_[frames++].EndOfMessage);

    type = queue_.front().Type;
    TBytes message;
    message.reserve(size);
    for (; frames > 0; --frames) {
        TQueuedFrame& frame = queue_.front();
        message.insert(message.end(), frame.Payload.begin() + ptrdiff_t(frame.Taken), frame.Payload.end());
        queue_.pop_front();
    }
    return message;
}

THxWebSocketState THxWebSocketClient::State() const {
    std::lock_guard guard(lock_);
    return state_;
}

THxWebSocketCloseStatus THxWebSocketClient::CloseStatus() const {
    std::lock_guard guard(lock_);
    return THxWebSocketCloseStatus(std::ranges::find(CloseCodes, closeCode_) - CloseCodes);
}

std::string THxWebSocketClient::CloseStatusDescription() const {
    std::lock_guard guard(lock_);
    return closeDescription_;
}

std::string THxWebSocketClient::NegotiatedSubProtocol() const {
    std::lock_guard guard(lock_);
    return subProtocol_;
}

std::string THxWebSocketClient::NegotiatedExtensions() const {
    std::lock_guard guard(lock_);
    return extensions_;
}

THxWebHeaderCollection THxWebSocketClient::ResponseHeaders() const {
    std::lock_guard guard(lock_);
    return responseHeaders_;
}

bool THxWebSocketClient::IsSecure() const {
    std::lock_guard guard(lock_);
    return connection_ && connection_->GetIsSecure();
}

// Heartbeat and watchdog.

// On that thread itself there is nothing to wait for: it ends when the caller returns.
void THxWebSocketClient::JoinEndedWatcher() {
    TGuard guard(lock_);
    if (!watcher_ || !watcher_->IsTerminated() || watcher_->IsCurrentThread()) return;
    std::shared_ptr<TWatcher> ended = std::move(watcher_);
    guard.unlock();
    ended->Join();
}

// Gives the lock back.
void THxWebSocketClient::EndWatcher(TGuard& guard) {
    std::shared_ptr<TWatcher> watcher = watcher_;
    isLost_ = false;
    changed_.notify_all();
    guard.unlock();
    if (watcher) watcher->Terminate();
}

TWatchedConnection::TStatus THxWebSocketClient::Status() const {
    std::lock_guard guard(lock_);
    return {state_ == sOpen, isLost_ && IsIdle(), generation_, pongs_, settings_.HeartBeat, settings_.WatchDog};
}

void THxWebSocketClient::GiveUp() {
    TGuard guard(lock_);
    TConnection connection = connection_;
    guard.unlock();
    GiveUp(connection);
}

void THxWebSocketClient::HandleWatchEnd() {
    if (OnConnectFail) Deliver(ekConnectFail, [this] { OnConnectFail(); });
}

}  // namespace lumaris
