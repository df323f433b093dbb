/*
 * Runs programs on the SSH server, each in a session channel of the client's connection. For a
 * shell or a command, OpenSession first sends the environment and the terminal, because they apply
 * to the program that the session starts afterwards; a subsystem goes without both. ChangePassword
 * works on top of a connected shell and knows the state of the dialogue only from the text that
 * comes back.
 */
#include "ssh/Shell.h"

#include <thread>

namespace lumaris {

std::shared_ptr<TSsh2Channel> THxSSHShell::OpenSession() {
    auto channel = OpenChannel(client_.Connection()->OpenSession());
    for (const auto& [name, value] : Environment)
        if (!Trim(name).empty()) channel->SendEnv(Trim(name), Trim(value));
    if (!terminal_.TerminalType.empty()) channel->SendPtyRequest(terminal_);
    return channel;
}

void THxSSHShell::DoConnect() { OpenSession()->SendShell(); }

std::string THxSSHShell::ExecuteCommand(std::string_view command) {
    BeginConnect();
    auto channel = OpenSession();
    channel->SendExec(command);
    std::string output;
    // The output stays with the channel, where the caller reads it; the loop below would block.
    if (NonBlocking) return output;
    while (channel->Buffer().WaitForData(1, -1) == heSuccess) {
        const size_t start = output.size();
        output.resize(start + channel->Buffer().DataLength());
        // Read may give less than was buffered, so the string is cut again: with 10 bytes kept,
        // 100 buffered and 60 read it ends at 70.
        output.resize(start +
                      channel->Read({reinterpret_cast<uint8_t*>(output.data()) + start, output.size() - start}));
    }
    channel->WaitClosed();
    CloseChannel(channel);  // no event of the command comes later
    channel->RaiseFailure();
    return output;
}

void THxSSHShell::SetTerminalInfo(THxTerminalInfo terminal) {
    terminal_ = std::move(terminal);
    if (GetConnected() && !terminal_.TerminalType.empty()) Channel()->SendPtyRequest(terminal_);
}

void THxSSHShell::SendWindowChange() {
    if (GetConnected()) Channel()->SendWindowChange(terminal_);
}

void THxSSHSubSystem::DoConnect() { OpenChannel(client_.Connection()->OpenSession())->SendSubsystem(name_); }

bool ChangePassword(THxSSHClient& client, const std::string& newPassword) {
    THxSSHShell shell(client);
    shell.Connect();
    // What the server writes until it pauses.
    auto readAnswer = [&shell, deadline = TDeadline::After(client.Settings().Timeout * int64_t(1000))] {
        std::string answer, more;
        // An empty read ends the answer, but only after some text has come. The deadline is set
        // once, when the lambda is made, so all the answers together share one timeout.
        do {
            if (deadline.Passed()) throw EHxError(heInvalidMessage);
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            answer += more = shell.ReadString();
        } while (answer.empty() || !more.empty());
        return answer;
    };
    auto ask = [&](const std::string& line, std::string_view prompt, THxErrorCode error) {
        shell.WriteString(line + "\r");
        std::string answer = readAnswer();
        if (!answer.ends_with(prompt)) throw EHxError(error);
    };
    // Takes the greeting and the first prompt, which would otherwise count as the answer to
    // "passwd".
    readAnswer();
    ask("passwd", "Current password: ", hePasswdNotSupported);
    ask(client.Settings().Connection.Password, "New password: ", heInvalidMessage);
    ask(newPassword, "Retype new password: ", heInvalidMessage);
    shell.WriteString(newPassword + "\r");
    return readAnswer().find("password updated successfully") != std::string::npos;
}

}  // namespace lumaris
