/*
 * Passes text to and from the client library in the environment's encoding, and packs a version
 * into one number.
 */
#include "oracle/Text.h"

#include <cstring>

#include "base/Text.h"

namespace lumaris {

TOCIText::TOCIText(std::string_view text, bool unicode) {
    if (unicode) {
        wide_ = Utf8ToUtf16(text);
        // Points into this object's own member, so a copied pointer would dangle once the first
        // object is gone.
        data_ = wide_.data();
        size_ = uint32_t(2 * wide_.size());
    } else {
        // The calls take their texts without const, and only read them.
        data_ = const_cast<char*>(text.data() ? text.data() : "");
        size_ = uint32_t(text.size());
    }
}

std::string TextFromOCI(const void* data, size_t size, bool unicode) {
    if (!data || !size) return {};
    if (!unicode) return {static_cast<const char*>(data), size};
    // An odd last byte is left out.
    std::u16string wide(size / 2, u'\0');
    std::memcpy(wide.data(), data, wide.size() * 2);
    return Utf16ToUtf8(wide);
}

uint16_t VersionTextToNumber(std::string_view text) {
    uint32_t result = 0;
    for (int part = 0; part < 4; ++part) {
        size_t dot = text.find('.');
        int64_t number = 0;
        TryToInt64(text.substr(0, dot), number);
        result = result * 10 + uint32_t(number);
        // Missing parts still shift the result: 19.3 goes 19, 193, 1930, 19300.
        text = dot == text.npos ? std::string_view() : text.substr(dot + 1);
    }
    return uint16_t(result);
}

}  // namespace lumaris
