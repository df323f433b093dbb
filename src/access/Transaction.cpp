/*
 * Holds what transactions have in common whatever the server: their connections, options, open
 * state and tie to another object's transaction. AssignConnect ties one to the source's
 * transaction by a mark of an epoch, and ResetActive renews the epoch, so that marks taken from it
 * stop being current. Operations that a server may lack raise an error until a driver overrides
 * them.
 */
#include "access/Transaction.h"

#include <algorithm>

#include "access/Messages.h"

namespace lumaris {

bool TQVTransaction::AddConnection(TQVConnection* connection) {
    if (std::ranges::find(connections_, connection) != connections_.end()) return false;
    connections_.push_back(connection);
    return true;
}

bool TQVTransaction::RemoveConnection(TQVConnection* connection) { return std::erase(connections_, connection) != 0; }

void TQVTransaction::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropIsolationLevel: {
            int32_t level = value.AsInt32();
            // Checked as a full integer, before the cast: the enum has one byte, and 256 would
            // turn into ilReadCommitted.
            if (level < ilReadCommitted || level > ilCustom) throw EError("Unsupported transaction isolation level");
            IsolationLevel = TQVIsolationLevel(level);
            break;
        }
        case PropReadOnly: ReadOnly = value.AsBool(); break;
        default: RaiseInvalidProp("TQVTransaction.SetProp", code);
    }
}

TVariant TQVTransaction::GetProp(int code) {
    switch (code) {
        case PropIsolationLevel: return int32_t(IsolationLevel);
        case PropReadOnly: return ReadOnly;
        default: RaiseInvalidProp("TQVTransaction.GetProp", code);
    }
}

void TQVTransaction::AssignConnect(TQVTransaction& source) {
    TEpoch::TMark origin;
    {
        std::lock_guard lock(source.state_);
        // A source that is itself a participant hands on the mark it holds, so the new one depends
        // on the transaction's owner and not on the object in between.
        origin = source.source_.IsCurrent() ? source.source_ : source.epoch_.Mark();
    }
    // The source's lock is already released here. Holding both could deadlock two objects that are
    // assigned to each other at once, and would lock one mutex twice if an object were given
    // itself.
    std::lock_guard lock(state_);
    Active = source.Active.load();
    if (Active) source_ = origin;
}

void TQVTransaction::ResetActive() {
    std::lock_guard lock(state_);
    Active = false;
    // Dropping the mark ends this object's part in another's transaction; renewing the epoch ends
    // the part that others have in this one.
    source_ = {};
    epoch_.Renew();
}

void TQVTransaction::ResetOptions() {
    IsolationLevel = ilReadCommitted;
    ReadOnly = false;
    OnError = nullptr;
}

void TQVTransaction::CommitRetaining() { throw EError(kNotSupported); }
void TQVTransaction::RollbackRetaining() { throw EError(kNotSupported); }
void TQVTransaction::Savepoint(const std::string&) { throw EError(kNotSupported); }
void TQVTransaction::ReleaseSavepoint(const std::string&) { throw EError(kNotSupported); }
void TQVTransaction::RollbackToSavepoint(const std::string&) { throw EError(kNotSupported); }

void TQVTransaction::CheckActive() const {
    if (!Active) throw EError("Can't perform operation on inactive transaction");
}
void TQVTransaction::CheckInactive() const {
    if (Active) throw EError("Can't perform operation on active transaction");
}

}  // namespace lumaris
