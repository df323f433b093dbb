// What the process and this module know about themselves: for logons, logs and files beside the module.
#pragma once

#include <string>

namespace lumaris {

bool IsMainThread();
std::string GetLocalHostName();
std::string GetProcessOwner();     // the user's name; its number when it has none
std::string GetModuleFileName();   // of the library that this system is in, without its folder
std::string GetModuleDirectory();  // with a "/" at the end

}  // namespace lumaris
