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
    // The head is read byte by byte up to the empty line, so that nothing behind it is taken away
    // from the tunnel. The loop also ends if the client closes early.
    explicit TProxy(int port)
        : TPeer([port](int fd) {
              std::string head;
              for (char c; !head.ends_with("\r\n\r\n") && recv(fd, &c, 1, 0) == 1;) head += c;
              Send(fd, "HTTP/1.1 200 Go\r\n\r\n");
              RelayTo(port, fd);
          }) {}

    // Static, so that a peer that is no proxy can pass its connection on as well. It closes only
    // the socket that it opened; fd stays with the caller.
    static void RelayTo(int port, int fd) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (connect(server, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) Relay(fd, server);
        close(server);
    }

    static void Relay(int a, int b) {
        pollfd ends[] = {{a, POLLIN, 0}, {b, POLLIN, 0}};
        // Ends after 20 seconds without a byte from either side, so a stuck test doesn't keep its
        // thread forever.
        while (poll(ends, 2, 20000) > 0) {
            for (int i : {0, 1}) {
                char buffer[4096];
                // Any event counts, not just POLLIN: poll also reports hang-ups and errors, and
                // recv then gives 0 or -1, which ends the relay in both directions.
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
    // Gives the page or the text of the error, so a test can search either one. Each call has its
    // own handler and thus no session from an earlier one.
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
    // The proxy leads even this name to the real server, so the connection itself succeeds. It is
    // the certificate, made out for another name, that must stop the request.
    EXPECT_EQ(message.find("TLSv1.3"), std::string::npos);
    EXPECT_NE(message.find("name"), std::string::npos) << message;
}

// The server takes in no more once nobody takes from it what it received.
TEST(Https, WritesEndInTime) {
    NEEDS_OPENSSL;
    TOpenssl server("rsa", "");
    TQVHttpWebRequest request("https://localhost:" + std::to_string(server.Port) + "/");
    request.IOHandler = std::make_shared<TSSLIOHandler>();
    request.SSLOptions->CA = Certificate("root.pem");
    request.Method = rmPOST;
    request.ReadWriteTimeout = 1;
    // 30 MiB, meant to be more than the buffers between client and server hold, so that writing
    // comes to a halt.
    TBytes body(30 << 20);
    request.ContentLength = int64_t(body.size());
    request.BorrowBytes(body);
    std::atomic<bool> ended = false;
    // Aborts the request after 100 rounds of 0.1 seconds, so a timeout that doesn't work fails the
    // test after 10 seconds and doesn't hang it.
    std::thread watch([&] {
        for (int i = 0; i < 100 && !ended; ++i) usleep(100000);
        if (!ended) request.Abort();
    });
    try {
        request.GetResponse();
        ADD_FAILURE();
    } catch (const SocketException& error) {
        // EAGAIN tells the timeout apart from a connection that was closed or aborted.
        EXPECT_EQ(error.ErrorCode(), EAGAIN) << error.what();
    } catch (const EError& error) { ADD_FAILURE() << error.what(); }
    // Must come before the join, which would otherwise wait for the rest of the 10 seconds.
    ended = true;
    watch.join();
}

TEST(Https, TellsOfTheSocketBeneath) {
    NEEDS_OPENSSL;
    TOpenssl server("rsa", "");
    THxSecureConnectionParameters parameters;
    parameters.SSLOptions.CA = Certificate("root.pem");
    parameters.BindAddress = "127.0.0.2";
    parameters.HostName = "localhost";
    parameters.Port = server.Port;
    parameters.IsSecure = true;
    parameters.IOHandler = std::make_shared<TSSLIOHandler>();
    THxSecureConnection connection;
    connection.Connect(parameters);
    connection.Open();
    connection.SetIsSecure(true);
    EXPECT_EQ(connection.GetLocalAddress(), "127.0.0.2");
    // The system picks the local port, so all that is known of it is that it isn't 0.
    EXPECT_NE(connection.GetLocalPort(), 0);
    EXPECT_EQ(connection.GetRemoteAddress(), "127.0.0.1");
    EXPECT_EQ(connection.GetRemotePort(), server.Port);
    EXPECT_TRUE(connection.SetSocketOption(SOL_SOCKET, SO_KEEPALIVE, 0));
}

// openssl's page tells whether the session is a new one.
TEST(Https, FourRequestsCostOneHandshake) {
    NEEDS_OPENSSL;
    for (const char* protocol : {"-tls1_3", "-tls1_2"}) {
        TOpenssl server("rsa", protocol, "-www");
        // The four requests share this handler, and it is what carries the session from one to the
        // next.
        auto handler = std::make_shared<TSSLIOHandler>();
        std::string sessions;
        for (int i = 0; i < 4; ++i) {
            TQVHttpWebRequest request("https://localhost:" + std::to_string(server.Port) + "/");
            request.IOHandler = handler;
            request.SSLOptions->CA = Certificate("root.pem");
            std::string page = request.GetResponse()->ReadAsString();
            // One letter for each request: n for a new session, r for a reused one, ? for a page
            // that tells neither. The line break makes sure that the word starts a line.
            sessions += page.find("\nReused, ") != page.npos ? "r" : page.find("\nNew, ") != page.npos ? "n" : "?";
        }
        EXPECT_EQ(sessions, "nrrr") << protocol;
    }
}

// Some servers answer a session that they don't want with an alert, also the one that they gave away.
TEST(Https, OffersARefusedSessionOnce) {
    NEEDS_OPENSSL;
    for (const char* protocol : {"-tls1_3", "-tls1_2"}) {
        for (bool throughProxy : {false, true}) {
            TOpenssl server("rsa", protocol, "-www");
            int callers = 0;
            TPeer front([&](int fd) {
                // Only the second connection is refused. The first request takes connection 1 and
                // gets a session; the second offers it on 2, is turned away and connects anew as
                // 3; the third resumes on 4 what 3 was given.
                if (++callers != 2) return TProxy::RelayTo(server.Port, fd);
                char byte;
                // Waits for the client's first byte but leaves it in the socket, so that the alert
                // answers a hello.
                recv(fd, &byte, 1, MSG_PEEK);
                // A fatal alert as a whole record: type 0x15, version, length 2, level 2,
                // description 0x50. The size of 7 is given because the zero byte would otherwise
                // end the string.
                TPeer::Send(fd, std::string("\x15\3\3\0\2\2\x50", 7));
                shutdown(fd, SHUT_WR);
                // Closing a socket with unread bytes can reset the connection and lose the alert
                // on its way. So only the writing side is shut, and the rest is read first.
                TPeer::ReadAll(fd);
            });
            TProxy proxy(front.Port);
            auto handler = std::make_shared<TSSLIOHandler>();
            for (int i = 0; i < 3; ++i) {
                TQVHttpWebRequest request("https://localhost:" + std::to_string(front.Port) + "/");
                request.IOHandler = handler;
                request.SSLOptions->CA = Certificate("root.pem");
                if (throughProxy) {
                    request.Proxy->Address = "127.0.0.1";
                    request.Proxy->Port = proxy.Port;
                }
                const std::string page = request.GetResponse()->ReadAsString();
                // The request that was refused must still bring its page, with a new session, and
                // the refused one may not be offered again.
                EXPECT_NE(page.find(i < 2 ? "\nNew, " : "\nReused, "), page.npos) << i << page;
            }
        }
    }
}

TEST(Https, TakesSettingsAndSessionsOfOthers) {
    NEEDS_OPENSSL;
    TOpenssl server("rsa", "", "-www");
    std::atomic<size_t> shown = 0;
    // TLS over what another handler opens.
    auto makeHandler = [&] {
        // These settings come with the handler, while the CA is set at the request. The page shows
        // below that both are in force at once.
        THxSecurityOptions base;
        base.Protocols = {spTls12};
        base.CipherSuites = {caECDHE_RSA_AES_128_GCM_SHA256};
        base.OnCertificateValidation = [&](auto& certificates, auto&) { shown = certificates.size(); };
        return std::make_shared<TSSLIOHandler>(std::make_shared<TSSLIOHandler>(), base);
    };
    // Each request gets a handler of its own, so the second can have the first one's session only
    // through ReuseSessionFrom.
    TQVHttpWebRequest first("https://localhost:" + std::to_string(server.Port) + "/"), second(*first.RequestUri);
    for (TQVHttpWebRequest* request : {&first, &second}) {
        request->IOHandler = makeHandler();
        request->SSLOptions->CA = Certificate("root.pem");
    }
    // The first request hasn't connected yet and has no session to give.
    EXPECT_THROW(second.ReuseSessionFrom(first), HttpException);
    auto response = first.GetResponse();
    std::string page = response->ReadAsString();
    EXPECT_NE(page.find("New, TLSv1.2, Cipher is ECDHE-RSA-AES128-GCM-SHA256"), page.npos) << page;
    // Shows that the callback of the handler's own settings was called, and with how many
    // certificates.
    EXPECT_EQ(shown, 2u);
    second.ReuseSessionFrom(first);
    page = second.GetResponse()->ReadAsString();
    EXPECT_NE(page.find("Reused, TLSv1.2"), page.npos) << page;
}

// What a server hears of the suites that web clients and connections to databases offer.
TEST(Https, OffersSuitesInItsOwnOrder) {
    NEEDS_OPENSSL;
    TOpenssl server("rsa", "-tls1_2", "-www");
    TQVHttpWebRequest request("https://localhost:" + std::to_string(server.Port) + "/");
    request.IOHandler = std::make_shared<TSSLIOHandler>();
    request.SSLOptions->CA = Certificate("root.pem");
    const std::string page = request.GetResponse()->ReadAsString();
    size_t position = page.find("Ciphers common between both SSL end points:");
    for (const char* suite :
         {"ECDHE-RSA-AES256-GCM-SHA384", "ECDHE-RSA-AES128-GCM-SHA256", "ECDHE-RSA-CHACHA20-POLY1305",
          "ECDHE-ECDSA-AES256-GCM-SHA384", "ECDHE-ECDSA-AES128-GCM-SHA256", "ECDHE-ECDSA-CHACHA20-POLY1305",
          "DHE-RSA-AES256-GCM-SHA384"}) {
        // Each search starts where the last name was found, so the names must come in this order.
        // It also keeps the last name, which is a part of the first one, from being found there.
        // After a missing name the search starts again at the top, so one gap doesn't fail all
        // that follow.
        const size_t next = page.find(suite, position == page.npos ? 0 : position);
        EXPECT_NE(next, page.npos) << suite << "\n" << page;
        position = next;
    }
}
