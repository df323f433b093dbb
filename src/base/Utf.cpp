#include <bit>

#include "base/Bytes.h"
#include "base/Text.h"

namespace lumaris {

namespace {

// A sequence is as long as its first byte says, or shorter when the next byte doesn't
// continue it. One that is cut to two bytes is read as a sequence of two, any other that
// gives no character becomes one "?". Stops before a character that doesn't fit.
size_t DecodeUtf8(std::string_view text, std::span<char16_t> buffer) {
    char16_t* out = buffer.data();
    const char16_t* outEnd = out + buffer.size();
    const auto* p = reinterpret_cast<const uint8_t*>(text.data());
    const uint8_t* end = p + text.size();
    while (p < end && out < outEnd) {
        // Most text is ASCII: eight bytes at a time.
        if (end - p >= 8 && outEnd - out >= 8 && (Load<uint64_t>(p) & 0x8080808080808080) == 0) {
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
            if (outEnd - out < 2) break;
            *out++ = char16_t(0xD7C0 + (code >> 10));
            code = 0xDC00 | (code & 0x3FF);
        }
        *out++ = code ? char16_t(code) : u'?';
        p += held;
    }
    return size_t(out - buffer.data());
}

// Lone surrogates are left out. Stops before a character that doesn't fit; if it is the
// last one, "?" takes its place.
size_t EncodeUtf8(std::u16string_view text, std::span<char> buffer) {
    char* out = buffer.data();
    const char* outEnd = out + buffer.size();
    for (size_t i = 0; i < text.size(); ++i) {
        uint32_t c = text[i];
        if (c >= 0xD800 && c < 0xE000) {
            bool pair = c < 0xDC00 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
            if (!pair) continue;
            c = 0x10000 + ((c & 0x3FF) << 10 | (uint32_t(text[++i]) & 0x3FF));
        }
        int length = c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
        if (outEnd - out < length) {
            if (i + 1 == text.size() && out < outEnd) *out++ = '?';
            break;
        }
        if (length == 1) {
            *out++ = char(c);
            continue;
        }
        static constexpr uint8_t marks[] = {0, 0, 0xC0, 0xE0, 0xF0};
        for (int j = length - 1; j > 0; --j, c >>= 6) out[j] = char(0x80 | (c & 0x3F));
        *out = char(marks[length] | c);
        out += length;
    }
    return size_t(out - buffer.data());
}

}  // namespace

std::u16string Utf8ToUtf16(std::string_view text) {
    std::u16string result(text.size(), u'\0');  // never longer
    result.resize(DecodeUtf8(text, result));
    return result;
}

std::string Utf16ToUtf8(std::u16string_view text) {
    std::string result(3 * text.size(), '\0');
    result.resize(EncodeUtf8(text, result));
    return result;
}

size_t UnicodeToUtf8Buf(std::span<char> buffer, std::u16string_view text) { return EncodeUtf8(text, buffer); }

size_t Utf8ToUnicodeBuf(std::span<char16_t> buffer, std::string_view text) {
    text.remove_suffix(Utf8PartialTailLength(text));
    return DecodeUtf8(text, buffer);
}

size_t Utf8PartialTailLength(std::string_view text) {
    for (size_t length = 1; length <= 6 && length <= text.size(); ++length) {
        auto byte = uint8_t(text[text.size() - length]);
        if (byte < 0x80) return 0;
        if (byte >= 0xC0) return length < size_t(std::countl_one(byte)) ? length : 0;
    }
    return 0;
}

}  // namespace lumaris
