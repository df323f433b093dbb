// Small values of an HTTP request: protocol version, credentials, proxy.
#pragma once

#include <string>
#include <string_view>

#include "transport/Options.h"

namespace lumaris {

// Major.Minor[.Build[.Revision]]; -1 stands for a number that isn't there.
struct THxVersion {
    int Major = 0;
    int Minor = 0;
    int Build = -1;
    int Revision = -1;

    // Raises EConvertError "Invalid version format".
    static THxVersion Parse(std::string_view text);
    std::string ToString() const;
    friend bool operator==(const THxVersion&, const THxVersion&) = default;
};

enum THxWebAuthenticationType { watBasic, watDigest, watBearerToken, watOther };

struct THxNetworkCredential {
    THxWebAuthenticationType AuthenticationType = watBasic;
    std::string Domain{};
    std::string Password{};
    std::string UserName{};
    std::string Token{};  // for watBearerToken

    // Takes all but the token.
    void Assign(const THxNetworkCredential& other) {
        std::string token = Token;
        *this = other;
        Token = token;
    }
    friend bool operator==(const THxNetworkCredential&, const THxNetworkCredential&) = default;
};

struct THxWebProxy {
    std::string Address;  // empty: none, unless the system has one
    THxNetworkCredential Credentials;
    int Port = 8080;
    TQVSocksVersion SocksVersion = svNoSocks;
    bool UseSystemSettings = false;
    friend bool operator==(const THxWebProxy&, const THxWebProxy&) = default;
};

}  // namespace lumaris
