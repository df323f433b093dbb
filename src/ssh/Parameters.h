// What an SSH connection is told before it opens, and what it tells then.
#pragma once

#include <functional>
#include <string>

#include "crypto/CipherFactory.h"
#include "pki/Key.h"
#include "transport/HxCollections.h"
#include "transport/Socket.h"

namespace lumaris {

class TSsh2Connection;

enum class THxSSHAuthentication { atPublicKey, atPassword, atKeyboardInteractive };
using enum THxSSHAuthentication;

// Lists of algorithms, the preferred ones first; each is also the text that SSH sends.
template <class TValue, auto ToName, auto FromName>
struct TSshAlgorithm {
    TValue Algorithm{};

    std::string GetAsString() const { return ToName(Algorithm); }
    void SetAsString(std::string_view text) { Algorithm = FromName(Trim(text)); }
};
using THxSSHCiphers =
    THxCollection<TSshAlgorithm<THxSymmetricAlgorithm, CipherFactory::CipherToSSHName, CipherFactory::SSHNameToCipher>>;
using THxSSHHMacAlgorithms =
    THxCollection<TSshAlgorithm<THxHMACAlgorithm, CipherFactory::HMACToSSHName, CipherFactory::SSHNameToHMAC>>;
using THxSSHKeyExchangeAlgorithms = THxCollection<
    TSshAlgorithm<THxKeyExchangeAlgorithm, CipherFactory::KeyExchangeToSSHName, CipherFactory::SSHNameToKeyExchange>>;
// Kinds of keys: each stands for all the names that are offered for it.
using THxSSHHostKeyAlgorithms =
    THxCollection<TSshAlgorithm<THxAsymmetricAlgorithm, CipherFactory::HostKeyAlgorithmToSSHNames,
                                CipherFactory::SSHNameToPublicKeyAlgorithm>>;

template <class TList, class... TValues>
TList MakeSshList(TValues... values) {
    TList list;
    (list.Add({values}), ...);
    return list;
}

// The terminal of a shell.
struct THxTerminalInfo {
    int Cols = 80, Rows = 25;
    int Width = 640, Height = 480;  // pixels
    std::string TerminalType = "vt100";
};

// A channel that the server asks for, and where its other end shall go.
struct TChannelRequest {
    std::string DestHost;
    int DestPort = 0;
    uint32_t RemoteChannel = 0;
    uint32_t RemoteWindow = 0;
    uint32_t RemoteMaxPacket = 0;
};

// "1G", "512M", "1.5K" and what comes behind the letter; a bare number counts kilobytes.
// Raises EConvertError for anything else.
int64_t ParseSize(std::string_view text);
// What to offer to somebody who chooses a RekeyLimit.
inline constexpr const char* SuggestedRekeyLimits[] = {"256M", "512M", "1G", "2G"};

inline constexpr char SshClientVersion[] = "SSH-2.0-Quorin_10.5";

struct TSshConnectionParameters {
    THxSSHCiphers CiphersClient = MakeSshList<THxSSHCiphers>(saAES256_ctr, saAES192_ctr, saAES128_ctr, saAES256_gcm,
                                                             saAES128_gcm, saChacha20Poly1305);
    THxSSHCiphers CiphersServer = CiphersClient;
    THxSSHHMacAlgorithms HMACAlgorithms =
        MakeSshList<THxSSHHMacAlgorithms>(hmacSHA2_256, hmacSHA2_512, hmacSHA2_256_etm, hmacSHA2_512_etm);
    THxSSHKeyExchangeAlgorithms KeyExchangeAlgorithms = MakeSshList<THxSSHKeyExchangeAlgorithms>(
        keCurve25519Sha256, keECDHSha2Nistp521, keECDHSha2Nistp384, keECDHSha2Nistp256, keDHExchSha256,
        keDHGroup16Sha512, keDHGroup18Sha512, keDHGroup14Sha256);
    THxSSHHostKeyAlgorithms HostKeyAlgorithms = MakeSshList<THxSSHHostKeyAlgorithms>(aaRSA, aaEC);

    THxSSHAuthentication Authentication = atPassword;
    std::string User, Password;
    TKeyRef ClientKey;  // of atPublicKey

    // The key that the server must have. For another one, or without any, the event is
    // asked, which may also raise; without an event the server is refused.
    TKeyRef HostKey;
    std::function<bool(const TKeyRef& key)> OnServerKeyValidate;

    std::function<void(const std::string& text)> OnBanner;
    // Gives the answers. Without it a single question is answered with the password.
    std::function<std::vector<std::string>(const std::string& name, const std::string& instruction,
                                           const std::vector<std::string>& prompts)>
        OnAuthenticationPrompt;
    // These come from the receiving thread; a request is refused when the event raises.
    std::function<void(TSsh2Connection&, const TChannelRequest&)> OnRemoteChannelOpen;
    std::function<void()> OnDisconnected;  // an open connection ended

    std::string ClientVersion = SshClientVersion;
    uint32_t WindowSize = 1048576;  // what a channel holds for a reader that is late
    uint32_t MaxPacketSize = 131072;
    int64_t RekeyLimit = 1073741824;  // bytes sent before the keys are renewed; 0: no limit
    int ServerAliveInterval = 0;      // seconds of silence before the server is asked; 0: never
    int ServerAliveCountMax = 3;      // questions that may stay unanswered
    int MsgIgnoreRate = 0;            // percentage of packets that a meaningless one follows
};

// What was agreed on.
struct THxSSHConnectionInfo {
    std::string ServerVersion;  // the server's identification line
    THxKeyExchangeAlgorithm KeyExchangeAlgorithm{};
    std::string HostKeyAlgorithmName;
    THxSymmetricAlgorithm CipherClient{}, CipherServer{};
    THxHMACAlgorithm HMACClient{}, HMACServer{};  // not used by ciphers with a tag of their own
    TSockAddr LocalAddress, RemoteAddress;        // of the TCP connection; empty within another tunnel
};

}  // namespace lumaris
