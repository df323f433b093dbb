/*
 * Runs the client end of a WebSocket connection. Open makes a new TLink, which holds the stream,
 * the state, the turn to send and the queue of received frames of that one connection. The
 * background thread comes in through Listen, which reads bytes, cuts them into frames and hands
 * these to OnMessage or, without that handler, queues them for Receive and ReceiveMessage. The
 * client's lock guards the state, but is given back while frames are written and handlers run, so
 * the state is looked at again afterwards. Whoever changes something that others wait for notifies
 * changed_.
 */
#include "web/WebSocketClient.h"

#include <algorithm>
#include <deque>

#include "base/Text.h"
#include "crypto/Random.h"
#include "web/WebSocketUpgrade.h"

namespace lumaris {

namespace {

// The position of a code is the number of its THxWebSocketCloseStatus: Close indexes the table
// with the status, CloseStatus searches it the other way. So the order must match the enum: status
// 2 is 1002.
constexpr uint16_t CloseCodes[] = {1000, 1001, 1002, 1003, 1005, 1006, 1007, 1008, 1009, 1010, 1011, 1015};

constexpr auto WhenOpen = "The operation is not allowed when the client is open";
constexpr auto WhenClosed = "The operation is not allowed when the client is closed";
constexpr auto NotEnoughData = "There is no enough data to read";

struct TQueuedFrame {
    TBytes Payload;
    THxWebSocketMessageType Type;
    bool EndOfMessage;
    // Bytes of Payload that Receive has already handed out; ReceiveMessage leaves them out too.
    size_t Taken = 0;
};

}  // namespace

// One attempt to connect and what came of it. It is held by shared pointers, so a thread that
// still works with an old link keeps it alive after Open has put a new one in its place.
struct THxWebSocketClient::TLink {
    explicit TLink(int number) : Number(number) {}

    // One more than that of the link before, so that Status can tell one connection from the next.
    const int Number;
    THxCancellationToken Opening;  // ends the attempt

    // Guarded by the client's lock. What Opened holds never changes once it is there.
    THxWebSocketState State = sConnecting;
    // Its Stream stays null until Open has succeeded, which is how the other methods see that
    // there was a connection at all.
    TWebSocketUpgrade Opened;
    bool HasEnded = false;
    std::optional<TDeadline> Leaving;  // Close has returned before the server answered
    uint16_t CloseCode = 0;
    std::string CloseDescription;
    std::deque<TQueuedFrame> Queue;
    // Only counts up; Ping compares it with an earlier value to notice an answer.
    uint64_t Pongs = 0;

    // Of the thread that has set this: one after the other they write whole frames.
    bool IsSending = false;           // guarded by the client's lock
    std::condition_variable HasSent;  // it is reset
    TBytes SendBuffer;
    bool IsMessageComplete = true;
    THxWebSocketFrameType SentType = ftText;

    // Of the thread that receives.
    THxWebSocketFrameReader Reader;
    THxWebSocketMessageType ReceivedType = mtBinary;  // of the message whose frames arrive

