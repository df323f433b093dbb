// Logging in to an SSH server, over messages alone.
#pragma once

#include "crypto/CryptoUtil.h"
#include "pki/SshData.h"
#include "ssh/Parameters.h"

namespace lumaris {

class TUserAuthentication {
public:
    using TSend = std::function<void(TByteView message)>;
    using TReceive = std::function<TByteView()>;  // valid until the next call

    TUserAuthentication(const TSshConnectionParameters& parameters, TByteView sessionId, TSend send, TReceive receive)
        : parameters_(parameters), sessionId_(sessionId), send_(std::move(send)), receive_(std::move(receive)) {}

    // Asks for the service and logs in. heAuthenticationFailed names the methods that the
    // server still takes; so does AuthMethods.
    void Run();
    const std::string& AuthMethods() const { return authMethods_; }

private:
    enum TReply { Failure, Success, KeyAccepted };

    void RequestService();
    TReply TryPassword(THxSSHAuthentication method);
    TReply TryKey();

    TSecretBytes BeginRequest(std::string_view method) const;
    TReply SendRequest(const TSecretBytes& request, THxSSHAuthentication method);
    void AnswerPrompts(TSshReader& reader);
    void ReadExtensions(TSshReader& reader);

    const TSshConnectionParameters& parameters_;
    TByteView sessionId_;
    TSend send_;
    TReceive receive_;
    std::string authMethods_;
    std::string serverSigAlgs_;  // what the server takes from an RSA key, when it told
};

}  // namespace lumaris
