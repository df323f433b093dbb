// For files with many small records: read and written anywhere, through one buffer of a chosen size.
#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "base/Bytes.h"

namespace lumaris {

class TBufferedFileStream {
public:
    // `mode` is that of fopen: "rb", "r+b", "w+b". Every operation raises EError when the
    // system refuses it.
    TBufferedFileStream(const std::string& fileName, const char* mode, size_t bufferSize);

    size_t Read(std::span<uint8_t> buffer);  // less than asked for at the end of the file
    void Write(TByteView bytes);
    int64_t Seek(int64_t offset, int origin = SEEK_SET);  // returns the new position
    void SetSize(int64_t size);
    // What the destructor writes, it can't report.
    void Flush();

private:
    void Turn(bool writing);
    [[noreturn]] void Fail(const char* action) const;

    std::string name_;
    std::unique_ptr<char[]> buffer_;
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> file_;
    bool writing_ = false;
};

}  // namespace lumaris
