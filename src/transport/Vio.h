// The byte stream that every network connection runs on: plain TCP, TLS, SSH, HTTP.
//
// One thread may read while another one writes; any thread may close. Time-outs are in
// seconds, except for WaitForData.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "base/Bytes.h"
#include "transport/Options.h"

namespace lumaris {

class TAsyncReceiver;
class TQVVioTcp;

class TQVVio {
public:
    TQVVio();
    // A class that can be connected calls CloseForGood in its own destructor, while its
    // CloseSocket still exists. REQUIRES: no callback of this object is running.
    virtual ~TQVVio();
    TQVVio(const TQVVio&) = delete;
    TQVVio& operator=(const TQVVio&) = delete;

    virtual int GetConnectionTimeout() const { return 0; }
    virtual void SetConnectionTimeout(int) {}
    virtual int GetSendTimeout() const { return 0; }
    virtual void SetSendTimeout(int) {}
    virtual int GetReceiveTimeout() const { return 0; }
    virtual void SetReceiveTimeout(int) {}
    virtual int GetTimeout() const { return GetReceiveTimeout(); }
    // Sets the receive and the connection time-out, not the one for sending.
    virtual void SetTimeout(int seconds) {
        SetReceiveTimeout(seconds);
        SetConnectionTimeout(seconds);
    }

    virtual bool GetConnected() const { return !closed_; }
    bool IsClosed() const { return closed_; }  // by Close, until the next Connect
    // Opens the stream, also again after Close. Raises on failure.
    virtual void Connect() = 0;
    // Ends the stream once; a read of another thread then returns. The close event comes
    // last.
    virtual void Close();
    // Called once by the next Close, on the thread that closes. Returns the event that it
    // replaces, for those who pass the call on.
    std::function<void(TQVVio&)> SetOnClose(std::function<void(TQVVio&)> event);

    // Fill the buffer, or write all: fewer bytes mean that the stream failed or ended,
    // and GetLastError tells which. Neither raises for that.
    virtual size_t Read(std::span<uint8_t> buffer);
    virtual size_t Write(TByteView bytes);

    // One receive, one send. 0 with no error code: the peer closed the stream. A receive
    // goes past the buffer of Read: don't mix them while that may hold bytes.
    virtual size_t ReadNoWait(std::span<uint8_t> buffer) = 0;
    virtual size_t WriteNoWait(TByteView bytes) = 0;

    // True when there is something to read (the end of the stream counts); false when the
    // milliseconds (-1: no limit) pass first.
    virtual bool WaitForData(int milliseconds) = 0;
    bool DataAvailable() { return WaitForData(0); }

    // The system's code of the last failed operation and its text; 0 and "" without one.
    int GetLastError() const;
    std::string GetLastErrorMessage() const;
    [[noreturn]] void RaiseLastError() const;  // as SocketException
    // Raises why the last read brought nothing, whatever another thread's write met. Returns
    // at the end of the stream.
    void RaiseReadError() const;

    // The socket beneath, for what only a socket has: addresses, options. Null without one.
    virtual TQVVioTcp* GetTcp() { return nullptr; }

    // Receiving on a thread of the transport's own.
    //
    // BeginRead calls the callback there once data is waiting, and again until EndRead,
    // which receives into the buffer and returns the count: 0 at the end of the stream.
    // The callback isn't called when the stream fails or closes: watch the close event
    // for that. Both raise EError "Input/Output error" when called out of turn.
    virtual void BeginRead(std::span<uint8_t> buffer, std::function<void()> callback);
    virtual size_t EndRead();
    // Calls OnAsyncReceive there whenever data is waiting, until it is switched off. A
    // handler that doesn't read is called again at once.
    void SetAsyncReceive(bool value);
    bool GetAsyncReceive() const;
    std::function<void(TQVVio&)> OnAsyncReceive;
    // Asks the thread to end, which closes the transport. Close does both and waits.
    void TerminateAsyncThread();

protected:
    enum TDirection { Receiving, Sending };

    // Starts a new stream: nothing buffered, not closed. Comes first in every Connect.
    void Reset();
    // Closes without the close event, which could use the object or connect it again.
    void CloseForGood() {
        SetOnClose({});
        Close();
    }
    // Ends the stream for everybody who uses it. Called at least once by Close.
    virtual void CloseSocket() {}

    // Each direction keeps its own last failure, so that a break sent by another thread
    // doesn't wipe out why a read failed.
    void ClearError(TDirection direction);
    void SetError(TDirection direction, int code, std::string message);
    bool HasBufferedData() const { return bufferPosition_ < bufferCount_; }

    mutable std::recursive_mutex lock_;

private:
    struct TFailure {
        int Code = 0;
        std::string Message;
    };

    size_t TakeBuffered(std::span<uint8_t>& buffer);
    TFailure LastFailure() const;

    std::atomic<bool> closed_ = false;
    std::function<void(TQVVio&)> onClose_;

    std::unique_ptr<uint8_t[]> buffer_;
    size_t bufferCount_ = 0;
    size_t bufferPosition_ = 0;

    mutable std::mutex errorLock_;
    TFailure failures_[2];
    std::atomic<bool> failed_[2] = {false, false};
    TDirection lastFailed_ = Receiving;

    const std::unique_ptr<TAsyncReceiver> receiver_;  // last: it ends before what it calls
};

}  // namespace lumaris
