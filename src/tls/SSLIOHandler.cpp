#include "tls/SSLIOHandler.h"

#include <arpa/inet.h>

#include "pki/KeyFiles.h"
#include "pki/Wallet.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

bool IsIPAddress(const std::string& host) {
    uint8_t address[16];
    return inet_pton(AF_INET, host.c_str(), address) == 1 || inet_pton(AF_INET6, host.c_str(), address) == 1;
}

class TTlsConnection final : public TIOConnection {
public:
    TTlsConnection(std::unique_ptr<TQVVio> transport, THxSecurityOptions options, bool systemProxyFound)
        : stream_(std::move(transport), std::move(options)), systemProxyFound_(systemProxyFound) {}

    void Disconnect() override { stream_.Close(); }
    size_t ReadNoWait(std::span<uint8_t> buffer) override { return stream_.Receive(buffer); }
    size_t Write(TByteView bytes) override {
        stream_.Send(bytes);
        return bytes.size();
    }
    bool WaitForData(int milliseconds) override { return stream_.WaitForData(milliseconds); }
    int GetTimeout() const override { return stream_.GetReceiveTimeout(); }
    void SetTimeout(int seconds) override { stream_.SetReceiveTimeout(seconds); }
    bool SystemProxyFound() const override { return systemProxyFound_; }
    bool GetIsSecure() const override { return stream_.GetIsSecure(); }
    void SetIsSecure(bool value) override { stream_.SetIsSecure(value); }
    void Renegotiate() override { stream_.Renegotiate(); }

private:
    TTlsStream stream_;
    bool systemProxyFound_;
};

}  // namespace

THxSecurityOptions MakeSecurityOptions(const TSSLOptions& options, const std::string& host, const std::string& certDN) {
    THxSecurityOptions result;
    result.IgnoreServerCertificateValidity = options.IgnoreServerCertificateValidity;
    result.IgnoreServerCertificateConstraints = options.IgnoreServerCertificateConstraints;
    // Old private authorities sign with SHA-1.
    result.IgnoreServerCertificateInsecurity = options.IgnoreServerCertificateInsecurity || !options.CA.empty();
    result.TrustServerCertificate = options.TrustServerCertificate;
    result.Peer.TrustSelfSigned = options.TrustSelfSignedCertificate;
    result.Peer.HostName = options.ServerCertName.empty() ? host : options.ServerCertName;
    result.Peer.ServerCertDN = certDN.empty() ? options.ServerCertDN : certDN;
    if (!result.Peer.ServerCertDN.empty()) THxDistinguishedName::Parse(result.Peer.ServerCertDN);  // fails early
    if (!IsIPAddress(result.Peer.HostName)) result.ServerName = result.Peer.HostName;

    if (!options.WalletPath.empty()) {
        TWallet wallet = LoadWallet(options.WalletPath, options.KeyPassword);
        result.Certificate = std::move(wallet.Identity);
        result.Peer.WalletCertificates = std::move(wallet.Trusted);
    }
    if (!options.CA.empty()) result.Peer.CACertificates = LoadCertificateFile(options.CA);
    if (!options.Cert.empty()) {
        const std::string& keyFile = options.Key.empty() ? options.Cert : options.Key;
        result.Certificate = {LoadCertificateFile(options.Cert), LoadKeyFile(keyFile, options.KeyPassword)};
        result.CertificateIsNamed = true;
        const TIdentity& own = result.Certificate;
        if (!own.Key->GetIsPrivate() || own.Chain.empty() || !own.Key->Equals(*own.Chain[0]->GetKey()))
            throw EHxError(heCertificateMustBePrivate);
    }
    return result;
}

std::unique_ptr<TIOConnection> TSSLIOHandler::Connect(const TIOTarget& target, THxCancellationToken& token) {
    if (target.Hostname.empty()) throw EHxError(heWrongHostname);
    if (target.Port == 0) throw EHxError(heWrongPort);
    THxSecurityOptions options = MakeSecurityOptions(target.SSL, target.Hostname);

    std::unique_ptr<TQVVio> transport;
    if (internalIOHandler_) transport = std::make_unique<TQVVioHandler>(target, internalIOHandler_);
    else transport = std::make_unique<TQVVioTcp>(target.Proxy, "", target.Hostname, target.Port, target.IPVersion);
    transport->SetConnectionTimeout(target.ConnectionTimeout);

    int registration = token.Register([&] { transport->Close(); });
    try {
        transport->Connect();
    } catch (...) {
        token.Unregister(registration);
        token.ThrowIfCancellationRequested();
        throw;
    }
    token.Unregister(registration);
    token.ThrowIfCancellationRequested();
    auto tcp = dynamic_cast<TQVVioTcp*>(transport.get());
    return std::make_unique<TTlsConnection>(std::move(transport), std::move(options), tcp && tcp->SystemProxyFound());
}

}  // namespace lumaris
