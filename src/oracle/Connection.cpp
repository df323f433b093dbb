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
    std::recursive_mutex Mutex;
    std::set<TOCIConnection*> List;
    std::mutex LogonMutex;  // one attach or logon at a time
};

TConnections& Connections() {
    static auto* connections = new TConnections;  // never destroyed: connections may outlive static objects
    return *connections;
}

constexpr const char* NotConnected = "Session is not connected";

enum TCredentials : uint32_t { DatabaseUser = 1, External = 2, Proxy = 3 };

uint32_t SessionMode(uint8_t connectMode) {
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
    std::lock_guard lock(Connections().Mutex);
    Connections().List.insert(this);
}

TOCIConnection::~TOCIConnection() {
    Shutdown();
    std::lock_guard lock(Connections().Mutex);
    Connections().List.erase(this);
}

void DisconnectAll(const TDeadline& limit) noexcept {
    std::lock_guard lock(Connections().Mutex);
    for (TOCIConnection* connection : Connections().List) {
        try {
            connection->LimitWaiting(limit);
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
    if (Connected) return;
    for (std::string* file : {&SSLOptions.Key, &SSLOptions.Cert, &SSLOptions.CA}) {
        std::replace(file->begin(), file->end(), '\\', '/');
    }
    std::vector<EOraError> messages;
    try {
        opening_ = &messages;
        Open(connectString);
        opening_ = nullptr;
    } catch (const EOraError& error) {
        opening_ = nullptr;
        bool fail = true;
        try {
            DoError(error, fail);
        } catch (const EFailOver&) {
            // There is nothing to repeat.
        }
        if (Connected) return;  // thanks to the hook
        if (!fail) throw EAbort();
        throw;
    } catch (...) {
        opening_ = nullptr;
        throw;
    }
    for (const EOraError& message : messages) Call(OnInfoMessage, message);
}

// Leaves nothing behind when it fails.
void TOCIConnection::Open(const std::string& connectString) {
    svcCtx_ = MakeSvcCtx();
    try {
        Logon(connectString);
        SetConnected(true);
        if (NeedsOldInterface()) {
            Disconnect();
            svcCtx_ = MakeSvcCtx(true);
            Logon(connectString);
            SetConnected(true);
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
        if (server_) Detach(*svcCtx_, server_);
        ReleaseSession();
        std::rethrow_exception(error);
    }
}

// A server of release 7 understands nothing else.
bool TOCIConnection::NeedsOldInterface() {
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
        std::lock_guard lock(Connections().LogonMutex);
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
    uint32_t credentials = Username.empty() ? External : DatabaseUser;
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
        if (!ProxyConnection || !Password.empty())
            svcCtx.SetTextAttr(session, oci::HandleSession, oci::AttrPassword, Password);
    }
    int32_t status;
    {
        std::lock_guard lock(Connections().LogonMutex);
        uint32_t mode = SessionMode(ConnectMode) | (CachesStatements() ? uint32_t(oci::SessionCachesStatements) : 0);
        status = svcCtx.API.OCISessionBegin(svcCtx.Handle(), svcCtx.ErrorHandle(), session, credentials, mode);
    }
    Check(status);
    Check(
        svcCtx.API.OCIAttrSet1(svcCtx.Handle(), oci::HandleSvcCtx, session, 0, oci::AttrSession, svcCtx.ErrorHandle()));
}

void TOCIConnection::LimitWaiting(const TDeadline& deadline) noexcept {
    if (!Connected || !NativeConnection || !svcCtx_->Home.IsDirect()) return;
    int32_t left = deadline.Left();
    svcCtx_->API.OCIAttrSet1(svcCtx_->Handle(), oci::HandleSvcCtx, &left, 0, oci::AttrWaitLimit,
                             svcCtx_->ErrorHandle());
}

void TOCIConnection::Disconnect() {
    if (!Connected) return;
    std::optional<TOCISvcCtx::TCall> call;
    if (const TSvcCtxRef svcCtx = svcCtx_) {
        // Waits for other threads' calls, which may still be broken, or for a thread that
        // disconnects as well.
        call.emplace(svcCtx);
        if (!Connected || svcCtx_ != svcCtx) return;
    }
    SetConnected(false);
    std::exception_ptr error;
    if (NativeConnection && svcCtx_ && svcCtx_->Handle()) {
        try {
            svcCtx_->EndBreaks();
            TakeLDABack();
            const TOciTable& api = svcCtx_->API;
            void* err = svcCtx_->ErrorHandle();
            if (svcCtx_->IsPooled()) {
                svcCtx_->Check(api.OCISessionRelease(svcCtx_->Handle(), err, nullptr, 0, oci::ModeDefault));
            } else {
                svcCtx_->Check(api.OCISessionEnd(svcCtx_->Handle(), err, session_.Get(), oci::ModeDefault));
                if (server_) svcCtx_->Check(api.OCIServerDetach(server_.Get(), err, oci::ModeDefault));
            }
        } catch (...) { error = std::current_exception(); }
    }
    ReleaseSession();
    if (error) std::rethrow_exception(error);
}

void TOCIConnection::SetConnected(bool connected) {
    Connected = connected;
    std::lock_guard lock(breaking_);
    breakable_ = connected ? svcCtx_ : nullptr;
}

// Frees what belongs to the session and forgets what the server said.
void TOCIConnection::ReleaseSession() noexcept {
    if (svcCtx_ && NativeConnection) {
        if (ObjectRoom()) ObjectRoom()->EndSession(*svcCtx_, KeepObjectTypes);
        svcCtx_->FreeHandle();
    }
    NativeConnection = true;
    GetInternalTransaction().ResetActive();
    logonArea_.reset();
    session_.Free();
    server_.Free();
    svcCtx_.reset();
    banner_.clear();
    version_.clear();
    currentSchema_.clear();
    sessionUser_.clear();
    hasUnicodeDatabase_.reset();
    charset_.reset();
    for (TNlsEntry& entry : nls_)
        if (!entry.SetByUser) entry.Value.clear();
}

void TOCIConnection::SetSvcCtx(TSvcCtxRef svcCtx) {
    if (svcCtx == svcCtx_) return;
    Disconnect();
    if (!svcCtx || !svcCtx->Handle()) return;
    svcCtx_ = std::move(svcCtx);
    NativeConnection = false;
    SetConnected(true);
}

void TOCIConnection::AssignConnect(TOCIConnection* source) {
    if (source == this) return;
    Disconnect();
    if (!source) return;
    SetSvcCtx(source->svcCtx_);
    Assign(*source);
    currentSchema_ = source->currentSchema_;
    sessionUser_ = source->sessionUser_;
    GetInternalTransaction().AssignConnect(source->GetInternalTransaction());
}

void TOCIConnection::ChangePassword(const std::string& newPassword) {
    const bool hasSession = Connected && svcCtx_->Handle();  // a shared one may have ended
    TSvcCtxRef svcCtx = hasSession ? svcCtx_ : MakeSvcCtx();
    // What is opened for the change alone ends with it, however that turns out.
    struct TOwnSession {
        TOCISvcCtx& SvcCtx;
        TOCIHandle Server, Session;
        ~TOwnSession() {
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

// Whoever disconnects meanwhile waits: so no session ends on a thread that only breaks.
void TOCIConnection::BreakExec() {
    std::lock_guard lock(breaking_);
    if (breakable_) breakable_->Break();
}

void TOCIConnection::AbandonServer() {
    std::lock_guard lock(breaking_);
    if (breakable_) breakable_->AbandonServer();
}

// --- Errors ---

void TOCIConnection::ProcessError(TOCISvcCtx& svcCtx, int32_t status, const TErrorHook& first) {
    constexpr int compiledWithErrors = 24344;
    if (status == oci::InvalidHandle && !svcCtx.Handle()) throw EError(NotConnected);
    std::string text;
    const int code = GetOraError(svcCtx.Errors(), status, text);
    lastError_ = code;
    EOraError error(code, std::string(TrimRight(text)));
    const bool isMessage = status == oci::SuccessWithInfo && code != compiledWithErrors;
    if (opening_) {
        if (!isMessage) throw error;
        return opening_->push_back(error);
    }
    const TOCISvcCtx::TPause pause(svcCtx.shared_from_this());
    if (isMessage) {
        Call(OnInfoMessage, error);
        if (!svcCtx.Handle()) throw EError(NotConnected);  // any more
        return;
    }
    bool fail = true;
    Call(first, error, fail);
    if (fail) DoError(error, fail);
    if (!fail) throw EAbort();
    throw error;
}

std::unique_ptr<TQVRecordSet> TOCIConnection::CreateRecordSet() { return std::make_unique<TOCIRecordSet>(); }

TRef<TSharedObject> TOCIConnection::CreateObject(uint16_t dataType) {
    if (!IsStructuredType(dataType) || !ObjectRoom()) throw EError("Invalid object type");
    return ObjectRoom()->Create(dataType, svcCtx_, nullptr);
}

}  // namespace lumaris
