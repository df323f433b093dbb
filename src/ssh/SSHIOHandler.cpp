#include "ssh/SSHIOHandler.h"

#include <cerrno>
#include <filesystem>
#include <thread>

#include "base/Base64.h"
#include "pki/KeyFiles.h"
#include "pki/KeyStorage.h"
#include "ssh/Client.h"

namespace lumaris {

namespace {

constexpr int DefaultTimeout = 30;  // seconds
constexpr char KeyNameSuffix[] = "861690563F1B";

constexpr char UnknownKey[] =
    "Host key not verified\r\n%s has the %s key SHA256:%s. SSH Server Key can name the file of a key to trust, SSH "
    "Storage Path a folder for the keys of servers seen for the first time.";
constexpr char OtherKey[] =
    "Host key not verified\r\n%s has the %s key SHA256:%s, which is not the one that SSH Server Key or SSH Storage "
    "Path "
    "holds.";

class TConnection : public TIOConnection {
public:
    TConnection(std::unique_ptr<THxSSHClient> client, std::shared_ptr<TSsh2Channel> channel)
        : client_(std::move(client)), channel_(std::move(channel)) {}

    void Disconnect() override { client_->Disconnect(); }
    size_t ReadNoWait(std::span<uint8_t> buffer) override {
        if (channel_->Buffer().WaitForData(1, channel_->Timeout) == heConnectionTimeout)
            throw SocketException("Nothing was received in time", EAGAIN);
        return channel_->Read(buffer);
    }
    size_t Write(TByteView bytes) override { return channel_->SendData(bytes); }
    bool WaitForData(int milliseconds) override {
        return channel_->Buffer().WaitForData(1, milliseconds) != heConnectionTimeout;
    }
    int GetTimeout() const override { return timeout_; }
    void SetTimeout(int seconds) override {
        timeout_ = seconds;
        channel_->Timeout = seconds > 0 ? seconds * int64_t(1000) : -1;
    }
    void Renegotiate() override {}  // the keys are renewed by themselves

private:
    std::unique_ptr<THxSSHClient> client_;
    std::shared_ptr<TSsh2Channel> channel_;
    std::atomic<int> timeout_ = 0;
};

// A file that somebody is just writing is empty at first.
TKeyRef LoadKey(const std::string& path, std::string_view password, const TDeadline& deadline) {
    std::error_code error;
    for (int tries = 1; tries < 10 && std::filesystem::file_size(path, error) == 0 && !error; ++tries) {
        if (deadline.Passed()) break;
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
    }
    return LoadKeyFile(path, password);
}

// Sets which key the server must have, and what happens to another one.
void SetHostKeys(TSshConnectionParameters& parameters, const TSSHOptions& options, const TDeadline& deadline) {
    const std::string host(Trim(options.Hostname));
    std::shared_ptr<TKeyStorage> storage;
    if (!options.Path.empty()) storage = std::make_shared<TKeyStorage>(options.Path);
    if (!options.ServerKey.empty()) {
        parameters.HostKey = LoadKey(options.ServerKey, {}, deadline);
        if (storage) storage->Save((host.empty() ? "localhost" : host) + KeyNameSuffix, parameters.HostKey, true);
    } else if (storage) {
        // Users may put keys there themselves, under the bare name.
        parameters.HostKey = storage->Find(host.empty() ? "localhost" : host);
        if (!parameters.HostKey) parameters.HostKey = storage->Find(host + KeyNameSuffix);
    }
    parameters.OnServerKeyValidate = [host, storage, known = parameters.HostKey](const TKeyRef& key) {
        TKeyRef trusted = known;
        if (!trusted && storage) trusted = storage->Save(host + KeyNameSuffix, key, false);
        if (trusted && trusted->Equals(*key)) return true;
        TBytes blob = ExportSSHPublicKeyBlob(*key);
        std::string print = Base64Encode(CipherFactory::CreateHash(haSHA2_256)->ComputeHash(blob));
        print.resize(print.find('='));
        throw EHxError(heHostKeyNotVerifed, Format(trusted ? OtherKey : UnknownKey, host.empty() ? "localhost" : host,
                                                   TSshReader(blob).ReadText(), print));
    };
}

template <class TList, class... TValues>
void Append(TList& list, TValues... values) {
    (list.Add({values}), ...);
}

}  // namespace

std::unique_ptr<TIOConnection> TSSHIOHandler::Connect(const TIOTarget& target, THxCancellationToken& token) {
    const TSSHOptions& options = target.SSH;
    const int seconds = target.ConnectionTimeout > 0 ? target.ConnectionTimeout : DefaultTimeout;
    const TDeadline deadline = TDeadline::After(seconds * int64_t(1000));

    THxSSHClientSettings settings{.HostName = options.Hostname,
                                  .Port = options.Port,
                                  .IPVersion = target.IPVersion,
                                  .Http = target.Http,
                                  .Proxy = target.Proxy};
    TSshConnectionParameters& parameters = settings.Connection;
    for (THxSSHCiphers* ciphers : {&parameters.CiphersClient, &parameters.CiphersServer})
        Append(*ciphers, saAES192_cbc, saAES256_cbc, saAES192_ctr, saAES256_ctr);
    Append(parameters.HostKeyAlgorithms, aaDSA);
    parameters.User = options.Username;
    parameters.Password = options.Password;
    parameters.OnAuthenticationPrompt = [password = std::string(Trim(options.Password))](const auto&, const auto&,
                                                                                         const auto& prompts) {
        return std::vector<std::string>(prompts.empty() ? 0 : 1, password);
    };
    if (!options.ClientKey.empty()) {
        parameters.Authentication = atPublicKey;
        parameters.ClientKey = LoadKey(options.ClientKey, options.ClientKeyPassword, deadline);
    }
    SetHostKeys(parameters, options, deadline);

    auto client = std::make_unique<THxSSHClient>(settings);
    try {
        client->Connect(deadline, &token);
    } catch (const EHxError& error) {
        // Some servers take a password only as the answer to a question.
        if (error.ErrorCode() != heAuthenticationFailed || parameters.Authentication != atPassword ||
            client->AuthMethods().find("keyboard-interactive") == std::string::npos)
            throw;
        parameters.Authentication = atKeyboardInteractive;
        client->SetSettings(settings);
        client->Connect(deadline, &token);
    }
    auto channel = client->Connection()->OpenDirectTcpip(target.Hostname, target.Port);
    channel->WaitOpened(deadline);
    return std::make_unique<TConnection>(std::move(client), std::move(channel));
}

}  // namespace lumaris
