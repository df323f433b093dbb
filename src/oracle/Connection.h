// The Oracle connection: one session, its settings and what is known of its server.
#pragma once

#include <array>
#include <optional>
#include <shared_mutex>
#include <thread>
#include <unordered_set>

#include "access/Connection.h"
#include "oracle/CallTimeout.h"
#include "oracle/Command.h"
#include "oracle/Contexts.h"

namespace lumaris {

enum TConnectMode : uint8_t { cmNormal, cmSysOper, cmSysDBA, cmSysASM, cmSysBackup, cmSysDG, cmSysKM };
enum TOptimizerMode : uint8_t {
    omDefault,
    omFirstRows1000,
    omFirstRows100,
    omFirstRows10,
    omFirstRows1,
    omFirstRows,
    omAllRows,
    omChoose,
    omRule
};
enum TConnectionType : uint8_t { ctDefault, ctOCIPooled };
enum TFailoverEvent : uint32_t { foEnd = 1, foAbort = 2, foReauth = 4, foBegin = 8, foError = 16 };
// The session's formats that can be chosen, or read.
enum TNlsParam : uint8_t {
    nlsDateLanguage,
    nlsDateFormat,
    nlsNumericCharacters,
    nlsTimeStampFormat,
    nlsTimeStampTZFormat
};

// An operation that an error hook ended without an error.
class EAbort : public EError {
public:
    EAbort() : EError("Operation aborted") {}
};

// The options are plain members, also reached by their property codes. Those marked with *
// take effect at once in an open session when they are set by their code, and stay as they
// were when it refuses; the rest count from the next Connect, or for the next statement.
//
// Connect sends nothing but the logon itself, unless a schema or a format is set.
class TOCIConnection final : public TQVConnection {
public:
    TOCIConnection();
    ~TOCIConnection() override;

    bool Direct = false;            // else through a client library
    int32_t ConnectionTimeout = 0;  // seconds; 0: as long as the system waits
    uint8_t IPVersion = ivIPv4;
    bool UseUnicode = false;          // text fields and parameters are UTF-16
    bool UnicodeEnvironment = false;  // so are texts on their way; takes UseUnicode
    bool ThreadSafety = true;         // several threads may use the session's objects
    uint8_t ConnectMode = cmNormal;
    std::string HomeName;               // of the client library, or its folder
    std::string CharsetName;            // only checked; texts travel as UTF-8
    std::string ClientIdentifier;       // *
    uint8_t OptimizerMode = omDefault;  // *
    std::string Schema;                 // *

    // For client libraries; direct sessions do without.
    std::string InternalName;
    bool StatementCache = false;     // keeps parsed statements
    int32_t StatementCacheSize = 0;  // *
    int32_t SubscriptionPort = 0;
    bool OldInterface = false;  // works through the functions of release 7
    // ctOCIPooled takes the session from a pool of the library, which Connect's text names.
    TConnectionType ConnectionType = ctDefault;
    // A connected one, whose session vouches for this user: no password is needed.
    TOCIConnection* ProxyConnection = nullptr;
    // Called while the library moves the session to another server, inside of a call. After
    // foError, true makes it try again. REQUIRES: it doesn't end the session.
    std::function<bool(TFailoverEvent event, uint32_t type)> OnFailover;

    uint16_t CharLength = 0;  // bytes that a character may take; 0: see GetCharLength
    bool KeepObjectTypes = false;

    // How columns become fields.
    TNumberLimits Limits{0, 9, 0, 15, {14, 4}, {39, 39}};
    bool EnableIntegers = true;
    bool EnableNumbers = false;  // NUMBERs that fit no other type keep their own
    bool EnableInt64 = false;
    bool TimeStampsAsText = false;
    bool IntervalsAsText = false;
    bool UnicodeLobs = true;  // CLOBs are UTF-16 when UseUnicode is on

    bool WideIsNational = false;  // UTF-16 parameters go in the national character set

    // clang-format off
    // The numbers of the options: PropDirect is the member Direct. TNumberLimits has those of
    // Limits.
    enum TProp : int {
        PropIPVersion = 83, PropUseUnicode = 93, PropThreadSafety = 1002, PropConnectMode = 1008,
        PropCharLength = 1009, PropEnableIntegers = 1011, PropInternalName = 1012, PropCharsetName = 1015,
        PropEnableNumbers = 1022, PropKeepObjectTypes = 1027, PropStatementCache = 1033,
        PropStatementCacheSize = 1034, PropHomeName = 1042, PropDirect = 1043, PropClientIdentifier = 1044,
        PropOptimizerMode = 1045, PropOldInterface = 1046, PropSchema = 1047, PropTimeStampsAsText = 1048,
        PropIntervalsAsText = 1049, PropEnableInt64 = 1057, PropUnicodeEnvironment = 1058, PropUnicodeLobs = 1060,
        PropWideIsNational = 1065, PropSubscriptionPort = 1067,
        PropSSLWalletPath = 1072, PropSSLServerCertDN = 1074,  // of SSLOptions

