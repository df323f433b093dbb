/*
 * Opens connections that speak TLS, and remembers the last session with a target so that a later
 * connection can resume it. Connect makes the settings from the target's options, adds a
 * remembered session, and opens the transport through the inner handler or over TCP. A failed
 * handshake shows in SetIsSecure of the connection that comes back, which then has the offered
 * session forgotten. The list of sessions is shared with the callbacks of the connections and
 * guarded by a lock, since those may run on other threads.
 */
#include "tls/SSLIOHandler.h"

#include <arpa/inet.h>

#include "pki/KeyFiles.h"
#include "pki/Wallet.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

// Only the bare form counts: ::1 is an address, [::1] isn't. 16 bytes hold either kind.
bool IsIPAddress(const std::string& host) {
    uint8_t address[16];
    return inet_pton(AF_INET, host.c_str(), address) == 1 || inet_pton(AF_INET6, host.c_str(), address) == 1;
}

class TTlsConnection final : public TIOConnection {
public:
    // `forget` is called when a handshake fails that offered a session.
    TTlsConnection(std::unique_ptr<TQVVio> transport, THxSecurityOptions options, std::function<void()> forget)
        : offersSession_(options.SessionInfo != nullptr),
          forget_(std::move(forget)),
          stream_(std::move(transport), std::move(options)) {}

    void Disconnect() override { stream_.Close(); }
    size_t ReadNoWait(std::span<uint8_t> buffer) override { return stream_.Receive(buffer); }
    size_t Write(TByteView bytes) override {
        stream_.Send(bytes);
        return bytes.size();
    }
    bool WaitForData(int milliseconds) override { return stream_.WaitForData(milliseconds); }
    int GetTimeout() const override { return stream_.GetReceiveTimeout(); }
    void SetTimeout(int seconds) override { stream_.SetReceiveTimeout(seconds); }
    void SetSendTimeout(int seconds) override { stream_.SetSendTimeout(seconds); }
    TQVVioTcp* GetTcp() override { return stream_.GetTcp(); }
    bool GetIsSecure() const override { return stream_.GetIsSecure(); }
    void SetIsSecure(bool value) override {
        try {
            stream_.SetIsSecure(value);
        } catch (const EHxError& error) {
            // Without an offered session there is nothing to forget. Otherwise it is dropped
            // whatever went wrong. An alert or a closed connection may be the server's answer to
            // the session, and gets a type of its own so that callers can tell.
            if (!offersSession_) throw;
            forget_();
            const THxErrorCode code = error.ErrorCode();
            if (code == heFailureAlert || code == heConnectionClosed) throw ESessionRefused(error);
            throw;
        } catch (const EError&) {
            if (offersSession_) forget_();
            throw;
        }
    }
    void Renegotiate() override { stream_.Renegotiate(); }
    std::shared_ptr<const THxSSLSessionInfo> GetSessionInfo() const override { return stream_.GetSessionInfo(); }
    void SetSessionInfo(std::shared_ptr<const THxSSLSessionInfo> session) override {
        stream_.SetSessionInfo(std::move(session));
        offersSession_ = true;
    }

private:
    // Stands before stream_, as it is initialized from the options that stream_ then takes over.
    bool offersSession_;
    const std::function<void()> forget_;
    TTlsStream stream_;
};

}  // namespace

THxSecurityOptions MakeSecurityOptions(const TSSLOptions& options, const std::string& host, const std::string& certDN,
                                       THxSecurityOptions base) {
    THxSecurityOptions result = std::move(base);
    result.IgnoreServerCertificateValidity = options.IgnoreServerCertificateValidity;
    result.IgnoreServerCertificateConstraints = options.IgnoreServerCertificateConstraints;
    // Old private authorities sign with SHA-1.
    result.IgnoreServerCertificateInsecurity = options.IgnoreServerCertificateInsecurity || !options.CA.empty();
    result.TrustServerCertificate = options.TrustServerCertificate;
    result.Peer.TrustSelfSigned = options.TrustSelfSignedCertificate;
    result.Peer.HostName = options.ServerCertName.empty() ? host : options.ServerCertName;
    result.Peer.ServerCertDN = certDN.empty() ? options.ServerCertDN : certDN;
    if (!result.Peer.ServerCertDN.empty()) THxDistinguishedName::Parse(result.Peer.ServerCertDN);  // fails early
    // The server name that TLS sends may not be an address. The demands on the certificate still
    // have it in HostName.
    if (!IsIPAddress(result.Peer.HostName)) result.ServerName = result.Peer.HostName;

    if (!options.WalletPath.empty()) {
        TWallet wallet = LoadWallet(options.WalletPath, options.KeyPassword);
        result.Certificate = std::move(wallet.Identity);
        result.Peer.WalletCertificates = std::move(wallet.Trusted);
    }
    if (!options.CA.empty()) result.Peer.CACertificates = LoadCertificateFile(options.CA);
    // Comes after the wallet, so that a certificate from a file replaces the wallet's. Its key may
    // be in the same file.
    if (!options.Cert.empty()) {
        const std::string& keyFile = options.Key.empty() ? options.Cert : options.Key;
        result.Certificate = {LoadCertificateFile(options.Cert), LoadKeyFile(keyFile, options.KeyPassword)};
        result.CertificateIsNamed = true;
        const TIdentity& own = result.Certificate;
        // The first certificate of the chain has to be the own one, and the key its private half.
        if (!own.Key->GetIsPrivate() || own.Chain.empty() || !own.Key->Equals(*own.Chain[0]->GetKey()))
            throw EHxError(heCertificateMustBePrivate);
    }
    return result;
}

