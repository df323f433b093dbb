#include "base/Guid.h"

#include <algorithm>

#include "base/Text.h"

namespace lumaris {

namespace {
constexpr size_t Dashes[] = {8, 13, 18, 23};  // without braces
}

bool TryStrToGUID(std::string_view text, TGuid& guid) {
    if (text.size() != 38 || text.front() != '{' || text.back() != '}') return false;
    std::string digits(text.substr(1, 36));
    for (size_t i = std::size(Dashes); i-- > 0; digits.erase(Dashes[i], 1))
        if (digits[Dashes[i]] != '-') return false;
    if (digits.find_first_not_of("0123456789ABCDEFabcdef") != digits.npos) return false;
    std::ranges::copy(HexToBytes(digits), guid.Bytes.begin());
    return true;
}

std::string GUIDToStr(const TGuid& guid, bool withBraces) {
    std::string text = BytesToHex(guid.Bytes);
    for (size_t dash : Dashes) text.insert(dash, "-");
    return withBraces ? "{" + AsciiUpper(text) + "}" : text;
}

}  // namespace lumaris
