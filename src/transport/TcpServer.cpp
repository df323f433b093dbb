#include "transport/TcpServer.h"

#include <sys/socket.h>

namespace lumaris {

static constexpr int RetryPause = 100;  // milliseconds

THxTCPServerThread::THxTCPServerThread(TEvents events, const TSettings& settings)
    : events_(std::move(events)), maxConnections_(settings.MaxConnections) {
    listener_.SetBindAddress(settings.BindAddress);
    listener_.SetBindPort(settings.Port);
    listener_.SetIPVersion(settings.IPVersion);
    listener_.SetReceiveTimeout(settings.ReceiveTimeout);
    if (events_.OnPrepare) events_.OnPrepare(listener_);
    listener_.Bind();
    listener_.SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, settings.KeepAlive);
    listener_.Listen(settings.Backlog);
    thread_ = std::thread([this] { Run(); });
}

THxTCPServerThread::~THxTCPServerThread() {
    Terminate();
    thread_.join();
}

void THxTCPServerThread::Terminate() {
    terminated_ = true;
    start_.Set();
    end_.Set();
    listener_.Close();  // ends a wait for callers
}

void THxTCPServerThread::Run() {
    start_.WaitFor();
    try {
        if (events_.OnStart) events_.OnStart();
        while (!terminated_ && (maxConnections_ < 1 || connectionCount_ < maxConnections_) &&
               !(events_.OnCheckStop && events_.OnCheckStop())) {
            if (listener_.WaitForData(-1) && !terminated_) Accept();
        }
    } catch (...) {
        // The listener was closed under the wait.
    }
    listener_.Close();
    try {
        if (events_.OnStop) events_.OnStop();
    } catch (...) {
        // Nobody is left to tell.
    }
    stopped_ = true;
}

void THxTCPServerThread::Accept() {
    bool isAccepted = false;
    try {
        auto caller = listener_.Accept();
        isAccepted = true;
        ++connectionCount_;
        if (events_.OnAccept) events_.OnAccept(std::move(caller));
    } catch (...) {
        if (events_.OnError) events_.OnError(std::current_exception());
        // The caller still waits: for a descriptor, when the process has none left.
        if (!isAccepted) end_.WaitFor(RetryPause);
    }
}

}  // namespace lumaris
