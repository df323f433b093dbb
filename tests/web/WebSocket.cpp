/*
 * Tests the WebSocket client against real sockets on this machine. TServer runs an independent
 * Python server whose path selects its behaviour, while TRawServer and TPeer send hand-made bytes
 * for answers that a proper server wouldn't give. The client reports through return values and
 * through events, which may run on other threads, so the tests count in atomics or under a lock
 * and wait with Eventually. The later tests are about timing: connecting again after a loss, calls
 * made from inside events, and clients that are ended or destroyed while something is still going
 * on.
 */
#include "web/WebSocketClient.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <atomic>
#include <filesystem>

#include "../base/Raised.h"
#include "../transport/Peer.h"
#include "../transport/Program.h"
#include "base/Base64.h"
#include "base/Text.h"
#include "crypto/Hash.h"
#include "tls/SSLIOHandler.h"

using namespace lumaris;

namespace {

// An independent server; see websocket_server.py for its paths.
struct TServer {
    // A killed process gets no chance to say farewell, so its clients see a lost connection and
    // not a close. The constructor returns once the port answers, so a test can connect at once.
    explicit TServer(const std::string& certificate = {}, int port = FreePort())
        : Port(port), Program(Command(port, certificate), std::nullopt, SIGKILL) {
        EXPECT_TRUE(WaitForPort(port)) << "needs python3-websockets";
    }
    // Static, because it is called while the members are still being built.
    static std::vector<std::string> Command(int port, const std::string& certificate) {
        std::vector<std::string> words = {"/usr/bin/python3", TEST_DATA "/websocket_server.py", std::to_string(port)};
        if (!certificate.empty()) words.push_back(certificate);
        return words;
    }
    std::string Url(std::string_view path) const { return Format("ws://127.0.0.1:%d%s", Port, path); }
    int Port;
    TProgram Program;
};

// Receives one whole message. For mtClose the text begins with the two bytes of the status code,
// followed by the reason.
std::string Next(THxWebSocketClient& client, THxWebSocketMessageType expected = mtText) {
    THxWebSocketMessageType type;
    TBytes message = client.ReceiveMessage(type);
    EXPECT_EQ(type, expected);
    return std::string(AsText(message));
}

// Tries up to 1000 times with 10 ms between, so about ten seconds. The condition runs on the
// calling thread and has to guard whatever the events write.
template <class F>
bool Eventually(F condition) {
    for (int i = 0; i < 1000; ++i) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}

THxWebSocketSettings With(std::string url, THxEventCallMode mode = ecAsynchronous) {
    THxWebSocketSettings settings;
    settings.RequestUri = std::move(url);
    settings.EventsCallMode = mode;
    return settings;
}

// Computes the answer that proves the server has read the key: SHA-1 over the key and the fixed
// text of the WebSocket standard, in Base64. The 19 is the length of "Sec-WebSocket-Key: ".
std::string AcceptLine(const std::string& request) {
    size_t at = request.find("Sec-WebSocket-Key: ") + 19;
    std::string key = request.substr(at, request.find('\r', at) - at) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    return "Sec-WebSocket-Accept: " + Base64Encode(THash_SHA1().ComputeHash(AsBytes(key))) + "\r\n";
}

// Reads byte by byte so that nothing behind the blank line is taken from the socket. If the client
// hangs up first, the text is incomplete or empty.
std::string ReadHead(int fd) {
    std::string text;
    for (char c; !text.ends_with("\r\n\r\n") && recv(fd, &c, 1, 0) == 1;) text += c;
    return text;
}

// Accepts one client after the other, sends these bytes behind the answer, and goes on as told.
struct TRawServer : TPeer {
    // By default the server then reads until the client ends the connection, which keeps it open
    // without ever answering.
    explicit TRawServer(
        std::string bytes, std::function<void(int fd)> then = [](int fd) { TPeer::ReadAll(fd); })
        : TPeer([bytes = std::move(bytes), then = std::move(then)](int fd) {
              std::string accept = AcceptLine(ReadHead(fd));
              // The answer and the bytes go out in one call, so the client may receive frames
              // together with the head and must not lose them. "WebSocket" in mixed case and a
              // list in "Connection" are both allowed and have to be understood.
              Send(fd, "HTTP/1.1 101 Switching Protocols\r\nUpgrade: WebSocket\r\nConnection: keep-alive, Upgrade\r\n" +
                           accept + "\r\n" + bytes);
              then(fd);
          }) {}
    std::string Url() const { return Format("ws://127.0.0.1:%d/", Port); }
};

}  // namespace

