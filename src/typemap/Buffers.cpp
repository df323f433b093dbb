/*
 * Moves text, bytes and GUIDs between the places a TConvertInfo points to: the record itself, a
 * string-heap buffer behind a slot, or a blob object. The Source functions find the value and
 * apply SourceOffset; the Put functions check the room, cut if errors are ignored, and store.
 * PutText settles the character width first and goes through PutTextOf, which, like PutBytes,
 * leaves large values to PutLarge. The info is the only shared state: DestLen goes in as the
 * capacity and comes out as a length, so it must be read before it is overwritten.
 */
#include "typemap/Buffers.h"

#include <algorithm>
#include <cstring>

#include "base/Text.h"
#include "memdata/StringHeap.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {

namespace {

constexpr size_t kMaxWordLength = 65535;  // what the length in front of bytes can say

// Raises for an empty slot: a large value needs its object before anything is read from it or
// written to it.
TBlob& LargeValue(const void* slot) {
    if (auto* blob = static_cast<TBlob*>(SlotObject(slot))) return *blob;
    throw EAssertionFailed("Assertion failure (QVDataTypeMap)");
}

// Where the characters or bytes stand: in the record or where its slot points.
const uint8_t* SourceData(const TConvertInfo& info, uint16_t type) {
    return static_cast<const uint8_t*>(IsHeapDataType(type) ? Load<const void*>(info.Source) : info.Source);
}

// Counts in units of TChar. A null pointer, as from an empty heap slot, is a value of length 0; a
// negative SourceLen needs a terminator in the data.
template <class TChar>
size_t SourceLength(const TConvertInfo& info, const uint8_t* data) {
    if (!data) return 0;
    if (info.SourceLen >= 0) return size_t(info.SourceLen);
    size_t length = 0;
    while (Load<TChar>(data + length * sizeof(TChar)) != 0) ++length;
    return length;
}

// A negative offset counts as 0, and one past the end gives an empty view. Spans have no
// remove_prefix, hence the two ways.
template <class TView>
TView FromOffset(TView value, int32_t offset) {
    size_t skipped = std::min(size_t(std::max(offset, 0)), value.size());
    if constexpr (requires { value.remove_prefix(0); }) value.remove_prefix(skipped);
    else value = value.subspan(skipped);
    return value;
}

std::string_view CutText(std::string_view text, size_t room) { return CutUtf8(text, room); }
std::u16string_view CutText(std::u16string_view text, size_t room) {
    if (text.size() <= room) return text;
    // With "A" and a surrogate pair, 3 units in all, and room for 2, the unit at index 1 opens the
    // pair. Room drops to 1 and only "A" is kept.
    if (room > 0 && (text[room - 1] & 0xFC00) == 0xD800) --room;  // half of a pair
    return text.substr(0, room);
}

// The slot gets a new buffer that begins with the first `kept` bytes of the old one.
char* NewSlotBuffer(TConvertInfo& info, size_t kept, size_t size) {
    // The old bytes are copied while the slot still points to them, so SetSlot has to come last.
    // The old buffer must hold at least `kept` bytes, as its size isn't known here.
    char* buffer = info.StringHeap->NewBuf(size);
    if (const char* old = Load<const char*>(info.Dest); old && kept) std::memcpy(buffer, old, kept);
    info.StringHeap->SetSlot(info.Dest, buffer);
    return buffer;
}

// `unit` is the size of the value's units, in which offsets and lengths count.
TConvertStatus PutLarge(TConvertInfo& info, TByteView bytes, size_t unit, TConvertStatus truncated,
                        TByteView (*cut)(TByteView, size_t)) {
    // Offset and limit are turned into bytes. With units of 2, a DestOffset of 4 and a DestLen of
    // 10, the offset is 8, the limit 20 and the room 12 bytes.
    size_t offset = size_t(std::max(info.DestOffset, 0)) * unit;
    TConvertStatus status = csSuccess;
    if (info.DestLen > 0) {  // else there is no limit
        size_t limit = size_t(info.DestLen) * unit, room = limit > offset ? limit - offset : 0;
        if (bytes.size() > room) {
            status = truncated;
            if (!info.IgnoreConvertErrors) return status;
            bytes = cut(bytes, room);
        }
    }
    TBlob& blob = LargeValue(info.Dest);
    // Comes before the first change to the blob. A write at offset 0 replaces the whole value, so
    // the blob is cleared, or the tail of a longer old value would remain.
    blob.EnableRollback();
    if (offset == 0) blob.Clear();
    blob.Write(offset, bytes);
    info.DestLen = int32_t((offset + bytes.size()) / unit);
    return status;
}

TByteView CutBytes(TByteView bytes, size_t room) { return bytes.first(std::min(bytes.size(), room)); }

// Room comes in bytes but is counted in characters' units, so an odd byte of room is never filled
// with half a UTF-16 unit.
template <class TChar>
TByteView CutTextBytes(TByteView bytes, size_t room) {
    std::basic_string_view<TChar> text(reinterpret_cast<const TChar*>(bytes.data()), bytes.size() / sizeof(TChar));
    return bytes.first(CutText(text, room / sizeof(TChar)).size() * sizeof(TChar));
}

template <class TChar>
TConvertStatus PutTextOf(TConvertInfo& info, uint16_t dest, std::basic_string_view<TChar> text) {
    info.SourceLen = int32_t(text.size());
    if (IsLargeType(dest)) {
        constexpr bool isWide = sizeof(TChar) == 2;
        // A large text holds one width. An empty one takes the width of this text; one with
        // contents must already have it, or pieces of two encodings would mix. A plain blob takes
        // the bytes without this check.
        if (dest != fdtBlob) {
            TBlob& blob = LargeValue(info.Dest);
            if (blob.GetSize() == 0) blob.SetIsUnicode(isWide);
            else if (blob.IsUnicode() != isWide) throw EAssertionFailed("Assertion failure (QVDataTypeMap)");
        }
        return PutLarge(info, {reinterpret_cast<const uint8_t*>(text.data()), text.size() * sizeof(TChar)},
                        sizeof(TChar), csStringTruncated, CutTextBytes<TChar>);
    }

    size_t offset = size_t(std::max(info.DestOffset, 0));
    // Also turns away a negative DestLen, so that the subtraction below can't wrap. Unlike in
    // PutLarge, a DestLen of 0 is a real capacity of zero here.
    if (info.DestLen < int32_t(offset)) return csStringTruncated;
    TConvertStatus status = csSuccess;
    if (size_t room = size_t(info.DestLen) - offset; text.size() > room) {
        status = csStringTruncated;
        if (!info.IgnoreConvertErrors) return status;
        text = CutText(text, room);
    }
    // With an offset of 3, a DestLen of 8 and 7 ASCII characters, 5 are kept when errors are
    // ignored. The terminator goes to unit 8, DestLen becomes 8, and SourceLen stays 7.
    size_t end = offset + text.size();
    bool inHeap = dest == fdtExtString || dest == fdtExtWideString;
    char* buffer =
        inHeap ? NewSlotBuffer(info, offset * sizeof(TChar), (end + 1) * sizeof(TChar)) : static_cast<char*>(info.Dest);
    if (!text.empty()) std::memcpy(buffer + offset * sizeof(TChar), text.data(), text.size() * sizeof(TChar));
    Store<TChar>(buffer + end * sizeof(TChar), 0);
    info.DestLen = int32_t(end);
    return status;
}

}  // namespace

