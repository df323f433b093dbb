// The client's side of an HTTP exchange.
//
//     TQVHttpWebRequest request("http://server/list?from=1");
//     request.Headers.Add("X-Token", token);
//     std::string text = request.GetResponse()->ReadAsString();
//
// GetResponse follows redirects, tries again after gateway errors, and answers a Digest
// challenge. User name, password and cookies stay with the server that they are meant for:
// a redirect to another one goes without them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <type_traits>
#include <vector>

#include "http/ConnectionPool.h"
#include "http/HttpText.h"
#include "http/Response.h"

namespace lumaris {

enum THxRequestCacheLevel { clDefault, clNoCacheNoStore, clReload };

class TQVHttpWebRequest {
    // Refuses to be assigned while the request is executed. What `adjust` does comes first;
    // it may change the value.
    template <class T>
    class TSetting {
    public:
        using TAdjust = void (TQVHttpWebRequest::*)(T& value);
        explicit TSetting(TQVHttpWebRequest& request, T value = {}, TAdjust adjust = nullptr)
            : request_(request), adjust_(adjust), value_(std::move(value)) {}
        TSetting(const TSetting&) = delete;

        TSetting& operator=(T value) {
            if constexpr (std::is_arithmetic_v<T>)
                if (value == value_) return *this;
            if (this != request_.open_) request_.RefuseWhileExecuted();
            if (adjust_) (request_.*adjust_)(value);
            if constexpr (requires { value_.Assign(value); }) value_.Assign(value);
            else value_ = std::move(value);
            return *this;
        }
        operator const T&() const { return value_; }
        const T& operator*() const { return value_; }
        // To the parts of it, which may change at any time.
        T* operator->() { return &value_; }
        const T* operator->() const { return &value_; }

    private:
        friend class TQVHttpWebRequest;
        friend class THttpEngine;
        TQVHttpWebRequest& request_;
        TAdjust adjust_;
        T value_;
    };
    using TText = TSetting<std::string>;

public:
    using TEvent = std::function<void(TQVHttpWebRequest&)>;
    // Fills the buffer as far as it can; 0 at the end.
    using TBodySource = std::function<size_t(std::span<uint8_t>)>;

    explicit TQVHttpWebRequest(std::string_view url);
    ~TQVHttpWebRequest();
    TQVHttpWebRequest(const TQVHttpWebRequest&) = delete;
    TQVHttpWebRequest& operator=(const TQVHttpWebRequest&) = delete;

    TText RequestUri{*this, {}, &TQVHttpWebRequest::AdjustUri};
    TSetting<THxRequestMethod> Method{*this, rmGET};
    TSetting<THxVersion> ProtocolVersion{*this, {1, 1}};

    // Header lines. An empty text or a date of 0 sends none.
    TText Accept{*this};
    TSetting<THxRequestCacheLevel> CachePolicy{*this, clDefault};
    TText Connection{*this};  // with "keep-alive" or "close", as KeepAlive has it
    TText ContentType{*this};
    TSetting<std::vector<std::string>> Cookies{*this};  // "name=value"
    TSetting<TDateTime> Date{*this};
    TText Expect{*this};
    TText From{*this};
    TText Host{*this};  // of the address when empty
    TSetting<TDateTime> IfModifiedSince{*this};
    TText Range{*this};
    TText Referer{*this};
    TText TransferEncoding{*this, {}, &TQVHttpWebRequest::AdjustEncoding};
    TText Upgrade{*this};
    TText UserAgent{*this};
    THxWebRequestHeaderCollection Headers;  // all others

    // An empty password sends none. Assigning credentials leaves the token as it is.
    TSetting<THxNetworkCredential> Credentials{*this};
    TSetting<THxWebProxy> Proxy{*this};
    TSetting<TIPVersion> IPVersion{*this, ivIPv4};
    TSetting<TSSLOptions> SSLOptions{*this};
    std::shared_ptr<TQVIOHandler> IOHandler;  // does TLS; null: DefaultTlsHandler()
    // A TLS session to resume, in place of the one that the handler remembers.
    std::shared_ptr<const THxSSLSessionInfo> SessionInfo;
    // That of another request's connection. HttpException when it has none.
    void ReuseSessionFrom(const TQVHttpWebRequest& other);
    TSetting<bool> AsyncReading{*this, true};  // connections of a group are shared among equals in this

