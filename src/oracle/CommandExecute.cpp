// How a command binds its parameters, runs and fetches.
//
// What a run costs: one call to the server, and one more for each LOB that is sent or read
// back. Binds stay as long as the parameters keep their memory, so a repeated statement
// sends its values and nothing else.

#include <algorithm>

#include "base/Text.h"
#include "oracle/CallTimeout.h"
#include "oracle/Command.h"
#include "oracle/Connection.h"
#include "oracle/Lob.h"
#include "oracle/ObjectValue.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

namespace {

// Announced as the size of long values, whose real length is known only when their pieces are
// exchanged.
constexpr int32_t MaxLongSize = 0x7FFFFFFF;

}  // namespace

// Prepares, binds and runs in this order, and returns at once if the cursor is already executing.
// Binding needs the type and the statement handle that Prepare brings.
void TOCICommand::Execute() {
    if (GetCursorState() == csExecuting) return;
    // Has to be asked before Prepare below changes the answer.
    bool prepared = GetPrepared();
    // Runs after success and failure alike. The batch settings hold for one execution only, and a
    // statement that wasn't prepared beforehand is let go. Unprepare leaves the error offset, the
    // processed rows and the row id, so they can still be asked for.
    auto finish = [&] {
        BatchIters = 1;
        BatchOffset = 0;
        if (!prepared && GetCursorState() != csInactive) Unprepare();
    };
    try {
        Prepare();
        // Such a statement runs without its parameters, so there is nothing to bind.
        if (sqlType_ != SqlUnbound) BindParams();
        ExecutePrepared();
    } catch (...) {
        finish();
        throw;
    }
    finish();
}

// --- Binding ---

// Where a bind reads and writes.
struct TOCICommand::TBindBuffer {
    void* Value;
    int32_t Size;
    int32_t Skip;  // from one item of an array to the next
    uint16_t Type;
    uint16_t* Lengths;
    uint32_t Mode = oci::ModeDefault;
};

void TOCICommand::BindParams() {
    auto lock = svcCtx_->Lock();
    for (size_t i = 0; i < Params().Count(); ++i) {
        PrepareValues(Param(i));
        // An existing bind still points to the parameter's memory, which PrepareValues has just
        // brought up to date; binding again would gain nothing.
        if (!Param(i).bindHandle_) BindParam(Param(i));
    }
    SetCursorState(csBound);
}

void TOCICommand::PrepareValues(TOraParamDesc& param) {
    // The offset counts too: with BatchOffset 10 and BatchIters 5 the items 10 to 14 are sent, so
    // the array needs at least 15.
    int32_t count = BatchIters + BatchOffset;
    if (count > 1 && param.GetArraySize() < count) {
        throw EError(Format("%s parameter must be array with length %d", param.GetName(), BatchIters));
    }
    param.ClearOutputs(BatchOffset, BatchIters);
    param.PrepareObjects(svcCtx_);
    if (count > 1) param.CheckArray();
    // The bind keeps the address of these buffers, so they may be replaced only together with it.
    if (!param.bindHandle_) {
        param.client_ = TClientValues::Create(svcCtx_, param.form_.ExternalType, param.form_.ItemSize,
                                              param.indicators_.size(), param.IsWideText());
    }
    if (param.client_ && param.IsInput()) param.client_->Give(param.Array());
    // The bind has the address of this number, and the server may change it for a table that it
    // puts out. Each run therefore has to set it again.
    param.tableLength_ = uint32_t(param.GetArraySize());
}

// Starts from the parameter's own memory and lets the special cases replace parts of it. Their
// order matters: client values replace the whole buffer, cursors and long values then their own
// fields.
TOCICommand::TBindBuffer TOCICommand::BufferOf(TOraParamDesc& param) {
    const auto& form = param.form_;
    TBindBuffer buffer{param.values_.data(), form.ItemSize, form.ItemSize, form.ExternalType,
                       form.HasLength ? param.lengths_.data() : nullptr};
    if (param.client_) {
        const int32_t size = param.client_->ItemSize();
        buffer = {param.client_->Data(), size, size, param.client_->ExternalType(), param.client_->Lengths()};
    }
    if (param.GetDataType() == fdtCursor) {
        // A cursor is bound by the address of its statement handle, not by a value.
        buffer.Value = param.ItemCursor(0).GetOCIStmtPtr();
        buffer.Size = sizeof(void*);
    } else if (IsLongType(param.GetDataType())) {
        // No memory is given for long values. They pass through the callbacks, or through
        // ExchangePieces if the client asks between calls.
        buffer.Value = nullptr;
        buffer.Size = MaxLongSize;
        buffer.Mode = oci::ModeDynamic;
    }
    // Blocks hand Booleans on as integers.
    constexpr uint16_t firstWithBooleans = 23000;
    if (param.GetDataType() == fdtBoolean && sqlType_ != SqlBlock &&
        oraConnection_->GetServerVersionNumber() >= firstWithBooleans) {
        buffer.Type = oci::TypeBoolean;
    }
    return buffer;
}

