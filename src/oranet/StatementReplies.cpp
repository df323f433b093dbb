// What the server answers to a statement: messages, each behind its type byte, up to
// the error block.
//
//   16  description: the columns of a query
//   6   header of rows, 21 which columns of the next row have changed, 7 a row
//   11  directions of the binds; then 7 brings the values of the output binds
//   8   return parameters, 27 implicit results, 19 a request to be echoed, 4 the end
#include <algorithm>

#include "oranet/Statement.h"
#include "oranet/StatementOptions.h"

namespace lumaris {

using namespace oci;

int32_t TNetStmt::ReadReply(TNetErrorHandle* error) {
    try {
        ReadMessages();
    } catch (const ENetBreak&) {
        rows_.DropUnfinishedRow();  // broken off anywhere; the error block follows all the same
    }
    int32_t code;
    int32_t status = SvcCtx->ReadErrorBlock(error, code, &result_);
    return status == Error && code == ErrorNoDataFound && !IsPlSql() ? NoData : status;
}

// All messages up to the error block.
void TNetStmt::ReadMessages() {
    TTNSConnection& connection = Connection();
    bool hasRowHeader = false, hasParameters = false;
    const bool bringsRows = BringsRows();
    rows_.BeginReply();
    for (;;) {
        if (connection.Left() == 0) rows_.KeepValues();
        uint8_t message = connection.ReadUB1();
        if (message == MsgRowData && bringsRows) {
            if (!hasRowHeader) throw EProtocolError();
            rows_.ReadRow(*SvcCtx);
            continue;
        }
        rows_.KeepValues();
        switch (message) {
            case MsgRowHeader:
                rows_.ReadHeader(*SvcCtx);
                hasRowHeader = true;
                break;
            case MsgBitVector: rows_.ReadChangedColumns(*SvcCtx); break;
            case MsgRowData: ReadOutBinds(); break;
            case MsgReturnParameters:
                if (std::exchange(hasParameters, true)) throw EProtocolError();
                ReadReturnParameters();
                break;
            case MsgBindDirections: ReadBindDirections(); break;
            case MsgDescribe:
                connection.Skip(connection.ReadUB1());
                columns_.ReadDescription(*SvcCtx, mode_ == TCallMode::Combined);
                // The table may have fewer columns than when they were defined; but rows that a caller
                // waits for fill all that he defined.
                if (rows_.End() > 0 &&
                    (defines_.size() > columns_.Size() || (mode_ == TCallMode::Combined && NeedsRedefine())))
                    throw EProtocolError();
                if (defines_.size() > columns_.Size()) defines_.resize(columns_.Size());
                PlanColumns();
                break;
            case MsgServerRequest: connection.SendByte19Reply(); break;
            case MsgImplicitResults: ReadImplicitResults(); break;
            case MsgError: return;
            default: throw EProtocolError();
        }
    }
}

// ---------------------------------------------------------------- output binds

void TNetStmt::ReadBindDirections() {
    TTNSConnection& connection = Connection();
    connection.ReadUB1();
    size_t count;
    if (SvcCtx->Agreed().TTCLevel < 5) {
        count = connection.ReadUB1();
        connection.ReadUB2();
    } else {
        count = connection.ReadUB2();
        count += size_t(connection.ReadUB2()) << 8;
    }
    connection.ReadUB2();
    connection.ReadUB2();
    if (SvcCtx->Agreed().TTCLevel >= 6) {
        connection.SkipUB4LenBytes();
        connection.SkipUB4LenBytes();
    }
    bindDirections_ = connection.ReadBytes(count);
    if (count < bindNames_.size() || std::count(bindDirections_.begin(), bindDirections_.end(), 0))
        throw EProtocolError();

    if (mode_ != TCallMode::Separate || count == 0) return;
    bool anyInput =
        std::any_of(bindDirections_.begin(), bindDirections_.end(), [](uint8_t d) { return d & DirectionIn; });
    if (!anyInput) return;
    bindIndex_ = rowOffset_;
    WriteBindRows(ExecuteRows());  // they leave with the next read
}

void TNetStmt::ReadOutBinds() {
    TTNSConnection& connection = Connection();
    if (bindDirections_.empty()) throw EProtocolError();
    // Old servers put a byte between long values and what follows them.
    bool afterLong = false, last = false;
    // Of a name that stands in a DML text twice, each place has a direction, or only the first.
    bool each = !IsPlSql() && bindDirections_.size() >= bindsByPosition_.size();
    const std::vector<TNetParam*>& binds = each ? bindsByPosition_ : bindNames_;
    for (size_t i = 0; i < binds.size(); ++i) {
        TNetParam& bind = *binds[i];
        if (SvcCtx->Agreed().TTCLevel < 8) {
            if (bind.DataSize > 4000) {
                afterLong = true;
            } else if (afterLong) {
                last = true;
            }
        }
        if (!(bindDirections_[i] & DirectionOut)) continue;

        TRowColumn column;
        column.Define = &bind;
        column.WireType = WireTypeOf(bind.Buffers.DataType);
        column.Form = WireForm(column.WireType);
        column.Indicators = 1;
        column.CursorDescribed = mode_ == TCallMode::Combined;
        column.Decoder = ChooseDecoder(*SvcCtx, bind, column.WireType);

        uint32_t room = bind.Buffers.MaxArrayLength ? bind.Buffers.MaxArrayLength : ExecuteRows();
        uint32_t elements = 1;
        if (returning_ || bind.Buffers.MaxArrayLength) {
            elements = connection.ReadUB4();
            if (bind.Buffers.CurrentElements) Store<uint32_t>(bind.Buffers.CurrentElements, std::min(elements, room));
        }
        if (afterLong && i > 0) connection.ReadUB1();
        if (last) afterLong = last = false;

        uint32_t position = bind.Buffers.MaxArrayLength ? 0 : rows_.Position();
        uint32_t end = bind.Buffers.MaxArrayLength ? room : rowOffset_ + room;
        const bool single = room == 1 && !bind.Buffers.ValueSkip;
        for (uint32_t element = 0; element < elements; ++element) {
            constexpr int16_t NoElement = 3105;
            rows_.ReadValue(*SvcCtx, column);
            if (column.Value.Indicator == NoElement) continue;
            // More rows may come back than the caller has cells for: they are dropped. A single value
            // becomes that of the last row.
            if (position >= end) continue;
            rows_.StoreValue(column.Decoder, position, column.Value.Data, column.Value.Indicator);
            position += !single;
        }
    }
    rows_.NextPosition();
}

void TNetStmt::ReadReturnParameters() {
    constexpr uint16_t KeySessionTimeZone = 163;
    TTNSConnection& connection = Connection();
    for (uint16_t count = connection.ReadUB2(); count > 0; --count) connection.ReadUB4();
    if (mode_ != TCallMode::Combined) return;
    connection.Skip(connection.ReadUB2());
    for (uint16_t count = connection.ReadUB2(); count > 0; --count) {
        connection.SkipUB4LenBytes();
        TBytes value = connection.ReadUB4LenBytes();
        if (connection.ReadUB2() == KeySessionTimeZone) SvcCtx->SetSessionZone(GetZoneInfo(value));
    }
    if (SvcCtx->Agreed().TTCLevel >= 10) connection.Skip(connection.ReadUB4());
}

void TNetStmt::ReadImplicitResults() {
    TTNSConnection& connection = Connection();
    DropImplicitResults();
    for (uint32_t count = connection.ReadUB4(); count > 0; --count) {
        connection.ReadUB1();
        auto child = std::make_unique<TNetStmt>(Env());
        child->SvcCtx = SvcCtx;
        child->connection_ = connection_;
        child->owner_ = this;
        child->columns_.ReadDescription(*SvcCtx, mode_ == TCallMode::Combined);
        child->result_.Cursor = SvcCtx->ServerCursor(connection.ReadUB2());
        child->state_ = StateExecuted;
        implicitResults_.push_back(std::move(child));
    }
}

// ---------------------------------------------------------------- replies of other calls

int32_t TNetStmt::ReadCursorReply(TNetErrorHandle* error) {
    for (;;) {
        int32_t code;
        switch (Connection().ReadUB1()) {
            case MsgReturnParameters: result_.Cursor = SvcCtx->ServerCursor(int32_t(Connection().ReadUB4())); break;
            case MsgEndOfCall: Connection().EndReply(); return Success;
            case MsgError: return SvcCtx->ReadErrorBlock(error, code, &result_);
            default: throw EProtocolError();
        }
    }
}

int32_t TNetStmt::ReadDescribeReply(TNetErrorHandle* error, uint32_t* position) {
    for (;;) {
        int32_t code;
        switch (Connection().ReadUB1()) {
            case MsgReturnParameters:
                if (position) {
                    columns_.ReadOldList(*SvcCtx, *position);
                } else {
                    columns_.ReadList(*SvcCtx, mode_ == TCallMode::Combined);
                }
                break;
            case MsgEndOfCall: Connection().EndReply(); return Success;
            case MsgError: return SvcCtx->ReadErrorBlock(error, code, &result_);
            default: throw EProtocolError();
        }
    }
}

}  // namespace lumaris