TEST(WebSocket, CarriesMessagesOfEverySize) {
    TServer server;
    THxWebSocketClient client(server.Url("/echo"));
    // Settings() is changed here as a copy, and takes effect when it is handed back with
    // SetSettings.
    THxWebSocketSettings settings = client.Settings();
    settings.Options.SubProtocols = "other, chat";
    client.SetSettings(settings);
    client.Connect();
    EXPECT_EQ(client.NegotiatedSubProtocol(), "chat");
    EXPECT_EQ(ErrorOf([&] { client.Connect(); }), "The operation is not allowed when the client is open");
    // The sizes lie on both sides of the limits in the frame head: up to 125 the length fits into
    // seven bits, up to 65535 it takes two more bytes, beyond that eight.
    for (size_t size : {0u, 1u, 125u, 126u, 65535u, 65536u, 3000000u}) {
        std::string text(size, 'x');
        // Every seventh character varies, so blocks that are lost or swapped are noticed.
        for (size_t i = 0; i < size; i += 7) text[i] = char('a' + i % 26);
        client.Send(text);
        // A plain comparison, as EXPECT_EQ would print three million characters on failure.
        EXPECT_TRUE(Next(client) == text) << size;
    }
    // The fragment size may change while the client is open, whereas the origin below is used up
    // by the handshake. 2500 bytes now travel as 1000, 1000 and 500.
    settings.Options.MaxFragmentSize = 1000;
    client.SetSettings(settings);
    client.Send(std::string(2500, 'f'));
    EXPECT_EQ(Next(client), std::string(2500, 'f'));
    settings.Options.Origin = "elsewhere";
    EXPECT_EQ(ErrorOf([&] { client.SetSettings(settings); }),
              "Changing an option is not allowed when the client is open");

    // The message stays open after this piece. A ping may go in between, but data of another type
    // may not, and the refused text must not disturb the rest.
    client.Send(AsBytes("in "), mtBinary, false);
    client.Ping();
    EXPECT_EQ(ErrorOf([&] { client.Send("text"); }), "The MessageType argument is not equal to the previous value");
    client.Send(AsBytes("pieces"), mtBinary, true);
    uint8_t buffer[4];
    THxWebSocketMessageType type;
    bool end;
    // "in pieces" has nine bytes: four fill the buffer, and the remaining "ieces" must wait for
    // the next call.
    EXPECT_EQ(client.Receive(buffer, type, end), 4u);
    EXPECT_FALSE(end);
    EXPECT_EQ(Next(client, mtBinary), "ieces");
    client.Close();
    EXPECT_EQ(client.State(), sClosed);
    EXPECT_EQ(client.CloseStatus(), csNormalClosure);
    EXPECT_EQ(ErrorOf([&] { client.Send("late"); }), "The operation is not allowed when the client is closed");
}

TEST(WebSocket, SpeaksOverTlsWithServersItCanTrust) {
    // The process id keeps test runs that happen at the same time from sharing files.
    std::string file = testing::TempDir() + "websocket" + std::to_string(getpid()) + ".pem";
    std::string make =
        "openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=localhost -addext "
        "subjectAltName=IP:127.0.0.1 -keyout " +
        file + " -out " + file + ".crt 2>&1 && cat " + file + ".crt >> " + file;
    if (system(("(" + make + ") > " + file + ".log").c_str()) != 0) GTEST_SKIP() << "needs openssl";
    TServer server(file);
    THxWebSocketSettings settings = With(Format("wss://127.0.0.1:%d/echo", server.Port));
    settings.IOHandler = std::make_shared<TSSLIOHandler>();
    THxWebSocketClient client;
    client.SetSettings(settings);
    // The certificate is signed by itself and not yet known as a CA, so the first attempt has to
    // fail. The same client must work once the CA is set.
    EXPECT_NE(ErrorOf([&] { client.Connect(); }), "");
    settings.SSLOptions.CA = file + ".crt";
    client.SetSettings(settings);
    client.Connect();
    // Far more than the 16 KB that one TLS record can hold, so the message is spread over many.
    std::string text(1000000, 'x');
    client.Send(text);
    EXPECT_TRUE(Next(client) == text);
    client.Close();
    for (const char* end : {"", ".crt", ".log"}) std::filesystem::remove(file + end);
}