TByteView SourceBytes(const TConvertInfo& info, uint16_t type) {
    TByteView bytes;
    if (IsLargeType(type)) {
        bytes = LargeValue(info.Source).Contents();
    } else if (const uint8_t* data = SourceData(info, type)) {
        // The 2 bytes in front give the length, and SourceLen isn't used. Bytes of a fixed length
        // have no terminator to search for, so there a negative SourceLen means none.
        if (type == fdtVarBytes || type == fdtExtVarBytes) bytes = {data + 2, Load<uint16_t>(data)};
        else if (IsWideType(type)) bytes = {data, SourceLength<char16_t>(info, data) * 2};
        else if (IsTextType(type)) bytes = {data, SourceLength<char>(info, data)};
        else bytes = {data, size_t(std::max(info.SourceLen, 0))};
    }
    return FromOffset(bytes, info.SourceOffset);
}

// The view points into the source or into `own`, so it is valid only while both stay unchanged.
std::string_view SourceUtf8(const TConvertInfo& info, uint16_t type, std::string& own) {
    if (IsWideType(type)) return own = Utf16ToUtf8(SourceUtf16(info, type));
    if (type == fdtMemo) return FromOffset(LargeValue(info.Source).Utf8(), info.SourceOffset);
    if (type == fdtGuid) {
        auto* data = static_cast<const uint8_t*>(info.Source);
        return FromOffset(AsText({data, SourceLength<char>(info, data)}), info.SourceOffset);
    }
    std::string_view text = AsText(SourceBytes(info, type));
    // Bytes of a fixed length are padded with zeros.
    if (type == fdtBytes || type == fdtExtBytes) text = text.substr(0, text.find_last_not_of('\0') + 1);
    return text;
}

std::u16string SourceUtf16(const TConvertInfo& info, uint16_t type) {
    if (type == fdtWideMemo) return std::u16string(FromOffset(LargeValue(info.Source).Utf16(), info.SourceOffset));
    std::u16string text;
    // Wide types must be done before the call of SourceUtf8 below, which sends them back here;
    // otherwise the two would call each other without end.
    if (IsWideType(type)) {
        const uint8_t* data = SourceData(info, type);
        text.resize(SourceLength<char16_t>(info, data));
        if (!text.empty()) std::memcpy(text.data(), data, text.size() * 2);
        return std::u16string(FromOffset(std::u16string_view(text), info.SourceOffset));
    }
    if (!IsBytesType(type) && type != fdtBlob) {
        std::string own;
        return Utf8ToUtf16(SourceUtf8(info, type, own));
    }
    TByteView bytes = SourceBytes(info, type);
    if (type == fdtBlob) bytes = bytes.first(bytes.size() / 2 * 2);
    // Bytes are taken as UTF-16 units in memory order. Five bytes make three units, the last one
    // filled up with a zero byte; a blob has dropped its odd byte above and makes two.
    text.resize((bytes.size() + 1) / 2);
    if (!bytes.empty()) std::memcpy(text.data(), bytes.data(), bytes.size());
    // When all units are zero, npos + 1 wraps to 0 and the text becomes empty.
    if (type == fdtBytes || type == fdtExtBytes) text.resize(text.find_last_not_of(u'\0') + 1);
    return text;
}

