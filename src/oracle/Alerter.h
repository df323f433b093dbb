// Events of other sessions: named alerts (DBMS_ALERT), which arrive when their sender commits,
// and pipes (DBMS_PIPE), which carry numbers, texts and dates.
#pragma once

#include <condition_variable>
#include <thread>

#include "access/Alerter.h"
#include "oracle/Connection.h"

namespace lumaris {

enum TEventType : uint8_t { etAlert, etPipe };

// Listens in a session of its own, with the settings of its connection, on a thread of its own.
// OnEvent, OnTimeOut and OnError are called there, one at a time. They may call everything: what
// Stop and Start ask for there happens when they have returned. REQUIRES: they don't destroy the
// alerter.
//
// For pipes the first event name is the pipe.
class TOCIAlerter final : public TQVAlerter {
public:
    TOCIAlerter() = default;
    ~TOCIAlerter() override { Stop(); }

    bool AutoCommit = true;  // commits after an alert, when the connection's flag is on too
    int32_t TimeOut = -1;    // seconds that one wait may last; negative: no limit
    int32_t Interval = 0;    // seconds of rest after a wait that brought nothing
    TEventType EventType = etAlert;
    bool SelfEvents = true;  // hears the alerts that it sends itself

    // The options by number.
    enum TProp : int {
        PropAutoCommit = 5,
        PropTimeOut = 1061,
        PropInterval = 1062,
        PropEventType = 1063,
        PropSelfEvents = 1064
    };

    // Says whether to go on after a wait that brought nothing. Without it listening ends then,
    // unless there is an interval.
    std::function<bool()> OnTimeOut;

    void SetProp(int code, const TVariant& value) override;
    TVariant GetProp(int code) override;

    void SendEvent(const std::string& name, const std::string& message) override;
    void Start() override;
    // Ends the wait in the server, and returns when the thread has ended. A direct session's server is
    // abandoned after MaxSilence, whatever the thread is waiting for, a new connection included; a client
    // library decides itself how long it waits.
    void Stop() override;

    // A pipe's message is packed item by item, then sent.
    void PackMessage(const TVariant& value);
    void SendPipeMessage(const std::string& name = {});  // "": the first event name
    void PurgePipe();                                    // drops the messages that nobody has read

private:
    TQVConnection& Connection() const;
    const std::string& FirstName() const;
    void RunForEachName(const std::string& sql);
    void RegisterEvents();
    void PrepareWait();
    void TakeSettings();
    void Open();
    void Close() noexcept;
    void Join();
    void EndWork();
    void Listen();
    bool Wait();
    bool AskToGoOn();
    bool TakeEvent();
    void TakePipeItems();
    void Report(const std::string& name, const std::string& message);
    bool Rest();

    TOCIConnection listenConnection_;
    TOCICommand wait_;
    std::atomic<std::thread::id> listener_{};  // the thread, while it runs
    std::mutex lock_;
    // Guarded by it:
    std::condition_variable changed_;
    std::thread thread_;
    bool isBusy_ = false;       // from the connect of Start until the thread has nothing left to do
    bool isWaiting_ = false;    // in the server, or about to
    bool isEnding_ = false;     // no more waits, and no more events
    bool beginsAgain_ = false;  // afterwards: Start was called from an event
    bool isJoined_ = false;     // somebody waits for the thread's end: it can't begin again
    std::string ownMessage_;    // the last one sent while SelfEvents is off
};

}  // namespace lumaris
