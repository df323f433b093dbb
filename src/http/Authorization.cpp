#include "http/Authorization.h"

#include "base/Base64.h"
#include "base/Text.h"
#include "crypto/Hash.h"
#include "crypto/Random.h"
#include "http/HttpText.h"

namespace lumaris {

namespace {

template <class THash>
std::string HashText(std::string_view text) {
    return BytesToHex(THash().ComputeHash(AsBytes(text)));
}

std::string (*FindHash(std::string_view algorithm))(std::string_view) {
    if (algorithm.empty() || SameText(algorithm, "MD5")) return HashText<THash_MD5>;
    if (SameText(algorithm, "SHA-256")) return HashText<THash_SHA2_256>;
    if (SameText(algorithm, "SHA-512-256")) return HashText<THash_SHA2_512_256>;
    return nullptr;
}

std::string Escaped(std::string_view text) {
    std::string result;
    for (char c : text) {
        if (c == '"' || c == '\\') result += '\\';
        result += c;
    }
    return result;
}

}  // namespace

std::string BasicAuthorization(const THxNetworkCredential& credentials) {
    return "Basic " + Base64Encode(AsBytes(credentials.UserName + ":" + credentials.Password));
}

std::string MakeCnonce() { return HashText<THash_SHA2_256>(BytesToHex(RandomBytes(16))); }

std::optional<std::string> AnswerDigest(std::string_view challenge, const THxNetworkCredential& credentials,
                                        std::string_view method, std::string_view target, std::string_view cnonce) {
    if (!SameText(ExtractFirstWord(challenge), "digest")) return {};
    auto values = THxHttpParser::ParseValues(challenge);
    std::string realm = values.Get("realm"), nonce = values.Get("nonce"), algorithm = values.Get("algorithm");
    std::string qop = values.Get("qop");
    qop = qop.substr(0, qop.find(','));
    auto hash = FindHash(algorithm);
    if (!SameText(qop, "auth") || !hash) return {};

    bool hashUser = SameText(values.Get("userhash"), "true");
    const std::string& user = credentials.UserName;
    std::string secret = hash(user + ":" + realm + ":" + credentials.Password);
    std::string request = hash(std::string(method).append(":").append(target));
    std::string response = hash(Format("%s:%s:00000001:%s:%s:%s", secret, nonce, cnonce, qop, request));

    std::string answer = Format(
        "Digest username=\"%s\", realm=\"%s\", uri=\"%s\", nonce=\"%s\", qop=auth, nc=00000001, cnonce=\"%s\", "
        "response=\"%s\"",
        hashUser ? hash(user + ":" + realm) : Escaped(user), realm, target, nonce, cnonce, response);
    // Some servers refuse an empty one that they didn't send.
    if (std::string opaque = values.Get("opaque"); !opaque.empty()) answer += ", opaque=\"" + opaque + "\"";
    if (!algorithm.empty()) answer += ", algorithm=" + algorithm;
    if (hashUser) answer += ", userhash=true";
    return answer;
}

}  // namespace lumaris
