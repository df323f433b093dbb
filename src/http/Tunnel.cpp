#include "http/Tunnel.h"

#include <algorithm>
#include <cerrno>

#include "base/Text.h"
#include "crypto/Random.h"

namespace lumaris {

namespace {

constexpr size_t MaxPiece = 1000000;  // of a write: web servers commonly take 1 MB
constexpr int MaxWait = 15;           // seconds for one "s"
constexpr int RequestTimeout = 30;    // seconds, for a request of a connect without a limit
constexpr int PollPause = 50;         // milliseconds
constexpr uint64_t MinWait = 100;     // milliseconds between two "s"
constexpr int MaxFailures = 3;
// Web servers close an idle connection after some seconds, and a request that crosses with
// that is lost. This stays well below.
constexpr int MaxIdle = 2000;

constexpr std::string_view NoFlag = "Invalid script response. Failed to read success flag";

// A body comes in pieces of any size.
std::string ReadUpTo(TQVHttpWebResponse& response, size_t count) {
    std::string text(count, '\0');
    size_t length = 0;
    auto* bytes = reinterpret_cast<uint8_t*>(text.data());
    while (size_t more = response.Read({bytes + length, count - length})) length += more;
    text.resize(length);
    return text;
}

std::string ReadFlag(TQVHttpWebResponse& response) {
    std::string flag = ReadUpTo(response, 3);
    if (flag.size() < 3) throw HttpException(std::string(NoFlag));
    return flag;
}

void CheckFlag(TQVHttpWebResponse& response) {
    std::string flag = ReadFlag(response);
    if (SameText(flag, "OK:")) return;
    std::string message = SameText(flag, "ER:") ? "" : "HTTP script unknown error: " + flag;
    message += ReadUpTo(response, 1024);
    throw HttpException(message.empty() ? "HTTP script reported error" : message);
}

// When a web server last didn't answer, in any tunnel. Those that close soon afterwards don't wait for
// it again.
std::atomic<uint64_t> lastSilence = 0;

void NoteSilence(const std::exception& error) {
    auto* socketError = dynamic_cast<const SocketException*>(&error);
    if (socketError && socketError->ErrorCode() == EAGAIN) lastSilence = GetTickCount();
}

int Seconds(int milliseconds) { return milliseconds / 1000 + (milliseconds % 1000 > 0); }

}  // namespace

// One request and its answer, which a close of the tunnel ends.
class TQVVioHttp::TExchange {
public:
    TExchange(TQVVioHttp& tunnel, const std::string& url, bool isFarewell) : Request(url), tunnel_(tunnel) {
        std::lock_guard guard(tunnel.exchangesLock_);
        if (tunnel.ended_.WaitFor(0) && !isFarewell) throw SocketException("Socket was aborted");
        tunnel.exchanges_.push_back(this);
    }
    ~TExchange() {
        std::lock_guard guard(tunnel_.exchangesLock_);
        std::erase(tunnel_.exchanges_, this);
    }

