// A transaction over one or more connections.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "base/Epoch.h"
#include "base/Errors.h"
#include "base/Variant.h"

namespace lumaris {

class TQVConnection;

enum TQVIsolationLevel : uint8_t {
    ilReadCommitted,
    ilReadUnCommitted,
    ilRepeatableRead,
    ilIsolated,
    ilSnapshot,
    ilCustom
};

// The options are plain members. A driver starts and ends the transaction, and keeps
// Active true in between.
class TQVTransaction {
public:
    TQVTransaction() = default;
    virtual ~TQVTransaction() = default;
    TQVTransaction(const TQVTransaction&) = delete;
    TQVTransaction& operator=(const TQVTransaction&) = delete;

    TQVIsolationLevel IsolationLevel = ilReadCommitted;
    bool ReadOnly = false;
    enum TProp : int { PropIsolationLevel = 22, PropReadOnly = 23 };  // these options by number

    std::atomic<bool> Active = false;
    // False while it takes part in a transaction that another object has open, and ends.
    bool NativeTransaction() const {
        std::lock_guard lock(state_);
        return !source_.IsCurrent();
    }
    // Asked for every error of the transaction; clearing `fail` silences it.
    std::function<void(const EQVError& error, bool& fail)> OnError;

    // Not owned: one that is destroyed is removed before. Both say whether the list changed.
    bool AddConnection(TQVConnection* connection);
    bool RemoveConnection(TQVConnection* connection);
    const std::vector<TQVConnection*>& Connections() const { return connections_; }

    virtual void SetProp(int code, const TVariant& value);
    virtual TVariant GetProp(int code);

    bool GetInTransaction() const { return Active; }
    // The same, but asks the server. With `canActivate` a transaction found there
    // becomes this one's.
    virtual bool DetectInTransaction(bool canActivate) {
        (void)canActivate;
        return Active;
    }
    // Takes part in the transaction that `source` has open.
    virtual void AssignConnect(TQVTransaction& source);
    // Forgets the open transaction, because it has ended: the driver's to call, also when a session
    // ends.
    virtual void ResetActive();
    // Options and handler as a fresh object has them.
    virtual void ResetOptions();

    virtual void StartTransaction() = 0;
    virtual void Commit() = 0;
    // When it fails, the changes are still open, and the next commit keeps them: roll back again, or
    // disconnect. TQVConnection::RollbackOrDrop does.
    virtual void Rollback() = 0;
    // A server without them raises "Operation is not supported by the database".
    virtual void CommitRetaining();
    virtual void RollbackRetaining();
    virtual void Savepoint(const std::string& name);
    virtual void RollbackToSavepoint(const std::string& name);
    virtual void ReleaseSavepoint(const std::string& name);

    void CheckActive() const;
    void CheckInactive() const;

    // Hold it while work depends on the transaction staying as it is.
    std::recursive_mutex& Lock() { return lock_; }

protected:
    // For a moment, by who uses what ResetActive forgets: another thread may disconnect. Nobody takes
    // another lock under it.
    mutable std::mutex state_;

private:
    TEpoch epoch_;          // renewed when the open transaction ends
    TEpoch::TMark source_;  // of the transaction that this one takes part in; guarded by state_
    std::recursive_mutex lock_;
    std::vector<TQVConnection*> connections_;
};

}  // namespace lumaris