    // After the server's close frame one frame may still go out, our own close frame in answer.
    // SayFarewell moves the state on from here, so a second one can't follow.
    bool CanSend() const { return State == sOpen || State == sCloseReceived; }
    bool IsOver() const { return State == sClosed || State == sAborted; }
    // Until nobody else sends; false when the limit passes first. REQUIRES: the client's lock.
    bool WaitForOthers(TGuard& guard, const TDeadline& limit) {
        auto isFree = [this] { return !IsSending; };
        if (!limit.Never()) return HasSent.wait_until(guard, limit.End(), isFree);
        HasSent.wait(guard, isFree);
        return true;
    }
    // WebSocket wants the frames of a client masked, with a fresh random key for each. SendBuffer
    // is used again from frame to frame, so only the holder of the turn may call this.
    void WriteFrame(THxWebSocketFrameType type, bool isFinal, TByteView payload) {
        std::array<uint8_t, 4> key;
        std::ranges::copy(RandomBytes(key.size()), key.begin());
        BuildFrame(SendBuffer, type, isFinal, payload, key);
        Opened.Stream->Write(SendBuffer);
    }
};

// Writes to a link while it lives. REQUIRES: nobody else sends, and the lock, which it gives back.
class THxWebSocketClient::TSender {
public:
    // Takes the mutex out of the guard, because the destructor has to lock it again by itself. The
    // guard must not hold the lock when the sender goes, or the thread would wait for itself.
    TSender(TGuard& guard, TLink& link) : lock_(*guard.mutex()), link_(link) {
        link_.IsSending = true;
        guard.unlock();
    }
    // Runs as well when a write throws, so a failed frame doesn't keep the turn from the others.
    ~TSender() {
        std::lock_guard guard(lock_);
        link_.IsSending = false;
        link_.HasSent.notify_all();
    }

private:
    std::mutex& lock_;
    TLink& link_;
};

// --- Settings

THxWebSocketClient::THxWebSocketClient(std::string requestUri) { settings_.RequestUri = std::move(requestUri); }

THxWebSocketSettings THxWebSocketClient::Settings() const {
    std::lock_guard guard(lock_);
    return settings_;
}

void THxWebSocketClient::SetSettings(THxWebSocketSettings settings) {
    TGuard guard(lock_);
    // While a link is in use, only the timeout and the fragment size may change. The new settings
    // are compared with a copy of the old ones that has just these two replaced, so a difference
    // anywhere else throws before anything is stored.
    if (!IsIdle()) {
        THxWebSocketSettings allowed = settings_;
        allowed.Options.ReadWriteTimeout = settings.Options.ReadWriteTimeout;
        allowed.Options.MaxFragmentSize = settings.Options.MaxFragmentSize;
        if (settings != allowed) throw WebSocketException("Changing an option is not allowed when the client is open");
    }
    settings_ = std::move(settings);
    // The copied pointer keeps the stream alive until its timeout is set, after the lock has been
    // given back.
    auto stream = link_ ? link_->Opened.Stream : nullptr;
    int timeout = std::max(settings_.Options.ReadWriteTimeout, 0);
    if (thread_) thread_->Wake();
    guard.unlock();
    if (stream) stream->SetTimeout(timeout);
}

// The largest value that can be multiplied is 2147483 seconds, giving 2147483000; one second more
// would overflow an int, so from there on it is INT32_MAX. Negative values become -1, for no
// limit. REQUIRES: the client's lock.
int THxWebSocketClient::TimeoutMilliseconds() const {
    int seconds = settings_.Options.ReadWriteTimeout;
    return seconds < 0 ? -1 : seconds < 2147484 ? seconds * 1000 : INT32_MAX;
}

// --- Events

template <class F>
void THxWebSocketClient::Deliver(TEventKind kind, F call) {
    TGuard guard(lock_);
    const THxEventCallMode mode = settings_.EventsCallMode;
    // Others must know when the thread that receives waits.
    const bool isAwaited = mode == ecSynchronous && thread_ && thread_->IsCurrentThread();
    // A handler that calls Close or Ping here would wait for the very thread that waits for it.
    // The flag lets IsHeldUp see that, and the notification makes those who already wait look
    // again.
    if (isAwaited) {
        awaitsEvent_ = true;
        changed_.notify_all();
    }
    guard.unlock();
    // Takes the flag back even when the call throws.
    struct TWait {
        ~TWait() {
            if (!IsAwaited) return;
            std::lock_guard guard(Client.lock_);
            Client.awaitsEvent_ = false;
        }
        THxWebSocketClient& Client;
        const bool IsAwaited;
    } wait{*this, isAwaited};
    // The call may run later and on another thread, so only then is it decided whether the client
    // still wants it. The lock is given back first, since handlers call the client's methods.
    events_.Call(mode, kind, [this, call = std::move(call)] {
        TGuard guard(lock_);
        const bool isWanted = !isDestroyed_;
        guard.unlock();
        if (isWanted) call();
    });
}

// A later error takes the place of one that nobody was told yet.
void THxWebSocketClient::ReportError(std::exception_ptr error) {
    if (!OnAsyncError) return;
    {
        std::lock_guard guard(lock_);
        pendingError_ = error;
    }
    try {
        // Two errors can come before the first call runs: the handler then gets the second one,
        // and the other call finds null and does nothing.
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

// --- Who may connect and close. A link begins in Open and ends in End, and nowhere else.

bool THxWebSocketClient::IsIdle() const { return !link_ || link_->IsOver(); }

// Whether the caller waits in vain for anything that is received: the thread that does it is his
// own, or waits for the event that he is in.
bool THxWebSocketClient::IsHeldUp() const {
    return thread_ && (thread_->IsCurrentThread() || (awaitsEvent_ && IsAsyncEventThread()));
}

// Also returns when the time is up or the caller is held up, and doesn't say which, so callers
// must check their condition again. The lock is held on return.
template <class F>
void THxWebSocketClient::WaitUntil(TGuard& guard, const TDeadline& deadline, F condition) {
    auto isOver = [&] { return condition() || IsHeldUp(); };
    if (deadline.Never()) changed_.wait(guard, isOver);
    else changed_.wait_until(guard, deadline.End(), isOver);
}

// A repair is the watchdog's: it does nothing when it isn't wanted any more.
void THxWebSocketClient::Open(THxCancellationToken* token, bool isRepair) {
    if (token) token->ThrowIfCancellationRequested();
    TGuard guard(lock_);
    // Close was called inside an event and has left this link waiting for the server. It doesn't
    // count as idle yet, so it is ended here; otherwise the new connection would be refused.
    if (link_ && link_->Leaving && !link_->HasEnded) {
        TLinkPtr leaving = link_;
        guard.unlock();
        End(leaving);
        guard.lock();
    }
    // Close or Abort may have cleared isLost_ since the watchdog decided on the repair; then the
    // connection stays closed.
    if (isRepair && !isLost_) return;
    if (settings_.RequestUri.empty()) throw WebSocketException("The RequestUri cannot be empty");
    if (isDestroyed_) throw WebSocketException(WhenClosed);
    if (!IsIdle()) throw WebSocketException(WhenOpen);
    // Made once and kept for all later links.
    if (!thread_) thread_ = std::make_unique<TThread>(static_cast<TWatchedConnection&>(*this));
    const THxWebSocketSettings settings = settings_;
    const TLinkPtr link = link_ = std::make_shared<TLink>(link_ ? link_->Number + 1 : 1);
    pendingError_ = nullptr;
    guard.unlock();

    TWebSocketUpgrade opened;
    // The callback holds the link itself, not the client. Both ways out of the attempt unregister
    // it, so a later cancellation of the token doesn't reach this link.
    int registration = token ? token->Register([link] { link->Opening.Cancel(); }) : 0;
    try {
        if (BeforeConnect) BeforeConnect();
        // Connecting runs without the lock, so that Close or Abort can get in and cancel Opening
        // meanwhile.
        opened = OpenWebSocket(settings, link->Opening);
    } catch (...) {
        if (token) token->Unregister(registration);
        End(link);
        throw;
    }
    if (token) token->Unregister(registration);

    guard.lock();
    // Somebody ended the link while it was connecting. End found no stream to close then, so the
    // new one is closed here.
    if (link->State != sConnecting) {
        guard.unlock();
        opened.Stream->Close();
        throw OperationCanceledException("Operation canceled");
    }
    link->Opened = std::move(opened);
    link->State = sOpen;
    // Cleared only after success: when a repair fails, Status goes on reporting the loss, until
    // HandleWatchEnd or a call of Close or Abort clears it.
    isLost_ = false;
    changed_.notify_all();
    thread_->Wake();
    guard.unlock();
    if (AfterConnect) AfterConnect();
}

void THxWebSocketClient::End(const TLinkPtr& link) {
    TGuard guard(lock_);
    End(guard, link, false);
}

// The first call for a link decides how it ends, and tells the program. Gives the lock back.
void THxWebSocketClient::End(TGuard& guard, const TLinkPtr& link, bool isAbort) {
    // Several threads may end the same link, such as Close and the receiving thread. The exchange
    // under the lock picks one of them to set the code and to raise AfterDisconnect.
    const bool isFirst = !std::exchange(link->HasEnded, true);
    const auto stream = link->Opened.Stream;
    const bool isClean = link->State == sCloseReceived || link->State == sClosed;
    // Without a close frame from the server the end counts as abnormal: a link still in sCloseSent
    // when Close runs out of time gets 1006 and sAborted. After sCloseReceived the server's code
    // stays.
    if (isFirst && stream && (isAbort || !isClean)) link->CloseCode = 1006;
    if (isFirst || isAbort) link->State = isClean && !isAbort ? sClosed : sAborted;
    changed_.notify_all();
    if (thread_) thread_->Wake();
    guard.unlock();

    // Without a stream the attempt may still be running in Open, and only its token can stop it.
    if (stream) stream->Close();
    else link->Opening.Cancel();
    // Afterwards the program may set other handlers.
    guard.lock();
    // Waits until Listen has let go of the link. On the receiving thread itself, or in an event it
    // waits for, IsHeldUp ends the wait at once.
    WaitUntil(guard, TDeadline::After(MaxSilence), [&] { return received_ != link || isDestroyed_; });
    guard.unlock();
    // An attempt that never got a stream ends without this event, as Open throws to its caller
    // instead.
    if (!isFirst || !stream || !AfterDisconnect) return;
    try {
        Deliver(ekDisconnect, [this] { AfterDisconnect(); });
    } catch (...) { ReportError(std::current_exception()); }
}

// Claims the close frame under the lock and sends it afterwards, with the lock given back: a server
// that doesn't read holds up nobody but the caller, and him no longer than the limit.
// REQUIRES: link->CanSend().
void THxWebSocketClient::SayFarewell(TGuard& guard, const TLinkPtr& link, uint16_t code, std::string_view description,
                                     const TDeadline& limit) {
    // Changed before the lock is given back, so senders who still wait for their turn find CanSend
    // false and no second close frame is claimed. From sOpen the answer is still due; from
    // sCloseReceived the exchange is complete.
    link->State = link->State == sOpen ? sCloseSent : sClosed;
    link->CloseCode = code;
    link->CloseDescription = description;
    const bool isUnlimited = settings_.Options.ReadWriteTimeout <= 0;
    changed_.notify_all();
    guard.unlock();

    TBytes payload;
    if (code != 1005 && code != 1006 && code != 1015) {  // these stand for an end without a code
        // The code goes first, high byte first: 1000 is 0x03E8 and becomes 3, 232.
        payload = {uint8_t(code >> 8), uint8_t(code)};
        payload.insert(payload.end(), description.begin(), description.end());
    }
    // With no timeout set, a write to a server that doesn't read could block for good, so the
    // stream gets a limit for the farewell.
    if (isUnlimited) link->Opened.Stream->SetTimeout(int(MaxSilence / 1000));
    guard.lock();
    // Another thread is still in the middle of a frame when the limit passes. No close frame is
    // sent then, but the state stays as claimed, and the caller goes on to end the link.
    if (!link->WaitForOthers(guard, limit)) return guard.unlock();
    TSender sender(guard, *link);
    link->WriteFrame(ftClose, true, payload);
}

void THxWebSocketClient::Close(THxWebSocketCloseStatus status, std::string_view description) {
    if (status == csUnknown) throw WebSocketException(Format("Invalid input argument: %s", "Status"));
    TGuard guard(lock_);
    // Tells the watchdog that this end is wanted, so that it doesn't repair the connection.
    isLost_ = false;
    const TLinkPtr link = link_;
    // Closing while Open still connects is allowed: nothing is sent or awaited, and End cancels
    // the attempt.
    if (!link || (!link->Opened.Stream && link->State != sConnecting)) throw WebSocketException(WhenClosed);
    const int timeout = TimeoutMilliseconds();
    const TDeadline limit = TDeadline::After(timeout < 0 ? MaxSilence : timeout);
    try {
        if (link->CanSend()) {
            SayFarewell(guard, link, CloseCodes[size_t(status)], description, limit);
            // SayFarewell has given the lock back, and WaitUntil needs it.
            guard.lock();
        }
        WaitUntil(guard, limit, [&] { return link->State != sCloseSent; });
        // The answer can't be received before this handler returns. So the deadline is left with
        // the link, which stays in sCloseSent, and Listen ends it when the answer comes or the
        // time is up.
        if (link->State == sCloseSent && IsHeldUp()) {
            link->Leaving = limit;
            return;
        }
    } catch (...) {
        End(link);
        throw;
    }
    End(guard, link, false);
}

void THxWebSocketClient::Abort() {
    TGuard guard(lock_);
    isLost_ = false;
    const TLinkPtr link = link_;
    if (link) End(guard, link, true);
}

// Ends a connection that doesn't answer, or whose server broke the rules.
void THxWebSocketClient::GiveUp(const TLinkPtr& link) {
    TGuard guard(lock_);
    // Only a link that neither side had begun to close counts as lost and is worth a repair.
    if (link->State == sOpen) isLost_ = true;
    try {
        // With 1006 the close frame goes out empty, and the link keeps that code.
        if (link->CanSend()) SayFarewell(guard, link, 1006, {}, TDeadline::After(MaxSilence));
        else guard.unlock();
    } catch (...) {
        // It was lost before.
    }
    End(link);
}

THxWebSocketClient::~THxWebSocketClient() {
    TGuard guard(lock_);
    // Set first: from here on queued events no longer call their handlers, and Open refuses. The
    // thread is joined last, as it may still be in Listen or waiting for an event.
    isDestroyed_ = true;
    isLost_ = false;
    const TLinkPtr link = link_;
    guard.unlock();
    if (link) End(link);
    events_.End();
    if (!thread_) return;
    thread_->Terminate();
    thread_->Join();
}

// --- Receiving, heartbeat and watchdog, on the thread for them

TWatchedConnection::TStatus THxWebSocketClient::Status() const {
    std::lock_guard guard(lock_);
    // All values come from one hold of the lock and so fit together. During a closing handshake
    // HasConnection is still true while IsOpen is not, and a loss is reported only when its link
    // is over, so that no repair starts too early.
    return {.IsOpen = link_ && link_->State == sOpen,
            .HasConnection = link_ && link_->Opened.Stream && !link_->HasEnded,
            .IsLost = isLost_ && IsIdle(),
            .Generation = link_ ? link_->Number : 0,
            .Pongs = link_ ? link_->Pongs : 0,
            .HeartBeat = settings_.HeartBeat,
            .WatchDog = settings_.WatchDog};
}

// REQUIRES: a link, since the other GiveUp looks into it without a check.
void THxWebSocketClient::GiveUp() {
    TGuard guard(lock_);
    const TLinkPtr link = link_;
    guard.unlock();
    GiveUp(link);
}

void THxWebSocketClient::HandleWatchEnd() {
    {
        std::lock_guard guard(lock_);
        isLost_ = false;
    }
    if (!OnConnectFail) return;
    try {
        Deliver(ekConnectFail, [this] { OnConnectFail(); });
    } catch (...) { ReportError(std::current_exception()); }
}

// Waits for data and handles what has come; true when something was read. REQUIRES: a link.
bool THxWebSocketClient::Listen(int milliseconds) {
    TGuard guard(lock_);
    const TLinkPtr link = link_;
    if (!link->Opened.Stream || link->HasEnded) return false;
    if (link->Leaving) {
        const int left = link->Leaving->Left();
        // Waits no longer than a pending Close allows: -1 with 3000 left becomes 3000, and 5000
        // with 2000 left becomes 2000.
        milliseconds = milliseconds < 0 ? left : std::min(milliseconds, left);
    }
    const bool isLate = link->Leaving && link->Leaving->Passed();
    // Marks the link as in use here, so that End on another thread waits until it is reset below.
    received_ = link;
    guard.unlock();

    bool hasHeard = false;
    try {
        if (isLate) End(link);
        else hasHeard = Receive(link, milliseconds);
    } catch (...) {
        guard.lock();
        // Once the link is over, a failing read is merely the result of its stream being closed,
        // and nobody needs to hear of it.
        const bool isNews = !link->IsOver();
        guard.unlock();
        if (isNews) ReportError(std::current_exception());
        GiveUp(link);
    }
    guard.lock();
    received_ = nullptr;
    changed_.notify_all();
    return hasHeard;
}

bool THxWebSocketClient::Receive(const TLinkPtr& link, int milliseconds) {
    THxSecureConnection& stream = *link->Opened.Stream;
    if (!stream.WaitForData(milliseconds)) {
        if (!stream.IsAlive()) throw WebSocketException("The server closed the connection");
        return false;
    }
    uint8_t buffer[16384];
    const size_t count = stream.ReadSome(buffer);
    // Zero bytes mean that the server has closed its side, which is in order only after both close
    // frames.
    if (count == 0) {
        // The server may close the connection as soon as both sides have said farewell.
        TGuard guard(lock_);
        if (link->State != sClosed) throw WebSocketException("The server closed the connection");
        guard.unlock();
        End(link);
        return true;
    }
    link->Reader.Append({buffer, count});
    // One read may bring several frames, or only a part of one, which the reader keeps for the
    // next read. The stream is checked each time because a handler may have closed it; what is
    // left is then dropped.
    while (stream.IsOpen()) {
        auto frame = link->Reader.Next();
        if (!frame) break;
        HandleFrame(link, std::move(*frame));
    }
    return true;
}

void THxWebSocketClient::HandleFrame(const TLinkPtr& link, THxWebSocketFrame frame) {
    TGuard guard(lock_);
    if (frame.Type == ftPing || frame.Type == ftPong) {
        // Counted and notified before the event, so a waiting Ping doesn't depend on the handler.
        if (frame.Type == ftPong) ++link->Pongs;
        changed_.notify_all();
        guard.unlock();
        if (OnControlMessage) {
            auto type = frame.Type == ftPing ? cmtPing : cmtPong;
            Deliver(ekEvery, [this, type] { OnControlMessage(type); });
        }
        guard.lock();
        // Looked at again, because the handler may have closed the connection; answering then
        // would throw. The pong carries the payload of the ping.
        const bool isOpen = link->State == sOpen;
        guard.unlock();
        if (frame.Type == ftPing && isOpen) SendFrame(link, ftPong, true, frame.Payload);
        return;
    }

    const bool isClose = frame.Type == ftClose;
    // Continuation frames don't name their type, so that of the message's first frame is
    // remembered for them.
    if (frame.Type == ftText || frame.Type == ftBinary) link->ReceivedType = frame.Type == ftText ? mtText : mtBinary;
    TQueuedFrame message{std::move(frame.Payload), isClose ? mtClose : link->ReceivedType, frame.IsFinal};
    if (isClose && !link->IsOver()) {
        const TBytes& payload = message.Payload;
        // The first two bytes are the code, the rest is the description: 3, 232 gives 1000 and no
        // text. With fewer than two bytes there is no code, for which 1005 stands.
        link->CloseCode = payload.size() < 2 ? 1005 : LoadBE<uint16_t>(payload.data());
        link->CloseDescription = payload.size() < 3 ? "" : std::string(AsText(TByteView(payload).subspan(2)));
        link->State = link->State == sCloseSent ? sClosed : sCloseReceived;
    }
    // The close frame is queued as well, so that Receive and ReceiveMessage can report it as
    // mtClose after the data before it.
    if (!OnMessage) link->Queue.push_back(std::move(message));
    changed_.notify_all();
    guard.unlock();
    if (OnMessage) {
        Deliver(ekEvery, [this, message = std::move(message)] {
            OnMessage(message.Payload, message.Type, message.EndOfMessage);
        });
    }
    if (!isClose) return;

    guard.lock();
    // False when our close frame came first, or when the handler has called Close and so has
    // answered already.
    if (link->CanSend()) {
        const uint16_t code = link->CloseCode;
        // A copy, because SayFarewell assigns to the link's own description and reads its argument
        // again without the lock.
        const std::string description = link->CloseDescription;
        SayFarewell(guard, link, code, description, TDeadline::After(MaxSilence));
    } else {
        guard.unlock();
    }
    End(link);
}

// --- Messages

void THxWebSocketClient::SendFrame(THxWebSocketFrameType type, bool isFinal, TByteView payload) {
    TGuard guard(lock_);
    const TLinkPtr link = link_;
    guard.unlock();
    if (!link) throw WebSocketException(WhenClosed);
    SendFrame(link, type, isFinal, payload);
}

// The state is looked at when it is our turn: so no frame follows the one that closes.
void THxWebSocketClient::SendFrame(const TLinkPtr& link, THxWebSocketFrameType type, bool isFinal, TByteView payload) {
    TGuard guard(lock_);
    link->WaitForOthers(guard, {});
    if (!link->CanSend()) throw WebSocketException(WhenClosed);
    // Read before the sender gives the lock back, as SetSettings may change it at any time.
    const size_t limit = settings_.Options.MaxFragmentSize;
    TSender sender(guard, *link);
    // Control frames may go between the fragments of a message, so they leave IsMessageComplete
    // and SentType alone.
    if (type == ftPing || type == ftPong) return link->WriteFrame(type, true, payload);

    if (!link->IsMessageComplete && type != link->SentType)
        throw WebSocketException("The MessageType argument is not equal to the previous value");
    // The old value tells whether a new message begins. Text sent as "ab" with isFinal false and
    // then "cd" with true goes out as a text frame and a final continuation frame.
    bool isFirst = std::exchange(link->IsMessageComplete, isFinal);
    link->SentType = type;
    // With a limit of 4, ten bytes go out as 4, 4 and 2, and only the last can be final. The test
    // comes at the end so that an empty payload still sends one frame.
    do {
        size_t count = limit == 0 ? payload.size() : std::min(limit, payload.size());
        bool isLast = count == payload.size();
        link->WriteFrame(isFirst ? type : ftContinue, isLast && isFinal, payload.first(count));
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
    TGuard guard(lock_);
    // Starts before sending, so the wait for our turn to send counts too.
    const TDeadline deadline = TDeadline::After(TimeoutMilliseconds());
    const TLinkPtr link = link_;
    if (!link) throw WebSocketException(WhenClosed);
    if (IsHeldUp()) throw WebSocketException("No answer can arrive before the event has returned");
    // Read before the ping goes out, or a quick answer could be missed. Any pong that arrives
    // afterwards counts; its payload isn't compared.
    const uint64_t before = link->Pongs;
    guard.unlock();
    SendFrame(link, ftPing, true, payload);
    guard.lock();
    WaitUntil(guard, deadline, [&] { return link->Pongs != before || link->IsOver(); });
    if (link->Pongs == before || link->IsOver()) throw WebSocketException("Timeout expired, server has not responded");
}

// The link may be over already: frames still in its queue can be read until Open replaces it.
// REQUIRES: the client's lock.
THxWebSocketClient::TLinkPtr THxWebSocketClient::LinkToReceive() const {
    if (!link_ || !link_->Opened.Stream) throw WebSocketException(WhenClosed);
    if (OnMessage) {
        throw WebSocketException("Calling the Receive method is prohibited when the OnMessage event handler is set");
    }
    return link_;
}

// Until so many frames are queued. False when the time is up first, or no more can come.
bool THxWebSocketClient::WaitForFrame(TGuard& guard, const TLinkPtr& link, size_t count, int milliseconds) {
    // Once the link is no longer open, waiting stops, but frames that are already queued still
    // count.
    WaitUntil(guard, TDeadline::After(milliseconds),
              [&] { return link->Queue.size() >= count || link->State != sOpen; });
    return link->Queue.size() >= count;
}

size_t THxWebSocketClient::Receive(std::span<uint8_t> buffer, THxWebSocketMessageType& type, bool& endOfMessage) {
    TGuard guard(lock_);
    const TLinkPtr link = LinkToReceive();
    std::deque<TQueuedFrame>& queue = link->Queue;
    endOfMessage = false;
    if (!WaitForFrame(guard, link, 1, TimeoutMilliseconds())) {
        // The time is up but the link is open: 0 bytes, with endOfMessage false and type left as
        // it was.
        if (link->State == sOpen) return 0;
        throw WebSocketException(NotEnoughData);
    }
    type = queue.front().Type;
    size_t total = 0;
    // Joins frames of one message until the buffer is full. With room for 5 and frames of 3 and 4
    // bytes, the last one final, the first call gives 3 + 2 and the next one the other 2 with
    // endOfMessage true.
    while (total < buffer.size() && !endOfMessage && !queue.empty() && queue.front().Type == type) {
        TQueuedFrame& frame = queue.front();
        size_t count = std::min(buffer.size() - total, frame.Payload.size() - frame.Taken);
        std::copy_n(frame.Payload.begin() + ptrdiff_t(frame.Taken), count, buffer.begin() + ptrdiff_t(total));
        total += count;
        frame.Taken += count;
        // The buffer is full in the middle of the frame, which stays in front for the next call.
        if (frame.Taken < frame.Payload.size()) break;
        endOfMessage = frame.EndOfMessage;
        queue.pop_front();
    }
    return total;
}

TBytes THxWebSocketClient::ReceiveMessage(THxWebSocketMessageType& type) {
    TGuard guard(lock_);
    const int timeout = TimeoutMilliseconds();
    // The other overload takes the lock itself, and a std::mutex can't be locked twice by one
    // thread.
    guard.unlock();
    return ReceiveMessage(type, timeout);
}

TBytes THxWebSocketClient::ReceiveMessage(THxWebSocketMessageType& type, int milliseconds) {
    TGuard guard(lock_);
    const TLinkPtr link = LinkToReceive();
    std::deque<TQueuedFrame>& queue = link->Queue;
    size_t frames = 0, size = 0;
    do {
        // Nothing is taken from the queue until the whole message is there, so a timeout loses no
        // data. The time counts anew for each frame.
        if (!WaitForFrame(guard, link, frames + 1, milliseconds)) throw WebSocketException(NotEnoughData);
        if (frames > 0 && queue[frames].Type == mtClose) {  // cuts the message off
            // The unfinished part goes, the close frame stays in front: the next call returns it
            // as mtClose.
            queue.erase(queue.begin(), queue.begin() + ptrdiff_t(frames));
            throw WebSocketException(NotEnoughData);
        }
        size += queue[frames].Payload.size() - queue[frames].Taken;
    } while (!queue[frames++].EndOfMessage);

    type = queue.front().Type;
    TBytes message;
    message.reserve(size);
    for (; frames > 0; --frames) {
        TQueuedFrame& frame = queue.front();
        message.insert(message.end(), frame.Payload.begin() + ptrdiff_t(frame.Taken), frame.Payload.end());
        queue.pop_front();
    }
    return message;
}

// --- What is known

THxWebSocketState THxWebSocketClient::State() const {
    std::lock_guard guard(lock_);
    // Before the first Open there is no link, which counts as closed.
    return link_ ? link_->State : sClosed;
}

THxWebSocketCloseStatus THxWebSocketClient::CloseStatus() const {
    std::lock_guard guard(lock_);
    const uint16_t code = link_ ? link_->CloseCode : 0;
    // A code that isn't in the table, such as the 0 of a link without a close code, gives the
    // position after the last one, 12.
    return THxWebSocketCloseStatus(std::ranges::find(CloseCodes, code) - CloseCodes);
}

std::string THxWebSocketClient::CloseStatusDescription() const {
    std::lock_guard guard(lock_);
    return link_ ? link_->CloseDescription : "";
}

std::string THxWebSocketClient::NegotiatedSubProtocol() const {
    std::lock_guard guard(lock_);
    // Still there after the connection has ended, until Open makes the next link.
    return link_ ? link_->Opened.SubProtocol : "";
}

std::string THxWebSocketClient::NegotiatedExtensions() const {
    std::lock_guard guard(lock_);
    return link_ ? link_->Opened.Extensions : "";
}

THxWebHeaderCollection THxWebSocketClient::ResponseHeaders() const {
    std::lock_guard guard(lock_);
    return link_ ? link_->Opened.Headers : THxWebHeaderCollection();
}

bool THxWebSocketClient::IsSecure() const {
    std::lock_guard guard(lock_);
    return link_ && link_->Opened.Stream && link_->Opened.Stream->GetIsSecure();
}

}  // namespace lumaris
