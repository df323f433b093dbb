// The system's SSH server, and what tests do with it. See sshd.py.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <sstream>

#include "../server/StandIn.h"
#include "../transport/Peer.h"
#include "pki/KeyFiles.h"
#include "ssh/Client.h"

namespace lumaris {

struct TSshd {
    explicit TSshd(std::vector<std::string> lines = {}) : Program(Words(std::move(lines))) {
        // Port, User and Folder come from the program's first line of output, split at white
        // space, so they are known once the constructor returns.
        std::istringstream(Program.FirstLine) >> Port >> User >> Folder;
    }
    static bool IsMissing() { return !std::filesystem::exists("/usr/sbin/sshd"); }

    std::string Path(const std::string& name) const { return Folder + "/" + name; }
    TKeyRef Key(const std::string& name) const { return LoadKeyFile(Path(name)); }
    // Logs in with a key, and trusts the server's of the same kind.
    THxSSHClientSettings Settings(const std::string& kind = "ed25519") const {
        THxSSHClientSettings settings{.HostName = "127.0.0.1", .Port = Port, .Timeout = 60};
        settings.Connection.User = User;
        settings.Connection.Authentication = atPublicKey;
        settings.Connection.ClientKey = Key(kind);
        // The kind picks both files: "ecdsa" gives ecdsa and host_ecdsa.pub. A test that wants to
        // be asked about the server's key sets HostKey to null afterwards.
        settings.Connection.HostKey = Key("host_" + kind + ".pub");
        return settings;
    }

    TPeerProgram Program;
    int Port = 0;
    std::string User, Folder;

private:
    static std::vector<std::string> Words(std::vector<std::string> lines) {
        // The interpreter and the script have to come first; the caller's lines follow as
        // arguments.
        lines.insert(lines.begin(), {"/usr/bin/python3", SOURCE_ROOT "/tests/ssh/sshd.py"});
        return lines;
    }
};

// Answers with what it gets.
struct TEcho : TPeer {
    // The loop ends when recv gives 0, as the other side has finished, or -1 for an error.
    TEcho()
        : TPeer([](int fd) {
              char buffer[65536];
              for (ssize_t count; (count = recv(fd, buffer, sizeof buffer, 0)) > 0;) Send(fd, {buffer, size_t(count)});
          }) {}
};

inline std::shared_ptr<TSsh2Channel> OpenTunnel(const THxSSHClient& client, int port) {
    auto channel = client.Connection()->OpenDirectTcpip("127.0.0.1", port);
    channel->WaitOpened(TDeadline::After(30000));
    return channel;
}

// Reads until there is so much, or no more.
inline TBytes ReadFully(TSsh2Channel& channel, size_t count) {
    TBytes result(count);
    size_t done = 0;
    // Waits for one byte, not for all that are missing, so a stream that ends early still gives
    // what came. The loop also stops after a minute without data; either way the result is shorter
    // than count.
    while (done < count && channel.Buffer().WaitForData(1, 60000) == heSuccess)
        done += channel.Read(std::span(result).subspan(done));
    result.resize(done);
    return result;
}

}  // namespace lumaris
