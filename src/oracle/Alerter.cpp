/*
 * Sends and receives messages through the server's DBMS_ALERT and DBMS_PIPE packages. Sending runs
 * on the caller's connection, while listening has a session and a thread of its own. Start opens
 * that session on the caller's thread, then Listen repeats a blocking wait, reports what came and
 * rests when nothing did. Stop marks the end, breaks the wait and joins the thread. The flags that
 * both sides share are guarded by lock_, and changed_ wakes whoever waits for them to change.
 */
#include "oracle/Alerter.h"

#include "access/Messages.h"
#include "oracle/Transaction.h"

namespace lumaris {

namespace {

// Other programs send these to wake a listener of their own, or to mark what isn't to be heard.
constexpr std::string_view TerminateEvent = "__VEXA_Terminate_Event__", BlankMessage = "__VEXA_Blank_Message__";

// 86400000 / 86400 makes 1000 days.
constexpr int32_t LongestWait = 86400000;  // seconds, as the server has it

// What the item of a pipe's message is, as the server tells it.
enum TItemType { itNumber = 6, itString = 9, itDate = 12 };

void Bind(TOCICommand& command, std::string_view name, uint16_t dataType, TParamDirection direction, int32_t size = 0,
          const TVariant& value = {}) {
    TParamDesc& param = command.Params().ParamByName(name);
    param.SetDataType(dataType);
    param.SetParamType(direction);
    param.SetSize(size);
    if (value.HasValue()) param.SetValue(value);
}

void BindText(TOCICommand& command, std::string_view name, const std::string& text) {
    Bind(command, name, fdtString, pdInput, int32_t(text.size()), text);
}

// Runs a block on an internal command; `bind` sets its parameters, `read` takes its results.
template <class TBind, class TRead>
void Run(TQVConnection& connection, const std::string& sql, TBind bind, TRead read) {
    // Held until `read` has returned, because the output parameters are read from this same
    // command.
    auto internal = connection.AcquireInternalCommand();
    auto& command = static_cast<TOCICommand&>(*internal);
    command.SetSQL(sql);
    bind(command);
    command.Execute();
    read(command);
}
constexpr auto Nothing = [](TOCICommand&) {};

}  // namespace

void TOCIAlerter::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropAutoCommit: AutoCommit = value.AsBool(); break;
        case PropTimeOut: TimeOut = value.AsInt32(); break;
        case PropInterval: Interval = value.AsInt32(); break;
        case PropEventType: EventType = TEventType(value.AsInt32()); break;
        case PropSelfEvents: SelfEvents = value.AsBool(); break;
        default: RaiseInvalidProp("TQVAlerter.SetProp", code);
    }
}

TVariant TOCIAlerter::GetProp(int code) {
    switch (code) {
        case PropAutoCommit: return AutoCommit;
        case PropTimeOut: return TimeOut;
        case PropInterval: return Interval;
        case PropEventType: return int32_t(EventType);
        case PropSelfEvents: return SelfEvents;
        default: RaiseInvalidProp("TQVAlerter.GetProp", code);
    }
}

TQVConnection& TOCIAlerter::Connection() const {
    if (!GetConnection()) throw EError("Session is not defined");
    return *GetConnection();
}

// A pipe is listened to, and purged, under the first name alone; alerts are registered for every
// name.
const std::string& TOCIAlerter::FirstName() const {
    if (EventNames.empty()) throw EAssertionFailed("There are no event names");
    return EventNames.front();
}

void TOCIAlerter::SendEvent(const std::string& name, const std::string& message) {
    if (EventType == etPipe) {
        PackMessage(message);
        return SendPipeMessage(name);
    }
    // Remembered before the signal goes out, so that the listening thread can't receive the
    // message first and report it as foreign. Only the latest message is kept.
    if (!SelfEvents) {
        std::lock_guard guard(lock_);
        ownMessage_ = message;
    }
    TQVConnection& connection = Connection();
    Run(
        connection, "begin DBMS_ALERT.Signal(:Name, :Message); end;",
        [&](TOCICommand& command) {
            BindText(command, "Name", name);
            BindText(command, "Message", message);
        },
        Nothing);
    // An alert reaches its listeners when the signalling transaction commits. Unless both flags
    // are set, it stays pending until the caller commits, and a rollback discards it.
    if (AutoCommit && connection.AutoCommit) connection.CommitOrRollback();
}