        // The session's formats, see SetNlsParam.
        PropDateFormat = 1006, PropDateLanguage = 1016, PropTimeStampFormat = 1017, PropTimeStampTZFormat = 1018,
        PropNumericCharacters = 1021,
    };
    // clang-format on

    void SetProp(int code, const TVariant& value) override;
    TVariant GetProp(int code) override;
    void Assign(const TQVConnection& source) override;

    void Connect(const std::string& connectString = {}) override;
    // Waits for the other threads that call, connect or disconnect, which find no session afterwards. But
    // once the limit of LimitWaiting has passed, or MaxSilence, a direct session's server is abandoned,
    // and they fail. A logoff commits what is open; there is none after a commit or rollback that failed.
    void Disconnect() override;
    void Drop() noexcept override;
    // Works in the session of another connection from now on, with its settings. The session
    // ends with the other one, which has to stay connected as long. None: disconnects.
    void AssignConnect(TOCIConnection* source);
    // The same without settings. REQUIRES: whoever logged on keeps the context alive.
    void SetSvcCtx(TSvcCtxRef svcCtx);
    void LimitWaiting(const TDeadline& deadline) noexcept override;  // in direct sessions
    void Ping() override;
    bool CheckIsValid() override;
    // Without a session, one is opened for it. The stored password stays.
    void ChangePassword(const std::string& newPassword);
    // Ends the call that runs in another thread; it fails there with ORA-01013. Any thread may ask,
    // also while the connection is connected or disconnected.
    void BreakExec();
    // Closes a direct session's connection to the server, which has fallen silent: what waits for it
    // fails. Any thread may do so. Client libraries offer nothing like it.
    void AbandonServer();

    std::string GetServerVersion() override;      // "19.3.0.0.0"
    std::string GetServerVersionFull() override;  // the banner
    std::string GetClientVersion() override;
    uint16_t GetServerVersionNumber();  // 19300
    int32_t GetMaxStringSize() const {  // less in release 7
        const TSvcCtxRef svcCtx = GetConnected() ? SvcCtx() : nullptr;
        return !svcCtx ? 0 : svcCtx->Environment->OldStyle ? 2000 : 4000;
    }
    std::string GetCachedSchema();  // names as the dictionary has them
    std::string GetCachedSessionUser();
    // The session's character set, as CharsetName or the release has it, and the bytes that a
    // character of the database takes. 0 and 1 when the server can't tell.
    struct TCharset {
        uint16_t Id = 0;
        uint16_t MaxCharLength = 1, MinCharLength = 1;
    };
    TCharset GetCharset();
    // CharLength, or what the session's character set says.
    uint16_t GetCharLength();
    // Whether the database's own character set holds every text.
    bool HasUnicodeDatabase();
    std::string GetAuditBanner() { return GetBanner(oci::AttrAuditBanner); }
    std::string GetUnauthorizedAccessBanner() { return GetBanner(oci::AttrUnauthorizedBanner); }
    // The primary key's columns, or those of the first unique index, separated by ";".
    std::string GetKeyList(const std::string& tableName);
    // The columns of a table or view, also behind synonyms; none for an unknown name. Other
    // objects raise ORA-04043.
    std::vector<std::string> GetTableFields(const std::string& objectName);

    void SetCurrentSchema(const std::string& schema);  // empty: the user's own
    void SetNlsParam(TNlsParam param, const std::string& value);
    std::string GetNlsParam(TNlsParam param);

    void ForgetUser() override {
        TQVConnection::ForgetUser();
        OnInfoMessage = nullptr;
        OnFailover = nullptr;
    }

    std::unique_ptr<TQVCommand> CreateCommand() override {
        auto command = std::make_unique<TOCICommand>();
        command->TemporaryLobs = true;  // so that LOBs go into any statement
        return command;
    }
    std::unique_ptr<TQVRecordSet> CreateRecordSet() override;
    // An object, REF, collection, XMLTYPE or ANYDATA of this session, without a type yet.
    TRef<TSharedObject> CreateObject(uint16_t dataType) override;

    // Queries whose rows had LOBs. Those that come with the execution bring locators only,
    // and each LOB would cost a call: such a query is better executed first and fetched then.
    void NoteLobQuery(const std::string& sql);
    bool IsLobQuery(const std::string& sql) const;

    // For programs that call functions of release 7 themselves: the logon area of the session, and
    // a session in an area that somebody else has logged on. Without OldInterface, the session has
    // nothing but its area until SetLDA takes that back, or Disconnect.
    void* GetLDA();
    void SetLDA(void* area);
    // Whether calls return at once and answer ORA-03123 until they are done.
    void SetNonBlocking(bool on);

    // The text that a PL/SQL block assigns to its only parameter.
    std::string QueryText(const std::string& block);

    // None while disconnected. The caller's own: another thread may disconnect.
    TSvcCtxRef SvcCtx() const {
        std::lock_guard lock(state_);
        return svcCtx_;
    }

