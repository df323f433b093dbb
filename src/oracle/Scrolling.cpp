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

void TOCIRecordSet::InitData() {
    here_ = {};
    TQVRecordSet::InitData();
}

// Rows in place of those that are here, which stay when there are no others. With changes that
// wait they stay anyway: REQUIRES then that the new rows are next to them.
bool TOCIRecordSet::FetchWindow(int32_t first, int32_t count) {
    const int32_t known = GetRecordCount();
    const bool stay = HasChanges(), inFront = stay && first < here_.First;
    scrollTo_ = {first, std::min(count, FetchRows())};
    if (!TQVRecordSet::Fetch(inFront)) return false;
    if (stay) {
        here_ = {std::min(here_.First, scrollTo_.First), here_.Count + scrollTo_.Count};
    } else {
        here_ = scrollTo_;
        list_->SetPlace(here_.First - 1, known);
    }
    return true;
}

bool TOCIRecordSet::Fetch(bool fetchBack) {
    if (!IsScrollable()) return TQVRecordSet::Fetch(fetchBack);
    if (!fetchBack) return FetchWindow(here_.End(), FetchRows());
    const int32_t before = here_.First - 1;
    return before > 0 && FetchWindow(std::max(before - FetchRows() + 1, 1), before);
}

uint32_t TOCIRecordSet::FetchScrolled() {
    const bool toLast = scrollTo_.First == LastRow;
    const uint32_t count = toLast ? Command().ScrollRows(1, foLast, 0)
                                  : Command().ScrollRows(uint32_t(scrollTo_.Count), foAbsolute, scrollTo_.First);
    if (toLast && count) scrollTo_.First = int32_t(Command().GetCurrentRow());
    scrollTo_.Count = int32_t(count);
    return count;
}

// Where changes wait, whatever lies between them and the row comes too. False when they don't:
// then one fetch is enough.
bool TOCIRecordSet::ComesTo(int32_t row) {
    if (!HasChanges()) return false;
    while (row < here_.First && row != LastRow && FetchBlock(true)) {}
    while ((row >= here_.End() || row == LastRow) && FetchBlock(false)) {}
    return true;
}

void TOCIRecordSet::SetToBegin() {
    if (IsScrollable() && here_.First > 1 && !ComesTo(1)) FetchWindow(1, FetchRows());
    TQVRecordSet::SetToBegin();
}

void TOCIRecordSet::SetToEnd() {
    if (IsScrollable() && GetLastItem() && !ComesTo(LastRow)) FetchWindow(LastRow, 1);
    TQVRecordSet::SetToEnd();
}

void TOCIRecordSet::SetRecNo(int32_t number) {
    if (IsScrollable() && number > 0 && (number < here_.First || number >= here_.End()) && !ComesTo(number)) {
        FetchWindow(std::max(number - FetchRows() / 2, 1), FetchRows());
        if (number >= here_.End()) return;
    }
    TQVRecordSet::SetRecNo(number);
}

// A row that has left the memory can be fetched again.
bool TOCIRecordSet::BookmarkValid(const TRecBookmark* bookmark) {
    if (!IsScrollable()) return TQVRecordSet::BookmarkValid(bookmark);
    return bookmark && bookmark->Order > 0 && bookmark->Order <= GetRecordCount();
}

}  // namespace lumaris
