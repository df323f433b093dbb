// Globally unique identifiers, and the text that fields hold of them: {01234567-89AB-CDEF-0123-456789ABCDEF}
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace lumaris {

struct TGuid {
    std::array<uint8_t, 16> Bytes{};  // in the order of the digits
    friend bool operator==(const TGuid&, const TGuid&) = default;
};

// Takes only the form above, in any letter case; false for any other text.
bool TryStrToGUID(std::string_view text, TGuid& guid);
// As above, or in lower case when it has no braces.
std::string GUIDToStr(const TGuid& guid, bool withBraces = true);

}  // namespace lumaris
