// A connection to a database server, whatever its kind.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "access/Transaction.h"
#include "base/Epoch.h"
#include "base/Errors.h"
#include "base/Variant.h"
#include "base/Waiting.h"
#include "transport/Options.h"
#include "typemap/MapRules.h"

namespace lumaris {

class TQVCommand;
class TQVConnectionPool;
class TQVIOHandler;
class TQVRecordSet;

// What was going on when a connection was lost.
enum TConnLostCause : uint8_t {
    clUnknown,
    clExecute,
    clOpen,
    clRefresh,
    clApply,
    clServiceQuery,
    clTransStart,
    clConnectionApply,
    clConnect
};

// Raised after a lost connection was made again: whoever catches it repeats the
// operation. It is no error text, and no EError.
class EFailOver : public std::exception {
public:
    explicit EFailOver(TConnLostCause cause) : ConnLostCause(cause) {}
    const char* what() const noexcept override { return ""; }
    TConnLostCause ConnLostCause;
};

// What an error hook is told, and what it answers. A hook may also connect by itself: then no other
// attempt is made.
struct TErrorEvent {
    const EError& Error;
    int ReconnectAttempt;                      // how many attempts have failed already
    bool Fail;                                 // in, out: raise the error
    bool Reconnect;                            // in, out: connect again
    bool Reexecute = false;                    // out: after that, raise EFailOver with the cause
    TConnLostCause ConnLostCause = clUnknown;  // out
};

// The options are plain members, also reached by their numbers. A driver's
// class connects and disconnects. One thread at a time uses a connection, unless its driver
// lets several; its internal commands are always taken and given back safely.
//
// Handlers may use, connect and disconnect the connection. REQUIRES: they don't destroy it.
class TQVConnection {
public:
    // The transaction becomes the connection's own.
    explicit TQVConnection(std::unique_ptr<TQVTransaction> transaction);
    virtual ~TQVConnection();
    TQVConnection(const TQVConnection&) = delete;
    TQVConnection& operator=(const TQVConnection&) = delete;

    std::string Username;
    std::string Password;
    std::string Server;
    bool AutoCommit = false;
    bool ConvertLineBreaks = false;  // texts have CR LF here, LF in the database
    bool NumbersAsBCD = false;       // NUMBERs with few enough digits become packed decimals
    bool NumbersAsFMTBCD = false;    // so do longer ones
    uint8_t SortType = 0;            // how record sets sort text: a TSortType
    THttpOptions HttpOptions;
    TProxyOptions ProxyOptions;
    TSSLOptions SSLOptions;
    TSSHOptions SSHOptions;
    // Without effect, only kept for the caller:
    uint8_t Option22 = 0;
    bool Option47 = true;
    uint8_t TimeKind = 0;

    // clang-format off
    // The numbers of the options: PropUsername is the member Username, PropHttpUrl is
    // HttpOptions.Url.
    enum TProp : int {
        PropUsername = 1, PropPassword = 2, PropServer = 3,
        PropConnectionTimeout = 4,  // for drivers that have one
        PropAutoCommit = 5, PropConvertLineBreaks = 16, PropOption22 = 22,
        PropMaxStringSize = 26,     // read only: bytes that a text column may hold; 0: unknown
        PropNumbersAsBCD = 27, PropNumbersAsFMTBCD = 28, PropSortType = 34, PropOption47 = 47,

        PropHttpEnabled = 50, PropHttpUrl = 51, PropHttpUsername = 52, PropHttpPassword = 53, PropHttpToken = 54,
        PropHttpAuthenticationType = 55, PropHttpTrustServerCertificate = 56,

        PropProxyHostname = 57, PropProxyPort = 58, PropProxyUsername = 59, PropProxyPassword = 60,
        PropProxySocksVersion = 61, PropProxyResolveDNS = 62, PropProxyUseSystemSettings = 63,

        PropSSLEnabled = 64, PropSSLCA = 65, PropSSLCert = 66, PropSSLKey = 67, PropSSLCipher = 68,
        PropSSLIgnoreServerCertificateValidity = 69, PropSSLIgnoreServerCertificateConstraints = 70,
        PropSSLTrustServerCertificate = 71, PropSSLIgnoreServerCertificateInsecurity = 72, PropSSLKeyPassword = 73,

        PropSSHEnabled = 74, PropSSHHostname = 75, PropSSHPort = 76, PropSSHUsername = 77, PropSSHPassword = 78,
        PropSSHClientKey = 79, PropSSHServerKey = 80, PropSSHPath = 81, PropSSHClientKeyPassword = 82,

        PropTimeKind = 101,

        PropOption19 = 19, PropOption24 = 24, PropOption25 = 25, PropOption35 = 35,  // accepted, without effect
    };
    // clang-format on

    TQVMapRules MapRules;
    std::shared_ptr<TQVIOHandler> IOHandler;  // carries the connection's bytes; null: the driver's own
    void* Owner = nullptr;                    // who uses the connection; its internal commands are his too

