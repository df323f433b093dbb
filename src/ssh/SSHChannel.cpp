#include "ssh/SSHChannel.h"

#include "transport/EventProcessor.h"
#include "transport/ProxyHandshake.h"

namespace lumaris {

// ---------------------------------------------------------------- the base

void THxSSHCustomChannel::Connect() {
    if (GetConnected()) return;
    BeginConnect();
    if (!GetConnected()) DoConnect();  // an event may have done it
}

void THxSSHCustomChannel::BeginConnect() {
    Disconnect();
    Tell(OnConnect);
    if (ending_) throw OperationCanceledException("Operation canceled");
    client_.Connect();
}

std::shared_ptr<TSsh2Channel> THxSSHCustomChannel::Channel() const {
    std::lock_guard guard(channelLock_);
    return channel_;
}

std::shared_ptr<TSsh2Channel> THxSSHCustomChannel::OpenChannel(std::shared_ptr<TSsh2Channel> channel) {
    CloseChannel(Channel());
    {
        std::lock_guard guard(channelLock_);
        channel_ = channel;  // so a Disconnect ends the wait
    }
    channel->Timeout = Limit();
    channel->WaitOpened(TDeadline::After(Limit()));
    tellsEnd_ = true;
    channel->Buffer().SetOnDataReceived([this, channel = channel.get()] { Arrived(*channel); });
    return channel;
}

// An event may have connected anew: that channel stays.
void THxSSHCustomChannel::CloseChannel(const std::shared_ptr<TSsh2Channel>& channel) {
    if (!channel || channel != Channel()) return;
    channel->Buffer().SetOnDataReceived({});
    RemoveAsyncEvents(this);
    channel->Close();
    if (channel == Channel()) Closed();
}

void THxSSHCustomChannel::Finish() {
    ending_ = true;
    Disconnect();
    // An event that was just connecting has ended by now.
    CloseChannel(Channel());
}

void THxSSHCustomChannel::Closed() {
    if (tellsEnd_.exchange(false)) Tell(OnDisconnect);
}

void THxSSHCustomChannel::Arrived(TSsh2Channel& channel) {
    // A tunnel has no use for a direction alone: nobody here could say that he has finished.
    const bool closed = channel.IsClosed();
    if (!closed && channel.HasEnded() && channel.Kind() == TSsh2Channel::Tunnel)
        return channel.Close();  // which leads here once more
    auto receive = [this] {
        try {
            Tell(OnAsyncReceive);
        } catch (...) { Tell(OnAsyncError, std::current_exception()); }
    };
    if (EventsCallMode == ecDirectly) {
        receive();
        if (closed) Closed();
        return;
    }
    if (OnAsyncReceive) PostAsyncEvent(this, 1, receive);
    if (closed) PostAsyncEvent(this, 2, [this] { Closed(); });
}

bool THxSSHCustomChannel::GetConnected() const {
    auto channel = Channel();
    return channel && channel->IsOpen();
}

void THxSSHCustomChannel::SetTimeout(int seconds) {
    timeout_ = seconds;
    if (auto channel = Channel()) channel->Timeout = Limit();
}

size_t THxSSHCustomChannel::InCount() const {
    auto channel = Channel();
    return channel ? channel->Buffer().DataLength() : 0;
}

uint32_t THxSSHCustomChannel::LocalWindow() const {
    auto channel = Channel();
    return channel ? channel->LocalWindow() : 0;
}

size_t THxSSHCustomChannel::Read(std::span<uint8_t> buffer) {
    CheckTransfer();
    auto channel = Channel();
    size_t done = 0;
    const TDeadline deadline = TDeadline::After(Limit());
    while (channel && done < buffer.size() && channel->Buffer().WaitForData(1, deadline.Left()) == heSuccess)
        done += channel->Read(buffer.subspan(done));
    return done > 0 || !channel ? done : channel->Read(buffer);  // which tells of a failure
}

size_t THxSSHCustomChannel::ReadNoWait(std::span<uint8_t> buffer) {
    CheckTransfer();
    auto channel = Channel();
    if (!channel) return 0;
    channel->Buffer().WaitForData(1, Limit());
    return channel->Read(buffer);
}

std::string THxSSHCustomChannel::ReadString() {
    CheckTransfer();
    auto channel = Channel();
    std::string text(channel ? channel->Buffer().DataLength() : 0, 0);
    if (!text.empty()) text.resize(channel->Read({reinterpret_cast<uint8_t*>(text.data()), text.size()}));
    return text;
}

size_t THxSSHCustomChannel::Skip(size_t count) {
    CheckTransfer();
    auto channel = Channel();
    if (!channel) return 0;
    channel->Buffer().WaitForData(1, Limit());
    return channel->Skip(count);
}

size_t THxSSHCustomChannel::Write(TByteView bytes) {
    CheckTransfer();
    auto channel = Channel();
    return channel && channel->IsOpen() ? channel->SendData(bytes) : 0;
}

void THxSSHCustomChannel::WriteString(std::string_view text) {
    if (Write(AsBytes(text)) < text.size()) throw EHxError(heCannotSendData);
}

bool THxSSHCustomChannel::WaitForData(size_t count, int milliseconds) const {
    auto channel = Channel();
    return channel && channel->Buffer().WaitForData(count, milliseconds) == heSuccess;
}

// ---------------------------------------------------------------- tunnels and forwarding

void THxSSHChannel::SetSettings(THxSSHChannelSettings settings) {
    if (GetConnected()) throw EHxError(heClientOpened);
    settings_ = std::move(settings);
}

void THxSSHChannel::CheckTransfer() const {
    if (!settings_.Direct) throw EHxError(heNotDirectChannel);
}

void THxSSHChannel::DoConnect() {
    if (settings_.Direct && settings_.Remote) throw EHxError(heRemoteAndDirectSet);
    if (settings_.Direct && settings_.Dynamic) throw EHxError(heDynamicAndDirectSet);
    if (settings_.Remote && settings_.Dynamic) throw EHxError(heRemoteAndDynamicSet);
    if (settings_.Direct) {
        OpenChannel(client_.Connection()->OpenDirectTcpip(settings_.DestHost, settings_.DestPort));
        return;
    }
    if (!settings_.Remote) return StartListener();
    auto connection = client_.Connection();
    const int port =
        connection->RequestRemoteForwarding(ServerAddress(), settings_.SourcePort, settings_.DestHost,
                                            settings_.DestPort, GetTimeout() > 0 ? GetTimeout() * int64_t(1000) : -1);
    if (port == 0) throw EHxError(heCannotListenPF);
    std::lock_guard guard(lock_);
    remotePort_ = port;
    forwarder_ = std::move(connection);
}

bool THxSSHChannel::GetConnected() const {
    if (settings_.Direct) return THxSSHCustomChannel::GetConnected();
    const bool online = client_.GetConnected();
    std::lock_guard guard(lock_);
    if (settings_.Remote) return forwarder_ && !forwarder_->IsClosed();
    return online && listener_ && !listener_->Stopped();
}

int THxSSHChannel::GetListenPort() const {
    std::lock_guard guard(lock_);
    if (settings_.Remote) return forwarder_ && !forwarder_->IsClosed() ? remotePort_ : -1;
    return listener_ && !listener_->Stopped() ? listener_->Listener().GetLocalPort() : -1;
}

void THxSSHChannel::Disconnect() {
    CloseChannel(Channel());
    std::unique_lock guard(lock_);
    auto forwarder = std::exchange(forwarder_, nullptr);
    auto* listener = std::exchange(listener_, nullptr);
    forwarding_.Renew();
    if (listener) listener->Terminate();
    // The channel's own threads wait for none of them: that is left to the next one from elsewhere.
    const bool own = TOwnThread::Of(this) || TOwnThread::Of(&flows_);
    auto ended = own ? decltype(listeners_)() : std::exchange(listeners_, {});
    guard.unlock();
    ended.clear();
    flows_.StopAll(!own);
    if (forwarder && !forwarder->IsClosed()) forwarder->CancelRemoteForwarding(ServerAddress(), remotePort_);
    if (forwarder || listener) Tell(OnDisconnect);
}

void THxSSHChannel::StartListener() {
    THxTCPServerThread::TEvents events;
    events.OnAccept = [this](std::unique_ptr<TQVVioTcp> socket) {
        TOwnThread own(this);
        Accept(std::move(socket));
    };
    events.OnCheckStop = [this] { return !client_.GetConnected(); };
    events.OnError = [this](std::exception_ptr error) {
        TOwnThread own(this);
        Tell(OnError, error);
    };
    auto listener = std::make_unique<THxTCPServerThread>(
        std::move(events), THxTCPServerThread::TSettings{.BindAddress = settings_.GatewayPorts ? "" : "localhost",
                                                         .Port = settings_.SourcePort,
                                                         .IPVersion = settings_.IPVersion,
                                                         .KeepAlive = true,
                                                         .Backlog = 128});
    std::lock_guard guard(lock_);
    listener_ = listener.get();
    listeners_.push_back(std::move(listener));
    listener_->SignalStart();
}

void THxSSHChannel::Accept(std::shared_ptr<TQVVioTcp> socket) {
    const TSockAddr address = socket->GetRemoteSockAddr();
    auto mark = forwarding_.Mark();
    Tell(OnSocketConnect, address);
    auto told = std::shared_ptr<void>(nullptr, [this, address](void*) { Tell(OnSocketDisconnect, address); });
    if (!mark.IsCurrent() || flows_.Count() >= MaxFlows || !client_.GetConnected()) return;
    auto open = [this, socket, told, mark, connection = client_.Connection()](TRelayFlow& flow) {
        flow.SetSocket(socket);
        if (!mark.IsCurrent()) throw OperationCanceledException("Operation canceled");
        TSocksRequest request{svNoSocks, settings_.DestHost, settings_.DestPort};
        if (settings_.Dynamic) {
            socket->SetReceiveTimeout(GetTimeout());
            request = ReadSocksRequest(*socket);
            socket->SetReceiveTimeout(0);
        }
        auto channel = connection->OpenDirectTcpip(request.Host, request.Port);
        flow.SetChannel(channel);
        channel->WaitOpened(TDeadline::After(GetTimeout() > 0 ? GetTimeout() * int64_t(1000) : -1));
        if (settings_.Dynamic) SendSocksReply(*socket, request);
    };
    told.reset();
    flows_.AddFlow(std::move(open), [this](std::exception_ptr error) { Tell(OnError, error); });
}

THxSSHStream::THxSSHStream(THxSSHChannel& channel) : channel_(channel) {
    if (!channel.Settings().Direct) throw EHxError(heNotDirectChannel);
}

}  // namespace lumaris
