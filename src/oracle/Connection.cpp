/*
 * Opens, shares and ends one Oracle session per connection object. Connect takes changing_, and
 * Open then publishes a service context, logs on and sets the session up; Disconnect waits for its
 * turn, logs off and lets ReleaseSession clear handles and remembered facts. Other threads get
 * their own reference through SvcCtx, while Publish swaps the context under the locks that
 * breaking and abandoning respect. Failed calls end in ProcessError, which asks the hooks, or
 * leaves errors and messages to Connect while that is still running on the same thread. A session
 * may also be borrowed from another connection; then NativeConnection is false and closing leaves
 * it open.
 */
#include "oracle/Connection.h"

#include <algorithm>
#include <set>

#include "base/Text.h"
#include "oracle/DatabaseTypes.h"
#include "oracle/ObjectValue.h"
#include "oracle/RecordSet.h"
#include "oracle/Transaction.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

namespace {

// All connections of the process, for the module's end.
struct TConnections {
    // DisconnectAll holds it during its whole loop. Being recursive, it can be taken again by the
    // constructor of a connection made on that thread meanwhile.
    std::recursive_mutex Mutex;
    std::set<TOCIConnection*> List;
    std::mutex LogonMutex;  // one attach or logon of a client library at a time
};

TConnections& Connections() {
    static auto* connections = new TConnections;  // never destroyed: connections may outlive static objects
    return *connections;
}

// Direct logons don't wait for each other: one server that hangs would hold up all.
std::unique_lock<std::mutex> LockLogon(const TOCISvcCtx& svcCtx) {
    // For a direct home the lock comes back without owning the mutex, so callers can hold the
    // result either way.
    std::unique_lock lock(Connections().LogonMutex, std::defer_lock);
    if (!svcCtx.Home.IsDirect()) lock.lock();
    return lock;
}

constexpr const char* NotConnected = "Session is not connected";

// Handed to OCISessionBegin as they are, so the values must remain those that OCI defines for its
// credentials argument.
enum TCredentials : uint32_t { DatabaseUser = 1, External = 2, Proxy = 3 };

uint32_t SessionMode(uint8_t connectMode) {
    // Indexed by TConnectMode, so both must keep the same order: cmSysDBA is 2 and picks
    // SessionSysDba. ConnectMode is a plain byte; 7 and above have no entry and give 0.
    constexpr uint32_t modes[] = {oci::ModeDefault,      oci::SessionSysOper, oci::SessionSysDba, oci::SessionSysAsm,
                                  oci::SessionSysBackup, oci::SessionSysDg,   oci::SessionSysKm};
    return connectMode < std::size(modes) ? modes[connectMode] : 0;
}

// After a failure, whose error counts.
void Detach(const TOCISvcCtx& svcCtx, const TOCIHandle& server) noexcept {
    try {
        svcCtx.API.OCIServerDetach(server.Get(), svcCtx.ErrorHandle(), oci::ModeDefault);
    } catch (...) {
        // The library frees it with the handle.
    }
}

}  // namespace

TOCIConnection::TOCIConnection() : TQVConnection(std::make_unique<TOCITransaction>()) {
    AutoCommit = true;
    TOraConverterManager::Instance();  // mapping rules name its database types from now on
    // Registered last: if something above throws, no destructor runs, and the list would keep a
    // pointer to a dead object.
    std::lock_guard lock(Connections().Mutex);
    Connections().List.insert(this);
}

TOCIConnection::~TOCIConnection() {
    Shutdown();
    // Taken after Shutdown, so that other threads can create connections while this one is still
    // closing.
    std::lock_guard lock(Connections().Mutex);
    Connections().List.erase(this);
}

void DisconnectAll(const TDeadline& limit) noexcept {
    std::lock_guard lock(Connections().Mutex);
    for (TOCIConnection* connection : Connections().List) {
        try {
            // Comes first, because the rollback talks to the server too, and Disconnect derives
            // its own limit from the context's.
            connection->LimitWaiting(limit);
            if (!connection->AutoCommit) connection->RollbackOrDrop();  // a logoff would commit
            connection->Disconnect();
        } catch (...) {
            // The next one must go too.
        }
    }
}

// --- Logon and logoff ---

