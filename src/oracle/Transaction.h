// The transaction of an Oracle session, or of several.
#pragma once

#include "access/Transaction.h"
#include "base/Bytes.h"
#include "oracle/Contexts.h"

namespace lumaris {

class TOCIConnection;

// Over one connection: the server opens a transaction by itself with the first change;
// StartTransaction is for those that need options.
//
// Over several connections, or one with a TransactionId, it is distributed: each server works
// on a branch of its own, and Commit makes them agree first. Takes a client library, and a Name
// or a TransactionId that is the same for all. It ends where it began: connections that are added
// or removed meanwhile count from the next one on. While it starts or ends, handlers can't start or
// end it again: that raises.
class TOCITransaction final : public TQVTransaction {
public:
    std::string Name;
    std::string RollbackSegment;
    // Of distributed transactions.
    TBytes TransactionId;       // up to 64 bytes
    int32_t BranchTimeout = 0;  // seconds
    int32_t ResumeTimeout = 0;  // seconds
    bool Resume = false;        // goes on with branches that were detached

    // The options by number.
    enum TProp : int {
        PropBranchTimeout = 1028,
        PropResumeTimeout = 1029,
        PropName = 1030,
        PropResume = 1040,
        PropRollbackSegment = 1041
    };

    // Tells the branches of one TransactionId apart; up to 64 bytes.
    void SetBranchQualifier(size_t connection, TByteView qualifier);

    void SetProp(int code, const TVariant& value) override;

    void StartTransaction() override;  // commits what is pending in a connection of its own
    void Commit() override;
    void Rollback() override;
    // Names are identifiers, simple or quoted; others raise EError.
    void Savepoint(const std::string& name) override;
    void RollbackToSavepoint(const std::string& name) override;

    bool DetectInTransaction(bool canActivate) override;
    void AssignConnect(TQVTransaction& source) override;
    void ResetActive() override;
    void ResetOptions() override;

private:
    TOCIConnection& Connection(size_t index = 0) const;
    bool NeedsBranches() const { return Connections().size() > 1 || !TransactionId.empty(); }
    // The open transaction, or else the next one.
    bool IsDistributed() const;
    void End(bool commit);
    using TEndCall = int32_t (*TOciTable::*)(void*, void*, uint32_t);
    // Remembers whether a logoff may commit. REQUIRES: the call's lock is held.
    static int32_t CallEnd(TOCISvcCtx& svcCtx, TEndCall call, uint32_t flags);
    static void RollbackTo(TOCIConnection& connection, const std::string& sql);
    std::string KnownId() const {
        std::lock_guard lock(state_);
        return transactionId_;
    }
    void Begin(std::string id) {
        std::lock_guard lock(state_);
        transactionId_ = std::move(id);
        Active = true;
    }
    // The server opens a transaction when there is none, if it is told to.
    std::string AskTransactionId(bool activate = false);

    // DistributedTransaction.cpp
    enum TOraTransactionState : uint8_t { tsActive, tsPrepared, tsFinished };
    struct TBranch {
        TOCIConnection* Connection;
        TSvcCtxRef SvcCtx;  // of the session that works on it
        TOCIHandle Handle;
        TOraTransactionState State = tsActive;
    };
    void StartBranches();
    void StartBranch(TOCIConnection& connection, TByteView qualifier, uint32_t flags);
    void CommitBranches();
    void EndBranches(TEndCall call, uint32_t flags = 0);
    void LeaveBranches(TEndCall call) noexcept;
    void CallBranch(TBranch& branch, TEndCall call, uint32_t flags, TOraTransactionState next);
    void Check(const TBranch& branch, int32_t status);
    void FreeBranches();
    void CheckIdle() const;

    // Only its own thread changes the branches. That, and what other threads look at, is done under state_.
    std::string transactionId_;       // of the transaction that the server has open, once asked for
    std::vector<TBytes> qualifiers_;  // by the connections' places in the list
    std::vector<TBranch> branches_;   // of the distributed transaction that is open
    bool isBusy_ = false;             // its branches are being started or ended
};

}  // namespace lumaris
