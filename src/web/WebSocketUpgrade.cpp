#include "web/WebSocketUpgrade.h"

#include <algorithm>

#include "base/Base64.h"
#include "base/Text.h"
#include "crypto/Hash.h"
#include "crypto/Random.h"
#include "http/HttpText.h"

namespace lumaris {

namespace {

std::string ExpectedAccept(const std::string& key) {
    return Base64Encode(THash_SHA1().ComputeHash(AsBytes(key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11")));
}

void CheckAnswer(const TQVHttpWebResponse& response, const std::string& accept) {
    if (response.StatusCode != 101) throw WebSocketException("WebSocket protocol is not used by the server");
    auto check = [&](std::string_view name, auto isRight) {
        const std::string* value = response.Headers.Find(name);
        if (!value) throw WebSocketException(Format("\"%s\" header field is not found", name));
        if (!isRight(*value)) throw WebSocketException(Format("\"%s\" header field is incorrect", name));
    };
    check("Upgrade", [](const std::string& value) { return SameText(value, "websocket"); });
    check("Connection", [](const std::string& value) { return THxHttpParser::IsValueInList("Upgrade", value); });
    check("Sec-WebSocket-Accept", [&](const std::string& value) { return SameText(value, accept); });
}

// What the server chose of what was offered; nothing when it doesn't say.
std::string Chosen(const TQVHttpWebResponse& response, std::string_view name, const std::string& offered) {
    const std::string* value = response.Headers.Find(name);
    if (!value) return {};
    if (offered.empty() || !THxHttpParser::IsValueInList(*value, offered))
        throw WebSocketException(Format("\"%s\" header field is incorrect", name));
    return *value;
}

}  // namespace

TWebSocketUpgrade OpenWebSocket(const THxWebSocketSettings& settings, THxCancellationToken& token) {
    const THxWebSocketClientOptions& options = settings.Options;
    std::string key = Base64Encode(RandomBytes(16));
    TQVHttpWebRequest request(settings.RequestUri);
    request.ReadWriteTimeout = std::max(options.ReadWriteTimeout, 0);
    request.Credentials = options.Credentials;
    request.Proxy = settings.Proxy;
    request.SSLOptions = settings.SSLOptions;
    request.IOHandler = settings.IOHandler;
    request.IPVersion = options.IPVersion;
    request.UserAgent = options.UserAgent;
    std::vector<std::string> cookies;
    for (std::string_view cookie : THxHttpParser::SplitValues(options.Cookies, ';')) cookies.emplace_back(cookie);
    request.Cookies = cookies;
    request.Upgrade = "websocket";
    request.Connection = "Upgrade";

    request.Headers.OnCheckNewStrValue = [](std::string_view, std::string_view) {};
    for (auto& [name, value] : options.RequestHeaders) request.Headers.Add(name, value);
    auto add = [&](std::string_view name, const std::string& value) {
        if (!value.empty()) request.Headers.Add(name, value);
    };
    add("Origin", options.Origin);
    add("Sec-WebSocket-Key", key);
    add("Sec-WebSocket-Protocol", options.SubProtocols);
    add("Sec-WebSocket-Version", "13");
    add("Sec-WebSocket-Extensions", options.Extensions);

    auto response = request.GetResponse(&token);
    CheckAnswer(*response, ExpectedAccept(key));
    TWebSocketUpgrade result;
    result.Extensions = Chosen(*response, "Sec-WebSocket-Extensions", options.Extensions);
    result.SubProtocol = Chosen(*response, "Sec-WebSocket-Protocol", options.SubProtocols);
    result.Headers = response->Headers;
    result.Stream = response->DetachConnection();
    return result;
}

}  // namespace lumaris