// Items gather in the session's buffer until SendPipeMessage sends them as one message, so several
// calls may precede one send. A value that is null adds no item.
void TOCIAlerter::PackMessage(const TVariant& value) {
    if (EventType != etPipe) throw EAssertionFailed("Only pipes have items");
    if (!value.HasValue()) return;
    Run(
        Connection(), "begin DBMS_PIPE.Pack_Message(:Item); end;",
        [&](TOCICommand& command) { command.Params()[0].SetValue(value); }, Nothing);
}

void TOCIAlerter::SendPipeMessage(const std::string& name) {
    int32_t result = 0;
    Run(
        Connection(), "begin :Result := DBMS_PIPE.Send_Message(:Name); end;",
        [&](TOCICommand& command) {
            Bind(command, "Result", fdtInt32, pdOutput);
            BindText(command, "Name", name.empty() ? FirstName() : name);
        },
        [&](TOCICommand& command) { result = command.Params().ParamByName("Result").GetValue().AsInt32(); });
    // Send_Message answers 0 when the message was sent.
    if (result != 0) throw EError("Message send failed");
}

void TOCIAlerter::PurgePipe() {
    Run(
        Connection(), "begin DBMS_PIPE.Purge(:Name); end;",
        [&](TOCICommand& command) { BindText(command, "Name", FirstName()); }, Nothing);
}

// Uses the listening session, since registrations for alerts belong to the session that made them.
void TOCIAlerter::RunForEachName(const std::string& sql) {
    for (const std::string& name : EventNames) {
        Run(
            listenConnection_, sql, [&](TOCICommand& command) { BindText(command, "Name", std::string(Trim(name))); },
            Nothing);
    }
}

void TOCIAlerter::RegisterEvents() {
    try {
        RunForEachName("begin DBMS_ALERT.Register(:Name); end;");
    } catch (const EOraError& error) {
        // Error 6550 means here that the block didn't compile, as when the user may not execute
        // the package. The code stays the same and the advice is put before the server's text.
        // Other errors pass unchanged.
        if (error.ErrorCode() != oci::ErrorInvalidBlock) throw;
        throw EOraError(oci::ErrorInvalidBlock, "Please execute GRANT EXECUTE ON DBMS_ALERT TO " +
                                                    listenConnection_.Username + " as SYS\r\r" + error.what());
    }
}

// Prepares once what Wait then executes again and again. WaitAny brings the alert's name and
// message along with the status; Receive_Message brings only the status, and TakePipeItems fetches
// the content afterwards.
void TOCIAlerter::PrepareWait() {
    wait_.SetConnection(&listenConnection_);
    // A TimeOut of 30 waits 30 seconds, and 0 only looks whether something is there. With -1 the
    // wait is the longest one, and TakeEvent renews it when it runs out.
    int32_t seconds = TimeOut >= 0 ? TimeOut : LongestWait;
    if (EventType == etAlert) {
        wait_.SetSQL("begin DBMS_ALERT.WaitAny(:Name, :Message, :Status, :TimeOut); end;");
        for (const char* name : {"Name", "Message"})
            Bind(wait_, name, fdtString, pdOutput, listenConnection_.GetMaxStringSize());
    } else {
        wait_.SetSQL("begin :Status := DBMS_PIPE.Receive_Message(:Name, :TimeOut); end;");
        BindText(wait_, "Name", FirstName());
    }
    Bind(wait_, "Status", fdtInt32, pdOutput);
    Bind(wait_, "TimeOut", fdtInt32, pdInput, 0, seconds);
    wait_.Prepare();
}

void TOCIAlerter::TakeSettings() {
    listenConnection_.Assign(Connection());
    // Failures of the listening session are reported by Listen through the alerter's own OnError
    // instead.
    listenConnection_.OnError = nullptr;
}

// Opens the session to listen in.
void TOCIAlerter::Open() {
    listenConnection_.Connect();
    if (EventType == etAlert) RegisterEvents();
    PrepareWait();
}

