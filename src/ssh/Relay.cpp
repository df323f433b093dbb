#include "ssh/Relay.h"

#include <sys/socket.h>

namespace lumaris {

namespace {
constexpr size_t BufferSize = 32768;
}

void TRelayFlow::SetSocket(std::shared_ptr<TQVVioTcp> socket) {
    std::lock_guard guard(lock_);
    socket_ = std::move(socket);
    if (stopped_) throw OperationCanceledException("Operation canceled");
}

void TRelayFlow::SetChannel(std::shared_ptr<TSsh2Channel> channel) {
    std::lock_guard guard(lock_);
    channel_ = std::move(channel);
    if (stopped_) throw OperationCanceledException("Operation canceled");
}

void TRelayFlow::Stop() {
    std::unique_lock guard(lock_);
    stopped_ = true;
    auto socket = socket_;
    auto channel = channel_;
    guard.unlock();
    if (socket) socket->Close();
    if (channel) channel->Abandon();
}

void TRelayFlow::Run() {
    try {
        open_(*this);
        if (socket_) Relay();
    } catch (...) {
        std::unique_lock guard(lock_);
        bool report = !stopped_ && onError_;
        guard.unlock();
        try {
            if (report) onError_(std::current_exception());
        } catch (...) {
            // There is nobody else to tell.
        }
    }
    Stop();
    open_ = {};
    finished_ = true;
}

void TRelayFlow::Relay() {
    std::exception_ptr failure;
    std::thread other([&] {
        try {
            SocketToChannel();
        } catch (...) {
            failure = std::current_exception();
            channel_->Close();
        }
    });
    try {
        ChannelToSocket();
    } catch (...) {
        socket_->ShutdownSocket(SHUT_RDWR);
        channel_->Close();
        other.join();
        throw;
    }
    other.join();
    if (failure) std::rethrow_exception(failure);
}

void TRelayFlow::SocketToChannel() {
    TBytes buffer(BufferSize);
    while (size_t count = socket_->ReadNoWait(buffer))
        if (channel_->SendData(std::span(buffer).first(count)) < count) return;
    if (socket_->GetLastError() != 0) channel_->Close();
    else channel_->SendEof();
}

void TRelayFlow::ChannelToSocket() {
    TBytes buffer(BufferSize);
    while (channel_->Buffer().WaitForData(1, -1) == heSuccess) {
        size_t count = channel_->Read(buffer);
        if (socket_->Write(std::span(buffer).first(count)) < count) {
            channel_->Close();
            break;
        }
    }
    socket_->ShutdownSocket(SHUT_WR);
    channel_->WaitClosed();
    socket_->ShutdownSocket(SHUT_RDWR);  // the other direction has nowhere to go
}

void TListRWFlows::AddFlow(std::function<void(TRelayFlow&)> open, TOnError onError) {
    auto flow = std::make_shared<TRelayFlow>();
    flow->open_ = std::move(open);
    flow->onError_ = std::move(onError);
    std::lock_guard guard(lock_);
    RemoveFinished();
    flows_.push_back(flow);
    flow->thread_ = std::thread([this, flow] {
        TOwnThread own(this);
        flow->Run();
    });
}

void TListRWFlows::AddReader(std::shared_ptr<TSsh2Channel> channel, std::function<void(TByteView)> onData,
                             TOnError onError) {
    AddFlow(
        [channel, onData](TRelayFlow& flow) {
            flow.SetChannel(channel);
            TBytes buffer(BufferSize);
            while (channel->Buffer().WaitForData(1, -1) == heSuccess)
                onData(std::span(buffer).first(channel->Read(buffer)));
            onData({});
        },
        std::move(onError));
}

void TListRWFlows::AddSubSystem(std::shared_ptr<THxSSHSubSystemProcessor> processor, TOnError onError) {
    AddFlow(
        [processor](TRelayFlow& flow) {
            flow.SetChannel(processor->channel_);
            try {
                processor->Start();
                while (processor->channel_->Buffer().WaitForData(1, -1) == heSuccess) processor->ProcessData();
            } catch (...) {
                processor->Finish();
                throw;
            }
            processor->Finish();
        },
        std::move(onError));
}

void TListRWFlows::RemoveFinished() {
    std::erase_if(flows_, [](const std::shared_ptr<TRelayFlow>& flow) {
        if (!flow->finished_) return false;
        flow->thread_.join();
        return true;
    });
}

size_t TListRWFlows::Count() {
    std::lock_guard guard(lock_);
    RemoveFinished();
    return flows_.size();
}

void TListRWFlows::StopAll(bool wait) {
    std::unique_lock guard(lock_);
    // Whoever can't wait leaves them to the next one.
    auto flows = wait && !TOwnThread::Of(this) ? std::exchange(flows_, {}) : flows_;
    const bool isTaken = flows_.empty();
    guard.unlock();
    for (auto& flow : flows) flow->Stop();
    if (!isTaken) return;
    for (auto& flow : flows) flow->thread_.join();
}

}  // namespace lumaris
