// The requests of a statement. Behind the call header (see SvcCtx.h), with U for a
// variable integer:
//
//   94  options, cursor, text length and the other lengths, text, 13 settings, then the
//       metadata of defines and binds and the bind rows
//   71  the same for separate calls
//   4   cursor, count, 0, commit, bind rows: executes a cursor again
//   5   cursor, rows: fetches
//
// A bind row is 7 and the values; long ones follow the others.
#include <algorithm>

#include "oranet/BindValues.h"
#include "oranet/NetText.h"
#include "oranet/Statement.h"
#include "oranet/StatementOptions.h"
#include "oranet/ValueTypes.h"

namespace lumaris {

using namespace oci;

// How many rows the request asks for: those that are wanted now and those to come ahead,
// less the ones that wait already.
uint32_t TNetStmt::RowsToRequest() const {
    // With 10 rows wanted, 50 ahead and 20 waiting, it asks for 10 + 50 - 20 = 40. With 70
    // waiting, only 50 are taken off, so the result doesn't fall below the rows wanted now.
    return CanPrefetch() ? rows_.End() + prefetchRows_ - std::min(rows_.Waiting(), prefetchRows_) : rows_.End();
}

// iterations_ is the end of the range and not a count: 10 iterations from offset 4 are 6 rows.
// Execute returns early when the offset reaches the end, so the difference can't wrap around
// there.
uint32_t TNetStmt::ExecuteRows() const { return iterations_ - rowOffset_; }

void TNetStmt::WriteExecute(uint32_t options, bool sendText, bool sendDefines, bool sendBinds) {
    // The arguments are only wishes: binds go with an execution and defines with a fetch, and
    // neither if there are none. The option bits, counts and metadata below all follow from what
    // is left.
    sendBinds = sendBinds && !binds_.empty() && type_ != StmtExplain && options & OptExecute;
    sendDefines = sendDefines && !defines_.empty() && options & OptFetch;
    if (sendBinds) options |= OptBind | (IsPlSql() || returning_ ? uint32_t(OptPlSqlBinds) : 0);
    if (sendDefines) options |= OptDefine;
    // The two bits exclude each other. A DML statement with RETURNING has OptPlSqlBinds when its
    // binds are sent, and OptNotPlSql otherwise.
    if (!IsPlSql() && !(options & OptPlSqlBinds)) options |= OptNotPlSql;

    // PlanColumns passes this on, so that the rows are read in the form that this request leads
    // to.
    definesSent_ = sendDefines;
    size_t defines = sendDefines ? defines_.size() : 0, binds = sendBinds ? binds_.size() : 0;
    if (mode_ == TCallMode::Combined) {
        WriteExecute94(options, sendText, defines, binds);
    } else {
        WriteExecute71(options, sendText, defines, binds);
    }
    // Defines come before binds, the order in which the header gave their counts.
    if (sendDefines)
        for (auto& define : defines_) WriteParamMetadata(*define);
    if (!sendBinds) return;
    for (auto& bind : binds_) WriteParamMetadata(*bind);

    // In separate calls the values of a block are sent when the server asks for them.
    if (IsPlSql() && mode_ != TCallMode::Combined) return;
    // SQL starts at the first row each time. A block keeps its index, because RunCombined calls
    // once for each array position and WriteBindRows moves the index on.
    if (!IsPlSql()) bindIndex_ = rowOffset_;
    WriteBindRows(IsPlSql() || type_ == StmtSelect ? 1 : ExecuteRows());
}

// Writes only the flag and the length in bytes. The caller must write the text itself later in the
// request, under the same condition.
void TNetStmt::WriteText(bool sendText) {
    TTNSConnection& connection = Connection();
    connection.WriteBool(sendText);
    connection.WriteUB4(sendText ? uint32_t(sql_.size()) : 0);
}

void TNetStmt::WriteExecute94(uint32_t options, bool sendText, size_t defines, size_t binds) {
    TTNSConnection& connection = Connection();
    int level = SvcCtx->Agreed().TTCLevel;
    auto writeCount = [&](size_t count) {
        connection.WriteBool(count > 0);
        connection.WriteUB4(uint32_t(count));
    };
    // An execution counts rows for defines that the server knows by the second setting, and
    // those that come ahead of their defines by the prefetch count; a fetch sets both.
    uint32_t rows = options & OptFetch ? RowsToRequest() : 0;
    // For 60 rows, an execution without defines writes 60 ahead and 0 defined, one with defines 0
    // and 60, and a fetch 60 for both. The argument defines is 0 when this request leaves them
    // out, even if defines_ has some.
    bool execute = options & OptExecute;
    uint32_t rowsAhead = execute && defines ? 0 : rows;
    uint32_t rowsDefined = execute && !defines ? 0 : rows;

    SvcCtx->SendPiggybacks();
    SvcCtx->WriteFunctionHeader(FnCombined);
    connection.WriteUB4(options);
    connection.WriteUB4(uint32_t(result_.Cursor.Id));
    WriteText(sendText);
    connection.WritePtr();
    // The number of settings at the end, which must agree with the array there.
    connection.WriteUB4(13);
    connection.WriteZeros(2);
    connection.WriteUB4(0);
    bool notPlSql = options & OptNotPlSql;
    connection.WriteUB4(rowsAhead);
    connection.WriteUB4(notPlSql ? 0x7FFFFFFF : 32760);
    writeCount(binds);
    connection.WriteZeros(5);
    if (level >= 7) writeCount(defines);
    if (level >= 10) {
        connection.WriteUB4(0);
        connection.WriteNullPtr();
        connection.WritePtr();
    }
    // The zeros add up with the level: 5 at level 11, 8 at level 13, 15 at level 25. Fields have
    // no marks of their own, so one too many or too few shifts all that follow.
    connection.WriteZeros((level >= 11 ? 5 : 0) + (level >= 13 ? 3 : 0) + (level >= 25 ? 7 : 0));
    if (sendText) connection.WriteCLR(AsBytes(sql_));

    bool query = type_ == StmtSelect;
    // A block runs once per call, a query counts rows to fetch, and other statements count the
    // bind rows that WriteExecute sends after this.
    uint32_t count = IsPlSql() ? 1 : query ? rowsDefined : ExecuteRows();
    // The settings not named here are zero.
    uint32_t settings[13] = {options & OptParse, count};
    settings[7] = query;
    settings[9] = query || level >= 13 ? 32768 : 0;
    for (uint32_t value : settings) connection.WriteUB4(value);
}

void TNetStmt::WriteExecute71(uint32_t options, bool sendText, size_t defines, size_t binds) {
    TTNSConnection& connection = Connection();
    SvcCtx->WriteFunctionHeader(FnOAll7);
    connection.WriteUB4(options);
    connection.WriteUB4(uint32_t(result_.Cursor.Id));
    WriteText(sendText);
    connection.WriteNullPtr();
    connection.WriteUB4(0);
    connection.WritePtr();
    connection.WriteUB4(7);
    connection.WritePtr();
    connection.WriteUB4(2);
    connection.WriteNullPtr();
    // The metadata must follow in this same order, defines first.
    for (size_t count : {defines, binds}) {
        connection.WriteBool(count > 0);
        connection.WriteUB4(uint32_t(count));
    }
    if (sendText) connection.WriteCLR(AsBytes(sql_));
    connection.WriteUB4(1);
    // A fetch counts rows to bring, an execution its bind rows, and a mere parse nothing.
    connection.WriteUB4(options & OptFetch ? RowsToRequest() : options & OptExecute ? ExecuteRows() : 0);
    for (int i = 0; i < 5; ++i) connection.WriteUB4(0);
}

// Sends neither text nor metadata, so the server must still know both from an earlier call.
// RunCombined sees to that with Parsed and bindsUnchanged_.
void TNetStmt::WriteReexecute(uint32_t options) {
    TTNSConnection& connection = Connection();
    uint32_t count = IsPlSql() || type_ == StmtSelect ? 1 : ExecuteRows();
    SvcCtx->SendPiggybacks();
    SvcCtx->WriteFunctionHeader(FnExecute);
    connection.WriteUB4(uint32_t(result_.Cursor.Id));
    connection.WriteUB4(count);
    connection.WriteUB4(0);
    // Commit is the only option that this call can carry; with OptBatchErrors, RunCombined takes
    // the full execute instead.
    connection.WriteUB4(options & OptCommit ? 1 : 0);
    if (!IsPlSql()) bindIndex_ = rowOffset_;
    if (!binds_.empty()) WriteBindRows(count);
}

// Has no room for defines. WriteFetchRequest uses it only where the server needn't be told of any.
void TNetStmt::WriteFetch() {
    SvcCtx->WriteFunctionHeader(FnFetch);
    Connection().WriteUB4(uint32_t(result_.Cursor.Id));
    Connection().WriteUB4(RowsToRequest());
}

// ReadCursorReply takes the new cursor's number from the answer.
void TNetStmt::WriteOpenCursor() {
    SvcCtx->WriteFunctionHeader(FnOpen);
    Connection().WritePtr();
    Connection().WriteUB4(0);
}

void TNetStmt::WriteDescribe98(bool sendText) {
    TTNSConnection& connection = Connection();
    // Without a text the server describes the cursor by its number, as for an implicit result,
    // which has no text of its own.
    sendText = sendText && !sql_.empty();
    SvcCtx->WriteFunctionHeader(FnDescribeQuery);
    connection.WriteUB1(7);
    connection.WriteUB4(uint32_t(result_.Cursor.Id));
    WriteText(sendText);
    connection.WriteUB4(2);
    connection.WritePtr();
    connection.WritePtr();
    if (sendText) connection.WriteCLR(AsBytes(sql_));
}

// Asks for columns from the given position on, counted from 1. The reply may cover only some of
// them, so DescribeColumns repeats the call.
void TNetStmt::WriteDescribe43(uint32_t position) {
    TTNSConnection& connection = Connection();
    connection.WriteUB1(MsgFunction);
    connection.WriteUB1(FnDescribeColumns);
    connection.WriteUB1(0);
    connection.WriteUB4(uint32_t(result_.Cursor.Id));
    connection.WriteUB4(position);
    connection.WritePtr();
    connection.WritePtr();
    connection.WriteUB4(32);
    connection.WritePtr();
    connection.WritePtr();
    connection.WriteUB4(960);
    connection.WritePtr();
}

void TNetStmt::WriteParamMetadata(TNetParam& param) {
    TTNSConnection& connection = Connection();
    auto [type, length] = AnnounceType(SvcCtx->Agreed(), param, IsPlSql());
    // Run compares this with the length that the bind would need now, and has the metadata sent
    // again if they differ. ReadOutBinds uses it to tell long values.
    if (!param.IsDefine) param.DataSize = length;
    bool prefetch = IsLob(type) && param.WantsLobPrefetch() && SvcCtx->Agreed().ServerVersionNumber >= 11000;

    uint8_t flags = type == 0 ? 0x80 : type == TypeRaw ? 3 : 1;
    connection.WriteUB1(type);
    // Array binds are marked: a raw one has 3 | 0x40 = 0x43.
    connection.WriteUB1(param.Buffers.MaxArrayLength ? flags | 0x40 : flags);
    connection.WriteZeros(2);
    connection.WriteUB4(length);
    connection.WriteUB4(param.Buffers.MaxArrayLength);
    connection.WriteUB4(prefetch ? 0x2000000 : 0);
    if (SvcCtx->Agreed().TTCLevel < 5) return;
    connection.WriteUB4LenBytes(param.TypeOid);
    connection.WriteUB4(param.TypeVersion);
    bool national = param.CharsetForm == FormNational;
    connection.WriteUB4(national && type != TypeClob ? SvcCtx->Agreed().ServerNationalCharsetId : 0);
    connection.WriteUB1(national ? FormNational : FormImplicit);
    // One field with two uses: the prefetch size if LOB data is to come along, else the length in
    // characters.
    if (SvcCtx->Agreed().TTCLevel >= 7) connection.WriteUB4(prefetch ? param.LobPrefetchSize : param.CharSize);
    if (SvcCtx->Agreed().TTCLevel >= 25) connection.WriteUB1(0);
}

void TNetStmt::WriteBindRows(uint32_t count) {
    std::vector<TBindWriter> writers;
    bool anyDeferred = false;
    for (size_t i = 0; i < binds_.size(); ++i) {
        TNetParam& bind = *binds_[i];
        // Until the server has told the directions, every bind counts as input. That is why the
        // directions are cleared before each execution.
        bool input = i >= bindDirections_.size() || bindDirections_[i] & DirectionIn;
        if (!input || (!bind.Buffers.DataType && !bind.Buffers.MaxArrayLength)) continue;
        writers.push_back(ChooseBindWriter(*SvcCtx, bind, IsPlSql()));
        anyDeferred |= writers.back().Deferred;
    }
    TTNSConnection& connection = Connection();
    // bindIndex_ moves on even when there is nothing to write, so that the next run of a block
    // finds its own array position.
    for (uint32_t row = 0; row < count; ++row, ++bindIndex_) {
        if (writers.empty()) continue;
        connection.WriteUB1(MsgRowData);
        for (const TBindWriter& writer : writers) {
            uint32_t elements = writer.Param->Buffers.MaxArrayLength;
            if (elements) {
                // An array bind sends all its elements within one row, counted from 0 and
                // independent of bindIndex_.
                connection.WriteUB4(elements);
                for (uint32_t i = 0; i < elements; ++i) writer.Write(connection, i);
            } else if (!writer.Deferred) {
                writer.Write(connection, bindIndex_);
            }
        }
        if (!anyDeferred) continue;
        // Long values go in a second pass, behind all the others of the same row.
        for (const TBindWriter& writer : writers)
            if (writer.Deferred) writer.Write(connection, bindIndex_);
    }
}

}  // namespace lumaris