void TOCIAlerter::Close() noexcept {
    // Bounds the calls below, so that a silent server can't hold up the thread that closes.
    listenConnection_.LimitWaiting(TDeadline::After(MaxSilence));
    try {
        wait_.Unprepare();
        if (EventType == etAlert) RunForEachName("begin DBMS_ALERT.Remove(:Name); end;");
    } catch (...) {
        // The registration goes with the session.
    }
    // A separate try, so that the session is ended even if removing the registrations failed.
    try {
        listenConnection_.Disconnect();
    } catch (...) {
        // It has ended all the same.
    }
}

void TOCIAlerter::Start() {
    {
        std::lock_guard guard(lock_);
        if (active_) return;
        // Called for its check alone: it throws if there are no names.
        FirstName();
        // A handler is calling from the listening thread, which can't join itself. The request is
        // only noted, and Listen opens the session anew once the present round is closed. If
        // another thread is already joining this one, a new round would keep it waiting, hence the
        // error.
        if (listener_ == std::this_thread::get_id()) {
            if (isJoined_) throw EError("Listening is being ended");
            TakeSettings();
            beginsAgain_ = active_ = true;
            return;
        }
        isJoined_ = true;
    }
    // A thread that has ended stays joinable, and assigning a new std::thread over it would
    // terminate the program.
    Join();  // of a thread that ends by itself
    TakeSettings();
    {
        std::lock_guard guard(lock_);
        isEnding_ = beginsAgain_ = false;
        // Set before Open, so that a Stop from another thread waits for the connecting too.
        isBusy_ = true;
    }
    try {
        Open();
        std::lock_guard guard(lock_);
        // Stop may have come while the session was being opened. The guard is released as the
        // exception leaves the block, so EndWork can lock again.
        if (isEnding_) throw EError("Listening is being ended");
        active_ = true;
        thread_ = std::thread([this] { Listen(); });
    } catch (...) {
        active_ = false;
        Close();
        EndWork();
        throw;
    }
}

void TOCIAlerter::EndWork() {
    std::lock_guard guard(lock_);
    isBusy_ = false;
    changed_.notify_all();
}

void TOCIAlerter::Stop() {
    {
        std::unique_lock guard(lock_);
        active_ = beginsAgain_ = false;
        isEnding_ = true;
        changed_.notify_all();
        // Called from a handler: the thread can't wait for itself. It ends after the handler
        // returns, and a later Start or Stop joins it.
        if (listener_ == std::this_thread::get_id()) return;
        isJoined_ = true;
        // The wait may not have reached the server yet: break until it is over. Under the lock, so
        // that no break is late and hits what the thread runs after its wait.
        const TDeadline silence = TDeadline::After(MaxSilence);
        while (isBusy_) {
            if (silence.Passed()) listenConnection_.AbandonServer();
            else if (isWaiting_) listenConnection_.BreakExec();
            // Gives up the lock between breaks, at most 200 ms at a time, which lets the listener
            // leave Wait and clear isWaiting_.
            changed_.wait_for(guard, std::chrono::milliseconds(200), [&] { return !isBusy_; });
        }
    }
    Join();
}

// REQUIRES: isJoined_ was set together with the decision that the thread ends.
void TOCIAlerter::Join() {
    std::thread ended;  // this caller's alone: several may stop
    {
        std::lock_guard guard(lock_);
        ended.swap(thread_);
    }
    // Joined without the lock, because the ending thread may still need it to get out of EndWork.
    if (ended.joinable()) ended.join();
    std::lock_guard guard(lock_);
    isJoined_ = false;
}

void TOCIAlerter::Listen() {
    listener_ = std::this_thread::get_id();
    // Start has opened the session for the first round; later rounds, asked for by a handler, open
    // it here.
    for (bool isOpen = true;; isOpen = false) {
        std::exception_ptr failure;
        try {
            if (!isOpen) Open();
            // After an event the next wait follows at once. When TakeEvent answers false, Rest
            // decides whether to pause and go on or to end.
            while (Wait() && (TakeEvent() || Rest())) {}
        } catch (...) { failure = std::current_exception(); }
        Close();
        {
            std::lock_guard guard(lock_);
            // Stop's break makes the wait fail, which is no error to report.
            if (isEnding_) failure = nullptr;
            // Cleared before OnError is called: a Start from that handler would otherwise return
            // at once as already active.
            if (!beginsAgain_) active_ = false;
        }
        try {
            if (auto handler = OnError; failure && handler) handler(failure);
        } catch (...) {
            // Nobody is left to hear of it.
        }
        std::lock_guard guard(lock_);
        if (!beginsAgain_) break;
        isEnding_ = beginsAgain_ = false;
    }
    listener_ = std::thread::id();
    EndWork();
}

