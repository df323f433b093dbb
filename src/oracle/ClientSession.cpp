// What a connection asks of a client library, beyond what the direct protocol does too.

#include "oracle/Connection.h"
#include "oracle/Oci7Table.h"

namespace lumaris {

// A connected session answers with the version of the home it runs on. Without one, the home is
// picked from Direct and HomeName, and Init has to come before its version is read.
std::string TOCIConnection::GetClientVersion() {
    TOracleHomes& homes = TOracleHomes::Instance();
    if (const TSvcCtxRef svcCtx = SvcCtx()) return svcCtx->Home.VersionText();
    THomeRef home = Direct ? homes.GetDirectHome() : homes.GetHome(HomeName);
    home->Init();
    return home->VersionText();
}

// REQUIRES: svcCtx_ is set when StatementCache is on, because its home is asked then. The limit
// itself is excluded: 9200 gives false, 10100 gives true.
bool TOCIConnection::CachesStatements() const {
    constexpr uint16_t last = 9200;  // without a cache
    return StatementCache && !svcCtx_->Home.IsDirect() && svcCtx_->Home.Version() > last;
}

void TOCIConnection::SetStatementCacheSize() {
    if (!CachesStatements()) return;
    svcCtx_->SetAttr(svcCtx_->Handle(), oci::HandleSvcCtx, oci::AttrStmtCacheSize, StatementCacheSize);
}

// The library gets this connection as the context of the callback, so the object must stay at its
// address as long as the server handle can report a failover.
void TOCIConnection::SetUpClientSession() {
    SetStatementCacheSize();
    if (server_ && svcCtx_->Home.HasOCI8() && !svcCtx_->Environment->OldStyle) {
        failover_ = {&HandleFailover, this};
        Check(*svcCtx_, svcCtx_->API.OCIAttrSet1(server_.Get(), oci::HandleServer, &failover_, 0,
                                                 oci::AttrFailoverCallback, svcCtx_->ErrorHandle()));
    }
    if (!ClientIdentifier.empty() && !svcCtx_->Home.Has(9000)) SetClientIdentifier();
}

// The pool exists already, made by whoever named it. It knows the server.
void TOCIConnection::LogonPooled(const std::string& poolName) {
    // The name and password go onto the session handle first, because OCISessionGet reads them
    // from there. The pool's name takes the place of the database name.
    if (svcCtx_->Home.IsDirect() || svcCtx_->Environment->OldStyle) throw EError("Need Oracle 8 Call Interface");
    svcCtx_->SetTextAttr(session_.Get(), oci::HandleSession, oci::AttrUserName, Username);
    svcCtx_->SetTextAttr(session_.Get(), oci::HandleSession, oci::AttrPassword, Password);
    constexpr uint32_t fromPool = 1, cachesStatements = 4;
    const bool unicode = svcCtx_->Environment->Unicode;
    TOCIText name(poolName, unicode);
    void* svc = nullptr;
    Check(*svcCtx_, svcCtx_->API.OCISessionGet(svcCtx_->EnvHandle(), svcCtx_->ErrorHandle(), &svc, session_.Get(),
                                               name.Data(), name.Size(), nullptr, 0, nullptr, nullptr, nullptr,
                                               fromPool | (CachesStatements() ? cachesStatements : 0)));
    // The service handle comes out of the pool instead of being allocated here, so the context has
    // to be told about it.
    svcCtx_->AdoptPooled(svc);
}

// Runs inside of the call that met the failure. Exceptions can't pass the library's frames.
int32_t TOCIConnection::HandleFailover(void*, void*, void* context, uint32_t type, uint32_t event) noexcept {
    constexpr int32_t retry = 25410;
    auto& connection = *static_cast<TOCIConnection*>(context);
    // The call that follows shows what is wrong with the session.
    try {
        // The new one has the server's own formats again.
        if (event == foEnd) connection.ApplyNlsParams();
    } catch (...) {}
    // The handler is copied before the call, so it stays alive even if it assigns OnFailover anew.
    // When it returns true the library is asked to try again; no handler, false or an exception
    // gives 0.
    try {
        if (auto handler = connection.OnFailover; handler && handler(TFailoverEvent(event), type)) return retry;
    } catch (...) {}
    return 0;
}

// --- The functions of release 7 ---

void* TOCIConnection::GetLDA() {
    // An old-style environment keeps the area as an attribute of its service handle. Otherwise the
    // service context is converted once, and later calls return the same area until TakeLDABack.
    // In between, the session belongs to the functions of release 7, and calls of release 8 have
    // to wait.
    CheckConnected();
    if (svcCtx_->Environment->OldStyle)
        return svcCtx_->GetHandleAttr(svcCtx_->Handle(), oci::HandleSvcCtx, oci::AttrLogonArea);
    if (!svcCtx_->Home.HasOCI7()) throw EError("Need Oracle 7.3 Call Interface");
    if (!logonArea_) {
        auto area = std::make_unique<TLogonArea>();
        Check(*svcCtx_, svcCtx_->API.OCISvcCtxToLda(svcCtx_->Handle(), svcCtx_->ErrorHandle(), area.get()));
        // Kept only after the check, so a failed conversion leaves nothing for TakeLDABack to
        // convert.
        logonArea_ = std::move(area);
    }
    return logonArea_.get();
}

// Does nothing when no area is out, which also covers old-style environments, where logonArea_ is
// never set.
void TOCIConnection::TakeLDABack() {
    if (!logonArea_) return;
    void* svc = svcCtx_->Handle();
    svcCtx_->Check(svcCtx_->API.OCILdaToSvcCtx(&svc, svcCtx_->ErrorHandle(), logonArea_.get()));
    logonArea_.reset();
}

// Our own area coming back only ends the conversion. This is tested before Disconnect, which would
// end the very session that the area stands for. Null just disconnects; another area gets a new
// service context around it.
void TOCIConnection::SetLDA(void* area) {
    if (area && area == logonArea_.get()) return TakeLDABack();
    Disconnect();
    if (!area) return;
    TSvcCtxRef svcCtx = MakeSvcCtx();
    svcCtx->AllocHandle();
    void* svc = svcCtx->Handle();
    void* err = svcCtx->ErrorHandle();
    svcCtx->Check(svcCtx->Environment->OldStyle
                      ? svcCtx->API.OCIAttrSet1(svc, oci::HandleSvcCtx, area, 0, oci::AttrLogonArea, err)
                      : svcCtx->API.OCILdaToSvcCtx(&svc, err, area));
    // The new context becomes the connection's only when the area has been accepted.
    SetSvcCtx(std::move(svcCtx));
}

// The switch needs a logon area, so one is borrowed for the call. If the caller had taken it
// before, it stays out, since taking it back would invalidate the caller's pointer. The status is
// looked at last, so that a failure gives the session back too.
void TOCIConnection::SetNonBlocking(bool on) {
    if (!Connected) return;
    const TOci7Table* old = svcCtx_->Home.API7();
    if (!old) throw EError("OCI is not inizialized");
    const bool wasTaken = logonArea_ != nullptr;
    int32_t status = (on ? old->onbset : old->onbclr)(GetLDA());
    if (!wasTaken) TakeLDABack();
    if (status != oci::Success) throw EError("The session can't be switched");
}

}  // namespace lumaris
