#include "ssh/Shell.h"

#include <thread>

namespace lumaris {

void THxSSHShell::OpenSession() {
    OpenChannel(client_.Connection()->OpenSession());
    for (const auto& [name, value] : Environment)
        if (!Trim(name).empty()) channel_->SendEnv(Trim(name), Trim(value));
    SendTerminal();
}

void THxSSHShell::DoConnect() {
    OpenSession();
    channel_->SendShell();
}

std::string THxSSHShell::ExecuteCommand(std::string_view command) {
    Disconnect();
    if (OnConnect) OnConnect();
    client_.Connect();
    OpenSession();
    channel_->SendExec(command);
    std::string output;
    if (NonBlocking) return output;
    while (channel_->Buffer().WaitForData(1, -1) == heSuccess) output += ReadString();
    channel_->WaitClosed();
    client_.Connection()->RaiseFailure();
    return output;
}

void THxSSHShell::SendTerminal() {
    if (!terminal_.TerminalType.empty()) channel_->SendPtyRequest(terminal_);
}

void THxSSHShell::SetTerminalInfo(THxTerminalInfo terminal) {
    terminal_ = std::move(terminal);
    if (GetConnected()) SendTerminal();
}

void THxSSHShell::SendWindowChange() {
    if (GetConnected()) channel_->SendWindowChange(terminal_);
}

void THxSSHSubSystem::DoConnect() {
    OpenChannel(client_.Connection()->OpenSession());
    channel_->SendSubsystem(name_);
}

bool ChangePassword(THxSSHClient& client, const std::string& newPassword) {
    THxSSHShell shell(client);
    shell.Connect();
    // What the server writes until it pauses.
    auto readAnswer = [&shell, deadline = TDeadline::After(client.Settings().Timeout * int64_t(1000))] {
        std::string answer, more;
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
    readAnswer();
    ask("passwd", "Current password: ", hePasswdNotSupported);
    ask(client.Settings().Connection.Password, "New password: ", heInvalidMessage);
    ask(newPassword, "Retype new password: ", heInvalidMessage);
    shell.WriteString(newPassword + "\r");
    return readAnswer().find("password updated successfully") != std::string::npos;
}

}  // namespace lumaris
