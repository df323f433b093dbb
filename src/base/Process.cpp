#include "base/Process.h"

#include <dlfcn.h>
#include <pthread.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <filesystem>

namespace lumaris {

namespace {

std::filesystem::path ModulePath() {
    Dl_info info{};
    if (dladdr(reinterpret_cast<void*>(&GetProcessOwner), &info) == 0 || !info.dli_fname) return {};
    std::error_code error;
    return std::filesystem::canonical(info.dli_fname, error);
}

}  // namespace

TProcessMark::TProcessMark() {
    [[maybe_unused]] static const int counting = pthread_atfork(nullptr, nullptr, [] { ++Forks; });
    forks_ = Forks;
}

bool IsMainThread() { return gettid() == getpid(); }

std::string GetLocalHostName() {
    utsname system;
    return uname(&system) == 0 ? system.nodename : "";
}

std::string GetProcessOwner() {
    passwd entry, *found = nullptr;
    char buffer[4096];
    uid_t user = geteuid();
    getpwuid_r(user, &entry, buffer, sizeof buffer, &found);
    return found ? found->pw_name : std::to_string(user);
}

std::string GetModuleFileName() { return ModulePath().filename(); }

std::string GetModuleDirectory() {
    std::filesystem::path path = ModulePath();
    return path.empty() ? std::string() : (path.parent_path() / "").string();
}

}  // namespace lumaris
