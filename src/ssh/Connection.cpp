/*
 * Drives the client's side of an SSH session over a byte transport. Open exchanges identification
 * lines, runs the first key exchange and logs in on the caller's thread, then starts the thread of
 * Run, which takes packets from received_ and passes them to the key exchange, a channel or the
 * global requests. Senders take turns through sendLock_; during a key exchange SendLocked parks
 * other messages in held_ until SendNewKeys releases them in order. stateLock_ guards the
 * channels, the forwardings and the reason of the end. Whatever fails in Run leads to End, which
 * closes the transport and wakes those who wait.
 */
#include "ssh/Connection.h"

#include "crypto/Random.h"
#include "ssh/Messages.h"
#include "ssh/UserAuthentication.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

constexpr size_t MinRoom = 16384;          // for each read
constexpr size_t MaxGreeting = 65536;      // of text before the server's identification line
// This is half of what a 32-bit packet number can count, so an exchange that starts here has as
// many packets again before a number repeats.
constexpr uint64_t MaxPackets = 1u << 31;  // with one key: their numbers must not repeat

// Whether the line says which version the server speaks; raises when that is no use.
bool IsVersionLine(std::string_view line) {
    // Seven characters are the shortest useful line, "SSH-2.0". Other lines are no error:
    // ReadVersion skips them.
    if (line.size() < 7 || !SameText(line.substr(0, 4), "ssh-")) return false;
    auto fail = [&] { return HxError(heInvalidServerVersion, line); };
    size_t dash = line.find('-', 4);
    if (dash == line.npos) throw fail();
    // For "SSH-2.0-name" the dash is found at 7, which makes the version "2.0", split at the dot
    // into 2 and 0.
    std::string_view version = line.substr(4, dash - 4);
    size_t dot = version.find('.');
    if (dot == version.npos) throw fail();
    int64_t major = ToInt64(version.substr(0, dot)), minor = ToInt64(version.substr(dot + 1));
    // 1.99 is how a server says that it speaks version 2 but still takes clients of version 1.
    if (major != 2 && !(major == 1 && minor == 99)) throw HxError(heNotCompatibleServerVersion, 2);
    return true;
}

}  // namespace

// Run's thread holds a shared pointer to the connection, so the last reference may go on that very
// thread. It can't join itself, and destroying a joinable std::thread would terminate the program.
TSsh2Connection::~TSsh2Connection() {
    // Only its own thread is left then.
    if (thread_.joinable()) thread_.detach();
}

// ---------------------------------------------------------------- opening and closing

void TSsh2Connection::Open(std::shared_ptr<TQVVio> vio, const TDeadline& deadline) {
    vio_ = std::move(vio);
    vio_->SetReceiveTimeout(0);  // the deadline limits what is waited for
    deadline_ = deadline;
    received_.resize(65536);

    // Kept without the line end, since the exchange hash covers it in this form.
    session_.ClientVersion = parameters_.ClientVersion.empty() ? SshClientVersion : parameters_.ClientVersion;
    std::string line = session_.ClientVersion + "\r\n";
    if (vio_->Write(AsBytes(line)) < line.size()) vio_->RaiseLastError();
    StartKeyExchange();  // without waiting for the server's line
    ReadVersion();
    // Runs until the server's NEWKEYS sets keyed_. A packet that ProcessTransportMessage doesn't
    // take, such as one of the login, ends the attempt.
    while (!keyed_)
        if (!ProcessTransportMessage(ReceivePacket())) throw EHxError(heUnexpectedPacketType);

    // The login sends and receives through these two functions. The second handles transport
    // messages on the way, so the keys can be renewed in the middle of a login without its
    // noticing.
    TUserAuthentication login(
        parameters_, session_.Id, [this](TByteView message) { SendPacket(message); },
        [this] {
            while (true) {
                TByteView packet = ReceivePacket();
                if (!ProcessTransportMessage(packet)) return packet;
            }
        });
    try {
        login.Run();
    } catch (...) {
        // Saved before login goes out of scope, for the caller who gets the exception.
        authMethods_ = login.AuthMethods();
        throw;
    }
    // A copy for Info(): session_.Info changes with later key exchanges on the receiving thread,
    // this one doesn't.
    info_ = session_.Info;
    if (TQVVioTcp* tcp = GetTcp()) {
        info_.LocalAddress = tcp->GetLocalSockAddr();
        info_.RemoteAddress = tcp->GetRemoteSockAddr();
    }
    deadline_ = {};
    // Up to here closed_ was true, so AddChannel refused channels and Receive sent no keep-alives.
    // It has to change before the thread starts, as End does nothing when it finds closed_ set.
    closed_ = false;
    // The thread's own reference keeps the connection alive until Run returns. The object must
    // therefore be held by a shared_ptr before Open is called.
    thread_ = std::thread([self = shared_from_this()] { self->Run(); });
}

