/*
 * Carries out a request: it connects, sends, reads the answer's head and repeats this until an
 * answer stands or a failure is final. Run drives the loop. Attempt makes one pass and leaves its
 * result in response_, and HandleStatus decides whether another pass follows. What one pass learns
 * reaches the next through the request itself: the redirected address, the cookies, the
 * Authorization header. Failures travel as exceptions to Run, which turns them into the caller's
 * result. Settings are closed to assignment by then, so the engine writes to their value_ or their
 * parts.
 */
#include "http/RequestEngine.h"

#include "base/Text.h"
#include "http/Authorization.h"

namespace lumaris {

namespace {

// The limit in bytes for what an error message keeps of a body.
constexpr size_t MaxErrorText = 1 << 16;
constexpr int DefaultBlockSize = 16384;

// These lead to another attempt. Attempt also uses 504 for a pooled connection that broke.
bool IsGatewayError(int status) { return status >= 502 && status <= 504; }

}  // namespace

std::unique_ptr<TQVHttpWebResponse> THttpEngine::Run() {
    CheckSettings();
    request_.statusCode_ = 0;
    request_.statusDescription_.clear();
    response_ = std::make_unique<TQVHttpWebResponse>(exchange_);
    auto tellConnected = [this] {
        if (request_.OnConnected) request_.OnConnected(request_);
    };
    try {
        try {
            do {
                try {
                    Attempt();
                } catch (const ESessionRefused&) {
                    // Only the first refusal is forgiven. The flag keeps Attempt from offering
                    // request_.SessionInfo again, in later passes too, and Close makes the second
                    // try begin on another connection.
                    if (std::exchange(sessionRefused_, true)) throw;
                    exchange_->Close();
                    Attempt();
                }
            } while (HandleStatus());
        } catch (...) {
            // Called inside the outer try, so an exception from the event itself is treated below
            // like one from the attempt.
            tellConnected();
            throw;
        }
        tellConnected();
    } catch (const std::exception& error) {
        // Still 0 when the last attempt got no answer, since Attempt resets it.
        int status = response_->StatusCode;
        request_.statusCode_ = status;
        request_.statusDescription_ =
            response_->StatusDescription.empty() ? error.what() : response_->StatusDescription;
        bool cancelled = exchange_->Token.IsCancellationRequested();
        // An allowed status turns the failure into a normal result: with 404 allowed, the response
        // comes back with its body unread. Cancellation takes precedence over that.
        if (!cancelled && request_.AllowedStatusCodes->test(ToHttpStatusCode(status))) return std::move(response_);
        exchange_->Close();
        // Cancelling can surface as some other error, such as that of a closed connection; the
        // caller sees one kind.
        if (cancelled) throw OperationCanceledException("Operation canceled");
        // With lostConnection_ set, the 504 is the engine's own mark and no server's answer, so
        // the socket's exception goes on instead.
        bool isAnswer = !lostConnection_ && status != 0 && status != 200;
        if (!isAnswer || dynamic_cast<const OperationCanceledException*>(&error)) throw;
        throw HttpException(status, request_.statusDescription_, errorText_);
    }
    response_->ResponseUri = request_.address_;
    // A member isn't moved by a plain return, and a unique_ptr can't be copied.
    return std::move(response_);
}

void THttpEngine::CheckSettings() const {
    const TQVHttpWebRequest& r = request_;
    auto check = [](bool good, std::string_view message) {
        if (!good) throw HttpException(std::string(message));
    };
    // 0 is a length as well: a POST with an empty body passes when ContentLength is set to 0. Only
    // a negative value means that none was given.
    bool hasLength = r.ContentLength >= 0;
    size_t written = r.borrowedBody_.size() + r.body_.size();
    if (r.Method == rmGET || r.Method == rmHEAD)
        check(!hasLength && !r.SendChunked,
              Format("Cannot send a content-body with the %s verb-type", MethodText(r.Method)));
    if (r.Method == rmPOST || r.Method == rmPUT)
        check(hasLength || r.SendChunked, "ContentLength must be set for POST or PUT requests");
    if (r.SendChunked) {
        check(*r.RequestStream != nullptr, "RequestStream must be assigned when SendChunked is set");
        check(written == 0, "Buffered data should not be wrote when SendChunked is set");
    } else {
        check(*r.RequestStream == nullptr, "RequestStream should not be assigned when SendChunked is set");
        // More may be written than is announced; GetRequestBody cuts off the rest.
        check(r.ContentLength <= int64_t(written),
              "You must write ContentLength bytes to the request buffer before calling GetResponse");
        check(*r.TransferEncoding != "chunked", "SendChunked must be set when TransferEncoding is set");
    }
}

// --- One attempt

void THttpEngine::Attempt() {
    if (request_.BeforeSendRequest) request_.BeforeSendRequest(request_);
    // Otherwise a connection that fails after a redirect would be reported with the 302 of the
    // pass before.
    response_->StatusCode = 0;
    TTarget target(request_.address_);
    // A user name or password in the address replaces those in Credentials. An address on a
    // foreign server must not do so, because Credentials belong to the request's own server.
    if (!request_.foreign_ && !(target.Url.User + target.Url.Password).empty()) {
        request_.Credentials->UserName = target.Url.User;
        request_.Credentials->Password = target.Url.Password;
    }
    TakeConnection(target);
    // A pooled connection may be open already, and then its tunnel stands too. When OpenTunnel
    // returns false, the proxy's status remains in response_ for HandleStatus.
    if (!connection_->IsOpen()) {
        connection_->Open();
        if (!OpenTunnel(target)) return;
    }
    try {
        // The session has to be set before SetIsSecure starts TLS. A connection that is already
        // secure has no more use for it.
        if (target.IsSecure() && !connection_->GetIsSecure() && request_.SessionInfo && !sessionRefused_)
            connection_->SetSessionInfo(request_.SessionInfo);
        connection_->SetIsSecure(target.IsSecure());
        connection_->StartBuffering();
        SendHead(target, request_.Method, false);
        SendBody();
        // Without this, the end of the request could remain in the buffer while RetrieveHeaders
        // waits for an answer to it.
        connection_->FlushBuffer();
        if (request_.AfterSendRequest) request_.AfterSendRequest(request_);
        CheckIsWanted();
        if (request_.OnConnected) request_.OnConnected(request_);
        CheckIsWanted();
        response_->RetrieveHeaders(request_.Method);
        if (request_.AfterRetrieveHeaders) request_.AfterRetrieveHeaders(request_);
    } catch (const SocketException&) {
        // The server may have closed a pooled connection since its last use, so this failure is
        // worth another attempt. It is passed on as a 504 to WaitForGateway, which raises the kept
        // exception when no attempts are left.
        if (!connection_->IsPooled()) throw;
        lostConnection_ = std::current_exception();
        response_->StatusCode = 504;
    }
}

// An event that disconnects the request ends its execution.
void THttpEngine::CheckIsWanted() {
    // Disconnect closes the exchange, after which it no longer has this connection. Cancelling the
    // token turns that into the same end as Abort.
    if (exchange_->Connection() != connection_) exchange_->Cancel();
    exchange_->Token.ThrowIfCancellationRequested();
}

void THttpEngine::TakeConnection(const TTarget& target) {
    const TQVHttpWebRequest& r = request_;
    const THxWebProxy& proxy = *r.Proxy;
    // With an HTTP proxy, host and port below are the proxy's, and TunnelTo alone tells which
    // server is meant. A SOCKS proxy is described in ProxyOptions, and the target keeps its place.
    bool byHttpProxy = !proxy.Address.empty() && proxy.SocksVersion == svNoSocks;
    THxSecureConnectionParameters parameters;
    parameters.ConnectionGroupName = r.ConnectionGroupName;
    parameters.HostName = byHttpProxy ? proxy.Address : target.Url.HostName();
    parameters.Port = byHttpProxy ? proxy.Port : target.Port;
    if (byHttpProxy) parameters.TunnelTo = target.Url.Host + ":" + std::to_string(target.Port);
    parameters.IPVersion = r.IPVersion;
    parameters.Timeout = r.ReadWriteTimeout;
    parameters.IsSecure = target.IsSecure();
    parameters.AsyncReading = request_.AsyncReading;
    parameters.SSLOptions = r.SSLOptions;
    // TLS runs through the tunnel to the target, so the certificate must bear the target's name
    // and not the proxy's.
    parameters.SSLOptions.ServerCertName = target.Url.HostName();
    parameters.IOHandler = r.IOHandler;
    TQVProxyType kind = proxy.SocksVersion != svNoSocks ? ptSocks : target.IsSecure() ? ptHttps : ptHttp;
    parameters.ProxyOptions = {.Hostname = proxy.Address,
                               .Port = proxy.Port,
                               .Username = proxy.Credentials.UserName,
                               .Password = proxy.Credentials.Password,
                               .SocksVersion = proxy.SocksVersion,
                               .UseSystemSettings = proxy.UseSystemSettings,
                               .CallerSpeaksToProxy = true,
                               .OnSelectProxyType = [kind] { return kind; }};

    // Without KeepAlive, or with neither pools nor a group's name, the connection belongs to this
    // request alone.
    if (r.KeepAlive && (r.Pools || !r.ConnectionGroupName->empty())) {
        auto& pools = r.Pools ? *r.Pools : THxConnectionPoolManager::Instance();
        connection_ = pools.GetConnection(parameters, &exchange_->Token);
    } else {
        connection_ = std::make_shared<THxSecureConnection>();
        connection_->Connect(parameters);
    }
    // From here on Abort and Disconnect can reach the connection, and settings refuse assignment.
    exchange_->Use(connection_);
}

// Through an HTTP proxy, when there is one; plain addresses too. False when the proxy's
// answer is that of a gateway: another attempt may help.
bool THttpEngine::OpenTunnel(const TTarget& target) {
    const THxWebProxy& proxy = *request_.Proxy;
    bool byHttpProxy = proxy.SocksVersion == svNoSocks && (!proxy.Address.empty() || connection_->SystemProxyFound());
    // A request that is itself a CONNECT asks the proxy directly; a tunnel for it would ask twice.
    if (!byHttpProxy || request_.Method == rmCONNECT) return true;
    SendHead(target, rmCONNECT, true);
    response_->RetrieveHeaders(rmCONNECT);
    int status = response_->StatusCode;
    if (status == 0 || status / 100 == 2) {
        // That was the proxy's answer. If it stayed, a failure before the server answers would be
        // taken for an answer with status 200.
        response_->StatusCode = 0;
        return true;
    }
    if (IsGatewayError(status)) return false;
    throw HttpException(status, response_->StatusDescription);
}

void THttpEngine::SendHead(const TTarget& target, THxRequestMethod method, bool toProxy) {
    // Written to value_, as an assignment would be refused now that the connection is in use.
    if (request_.SendChunked && request_.TransferEncoding->empty()) request_.TransferEncoding.value_ = "chunked";
    connection_->Write(AsBytes(request_.Head(target, method, toProxy)));
}

void THttpEngine::SendBody() {
    // A repeated attempt sends the body from its beginning, so the offset starts again.
    sent_ = 0;
    if (!SendsBody(request_.Method)) return;
    if (request_.SendChunked) return SendChunks();
    TByteView body = request_.GetRequestBody();
    if (request_.ContentLength < 0) return;
    // A block size of 0 makes one block of the whole body. With 16384, a body of 40000 bytes goes
    // out as 16384, 16384 and 7232.
    size_t block = request_.SendBlockSize > 0 ? size_t(request_.SendBlockSize) : body.size();
    for (; !body.empty(); body = body.subspan(std::min(block, body.size())))
        SendPiece(body.first(std::min(block, body.size())));
}

void THttpEngine::SendChunks() {
    int64_t length = request_.ContentLength;
    int64_t block = request_.SendBlockSize > 0 ? int64_t(request_.SendBlockSize)
                    : length > 0               ? length
                                               : DefaultBlockSize;
    // The buffer is capped at 1 MiB, however large the block size or the length is; larger bodies
    // take more chunks.
    TBytes buffer(size_t(std::min<int64_t>(block, 1 << 20)));
    while (length < 0 || sent_ < length) {
        std::span<uint8_t> room = buffer;
        // Keeps the source from giving more than ContentLength: of 20000 bytes, a full first chunk
        // of 16384 leaves room for 3616.
        if (length >= 0) room = room.first(size_t(std::min<int64_t>(int64_t(room.size()), length - sent_)));
        size_t count = (*request_.RequestStream)(room);
        // A chunk of size 0 would mark the end of the body, so an empty read must not be written
        // as one.
        if (count == 0) break;
        // Chunk sizes are hexadecimal: 16384 bytes are announced as "4000".
        connection_->WriteLine(Format("%X", count));
        SendPiece(room.first(count));
        connection_->WriteLine("");
    }
    // WriteLine adds the second line end, which closes the empty trailer after the last chunk.
    connection_->WriteLine("0\r\n");
}

void THttpEngine::SendPiece(TByteView piece) {
    bool cancel = false;
    // The event gets the offset of the piece about to go out, and a length of -1 when none is set.
    // It may also disconnect the request, hence the check before the write.
    if (request_.BeforeSendData) request_.BeforeSendData(sent_, request_.ContentLength, cancel);
    if (cancel) throw OperationCanceledException("Data sending canceled");
    CheckIsWanted();
    connection_->Write(piece);
    sent_ += int64_t(piece.size());
}

// --- The answer

bool THttpEngine::HandleStatus() {
    int status = response_->StatusCode;
    // Each of the three handlers returns only when another attempt makes sense, and raises
    // otherwise. A 304 also goes to FollowRedirect and, having no Location, ends as an exception
    // that AllowedStatusCodes can turn into a result.
    if (IsGatewayError(status)) WaitForGateway();
    else if (status >= 300 && status <= 308) FollowRedirect();
    else if (status >= 400) HandleError();
    else return false;
    exchange_->Close();
    return true;
}

void THttpEngine::WaitForGateway() {
    int status = response_->StatusCode;
    auto giveUp = [&] {
        if (lostConnection_) std::rethrow_exception(lostConnection_);
        throw HttpException(status, response_->StatusDescription);
    };
    // The count runs over the whole of Run and isn't reset by a redirect. After 502 and 504 it is
    // also the pause in seconds: 1, then 2, then 3.
    if (++reconnections_ > request_.MaximumAutomaticReconnections) giveUp();
    int seconds = status == 503 ? response_->RetryAfter() : reconnections_;
    // A 503 is repeated only on the server's word: with a ReadWriteTimeout of 15, a Retry-After of
    // 10 is obeyed and one of 20 gives up.
    if (status == 503 && (seconds < 1 || seconds > request_.ReadWriteTimeout)) giveUp();
    // A later failure must not be mistaken for this one. Closing before the wait avoids holding
    // the connection during the pause.
    lostConnection_ = nullptr;
    exchange_->Close();
    exchange_->Token.Wait(seconds * 1000);
}

void THttpEngine::FollowRedirect() {
    TQVHttpWebRequest& r = request_;
    std::string location = THxHttpParser::ResolveLocation(r.address_, response_->Headers.Get("Location"));
    int status = response_->StatusCode;
    bool refused = request_.Method == rmCONNECT || status == 305;  // nobody else names our proxy
    // An address that leads to itself would go round until the count runs out, so it fails at
    // once.
    if (++redirections_ > r.MaximumAutomaticRedirections || location.empty() || location == r.address_ || refused)
        throw HttpException(status, response_->StatusDescription);

    std::vector<std::string> cookies;
    for (auto& [name, value] : response_->Headers)
        if (SameText(name, "Set-Cookie")) cookies.emplace_back(Trim(value.substr(0, value.find(';'))));
    // Stored before the servers are compared, so the cookies go to the list of the server that
    // sent them. They replace that list; "id=7; Path=/" is kept as "id=7".
    if (!cookies.empty()) (r.foreign_ ? r.foreignCookies_ : r.Cookies.value_) = cookies;

    // User name, password and cookies are for one server, and never go from TLS to plain text.
    TTarget from(r.address_), to(location);
    // Going from port 80 to 443 on the same host is the usual step up to TLS and keeps the
    // credentials.
    bool samePort = from.Port == to.Port || (from.Port == 80 && to.Port == 443);
    if (!SameText(from.Url.Host, to.Url.Host) || !samePort || (from.IsSecure() && !to.IsSecure())) {
        // Stays set even if a later redirect leads back; only assigning RequestUri clears it. The
        // foreign cookies are dropped at each such change, as they belong to the server just left.
        r.foreign_ = true;
        r.foreignCookies_.clear();
    }
    r.address_ = location;
}

void THttpEngine::HandleError() {
    TQVHttpWebRequest& r = request_;
    int status = response_->StatusCode;
    // Reading would use up the body, which the caller still wants when the status is allowed.
    if (!r.AllowedStatusCodes->test(ToHttpStatusCode(status))) errorText_ = ReadErrorText();
    // ReadErrorText swallows read errors, including one that a cancellation caused, so the token
    // is asked here.
    exchange_->Token.ThrowIfCancellationRequested();
    if (status == 401 && !r.foreign_) {
        std::optional<std::string> answer;
        if (!digestTried_ && !r.Credentials->UserName.empty())
            answer = AnswerDigest(response_->Headers.Get("WWW-Authenticate"), *r.Credentials, MethodText(r.Method),
                                  TTarget(r.address_).Url.Target(), MakeCnonce());
        if (answer) {
            digestTried_ = true;
            // The answer stays in Headers, from where HeaderLines sends it with the next attempt.
            // The type watDigest stops the Basic line, so that there aren't two Authorization
            // headers.
            r.Headers.Set("Authorization", *answer);
            r.Credentials->AuthenticationType = watDigest;
            return;
        }
        if (r.OnAuthenticationNeeded) return AskForCredentials();
    }
    throw HttpException(status, response_->StatusDescription, errorText_);
}

void THttpEngine::AskForCredentials() {
    TQVHttpWebRequest& r = request_;
    // That answer was made of the credentials that are refused.
    if (std::exchange(digestTried_, false)) r.Headers.Remove("Authorization");
    // The destructor closes the setting again even when the event raises.
    struct TOpening {
        const void*& Setting;
        ~TOpening() { Setting = nullptr; }
    } opening{r.open_};
    // Makes Credentials the one setting whose assignment passes during execution. When the event
    // returns, another attempt follows; to give up, it has to raise.
    r.open_ = &r.Credentials;
    r.OnAuthenticationNeeded(r);
}

// As much of the body as says what is wrong.
std::string THttpEngine::ReadErrorText() {
    // One without an announced end might never come to it.
    if (response_->ContentLength < 0) return {};
    // When the buffer is full, Read gets an empty span and its 0 ends the loop. After an error,
    // what was read so far is still used.
    TBytes text(MaxErrorText);
    size_t length = 0;
    try {
        while (size_t count = response_->Read(std::span(text).subspan(length))) length += count;
    } catch (const EError&) {
        // The status is what matters.
    }
    return TEncoding::UTF8().GetString(TByteView(text).first(length));
}

}  // namespace lumaris