void TOCICommand::BindParam(TOraParamDesc& param) {
    const TOciTable& api = svcCtx_->API;
    void* error = svcCtx_->ErrorHandle();
    const TBindBuffer buffer = BufferOf(param);
    void* bind = nullptr;
    TOCIText name(param.GetName(), svcCtx_->Environment->Unicode);
    // For a table, the same number serves as the most items, by value, and as the current count,
    // by address.
    Check(api.OCIBindByName(cursor_->GetOCIStmt(), &bind, error, name.Data(), int32_t(name.Size()), buffer.Value,
                            buffer.Size, buffer.Type, param.indicators_.data(), buffer.Lengths, nullptr,
                            param.IsTable ? param.tableLength_ : 0, param.IsTable ? &param.tableLength_ : nullptr,
                            buffer.Mode));
    // Objects need a second call that names their type and the places of instance and indicator;
    // the first one carries neither.
    if (IsStructuredType(param.GetDataType())) {
        TOraObjectValue& object = param.ItemStructure(0);
        Check(api.OCIBindObject(bind, error,
                                object.ObjectType() ? ObjectRoom()->GetDescriptor(*object.ObjectType()) : nullptr,
                                object.GetInstancePtr(), nullptr, object.GetIndicatorPtr(), nullptr));
    }
    if (buffer.Mode == oci::ModeDynamic) {
        // The parameter itself is the context of both callbacks, so it must stay at its address
        // for as long as the bind is used.
        Check(api.OCIBindDynamic(bind, error, &param, reinterpret_cast<void*>(&TOraParamDesc::GiveValue), &param,
                                 reinterpret_cast<void*>(&TOraParamDesc::TakePiece)));
    }
    if (param.GetArraySize() > 1 || param.IsTable) {
        // The steps from one item to the next, for values, indicators and lengths in turn. The
        // last is 0, as no array of return codes was bound.
        Check(api.OCIBindArrayOfStruct(bind, error, uint32_t(buffer.Skip), sizeof(int16_t), sizeof(uint16_t), 0));
    }
    SetCharset(param, bind);
    if (!svcCtx_->Home.IsDirect() && !svcCtx_->Environment->OldStyle) SetMaxSizes(param, bind, buffer.Skip);
    // Set only when all calls have succeeded. After a failure it stays empty, and the next run
    // binds the parameter again.
    param.bindHandle_ = bind;
}

void TOCICommand::SetCharset(const TOraParamDesc& param, void* bind) {
    auto set = [&](oci::TAttribute attribute, auto number) {
        // The attribute is passed by address, so the number must have exactly the width that
        // belongs to it: 8 bits for the form, 16 for the id. The casts at the calls see to that.
        Check(svcCtx_->API.OCIAttrSet1(bind, oci::HandleBind, &number, 0, attribute, svcCtx_->ErrorHandle()));
    };
    const bool isWide = param.IsWideText() || param.GetDataType() == fdtWideMemo;
    if (param.GetNational() || (isWide && oraConnection_->WideIsNational))
        set(oci::AttrCharsetForm, uint8_t(oci::FormNational));
    // Wide values that go through client buffers are declared as big-endian UTF-16, those in the
    // parameter's own memory as UTF-16 without that order. Narrow text needs an id only in a
    // Unicode environment.
    if (isWide) set(oci::AttrCharsetId, param.client_ ? uint16_t(CharsetBigEndianUtf16) : uint16_t(CharsetUtf16));
    else if (svcCtx_->Environment->Unicode) set(oci::AttrCharsetId, uint16_t(CharsetUtf8));
}

