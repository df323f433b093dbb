/*
 * Finds the encoding in which a session's text travels and converts between that form and the
 * program's UTF-8 or UTF-16. The three selectors at the end decide from the agreed client
 * character set, national character set and protocol level, with a sorted table leading from
 * character set numbers to code pages. Two encodings are written out by hand, one with a tag
 * before each UTF-16 unit and one with surrogates of three bytes each. Both are stateless single
 * instances, and their conversions append to the output instead of replacing it.
 */
#include "oranet/Charsets.h"

#include <algorithm>
#include <cstring>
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
    {1, 20127},   {4, 437},     {5, 37},      {6, 500},     {7, 1140},    {8, 20285},   {9, 1146},    {10, 850},
    {11, 20106},  {15, 20107},  {27, 1148},   {28, 858},    {31, 28591},  {32, 28592},  {33, 28593},  {34, 28594},
    {35, 28595},  {36, 28596},  {37, 28597},  {38, 38598},  {39, 28599},  {41, 874},    {45, 1258},   {46, 28605},
    {47, 28603},  {51, 21866},  {70, 20420},  {90, 37},     {91, 500},    {92, 20424},  {93, 1026},   {94, 20871},
    {95, 20284},  {97, 1140},   {98, 1145},   {99, 1148},   {101, 20924}, {150, 852},   {152, 866},   {154, 862},
    {155, 855},   {156, 857},   {160, 860},   {161, 861},   {170, 1250},  {171, 1251},  {174, 1253},  {175, 1255},
    {177, 1254},  {178, 1252},  {179, 1257},  {180, 20273}, {181, 20280}, {182, 20277}, {183, 20278}, {184, 870},
    {186, 20297}, {189, 1141},  {190, 865},   {196, 20866}, {198, 1142},  {199, 1143},  {200, 1144},  {204, 20108},
    {205, 20108}, {207, 20106}, {208, 1147},  {301, 870},   {312, 1026},  {315, 20424}, {316, 870},   {320, 20420},
    {327, 20423}, {351, 10000}, {352, 10000}, {385, 869},   {390, 863},   {560, 1256},  {829, 51932}, {830, 51932},
    {831, 51932}, {832, 932},   {834, 932},   {837, 51932}, {838, 932},   {840, 51949}, {846, 51949}, {850, 936},
    {852, 936},   {854, 54936}, {865, 950},   {867, 950},   {868, 950},   {871, 65001}, {873, 65001}, {1000, 1200},
    {2000, 1201},
};

// The first byte of a surrogate as UTF8 has it, and of a character of four bytes.
constexpr uint8_t FirstOfSurrogate = 0xED, FirstOfFour = 0xF0;

}  // namespace

int CharsetIdToCodePage(int charsetId) {
    // The search yields the first entry not below the number, so equality has to be checked too: 2
    // lands on the entry for 4 and gives 0. A new entry must keep the order, or others may no
    // longer be found.
    auto found = std::lower_bound(std::begin(CodePages), std::end(CodePages), charsetId,
                                  [](const TCharsetCodePage& item, int id) { return item.Charset < id; });
    return found != std::end(CodePages) && found->Charset == charsetId ? found->CodePage : 0;
}

const TEncoding& TOracleIntArrayEncoding::Instance() {
    static const TOracleIntArrayEncoding encoding;
    return encoding;
}

// Goes through UTF-16 because the two halves of a surrogate pair arrive as separate tagged units
// and must stand side by side before they can become one UTF-8 character.
void TOracleIntArrayEncoding::Decode(TByteView bytes, std::string& text) const {
    std::u16string wide;
    DecodeWide(bytes, wide);
    text += Utf16ToUtf8(wide);
}
void TOracleIntArrayEncoding::Encode(std::string_view text, TBytes& bytes) const {
    EncodeWide(Utf8ToUtf16(text), bytes);
}

void TOracleIntArrayEncoding::DecodeWide(TByteView bytes, std::u16string& text) const {
    for (TByteReader reader(bytes); !reader.AtEnd();) {
        // The tag is the number of bytes that follow, and 0 stands for a zero unit without any. So
        // 01 41 02 20 AC gives U+0041 and U+20AC.
        uint8_t tag = reader.U8();
        if (tag > 2) throw EError("");
        // A last unit that is cut short ends the text without an error; what was decoded before it
        // stays.
        if (reader.Left() < tag) break;
        text += char16_t(tag == 0 ? 0 : tag == 1 ? reader.U8() : reader.U16BE());
    }
}

void TOracleIntArrayEncoding::EncodeWide(std::u16string_view text, TBytes& bytes) const {
    for (char16_t unit : text) {
        // Zero is written as 01 00, never as the bare tag 0 that reading also takes.
        if (unit < 256) {
            bytes.insert(bytes.end(), {1, uint8_t(unit)});
        } else {
            bytes.insert(bytes.end(), {2, uint8_t(unit >> 8), uint8_t(unit)});
        }
    }
}

