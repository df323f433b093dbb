// The server's side of a handshake: the other half of ClientHandshake.h.
#pragma once

#include "tls/Handshake.h"
#include "tls/KeyExchange.h"

namespace lumaris {

class TServerHandshake : private THandshake {
public:
    TServerHandshake(TTlsState& state, const THxSecurityOptions& options) : THandshake(state, options, ceServer) {}

    // Over an established connection it is a renegotiation, whose hello has come already.
    void Run(const THandshakeMessage* hello = nullptr);

private:
    void ProcessHello(const THandshakeMessage& message);
    void ChooseProtocol(THxSSLProtocol legacyVersion);
    void ChooseSuite();
    void CheckRenegotiation();
    void AnswerFragmentLength();
    std::optional<THxSSLSessionInfo> OpenTicket(TByteView ticket) const;
    bool FindPreSharedKey();
    void FindTicket();
    void SendHello(TTLSHelloExtensions extensions, bool isRetry = false);

    void Finish13();
    void Finish12();
    TSecretBytes ReadKeyExchange(const THandshakeMessage& message, const std::optional<TKeyShare>& share);
    void ReadCertificate(const THandshakeMessage& message);
    void SendTicket();

    TTLSHelloExtensions hello_, answer_;
    THxSSLProtocol clientVersion_ = spSsl3;
    std::vector<uint16_t> suites_;
    TBytes sessionId_;
    std::optional<THxSSLSessionInfo> resumed_;
};

}  // namespace lumaris
