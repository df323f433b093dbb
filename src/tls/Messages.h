// Writing and reading messages of TLS: big-endian numbers, and lists with their length in
// front.
#pragma once

#include <concepts>

#include "tls/Types.h"

namespace lumaris {

// Appends to its bytes.
class TMessageWriter {
public:
    void U8(uint8_t value) { Number(value, 1); }
    void U16(uint16_t value) { Number(value, 2); }
    void U32(uint32_t value) { Number(value, 4); }
    void Put(TByteView data);

    // What `write` appends, with its length in front: 1, 2 or 3 bytes wide.
    template <size_t Width, std::invocable F>
    void List(F write) {
        size_t start = Bytes.size();
        Number(0, Width);
        write();
        SetLength(start, Width);
    }
    template <size_t Width>
    void List(TByteView data) {
        List<Width>([&] { Put(data); });
    }

    TBytes Bytes;

private:
    void Number(uint32_t value, size_t width);
    void SetLength(size_t start, size_t width);
};

// A handshake message: its type, the length of its body in 3 bytes, the body.
template <class F>
TBytes MakeMessage(THxHandshakeType type, F writeBody) {
    TMessageWriter message;
    message.U8(uint8_t(type));
    message.List<3>([&] { writeBody(message); });
    return std::move(message.Bytes);
}

// Bytes with their length in front.
template <size_t Width>
TByteView ReadList(TByteReader& reader) {
    if constexpr (Width == 1) return reader.Bytes(reader.U8());
    else if constexpr (Width == 2) return reader.Bytes(reader.U16BE());
    else return reader.Bytes(reader.U24BE());
}
inline TByteView ReadRest(TByteReader& reader) { return reader.Bytes(reader.Left()); }

// A message must have been read to its end.
inline void CheckEnd(const TByteReader& reader) {
    if (!reader.AtEnd()) Fail(adDecodeError, heInvalidMessage);
}

}  // namespace lumaris
