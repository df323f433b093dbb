// Tunnels through real proxies (squid, danted) and for a real client (curl), and through
// scripted ones that answer a byte at a time.
#include <gtest/gtest.h>

#include <chrono>
#include <random>

#include "BytesVio.h"
#include "Peer.h"
#include "Program.h"
#include "base/Text.h"
#include "transport/ProxyHandshake.h"
#include "transport/TcpVio.h"

using namespace lumaris;

namespace {

TProxyOptions LocalProxy(int port) {
    TProxyOptions proxy;
    proxy.Hostname = "127.0.0.1";
    proxy.Port = port;
    return proxy;
}

// A destination that speaks first, and answers one byte.
struct TDestination : TPeer {
    TDestination()
        : TPeer([](int fd) {
              Send(fd, "SSH-2.0-hello\r\n");
              char byte;
              if (recv(fd, &byte, 1, 0) == 1) Send(fd, std::string("you said ") + byte);
          }) {}
};

// What arrives through the tunnel, or the error's text.
std::string Talk(const TProxyOptions& proxy, const std::string& host, int port) {
    TQVVioTcp vio(proxy, "tests", host, port, ivIPv4);
    try {
        vio.Connect();
    } catch (const SocketException& error) {
        EXPECT_FALSE(vio.GetConnected());
        return error.what();
    }
    vio.Write(AsBytes("x"));
    std::string text(100, '\0');
    text.resize(vio.Read({reinterpret_cast<uint8_t*>(text.data()), text.size()}));
    return text;
}

constexpr const char* Answer = "SSH-2.0-hello\r\nyou said x";

}  // namespace

TEST(Proxies, DamagedMessagesOnlyRaise) {
    using namespace std::string_literals;
    const std::string messages[] = {"\4\1\1\2abcduser\0"s, "\5\2\0\2\5\1\0\3\3abc\1\2"s,
                                    "\5\1\0\5\1\0\4aaaabbbbccccdddd\1\2"s, "HTTP/1.1 200 OK\r\n\r\n"s,
                                    "\5\0\5\0\0\3\3abc\1\2"s};
    std::mt19937 random(3);
    int good = 0;
    for (int i = 0; i < 20000; ++i) {
        TBytesVio vio;
        vio.Data = messages[random() % 5];
        for (int damage = int(random() % 3); damage > 0; --damage)
            vio.Data[random() % vio.Data.size()] = char(random());
        vio.Data.resize(random() % 4 ? vio.Data.size() : random() % vio.Data.size());
        TProxyOptions proxy;
        proxy.SocksVersion = TQVSocksVersion(random() % 3);
        try {
            if (random() % 2) ReadSocksRequest(vio);
            else AskProxyForTunnel(vio, proxy, "", "127.0.0.1", 1, ivIPv4);
            ++good;
        } catch (const SocketException&) {}
    }
    EXPECT_GT(good, 100);
}

TEST(Proxies, SquidOpensTunnels) {
    std::string squid = FindProgram("squid"), helper = FindProgram("basic_ncsa_auth");
    if (squid.empty()) GTEST_SKIP() << "squid isn't here";
    TDestination destination;
    auto config = [](int port, const std::string& access) {
        return Format(
            "http_port 127.0.0.1:%d\npid_filename none\ncache deny all\naccess_log none\ncache_log /dev/null\n"
            "cache_store_log none\nshutdown_lifetime 0 seconds\npinger_enable off\n%s\n",
            port, access);
    };
    TProxyOptions proxy = LocalProxy(FreePort());
    TProgram open({squid, "-N", "-f"}, config(proxy.Port, "http_access allow all"), SIGKILL);
    ASSERT_TRUE(WaitForPort(proxy.Port));
    EXPECT_EQ(Talk(proxy, "127.0.0.1", destination.Port), Answer);
    EXPECT_TRUE(Talk(proxy, "127.0.0.1", 1).starts_with("HTTP error: 503"));
    EXPECT_EQ(Talk(proxy, "evil\r\nX: y", 1), "Invalid host name");

    if (helper.empty()) GTEST_SKIP() << "squid's basic_ncsa_auth isn't here";
    char folder[] = "/tmp/proxy_XXXXXX";
    std::string users = std::string(mkdtemp(folder)) + "/users";
    std::filesystem::permissions(folder, std::filesystem::perms(0755));
    std::ofstream(users) << "scott:$apr1$salt1234$nN82QvVWh6V8Mci6tcB8c/\n";
    proxy.Port = FreePort();
    TProgram closed({squid, "-N", "-f"},
                    config(proxy.Port, Format("auth_param basic program %s %s\nacl known proxy_auth REQUIRED\n"
                                              "http_access allow known\nhttp_access deny all",
                                              helper, users)),
                    SIGKILL);
    ASSERT_TRUE(WaitForPort(proxy.Port));
    EXPECT_TRUE(Talk(proxy, "127.0.0.1", destination.Port).starts_with("HTTP error: 407"));
    proxy.Username = "scott";
    proxy.Password = "tiger";
    EXPECT_EQ(Talk(proxy, "127.0.0.1", destination.Port), Answer);
    std::filesystem::remove_all(folder);
}

