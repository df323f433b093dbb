#include "http/Response.h"

#include <charconv>

#include "base/Dates.h"
#include "base/Text.h"
#include "http/HttpText.h"

namespace lumaris {

namespace {

constexpr std::string_view InvalidLength = "Protocol error: message length is invalid";
constexpr std::string_view InvalidMessage = "Protocol error: message is invalid";
constexpr size_t MaxHead = 1 << 20;     // of all heads before an answer, and of a trailer
constexpr size_t MaxSkipped = 1 << 16;  // what is read of a body that nobody wants
constexpr size_t BufferSize = 32768;

// 0 for what isn't made of digits only; the largest number for all that are larger.
int64_t DigitsToInt(std::string_view text) {
    int64_t value = 0;
    if (text.empty() || text.find_first_not_of("0123456789") != text.npos) return 0;
    return TryToInt64(text, value) ? value : INT64_MAX;
}

int64_t ChunkSize(std::string_view line) {
    std::string_view text = Trim(line.substr(0, line.find(';')));
    uint64_t size = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), size, 16);
    if (error != std::errc() || end != text.data() + text.size() || size >> 62)
        throw EConvertError(Format("'%s' is not a valid integer value", text));
    return int64_t(size);
}

}  // namespace

// --- The exchange

void THttpExchange::Use(std::shared_ptr<THxSecureConnection> connection) {
    {
        std::lock_guard guard(lock_);
        connection_ = std::move(connection);
    }
    if (!Token.IsCancellationRequested()) return;
    Close();
    Token.ThrowIfCancellationRequested();
}

std::shared_ptr<THxSecureConnection> THttpExchange::Connection() const {
    std::lock_guard guard(lock_);
    return connection_;
}

std::shared_ptr<THxSecureConnection> THttpExchange::Detach() {
    std::lock_guard guard(lock_);
    return std::exchange(connection_, nullptr);
}

void THttpExchange::Close() {
    if (auto connection = Detach()) connection->Close();
}

void THttpExchange::Cancel() {
    Token.Cancel();
    if (auto connection = Connection()) connection->Close();
}

// --- The head

TQVHttpWebResponse::~TQVHttpWebResponse() {
    if (!connection_) return;
    try {
        bool canFollow = CanFollow();
        exchange_->Detach();
        if (canFollow) connection_->ReturnToPool();
        else connection_->Close();
    } catch (const std::exception&) {
        // The connection is closed when its last reference goes.
    }
}

void TQVHttpWebResponse::Clear() {
    StatusCode = 0;
    StatusDescription.clear();
    Headers.Clear();
    Cookies.clear();
    ContentLength = -1;
    bytesRead_ = 0;
    body_ = TBody::None;
}

void TQVHttpWebResponse::RetrieveHeaders(THxRequestMethod method) {
    Method = method;
    connection_ = exchange_->Connection();
    if (!connection_) exchange_->Token.ThrowIfCancellationRequested();
    connection_->ResetReadBuffer();
    size_t left = MaxHead;
    do {
        Clear();
        ReadHead(left);
    } while (StatusCode >= 100 && StatusCode < 200 && StatusCode != 101);

    if (const std::string* encodings = Headers.Find("Transfer-Encoding")) {
        body_ = THxHttpParser::IsValueInList("chunked", *encodings) ? TBody::Chunks : TBody::UntilClose;
        if (body_ == TBody::Chunks) ContentLength = 0;
    } else if (const std::string* length = Headers.Find("Content-Length")) {
        ContentLength = DigitsToInt(*length);
        body_ = TBody::Length;
    } else {
        body_ = TBody::UntilClose;
    }
    bool opensTunnel = method == rmCONNECT && (StatusCode == 0 || StatusCode / 100 == 2);
    if (method == rmHEAD || opensTunnel || StatusCode / 100 == 1 || StatusCode == 204 || StatusCode == 304)
        body_ = TBody::None;
}