    TQVHttpWebRequest Request;
    std::unique_ptr<TQVHttpWebResponse> Response;

private:
    TQVVioHttp& tunnel_;
};

TQVVioHttp::TQVVioHttp(std::shared_ptr<TQVIOHandler> ioHandler, const THttpOptions& http, const TProxyOptions& proxy,
                       std::string host, int port, TIPVersion ipVersion)
    : ioHandler_(std::move(ioHandler)),
      http_(http),
      proxy_(proxy),
      host_(std::move(host)),
      port_(port),
      scriptUrl_(Trim(http.Url)),
      ipVersion_(ipVersion),
      pools_(std::make_shared<THxConnectionPoolManager>(MaxIdle)) {
    if (!scriptUrl_.ends_with('/') && !scriptUrl_.ends_with(".php")) scriptUrl_ += '/';
}

TQVVioHttp::~TQVVioHttp() {
    CloseForGood();
    timer_ = {};
    lastTimer_ = {};
    reply_ = nullptr;
}

void TQVVioHttp::SetIPVersion(TIPVersion version) {
    if (open_) {
        SetError(Receiving, 0, "Cannot change TCP/IP version for the active connection");
        RaiseLastError();
    }
    ipVersion_ = version;
}

// --- Requests

std::string TQVVioHttp::ActionUrl(char action) const {
    std::string url = scriptUrl_ + "?a=" + action;
    if (action == 'c' || action == 't')
        url += Format("&s=%s&p=%d&id=%s", THxHttpParser::UrlEncode(host_), port_, sessionId_);
    return url + "&port=" + std::to_string(sessionPort_);
}

TQVVioHttp::TExchangePtr TQVVioHttp::Prepare(char action, int timeout, const TDeadline& deadline) {
    auto exchange = std::make_unique<TExchange>(*this, ActionUrl(action), action == 'x');
    TQVHttpWebRequest& request = exchange->Request;
    request.IPVersion = ipVersion_;
    request.ReadWriteTimeout = timeout;
    request.ContentType = "application/octet-stream";
    request.CachePolicy = clNoCacheNoStore;
    request.Credentials->UserName = http_.Username;
    request.Credentials->Password = http_.Password;
    request.Credentials->Token = http_.Token;
    request.Credentials->AuthenticationType = http_.AuthenticationType == atBasic ? watBasic : watBearerToken;
    request.Proxy->Address = proxy_.Hostname;
    request.Proxy->Port = proxy_.Port;
    request.Proxy->Credentials.UserName = proxy_.Username;
    request.Proxy->Credentials.Password = proxy_.Password;
    request.Proxy->SocksVersion = proxy_.SocksVersion;
    request.Proxy->UseSystemSettings = proxy_.UseSystemSettings;
    request.SSLOptions->IgnoreServerCertificateValidity = http_.TrustServerCertificate;
    request.SSLOptions->IgnoreServerCertificateConstraints = http_.TrustServerCertificate;
    request.SSLOptions->TrustServerCertificate = http_.TrustServerCertificate;
    request.IOHandler = ioHandler_;
    if (action != 'c') request.Pools = pools_;
    if (action != 'c' && action != 'l') request.MaximumAutomaticReconnections = 0;
    // The limit counts in milliseconds, the time-out of a request in seconds.
    if (!deadline.Never())
        request.AfterSendRequest = [deadline](auto& request) { request.CurrentConnection()->SetDeadline(deadline); };
    return exchange;
}

TQVVioHttp::TExchangePtr TQVVioHttp::Send(char action, int timeout, TByteView body, const TDeadline& deadline) {
    auto exchange = Prepare(action, timeout, deadline);
    if (!body.empty()) {
        exchange->Request.Method = rmPOST;
        exchange->Request.ContentLength = int64_t(body.size());
        exchange->Request.SendBlockSize = 0;
        exchange->Request.BorrowBytes(body);
    }
    exchange->Response = exchange->Request.GetResponse();
    CheckFlag(*exchange->Response);
    return exchange;
}

// --- Opening and closing

// A request on a thread of its own, for those that may last longer than anybody waits: in many
// scripts "c" does so as long as the connection.
class TQVVioHttp::TAside {
public:
    TAside(TQVVioHttp& tunnel, char action, int timeout) : exchange_(tunnel.Prepare(action, timeout)) {
        exchange_->Request.OnConnected = [this](auto&) { sent_.Set(); };
        thread_ = std::thread([this] {
            try {
                exchange_->Response = exchange_->Request.GetResponse();
                CheckFlag(*exchange_->Response);
            } catch (const std::exception& error) { reason_ = error.what(); }
            sent_.Set();
            finished_.Set();
        });
    }
    ~TAside() { Stop(); }

