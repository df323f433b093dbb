// A thread that listens, accepts and hands over.
#pragma once

#include <thread>

#include "transport/TcpVio.h"

namespace lumaris {

class THxTCPServerThread {
public:
    // All but OnPrepare are called on the thread. Each may be empty.
    struct TEvents {
        std::function<void(TQVVioTcp& listener)> OnPrepare;  // before it binds
        std::function<void()> OnStart;
        std::function<void()> OnStop;  // always comes last
        std::function<void(std::unique_ptr<TQVVioTcp>)> OnAccept;
        std::function<bool()> OnCheckStop;                // asked before each wait; true ends the thread
        std::function<void(std::exception_ptr)> OnError;  // while one caller was accepted; the thread goes on
    };
    struct TSettings {
        std::string BindAddress;
        int Port = 0;  // 0: the system picks one
        TIPVersion IPVersion = ivIPv4;
        int ReceiveTimeout = 0;
        bool KeepAlive = false;
        int Backlog = 5;
        int MaxConnections = 0;  // the thread ends after that many; 0: no limit
    };

    // Listens at once, and raises when it can't. Accepts from SignalStart on.
    THxTCPServerThread(TEvents events, const TSettings& settings);
    // Ends the thread and waits for it. REQUIRES: it is none of the thread's own events.
    ~THxTCPServerThread();

    void SignalStart() { start_.Set(); }
    void Terminate();  // doesn't wait
    bool Stopped() const { return stopped_; }
    int ConnectionCount() const { return connectionCount_; }
    TQVVioTcp& Listener() { return listener_; }

private:
    void Run();
    void Accept();

    TEvents events_;
    int maxConnections_;
    TQVVioTcp listener_;
    TEvent start_, end_;
    std::atomic<int> connectionCount_ = 0;
    std::atomic<bool> terminated_ = false;
    std::atomic<bool> stopped_ = false;
    std::thread thread_;
};

}  // namespace lumaris