// Waits in the server. False when listening ends.
bool TOCIAlerter::Wait() {
    auto mark = [this](bool isWaiting) {
        std::lock_guard guard(lock_);
        // Checked under the same lock that Stop sets isEnding_ under, so no wait begins after Stop
        // has been called.
        if (isWaiting && isEnding_) return false;
        isWaiting_ = isWaiting;
        changed_.notify_all();
        return true;
    };
    if (!mark(true)) return false;
    try {
        wait_.Execute();
    } catch (...) {
        // Cleared before the error travels on, so that Stop doesn't break the calls that Close
        // makes.
        mark(false);
        throw;
    }
    return mark(false);
}

// Whether to wait for the next one at once.
bool TOCIAlerter::TakeEvent() {
    enum { received, timedOut };
    {
        std::lock_guard guard(lock_);
        if (isEnding_) return false;
    }
    int32_t status = wait_.Params().ParamByName("Status").GetValue().AsInt32();
    // With a TimeOut of 30, status 1 asks OnTimeOut; without a handler the answer is no, and
    // Listen turns to Rest.
    if (status == timedOut) return TimeOut < 0 || AskToGoOn();
    if (status != received) throw EError(Format("Message receive failed. Status: %d", status));
    if (EventType == etPipe) {
        TakePipeItems();
    } else {
        auto text = [&](const char* name) { return wait_.Params().ParamByName(name).GetValue().AsText(); };
        Report(text("Name"), text("Message"));
    }
    return true;
}

// Reports each item as an event of its own, so a message of three items calls OnEvent three times.
// The type is asked first because the variable to unpack into must match it. A type other than the
// three known ends the loop, as does 0, which means that no items are left.
void TOCIAlerter::TakePipeItems() {
    while (true) {
        int32_t type = 0;
        Run(
            listenConnection_, "begin :Result := DBMS_PIPE.Next_Item_Type; end;",
            [](TOCICommand& command) { Bind(command, "Result", fdtInt32, pdOutput); },
            [&](TOCICommand& command) { type = command.Params()[0].GetValue().AsInt32(); });
        uint16_t dataType = type == itNumber   ? fdtFloat
                            : type == itString ? fdtString
                            : type == itDate   ? fdtDateTime
                                               : 0;
        if (dataType == 0) return;
        std::string text;
        Run(
            listenConnection_, "begin DBMS_PIPE.Unpack_Message(:Item); end;",
            [&](TOCICommand& command) {
                Bind(command, "Item", dataType, pdOutput, type == itString ? listenConnection_.GetMaxStringSize() : 0);
            },
            [&](TOCICommand& command) { text = command.Params()[0].GetValue().AsText(); });
        Report(FirstName(), text);
    }
}

void TOCIAlerter::Report(const std::string& name, const std::string& message) {
    {
        std::lock_guard guard(lock_);
        bool isOwn = !ownMessage_.empty() && message == ownMessage_;
        // Forgotten after one match, so that the same text from another session is reported next
        // time.
        if (isOwn) ownMessage_.clear();
        if (isOwn || isEnding_ || message == BlankMessage || message == TerminateEvent) return;
    }
    // Called without the lock, since the handler may call Start, Stop or SendEvent, which take it.
    if (auto handler = OnEvent) handler(name, message);
}

bool TOCIAlerter::AskToGoOn() {
    auto handler = OnTimeOut;
    return handler && handler();
}

// After a wait that brought nothing. False when listening ends.
bool TOCIAlerter::Rest() {
    std::unique_lock guard(lock_);
    if (Interval <= 0) return false;
    // With an Interval of 5, true after five seconds, or false as soon as Stop sets isEnding_ and
    // notifies.
    return !changed_.wait_for(guard, std::chrono::seconds(Interval), [&] { return isEnding_; });
}

}  // namespace lumaris
