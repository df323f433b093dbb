// Queries that are read in both directions, by way of a client library. One block of rows is in
// memory; its records bear the numbers of their rows, so that a place far away costs one fetch.

#include <algorithm>

#include "oracle/Connection.h"
#include "oracle/RecordSet.h"

namespace lumaris {

bool TOCIRecordSet::IsScrollable() const {
    const TOCICommand& command = Command();
    return command.Scrollable && command.SQLType() == SqlSelect && command.IsOwnCursor() && command.Connection() &&
           !command.Connection()->Direct;
}

int32_t TOCIRecordSet::NumberOfRow(const TItem* item) const { return item ? item->Order + recordNo_ : 0; }

// Rows in place of those that are here, which stay when there are no others.
bool TOCIRecordSet::FetchWindow(int32_t first, int32_t count) {
    const int32_t known = recordCount_;
    scrollTo_ = {first, std::min(count, FetchRows())};
    if (first != LastRow) recordCount_ = first - 1;
    bool fetched = false;
    try {
        fetched = TQVRecordSet::Fetch();
    } catch (...) {
        recordCount_ = known;
        throw;
    }
    recordCount_ = std::max(known, recordCount_);
    return fetched;
}

bool TOCIRecordSet::Fetch() {
    if (!IsScrollable()) return TQVRecordSet::Fetch();
    return FetchWindow(NumberOfRow(GetLastItem()) + 1, FetchRows());
}

bool TOCIRecordSet::FetchBlock(bool fetchBack) {
    if (!fetchBack || !IsScrollable()) return TQVRecordSet::FetchBlock(fetchBack);
    const int32_t before = NumberOfRow(GetFirstItem()) - 1;
    return before > 0 && FetchWindow(std::max(before - FetchRows() + 1, 1), before);
}

uint32_t TOCIRecordSet::FetchScrolled() {
    const auto [first, count] = scrollTo_;
    if (first != LastRow) return Command().ScrollRows(uint32_t(count), foAbsolute, first);
    uint32_t fetched = Command().ScrollRows(1, foLast, 0);
    if (fetched) recordCount_ = int32_t(Command().GetCurrentRow()) - 1;
    return fetched;
}

void TOCIRecordSet::SetToBegin() {
    if (IsScrollable() && NumberOfRow(GetFirstItem()) > 1) FetchWindow(1, FetchRows());
    TQVRecordSet::SetToBegin();
}

void TOCIRecordSet::SetToEnd() {
    if (IsScrollable() && GetLastItem()) FetchWindow(LastRow, 1);
    TQVRecordSet::SetToEnd();
}

void TOCIRecordSet::SetRecNo(int32_t number) {
    if (IsScrollable() && number > 0 && (number < NumberOfRow(GetFirstItem()) || number > NumberOfRow(GetLastItem()))) {
        FetchWindow(std::max(number - FetchRows() / 2, 1), FetchRows());
        if (number > NumberOfRow(GetLastItem())) return;
    }
    TQVRecordSet::SetRecNo(number);
}

// A row that has left the memory can be fetched again.
bool TOCIRecordSet::BookmarkValid(const TRecBookmark* bookmark) {
    if (!IsScrollable()) return TQVRecordSet::BookmarkValid(bookmark);
    return bookmark && bookmark->Order > 0 && bookmark->Order <= GetRecordCount();
}

// --- The command's part ---

uint32_t TOCICommand::ScrollRows(uint32_t rows, TFetchOrientation orientation, int32_t offset) {
    CheckActive();
    int32_t status;
    {
        auto lock = svcCtx_->Lock();
        TCallWatch watch(*oraConnection_, CallTimeout);
        status = svcCtx_->API.OCIStmtFetch2(cursor_->GetOCIStmt(), svcCtx_->ErrorHandle(), rows, orientation, offset,
                                            oci::ModeDefault);
    }
    if (status != oci::NoData) Check(status);
    SetCursorState(csFetching);  // there is always a way back
    return StmtAttr(oci::AttrRowsFetched);
}

uint32_t TOCICommand::GetCurrentRow() { return StmtAttr(oci::AttrCurrentPosition); }

}  // namespace lumaris