TEST(WebSocket, HearsAServerThatSpeaksFirst) {
    TServer server;
    std::atomic<int> pings = 0;
    THxWebSocketClient client(server.Url("/speak"));
    // The event may come on another thread than the test's, hence the atomic counter and the wait
    // below.
    client.OnControlMessage = [&](THxWebSocketControlMessageType type) { pings += type == cmtPing; };
    client.Connect();
    EXPECT_EQ(Next(client), "first");
    EXPECT_TRUE(Eventually([&] { return pings == 1; }));
    client.Close();

    // All three frames in one packet with the answer.
    TRawServer raw(
        "\x01\x02on\x89\x01!\x80\x01"
        "e");
    THxWebSocketClient second(raw.Url());
    second.Connect();
    // The ping stands between two fragments of one text, so "on" and "e" have to be joined around
    // it.
    EXPECT_EQ(Next(second), "one");
}

TEST(WebSocket, DeliversEvents) {
    TServer server;
    for (auto mode : {ecAsynchronous, ecSynchronous, ecDirectly}) {
        THxWebSocketClient client;
        client.SetSettings(With(server.Url("/fragments"), mode));
        std::mutex lock;
        std::string all;
        std::atomic<int> disconnects = 0;
        // The mark behind each piece shows how it arrived: "|" for a piece with more to come, "."
        // for the last one, "#" for a close.
        client.OnMessage = [&](const TBytes& data, THxWebSocketMessageType type, bool end) {
            std::lock_guard guard(lock);
            all += std::string(AsText(data)) + (type == mtClose ? "#" : end ? "." : "|");
        };
        client.AfterDisconnect = [&] { ++disconnects; };
        client.Connect();
        EXPECT_TRUE(Eventually([&] {
            std::lock_guard guard(lock);
            return all.ends_with(".");
        }));
        THxWebSocketMessageType type;
        // With OnMessage set the messages go to the event, and a second reader would take pieces
        // away from it, so the call is refused.
        EXPECT_NE(ErrorOf([&] { client.ReceiveMessage(type); }), "");
        client.Close();
        EXPECT_TRUE(Eventually([&] { return disconnects == 1; }));
        std::lock_guard guard(lock);
        // The first 16 characters are the three unfinished pieces; what follows them is left open.
        EXPECT_EQ(all.substr(0, 16), "one |two |three|") << all;
    }
}

TEST(WebSocket, EndsInEveryWay) {
    TServer server;
    {
        THxWebSocketClient client(server.Url("/leave"));
        client.Connect();
        // 0x0FA0 is 4000, a code left to applications, so the status is csUnknown while the reason
        // is kept. The literal is split because the "e" of "enough" would otherwise count as a hex
        // digit.
        EXPECT_EQ(Next(client, mtClose),
                  "\x0F\xA0"
                  "enough");
        EXPECT_TRUE(Eventually([&] { return client.State() == sClosed; }));
        EXPECT_EQ(client.CloseStatus(), csUnknown);
        EXPECT_EQ(client.CloseStatusDescription(), "enough");
    }
    {
        std::atomic<int> errors = 0;
        THxWebSocketClient client(server.Url("/drop"));
        client.OnAsyncError = [&](std::exception_ptr) { ++errors; };
        client.Connect();
        // The state and the event are awaited together, as either may be seen first.
        EXPECT_TRUE(Eventually([&] { return client.State() == sAborted && errors == 1; }));
        EXPECT_EQ(client.CloseStatus(), csAbnormalClosure);
        client.Connect();  // it can be used again
        client.Abort();
        EXPECT_EQ(client.State(), sAborted);
    }
    {
        // The upgrade is answered, but no frame ever comes back, so the ping waits for its pong
        // until the timeout.
        TRawServer silent("");
        THxWebSocketClient client(silent.Url());
        THxWebSocketSettings settings = client.Settings();
        settings.Options.ReadWriteTimeout = 1;
        client.SetSettings(settings);
        client.Connect();
        EXPECT_EQ(ErrorOf([&] { client.Ping(); }), "Timeout expired, server has not responded");
        // Close after the timeout must neither throw nor turn the abort into a regular end.
        client.Close();
        EXPECT_EQ(client.State(), sAborted);
        EXPECT_EQ(client.CloseStatus(), csAbnormalClosure);
    }
    {
        // A close without a code is answered by one without a code.
        std::string answer;
        TRawServer raw("\x01\x02no\x88", [&](int fd) {
            // The second byte of the close frame comes in a send of its own, so the client has to
            // wait for the rest of a frame head. The length is given because a zero byte would end
            // the literal.
            TPeer::Send(fd, std::string("\0", 1));
            answer = TPeer::ReadAll(fd);
        });
        THxWebSocketClient client(raw.Url());
        client.Connect();
        THxWebSocketMessageType type;
        // The close arrives while the text "no" is unfinished. The reader is told about the broken
        // message first and gets the close with the next call.
        EXPECT_EQ(ErrorOf([&] { client.ReceiveMessage(type); }), "There is no enough data to read");
        EXPECT_EQ(Next(client, mtClose), "");
        EXPECT_EQ(client.CloseStatus(), csEmpty);
        EXPECT_TRUE(Eventually([&] { return client.State() == sClosed; }));
        client.Abort();
    }
}

