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

class TNetSvcCtx;

// One logon, as far as the cursors that it opened on the server are concerned.
struct TLogonCursors {
    TNetSvcCtx* SvcCtx;            // null once the logon has ended, and its cursors with it
    std::vector<int32_t> ToClose;  // with the next call
};

// A statement's cursor on the server. Its number means something to its own logon only.
struct TServerCursor {
    int32_t Id = 0;       // 0: there is none
    bool Parsed = false;  // it holds the statement's text
    std::shared_ptr<TLogonCursors> Logon;

    TNetSvcCtx* SvcCtx() const { return Logon ? Logon->SvcCtx : nullptr; }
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
    explicit TNetSvcCtx(TNetEnvHandle* env);
    ~TNetSvcCtx() override;
    int32_t GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) override;
    int32_t SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) override;

    // -- The session. These catch everything and answer a status.
    int32_t Logon(TNetErrorHandle* error, uint32_t credentials, uint32_t mode);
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
    TTNSConnection& GetConnection() const { return Connection.Get(); }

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
    TServerCursor ServerCursor(int32_t id) const { return {id, false, cursors_}; }

    // -- Work for the server that waits for the next call. Cursors: TLogonCursors.
    void QueueTempLobFree(TByteView locator);  // its first 2 + length bytes are copied
    // Writes what is queued ahead of the call that is written next.
    void SendPiggybacks();
    // Drops a request that could not be finished; what was queued waits again. A request
    // that has left in part closes the connection.
    void AbandonRequest();

    bool IsLevel8OrAbove() const { return TTCLevel >= 8; }
    bool UseOneCallQuery() const { return TTCLevel >= 9; }
    bool UseOneCallStatement() const { return TTCLevel >= 9; }
    // From the logon or call 59, or by a query when those gave none: 19000, 9201...
    int32_t GetServerVersionNumber(TNetErrorHandle* error);
    void SetServerVersion(uint32_t number);  // in the server's form

    TNetEnvHandle* Env() const { return static_cast<TNetEnvHandle*>(Parent); }

    // -- Set by attributes.
    TNetServerHandle* Server = nullptr;
    TNetSessionHandle* Session = nullptr;
    int32_t ConnectTimeout = 0;
    uint16_t ClientCharsetId = 0;  // 0 until set or chosen at attach

    // -- What was agreed with the server.
    TNetConnectionRef Connection;
    bool LoggedOn = false;
    uint8_t TTCLevel = 0;             // 4 to 25: which fields a message has
    uint16_t ServerVersion = 0;       // by the level: 8100, 11200, 19000...
    int32_t ServerVersionNumber = 0;  // by the server's own word
    std::string VersionBanner;
    std::string AuditBanner;
    TBytes ServerCompileCaps;
    TBytes ServerRuntimeCaps;
    uint16_t ServerCharsetId = 0;
    uint16_t ServerNationalCharsetId = 0;
    bool ConvertTimeZones = false;  // TIMESTAMP WITH TIME ZONE values need conversion
    int32_t MaxIdentifierLength = 30;
    int32_t MaxVarcharSize = 4000;       // of a VARCHAR2 column, in bytes
    int32_t MaxStringSize = 4000;        // of a string in PL/SQL or a value sent at once
    int32_t DbTimeZoneOffset = 0;        // minutes
    int32_t ClientUtcOffset = 0;         // minutes, positive east of UTC
    TZone SessionZone{ClientUtcOffset};  // as the server reports it

    // Asks the server, once in a session, for the numbers of all time-zone regions.
    // REQUIRES: no call is under way; otherwise nothing happens.
    void AskForRegions();
    bool AskedForRegions() const { return askedForRegions_; }

    // The object types that this session has used; made on first use, forgotten at logoff.
    TNetTypeCache& Types();

    // Statements that the LOB calls keep for reuse; freed at logoff.
    std::unique_ptr<TNetHandle> LobStatements[2];

    // -- The steps of an attach, in this order: the protocol version with the server's
    // character sets and capabilities, then the data types.
    void SendProtocolRequest();
    void ReadProtocolReply();
    void ChooseCharsetAndLimits();
    uint8_t FieldVersion() const;
    void NegotiateDataTypes(uint8_t fieldVersion, bool passwordChange);
    void ReadDataTypesReply(uint8_t fieldVersion);

private:
    void LimitWaiting(int64_t milliseconds);
    void Attach(bool passwordChange);
    void AskVersion();  // number and banner: call 59
    int32_t Authenticate(TNetErrorHandle* error, const TNetCredentials& who);
    void RunSessionSetup(TNetErrorHandle* error);
    void BeginSession();
    int32_t EndTransaction(uint8_t function, TNetErrorHandle* error);
    void CloseConnection();
    void ForgetCursors();

    void ForgetTypes();

    std::unique_ptr<TNetLogon> logon_;
    std::shared_ptr<TNetTypeCache> types_;
    std::shared_ptr<TLogonCursors> cursors_ = std::make_shared<TLogonCursors>(this);  // of this logon
    std::vector<TBytes> tempLobFrees_;
    std::vector<int32_t> sentCursorCloses_;  // written into request sentWith_
    std::vector<TBytes> sentTempLobFrees_;
    uint32_t sentWith_ = 0;
    bool askedForRegions_ = false;
};

}  // namespace lumaris