void TSsh2Connection::Close(const std::string& message) {
    // A forked process has a copy of this object but not its thread. The session belongs to the
    // process that opened it, so nothing is sent or joined elsewhere.
    if (!process_.IsCurrent()) return;
    if (!closed_) {
        // Set before the transport is closed: the read that then fails in Run must not be kept as
        // a failure.
        leaving_ = true;
        // A writer that is stuck in there would hold up the good-bye: it isn't said then.
        std::unique_lock guard(sendLock_, std::try_to_lock);
        if (guard) {
            vio_->SetSendTimeout(1);
            TBytes goodbye = BeginMessage(SSH_MSG_DISCONNECT);
            TSshWriter writer(goodbye);
            writer.WriteUInt32(0);
            writer.WriteString(message);
            writer.WriteString("");
            try {
                // Bypasses SendLocked, which would park the good-bye in held_ during a key
                // exchange, and End would come before its release.
                Transmit(goodbye);
            } catch (const SocketException&) {
                // Gone already.
            }
        }
    }
    // A regular end has no reason to report. If Run ended the connection earlier, this returns at
    // once and the reason kept then stays.
    End(nullptr);
}

void TSsh2Connection::Disconnect(const std::string& message) {
    if (!process_.IsCurrent()) return;
    Close(message);
    if (IsOwnThread()) return;
    // Several threads may disconnect at the same time. One joins; the others wait here and then
    // find nothing left to join.
    std::lock_guard guard(joinLock_);
    if (thread_.joinable()) thread_.join();
}

// Close, a farewell that waited too long and Run may all get here; the exchange of closed_ lets
// one through. As closed_, the failure and the channels change under one lock, AddChannel either
// gets its channel in before, and it is ended below, or finds the connection closed with its
// reason in place.
void TSsh2Connection::End(std::exception_ptr reason) {
    std::map<uint32_t, std::shared_ptr<TSsh2Channel>> channels;
    {
        std::lock_guard guard(stateLock_);
        if (closed_.exchange(true)) return;
        if (!leaving_) failure_ = reason;
        // Taken out of the map so that the channels can be ended without holding stateLock_.
        channels.swap(channels_);
    }
    // Has to come before sendLock_ is taken: a writer stuck in the transport holds that lock until
    // its write fails.
    vio_->Close();
    for (auto& [number, channel] : channels) channel->End();
    {
        std::lock_guard guard(sendLock_);
        // No more answers will come. RequestRemoteForwarding wakes up, finds Granted still false
        // and returns 0 instead of sitting out its time.
        for (auto& request : globalRequests_) request->Answered.Set();
    }
    try {
        // Called with neither lock held, so that the event can use the connection without blocking
        // itself.
        if (parameters_.OnDisconnected) parameters_.OnDisconnected();
    } catch (...) {
        // The connection has ended all the same.
    }
}

void TSsh2Connection::CheckMayWait() const {
    // The answer would have to be read by the very thread that waits for it. After the end there
    // is nothing to wait for, so the check passes.
    if (IsOwnThread() && !closed_) throw EError("An event of the receiving thread can't wait for the server");
}

