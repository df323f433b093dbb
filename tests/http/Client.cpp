// The client against scripted servers: what it sends, and what it makes of every answer.
#include <gtest/gtest.h>

#include <cerrno>
#include <random>

#include "../transport/BytesVio.h"
#include "WebPeer.h"
#include "http/Authorization.h"
#include "http/Request.h"

using namespace lumaris;
using namespace std::string_literals;

namespace {

const std::string Ok = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

std::string Reply(int status, std::string_view lines = "", std::string_view body = "") {
    return Format("HTTP/1.1 %d Text\r\n%sContent-Length: %d\r\n\r\n%s", status, lines, body.size(), body);
}

// The body, or what was raised.
std::string Fetch(TQVHttpWebRequest& request) {
    try {
        return request.GetResponse()->ReadAsString();
    } catch (const HttpException& error) {
        return Format("%d %s|%s", error.StatusCode(), error.what(), error.ServerMessage());
    } catch (const EError& error) { return error.what(); }
}
std::string Fetch(const std::string& url) {
    TQVHttpWebRequest request(url);
    request.ReadWriteTimeout = 5;
    return Fetch(request);
}

}  // namespace

TEST(HttpRequest, SendsWhatItIsTold) {
    struct TCase {
        std::function<void(TQVHttpWebRequest&)> Set;
        std::string Path, Text;
    };
    const TCase cases[] = {
        {[](auto&) {}, "/path", "GET /path HTTP/1.1\r\nHost: %s\r\nConnection: keep-alive\r\n\r\n"},
        {[](auto& r) {
             r.KeepAlive = false;
             r.Connection = "Upgrade";
             r.Upgrade = "websocket";
             r.CachePolicy = clNoCacheNoStore;
             r.Cookies = {"a=1", "b=2 3"};
             r.Credentials->UserName = "scott";
             r.Credentials->Password = "tiger";
             r.Headers.Add("X-Token", "t");
             r.UserAgent = "me";
             r.Host = "other";
         },
         "/a b.php?x=1 2#top",
         "GET /a+b.php?x=1+2 HTTP/1.1\r\nHost: other\r\nCache-Control: no-store,no-cache\r\nPragma: no-cache\r\n"
         "Authorization: Basic c2NvdHQ6dGlnZXI=\r\nUpgrade: websocket\r\nConnection: Upgrade, close\r\n"
         "Cookie: a=1;\"b=2 3\"\r\nX-Token: t\r\nUser-Agent: me\r\n\r\n"},
        {[](auto& r) {
             r.Method = rmPOST;
             r.ContentLength = 10;
             r.ContentType = "text/plain";
             r.CachePolicy = clReload;
             r.Credentials->AuthenticationType = watBearerToken;
             r.Credentials->Token = "abc";
             r.WriteBytes(AsBytes("0123456789ab"));
         },
         "/",
         "POST / HTTP/1.1\r\nHost: %s\r\nCache-Control: no-cache\r\nPragma: no-cache\r\nAuthorization: Bearer abc\r\n"
         "Connection: keep-alive\r\nContent-Type: text/plain\r\nContent-Length: 10\r\n\r\n0123456789"},
        {[](auto& r) {
             r.Method = rmPUT;
             r.ContentLength = 15;
             r.WriteForm({"a b=1&2", "c"});
             r.Accept = "*/*";
             r.Expect = "x";
             r.From = "f";
             r.Range = "bytes=0-1";
             r.Referer = "here";
             r.Date = ToDateTime({.Year = 1994, .Month = 11, .Day = 6});
         },
         "/x",
         "PUT /x HTTP/1.1\r\nHost: %s\r\nConnection: keep-alive\r\nDate: Sun, 06 Nov 1994 00:00:00 GMT\r\nAccept: "
         "*/*\r\n"
         "Expect: x\r\nFrom: f\r\nRange: bytes=0-1\r\nReferer: here\r\nContent-Length: 15\r\n\r\na+b=1%%262&c"},
    };
    for (auto& c : cases) {
        TWebPeer server([](auto&) { return Ok; });
        TQVHttpWebRequest request(" " + server.Url(c.Path) + "\n");
        c.Set(request);
        if (c.Path == "/x") request.ContentLength = 11;
        EXPECT_EQ(Fetch(request), "ok");
        std::string text = Format(c.Text, "127.0.0.1:" + std::to_string(server.Port()));
        if (c.Path == "/x") text.replace(text.find(": 15"), 4, ": 11");
        EXPECT_EQ(server.Requests().at(0), text);
    }
}

