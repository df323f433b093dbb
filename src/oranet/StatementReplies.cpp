// What the server answers to a statement: messages, each behind its type byte, up to
// the error block.
//
//   16  description: the columns of a query
//   6   header of rows, 21 which columns of the next row have changed, 7 a row
//   11  directions of the binds; then 7 brings the values of the output binds
//   8   return parameters, 27 implicit results, 19 a request to be echoed, 4 the end
#include <algorithm>
#include <atomic>

#include "oranet/Lob.h"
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
    return status == Error && code == 1403 && !IsPlSql() ? NoData : status;
}

// All messages up to the error block.
void TNetStmt::ReadMessages() {
    TTNSConnection& connection = Connection();
    bool hasRowHeader = false, hasParameters = false;
    bool bringsRows = fetchRows_ > 0 || type_ == StmtSelect;
    bitVector_.clear();
    for (;;) {
        if (connection.Left() == 0) KeepValues();
        uint8_t message = connection.ReadUB1();
        if (message == MsgRowData && bringsRows) {
            if (!hasRowHeader) throw EProtocolError();
            ReadRow();
            continue;
        }
        KeepValues();
        switch (message) {
            case MsgRowHeader:
                ReadRowHeader();
                hasRowHeader = true;
                break;
            case MsgBitVector:
                connection.ReadUB2();
                bitVector_ = connection.ReadBytes((plan_.size() + 7) / 8);
                break;
            case MsgRowData: ReadOutBinds(); break;
            case MsgReturnParameters:
                if (std::exchange(hasParameters, true)) throw EProtocolError();
                ReadReturnParameters();
                break;
            case MsgBindDirections: ReadBindDirections(); break;
            case MsgDescribe:
                connection.Skip(connection.ReadUB1());
                ReadDescribeInfo();
                PlanColumns();
                break;
            case MsgServerRequest: connection.SendByte19Reply(); break;
            case MsgImplicitResults: ReadImplicitResults(); break;
            case MsgError: return;
            default: throw EProtocolError();
        }
    }
}

// Called when a reply has been read to its end.
void TNetStmt::EndValues() {
    if (!waitingTimes_.empty()) {
        SvcCtx->AskForRegions();
        for (const TWaitingTime& time : std::exchange(waitingTimes_, {}))
            StoreValue(time.Decoder, time.Position, time.Value, 0);
    }
    if (valueError_) std::rethrow_exception(std::exchange(valueError_, nullptr));
}

// ---------------------------------------------------------------- rows

void TNetStmt::ReadRowHeader() {
    TTNSConnection& connection = Connection();
    connection.ReadUB1();
    if (SvcCtx->Agreed().ServerVersion < 8000) {
        connection.ReadUB1();
    } else {
        connection.ReadUB2();
    }
    connection.ReadUB2();
    connection.ReadUB2();
    if (connection.ReadUB2() != 0) throw EProtocolError(40);
    if (SvcCtx->Agreed().ServerVersion < 8100) return;
    bitVector_ = connection.ReadUB4LenBytes();
    connection.SkipUB4LenBytes();
}

void TNetStmt::KeepValues() {
    for (TColumn& column : plan_) column.Value.Keep();
}

void TNetStmt::ReadRow() {
    TTNSConnection& connection = Connection();
    bool direct = fetchIndex_ < fetchRows_;
    if (!direct) rows_.AddRow(plan_.size());
    for (size_t i = 0; i < plan_.size(); ++i) {
        TColumn& column = plan_[i];
        bool same = i / 8 < bitVector_.size() && !(bitVector_[i / 8] >> i % 8 & 1);
        if (!same) {
            if (column.Form == TWireForm::Plain && !column.Indicators && connection.TryReadCLR(column.Value.Data))
                [[likely]] {
                column.Value.Indicator = column.Value.Data.empty() ? -1 : 0;
            } else {
                ReadSpecialValue(column);
            }
        }
        if (!direct && !(same && rows_.AddSame())) rows_.Add(column.Value);
    }
    bitVector_.clear();
    if (direct) StoreRow(fetchIndex_++);
}

