/*
 * Holds the settings and body of a request, turns them into its head and starts its execution.
 * Assignments run through the Adjust methods, which keep dependent settings in step, and as a rule
 * they are refused while the exchange has a connection. GetResponse puts a new exchange in place
 * and hands it to the engine, which comes back here for Head and GetRequestBody, with the address
 * that redirects may have changed. The lock guards the exchange and the abort flag, so that Abort
 * can come from another thread; the settings have no such guard.
 */
#include "http/Request.h"

#include <algorithm>

#include "base/Dates.h"
#include "base/Text.h"
#include "http/Authorization.h"
#include "http/RequestEngine.h"

namespace lumaris {

namespace {

constexpr std::string_view Executed = "The operation is not allowed when the request is executed";
constexpr std::string_view NotExecuted = "The operation is not allowed when the request is not executed";

// Only the first '=' parts the name from the value; a later one is encoded as part of the value.
// "a b=x y" becomes "a+b=x+y", and a line without '=' is encoded whole.
std::string EncodeLine(std::string_view line, const TEncoding& encoding) {
    size_t equals = line.find('=');
    std::string text = THxHttpParser::UrlEncode(line.substr(0, equals), encoding);
    return equals == line.npos ? text : text + "=" + THxHttpParser::UrlEncode(line.substr(equals + 1), encoding);
}

// The protocols whose port isn't 80.
int DefaultPort(std::string_view protocol) {
    // The names keep their colon, as TUrl::Protocol does. A protocol that isn't listed, "http:"
    // among them, ends at 80.
    constexpr std::pair<std::string_view, int> Ports[] = {
        {"https:", 443},  {"wss:", 443},   {"ftp:", 21},    {"telnet:", 23}, {"smtp:", 25},  {"whois:", 43},
        {"whois++:", 63}, {"gopher:", 70}, {"pop3:", 110},  {"nntp:", 119},  {"news:", 119}, {"imap2:", 143},
        {"irc:", 194},    {"wais:", 210},  {"imap3:", 220}, {"ldap:", 389}};
    for (auto& [name, port] : Ports)
        if (SameText(name, protocol)) return port;
    return 80;
}

// A cookie that would break the list apart is quoted.
std::string JoinCookies(const std::vector<std::string>& cookies) {
    std::string text;
    for (const std::string& cookie : cookies) {
        if (!text.empty()) text += ';';
        // Without the cast, bytes from 128 up would be negative where char is signed, and would
        // count as control characters.
        bool plain = std::none_of(cookie.begin(), cookie.end(),
                                  [](char c) { return uint8_t(c) <= ' ' || c == '"' || c == ';'; });
        if (plain) {
            text += cookie;
            continue;
        }
        // One pair of quotes goes around name and value together, and a quote inside is doubled:
        // a=1 and b=x y join to a=1;"b=x y".
        text += '"';
        for (char c : cookie) text.append(c == '"' ? 2 : 1, c);
        text += '"';
    }
    return text;
}

}  // namespace

TQVHttpWebRequest::TQVHttpWebRequest(std::string_view url)
    : Headers([this] { return HeaderLines(TTarget(address_), false); }) {
    // An assignment rather than an initialiser: it has to pass AdjustUri, which sets address_ and
    // foreign_, and these must exist by then.
    RequestUri = std::string(url);
}

TQVHttpWebRequest::~TQVHttpWebRequest() = default;

// --- Settings

void TQVHttpWebRequest::RefuseWhileExecuted() const {
    // The connection can outlast GetResponse, so settings stay closed while a response is still
    // being read.
    if (CurrentConnection()) throw HttpException(std::string(Executed));
}

// Runs before the value is stored, so RequestUri keeps the trimmed text. A new address counts as
// the request's own server again, whatever redirects did before: credentials and Cookies go there.
void TQVHttpWebRequest::AdjustUri(std::string& value) {
    value = Trim(value);
    address_ = value;
    foreign_ = false;
}

void TQVHttpWebRequest::AdjustEncoding(std::string& value) {
    if (SendChunked && SameText(value, "binary"))
        throw ArgumentException("TransferEncoding can not be 'binary' when SendChunked is set");
}

// The counterpart of AdjustEncoding: "binary" and chunks exclude each other in either order of
// assignment. There the new text is refused, here the old one gives way.
void TQVHttpWebRequest::AdjustChunked(bool& value) {
    if (value && SameText(*TransferEncoding, "binary")) TransferEncoding = "chunked";
}

void TQVHttpWebRequest::AdjustKeepAlive(bool& value) { AlignConnection(value); }

// Leaves exactly one of the two words wanted and keeps other entries, such as "Upgrade". Replacing
// a word by itself adds it only when it isn't there, so repeated calls change nothing more. It
// writes to value_ directly, because HeaderLines calls this during execution, when an assignment
// would be refused.
void TQVHttpWebRequest::AlignConnection(bool keepAlive) {
    std::string_view wanted = keepAlive ? "keep-alive" : "close", other = keepAlive ? "close" : "keep-alive";
    std::string& list = Connection.value_;
    list = THxHttpParser::SetValueInList(list, other, "");
    list = THxHttpParser::SetValueInList(list, wanted, wanted);
}

// --- The body

void TQVHttpWebRequest::RefuseWhenChunked() const {
    if (SendChunked) throw HttpException("You can not write buffered data when SendChunked is set");
}

void TQVHttpWebRequest::WriteBytes(TByteView bytes) {
    RefuseWhenChunked();
    body_.insert(body_.end(), bytes.begin(), bytes.end());
}

void TQVHttpWebRequest::WriteStream(const TBodySource& stream) {
    RefuseWhenChunked();
    // Comes after the check, so that a refused call leaves the earlier body as it was.
    body_.clear();
    uint8_t piece[16384];
    while (size_t count = stream(piece)) WriteBytes(TByteView(piece).first(count));
}

void TQVHttpWebRequest::WriteForm(const std::vector<std::string>& lines, const TEncoding& encoding) {
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : "&") + EncodeLine(line, encoding);
    WriteBytes(AsBytes(text));
}

