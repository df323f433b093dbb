#include "oranet/Charsets.h"

#include <algorithm>
#include <iterator>

#include "base/Text.h"
#include "oranet/NetText.h"
#include "oranet/SvcCtx.h"

namespace lumaris {

namespace {

struct TCharsetCodePage {
    uint16_t Charset;
    uint16_t CodePage;
};

// Sorted by character set.
constexpr TCharsetCodePage CodePages[] = {
    {1, 20127}, {4, 437}, {5, 37}, {6, 500}, {7, 1140}, {8, 20285}, {9, 1146}, {10, 850}, {11, 20106},
    {15, 20107}, {27, 1148}, {28, 858}, {31, 28591}, {32, 28592}, {33, 28593}, {34, 28594}, {35, 28595},
    {36, 28596}, {37, 28597}, {38, 38598}, {39, 28599}, {41, 874}, {45, 1258}, {46, 28605}, {47, 28603},
    {51, 21866}, {70, 20420}, {90, 37}, {91, 500}, {92, 20424}, {93, 1026}, {94, 20871}, {95, 20284},
    {97, 1140}, {98, 1145}, {99, 1148}, {101, 20924}, {150, 852}, {152, 866}, {154, 862}, {155, 855},
    {156, 857}, {160, 860}, {161, 861}, {170, 1250}, {171, 1251}, {174, 1253}, {175, 1255}, {177, 1254},
    {178, 1252}, {179, 1257}, {180, 20273}, {181, 20280}, {182, 20277}, {183, 20278}, {184, 870},
    {186, 20297}, {189, 1141}, {190, 865}, {196, 20866}, {198, 1142}, {199, 1143}, {200, 1144},
    {204, 20108}, {205, 20108}, {207, 20106}, {208, 1147}, {301, 870}, {312, 1026}, {315, 20424},
    {316, 870}, {320, 20420}, {327, 20423}, {351, 10000}, {352, 10000}, {385, 869}, {390, 863}, {560, 1256},
    {829, 51932}, {830, 51932}, {831, 51932}, {832, 932}, {834, 932}, {837, 51932}, {838, 932},
    {840, 51949}, {846, 51949}, {850, 936}, {852, 936}, {854, 54936}, {865, 950}, {867, 950}, {868, 950},
    {871, 65001}, {873, 65001}, {1000, 1200}, {2000, 1201},
};

}  // namespace

int CharsetIdToCodePage(int charsetId) {
    auto found = std::lower_bound(std::begin(CodePages), std::end(CodePages), charsetId,
                                  [](const TCharsetCodePage& item, int id) { return item.Charset < id; });
    return found != std::end(CodePages) && found->Charset == charsetId ? found->CodePage : 0;
}

const TEncoding& TOracleIntArrayEncoding::Instance() {
    static const TOracleIntArrayEncoding encoding;
    return encoding;
}

void TOracleIntArrayEncoding::Decode(TByteView bytes, std::string& text) const {
    std::u16string wide;
    DecodeWide(bytes, wide);
    text += Utf16ToUtf8(wide);
}
void TOracleIntArrayEncoding::Encode(std::string_view text, TBytes& bytes) const { EncodeWide(Utf8ToUtf16(text), bytes); }

void TOracleIntArrayEncoding::DecodeWide(TByteView bytes, std::u16string& text) const {
    for (TByteReader reader(bytes); !reader.AtEnd();) {
        uint8_t tag = reader.U8();
        if (tag > 2) throw EError("");
        if (reader.Left() < tag) break;
        text += char16_t(tag == 0 ? 0 : tag == 1 ? reader.U8() : reader.U16BE());
    }
}

void TOracleIntArrayEncoding::EncodeWide(std::u16string_view text, TBytes& bytes) const {
    for (char16_t unit : text) {
        if (unit < 256) {
            bytes.insert(bytes.end(), {1, uint8_t(unit)});
        } else {
            bytes.insert(bytes.end(), {2, uint8_t(unit >> 8), uint8_t(unit)});
        }
    }
}

TBytes ConvertText(const TEncoding& from, const TEncoding& to, TByteView bytes) {
    if (&from == &to) return {bytes.begin(), bytes.end()};
    return to.GetBytes(from.GetString(bytes));
}

void SwapUnits(void* target, const void* source, size_t count) {
    auto in = static_cast<const uint8_t*>(source);
    auto out = static_cast<uint8_t*>(target);
    for (size_t i = 0; i < 2 * count; i += 2) Store<uint16_t>(out + i, LoadBE<uint16_t>(in + i));
}

size_t Utf8ToUnits(TByteView text, void* units, size_t room) {
    auto out = static_cast<uint8_t*>(units);
    const uint8_t* p = text.data();
    const uint8_t* end = p + text.size();
    size_t count = 0;
    while (p < end && count < room) {
        if (*p < 0x80) {
            Store<uint16_t>(out + 2 * count++, *p++);
            continue;
        }
        size_t length = *p < 0xC0 ? 1 : *p < 0xE0 ? 2 : *p < 0xF0 ? 3 : 4;
        length = std::min(length, size_t(end - p));
        uint32_t code = *p & (0x7F >> length);
        size_t i = 1;
        while (i < length && (p[i] & 0xC0) == 0x80) code = code << 6 | (p[i++] & 0x3F);
        constexpr uint32_t Least[] = {0, 0x80, 0x80, 0x800, 0x10000};
        if (i < length || length == 1 || code < Least[length] || code > 0x10FFFF) code = '?', i = 1;
        if (code < 0x10000) {
            Store<uint16_t>(out + 2 * count++, uint16_t(code));
        } else {
            if (count + 2 > room) break;
            Store<uint16_t>(out + 2 * count++, uint16_t(0xD7C0 + (code >> 10)));
            Store<uint16_t>(out + 2 * count++, uint16_t(0xDC00 | (code & 0x3FF)));
        }
        p += i;
    }
    return count;
}

size_t UnitsBEToUtf8(TByteView units, void* text, size_t room) {
    auto out = static_cast<uint8_t*>(text);
    size_t written = 0;
    for (size_t i = 0; i + 1 < units.size(); i += 2) {
        uint32_t c = LoadBE<uint16_t>(&units[i]);
        if (c < 0x80) {
            if (written == room) break;
            out[written++] = uint8_t(c);
            continue;
        }
        if (c >= 0xD800 && c < 0xE000) {
            uint32_t low = i + 3 < units.size() ? LoadBE<uint16_t>(&units[i + 2]) : 0;
            if (c >= 0xDC00 || (low & 0xFC00) != 0xDC00) continue;  // half a pair
            c = 0x10000 + ((c & 0x3FF) << 10 | (low & 0x3FF));
            i += 2;
        }
        size_t length = c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
        if (written + length > room) break;
        for (size_t k = length - 1; k > 0; --k, c >>= 6) out[written + k] = uint8_t(0x80 | (c & 0x3F));
        out[written] = uint8_t(0xF00 >> length | c);
        written += length;
    }
    return written;
}

const TEncoding& GetEncodingByCharsetId(const TNetSvcCtx& svc, int charsetId) {
    if (charsetId == 0 || charsetId == svc.ClientCharsetId || IsUTF8CharsetId(charsetId)) return TEncoding::UTF8();
    int codePage = CharsetIdToCodePage(charsetId);
    return codePage ? TEncoding::Get(codePage) : TEncoding::UTF8();
}

const TEncoding& GetNCharEncoding(const TNetSvcCtx& svc) {
    if (svc.TTCLevel >= 13) return TEncoding::BigEndianUnicode();
    return GetEncodingByCharsetId(svc, svc.TTCLevel < 8 ? svc.ClientCharsetId : svc.ServerNationalCharsetId);
}

}  // namespace lumaris