TSvcCtxRef TOCIConnection::MakeSvcCtx(bool oldStyle) const {
    TOracleHomes& homes = TOracleHomes::Instance();
    THomeRef home = Direct ? homes.GetDirectHome() : homes.GetHome(HomeName);
    return std::make_shared<TOCISvcCtx>(
        home->GetEnvironment(UnicodeEnvironment, Direct ? 0 : SubscriptionPort, (OldInterface || oldStyle) && !Direct),
        UseUnicode, ThreadSafety);
}

void TOCIConnection::Connect(const std::string& connectString) {
    std::vector<EOraError> messages;
    try {
        // The turn and the opener end with the try block. So when an error arrives in the handler
        // below, changing_ is released and opener_ cleared before DoError runs foreign code.
        std::lock_guard turn(changing_);
        // Also the way out for a thread that waited here while another one connected.
        if (Connected) return;
        for (std::string* file : {&SSLOptions.Key, &SSLOptions.Cert, &SSLOptions.CA}) {
            std::replace(file->begin(), file->end(), '\\', '/');
        }
        // Clears opener_ on success and failure alike. Otherwise a later error on this thread
        // would go into `messages`, which is gone by then.
        struct TOpener {
            std::atomic<std::thread::id>& Id;
            ~TOpener() { Id = std::thread::id(); }
        } opener{opener_};
        opening_ = &messages;
        opener_ = std::this_thread::get_id();
        Open(connectString);
    } catch (const EOraError& error) {
        // Oracle errors alone reach the hook; a wrong combination of options raises a plain
        // EError, which passes by. If the hook clears `fail` without having connected, the caller
        // gets EAbort instead of the error.
        bool fail = true;
        try {
            DoError(error, fail);
        } catch (const EFailOver&) {
            // There is nothing to repeat.
        }
        if (Connected) return;  // thanks to the hook
        if (!fail) throw EAbort();
        throw;
    }
    // Told after the turn is over, since no lock may be held while a handler runs. A failed
    // attempt drops what it collected.
    for (const EOraError& message : messages) Call(OnInfoMessage, message);
}

// Leaves nothing behind when it fails. The other threads' calls wait until the session stands.
void TOCIConnection::Open(const std::string& connectString) {
    // Published before the logon, so that AbandonServer can reach the context while the logon
    // waits for a silent server.
    Publish(MakeSvcCtx());
    std::optional<TOCISvcCtx::TCall> call(svcCtx_);
    try {
        Logon(connectString);
        // Must be set before the version is asked: Disconnect does nothing unless Connected is
        // true, so neither the change to the old interface nor the cleanup below would log off.
        Connected = true;
        if (NeedsOldInterface()) {
            Disconnect();
            Publish(MakeSvcCtx(true));
            // Disconnect has withdrawn the first context; the call now has to hold the new one, or
            // other threads could use it during the second logon.
            call.emplace(svcCtx_);
            Logon(connectString);
            Connected = true;
        }
        SetUpSession();
        TQVConnection::Connect(connectString);
    } catch (...) {
        std::exception_ptr error = std::current_exception();
        try {
            if (Connected) Disconnect();
        } catch (...) {
            // The first error tells more.
        }
        // Disconnect releases the handles even when it throws, so server_ is still set only if the
        // logon itself failed. The test also keeps a withdrawn context from being dereferenced.
        if (server_) Detach(*svcCtx_, server_);
        ReleaseSession();
        std::rethrow_exception(error);
    }
}

// A server of release 7 understands nothing else.
bool TOCIConnection::NeedsOldInterface() {
    // OldStyle stops a second round, and without a server_ of its own, as through a proxy, the
    // session stays as it is. A version such as 19300 gives 19 and needs nothing.
    const TOracleHome& home = svcCtx_->Home;
    if (home.IsDirect() || !home.HasOCI7() || svcCtx_->Environment->OldStyle || !server_) return false;
    return GetServerVersionNumber() / 1000 == 7;
}