TEST(Proxies, DantedOpensTunnels) {
    std::string danted = FindProgram("danted");
    if (danted.empty()) GTEST_SKIP() << "danted isn't here";
    TDestination destination;
    TProxyOptions proxy = LocalProxy(FreePort());
    TProgram program({danted, "-f"},
                     Format("logoutput: stderr\ninternal: 127.0.0.1 port = %d\nexternal: 127.0.0.1\n"
                            "clientmethod: none\nsocksmethod: none\nuser.notprivileged: nobody\n"
                            "client pass { from: 0.0.0.0/0 to: 0.0.0.0/0 }\n"
                            "socks pass { from: 0.0.0.0/0 to: 0.0.0.0/0 }\n",
                            proxy.Port),
                     SIGTERM);  // it ends its children
    if (!WaitForPort(proxy.Port)) GTEST_SKIP() << "danted doesn't start here";
    for (TQVSocksVersion version : {svSocks4, svSocks5}) {
        for (bool resolve : {true, false}) {
            proxy.SocksVersion = version;
            proxy.ResolveDNS = resolve;
            EXPECT_EQ(Talk(proxy, "localhost", destination.Port), Answer);
        }
        EXPECT_TRUE(Talk(proxy, "127.0.0.1", 1).starts_with("Socks access denided"));
    }
}

TEST(Proxies, RepliesMayComeInPieces) {
    struct TCase {
        TQVSocksVersion Version;
        std::string User;
        std::string Reply;  // all that the proxy sends, with the tunnel's first bytes behind it
        std::string Result;
        std::string Request;  // what it must have got
    };
    using namespace std::string_literals;
    std::string login = Format(
        "CONNECT db:1521 HTTP/1.1\r\nHost: db:1521\r\nUser-Agent: tests\r\n"
        "Proxy-Authorization: Basic c2NvdHQ6dGlnZXI=\r\n\r\nx");
    const std::string silence = "The proxy 127.0.0.1:%d didn't answer in full: the connection was closed";
    std::vector<TCase> cases = {
        {svNoSocks, "scott", "HTTP/1.1 200 OK\r\nA: b\r\r\n\r\nhello", "hello", login},
        {svNoSocks, "", "HTTP/1.0 200 \r\n\r\nhello", "hello",
         "CONNECT db:1521 HTTP/1.0\r\nUser-Agent: tests\r\n\r\nx"},
        {svNoSocks, "", "HTTP/1.1 407 No\r\nA: b\r\n\r\n", "HTTP error: 407 No\r\nA: b", ""},
        {svNoSocks, "", "HTTP/2 200 fine\r\n\r\n", "Unknown HTTP version: HTTP/2 20", ""},
        {svNoSocks, "", "HTTP/1.1 200 " + std::string(1100, 'a') + "\r\n\r\n", "HTTP response is too large", ""},
        {svNoSocks, "", "HTTP/1.1 200", silence, ""},
        {svNoSocks, "", "", silence, ""},
        {svSocks4, "scott", "", silence, ""},
        {svSocks5, "", "\5"s, silence, ""},
        {svSocks5, "scott", "\5\2\1\0\5\0\0\3\3abc\1\2hello"s, "hello", "\5\2\0\2\1\5scott\5tiger\5\1\0\3\2db\5\xF1x"s},
        {svSocks5, "scott", "\5\0\5\0\0\4aaaabbbbccccdddd\1\2hello"s, "hello", "\5\2\0\2\5\1\0\3\2db\5\xF1x"s},
        {svSocks5, "", "\5\2"s, "Socks access denided", "\5\1\0"s},
        {svSocks5, "scott", "\5\2\1\1"s, "Socks access denided", ""},
        {svSocks5, "", "\5\0\5\5\0\1"s, "Socks access denided [5]", ""},
        {svSocks5, "", "\5\0\5\0\0\7"s, "Unknown Socks address type [7]", ""},
        {svSocks5, std::string(256, 'u'), "", "User name is too long for Socks", ""},
    };
    for (const TCase& c : cases) {
        std::string request;
        {
            TPeer peer([&](int fd) {
                for (size_t i = 0; i < c.Reply.size(); ++i) {
                    TPeer::Send(fd, c.Reply.substr(i, 1));
                    if (c.Reply.size() < 100) std::this_thread::sleep_for(std::chrono::microseconds(200));
                }
                shutdown(fd, SHUT_WR);
                request += TPeer::ReadAll(fd);
            });
            TProxyOptions proxy = LocalProxy(peer.Port);
            proxy.Username = c.User;
            proxy.Password = "tiger";
            proxy.SocksVersion = c.Version;
            proxy.ResolveDNS = false;
            EXPECT_EQ(Talk(proxy, c.Version == svSocks4 ? "127.0.0.1" : "db", 1521),
                      c.Result == silence ? Format(silence, peer.Port) : c.Result);
        }
        EXPECT_TRUE(request == c.Request || c.Request.empty()) << request;
    }
}

