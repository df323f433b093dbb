/*
 * Starts, ends and tracks a transaction on one session, or hands the work to branches when there
 * are several connections or a TransactionId. On one session, StartTransaction first commits what
 * is pending, then sends the options and keeps the id that the server reports; DetectInTransaction
 * later compares that id with the server's. Commit and Rollback come down to End and CallEnd
 * there, which also record in the session whether it must not commit later. The id and the
 * branches are guarded by state_.
 */
#include "oracle/Transaction.h"

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/OraSQLInfo.h"

namespace lumaris {

void TOCITransaction::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropBranchTimeout: BranchTimeout = value.AsInt32(); break;
        case PropResumeTimeout: ResumeTimeout = value.AsInt32(); break;
        case PropName: Name = value.AsText(); break;
        case PropResume: Resume = value.AsBool(); break;
        case PropRollbackSegment: RollbackSegment = value.AsText(); break;
        default: TQVTransaction::SetProp(code, value);
    }
}

TOCIConnection& TOCITransaction::Connection(size_t index) const {
    if (Connections().empty()) throw EError("There are no connections in the transaction");
    return *static_cast<TOCIConnection*>(Connections()[index]);
}

void TOCITransaction::StartTransaction() {
    CheckIdle();
    TOCIConnection& connection = Connection();
    if (Connections().size() > 1 && Name.empty() && TransactionId.empty()) {
        throw EError("Cannot start distributed transaction without transaction name or XID");
    }
    for (TQVConnection* each : Connections()) {
        if (!each->GetConnected()) throw EError("One of the connections in the transaction is not active");
    }
    if (NeedsBranches() || !branches_.empty()) return StartBranches();
    // SET TRANSACTION must be the first statement of a transaction, so pending work is committed
    // before it.
    End(true);
    std::string options;
    // The server takes just one of these options: a rollback segment wins over ReadOnly, and that
    // over the isolation level.
    if (!RollbackSegment.empty()) {
        options = "USE ROLLBACK SEGMENT " + CheckIdentifier(RollbackSegment);
    } else if (ReadOnly) {
        options = "READ ONLY";
    } else if (IsolationLevel == ilSnapshot) {
        options = "ISOLATION LEVEL SERIALIZABLE";
    } else if (IsolationLevel != ilReadCommitted) {
        throw EError("Unsupported transaction isolation level");
    }
    // ReadOnly with the Name load gives: begin SET TRANSACTION READ ONLY NAME 'load'; end;
    if (!Name.empty()) options += (options.empty() ? "NAME " : " NAME ") + TSQLInfo::QuoteLiteral(Name);
    if (!options.empty()) connection.ExecuteInternalSQL("begin SET TRANSACTION " + options + "; end;");
    Begin(AskTransactionId(true));
}

void TOCITransaction::Commit() {
    CheckIdle();
    if (IsDistributed()) CommitBranches();
    else End(true);
}

void TOCITransaction::Rollback() {
    CheckIdle();
    if (IsDistributed()) EndBranches(&TOciTable::OCITransRollback);
    else End(false);
}

// While active, the branches decide, since the connections or TransactionId may have changed after
// the start.
bool TOCITransaction::IsDistributed() const { return Active ? !branches_.empty() : NeedsBranches(); }

void TOCITransaction::End(bool commit) {
    TOCIConnection& connection = Connection();
    const bool isOwn = NativeTransaction() || connection.OwnsSession();
    // Done before the server is called, so a failing call still leaves this object without an
    // active transaction.
    ResetActive();
    if (!isOwn) return;
    const TSvcCtxRef session = connection.SvcCtx();
    if (!connection.GetConnected() || !session || !session->Handle()) {
        if (commit) throw EError("Session is not connected");  // what was open is lost
        return;
    }
    TOCISvcCtx& svcCtx = *session;
    auto call = svcCtx.Lock();
    const int32_t status =
        CallEnd(svcCtx, commit ? &TOciTable::OCITransCommit : &TOciTable::OCITransRollback, oci::ModeDefault);
    if (status != oci::Success) connection.ProcessError(svcCtx, status, OnError);
}