void TSsh2Connection::RaiseFailure() const {
    std::unique_lock guard(stateLock_);
    // Copied under the lock and thrown without it. failure_ stays, so later calls raise the same
    // reason again.
    std::exception_ptr failure = failure_;
    guard.unlock();
    if (failure) std::rethrow_exception(failure);
}

// ---------------------------------------------------------------- sending

void TSsh2Connection::Transmit(TByteView head, TByteView data) {
    // The caller must hold sendLock_: packets have to reach the transport in the order in which
    // sender_ seals them, or the server couldn't open them.
    TBytes& packet = sender_.Begin();
    packet.insert(packet.end(), head.begin(), head.end());
    packet.insert(packet.end(), data.begin(), data.end());
    TByteView bytes = sender_.Seal();
    if (vio_->Write(bytes) == bytes.size()) return;
    // What follows half a packet would be garbage.
    SocketException error(vio_->GetLastErrorMessage(), vio_->GetLastError());
    vio_->Close();
    throw error;
}

void TSsh2Connection::SendPacket(TByteView head, TByteView data) {
    std::lock_guard guard(sendLock_);
    SendLocked(head, data);
}

void TSsh2Connection::SendLocked(TByteView head, TByteView data) {
    const uint8_t message = head[0];
    // Messages of the exchange pass while others are held. If they were parked too, the exchange
    // would never finish and nothing would be released.
    const bool ofExchange = message >= SSH_MSG_KEXINIT && message <= SSH_MSG_LAST_KEX;
    if (holding_ && !ofExchange) {
        // Both parts are copied into one, because the caller's buffers needn't outlive the call;
        // channelHead_, for instance, is used again for the next message.
        TBytes& packet = held_.emplace_back(head.begin(), head.end());
        packet.insert(packet.end(), data.begin(), data.end());
        return;
    }
    Transmit(head, data);
    // The exchange gets no fillers, which strict mode forbids before the first keys, and doesn't
    // count towards the limit.
    if (ofExchange) return;
    // The remainder lies between 0 and 100, so a rate of 100 adds a filler to each message. With
    // 25 the bytes 0 to 25, 101 to 126 and 202 to 227 qualify, 78 of 256.
    if (parameters_.MsgIgnoreRate > 0 && parameters_.MsgIgnoreRate >= RandomBytes(1)[0] % 101) {
        TBytes filler = BeginMessage(SSH_MSG_IGNORE);
        TSshWriter writer(filler);
        // The filler's string is as long as the message itself. Its length is written by hand
        // because the data follows only as Transmit's second part.
        writer.WriteUInt32(uint32_t(head.size() + data.size()));
        writer.WriteBytes(head);
        Transmit(filler, data);
    }
    sentSinceExchange_ += int64_t(head.size() + data.size());
    const int64_t limit = parameters_.RekeyLimit;
    // Looked at once the message is out, so the renewal begins behind it. While an exchange is
    // still under way the call has no effect, and the next message tries again.
    if ((limit > 0 && sentSinceExchange_ >= limit) || sender_.Count() >= MaxPackets) StartExchangeLocked();
}

std::unique_lock<std::timed_mutex> TSsh2Connection::LockSending(bool isFarewell) {
    // An ordinary message waits as long as it takes. A farewell gives up after MaxSilence
    // milliseconds and ends the connection; that makes the stuck writer fail, and the lock comes
    // free. Callers must look at closed_ afterwards.
    if (!isFarewell) return std::unique_lock(sendLock_);
    std::unique_lock guard(sendLock_, std::chrono::milliseconds(MaxSilence));
    if (guard) return guard;
    End(std::make_exception_ptr(EHxError(heTimeoutSession)));
    return std::unique_lock(sendLock_);
}

