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
        svcCtx_->Check(svcCtx_->API.OCIHandleAlloc(svcCtx_->EnvHandle(), &stmt_, oci::HandleStmt, 0, nullptr));
        uint32_t rows = std::exchange(prefetchRows_, 0);
        SetPrefetchRows(rows);
    }
    return &stmt_;
}

void TOraCursor::AdoptStmt(void* stmt) {
    TSvcCtxRef svcCtx = svcCtx_;
    FreeCursor();
    svcCtx_ = std::move(svcCtx);
    stmt_ = stmt;
}

void TOraCursor::SetPrefetchRows(uint32_t rows) {
    if (rows == prefetchRows_) return;
    prefetchRows_ = rows;
    if (!stmt_) return;
    svcCtx_->Check(
        svcCtx_->API.OCIAttrSet1(stmt_, oci::HandleStmt, &rows, 0, oci::AttrPrefetchRows, svcCtx_->ErrorHandle()));
}

void TOraCursor::FreeCursor() noexcept {
    if (stmt_) {
        try {
            svcCtx_->API.OCIHandleFree(stmt_, oci::HandleStmt);
        } catch (...) {
            // The server forgets the cursor with the session.
        }
        stmt_ = nullptr;
    }
    svcCtx_.reset();
}

}  // namespace lumaris
