// Programs that run on the SSH server.
//
//   THxSSHShell shell(client);
//   std::string files = shell.ExecuteCommand("ls");
#pragma once

#include "ssh/SSHChannel.h"

namespace lumaris {

// Connected, it is the user's own shell.
class THxSSHShell : public THxSSHCustomChannel {
public:
    using THxSSHCustomChannel::THxSSHCustomChannel;
    ~THxSSHShell() override { Finish(); }

    // Set them before Connect.
    std::vector<std::pair<std::string, std::string>> Environment;  // many servers refuse most of it
    bool NonBlocking = false;

    // Runs one command in place of the shell and returns what it writes, without its error
    // output where there is no terminal; its events have been called by then. A Disconnect ends
    // the wait, though the command may go on. NonBlocking: returns at once, to be read from.
    std::string ExecuteCommand(std::string_view command);
    // Of the last command, once it has ended; -1 when a signal ended it.
    int ExitStatus() const {
        auto channel = Channel();
        return channel ? channel->ExitStatus() : 0;
    }

    // Without a type there is no terminal.
    const THxTerminalInfo& TerminalInfo() const { return terminal_; }
    void SetTerminalInfo(THxTerminalInfo terminal);
    void SendWindowChange();

protected:
    void DoConnect() override;

private:
    std::shared_ptr<TSsh2Channel> OpenSession();

    THxTerminalInfo terminal_;
};

// A service that the server knows by name, such as "sftp".
class THxSSHSubSystem : public THxSSHCustomChannel {
public:
    THxSSHSubSystem(THxSSHClient& client, std::string name) : THxSSHCustomChannel(client), name_(std::move(name)) {}
    ~THxSSHSubSystem() override { Finish(); }

protected:
    void DoConnect() override;

private:
    const std::string name_;
};

// Changes the user's password by the program "passwd" of the server; true when it says so.
// hePasswdNotSupported and heInvalidMessage when it doesn't answer as expected.
bool ChangePassword(THxSSHClient& client, const std::string& newPassword);

}  // namespace lumaris