const TEncoding& TSurrogatesEncoding::Instance() {
    static const TSurrogatesEncoding encoding;
    return encoding;
}

// True is only a hint, since ED also begins the ordinary characters U+D000 to U+D7FF.
bool TSurrogatesEncoding::MayHavePairs(TByteView text) {
    return !text.empty() && std::memchr(text.data(), FirstOfSurrogate, text.size());
}
bool TSurrogatesEncoding::HasLongCharacters(TByteView utf8) {
    // In UTF-8 only the first byte of a four-byte character reaches F0, so the highest byte
    // settles it.
    uint8_t highest = 0;
    for (uint8_t byte : utf8) highest = std::max(highest, byte);
    return highest >= FirstOfFour;
}

void TSurrogatesEncoding::Decode(TByteView bytes, std::string& text) const {
    while (!bytes.empty()) {
        // The first of a pair is ED A0 80 to ED AF BF, the second ED B0 80 to ED BF BF.
        const uint8_t* p = bytes.data();
        size_t count;
        if (bytes.size() >= 6 && p[0] == FirstOfSurrogate && p[1] >> 4 == 0xA && p[3] == FirstOfSurrogate &&
            p[4] >> 4 == 0xB) {
            // Six bits come from each of the last two bytes, and ED supplies the leading D. For
            // U+1F600, ED A0 BD gives D83D and ED B8 80 gives DE00.
            auto unit = [](const uint8_t* p) { return char16_t(0xD000 | (p[1] & 0x3F) << 6 | (p[2] & 0x3F)); };
            text += Utf16ToUtf8(std::u16string{unit(p), unit(p + 3)});
            count = 6;
        } else {
            // The search starts one byte on, so an ED that begins no pair is copied with its run
            // and the loop always advances.
            auto next = static_cast<const uint8_t*>(std::memchr(p + 1, FirstOfSurrogate, bytes.size() - 1));
            count = next ? size_t(next - p) : bytes.size();
            text += AsText(bytes.first(count));
        }
        bytes = bytes.subspan(count);
    }
}

void TSurrogatesEncoding::Encode(std::string_view text, TBytes& bytes) const {
    while (!text.empty()) {
        // Characters of up to three bytes are the same in both forms and are copied as a run.
        size_t count = 0;
        while (count < text.size() && uint8_t(text[count]) < FirstOfFour) count++;
        bytes.insert(bytes.end(), text.begin(), text.begin() + count);
        text.remove_prefix(count);
        if (text.empty()) break;
        // Four bytes become six: F0 9F 98 80 is D83D DE00 in UTF-16 and leaves as ED A0 BD ED B8
        // 80.
        for (char16_t unit : Utf8ToUtf16(text.substr(0, 4)))
            bytes.insert(bytes.end(),
                         {FirstOfSurrogate, uint8_t(0x80 | (unit >> 6 & 0x3F)), uint8_t(0x80 | (unit & 0x3F))});
        // A text may end inside a character, and remove_prefix must not be given more than is
        // left.
        text.remove_prefix(std::min<size_t>(text.size(), 4));
    }
}

const TEncoding& GetEncodingByCharsetId(const TNetSvcCtx& svc, int charsetId) {
    if (charsetId == 0 || charsetId == svc.Agreed().ClientCharsetId || IsUTF8CharsetId(charsetId))
        return TEncoding::UTF8();
    int codePage = CharsetIdToCodePage(charsetId);
    // A character set without a code page is treated as UTF-8 and raises no error.
    return codePage ? TEncoding::Get(codePage) : TEncoding::UTF8();
}

const TEncoding& GetCharEncoding(const TNetSvcCtx& svc) {
    return svc.Agreed().ClientCharsetId == CharsetSurrogateUtf8 ? TSurrogatesEncoding::Instance() : TEncoding::UTF8();
}

const TEncoding& GetNCharEncoding(const TNetSvcCtx& svc) {
    if (svc.Agreed().TTCLevel >= 13) return TEncoding::BigEndianUnicode();
    // From level 8 to 12 national text uses the server's national character set; below that it
    // travels like any other text.
    if (svc.Agreed().TTCLevel < 8) return GetCharEncoding(svc);
    const int charset = svc.Agreed().ServerNationalCharsetId;
    // The surrogate form is picked out first because GetEncodingByCharsetId has no case of its own
    // for it.
    return charset == CharsetSurrogateUtf8 ? TSurrogatesEncoding::Instance() : GetEncodingByCharsetId(svc, charset);
}

}  // namespace lumaris
