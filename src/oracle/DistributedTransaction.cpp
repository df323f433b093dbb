// Transactions whose branches several servers keep, by way of a client library.

#include <algorithm>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/Transaction.h"

namespace lumaris {

namespace {

// As transaction managers hand them around: the XA standard's fields are longs, which makes 152
// bytes on 64-bit Linux.
struct TXid {
    long Format = 0;
    long GlobalSize = 0, BranchSize = 0;
    uint8_t Data[128] = {};  // the global identifier, then the branch's
};
constexpr size_t MaxIdSize = 64;

void CheckSize(TByteView id, const char* name) {
    if (id.size() > MaxIdSize) throw EError(Format("%s cannot contain more than 64 elements", name));
}

enum TTransFlag : uint32_t {
    TransNew = 1,
    TransResume = 4,
    TransReadOnly = 0x100,
    TransReadWrite = 0x200,
    TransSerializable = 0x400,
    TransTwoPhase = 0x1000000
};

}  // namespace

void TOCITransaction::SetBranchQualifier(size_t connection, TByteView qualifier) {
    CheckSize(qualifier, "BranchQualifier");
    if (branches_.size() <= connection) branches_.resize(connection + 1);
    branches_[connection].Qualifier.assign(qualifier.begin(), qualifier.end());
}

void TOCITransaction::Check(size_t index, int32_t status) {
    if (status != oci::Success) Connection(index).ProcessError(*branches_[index].SvcCtx, status, OnError);
}

int32_t TOCITransaction::CallBranch(size_t index, TEndCall call, uint32_t flags) {
    TOCISvcCtx& svcCtx = *branches_[index].SvcCtx;
    if (!svcCtx.Handle()) throw EError("One of the connections in the transaction is not active");
    auto lock = svcCtx.Lock();
    return (svcCtx.API.*call)(svcCtx.Handle(), svcCtx.ErrorHandle(), flags);
}

void TOCITransaction::StartBranches() {
    CheckInactive();
    CheckSize(TransactionId, "TransactionId");
    uint32_t flags = 0;
    if (ReadOnly) flags = TransReadOnly;
    else if (IsolationLevel == ilReadCommitted) flags = TransReadWrite;
    else if (IsolationLevel == ilSnapshot) flags = TransSerializable;
    else throw EError("Unsupported transaction isolation level");
    branches_.resize(Connections().size());
    Active = true;
    transactionId_.clear();
    try {
        for (size_t i = 0; i < branches_.size(); ++i) StartBranch(i, flags);
    } catch (...) {
        std::exception_ptr error = std::current_exception();
        LeaveBranches(Resume ? &TOciTable::OCITransDetach : &TOciTable::OCITransRollback);
        std::rethrow_exception(error);
    }
}

void TOCITransaction::StartBranch(size_t index, uint32_t flags) {
    TOCISvcCtx& svcCtx = *Connection(index).SvcCtx();
    if (svcCtx.Home.IsDirect()) throw EError("Distributed transactions are not supported in Direct mode");
    if (svcCtx.Environment->OldStyle) throw EError("Need Oracle 8 Call Interface");
    TBranch& branch = branches_[index];
    branch.SvcCtx = Connection(index).SvcCtx();
    branch.Handle = svcCtx.Environment->AllocHandle(oci::HandleTransaction);
    void* handle = branch.Handle.Get();
    auto attach = [&](void* transaction) {
        return svcCtx.API.OCIAttrSet1(svcCtx.Handle(), oci::HandleSvcCtx, transaction, 0, oci::AttrTransaction,
                                      svcCtx.ErrorHandle());
    };
    try {
        if (!TransactionId.empty()) {
            TXid xid;
            xid.GlobalSize = long(TransactionId.size());
            xid.BranchSize = long(branch.Qualifier.size());
            std::copy(TransactionId.begin(), TransactionId.end(), xid.Data);
            std::copy(branch.Qualifier.begin(), branch.Qualifier.end(), xid.Data + TransactionId.size());
            Check(index, svcCtx.API.OCIAttrSet1(handle, oci::HandleTransaction, &xid, sizeof xid, oci::AttrXid,
                                                svcCtx.ErrorHandle()));
        } else {
            svcCtx.SetTextAttr(handle, oci::HandleTransaction, oci::AttrTransactionName, Name);
        }
        Check(index, attach(handle));
        auto lock = svcCtx.Lock();
        const int32_t timeout = Resume ? ResumeTimeout : BranchTimeout;
        Check(index, svcCtx.API.OCITransStart(svcCtx.Handle(), svcCtx.ErrorHandle(), uint16_t(timeout),
                                              flags | (Resume ? TransResume : TransNew)));
    } catch (...) {
        attach(nullptr);
        branch.Handle.Free();
        branch.SvcCtx.reset();
        throw;
    }
    branch.State = tsActive;
}

void TOCITransaction::CommitBranches() {
    TQVTransaction::CheckActive();
    // The server has undone the work of a session that is gone.
    if (std::ranges::any_of(branches_, [](const TBranch& branch) { return !branch.SvcCtx->Handle(); }))
        return EndBranches(&TOciTable::OCITransRollback);
    if (branches_.size() == 1) {
        Check(0, CallBranch(0, &TOciTable::OCITransCommit, oci::ModeDefault));
        branches_[0].State = tsFinished;
        return FreeBranches();
    }
    for (size_t i = 0; i < branches_.size(); ++i) {
        int32_t status = CallBranch(i, &TOciTable::OCITransPrepare, oci::ModeDefault);
        if (status == oci::Success) {
            branches_[i].State = tsPrepared;
        } else if (status == oci::SuccessWithInfo) {  // it has changed nothing
            branches_[i].State = tsFinished;
        } else {
            // Read now: the calls that follow overwrite it.
            std::exception_ptr error;
            try {
                Check(i, status);
            } catch (...) { error = std::current_exception(); }
            LeaveBranches(&TOciTable::OCITransRollback);
            std::rethrow_exception(error);
        }
    }
    EndBranches(&TOciTable::OCITransCommit, TransTwoPhase);
}

// One that fails doesn't keep the others waiting; its error is raised at the end.
void TOCITransaction::EndBranches(TEndCall call, uint32_t flags) {
    TQVTransaction::CheckActive();
    std::exception_ptr error;
    for (size_t i = 0; i < branches_.size(); ++i) {
        if (branches_[i].State != tsActive && branches_[i].State != tsPrepared) continue;
        try {
            Check(i, CallBranch(i, call, flags));
        } catch (...) {
            if (!error) error = std::current_exception();
        }
        branches_[i].State = tsFinished;
    }
    FreeBranches();
    if (error) std::rethrow_exception(error);
}

// After an error, which tells more than those that follow.
void TOCITransaction::LeaveBranches(TEndCall call) noexcept {
    try {
        EndBranches(call);
    } catch (...) {}
}

void TOCITransaction::FreeBranches() {
    Active = false;
    for (TBranch& branch : branches_) {
        if (std::exchange(branch.State, tsInactive) != tsFinished) continue;
        TOCISvcCtx& svcCtx = *branch.SvcCtx;
        if (svcCtx.Handle()) {
            svcCtx.API.OCIAttrSet1(svcCtx.Handle(), oci::HandleSvcCtx, nullptr, 0, oci::AttrTransaction,
                                   svcCtx.ErrorHandle());
        }
        branch.Handle.Free();
        branch.SvcCtx.reset();
    }
}

}  // namespace lumaris
