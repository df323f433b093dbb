// One connection of the HTTP client, plain or over TLS.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/Waiting.h"
#include "transport/TcpVio.h"
#include "transport/VioHandler.h"
#include "transport/WebHandler.h"

namespace lumaris {

class THxConnectionPool;

// The handler for TLS that serves whoever names none of his own. Set once, at the start of
// the program; null until then.
std::shared_ptr<TQVIOHandler>& DefaultTlsHandler();

// What a connection is made of, and what tells the pools apart.
struct THxSecureConnectionParameters {
    TProxyOptions ProxyOptions;
    TSSLOptions SSLOptions;
    int MinPoolSize = 0;
    int MaxPoolSize = 100;
    int ConnectionLifetime = 0;  // milliseconds since it was opened; 0: no limit
    std::string ConnectionGroupName;
    std::string UserAgent;
    std::string BindAddress;
    std::string HostName;
    int Port = 0;
    std::string TunnelTo;  // when these two are a proxy's: what lies behind it
    TIPVersion IPVersion = ivIPv4;
    int Timeout = 0;  // seconds, for connecting, reading and writing; 0: no limit
    bool IsSecure = false;
    bool AsyncReading = true;                 // kept for callers that tell their connections apart by it
    std::shared_ptr<TQVIOHandler> IOHandler;  // does TLS; null: the default one

    // Connections of one can serve the other: all but the time-out is equal.
    friend bool operator==(const THxSecureConnectionParameters& a, const THxSecureConnectionParameters& b);
};

// Prepared by Connect, then opened; closed once and for good. One thread uses it at a time,
// any thread may close it.
class THxSecureConnection : public TQVWebHandler, public std::enable_shared_from_this<THxSecureConnection> {
public:
    ~THxSecureConnection() override;

    // Makes the transport. Raises without a handler for a connection that is to be secure.
    void Connect(const THxSecureConnectionParameters& parameters);
    // For streams made elsewhere: takes one as its transport. Not for a secure connection.
    void ConnectOver(const THxSecureConnectionParameters& parameters, std::unique_ptr<TQVVio> transport);
    // Opens the transport; Close ends that. TLS isn't switched on yet.
    void Open();

    // Ends the connection, and whatever another thread does with it. Its pool gets the
    // place back.
    void Close();
    // At the end of an answer: back to the pool, which may keep it. Closed without one.
    void ReturnToPool();

    // Open, as far as one can tell without sending, and nothing waits to be read: what does
    // belongs to an answer that nobody asked for.
    bool CheckIsValid();
    bool IsOpen() const { return valid_; }
    // Neither closed nor failed. That the other end has left shows only when it is read.
    bool IsAlive() const { return GetIsConnected() && transport_->GetConnected(); }
    bool IsPooled();
    uint64_t OpenedAt() const { return openedAt_; }  // by GetTickCount

    // A secure connection begins in the clear, for a proxy's sake.
    bool GetIsSecure() const { return handler_ && handler_->GetIsSecure(); }
    void SetIsSecure(bool value);
    // A TLS session for a later connection to resume, null without one; and one for this
    // connection, to be set between Open and SetIsSecure. heInvalidInputArgs for none,
    // heConnectionNotSecure for a connection that is to be plain.
    std::shared_ptr<const THxSSLSessionInfo> GetSessionInfo() const;
    void SetSessionInfo(std::shared_ptr<const THxSSLSessionInfo> session);
    // Does nothing when the other one has no session yet; heSourceConnectionNotSecure when it
    // can't have one.
    void SetSessionInfoFrom(const THxSecureConnection& source);
    void SetTimeout(int seconds);
    // All reads together must end by then. Past it they raise SocketException with EAGAIN.
    void SetDeadline(TDeadline deadline) { deadline_ = deadline; }

    // What is buffered, or else what one read brings; 0 at the end. Read waits for more when
    // the buffer holds less than it wants.
    size_t ReadSome(std::span<uint8_t> buffer);

    // Called on a thread of the connection's own whenever data is waiting; null ends that.
    // What is in the read buffer already doesn't count: read that first.
    // REQUIRES: set anew only while it is null, and never from within the event.
    void SetOnAsyncReceive(std::function<void()> event);
    // Called once, when the connection closes, on the thread that closes it.
    void SetOnClose(std::function<void()> event);

    bool SystemProxyFound() const;
    // Of the socket beneath; false, "" and 0 while there is none.
    bool SetSocketOption(int level, int name, int value) {
        return Socket() && Socket()->SetSocketOption(level, name, value);
    }
    std::string GetLocalAddress() const { return Socket() ? Socket()->GetLocalAddress() : ""; }
    std::string GetRemoteAddress() const { return Socket() ? Socket()->GetRemoteAddress() : ""; }
    int GetLocalPort() const { return Socket() ? Socket()->GetLocalPort() : 0; }
    int GetRemotePort() const { return Socket() ? Socket()->GetRemotePort() : 0; }

    bool GetIsConnected() const override { return transport_ && !released_; }
    [[noreturn]] void RaiseLastError() override;
    bool WaitForData(int milliseconds) override;

protected:
    void InternalWrite(TByteView bytes) override;
    size_t InternalRead(std::span<uint8_t> buffer) override;  // raises for what isn't the end of the stream

private:
    friend class THxConnectionPool;
    std::shared_ptr<THxConnectionPool> TakePool();
    TQVVioTcp* Socket() const;  // null unless it is connected

    std::unique_ptr<TQVVio> transport_;
    TQVVioHandler* handler_ = nullptr;  // the transport, when it is one
    uint64_t openedAt_ = 0;
    TDeadline deadline_;
    std::atomic<bool> valid_ = false;
    std::atomic<bool> released_ = false;
    std::mutex poolLock_;
    std::weak_ptr<THxConnectionPool> pool_;  // while it is handed out
};

// A connection for whoever works on streams. It has no size and no position.
class THxSecureConnectionStream {
public:
    explicit THxSecureConnectionStream(THxSecureConnection* connection);  // which must be given, and outlive this

    size_t Read(std::span<uint8_t> buffer) { return connection_.Read(buffer); }
    size_t Write(TByteView bytes) { return connection_.Write(bytes), bytes.size(); }
    int64_t GetSize() const { return 0; }
    int64_t Seek(int64_t) { return 0; }

private:
    THxSecureConnection& connection_;
};

}  // namespace lumaris