// Names the server for a service context and hands over the options of the transport.
// Nothing is sent before the session begins.
void TOCIConnection::Attach(TOCISvcCtx& svcCtx, const TOCIHandle& server) {
    const TOciTable& api = svcCtx.API;
    int32_t status;
    {
        std::unique_lock lock = LockLogon(svcCtx);
        TOCIText name(Server, svcCtx.Environment->Unicode);
        status = api.OCIServerAttach(server.Get(), svcCtx.ErrorHandle(), name.Data(), int32_t(name.Size()),
                                     oci::ModeDefault);
    }
    svcCtx.Check(status);
    void* handle = svcCtx.Handle();
    auto setAddress = [&](oci::TAttribute attribute, void* value) {
        svcCtx.Check(api.OCIAttrSet1(handle, oci::HandleSvcCtx, value, 0, attribute, svcCtx.ErrorHandle()));
    };
    setAddress(oci::AttrServer, server.Get());
    if (!svcCtx.Home.IsDirect()) {  // a client library has settings of its own
        svcCtx.SetTextAttr(server.Get(), oci::HandleServer, oci::AttrInternalName, InternalName);
        return;
    }
    svcCtx.SetAttr(handle, oci::HandleSvcCtx, oci::AttrConnectTimeout, ConnectionTimeout);
    // The name is checked. But texts here are UTF-8 whatever it says: told of another set, the
    // server would take their bytes for other characters.
    const bool isNamed = !UseUnicode && !CharsetName.empty();
    if (isNamed) svcCtx.SetTextAttr(handle, oci::HandleSvcCtx, oci::AttrCharsetName, CharsetName);
    // With UseUnicode the id is UTF-16 and no name is sent. With just a name, the name goes along
    // but the id says UTF-8. With neither, both attributes stay unset.
    if (UseUnicode || isNamed) {
        svcCtx.SetAttr(handle, oci::HandleSvcCtx, oci::AttrCharsetId,
                       uint16_t(UseUnicode ? CharsetUtf16 : CharsetUtf8));
    }
    svcCtx.SetAttr(handle, oci::HandleSvcCtx, oci::AttrIPVersion, int32_t(IPVersion));
    setAddress(oci::AttrIOHandler, IOHandler.get());
    setAddress(oci::AttrHttpOptions, &HttpOptions);
    setAddress(oci::AttrProxyOptions, &ProxyOptions);
    setAddress(oci::AttrSSLOptions, &SSLOptions);
    setAddress(oci::AttrSSHOptions, &SSHOptions);
}

void TOCIConnection::Logon(const std::string& poolName) {
    if (UnicodeEnvironment && !UseUnicode) {
        throw EError("UseUnicode option must be set to True for Unicode OCI environment");
    }
    TOCISvcCtx& svcCtx = *svcCtx_;
    if (ProxyConnection && svcCtx.Environment->OldStyle) throw EError("Need Oracle 8 Call Interface");
    session_ = svcCtx.Environment->AllocHandle(oci::HandleSession);
    if (ConnectionType == ctOCIPooled) return LogonPooled(poolName);
    svcCtx.AllocHandle();
    void* session = session_.Get();
    // Without a user name the logon relies on external credentials; a proxy connection overrides
    // that below.
    uint32_t credentials = Username.empty() ? External : DatabaseUser;
    // The new session runs over the proxy's server handle. server_ stays empty, so neither
    // Disconnect nor a failed Open detaches a server that the other connection still uses.
    if (ProxyConnection) {
        ProxyConnection->CheckConnected();
        credentials = Proxy;
        auto set = [&](void* target, uint32_t type, void* value, oci::TAttribute attribute) {
            svcCtx.Check(svcCtx.API.OCIAttrSet1(target, type, value, 0, attribute, svcCtx.ErrorHandle()));
        };
        set(svcCtx.Handle(), oci::HandleSvcCtx, ProxyConnection->server_.Get(), oci::AttrServer);
        set(session, oci::HandleSession, ProxyConnection->session_.Get(), oci::AttrProxyCredentials);
    } else {
        server_ = svcCtx.Environment->AllocHandle(oci::HandleServer);
        Attach(svcCtx, server_);
    }

    if (!ClientIdentifier.empty() && svcCtx.Home.Has(9000))
        svcCtx.SetTextAttr(session, oci::HandleSession, oci::AttrClientId, ClientIdentifier);
    if (!Username.empty()) {
        svcCtx.SetTextAttr(session, oci::HandleSession, oci::AttrUserName, Username);
        // An ordinary user's password is set even when empty; through a proxy it is left out then,
        // since the other session vouches for the user.
        if (!ProxyConnection || !Password.empty())
            svcCtx.SetTextAttr(session, oci::HandleSession, oci::AttrPassword, Password);
    }
    int32_t status;
    {
        std::unique_lock lock = LockLogon(svcCtx);
        uint32_t mode = SessionMode(ConnectMode) | (CachesStatements() ? uint32_t(oci::SessionCachesStatements) : 0);
        status = svcCtx.API.OCISessionBegin(svcCtx.Handle(), svcCtx.ErrorHandle(), session, credentials, mode);
    }
    // Goes through ProcessError, so a logon that succeeds with a warning, such as a password about
    // to expire, continues and the message is kept for Connect to tell.
    Check(svcCtx, status);
    Check(svcCtx, svcCtx.API.OCIAttrSet1(svcCtx.Handle(), oci::HandleSvcCtx, session, 0, oci::AttrSession,
                                         svcCtx.ErrorHandle()));
}

