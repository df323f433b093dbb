// The service context: one session of a direct connection, with everything that was
// agreed with its server, and the calls that are no statements.
//
// A call is a message: 3, function code, 0 (and one more 0 from level 25), its fields.
// A reply ends with an error block (message 4), with 9, or with a warning (15), and is
// read to its last byte before the next call is written.
#pragma once

#include <array>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "oranet/Connection.h"
#include "oranet/Handles.h"
#include "oranet/LogonCleanup.h"
#include "oranet/Negotiation.h"
#include "oranet/NetErrors.h"
#include "oravalues/DateTime.h"

namespace lumaris {

class TNetLogon;
class TNetTypeCache;
struct TNetCredentials;

// The address of a row as an error block or a row gives it: 13 bytes (kind, object,
// file, block and slot, big-endian), or the bytes of a logical one.
struct TNetRowid {
    std::array<uint8_t, 13> Physical{};
    TBytes Logical;
};

// A statement's cursor on the server. Its number means something to its own logon only.
struct TServerCursor {
    int32_t Id = 0;       // 0: there is none
    bool Parsed = false;  // it holds the statement's text
    std::shared_ptr<TLogonCleanup> Logon;

    TNetSvcCtx* SvcCtx() const { return Logon ? Logon->SvcCtx() : nullptr; }
};

// What an error block says about the statement that ran.
struct TNetStmtResult {
    uint32_t RowCount = 0;
    TServerCursor Cursor;  // kept once there is one
    int16_t ParseErrorOffset = 0;
    uint16_t SqlCommand = 0;
    TNetRowid LastRowid;
};

class TNetSvcCtx final : public TNetHandle {
public:
    // A connection on which something is agreed already may be given.
    explicit TNetSvcCtx(TNetEnvHandle* env,
                        std::unique_ptr<TTNSConnection> connection = std::make_unique<TTNSConnection>(),
                        TNetAgreement agreed = {});
    ~TNetSvcCtx() override;
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

    // -- The session. These catch everything and answer a status.
    int32_t Logon(TNetErrorHandle* error, const TNetSessionHandle& session, uint32_t mode);
    int32_t Logoff(TNetErrorHandle* error);
    int32_t Commit(TNetErrorHandle* error);
    int32_t Rollback(TNetErrorHandle* error);
    int32_t ChangePassword(TNetErrorHandle* error, const void* user, uint32_t userSize, const void* oldPassword,
                           uint32_t oldSize, const void* newPassword, uint32_t newSize);
    // Ends the call that runs in another thread; it fails there with ORA-01013.
    int32_t Break(TNetErrorHandle* error);
    int32_t GetServerVersionText(TNetErrorHandle* error, void* buffer, uint32_t size);

    // -- For everyone who makes calls.

    // ORA-12571 when there is none.
    TTNSConnection& GetConnection() const { return connection_.Get(); }
    // What a statement holds on to.
    const TNetConnectionRef& ConnectionRef() const { return connection_; }
    // What was agreed with the server.
    const TNetAgreement& Agreed() const { return agreed_; }

    void WriteFunctionHeader(uint8_t function);
    // The reply of a call without result data.
    int32_t ReadCallReply(TNetErrorHandle* error);
    // Message 4 behind its type byte. Returns 0, 1 (ORA-24344) or -1, with code and text
    // in `error`; `error` and `result` may be null.
    int32_t ReadErrorBlock(TNetErrorHandle* error, int32_t& code, TNetStmtResult* result = nullptr);
    // Message 15 behind its type byte. Returns 0 or 1.
    int32_t ReadReturnStatus(TNetErrorHandle* error);
    // A row address in an error block's two forms.
    void ReadRowid(std::array<uint8_t, 13>& physical);
    void ReadRowidValue(TNetRowid& rowid);

