// The native half of the Python type `connection`.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "access/ConnectionString.h"
#include "base/Process.h"
#include "oracle/Connection.h"
#include "python/PyRef.h"

namespace lumaris {

class TPythonCursor;

// Owns a core connection, lends it to its cursors and keeps their transaction. A
// connection that came from a pool goes back to it.
//
// In a forked child the session is still the parent's. There only rows that were read can be
// fetched; a close tells the server and the pool nothing, and gives back what the child holds.
class TPythonConnection {
public:
    TPythonConnection();
    ~TPythonConnection();

    // Applies the connection string, takes a connection from the pool if there is one,
    // and connects.
    void Open(const std::string& connectionString);
    // Closes the cursors, rolls back what is open and gives the core connection away. All
    // of that is done whatever fails; the first failure is raised.
    void Close();

    TOCIConnection& Core() const { return static_cast<TOCIConnection&>(*core_); }
    bool IsInherited() const { return !process_.IsCurrent(); }
    void CheckOwner() const;  // raises InterfaceError in a forked child
    // Direct sessions fall silent there by themselves. What a client library has made can't be freed
    // without a word to the server, so it stays.
    bool MayFree() const { return !IsInherited() || Core().Direct; }
    bool IsConnected() const { return core_ && core_->GetConnected(); }

    bool AutoCommit() const { return autoCommit_; }
    void SetAutoCommit(bool on);  // switching it on commits what is open
    bool Pooled() const { return pooled_; }
    int32_t PoolId() const { return poolId_; }

    // True while the server may hold changes that nobody has committed.
    bool InTransaction() const { return !core_->AutoCommit; }
    void Commit() { core_->GetInternalTransaction().Commit(); }
    void Rollback() { core_->RollbackOrDrop(); }
    // Called before every statement; true when a transaction began with it, which
    // CancelImplicitTransaction takes back after a failure.
    bool BeginImplicitTransaction();
    void CancelImplicitTransaction();
    // For calls of more than one run inside a transaction, which are undone alone.
    void SetSavepoint();
    void RollbackToSavepoint();

    // Conversion rules of the user stand before the default ones. `name` is empty, or
    // `dbType` 0. A length of -1 is none.
    void AddTypeCast(std::string_view name, uint16_t dbType, uint16_t dataType, int32_t length);
    void ClearTypeCast();

    void AddCursor(TPythonCursor* cursor) { cursors_.push_back(cursor); }
    void RemoveCursor(TPythonCursor* cursor) { std::erase(cursors_, cursor); }

private:
    TVariant GetProp(int code);
    void SetProp(int code, const TVariant& value);
    void ApplyPooling();
    void LeaveToParent();
    void ResetTypeMap();

    const TProcessMark process_;
    std::unique_ptr<TQVConnection> core_;
    std::unique_ptr<TConnectionStringBuilder> builder_;
    std::vector<TPythonCursor*> cursors_;  // open ones; they leave by themselves
    bool autoCommit_ = true;
    bool pooled_ = false;
    bool disablePooling_ = false;
    int32_t poolId_ = 0;
    size_t defaultRuleCount_ = 0;
};

// The connection behind a Python object. One that isn't open raises InterfaceError
// "connection is closed".
TPythonConnection& OpenConnection(PyObject* connection);

}  // namespace lumaris
