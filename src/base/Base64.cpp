/*
 * Turns bytes into Base64, its URL form or Base32, and text back into bytes. Input is shifted into
 * an integer from the right, and groups of 6, 5 or 8 bits are taken from its upper end. Decoding
 * raises no error: it skips characters outside the alphabet and stops at the first '='.
 * TBase64Decoder keeps its leftover bits between calls, so a long text can come in pieces, and
 * another text needs a new decoder.
 */
#include "base/Base64.h"

#include <algorithm>
#include <array>

namespace lumaris {

namespace {

constexpr char Alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr std::string_view Alphabet32 = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

// Indexed by character code; -1 marks characters outside the alphabet. The loop ends at 64 to
// leave out the string's closing zero.
constexpr auto Values = [] {
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (int i = 0; i < 64; ++i) values[uint8_t(Alphabet[i])] = int8_t(i);
    return values;
}();

}  // namespace

std::string Base64Encode(TByteView bytes) {
    // Filled with '=' from the start, so the padding is in place wherever no character is written
    // over it. Four bytes take eight characters, none take none.
    std::string result((bytes.size() + 2) / 3 * 4, '=');
    char* out = result.data();
    size_t i = 0;
    for (; i + 3 <= bytes.size(); i += 3) {
        uint32_t bits = uint32_t(bytes[i]) << 16 | uint32_t(bytes[i + 1]) << 8 | bytes[i + 2];
        for (int shift = 18; shift >= 0; shift -= 6) *out++ = Alphabet[bits >> shift & 63];
    }
    if (size_t left = bytes.size() - i) {
        uint32_t bits = uint32_t(bytes[i]) << 16 | (left > 1 ? uint32_t(bytes[i + 1]) << 8 : 0);
        // One byte left gives two characters, two give three: the byte 77 becomes 19 and 16, which
        // is "TQ==".
        for (size_t j = 0; j <= left; ++j) *out++ = Alphabet[bits >> (18 - 6 * j) & 63];
    }
    return result;
}

void TBase64Decoder::Decode(std::string_view text, TBytes& result) {
    for (char c : text) {
        if (c == '=') finished_ = true;
        if (finished_) return;
        int value = Values[uint8_t(c)];
        if (value < 0) continue;
        bits_ = bits_ << 6 | uint32_t(value);
        pending_ += 6;
        if (pending_ < 8) continue;
        pending_ -= 8;
        // The cast cuts off bits that were given out before and still stand above. After "TQ" 12
        // bits are in, the upper eight give 77, and the last four are never written.
        result.push_back(uint8_t(bits_ >> pending_));
    }
}

TBytes Base64Decode(std::string_view text) {
    TBytes result;
    result.reserve(text.size() / 4 * 3 + 3);
    TBase64Decoder().Decode(text, result);
    return result;
}

std::string Base64UrlEncode(TByteView bytes) {
    std::string result = Base64Encode(bytes);
    // Without padding find returns npos, and the minimum keeps the full length.
    result.resize(std::min(result.find('='), result.size()));
    for (char& c : result) c = c == '+' ? '-' : c == '/' ? '_' : c;
    return result;
}

// Five bytes are eight characters.
std::string Base32Encode(TByteView bytes) {
    std::string result;
    uint32_t bits = 0;
    int pending = 0;
    auto add = [&] { result += Alphabet32[bits >> pending & 31]; };
    for (uint8_t byte : bytes) {
        bits = bits << 8 | byte;
        pending += 8;
        // Up to four bits wait from the byte before, so a new one can complete two characters.
        while (pending >= 5) {
            pending -= 5;
            add();
        }
    }
    if (pending > 0) {
        // Fills the last group with zeros from the right: the byte 255 gives 31 and then 28, "74"
        // before its six '='.
        bits <<= 5 - pending;
        pending = 0;
        add();
    }
    result.resize((result.size() + 7) / 8 * 8, '=');
    return result;
}

TBytes Base32Decode(std::string_view text) {
    TBytes result;
    uint32_t bits = 0;
    int pending = 0;
    for (char c : text.substr(0, text.find('='))) {
        size_t value = Alphabet32.find(c);
        if (value == Alphabet32.npos) continue;
        bits = bits << 5 | uint32_t(value);
        pending += 5;
        // Five bits can't complete more than one byte, so a single test is enough. Fewer than
        // eight bits left at the end are dropped as filling.
        if (pending < 8) continue;
        pending -= 8;
        result.push_back(uint8_t(bits >> pending));
    }
    return result;
}

}  // namespace lumaris