bool TSsh2Connection::SendToChannel(TSsh2Channel& channel, uint8_t message, TByteView fields, TByteView data) {
    std::unique_lock guard = LockSending(message == SSH_MSG_CHANNEL_CLOSE);
    // Checked under sendLock_, so that data from another thread can't slip out behind the
    // channel's close.
    if (channel.closeSent_ || closed_) return false;
    // Marked before sending: should that fail, the close isn't tried a second time.
    if (message == SSH_MSG_CHANNEL_CLOSE) channel.closeSent_ = true;
    channelHead_.clear();
    TSshWriter writer(channelHead_);
    writer.WriteByte(message);
    // The server finds the channel by the number it chose itself.
    writer.WriteUInt32(channel.remoteNumber_);
    writer.WriteBytes(fields);
    try {
        SendLocked(channelHead_, data);
    } catch (const SocketException&) {
        // After Close a broken transport is expected, so the caller learns that nothing was sent
        // and gets no exception.
        if (!leaving_) throw;
        return false;
    }
    return true;
}

void TSsh2Connection::SendGlobalRequest(std::string_view name, TByteView fields,
                                        std::shared_ptr<TGlobalRequest> request) {
    TBytes message = BeginMessage(SSH_MSG_GLOBAL_REQUEST);
    TSshWriter writer(message);
    writer.WriteString(name);
    // Asks for an answer each time. ProcessGlobalReply matches answers to requests by position
    // alone, so a request without one would shift all that follow.
    writer.WriteBool(true);
    writer.WriteBytes(fields);
    // Answers come in the order of the requests.
    std::lock_guard guard(sendLock_);
    // Queued under the same lock that covers sending, which keeps the queue in the order of the
    // messages, held ones included.
    globalRequests_.push_back(std::move(request));
    SendLocked(message);
}

// ---------------------------------------------------------------- receiving

void TSsh2Connection::Receive() {
    // needed_ is the size of the packet that NextPacket couldn't complete. With 100 bytes unread
    // and needed_ 0, wanted is 100 + 16384 = 16484; with needed_ 40000 it is 40000.
    const size_t unread = writeOffset_ - readOffset_, wanted = std::max(needed_, unread + MinRoom);
    if (unread == 0 || received_.size() - readOffset_ < wanted) {
        // Moves the unread bytes to the front, so views into received_ don't survive a call of
        // Receive.
        std::memmove(received_.data(), received_.data() + readOffset_, unread);
        readOffset_ = 0;
        writeOffset_ = unread;
        // Doubling spares repeated growth: a wanted size of 70000 makes the buffer 140000 bytes.
        if (received_.size() < wanted) received_.resize(2 * wanted);
    }
    if (!deadline_.Never() && (deadline_.Passed() || !vio_->WaitForData(deadline_.Left())))
        throw EHxError(heConnectionTimeout);
    if (!closed_ && parameters_.ServerAliveInterval > 0) {
        while (!vio_->WaitForData(parameters_.ServerAliveInterval * 1000)) KeepAlive();
        // Whatever arrives counts as a sign of life, not just the answer to a keep-alive.
        missedKeepAlives_ = 0;
    }
    size_t count = vio_->ReadNoWait(std::span(received_).subspan(writeOffset_));
    if (count == 0) {
        if (vio_->GetLastError() != 0) vio_->RaiseLastError();
        throw SocketException(std::string(HxErrorText(heSocketClosed)), ECONNRESET);
    }
    writeOffset_ += count;
}

void TSsh2Connection::KeepAlive() {
    // With a ServerAliveCountMax of 3, three silent intervals in a row each send a request and the
    // fourth raises.
    if (++missedKeepAlives_ > parameters_.ServerAliveCountMax) throw EHxError(heTimeoutSession);
    // The answer only has to arrive, granted or not. The request's LocalHost is empty, so
    // ProcessGlobalReply adds no forwarding for it.
    SendGlobalRequest(SshKeepAliveName, {}, std::make_shared<TGlobalRequest>());
}

