#include "oranet/NetText.h"

#include <algorithm>
#include <cstring>

#include "base/Text.h"

namespace lumaris {

std::string OCITextToStr(bool utf16, const void* text, size_t byteLength) {
    if (!text) return {};
    if (!utf16) return std::string(static_cast<const char*>(text), byteLength);
    std::u16string wide(byteLength / 2, 0);
    std::memcpy(wide.data(), text, 2 * wide.size());
    return Utf16ToUtf8(wide);
}

size_t StrToOCIBuffer(std::string_view text, void* buffer, size_t size, bool utf16) {
    auto* target = static_cast<char*>(buffer);
    if (utf16) {
        if (size < 2) return 0;
        std::u16string wide = Utf8ToUtf16(text);
        size_t count = std::min(2 * wide.size(), (size - 2) & ~size_t(1));
        std::memcpy(target, wide.data(), count);
        std::memset(target + count, 0, 2);
        return count;
    }
    if (size < 1) return 0;
    size_t count = CutUtf8(text, size - 1).size();
    std::memcpy(target, text.data(), count);
    target[count] = 0;
    return count;
}

TObjectName SplitObjectName(std::string_view name) {
    TObjectName result;
    bool quoted = false;
    for (size_t i = 0; i < name.size(); i++) {
        char c = name[i];
        if (c == '"') quoted = !quoted;
        if (c == '.' && !quoted) {
            result.Schema = std::move(result.Object);
            result.Object.clear();
        } else if (c == '@' && !quoted) {
            result.DbLink = name.substr(i + 1);
            break;
        } else {
            result.Object += c;
        }
    }
    return result;
}

std::string NormalizeName(std::string_view name) {
    if (name.size() >= 2 && name.front() == '"' && name.back() == '"')
        return std::string(name.substr(1, name.size() - 2));
    return AsciiUpper(name);
}

}  // namespace lumaris