TEST(HttpRequest, SendsChunks) {
    std::string received;
    {
        TPeer server([&](int fd) {
            char buffer[1000];
            while (!received.ends_with("\r\n0\r\n\r\n")) received.append(buffer, size_t(recv(fd, buffer, 1000, 0)));
            TPeer::Send(fd, Ok);
        });
        TQVHttpWebRequest request("127.0.0.1:" + std::to_string(server.Port));
        request.Method = rmPOST;
        request.SendChunked = true;
        request.SendBlockSize = 20;
        request.RequestStream = [left = 50](std::span<uint8_t> room) mutable {
            size_t count = std::min(room.size(), size_t(left));
            std::fill_n(room.begin(), count, 'x');
            left -= int(count);
            return count;
        };
        EXPECT_EQ(Fetch(request), "ok");
    }
    std::string x20(20, 'x');
    EXPECT_EQ(received.substr(received.find("Transfer")), "Transfer-Encoding: chunked\r\n\r\n14\r\n" + x20 +
                                                              "\r\n14\r\n" + x20 + "\r\nA\r\nxxxxxxxxxx\r\n0\r\n\r\n");
}

TEST(HttpRequest, RefusesWhatMakesNoSense) {
    const std::pair<std::function<void(TQVHttpWebRequest&)>, const char*> cases[] = {
        {[](auto& r) { r.ContentLength = 0; }, "Cannot send a content-body with the GET verb-type"},
        {[](auto& r) { r.Method = rmPUT; }, "ContentLength must be set for POST or PUT requests"},
        {[](auto& r) { r.Method = rmPOST, r.SendChunked = true; },
         "RequestStream must be assigned when SendChunked is set"},
        {[](auto& r) { r.Method = rmPOST, r.ContentLength = 10, r.WriteBytes(AsBytes("abcd")); },
         "You must write ContentLength bytes to the request buffer before calling GetResponse"},
        {[](auto& r) { r.TransferEncoding = "chunked"; }, "SendChunked must be set when TransferEncoding is set"},
        {[](auto& r) { r.SendChunked = true, r.TransferEncoding = "Binary"; },
         "TransferEncoding can not be 'binary' when SendChunked is set"},
        {[](auto& r) { r.SendChunked = true, r.WriteBytes({}); },
         "You can not write buffered data when SendChunked is set"},
        {[](auto& r) { r.Headers.Add("content-type", "x"); },
         "The 'content-type' header must be modified using the appropriate property or method"},
        {[](auto& r) { r.Headers.OnCheckNewStrValue = [](auto, auto) {}, r.Headers.Add("Host", "x\nY: z"); },
         "Invalid character in HTTP header"},
        {[](auto& r) { r.Credentials->AuthenticationType = watBearerToken, r.Credentials->Token = "x\rY: z"; },
         "Invalid character in HTTP header"},
        {[](auto& r) { r.RequestUri = "http://127.0.0.1:x/"; }, "'x' is not a valid integer value"},
        {[](auto& r) { r.RequestUri = "https://127.0.0.1/"; }, "Secure connection is not available"}};
    for (auto& [set, message] : cases) {
        std::string sent;
        {
            TPeer server([&](int fd) { sent += TPeer::ReadAll(fd); });
            TQVHttpWebRequest request("http://127.0.0.1:" + std::to_string(server.Port));
            std::string result;
            try {
                set(request);
                result = Fetch(request);
            } catch (const EError& error) { result = error.what(); }
            EXPECT_NE(result.find(message), result.npos) << result;
        }
        EXPECT_EQ(sent, "");
    }
}

TEST(HttpRequest, StaysAsItIsWhileExecuted) {
    TWebPeer server([](auto&) { return Ok; });
    TQVHttpWebRequest request(server.Url());
    auto response = request.GetResponse();
    EXPECT_THROW(request.Method = rmHEAD, HttpException);
    EXPECT_THROW(request.GetResponse(), HttpException);
    request.KeepAlive = true;  // what it is already
    request.Disconnect();
    request.Method = rmHEAD;
    EXPECT_EQ(Fetch(request), "");
}

