// A list is the count of columns, then for each its type, sizes and flags, its name, and
// fields that depend on the level of the protocol. Servers below release 8 send the
// descriptions of several columns first, then all their names as one text.
#include "oranet/ColumnList.h"

#include <atomic>

#include "oranet/SvcCtx.h"

namespace lumaris {

using namespace oci;

namespace {

// The counter is shared by all lists and atomic, so lists read on different threads get different
// numbers. The first one given is 1.
uint32_t NewNumber() {
    static std::atomic<uint32_t> last = 0;
    return ++last;
}

// Reads the part of a column that all list forms share and stops before the nullable byte. Values
// without a use are still read, because each field is found only by having consumed those before
// it.
void ReadColumnMetadata(TNetSvcCtx& svc, TNetParam& column) {
    TTNSConnection& connection = svc.GetConnection();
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
    // The same two bytes are a scale or a precision of fractional seconds, depending on the type
    // set above. A scale is signed and only its low byte counts: 0x0081 and 0xFF81 both give -127.
    uint16_t scale = connection.ReadUB2();
    if (column.DataType == TypeNumber || column.DataType == TypeIntervalDS) {
        column.Scale = int8_t(scale);
    } else {
        column.FsPrecision = scale;
    }
    column.DataSize = connection.ReadUB4();
    connection.ReadUB4();
    // Only bit 12 is kept, so 0x1000 gives 1.
    column.CharUsed = connection.ReadUB4() >> 12 & 1;
    if (svc.Agreed().TTCLevel >= 5) {
        column.TypeOid = connection.ReadUB4LenBytes();
        column.TypeVersion = connection.ReadUB2();
        connection.ReadUB2();
        column.CharsetForm = connection.ReadUB1();
    }
    if (svc.Agreed().TTCLevel >= 7) column.CharSize = uint16_t(connection.ReadUB4());
    if (svc.Agreed().TTCLevel >= 25) connection.ReadUB4();
}

// What stands behind the name of a column.
void SkipColumnEnd(TNetSvcCtx& svc) {
    TTNSConnection& connection = svc.GetConnection();
    connection.SkipUB4LenBytes();
    connection.SkipUB4LenBytes();
    if (svc.Agreed().TTCLevel >= 9) connection.ReadUB2();
    if (svc.Agreed().TTCLevel >= 12) connection.ReadUB4();
}

// What stands behind the last column.
void SkipListEnd(TNetSvcCtx& svc) {
    TTNSConnection& connection = svc.GetConnection();
    int level = svc.Agreed().TTCLevel;
    connection.SkipUB4LenBytes();
    // Four numbers from level 10 on, two at level 9, none below.
    for (int i = level >= 10 ? 4 : level >= 9 ? 2 : 0; i > 0; --i) connection.ReadUB4();
    if (level >= 11) connection.SkipUB4LenBytes();
}

}  // namespace

void TColumnList::ReadDescription(TNetSvcCtx& svc, bool combined) {
    TTNSConnection& connection = svc.GetConnection();
    connection.ReadUB4();
    ReadList(svc, combined);
    SkipListEnd(svc);
}

void TColumnList::ReadList(TNetSvcCtx& svc, bool combined) {
    TTNSConnection& connection = svc.GetConnection();
    // Set before the early return below, so a list that is kept counts as current too.
    current_ = true;
    uint16_t count = connection.ReadUB2();
    // This byte is there only if columns follow; reading it for an empty list would shift
    // everything behind it.
    if (count && combined) connection.ReadUB1();
    // A query that runs again mostly has the columns that it had.
    if (count && count == columns_.size() && !bytes_.empty() && connection.SkipSame(bytes_)) return;

    // Only here does ReadList renew the number. With an unchanged list the early return keeps the
    // number, the TNetParam objects and pointers to them; from here on the old objects are gone.
    columns_.clear();
    number_ = NewNumber();
    // The place is taken behind the count, so the kept bytes cover just the columns, and the count
    // has to be compared separately.
    const auto start = connection.Place();
    for (; count > 0; --count) {
        auto column = std::make_unique<TNetParam>(statement_);
        ReadColumnMetadata(svc, *column);
        column->Nullable = connection.ReadUB1();
        connection.ReadUB1();
        column->Name = connection.ReadUB4LenString();
        SkipColumnEnd(svc);
        columns_.push_back(std::move(column));
    }
    TByteView list = connection.ReadSince(start);
    bytes_.assign(list.begin(), list.end());
}

// Consumes a description without touching this list. The order of reads must match ReadList column
// by column, or the connection is left in the middle of a field.
void TColumnList::SkipCursorDescription(TNetSvcCtx& svc) {
    TTNSConnection& connection = svc.GetConnection();
    connection.ReadUB1();
    connection.ReadUB2();
    uint16_t count = connection.ReadUB2();
    if (count) connection.ReadUB1();
    for (; count > 0; --count) {
        TNetParam column(nullptr);
        ReadColumnMetadata(svc, column);
        connection.ReadUB1();
        connection.ReadUB1();
        connection.SkipUB4LenBytes();
        SkipColumnEnd(svc);
    }
    SkipListEnd(svc);
}

// Reads one portion of the columns and appends it, so the list must be empty before the first
// portion. The caller repeats the request with the position returned until that is 0.
void TColumnList::ReadOldList(TNetSvcCtx& svc, uint32_t& position) {
    TTNSConnection& connection = svc.GetConnection();
    uint16_t total = connection.ReadUB2(), count = connection.ReadUB2();
    current_ = true;
    number_ = NewNumber();
    // Without kept bytes ReadList can't take its shortcut and compare against a list that was read
    // in this other form.
    bytes_.clear();
    std::vector<uint8_t> lengths;
    size_t first = columns_.size();
    for (uint16_t i = 0; i < count; ++i) {
        auto column = std::make_unique<TNetParam>(statement_);
        ReadColumnMetadata(svc, *column);
        column->Nullable = connection.ReadUB1();
        // The names come later as one text, so their lengths are kept until then.
        lengths.push_back(connection.ReadUB1());
        if (svc.Agreed().TTCLevel >= 5)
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
        // One byte separates the names, and the last may have none behind it. With lengths 2 and
        // 4, the names are bytes 0 to 1 and 3 to 6.
        if (!reader.AtEnd()) reader.Skip(1);
    }
    // With a total of 5 and portions of 3 and 2, the position goes from 0 to 3 and then back to 0.
    // An empty portion also ends the reading, which would otherwise never finish.
    position = count == 0 || columns_.size() >= total ? 0 : position + count;
}

}  // namespace lumaris
