// Index fields and the order of the records. Sorting relinks items and moves no record.
#include <algorithm>

#include "memdata/BoolParser.h"
#include "memdata/Comparison.h"
#include "memdata/MemData.h"

namespace lumaris {
namespace {

[[noreturn]] void Malformed() { throw EError("Invalid IndexFieldNames format!"); }

bool IsQuoted(std::string_view name) {
    return name.size() > 2 && name.front() == name.back() && (name.front() == '\'' || name.front() == '"');
}

}  // namespace

// The new names are stored before they are parsed, so after a failure the same names are not
// skipped but tried again. Without field descriptions they are not parsed yet.
void TMemData::SetIndexFieldNames(std::string_view names) {
    if (names == indexFieldNames_ && !indexFieldsFailed_) return;
    indexFieldNames_ = names;
    if (!FieldDescs().empty()) UpdateIndexFields();
    if (Active()) SortItems();
}

void TMemData::ClearIndexFields() { indexFields_->clear(); }

void TMemData::UpdateIndexFields() {
    ClearIndexFields();
    if (Trim(indexFieldNames_).empty()) {
        indexFieldsFailed_ = false;
        return;
    }
    // Stays set until the parse has come to its end. Columns gather in a local vector, so a throw
    // leaves indexFields_ empty rather than half filled.
    indexFieldsFailed_ = true;
    CheckIndexFieldNames();

    std::vector<TSortColumn> columns;
    TBoolParser lexer(indexFieldNames_);
    lexer.QuotedString = true;
    std::string_view lexem;
    // The loop header has no step, because the inner loop has already read the separator or the
    // end into `code`. Empty entries are skipped, so "A;;B" gives two columns.
    for (int code = lexer.GetNext(lexem); code != lcEnd;) {
        if (code == scSemicolon || code == scComma) {
            code = lexer.GetNext(lexem);
            continue;
        }
        std::string name;
        if (code == scOpenSquare) name = lexer.ReadBracketedName();
        else if (code == lcIdent || code == lcNumber || code == lcString || code >= blAnd) name = lexem;
        else Malformed();

        TSortColumn column;
        column.FieldDesc = FindField(name);
        if (!column.FieldDesc && IsQuoted(name))
            column.FieldDesc = FindField(std::string_view(name).substr(1, name.size() - 2));
        if (!column.FieldDesc) throw EError(Format("Field %s not found", name));
        InitSortColumn(column);

        bool hasOrder = false, hasType = false;
        // At most one order and one type, in either sequence: "Name DESC CIS" is descending and
        // case-insensitive, "Name ASC DESC" throws. What is not given stays as InitSortColumn set
        // it.
        while ((code = lexer.GetNextWithoutKeywords(lexem)) != lcEnd && code != scSemicolon && code != scComma) {
            const std::string word = AsciiUpper(lexem);
            const bool isOrder = word == "ASC" || word == "DESC",
                       isType = word == "CS" || word == "CIS" || word == "BIN";
            if (code != lcIdent || !(isOrder || isType) || (isOrder ? hasOrder : hasType)) Malformed();
            (isOrder ? hasOrder : hasType) = true;
            if (isOrder) column.DescendingOrder = word == "DESC";
            else column.SortType = word == "CS" ? stCaseSensitive : word == "CIS" ? stCaseInsensitive : stBinary;
        }
        columns.push_back(column);
    }
    *indexFields_ = std::move(columns);
    indexFieldsFailed_ = false;
}

// The first column that differs decides; 0 means equal in all of them. Calculated values are
// worked out only when such a column is reached, and in two buffers, as both records are needed at
// once.
int TMemData::CompareRecords(uint8_t* record1, uint8_t* record2) {
    uint8_t *calculated1 = nullptr, *calculated2 = nullptr;
    for (const TSortColumn& column : IndexFields()) {
        uint8_t *left = record1, *right = record2;
        if (column.FieldDesc->FieldDescKind == fdkCalculated) {
            if (!calculated1) {
                calculated1 = CalcBuffer(calcRecBuf_, record1);
                calculated2 = CalcBuffer(calcRecBuf2_, record2);
            }
            left = calculated1;
            right = calculated2;
        }
        if (const int order = CompareFields(*this, left, right, *column.FieldDesc, GetSortCompareOptions(column)))
            return column.DescendingOrder ? -order : order;
    }
    return 0;
}

void TMemData::SortItems() {
    if (!GetFirstItem() || (IndexFields().empty() && !origOrderSaved_)) return;

    std::vector<TItem*> items;
    for (TItem* item = GetFirstItem(); item; item = Next(item)) items.push_back(item);
    if (!origOrderSaved_) {
        // Saved only at the first sort, while the records still stand in their original order.
        // Places begin at 1, so that 0 can mean none.
        for (size_t i = 0; i < items.size(); ++i) BlockMan().Extra(items[i]).OrigOrder = int32_t(i) + 1;
        origOrderSaved_ = true;
    }
    if (IndexFields().empty()) {
        // Records that came after the first sort have no place of their own: they go last.
        const auto place = [&](TItem* item) { return uint32_t(BlockMan().Extra(item).OrigOrder) - 1; };
        // An OrigOrder of 0 turns into 4294967295 after the subtraction and so sorts behind all
        // saved places. The stable sort keeps such records in their present order.
        std::stable_sort(items.begin(), items.end(), [&](TItem* a, TItem* b) { return place(a) < place(b); });
        origOrderSaved_ = false;
    } else {
        std::stable_sort(items.begin(), items.end(),
                         [&](TItem* a, TItem* b) { return CompareRecords(a->Record(), b->Record()) < 0; });
    }
    // The links are touched only here, so a comparison that throws leaves the list as it was.
    list_->Reorder(items);
}

// Takes one record to its place among the others, which are sorted. It stops at its
// equals.
void TMemData::MoveSortedItem(TItem* item) {
    if (IndexFields().empty()) return;
    TItem* next = Next(item);
    while (next && CompareRecords(item->Record(), next->Record()) > 0) next = Next(next);
    // Nothing smaller follows, so look in front. With keys 1, 3, 5, a 3 changed to 9 passes the 5
    // and goes to the end; changed to 0 it stays here, passes the 1 and goes to the start.
    if (next == Next(item)) {
        TItem* before = Prev(item);
        while (before && CompareRecords(item->Record(), before->Record()) < 0) before = Prev(before);
        // Already in place: leaving the list alone spares its numbers.
        if (before == Prev(item)) return;
        next = before ? Next(before) : GetFirstItem();
    }
    list_->Remove(item);
    list_->Insert(item, next);
}

}  // namespace lumaris
