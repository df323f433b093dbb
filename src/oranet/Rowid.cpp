/*
 * Writes row addresses as text: a physical one part by part, each padded to whole digits, and a
 * logical one as a single run of bits.
 */
#include "oranet/Rowid.h"

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr char Digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// The bytes as one big-endian number in 6-bit digits.
void AppendNumber(std::string& text, TByteView bytes) {
    uint64_t value = 0;
    for (uint8_t byte : bytes) value = value << 8 | byte;
    // Rounds up, so 4 bytes make 6 digits and 2 make 3: 6 + 3 + 6 + 3 = 18. Leading zeros stay, as
    // A.
    for (size_t digit = (8 * bytes.size() + 5) / 6; digit-- > 0;) text += Digits[value >> 6 * digit & 63];
}

}  // namespace

std::string PhysicalRowidToText(TByteView rowid) {
    TByteView object = rowid.subspan(1, 4), file = rowid.subspan(5, 2), block = rowid.subspan(7, 4), row = rowid.subspan(11, 2);
    // Without an object number the older form is used: block, row and file in hex.
    if (LoadBE<uint32_t>(object.data()) == 0)
        return ToHex(block.data(), 4) + "." + ToHex(row.data(), 2) + "." + ToHex(file.data(), 2);
    std::string text;
    for (TByteView part : {object, file, block, row}) AppendNumber(text, part);
    return text;
}

std::string LogicalRowidToText(TByteView rowid) {
    std::string text = "*";
    uint32_t bits = 0;
    int count = 0;
    for (uint8_t byte : rowid) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6) text += Digits[bits >> (count - 6) & 63];
    }
    // Left-over bits are filled with zeros on the right: the byte FF gives "/w", without padding
    // signs.
    if (count > 0) text += Digits[bits << (6 - count) & 63];
    return text;
}

std::string RowidValueToText(TByteView value) {
    if (value.size() > 1 && value[0] == 2) return LogicalRowidToText(value.subspan(1));
    if (value.size() == 13 && value[0] == 1) return PhysicalRowidToText(value);
    return "";
}

}  // namespace lumaris