    // Whether it is that, at the price of a comparison.
    bool IsSession(const TSvcCtxRef& svcCtx) const { return svcCtx && svcCtx.get() == current_; }

    // Raises the error of a call, after the frame's error handling had its say: the hook
    // may turn it into EAbort. An information status is handed to OnInfoMessage.
    // `first`, if any, is asked before. REQUIRES: the call's lock is still held, if the session is
    // shared; the handlers run without it. What Connect meets is told when it has ended.
    using TErrorHook = std::function<void(const EQVError& error, bool& fail)>;
    void ProcessError(TOCISvcCtx& svcCtx, int32_t status, const TErrorHook& first = {});
    std::function<void(const EOraError&)> OnInfoMessage;
    int LastError() const { return lastError_; }  // its code, for hooks and callers that catch EError

private:
    friend class TCallWatch;

    using TTurn = std::unique_lock<TRecursiveLock>;
    TTurn TakeTurn();  // none while a client library connects, which nobody can end
    TDeadline ClosingLimit() const;
    // What the server has said, as far as it is known; and what it says in this session.
    template <class T>
    T Known(const T& fact) const {
        std::lock_guard lock(state_);
        return fact;
    }
    template <class T>
    void Learn(const TSvcCtxRef& svcCtx, T& fact, const T& value) {
        std::lock_guard lock(state_);
        if (svcCtx == svcCtx_) fact = value;
    }

    void Check(TOCISvcCtx& svcCtx, int32_t status) {
        if (status != oci::Success) ProcessError(svcCtx, status);
    }
    void Open(const std::string& connectString);
    void Publish(TSvcCtxRef svcCtx);
    void Logon(const std::string& poolName);
    void LogonPooled(const std::string& poolName);
    void SetUpClientSession();
    void SetStatementCacheSize();
    bool CachesStatements() const;
    void ApplyNlsParams();
    void ApplyNlsParam(TNlsParam param, const std::string& value);
    void ApplyOption(int code);  // in the open session
    static int32_t HandleFailover(void* svc, void* env, void* context, uint32_t type, uint32_t event) noexcept;
    void SetUpSession();
    TSvcCtxRef MakeSvcCtx(bool oldStyle = false) const;
    bool NeedsOldInterface();
    void Attach(TOCISvcCtx& svcCtx, const TOCIHandle& server);
    void ReleaseSession() noexcept;
    template <class TSelf, class TUse>
    static bool VisitOption(TSelf& self, int code, TUse use);
    TSvcCtxRef CheckConnected() const;  // raises without a session
    std::string DefaultSchema() const;  // that a session starts in
    std::string AskContext(const char* name, const std::string& formerly);
    std::string GetBanner(oci::TAttribute attribute);

    void SetOptimizerMode();
    void SetClientIdentifier();
    void ReadNlsParams();
    void InitInternalCommand(TQVCommand& command) override { command.AutoCommit = false; }

    void TakeLDABack();

    // Locks, in the order in which they are taken: changing_, the session's calls_, breaking_, the other
    // locks of the session (TOCISvcCtx), state_. Nobody holds one while a handler runs.
    TRecursiveLock changing_;     // by who connects or disconnects
    std::shared_mutex breaking_;  // shared by who breaks or abandons: the session mustn't end on his thread
    mutable std::mutex state_;    // for a moment, by who uses the members that it guards

    TSvcCtxRef svcCtx_;                                 // guarded by state_; who has changing_ reads it without
    std::atomic<const TOCISvcCtx*> current_ = nullptr;  // likewise, for IsSession
    struct alignas(16) TLogonArea {
        uint8_t Bytes[512] = {};  // more than it needs
    };
    std::unique_ptr<TLogonArea> logonArea_;  // while it stands for the session
    TOCIHandle server_;
    TOCIHandle session_;
    struct TFailover {
        decltype(&HandleFailover) Callback;
        void* Context;
    } failover_;
    std::unique_ptr<TCallTimeout> timeout_;  // made by the first call with a limit
    std::atomic<int> lastError_ = 0;
    std::atomic<std::thread::id> opener_{};      // the thread in Connect ...
    std::vector<EOraError>* opening_ = nullptr;  // ... and its messages for OnInfoMessage

    // What the server said, until the disconnect. Guarded by state_, as what follows is.
    std::optional<bool> hasUnicodeDatabase_;
    std::optional<TCharset> charset_;
    std::string banner_, version_, currentSchema_, sessionUser_;
    struct TNlsEntry {
        std::string Value;
        bool SetByUser = false;
    };
    std::array<TNlsEntry, 5> nls_;
    std::unordered_set<std::string> lobQueries_;
};

// Disconnects every connection of the process: the module calls it at its end. Those without AutoCommit
// roll back. REQUIRES: no other thread uses one.
// Silent servers hold that up until `limit`, all together.
void DisconnectAll(const TDeadline& limit = TDeadline::After(MaxSilence)) noexcept;

}  // namespace lumaris