// A value that crosses the end of the packet or isn't a plain byte string. It stays in
// memory of its own, and so do the values that point into the packet.
void TNetStmt::ReadSpecialValue(TColumn& column) {
    TTNSConnection& connection = Connection();
    KeepValues();
    TBytes& value = column.Value.Own;
    value.clear();
    switch (column.Form) {
        case TWireForm::Plain: connection.ReadCLRBytes(value); break;
        case TWireForm::Absent: break;
        case TWireForm::Counted: value = connection.ReadUB4LenBytes(); break;
        case TWireForm::Rowid:
            if (connection.ReadUB1()) {
                std::array<uint8_t, 13> rowid;
                SvcCtx->ReadRowid(rowid);
                value.assign(rowid.begin(), rowid.end());
            }
            break;
        case TWireForm::Cursor:
            if (mode_ == TCallMode::Combined) {
                SkipCursorDescribe();
                uint16_t id = connection.ReadUB2();
                value = id < 256 ? TBytes{1, uint8_t(id)} : TBytes{2, uint8_t(id >> 8), uint8_t(id)};
                if (!id) value = {0};
            } else {
                connection.ReadCLRBytes(value);
            }
            break;
        case TWireForm::Object:
            for (int i = 0; i < 3; ++i) connection.SkipUB4LenBytes();
            connection.ReadUB2();
            if (connection.ReadUB4()) {
                connection.ReadUB2();
                connection.ReadCLRBytes(value);
            } else {
                connection.ReadUB2();
            }
            break;
        case TWireForm::Lob:
            if (connection.ReadUB4()) {
                TNetLobPrefetch prefetch;
                if (column.LobPrefetch)
                    prefetch = TNetLobPrefetch::Read(connection, column.WireType, column.Define->LobPrefetchSize);
                connection.ReadCLRBytes(scratch_);
                AppendLobValue(value, column.LobPrefetch ? &prefetch : nullptr, scratch_);
            }
            break;
    }
    column.Value.Data = value;
    column.Value.Indicator = value.empty() ? -1 : 0;
    for (uint8_t i = 0; i < column.Indicators; ++i) {
        int16_t indicator = connection.ReadSB2();
        if (i == 0) column.Value.Indicator = indicator;
    }
}

void TNetStmt::StoreRow(uint32_t position) {
    for (TColumn& column : plan_)
        if (column.Define) StoreValue(column.Decoder, position, column.Value.Data, column.Value.Indicator);
}

void TNetStmt::StoreValue(const TValueDecoder& decoder, uint32_t position, TByteView value, int16_t indicator) {
    static constexpr uint8_t Nothing = 0;
    if (!value.data()) value = {&Nothing, 0};  // an empty value has an address too
    const TNetParam& define = *decoder.Param;
    const TNetBuffers& buffers = define.Buffers;
    uint32_t length = 0;
    const bool wantsNull = define.HasOutCallback() || decoder.TakesNull;
    if (decoder.Function && (wantsNull || (indicator != -1 && buffers.Value))) {
        try {
            decoder.Row = position;
            uint8_t* cell = buffers.Value ? buffers.Value + size_t(position) * buffers.ValueSkip : nullptr;
            length = decoder.Function(decoder, value, cell, indicator);
        } catch (const EUnknownRegion&) {
            waitingTimes_.push_back({decoder, position, TBytes(value.begin(), value.end())});
        } catch (const EError&) {
            if (!valueError_) valueError_ = std::current_exception();  // the reply is read to its end first
        }
    }
    if (buffers.Indicators) Store<int16_t>(buffers.Indicators + size_t(position) * buffers.IndicatorSkip, indicator);
    if (buffers.Lengths) Store<uint16_t>(buffers.Lengths + size_t(position) * buffers.LengthSkip, uint16_t(length));
}

void TNetStmt::DeliverBufferedRows() {
    uint32_t count = std::min(fetchRows_ - fetchIndex_, rows_.Count());
    if (!count) return;
    for (size_t i = 0; i < plan_.size(); ++i) {
        TColumn& column = plan_[i];
        if (!column.Define) continue;
        for (uint32_t row = 0; row < count; ++row) {
            const TRowBuffer::TSlot& slot = rows_.Slot(row, i);
            StoreValue(column.Decoder, fetchIndex_ + row, rows_.Value(slot), slot.Indicator);
        }
    }
    fetchIndex_ += count;
    rows_.Consume(count);
}

// ---------------------------------------------------------------- output binds

