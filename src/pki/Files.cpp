/*
 * Reads and writes files in one piece. A write goes to a temporary file in the target's own
 * folder, since a rename or link works only within one file system, and is synced before it gets
 * the real name, so that the name doesn't come before the bytes.
 */
#include "pki/Files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>

#include "base/Text.h"
#include "transport/Socket.h"

namespace lumaris {

namespace {

constexpr size_t LargestFile = 64 << 20;

[[noreturn]] void Fail(const std::string& path) {
    throw EError(Format("Cannot write file \"%s\": %s", path, ErrorText(errno)));
}

// A file that is gone at the end, unless it got another name.
class TTemporaryFile {
public:
    explicit TTemporaryFile(const std::string& folder) : Name(folder + "/.newXXXXXX") {
        file_ = ::mkostemp(Name.data(), O_CLOEXEC);
        if (file_ < 0) Fail(Name);
    }
    // After a rename the temporary name is gone and unlink does nothing; after a link the file
    // lives on under its other name.
    ~TTemporaryFile() {
        if (file_ >= 0) ::close(file_);
        ::unlink(Name.c_str());
    }
    void Write(TByteView bytes) {
        if (::write(file_, bytes.data(), bytes.size()) != ssize_t(bytes.size()) || ::fsync(file_) != 0) Fail(Name);
    }

    std::string Name;

private:
    int file_;
};

}  // namespace

TSecretBytes ReadWholeFile(const std::string& path) {
    auto fail = [&] { throw EError(Format("Cannot read file \"%s\": %s", path, ErrorText(errno))); };
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"), std::fclose);
    if (!file) fail();
    std::setbuf(file.get(), nullptr);
    std::error_code unknown;
    uintmax_t expected = std::filesystem::file_size(path, unknown);
    TSecretBytes result;
    size_t size = 0;
    // A file of 100 bytes gets 101: the first read brings 100, the second asks for one more and
    // gets none, which ends the loop. A file that has grown doubles the space.
    for (size_t count = 1; count > 0; size += count) {
        if (size > LargestFile) errno = EFBIG, fail();
        // One byte more than there should be shows the end.
        if (size == result.size())
            result.resize(size ? 2 * size : unknown || expected > LargestFile ? 4096 : expected + 1);
        count = std::fread(result.data() + size, 1, result.size() - size, file.get());
    }
    result.resize(size);
    if (std::ferror(file.get())) fail();
    return result;
}

bool WriteWholeFile(const std::string& path, TByteView bytes, bool replace) {
    std::filesystem::path folder = std::filesystem::path(path).parent_path();
    std::error_code ignored;
    std::filesystem::create_directories(folder.parent_path(), ignored);
    if (::mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) Fail(path);
    TTemporaryFile file(folder);
    file.Write(bytes);
    // link refuses a name that exists, so of two writers at once one gets true and the other
    // false.
    if (replace) {
        if (::rename(file.Name.c_str(), path.c_str()) != 0) Fail(path);
    } else if (::link(file.Name.c_str(), path.c_str()) != 0) {
        if (errno != EEXIST) Fail(path);
        return false;
    }
    return true;
}

}  // namespace lumaris