TEST(WebSocket, RefusesWhatBreaksTheRules) {
    // The first frame has the unused type 3. The second has the mask bit set, with four bytes of
    // mask and one of data. The third announces 2 to the power of 40 bytes, which must be refused
    // from the head alone, before memory is asked for.
    const std::pair<std::string, const char*> frames[] = {
        {"\x83\x01x", "Protocol error: frame type is invalid"},
        {"\x81\x81xxxxx", "The client detects a masked frame from the server"},
        {std::string("\x82\x7F\0\0\1\0\0\0\0\0", 10), "Protocol error: frame length is invalid"},
    };
    for (auto& [bytes, expected] : frames) {
        TRawServer server(bytes);
        std::mutex lock;
        std::string message;
        THxWebSocketClient client(server.Url());
        client.OnAsyncError = [&](std::exception_ptr error) {
            std::lock_guard guard(lock);
            // Rethrowing inside ErrorOf is the way from an exception_ptr to its text.
            message = ErrorOf([&] { std::rethrow_exception(error); });
        };
        client.Connect();
        EXPECT_TRUE(Eventually([&] {
            std::lock_guard guard(lock);
            return client.State() == sAborted && message == expected;
        })) << message;
    }

    // Answers to the upgrade; ACCEPT stands for the right line.
    const std::pair<const char*, const char*> answers[] = {
        {"200 OK\r\nContent-Length: 0\r\n", "WebSocket protocol is not used by the server"},
        {"101 S\r\nConnection: Upgrade\r\nACCEPT", "\"Upgrade\" header field is not found"},
        {"101 S\r\nUpgrade: websocket\r\nConnection: close\r\nACCEPT", "\"Connection\" header field is incorrect"},
        {"101 S\r\nUpgrade: websocket\r\nConnection: upgrade\r\nSec-WebSocket-Accept: x\r\n",
         "\"Sec-WebSocket-Accept\" header field is incorrect"},
        {"101 S\r\nUpgrade: websocket\r\nConnection: upgrade\r\nSec-WebSocket-Protocol: chat\r\nACCEPT",
         "\"Sec-WebSocket-Protocol\" header field is incorrect"},
    };
    // In each answer one thing is wrong and the rest is right, so that the expected message can
    // only come from that one. The last names a sub-protocol although the client asked for none.
    for (auto& [answer, expected] : answers) {
        TPeer server([&](int fd) {
            std::string accept = AcceptLine(ReadHead(fd)), text = answer;
            if (text.ends_with("ACCEPT")) text.replace(text.size() - 6, 6, accept);
            TPeer::Send(fd, "HTTP/1.1 " + text + "\r\n");
            TPeer::ReadAll(fd);
        });
        THxWebSocketClient client(Format("ws://127.0.0.1:%d/", server.Port));
        EXPECT_EQ(ErrorOf([&] { client.Connect(); }), expected);
        EXPECT_EQ(client.State(), sAborted);
    }
}

