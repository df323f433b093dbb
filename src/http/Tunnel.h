// A TCP connection that is carried by HTTP requests, for places that let only those through.
//
// A script on a web server opens the connection and relays its bytes. Each request names an
// action, ?a=X:
//   c  connect to host s and port p, for the session id; stays open as long as it likes
//   t  is that connection up? Answers with the relay's port and the seconds that it lives
//      without a sign of life, a line each. The port names the connection from then on
//   w  write the request's body      s  wait until there is something to read
//   r  read                          l  a sign of life
//   x  close
// An answer begins with "OK:"; behind "ER:" comes what went wrong.
//
// "w" and "r" change the state of the stream, so they are never sent twice: when one fails,
// the tunnel ends. "r" is sent only after an "s" has told that there is something, so that
// nothing is lost to a time limit on the way.
#pragma once

#include <condition_variable>
#include <thread>

#include "http/Request.h"

namespace lumaris {

class TQVVioHttp : public TQVVio {
public:
    // `ioHandler` does TLS for a script's address that begins with "https:"; null: the
    // default one.
    TQVVioHttp(std::shared_ptr<TQVIOHandler> ioHandler, const THttpOptions& http, const TProxyOptions& proxy,
               std::string host, int port, TIPVersion ipVersion);
    ~TQVVioHttp() override;

    int GetConnectionTimeout() const override { return connectionTimeout_; }
    void SetConnectionTimeout(int seconds) override { connectionTimeout_ = seconds; }
    int GetSendTimeout() const override { return sendTimeout_; }
    void SetSendTimeout(int seconds) override { sendTimeout_ = seconds; }  // 0: the one for receiving
    int GetReceiveTimeout() const override { return receiveTimeout_; }
    void SetReceiveTimeout(int seconds) override { receiveTimeout_ = seconds; }
    void SetIPVersion(TIPVersion version);  // raises while connected

    bool GetConnected() const override { return open_; }
    void Connect() override;
    // A passed limit is EAGAIN, and the tunnel stays usable.
    size_t ReadNoWait(std::span<uint8_t> buffer) override;
    size_t WriteNoWait(TByteView bytes) override;  // all of them
    size_t Write(TByteView bytes) override { return WriteNoWait(bytes); }
    // With a limit of 0 it asks nobody: only what has come already counts.
    bool WaitForData(int milliseconds) override;

protected:
    void CloseSocket() override;

private:
    class TExchange;
    class TAside;
    using TExchangePtr = std::unique_ptr<TExchange>;

    std::string ActionUrl(char action) const;
    // The time-out holds for each step of the request, the deadline for its answer.
    TExchangePtr Prepare(char action, int timeout, const TDeadline& deadline = {});
    TExchangePtr Send(char action, int timeout, TByteView body = {}, const TDeadline& deadline = {});
    void StartAnew();
    bool AskForPort(const TDeadline& deadline);
    bool AskForData(int milliseconds);
    void ForgetFinishedReply();
    void Fail(TDirection direction, const std::exception& error);
    bool TakePendingError(TDirection direction);
    void KeepAlive(std::stop_token ended);
    void NoteActivity() { lastActivity_ = GetTickCount(); }

    const std::shared_ptr<TQVIOHandler> ioHandler_;
    const THttpOptions http_;
    const TProxyOptions proxy_;
    const std::string host_;
    const int port_;
    std::string scriptUrl_;
    TIPVersion ipVersion_;
    std::atomic<int> connectionTimeout_ = 30;
    std::atomic<int> sendTimeout_ = 0;
    std::atomic<int> receiveTimeout_ = 30;

    std::string sessionId_;
    int sessionPort_ = 0;
    std::atomic<bool> open_ = false;
    // The tunnel's own connections to the web server, kept from one request to the next.
    const std::shared_ptr<THxConnectionPoolManager> pools_;

    // What a close has to end.
    std::mutex exchangesLock_;
    std::vector<TExchange*> exchanges_;
    TEvent ended_;

    // Of the thread that reads.
    TExchangePtr reply_;        // to an "r", while its body goes on
    bool dataWaiting_ = false;  // an "s" has said so

    std::atomic<uint64_t> lastActivity_ = 0;
    int keepAliveInterval_ = 0;  // milliseconds
    std::mutex timerLock_;
    std::string pendingError_;  // of the last sign of life; the next read or write fails with it
    std::condition_variable_any timerEnded_;
    std::jthread timer_;
    std::jthread lastTimer_;  // that connected anew, and is about to end
};

}  // namespace lumaris