void TNetStmt::ReadBindDirections() {
    TTNSConnection& connection = Connection();
    connection.ReadUB1();
    size_t count;
    if (SvcCtx->Agreed().ServerVersion < 8000) {
        count = connection.ReadUB1();
        connection.ReadUB2();
    } else {
        count = connection.ReadUB2();
        count += size_t(connection.ReadUB2()) << 8;
    }
    connection.ReadUB2();
    connection.ReadUB2();
    if (SvcCtx->Agreed().ServerVersion >= 8100) {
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

        TColumn column;
        column.Define = &bind;
        column.WireType = WireTypeOf(bind.Buffers.DataType);
        column.Form = WireForm(column.WireType);
        column.Indicators = 1;
        column.Decoder = ChooseDecoder(*SvcCtx, bind, column.WireType);

        uint32_t room = bind.Buffers.MaxArrayLength ? bind.Buffers.MaxArrayLength : returning_ ? ExecuteRows() : 1;
        uint32_t elements = 1;
        if (returning_ || bind.Buffers.MaxArrayLength) {
            elements = connection.ReadUB4();
            if (bind.Buffers.CurrentElements) Store<uint32_t>(bind.Buffers.CurrentElements, std::min(elements, room));
        }
        if (afterLong && i > 0) connection.ReadUB1();
        if (last) afterLong = last = false;

        uint32_t position = bind.Buffers.MaxArrayLength ? 0 : fetchIndex_;
        uint32_t end = bind.Buffers.MaxArrayLength ? room : rowOffset_ + room;
        for (uint32_t element = 0; element < elements; ++element) {
            constexpr int16_t NoElement = 3105;
            ReadSpecialValue(column);
            if (column.Value.Indicator == NoElement) continue;
            // More rows came back than the caller has cells for: they are dropped.
            if (position < end || !bind.Buffers.ValueSkip)
                StoreValue(column.Decoder, position++, column.Value.Data, column.Value.Indicator);
        }
    }
    ++fetchIndex_;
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
    if (SvcCtx->Agreed().TTCLevel > 9) connection.Skip(connection.ReadUB4());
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
        child->mode_ = mode_;
        child->ReadDescribeInfo();
        child->mode_ = TCallMode::Separate;
        child->result_.Cursor = SvcCtx->ServerCursor(connection.ReadUB2());
        child->state_ = StateExecuted;
        implicitResults_.push_back(std::move(child));
    }
}

// ---------------------------------------------------------------- descriptions

void TNetStmt::ReadDescribeInfo() {
    TTNSConnection& connection = Connection();
    int level = SvcCtx->Agreed().TTCLevel;
    connection.ReadUB4();
    ReadColumnList();
    connection.SkipUB4LenBytes();
    for (int i = level > 9 ? 4 : level > 8 ? 2 : 0; i > 0; --i) connection.ReadUB4();
    if (level > 10) connection.SkipUB4LenBytes();
}

static uint32_t NewDescriptionNumber() {
    static std::atomic<uint32_t> last = 0;
    return ++last;
}

void TNetStmt::ReadColumnList() {
    TTNSConnection& connection = Connection();
    columnsAreCurrent_ = true;
    uint16_t count = connection.ReadUB2();
    if (count && mode_ == TCallMode::Combined) connection.ReadUB1();
    // A query that runs again mostly has the columns that it had.
    if (count && count == columns_.size() && !columnList_.empty() && connection.SkipSame(columnList_)) return;

    columns_.clear();
    descriptionNumber_ = NewDescriptionNumber();
    const auto start = connection.Place();
    for (; count > 0; --count) {
        auto column = std::make_unique<TNetParam>(this);
        ReadColumnMetadata(*column);
        column->Nullable = connection.ReadUB1();
        connection.ReadUB1();
        column->Name = connection.ReadUB4LenString();
        SkipColumnEnd();
        columns_.push_back(std::move(column));
    }
    TByteView list = connection.ReadSince(start);
    columnList_.assign(list.begin(), list.end());
}

// What stands behind the name of a column.
void TNetStmt::SkipColumnEnd() {
    TTNSConnection& connection = Connection();
    connection.SkipUB4LenBytes();
    connection.SkipUB4LenBytes();
    if (SvcCtx->Agreed().TTCLevel > 8) connection.ReadUB2();
    if (SvcCtx->Agreed().TTCLevel > 11) connection.ReadUB4();
}

