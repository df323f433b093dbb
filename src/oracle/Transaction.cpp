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
    TOCIConnection& connection = Connection();
    if (Connections().size() > 1 && Name.empty() && TransactionId.empty()) {
        throw EError("Cannot start distributed transaction without transaction name or XID");
    }
    for (TQVConnection* each : Connections()) {
        if (!each->GetConnected()) throw EError("One of the connections in the transaction is not active");
    }
    if (IsDistributed()) return StartBranches();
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
    if (IsDistributed()) CommitBranches();
    else End(true);
}

void TOCITransaction::Rollback() {
    if (IsDistributed()) EndBranches(&TOciTable::OCITransRollback);
    else End(false);
}

void TOCITransaction::End(bool commit) {
    TOCIConnection& connection = Connection();
    transactionId_.clear();
    Active = false;
    if (!std::exchange(NativeTransaction, true) || !connection.GetConnected()) return;
    TOCISvcCtx& svcCtx = *connection.SvcCtx();
    int32_t status;
    {
        auto lock = svcCtx.Lock();
        auto end = commit ? svcCtx.API.OCITransCommit : svcCtx.API.OCITransRollback;
        status = end(svcCtx.Handle(), svcCtx.ErrorHandle(), oci::ModeDefault);
    }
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
        Active = AskTransactionId() == transactionId_;
        if (!Active) transactionId_.clear();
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

}  // namespace lumaris
