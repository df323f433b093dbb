// The settings of a TLS connection. Handshakes only read them: one set serves any number of
// connections.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "pki/PeerCheck.h"
#include "tls/Session.h"

namespace lumaris {

// What only a server is asked.
struct THxServerOptions {
    THxExtendedMasterSecretMode ExtendedMasterSecretMode = emsmAllow;
    bool AllowRenegotiation = false;
    bool RequestClientCertificate = false;
    // The client's certificates, or none. Raises when they don't do. It decides alone; without it
    // the demands on peers hold, and a client may have none.
    std::function<void(const TCertificateList&)> OnCertificateValidation;
    std::vector<THxDistinguishedName> CertificateAuthorities;
    std::vector<THxKExNamedGroupType> SupportedGroups = {kex_x25519,    kex_secp256r1, kex_secp256k1, kex_secp384r1,
                                                         kex_secp521r1, kex_sect283r1, kex_sect283k1, kex_sect409r1,
                                                         kex_sect409k1, kex_sect571r1, kex_sect571k1, kex_ffDHE2048,
                                                         kex_ffDHE3072, kex_ffDHE4096, kex_ffDHE6144, kex_ffDHE8192};
    int RecordSizeLimit = 0;
    int TicketLifetime = 600;  // seconds, at most a week
    int SessionTicketCount = 0;

    // Protocol and suite are chosen, nothing is answered yet: `fail` ends the handshake.
    std::function<void(const THxSSLSessionInfo&, bool& fail)> OnNegotiate;
    // Tickets of another kind than this library's own. The first fills in `Ticket`. The second
    // gets that in the session's only ticket, and fills in the session and the ticket's times,
    // number and nonce; false: it isn't known.
    std::function<void(const THxSSLSessionInfo&, THxNewSessionTicket&)> OnCreateNewSessionTicket;
    std::function<bool(THxSSLSessionInfo&)> OnDecodeTicket;
    // Keys for this library's tickets in place of those of the process: the one to use, and the
    // secret of a name; empty: unknown.
    std::function<TTicketKey()> OnGetTicketKeys;
    std::function<TSecretBytes(TByteView name)> OnFindTicketKey;
};

struct THxSecurityOptions {
    THxSSLConnectionEnd Entity = ceClient;
    std::vector<THxSSLCipherAlgorithm> CipherSuites{CipherSuites::Defaults().begin(), CipherSuites::Defaults().end()};
    THxSSLProtocols Protocols = {spTls1, spTls11, spTls12, spTls13};
    THxCompression Compression = csNone;  // there is no other

    // The own certificate. A client's goes to every server that asks for one when it is
    // `CertificateIsNamed`, else to those that accept one of its issuers.
    TIdentity Certificate;
    bool CertificateIsNamed = false;

    // Who the server has to be. These switches lift single checks, the last one all of them;
    // that the server owns its certificate is always checked.
    TPeerDemands Peer;
    bool IgnoreServerCertificateValidity = false;
    bool IgnoreServerCertificateConstraints = false;
    bool IgnoreServerCertificateInsecurity = false;
    bool TrustServerCertificate = false;
    // Sees what was found, and may change it.
    std::function<void(const TCertificateList&, THxCertificateStatusSet&)> OnCertificateValidation;
    // Answers whether there is anything to check; null: there is.
    std::function<bool()> OnNeedCertificateVerification;

    std::string ServerName;  // tells a server with many names which one is wanted
    std::vector<std::string> ApplicationProtocols;
    bool UseExtendedMasterSecret = true;
    bool UseSecureRenegotiation = true;
    bool UseSignatureAlgorithmsExtension = true;
    bool UseSecureSessionResumption = false;       // by tickets, before TLS 1.3
    bool UseClientInitiatedRenegotiation = false;  // renews the keys of TLS 1.2 before they wear out
    bool DisableInsertEmptyFragment = true;
    int MinDHEKeyLength = 1024;  // bits

    std::shared_ptr<const THxSSLSessionInfo> SessionInfo;  // to resume
    // What can be resumed from now on. A server of TLS 1.3 sends it at any time: this is called
    // on the thread that reads.
    std::function<void(std::shared_ptr<const THxSSLSessionInfo>)> OnNewSession;

    THxServerOptions Server;
};

}  // namespace lumaris
