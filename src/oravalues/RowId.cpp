#include "oravalues/RowId.h"

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr char Digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

void AddNumber(std::string& text, uint32_t value, int digits) {
    while (digits--) text += Digits[uint64_t(value) >> (6 * digits) & 63];
}

}  // namespace

std::string RowIdToString(TByteView address) {
    if (!address.empty() && address[0] == 2) return URowIdToString(address);
    if (address.size() != 13) return "";
    TByteReader reader(address.subspan(1));
    uint32_t object = reader.U32BE();
    uint16_t file = reader.U16BE();
    uint32_t block = reader.U32BE();
    uint16_t row = reader.U16BE();
    if (object == 0) return Format("%.8X.%.4X.%.4X", block, row, file);
    std::string text;
    AddNumber(text, object, 6);
    AddNumber(text, file, 3);
    AddNumber(text, block, 6);
    AddNumber(text, row, 3);
    return text;
}

std::string URowIdToString(TByteView address) {
    std::string text = "*";
    uint32_t bits = 0;
    int count = 0;  // bits not yet written
    for (size_t i = 1; i < address.size(); ++i) {
        bits = bits << 8 | address[i];
        for (count += 8; count >= 6; count -= 6) text += Digits[bits >> (count - 6) & 63];
    }
    if (count > 0) text += Digits[bits << (6 - count) & 63];
    return text;
}

}  // namespace lumaris
