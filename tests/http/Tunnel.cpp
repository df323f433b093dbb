// The tunnel through a script that can be told to answer in awkward ways.
#include "http/Tunnel.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "../server/StandIn.h"
#include "WebPeer.h"

using namespace lumaris;

namespace {

// Answers "n<number>\n" with that many letters, and anything else with itself.
struct TTarget : TPeer {
    TTarget()
        : TPeer([this](int fd) {
              char buffer[65536];
              for (ssize_t count; (count = recv(fd, buffer, sizeof buffer, 0)) > 0;) {
                  Received += size_t(count);
                  if (buffer[0] == 'n') Send(fd, std::string(size_t(std::atoi(buffer + 1)), 'x'));
                  else if (buffer[0] != '-') Send(fd, {buffer, size_t(count)});
              }
          }) {}
    std::atomic<size_t> Received = 0;
};

struct TTunnel : TQVVioHttp {
    TTunnel(const std::string& url, int port, const std::string& host = "127.0.0.1")
        : TQVVioHttp(nullptr, Options(url), {}, host, port, ivIPv4) {}
    static THttpOptions Options(const std::string& url) {
        THttpOptions options;
        options.Url = url;
        options.Username = "scott";
        options.Password = "tiger";
        return options;
    }
    std::string Ask(std::string_view text, size_t count) {
        EXPECT_EQ(Write(AsBytes(text)), text.size());
        std::string result(count, '\0');
        size_t length = 0;
        auto* bytes = reinterpret_cast<uint8_t*>(result.data());
        for (size_t more;
             length < count && (more = ReadNoWait({bytes + length, std::min<size_t>(1000, count - length)}));)
            length += more;
        result.resize(length);
        return result;
    }
};

std::string Url(const TStandIn& script) { return "http://127.0.0.1:" + std::to_string(script.Port()); }

}  // namespace

TEST(HttpTunnel, CarriesAllHoweverItIsCut) {
    for (const char* body : {"length", "chunks", "close"}) {
        TTarget target;
        TStandIn script({"--body", body, "--user", "Basic c2NvdHQ6dGlnZXI=", "--hold"}, "tunnel.py");
        TTunnel tunnel(Url(script), target.Port);
        EXPECT_FALSE(tunnel.GetConnected());
        tunnel.Connect();
        EXPECT_TRUE(tunnel.GetConnected());
        EXPECT_THROW(tunnel.SetIPVersion(ivIPv6), SocketException);
        EXPECT_EQ(tunnel.Ask("hello", 5), "hello") << body;
        EXPECT_EQ(tunnel.Ask("n300000\n", 300000), std::string(300000, 'x')) << body;
        EXPECT_FALSE(tunnel.WaitForData(0));

        uint8_t buffer[100];
        EXPECT_EQ(tunnel.Write(AsBytes("n300\n")), 5u);
        EXPECT_TRUE(tunnel.WaitForData(5000));
        EXPECT_GT(tunnel.ReadNoWait(buffer), 0u);
        bool more = tunnel.WaitForData(0);  // of the same answer
        EXPECT_TRUE(more || std::string_view(body) == "close");
        tunnel.Close();
        EXPECT_FALSE(tunnel.GetConnected());
        EXPECT_EQ(tunnel.ReadNoWait(buffer), 0u);
    }
}

TEST(HttpTunnel, TimeLimitsLoseNothing) {
    TTarget target;
    TStandIn script({}, "tunnel.py");
    TTunnel tunnel(Url(script), target.Port);
    tunnel.Connect();
    uint64_t start = GetTickCount();
    EXPECT_FALSE(tunnel.WaitForData(100));
    EXPECT_LT(GetTickCount() - start, 5000u);
    tunnel.SetReceiveTimeout(1);
    uint8_t buffer[100];
    EXPECT_EQ(tunnel.ReadNoWait(buffer), 0u);
    EXPECT_EQ(tunnel.GetLastError(), EAGAIN);
    EXPECT_EQ(tunnel.Ask("still here", 10), "still here");
}