// Clients reserve room for a text on the server's side before they know it. A character may take
// more bytes there than here; but what fits into a column mustn't pass for a LONG.
void TOCICommand::SetMaxSizes(const TOraParamDesc& param, void* bind, int32_t size) {
    const uint16_t type = param.GetDataType();
    const bool isWide = param.IsWideText();
    if (!isWide && type != fdtString && type != fdtFixedChar) return;
    const TParamDirection direction = param.GetParamType();
    // Sizes of wide text are in bytes; two of them make one UTF-16 unit.
    int32_t room = isWide ? size / 2 : size;
    if ((direction == pdUnknown || direction == pdInput) && !param.IsTable) {
        constexpr int32_t columnSize = 4000;
        // A narrow text of 100 bytes gets 300, one of 2000 gets 4000 instead of 6000, and one of
        // 5000 keeps 5000. Wide text of 10000 bytes has 5000 units, more than a column takes, and
        // gets 15000.
        const int32_t most = isWide && room > columnSize ? 3 * room : std::max(size, columnSize);
        room = std::clamp(3 * size, isWide ? 4 : 2, most);
    }
    svcCtx_->SetAttr(bind, oci::HandleBind, oci::AttrMaxDataSize, room);
    const uint16_t server = oraConnection_->GetServerVersionNumber();
    // The second limit is for parameters declared as input only. Of the servers from 9200 on,
    // those from 9206 to 10000 are left out.
    if (direction == pdInput && svcCtx_->Home.Version() >= 9000 && server >= 9200 &&
        (server < 9206 || server > 10000)) {
        svcCtx_->SetAttr(bind, oci::HandleBind, oci::AttrMaxCharSize, size);
    }
}

// --- Running ---

void TOCICommand::ExecutePrepared() {
    rowId_.clear();
    rowsProcessed_ = fetchedRows_ = RowsProcessed = 0;
    // Both the command and the connection must want it, and a query has nothing to commit.
    bool autoCommit = AutoCommit && oraConnection_->AutoCommit && sqlType_ != SqlSelect;
    // Committing within the execution saves a call, but is possible only if nothing has to be
    // written after the statement.
    bool commitsItself = autoCommit;
    for (size_t i = 0; i < Params().Count(); ++i) {
        if (!IsLobType(Param(i).GetDataType()) || !Param(i).IsInput()) continue;
        // Without temporary LOBs a value is written either before or after the run, depending on
        // its LOB, and one that goes both ways fits neither.
        if (!TemporaryLobs && Param(i).GetParamType() == pdInputOutput) {
            throw EError("Lob parameter should be Input or Output");
        }
        WriteLobs(Param(i), true);
        if (!TemporaryLobs) commitsItself = false;  // other contents follow the statement
    }

    // Results of the run before must be gone before the same statement handle runs again.
    FreeImplicitResults();
    Run(commitsItself ? oci::ModeCommitOnSuccess : oci::ModeDefault);
    if (commitsItself) svcCtx_->MustNotCommit = false;  // nothing is open any more

    auto finish = [&] {
        if (KeepRowId) ReadRowId();
        if (sqlType_ == SqlBlock) CollectImplicitResults();
        // If no row was touched, there are no outputs to read, nor LOBs of a new row to fill.
        if (rowsProcessed_ > 0) ReadOutputs();
        // Outputs and the rows of a query may be the very values that were sent.
        for (size_t i = 0; TemporaryLobs && sqlType_ != SqlSelect && i < Params().Count(); ++i)
            if (IsLobType(Param(i).GetDataType()) && !Param(i).IsOutput()) Param(i).FreeLobs();
    };
    // The LOB contents that finish writes belong to the same transaction as the statement, so the
    // commit has to wait for them.
    if (autoCommit && !commitsItself) oraConnection_->CommitOrRollback(finish);
    else finish();
}