    std::function<void(TErrorEvent&)> OnError;
    std::function<void()> OnReconnectSuccess;
    std::function<void()> OnReconnectError;  // when reconnecting was given up; may connect elsewhere

    // A number that no class knows raises an error.
    virtual void SetProp(int code, const TVariant& value);
    virtual TVariant GetProp(int code);

    // Drivers do their own connecting first and end with this one. `connectString` is
    // the driver's to read. Does nothing while connected.
    virtual void Connect(const std::string& connectString = {});
    virtual void Disconnect() = 0;
    // Disconnects without waiting for the server, and without a logoff, which may commit what is open:
    // the server rolls back.
    virtual void Drop() noexcept;
    bool GetConnected() const { return Connected; }
    bool OwnsSession() const { return NativeConnection; }  // false while it shares another's
    // Limits what the calls from now on wait for the server in all, where the driver can: it may
    // have fallen silent. Who checks a connection or ends it does so first.
    virtual void LimitWaiting(const TDeadline& deadline) noexcept { (void)deadline; }
    virtual void Ping() = 0;
    // Asks the server whether the session is still of use, and keeps the answer in
    // IsValid. Changes no transaction.
    virtual bool CheckIsValid() = 0;

    virtual std::string GetServerVersion() = 0;
    virtual std::string GetServerVersionFull() = 0;
    virtual std::string GetClientVersion() = 0;

    // Credentials, server and options.
    virtual void Assign(const TQVConnection& source);

    // A new value of a structured data type.
    virtual TRef<TSharedObject> CreateObject(uint16_t dataType);

    TQVTransaction& GetInternalTransaction() { return *transaction_; }
    // Drops a session that can't roll back: its next commit would keep what should be undone. The error is
    // raised all the same.
    void RollbackOrDrop();
    // Does the rest of a statement that should have committed by itself, and commits. What fails isn't left
    // for the next one to commit.
    void CommitOrRollback(const std::function<void()>& rest = {});

    // Commands and record sets by which the connection works for itself. One of each is
    // kept for the next time. Their holders give them back by themselves.
    struct TReturnCommand {
        TQVConnection* Connection;
        void operator()(TQVCommand* command) const;
    };
    struct TReturnRecordSet {
        TQVConnection* Connection;
        void operator()(TQVRecordSet* recordSet) const;
    };
    using TInternalCommand = std::unique_ptr<TQVCommand, TReturnCommand>;
    using TInternalRecordSet = std::unique_ptr<TQVRecordSet, TReturnRecordSet>;
    TInternalCommand AcquireInternalCommand();
    TInternalRecordSet AcquireInternalRecordSet();
    void ExecuteInternalSQL(const std::string& sql);
    // Null when the query has no rows.
    TInternalRecordSet OpenInternalRecordSet(const std::string& sql);

    // New ones, not yet bound to the connection.
    virtual std::unique_ptr<TQVCommand> CreateCommand() = 0;
    virtual std::unique_ptr<TQVRecordSet> CreateRecordSet() = 0;

    // Every server error passes here before it is raised. The hook may silence it
    // (`fail` becomes false) or connect again, which may end in EFailOver. It isn't asked for
    // errors that come up, in any thread, while it runs or reconnecting does.
    void DoError(const EError& error, bool& fail);

    // Where a connection in use goes when it is closed (TQVConnectionPool::Return), and
    // what the pool wants to know of it.
    std::shared_ptr<TQVConnectionPool> Pool;
    uint32_t PoolVersion = 0;
    bool Reused = false;  // somebody used it before
    bool IsValid = true;
    // Rids it of what its user has set: handlers, mapping rules, the options that no connection
    // string knows, and those of its transaction.
    virtual void ForgetUser();
    std::chrono::steady_clock::time_point ConnectionTime;

protected:
    // Calls a handler, if there is one: a copy, for it may replace itself.
    template <class THandler, class... TArguments>
    static void Call(const THandler& handler, TArguments&&... arguments) {
        if (THandler copy = handler) copy(std::forward<TArguments>(arguments)...);
    }

    // Takes the handlers away, disconnects, whatever happens, and frees the internal commands. The
    // destructor of every driver's class begins with it, while the driver's part still exists.
    void Shutdown() noexcept;

    virtual void InitInternalCommand(TQVCommand& command) { (void)command; }

    std::atomic<bool> Connected = false;        // the driver's to set
    std::atomic<bool> NativeConnection = true;  // owns its session; false while it shares another's

private:
    bool TryReconnect() noexcept;

    std::unique_ptr<TQVTransaction> transaction_;
    std::mutex internalLock_;
    std::unique_ptr<TQVCommand> internalCommand_;
    std::unique_ptr<TQVRecordSet> internalRecordSet_;
    std::atomic<bool> inProcessError_ = false;
    TEpoch connects_;  // renewed when it is connected
};

}  // namespace lumaris
