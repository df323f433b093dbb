// The settings of a connection's transport: proxy, HTTP tunnel, TLS, SSH.
//
// Equality is what the connection pool needs: two sets are equal when connections made
// with them can stand in for each other.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace lumaris {

enum TIPVersion { ivIPv4, ivIPv6, ivIPBoth };            // ivIPBoth prefers IPv6
enum TQVSocksVersion { svNoSocks, svSocks4, svSocks5 };  // svNoSocks: HTTP CONNECT
enum TQVProxyType { ptAll, ptHttp, ptHttps, ptFtp, ptSocks };
enum THttpAuthenticationType { atBasic, atBearerToken };

struct TProxyOptions {
    std::string Hostname;  // empty: no proxy, unless the system has one
    int Port = 0;
    std::string Username;
    std::string Password;
    TQVSocksVersion SocksVersion = svNoSocks;
    bool ResolveDNS = true;  // SOCKS 5: resolve the host here; false lets the proxy do it
    bool UseSystemSettings = false;

    // The caller speaks to an HTTP proxy itself: the transport connects to the host it is
    // given (or to the system's proxy) and sends no CONNECT.
    bool CallerSpeaksToProxy = false;

    // Picks the kind of system proxy; without it ptSocks is taken.
    std::function<TQVProxyType()> OnSelectProxyType;

    // Reads the proxy from the environment: socks_proxy (or the one of the kind picked),
    // else all_proxy; names in upper case count too. False when there is none.
    bool GetSystemProxy(std::string& host, int& port) const;

    friend bool operator==(const TProxyOptions& a, const TProxyOptions& b) {
        return a.Hostname == b.Hostname && a.Port == b.Port && a.Username == b.Username && a.Password == b.Password &&
               a.SocksVersion == b.SocksVersion && a.UseSystemSettings == b.UseSystemSettings;
    }
};

struct THttpOptions {
    bool Enabled = false;
    std::string Url;  // of the tunnel script
    std::string Username;
    std::string Password;
    std::string Token;
    THttpAuthenticationType AuthenticationType = atBasic;
    bool TrustServerCertificate = false;
    TProxyOptions ProxyOptions;  // for the tunnel's own HTTP connection

    friend bool operator==(const THttpOptions& a, const THttpOptions& b) {
        return a.Url == b.Url && a.Username == b.Username && a.Password == b.Password && a.Token == b.Token &&
               a.AuthenticationType == b.AuthenticationType && a.TrustServerCertificate == b.TrustServerCertificate;
    }
};

struct TSSLOptions {
    bool Enabled = false;
    std::string CA;  // files
    std::string Cert;
    std::string Key;
    std::string KeyPassword;
    std::string Cipher;
    bool IgnoreServerCertificateValidity = false;
    bool IgnoreServerCertificateConstraints = false;
    bool IgnoreServerCertificateInsecurity = false;
    bool TrustServerCertificate = false;
    bool TrustSelfSignedCertificate = false;
    std::string WalletPath;
    std::string ServerCertDN;
    std::string ServerCertName;

    friend bool operator==(const TSSLOptions&, const TSSLOptions&) = default;
};

struct TSSHOptions {
    bool Enabled = false;
    std::string Hostname;
    int Port = 0;
    std::string Username;
    std::string Password;
    std::string ClientKey;
    std::string ClientKeyPassword;
    std::string ServerKey;
    std::string Path;  // folder of the key storage

    friend bool operator==(const TSSHOptions&, const TSSHOptions&) = default;
};

}  // namespace lumaris
