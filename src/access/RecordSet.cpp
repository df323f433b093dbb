/*
 * Executes a command and collects its rows, block by block, in the record cache. Opening runs from
 * InternalOpen through ExecuteAndFetch to FetchBlock, which asks BeforeFetch, lets Fetch fill and
 * link one block, and then tells the listeners. The command's cursor state decides whether more
 * rows can come. Event handlers may close or reopen the rows at many of these steps, so a method
 * takes a mark of rows_ before calling out and leaves the rows alone afterwards if the mark is no
 * longer current.
 */
#include "access/RecordSet.h"

#include <algorithm>
#include <cstring>

#include "access/Connection.h"
#include "access/Messages.h"

namespace lumaris {

// Bases are initialized before members, so TFieldOrigins gets its reference while the parameter
// still owns the command. The later move into command_ doesn't change the object's address.
TQVRecordSet::TQVRecordSet(std::unique_ptr<TQVCommand> command, const TTypeRules& rules)
    : TMemData(rules), TFieldOrigins(*command, *this), command_(std::move(command)) {}

// Life

void TQVRecordSet::Prepare() {
    if (Prepared()) return;
    TMemData::Prepare();
    if (!NeedsDescribeOnPrepare()) return;
    try {
        // If describing fails, the preparation is undone, as otherwise the next Prepare would
        // return at once and leave the fields undescribed.
        InitFields();
    } catch (...) {
        Unprepare();
        throw;
    }
}

void TQVRecordSet::ClearFields() {
    ForgetOrigins();
    TMemData::ClearFields();
}

void TQVRecordSet::CheckFieldDescs() {
    // Without preparation the fields are described again even if some are known.
    if (!Prepared() || NeedDescribeFields()) InitFields();
}

void TQVRecordSet::InternalOpen(bool reopen) {
    fetchCanceled_ = false;
    const TEpoch::TMark mark = rows_.Mark();
    // Listeners hear nothing once a handler has closed or reopened the rows, since the result
    // would belong to an opening that is over.
    auto tell = [&](bool succeeded) {
        if (OnAfterExecFetch && mark.IsCurrent()) OnAfterExecFetch(succeeded);
    };
    try {
        // The inner try reports a failed execution or fetch. The outer one also catches what the
        // OnAfterExecFetch handler raises, so an error there undoes the opening in the same way.
        try {
            ExecuteAndFetch(reopen);
        } catch (...) {
            tell(false);
            throw;
        }
        tell(true);
    } catch (...) {
        // With an outdated mark the command's state belongs to whoever closed or reopened the
        // rows, and must not be reset here.
        if (!mark.IsCurrent()) throw;
        if (!Prepared()) InternalUnprepare();
        if (command_->GetCursorState() > csExecuting) command_->SetCursorState(Prepared() ? csPrepared : csInactive);
        throw;
    }
}

void TQVRecordSet::ExecuteAndFetch(bool reopen) {
    const TEpoch::TMark mark = rows_.Mark();
    ExecuteCommand(command_->BatchIters, command_->BatchOffset);
    if (!mark.IsCurrent()) return;
    if (!reopen) CheckFieldDescs();
    if (fetchAll_) FetchAll();
    else FetchBlock(false);
}

void TQVRecordSet::ExecuteCommand(int32_t iters, int32_t offset) {
    const TParamDescs& params = command_->Params();
    // Parameter arrays are recognized by the first parameter alone: if it has more than one item,
    // even the default call with 1 and 0 goes to ExecuteBatch.
    if (iters != 1 || offset != 0 || (!params.IsEmpty() && params[0].GetArraySize() > 1)) {
        command_->ExecuteBatch(iters, offset);
    } else {
        command_->BatchIters = 1;
        command_->BatchOffset = 0;
        command_->Execute();
    }
    // Cleared again after executing, so a BreakFetch that came while the statement ran doesn't
    // stop the fetch that follows.
    fetchCanceled_ = false;
}

void TQVRecordSet::InternalClose() { FreeFetchBuffer(); }

// Executes again and keeps the described fields.
void TQVRecordSet::Reopen() {
    if (IsAttached()) return;
    if (IsFullReopen() || !Active()) return TMemData::Reopen();
    if (command_->GetCursorState() > csPrepared) command_->SetCursorState(csPrepared);
    FreeData();
    // Taken after FreeData, so that it covers what OnReopen and the new opening do. If either
    // closes the rows, the remaining steps are left out.
    const TEpoch::TMark mark = rows_.Mark();
    if (OnReopen) OnReopen();
    if (mark.IsCurrent()) InternalOpen(true);
    if (mark.IsCurrent()) SettleRecords();
}

// Fetching

bool TQVRecordSet::FetchedAll() const {
    // An inactive cursor counts as finished too: there is nothing it could fetch from.
    TCursorState state = command_->GetCursorState();
    return state == csInactive || state == csFetched;
}

void TQVRecordSet::FetchAll() {
    while (FetchBlock(false)) {}
}

bool TQVRecordSet::BeforeFetch() {
    if (fetchCanceled_) throw EError("Query opening was canceled during data fetching");
    bool cancel = false;
    const TEpoch::TMark mark = rows_.Mark();
    if (OnBeforeFetch) OnBeforeFetch(cancel);
    if (!mark.IsCurrent()) return false;
    // Read after the event, because the handler may have changed it. On a cancel, csFetched makes
    // FetchedAll true, and later calls of FetchBlock don't ask again.
    const TCursorState state = command_->GetCursorState();
    if (cancel && (state == csFetching || state == csFetchingAll)) command_->SetCursorState(csFetched);
    return !cancel && state != csInactive;
}

void TQVRecordSet::AfterFetch() {
    if (OnAfterFetch) OnAfterFetch();
    // Walks a copy, since a handler may close views and so change the list. A view that is no
    // longer in the real list may be gone, and its pointer must not be followed.
    for (TData* view : std::vector(attachedDatas_)) {
        if (std::ranges::find(attachedDatas_, view) == attachedDatas_.end()) continue;  // a handler closed it
        if (auto* rows = dynamic_cast<TQVRecordSet*>(view); rows && rows->OnDataChanged) rows->OnDataChanged();
    }
}

bool TQVRecordSet::FetchBlock(bool fetchBack) {
    // A view has no cursor to read from; the record set it is attached to fetches for both.
    if (parent_) return static_cast<TQVRecordSet*>(parent_)->FetchBlock(fetchBack);
    if (fetchBack && !CanFetchBack()) return false;
    if (!active_ && !opening_) return false;  // closed by a handler
    bool fetched = false;
    const TEpoch::TMark mark = rows_.Mark();
    if (!FetchedAll()) {
        const bool goesOn = BeforeFetch();
        try {
            if (goesOn) fetched = Fetch(fetchBack);
        } catch (...) {
            if (!mark.IsCurrent()) throw;
            (fetchBack ? bof_ : eof_) = true;
            AfterFetch();
            throw;
        }
        if (goesOn && mark.IsCurrent()) AfterFetch();
        if (!mark.IsCurrent()) return false;
    }
    if (UnprepareAfterFetch() && Prepared() && command_->GetCursorState() == csFetched) {
        // Unpreparing the command directly, not through Unprepare, leaves the field descriptions
        // in place. The statement type is carried across, and prepared_ has to be cleared by hand.
        TParsedSQLType type = command_->ParsedSQLType;  // the fields stay in use
        InternalUnprepare();
        command_->ParsedSQLType = type;
        prepared_ = false;
    }
    return fetched;
}

bool TQVRecordSet::Fetch(bool fetchBack) {
    if (command_->GetCursorState() < csFetching) command_->SetCursorState(csFetching);

    TBlockManager& blocks = BlockMan();
    TBlock* block = blocks.AllocBlock(uint32_t(fetchRows_));
    if (HasComplexFields()) {
        for (const auto& field : FieldDescs()) {
            // An undefined address in a slot would be taken for a value when the block is freed
            // after an error, so these slots are emptied in each record before anything can fail.
            if (!field->IsByRef || !field->InRecord()) continue;
            uint8_t* slot = field->Value(blocks.Record(block, 0));
            for (uint32_t i = 0; i < block->ItemCount; ++i, slot += blocks.ItemSize()) Store<void*>(slot, nullptr);
        }
    }
    uint32_t count = 0;
    const TEpoch::TMark mark = rows_.Mark();
    // From here on FreeData can free the block if a handler closes the rows. That is why an
    // outdated mark below leaves without touching it.
    fetched_ = block;
    try {
        for (uint32_t i = 0; changesOffset_ && i < block->ItemCount; ++i) ClearChanges(blocks.Record(block, i));
        InitFetchedBlock(block);
        count = FetchRowsInto(block);
        if (!mark.IsCurrent()) return false;
        if (count) ProcessFetchedBlock(block, count);
    } catch (...) {
        if (mark.IsCurrent()) FreeFetched();
        throw;
    }
    // The exchange hands the block to the cache and clears fetched_ in one step, so that
    // FreeFetched can't free linked records.
    if (count) LinkBlock(std::exchange(fetched_, nullptr), count, fetchBack, KeepsOneBlock());
    else FreeFetched();
    if (!count || FetchedAll()) FreeFetchBuffer();
    return count != 0;
}

void TQVRecordSet::FreeFetched() {
    TBlock* block = std::exchange(fetched_, nullptr);
    if (!block) return;
    FreeBlockValues(block);
    BlockMan().FreeBlock(block);
}

void TQVRecordSet::FreeData() {
    FreeFetched();
    TMemData::FreeData();
}

void TQVRecordSet::SetFetchRows(int32_t rows) {
    // 0 becomes 1 and 100000 becomes 65535. The buffer is given back before the count changes, as
    // it may have been made for the old one.
    rows = std::clamp(rows, 1, 65535);
    if (rows == fetchRows_) return;
    FreeFetchBuffer();
    fetchRows_ = rows;
}

// Changed fields

void TQVRecordSet::InitRecordSize() {
    TMemData::InitRecordSize();
    // The bits begin where the record ended so far, so the offset is taken before the size grows.
    // 20 fields add (20 / 16 + 1) * 2 = 4 bytes, or 32 bits. There is at least one bit more than
    // fields, which leaves room for numbers from 0 up to the count.
    changesOffset_ = trackFieldChanges_ ? recordSize_ : 0;
    if (trackFieldChanges_) recordSize_ += int32_t(FieldDescs().size() / 16 + 1) * 2;
}

void TQVRecordSet::ClearChanges(uint8_t* record) const {
    if (changesOffset_) std::memset(record + changesOffset_, 0, size_t(recordSize_ - changesOffset_));
}

void TQVRecordSet::InitRecord(uint8_t* record) {
    TMemData::InitRecord(record);
    ClearChanges(record);
}

bool TQVRecordSet::GetChanged(const TFieldDesc& field, const uint8_t* record) {
    // Field 10 has bit 2 of the second byte: 10 / 8 = 1 and 10 % 8 = 2.
    return changesOffset_ && record[changesOffset_ + field.FieldNo / 8] >> field.FieldNo % 8 & 1;
}

void TQVRecordSet::SetChanged(const TFieldDesc& field, uint8_t* record, bool isChanged) {
    if (!changesOffset_) return;
    uint8_t& bits = record[changesOffset_ + field.FieldNo / 8];
    const int bit = 1 << field.FieldNo % 8;
    bits = uint8_t(isChanged ? bits | bit : bits & ~bit);
}

// Moving, sorting and filtering

void TQVRecordSet::GetPriorRecord(uint8_t* record) {
    if (!uniDirectional_) return TMemData::GetPriorRecord(record);
    currentItem_ = nullptr;
    bof_ = true;
}

void TQVRecordSet::SortItems() {
    if (KeepsOneBlock()) return;
    // Sorting needs every row, as blocks that came later would not be in order. With one block
    // kept there is nothing whole to sort.
    if (!IndexFields().empty()) FetchAll();
    TMemData::SortItems();
}

void TQVRecordSet::FilterUpdated() {
    TCursorState state = command_->GetCursorState();
    // While the cursor can still deliver rows, the end isn't final: a later block may hold rows
    // that pass the new filter. The value is worked out first because the base method may change
    // eof_.
    bool atEnd = eof_ && !(state >= csOpen && state <= csFetchingAll);
    TMemData::FilterUpdated();
    eof_ = atEnd;
}

void TQVRecordSet::CheckIndexFieldNames() {
    if (uniDirectional_) throw EError("IndexFieldNames must be empty when UniDirectional is True");
}

void TQVRecordSet::InitSortColumn(TSortColumn& column) {
    if (TQVConnection* connection = command_->GetConnection()) column.SortType = TSortType(connection->SortType);
}

bool TQVRecordSet::GetConvertEOL() const {
    TQVConnection* connection = command_->GetConnection();
    return connection && connection->ConvertLineBreaks;
}

// Properties

void TQVRecordSet::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropUniDirectional:
            uniDirectional_ = value.AsBool();
            // This also overrides a locked FetchAll, and switching UniDirectional off doesn't
            // bring the old value back.
            if (uniDirectional_) fetchAll_ = false;
            break;
        case PropFetchRows: SetFetchRows(value.AsInt32()); break;
        case PropFetchAll:
            if (!fetchAllLocked_) fetchAll_ = value.AsBool() && !uniDirectional_;
            break;
        case PropLongStringsAsString: LongStringsAsString = value.AsBool(); break;
        case PropInlineStrings: InlineStrings = value.AsBool(); break;
        case PropIndexFieldNames: SetIndexFieldNames(value.AsText()); break;
        case PropFetchAllLocked: fetchAllLocked_ = value.AsBool(); break;
        case PropTrackFieldChanges: trackFieldChanges_ = value.AsBool(); break;
        case PropOption85: option85_ = value.AsBool(); break;
        case PropOption41:
        case PropOption42:
        case PropOption89:
        case PropOption90: break;
        default:
            if (!SetOriginsProp(code, value)) RaiseInvalidProp("TQVRecordSet.SetProp", code);
            // Open rows already carry field details that depend on the updating table, so these
            // are filled in again.
            if (code == PropUpdatingTable && Active()) FillExtFieldsInfo();
    }
}

TVariant TQVRecordSet::GetProp(int code) {
    switch (code) {
        case PropFetchAll: return fetchAll_;
        case PropTrackFieldChanges: return trackFieldChanges_;
        case PropOption85: return option85_;
        default:
            if (std::optional<TVariant> value = GetOriginsProp(code)) return *value;
            RaiseInvalidProp("TQVRecordSet.GetProp", code);
    }
}

}  // namespace lumaris