// A gateway that gives up on a request which the script has served.
TEST(HttpTunnel, SendsNothingTwice) {
    uint8_t buffer[100];
    for (const char* action : {"w", "r"}) {
        TTarget target;
        TStandIn script({"--lose", action, "1"}, "tunnel.py");
        TTunnel tunnel(Url(script), target.Port);
        tunnel.Connect();
        EXPECT_EQ(tunnel.Ask("one", 3), "one");
        EXPECT_EQ(tunnel.Write(AsBytes("two")), action[0] == 'w' ? 0u : 3u);
        EXPECT_EQ(tunnel.ReadNoWait(buffer), 0u);
        EXPECT_EQ(tunnel.GetLastErrorMessage(), "Gateway Timeout");
        EXPECT_FALSE(tunnel.GetConnected());
        script.Stop();
        target.Finish();  // the script answers before the target has read
        EXPECT_EQ(target.Received, 6u);
    }
}

TEST(HttpTunnel, WritesWhileAnotherThreadReads) {
    TTarget target;
    TStandIn script({}, "tunnel.py");
    TTunnel tunnel(Url(script), target.Port);
    tunnel.Connect();
    tunnel.SetReceiveTimeout(0);
    std::thread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        tunnel.Write(AsBytes("break"));
    });
    uint8_t buffer[100];
    EXPECT_EQ(tunnel.ReadNoWait(buffer), 5u);
    other.join();

    other = std::thread([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        tunnel.Close();
    });
    EXPECT_EQ(tunnel.ReadNoWait(buffer), 0u);
    other.join();
}

TEST(HttpTunnel, NoticesTheEnd) {
    uint8_t buffer[100];
    TPeer target([](int fd) { TPeer::Send(fd, "bye"); });
    TStandIn script({}, "tunnel.py");
    TTunnel tunnel(Url(script), target.Port);
    tunnel.Connect();
    EXPECT_EQ(tunnel.ReadNoWait(buffer), 3u);
    EXPECT_EQ(tunnel.ReadNoWait(buffer), 0u);
    EXPECT_EQ(tunnel.GetLastErrorMessage(), "");

    TTarget other;
    TTunnel orphan(Url(script), other.Port);
    orphan.Connect();
    script.Stop();
    EXPECT_EQ(orphan.ReadNoWait(buffer), 0u);  // asks three times
    EXPECT_NE(orphan.GetLastErrorMessage(), "");
    EXPECT_FALSE(orphan.GetConnected());
}

TEST(HttpTunnel, TellsWhyItCannotConnect) {
    auto connect = [](const std::string& url, int port, const std::string& host = "127.0.0.1") -> std::string {
        TTunnel tunnel(url, port, host);
        tunnel.SetConnectionTimeout(5);
        try {
            tunnel.Connect();
        } catch (const HttpException& error) { return error.what(); }
        return "connected";
    };
    TStandIn script({}, "tunnel.py");
    EXPECT_EQ(connect(Url(script), 1), "Cannot establish HTTP connection: [Errno 111] Connection refused");
    TTarget target;
    EXPECT_EQ(connect(Url(script), 1, "127.0.0.1&p=" + std::to_string(target.Port)).substr(0, 34),
              "Cannot establish HTTP connection: ");
    TWebPeer server([](auto&) { return "HTTP/1.1 404 No script\r\nContent-Length: 0\r\n\r\n"; });
    EXPECT_EQ(connect(server.Url("/x.php"), 1), "Cannot establish HTTP connection: No script");
    EXPECT_TRUE(server.Requests()[0].starts_with("GET /x.php?a="));
    EXPECT_NE(connect("http://127.0.0.1:1/", 1).find("Connection refused"), std::string::npos);
}

TEST(HttpTunnel, ConnectsWithinItsLimit) {
    TPeer silent([](int fd) { TPeer::ReadAll(fd); });
    TTunnel tunnel(Format("http://127.0.0.1:%d/", silent.Port), 1);
    tunnel.SetConnectionTimeout(1);
    auto start = std::chrono::steady_clock::now();
    EXPECT_THROW(tunnel.Connect(), HttpException);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1900));

    // Without a limit a slow web server has time to answer: here a second and more for each.
    TTarget target;
    TStandIn script({"--delay", "700"}, "tunnel.py");
    TTunnel slow(Url(script), target.Port);
    slow.SetConnectionTimeout(0);
    slow.Connect();
    EXPECT_EQ(slow.Ask("x", 1), "x");
}

