/*
 * Carries one channel of an SSH connection in both directions. ProcessMessage takes what the
 * server sends and changes the state, the windows and the buffer; callers wait on `changed_` for
 * the state or the send window, and read from the buffer. State and send window are guarded by
 * `lock_`, which is released before anything is sent, while the counters of the receiving side are
 * atomic. Closing has two halves: `state_` tells what this end has decided, `ended_` that nothing
 * more is expected from the other one.
 */
#include "ssh/Channel.h"

#include "ssh/Connection.h"
#include "ssh/Messages.h"

namespace lumaris {

namespace {

constexpr size_t MaxData = 32768;  // of one message: what every server takes
constexpr uint32_t Prohibited = 1;

// Stands in when the server gives no text of its own. Opened also uses it with reason 0, which
// yields "error code 0".
std::string RefusalText(uint32_t reason) {
    switch (reason) {
        case Prohibited: return "Opening channel is administratively prohibited";
        case 2: return "Opening channel failed - connection failed";
        case 3: return "Opening channel failed - unknown channel type";
        default: return Format("Opening channel failed with error code %d", reason);
    }
}

}  // namespace

TSsh2Channel::TSsh2Channel(TSsh2Connection& connection, TKind kind, uint32_t number)
    : connection_(connection), kind_(kind), number_(number), granted_(connection.Parameters().WindowSize) {}

// ---------------------------------------------------------------- opening and closing

void TSsh2Channel::WaitOpened(const TDeadline& deadline) {
    std::unique_lock guard(lock_);
    auto decided = [this] { return state_ != Opening; };
    // Checked only when there is something to wait for, so the connection's own thread may still
    // ask about a channel that is already decided.
    if (!decided()) connection_.CheckMayWait();
    if (deadline.Never()) changed_.wait(guard, decided);
    else if (!changed_.wait_until(guard, deadline.End(), decided)) {
        // Opened finds the state no longer Opening and answers a late confirmation with a close,
        // so the server doesn't keep a channel that nobody uses.
        state_ = Closed;  // a late answer finds nobody
        throw EHxError(heConnectionTimeout);
    }
    if (state_ == Refusal) throw EHxError(heOpenChannelError, refusal_);
    if (state_ == Open) return;
    // The channel was closed before it opened. If the connection failed, its own error comes
    // first; the general one is left for the other cases.
    guard.unlock();
    connection_.RaiseFailure();
    throw EHxError(heOpenChannelError);
}

void TSsh2Channel::Opened(uint32_t remoteNumber, uint32_t window, uint32_t maxPacket) {
    // Set even for a channel that is no longer wanted, because the close sent below must name the
    // server's number for it.
    remoteNumber_ = remoteNumber;
    std::unique_lock guard(lock_);
    remoteWindow_ = window;
    // A maximum packet of 0 is treated as a refusal: SendData would cut pieces of 0 bytes and
    // never get on.
    remoteMaxPacket_ = maxPacket;
    // Given up in the meantime, or of no use.
    const bool wanted = state_ == Opening && maxPacket > 0;
    if (wanted) state_ = Open;
    else if (state_ == Opening) state_ = Refusal, refusal_ = RefusalText(0);
    changed_.notify_all();
    guard.unlock();
    if (!wanted) connection_.SendToChannel(*this, SSH_MSG_CHANNEL_CLOSE);
}

void TSsh2Channel::Refused(std::string reason) {
    {
        std::lock_guard guard(lock_);
        state_ = Refusal;
        refusal_ = std::move(reason);
        // A refused channel never existed for the server, so no close will follow and WaitClosed
        // must not wait for one.
        ended_ = true;
        changed_.notify_all();
    }
    buffer_.Close();
}

bool TSsh2Channel::IsOpen() const {
    std::lock_guard guard(lock_);
    return state_ == Open;
}

bool TSsh2Channel::IsClosed() const {
    std::lock_guard guard(lock_);
    return state_ == Refusal || state_ == Closed;
}

void TSsh2Channel::WaitClosed() {
    std::unique_lock guard(lock_);
    if (!ended_) connection_.CheckMayWait();
    // Two waits: without limit until either end closes, then at most MaxSilence milliseconds for
    // the other end's close. When that has already come, both return at once.
    changed_.wait(guard, [this] { return ended_ || state_ == Closed; });
    changed_.wait_for(guard, std::chrono::milliseconds(MaxSilence), [this] { return ended_; });
}

void TSsh2Channel::Close() {
    std::unique_lock guard(lock_);
    // Only the call that finds the channel open sends the close, so repeated calls send one. A
    // channel that is still opening gets its close from Opened, once the server's number is known.
    const bool wasOpen = state_ == Open;
    // A refusal is kept, so that WaitOpened can still report its reason.
    if (state_ != Refusal) state_ = Closed;
    changed_.notify_all();
    guard.unlock();
    buffer_.Close();
    try {
        if (wasOpen) connection_.SendToChannel(*this, SSH_MSG_CHANNEL_CLOSE);
    } catch (const SocketException&) {
        // There is no connection to close the channel of.
    }
}

void TSsh2Channel::End() {
    {
        std::lock_guard guard(lock_);
        if (state_ != Refusal) state_ = Closed;
        ended_ = true;
        changed_.notify_all();
    }
    buffer_.Close();
}

void TSsh2Channel::RaiseFailure() const { connection_.RaiseFailure(); }

void TSsh2Channel::Abandon() {
    // Close has to come first: End sets the state to Closed, after which Close would no longer
    // tell the server.
    Close();
    End();
}

// ---------------------------------------------------------------- data

size_t TSsh2Channel::SendData(TByteView bytes) {
    size_t sent = 0;
    while (sent < bytes.size()) {
        std::unique_lock guard(lock_);
        auto ready = [this] { return (state_ == Open && remoteWindow_ > 0) || state_ == Refusal || state_ == Closed; };
        if (!ready()) connection_.CheckMayWait();
        // The time starts anew for each piece, so Timeout limits each wait for window space and
        // not the whole call.
        TDeadline deadline = TDeadline::After(Timeout);
        if (deadline.Never()) changed_.wait(guard, ready);
        else if (!changed_.wait_until(guard, deadline.End(), ready)) throw EHxError(heTimeoutSession);
        if (state_ != Open || eofSent_) break;
        // The smallest of the four limits wins. With a window of 100000 and a maximum packet of
        // 32768, 70000 bytes go out as 32768, 32768 and 4464, which leaves 30000 of the window.
        size_t count = std::min<uint64_t>({remoteWindow_, remoteMaxPacket_, MaxData, bytes.size() - sent});
        // Taken off under the lock and before sending, so that no other writer can spend the same
        // part of the window.
        remoteWindow_ -= count;
        guard.unlock();

        uint8_t length[4];
        StoreBE<uint32_t>(length, uint32_t(count));
        if (!connection_.SendToChannel(*this, SSH_MSG_CHANNEL_DATA, length, bytes.subspan(sent, count))) break;
        sent += count;
    }
    // Raises when the connection failed. After an ordinary close of the channel the caller gets
    // the smaller count instead.
    if (sent < bytes.size()) connection_.RaiseFailure();
    return sent;
}

void TSsh2Channel::SendEof() {
    if (eofSent_.exchange(true)) return;
    connection_.SendToChannel(*this, SSH_MSG_CHANNEL_EOF);
    // A tunnel closes once both directions have ended; ProcessMessage makes the same test when the
    // server's end comes second. Each side sets its own flag before it looks at the other's, so at
    // least one of them sees both.
    if (eofReceived_ && kind_ == Tunnel) Close();
}

size_t TSsh2Channel::Read(std::span<uint8_t> target) { return Taken(buffer_.Read(target)); }
size_t TSsh2Channel::Skip(size_t count) { return Taken(buffer_.Skip(count)); }

size_t TSsh2Channel::Taken(size_t count) {
    // Zero bytes can mean that nothing is there yet or that nothing will come. Only a closed
    // buffer without the server's EOF leads to the connection's failure.
    if (count > 0) GiveBack(count);
    else if (!eofReceived_ && buffer_.WaitForData(1, 0) == heSocketClosed) connection_.RaiseFailure();
    return count;
}

// The server may send as much again as was read: so no more than a window is ever held.
void TSsh2Channel::GiveBack(size_t count) {
    // Reports only once half a window has been read, which saves a message for each small read.
    // With a window of 1000000, a first read of 300000 sends nothing, and a second one reports
    // 600000.
    if ((unreported_ += count) < connection_.Parameters().WindowSize / 2 || eofReceived_) return;
    // Taken in one step: if two threads pass the limit together, one gets the whole amount and the
    // other finds 0.
    uint64_t more = unreported_.exchange(0);
    if (more == 0) return;
    // Raised before the message goes out; otherwise data that the server sends in answer could
    // exceed `granted_` and be rejected in ProcessMessage.
    granted_ += more;
    uint8_t fields[4];
    StoreBE<uint32_t>(fields, uint32_t(more));
    connection_.SendToChannel(*this, SSH_MSG_CHANNEL_WINDOW_ADJUST, fields);
}

// ---------------------------------------------------------------- what arrives

void TSsh2Channel::ProcessMessage(uint8_t message, TSshReader& reader) {
    switch (message) {
        case SSH_MSG_CHANNEL_OPEN_CONFIRMATION: {
            // Read in separate steps because the fields must be taken in order, and C++ doesn't
            // fix the order in which arguments are evaluated.
            uint32_t number = reader.ReadUInt32(), window = reader.ReadUInt32();
            Opened(number, window, reader.ReadUInt32());
            break;
        }
        case SSH_MSG_CHANNEL_OPEN_FAILURE: {
            uint32_t reason = reader.ReadUInt32();
            std::string text(reader.ReadText());
            if (text.empty()) text = RefusalText(reason);
            // "open failed" is all that servers say of a place that they don't forward to.
            if (reason == Prohibited && !destination_.empty()) text += ": " + destination_;
            Refused(std::move(text));
            break;
        }
        case SSH_MSG_CHANNEL_WINDOW_ADJUST: {
            uint32_t more = reader.ReadUInt32();
            std::lock_guard guard(lock_);
            // Added in 64 bits and then capped, so the sum can't wrap to a small window.
            remoteWindow_ = std::min<uint64_t>(remoteWindow_ + more, UINT32_MAX);
            changed_.notify_all();
            break;
        }
        case SSH_MSG_CHANNEL_EXTENDED_DATA:
        case SSH_MSG_CHANNEL_DATA: {
            const bool isError = message == SSH_MSG_CHANNEL_EXTENDED_DATA;
            if (isError) reader.ReadUInt32();
            TByteView data = reader.ReadString();
            // Counts both kinds of data against all that was ever granted. A server that sends
            // more than its window breaks the protocol, and the error reaches whoever delivers the
            // message.
            if ((received_ += data.size()) > granted_) throw EHxError(heInvalidMessage);
            // Dropped bytes have used up window like others. They are given back at once, or a
            // talkative program would in time stall its own output.
            if (isError) GiveBack(data.size());  // a program's complaints are dropped
            else if (!IsClosed()) buffer_.Write(data);
            break;
        }
        case SSH_MSG_CHANNEL_EOF:
            // Set before the buffer closes, so that a reader who finds it closed takes this for a
            // regular end.
            eofReceived_ = true;
            buffer_.Close();
            if (eofSent_ && kind_ == Tunnel) Close();
            break;
        case SSH_MSG_CHANNEL_CLOSE:
            // Before End, since it answers with a close only while the state is still Open.
            Close();
            eofReceived_ = true;
            End();
            break;
        case SSH_MSG_CHANNEL_REQUEST: ProcessRequest(reader); break;
        case SSH_MSG_CHANNEL_SUCCESS:
        case SSH_MSG_CHANNEL_FAILURE: {
            std::unique_lock guard(lock_);
            // Answers don't say which request they belong to; they come in the order of the
            // requests, so the front entry is the one meant. An answer that nobody waits for is
            // ignored.
            bool close = !closesWhenRefused_.empty() && closesWhenRefused_.front();
            if (!closesWhenRefused_.empty()) closesWhenRefused_.pop_front();
            guard.unlock();
            if (close && message == SSH_MSG_CHANNEL_FAILURE) Close();
        }
    }
}

void TSsh2Channel::ProcessRequest(TSshReader& reader) {
    std::string_view name = reader.ReadText();
    bool wantReply = reader.ReadBool(), known = name.starts_with("keepalive@");
    if (name == "exit-status") exitStatus_ = int(reader.ReadUInt32());
    else if (name == "exit-signal") exitStatus_ = -1;
    // Whatever asks for a reply gets exactly one, since the server too matches replies by order.
    // Only keepalives are answered with success.
    if (wantReply) connection_.SendToChannel(*this, known ? SSH_MSG_CHANNEL_SUCCESS : SSH_MSG_CHANNEL_FAILURE);
}

// ---------------------------------------------------------------- requests

void TSsh2Channel::SendRequest(std::string_view name, TAnswer answer, TByteView fields) {
    if (answer != NoAnswer) {
        std::lock_guard guard(lock_);
        // Queued before the request is sent, because the answer may arrive on another thread
        // before SendToChannel returns.
        closesWhenRefused_.push_back(answer == CloseWhenRefused);
    }
    TBytes request;
    TSshWriter writer(request);
    writer.WriteString(name);
    writer.WriteBool(answer != NoAnswer);
    writer.WriteBytes(fields);
    connection_.SendToChannel(*this, SSH_MSG_CHANNEL_REQUEST, request);
}

void TSsh2Channel::SendEnv(std::string_view name, std::string_view value) {
    TBytes fields;
    TSshWriter writer(fields);
    writer.WriteString(name);
    writer.WriteString(value);
    SendRequest("env", NoAnswer, fields);
}

void TSsh2Channel::SendPtyRequest(const THxTerminalInfo& terminal) {
    TBytes fields;
    TSshWriter writer(fields);
    writer.WriteString(terminal.TerminalType);
    for (int size : {terminal.Cols, terminal.Rows, terminal.Width, terminal.Height}) writer.WriteUInt32(uint32_t(size));
    writer.WriteString("");  // modes
    SendRequest("pty-req", NoAnswer, fields);
}

void TSsh2Channel::SendWindowChange(const THxTerminalInfo& terminal) {
    TBytes fields;
    TSshWriter writer(fields);
    for (int size : {terminal.Cols, terminal.Rows, terminal.Width, terminal.Height}) writer.WriteUInt32(uint32_t(size));
    SendRequest("window-change", NoAnswer, fields);
}

void TSsh2Channel::SendBreak(int milliseconds) {
    TBytes fields;
    TSshWriter(fields).WriteUInt32(uint32_t(milliseconds));
    SendRequest("break", Answer, fields);
}

// Either answer shows that the server is alive, so a failure doesn't close the channel.
void TSsh2Channel::SendKeepAlive() { SendRequest(SshKeepAliveName, Answer); }

void TSsh2Channel::SendExec(std::string_view command) {
    TBytes fields;
    TSshWriter(fields).WriteString(command);
    SendRequest("exec", NoAnswer, fields);
}

void TSsh2Channel::SendSubsystem(std::string_view name) {
    TBytes fields;
    TSshWriter(fields).WriteString(name);
    SendRequest("subsystem", CloseWhenRefused, fields);
}

}  // namespace lumaris