THxSecurityOptions WebSecurityOptions() {
    THxSecurityOptions options;
    options.CipherSuites = CipherSuites::WebDefaults();
    return options;
}

// Sessions by target. An entry fits only when all the options are equal too: a session made
// without checking the certificate isn't offered to a connection that demands the check.
class TSSLIOHandler::TSessions {
public:
    using TSession = std::shared_ptr<const THxSSLSessionInfo>;

    TSession Find(const TIOTarget& target) {
        std::lock_guard guard(lock_);
        for (const TEntry& entry : entries_)
            if (entry.Fits(target)) return entry.Session;
        return nullptr;
    }
    void Keep(const TIOTarget& target, TSession session) {
        std::lock_guard guard(lock_);
        // Erasing first leaves one entry for each target, moves a renewed one to the end, and
        // keeps it from pushing out another when 64 are held.
        Erase(target);
        if (entries_.size() == MostServers) entries_.erase(entries_.begin());
        entries_.push_back({target.Hostname, target.Port, target.SSL, std::move(session)});
    }
    void Forget(const TIOTarget& target) {
        std::lock_guard guard(lock_);
        Erase(target);
    }

private:
    static constexpr size_t MostServers = 64;

    struct TEntry {
        std::string Host;
        int Port;
        TSSLOptions Options;
        TSession Session;
        bool Fits(const TIOTarget& target) const {
            return Host == target.Hostname && Port == target.Port && Options == target.SSL;
        }
    };

    // The caller holds lock_, which one thread can't lock twice.
    void Erase(const TIOTarget& target) {
        std::erase_if(entries_, [&](const TEntry& entry) { return entry.Fits(target); });
    }

    std::mutex lock_;
    std::vector<TEntry> entries_;  // the latest last
};

TSSLIOHandler::TSSLIOHandler(std::shared_ptr<TQVIOHandler> internalIOHandler, THxSecurityOptions base)
    : internalIOHandler_(std::move(internalIOHandler)),
      base_(std::move(base)),
      sessions_(std::make_shared<TSessions>()) {}

std::unique_ptr<TIOConnection> TSSLIOHandler::Connect(const TIOTarget& target, THxCancellationToken& token) {
    if (target.Hostname.empty()) throw EHxError(heWrongHostname);
    if (target.Port == 0) throw EHxError(heWrongPort);
    THxSecurityOptions options = MakeSecurityOptions(target.SSL, target.Hostname, {}, base_);
    if (auto session = sessions_->Find(target)) options.SessionInfo = std::move(session);
    // Captures the list and a copy of the target instead of the handler, which may be gone when a
    // session arrives.
    options.OnNewSession = [sessions = sessions_, target, next = base_.OnNewSession](auto session) {
        sessions->Keep(target, session);
        if (next) next(std::move(session));
    };

    std::unique_ptr<TQVVio> transport;
    if (internalIOHandler_) {
        transport = std::make_unique<TQVVioHandler>(target, internalIOHandler_);
    } else {
        auto tcp = std::make_unique<TQVVioTcp>(target.Proxy, "", target.Hostname, target.Port, target.IPVersion);
        if (!target.BindAddress.empty()) {
            tcp->SetBindAddress(target.BindAddress);
            tcp->Bind();
        }
        transport = std::move(tcp);
    }
    transport->SetConnectionTimeout(target.ConnectionTimeout);

    // Cancelling closes the transport to end a Connect under way. The callback refers to the local
    // variable, so it has to be unregistered on every path before transport is moved or destroyed.
    int registration = token.Register([&] { transport->Close(); });
    try {
        transport->Connect();
    } catch (...) {
        token.Unregister(registration);
        // A cancelled Connect may fail with whatever the closing caused; the token's own exception
        // takes its place.
        token.ThrowIfCancellationRequested();
        throw;
    }
    token.Unregister(registration);
    // Catches a cancellation that came too late to make Connect fail.
    token.ThrowIfCancellationRequested();
    return std::make_unique<TTlsConnection>(std::move(transport), std::move(options),
                                            [sessions = sessions_, target] { sessions->Forget(target); });
}

}  // namespace lumaris