// The last request gets one second, however the web server spends it.
TEST(HttpTunnel, ClosesWithinASecond) {
    for (bool trickles : {false, true}) {
        TPeer server([&](int fd) {
            std::string request;
            for (char c; recv(fd, &c, 1, 0) == 1;) {
                request += c;
                if (!request.ends_with("\r\n\r\n")) continue;
                if (request.find("?a=x") == request.npos) {
                    TPeer::Send(fd, "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nOK:8000\n 90\n");
                    return;
                }
                for (int i = 0; trickles && i < 8; ++i) {
                    TPeer::Send(fd, i ? "X-More: x\r\n" : "HTTP/1.1 200 OK\r\n");
                    std::this_thread::sleep_for(std::chrono::milliseconds(500));
                }
            }
        });
        TTunnel tunnel(Format("http://127.0.0.1:%d/", server.Port), 1);
        tunnel.Connect();
        auto start = std::chrono::steady_clock::now();
        tunnel.Close();
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1800)) << trickles;
    }
}

// After a request that took its time a silent web server gets no more of it.
TEST(HttpTunnel, WaitsForSilenceOnce) {
    TPeer server([](int fd) {
        std::string request;
        for (char c; !request.ends_with("\r\n\r\n") && recv(fd, &c, 1, 0) == 1;) request += c;
        const bool opens = request.find("?a=c") != request.npos || request.find("?a=t") != request.npos;
        if (opens) TPeer::Send(fd, "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\nOK:8000\n 90\n");
        else TPeer::ReadAll(fd);
    });
    TTunnel tunnel(Format("http://127.0.0.1:%d/", server.Port), 1);
    tunnel.Connect();
    tunnel.SetReceiveTimeout(1);
    auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(tunnel.Write(AsBytes("x")), 0u);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1700));
}

// The sign of life finds the loss; its thread runs the event.
TEST(HttpTunnel, ConnectsAgainInItsCloseEvent) {
    std::atomic<int> signs = 0;
    TWebPeer server([&](const std::string& request) {
        const bool asks = request.find("?a=t") != request.npos, isSign = request.find("?a=l") != request.npos;
        const std::string body = asks ? "OK:8000\n 1 \n" : isSign && signs++ < 2 ? "ER:lost" : "OK:";
        return Format("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: %d\r\n\r\n%s", body.size(), body);
    });
    TTunnel tunnel(server.Url(), 1);
    tunnel.Connect();
    std::atomic<int> ends = 0;
    std::function<void(TQVVio&)> again = [&](TQVVio& vio) {
        vio.SetOnClose(again);
        vio.Connect();
        ++ends;
    };
    tunnel.SetOnClose(again);
    for (int i = 0; i < 1000 && ends < 2; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(ends, 2);
    EXPECT_TRUE(tunnel.GetConnected());
}

TEST(HttpTunnel, GivesSignsOfLife) {
    TTarget target;
    TStandIn script({"--lifetime", "3"}, "tunnel.py");
    TTunnel tunnel(Url(script), target.Port);
    tunnel.Connect();
    std::this_thread::sleep_for(std::chrono::seconds(5));
    EXPECT_EQ(tunnel.Ask("x", 1), "x");

    // When one fails, the next read says so and asks nobody.
    TWebPeer server([](const std::string& request) {
        std::string body = request.find("?a=t") != request.npos ? "OK:8000\n 1 \n" : "OK:";
        bool lost = request.find("?a=l") != request.npos;
        return Format("HTTP/1.1 %d Lost\r\nConnection: close\r\nContent-Length: %d\r\n\r\n%s", lost ? 404 : 200,
                      body.size(), body);
    });
    TTunnel failing(server.Url(), 1);
    failing.Connect();
    while (server.Requests().back().find("?a=l") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    size_t asked = server.Requests().size();
    uint8_t buffer[10];
    EXPECT_EQ(failing.ReadNoWait(buffer), 0u);
    EXPECT_EQ(failing.GetLastErrorMessage(), "Lost");
    EXPECT_EQ(server.Requests().size(), asked);
}
