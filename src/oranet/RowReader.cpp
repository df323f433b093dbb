// What a reply says of rows:
//
//   header of rows    ..., from release 8.1 on the changed columns
//   changed columns   one bit a column, the lowest first; a clear bit leaves the value out
//   a row             the values, each in the form of its type (see TWireForm), perhaps with
//                     indicators behind it
#include "oranet/RowReader.h"

#include <algorithm>

#include "oranet/Lob.h"
#include "oranet/SvcCtx.h"
#include "oranet/ValueTypes.h"

namespace lumaris {

using namespace oci;

// Settles before any row is read how each column travels and where it goes. The server's
// description decides if there is one in Combined mode, otherwise the caller's defines do.
void TRowReader::Plan(TNetSvcCtx& svc, const TColumnList& columns,
                      const std::vector<std::unique_ptr<TNetParam>>& defines, TCallMode mode, bool lobPrefetch) {
    bool described = mode == TCallMode::Combined && !columns.Empty();
    plan_.resize(described ? columns.Size() : defines.size());
    for (size_t i = 0; i < plan_.size(); ++i) {
        TRowColumn& column = plan_[i];
        // A column behind the last define is still read, to get past its bytes, but is stored
        // nowhere.
        column.Define = i < defines.size() ? defines[i].get() : nullptr;
        column.WireType = described       ? columns[i].DataType
                          : column.Define ? WireTypeOf(column.Define->Buffers.DataType)
                                          : uint16_t(TypeChar);  // of a gap between the defines
        bool isLong = IsLong(column.WireType);
        column.Form = WireForm(column.WireType);
        // A column that can only be NULL has the size 0. So have LONGs, which always carry a value.
        if (column.Form == TWireForm::Plain && described && columns[i].DataSize == 0 && !isLong)
            column.Form = TWireForm::Absent;
        // Separate mode has one indicator for each column. Elsewhere a LONG has two, and other
        // types have one in Redefine mode and none otherwise. None is what lets ReadRow take its
        // short way.
        column.Indicators = mode == TCallMode::Separate ? 1 : isLong ? 2 : mode == TCallMode::Redefine;
        column.CursorDescribed = mode == TCallMode::Combined;
        column.LobPrefetch = lobPrefetch && column.Define && column.Define->WantsLobPrefetch() &&
                             svc.Agreed().ServerVersionNumber >= 11000;
        if (column.Define) column.Decoder = ChooseDecoder(svc, *column.Define, column.WireType);
    }
}

// Rows from position up to, but not including, end go straight into the caller's memory; later
// ones wait in waiting_, which stays untouched here.
void TRowReader::Begin(uint32_t position, uint32_t end) {
    position_ = position;
    end_ = end;
    valueError_ = nullptr;
    waitingTimes_.clear();
}

void TRowReader::ReadHeader(TNetSvcCtx& svc) {
    TTNSConnection& connection = svc.GetConnection();
    connection.ReadUB1();
    // This field is one byte wide below level 5. Every field must be read in its exact width even
    // if its value is dropped, or all that follows shifts.
    if (svc.Agreed().TTCLevel < 5) {
        connection.ReadUB1();
    } else {
        connection.ReadUB2();
    }
    connection.ReadUB2();
    connection.ReadUB2();
    if (connection.ReadUB2() != 0) throw EProtocolError(40);
    if (svc.Agreed().TTCLevel < 6) return;
    changed_ = connection.ReadUB4LenBytes();
    connection.SkipUB4LenBytes();
}

void TRowReader::ReadChangedColumns(TNetSvcCtx& svc) {
    svc.GetConnection().ReadUB2();
    // Rounded up to whole bytes: 9 columns take 2.
    changed_ = svc.GetConnection().ReadBytes((plan_.size() + 7) / 8);
}

// Reads a whole row before any of it reaches the caller's memory, so a row that breaks off with an
// exception leaves that memory as it was. Without room there, the row goes to waiting_.
void TRowReader::ReadRow(TNetSvcCtx& svc) {
    TTNSConnection& connection = svc.GetConnection();
    bool direct = position_ < end_;
    if (!direct) waiting_.AddRow(plan_.size());
    for (size_t i = 0; i < plan_.size(); ++i) {
        TRowColumn& column = plan_[i];
        // With the mask 00000101 and three columns, 0 and 2 are read and 1 repeats its last value.
        // Columns beyond the mask, or all when it is empty, are read.
        bool same = i / 8 < changed_.size() && !(changed_[i / 8] >> i % 8 & 1);
        if (!same) {
            if (column.Form == TWireForm::Plain && !column.Indicators && connection.TryReadCLR(column.Value.Data))
                [[likely]] {
                column.Value.Indicator = column.Value.Data.empty() ? -1 : 0;
            } else {
                ReadValue(svc, column);
            }
        }
        // AddSame repeats the slot and copies no bytes. It fails for the first row in the buffer,
        // whose predecessor may have gone to the caller; the value still held by the column is
        // then copied.
        if (!direct && !(same && waiting_.AddSame())) waiting_.Add(column.Value);
    }
    // The mask holds for one row only; the next would otherwise leave out the same columns.
    changed_.clear();
    if (!direct) return;
    for (TRowColumn& column : plan_)
        if (column.Define) StoreValue(column.Decoder, position_, column.Value.Data, column.Value.Indicator);
    ++position_;
}

// A value that crosses the end of the packet or isn't a plain byte string. It stays in
// memory of its own, and so do the values that point into the packet.
void TRowReader::ReadValue(TNetSvcCtx& svc, TRowColumn& column) {
    TTNSConnection& connection = svc.GetConnection();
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
                svc.ReadRowid(rowid);
                value.assign(rowid.begin(), rowid.end());
            }
            break;
        case TWireForm::Cursor:
            if (column.CursorDescribed) {
                TColumnList::SkipCursorDescription(svc);
                uint16_t id = connection.ReadUB2();
                // The cursor number becomes a length and its bytes, the high one first: 5 gives 1,
                // 5 and 300 gives 2, 1, 44. Number 0 gives a single 0, which isn't empty and so
                // isn't taken for NULL.
                value = id < 256 ? TBytes{1, uint8_t(id)} : TBytes{2, uint8_t(id >> 8), uint8_t(id)};
                if (!id) value = {0};
            } else {
                connection.ReadCLRBytes(value);
            }
            break;
        case TWireForm::Object:
            for (int i = 0; i < 3; ++i) connection.SkipUB4LenBytes();
            connection.ReadUB2();
            // The number only tells whether a value follows. Both branches read the two-byte field
            // behind it to stay in step.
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
                // Prefetched data stands before the locator, so it must be read exactly when Plan
                // expected it. Plan sets LobPrefetch only along with a Define.
                if (column.LobPrefetch)
                    prefetch = TNetLobPrefetch::Read(connection, column.WireType, column.Define->LobPrefetchSize);
                connection.ReadCLRBytes(locator_);
                AppendLobValue(value, column.LobPrefetch ? &prefetch : nullptr, locator_);
            }
            break;
    }
    // Own may have got other memory while it was filled, so the view is taken anew.
    column.Value.Data = value;
    column.Value.Indicator = value.empty() ? -1 : 0;
    // The first indicator overrules the guess from the empty value; a second is read and dropped.
    for (uint8_t i = 0; i < column.Indicators; ++i) {
        int16_t indicator = connection.ReadSB2();
        if (i == 0) column.Value.Indicator = indicator;
    }
}

