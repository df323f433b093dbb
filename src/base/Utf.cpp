#include <bit>

#include "base/Bytes.h"
#include "base/Text.h"

namespace lumaris {

// A sequence is as long as its first byte says, or shorter when the next byte doesn't
// continue it. One that is cut to two bytes is read as a sequence of two, any other that
// gives no character becomes one "?".
std::u16string Utf8ToUtf16(std::string_view text) {
    std::u16string result(text.size(), u'\0');  // never longer
    char16_t* out = result.data();
    const auto* p = reinterpret_cast<const uint8_t*>(text.data());
    const uint8_t* end = p + text.size();
    while (p < end) {
        // Most text is ASCII: eight bytes at a time.
        if (end - p >= 8 && (Load<uint64_t>(p) & 0x8080808080808080) == 0) {
            for (int i = 0; i < 8; ++i) out[i] = p[i];
            out += 8;
            p += 8;
            continue;
        }
        uint8_t lead = *p;
        if (lead < 0x80) {
            *out++ = lead;
            ++p;
            continue;
        }
        int length = std::countl_one(lead);
        if (end - p < length - 1) length = 1;
        int held = 1;
        while (held < length && p + held < end && (p[held] & 0xC0) == 0x80) ++held;

        uint32_t code = 0;
        if (held == 2) {
            code = (lead & 0x1Fu) << 6 | (p[1] & 0x3Fu);
            if (code < 0x80) code = 0;
        } else if (held == 3) {
            code = (lead & 0x0Fu) << 12 | (p[1] & 0x3Fu) << 6 | (p[2] & 0x3Fu);
            if (code < 0x800 || code > 0xFFFD || (code >= 0xD800 && code < 0xE000)) code = 0;
        } else if (held == 4) {
            code = (lead & 7u) << 18 | (p[1] & 0x3Fu) << 12 | (p[2] & 0x3Fu) << 6 | (p[3] & 0x3Fu);
            if (code < 0x10000 || code > 0x10FFFF) code = 0;
        }
        if (code >= 0x10000) {
            *out++ = char16_t(0xD7C0 + (code >> 10));
            code = 0xDC00 | (code & 0x3FF);
        }
        *out++ = code ? char16_t(code) : u'?';
        p += held;
    }
    result.resize(size_t(out - result.data()));
    return result;
}

std::string Utf16ToUtf8(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        uint32_t c = text[i];
        if (c >= 0xD800 && c < 0xE000) {
            bool pair = c < 0xDC00 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
            if (!pair) continue;
            c = 0x10000 + ((c & 0x3FF) << 10 | (uint32_t(text[++i]) & 0x3FF));
        }
        if (c < 0x80) {
            result += char(c);
        } else if (c < 0x800) {
            result += char(0xC0 | c >> 6);
            result += char(0x80 | (c & 0x3F));
        } else if (c < 0x10000) {
            result += char(0xE0 | c >> 12);
            result += char(0x80 | (c >> 6 & 0x3F));
            result += char(0x80 | (c & 0x3F));
        } else {
            result += char(0xF0 | c >> 18);
            result += char(0x80 | (c >> 12 & 0x3F));
            result += char(0x80 | (c >> 6 & 0x3F));
            result += char(0x80 | (c & 0x3F));
        }
    }
    return result;
}

}  // namespace lumaris
