// The server's answer to a request: its head, and the body as it is read.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/TimeStamp.h"
#include "http/Credentials.h"
#include "http/Headers.h"
#include "http/HttpStatus.h"
#include "http/SecureConnection.h"

namespace lumaris {

enum THxRequestMethod { rmGET, rmHEAD, rmOPTIONS, rmPOST, rmPUT, rmDELETE, rmTRACE, rmCONNECT, rmPATCH };

// The connection that a request and its response work on, and the way for other threads to
// end that work.
class THttpExchange {
public:
    // Raises when the work was ended already; the connection is closed then.
    void Use(std::shared_ptr<THxSecureConnection> connection);
    std::shared_ptr<THxSecureConnection> Connection() const;
    std::shared_ptr<THxSecureConnection> Detach();  // it isn't closed from here any more
    void Close();                                   // closes and detaches

    // Ends what goes on now: waits are over at once, reads fail.
    void Cancel();
    THxCancellationToken Token;

private:
    mutable std::mutex lock_;
    std::shared_ptr<THxSecureConnection> connection_;
};

// One thread reads it; others may abort it.
class TQVHttpWebResponse {
public:
    explicit TQVHttpWebResponse(std::shared_ptr<THttpExchange> exchange) : exchange_(std::move(exchange)) {}
    // The connection returns to its pool when the next answer can follow on it. For that up
    // to 64 KB of the body are skipped, for a second at most.
    ~TQVHttpWebResponse();
    TQVHttpWebResponse(const TQVHttpWebResponse&) = delete;
    TQVHttpWebResponse& operator=(const TQVHttpWebResponse&) = delete;

    THxRequestMethod Method = rmGET;
    std::string ResponseUri;  // the address that answered
    THxVersion ProtocolVersion;
    int StatusCode = 0;
    std::string StatusDescription;
    THxWebResponseHeaderCollection Headers;  // with the trailers, once the body is read
    std::vector<std::string> Cookies;        // the pieces of the first Set-Cookie, attributes included
    int64_t ContentLength = -1;              // -1: up to the end of the connection. Of chunks, what came so far

    THxHttpStatusCode GetStatusCode() const { return ToHttpStatusCode(StatusCode); }
    std::string GetResponseHeader(std::string_view name) const;  // raises when it isn't there
    std::string ContentEncoding() const { return Headers.Get("Content-Encoding"); }
    std::string ContentType() const { return Headers.Get("Content-Type"); }
    std::string Server() const { return Headers.Get("Server"); }
    TDateTime LastModified() const;  // 0 without a date
    int RetryAfter() const;          // seconds; 0 without a number

    // Some bytes of the body, 0 at its end. Of a body with a length it waits for all that
    // fit; no read goes past the end of a chunk. A body that breaks off raises, once the
    // bytes before that are read.
    size_t Read(std::span<uint8_t> buffer);
    // Whether the body goes on: waits for as long as that is open.
    bool HasMore();
    // The same without waiting: true when the body is known to have ended.
    bool AtEnd();
    // True when there is something to read: more of the body, or its end.
    bool WaitForData(int milliseconds);

    // The rest of the body; raises when there is more than the limit.
    TBytes ReadAsBytes(size_t limit = INT32_MAX);
    std::string ReadAsString(size_t limit = INT32_MAX);
    // Answers can't be written to: false, and nothing is taken.
    bool Write(TByteView, size_t& written) { return written = 0, false; }
    int64_t ReadToStream(const std::function<void(TByteView)>& stream);

    // Follows each read with the length (-1: unknown) and the bytes read so far.
    std::function<void(int64_t total, int64_t done, bool& cancel)> OnReadData;

    bool IsSecure() const;
    void Abort() { exchange_->Cancel(); }

    // For whoever goes on with another protocol: the response lets go of the connection.
    // Its read buffer may hold the first bytes already.
    std::shared_ptr<THxSecureConnection> DetachConnection();

    // Reads the head of the answer to a request of this method; interim answers are skipped.
    void RetrieveHeaders(THxRequestMethod method);

private:
    enum class TBody { None, Length, Chunks, UntilClose, Broken };

    void Clear();
    void ReadHead(size_t& left);
    std::string ReadLine(size_t& left);
    bool HasSureLength() const;
    void ReadHeaderLines(size_t& left, bool trimmed);
    bool NextChunk();
    bool CanFollow();

    std::shared_ptr<THttpExchange> exchange_;
    std::shared_ptr<THxSecureConnection> connection_;
    TBody body_ = TBody::None;
    int64_t bytesRead_ = 0;
};

using THxHttpWebResponse = TQVHttpWebResponse;  // as THxHttpWebRequest

}  // namespace lumaris