void TSsh2Connection::ReadVersion() {
    for (size_t total = 0;;) {
        std::string_view text = AsText({received_.data() + readOffset_, writeOffset_ - readOffset_});
        size_t end = text.find('\n');
        // Without a line end, end is npos and the minimum is the length of the text. A server that
        // sends endless text is thus stopped whether or not it breaks lines.
        if (total + std::min(end, text.size()) >= MaxGreeting)
            throw HxError(heInvalidServerVersion, text.substr(0, 80));
        if (end == text.npos) {
            Receive();
            continue;
        }
        readOffset_ += end + 1;
        total += end + 1;
        // The view still holds although readOffset_ has moved on: the bytes stay in place until
        // the next Receive.
        std::string_view line = text.substr(0, end);
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (!IsVersionLine(line)) continue;
        // Kept without the line end, as the exchange hash needs it. What follows the line stays in
        // received_ as the start of the first packet.
        session_.ServerVersion = session_.Info.ServerVersion = line;
        return;
    }
}

std::optional<TByteView> TSsh2Connection::NextPacket() {
    size_t size = 0;
    auto packet = receiver_.Open(std::span(received_).subspan(readOffset_, writeOffset_ - readOffset_), size);
    if (packet) readOffset_ += size;
    // When no whole packet is there, size tells how many bytes it takes, and Receive makes room
    // for them.
    needed_ = packet ? 0 : size;
    return packet;
}

TByteView TSsh2Connection::ReceivePacket() {
    while (true) {
        if (auto packet = NextPacket()) return *packet;
        Receive();
    }
}

// What concerns the connection itself; false for anything else.
bool TSsh2Connection::ProcessTransportMessage(TByteView packet) {
    const uint8_t message = packet[0];
    if (message == SSH_MSG_DISCONNECT) {
        TSshReader reader(packet.subspan(1));
        reader.ReadUInt32();
        // Raised in order to unwind: to the caller of Open at first, later to Run, which hands it
        // to End as the reason.
        throw HxError(heConnectionClosedWithMessage, reader.ReadText());
    }
    // Whether strict mode holds is known only from the server's KEXINIT. A stray packet in front
    // of that is therefore noted, and judged once the KEXINIT has been processed.
    if (message >= SSH_MSG_KEXINIT && message <= SSH_MSG_LAST_KEX) ProcessKeyExchange(packet);
    else if (message == SSH_MSG_IGNORE || message == SSH_MSG_UNIMPLEMENTED || message == SSH_MSG_DEBUG)
        strayPacketSeen_ |= !keyed_;
    else return false;
    // Nobody may slip in a packet before there are keys.
    if (!keyed_ && session_.Strict && strayPacketSeen_) throw EHxError(heUnexpectedPacketType);
    return true;
}

void TSsh2Connection::Run() {
    threadId_ = std::this_thread::get_id();
    std::exception_ptr reason;
    try {
        // Begins with what is buffered: packets may have come along with the last one of the
        // login, and reading first could wait for data that is already here.
        while (true) {
            while (auto packet = NextPacket()) ProcessPacket(*packet);
            Receive();
        }
    } catch (...) { reason = std::current_exception(); }
    End(reason);
    // Set behind End, so that IsFinished covers OnDisconnected as well.
    finished_ = true;
}

void TSsh2Connection::ProcessPacket(TByteView packet) {
    // One exchange renews the keys of both directions, so the count of received packets can start
    // it just as that of sent ones does.
    if (receiver_.Count() == MaxPackets) StartKeyExchange();
    if (ProcessTransportMessage(packet)) return;
    TSshReader reader(packet);
    const uint8_t message = reader.ReadByte();
    if (message >= SSH_MSG_CHANNEL_OPEN_CONFIRMATION && message <= SSH_MSG_CHANNEL_FAILURE) {
        const uint32_t number = reader.ReadUInt32();
        // Its own reference keeps the channel alive while it works without stateLock_, even if End
        // empties the map meanwhile.
        std::shared_ptr<TSsh2Channel> channel;
        {
            std::lock_guard guard(stateLock_);
            if (auto found = channels_.find(number); found != channels_.end()) channel = found->second;
        }
        // Messages for a channel that is already gone are dropped.
        if (!channel) return;
        channel->ProcessMessage(message, reader);
        if (message == SSH_MSG_CHANNEL_CLOSE || message == SSH_MSG_CHANNEL_OPEN_FAILURE) RemoveChannel(number);
    } else if (message == SSH_MSG_CHANNEL_OPEN) {
        ProcessChannelOpen(reader);
    } else if (message == SSH_MSG_GLOBAL_REQUEST) {
        reader.ReadString();
        // No request of the server is granted, but one that wants an answer gets it; servers probe
        // in this way whether the client is alive.
        if (reader.ReadBool()) SendPacket(TBytes{SSH_MSG_REQUEST_FAILURE});
    } else if (message == SSH_MSG_REQUEST_SUCCESS || message == SSH_MSG_REQUEST_FAILURE) {
        ProcessGlobalReply(message == SSH_MSG_REQUEST_SUCCESS, reader);
    }
}