TEST(Proxies, ServesCurl) {
    std::string curl = FindProgram("curl");
    if (curl.empty()) GTEST_SKIP() << "curl isn't here";
    for (const char* option : {"--socks4", "--socks5", "--socks5-hostname"}) {
        TQVVioTcp listener;
        listener.SetBindAddress("127.0.0.1");
        listener.Bind();
        listener.Listen(1);
        std::string command = Format("%s -4 -s -m 5 --noproxy '' %s 127.0.0.1:%d http://localhost:81/x", curl, option,
                                     listener.GetLocalPort());
        std::string output;
        std::thread client([&] {
            FILE* pipe = popen(command.c_str(), "r");
            char buffer[100];
            output.assign(buffer, fread(buffer, 1, sizeof buffer, pipe));
            pclose(pipe);
        });
        if (listener.WaitForData(5000)) {
            auto vio = listener.Accept();
            TSocksRequest request = ReadSocksRequest(*vio);
            EXPECT_EQ(request.Port, 81);
            EXPECT_EQ(request.Host, std::string_view(option).ends_with("name") ? "localhost" : "127.0.0.1");
            SendSocksReply(*vio, request);
            uint8_t buffer[5];
            EXPECT_EQ(vio->Read(buffer), 5u);
            EXPECT_EQ(AsText(buffer), "GET /");
            vio->Write(AsBytes("HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nok"));
            while (vio->WaitForData(1000) && vio->Read({buffer, 1}) > 0) {}
        }
        client.join();
        EXPECT_EQ(output, "ok") << option;
    }
}

TEST(Proxies, ComeFromTheEnvironment) {
    for (const char* name :
         {"all_proxy", "socks_proxy", "ftp_proxy", "http_proxy", "HTTP_PROXY", "ALL_PROXY", "SOCKS_PROXY"})
        unsetenv(name);
    TProxyOptions proxy;
    proxy.UseSystemSettings = true;
    std::string host;
    int port;
    EXPECT_FALSE(proxy.GetSystemProxy(host, port));
    const struct {
        const char *Value, *Host;
        int Port;
    } cases[] = {{"http://gate:3128", "gate", 3128},
                 {"http://user:p@w@gate:3128/", "gate", 3128},
                 {"gate", "gate", 0},
                 {"socks5://[::1]:1080", "::1", 1080},
                 {"gate:x", "gate", 0}};
    for (auto& c : cases) {
        setenv("all_proxy", c.Value, 1);
        EXPECT_TRUE(proxy.GetSystemProxy(host, port));
        EXPECT_EQ(host, c.Host);
        EXPECT_EQ(port, c.Port);
    }
    setenv("SOCKS_PROXY", "other:1", 1);
    EXPECT_TRUE(proxy.GetSystemProxy(host, port));
    EXPECT_EQ(host, "other");
    proxy.OnSelectProxyType = [] { return ptHttp; };
    EXPECT_TRUE(proxy.GetSystemProxy(host, port));
    EXPECT_EQ(host, "gate");

    // A caller that speaks to the proxy itself gets a plain connection to it.
    TPeer peer([](int fd) { TPeer::Send(fd, "proxy"); });
    setenv("http_proxy", Format("127.0.0.1:%d", peer.Port).c_str(), 1);
    proxy.CallerSpeaksToProxy = true;
    EXPECT_EQ(Talk(proxy, "nowhere.invalid", 1), "proxy");
    for (const char* name : {"all_proxy", "SOCKS_PROXY", "http_proxy"}) unsetenv(name);
}