TEST(WebSocket, WatchesOverTheConnection) {
    THxWebSocketSettings settings;
    // After the switch come the number of attempts, where 0 means no limit, and the seconds
    // between them.
    settings.WatchDog = {true, 0, 0};
    settings.HeartBeat = {true, 0, 0};
    // Held by pointer so that the server can be killed and started again in the middle of the
    // test.
    auto server = std::make_unique<TServer>();
    settings.RequestUri = server->Url("/speak");
    std::atomic<int> connects = 0;
    THxWebSocketClient client;
    client.SetSettings(settings);
    client.AfterConnect = [&] { ++connects; };
    client.Connect();
    int port = server->Port;
    server.reset();
    EXPECT_TRUE(Eventually([&] { return client.State() != sOpen; }));
    // The port must be the same, because the watchdog keeps connecting to the address in the
    // settings.
    server = std::make_unique<TServer>(std::string(), port);
    EXPECT_TRUE(Eventually([&] { return connects == 2 && client.State() == sOpen; }));
    client.Close();
    // Time for a wrong attempt to show itself; a Close by the program must not wake the watchdog.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(connects, 2);  // that was no loss

    // A server that answers no ping is given up; then nobody is there any more.
    std::atomic<int> failures = 0;
    std::unique_ptr<TRawServer> silent = std::make_unique<TRawServer>("");
    settings.RequestUri = silent->Url();
    settings.WatchDog = {true, 2, 0};
    client.SetSettings(settings);
    client.OnConnectFail = [&] { ++failures; };
    // Removing the server at the moment of the loss makes both permitted attempts fail, and only
    // then OnConnectFail is called, once for the two.
    client.AfterDisconnect = [&] { silent.reset(); };
    client.Connect();
    EXPECT_TRUE(Eventually([&] { return failures == 1; }));
    EXPECT_EQ(client.State(), sAborted);

    // Destroyed while the watchdog is on.
    THxWebSocketClient last(server->Url("/speak"));
    settings.RequestUri = server->Url("/speak");
    last.SetSettings(settings);
    last.Connect();
}

// A server that never lets anybody in again: each way to end the attempts ends them.
TEST(WebSocket, StopsConnectingAgainWhenTold) {
    struct {
        const char* Name;
        int Interval;  // seconds between attempts
        // The way through the settings needs the pause of one second, because they can be changed
        // only between attempts. The other two run without a pause, so the call is likely to meet
        // an attempt under way; Close may then report an error, which ErrorOf swallows.
        std::function<void(THxWebSocketClient&)> Stop;
    } const ways[] = {
        {"settings", 1,
         [](THxWebSocketClient& client) {
             THxWebSocketSettings settings = client.Settings();
             settings.WatchDog.Enabled = false;
             // Between two attempts: they can't change during one.
             EXPECT_TRUE(Eventually([&] { return ErrorOf([&] { client.SetSettings(settings); }).empty(); }));
         }},
        {"Abort", 0, [](THxWebSocketClient& client) { client.Abort(); }},
        {"Close", 0, [](THxWebSocketClient& client) { ErrorOf([&] { client.Close(); }); }},
    };
    for (auto& way : ways) {
        SCOPED_TRACE(way.Name);
        std::atomic<int> visits = 0;
        TPeer server([&](int fd) {
            const std::string head = ReadHead(fd);
            if (head.empty()) return;  // an attempt that was ended
            std::string accept = AcceptLine(head);
            // The first visitor is let in and dropped as soon as this function returns, which
            // starts the watchdog. Everybody after that gets a 403.
            TPeer::Send(fd, visits++ == 0 ? "HTTP/1.1 101 Switching Protocols\r\nUpgrade: WebSocket\r\n"
                                            "Connection: Upgrade\r\n" +
                                                accept + "\r\n"
                                          : "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n");
        });
        THxWebSocketClient client;
        THxWebSocketSettings settings = With(Format("ws://127.0.0.1:%d/", server.Port));
        settings.WatchDog = {true, 0, way.Interval};
        client.SetSettings(settings);
        client.Connect();
        // Waits until attempts are really being repeated: one after the loss where they are a
        // second apart, three where they follow at once.
        ASSERT_TRUE(Eventually([&] { return visits > (way.Interval ? 1 : 3); }));
        way.Stop(client);
        // The count has to stay the same for one interval and half a second more, which is longer
        // than the gap to a next attempt.
        EXPECT_TRUE(Eventually([&] {  // an attempt under way may still arrive
            const int before = visits;
            std::this_thread::sleep_for(std::chrono::milliseconds(way.Interval * 1000 + 500));
            return visits == before;
        }));
    }
}

