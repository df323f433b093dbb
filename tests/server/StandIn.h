// A stand-in database for tests: a process of its own that speaks the server's
// side of the protocol and ends with this object.
//
//   TStandIn server;                                  // scott/tiger, service orcl
//   TStandIn old({"--level", "11", "--markers"});     // see server.py --help
//   Attach(server.Host() + ":" + std::to_string(server.Port()) + "/orcl");
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

namespace lumaris {

// A program that prints a line when it is ready, and ends when its input does.
class TPeerProgram {
public:
    explicit TPeerProgram(std::vector<std::string> words) {
        int input[2], output[2];
        if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe for " + words.back());
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);

        std::vector<char*> arguments;
        for (auto& word : words) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        const int failed = posix_spawn(&process_, arguments[0], &actions, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&actions);
        close(input[0]);
        close(output[1]);
        input_ = input[1];
        output_ = output[0];
        for (char c; !failed && read(output_, &c, 1) == 1 && c != '\n';) FirstLine += c;
        if (!FirstLine.empty()) return;
        Stop();
        throw std::runtime_error("this program did not start: " + words[1]);
    }
    ~TPeerProgram() { Stop(); }
    TPeerProgram(const TPeerProgram&) = delete;
    TPeerProgram& operator=(const TPeerProgram&) = delete;

    std::string FirstLine;

    // Keeps its connections and says nothing any more, until Stop.
    void Pause() {
        kill(process_, SIGSTOP);
        waitpid(process_, nullptr, WUNTRACED);  // it may still answer until then
    }

    void Stop() {
        if (process_ <= 0) return;
        kill(process_, SIGCONT);
        close(input_);
        waitpid(process_, nullptr, 0);
        close(output_);
        process_ = 0;
    }

private:
    pid_t process_ = 0;
    int input_ = -1;
    int output_ = -1;
};

class TStandIn {
public:
    // The program is one of this folder.
    explicit TStandIn(const std::vector<std::string>& options = {}, const std::string& program = "server.py")
        : program_(Words(program, options)) {}

    std::string Host() const { return "127.0.0.1"; }
    int Port() const { return std::atoi(program_.FirstLine.c_str()); }
    std::string User() const { return "scott"; }
    std::string Password() const { return "tiger"; }
    std::string Service() const { return "orcl"; }
    // What a connection asks for: host:port/service.
    std::string Address() const { return Host() + ":" + std::to_string(Port()) + "/" + Service(); }

    // Ends the server at once; its connections break off.
    void Stop() { program_.Stop(); }
    void Pause() { program_.Pause(); }

private:
    static std::vector<std::string> Words(const std::string& program, const std::vector<std::string>& options) {
        std::vector<std::string> words = {"/usr/bin/python3", SOURCE_ROOT "/tests/server/" + program};
        words.insert(words.end(), options.begin(), options.end());
        return words;
    }

    TPeerProgram program_;
};

}  // namespace lumaris