// The one place where a statement is executed or described. It moves the state to csExecuting,
// then on to csExecuted, or back to where it was after an error or a mere description.
int32_t TOCICommand::Run(uint32_t mode) {
    CheckActive();
    TCursorState before = GetCursorState();
    SetCursorState(csExecuting);
    void* stmt = cursor_->GetOCIStmt();
    // A query runs with 0 iterations, which fetches nothing yet. For others the number is the end
    // and not the count: 15 with an offset of 10 runs five items.
    uint32_t iterations = sqlType_ == SqlSelect ? 0 : uint32_t(BatchIters + BatchOffset);
    uint32_t offset = sqlType_ == SqlSelect ? 0 : uint32_t(BatchOffset);
    int32_t status;
    // Only for a real run: the mode of a description, or of a commit, must not be replaced.
    if (sqlType_ == SqlSelect && Scrollable && mode == oci::ModeDefault && !svcCtx_->Home.IsDirect()) {
        svcCtx_->Home.CheckRelease(9000, "9");
        mode = oci::ModeScrollable;
    }
    try {
        auto call = svcCtx_->Lock();
        {
            TCallWatch watch(*oraConnection_, CallTimeout);
            status = svcCtx_->API.OCIStmtExecute(svcCtx_->Handle(), stmt, svcCtx_->ErrorHandle(), iterations, offset,
                                                 nullptr, nullptr, mode);
        }
        if (status == oci::NeedData) status = ExchangePieces(mode);
        // Must come before Check, which raises the error and leaves this function.
        errorOffset_ = status == oci::Error ? ReadErrorOffset() : 0;
        // No row was found, or touched. To a block it is an error that nobody handled.
        if (status == oci::NoData && ReadsOrWritesRows()) status = oci::Success;
        Check(status);
        CheckActive();  // whoever was told of a warning may have closed it
    } catch (...) {
        // Back to the former state, so that the prepared statement can run again. A cursor that
        // was closed meanwhile stays closed.
        if (GetCursorState() != csInactive) SetCursorState(before);
        throw;
    }
    // FetchRows takes the difference to this count, so it has to start from 0 with each execution.
    fetchedRows_ = cursor_->RowCount = 0;
    if (mode == oci::ModeDescribeOnly) {
        SetCursorState(before);
        return status;
    }
    rowsProcessed_ = StmtAttr(oci::AttrRowCount);
    // The public member has 32 bits; larger counts stop at INT32_MAX, and GetRowsProcessed has the
    // full one.
    RowsProcessed = int32_t(std::min<int64_t>(rowsProcessed_, INT32_MAX));
    // Of statements such as DDL the type becomes known only now.
    if (sqlType_ == SqlUnknown) sqlType_ = uint16_t(StmtAttr(oci::AttrSqlFunction));
    SetCursorState(csExecuted);
    for (size_t i = 0; i < Params().Count(); ++i) {
        if (Param(i).GetDataType() != fdtCursor) continue;
        // A block may leave it closed.
        constexpr uint32_t executed = 2;
        TOraCursor& cursor = Param(i).ItemCursor(0);
        // Clients before 9.1 aren't asked for the state; their cursors count as open.
        bool isOpen = !svcCtx_->Home.Has(9100) ||
                      svcCtx_->GetAttr(cursor.GetOCIStmt(), oci::HandleStmt, oci::AttrStmtState) == executed;
        cursor.State = isOpen ? csExecuted : csInactive;
        cursor.RowCount = 0;
    }
    return status;
}

// Reading it would overwrite the error that the caller has yet to fetch, but for a handle of its own.
int32_t TOCICommand::ReadErrorOffset() {
    TOCIHandle err = svcCtx_->Environment->AllocHandle(oci::HandleError);
    constexpr uint32_t formerAttr = 128;  // before 8.1
    uint32_t offset = 0;
    svcCtx_->API.OCIAttrGet1(cursor_->GetOCIStmt(), oci::HandleStmt, &offset, nullptr,
                             svcCtx_->Home.Has(8100) ? uint32_t(oci::AttrParseErrorOffset) : formerAttr, err.Get());
    // The status of the call isn't checked: if it fails, the offset stays 0 and the statement's
    // own error is still the one reported.
    return int32_t(offset);
}

