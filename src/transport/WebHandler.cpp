/*
 * Puts two buffers between an HTTP exchange and the subclass's InternalRead and InternalWrite.
 * While buffering is on, small writes gather into blocks of 16384 bytes. Read and ReadLine draw on
 * one read buffer, where readPosition_ marks the first unread byte, so a body that arrived
 * together with its header lines isn't lost. ReadMore adds bytes behind the unread ones, and
 * Consume moves the mark.
 */
#include "transport/WebHandler.h"

#include <algorithm>

namespace lumaris {

namespace {

constexpr size_t WriteBufferSize = 16384;
constexpr size_t LargeRest = 14336;  // what is left of a write and goes out directly
constexpr size_t ReadSize = 32768;
constexpr size_t LargeRead = 2048;  // from here on bytes go straight to the caller
constexpr size_t MaxLine = 0x31FFFF;

}  // namespace

void TQVWebHandler::FlushBuffer() {
    buffering_ = false;
    // The bytes leave writeBuffer_ before they are sent, so a later flush doesn't send them again
    // when InternalWrite raises.
    TBytes bytes;
    bytes.swap(writeBuffer_);
    if (!bytes.empty()) InternalWrite(bytes);
}

void TQVWebHandler::Write(TByteView bytes) {
    if (!buffering_ || (writeBuffer_.empty() && bytes.size() >= WriteBufferSize)) return InternalWrite(bytes);
    writeBuffer_.reserve(WriteBufferSize);
    // With 16000 bytes held, a write of 1000 adds 384, sends the full 16384 and keeps 616. A write
    // of 20000 leaves 19616, which go out directly.
    size_t count = std::min(bytes.size(), WriteBufferSize - writeBuffer_.size());
    writeBuffer_.insert(writeBuffer_.end(), bytes.begin(), bytes.begin() + ptrdiff_t(count));
    if (writeBuffer_.size() < WriteBufferSize) return;

    InternalWrite(writeBuffer_);
    TByteView rest = bytes.subspan(count);
    writeBuffer_.clear();
    if (rest.size() >= LargeRest) InternalWrite(rest);
    else writeBuffer_.assign(rest.begin(), rest.end());
}

void TQVWebHandler::WriteLine(std::string_view text, const TEncoding& encoding) {
    TBytes line;
    encoding.Encode(text, line);
    encoding.Encode("\r\n", line);
    Write(line);
}

void TQVWebHandler::ResetReadBuffer() {
    readBuffer_.clear();
    readPosition_ = 0;
}

size_t TQVWebHandler::ReadMore() {
    size_t held = readBuffer_.size();
    readBuffer_.resize(held + ReadSize);
    size_t count = 0;
    try {
        count = InternalRead(std::span(readBuffer_).subspan(held));
    } catch (...) {
        // Without this the zeros that resize added would count as received bytes.
        readBuffer_.resize(held);
        throw;
    }
    readBuffer_.resize(held + count);
    return count;
}

void TQVWebHandler::Consume(size_t count) {
    readPosition_ += count;
    // Erasing moves what follows, so it waits until nothing is unread or at least 32768 bytes are
    // used up.
    if (readPosition_ < readBuffer_.size() && readPosition_ < ReadSize) return;
    readBuffer_.erase(readBuffer_.begin(), readBuffer_.begin() + ptrdiff_t(readPosition_));
    readPosition_ = 0;
}

size_t TQVWebHandler::FillReadBuffer(size_t count, int milliseconds) {
    if (BufferedCount() < count && (milliseconds < 0 || WaitForData(milliseconds))) ReadMore();
    return BufferedCount();
}

size_t TQVWebHandler::Read(std::span<uint8_t> buffer) {
    size_t result = 0;
    auto take = [&] {
        size_t count = std::min(buffer.size(), BufferedCount());
        std::copy_n(readBuffer_.begin() + ptrdiff_t(readPosition_), count, buffer.begin());
        Consume(count);
        buffer = buffer.subspan(count);
        result += count;
    };
    take();
    if (buffer.empty()) return result;
    // With 1000 bytes buffered and 5000 wanted, the missing 4000 are read straight into the
    // caller's memory. A missing part below 2048 goes through the buffer, so that many small reads
    // share one InternalRead.
    if (buffer.size() >= LargeRead) return result + InternalRead(buffer);
    ReadMore();
    take();
    return result;
}

std::string TQVWebHandler::ReadLine(const THxCancellationToken* token, const TEncoding& encoding) {
    if (!GetIsConnected()) return {};
    size_t scanned = 0;
    while (true) {
        // Taken anew in each round, because ReadMore may move the buffer.
        std::string_view unread = AsText(TByteView(readBuffer_).subspan(readPosition_));
        size_t end = unread.find("\r\n", scanned);
        if (end != unread.npos) {
            std::string line = encoding.GetString(AsBytes(unread.substr(0, end)));
            Consume(end + 2);
            return line;
        }
        if (unread.size() > MaxLine) throw EError("Read string is too large to process");
        scanned = unread.empty() ? 0 : unread.size() - 1;  // the last byte may be a CR
        if (ReadMore() == 0) RaiseLastError();
        // Checked only after a read, so the token doesn't interrupt one that waits. What was read
        // stays buffered.
        if (token) token->ThrowIfCancellationRequested();
    }
}

}  // namespace lumaris
