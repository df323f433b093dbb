// A channel of an SSH connection: a tunnelled byte stream, or a session that runs a program.
#pragma once

#include <atomic>

#include "pki/SshData.h"
#include "ssh/Parameters.h"
#include "ssh/ReceiveBuffer.h"

namespace lumaris {

class TSsh2Connection;

// One thread may read while another one writes, and any thread may close.
class TSsh2Channel {
public:
    enum TKind { Tunnel, Session };
    TSsh2Channel(TSsh2Connection& connection, TKind kind, uint32_t number);

    TKind Kind() const { return kind_; }

    // Milliseconds that a writer waits for the server to take more; negative: no limit.
    std::atomic<int64_t> Timeout = -1;

    // Waiting for the server raises on the connection's own thread: there, nothing is received
    // meanwhile.

    // Raises heOpenChannelError with the server's reason, or heConnectionTimeout.
    void WaitOpened(const TDeadline& deadline);
    bool IsOpen() const;
    bool IsClosed() const;
    // The other end writes no more. It may still read.
    bool HasEnded() const { return eofReceived_; }
    // Waits until the other end has closed too: nothing comes any more, no exit status either.
    // An answer to a close of this end is only waited for as long as for one to a farewell.
    void WaitClosed();

    // Writes all, unless the channel closes. heTimeoutSession after Timeout.
    size_t SendData(TByteView bytes);
    void SendEof();  // the reading end stays open
    void Close();    // what was received can still be read
    void Abandon();  // likewise, and WaitClosed returns without the other end's answer

    void RaiseFailure() const;  // of the connection: see there

    // What is there, without waiting. When nothing more will come, it raises why the
    // connection ended, if that was no regular end.
    size_t Read(std::span<uint8_t> target);
    size_t Skip(size_t count);
    TReceiveBuffer& Buffer() { return buffer_; }  // for waiting and looking, not for reading
    uint32_t LocalWindow() const { return uint32_t(granted_ - received_); }

    // Requests of a session. A refused subsystem closes the channel.
    void SendEnv(std::string_view name, std::string_view value);
    void SendPtyRequest(const THxTerminalInfo& terminal);
    void SendWindowChange(const THxTerminalInfo& terminal);
    void SendBreak(int milliseconds);
    void SendKeepAlive();
    void SendShell() { SendRequest("shell", NoAnswer); }
    void SendExec(std::string_view command);
    void SendSubsystem(std::string_view name);
    int ExitStatus() const { return exitStatus_; }  // of the program; -1 when a signal ended it

private:
    friend class TSsh2Connection;
    void ProcessMessage(uint8_t message, TSshReader& reader);
    void ProcessRequest(TSshReader& reader);
    void Opened(uint32_t remoteNumber, uint32_t window, uint32_t maxPacket);
    void Refused(std::string reason);
    void End();  // the connection has ended

    size_t Taken(size_t count);
    void GiveBack(size_t count);
    enum TAnswer { NoAnswer, Answer, CloseWhenRefused };
    void SendRequest(std::string_view name, TAnswer answer, TByteView fields = {});

    TSsh2Connection& connection_;
    const TKind kind_;
    const uint32_t number_;
    std::string destination_;  // host:port of a tunnel that was asked for
    TReceiveBuffer buffer_{65536};

    mutable std::mutex lock_;
    std::condition_variable changed_;
    enum TState { Opening, Open, Refusal, Closed } state_ = Opening;  // as this end sees it
    bool ended_ = false;                                              // the other end has closed
    std::string refusal_;
    uint64_t remoteWindow_ = 0;
    uint32_t remoteMaxPacket_ = 0;
    std::atomic<bool> eofSent_ = false, eofReceived_ = false;

    std::deque<bool> closesWhenRefused_;  // for each request that waits for its answer

    std::atomic<uint32_t> remoteNumber_ = 0;
    bool closeSent_ = false;  // guarded by the connection's lock for sending

    // What the server may send and has sent in all; what was read since it last got more.
    std::atomic<uint64_t> granted_, received_ = 0, unreported_ = 0;
    std::atomic<int> exitStatus_ = 0;
};

}  // namespace lumaris