    TSetting<int> ReadWriteTimeout{*this, 15};  // seconds; 0: no limit. Also the longest Retry-After that is obeyed
    TSetting<int> MaximumAutomaticRedirections{*this, 50};
    TSetting<int> MaximumAutomaticReconnections{*this, 10};
    // These statuses are no failures. scUnknown stands for a connection that failed, too.
    TSetting<THxHttpStatusCodes> AllowedStatusCodes{*this};

    // With a group's name, connections are kept for later requests of the same group.
    TSetting<bool> KeepAlive{*this, true, &TQVHttpWebRequest::AdjustKeepAlive};
    TText ConnectionGroupName{*this};
    std::shared_ptr<THxConnectionPoolManager> Pools;  // null: those of the process

    // The body: ContentLength bytes of what is written here, or chunks until the source
    // ends.
    TSetting<int64_t> ContentLength{*this, -1};
    TSetting<bool> SendChunked{*this, false, &TQVHttpWebRequest::AdjustChunked};
    TSetting<TBodySource> RequestStream{*this};
    TSetting<int> SendBlockSize{*this, 16384};  // of one write; 0: no limit
    void WriteBytes(TByteView bytes);
    void WriteStream(const TBodySource& stream);  // in place of what was written
    // Lines of "name=value".
    void WriteForm(const std::vector<std::string>& lines, const TEncoding& encoding = TEncoding::UTF8());
    // The bytes aren't copied: they must live as long as the request is executed.
    void BorrowBytes(TByteView bytes);
    TByteView GetRequestBody() const;

    // Sends the request. The response stands at the start of its body. Raises HttpException
    // with the status for one that is a failure, SocketException when there was no answer,
    // and OperationCanceledException after Abort or a cancelled token.
    std::unique_ptr<TQVHttpWebResponse> GetResponse(THxCancellationToken* token = nullptr);
    // Makes the request new: also closes the connection of a response that is still read.
    void Disconnect();
    // From any thread, and for good.
    void Abort();

    // Of the last GetResponse that failed; 0 otherwise.
    int StatusCode() const { return statusCode_; }
    THxHttpStatusCode GetStatusCode() const { return ToHttpStatusCode(statusCode_); }
    const std::string& StatusDescription() const { return statusDescription_; }
    bool IsSecure() const;
    // The connection at work, from the first attempt on; null without one.
    std::shared_ptr<THxSecureConnection> CurrentConnection() const;

    // All on the thread of GetResponse.
    TEvent BeforeSendRequest;     // each attempt begins
    TEvent AfterSendRequest;      // head and body are sent
    TEvent AfterRetrieveHeaders;  // the answer's head is read
    TEvent OnConnected;           // the request is sent; once more at the end, also of a failure
    // After each 401 of the request's own server that Credentials can't answer: sets others, which
    // may be assigned here, or raises.
    TEvent OnAuthenticationNeeded;
    std::function<void(int64_t offset, int64_t count, bool& cancel)> BeforeSendData;

private:
    friend class THttpEngine;

    void RefuseWhileExecuted() const;
    void AdjustUri(std::string& value);
    void AdjustEncoding(std::string& value);
    void AdjustKeepAlive(bool& value);
    void AdjustChunked(bool& value);
    void AlignConnection(bool keepAlive);
    void RefuseWhenChunked() const;

    // Where a request goes.
    struct TTarget {
        explicit TTarget(std::string_view address);
        bool IsSecure() const;  // https: or wss:
        TUrl Url;
        int Port;
    };
    // The header lines of the request, or of the one that asks a proxy for a tunnel.
    std::string HeaderLines(const TTarget& target, bool toProxy);
    std::string Head(const TTarget& target, THxRequestMethod method, bool toProxy);

    const void* open_ = nullptr;               // the setting that the present event may assign
    std::string address_;                      // RequestUri, or where redirects led
    bool foreign_ = false;                     // that is another server, which gets no credentials
    std::vector<std::string> foreignCookies_;  // but its own cookies
    TBytes body_;
    TByteView borrowedBody_;
    int statusCode_ = 0;
    std::string statusDescription_;

    mutable std::mutex lock_;
    std::shared_ptr<THttpExchange> exchange_;
    bool aborted_ = false;
};

using THxHttpWebRequest = TQVHttpWebRequest;  // the name that secure communication knows it by

}  // namespace lumaris
