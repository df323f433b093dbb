// The HTTP client over TLS, also through a proxy.
#include <netinet/in.h>
#include <poll.h>

#include "../transport/Peer.h"
#include "Peers.h"
#include "http/Request.h"
#include "tls/SSLIOHandler.h"

using namespace lumaris;

namespace {

// Opens each tunnel to one port, whatever it is asked for.
struct TProxy : TPeer {
    explicit TProxy(int port)
        : TPeer([port](int fd) {
              std::string head;
              for (char c; !head.ends_with("\r\n\r\n") && recv(fd, &c, 1, 0) == 1;) head += c;
              sockaddr_in address{};
              address.sin_family = AF_INET;
              address.sin_port = htons(uint16_t(port));
              address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
              int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
              if (connect(server, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) {
                  Send(fd, "HTTP/1.1 200 Go\r\n\r\n");
                  Relay(fd, server);
              }
              close(server);
          }) {}

    static void Relay(int a, int b) {
        pollfd ends[] = {{a, POLLIN, 0}, {b, POLLIN, 0}};
        while (poll(ends, 2, 20000) > 0) {
            for (int i : {0, 1}) {
                char buffer[4096];
                if (!ends[i].revents) continue;
                ssize_t count = recv(ends[i].fd, buffer, sizeof buffer, 0);
                if (count <= 0) return;
                Send(ends[1 - i].fd, {buffer, size_t(count)});
            }
        }
    }
};

}  // namespace

TEST(Https, KnowsTheServerBehindAProxy) {
    NEEDS_OPENSSL;
    TOpenssl server("rsa", "", "-www");
    TProxy proxy(server.Port);
    auto fetch = [&](const std::string& host, bool throughProxy) -> std::string {
        TQVHttpWebRequest request("https://" + host + ":" + std::to_string(server.Port) + "/");
        request.IOHandler = std::make_shared<TSSLIOHandler>();
        request.SSLOptions->CA = Certificate("root") + ".pem";
        if (throughProxy) {
            request.Proxy->Address = "127.0.0.1";
            request.Proxy->Port = proxy.Port;
        }
        try {
            return request.GetResponse()->ReadAsString();
        } catch (const EError& error) { return error.what(); }
    };
    for (bool throughProxy : {false, true})
        EXPECT_NE(fetch("localhost", throughProxy).find("TLSv1.3"), std::string::npos) << throughProxy;
    // The proxy's own name would fit.
    std::string message = fetch("elsewhere.invalid", true);
    EXPECT_EQ(message.find("TLSv1.3"), std::string::npos);
    EXPECT_NE(message.find("name"), std::string::npos) << message;
}