// The server's farewell comes in one packet with its answer.
TEST(WebSocket, ConnectsAgainFromAnEvent) {
    TServer server;
    // A close frame with the status 0x03E8, which is 1000, the regular end.
    TRawServer leaving("\x88\x02\x03\xE8");
    THxWebSocketClient client;
    client.SetSettings(With(leaving.Url(), ecDirectly));
    std::atomic<int> disconnects = 0;
    TEvent connected;
    client.AfterDisconnect = [&] {
        // Only the first loss connects again. The later end of the second connection comes through
        // here too and must do nothing.
        if (disconnects++ > 0) return;
        client.SetSettings(With(server.Url("/echo"), ecDirectly));
        client.Connect();
        // Set after Connect has returned, so the test's thread doesn't send before the client is
        // open.
        connected.Set();
    };
    client.Connect();
    EXPECT_TRUE(connected.WaitFor(10000));
    client.Send("hello");
    EXPECT_EQ(Next(client), "hello");
}

TEST(WebSocket, DestroyedClientsStayDestroyed) {
    TServer server;
    for (int i = 0; i < 60; ++i) {
        THxWebSocketClient client;
        // The remainders by 3, 2 and 4 run through their combinations every twelve rounds, so 60
        // rounds meet each one five times.
        THxWebSocketSettings settings = With(server.Url("/echo"), THxEventCallMode(i % 3));
        settings.HeartBeat.Enabled = i % 2;
        client.SetSettings(settings);
        // Connecting from the event works against the destructor, which has to win. An attempt
        // that is refused because the client is going away is expected, so its error is dropped.
        client.AfterDisconnect = [&] { ErrorOf([&] { client.Connect(); }); };
        client.Connect();
        client.Send("hello");
        if (i % 4 == 3) client.Close();  // the event connects again, perhaps at this moment
    }
}

