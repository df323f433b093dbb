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

// The session works on the transaction from now on; on none without.
int32_t Attach(TOCISvcCtx& svcCtx, void* transaction) {
    if (!svcCtx.Handle()) return oci::InvalidHandle;
    return svcCtx.API.OCIAttrSet1(svcCtx.Handle(), oci::HandleSvcCtx, transaction, 0, oci::AttrTransaction,
                                  svcCtx.ErrorHandle());
}

class TBusy {
public:
    explicit TBusy(bool& flag) : flag_(flag), before_(std::exchange(flag, true)) {}
    ~TBusy() { flag_ = before_; }

private:
    bool& flag_;
    const bool before_;
};

}  // namespace

void TOCITransaction::SetBranchQualifier(size_t connection, TByteView qualifier) {
    CheckSize(qualifier, "BranchQualifier");
    if (qualifiers_.size() <= connection) qualifiers_.resize(connection + 1);
    qualifiers_[connection].assign(qualifier.begin(), qualifier.end());
}

// A handler of an error may neither start nor end what is being started or ended.
void TOCITransaction::CheckIdle() const {
    if (isBusy_) throw EError("Can't perform operation on active transaction");
}

void TOCITransaction::Check(const TBranch& branch, int32_t status) {
    if (status == oci::Success) return;
    // Its connection may have been taken out of the transaction, and be gone.
    if (std::ranges::find(Connections(), branch.Connection) == Connections().end()) branch.SvcCtx->Check(status);
    else branch.Connection->ProcessError(*branch.SvcCtx, status, OnError);
}

// The branch is in its next state only when the server agrees.
void TOCITransaction::CallBranch(TBranch& branch, TEndCall call, uint32_t flags, TOraTransactionState next) {
    TOCISvcCtx& svcCtx = *branch.SvcCtx;
    if (!svcCtx.Handle()) throw EError("One of the connections in the transaction is not active");
    auto lock = svcCtx.Lock();
    const int32_t status = CallEnd(svcCtx, call, flags);
    // A prepared branch that has changed nothing is done.
    const bool isDone = next == tsPrepared && status == oci::SuccessWithInfo;
    if (!isDone) Check(branch, status);
    branch.State = isDone ? tsFinished : next;
}

void TOCITransaction::StartBranches() {
    CheckInactive();
    CheckSize(TransactionId, "TransactionId");
    uint32_t flags = 0;
    if (ReadOnly) flags = TransReadOnly;
    else if (IsolationLevel == ilReadCommitted) flags = TransReadWrite;
    else if (IsolationLevel == ilSnapshot) flags = TransSerializable;
    else throw EError("Unsupported transaction isolation level");
    const std::vector<TQVConnection*> connections = Connections();
    qualifiers_.resize(std::max(qualifiers_.size(), connections.size()));
    const TBusy busy(isBusy_);
    Begin({});
    try {
        for (size_t i = 0; i < connections.size(); ++i)
            StartBranch(static_cast<TOCIConnection&>(*connections[i]), TBytes(qualifiers_[i]), flags);
    } catch (...) {
        std::exception_ptr error = std::current_exception();
        LeaveBranches(Resume ? &TOciTable::OCITransDetach : &TOciTable::OCITransRollback);
        std::rethrow_exception(error);
    }
}

void TOCITransaction::StartBranch(TOCIConnection& connection, TByteView qualifier, uint32_t flags) {
    TBranch branch{&connection, connection.SvcCtx(), {}};
    if (!branch.SvcCtx) throw EError("One of the connections in the transaction is not active");
    TOCISvcCtx& svcCtx = *branch.SvcCtx;
    if (svcCtx.Home.IsDirect()) throw EError("Distributed transactions are not supported in Direct mode");
    if (svcCtx.Environment->OldStyle) throw EError("Need Oracle 8 Call Interface");
    branch.Handle = svcCtx.Environment->AllocHandle(oci::HandleTransaction);
    void* handle = branch.Handle.Get();
    auto lock = svcCtx.Lock();
    try {
        if (!TransactionId.empty()) {
            TXid xid;
            xid.GlobalSize = long(TransactionId.size());
            xid.BranchSize = long(qualifier.size());
            std::copy(TransactionId.begin(), TransactionId.end(), xid.Data);
            std::copy(qualifier.begin(), qualifier.end(), xid.Data + TransactionId.size());
            Check(branch, svcCtx.API.OCIAttrSet1(handle, oci::HandleTransaction, &xid, sizeof xid, oci::AttrXid,
                                                 svcCtx.ErrorHandle()));
        } else {
            svcCtx.SetTextAttr(handle, oci::HandleTransaction, oci::AttrTransactionName, Name);
        }
        Check(branch, Attach(svcCtx, handle));
        const int32_t timeout = Resume ? ResumeTimeout : BranchTimeout;
        Check(branch, svcCtx.API.OCITransStart(svcCtx.Handle(), svcCtx.ErrorHandle(), uint16_t(timeout),
                                               flags | (Resume ? TransResume : TransNew)));
    } catch (...) {
        Attach(svcCtx, nullptr);
        throw;
    }
    std::lock_guard guard(state_);
    branches_.push_back(std::move(branch));
}

void TOCITransaction::CommitBranches() {
    TQVTransaction::CheckActive();
    // The server has undone the work of a session that is gone.
    if (std::ranges::any_of(branches_, [](const TBranch& branch) { return !branch.SvcCtx->Handle(); }))
        return EndBranches(&TOciTable::OCITransRollback);
    {
        const TBusy busy(isBusy_);
        if (branches_.size() == 1) {
            CallBranch(branches_[0], &TOciTable::OCITransCommit, oci::ModeDefault, tsFinished);
            return FreeBranches();
        }
        try {
            for (TBranch& branch : branches_)
                CallBranch(branch, &TOciTable::OCITransPrepare, oci::ModeDefault, tsPrepared);
        } catch (...) {
            std::exception_ptr error = std::current_exception();
            LeaveBranches(&TOciTable::OCITransRollback);
            std::rethrow_exception(error);
        }
    }
    EndBranches(&TOciTable::OCITransCommit, TransTwoPhase);
}

// One that fails doesn't keep the others waiting; its error is raised at the end.
void TOCITransaction::EndBranches(TEndCall call, uint32_t flags) {
    TQVTransaction::CheckActive();
    const TBusy busy(isBusy_);
    std::exception_ptr error;
    for (TBranch& branch : branches_) {
        if (branch.State == tsFinished) continue;
        try {
            CallBranch(branch, call, flags, tsFinished);
        } catch (...) {
            if (!error) error = std::current_exception();
        }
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
    std::vector<TBranch> ended;
    {
        std::lock_guard lock(state_);
        ended.swap(branches_);
    }
    for (TBranch& branch : ended) Attach(*branch.SvcCtx, nullptr);
    ResetActive();
}

}  // namespace lumaris
