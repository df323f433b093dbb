/*
 * Wraps a C stream that uses a buffer owned by the object, and turns failures into EError with the
 * file's name. Reads and writes may be mixed, as both go through Turn, which seeks when the
 * direction changes.
 */
#include "base/BufferedFile.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/Text.h"

namespace lumaris {

TBufferedFileStream::TBufferedFileStream(const std::string& fileName, const char* mode, size_t bufferSize)
    : name_(fileName),
      buffer_(std::make_unique_for_overwrite<char[]>(bufferSize)),
      file_(std::fopen(fileName.c_str(), mode), std::fclose) {
    if (!file_) Fail("open");
    // Must come before any other operation on the stream. Since buffer_ is declared before file_,
    // it is freed after fclose has written out what it holds.
    std::setvbuf(file_.get(), buffer_.get(), bufferSize ? _IOFBF : _IONBF, bufferSize);
}

void TBufferedFileStream::Fail(const char* action) const {
    throw EError(Format("Cannot %s file \"%s\": %s", action, name_, strerrordesc_np(errno)));
}

// The C library wants a seek between reading and writing.
void TBufferedFileStream::Turn(bool writing) {
    if (writing_ != writing) Seek(0, SEEK_CUR);
    writing_ = writing;
}

size_t TBufferedFileStream::Read(std::span<uint8_t> buffer) {
    Turn(false);
    size_t count = std::fread(buffer.data(), 1, buffer.size(), file_.get());
    // A short count alone means the end of the file.
    if (count < buffer.size() && std::ferror(file_.get())) Fail("read");
    return count;
}

void TBufferedFileStream::Write(TByteView bytes) {
    Turn(true);
    if (std::fwrite(bytes.data(), 1, bytes.size(), file_.get()) < bytes.size()) Fail("write");
}

int64_t TBufferedFileStream::Seek(int64_t offset, int origin) {
    if (fseeko(file_.get(), offset, origin) != 0) Fail("seek in");
    return ftello(file_.get());
}

void TBufferedFileStream::SetSize(int64_t size) {
    // ftruncate knows only the descriptor; bytes still buffered would be written after it and
    // could make the file longer again.
    Flush();
    if (ftruncate(fileno(file_.get()), size) != 0) Fail("resize");
}

void TBufferedFileStream::Flush() {
    if (std::fflush(file_.get()) != 0) Fail("write");
}

}  // namespace lumaris
