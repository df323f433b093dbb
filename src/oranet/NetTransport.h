// The byte stream to a listener, whatever carries it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace lumaris {

class TNetTransport {
public:
    virtual ~TNetTransport() = default;

    // Opens the stream; `timeout` is in seconds, a buffer size above 0 becomes the
    // socket's. Raises the transport's exceptions and then holds no stream.
    virtual void Connect(int ipVersion, const std::string& host, int port, int timeout, int bufferSize) = 0;
    // A fresh handshake on the same stream, where there is one: the listener said RESEND.
    virtual void Renegotiate() {}
    virtual void Close() = 0;  // safe to call twice
    virtual bool GetConnected() const = 0;

    // At least one byte, or 0 at the end of the stream.
    virtual size_t Read(uint8_t* buffer, size_t count) = 0;
    // All of it; fewer bytes only when the stream is gone.
    virtual size_t Write(const uint8_t* bytes, size_t count) = 0;
};

}  // namespace lumaris