// Text is converted before it is measured, so SourceLen and DestLen count the destination's units:
// "é" has 2 in UTF-8 and 1 in UTF-16.
TConvertStatus PutText(TConvertInfo& info, uint16_t dest, std::string_view text) {
    return IsWideType(dest) ? PutTextOf<char16_t>(info, dest, Utf8ToUtf16(text)) : PutTextOf(info, dest, text);
}

TConvertStatus PutText(TConvertInfo& info, uint16_t dest, std::u16string_view text) {
    return IsWideType(dest) || dest == fdtBlob ? PutTextOf(info, dest, text)
                                               : PutTextOf<char>(info, dest, Utf16ToUtf8(text));
}

TConvertStatus PutBytes(TConvertInfo& info, uint16_t dest, TByteView bytes) {
    info.SourceLen = int32_t(bytes.size());
    if (IsLargeType(dest)) return PutLarge(info, bytes, 1, csBinaryTruncated, CutBytes);

    size_t offset = size_t(std::max(info.DestOffset, 0));
    size_t word = dest == fdtVarBytes || dest == fdtExtVarBytes ? 2 : 0;
    // The limit counts the value's bytes without the 2-byte length in front, which the destination
    // must have room for as well.
    size_t limit = size_t(std::max(info.DestLen, 0));
    if (word) limit = std::min(limit, kMaxWordLength);
    if (limit < offset) return csBinaryTruncated;
    TConvertStatus status = csSuccess;
    if (bytes.size() > limit - offset) {
        status = csBinaryTruncated;
        if (!info.IgnoreConvertErrors) return status;
        bytes = bytes.first(limit - offset);
    }
    size_t end = offset + bytes.size();
    bool inHeap = dest == fdtExtBytes || dest == fdtExtVarBytes;
    // Adding 6 bytes at offset 4 to an fdtExtVarBytes value makes a buffer of 12. The first 6 old
    // bytes, length included, are copied, then the length is overwritten with 10, and the new
    // bytes start at 6.
    char* buffer = inHeap ? NewSlotBuffer(info, offset ? word + offset : 0, word + end) : static_cast<char*>(info.Dest);
    if (word) Store<uint16_t>(buffer, uint16_t(end));
    if (!bytes.empty()) std::memcpy(buffer + word + offset, bytes.data(), bytes.size());
    info.DestLen = int32_t(end);
    return status;
}

// Writes 38 characters and a terminator, so Dest needs 39 bytes: neither DestLen nor DestOffset is
// looked at. Digits may have either case and are stored as given. When errors are ignored, an
// invalid text is replaced by the GUID of zeros, but the status still tells of it.
TConvertStatus PutGuid(TConvertInfo& info, std::string_view text) {
    std::string guid(Trim(text));
    if (!guid.starts_with('{')) guid.insert(0, 1, '{');
    if (!guid.ends_with('}')) guid += '}';
    constexpr std::string_view none = "{00000000-0000-0000-0000-000000000000}";
    bool isGuid = guid.size() == none.size();
    for (size_t i = 0; isGuid && i < none.size(); ++i) {
        char c = AsciiUpper(guid[i]);
        isGuid = none[i] == '0' ? (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F') : c == none[i];
    }
    if (!isGuid) {
        if (!info.IgnoreConvertErrors) return csInvalidGUIDValue;
        guid = none;
    }
    std::memcpy(info.Dest, guid.c_str(), guid.size() + 1);
    info.DestLen = int32_t(guid.size());
    return isGuid ? csSuccess : csInvalidGUIDValue;
}

std::string GuidText(TByteView bytes) {
    if (bytes.size() != 16) return "";
    std::string text = ToHex(bytes.data(), bytes.size());
    // From the back to the front, so that a hyphen doesn't shift the positions still to come.
    for (size_t position : {20, 16, 12, 8}) text.insert(position, 1, '-');
    return "{" + text + "}";
}

TBytes GuidBytes(std::string_view text) {
    if (text.starts_with('{')) text = text.substr(1, 36);
    std::string digits(text);
    std::erase(digits, '-');
    TBytes bytes = HexTextToBytes(digits);
    // Pads a shorter result with zeros and cuts a longer one, which keeps the promised 16 bytes.
    bytes.resize(16);
    return bytes;
}

}  // namespace lumaris
