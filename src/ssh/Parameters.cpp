#include "ssh/Parameters.h"

#include <cmath>

#include "ssh/Messages.h"

namespace lumaris {

TBytes BeginMessage(TSshMessage number) { return {number}; }

int64_t ParseSize(std::string_view text) {
    if (text.empty()) return 0;
    double factor = 1024;
    for (auto [letter, value] : {std::pair('G', 1073741824.0), {'M', 1048576.0}, {'K', 1024.0}}) {
        size_t place = text.find(letter);
        if (place == text.npos) continue;
        text = text.substr(0, place);
        factor = value;
        break;
    }
    double size = ToDouble(Trim(text)) * factor;
    if (!(std::abs(size) < 9.2e18)) throw EConvertError(Format("'%s' is not a valid floating point value", text));
    return std::llround(size);
}

}  // namespace lumaris