void TOCIConnection::LimitWaiting(const TDeadline& deadline) noexcept {
    const TSvcCtxRef svcCtx = SvcCtx();
    // A borrowed session keeps its limit, which is its owner's business.
    if (svcCtx && NativeConnection && svcCtx->Home.IsDirect()) svcCtx->LimitWaiting(deadline);
}

TDeadline TOCIConnection::ClosingLimit() const {
    const TSvcCtxRef svcCtx = SvcCtx();
    return svcCtx && !svcCtx->Limit().Never() ? svcCtx->Limit() : TDeadline::After(MaxSilence);
}

// Waits for a thread that connects or disconnects, and for its server no longer than a close may.
TOCIConnection::TTurn TOCIConnection::TakeTurn() {
    // When the time is up, an own session's server is abandoned, so that the thread holding the
    // turn fails and gives it up; then the wait goes on in steps of AbandonPause. A client library
    // that is still connecting can't be interrupted: the result is empty, and callers must test
    // it.
    for (TDeadline end = ClosingLimit(); !changing_.LockBefore(end); end = TDeadline::After(TOCISvcCtx::AbandonPause)) {
        const TSvcCtxRef svcCtx = SvcCtx();
        if (svcCtx && !svcCtx->Home.IsDirect() && !Connected) return {};
        if (NativeConnection) AbandonServer();
    }
    // LockBefore has already taken the lock; locking again would leave it held once too often.
    return {changing_, std::adopt_lock};
}

void TOCIConnection::Disconnect() {
    // Fixed before waiting for the turn, so that this wait and the one for running calls share one
    // limit.
    const TDeadline limit = ClosingLimit();
    const TTurn turn = TakeTurn();
    if (!turn || !Connected) return;
    std::optional<TOCISvcCtx::TCall> call;
    // A borrowed session goes on, and so does what its owner does.
    if (NativeConnection) call.emplace(svcCtx_, limit);
    else svcCtx_->AwaitCalls(limit);
    // Cleared before the logoff: BreakExec then leaves the logoff alone, and a nested Disconnect
    // returns at once. It stays false even if the logoff fails.
    Connected = false;
    std::exception_ptr error;
    if (NativeConnection && svcCtx_ && svcCtx_->Handle()) {
        try {
            svcCtx_->EndBreaks();
            TakeLDABack();
            const TOciTable& api = svcCtx_->API;
            void* err = svcCtx_->ErrorHandle();
            void* svc = svcCtx_->Handle();
            // The functions of release 7 know no other end than a logoff.
            const bool logsOff = !svcCtx_->MustNotCommit || svcCtx_->Environment->OldStyle;
            // After Drop has set MustNotCommit, the server is detached without the logoff that
            // would commit open work.
            if (svcCtx_->IsPooled()) {
                if (!logsOff) {
                    // A pooled session's server isn't in server_, so the context is asked for it.
                    void* server = svcCtx_->GetHandleAttr(svc, oci::HandleSvcCtx, oci::AttrServer);
                    svcCtx_->Check(api.OCIServerDetach(server, err, oci::ModeDefault));
                }
                // Having lost its server, the session must not go back to the pool for the next
                // user.
                constexpr uint32_t dropsSession = 1;
                svcCtx_->Check(
                    api.OCISessionRelease(svc, err, nullptr, 0, logsOff ? uint32_t(oci::ModeDefault) : dropsSession));
            } else {
                if (logsOff) svcCtx_->Check(api.OCISessionEnd(svc, err, session_.Get(), oci::ModeDefault));
                // Empty for a proxy session, whose server goes on serving its owner.
                if (server_) svcCtx_->Check(api.OCIServerDetach(server_.Get(), err, oci::ModeDefault));
            }
        } catch (...) { error = std::current_exception(); }
    }
    // Runs after a failed logoff too; the error is raised once the object is ready for another
    // Connect.
    ReleaseSession();
    if (error) std::rethrow_exception(error);
}

