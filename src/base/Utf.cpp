#include <cstring>

#include "base/Text.h"

namespace lumaris {

// Decodes by the sequences' own rules: a start byte whose continuation is missing, or
// a byte that starts nothing, becomes "?"; a three-byte sequence cut after its second
// byte keeps the two-byte value.
std::u16string Utf8ToUtf16(std::string_view text) {
    std::u16string result;
    result.reserve(text.size());
    const auto* p = reinterpret_cast<const uint8_t*>(text.data());
    const uint8_t* end = p + text.size();
    auto continues = [&](int i) { return p + i < end && (p[i] & 0xC0) == 0x80; };
    while (p < end) {
        uint8_t c = *p;
        if (c < 0x80) {
            result += char16_t(c);
            ++p;
        } else if (c >= 0xC2 && c < 0xE0 && continues(1)) {
            result += char16_t((c & 0x1F) << 6 | (p[1] & 0x3F));
            p += 2;
        } else if (c >= 0xE0 && c < 0xF0 && continues(1) && continues(2)) {
            result += char16_t((c & 0x0F) << 12 | (p[1] & 0x3F) << 6 | (p[2] & 0x3F));
            p += 3;
        } else if (c >= 0xF0 && c < 0xF5 && continues(1) && continues(2) && continues(3)) {
            uint32_t code = uint32_t(c & 7) << 18 | uint32_t(p[1] & 0x3F) << 12 | uint32_t(p[2] & 0x3F) << 6 | (p[3] & 0x3F);
            if (code >= 0x10000 && code < 0x110000) {
                result += char16_t(0xD7C0 + (code >> 10));
                result += char16_t(0xDC00 | (code & 0x3FF));
            } else {
                result += u'?';
            }
            p += 4;
        } else {
            result += u'?';
            ++p;
        }
    }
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
