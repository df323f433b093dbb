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
    End(true);
    std::string options;
    if (!RollbackSegment.empty()) {
        options = "USE ROLLBACK SEGMENT " + CheckIdentifier(RollbackSegment);
    } else if (ReadOnly) {
        options = "READ ONLY";
    } else if (IsolationLevel == ilSnapshot) {
        options = "ISOLATION LEVEL SERIALIZABLE";
    } else if (IsolationLevel != ilReadCommitted) {
        throw EError("Unsupported transaction isolation level");
    }
    if (!Name.empty()) options += (options.empty() ? "NAME " : " NAME ") + TSQLInfo::QuoteLiteral(Name);
    if (!options.empty()) connection.ExecuteInternalSQL("begin SET TRANSACTION " + options + "; end;");
    transactionId_ = AskTransactionId(true);
    Active = true;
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

bool TOCITransaction::IsDistributed() const { return Active ? !branches_.empty() : NeedsBranches(); }

void TOCITransaction::End(bool commit) {
    TOCIConnection& connection = Connection();
    const bool isOwn = NativeTransaction() || connection.OwnsSession();
    ResetActive();
    if (!isOwn) return;
    const TSvcCtxRef session = connection.SvcCtx();
    if (!connection.GetConnected() || !session || !session->Handle()) {
        if (commit) throw EError("Session is not connected");  // what was open is lost
        return;
    }
    TOCISvcCtx& svcCtx = *session;
    auto call = svcCtx.Lock();
    auto end = commit ? svcCtx.API.OCITransCommit : svcCtx.API.OCITransRollback;
    const int32_t status = end(svcCtx.Handle(), svcCtx.ErrorHandle(), oci::ModeDefault);
    if (status != oci::Success) connection.ProcessError(svcCtx, status, OnError);
}

void TOCITransaction::Savepoint(const std::string& name) {
    for (TQVConnection* each : Connections()) each->ExecuteInternalSQL("SAVEPOINT " + CheckIdentifier(name));
}

void TOCITransaction::RollbackToSavepoint(const std::string& name) {
    for (TQVConnection* each : Connections())
        each->ExecuteInternalSQL("ROLLBACK TO SAVEPOINT " + CheckIdentifier(name));
}

std::string TOCITransaction::AskTransactionId(bool activate) {
    const char* argument = activate ? "(true)" : "";
    return Connection().QueryText(
        Format("begin  :result := sys.dbms_transaction.local_transaction_id%s; end;", argument));
}

bool TOCITransaction::DetectInTransaction(bool canActivate) {
    if (Active && !transactionId_.empty()) {
        if (AskTransactionId() != transactionId_) ResetActive();
    } else if (!Active && canActivate) {
        transactionId_ = AskTransactionId();
        Active = !transactionId_.empty();
    }
    return Active;
}

void TOCITransaction::AssignConnect(TQVTransaction& source) {
    TQVTransaction::AssignConnect(source);
    transactionId_ = static_cast<TOCITransaction&>(source).transactionId_;
}

void TOCITransaction::ResetActive() {
    if (!branches_.empty()) return;  // a session was lost; Commit or Rollback ends the others and says so
    TQVTransaction::ResetActive();
    transactionId_.clear();
}

void TOCITransaction::ResetOptions() {
    TQVTransaction::ResetOptions();
    Name.clear();
    RollbackSegment.clear();
    TransactionId.clear();
    qualifiers_.clear();
    BranchTimeout = ResumeTimeout = 0;
    Resume = false;
}

}  // namespace lumaris
