// How a statement runs: which calls it takes, and how rows reach the caller.
#include <algorithm>

#include "oranet/BindValues.h"
#include "oranet/Statement.h"
#include "oranet/StatementOptions.h"
#include "oranet/ValueTypes.h"

namespace lumaris {

using namespace oci;

void TNetStmt::Attach() {
    connection_ = SvcCtx->ConnectionRef();
    connection_.Get().CheckConnected();
    // A cursor of another logon, which goes back there.
    if (result_.Cursor.Id && result_.Cursor.SvcCtx() != SvcCtx) {
        // The number means something only to the logon that opened the cursor, so it is closed
        // there and not through SvcCtx.
        if (result_.Cursor.SvcCtx()) result_.Cursor.Logon->CloseCursor(result_.Cursor.Id);
        result_.Cursor = {};
        // The columns were described for the cursor given up, so they go with it.
        columns_.Clear();
        columns_.Expire();
    }
}

// ---------------------------------------------------------------- execute

int32_t TNetStmt::Execute(TNetErrorHandle* error, uint32_t iterations, uint32_t rowOffset, uint32_t mode) {
    return Guard(error, [&] {
        // Zero iterations, as OCI callers give for a query without an immediate fetch, still mean
        // one execution, and the offset is then ignored.
        iterations_ = iterations ? iterations : 1;
        rowOffset_ = iterations ? rowOffset : 0;
        fetchedRows_ = 0;
        // An empty range succeeds without a call; past this point ExecuteRows is at least 1.
        if (rowOffset_ >= iterations_) return int32_t(Success);
        return Run(error, mode);
    });
}

int32_t TNetStmt::Run(TNetErrorHandle* error, uint32_t mode) {
    constexpr uint32_t CommandSelect = 3;
    Attach();
    DropImplicitResults();
    bindIndex_ = rowOffset_;
    // Output binds are stored from rowOffset_ on. No caller waits for rows yet, so those that come
    // with the execution are kept for Fetch.
    rows_.Begin(rowOffset_, 0);
    rows_.DropWaiting();
    deferredStatus_ = Success;
    needsDescribe_ = false;
    for (const auto& bind : binds_) {
        // All binds are checked before anything is written to the connection.
        CheckBindValues(*SvcCtx, *bind, rowOffset_, iterations_, IsPlSql());
        // If a bind was announced with 100 bytes and its buffer now needs 200, the short
        // re-execution won't do: the metadata must be sent again.
        if (AnnounceType(SvcCtx->Agreed(), *bind, IsPlSql()).MaxLength != bind->DataSize) bindsUnchanged_ = false;
    }

    uint32_t options = OptExecute;
    if (mode & ModeCommitOnSuccess) options |= OptCommit;
    if (mode & ModeBatchErrors) options |= OptBatchErrors;
    bool combined = SvcCtx->IsLevel8OrAbove();
    // Queries have a setting of their own, and so have DDL and statements of unknown type. DML and
    // blocks go by the server's level.
    if (type_ == StmtSelect) combined = SvcCtx->UseOneCallQuery();
    if (type_ == StmtUnknown || (type_ >= StmtCreate && type_ <= StmtAlter)) combined = SvcCtx->UseOneCallStatement();

    int32_t status = combined ? RunCombined(error, options) : RunSeparate(error, options);
    if (status == Error) rows_.DropWaiting();
    if (status != Success) return status;
    state_ = StateExecuted;
    // The server's answer decides here and not type_, so a query that TypeOfWord didn't recognize
    // gets its columns too.
    if (result_.SqlCommand != CommandSelect) {
        columns_.Clear();
        return status;
    }
    // A combined call usually brings the description along. If not, the cursor is described by its
    // number, without the text.
    return columns_.IsCurrent() ? status : DescribeColumns(error, false);
}

int32_t TNetStmt::RunCombined(TNetErrorHandle* error, uint32_t options) {
    mode_ = TCallMode::Combined;
    // The reply of a query brings its first rows, unless the server has to convert them.
    bool bringsRows = type_ == StmtSelect && CanPrefetch() && !NeedsRedefine();
    if (bringsRows) options |= OptFetch;

    // A block runs once for each array position, and the last run commits.
    uint32_t runs = IsPlSql() ? ExecuteRows() : 1;
    const uint32_t commit = options & OptCommit;
    // Taken out here and put back for the last run, so if a run fails, the earlier ones haven't
    // been committed by this option.
    options -= commit;
    int32_t status = Success;
    for (; runs > 0 && (status == Success || status == SuccessWithInfo); --runs) {
        if (runs == 1) options |= commit;
        // Directions left from the run before would make WriteBindRows leave out the output binds.
        bindDirections_.clear();
        if (!result_.Cursor.Parsed) {
            // A cursor that isn't parsed is given up. The request then carries number 0, and the
            // reply brings the new one.
            if (result_.Cursor.Id && result_.Cursor.SvcCtx()) result_.Cursor.Logon->CloseCursor(result_.Cursor.Id);
            result_.Cursor = {};
            WriteExecute(options | OptParse, true, false, true);
        } else if (bringsRows || !bindsUnchanged_ || !defines_.empty() || options & OptBatchErrors) {
            // Where defines are sent, each column needs one, and the rows of the reply are read by
            // the plan made here, as it may come without a description.
            if (bringsRows) CompleteDefines();
            PlanColumns();
            WriteExecute(options, false, WantsLobPrefetch(), true);
        } else {
            WriteReexecute(options);
        }
        status = ReadReply(error);
        // From now on the server knows the text and the metadata, so the next run may do without
        // them.
        if (result_.Cursor.Id > 0 && status != Error) result_.Cursor.Parsed = bindsUnchanged_ = true;
        rows_.Finish(*SvcCtx);
    }
    // If 3 rows come where 10 were asked for, the reply already says NoData. The execution itself
    // succeeded, so the end is kept back until Fetch has delivered the rows.
    if (bringsRows && (status == Success || status == NoData)) {
        Defer(error, status);
        status = Success;
    }
    return status;
}

int32_t TNetStmt::RunSeparate(TNetErrorHandle* error, uint32_t options) {
    // A cursor parsed by a combined call is parsed anew when the calls are separate.
    if (mode_ != TCallMode::Separate) result_.Cursor.Parsed = false;
    mode_ = TCallMode::Separate;
    bindDirections_.clear();
    // Old servers, and queries on any, need an open cursor before the parse. Others start with
    // number 0 and get theirs with the reply.
    if (!result_.Cursor.Id && (!SvcCtx->IsLevel8OrAbove() || type_ == StmtSelect))
        if (int32_t status = OpenCursor(error)) return status;
    // The values of a block aren't in this request; ReadBindDirections sends them while the reply
    // is read.
    WriteExecute(result_.Cursor.Parsed ? options : options | OptParse, !result_.Cursor.Parsed, false, true);
    int32_t status = ReadReply(error);
    if (result_.Cursor.Id > 0 && status != Error) result_.Cursor.Parsed = true;
    rows_.Finish(*SvcCtx);
    return status;
}

int32_t TNetStmt::OpenCursor(TNetErrorHandle* error) {
    WriteOpenCursor();
    return ReadCursorReply(error);
}

// ---------------------------------------------------------------- describe

int32_t TNetStmt::Describe(TNetErrorHandle* error) {
    return Guard(error, [&] {
        Attach();
        int32_t status = Success;
        // Below level 5 the describe call takes no text, so the server must have a cursor with the
        // parsed statement first.
        if (SvcCtx->Agreed().TTCLevel < 5) {
            if (!result_.Cursor.Id) status = OpenCursor(error);
            if (status == Success && !sql_.empty() && !needsDescribe_) {
                mode_ = TCallMode::Separate;
                WriteExecute(OptParse, true, false, false);
                status = ReadReply(error);
            }
        }
        if (status == Success) status = DescribeColumns(error, true);
        if (status == Success) needsDescribe_ = false;
        return status;
    });
}

int32_t TNetStmt::DescribeColumns(TNetErrorHandle* error, bool sendText) {
    columns_.Clear();
    if (SvcCtx->Agreed().TTCLevel >= 5) {
        WriteDescribe98(sendText);
        return ReadDescribeReply(error);
    }
    int32_t status = Success;
    // The reply moves the position on: if a call at 1 leaves 33, the next asks from 33. The loop
    // ends when the position no longer grows, or on an error.
    for (uint32_t position = 1; position > 0 && status == Success;) {
        WriteDescribe43(position);
        uint32_t next = 0;
        status = ReadDescribeReply(error, &(next = position));
        position = next > position ? next : 0;
    }
    return status;
}

// ---------------------------------------------------------------- fetch

bool TNetStmt::CanPrefetch() const {
    // A single define of a long type turns this off for the whole statement. Places without a
    // define don't matter.
    return prefetchRows_ > 0 && std::none_of(defines_.begin(), defines_.end(),
                                             [](auto& define) { return define && IsLong(define->Buffers.DataType); });
}

// True when a define asks for something that only the server can make of its column.
bool TNetStmt::NeedsRedefine() const {
    // Before the first description there is nothing to compare the defines with.
    if (columns_.Empty()) return false;
    if (defines_.size() > columns_.Size()) return true;
    for (size_t i = 0; i < defines_.size(); ++i)
        if (defines_[i] && !ChooseDecoder(*SvcCtx, *defines_[i], columns_[i].DataType).Function) return true;
    return false;
}

// Has to run again whenever the columns, the defines, the mode or definesSent_ change, before any
// row is decoded.
void TNetStmt::PlanColumns() { rows_.Plan(*SvcCtx, columns_, defines_, mode_, definesSent_); }

int32_t TNetStmt::Fetch(TNetErrorHandle* error, uint32_t rows) {
    int32_t status = Guard(error, [&] {
        if (needsDescribe_)
            if (int32_t status = Describe(error)) return status;
        rows_.Begin(0, rows);
        int32_t status = FetchRows(error);
        // Counts the rows delivered, also when the status says that the data ended.
        fetchedRows_ += rows_.Position();
        return status;
    });
    // Any status but plain Success ends the fetching.
    if (status != Success) state_ = StateEndOfFetch;
    return status;
}

int32_t TNetStmt::FetchRows(TNetErrorHandle* error) {
    if (rows_.Waiting() && NeedsRedefine()) {
        // The rows that came with the execution can't serve these defines: once more,
        // without them. Callers who know of such defines ask for no rows ahead.
        uint32_t rows = rows_.End();
        uint32_t prefetch = std::exchange(prefetchRows_, 0);
        int32_t status = Run(error, ModeDefault);
        prefetchRows_ = prefetch;
        if (status != Success) return status;
        rows_.Begin(0, rows);
    }

    // Nothing is sent when the end or an error is already known, or when enough rows wait. With 30
    // waiting, a fetch of 10 needs no call.
    bool send = deferredStatus_ == Success && rows_.Waiting() < rows_.End();
    if (send) {
        // Must come before DeliverWaiting, since RowsToRequest takes off the waiting rows. For 100
        // wanted, 50 ahead and 30 waiting it asks for 120: 70 to fill the fetch and 50 to keep.
        WriteFetchRequest();
        Connection().FlushData();  // the server works while the waiting rows are decoded
    }
    // The request may have added defines or changed the mode, so the plan is made after it.
    PlanColumns();
    rows_.DeliverWaiting();
    // Read only after the waiting rows are delivered, which keeps the rows in order.
    if (send) Defer(error, ReadReply(error));
    rows_.Finish(*SvcCtx);
    // While rows are left, the end or error behind them isn't reported.
    if (rows_.Waiting()) return Success;
    if (send) return deferredStatus_;
    // An error from an earlier call waits if this fetch got all its rows: with 5 rows before the
    // error, a fetch of 5 succeeds and the next one fails. The end of data is told at once.
    return deferredStatus_ == Error && rows_.Position() == rows_.End() ? Success : DeferredStatus(error);
}

// A column that nobody asked for needs a define too, where defines are sent.
void TNetStmt::CompleteDefines() {
    for (size_t i = 0; i < std::max(defines_.size(), columns_.Size()); ++i) {
        if (i >= defines_.size()) defines_.resize(i + 1);
        // The filler takes the column's own type and size, so it asks for no conversion. Defines
        // beyond the last column stay without a type.
        if (!defines_[i]) {
            defines_[i] = std::make_unique<TNetParam>(this, "", true);
            if (i < columns_.Size()) {
                defines_[i]->Buffers.DataType = columns_[i].DataType;
                defines_[i]->Buffers.ValueSize = int32_t(columns_[i].DataSize);
            }
        }
        if (i < columns_.Size() && defines_[i]->TypeOid.empty()) defines_[i]->TypeOid = columns_[i].TypeOid;
    }
}

// Runs before CompleteDefines in some paths, so places without a define must be expected.
bool TNetStmt::WantsLobPrefetch() const {
    return std::ranges::any_of(defines_, [](auto& define) { return define && define->WantsLobPrefetch(); });
}

void TNetStmt::WriteFetchRequest() {
    // Fetching doesn't go through Attach, so a cursor of another service context is caught here.
    if (result_.Cursor.SvcCtx() != SvcCtx) throw EDBError(1001, "ORA-01001: invalid cursor\n");
    CompleteDefines();
    // The mode stays so until the next run sets it again; WriteExecute then uses function 71,
    // which carries the defines.
    if (mode_ == TCallMode::Combined && NeedsRedefine()) mode_ = TCallMode::Redefine;
    if (mode_ == TCallMode::Combined && !WantsLobPrefetch()) return WriteFetch();
    WriteExecute(OptFetch, false, true, false);
}

// Keeps how a call ended until the rows that it brought are delivered.
void TNetStmt::Defer(TNetErrorHandle* error, int32_t status) {
    deferredStatus_ = status;
    // Code and text are copied, because the handle may serve other calls before the error is due.
    // Without a handle only the status is kept.
    deferredCode_ = status == Error && error ? error->ErrorCode : 0;
    deferredText_ = status == Error && error ? error->ErrorText : "";
}

int32_t TNetStmt::DeferredStatus(TNetErrorHandle* error) {
    // The error may go to another handle than the one it came with. It isn't cleared, so later
    // fetches report it again until Run resets it.
    if (deferredStatus_ == Error && error) error->Store(deferredCode_, deferredText_);
    return deferredStatus_;
}

}  // namespace lumaris
