// What an HTTP exchange needs on top of a byte stream: lines, reads that come from a
// buffer first, and small writes that leave together. The connection itself is a
// subclass's.
#pragma once

#include <string>

#include "base/Cancellation.h"
#include "base/Encoding.h"

namespace lumaris {

class TQVWebHandler {
public:
    virtual ~TQVWebHandler() = default;

    // Between the two, writes collect in a buffer. What is never flushed is never sent.
    void StartBuffering() { buffering_ = true; }
    void FlushBuffer();
    void Write(TByteView bytes);
    void WriteLine(std::string_view text, const TEncoding& encoding = TEncoding::UTF8());  // and CR LF

    // Takes what is buffered, or makes one read when that isn't enough. 0 at the end.
    size_t Read(std::span<uint8_t> buffer);

    // The next line without its CR LF; nothing else ends one. "" when the connection is
    // closed. Raises what ended the connection when that comes first.
    std::string ReadLine(const THxCancellationToken* token = nullptr, const TEncoding& encoding = TEncoding::UTF8());

    // Reads once when fewer than `count` bytes are buffered, waiting for the milliseconds
    // first unless they are negative. Returns how many are buffered.
    size_t FillReadBuffer(size_t count, int milliseconds);
    size_t BufferedCount() const { return readBuffer_.size() - readPosition_; }
    void ResetReadBuffer();  // forgets what is buffered

    virtual bool GetIsConnected() const = 0;
    [[noreturn]] virtual void RaiseLastError() = 0;
    // Also true at once while there are buffered bytes.
    virtual bool WaitForData(int milliseconds) = 0;

protected:
    virtual void InternalWrite(TByteView bytes) = 0;             // all of them, or it raises
    virtual size_t InternalRead(std::span<uint8_t> buffer) = 0;  // one read; 0 when there was nothing

private:
    size_t ReadMore();
    void Consume(size_t count);

    bool buffering_ = false;
    TBytes writeBuffer_;
    TBytes readBuffer_;
    size_t readPosition_ = 0;
};

}  // namespace lumaris