    // Runs `body`, which answers a status, and turns whatever it raises into one.
    template <class F>
    int32_t Guard(TNetErrorHandle* error, TNetStmtResult* result, F&& body) {
        try {
            return body();
        } catch (...) { return StoreException(error, result); }
    }
    // Called while an exception is handled: code and text into `error`, -1 or 100 as the
    // status. Never raises. A connection whose position in the stream is lost, as after
    // any exception in the middle of a reply, is closed: later calls get ORA-03114.
    int32_t StoreException(TNetErrorHandle* error, TNetStmtResult* result = nullptr) noexcept;

    // The cursor that the server opened under this number.
    TServerCursor ServerCursor(int32_t id) const { return {id, false, cleanup_}; }

    // -- Work for the server that waits for the next call: see TLogonCleanup.
    void QueueTempLobFree(TByteView locator) { cleanup_->FreeTempLob(locator); }
    // Writes what is queued ahead of the call that is written next.
    void SendPiggybacks();
    // Drops a request that could not be finished; what was queued waits again. A request
    // that has left in part closes the connection.
    void AbandonRequest();

    bool IsLevel8OrAbove() const { return agreed_.TTCLevel >= 8; }
    bool UseOneCallQuery() const { return agreed_.TTCLevel >= 9; }
    bool UseOneCallStatement() const { return agreed_.TTCLevel >= 9; }
    // From the logon or call 59, or by a query when those gave none: 19000, 9201...
    int32_t GetServerVersionNumber(TNetErrorHandle* error);
    void SetServerVersion(uint32_t number);  // in the server's form

    TNetEnvHandle* Env() const { return static_cast<TNetEnvHandle*>(Parent); }

    // -- Time zones. Offsets are minutes.
    const TZone& SessionZone() const { return sessionZone_; }
    void SetSessionZone(const TZone& zone) { sessionZone_ = zone; }  // as the server reports it
    int32_t DbTimeZoneOffset() const { return dbTimeZoneOffset_; }
    // Asks the server, once in a session, for the numbers of all time-zone regions.
    // REQUIRES: no call is under way; otherwise nothing happens.
    void AskForRegions();
    bool AskedForRegions() const { return askedForRegions_; }

    // The object types that this session has used; made on first use, forgotten at logoff.
    TNetTypeCache& Types();

private:
    friend class TSessionRef;
    void LimitWaiting(int64_t milliseconds);
    void Attach(bool passwordChange);
    void AskVersion();  // number and banner: call 59
    int32_t Authenticate(TNetErrorHandle* error, const TNetCredentials& who);
    void RunSessionSetup(TNetErrorHandle* error, const std::string& clientIdentifier);
    void BeginSession();
    int32_t EndTransaction(uint8_t function, TNetErrorHandle* error);
    void CloseConnection();
    void ForgetLogon();
    void ForgetTypes();

    TNetConnectionRef connection_;
    TNetAgreement agreed_;
    TNetServerHandle* server_ = nullptr;
    int32_t connectTimeout_ = 0;
    bool loggedOn_ = false;
    std::string versionBanner_;
    std::string auditBanner_;

    int32_t clientUtcOffset_;  // positive east of UTC
    int32_t dbTimeZoneOffset_ = 0;
    TZone sessionZone_;
    bool askedForRegions_ = false;

    std::unique_ptr<TNetLogon> logon_;
    std::shared_ptr<TNetTypeCache> types_;
    std::shared_ptr<TLogonCleanup> cleanup_ = std::make_shared<TLogonCleanup>(this);  // of this logon
};

// The session that something belongs to. It is null from the end of its logon on: another logon
// with the same service context is another session.
class TSessionRef {
public:
    TSessionRef() = default;
    TSessionRef(TNetSvcCtx* svc) : logon_(svc ? svc->cleanup_ : nullptr) {}

    operator TNetSvcCtx*() const { return logon_ ? logon_->SvcCtx() : nullptr; }
    // ORA-03114 when there is none.
    TNetSvcCtx& operator*() const {
        TNetSvcCtx* svc = *this;
        if (!svc) RaiseNotConnected();
        return *svc;
    }
    TNetSvcCtx* operator->() const { return &**this; }
    bool HasEnded() const { return logon_ && !logon_->SvcCtx(); }

private:
    std::shared_ptr<TLogonCleanup> logon_;
};

}  // namespace lumaris