void TOCIConnection::Drop() noexcept {
    const TSvcCtxRef svcCtx = SvcCtx();
    // Set before the base class acts, because Disconnect reads it to choose between logoff and
    // plain detach. A borrowed context isn't marked, as its owner may still commit.
    if (svcCtx && NativeConnection) svcCtx->MustNotCommit = true;
    TQVConnection::Drop();
}

void TOCIConnection::Publish(TSvcCtxRef svcCtx) {
    // Waits until BreakExec and AbandonServer have let go of their references, so that the context
    // can't be destroyed on their threads.
    std::lock_guard breaking(breaking_);
    std::lock_guard lock(state_);
    // The old context leaves in the parameter, which outlives both guards: if this was the last
    // reference, it is destroyed with neither lock held.
    svcCtx_.swap(svcCtx);
    current_ = svcCtx_.get();
}

// Frees what belongs to the session and forgets what the server said.
void TOCIConnection::ReleaseSession() noexcept {
    // Needs the context, so it precedes Publish(nullptr). A borrowed session keeps its objects and
    // its handle.
    if (svcCtx_ && NativeConnection) {
        if (ObjectRoom()) ObjectRoom()->EndSession(*svcCtx_, KeepObjectTypes);
        svcCtx_->FreeHandle();
    }
    NativeConnection = true;
    GetInternalTransaction().ResetActive();
    logonArea_.reset();
    session_.Free();
    server_.Free();
    Publish(nullptr);
    // Not before Publish, which takes the same non-recursive mutex and would block forever.
    std::lock_guard lock(state_);
    banner_.clear();
    version_.clear();
    currentSchema_.clear();
    sessionUser_.clear();
    hasUnicodeDatabase_.reset();
    charset_.reset();
    // Formats that the user chose survive for the next session; those merely read from the server
    // are forgotten.
    for (TNlsEntry& entry : nls_)
        if (!entry.SetByUser) entry.Value.clear();
}

void TOCIConnection::SetSvcCtx(TSvcCtxRef svcCtx) {
    const TTurn turn = TakeTurn();
    if (!turn) throw EError("The connection is being opened");
    // Without this, handing over the current context would disconnect it first.
    if (svcCtx == svcCtx_) return;
    Disconnect();
    // No context, or one whose session has ended, leaves the connection simply disconnected.
    if (!svcCtx || !svcCtx->Handle()) return;
    Publish(std::move(svcCtx));
    // Must follow Disconnect, whose ReleaseSession sets it back to true.
    NativeConnection = false;
    Connected = true;
}

void TOCIConnection::AssignConnect(TOCIConnection* source) {
    if (source == this) return;
    // Held across all steps, so that no other thread connects between the disconnect and the
    // takeover; SetSvcCtx takes it again.
    const TTurn turn = TakeTurn();
    if (!turn) throw EError("The connection is being opened");
    Disconnect();
    if (!source) return;
    SetSvcCtx(source->SvcCtx());
    Assign(*source);
    // After SetSvcCtx, which clears these facts on its way. Learning them from the source saves
    // asking the server again.
    Learn(svcCtx_, currentSchema_, source->Known(source->currentSchema_));
    Learn(svcCtx_, sessionUser_, source->Known(source->sessionUser_));
    GetInternalTransaction().AssignConnect(source->GetInternalTransaction());
}

