// The background thread of a WebSocket client. It receives. While the connection is open it pings
// the server and gives the connection up when no answer comes (the heartbeat); after a loss it
// connects again (the watchdog). A farewell from either side is no loss.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <exception>
#include <mutex>
#include <thread>

namespace lumaris {

struct THxHeartBeatOptions {
    bool Enabled = false;
    int Interval = 15;  // seconds between pings
    int Timeout = 120;  // seconds without an answer after which the connection is given up
    friend bool operator==(const THxHeartBeatOptions&, const THxHeartBeatOptions&) = default;
};

struct THxWatchDogOptions {
    bool Enabled = false;
    int Attempts = 0;   // 0: for ever
    int Interval = -1;  // seconds between them; negative: at random, and longer each time
    friend bool operator==(const THxWatchDogOptions&, const THxWatchDogOptions&) = default;
};

// What the thread looks after. It calls these on its own thread, without a lock.
class TWatchedConnection {
public:
    struct TStatus {
        bool IsOpen;         // pings can be sent
        bool HasConnection;  // there is something to receive from
        bool IsLost;
        int Generation;  // another number for each connection
        uint64_t Pongs;  // received so far
        THxHeartBeatOptions HeartBeat;
        THxWatchDogOptions WatchDog;
    };
    virtual TStatus Status() const = 0;
    // Deals with the next portion that arrives. False when so many milliseconds (-1: no limit) pass
    // without one, or the connection has ended.
    virtual bool Listen(int milliseconds) = 0;
    virtual void SendPing() = 0;
    virtual void GiveUp() = 0;
    virtual void Reconnect() = 0;
    virtual void HandleWatchError(std::exception_ptr error) = 0;  // a ping or an attempt failed
    virtual void HandleWatchEnd() = 0;                            // the attempts are used up

protected:
    ~TWatchedConnection() = default;
};

class THxWSConnectionIntervalThread {
public:
    explicit THxWSConnectionIntervalThread(TWatchedConnection& watched);
    // REQUIRES: Join() has returned.
    ~THxWSConnectionIntervalThread() = default;

    // To be called when the status has changed. It may be called under the locks of `Status`.
    void Wake();
    // It does nothing more after what it is at.
    void Terminate();
    void Join() { thread_.join(); }
    bool IsCurrentThread() const { return thread_.get_id() == std::this_thread::get_id(); }

private:
    using TStatus = TWatchedConnection::TStatus;
    static constexpr int64_t Forever = -1;

    bool IsTerminated() const;
    void Execute();
    int64_t KeepAlive(const TStatus& status);
    int64_t WatchLoss(const TStatus& status);
    void Attempt(const TStatus& status);

    TWatchedConnection& watched_;
    mutable std::mutex lock_;
    std::condition_variable wake_;
    bool isAwake_ = false, isTerminated_ = false;

    // Of the thread alone; times in milliseconds.
    bool hasHeard_ = false;  // something from the server: an answer may wait behind it
    int generation_ = 0;     // that the heartbeat counts for
    uint64_t lastPing_ = 0, firstUnanswered_ = 0, answered_ = 0;
    int attempts_ = 0;         // made since the loss
    uint64_t waitsSince_ = 0;  // for the next attempt; 0: no loss is being dealt with
    uint64_t randomDelay_ = 0;

    std::thread thread_;
};

}  // namespace lumaris