// ---------------------------------------------------------------- keys

void TSsh2Connection::StartKeyExchange() {
    // For callers that don't hold sendLock_. The lock can't be taken twice by one thread, so
    // SendLocked calls StartExchangeLocked directly.
    std::lock_guard guard(sendLock_);
    StartExchangeLocked();
}

// Does nothing while an exchange is going on: when both sides begin one, each message is
// the other's answer.
void TSsh2Connection::StartExchangeLocked() {
    if (exchanging_) return;
    clientInit_ = MakeKexInit(parameters_);
    // holding_ ends when our NEWKEYS is out, exchanging_ only with the server's. In between,
    // messages already flow under the new sending keys.
    exchanging_ = holding_ = true;
    Transmit(clientInit_);
}

void TSsh2Connection::ProcessKeyExchange(TByteView packet) {
    if (packet[0] == SSH_MSG_KEXINIT) {
        if (exchanger_) throw EHxError(heUnexpectedPacketType);
        StartKeyExchange();
        // clientInit_ may be read without sendLock_: it doesn't change while exchanging_ is set,
        // and only this thread clears that.
        exchanger_ = std::make_unique<TKeyExchanger>(parameters_, session_, clientInit_, packet);
        SendPacket(exchanger_->FirstMessage());
        return;
    }
    if (!exchanger_) throw EHxError(heUnexpectedPacketType);
    if (packet[0] != SSH_MSG_NEWKEYS) {
        TBytes answer = exchanger_->ProcessPacket(packet);
        // Once the reply has been verified the answer is empty, and NEWKEYS goes out without
        // waiting for the server's.
        if (exchanger_->Finished()) SendNewKeys();
        else SendPacket(answer);
        return;
    }
    // Keys must not come into use before the reply that proves them has been checked.
    if (!exchanger_->Finished() || packet.size() != 1) throw EHxError(heUnexpectedPacketType);
    // The server's next packet is already encrypted with the new keys, so this has to happen
    // before NextPacket is called again.
    receiver_.SetTransforms(exchanger_->CreateTransforms(false));
    if (session_.Strict) receiver_.ResetSequenceNumber();
    exchanger_.reset();
    keyed_ = true;
    std::lock_guard guard(sendLock_);
    // Comes last: a new exchange may begin only when exchanger_ is gone, or the server's next
    // KEXINIT would be refused.
    exchanging_ = false;
}

void TSsh2Connection::SendNewKeys() {
    TSshTransforms keys = exchanger_->CreateTransforms(true);
    std::lock_guard guard(sendLock_);
    // The last packet under the old keys. The lock is kept until the new ones are in place, so no
    // other packet can get in between.
    Transmit(TBytes{SSH_MSG_NEWKEYS});
    sender_.SetTransforms(std::move(keys));
    if (session_.Strict) sender_.ResetSequenceNumber();
    holding_ = false;
    sentSinceExchange_ = 0;
    // Held messages leave before any newer one, as sendLock_ is still held. exchanging_ is true
    // here, so none of them can start another exchange and fill held_ again. Each is removed only
    // after sending, since SendLocked works on a view of it.
    for (; !held_.empty(); held_.pop_front()) SendLocked(held_.front());
}

// ---------------------------------------------------------------- channels

