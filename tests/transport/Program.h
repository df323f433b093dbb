// Programs of others that tests talk to.
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "FreePort.h"
#include "transport/TcpVio.h"

inline std::string FindProgram(const std::string& name) {
    for (const char* folder : {"/usr/sbin/", "/usr/bin/", "/usr/local/bin/", "/usr/lib/squid/"})
        if (std::filesystem::exists(folder + name)) return folder + name;
    return {};
}

// A program, with a configuration file as its last argument unless there is none. It ends
// with the object.
class TProgram {
public:
    TProgram(std::vector<std::string> arguments, const std::optional<std::string>& config, int signal)
        : signal_(signal) {
        char folder[] = "/tmp/proxy_XXXXXX";
        folder_ = mkdtemp(folder);
        std::filesystem::permissions(folder_, std::filesystem::perms(0755));
        if (config) {
            std::ofstream(folder_ + "/config") << *config;
            arguments.push_back(folder_ + "/config");
        }
        std::vector<char*> argv;
        for (std::string& argument : arguments) argv.push_back(argument.data());
        argv.push_back(nullptr);
        posix_spawn_file_actions_t quiet;
        posix_spawn_file_actions_init(&quiet);
        for (int fd : {1, 2}) posix_spawn_file_actions_addopen(&quiet, fd, "/dev/null", O_WRONLY, 0);
        posix_spawn(&process_, argv[0], &quiet, nullptr, argv.data(), environ);
        posix_spawn_file_actions_destroy(&quiet);
    }
    const std::string& Folder() const { return folder_; }
    ~TProgram() {
        if (process_ > 0) {
            kill(process_, signal_);
            waitpid(process_, nullptr, 0);
        }
        std::filesystem::remove_all(folder_);
    }

private:
    int signal_;
    std::string folder_;
    pid_t process_ = 0;
};

inline bool WaitForPort(int port) {
    for (int i = 0; i < 200; ++i) {
        lumaris::TQVVioTcp vio;
        vio.SetHost("127.0.0.1");
        vio.SetPort(port);
        try {
            vio.Connect();
            return true;
        } catch (const lumaris::SocketException&) { std::this_thread::sleep_for(std::chrono::milliseconds(50)); }
    }
    return false;
}
