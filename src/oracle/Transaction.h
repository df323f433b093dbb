// The transaction of an Oracle session.
#pragma once

#include "access/Transaction.h"

namespace lumaris {

class TOCIConnection;

// Spans one connection: direct sessions take no part in distributed transactions. The
// server opens a transaction by itself with the first change; StartTransaction is for
// those that need options.
class TOCITransaction final : public TQVTransaction {
public:
    std::string Name;             // 1030
    std::string RollbackSegment;  // 1041

    void SetProp(int code, const TVariant& value) override;

    void StartTransaction() override;  // commits what is pending
    void Commit() override;
    void Rollback() override;
    // Names are identifiers, simple or quoted; others raise EError.
    void Savepoint(const std::string& name) override;
    void RollbackToSavepoint(const std::string& name) override;

    bool DetectInTransaction(bool canActivate) override;
    void AssignConnect(TQVTransaction& source) override;

private:
    TOCIConnection& Connection() const;
    void End(bool commit);
    // The server opens a transaction when there is none, if it is told to.
    std::string AskTransactionId(bool activate = false);

    std::string transactionId_;  // of the transaction that the server has open, once asked for
};

}  // namespace lumaris