void TOCIConnection::ChangePassword(const std::string& newPassword) {
    TSvcCtxRef svcCtx = Connected ? SvcCtx() : nullptr;
    const bool hasSession = svcCtx && svcCtx->Handle();  // a shared one may have ended
    // This context is never published, so the connection itself stays disconnected.
    if (!hasSession) svcCtx = MakeSvcCtx();
    auto call = svcCtx->Lock();
    // What is opened for the change alone ends with it, however that turns out.
    struct TOwnSession {
        TOCISvcCtx& SvcCtx;
        TOCIHandle Server, Session;
        ~TOwnSession() {
            // Server is empty when the connection's own session is used, and that one must stay
            // open.
            if (!Server) return;
            try {
                SvcCtx.API.OCISessionEnd(SvcCtx.Handle(), SvcCtx.ErrorHandle(), Session.Get(), oci::ModeDefault);
            } catch (...) {
                // There was none yet.
            }
            Detach(SvcCtx, Server);
            SvcCtx.FreeHandle();
        }
    } own{*svcCtx, {}, {}};
    if (!hasSession) {
        svcCtx->AllocHandle();
        own.Session = svcCtx->Environment->AllocHandle(oci::HandleSession);
        own.Server = svcCtx->Environment->AllocHandle(oci::HandleServer);
        Attach(*svcCtx, own.Server);
        // No OCISessionBegin follows: with logsOn, the password change itself opens the session on
        // these handles.
        svcCtx->Check(svcCtx->API.OCIAttrSet1(svcCtx->Handle(), oci::HandleSvcCtx, own.Session.Get(), 0,
                                              oci::AttrSession, svcCtx->ErrorHandle()));
    }
    bool unicode = svcCtx->Environment->Unicode;
    TOCIText user(Username, unicode), oldText(Password, unicode), newText(newPassword, unicode);
    constexpr uint32_t logsOn = 8;
    svcCtx->Check(svcCtx->API.OCIPasswordChange(svcCtx->Handle(), svcCtx->ErrorHandle(), user.Data(), user.Size(),
                                                oldText.Data(), oldText.Size(), newText.Data(), newText.Size(),
                                                logsOn));
}

void TOCIConnection::BreakExec() {
    std::shared_lock lock(breaking_);
    // During a logon or logoff Connected is false, and the request has no effect.
    if (const TSvcCtxRef svcCtx = SvcCtx(); svcCtx && Connected) svcCtx->Break();
}

void TOCIConnection::AbandonServer() {
    std::shared_lock lock(breaking_);
    // Unlike BreakExec it doesn't ask for Connected, since a logon or logoff that hangs is just
    // what TakeTurn has to end.
    if (const TSvcCtxRef svcCtx = SvcCtx()) svcCtx->AbandonServer();
}

// --- Errors ---

void TOCIConnection::ProcessError(TOCISvcCtx& svcCtx, int32_t status, const TErrorHook& first) {
    // The statement succeeded, but the PL/SQL it created doesn't compile. OCI reports that as
    // success with information; here it counts as an error.
    constexpr int compiledWithErrors = 24344;
    // The session has ended under the caller, so there is no Oracle error to read.
    if (status == oci::InvalidHandle && !svcCtx.Handle()) throw EError(NotConnected);
    std::string text;
    const int code = GetOraError(svcCtx.Errors(), status, text);
    lastError_ = code;
    EOraError error(code, std::string(TrimRight(text)));
    const bool isMessage = status == oci::SuccessWithInfo && code != compiledWithErrors;
    // Inside Connect no handler may run, as changing_ is held: errors travel up to its catch
    // block, messages wait in its list.
    if (opener_ == std::this_thread::get_id()) {
        if (!isMessage) throw error;
        return opening_->push_back(error);
    }
    // Gives up the call's lock while the handlers run, so that they can use the session or even
    // end it.
    const TOCISvcCtx::TPause pause(svcCtx.shared_from_this());
    if (isMessage) {
        Call(OnInfoMessage, error);
        if (!svcCtx.Handle()) throw EError(NotConnected);  // any more
        return;
    }
    bool fail = true;
    // If `first` clears `fail`, DoError isn't asked. Either way an error never returns normally
    // from here: it ends as EAbort or as itself.
    Call(first, error, fail);
    if (fail) DoError(error, fail);
    if (!fail) throw EAbort();
    throw error;
}

std::unique_ptr<TQVRecordSet> TOCIConnection::CreateRecordSet() { return std::make_unique<TOCIRecordSet>(); }

TRef<TSharedObject> TOCIConnection::CreateObject(uint16_t dataType) {
    if (!IsStructuredType(dataType) || !ObjectRoom()) throw EError("Invalid object type");
    return ObjectRoom()->Create(dataType, SvcCtx(), nullptr);
}

}  // namespace lumaris