void TQVHttpWebRequest::BorrowBytes(TByteView bytes) {
    RefuseWhenChunked();
    borrowedBody_ = bytes;
}

TByteView TQVHttpWebRequest::GetRequestBody() const {
    // Borrowed bytes take precedence over written ones. ContentLength then cuts the body: 5 of 8
    // bytes are sent when it is 5, and all 8 when it is -1. The sign is tested first, since -1 as
    // an unsigned number would be huge.
    TByteView body = borrowedBody_.empty() ? TByteView(body_) : borrowedBody_;
    return ContentLength >= 0 && uint64_t(ContentLength) < body.size() ? body.first(size_t(ContentLength)) : body;
}

// --- The head

TQVHttpWebRequest::TTarget::TTarget(std::string_view address) : Url(THxHttpParser::ParseURL(address)) {
    CheckHeaderText(address);
    if (Url.Protocol.empty()) Url.Protocol = "http:";
    // Url.Port has its colon, as in ":8080", hence substr. The number stays 64 bits wide until its
    // range is checked; narrowed earlier, a huge one could fall back into the range.
    int64_t port = Url.Port.empty() ? DefaultPort(Url.Protocol) : ToInt64(Url.Port.substr(1));
    if (port < 0 || port > 65535) throw EConvertError(Format("'%s' is not a valid integer value", Url.Port.substr(1)));
    Port = int(port);
}

bool TQVHttpWebRequest::TTarget::IsSecure() const {
    return SameText(Url.Protocol, "https:") || SameText(Url.Protocol, "wss:");
}

std::string_view MethodText(THxRequestMethod method) {
    // The method's value is the index, so the order must be that of THxRequestMethod.
    constexpr std::string_view Texts[] = {"GET",    "HEAD",  "OPTIONS", "POST", "PUT",
                                          "DELETE", "TRACE", "CONNECT", "PATCH"};
    return Texts[method];
}

std::string TQVHttpWebRequest::Head(const TTarget& target, THxRequestMethod method, bool toProxy) {
    std::string line(MethodText(method));
    line += " ";
    // CONNECT names host and port, as in "server:443"; the port is written even when the address
    // leaves it out.
    line += method == rmCONNECT ? target.Url.Host + ":" + std::to_string(target.Port) : target.Url.Target();
    return line + " HTTP/" + ProtocolVersion->ToString() + "\r\n" + HeaderLines(target, toProxy) + "\r\n";
}

