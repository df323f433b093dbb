#include "pki/KeyStorage.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "base/Base64.h"
#include "base/Text.h"
#include "pki/KeyFiles.h"
#include "pki/SshData.h"
#include "transport/HxUtils.h"
#include "transport/Socket.h"

namespace lumaris {

namespace {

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
    ~TTemporaryFile() {
        if (file_ >= 0) ::close(file_);
        ::unlink(Name.c_str());
    }
    void Write(std::string_view text) {
        if (::write(file_, text.data(), text.size()) != ssize_t(text.size()) || ::fsync(file_) != 0) Fail(Name);
    }

    std::string Name;

private:
    int file_;
};

}  // namespace

// The suffix keeps "." and ".." from being what they are elsewhere.
std::string TKeyStorage::FileName(std::string_view name) const { return path_ + "/" + PercentEncode(name) + ".pub"; }

TKeyRef TKeyStorage::Find(std::string_view name) const {
    std::string path = FileName(name);
    if (::access(path.c_str(), F_OK) != 0 && errno == ENOENT) return nullptr;
    return LoadKeyFile(path);
}

TKeyRef TKeyStorage::Save(std::string_view name, TKeyRef key, bool replace) const {
    TBytes blob = ExportSSHPublicKeyBlob(*key);
    std::string type(TSshReader(blob).ReadText());
    std::string path = FileName(name);
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(path).parent_path().parent_path(), ignored);
    if (::mkdir(path_.c_str(), 0700) != 0 && errno != EEXIST) Fail(path_);
    TTemporaryFile file(path_);
    file.Write(type + " " + Base64Encode(blob) + "\n");
    if (replace) {
        if (::rename(file.Name.c_str(), path.c_str()) != 0) Fail(path);
    } else if (::link(file.Name.c_str(), path.c_str()) != 0) {
        if (errno != EEXIST) Fail(path);
        return LoadKeyFile(path);
    }
    return key;
}

}  // namespace lumaris
