#include "ssh/SSHChannel.h"

#include "transport/EventProcessor.h"
#include "transport/ProxyHandshake.h"

namespace lumaris {

// ---------------------------------------------------------------- the base

void THxSSHCustomChannel::Connect() {
    if (GetConnected()) return;
    Disconnect();
    if (OnConnect) OnConnect();
    client_.Connect();
    DoConnect();
}

void THxSSHCustomChannel::OpenChannel(std::shared_ptr<TSsh2Channel> channel) {
    CloseChannel();
    channel->Timeout = Limit();
    channel->WaitOpened(TDeadline::After(Limit()));
    channel_ = std::move(channel);
    tellsEnd_ = true;
    channel_->Buffer().SetOnDataReceived([this] { Arrived(); });
}

void THxSSHCustomChannel::CloseChannel() {
    if (!channel_) return;
    channel_->Buffer().SetOnDataReceived({});
    RemoveAsyncEvents(this);
    channel_->Close();
    Closed();
}

void THxSSHCustomChannel::Closed() {
    if (tellsEnd_.exchange(false) && OnDisconnect) OnDisconnect();
}

void THxSSHCustomChannel::Arrived() {
    if (channel_->IsClosed()) Closed();
    if (!OnAsyncReceive) return;
    auto receive = [this] {
        try {
            OnAsyncReceive();
        } catch (...) {
            if (OnAsyncError) OnAsyncError(std::current_exception());
        }
    };
    if (EventsCallMode == ecDirectly) receive();
    else PostAsyncEvent(this, 1, receive);
}

bool THxSSHCustomChannel::GetConnected() const { return channel_ && !channel_->IsClosed(); }

void THxSSHCustomChannel::SetTimeout(int seconds) {
    timeout_ = seconds;
    if (channel_) channel_->Timeout = Limit();
}

size_t THxSSHCustomChannel::Read(std::span<uint8_t> buffer) {
    CheckTransfer();
    size_t done = 0;
    const TDeadline deadline = TDeadline::After(Limit());
    while (channel_ && done < buffer.size() && channel_->Buffer().WaitForData(1, deadline.Left()) == heSuccess)
        done += channel_->Read(buffer.subspan(done));
    return done > 0 || !channel_ ? done : channel_->Read(buffer);  // which tells of a failure
}

size_t THxSSHCustomChannel::ReadNoWait(std::span<uint8_t> buffer) {
    CheckTransfer();
    if (!channel_) return 0;
    channel_->Buffer().WaitForData(1, Limit());
    return channel_->Read(buffer);
}

std::string THxSSHCustomChannel::ReadString() {
    CheckTransfer();
    std::string text(InCount(), 0);
    if (!text.empty()) text.resize(channel_->Read({reinterpret_cast<uint8_t*>(text.data()), text.size()}));
    return text;
}

size_t THxSSHCustomChannel::Skip(size_t count) {
    CheckTransfer();
    if (!channel_) return 0;
    channel_->Buffer().WaitForData(1, Limit());
    return channel_->Skip(count);
}

size_t THxSSHCustomChannel::Write(TByteView bytes) {
    CheckTransfer();
    return GetConnected() ? channel_->SendData(bytes) : 0;
}

void THxSSHCustomChannel::WriteString(std::string_view text) {
    if (Write(AsBytes(text)) < text.size()) throw EHxError(heCannotSendData);
}

bool THxSSHCustomChannel::WaitForData(size_t count, int milliseconds) const {
    return channel_ && channel_->Buffer().WaitForData(count, milliseconds) == heSuccess;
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
    if (settings_.Direct)
        return OpenChannel(client_.Connection()->OpenDirectTcpip(settings_.DestHost, settings_.DestPort));
    if (!settings_.Remote) return StartListener();
    auto connection = client_.Connection();
    remotePort_ =
        connection->RequestRemoteForwarding(ServerAddress(), settings_.SourcePort, settings_.DestHost,
                                            settings_.DestPort, GetTimeout() > 0 ? GetTimeout() * int64_t(1000) : -1);
    if (remotePort_ == 0) throw EHxError(heCannotListenPF);
    forwarder_ = std::move(connection);
}

bool THxSSHChannel::GetConnected() const {
    if (settings_.Direct) return THxSSHCustomChannel::GetConnected();
    if (settings_.Remote) return forwarder_ && !forwarder_->IsClosed();
    return client_.GetConnected() && listener_ && !listener_->Stopped();
}

int THxSSHChannel::GetListenPort() const {
    if (settings_.Remote) return GetConnected() ? remotePort_ : -1;
    return listener_ && !listener_->Stopped() ? listener_->Listener().GetLocalPort() : -1;
}

void THxSSHChannel::Disconnect() {
    CloseChannel();
    if (auto forwarder = std::exchange(forwarder_, nullptr)) {
        if (!forwarder->IsClosed()) forwarder->CancelRemoteForwarding(ServerAddress(), remotePort_);
        if (OnDisconnect) OnDisconnect();
    }
    if (!listener_) return;
    listener_.reset();
    flows_.StopAll();
    if (OnDisconnect) OnDisconnect();
}

void THxSSHChannel::StartListener() {
    THxTCPServerThread::TEvents events;
    events.OnAccept = [this](std::unique_ptr<TQVVioTcp> socket) { Accept(std::move(socket)); };
    events.OnCheckStop = [this] { return !client_.GetConnected(); };
    events.OnError = [this](std::exception_ptr error) {
        if (OnError) OnError(error);
    };
    listener_ = std::make_unique<THxTCPServerThread>(
        std::move(events), THxTCPServerThread::TSettings{.BindAddress = settings_.GatewayPorts ? "" : "localhost",
                                                         .Port = settings_.SourcePort,
                                                         .IPVersion = settings_.IPVersion,
                                                         .KeepAlive = true,
                                                         .Backlog = 128});
    listener_->SignalStart();
}

void THxSSHChannel::Accept(std::shared_ptr<TQVVioTcp> socket) {
    const TSockAddr address = socket->GetRemoteSockAddr();
    if (OnSocketConnect) OnSocketConnect(address);
    if (flows_.Count() >= MaxFlows || !client_.GetConnected()) {
        if (OnSocketDisconnect) OnSocketDisconnect(address);
        return;
    }
    auto told = std::shared_ptr<void>(nullptr, [this, address](void*) {
        if (OnSocketDisconnect) OnSocketDisconnect(address);
    });
    auto open = [this, socket, told, connection = client_.Connection()](TRelayFlow& flow) {
        flow.SetSocket(socket);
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
    flows_.AddFlow(open, OnError);
}

THxSSHStream::THxSSHStream(THxSSHChannel& channel) : channel_(channel) {
    if (!channel.Settings().Direct) throw EHxError(heNotDirectChannel);
}

}  // namespace lumaris
