/*
 * Turns the values in a caller's bind buffers into the form in which they travel to the server.
 * CheckBindValues goes first: it tries the conversions that can fail before anything is written,
 * and it measures long texts, which AnnounceType needs to choose a length. AnnounceType gives the
 * type and the length that the server is told. ChooseBindWriter then picks, once for each bind,
 * the function and the encodings, and TBindWriter::Write sends the value of one row with them.
 */
#include "oranet/BindValues.h"

#include <algorithm>
#include <cmath>

#include "oranet/BinaryFloat.h"
#include "oranet/Descriptors.h"
#include "oranet/Lob.h"
#include "oranet/NetText.h"
#include "oranet/ObjectInstances.h"
#include "oranet/Statement.h"
#include "oranet/ValueTypes.h"
#include "oravalues/CharsetIds.h"
#include "oravalues/DateTime.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"

namespace lumaris {

using namespace oci;

namespace {

// The largest signed 32-bit number, announced for objects and used as the ceiling for LONG
// lengths.
constexpr uint32_t Unlimited = 0x7FFFFFFF;

// The length announced for an output column, made from the size of the caller's buffer; a negative
// size counts as 0.
uint32_t DefineLength(const TNetAgreement& agreed, const TNetParam& param) {
    uint32_t size = uint32_t(std::max(param.Buffers.ValueSize, 0));
    if (param.CharsetId == CharsetUtf16) {
        // A buffer in UTF-16 is counted in units of two bytes, each of which may need the longest
        // character of the server's UTF-8. At three bytes, 200 bytes of buffer make 100 * 3 = 300.
        // The product is taken in 64 bits and then held to 4000.
        uint64_t length = uint64_t(size / 2) * uint64_t(GetMaxCharLength(Utf8CharsetForVersion(agreed.ServerVersion)));
        return uint32_t(std::min<uint64_t>(length, 4000));
    }
    return param.CharsetForm == FormNational ? 2 * size : size;
}

// Characters of four bytes take six in the character set UTF8.
uint64_t GrownSize(const TNetAgreement& agreed, uint64_t size) {
    // Six bytes for four is half as much again: 100 bytes may become 150.
    return agreed.ClientCharsetId == CharsetSurrogateUtf8 ? size + size / 2 : size;
}

// Of a column, in bytes. A longer bind may pass for a LONG.
constexpr uint32_t UsualSize = 4000;

// The bytes of the longest text that the caller's buffer holds.
uint64_t MaxTextSize(const TNetParam& param) {
    const uint64_t unit = param.CharsetId == CharsetUtf16 ? 2 : 1;
    // At least one unit, so that a bind without room is never announced with a length of 0 for
    // that reason.
    const uint64_t size = std::max(uint64_t(std::max(param.Buffers.ValueSize, 0)), unit);
    // A terminated type gives up one unit for its terminator: 20 bytes of UTF-16 hold 18 bytes of
    // text. A buffer of a single unit is not reduced to nothing.
    return IsTerminated(param.Buffers.DataType) && size > unit ? size - unit : size;
}

// What it can become on its way.
uint64_t MaxWireLength(const TNetAgreement& agreed, const TNetParam& param) {
    // An upper bound, not a measurement: it assumes that the buffer is full of the shortest
    // characters and that each becomes the longest one of the target character set.
    const bool wide = param.CharsetId == CharsetUtf16;
    uint64_t size = MaxTextSize(param);
    // A bind without a character set of its own uses that of the client.
    int charset = param.CharsetId ? param.CharsetId : agreed.ClientCharsetId;
    if (!wide && param.CharsetForm != FormNational) size = GrownSize(agreed, size);
    uint64_t least = uint64_t(GetMinCharLength(charset));
    if (param.CharsetForm == FormNational) {
        // Dividing by the shortest character gives the number of characters. With 100 bytes of a
        // single-byte set and a target of up to three bytes, the bound is 300.
        size = size * uint64_t(GetMaxCharLength(agreed.ServerNationalCharsetId)) / least;
    } else if (wide) {
        size = size / 2 * uint64_t(GetMaxCharLength(agreed.ClientCharsetId));
    } else if (charset != agreed.ClientCharsetId) {
        size = size * uint64_t(GetMaxCharLength(agreed.ClientCharsetId)) / least;
    }
    return size;
}

// Chooses between the room in the buffer and the length of the real values. It reads LongestText,
// so CheckBindValues must have run before for a text outside PL/SQL.
uint32_t BindLength(const TNetAgreement& agreed, const TNetParam& param, bool plSql) {
    const uint64_t size = MaxWireLength(agreed, param);
    // PL/SQL goes by the buffer alone, up to a limit that depends on the protocol level; the
    // values are not measured for it.
    if (plSql) return uint32_t(std::min<uint64_t>(size, agreed.TTCLevel < 11 ? 32512 : 65534));
    // The values decide, not what they might be: servers look for what is announced as longer than
    // a column behind the other values, and cut or refuse what is longer than announced.
    const uint32_t limit = uint32_t(agreed.MaxVarcharSize), usual = std::min(limit, UsualSize);
    // Whoever has room for more may be waiting for an output.
    const bool isUsual = MaxTextSize(param) / (param.CharsetId == CharsetUtf16 ? 2 : 1) <= UsualSize;
    if (isUsual && param.LongestText <= usual) return uint32_t(std::min<uint64_t>(size, usual));
    // The room is held to the server's limit, but a measured text is not: a longer one is
    // announced at its full length, so that it isn't cut.
    return std::max(param.LongestText, uint32_t(std::min<uint64_t>(size, limit)));
}

// The same question for LONG binds, whose length may grow by a factor when the character set
// changes on the way.
uint32_t LongLength(const TNetAgreement& agreed, const TNetParam& param, bool plSql) {
    uint32_t size = uint32_t(std::max(param.Buffers.ValueSize, 0));
    uint32_t factor = 1;
    if (IsUTF8CharsetId(agreed.ClientCharsetId) && param.CharsetId && !IsUTF8CharsetId(param.CharsetId)) {
        factor = 3;
    } else if (plSql) {
        factor = uint32_t(std::min(3, GetMaxCharLength(agreed.ServerCharsetId)));
    } else {
        // With no change of character set to allow for, only the growth of four-byte characters
        // counts.
        return uint32_t(std::min<uint64_t>(GrownSize(agreed, size), Unlimited));
    }
    // 536870912 is 2^29. Below it, even three times the size stays under 2^31, so the product
    // fits; from there on the ceiling is announced instead.
    return factor > 1 && size >= 536870912 ? Unlimited : size * factor;
}

// A bind that is longer than the server takes in place; it stands behind the others. Servers up
// to 12.1 think of what a text could become in their own character set, later ones go by the
// announced length alone.
bool ExceedsInlineLimit(const TNetAgreement& agreed, const TNetParam& bind, uint32_t limit) {
    // Where a length in characters is given, it alone decides.
    if (bind.CharSize) return limit < bind.CharSize;
    if (limit < bind.DataSize) return true;
    if (agreed.TTCLevel >= 15 || bind.CharsetForm == FormNational || agreed.ClientCharsetId == agreed.ServerCharsetId)
        return false;
    // An example: 2000 bytes announced against a limit of 4000 pass the first test, but at three
    // bytes a character they could become 6000, so the bind goes behind the others.
    return uint64_t(bind.DataSize) * uint64_t(std::min(3, GetMaxCharLength(agreed.ServerCharsetId))) > limit;
}
// Tells whether a value must be sent after all the others of its row. It goes by DataSize, so the
// announced length has to be set in the bind before the answer means anything.
bool IsDeferred(const TNetAgreement& agreed, const TNetParam& bind, bool plSql) {
    if (plSql) return false;
    uint32_t inlineLong = uint32_t(agreed.MaxStringSize);
    switch (bind.Buffers.DataType) {
        case TypeLong:
            // Equal sizes mean that the announced length holds no allowance for growth yet, so the
            // growth has to be considered here. Otherwise a plain comparison will do.
            if (bind.DataSize == uint32_t(bind.Buffers.ValueSize)) return ExceedsInlineLimit(agreed, bind, inlineLong);
            return inlineLong < bind.DataSize;
        case TypeLongRaw: return inlineLong < bind.DataSize;
        default: break;
    }
    return IsText(bind.Buffers.DataType) && ExceedsInlineLimit(agreed, bind, uint32_t(agreed.MaxVarcharSize));
}

// ---------------------------------------------------------------- values

using TWriter = TBindWriter;

// The bytes of a text value: up to its terminator, or as many as the length array says.
TByteView TextBytes(const TWriter& w, const uint8_t* cell, const uint8_t* length) {
    const TNetBuffers& buffers = w.Param->Buffers;
    size_t unit = w.Unit;
    // Counted in units of one or two bytes, as is everything up to the return.
    size_t room = size_t(std::max(buffers.ValueSize, 0)) / unit;
    // The last unit belongs to the terminator: 20 bytes of UTF-16 give 10 units, of which 9 may be
    // text.
    if (IsTerminated(buffers.DataType) && room) --room;
    size_t count = 0;
    if (length && !IsTerminated(buffers.DataType)) {
        // The length array counts units too, and it can't reach beyond the buffer. Terminated
        // types ignore it and look for their zero.
        count = std::min<size_t>(Load<uint16_t>(length), room);
    } else if (unit == 1) {
        auto end = static_cast<const uint8_t*>(std::memchr(cell, 0, room));
        // Without a zero in the buffer the text takes all the room there is.
        count = end ? size_t(end - cell) : room;
    } else {
        while (count < room && Load<uint16_t>(cell + 2 * count)) ++count;
    }
    return {cell, count * unit};
}

// Hands the text on as it travels.
template <class F>
auto WithWireText(const TWriter& w, TByteView text, F&& use) {
    // Encodings are compared by address, so the same object on both sides means that no conversion
    // is needed.
    if (w.Wire == w.Caller || text.empty()) return use(text);
    // The two encodings differ only in long characters. A text without them goes out as it is,
    // which spares a copy.
    if (w.IsNearlyUtf8 && !TSurrogatesEncoding::HasLongCharacters(text)) return use(text);
    const TBytes converted = TEncoding::Convert(*w.Caller, *w.Wire, text);
    // The converted bytes live only until this call returns: the function given must use them up
    // at once and must not keep the view.
    return use(TByteView(converted));
}

void WriteText(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t* length) {
    WithWireText(w, TextBytes(w, cell, length), [&](TByteView text) { connection.WriteCLR(text); });
}

// The first bytes of an integer of any width, sign extended or not.
void WriteInteger(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    int32_t size = w.Param->Buffers.ValueSize;
    // A width in between reads the next smaller type: a size of 3 loads two bytes, a size of 0
    // still loads one.
    int64_t value = size < 2   ? Load<int8_t>(cell)
                    : size < 4 ? Load<int16_t>(cell)
                    : size < 8 ? Load<int32_t>(cell)
                               : Load<int64_t>(cell);
    connection.WriteCLR(TOCINumber::FromInt(value));
}
void WriteUnsigned(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    // Kept apart from WriteInteger so that the top bit counts as part of the value: a single byte
    // FF is 255 here and -1 there.
    int32_t size = w.Param->Buffers.ValueSize;
    uint64_t value = size < 2   ? Load<uint8_t>(cell)
                     : size < 4 ? Load<uint16_t>(cell)
                     : size < 8 ? Load<uint32_t>(cell)
                                : Load<uint64_t>(cell);
    connection.WriteCLR(TOCINumber::FromUInt(value));
}
void WriteFloat(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    // The conversion can fail for values that a NUMBER can't hold, which is why CheckBindValues
    // tries large ones beforehand.
    connection.WriteCLR(TOCINumber::FromReal(Load<double>(cell)));
}
void WriteVarNum(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    connection.WriteCLR(OCINumberBytes(cell));
}
void WriteBinaryFloat(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    uint8_t wire[4];
    // 1.0 is 3F800000 and travels as BF800000; -1.0 is BF800000 and travels as 407FFFFF, so that
    // the bytes sort as the values do.
    TNetBinaryFloat::Encode(Load<float>(cell), wire);
    connection.WriteCLR(wire);
}
void WriteBinaryDouble(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    uint8_t wire[8];
    TNetBinaryDouble::Encode(Load<double>(cell), wire);
    connection.WriteCLR(wire);
}
void WriteBoolean(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    int32_t size = w.Param->Buffers.ValueSize;
    // Any value but zero within the width that is read counts as true.
    uint32_t value = size < 2 ? Load<uint8_t>(cell) : size < 4 ? Load<uint16_t>(cell) : Load<uint32_t>(cell);
    constexpr uint8_t True[] = {1, 1}, False[] = {0};
    connection.WriteCLR(value ? TByteView(True) : TByteView(False));
}

void WriteRaw(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t* length) {
    size_t size = size_t(std::max(w.Param->Buffers.ValueSize, 0));
    // The length array can shorten the value but not extend it beyond the buffer.
    if (length) size = std::min<size_t>(size, Load<uint16_t>(length));
    connection.WriteCLR({cell, size});
}

// A value that the caller hands out in pieces; or the buffer, when there is one.
void WriteLong(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t* length) {
    TNetParam& bind = *w.Param;
    if (!bind.InCallback) {
        // No callback and no buffer: an empty value goes out.
        if (!cell) return connection.WriteCLR({});
        // Equal encodings send the bytes untouched. That holds for each LONG RAW, as
        // ChooseBindWriter gives it the same encoding on both sides.
        return w.Wire == w.Caller ? WriteRaw(w, connection, cell, length) : WriteText(w, connection, cell, length);
    }
    TBytes value;
    // The callback gets the kind of piece that we expect and overwrites it with the kind it gave.
    // First, next, last ends the loop by its condition; a value given in one piece leaves it by
    // the break.
    for (uint8_t piece = PieceFirst; piece != PieceLast;) {
        void* buffer = nullptr;
        void* indicator = nullptr;
        uint32_t size = 0;
        uint8_t given = piece;
        bind.InCallback(bind.InContext, bind.GetHandle(), w.Row, 0, &buffer, &size, &given, &indicator);
        bool isNull = indicator && Load<int16_t>(indicator) != 0;
        // A piece without bytes, or marked as NULL, adds nothing, but its kind still decides
        // whether the loop goes on.
        if (size && buffer && !isNull) {
            auto bytes = static_cast<const uint8_t*>(buffer);
            value.insert(value.end(), bytes, bytes + size);
        }
        if (given == PieceOne) break;
        piece = given == PieceLast ? PieceLast : PieceNext;
    }
    // Converted only when it is complete, because a character may be split between two pieces.
    if (w.Wire != w.Caller) value = TEncoding::Convert(*w.Caller, *w.Wire, value);
    connection.WriteCLR(value);
}

void WriteDateTime(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    connection.WriteCLR(CellHandle<TNetDateTimeDescriptor>(cell).Value.Bytes());
}
void WriteZonedTime(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    bool bytes = w.Param->Buffers.DataType == TypeTimeStampTZBytes;
    // The cell holds either the bytes of the value itself or a handle to a descriptor that has
    // them; from here on both are treated alike.
    TByteView value =
        bytes ? TByteView(cell, OraTimeStampTZSize) : CellHandle<TNetDateTimeDescriptor>(cell).Value.Bytes();
    // CheckBindValues has made the same conversion before, so a zone that can't be converted was
    // noticed there.
    connection.WriteCLR(TimeStampTZToLocal(value, w.Svc->Agreed().ConvertTimeZones));
}
void WriteInterval(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    connection.WriteCLR(CellHandle<TNetIntervalDescriptor>(cell).Value.Bytes());
}
// Values whose bytes the caller has: their length is that of the type, or counted.
template <size_t Size>
void WriteImage(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t* length) {
    // Without a length array the full size of the type is sent; with one, at most that size.
    connection.WriteCLR({cell, length ? std::min<size_t>(Load<uint16_t>(length), Size) : Size});
}

void WriteCursor(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    uint32_t id = uint32_t(CellHandle<TNetStmt>(cell).CursorId(*w.Svc));
    // The first byte tells how many bytes of the id follow, highest first: 0 gives 00, 5 gives 01
    // 05, and 300 gives 02 01 2C.
    uint8_t size = id == 0 ? 0 : id < 256 ? 1 : 2;
    const uint8_t bytes[] = {size, uint8_t(size < 2 ? id : id >> 8), uint8_t(id)};
    connection.WriteCLR({bytes, size + 1u});
}

void WriteLob(const TWriter& w, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    TByteView locator = CellHandle<TNetLobLocator>(cell).Locator;
    // A locator too short for its own length field is sent as NULL.
    if (locator.size() < 2) return connection.WriteUB1(0);
    if (w.Svc->Agreed().TTCLevel >= 6) {
        // The first two bytes of a locator hold the length of what follows them: 84 there means 86
        // in all. Bytes behind that are left out, and the length never goes beyond what is held.
        locator = locator.first(std::min(locator.size(), LoadBE<uint16_t>(locator.data()) + size_t(2)));
        connection.WriteUB4(uint32_t(locator.size()));
    }
    connection.WriteCLR(locator);
}

// Three identifiers and a version that may be left out, the length, 1, and the image.
void WriteObject(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    // A missing cell, a missing instance and one that is NULL all lead to an empty image.
    auto* instance = cell ? NetHandle<TNetObjectInstance>(Load<void*>(cell)) : nullptr;
    TBytes image;
    if (instance && !instance->IsNull()) instance->AppendImage(image);
    connection.WriteZeros(3);
    connection.WriteUB4(0);
    connection.WriteUB4(uint32_t(image.size()));
    connection.WriteUB4(1);
    // For NULL the announced length is 0 and no image follows; this is why IsNull leaves objects
    // to this function.
    if (!image.empty()) connection.WriteCLR(image);
}
void WriteRef(const TWriter&, TTNSConnection& connection, const uint8_t* cell, const uint8_t*) {
    auto* ref = cell ? NetHandle<TNetRefInstance>(Load<void*>(cell)) : nullptr;
    // Instances know whether they are NULL, so the reference ends as an empty value here and not
    // in Write.
    connection.WriteCLR(ref && !ref->IsNull() ? TByteView(ref->Image) : TByteView());
}

// Goes by the caller's type, while AnnounceType names the type for the server: a type added to one
// needs its match in the other, or the server would misread the bytes. Types without a function of
// their own go out as raw bytes.
TBindWriter::TFunction ChooseFunction(uint16_t type) {
    switch (type) {
        case TypeChar:
        case TypeString:
        case TypeFixedChar:
        case TypeFixedString: return WriteText;
        case TypeInteger: return WriteInteger;
        case TypeUnsigned: return WriteUnsigned;
        case TypeFloat: return WriteFloat;
        case TypeVarNum: return WriteVarNum;
        case TypeBinaryFloat: return WriteBinaryFloat;
        case TypeBinaryDouble: return WriteBinaryDouble;
        case TypeBoolean: return WriteBoolean;
        case TypeLong:
        case TypeLongRaw: return WriteLong;
        case TypeTimeStamp:
        case TypeTimeStampLTZ: return WriteDateTime;
        case TypeTimeStampTZ:
        case TypeTimeStampTZBytes: return WriteZonedTime;
        case TypeTimeStampBytes: return WriteImage<OraTimeStampSize>;
        case TypeIntervalYM:
        case TypeIntervalDS: return WriteInterval;
        case TypeIntervalYMBytes: return WriteImage<IntervalYMSize>;
        case TypeIntervalDSBytes: return WriteImage<IntervalDSSize>;
        case TypeObject: return WriteObject;
        case TypeRef: return WriteRef;
        case TypeCursorColumn:
        case TypeCursor: return WriteCursor;
        case TypeClob:
        case TypeBlob:
        case TypeBFile:
        case TypeCFile: return WriteLob;
        default: return WriteRaw;
    }
}

}  // namespace

// The server's type and length for a bind or a define. Several types of the caller share one on
// the wire, because the writers bring them into the same form.
TAnnouncedType AnnounceType(const TNetAgreement& agreed, const TNetParam& param, bool plSql) {
    uint16_t type = param.Buffers.DataType;
    uint32_t size = uint32_t(std::max(param.Buffers.ValueSize, 0));
    // A function, so that the length of a text is worked out only for the types that need it.
    auto textLength = [&] { return param.IsDefine ? DefineLength(agreed, param) : BindLength(agreed, param, plSql); };
    switch (type) {
        case TypeChar:
        case TypeString:
        case TypeOldRowId:
        case TypeRowId: return {TypeChar, textLength()};
        case TypeFixedChar:
        case TypeFixedString: return {TypeFixedChar, textLength()};
        // Whatever the width or sign in the caller's buffer, numbers are written as NUMBER and
        // therefore announced with its full size.
        case TypeNumber:
        case TypeInteger:
        case TypeFloat:
        case TypeUnsigned: return {TypeNumber, sizeof(TOCINumberValue)};
        case TypeLong: return {TypeLong, LongLength(agreed, param, plSql)};
        case TypeBinaryFloat: return {TypeFloatColumn, 4};
        case TypeBinaryDouble: return {TypeDoubleColumn, 8};
        // A bind is announced with at least one byte even if its buffer has none; a define keeps
        // its 0.
        case TypeRaw: return {TypeRaw, param.IsDefine ? size : std::max(size, 1u)};
        case TypeCursorColumn:
        case TypeCursor: return {TypeCursorColumn, 1};
        case TypeObject: return {ServerObject, Unlimited};
        case TypeRef: return {ServerRef, 36};
        case TypeClob:
        case TypeBlob:
        case TypeBFile:
        case TypeCFile: return {uint8_t(type), 4};
        // Bytes and descriptors differ only in the caller's memory, so both forms have the same
        // announcement; the same goes for the pairs below.
        case TypeTimeStampBytes:
        case TypeTimeStamp: return {ServerTimeStamp, OraTimeStampSize};
        case TypeTimeStampTZBytes:
        case TypeTimeStampTZ: return {ServerTimeStampTZ, OraTimeStampTZSize};
        case TypeIntervalYMBytes:
        case TypeIntervalYM: return {ServerIntervalYM, IntervalYMSize};
        case TypeIntervalDSBytes:
        case TypeIntervalDS: return {ServerIntervalDS, IntervalDSSize};
        case TypeTimeStampLTZ: return {ServerTimeStampLTZ, OraTimeStampSize};
        default: return {uint8_t(type), size};
    }
}

static const uint8_t* Cell(const TNetBuffers& buffers, uint32_t position) {
    // Widened before the multiplication, so that large arrays don't overflow 32 bits. Without a
    // buffer the answer is null, which the writers of LONG, objects and references expect.
    return buffers.Value ? buffers.Value + size_t(position) * buffers.ValueSkip : nullptr;
}

static bool IsNull(const TNetParam& bind, uint32_t position) {
    const TNetBuffers& buffers = bind.Buffers;
    // Instances know it themselves, and a NULL object has a form of its own.
    if (bind.InCallback || buffers.DataType == TypeObject || buffers.DataType == TypeRef) return false;
    // Comes after the test for a callback, since a bind that is fed in pieces may have no buffer
    // and still have a value.
    if (!buffers.Value) return true;
    // An indicator other than zero means NULL, whatever its sign.
    return buffers.Indicators && Load<int16_t>(buffers.Indicators + size_t(position) * buffers.IndicatorSkip) != 0;
}

void TBindWriter::Write(TTNSConnection& connection, uint32_t position) const {
    // NULL is a single zero byte for all types that IsNull decides on.
    if (IsNull(*Param, position)) return connection.WriteUB1(0);
    const TNetBuffers& buffers = Param->Buffers;
    // Kept for WriteLong, which passes the row on to the caller's callback.
    Row = position;
    Function(*this, connection, Cell(buffers, position),
             buffers.Lengths ? buffers.Lengths + size_t(position) * buffers.LengthSkip : nullptr);
}

// The bytes of the longest text, where one may exceed the usual size.
static uint32_t LongestText(TNetSvcCtx& svc, TNetParam& bind, uint32_t first, uint32_t end) {
    const TNetBuffers& buffers = bind.Buffers;
    const uint64_t most = MaxWireLength(svc.Agreed(), bind);
    // If even the worst case stays within the usual size, no row has to be looked at. The 0 tells
    // BindLength that nothing is unusual.
    if (most <= UsualSize) return 0;
    // How many bytes one byte can become, rounded up. With a buffer of 2000 and a bound of 8000 it
    // is 8000 / 2000 + 1 = 5.
    const uint64_t growth = most / uint64_t(std::max(buffers.ValueSize, 1)) + 1;
    // Serves only for its encodings and its unit; nothing is written with it, so the choice for
    // PL/SQL doesn't matter.
    const TBindWriter writer = ChooseBindWriter(svc, bind, false);
    size_t longest = 0;
    for (uint32_t row = first; row < end; ++row) {
        if (IsNull(bind, row)) continue;
        const TByteView text = TextBytes(
            writer, Cell(buffers, row), buffers.Lengths ? buffers.Lengths + size_t(row) * buffers.LengthSkip : nullptr);
        // Saves converting short texts: at a growth of 5, up to 800 bytes can't exceed 4000. Texts
        // passed over this way leave the result at 0 if there are no longer ones.
        if (text.size() * growth <= UsualSize) continue;
        // The longer ones are really converted, just to learn their length.
        longest = std::max(longest, WithWireText(writer, text, [](TByteView bytes) { return bytes.size(); }));
    }
    return uint32_t(longest);
}

// Goes through the values before they are sent. Results are thrown away; what counts is that a bad
// number, handle, zone or image raises its error while nothing of these values has been written.
void CheckBindValues(TNetSvcCtx& svc, TNetParam& bind, uint32_t first, uint32_t end, bool plSql) {
    // For an array the positions are those of its elements, so the range of rows is replaced.
    // Texts in arrays are not measured.
    if (bind.Buffers.MaxArrayLength) first = 0, end = bind.Buffers.MaxArrayLength;
    else if (!plSql && IsText(bind.Buffers.DataType)) bind.LongestText = LongestText(svc, bind, first, end);
    auto forEach = [&](auto check) {
        for (uint32_t position = first; position < end; ++position)
            if (!IsNull(bind, position)) check(Cell(bind.Buffers, position));
    };
    auto checkTime = [&](TByteView time) {
        // A zone that isn't known yet makes the session ask for the regions first, as the
        // conversion in the next line depends on them.
        if (!HasKnownZone(time)) svc.AskForRegions();
        TimeStampTZToLocal(time, svc.Agreed().ConvertTimeZones);
    };
    switch (bind.Buffers.DataType) {
        case TypeFloat:
            return forEach([](const uint8_t* cell) {
                // Written as a negation so that NaN, for which each comparison is false, is tried
                // as well. Smaller values skip the trial.
                if (!(std::abs(Load<double>(cell)) < 1e125)) TOCINumber::FromReal(Load<double>(cell));
            });
        case TypeVarNum: return forEach([](const uint8_t* cell) { OCINumberBytes(cell); });
        case TypeTimeStamp:
        case TypeTimeStampLTZ: return forEach([](const uint8_t* cell) { CellHandle<TNetDateTimeDescriptor>(cell); });
        case TypeTimeStampTZ:
            return forEach(
                [&](const uint8_t* cell) { checkTime(CellHandle<TNetDateTimeDescriptor>(cell).Value.Bytes()); });
        case TypeTimeStampTZBytes: return forEach([&](const uint8_t* cell) { checkTime({cell, OraTimeStampTZSize}); });
        case TypeIntervalYM:
        case TypeIntervalDS: return forEach([](const uint8_t* cell) { CellHandle<TNetIntervalDescriptor>(cell); });
        case TypeObject:
            return forEach([](const uint8_t* cell) {
                // An image that can't be made is found here.
                auto* instance = cell ? NetHandle<TNetObjectInstance>(Load<void*>(cell)) : nullptr;
                if (!instance || instance->IsNull()) return;
                TBytes image;
                instance->AppendImage(image);
            });
        case TypeCursorColumn:
        case TypeCursor: return forEach([](const uint8_t* cell) { CellHandle<TNetStmt>(cell); });
        case TypeClob:
        case TypeBlob:
        case TypeBFile:
        case TypeCFile: return forEach([](const uint8_t* cell) { CellHandle<TNetLobLocator>(cell); });
        // The remaining types are copied or converted without a check beforehand.
        default: break;
    }
}

// Prepares what is the same for all rows of a bind. The writer keeps pointers to the bind and the
// session, so both must outlive it.
TBindWriter ChooseBindWriter(TNetSvcCtx& svc, TNetParam& bind, bool plSql) {
    TBindWriter writer;
    writer.Function = ChooseFunction(bind.Buffers.DataType);
    writer.Param = &bind;
    writer.Svc = &svc;
    writer.Wire = bind.CharsetForm == FormNational ? &GetNCharEncoding(svc) : &GetCharEncoding(svc);
    writer.Caller = &GetEncodingByCharsetId(svc, bind.CharsetId);
    // Marks the one pair of encodings for which WithWireText looks for long characters before it
    // converts.
    writer.IsNearlyUtf8 = writer.Wire == &TSurrogatesEncoding::Instance() && writer.Caller == &TEncoding::UTF8();
    // Two bytes for UTF-16, where terminators and lengths are counted in whole units, else one.
    writer.Unit = writer.Caller == &TEncoding::Unicode() ? 2 : 1;
    // Binary data must not be converted; equal encodings make WriteLong send it as it is.
    if (bind.Buffers.DataType == TypeLongRaw) writer.Wire = writer.Caller;
    // Reads the announced length from the bind, so the type has to be announced before a writer is
    // chosen for sending.
    writer.Deferred = IsDeferred(svc.Agreed(), bind, plSql);
    return writer;
}

}  // namespace lumaris
