/*
 * Turns a value as the server sent it into what the caller's cell holds: text, a number, bytes or
 * the contents of a handle. ChooseDecoder settles the encodings, the character size and the
 * capacity, and ChooseFunction picks a function by the pair of buffer type and wire type. After
 * that the function alone is called, with a value, a cell and an indicator, and returns the length
 * to report. A parameter with a callback gets DeliverPieces for long values, or else
 * DeliverDynamicValue around the chosen function. AppendLobValue writes the layout that StoreLob
 * takes apart.
 */
#include "oranet/RowValues.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/Text.h"
#include "oranet/BinaryFloat.h"
#include "oranet/Descriptors.h"
#include "oranet/Lob.h"
#include "oranet/NetErrors.h"
#include "oranet/ObjectInstances.h"
#include "oranet/Statement.h"
#include "oranet/ValueTypes.h"
#include "oravalues/Number.h"
#include "oravalues/RowId.h"

namespace lumaris {

using namespace oci;

namespace {

using TFunction = TValueDecoder::TFunction;
using TDecoder = TValueDecoder;

[[noreturn]] void RaiseIntegerOverflow() {
    throw EDBError(1455, "ORA-01455: converting column overflows integer datatype\n");
}

// Of what a statement puts out the indicator tells that it was cut: it is the length that was there,
// or -2. Columns were described before they got their room. Blanks that fill up a CHAR may go.
[[gnu::cold, gnu::noinline]] void NoteCut(const TDecoder& d, TByteView value, size_t kept, int16_t& indicator) {
    if (d.Param->IsDefine) return;
    const uint16_t type = d.Param->Buffers.DataType;
    const bool mayEndInBlanks = type == TypeFixedChar || type == TypeFixedString;
    // In UTF-16 a blank is the bytes 20 and 00, so a zero byte has to pass too.
    auto isBlank = [](uint8_t byte) { return byte == ' ' || !byte; };
    if (mayEndInBlanks && std::all_of(value.begin() + kept, value.end(), isBlank)) return;
    // The indicator has 16 bits with a sign: 40 bytes cut to 10 give 40, but 40000 bytes give -2.
    indicator = value.size() <= INT16_MAX ? int16_t(value.size()) : int16_t(-2);
}
// How many of the bytes go into the cell.
size_t Fit(const TDecoder& d, TByteView value, int16_t& indicator) {
    if (value.size() > d.Capacity) NoteCut(d, value, d.Capacity, indicator);
    return std::min<size_t>(value.size(), d.Capacity);
}

// ---------------------------------------------------------------- text

// Writes the terminator behind `count` characters, when the type has one.
uint32_t EndText(const TDecoder& d, uint8_t* cell, size_t count) {
    const TNetBuffers& buffers = d.Param->Buffers;
    // Capacity has already lost the terminator's room, so it fits behind any count that kept to
    // it. With UTF-16 in a buffer of 10 bytes the capacity is 8: at most 4 characters, and the
    // terminator takes bytes 8 and 9. A buffer smaller than one character gets none.
    if (IsTerminated(buffers.DataType) && buffers.ValueSize >= d.Unit) std::memset(cell + count * d.Unit, 0, d.Unit);
    // The length is in characters of the caller's text, without the terminator.
    return uint32_t(count);
}

uint32_t CopyText(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    size_t count = Fit(d, value, indicator);
    std::memcpy(cell, value.data(), count);
    return uint32_t(count);
}
uint32_t CopyTerminatedText(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    return EndText(d, cell, CopyText(d, value, cell, indicator));
}
uint32_t WidenText(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    return EndText(d, cell, Utf8ToUnicodeBuf(cell, d.Capacity / 2, AsText(value)));
}
uint32_t SwapText(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    // Halving rounds down, so no half character is written: a capacity of 9 and a value of 12
    // bytes give 4 characters.
    size_t count = std::min<size_t>(value.size(), d.Capacity) / 2;
    CopySwapWordBytes(value.data(), cell, 2 * count);
    return EndText(d, cell, count);
}
uint32_t NarrowText(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    return EndText(d, cell, UnicodeToUtf8Buf(cell, d.Capacity, value.data(), value.size() / 2, std::endian::big));
}
uint32_t ConvertAnyText(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    TBytes text = TEncoding::Convert(*d.Wire, *d.Caller, value);
    // Fit counts bytes; the division drops half a character at the end, and gives the count in
    // characters that EndText expects.
    size_t count = Fit(d, text, indicator) / d.Unit;
    if (count) std::memcpy(cell, text.data(), count * d.Unit);
    return EndText(d, cell, count);
}

// Texts of the character set UTF8 are UTF-8 but for the few that have surrogates.
template <TFunction Utf8Function>
uint32_t ConvertPairs(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    // Decided for each value and not for the column: a text without pairs reads the same as UTF-8
    // and can skip the temporary copy that ConvertAnyText makes.
    return (TSurrogatesEncoding::MayHavePairs(value) ? ConvertAnyText : Utf8Function)(d, value, cell, indicator);
}

// Encodings are told apart by their addresses, so a shortcut is taken just for these shared
// instances. A pair that has no shortcut still works through ConvertAnyText, at the price of a
// temporary copy.
TFunction ChooseTextConversion(const TDecoder& d) {
    const TEncoding *utf8 = &TEncoding::UTF8(), *wide = &TEncoding::Unicode(),
                    *swapped = &TEncoding::BigEndianUnicode();
    // Has to stay ahead of the shortcuts: WidenText, SwapText and NarrowText don't touch the
    // indicator, and an output bind must learn there that its value was cut.
    if (!d.Param->IsDefine && d.Wire != d.Caller) return ConvertAnyText;  // which tells what doesn't fit
    if (d.Wire == utf8 && d.Caller == wide) return WidenText;
    if (d.Wire == swapped && d.Caller == wide) return SwapText;
    if (d.Wire == swapped && d.Caller == utf8) return NarrowText;
    if (d.Wire == &TSurrogatesEncoding::Instance()) {
        if (d.Caller == wide) return ConvertPairs<WidenText>;
        if (d.Caller == utf8) return ConvertPairs<CopyTerminatedText>;
    }
    // UTF-16 on both sides can't use CopyText either: that returns bytes, while the length is
    // counted in characters. Ten bytes must be reported as 5.
    if (d.Wire != d.Caller || d.Unit > 1) return ConvertAnyText;
    return IsTerminated(d.Param->Buffers.DataType) ? CopyTerminatedText : CopyText;
}

// ASCII text that was made here, in the caller's form.
uint32_t StoreAscii(const TDecoder& d, std::string_view text, uint8_t* cell, int16_t& indicator) {
    size_t count = std::min<size_t>(text.size(), d.Capacity / d.Unit);
    // The text is still one byte per character here, so the length that a bind's indicator gets is
    // in characters, whatever the caller's unit.
    if (count < text.size()) NoteCut(d, AsBytes(text), count, indicator);
    for (size_t i = 0; i < count; ++i) {
        cell[d.Unit * i] = uint8_t(text[i]);
        // UTF-16 with the low byte first: 'A' becomes 41 00.
        if (d.Unit == 2) cell[2 * i + 1] = 0;
    }
    return EndText(d, cell, count);
}

uint32_t StoreHex(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    size_t bytes = value.size();
    // A byte takes two characters, so a define with room for 5 gets 2 bytes as 4 digits. For a
    // bind all digits are made, since StoreAscii needs the full length to report the cut.
    if (d.Param->IsDefine) bytes = std::min<size_t>(bytes, d.Capacity / d.Unit / 2);  // whole ones
    return StoreAscii(d, ToHex(value.data(), bytes), cell, indicator);
}

uint32_t StoreRowidText(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    uint32_t count = StoreAscii(d, RowIdToString(value), cell, indicator);
    // With a terminator whatever the type, where there is room.
    if ((count + 1) * d.Unit <= d.Capacity) std::memset(cell + count * d.Unit, 0, d.Unit);
    return count;
}

// ---------------------------------------------------------------- numbers

double RealValue(const TDecoder& d, TByteView value) {
    // The wire type decides how the bytes are read, and a binary float or double must have exactly
    // 4 or 8 of them. Anything else means that the reply isn't what was described.
    if (IsNumber(d.WireType)) return TOCINumber::ToReal(value);
    if (IsBinaryFloat(d.WireType) && value.size() == 4) return TNetBinaryFloat::Decode(value.data());
    if (IsBinaryDouble(d.WireType) && value.size() == 8) return TNetBinaryDouble::Decode(value.data());
    throw EProtocolError();
}

// Goes through an int64_t and checks the range of T before it stores, so a value that is too large
// raises and leaves the cell as it was: 300 for an int8_t is ORA-01455 and not 44.
template <class T>
uint32_t StoreInteger(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    int64_t number;
    constexpr uint8_t True[] = {1, 1};  // a BOOLEAN's; no NUMBER looks like it
    if (std::ranges::equal(value, True)) {
        number = 1;
    } else if (d.WireType == TypeBoolean) {
        number = 0;
    } else if (IsNumber(d.WireType)) {
        TNumberFit fit = TOCINumber::ToInt(value, number);
        if (fit == TNumberFit::Overflow) {
            // Only the upper half of an unsigned 64-bit range is left.
            if constexpr (std::is_same_v<T, uint64_t>) {
                uint64_t large;
                std::string text = TOCINumber::ToText(value);
                // The fraction is cut off as text: 18446744073709551615.5 is stored as
                // 18446744073709551615. Without a point find() returns npos, and substr takes the
                // whole text.
                if (TryToUInt64(std::string_view(text).substr(0, text.find('.')), large)) {
                    Store<uint64_t>(cell, large);
                    return uint32_t(value.size());
                }
            }
            RaiseIntegerOverflow();
        }
    } else {
        double real = std::trunc(RealValue(d, value));
        // Written as a negation so that NaN, for which both comparisons are false, raises as well.
        // The upper bound is excluded because 2^63 itself no longer fits an int64_t.
        if (!(real >= -0x1p63 && real < 0x1p63)) RaiseIntegerOverflow();
        number = int64_t(real);
    }
    // What is left to check depends on T: for uint64_t just the sign, for narrower types both
    // limits, and for int64_t nothing.
    if constexpr (std::is_same_v<T, uint64_t>) {
        if (number < 0) RaiseIntegerOverflow();
    } else if constexpr (sizeof(T) < 8) {
        if (number < std::numeric_limits<T>::min() || number > std::numeric_limits<T>::max()) RaiseIntegerOverflow();
    }
    Store<T>(cell, T(number));
    return uint32_t(value.size());
}

uint32_t StoreDouble(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    Store<double>(cell, RealValue(d, value));
    return uint32_t(value.size());
}
uint32_t StoreFloat(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    Store<float>(cell, float(RealValue(d, value)));
    return uint32_t(value.size());
}

uint32_t StoreNumber(const TDecoder&, TByteView value, uint8_t* cell, int16_t&) {
    // The cell gets a length byte and then the number, so up to 22 bytes are written. The length
    // returned is that of the number alone.
    if (value.size() > 21) throw EProtocolError();
    cell[0] = uint8_t(value.size());
    std::memcpy(cell + 1, value.data(), value.size());
    return uint32_t(value.size());
}
uint32_t StoreRealAsNumber(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    return StoreNumber(d, TOCINumber::FromReal(RealValue(d, value)), cell, indicator);
}

uint32_t StoreBoolean(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    // A single zero byte is false; the pair 1 1 that StoreInteger looks for is true.
    bool truth = !(value.size() == 1 && value[0] == 0);
    // The full width is written, so that the upper bytes of a wider cell keep nothing of an
    // earlier row.
    switch (d.Param->Buffers.ValueSize) {
        case 1: Store<uint8_t>(cell, truth); break;
        case 2: Store<uint16_t>(cell, truth); break;
        default: Store<uint32_t>(cell, truth);
    }
    return uint32_t(value.size());
}

// ---------------------------------------------------------------- dates and intervals

// The server can tell which region a number means, but not before the reply has ended.
void CheckRegion(const TDecoder& d, bool isKnown) {
    // Raises only as long as the regions haven't been asked for. Once they have, a region that is
    // still unknown passes, and WallTime falls back on UnknownLocalTime, so decoding the same
    // value again can come to an end.
    if (!isKnown && !d.Svc->AskedForRegions()) throw EUnknownRegion();
}

// The time that a clock in the value's own zone, or in the session's, showed.
TDateTimeBytes WallTime(const TDecoder& d, TByteView value) {
    const bool hasZone = d.WireType == TypeTimeStampTZ;
    const bool isKnown = hasZone ? HasKnownZone(value) : d.Svc->SessionZone().IsKnown();
    CheckRegion(d, isKnown);
    if (!isKnown) return UnknownLocalTime();
    if (hasZone) return TimeStampTZToLocalTimeStamp(value);
    // The value is in the database's time zone, so that offset goes off before the session's zone
    // comes on: 12:00 from a database at +02:00 is 15:00 for a session at +05:00.
    return AddZoneToDateTimeBytes(value, d.Svc->SessionZone(), -d.Svc->DbTimeZoneOffset());
}
TDateTimeBytes ZonedTime(const TDecoder& d, TByteView value) {
    CheckRegion(d, HasKnownZone(value));
    // Below level 11 the time is converted to UTC whatever ConvertTimeZones says; from there on
    // the setting decides, and without it the bytes stay as they came.
    bool old = d.Svc->Agreed().TTCLevel < 11;
    return old || d.Svc->Agreed().ConvertTimeZones ? TimeStampTZToUTC(value, old) : TDateTimeBytes(value);
}

uint32_t StoreBytes(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    size_t count = Fit(d, value, indicator);
    std::memcpy(cell, value.data(), count);
    return uint32_t(count);
}
// Whoever reads a date or an interval reads all its bytes.
uint32_t StoreFixed(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    const uint32_t count = StoreBytes(d, value, cell, indicator);
    // The filler isn't part of the length returned: a DATE of 7 bytes in an 11-byte timestamp
    // buffer returns 7, and the four zeros behind it read as no fraction of a second.
    if (count < d.Capacity) std::memset(cell + count, 0, d.Capacity - count);
    return count;
}
uint32_t StoreWallTime(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    return StoreFixed(d, WallTime(d, value), cell, indicator);
}
uint32_t StoreZonedTime(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    return StoreFixed(d, ZonedTime(d, value), cell, indicator);
}

// The cell holds the handle of a descriptor that exists already; its contents are replaced and the
// cell itself stays. The length returned is that of the value on the wire.
template <TDateTimeBytes (*Convert)(const TDecoder&, TByteView)>
uint32_t FillDateTime(const TDecoder& d, TByteView value, uint8_t* cell, int16_t&) {
    CellHandle<TNetDateTimeDescriptor>(cell).Value.SetBytes(Convert(d, value));
    return uint32_t(value.size());
}
TDateTimeBytes SameTime(const TDecoder&, TByteView value) { return TDateTimeBytes(value); }

uint32_t FillInterval(const TDecoder&, TByteView value, uint8_t* cell, int16_t&) {
    CellHandle<TNetIntervalDescriptor>(cell).Value.SetBytes(value);
    return uint32_t(value.size());
}

// A buffer without a zone takes any of these values, as wall time if the value has a zone or
// depends on the session's. A buffer with a zone takes only a value that brought one: none is made
// up, and null is returned instead.
TFunction ChooseDateTime(const TDecoder& d) {
    bool plain = d.WireType == TypeDate || d.WireType == TypeTimeStamp;
    switch (d.Param->Buffers.DataType) {
        case TypeDate:
        case TypeTimeStampBytes: return plain ? StoreFixed : StoreWallTime;
        case TypeTimeStamp: return plain ? FillDateTime<SameTime> : FillDateTime<WallTime>;
        case TypeTimeStampTZBytes: return d.WireType == TypeTimeStampTZ ? StoreZonedTime : nullptr;
        case TypeTimeStampTZ: return d.WireType == TypeTimeStampTZ ? FillDateTime<ZonedTime> : nullptr;
        default: return d.WireType == TypeTimeStampLTZ ? FillDateTime<SameTime> : nullptr;
    }
}

// ---------------------------------------------------------------- handles

// A cursor number as 1 and a byte, or 2 and two bytes; or 0 for none.
uint32_t StoreCursor(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    // The bytes 1 5 are cursor 5, and 2 1 44 are cursor 300, the high byte first. A leading 0,
    // alone or with one more byte, leaves the id at 0. All else raises.
    int32_t id = 0;
    if (value.size() == 2 && value[0] == 1) {
        id = value[1];
    } else if (value.size() == 3 && value[0] == 2) {
        id = LoadBE<uint16_t>(&value[1]);
    } else if (value.empty() || value[0] != 0 || value.size() > 2) {
        throw EError("Net error: maximum open cursors exceeded");
    }
    CellHandle<TNetStmt>(cell).AttachCursor(d.Svc, id);
    // Without a cursor the column is NULL and its length 0; otherwise the length counts the bytes
    // of the number, without the one in front.
    if (!id) indicator = -1;
    return id ? uint32_t(value.size() - 1) : 0;
}

bool IsNullLocator(TByteView locator) {
    if (locator.size() <= 3) return true;
    // The first two bytes give the length of what follows them: 38 there means 40 in all. A
    // locator that goes on beyond that counts as null, as does one with nothing but zeros behind
    // its third byte.
    size_t end = LoadBE<uint16_t>(locator.data()) + 2u;
    if (end < locator.size()) return true;
    return std::all_of(locator.begin() + 3, locator.end(), [](uint8_t byte) { return byte == 0; });
}

uint32_t StoreLob(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    auto& lob = CellHandle<TNetLobLocator>(cell);
    // The handle may have served another row. Data left from that row would otherwise be taken for
    // the start of this LOB.
    lob.Prefetch.reset();
    TByteReader reader(value);
    // The fields must be read in the order in which AppendLobValue wrote them: a flag, then the
    // first data if the flag is set. The locator has no length of its own and is whatever is left.
    if (reader.U8()) {
        auto prefetch = std::make_unique<TNetLobPrefetch>();
        prefetch->Length = reader.U32LE();
        prefetch->CharsetId = reader.U16LE();
        prefetch->Flags = reader.U8();
        TByteView data = reader.Bytes(reader.U32LE());
        prefetch->Data.assign(data.begin(), data.end());
        lob.Prefetch = std::move(prefetch);
    }
    TByteView locator = reader.Bytes(reader.Left());
    lob.Locator.assign(locator.begin(), locator.end());
    lob.LobType = IsLob(d.Param->Buffers.DataType) ? d.Param->Buffers.DataType : d.WireType;
    lob.CharsetForm = d.Param->CharsetForm ? d.Param->CharsetForm : uint8_t(FormImplicit);
    // The test of the size must come first, since byte 7 is read behind it.
    lob.IsTemporary = locator.size() > 7 && locator[4] & 0x80 && locator[7] & 1;
    // Set both ways, whatever the indicator was before. The locator has been stored in either
    // case.
    indicator = IsNullLocator(locator) ? -1 : 0;
    return indicator ? 0 : uint32_t(locator.size());
}

// The cell has the handle of an instance, or gets that of a new one. The image is taken
// apart when somebody asks: that may need the server.
uint32_t FillInstance(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    TNetObjectType* type = d.Param->ObjectType;
    if (!cell || !type) return uint32_t(value.size());
    auto* instance = NetHandle<TNetObjectInstance>(Load<void*>(cell));
    const bool isNull = indicator == -1 || value.empty();
    // NULL needs no instance, so none is created and the cell stays as it is. This function is
    // called for NULL at all because ChooseDecoder sets TakesNull for it.
    if (!instance && isNull) return 0;
    if (!instance) {
        constexpr uint16_t duration = 10;
        std::unique_ptr<TNetObjectInstance> created;
        if (d.WireType == TypeRef) created = std::make_unique<TNetRefInstance>(*type, duration);
        else created = type->CreateInstance(duration);
        if (!created) throw EError("Data type is not supported");
        // From here on the instance belongs to whoever holds the handle in the cell. The release
        // has to wait until the check for null is done.
        instance = created.release();
        Store<void*>(cell, instance->GetHandle());
    }
    // An instance that the cell already had is emptied, or it would still show the value of an
    // earlier row.
    if (isNull) value = {};
    if (auto* ref = dynamic_cast<TNetRefInstance*>(instance)) ref->SetRef(value);
    else instance->SetImage(value);
    return uint32_t(value.size());
}

// ---------------------------------------------------------------- callbacks

// Asks the caller for a buffer. Returns where its length is kept.
struct TPiece {
    void* Buffer = nullptr;
    uint32_t* Length = nullptr;
    uint8_t Piece = PieceFirst;
    void* Indicator = nullptr;
    uint16_t* Code = nullptr;

