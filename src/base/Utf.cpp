/*
 * Converts text between UTF-8 and UTF-16 in either byte order, putting up with broken input
 * instead of raising errors. DecodeUtf8 and EncodeUtf8 do the work on raw memory and report how
 * much they wrote; the string functions first make room for the worst case and then cut the result
 * to that number. Both loops take eight ASCII characters in one step where they can and go one
 * character at a time elsewhere. Nothing is remembered between calls.
 */
#include <bit>

#include "base/Bytes.h"
#include "base/Text.h"

namespace lumaris {

namespace {

// The byte order is a template parameter, so it is settled at compile time and not for each unit.
template <std::endian order>
uint16_t LoadUnit(const uint8_t* p) {
    return order == std::endian::little ? Load<uint16_t>(p) : LoadBE<uint16_t>(p);
}
template <std::endian order>
void StoreUnit(uint8_t* p, uint32_t unit) {
    Store<uint16_t>(p, order == std::endian::little ? uint16_t(unit) : SwapBytes(uint16_t(unit)));
}

// A sequence is as long as its first byte says, or shorter when the next byte doesn't
// continue it. One that is cut to two bytes is read as a sequence of two, any other that
// gives no character becomes one "?". Stops before a character that doesn't fit.
template <std::endian order>
size_t DecodeUtf8(std::string_view text, void* buffer, size_t room) {
    // `room` counts units while the pointers count bytes, hence the 2 here and the division at the
    // end.
    auto *start = static_cast<uint8_t*>(buffer), *out = start, *outEnd = start + 2 * room;
    const auto* p = reinterpret_cast<const uint8_t*>(text.data());
    const uint8_t* end = p + text.size();
    while (p < end && out < outEnd) {
        // Most text is ASCII: eight bytes at a time.
        if (end - p >= 8 && outEnd - out >= 16 && (Load<uint64_t>(p) & 0x8080808080808080) == 0) {
            for (int i = 0; i < 8; ++i) StoreUnit<order>(out + 2 * i, p[i]);
            out += 16;
            p += 8;
            continue;
        }
        uint8_t lead = *p;
        if (lead < 0x80) {
            StoreUnit<order>(out, lead);
            out += 2;
            ++p;
            continue;
        }
        int length = std::countl_one(lead);
        // With two or more bytes missing at the end of the text, the first byte stands alone: F0
        // 9F gives "?" twice, once for each byte.
        if (end - p < length - 1) length = 1;
        int held = 1;
        while (held < length && p + held < end && (p[held] & 0xC0) == 0x80) ++held;

        // 0 stands for "no character"; a real NUL can't be mistaken for it, since it took the
        // ASCII path above. The lower bounds refuse spellings longer than needed, such as C0 80.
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
            if (outEnd - out < 4) break;
            // 0xD7C0 is 0xD800 less 0x10000 >> 10, which saves a subtraction: U+1F600 gives D83D
            // here and DE00 as its second half.
            StoreUnit<order>(out, 0xD7C0 + (code >> 10));
            out += 2;
            code = 0xDC00 | (code & 0x3FF);
        }
        StoreUnit<order>(out, code ? code : '?');
        out += 2;
        // Only the bytes that were held are passed over; the one that broke the sequence is read
        // again as a start.
        p += held;
    }
    return size_t(out - start) / 2;
}

// Lone surrogates are left out. Stops before a character that doesn't fit; if it is the
// last one, "?" takes its place.
template <std::endian order>
size_t EncodeUtf8(const void* units, size_t count, void* buffer, size_t room) {
    constexpr bool isLittle = order == std::endian::little;
    // Has the bits above 0x7F of four units, as they lie in a 64-bit load for each byte order.
    constexpr uint64_t beyondAscii = isLittle ? 0xFF80FF80FF80FF80 : 0x80FF80FF80FF80FF;
    auto *start = static_cast<char*>(buffer), *out = start, *outEnd = start + room;
    auto *p = static_cast<const uint8_t*>(units), *end = p + 2 * count;
    while (p < end) {
        if (end - p >= 16 && outEnd - out >= 8 && ((Load<uint64_t>(p) | Load<uint64_t>(p + 8)) & beyondAscii) == 0) {
            for (int i = 0; i < 8; ++i) out[i] = char(p[2 * i + !isLittle]);
            out += 8;
            p += 16;
            continue;
        }
        uint32_t c = LoadUnit<order>(p);
        p += 2;
        if (c >= 0xD800 && c < 0xE000) {
            uint32_t low = c < 0xDC00 && p < end ? LoadUnit<order>(p) : 0;
            // Only the lone surrogate is passed over: the unit after it hasn't been consumed and
            // gets its own turn.
            if ((low & 0xFC00) != 0xDC00) continue;
            c = 0x10000 + ((c & 0x3FF) << 10 | (low & 0x3FF));
            p += 2;
        }
        int length = c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
        if (outEnd - out < length) {
            if (p == end && out < outEnd) *out++ = '?';
            break;
        }
        static constexpr uint8_t marks[] = {0, 0, 0xC0, 0xE0, 0xF0};
        // Filled from the back, six bits at a time, until `c` has just the bits for the first
        // byte: U+20AC becomes AC, then 82, then E2.
        for (int j = length - 1; j > 0; --j, c >>= 6) out[j] = char(0x80 | (c & 0x3F));
        *out = char(marks[length] | c);
        out += length;
    }
    return size_t(out - start);
}

}  // namespace

std::u16string Utf8ToUtf16(std::string_view text) {
    std::u16string result(text.size(), u'\0');  // never longer
    result.resize(DecodeUtf8<std::endian::little>(text, result.data(), result.size()));
    return result;
}

std::string Utf16ToUtf8(std::u16string_view text) {
    // Three bytes a unit is the most: a surrogate pair needs four for its two units.
    std::string result(3 * text.size(), '\0');
    result.resize(UnicodeToUtf8Buf(result.data(), result.size(), text.data(), text.size()));
    return result;
}

size_t UnicodeToUtf8Buf(void* buffer, size_t room, const void* units, size_t count, std::endian order) {
    return order == std::endian::little ? EncodeUtf8<std::endian::little>(units, count, buffer, room)
                                        : EncodeUtf8<std::endian::big>(units, count, buffer, room);
}

size_t Utf8ToUnicodeBuf(void* buffer, size_t room, std::string_view text, std::endian order) {
    text.remove_suffix(Utf8PartialTailLength(text));
    return order == std::endian::little ? DecodeUtf8<std::endian::little>(text, buffer, room)
                                        : DecodeUtf8<std::endian::big>(text, buffer, room);
}

size_t Utf16Length(std::string_view text) {
    size_t count = 0;
    // In well-formed text each byte that isn't a continuation starts a character, and those from
    // F0 up need a surrogate pair: bytes 61 E2 82 AC count as 2.
    for (char c : text) count += (uint8_t(c) & 0xC0) != 0x80 ? 1 + (uint8_t(c) >= 0xF0) : 0;
    return count;
}

size_t Utf8PartialTailLength(std::string_view text) {
    // Walks back to the last first byte and compares the bytes from there with what it announces:
    // E2 82 gives 2, E2 82 AC gives 0. Continuation bytes with no first byte among the last six
    // give 0 too.
    for (size_t length = 1; length <= 6 && length <= text.size(); ++length) {
        auto byte = uint8_t(text[text.size() - length]);
        if (byte < 0x80) return 0;
        if (byte >= 0xC0) return length < size_t(std::countl_one(byte)) ? length : 0;
    }
    return 0;
}

}  // namespace lumaris
