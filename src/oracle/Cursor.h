// A server cursor as a value.
#pragma once

#include "access/Command.h"
#include "base/SharedObject.h"
#include "oracle/Contexts.h"

namespace lumaris {

// Holds one statement handle and how far its statement has come. A command has one of
// its own; REF CURSOR values and implicit results are others, which a command can work on
// in place of it.
class TOraCursor : public TSharedObject {
public:
    // Binds the cursor to a service context; a handle of another one is freed.
    void Init(const TSvcCtxRef& svcCtx);
    const TSvcCtxRef& GetSvcCtx() const { return svcCtx_; }

    // The statement handle, allocated on first use. REQUIRES: Init.
    void* GetOCIStmt() { return *GetOCIStmtPtr(); }
    // Where it stands, which stays the same for the life of the cursor.
    void** GetOCIStmtPtr();

    // Takes over a handle made elsewhere, or only works with it.
    void AdoptStmt(void* stmt, bool isBorrowed = false);

    // Gives the statement its text and returns the call's status. With `cached` the client
    // library may keep the parsed statement for the next one of the same text.
    int32_t Prepare(std::string_view sql, bool cached);

    // So many rows are asked for along with the execution. Applies to the handle in use
    // and to those that follow.
    void SetPrefetchRows(uint32_t rows);

    TCursorState State = csInactive;
    uint32_t RowCount = 0;  // as the call interface told it behind the last fetch since the execution
    bool CanFetch() const { return State == csExecuted || State == csFetching || State == csFetchingAll; }

    void FreeCursor() noexcept;
    void Disconnect() override { FreeCursor(); }

protected:
    ~TOraCursor() override { FreeCursor(); }

private:
    // Who made the handle, and therefore takes it back.
    enum TOrigin : uint8_t { Allocated, FromCache, Borrowed };
    void SetStmt(void* stmt, TOrigin origin);
    void FreeStmt() noexcept;

    TSvcCtxRef svcCtx_;
    void* stmt_ = nullptr;
    TOrigin origin_ = Allocated;
    uint32_t prefetchRows_ = 1;
};

}  // namespace lumaris
