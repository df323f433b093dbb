// A connection to a database server, whatever its kind.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "access/Transaction.h"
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

// What an error hook is told, and what it answers.
struct TErrorEvent {
    const EError& Error;
    int ReconnectAttempt;                      // how many attempts have failed already
    bool Fail;                                 // in, out: raise the error
    bool Reconnect;                            // in, out: connect again
    bool Reexecute = false;                    // out: after that, raise EFailOver with the cause
    TConnLostCause ConnLostCause = clUnknown;  // out
};

// The options are plain members, also reached by their property codes. A driver's
// class connects and disconnects. One thread at a time uses a connection; only its
// internal commands are taken and given back safely by several.
class TQVConnection {
public:
    // The transaction becomes the connection's own.
    explicit TQVConnection(std::unique_ptr<TQVTransaction> transaction);
    virtual ~TQVConnection();
    TQVConnection(const TQVConnection&) = delete;
    TQVConnection& operator=(const TQVConnection&) = delete;

    std::string Username;            // 1
    std::string Password;            // 2
    std::string Server;              // 3
    bool AutoCommit = false;         // 5
    bool ConvertLineBreaks = false;  // 16: texts have CR LF here, LF in the database
    bool NumbersAsBCD = false;       // 27
    bool NumbersAsFMTBCD = false;    // 28
    uint8_t Option22 = 0;            // 22: kept for the caller
    uint8_t SortType = 0;            // 34: how record sets sort text
    bool Option47 = true;            // 47: kept for the caller
    uint8_t TimeKind = 0;            // 101
    THttpOptions HttpOptions;        // 50 to 56
    TProxyOptions ProxyOptions;      // 57 to 63
    TSSLOptions SSLOptions;          // 64 to 73
    TSSHOptions SSHOptions;          // 74 to 82
    TQVMapRules MapRules;
    std::shared_ptr<TQVIOHandler> IOHandler;  // carries the connection's bytes; null: the driver's own
    void* Owner = nullptr;                    // who uses the connection; its internal commands are his too

    std::function<void(TErrorEvent&)> OnError;
    std::function<void()> OnReconnectSuccess;
    std::function<void()> OnReconnectError;  // when reconnecting was given up

    // A code that no class knows raises an error.
    virtual void SetProp(int code, const TVariant& value);
    virtual TVariant GetProp(int code);

    // Drivers do their own connecting first and end with this one. `connectString` is
    // the driver's to read. Does nothing while connected.
    virtual void Connect(const std::string& connectString = {});
    virtual void Disconnect() = 0;
    bool GetConnected() const { return Connected; }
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
    // (`fail` becomes false) or connect again, which may end in EFailOver.
    void DoError(const EError& error, bool& fail);

    // Where a connection in use goes when it is closed (TQVConnectionPool::Return), and
    // what the pool wants to know of it.
    std::shared_ptr<TQVConnectionPool> Pool;
    uint32_t PoolVersion = 0;
    bool Reused = false;  // somebody used it before
    bool IsValid = true;
    std::chrono::steady_clock::time_point ConnectionTime;

protected:
    // Disconnects, whatever happens, and frees the internal commands. The destructor of
    // every driver's class begins with it, while the driver's part still exists.
    void Shutdown() noexcept;

    virtual void InitInternalCommand(TQVCommand& command) { (void)command; }

    bool Connected = false;        // the driver's to set
    bool NativeConnection = true;  // owns its session; false while it shares another's

private:
    void DropConnection() noexcept;
    bool TryReconnect() noexcept;

    std::unique_ptr<TQVTransaction> transaction_;
    std::mutex internalLock_;
    std::unique_ptr<TQVCommand> internalCommand_;
    std::unique_ptr<TQVRecordSet> internalRecordSet_;
    bool inProcessError_ = false;
};

}  // namespace lumaris
