/*
 * Reads, writes, cuts and measures large values in the text form the caller asks for. When that is
 * the blob's own form, the work goes straight to TBlob; otherwise the text is converted, and
 * positions move to the start of a character. Writing and truncating switch the rollback on first,
 * and reading and measuring can look at the old contents. A character split between two written
 * pieces waits in the blob's SplitChar, so its pieces must come one after the other. The record
 * overloads fetch the field's blob, and most of them read or set its null flag as well.
 */
#include "memdata/BlobText.h"

#include "base/Text.h"

namespace lumaris {

namespace {

// Where the character begins that this position of a UTF-8 text is in.
size_t CharStart(std::string_view text, uint64_t position) {
    // Behind the end means the end. On a continuation byte (10xxxxxx) the loop goes back to the
    // lead byte: in "a€" the positions 1, 2 and 3 all give 1.
    if (position >= text.size()) return text.size();
    while (position > 0 && (text[position] & 0xC0) == 0x80) --position;
    return size_t(position);
}
// The same for a position in bytes of UTF-16; the result counts units.
size_t CharStart(std::u16string_view text, uint64_t position) {
    size_t unit = size_t(std::min<uint64_t>(position / 2, text.size()));
    // The second half of a pair belongs to the unit before it: with a pair in units 1 and 2, the
    // bytes 4 and 5 both give 1.
    if (unit > 0 && unit < text.size() && text[unit] >= 0xDC00 && text[unit] <= 0xDFFF) --unit;
    return unit;
}

}  // namespace

uint64_t ReadBlob(TBlob& blob, uint64_t position, std::span<uint8_t> dest, bool fromRollback, bool asUnicode) {
    const TOldContents old(blob, fromRollback);
    if (asUnicode == blob.IsUnicode()) return blob.Read(position, dest);
    if (asUnicode) {
        const std::u16string_view text = blob.Utf16();
        const size_t start = CharStart(text, position), room = start + dest.size() / 2;
        // The end is moved back to a whole character too. With "a" and a pair, and 5 bytes in
        // dest, room is 2, which is inside the pair, so one unit is copied and 2 is returned. A
        // dest too small for the next character gets 0 bytes.
        const size_t size = (room >= text.size() ? text.size() : CharStart(text, room * 2)) - start;
        std::memcpy(dest.data(), text.data() + start, size * 2);
        return size * 2;
    }
    const std::string_view text = blob.Utf8();
    const std::string_view part = CutUtf8(text.substr(CharStart(text, position)), dest.size());
    std::memcpy(dest.data(), part.data(), part.size());
    return part.size();
}

namespace {

// Overwrites `part` from the character at `position` on, as Write does with bytes.
template <class TChar>
std::basic_string<TChar> Overwritten(std::basic_string_view<TChar> text, uint64_t position,
                                     std::basic_string_view<TChar> part) {
    std::basic_string<TChar> result(text);
    const size_t start = CharStart(text, position), end = start + part.size();
    // The count stops at the end of the text, so a longer part lengthens it: "xyz" at 3 in "abcd"
    // gives "abcxyz".
    result.replace(start, part.size(), part);
    // UTF-8 can't keep half of a pair, but its place: the next piece counts on it.
    if constexpr (sizeof(TChar) == 2)
        if (end < result.size() && (result[end] & 0xFC00) == 0xDC00) result[end] = u'?';
    return result;
}

// How much of a piece of text are whole characters.
size_t WholeChars(TByteView piece, bool isUnicode) {
    if (isUnicode) {
        // An odd last byte is half a unit and waits as well. The high byte of a unit comes second,
        // so the last byte of the even size tells whether a pair has only begun.
        const size_t size = piece.size() & ~size_t(1);
        const bool isSplit = size > 0 && (piece[size - 1] & 0xFC) == 0xD8;  // the first half of a pair
        return size - (isSplit ? 2 : 0);
    }
    // Looks for the lead byte of the last character and compares the length it announces with what
    // is there. For "a" E2 82, start ends at 1, and 1 + 3 is more than 3 bytes, so only the "a" is
    // whole.
    size_t start = piece.size();
    while (start > 0 && piece.size() - start < 4 && (piece[start - 1] & 0xC0) == 0x80) --start;
    if (start == 0 || piece[start - 1] < 0xC0) return piece.size();
    const uint8_t lead = piece[--start];
    return start + (lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2) > piece.size() ? start : piece.size();
}

void WriteConverted(TBlob& blob, uint64_t position, TByteView bytes, bool asUnicode) {
    if (asUnicode) {
        // Copied, because the bytes need not be aligned for char16_t.
        std::u16string part(bytes.size() / 2, u'\0');
        std::memcpy(part.data(), bytes.data(), part.size() * 2);
        // At or behind the end only the new part is converted and appended, without a gap.
        // Anywhere else the whole text is converted and set anew, which costs far more for a long
        // value.
        if (position >= blob.GetSizeUni()) blob.Write(blob.GetSize(), AsBytes(Utf16ToUtf8(part)));
        else blob.SetAsWideString(Overwritten<char16_t>(blob.Utf16(), position, part));
    } else if (position >= blob.GetSizeAnsi()) {
        const std::u16string part = Utf8ToUtf16(AsText(bytes));
        blob.Write(blob.GetSize(), {reinterpret_cast<const uint8_t*>(part.data()), part.size() * 2});
    } else {
        blob.SetAsString(Overwritten<char>(blob.Utf8(), position, AsText(bytes)));
    }
}

}  // namespace

void WriteBlob(TBlob& blob, uint64_t position, TByteView bytes, bool asUnicode) {
    blob.EnableRollback();
    if (asUnicode == blob.IsUnicode()) return blob.Write(position, bytes);

    // A character that the end of the piece splits waits for its rest.
    const uint64_t end = position + bytes.size();
    TBytes piece;
    // Only a piece that starts exactly where the last one ended continues its character. With
    // nothing waiting, the bytes taken are empty and change nothing.
    if (blob.SplitChar.End == position) piece = std::move(blob.SplitChar.Bytes);
    // The waiting bytes count in the caller's position but were not written. After "a" E2 82 at 0,
    // the piece AC comes at 3 and is written as E2 82 AC at 1.
    position -= piece.size();
    piece.insert(piece.end(), bytes.begin(), bytes.end());
    const auto rest = piece.begin() + ptrdiff_t(WholeChars(piece, asUnicode));
    WriteConverted(blob, position, {piece.begin(), rest}, asUnicode);
    // Must come after the write, since any change of the blob forgets SplitChar.
    blob.SplitChar = {{rest, piece.end()}, end};
}

namespace {

// A size in the caller's form as one in the blob's own.
uint64_t OwnSize(TBlob& blob, uint64_t size, bool asUnicode) {
    // In the other form the size is found by converting the text before it: 4 bytes of UTF-16 are
    // both characters of "é€", which take 5 bytes of UTF-8.
    if (asUnicode == blob.IsUnicode()) return size;
    if (asUnicode) {
        const std::u16string_view text = blob.Utf16();
        return Utf16ToUtf8(text.substr(0, CharStart(text, size))).size();
    }
    const std::string_view text = blob.Utf8();
    return Utf8ToUtf16(text.substr(0, CharStart(text, size))).size() * 2;
}

}  // namespace

uint64_t TruncateBlob(TBlob& blob, uint64_t size, bool asUnicode) {
    blob.EnableRollback();
    size = OwnSize(blob, size, asUnicode);
    blob.Truncate(size);
    return size;
}

uint64_t GetBlobSize(TBlob& blob, bool fromRollback, bool asUnicode) {
    const TOldContents old(blob, fromRollback);
    if (asUnicode == blob.IsUnicode()) return blob.GetSize();
    return asUnicode ? blob.GetSizeUni() : blob.GetSizeAnsi();
}

void SetBlobSize(TBlob& blob, uint64_t size, bool asUnicode) {
    // Growth adds zero characters, which take 1 byte in UTF-8 and 2 in UTF-16. If a UTF-8 blob
    // holds "é" and the caller wants 6 bytes of UTF-16, current is 2, and (6 - 2) / 2 = 2 bytes
    // are added.
    const uint64_t current = GetBlobSize(blob, false, asUnicode);
    if (asUnicode == blob.IsUnicode() || size <= current) blob.SetSize(OwnSize(blob, size, asUnicode));
    else blob.SetSize(blob.GetSize() + (asUnicode ? (size - current) / 2 : (size - current) * 2));
}

uint64_t ReadBlob(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t position,
                  std::span<uint8_t> dest, bool fromRollback, bool asUnicode) {
    return ReadBlob(data.GetBlob(field, record), position, dest, fromRollback, asUnicode);
}

void WriteBlob(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t position, TByteView bytes,
               bool asUnicode) {
    WriteBlob(data.GetBlob(field, record), position, bytes, asUnicode);
    // Reached only if the write did not raise.
    data.SetNull(field, record, false);
}

uint64_t TruncateBlob(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t size, bool asUnicode) {
    const uint64_t used = TruncateBlob(data.GetBlob(field, record), size, asUnicode);
    // Also when the size given ends inside the first character, as that is cut to 0.
    if (used == 0) data.SetNull(field, record, true);
    return used;
}

void SetBlobSize(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, uint64_t size, bool asUnicode) {
    // Size 0 makes the field empty here, not null as TruncateBlob does.
    data.SetNull(field, record, false);
    SetBlobSize(data.GetBlob(field, record), size, asUnicode);
}

uint64_t GetBlobSize(TRecordFormat& data, const TFieldDesc& field, uint8_t* record, bool fromRollback, bool asUnicode) {
    return data.GetNull(field, record) ? 0 : GetBlobSize(data.GetBlob(field, record), fromRollback, asUnicode);
}

}  // namespace lumaris