// Decodes one value into the caller's row. A NULL reaches the decoder only if there is an out
// callback or the decoder takes NULLs; otherwise the cell keeps its content and the length is 0.
void TRowReader::StoreValue(const TValueDecoder& decoder, uint32_t position, TByteView value, int16_t indicator) {
    static constexpr uint8_t Nothing = 0;
    if (!value.data()) value = {&Nothing, 0};  // an empty value has an address too
    const TNetParam& define = *decoder.Param;
    const TNetBuffers& buffers = define.Buffers;
    uint32_t length = 0;
    const bool wantsNull = define.HasOutCallback() || decoder.TakesNull;
    if (decoder.Function && (wantsNull || (indicator != -1 && buffers.Value))) {
        try {
            decoder.Row = position;
            // Widened before multiplying, so that large arrays don't overflow 32 bits. Row 3 at a
            // skip of 40 starts at byte 120.
            uint8_t* cell = buffers.Value ? buffers.Value + size_t(position) * buffers.ValueSkip : nullptr;
            length = decoder.Function(decoder, value, cell, indicator);
        } catch (const EUnknownRegion&) {
            // The bytes are copied because the packet or buffer that holds them is gone when
            // Finish tries again.
            waitingTimes_.push_back({decoder, position, TBytes(value.begin(), value.end())});
        } catch (const EError&) {
            if (!valueError_) valueError_ = std::current_exception();  // the reply is read to its end first
        }
    }
    if (buffers.Indicators) Store<int16_t>(buffers.Indicators + size_t(position) * buffers.IndicatorSkip, indicator);
    if (buffers.Lengths) Store<uint16_t>(buffers.Lengths + size_t(position) * buffers.LengthSkip, uint16_t(length));
}

// Moves as many waiting rows as fit, after Begin has set the range. From position 2 to end 10 with
// 5 waiting, rows 2 to 6 are filled and position_ becomes 7.
void TRowReader::DeliverWaiting() {
    uint32_t count = std::min(end_ - position_, waiting_.Count());
    if (!count) return;
    // The rows may have been read under an earlier plan; another number of columns raises
    // EProtocolError.
    waiting_.CheckColumns(plan_.size());
    for (size_t i = 0; i < plan_.size(); ++i) {
        TRowColumn& column = plan_[i];
        if (!column.Define) continue;
        for (uint32_t row = 0; row < count; ++row) {
            const TRowBuffer::TSlot& slot = waiting_.Slot(row, i);
            StoreValue(column.Decoder, position_ + row, waiting_.Value(slot), slot.Indicator);
        }
    }
    position_ += count;
    // Only now, since emptying the buffer frees or clears the bytes that the values point to.
    waiting_.Consume(count);
}

void TRowReader::Finish(TNetSvcCtx& svc) {
    if (!waitingTimes_.empty()) {
        svc.AskForRegions();
        // The list is taken out first, as StoreValue may add to waitingTimes_ while this loop
        // runs.
        for (const TWaitingTime& time : std::exchange(waitingTimes_, {}))
            StoreValue(time.Decoder, time.Position, time.Value, 0);
    }
    // Raised last, once the other values are stored, and cleared so that it isn't raised twice.
    if (valueError_) std::rethrow_exception(std::exchange(valueError_, nullptr));
}

}  // namespace lumaris