int32_t TOCITransaction::CallEnd(TOCISvcCtx& svcCtx, TEndCall call, uint32_t flags) {
    auto run = [&] { return (svcCtx.API.*call)(svcCtx.Handle(), svcCtx.ErrorHandle(), flags); };
    int32_t status = run();
    // A break that came too late for the call before ends this one. Nobody meant to stop a rollback, nor
    // the second phase of a commit, which alone has flags.
    const bool isDecided = call == &TOciTable::OCITransRollback || flags != oci::ModeDefault;
    std::string text;
    // Repeated once at most; a plain commit that was interrupted is reported instead.
    if (isDecided && status == oci::Error && GetOraError(svcCtx.Errors(), status, text) == oci::ErrorBroken)
        status = run();
    // Set after each call, so a later success clears it.
    svcCtx.MustNotCommit = status != oci::Success && status != oci::SuccessWithInfo;
    return status;
}

void TOCITransaction::Savepoint(const std::string& name) {
    for (TQVConnection* each : Connections()) each->ExecuteInternalSQL("SAVEPOINT " + CheckIdentifier(name));
}

void TOCITransaction::RollbackToSavepoint(const std::string& name) {
    // Built before the loop: a bad name raises before any session is touched.
    const std::string sql = "ROLLBACK TO SAVEPOINT " + CheckIdentifier(name);
    for (TQVConnection* each : Connections()) RollbackTo(static_cast<TOCIConnection&>(*each), sql);
}

// The transaction goes on: what couldn't be undone would be committed with the rest, so its session ends.
void TOCITransaction::RollbackTo(TOCIConnection& connection, const std::string& sql) {
    const TSvcCtxRef session = connection.SvcCtx();
    for (bool isFirst = true;; isFirst = false) {
        try {
            return connection.ExecuteInternalSQL(sql);
        } catch (const EError&) {  // a hook may have changed it
            const int code = connection.LastError();
            if (isFirst && code == oci::ErrorBroken) continue;  // see CallEnd
            // A missing savepoint only raises. IsSession keeps a session that was opened meanwhile
            // from being dropped in place of the old one.
            if (code != oci::ErrorNoSavepoint && connection.IsSession(session)) {
                // Set before Drop, so that ending the session doesn't commit what should have been
                // undone.
                session->MustNotCommit = true;  // also when it belongs to another connection
                connection.Drop();
            }
            throw;
        }
    }
}

std::string TOCITransaction::AskTransactionId(bool activate) {
    const char* argument = activate ? "(true)" : "";
    return Connection().QueryText(
        Format("begin  :result := sys.dbms_transaction.local_transaction_id%s; end;", argument));
}

bool TOCITransaction::DetectInTransaction(bool canActivate) {
    const std::string known = KnownId();
    if (Active && !known.empty()) {
        // A different id means that ours has ended, for example by a COMMIT inside executed SQL.
        if (AskTransactionId() != known) ResetActive();
    } else if (!Active && canActivate) {
        const std::string found = AskTransactionId();
        // An empty id means that the server has none open.
        if (!found.empty()) Begin(found);
    }
    return Active;
}

void TOCITransaction::AssignConnect(TQVTransaction& source) {
    TQVTransaction::AssignConnect(source);
    // Read before the lock below is taken, so the two objects' locks are never held together.
    const std::string id = static_cast<TOCITransaction&>(source).KnownId();
    std::lock_guard lock(state_);
    transactionId_ = id;
}

void TOCITransaction::ResetActive() {
    {
        std::lock_guard lock(state_);
        if (!branches_.empty()) return;  // a session was lost; Commit or Rollback ends the others and says so
        transactionId_.clear();
    }
    TQVTransaction::ResetActive();
}

void TOCITransaction::ResetOptions() {
    TQVTransaction::ResetOptions();
    Name.clear();
    RollbackSegment.clear();
    // The id for the next distributed start, not transactionId_, which belongs to the open
    // transaction and stays.
    TransactionId.clear();
    qualifiers_.clear();
    BranchTimeout = ResumeTimeout = 0;
    Resume = false;
}

}  // namespace lumaris
