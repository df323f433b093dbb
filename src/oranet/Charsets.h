// Character sets of the direct protocol: their names and numbers, and text between
// them and UTF-16.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/Bytes.h"

namespace lumaris {

// The number of a character set by its name (upper case), -1 for "DEFAULT".
std::optional<int> FindCharset(std::string_view name);

// A text encoding is known by its code page: equal numbers are the same encoding.
enum TEncoding : int32_t {
    EncUtf8 = 65001,
    EncUtf16LE = 1200,
    EncUtf16BE = 1201,
    // Each UTF-16 unit as 1 and a byte or 2 and two bytes: the fixed-width Unicode CLOBs
    // of old servers.
    EncIntArray = -1,
};

// The code page of a character set; 0 for one that has none.
int CharsetIdToCodePage(int charsetId);
inline TEncoding CharsetEncoding(int charsetId) {
    int codePage = CharsetIdToCodePage(charsetId);
    return codePage ? TEncoding(codePage) : EncUtf8;
}

// A character that the target can't hold becomes "?"; bytes that are no character too.
std::u16string DecodeText(TEncoding encoding, TByteView bytes);
TBytes EncodeText(TEncoding encoding, std::u16string_view text);
TBytes ConvertText(TEncoding from, TEncoding to, TByteView bytes);

// The same straight into memory, for values of rows: as many whole characters as fit.
// Returns the UTF-16 units or the bytes written.
size_t Utf8ToUnits(TByteView text, void* units, size_t room);
size_t UnitsBEToUtf8(TByteView units, void* text, size_t room);

// Writes `count` UTF-16 units with their bytes swapped; source and target may be the same.
void SwapUnits(void* target, const void* source, size_t count);

// The encodings of a session. What isn't national travels in the client's own character
// set, which passes through unchanged, as UTF-8 does.
class TNetSvcCtx;
TEncoding GetEncodingByCharsetId(const TNetSvcCtx& svc, int charsetId);
TEncoding GetNCharEncoding(const TNetSvcCtx& svc);

}  // namespace lumaris
