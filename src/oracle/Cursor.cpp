/*
 * Looks after one OCI statement handle: allocates or parses it, applies the prefetch setting and
 * gives it back. Init has to come first, since the OCI calls go through the service context it
 * stores. The origin recorded beside the handle decides in FreeStmt between freeing, releasing and
 * merely forgetting it. That needs the context too, so FreeCursor gives up the handle before the
 * reference.
 */
#include "oracle/Cursor.h"

namespace lumaris {

void TOraCursor::Init(const TSvcCtxRef& svcCtx) {
    if (svcCtx_ == svcCtx) return;
    FreeCursor();
    svcCtx_ = svcCtx;
}

void** TOraCursor::GetOCIStmtPtr() {
    if (!svcCtx_) throw EError("OCI is not inizialized");
    if (!stmt_) {
        void* stmt = nullptr;
        svcCtx_->Check(svcCtx_->API.OCIHandleAlloc(svcCtx_->EnvHandle(), &stmt, oci::HandleStmt, 0, nullptr));
        SetStmt(stmt, Allocated);
    }
    return &stmt_;
}

void TOraCursor::SetStmt(void* stmt, TOrigin origin) {
    stmt_ = stmt;
    origin_ = origin;
    // Zeroing the remembered count keeps SetPrefetchRows from returning early: the count is
    // unchanged, but the new handle hasn't been told of it yet.
    uint32_t rows = std::exchange(prefetchRows_, 0);
    SetPrefetchRows(rows);
}

int32_t TOraCursor::Prepare(std::string_view sql, bool cached) {
    constexpr uint32_t nativeSyntax = 1;
    constexpr uint16_t firstWithOwnStatements = 12000;
    const TOciTable& api = svcCtx_->API;
    const TOracleHome& home = svcCtx_->Home;
    // One release reads past the end of a text that ends with this letter.
    std::string padded;
    if (svcCtx_->Environment->Unicode && home.Version() >= 10200 && home.Version() < 11000 && sql.ends_with('n')) {
        sql = padded = std::string(sql) + ' ';
    }
    TOCIText text(sql.empty() ? std::string_view(" ") : sql, svcCtx_->Environment->Unicode);
    if (home.IsDirect() || svcCtx_->Environment->OldStyle) {
        if (cached && home.IsDirect()) throw EError("Statement cache is not supported in Direct mode");
        return api.OCIStmtPrepare3(svcCtx_->Handle(), GetOCIStmt(), svcCtx_->ErrorHandle(), text.Data(), text.Size(),
                                   nativeSyntax, oci::ModeDefault);
    }
    if (!cached && home.Version() < firstWithOwnStatements) {
        return api.OCIStmtPrepare(GetOCIStmt(), svcCtx_->ErrorHandle(), text.Data(), text.Size(), nativeSyntax,
                                  oci::ModeDefault);
    }
    // OCIStmtPrepare2 hands out a handle of its own, so the present one goes back first. A failed
    // parse may then leave the cursor without a handle; the caller learns of it by the status.
    FreeStmt();
    void* stmt = nullptr;
    int32_t status = api.OCIStmtPrepare2(svcCtx_->Handle(), &stmt, svcCtx_->ErrorHandle(), text.Data(), text.Size(),
                                         nullptr, 0, nativeSyntax, oci::ModeDefault);
    if (stmt) SetStmt(stmt, FromCache);
    return status;
}

void TOraCursor::AdoptStmt(void* stmt, bool isBorrowed) {
    // FreeCursor resets svcCtx_, so a second reference carries the context over to the adopted
    // handle.
    TSvcCtxRef svcCtx = svcCtx_;
    FreeCursor();
    svcCtx_ = std::move(svcCtx);
    stmt_ = stmt;
    origin_ = isBorrowed ? Borrowed : Allocated;
}

void TOraCursor::SetPrefetchRows(uint32_t rows) {
    if (rows == prefetchRows_) return;
    prefetchRows_ = rows;
    if (!stmt_) return;
    svcCtx_->Check(
        svcCtx_->API.OCIAttrSet1(stmt_, oci::HandleStmt, &rows, 0, oci::AttrPrefetchRows, svcCtx_->ErrorHandle()));
}

void TOraCursor::FreeStmt() noexcept {
    if (!stmt_) return;
    try {
        auto call = svcCtx_->Lock();  // the session notes what it has to close on the server
        if (origin_ == Allocated) {
            svcCtx_->API.OCIHandleFree(stmt_, oci::HandleStmt);
        } else if (origin_ == FromCache && svcCtx_->Handle()) {  // else it went with the session
            svcCtx_->API.OCIStmtRelease(stmt_, svcCtx_->ErrorHandle(), nullptr, 0, oci::ModeDefault);
        }
    } catch (...) {
        // The server forgets the cursor with the session.
    }
    // A borrowed handle gets here without any call; its owner still has to free it.
    stmt_ = nullptr;
}

void TOraCursor::FreeCursor() noexcept {
    FreeStmt();
    svcCtx_.reset();
    RowCount = 0;
}

}  // namespace lumaris