    // The callback gets the addresses of the fields and may replace them, so what they hold before
    // the call is an offer and afterwards the answer. The two signatures differ: the one for binds
    // has an index as well, which is 0 here.
    void Ask(const TDecoder& d) {
        TNetParam& param = *d.Param;
        if (param.IsDefine) {
            reinterpret_cast<TDefineCallback>(param.OutCallback)(param.OutContext, param.GetHandle(), d.Row, &Buffer,
                                                                 &Length, &Piece, &Indicator, &Code);
        } else {
            reinterpret_cast<TOutCallback>(param.OutCallback)(param.OutContext, param.GetHandle(), d.Row, 0, &Buffer,
                                                              &Length, &Piece, &Indicator, &Code);
        }
    }
};

uint32_t DeliverPieces(const TDecoder& d, TByteView value, uint8_t*, int16_t& indicator) {
    TBytes converted;
    // `value` looks into `converted` from here on, which is why that is declared outside the loop
    // and lives as long.
    if (d.Wire != d.Caller) value = converted = TEncoding::Convert(*d.Wire, *d.Caller, value);
    size_t sent = 0;
    TPiece piece;
    // The body runs at least once, so an empty or NULL value also reaches the caller, with its
    // indicator and the length 0. With buffers of 4096 bytes, 10000 bytes go out as 4096, 4096 and
    // 1808; the first call says PieceFirst, the later ones PieceNext.
    do {
        piece.Ask(d);
        size_t count = piece.Length && piece.Buffer ? std::min<size_t>(*piece.Length, value.size() - sent) : 0;
        if (count) std::memcpy(piece.Buffer, value.data() + sent, count);
        if (piece.Length) *piece.Length = uint32_t(count);
        if (piece.Indicator) Store<int16_t>(piece.Indicator, indicator);
        sent += count;
        piece.Piece = PieceNext;
        if (!count) break;  // a caller without room would be asked for ever
    } while (sent < value.size());
    // The length of the whole converted value, even if the caller stopped giving room before its
    // end.
    return uint32_t(value.size());
}

uint32_t DeliverDynamicValue(const TDecoder& d, TByteView value, uint8_t* cell, int16_t& indicator) {
    TPiece piece;
    // The cell is the buffer unless the callback names another.
    piece.Buffer = cell;
    piece.Ask(d);
    uint32_t length = 0;
    if (indicator != -1 && piece.Buffer) {
        // A copy, because the room that this callback gives holds for one value, while `d` serves
        // the other rows too.
        TDecoder inner = d;
        if (piece.Length) inner.Capacity = std::min(inner.Capacity, *piece.Length);
        length = d.Inner(inner, value, static_cast<uint8_t*>(piece.Buffer), indicator);
    }
    if (piece.Length) *piece.Length = length;
    // Comes after Inner, which may have turned the indicator to NULL or noted a cut in it.
    if (piece.Indicator) Store<int16_t>(piece.Indicator, indicator);
    return length;
}

// ---------------------------------------------------------------- the choice

TFunction ChooseText(const TDecoder& d) {
    if (IsText(d.WireType)) return ChooseTextConversion(d);
    if (d.WireType == TypeRaw) return StoreHex;
    if (IsRowid(d.WireType)) return StoreRowidText;
    return nullptr;
}

// Takes the widest integer that fits into the buffer, so 3 bytes get an int16_t and 6 an int32_t.
// A size below 2 is written as one byte.
TFunction ChooseInteger(int32_t size, bool isSigned) {
    if (size >= 8) return isSigned ? StoreInteger<int64_t> : StoreInteger<uint64_t>;
    if (size >= 4) return isSigned ? StoreInteger<int32_t> : StoreInteger<uint32_t>;
    if (size >= 2) return isSigned ? StoreInteger<int16_t> : StoreInteger<uint16_t>;
    return isSigned ? StoreInteger<int8_t> : StoreInteger<uint8_t>;
}

TFunction ChooseFunction(const TDecoder& d) {
    uint16_t type = d.Param->Buffers.DataType, wire = d.WireType;
    if (IsText(type)) return ChooseText(d);
    if (IsNumeric(type)) {
        // A BOOLEAN goes into integers but not into other numeric buffers; RealValue would refuse
        // its wire type.
        if (!IsNumeric(wire) && !(wire == TypeBoolean && (type == TypeInteger || type == TypeUnsigned))) return nullptr;
        switch (type) {
            case TypeInteger: return ChooseInteger(d.Param->Buffers.ValueSize, true);
            case TypeUnsigned: return ChooseInteger(d.Param->Buffers.ValueSize, false);
            case TypeNumber:
            case TypeVarNum: return IsNumber(wire) ? StoreNumber : StoreRealAsNumber;
            case TypeBinaryFloat:
            case TypeFloatColumn: return StoreFloat;
            default: return StoreDouble;
        }
    }
    // A row address is handed over as text, so these buffers share the functions of text buffers,
    // but take no RAW.
    if (IsRowid(type)) return IsRowid(wire) || IsText(wire) ? ChooseText(d) : nullptr;
    if (IsCursor(type)) return IsCursor(wire) ? StoreCursor : nullptr;
    if (IsLob(type)) return IsLob(wire) ? StoreLob : nullptr;
    // The two Bytes types are named because the buffer holds the bytes themselves and no
    // descriptor. If the buffer isn't for a time at all, the tests below decide.
    if (IsDateTime(wire) && (IsDateTime(type) || type == TypeTimeStampBytes || type == TypeTimeStampTZBytes))
        return ChooseDateTime(d);
    if (type == TypeIntervalYM || type == TypeIntervalDS) return wire == type ? FillInterval : nullptr;
    if (type == TypeIntervalYMBytes || type == TypeIntervalDSBytes)
        return wire == WireTypeOf(type) ? StoreFixed : nullptr;
    if (type == TypeObject || type == TypeRef) return type == wire ? FillInstance : nullptr;
    if (type == TypeBoolean) return wire == TypeBoolean ? StoreBoolean : nullptr;
    return type == wire ? StoreBytes : nullptr;
}

}  // namespace

// Never gives Absent: that depends on the size in the column's description and not on the type.
TWireForm WireForm(uint16_t type) {
    if (type == TypeOldRowId) return TWireForm::Rowid;
    if (type == TypeRowId) return TWireForm::Counted;
    if (type == TypeObject) return TWireForm::Object;
    if (IsCursor(type)) return TWireForm::Cursor;
    if (IsLob(type)) return TWireForm::Lob;
    return TWireForm::Plain;
}

uint16_t WireTypeOf(uint16_t bufferType) {
    switch (bufferType) {
        case TypeOldRowId:
        case TypeRowId: return TypeChar;
        case TypeTimeStampBytes: return TypeTimeStamp;
        case TypeTimeStampTZBytes: return TypeTimeStampTZ;
        case TypeIntervalYMBytes: return TypeIntervalYM;
        case TypeIntervalDSBytes: return TypeIntervalDS;
        default: return bufferType;
    }
}

TValueDecoder ChooseDecoder(TNetSvcCtx& svc, TNetParam& param, uint16_t wireType) {
    const TNetBuffers& buffers = param.Buffers;
    TDecoder d;
    d.Param = &param;
    d.Svc = &svc;
    d.WireType = wireType;
    d.Wire = param.CharsetForm == FormNational ? &GetNCharEncoding(svc) : &GetCharEncoding(svc);
    d.Caller = &GetEncodingByCharsetId(svc, param.CharsetId);
    d.Unit = d.Caller == &TEncoding::Unicode() ? 2 : 1;
    d.Capacity = uint32_t(std::max(buffers.ValueSize, 0));
    // The smaller of the two is taken off so that the unsigned capacity can't wrap: one byte of
    // room for UTF-16 becomes 0.
    if (IsTerminated(buffers.DataType)) d.Capacity -= std::min<uint32_t>(d.Capacity, d.Unit);

    if (IsLong(buffers.DataType) && param.HasOutCallback()) {
        bool text = buffers.DataType == TypeLong && (IsText(wireType) || wireType == TypeLong);
        bool bytes = buffers.DataType == TypeLongRaw && (wireType == TypeLongRaw || wireType == TypeRaw);
        // With equal encodings DeliverPieces converts nothing, as bytes need. Where the value is
        // neither text nor bytes, Function stays null.
        if (!text) d.Wire = d.Caller;
        if (text || bytes) d.Function = DeliverPieces;
        return d;
    }
    // Without a callback only the length is reported here; the cell isn't written.
    if (IsLong(buffers.DataType) && IsLong(wireType)) {
        d.Function = [](const TDecoder&, TByteView value, uint8_t*, int16_t&) { return uint32_t(value.size()); };
        return d;
    }
    d.Function = ChooseFunction(d);
    // Must be asked before the wrapper takes the place of the function below, or the comparison
    // would fail for a parameter with a callback.
    d.TakesNull = d.Function == FillInstance;
    if (d.Function && param.HasOutCallback()) {
        d.Inner = d.Function;
        d.Function = DeliverDynamicValue;
    }
    return d;
}

void AppendLobValue(TBytes& value, const TNetLobPrefetch* prefetch, TByteView locator) {
    size_t data = prefetch ? prefetch->Data.size() : 0;
    size_t at = value.size();
    // The flag takes 1 byte and the fields of the prefetch 11 more, hence 12. With 100 bytes of
    // data and a locator of 40 that makes 152; without a prefetch it is 41.
    value.resize(at + (prefetch ? 12 : 1) + data + locator.size());
    // Taken after the resize, which may move the bytes. What `value` held before stays in front.
    uint8_t* p = &value[at];
    *p++ = prefetch != nullptr;
    if (prefetch) {
        Store<uint32_t>(p, prefetch->Length);
        Store<uint16_t>(p + 4, prefetch->CharsetId);
        p[6] = prefetch->Flags;
        Store<uint32_t>(p + 7, uint32_t(data));
        std::copy(prefetch->Data.begin(), prefetch->Data.end(), p + 11);
        p += 11 + data;
    }
    std::copy(locator.begin(), locator.end(), p);
}

}  // namespace lumaris
