// What programs do with a client's channels: talk through a tunnel, or forward ports.
#pragma once

#include "base/Epoch.h"
#include "ssh/Client.h"
#include "transport/TcpServer.h"

namespace lumaris {

// The base: one channel to read and write. The client connects when it has to, and must
// outlive its channels. One thread may read while another one writes.
//
// Classes derived from it call Finish in their destructor. No event can destroy a channel.
class THxSSHCustomChannel {
public:
    explicit THxSSHCustomChannel(THxSSHClient& client) : client_(client) {}
    virtual ~THxSSHCustomChannel() = default;

    // A new connect follows an end, and a Disconnect may come at any time.
    void Connect();
    virtual void Disconnect() { CloseChannel(Channel()); }
    virtual bool GetConnected() const;

    // Seconds for opening, and for each wait of a read or a write; 0: no limit.
    int GetTimeout() const { return timeout_; }
    void SetTimeout(int seconds);

    size_t Read(std::span<uint8_t> buffer);        // all of it, unless time or channel end
    size_t ReadNoWait(std::span<uint8_t> buffer);  // what is there, but something
    std::string ReadString();                      // all that is there, also nothing
    size_t Skip(size_t count);                     // up to so many
    // Nothing goes out of a channel that isn't connected. heTimeoutSession.
    size_t Write(TByteView bytes);
    void WriteString(std::string_view text);  // heCannotSendData when not all of it went out
    size_t InCount() const;
    bool WaitForData(size_t count, int milliseconds) const;
    uint32_t LocalWindow() const;

    // Set them before Connect. OnAsyncReceive is called when data or the end has come, and
    // OnDisconnect when the other end has closed: on the receiving thread with ecDirectly, where
    // nothing can wait for the server, else on the one that runs posted events. OnDisconnect also
    // follows a Disconnect, on its thread. What came before the end can still be read.
    std::function<void()> OnConnect, OnDisconnect;
    THxEventCallMode EventsCallMode = ecAsynchronous;
    std::function<void()> OnAsyncReceive;
    std::function<void(std::exception_ptr)> OnAsyncError;  // what OnAsyncReceive raised

protected:
    virtual void DoConnect() = 0;
    virtual void CheckTransfer() const {}  // raises when there is nothing to read or write
    std::shared_ptr<TSsh2Channel> OpenChannel(std::shared_ptr<TSsh2Channel> channel);
    void CloseChannel(const std::shared_ptr<TSsh2Channel>& channel);
    std::shared_ptr<TSsh2Channel> Channel() const;  // the latest; null before the first
    void BeginConnect();

    // No event is called from here on, and nothing connects any more. Then all is closed.
    void Finish();
    template <class F, class... TValues>
    void Tell(const F& event, TValues&&... values) const {
        if (event && !ending_) event(std::forward<TValues>(values)...);
    }

    THxSSHClient& client_;

private:
    void Arrived(TSsh2Channel& channel);
    void Closed();  // tells it once
    int64_t Limit() const { return timeout_ > 0 ? timeout_ * int64_t(1000) : -1; }

    std::atomic<int> timeout_ = 30;
    std::atomic<bool> tellsEnd_ = false, ending_ = false;
    mutable std::mutex channelLock_;
    std::shared_ptr<TSsh2Channel> channel_;
};

struct THxSSHChannelSettings {
    std::string DestHost{};
    int DestPort = 0;
    int SourcePort = 0;  // where it listens; 0: any
    // None of these: a port of this machine leads to the destination, as seen by the server.
    bool Direct = false;        // no port: the program reads and writes itself
    bool Dynamic = false;       // the port is a SOCKS proxy, whose callers name the destination
    bool Remote = false;        // a port of the server leads to the destination, as seen from here
    bool GatewayPorts = false;  // other machines may call the local port, too
    TIPVersion IPVersion = ivIPv4;
};

class THxSSHChannel : public THxSSHCustomChannel {
public:
    explicit THxSSHChannel(THxSSHClient& client, THxSSHChannelSettings settings = {})
        : THxSSHCustomChannel(client), settings_(std::move(settings)) {}
    ~THxSSHChannel() override { Finish(); }

    void SetSettings(THxSSHChannelSettings settings);  // heClientOpened while connected
    const THxSSHChannelSettings& Settings() const { return settings_; }
    void Disconnect() override;
    bool GetConnected() const override;
    int GetListenPort() const;  // here or, with Remote, at the server; -1 without one

    // Of forwarded connections, on their threads.
    std::function<void(const TSockAddr&)> OnSocketConnect, OnSocketDisconnect;
    std::function<void(std::exception_ptr)> OnError;

protected:
    void DoConnect() override;
    void CheckTransfer() const override;

private:
    static constexpr size_t MaxFlows = 32;
    const char* ServerAddress() const { return settings_.IPVersion == ivIPv6 ? "::" : "0.0.0.0"; }
    void StartListener();
    void Accept(std::shared_ptr<TQVVioTcp> socket);

    THxSSHChannelSettings settings_;
    mutable std::mutex lock_;                     // of what forwards, for moments only
    std::shared_ptr<TSsh2Connection> forwarder_;  // whose server listens on remotePort_
    int remotePort_ = 0;
    TEpoch forwarding_;  // renewed when it ends
    TListRWFlows flows_;
    THxTCPServerThread* listener_ = nullptr;
    // The listener, and those before whose threads may still be in an event.
    std::vector<std::unique_ptr<THxTCPServerThread>> listeners_;
};

// A direct channel for whoever works on streams. It has no size and no position.
class THxSSHStream {
public:
    explicit THxSSHStream(THxSSHChannel& channel);  // heNotDirectChannel for another one

    size_t Read(std::span<uint8_t> buffer) { return channel_.Read(buffer); }
    size_t Write(TByteView bytes) { return channel_.Write(bytes); }
    [[noreturn]] int64_t Seek(int64_t) { throw EError("Seek not implemented"); }
    [[noreturn]] void SetSize(int64_t) { throw EError("SetSize not implemented"); }

private:
    THxSSHChannel& channel_;
};

}  // namespace lumaris
