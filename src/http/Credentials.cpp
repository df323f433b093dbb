#include "http/Credentials.h"

#include "base/Errors.h"

namespace lumaris {

THxVersion THxVersion::Parse(std::string_view text) {
    constexpr int MaxNumber = 0x7FFFFFF;
    int numbers[4] = {0, 0, -1, -1};
    int dots = 0;
    for (char c : text) {
        int& number = numbers[dots];
        if (c == '.' && dots < 3) numbers[++dots] = 0;
        else if (c >= '0' && c <= '9' && number * int64_t(10) + (c - '0') <= MaxNumber)
            number = number * 10 + (c - '0');
        else throw EConvertError("Invalid version format");
    }
    if (dots == 0) throw EConvertError("Invalid version format");
    return {numbers[0], numbers[1], numbers[2], numbers[3]};
}

std::string THxVersion::ToString() const {
    std::string text = std::to_string(Major) + "." + std::to_string(Minor);
    if (Build >= 0) text += "." + std::to_string(Build);
    if (Revision >= 0) text += "." + std::to_string(Revision);
    return text;
}

}  // namespace lumaris