// On the thread of the events, where a client's own thread waits for one of them.
TEST(WebSocket, ClientsOfWaitingThreadsCanBeDestroyed) {
    TServer server;
    TEventCalls calls;
    // The body runs on the thread that delivers synchronous events. The client's own thread hands
    // its event to this one and waits, while this one goes on to destroy the client. If the
    // destructor waited for that event, neither would ever finish.
    calls.Call(ecSynchronous, 0, [&] {
        THxWebSocketClient client;
        client.SetSettings(With(server.Url("/speak"), ecSynchronous));
        // This thread is busy until the client is gone, so the event can't be delivered in time,
        // and it must not come afterwards.
        client.OnMessage = [](auto&, auto, auto) { ADD_FAILURE(); };
        client.Connect();
        // Lets the server's first message arrive, so that the client's thread is already waiting
        // when the destructor runs.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    });
}

// Events may do anything with their client, and the events of others go on.
TEST(WebSocket, EventsMayCloseAndConnect) {
    TServer server;
    using TClient = THxWebSocketClient;
    struct {
        const char* Name;
        std::function<void(TClient&)> Act;
        // The state that has to remain once the event has done its work.
        THxWebSocketState State;
    } const cases[] = {
        {"Close", [](TClient& client) { client.Close(); }, sClosed},
        {"Abort", [](TClient& client) { client.Abort(); }, sAborted},
        {"Close, Connect", [](TClient& client) { client.Close(), client.Connect(); }, sOpen},
        {"Abort, Connect", [](TClient& client) { client.Abort(), client.Connect(); }, sOpen},
    };
    for (auto mode : {ecAsynchronous, ecSynchronous, ecDirectly}) {
        for (auto& c : cases) {
            SCOPED_TRACE(Format("%s %d", c.Name, int(mode)));
            std::atomic<int> messages = 0, ends = 0;
            std::atomic<bool> hasActed = false;
            TClient client;
            client.SetSettings(With(server.Url("/echo"), mode));
            client.OnMessage = [&](const TBytes&, THxWebSocketMessageType type, bool) {
                // A close is reported through this event as well and must not act again. The
                // second message is counted without acting.
                if (type == mtClose || messages++ > 0) return;
                EXPECT_EQ(ErrorOf([&] { c.Act(client); }), "");
                hasActed = true;
            };
            client.AfterDisconnect = [&] { ++ends; };
            client.Connect();
            client.Send("x");
            const auto start = std::chrono::steady_clock::now();
            // One AfterDisconnect belongs to the connection that was ended, even if a new one is
            // opened in the same event.
            EXPECT_TRUE(Eventually([&] { return hasActed && ends == 1 && client.State() == c.State; }))
                << int(client.State());
            // Nine seconds lie just below the time that Eventually allows, so an event that holds
            // up its own client for nearly that long fails here.
            EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
            if (c.State == sOpen) {
                // The echo on the new connection shows that it really carries messages and that
                // its events are still delivered.
                client.Send("y");
                EXPECT_TRUE(Eventually([&] { return messages == 2; }));
            }
        }
        // After a loss.
        std::atomic<int> losses = 0;
        TClient client;
        client.SetSettings(With(server.Url("/leave"), mode));
        client.AfterDisconnect = [&] {
            // The first three losses connect again and the fourth doesn't, so exactly four are
            // expected.
            if (losses++ < 3) client.Connect();
        };
        client.Connect();
        EXPECT_TRUE(Eventually([&] { return losses == 4; })) << int(mode);
    }
    TEvent others;
    // An event of another owner must still get through after all these calls, which it wouldn't if
    // one of them had blocked the queue.
    PostAsyncEvent(&others, 0, [&] { others.Set(); });
    EXPECT_TRUE(others.WaitFor(5000));
    // Takes away what is still queued under this address before the variable behind it goes out of
    // scope.
    RemoveAsyncEvents(&others);
}

TEST(WebSocket, ConnectingCanBeCalledOff) {
    std::atomic<int> visits = 0;
    TPeer slow([&](int fd) {
        const std::string accept = AcceptLine(ReadHead(fd));
        // Counted before the pause, so the other thread acts while Connect is still waiting for
        // the answer.
        ++visits;
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        TPeer::Send(fd, "HTTP/1.1 101 S\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n" + accept + "\r\n");
        TPeer::ReadAll(fd);
    });
    for (bool isAbort : {true, false}) {
        THxWebSocketClient client(Format("ws://127.0.0.1:%d/", slow.Port));
        // Taken before the thread starts. The counter goes on over both rounds, so only a rise
        // above this value means that the present attempt has arrived.
        const int before = visits;
        std::thread other([&] {
            Eventually([&] { return visits > before; });
            if (isAbort) client.Abort();
            else client.Close();
        });
        EXPECT_EQ(ErrorOf([&] { client.Connect(); }), "Operation canceled");
        // The thread still uses the client, so it has to end before the client does.
        other.join();
        EXPECT_EQ(client.State(), sAborted);
    }
    THxWebSocketClient client(Format("ws://127.0.0.1:%d/", slow.Port));
    // Here nothing has been opened yet. The abort must be remembered and not lost when Connect
    // goes on.
    client.BeforeConnect = [&] { client.Abort(); };
    EXPECT_EQ(ErrorOf([&] { client.Connect(); }), "Operation canceled");
}

// The watchdog has given up; the program connects in the event. The next loss is watched again.
TEST(WebSocket, IsWatchedAgainAfterItsLastAttempt) {
    for (auto mode : {ecAsynchronous, ecSynchronous, ecDirectly}) {
        SCOPED_TRACE(int(mode));
        std::atomic<int> visits = 0, failures = 0;
        std::atomic<bool> isOpen = true;
        TPeer server([&](int fd) {  // hangs up on everybody
            const std::string head = ReadHead(fd);
            // An attempt that was ended before it sent anything doesn't count as a visit.
            if (head.empty()) return;
            ++visits;
            // exchange lets exactly one visitor in each time isOpen is set; the next ones are
            // refused. Even the accepted one is dropped on return.
            TPeer::Send(fd, isOpen.exchange(false) ? "HTTP/1.1 101 S\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n" +
                                                         AcceptLine(head) + "\r\n"
                                                   : "HTTP/1.1 403 No\r\nContent-Length: 0\r\n\r\n");
        });
        THxWebSocketClient client;
        THxWebSocketSettings settings = With(Format("ws://127.0.0.1:%d/", server.Port), mode);
        // Two attempts without a pause, after which OnConnectFail is called.
        settings.WatchDog = {true, 2, 0};
        client.SetSettings(settings);
        client.OnConnectFail = [&] {
            if (failures++ > 0) return;
            // Must be set before Connect, or the server would refuse this call as well.
            isOpen = true;
            client.Connect();
        };
        client.Connect();
        EXPECT_TRUE(Eventually([&] { return failures == 2; }));
        // One connection, two failed attempts, the connection made in the event, and two more
        // failed attempts: 1 + 2 + 1 + 2. With fewer visits the second loss wasn't watched; with
        // more the limit wasn't kept.
        EXPECT_EQ(visits, 6);
    }
}
