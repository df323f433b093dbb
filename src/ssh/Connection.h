// The client's end of an SSH connection: carries messages, renews the keys, and sorts what
// arrives to the channels.
//
// Open runs on the caller's thread. From then on a thread of the connection's own receives;
// whatever goes wrong there ends the connection, and is what the next calls report.
#pragma once

#include <deque>
#include <map>
#include <thread>

#include "base/Process.h"
#include "ssh/Channel.h"
#include "ssh/KeyExchange.h"
#include "transport/Vio.h"

namespace lumaris {

class TSsh2Connection : public std::enable_shared_from_this<TSsh2Connection> {
public:
    explicit TSsh2Connection(TSshConnectionParameters parameters) : parameters_(std::move(parameters)) {}
    ~TSsh2Connection();

    // Over a connected transport. Raises heConnectionTimeout when the deadline passes.
    void Open(std::shared_ptr<TQVVio> vio, const TDeadline& deadline);
    // Says good-bye and ends everything.
    void Close(const std::string& message = {});
    // Likewise, and waits for the connection's thread, unless it is called there. Must be called
    // from elsewhere once the connection was opened.
    void Disconnect(const std::string& message = {});
    // Raises on the connection's own thread, where no answer of the server can be waited for.
    void CheckMayWait() const;
    bool IsFinished() const { return finished_; }  // its thread has ended, and with it all events
    bool IsOwnThread() const { return threadId_.load() == std::this_thread::get_id(); }
    bool IsClosed() const { return closed_; }
    // Raises why the connection ended, unless that was a regular end.
    void RaiseFailure() const;

    const THxSSHConnectionInfo& Info() const { return info_; }
    TQVVioTcp* GetTcp() const { return vio_->GetTcp(); }             // null within another tunnel
    const std::string& AuthMethods() const { return authMethods_; }  // after a refused login
    const TSshConnectionParameters& Parameters() const { return parameters_; }

    // These return before the server has answered: see TSsh2Channel::WaitOpened. Who holds a
    // channel holds the connection, too.
    std::shared_ptr<TSsh2Channel> OpenDirectTcpip(const std::string& host, int port);
    std::shared_ptr<TSsh2Channel> OpenSession();
    // Accepts what OnRemoteChannelOpen was told of.
    std::shared_ptr<TSsh2Channel> ConfirmChannelOpen(const TChannelRequest& request);

    // Or refuses it: 1 prohibited, 2 can't connect, 3 unknown type.
    void RefuseChannelOpen(uint32_t remoteChannel, uint32_t reason);

    // Lets the server listen and forward its callers here; OnRemoteChannelOpen gets to know
    // the local host and port. Returns the server's port, which it picks itself for 0. 0 when
    // it refuses or doesn't answer in time.
    int RequestRemoteForwarding(const std::string& host, int port, const std::string& localHost, int localPort,
                                int64_t milliseconds);
    void CancelRemoteForwarding(const std::string& host, int port);

private:
    friend class TSsh2Channel;
    struct TRemoteForwarding {
        int RemotePort = 0;
        std::string LocalHost;
        int LocalPort = 0;
    };
    struct TGlobalRequest {
        TRemoteForwarding Forwarding;  // to be added when it is granted; guarded by stateLock_
        bool Granted = false;          // likewise
        TEvent Answered;
    };

    // Sending. Payloads come in two parts, so that data needn't be copied in front.
    void SendPacket(TByteView head, TByteView data = {});
    void SendLocked(TByteView head, TByteView data = {});
    void Transmit(TByteView head, TByteView data = {});
    void StartKeyExchange();
    void StartExchangeLocked();
    void SendNewKeys();
    // A farewell doesn't wait long for a writer whom a silent server holds up: it ends the connection.
    std::unique_lock<std::timed_mutex> LockSending(bool isFarewell);
    // False, and nothing sent, behind the channel's close.
    bool SendToChannel(TSsh2Channel& channel, uint8_t message, TByteView fields = {}, TByteView data = {});
    void SendGlobalRequest(std::string_view name, TByteView fields, std::shared_ptr<TGlobalRequest> request);

    // Receiving.
    void ReadVersion();
    void Receive();
    std::optional<TByteView> NextPacket();
    TByteView ReceivePacket();
    bool ProcessTransportMessage(TByteView packet);
    void ProcessKeyExchange(TByteView packet);
    void Run();
    void ProcessPacket(TByteView packet);
    void ProcessChannelOpen(TSshReader& reader);
    void ProcessGlobalReply(bool granted, TSshReader& reader);
    void KeepAlive();

    std::shared_ptr<TSsh2Channel> AddChannel(TSsh2Channel::TKind kind);
    void RemoveChannel(uint32_t number);
    std::shared_ptr<TSsh2Channel> Handle(std::shared_ptr<TSsh2Channel> channel);
    std::shared_ptr<TSsh2Channel> RequestChannel(TSsh2Channel::TKind kind, std::string_view type, TByteView fields,
                                                 std::string destination = {});
    void End(std::exception_ptr reason);

    const TSshConnectionParameters parameters_;
    std::shared_ptr<TQVVio> vio_;
    THxSSHConnectionInfo info_;
    std::string authMethods_;

    // Between sending KEXINIT and the new keys everything but the exchange has to wait.
    std::timed_mutex sendLock_;
    TSsh2Packet sender_;
    TBytes clientInit_;
    bool exchanging_ = false;
    bool holding_ = false;
    std::deque<TBytes> held_;
    int64_t sentSinceExchange_ = 0;
    TBytes channelHead_;
    std::deque<std::shared_ptr<TGlobalRequest>> globalRequests_;  // without an answer yet

    // Of the thread that receives; before there is one, of the one that opens.
    TSsh2Packet receiver_;
    TBytes received_;
    size_t readOffset_ = 0, writeOffset_ = 0, needed_ = 0;
    TDeadline deadline_;  // of opening
    TSshSession session_;
    std::unique_ptr<TKeyExchanger> exchanger_;
    bool keyed_ = false;            // the first exchange is over
    bool strayPacketSeen_ = false;  // during that, something that doesn't belong to it
    int missedKeepAlives_ = 0;

    mutable std::mutex stateLock_;
    std::map<uint32_t, std::shared_ptr<TSsh2Channel>> channels_;
    uint32_t lastChannel_ = 0;
    std::vector<TRemoteForwarding> forwardings_;
    std::exception_ptr failure_;
    std::atomic<bool> closed_ = true;
    std::atomic<bool> leaving_ = false;  // Close was called: whatever fails from then on is the regular end

    std::thread thread_;
    std::mutex joinLock_;
    std::atomic<bool> finished_ = false;
    std::atomic<std::thread::id> threadId_{};
    const TProcessMark process_;  // that has the thread
};

}  // namespace lumaris