// Gives and takes long values for a client that asks for them between calls.
int32_t TOCICommand::ExchangePieces(uint32_t mode) {
    const TOciTable& api = svcCtx_->API;
    void* err = svcCtx_->ErrorHandle();
    int32_t status = oci::NeedData;
    while (status == oci::NeedData) {
        void* bind = nullptr;
        uint32_t type = 0, item = 0, index = 0;
        uint8_t direction = 0, piece = 0;
        Check(api.OCIStmtGetPieceInfo(cursor_->GetOCIStmt(), err, &bind, &type, &direction, &item, &index, &piece));
        auto& params = Params();
        // The client names only the bind handle, so the parameter is found by it.
        auto found = std::ranges::find_if(
            params, [&](auto& param) { return static_cast<TOraParamDesc&>(*param).bindHandle_ == bind; });
        if (found == params.end()) throw EAssertionFailed("A piece for no parameter");
        void* param = found->get();
        void* buffer = nullptr;
        void* indicator = nullptr;
        uint32_t size = 0;
        uint32_t* length = &size;
        uint16_t* code = nullptr;
        constexpr uint8_t input = 1;
        if (direction == input) {
            TOraParamDesc::GiveValue(param, bind, item, index, &buffer, &size, &piece, &indicator);
        } else {
            // TakePiece gets a copy, so the piece that the client announced is handed back to it
            // unchanged.
            uint8_t next = piece;
            TOraParamDesc::TakePiece(param, bind, item, index, &buffer, &length, &next, &indicator, &code);
        }
        Check(api.OCIStmtSetPieceInfo(bind, type, err, buffer, length, piece, indicator, code));
        // Run holds this lock already, so it must let the same thread in again.
        auto lock = svcCtx_->Lock();
        // Continues the run that stopped for data. The iterations, the offset and the mode must be
        // those of the first call.
        status = api.OCIStmtExecute(svcCtx_->Handle(), cursor_->GetOCIStmt(), err, uint32_t(BatchIters + BatchOffset),
                                    uint32_t(BatchOffset), nullptr, nullptr, mode);
    }
    return status;
}

void TOCICommand::DescribeQuery() { Run(oci::ModeDescribeOnly); }

// A temporary LOB, made here or by the caller, is filled before the statement that copies it; one
// that the statement puts out, after it.
void TOCICommand::WriteLobs(TOraParamDesc& param, bool beforeRun) {
    for (int32_t i = 0; i < std::max(param.GetArraySize(), 1); ++i) {
        if (param.GetItemNull(i)) continue;
        TRef<TOraLob> lob = param.GetItemLob(i);
        if (TemporaryLobs) lob->CreateTemporary();
        else if (lob->IsTemporary() != beforeRun) continue;
        lob->WriteLob();
    }
    // PrepareValues did this before the temporary LOBs were made. It has to be repeated, so that
    // the statement gets the new ones.
    if (TemporaryLobs) param.PrepareObjects(svcCtx_);
}

void TOCICommand::ReadOutputs() {
    for (size_t i = 0; i < Params().Count(); ++i) {
        TOraParamDesc& param = Param(i);
        param.ReadOutputs(TrimFixedText);
        if (!IsLobType(param.GetDataType())) continue;
        // The statement has put out the LOBs of its new rows by now, and their contents can
        // follow.
        if (!TemporaryLobs && param.IsInput()) WriteLobs(param, false);
        if (!param.IsOutput()) continue;
        for (int32_t item = 0; item < std::max(param.GetArraySize(), 1); ++item) {
            if (!param.GetItemNull(item)) param.GetItemLob(item)->ReadLob();
        }
    }
}

void TOCICommand::ReadRowId() {
    rowId_.clear();
    const TOciTable& api = svcCtx_->API;
    void* descriptor = nullptr;
    Check(api.OCIDescriptorAlloc(svcCtx_->EnvHandle(), &descriptor, oci::DescriptorRowId, 0, nullptr));
    auto free = [&](void* d) { api.OCIDescriptorFree(d, oci::DescriptorRowId); };
    // Frees the descriptor on every way out, also when one of the checks below throws.
    std::unique_ptr<void, decltype(free)> owner(descriptor, free);
    int32_t status = api.OCIAttrGet1(cursor_->GetOCIStmt(), oci::HandleStmt, descriptor, nullptr, oci::AttrRowId,
                                     svcCtx_->ErrorHandle());
    // The statement touched no row: the row id stays empty, and that is no error.
    if (status == oci::NoData) return;
    Check(status);
    char text[4000];
    // Goes in as the room in the buffer and comes out as the length of the text.
    uint16_t size = sizeof text;
    void* err = svcCtx_->ErrorHandle();
    if (svcCtx_->Home.Has(9000) || svcCtx_->Environment->OldStyle) {
        Check(api.OCIRowidToChar(descriptor, text, &size, err));
    } else {  // an older client leaves that to the server
        // Uses a cursor of its own, because preparing this block on the command's cursor would
        // replace the statement that has just run.
        TRef<TOraCursor> cursor = MakeRef<TOraCursor>();
        cursor->Init(svcCtx_);
        Check(cursor->Prepare("begin :text := rowidtochar(:id); end;", false));
        void* stmt = cursor->GetOCIStmt();
        void* bind = nullptr;
        int16_t indicators[2] = {};
        Check(api.OCIBindByName(stmt, &bind, err, "text", 4, text, sizeof text, oci::TypeChar, &indicators[0], &size,
                                nullptr, 0, nullptr, oci::ModeDefault));
        Check(api.OCIBindByName(stmt, &bind, err, "id", 2, &descriptor, sizeof descriptor, oci::TypeRowId,
                                &indicators[1], nullptr, nullptr, 0, nullptr, oci::ModeDefault));
        Check(api.OCIStmtExecute(svcCtx_->Handle(), stmt, err, 1, 0, nullptr, nullptr, oci::ModeDefault));
    }
    rowId_.assign(text, size);
}

