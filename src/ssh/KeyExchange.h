// Agreeing on algorithms and keys, and making sure that the server is the right one.
//
// Works on messages alone: whoever has the connection carries them. First both sides send
// their KEXINIT; then
//
//   TKeyExchanger exchanger(parameters, session, clientInit, serverInit);
//   Send(exchanger.FirstMessage());
//   while (!exchanger.Finished()) if (TBytes answer = exchanger.ProcessPacket(Receive())...) Send(answer);
//
// and NEWKEYS in both directions, each followed by the keys of CreateTransforms.
#pragma once

#include "ssh/Packet.h"
#include "ssh/Parameters.h"

namespace lumaris {

class TSshReader;

// What the exchanges of one connection have in common.
struct TSshSession {
    std::string ClientVersion, ServerVersion;  // identification lines as they were sent
    TBytes Id;                                 // the first exchange's hash
    TBytes HostKey;                            // as the server sent it; no later exchange may bring another
    bool Strict = false;  // packet numbers begin anew with each key, nothing comes before the first one
    THxSSHConnectionInfo Info;
};

// The client's KEXINIT.
TBytes MakeKexInit(const TSshConnectionParameters& parameters);

class TKeyExchanger {
public:
    // Negotiates. What there is to agree on, and the session, must outlive the exchange.
    TKeyExchanger(const TSshConnectionParameters& parameters, TSshSession& session, TBytes clientInit,
                  TByteView serverInit);

    TBytes FirstMessage();
    // The answer to the server's next message; none when that was the last one.
    TBytes ProcessPacket(TByteView packet);
    // The server has proved that it has the accepted host key.
    bool Finished() const { return state_ == Done; }

    // REQUIRES: Finished()
    TSshTransforms CreateTransforms(bool toServer) const;

private:
    enum TState { WaitsForReply, WaitsForGroup, WaitsForGroupReply, Done };

    TBytes MakePublic(uint8_t message, size_t exponentSize);
    TBytes ProcessGroup(TSshReader& reader);
    void ProcessReply(TSshReader& reader);
    void CheckHostKey(TByteView blob, TByteView signature);
    TSecretBytes DeriveKey(char letter, size_t size) const;

    const TSshConnectionParameters& parameters_;
    TSshSession& session_;
    TBytes clientInit_, serverInit_;
    THxKeyExchangeAlgorithm algorithm_;
    THxHashAlgorithm hash_;
    TState state_ = WaitsForReply;

    TBigInteger prime_, generator_ = 2, exponent_;
    std::unique_ptr<THxCustomECCryptography> curve_;  // in place of a prime
    THxECKeyPair pair_;
    TBytes clientPublic_;

    TSecretBytes secret_;  // K, written as SSH writes numbers
    TBytes exchangeHash_;
};

}  // namespace lumaris