void TNetStmt::ReadColumnMetadata(TNetParam& column) {
    TTNSConnection& connection = Connection();
    uint8_t type = connection.ReadUB1();
    switch (type) {
        case ServerObject: column.DataType = TypeObject; break;
        case ServerRef: column.DataType = TypeRef; break;
        case ServerTimeStamp: column.DataType = TypeTimeStamp; break;
        case ServerTimeStampTZ: column.DataType = TypeTimeStampTZ; break;
        case ServerIntervalYM: column.DataType = TypeIntervalYM; break;
        case ServerIntervalDS: column.DataType = TypeIntervalDS; break;
        case ServerURowId: column.DataType = TypeRowId; break;
        case ServerTimeStampLTZ: column.DataType = TypeTimeStampLTZ; break;
        default: column.DataType = type;
    }
    connection.ReadUB1();
    column.Precision = connection.ReadUB1();
    uint16_t scale = connection.ReadUB2();
    if (column.DataType == TypeNumber || column.DataType == TypeIntervalDS) {
        column.Scale = int8_t(scale);
    } else {
        column.FsPrecision = scale;
    }
    column.DataSize = connection.ReadUB4();
    connection.ReadUB4();
    column.CharUsed = connection.ReadUB4() >> 12 & 1;
    if (SvcCtx->Agreed().ServerVersion >= 8000) {
        column.TypeOid = connection.ReadUB4LenBytes();
        column.TypeVersion = connection.ReadUB2();
        connection.ReadUB2();
        column.CharsetForm = connection.ReadUB1();
    }
    if (SvcCtx->Agreed().TTCLevel > 6) column.CharSize = uint16_t(connection.ReadUB4());
    if (SvcCtx->Agreed().TTCLevel > 24) connection.ReadUB4();
}

void TNetStmt::SkipCursorDescribe() {
    TTNSConnection& connection = Connection();
    int level = SvcCtx->Agreed().TTCLevel;
    connection.ReadUB1();
    connection.ReadUB2();
    uint16_t count = connection.ReadUB2();
    if (count) connection.ReadUB1();
    for (; count > 0; --count) {
        TNetParam column(this);
        ReadColumnMetadata(column);
        connection.ReadUB1();
        connection.ReadUB1();
        connection.SkipUB4LenBytes();
        SkipColumnEnd();
    }
    connection.SkipUB4LenBytes();
    for (int i = level > 9 ? 4 : level > 8 ? 2 : 0; i > 0; --i) connection.ReadUB4();
    if (level > 10) connection.SkipUB4LenBytes();
}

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
                    ReadOldColumns(*position);
                } else {
                    ReadColumnList();
                }
                break;
            case MsgEndOfCall: Connection().EndReply(); return Success;
            case MsgError: return SvcCtx->ReadErrorBlock(error, code, &result_);
            default: throw EProtocolError();
        }
    }
}

// Columns of a server below release 8, as many as went into one answer: the descriptions
// first, then all names. The position becomes 0 with the last one.
void TNetStmt::ReadOldColumns(uint32_t& position) {
    TTNSConnection& connection = Connection();
    uint16_t total = connection.ReadUB2(), count = connection.ReadUB2();
    columnsAreCurrent_ = true;
    descriptionNumber_ = NewDescriptionNumber();
    std::vector<uint8_t> lengths;
    size_t first = columns_.size();
    for (uint16_t i = 0; i < count; ++i) {
        auto column = std::make_unique<TNetParam>(this);
        ReadColumnMetadata(*column);
        column->Nullable = connection.ReadUB1();
        lengths.push_back(connection.ReadUB1());
        if (SvcCtx->Agreed().ServerVersion >= 8000)
            for (int k = 0; k < 3; ++k) connection.SkipUB4LenBytes();
        columns_.push_back(std::move(column));
    }
    uint16_t size = connection.ReadUB2();
    if (size > 960) throw EProtocolError(107);
    if (size == 0 && count) throw EProtocolError(112);
    TBytes names = connection.ReadCLRBytes();
    if (names.empty() && count) throw EProtocolError(210);
    TByteReader reader(names);
    for (uint16_t i = 0; i < count; ++i) {
        columns_[first + i]->Name = AsText(reader.Bytes(lengths[i]));
        if (!reader.AtEnd()) reader.Skip(1);
    }
    position = count == 0 || columns_.size() >= total ? 0 : position + count;
}

}  // namespace lumaris
