// Carries bytes between SSH channels and sockets, both ways at once.
#pragma once

#include <list>
#include <thread>

#include "base/OwnThread.h"
#include "ssh/Connection.h"
#include "transport/TcpVio.h"

namespace lumaris {

// One connection that is forwarded. Each direction ends for itself, as with a plain
// connection; the flow ends with both of them.
class TRelayFlow {
public:
    // Whoever opens the flow hands over both ends as soon as they exist, before waiting for
    // them: so a stop ends the wait.
    void SetSocket(std::shared_ptr<TQVVioTcp> socket);
    void SetChannel(std::shared_ptr<TSsh2Channel> channel);

private:
    friend class TListRWFlows;
    void Run();
    void Relay();
    void SocketToChannel();
    void ChannelToSocket();
    void Stop();

    std::function<void(TRelayFlow&)> open_;
    std::function<void(std::exception_ptr)> onError_;

    std::mutex lock_;
    std::shared_ptr<TQVVioTcp> socket_;
    std::shared_ptr<TSsh2Channel> channel_;
    bool stopped_ = false;
    std::atomic<bool> finished_ = false;
    std::thread thread_;
};

// Serves the channel of a subsystem, on a thread of its own.
class THxSSHSubSystemProcessor {
public:
    explicit THxSSHSubSystemProcessor(std::shared_ptr<TSsh2Channel> channel) : channel_(std::move(channel)) {}
    virtual ~THxSSHSubSystemProcessor() = default;

    virtual void Start() = 0;
    virtual void ProcessData() = 0;  // reads some of what waits in the channel
    virtual void Finish() = 0;       // comes last, also after a failure

protected:
    friend class TListRWFlows;
    const std::shared_ptr<TSsh2Channel> channel_;
};

// The flows of one owner. Any thread may call anything, but a flow doesn't destroy its list.
class TListRWFlows {
public:
    using TOnError = std::function<void(std::exception_ptr)>;
    ~TListRWFlows() { StopAll(); }

    // `open` runs on the flow's own thread, as does `onError`.
    void AddFlow(std::function<void(TRelayFlow&)> open, TOnError onError);
    // Hands over all that arrives, and in the end no bytes once.
    void AddReader(std::shared_ptr<TSsh2Channel> channel, std::function<void(TByteView)> onData, TOnError onError);
    void AddSubSystem(std::shared_ptr<THxSSHSubSystemProcessor> processor, TOnError onError);
    size_t Count();  // of those that run
    // Waits for them, unless it is called from one of them or shall not.
    void StopAll(bool wait = true);

private:
    void RemoveFinished();

    std::mutex lock_;
    std::list<std::shared_ptr<TRelayFlow>> flows_;
};

}  // namespace lumaris