// A length that isn't a number, or two that differ, may be another one to the server: then
// nobody knows where the next answer would begin.
bool TQVHttpWebResponse::HasSureLength() const {
    for (auto& [name, value] : Headers) {
        const bool isLength = SameText(name, "Content-Length");
        const bool isNumber = !value.empty() && value.find_first_not_of("0123456789") == value.npos;
        if (isLength && !(isNumber && DigitsToInt(value) == ContentLength)) return false;
    }
    return true;
}

void TQVHttpWebResponse::ReadHead(size_t& left) {
    std::string line = ReadLine(left);
    if (!SameText(line.substr(0, 5), "HTTP/")) throw HttpException("Unknown protocol");
    std::string_view rest = std::string_view(line).substr(5);
    bool hasCode = rest.find(' ') != rest.npos;
    ProtocolVersion = THxVersion::Parse(hasCode ? Trim(ExtractFirstWord(rest)) : "");
    if (rest.find(' ') != rest.npos) {
        int64_t code = DigitsToInt(ExtractFirstWord(rest));
        StatusCode = code > 999 ? 0 : int(code);
    }
    StatusDescription = rest;
    ReadHeaderLines(left, true);
    std::string cookie = Headers.Get("Set-Cookie");
    for (std::string_view piece : THxHttpParser::SplitValues(cookie, ';')) Cookies.emplace_back(piece);
}

// Unlike a connection's own lines, none comes from a connection that has ended.
std::string TQVHttpWebResponse::ReadLine(size_t& left) {
    std::string line = connection_->ReadLine(&exchange_->Token);
    if (line.empty() && !connection_->GetIsConnected()) connection_->RaiseLastError();
    if (line.size() + 2 > left) throw EError("Read string is too large to process");
    left -= line.size() + 2;
    return line;
}

void TQVHttpWebResponse::ReadHeaderLines(size_t& left, bool trimmed) {
    while (true) {
        std::string line = ReadLine(left);
        std::string_view text = trimmed ? Trim(line) : line;
        if (text.empty()) return;
        auto [name, value] = THxHttpParser::SplitHeader(text);
        Headers.Add(name, std::string(value));
    }
}

std::string TQVHttpWebResponse::GetResponseHeader(std::string_view name) const {
    const std::string* value = Headers.Find(name);
    if (!value) throw EError(Format("\"%s\" header field is not found", name));
    return *value;
}

TDateTime TQVHttpWebResponse::LastModified() const { return InternetDateToDateTime(Headers.Get("Last-Modified")); }

int TQVHttpWebResponse::RetryAfter() const {
    return int(std::min<int64_t>(DigitsToInt(Headers.Get("Retry-After")), INT32_MAX));
}

bool TQVHttpWebResponse::IsSecure() const { return connection_ && connection_->GetIsSecure(); }

// --- The body

// A chunk is its size in hexadecimal digits, perhaps with extensions behind a semicolon,
// a line end, the bytes and a line end. The size 0 ends the body; header lines and an empty
// one follow.
bool TQVHttpWebResponse::NextChunk() {
    body_ = TBody::Broken;  // until the chunk turns out to be good
    if (bytesRead_ > 0) {
        size_t held = connection_->BufferedCount();
        for (size_t before = held + 1; held < 2 && held != before;) {
            before = held;
            held = connection_->FillReadBuffer(2, -1);
        }
        uint8_t end[2];
        if (held < 2 || connection_->Read(end) < 2 || end[0] != '\r' || end[1] != '\n')
            throw HttpException(std::string(InvalidMessage));
    }
    size_t left = MaxHead;
    std::string line;
    try {
        line = ReadLine(left);
    } catch (const SocketException& error) {
        if (error.ErrorCode() != 0) throw;
    }
    if (line.empty()) throw HttpException(std::string(InvalidLength));
    int64_t size = ChunkSize(line);
    ContentLength += size;
    if (size == 0) ReadHeaderLines(left, false);
    body_ = size > 0 ? TBody::Chunks : TBody::None;
    return size > 0;
}