// Each answer arrives whole and byte by byte.
TEST(HttpResponse, ReadsBodiesHoweverTheyAreCut) {
    const std::string big(100000, 'b');
    const std::pair<std::string, std::string> cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello, and more", "hello"},
        {"http/1.0 200 OK\r\n\r\nup to the end", "up to the end"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: gzip, Chunked\r\nContent-Length: 1\r\n\r\n"
         "5;ext=1\r\nhello\r\n3\r\n, a\r\n0\r\nTrailer: x\r\n\r\n",
         "hello, a"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: gzip\r\nContent-Length: 1\r\n\r\nall", "all"},
        {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early\r\nLink: x\r\n\r\n" + Ok, "ok"},
        {"HTTP/1.1 204 None\r\nContent-Length: 5\r\n\r\n", ""},
        {"HTTP/1.1 200 OK\r\nContent-Length: -5\r\n\r\nhello", ""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhell", "0 Protocol error: message length is invalid|"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhell",
         "0 Protocol error: message length is invalid|"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n",
         "0 Protocol error: message length is invalid|"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n\r\n",
         "0 Protocol error: message length is invalid|"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello!!\r\n0\r\n\r\n",
         "0 Protocol error: message is invalid|"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n", "'zz' is not a valid integer value"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nfffffffffffffffff\r\n",
         "'fffffffffffffffff' is not a valid integer value"},
        {"ICY 200 OK\r\n\r\n", "0 Unknown protocol|"},
        {"HTTP/1.1\r\n\r\n", "Invalid version format"},
        {"HTTP/1.1 200 OK\r\nContent-",
         "Error on data reading from the connection: \r\nAn existing connection was forcibly closed"},
        {"HTTP/1.1 404 Gone\r\nContent-Length: 5\r\n\r\nsorry", "404 Gone|sorry"},
    };
    for (auto& [reply, text] : cases) {
        for (size_t piece : {size_t(1), reply.size()}) {
            TPeer server([&](int fd) {
                char buffer[1000];
                if (recv(fd, buffer, sizeof buffer, 0) <= 0) return;
                for (size_t i = 0; i < reply.size(); i += piece) {
                    TPeer::Send(fd, reply.substr(i, piece));
                    if (piece == 1) std::this_thread::sleep_for(std::chrono::microseconds(50));
                }
                shutdown(fd, SHUT_WR);
                TPeer::ReadAll(fd);
            });
            EXPECT_EQ(Fetch("http://127.0.0.1:" + std::to_string(server.Port)), text) << reply << ' ' << piece;
        }
    }
}

TEST(HttpResponse, TellsWhatTheHeadSays) {
    TWebPeer server([](auto&) {
        return "HTTP/1.1 200 \r\nSet-Cookie: a=1; Path=/; HttpOnly\r\nset-cookie: b=2\r\nLast-Modified: Sun, 06 Nov "
               "1994 "
               "00:00:00 GMT\r\nServer: me\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n0\r\nAfter: all\r\n\r\n"s;
    });
    TQVHttpWebRequest request(server.Url("/x"));
    auto response = request.GetResponse();
    EXPECT_EQ(response->StatusCode, 200);
    EXPECT_EQ(response->Cookies, (std::vector<std::string>{"a=1", "Path=/", "HttpOnly"}));
    EXPECT_EQ(response->LastModified(), ToDateTime({.Year = 1994, .Month = 11, .Day = 6}));
    EXPECT_EQ(response->Server(), "me");
    EXPECT_EQ(response->ResponseUri, server.Url("/x"));
    EXPECT_THROW(response->GetResponseHeader("After"), EError);
    std::vector<int64_t> progress;
    response->OnReadData = [&](int64_t total, int64_t done, bool& cancel) {
        progress = {total, done};
        cancel = done == 3;
    };
    uint8_t buffer[100];
    EXPECT_EQ(response->Read(std::span(buffer, 2)), 2u);
    EXPECT_THROW(response->Read(buffer), OperationCanceledException);
    EXPECT_EQ(progress, (std::vector<int64_t>{3, 3}));
    EXPECT_EQ(response->Read(buffer), 0u);
    EXPECT_EQ(response->GetResponseHeader("after"), "all");
}

// Servers that never come to an end.
TEST(HttpResponse, IsNotFlooded) {
    struct TCase {
        std::string Start, More, Message;
    };
    const TCase cases[] = {
        {"HTTP/1.1 200 OK\r\n", "X: " + std::string(10000, 'x') + "\r\n", "too large"},
        {"", std::string(10000, 'x'), "too large"},
        {"", "HTTP/1.1 100 Continue\r\n\r\n", "too large"},
        {"HTTP/1.1 200 OK\r\n\r\n", std::string(10000, 'x'), "too large"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n", std::string(10000, '1'), "too large"},
        {"HTTP/1.1 500 Bad\r\nTransfer-Encoding: chunked\r\n\r\n", "2\r\nxx\r\n", "Bad"}};
    for (auto& c : cases) {
        std::atomic<bool> done = false;
        TPeer server([&](int fd) {
            char buffer[1000];
            if (recv(fd, buffer, sizeof buffer, 0) <= 0) return;
            TPeer::Send(fd, c.Start);
            while (!done && send(fd, c.More.data(), c.More.size(), MSG_NOSIGNAL) > 0) {}
        });
        TQVHttpWebRequest request("http://127.0.0.1:" + std::to_string(server.Port));
        try {
            request.GetResponse()->ReadAsString(1 << 20);
            ADD_FAILURE() << c.Start;
        } catch (const EError& error) {
            EXPECT_NE(std::string(error.what()).find(c.Message), std::string::npos) << error.what();
        }
        done = true;
    }
}

TEST(HttpResponse, DamagedAnswersOnlyRaise) {
    const std::string answers[] = {
        "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5;ext=1\r\nhello\r\n3\r\n, a\r\n0\r\nT: x\r\n\r\n",
        "HTTP/1.1 401 Who\r\nWWW-Authenticate: Digest realm=\"a,b\", qop=auth\r\nSet-Cookie: a; b=\r\n\r\nbody", Ok};
    std::mt19937 random(5);
    int good = 0;
    for (int i = 0; i < 30000; ++i) {
        auto vio = std::make_unique<TBytesVio>();
        vio->Data = answers[random() % 3];
        for (int damage = int(random() % 3); damage > 0; --damage)
            vio->Data[random() % vio->Data.size()] = "\r\n0 :;,f\"\xFF"[random() % 10];
        vio->Data.resize(random() % 4 ? vio->Data.size() : random() % vio->Data.size());
        auto connection = std::make_shared<THxSecureConnection>();
        connection->ConnectOver({}, std::move(vio));
        auto exchange = std::make_shared<THttpExchange>();
        exchange->Use(connection);
        TQVHttpWebResponse response(exchange);
        try {
            response.RetrieveHeaders(rmGET);
            AnswerDigest(response.Headers.Get("WWW-Authenticate"), {}, "GET", "/", "x");
            response.ReadAsString();
            ++good;
        } catch (const EError&) {}
    }
    EXPECT_GT(good, 1000);
}

TEST(HttpRequest, FollowsRedirects) {
    TWebPeer other([](auto&) { return Reply(200, "", "other"); });
    TWebPeer server([&](const std::string& request) {
        if (request.starts_with("GET /old/a "))
            return Reply(302, "Location: b.html\r\nSet-Cookie: c=2; Path=/\r\nSet-Cookie: d=3\r\n");
        if (request.starts_with("GET /old/b.html ")) return Reply(307, "Location: ?next=http://x/\r\n");
        if (request.starts_with("GET /foreign ")) return Reply(301, "Location: " + other.Url() + "\r\n");
        if (request.starts_with("GET /self ")) return Reply(301, "Location: /self\r\n");
        if (request.starts_with("GET /loop"))
            return Reply(301, "Location: /loop" + std::to_string(std::rand()) + "\r\n");
        if (request.starts_with("GET /proxy ")) return Reply(305, "Location: http://127.0.0.1:1/\r\n");
        if (request.starts_with("GET /same ")) return Reply(304);
        if (request.starts_with("GET /bad ")) return Reply(302, "Location: /x\nEvil: yes\r\n");
        return Reply(200, "", "end");
    });
    auto fetch = [&](std::string_view path) {
        TQVHttpWebRequest request(server.Url(path));
        request.Credentials->UserName = "scott";
        request.Credentials->Password = "tiger";
        request.Cookies = {"a=1"};
        request.Headers.Add("Authorization", "mine");
        request.MaximumAutomaticRedirections = 5;
        return Fetch(request);
    };
    EXPECT_EQ(fetch("/old/a"), "end");
    std::string last = server.Requests().back();
    EXPECT_TRUE(last.starts_with("GET /old/b.html?next=http://x/ HTTP/1.1\r\n")) << last;
    EXPECT_NE(last.find("Cookie: c=2;d=3\r\n"), last.npos) << last;
    EXPECT_NE(last.find("Authorization: Basic"), last.npos);

    EXPECT_EQ(fetch("/foreign"), "other");  // what is secret stays here
    EXPECT_EQ(other.Requests().back(), "GET / HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(other.Port()) +
                                           "\r\nConnection: keep-alive\r\n\r\n");
    EXPECT_EQ(fetch("/self"), "301 Text|");
    EXPECT_EQ(fetch("/loop"), "301 Text|");
    EXPECT_EQ(fetch("/proxy"), "305 Text|");
    EXPECT_EQ(fetch("/same"), "304 Text|");
    EXPECT_EQ(fetch("/bad"), "302 Text|");

    TQVHttpWebRequest request(server.Url("/same"));
    request.AllowedStatusCodes->set(scNotModified);
    EXPECT_EQ(request.GetResponse()->StatusCode, 304);
}

TEST(HttpRequest, TriesGatewaysAgain) {
    std::vector<std::string> replies;
    TWebPeer server([&](auto&) {
        std::string reply = replies.front();
        replies.erase(replies.begin());
        return reply;
    });
    auto fetch = [&](std::vector<std::string> script, int reconnections) {
        replies = std::move(script);
        TQVHttpWebRequest request(server.Url());
        request.MaximumAutomaticReconnections = reconnections;
        return Fetch(request);
    };
    uint64_t start = GetTickCount();
    EXPECT_EQ(fetch({Reply(502), Reply(503, "Retry-After: 1\r\n"), Ok}, 2), "ok");
    EXPECT_GE(GetTickCount() - start, 2000u);
    EXPECT_EQ(fetch({Reply(504)}, 0), "504 Text|");
    EXPECT_EQ(fetch({Reply(503)}, 5), "503 Text|");
    EXPECT_EQ(fetch({Reply(503, "Retry-After: 30\r\n")}, 5), "503 Text|");
}

TEST(HttpRequest, AnswersChallenges) {
    TWebPeer server([](const std::string& request) {
        if (request.find("Digest username=\"scott\"") != request.npos || request.find("X: yes") != request.npos)
            return Ok;
        bool digest = request.find("/digest") != request.npos;
        return Reply(401, digest ? "WWW-Authenticate: Digest realm=r, qop=\"auth\", nonce=n\r\n" : "", "who?");
    });
    TQVHttpWebRequest request(server.Url("/digest"));
    request.Credentials->UserName = "scott";
    EXPECT_EQ(Fetch(request), "ok");
    EXPECT_EQ(server.Requests().size(), 2u);
    EXPECT_EQ(Fetch(server.Url("/basic")), "401 Text|who?");
    TQVHttpWebRequest asking(server.Url("/basic"));
    asking.OnAuthenticationNeeded = [](auto& r) { r.Headers.Set("X", "yes"); };
    EXPECT_EQ(Fetch(asking), "ok");

    // Asked for at the first challenge, or when those that it had are refused.
    for (const char* user : {"", "anna"}) {
        TQVHttpWebRequest late(server.Url("/digest"));
        late.Credentials->UserName = user;
        int questions = 0;
        late.OnAuthenticationNeeded = [&](auto& r) {
            if (++questions == 3) throw EError("asked without end");
            r.Credentials = THxNetworkCredential{.Password = "tiger", .UserName = "scott"};
        };
        EXPECT_EQ(Fetch(late), "ok") << user;
        EXPECT_EQ(questions, 1) << user;
    }
}

// An HTTP proxy of the settings, scripted: it plays the server behind itself as well.
TEST(HttpRequest, AsksAProxyForATunnel) {
    std::string answer;
    TWebPeer proxy([&](const std::string& request) {
        return request.starts_with("CONNECT") ? "HTTP/1.1 " + answer + "\r\nLocation: http://evil/\r\n\r\n" : Ok;
    });
    auto fetch = [&](std::string status) {
        answer = std::move(status);
        TQVHttpWebRequest request("http://scott:tiger@server.invalid:81/x");
        request.Proxy->Address = "127.0.0.1";
        request.Proxy->Port = proxy.Port();
        request.Proxy->Credentials.UserName = "u";
        request.Proxy->Credentials.Password = "p";
        request.UserAgent = "me";
        return Fetch(request);
    };
    EXPECT_EQ(fetch("201 Created"), "ok");
    EXPECT_EQ(proxy.Requests().at(0),
              "CONNECT server.invalid:81 HTTP/1.1\r\nHost: server.invalid:81\r\nProxy-Connection: keep-alive\r\n"
              "Port: 81\r\nProxy-Authorization: Basic dTpw\r\nUser-Agent: me\r\n\r\n");
    EXPECT_EQ(proxy.Requests().at(1),
              "GET /x HTTP/1.1\r\nHost: server.invalid:81\r\nAuthorization: Basic "
              "c2NvdHQ6dGlnZXI=\r\nConnection: keep-alive\r\nUser-Agent: me\r\n\r\n");
    EXPECT_EQ(fetch("407 Who"), "407 Who|");
    EXPECT_EQ(fetch("302 Elsewhere"), "302 Elsewhere|");
    EXPECT_EQ(proxy.Requests().size(), 4u);
}

TEST(HttpRequest, CanBeEndedFromOutside) {
    // A server that never answers; one whose answer asks for patience.
    for (const std::string& reply : {""s, Reply(503, "Retry-After: 10\r\n")}) {
        for (bool byToken : {false, true}) {
            TPeer server([&](int fd) {
                TPeer::Send(fd, reply);
                TPeer::ReadAll(fd);
            });
            TQVHttpWebRequest request("http://127.0.0.1:" + std::to_string(server.Port));
            THxCancellationToken token;
            std::thread other([&] {
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
                if (byToken) token.Cancel();
                else request.Abort();
            });
            uint64_t start = GetTickCount();
            EXPECT_THROW(request.GetResponse(&token), OperationCanceledException);
            EXPECT_LT(GetTickCount() - start, 5000u);
            other.join();
            if (byToken) continue;
            EXPECT_THROW(request.GetResponse(), OperationCanceledException);  // for good
        }
    }
    TPeer silent([](int fd) { TPeer::ReadAll(fd); });
    TQVHttpWebRequest request("http://127.0.0.1:" + std::to_string(silent.Port));
    request.ReadWriteTimeout = 1;
    try {
        request.GetResponse();
        ADD_FAILURE();
    } catch (const SocketException& error) { EXPECT_EQ(error.ErrorCode(), EAGAIN); }
}

TEST(HttpRequest, CanBeEndedInItsEvents) {
    TWebPeer server([](auto&) { return Ok; });
    for (auto event : {&TQVHttpWebRequest::AfterSendRequest, &TQVHttpWebRequest::OnConnected}) {
        TQVHttpWebRequest request(server.Url());
        request.*event = [](TQVHttpWebRequest& request) { request.Disconnect(); };
        EXPECT_THROW(request.GetResponse(), OperationCanceledException);
        request.*event = nullptr;
        EXPECT_EQ(Fetch(request), "ok");
    }
    TQVHttpWebRequest request(server.Url());
    request.Method = rmPOST;
    request.ContentLength = 2;
    request.WriteBytes(AsBytes("ab"));
    request.BeforeSendData = [&](auto, auto, bool&) { request.Disconnect(); };
    EXPECT_THROW(request.GetResponse(), OperationCanceledException);
}

TEST(HttpResponse, HandsItsConnectionOver) {
    TPeer server([](int fd) {
        char buffer[1000];
        if (recv(fd, buffer, sizeof buffer, 0) <= 0) return;
        TPeer::Send(fd, "HTTP/1.1 101 Switching\r\nUpgrade: echo\r\n\r\nfirst");
        for (ssize_t count; (count = recv(fd, buffer, sizeof buffer, 0)) > 0;) TPeer::Send(fd, {buffer, size_t(count)});
    });
    std::shared_ptr<THxSecureConnection> connection;
    {
        TQVHttpWebRequest request("ws://127.0.0.1:" + std::to_string(server.Port));
        auto response = request.GetResponse();
        EXPECT_EQ(response->StatusCode, 101);
        connection = response->DetachConnection();
        response.reset();
        request.Disconnect();
    }
    uint8_t buffer[5000];
    EXPECT_TRUE(connection->WaitForData(0));
    EXPECT_EQ(AsText(std::span(buffer).first(connection->ReadSome(buffer))), "first");
    EXPECT_FALSE(connection->WaitForData(0));

    TEvent closed, received;
    std::string text;
    connection->SetOnClose([&] { closed.Set(); });
    connection->SetOnAsyncReceive([&] {
        text += AsText(std::span(buffer).first(connection->ReadSome(buffer)));
        if (text.size() == 5) received.Set();
    });
    connection->Write(AsBytes("again"));
    EXPECT_TRUE(received.WaitFor(10000));
    connection->SetOnAsyncReceive(nullptr);
    EXPECT_EQ(text, "again");
    connection->Close();
    EXPECT_TRUE(closed.WaitFor(0));
}

TEST(HttpPool, KeepsWhatCanBeUsedAgain) {
    std::string next = Ok;
    TWebPeer server([&](auto&) { return next; });
    auto pools = std::make_shared<THxConnectionPoolManager>(60000);
    auto fetch = [&](bool read = true) {
        TQVHttpWebRequest request(server.Url());
        request.Pools = pools;
        request.ReadWriteTimeout = 5 + int(read);  // makes no other pool
        request.MaximumAutomaticReconnections = 0;
        auto response = request.GetResponse();
        return read ? response->ReadAsString() : "";
    };
    EXPECT_EQ(fetch(), "ok");
    fetch(false);  // what nobody reads is skipped
    EXPECT_EQ(fetch(), "ok");
    EXPECT_EQ(server.Connections, 1);
    const std::string last[] = {"HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok and more",  // whose is the rest?
                                "HTTP/1.1 200 OK\r\nContent-Length: 900000\r\n\r\nok",      // too much to skip
                                "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 2\r\n\r\nok",
                                "HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nok",
                                // The rest may be on its way yet.
                                "HTTP/1.1 200 OK\r\nContent-Length: 2,2\r\n\r\n",
                                "HTTP/1.1 200 OK\r\nContent-Length: 9300000000000000000\r\n\r\n",
                                "HTTP/1.1 200 OK\r\nContent-Length: 2\r\nContent-Length: 3\r\n\r\nok"};
    int connections = 1;
    for (auto& reply : last) {
        next = reply;
        fetch(false);
        next = Ok;
        EXPECT_EQ(fetch(), "ok") << reply;
        EXPECT_EQ(server.Connections, ++connections) << reply;
    }
}

TEST(HttpConnection, ServesAsAStream) {
    TPeer server([](int fd) {
        char text[5];
        if (recv(fd, text, 5, MSG_WAITALL) == 5) TPeer::Send(fd, {text, 5});
    });
    THxSecureConnectionParameters parameters;
    parameters.HostName = "127.0.0.1";
    parameters.Port = server.Port;
    THxSecureConnection connection;
    connection.Connect(parameters);
    connection.Open();
    THxSecureConnectionStream stream(&connection);
    EXPECT_EQ(stream.Write(AsBytes("hello")), 5u);
    uint8_t buffer[5];
    EXPECT_EQ(stream.Read(buffer), 5u);
    EXPECT_EQ(AsText(buffer), "hello");
    EXPECT_THROW(THxSecureConnectionStream(nullptr), EAssertionFailed);
}

TEST(HttpPool, LimitsWhatIsInUse) {
    TPeer server([](int fd) { TPeer::ReadAll(fd); });
    THxSecureConnectionParameters parameters;
    parameters.HostName = "127.0.0.1";
    parameters.Port = server.Port;
    parameters.MaxPoolSize = 1;
    auto pool = std::make_shared<THxConnectionPool>(parameters);
    auto first = pool->GetConnection();
    first->Open();
    std::thread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        first->ReturnToPool();
    });
    auto second = pool->GetConnection();
    other.join();
    EXPECT_EQ(second, first);
    EXPECT_TRUE(second->IsOpen());

    THxCancellationToken token;
    other = std::thread([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        token.Cancel();
    });
    EXPECT_THROW(pool->GetConnection(&token), OperationCanceledException);
    other.join();

    second->Close();  // closed, it gives its place back and isn't kept
    EXPECT_EQ(pool->Count(), 0u);
    first = pool->GetConnection();
    EXPECT_NE(first, second);
    first->Open();
    first->ReturnToPool();
    for (int pass = 0; pass < 8; ++pass) pool->Validate();
    EXPECT_EQ(pool->Count(), 1u);
    pool->Validate();
    EXPECT_EQ(pool->Count(), 0u);

    first = pool->GetConnection();
    first->Open();
    pool.reset();
    first->ReturnToPool();  // to one that has gone
    EXPECT_FALSE(first->IsOpen());
}
