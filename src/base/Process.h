// What the process and this module know about themselves: for logons, logs and files beside the module.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

namespace lumaris {

bool IsMainThread();
std::string GetLocalHostName();
std::string GetProcessOwner();     // the user's name; its number when it has none
std::string GetModuleFileName();   // of the library that this system is in, without its folder
std::string GetModuleDirectory();  // with a "/" at the end

// The process that something belongs to. A forked child has a copy of every object of its parent,
// but no thread to serve them, and the sockets are shared: what it finds there it may neither use
// nor end.
class TProcessMark {
public:
    TProcessMark();
    bool IsCurrent() const { return forks_ == Forks.load(std::memory_order_relaxed); }

private:
    static inline std::atomic<uint32_t> Forks = 0;  // between the first process and this one
    uint32_t forks_;
};

}  // namespace lumaris