    void WaitUntilSent(const TDeadline& deadline) { sent_.WaitFor(deadline.Left()); }
    bool HasFinished(int milliseconds) { return finished_.WaitFor(milliseconds); }
    // Why it ended by itself, or was about to try again; empty when it was well, or still at work.
    std::string Stop() {
        if (!thread_.joinable()) return {};
        const bool hadFinished = HasFinished(0);
        exchange_->Request.Abort();
        thread_.join();
        const TQVHttpWebRequest& request = exchange_->Request;
        return hadFinished ? reason_ : request.StatusCode() >= 400 ? request.StatusDescription() : "";
    }

private:
    TExchangePtr exchange_;
    TEvent sent_, finished_;
    std::string reason_;
    std::thread thread_;
};

void TQVVioHttp::StartAnew() {
    // The timer's thread may itself connect, in the close event. It ends by itself then.
    if (timer_.get_id() == std::this_thread::get_id()) lastTimer_ = std::move(timer_);
    timer_ = {};
    reply_ = nullptr;
    dataWaiting_ = false;
    pendingError_.clear();
    sessionPort_ = 0;
    ended_.Reset();
    Reset();
    TBytes random = RandomBytes(8);
    sessionId_ = Format("%d_%d", Load<uint32_t>(&random[0]) % 1000000, Load<uint32_t>(&random[4]) % 1000000);
}

// Only "t" tells whether the connection is up. The limit holds for all requests together.
void TQVVioHttp::Connect() {
    if (open_) throw EAssertionFailed("The tunnel is open already");
    StartAnew();
    const int timeout = connectionTimeout_;
    const TDeadline deadline = TDeadline::After(timeout > 0 ? timeout * int64_t(1000) : -1);
    TAside connector(*this, 'c', timeout > 0 ? timeout : RequestTimeout);
    connector.WaitUntilSent(deadline);
    bool isUp = AskForPort(deadline);
    while (!isUp && !deadline.Passed() && !connector.HasFinished(PollPause)) isUp = AskForPort(deadline);
    const std::string reason = connector.Stop();
    // It may have come up with the last words of the connector.
    for (int last = 0; !isUp && last < 2; ++last) isUp = AskForPort(deadline);
    if (!isUp) {
        std::string message = "Cannot establish HTTP connection";
        if (!reason.empty()) message += ": " + reason;
        SetError(Receiving, 0, message);
        throw HttpException(message);
    }
    {
        std::lock_guard guard(exchangesLock_);
        if (ended_.WaitFor(0)) throw SocketException("Socket was aborted");
        open_ = true;
    }
    NoteActivity();
    timer_ = std::jthread([this](std::stop_token ended) { KeepAlive(ended); });
}

// False when the connection isn't up, or nobody says so in time.
bool TQVVioHttp::AskForPort(const TDeadline& deadline) try {
    if (deadline.Passed()) return false;
    auto exchange = Send('t', deadline.Never() ? RequestTimeout : Seconds(deadline.Left()), {}, deadline);
    std::string text = ReadUpTo(*exchange->Response, 64);
    size_t first = text.find('\n', 1), second = first == text.npos ? first : text.find('\n', first + 1);
    int64_t port = 0, lifetime = 0;
    if (second == text.npos || !TryToInt64(text.substr(0, first), port) ||
        !TryToInt64(text.substr(first + 1, second - first - 1), lifetime) || port != int(port))
        return false;
    int64_t receive = receiveTimeout_ < 1 ? 7 : receiveTimeout_.load();
    int64_t interval = lifetime > 2 * receive ? lifetime - receive : lifetime / 2;
    keepAliveInterval_ = int(std::clamp<int64_t>(interval, 1, INT32_MAX / 1000) * 1000);
    sessionPort_ = int(port);
    return true;
} catch (const std::exception&) { return false; }

void TQVVioHttp::CloseSocket() {
    bool wasOpen;
    {
        std::lock_guard guard(exchangesLock_);
        wasOpen = open_.exchange(false);
        ended_.Set();
        for (TExchange* exchange : exchanges_) exchange->Request.Abort();
    }
    timer_.request_stop();
    if (!wasOpen) return;
    try {
        const bool isSilent = lastSilence && GetTickCount() - lastSilence < 1000;
        TAside farewell(*this, 'x', 2);
        if (!farewell.HasFinished(isSilent ? 50 : 1000)) lastSilence = GetTickCount();
    } catch (const std::exception&) {
        // The script will notice that nothing comes any more.
    }
    pools_->Clear();
}

// --- Bytes

// What fails in the midst of a "w" or an "r" leaves the stream in doubt: it ends.
void TQVVioHttp::Fail(TDirection direction, const std::exception& error) {
    if (!open_) return;  // closed by somebody else, for reasons of his own
    NoteSilence(error);
    SetError(direction, 0, error.what());
    Close();
}

size_t TQVVioHttp::WriteNoWait(TByteView bytes) {
    if (!open_) return 0;
    ClearError(Sending);
    if (TakePendingError(Sending)) return 0;
    size_t sent = 0;
    try {
        while (sent < bytes.size()) {
            TByteView piece = bytes.subspan(sent, std::min(MaxPiece, bytes.size() - sent));
            Send('w', sendTimeout_ > 0 ? sendTimeout_ : receiveTimeout_, piece);
            sent += piece.size();
            NoteActivity();
        }
    } catch (const std::exception& error) { Fail(Sending, error); }
    return sent;
}

size_t TQVVioHttp::ReadNoWait(std::span<uint8_t> buffer) {
    if (!open_ || buffer.empty()) return 0;
    ClearError(Receiving);
    if (TakePendingError(Receiving)) return 0;
    try {
        if (!WaitForData(receiveTimeout_ > 0 ? int(std::min<int64_t>(receiveTimeout_ * int64_t(1000), INT32_MAX))
                                             : -1)) {
            SetError(Receiving, EAGAIN, "Connection timed out");
            return 0;
        }
        if (!open_) return 0;
        if (!reply_) {
            dataWaiting_ = false;
            reply_ = Send('r', receiveTimeout_);
            NoteActivity();
        }
        size_t count = reply_->Response->Read(buffer);
        ForgetFinishedReply();
        return count;
    } catch (const std::exception& error) { Fail(Receiving, error); }
    return 0;
}

// Its connection is free for the next request then.
void TQVVioHttp::ForgetFinishedReply() {
    try {
        if (reply_->Response->AtEnd()) reply_ = nullptr;
    } catch (const std::exception&) {
        // The bytes before are good: the next read tells.
    }
}

bool TQVVioHttp::WaitForData(int milliseconds) {
    if (reply_) {
        if (!reply_->Response->WaitForData(milliseconds)) return false;
        if (reply_->Response->HasMore()) return true;
        reply_ = nullptr;
    }
    return dataWaiting_ || (milliseconds != 0 && AskForData(milliseconds));
}

// "s" takes nothing out of the stream: it may fail and be sent again.
bool TQVVioHttp::AskForData(int milliseconds) {
    TDeadline limit = TDeadline::After(milliseconds);
    for (int failures = 0; open_;) {
        int wait = limit.Never() ? MaxWait * 1000 : std::clamp(limit.Left(), 1, MaxWait * 1000);
        uint64_t start = GetTickCount();
        try {
            auto exchange = Prepare('s', Seconds(wait), TDeadline::After(wait));
            exchange->Response = exchange->Request.GetResponse();
            if (SameText(ReadFlag(*exchange->Response), "OK:")) {
                NoteActivity();
                return dataWaiting_ = true;
            }
            failures = 0;
        } catch (const std::exception& error) {
            auto* socketError = dynamic_cast<const SocketException*>(&error);
            if (socketError && socketError->ErrorCode() == EAGAIN) failures = 0;
            else if (++failures == MaxFailures) Fail(Receiving, error);
        }
        if (limit.Passed()) return false;
        // A script that doesn't wait itself is asked at a decent pace.
        if (GetTickCount() - start < MinWait) ended_.WaitFor(MinWait);
    }
    return true;  // the next read tells what has happened
}

// --- Signs of life

bool TQVVioHttp::TakePendingError(TDirection direction) {
    std::lock_guard guard(timerLock_);
    if (pendingError_.empty()) return false;
    SetError(direction, 0, std::exchange(pendingError_, {}));
    return true;
}

void TQVVioHttp::KeepAlive(std::stop_token ended) {
    std::unique_lock guard(timerLock_);
    uint64_t wait = uint64_t(keepAliveInterval_) / 10 * 9;
    while (!ended.stop_requested()) {
        uint64_t idle = GetTickCount() - lastActivity_;
        if (idle < wait) {
            timerEnded_.wait_for(guard, ended, std::chrono::milliseconds(wait - idle), [] { return false; });
            continue;
        }
        guard.unlock();
        std::string failure;
        TExchangePtr exchange;
        try {
            exchange = Prepare('l', 30);
            exchange->Response = exchange->Request.GetResponse();
            CheckFlag(*exchange->Response);
        } catch (const std::exception& error) {
            if (exchange && exchange->Response) Fail(Receiving, error);  // the script has lost the connection
            else failure = error.what();
        }
        exchange = nullptr;
        NoteActivity();
        guard.lock();
        if (!failure.empty()) pendingError_ = failure;
    }
}

}  // namespace lumaris
