// The way of a row: from the server's packets into the caller's buffers.
//
// The statement says what the columns are (Plan) and where rows go (Begin), then hands
// over each message of a reply that belongs to rows. A row that the caller waits for is
// decoded straight from the packet into the defines. One that came ahead is kept as it
// came, and decoded by DeliverWaiting into the defines that exist by then. A value that
// doesn't fit its buffer can't stop the reply: Finish raises it at the end.
#pragma once

#include <exception>
#include <memory>
#include <vector>

#include "oranet/ColumnList.h"
#include "oranet/RowBuffer.h"
#include "oranet/RowValues.h"
#include "oranet/StatementOptions.h"

namespace lumaris {

// A column of the rows that come: how to read it, where it goes, its latest value.
struct TRowColumn {
    TWireForm Form = TWireForm::Plain;
    uint8_t Indicators = 0;  // UB2 fields behind the value; the first is its indicator
    bool LobPrefetch = false;
    bool CursorDescribed = false;  // a cursor comes as its description and number
    uint16_t WireType = 0;
    TNetParam* Define = nullptr;  // none: the value is dropped
    TValueDecoder Decoder;
    TWireValue Value;
};

class TRowReader {
public:
    // Decides for each column how its values are read and stored. `lobPrefetch`: the server
    // knows the defines, and so which of them want the first data of their LOBs.
    void Plan(TNetSvcCtx& svc, const TColumnList& columns, const std::vector<std::unique_ptr<TNetParam>>& defines,
              TCallMode mode, bool lobPrefetch);
    // The call that begins fills the array positions from `position` to `end` - 1 with rows;
    // further ones wait. An execution has the end 0: all its rows wait, and `position` is where
    // its output binds begin.
    void Begin(uint32_t position, uint32_t end);
    // Forgets the plan, and the rows that wait.
    void Forget() { plan_.clear(), waiting_.Clear(); }

    // The array position that is filled next.
    uint32_t Position() const { return position_; }
    void NextPosition() { ++position_; }
    uint32_t End() const { return end_; }

    // -- Rows that came ahead.
    uint32_t Waiting() const { return waiting_.Count(); }
    void DropWaiting() { waiting_.Clear(); }
    void DeliverWaiting();

    // -- The messages of a reply, each behind its type byte.
    void BeginReply() { changed_.clear(); }
    void ReadHeader(TNetSvcCtx& svc);
    void ReadChangedColumns(TNetSvcCtx& svc);
    void ReadRow(TNetSvcCtx& svc);
    // Must be called before another packet is read: the next row may leave out a value that
    // hasn't changed.
    void KeepValues() {
        for (TRowColumn& column : plan_) column.Value.Keep();
    }
    // The reply broke off, perhaps within a row.
    void DropUnfinishedRow() { waiting_.DropUnfinishedRow(); }
    // Called when the reply has been read to its end. Raises the first value that didn't fit.
    void Finish(TNetSvcCtx& svc);

    // -- Single values, of output binds too.

    // Reads a value of any form into the column's own memory.
    void ReadValue(TNetSvcCtx& svc, TRowColumn& column);
    void StoreValue(const TValueDecoder& decoder, uint32_t position, TByteView value, int16_t indicator);

private:
    // A time in a region whose number the server is still to be asked for.
    struct TWaitingTime {
        TValueDecoder Decoder;
        uint32_t Position;
        TBytes Value;
    };

    std::vector<TRowColumn> plan_;
    uint32_t position_ = 0, end_ = 0;
    TBytes changed_;  // of the next row: a clear bit means the value of the row before
    TRowBuffer waiting_;
    TBytes locator_;
    std::exception_ptr valueError_;
    std::vector<TWaitingTime> waitingTimes_;
};

}  // namespace lumaris