bool TQVHttpWebResponse::HasMore() {
    switch (body_) {
        case TBody::Length: return bytesRead_ < ContentLength;
        case TBody::Chunks: return bytesRead_ < ContentLength || NextChunk();
        case TBody::UntilClose: return connection_->FillReadBuffer(1, -1) > 0;
        case TBody::Broken: throw HttpException(std::string(InvalidMessage));
        case TBody::None: break;
    }
    return false;
}

bool TQVHttpWebResponse::AtEnd() {
    if (body_ == TBody::Chunks && bytesRead_ == ContentLength && connection_->WaitForData(0)) return !HasMore();
    return body_ == TBody::None || (body_ == TBody::Length && bytesRead_ == ContentLength);
}

bool TQVHttpWebResponse::WaitForData(int milliseconds) {
    return bytesRead_ < ContentLength || AtEnd() || connection_->WaitForData(milliseconds);
}

size_t TQVHttpWebResponse::Read(std::span<uint8_t> buffer) {
    bool untilClose = body_ == TBody::UntilClose;
    if (buffer.empty() || body_ == TBody::None || (!untilClose && !HasMore())) return 0;
    if (!untilClose)
        buffer = buffer.first(size_t(std::min<int64_t>(int64_t(buffer.size()), ContentLength - bytesRead_)));

    size_t count = 0;
    try {
        while (count < buffer.size() && (count == 0 || !untilClose || connection_->WaitForData(0))) {
            size_t more = connection_->ReadSome(buffer.subspan(count));
            if (more == 0) break;
            count += more;
        }
    } catch (const SocketException&) {
        if (count == 0) throw;  // otherwise the next read will
    }
    if (count == 0 && !untilClose) throw HttpException(std::string(InvalidLength));
    bytesRead_ += int64_t(count);
    bool cancel = false;
    if (OnReadData) OnReadData(ContentLength, bytesRead_, cancel);
    if (cancel) throw OperationCanceledException("Data reading canceled");
    return count;
}

int64_t TQVHttpWebResponse::ReadToStream(const std::function<void(TByteView)>& stream) {
    TBytes buffer(BufferSize);
    int64_t total = 0;
    while (size_t count = Read(buffer)) {
        stream(TByteView(buffer).first(count));
        total += int64_t(count);
    }
    return total;
}

TBytes TQVHttpWebResponse::ReadAsBytes(size_t limit) {
    TBytes bytes;
    ReadToStream([&](TByteView piece) {
        if (piece.size() > limit - bytes.size()) throw HttpException("Read string is too large to process");
        bytes.insert(bytes.end(), piece.begin(), piece.end());
    });
    return bytes;
}

std::string TQVHttpWebResponse::ReadAsString(size_t limit) { return TEncoding::UTF8().GetString(ReadAsBytes(limit)); }

// --- The end

std::shared_ptr<THxSecureConnection> TQVHttpWebResponse::DetachConnection() {
    exchange_->Detach();
    body_ = TBody::None;
    return std::exchange(connection_, nullptr);
}

// Whether another answer can follow this one on its connection.
bool TQVHttpWebResponse::CanFollow() {
    std::string connection = Headers.Get("Connection");
    bool keptAlive = ProtocolVersion.Major > 1 || (ProtocolVersion.Major == 1 && ProtocolVersion.Minor >= 1) ||
                     THxHttpParser::IsValueInList("keep-alive", connection);
    if (!connection_->IsPooled() || !keptAlive || THxHttpParser::IsValueInList("close", connection)) return false;
    if (StatusCode == 0 || StatusCode == 101 || body_ == TBody::UntilClose) return false;
    if (!Headers.Find("Transfer-Encoding") && !HasSureLength()) return false;
    if (body_ == TBody::Length && ContentLength - bytesRead_ > int64_t(MaxSkipped)) return false;

    connection_->SetDeadline(TDeadline::After(1000));
    OnReadData = nullptr;
    TBytes buffer(4096);
    for (size_t skipped = 0; skipped < MaxSkipped;) {
        size_t count = Read(buffer);
        if (count == 0) break;
        skipped += count;
    }
    connection_->SetDeadline({});
    return AtEnd();
}

}  // namespace lumaris
