// What the two sides of a handshake share, and what a handshake leaves to the connection.
#pragma once

#include "tls/HelloExtensions.h"
#include "tls/Messages.h"
#include "tls/SecurityOptions.h"
#include "tls/Tls12Keys.h"
#include "tls/Tls13Keys.h"

namespace lumaris {

// The random of a server's hello that asks for another one of the client.
inline constexpr uint8_t RetryRandom[32] = {0xCF, 0x21, 0xAD, 0x74, 0xE5, 0x9A, 0x61, 0x11, 0xBE, 0x1D, 0x8C,
                                            0x02, 0x1E, 0x65, 0xB8, 0x91, 0xC2, 0xA2, 0x11, 0x16, 0x7A, 0xBB,
                                            0x8C, 0x5E, 0x07, 0x9E, 0x09, 0xE2, 0xC8, 0xA8, 0x33, 0x9C};

// The end of the random of a server that would have liked to speak a newer protocol.
inline constexpr std::string_view DowngradeTo12("DOWNGRD\1", 8), DowngradeTo11("DOWNGRD\0", 8);

struct THandshakeMessage {
    THxHandshakeType Type;
    TBytes Data;  // with the header of 4 bytes; empty for htChangeCipherSpec

    TByteReader Body() const { return TByteReader(TByteView(Data).subspan(4)); }
};

// An encrypted connection between its handshakes.
class TTlsState {
public:
    explicit TTlsState(TQVVio& transport) : Records(transport), transport_(transport) {}

    TRecordLayer Records;
    bool Established = false;  // a handshake has ended
    bool Closed = false;       // by the other end, which said so
    THxSSLProtocol Protocol = spTls12;
    const TCipherDefinition* Suite = nullptr;
    TSecretBytes TrafficSecrets[2];  // of TLS 1.3: what the client and what the server sends with
    TBytes VerifyData[2];            // of the last handshake, for one that renews it
    bool SecureRenegotiation = false;
    THxSSLSessionInfo Session;
    TCertificateRef RemoteCertificate;
    std::string ApplicationProtocol;
    TBytes EarlyData;  // came while a renegotiation began

    // Handshake messages may lie across records, and several in one.
    void AddFragment(TByteView data);
    std::optional<THandshakeMessage> TakeMessage();

    // They change keys between two records. REQUIRES: TLS 1.3
    void UseTrafficSecret(THxSSLConnectionEnd sender, TSecretBytes secret, bool reading);
    void SetReadProtection(std::unique_ptr<TProtection> protection);

    // Raises what the other end complains about.
    void ProcessAlert(TByteView alert);
    void SendAlert(THxAlertDescription description);
    // Why Records.Read had nothing.
    [[noreturn]] void RaiseReadFailure();

private:
    TQVVio& transport_;
    TBytes fragments_;
    bool atRecordStart_ = true;
    int warnings_ = 0;
};

class THandshake {
protected:
    THandshake(TTlsState& state, const THxSecurityOptions& options, THxSSLConnectionEnd end)
        : state_(state), options_(options), end_(end), peer_(end == ceClient ? ceServer : ceClient) {}

    // Sends what waits, and reads the next message, which joins the transcript.
    THandshakeMessage Next();
    THandshakeMessage Expect(THxHandshakeType type);
    [[noreturn]] static void FailUnexpected() { Fail(adUnexpectedMessage, heUnexpectedPacketType); }

    template <class F>
    void Send(THxHandshakeType type, F writeBody) {
        SendRaw(MakeMessage(type, writeBody));
    }
    void SendRaw(const TBytes& message);

    bool Is13() const { return context_.Protocol == spTls13; }
    // All messages so far, and those before the last one that was read.
    TBytes Hash() const { return TranscriptHash(context_, transcript_); }
    TByteView Before() const { return TByteView(transcript_).first(before_); }

    void SendCertificate(const TCertificateList& certificates, TByteView requestContext = {});
    TCertificateList ReadCertificates(const THandshakeMessage& message);
    // The other end's own, whose key has to be of use. REQUIRES: not empty
    void TakePeerCertificate(const TCertificateList& certificates);
    // Raises what the options don't let pass.
    void JudgePeer(const TCertificateList& certificates, TPeerDemands demands);
    void SendCertificateVerify(const THxKey& key, const std::vector<THxSSLSignatureScheme>& accepted);
    void CheckCertificateVerify(const THandshakeMessage& message, const THxKey& key);
    // What the exchange of keys up to TLS 1.2 is signed with.
    void WriteSignature(TMessageWriter& message, const THxKey& key, TByteView data,
                        const std::vector<THxSSLSignatureScheme>& accepted);
    void CheckSignature(TByteReader& message, const THxKey& key, TByteView data, bool allowSha1);

    void SendFinished();
    void CheckFinished(const THandshakeMessage& message);
    // Up to TLS 1.2 the keys change with them.
    void SendChangeCipherSpec();
    void ExpectChangeCipherSpec();
    void MakeMaster(TByteView preMasterSecret);

    TTlsState& state_;
    const THxSecurityOptions& options_;
    const THxSSLConnectionEnd end_, peer_;

    TKeyContext context_;
    TBytes transcript_;
    size_t before_ = 0;
    bool extendedMasterSecret_ = false;
    bool isPeerJudged_ = false;
    TSecretBytes masterSecret_;
    std::optional<TTls13Keys> keys13_;

private:
    TBytes SignedContent(THxSSLConnectionEnd signer, TByteView messages) const;
    TBytes ExpectedVerifyData(THxSSLConnectionEnd sender, TByteView messages) const;

    int ignored_ = 0;
};

}  // namespace lumaris