void TOCICommand::CollectImplicitResults() {
    if (!svcCtx_->Home.Has(12000)) return;
    const bool isDirect = svcCtx_->Home.IsDirect();
    uint32_t count = StmtAttr(oci::AttrImplicitResultCount);
    for (uint32_t i = 0; i < count; ++i) {
        auto cursor = MakeRef<TOraCursor>();
        cursor->Init(svcCtx_);
        constexpr uint32_t selectResult = 1;
        uint32_t type = 0;
        void* result = nullptr;
        // The last argument differs: the direct protocol takes the index of the result there,
        // while a client library gives the next one with each call.
        Check(svcCtx_->API.OCIStmtGetNextResult(cursor_->GetOCIStmt(), svcCtx_->ErrorHandle(), &result, &type,
                                                isDirect ? i : uint32_t(oci::ModeDefault)));
        if (type != selectResult) throw EError("Unknown result set rtype.");
        cursor->AdoptStmt(result, !isDirect);  // a client frees them with the block
        // The block has opened it already, so its rows can be fetched without another execution.
        cursor->State = csExecuted;
        implicitResults_.push_back(std::move(cursor));
    }
}

// --- Fetching ---

uint32_t TOCICommand::FetchRows(uint32_t rows) {
    CheckActive();
    auto call = svcCtx_->Lock();
    int32_t status;
    {
        TCallWatch watch(*oraConnection_, CallTimeout);
        constexpr uint16_t fetchNext = 2;
        status =
            svcCtx_->API.OCIStmtFetch(cursor_->GetOCIStmt(), svcCtx_->ErrorHandle(), rows, fetchNext, oci::ModeDefault);
    }
    // NoData may come together with the last rows, so they are counted below before the state
    // changes.
    if (status != oci::NoData) Check(status);
    if (GetCursorState() <= csPrepared) return 0;  // closed by who was told of a warning
    // The count has 32 bits; a long query passes that more than once.
    const uint32_t before = std::exchange(cursor_->RowCount, StmtAttr(oci::AttrRowCount));
    // The subtraction is right even after the count has wrapped: from 4294967290 to 10 makes 16
    // rows. The result is held to what was asked for, the room that the defines have.
    const uint32_t fetched = std::min(cursor_->RowCount - before, rows);
    fetchedRows_ += fetched;
    // From here on the state says that there is nothing more to fetch, even if this call still
    // brought rows.
    if (status == oci::NoData) SetCursorState(csFetched);
    else if (GetCursorState() < csFetching) SetCursorState(csFetching);
    return fetched;
}

uint32_t TOCICommand::ScrollRows(uint32_t rows, TFetchOrientation orientation, int32_t offset) {
    CheckActive();
    auto call = svcCtx_->Lock();
    int32_t status;
    {
        TCallWatch watch(*oraConnection_, CallTimeout);
        status = svcCtx_->API.OCIStmtFetch2(cursor_->GetOCIStmt(), svcCtx_->ErrorHandle(), rows, orientation, offset,
                                            oci::ModeDefault);
    }
    if (status != oci::NoData) Check(status);
    SetCursorState(csFetching);  // there is always a way back
    // This attribute counts the rows of the last fetch alone, so no difference is taken as in
    // FetchRows, and the running counts stay as they are.
    return std::min(StmtAttr(oci::AttrRowsFetched), rows);
}

uint32_t TOCICommand::GetCurrentRow() { return StmtAttr(oci::AttrCurrentPosition); }

}  // namespace lumaris
