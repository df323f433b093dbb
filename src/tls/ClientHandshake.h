// The client's side of a handshake, from SSL 3.0 to TLS 1.3.
//
//   TLS 1.3    hello · server's hello [a second of both] · extensions · [request] · certificate ·
//              proof · Finished · own [certificate, proof] Finished
//   before     hello · server's hello · certificate · [key exchange] · [request] · done ·
//              own [certificate] key exchange [proof] Finished · [ticket] Finished
//
// A resumed session leaves out certificates and key exchange.
#pragma once

#include "tls/Handshake.h"
#include "tls/KeyExchange.h"

namespace lumaris {

class TClientHandshake : private THandshake {
public:
    // Over an established connection it is a renegotiation.
    TClientHandshake(TTlsState& state, const THxSecurityOptions& options) : THandshake(state, options, ceClient) {}

    // REQUIRES: nobody else writes meanwhile
    void Run();

private:
    void PrepareHello();
    void PrepareResumption();
    void SendHello();
    void WriteBinder(TBytes& hello);
    void ReadServerHello();
    void AnswerRetry(const TTLSHelloExtensions& received);
    void CheckExtensions12(const TTLSHelloExtensions& received, bool isResumed);
    void CheckApplicationProtocol(const TTLSHelloExtensions& received);

    void Finish13();
    void Finish12();
    void ReadFinished12();

    void ProcessCertificate(const THandshakeMessage& message);
    void ReadServerKeyExchange(const THandshakeMessage& message);
    void SendKeyExchange();
    TIdentity ChooseCertificate(const std::vector<THxDistinguishedName>& authorities) const;

    // The hello. A second one only differs in its key share and the server's cookie.
    TTLSHelloExtensions hello_;
    TBytes sessionId_;
    std::vector<const TCipherDefinition*> suites_;
    std::optional<TKeyShare> keyShare_;
    bool retried_ = false;

    const THxSSLSessionInfo* offered_ = nullptr;  // the session to resume
    bool resuming_ = false;

    // Of the server, before TLS 1.3.
    TBytes serverValue_;
};

}  // namespace lumaris
