/*
 * Appends big-endian numbers and raw bytes to a buffer, and fills in a list's length once its
 * content is written.
 */
#include "tls/Messages.h"

namespace lumaris {

void TMessageWriter::Put(TByteView data) { Bytes.insert(Bytes.end(), data.begin(), data.end()); }

void TMessageWriter::Number(uint32_t value, size_t width) {
    for (size_t i = width; i-- > 0;) Bytes.push_back(uint8_t(value >> 8 * i));
}

void TMessageWriter::SetLength(size_t start, size_t width) {
    size_t length = Bytes.size() - start - width;
    // One byte of width takes at most 255: 256 >> 8 is 1 and raises.
    if (length >> 8 * width) throw EHxError(heInvalidInputArgs);
    for (size_t i = 0; i < width; ++i) Bytes[start + i] = uint8_t(length >> 8 * (width - 1 - i));
}

}  // namespace lumaris