std::shared_ptr<TSsh2Channel> TSsh2Connection::AddChannel(TSsh2Channel::TKind kind) {
    std::unique_lock guard(stateLock_);
    if (closed_) {
        // RaiseFailure takes stateLock_ itself. It returns after a regular end, and then the
        // general error is raised.
        guard.unlock();
        RaiseFailure();
        throw EHxError(heConnectionNotDefined);
    }
    // Numbers count up from 1 and aren't taken from closed channels, so a late message can't reach
    // a newer channel.
    uint32_t number = ++lastChannel_;
    return channels_[number] = std::make_shared<TSsh2Channel>(*this, kind, number);
}

void TSsh2Connection::RemoveChannel(uint32_t number) {
    std::lock_guard guard(stateLock_);
    channels_.erase(number);
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::RequestChannel(TSsh2Channel::TKind kind, std::string_view type,
                                                              TByteView fields, std::string destination) {
    // In the map before the message is sent: the receiving thread may see the answer before
    // SendPacket returns.
    auto channel = AddChannel(kind);
    channel->destination_ = std::move(destination);
    TBytes message = BeginMessage(SSH_MSG_CHANNEL_OPEN);
    TSshWriter writer(message);
    writer.WriteString(type);
    writer.WriteUInt32(channel->number_);
    writer.WriteUInt32(parameters_.WindowSize);
    writer.WriteUInt32(parameters_.MaxPacketSize);
    writer.WriteBytes(fields);
    SendPacket(message);
    return Handle(std::move(channel));
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::Handle(std::shared_ptr<TSsh2Channel> channel) {
    TSsh2Channel* address = channel.get();
    // The handle's deleter deletes nothing; it just holds the channel and the connection until the
    // last handle is gone. The map keeps the plain pointer, or connection and channel would keep
    // each other alive.
    return {address, [channel = std::move(channel), connection = shared_from_this()](TSsh2Channel*) {}};
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::OpenDirectTcpip(const std::string& host, int port) {
    if (host.empty()) throw EHxError(heWrongHostname);
    TBytes fields;
    TSshWriter writer(fields);
    writer.WriteString(host);
    writer.WriteUInt32(uint32_t(port));
    writer.WriteString("localhost");  // who asks for it
    writer.WriteUInt32(4000);
    return RequestChannel(TSsh2Channel::Tunnel, "direct-tcpip", fields, Format("%s:%d", host, port));
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::OpenSession() {
    return RequestChannel(TSsh2Channel::Session, "session", {});
}

std::shared_ptr<TSsh2Channel> TSsh2Connection::ConfirmChannelOpen(const TChannelRequest& request) {
    auto channel = AddChannel(TSsh2Channel::Tunnel);
    TBytes message = BeginMessage(SSH_MSG_CHANNEL_OPEN_CONFIRMATION);
    TSshWriter writer(message);
    for (uint32_t value : {request.RemoteChannel, channel->number_, parameters_.WindowSize, parameters_.MaxPacketSize})
        writer.WriteUInt32(value);
    channel->Opened(request.RemoteChannel, request.RemoteWindow, request.RemoteMaxPacket);  // data may follow at once
    SendPacket(message);
    return Handle(std::move(channel));
}

void TSsh2Connection::RefuseChannelOpen(uint32_t remoteChannel, uint32_t reason) {
    TBytes message = BeginMessage(SSH_MSG_CHANNEL_OPEN_FAILURE);
    TSshWriter writer(message);
    writer.WriteUInt32(remoteChannel);
    writer.WriteUInt32(reason);
    writer.WriteString("");
    writer.WriteString("");
    SendPacket(message);
}

// ---------------------------------------------------------------- forwarding from the server

void TSsh2Connection::ProcessChannelOpen(TSshReader& reader) {
    std::string_view type = reader.ReadText();
    TChannelRequest request;
    request.RemoteChannel = reader.ReadUInt32();
    request.RemoteWindow = reader.ReadUInt32();
    request.RemoteMaxPacket = reader.ReadUInt32();
    // Types that only a client opens are prohibited here (1), others are unknown (3).
    if (type != "forwarded-tcpip")
        return RefuseChannelOpen(request.RemoteChannel, type == "session" || type == "direct-tcpip" ? 1 : 3);
    reader.ReadString();  // the address that was called
    const int port = int(reader.ReadUInt32());
    {
        std::lock_guard guard(stateLock_);
        for (const TRemoteForwarding& forwarding : forwardings_) {
            if (forwarding.RemotePort != port) continue;
            // Copied under the lock, as the event below is called without it.
            request.DestHost = forwarding.LocalHost;
            request.DestPort = forwarding.LocalPort;
            break;
        }
    }
    if (request.DestHost.empty() || !parameters_.OnRemoteChannelOpen)
        return RefuseChannelOpen(request.RemoteChannel, 1);
    try {
        // Runs on the receiving thread. A SocketException tells the server that the target can't
        // be reached, any other error that the channel is prohibited.
        parameters_.OnRemoteChannelOpen(*this, request);
    } catch (const SocketException&) { RefuseChannelOpen(request.RemoteChannel, 2); } catch (const std::exception&) {
        RefuseChannelOpen(request.RemoteChannel, 1);
    }
}

int TSsh2Connection::RequestRemoteForwarding(const std::string& host, int port, const std::string& localHost,
                                             int localPort, int64_t milliseconds) {
    if (host.empty()) throw EHxError(heWrongHostname);
    CheckMayWait();
    auto request = std::make_shared<TGlobalRequest>();
    request->Forwarding = {port, localHost, localPort};
    TBytes fields;
    TSshWriter writer(fields);
    writer.WriteString(host);
    writer.WriteUInt32(uint32_t(port));
    SendGlobalRequest("tcpip-forward", fields, request);
    request->Answered.WaitFor(milliseconds);
    // The answer may arrive just as the wait runs out; stateLock_ settles it. Either Granted is
    // already set, or the emptied LocalHost keeps ProcessGlobalReply from adding a forwarding that
    // nobody knows of.
    std::lock_guard guard(stateLock_);
    if (request->Granted) return request->Forwarding.RemotePort;
    request->Forwarding = {};  // too late for an answer
    return 0;
}

void TSsh2Connection::ProcessGlobalReply(bool granted, TSshReader& reader) {
    std::shared_ptr<TGlobalRequest> request;
    {
        std::lock_guard guard(sendLock_);
        if (globalRequests_.empty()) return;
        request = std::move(globalRequests_.front());
        globalRequests_.pop_front();
    }
    {
        // Before the first caller can arrive.
        std::lock_guard guard(stateLock_);
        TRemoteForwarding& forwarding = request->Forwarding;
        if (granted && !forwarding.LocalHost.empty()) {
            // The reply names a port only when 0 was asked for.
            if (forwarding.RemotePort == 0) forwarding.RemotePort = int(reader.ReadUInt32());
            forwardings_.push_back(forwarding);
            request->Granted = true;
        }
    }
    request->Answered.Set();
}

void TSsh2Connection::CancelRemoteForwarding(const std::string& host, int port) {
    if (host.empty()) throw EHxError(heWrongHostname);
    {
        std::lock_guard guard(stateLock_);
        // Removed first, so that callers arriving from now on are refused, whatever the server
        // answers.
        std::erase_if(forwardings_, [&](const TRemoteForwarding& forwarding) { return forwarding.RemotePort == port; });
    }
    // Takes the lock merely to find out whether a stuck writer lets go in time. If not, the
    // connection has been ended and closed_ tells so; SendGlobalRequest alone would wait without
    // limit.
    LockSending(true).unlock();
    if (closed_) return;
    TBytes fields;
    TSshWriter writer(fields);
    writer.WriteString(host);
    writer.WriteUInt32(uint32_t(port));
    SendGlobalRequest("cancel-tcpip-forward", fields, std::make_shared<TGlobalRequest>());
}

}  // namespace lumaris