std::string TQVHttpWebRequest::HeaderLines(const TTarget& target, bool toProxy) {
    std::string text;
    text.reserve(512);
    auto add = [&](std::string_view name, std::string_view value) {
        CheckHeaderText(value);
        text.append(name).append(": ").append(value).append("\r\n");
    };
    auto addText = [&](std::string_view name, const std::string& value) {
        if (!value.empty()) add(name, value);
    };
    auto addDate = [&](std::string_view name, TDateTime value) {
        if (value != TDateTime()) add(name, DateTimeToRfc1123(value));
    };
    auto isGiven = [](const THxNetworkCredential& credentials) {
        return !credentials.UserName.empty() && !credentials.Password.empty();
    };

    // A Host that was set is meant for the request's own server; a foreign one gets the name from
    // its address.
    add("Host", Host->empty() || foreign_ ? target.Url.Host + target.Url.Port : *Host);
    // The proxy sees only these lines. Returning here keeps the server's credentials, the cookies
    // and Headers out of the tunnel request.
    if (toProxy) {
        if (KeepAlive) add("Proxy-Connection", "keep-alive");
        add("Port", std::to_string(target.Port));
        if (isGiven(Proxy->Credentials)) add("Proxy-Authorization", BasicAuthorization(Proxy->Credentials));
        addText("User-Agent", UserAgent);
        return text;
    }

    if (CachePolicy != clDefault) {
        add("Cache-Control", CachePolicy == clReload ? "no-cache" : "no-store,no-cache");
        add("Pragma", "no-cache");
    }
    if (!foreign_) {
        if (Credentials->AuthenticationType == watBasic && isGiven(*Credentials))
            add("Authorization", BasicAuthorization(*Credentials));
        if (Credentials->AuthenticationType == watBearerToken && !Credentials->Token.empty())
            add("Authorization", "Bearer " + Credentials->Token);
    }
    addText("Upgrade", Upgrade);
    // Connection may have been assigned after KeepAlive, or neither of them at all, so the two are
    // brought in line just before use.
    AlignConnection(KeepAlive);
    add("Connection", *Connection);
    addDate("Date", Date);
    addText("Transfer-Encoding", TransferEncoding);
    addText("Accept", Accept);
    addText("Expect", Expect);
    addText("From", From);
    addDate("If-Modified-Since", IfModifiedSince);
    addText("Range", Range);
    addText("Referer", Referer);
    addText("Cookie", JoinCookies(foreign_ ? foreignCookies_ : *Cookies));
    if (SendsBody(Method)) {
        addText("Content-Type", ContentType);
        // With chunks, ContentLength only limits what is taken from the stream and isn't
        // announced.
        if (ContentLength >= 0 && !SendChunked) add("Content-Length", std::to_string(*ContentLength));
    }
    // The engine puts its Digest answer into Headers too, so this test also keeps that from a
    // foreign server.
    for (auto& [name, value] : Headers)
        if (!foreign_ || !SameText(name, "Authorization")) add(name, value);
    addText("User-Agent", UserAgent);
    return text;
}

// --- Use

void TQVHttpWebRequest::ReuseSessionFrom(const TQVHttpWebRequest& other) {
    auto connection = other.CurrentConnection();
    auto session = connection ? connection->GetSessionInfo() : nullptr;
    if (!session) throw HttpException(std::string(NotExecuted));
    SessionInfo = std::move(session);
}

std::shared_ptr<THxSecureConnection> TQVHttpWebRequest::CurrentConnection() const {
    std::lock_guard guard(lock_);
    // The caller gets a share of the connection, which keeps the object alive after the lock is
    // released.
    return exchange_ ? exchange_->Connection() : nullptr;
}

bool TQVHttpWebRequest::IsSecure() const {
    auto connection = CurrentConnection();
    return connection && connection->GetIsSecure();
}

void TQVHttpWebRequest::Disconnect() {
    {
        std::lock_guard guard(lock_);
        if (exchange_) exchange_->Close();
    }
    body_.clear();
    borrowedBody_ = {};
}

void TQVHttpWebRequest::Abort() {
    std::shared_ptr<THttpExchange> exchange;
    {
        std::lock_guard guard(lock_);
        // Flag and exchange are handled under the same lock as in GetResponse. An Abort therefore
        // either finds the new exchange or is seen by the test there; none falls in between.
        // Cancel is called after the lock is released.
        aborted_ = true;
        exchange = exchange_;
    }
    if (exchange) exchange->Cancel();
}

std::unique_ptr<TQVHttpWebResponse> TQVHttpWebRequest::GetResponse(THxCancellationToken* token) {
    auto exchange = std::make_shared<THttpExchange>();
    {
        std::lock_guard guard(lock_);
        if (aborted_) throw OperationCanceledException("Operation canceled");
        // A connection left from the previous call means that its response is still in use;
        // Disconnect ends that.
        if (exchange_ && exchange_->Connection()) throw HttpException(std::string(Executed));
        exchange_ = exchange;
    }
    if (!token) return THttpEngine(*this, exchange).Run();
    // The callback holds its own share of the exchange. It is unregistered on success and on
    // failure, so the token acts on this exchange only during the call.
    int number = token->Register([exchange] { exchange->Cancel(); });
    try {
        auto response = THttpEngine(*this, exchange).Run();
        token->Unregister(number);
        return response;
    } catch (...) {
        token->Unregister(number);
        throw;
    }
}

}  // namespace lumaris
