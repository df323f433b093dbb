// What a request shows to prove who sends it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "http/Credentials.h"

namespace lumaris {

// The value of an Authorization or Proxy-Authorization header.
std::string BasicAuthorization(const THxNetworkCredential& credentials);

// Answers a challenge such as `Digest realm="...", qop="auth", nonce="..."` (RFC 7616) for
// a request line's method and target. Nothing for a challenge that asks for more than this
// knows: MD5, SHA-256 and SHA-512-256, with the quality "auth".
std::optional<std::string> AnswerDigest(std::string_view challenge, const THxNetworkCredential& credentials,
                                        std::string_view method, std::string_view target, std::string_view cnonce);
// Enough digits for any of the algorithms.
std::string MakeCnonce();

}  // namespace lumaris
