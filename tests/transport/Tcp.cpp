// The TCP transport against peers that are slow, rude, deaf or gone.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/time.h>

#include <atomic>
#include <chrono>
#include <filesystem>

#include "Peer.h"
#include "transport/TcpVio.h"

using namespace lumaris;

namespace {

// Drives a TQVVioTcp client over the loopback against scripted peers, and checks the data it
// returns, the error it keeps and the time it takes. A TPeer is given a function that plays the
// other side on a descriptor, and its Port is where the client goes. The helpers set host and port
// before connecting, turn a read into a string as long as what arrived, count open descriptors to
// show leaks, and make text in which a lost or repeated piece shows. Where a test closes, signals
// or calls back from another thread, it joins that thread or waits for an event before it checks
// the outcome.
void Connect(TQVVioTcp& vio, int port, std::string host = "127.0.0.1") {
    vio.SetHost(std::move(host));
    vio.SetPort(port);
    vio.Connect();
}

// The string shrinks to the count that arrived, so an error and the end of the stream both give a
// short or empty text; GetLastError tells them apart.
std::string Read(TQVVio& vio, size_t count) {
    std::string text(count, '\0');
    text.resize(vio.Read({reinterpret_cast<uint8_t*>(text.data()), count}));
    return text;
}

size_t OpenFiles() {
    size_t count = 0;
    // The iterator holds a descriptor of its own while it walks, which is counted too; it cancels
    // out when two counts are compared.
    for (auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) count += !entry.path().empty();
    return count;
}

std::string Numbers(size_t size) {
    std::string text;
    // Whole numbers are appended, so the text may be longer than asked: a size of 5 gives
    // "0,1,2,", which has 6 characters.
    for (int i = 0; text.size() < size; ++i) text += std::to_string(i) + ",";
    return text;
}

}  // namespace

TEST(Tcp, ReadsWholeRequestsFromASlowPeer) {
    std::string text = Numbers(9000);
    TPeer peer([&](int fd) {
        // One byte per send makes a read of 10 gather several pieces before it may return.
        for (size_t i = 0; i < 300; ++i) TPeer::Send(fd, text.substr(i, 1));
        TPeer::Send(fd, text.substr(300));
    });
    TQVVioTcp vio;
    Connect(vio, peer.Port);
    EXPECT_EQ(Read(vio, 10), text.substr(0, 10));
    EXPECT_TRUE(vio.WaitForData(-1));
    // A read of nothing must take nothing: the next one still starts at offset 10 and ends at 10 +
    // 4096 = 4106.
    EXPECT_EQ(Read(vio, 0), "");
    EXPECT_EQ(Read(vio, 4096), text.substr(10, 4096));
    EXPECT_EQ(Read(vio, 100), text.substr(4106, 100));
    EXPECT_EQ(Read(vio, 20000), text.substr(4206));  // the end comes first
    // Error 0 after a short read means that the peer ended the stream in good order.
    EXPECT_EQ(vio.GetLastError(), 0);
}

TEST(Tcp, WaitsForDataThatItAlreadyHolds) {
    TPeer peer([](int fd) {
        TPeer::Send(fd, "abcd");
        // The peer reads on instead of returning, so that the client meets silence and not the end
        // of the stream.
        TPeer::ReadAll(fd);
    });
    TQVVioTcp vio;
    Connect(vio, peer.Port);
    EXPECT_EQ(Read(vio, 1), "a");
    // The other three bytes may already have left the socket together with the first, so asking
    // the socket alone wouldn't be enough.
    EXPECT_TRUE(vio.WaitForData(0));
    EXPECT_EQ(Read(vio, 3), "bcd");
    EXPECT_FALSE(vio.WaitForData(0));
    vio.SetReceiveTimeout(1);
    EXPECT_EQ(Read(vio, 1), "");
    // EAGAIN marks a read that ran out of time, where the end of the stream leaves 0.
    EXPECT_EQ(vio.GetLastError(), EAGAIN);
}

// Such a peer sends the second piece when the first is acknowledged: after 40 ms, if nobody hurries.
TEST(Tcp, AnswersInPiecesArriveAtOnce) {
    TPeer peer([](int fd) {
        for (char byte; recv(fd, &byte, 1, 0) == 1;)
            for (const char* piece : {"answer", " in", " pieces"}) TPeer::Send(fd, piece);
    });
    // The answer must come quickly both when the client reads straight away and when it waits
    // first.
    for (bool waits : {false, true}) {
        TQVVioTcp vio;
        Connect(vio, peer.Port);
        // The best of five rounds counts, so one round slowed by a busy machine doesn't fail the
        // test.
        auto best = std::chrono::steady_clock::duration::max();
        for (int i = 0; i < 5; ++i) {
            const auto start = std::chrono::steady_clock::now();
            for (int j = 0; j < 40; ++j) {
                vio.Write(AsBytes("?"));
                // The pieces have 6 + 3 + 7 = 16 bytes and may arrive apart or joined, so the loop
                // counts bytes and not reads.
                for (size_t count = 0; count < 16;) {
                    uint8_t buffer[16];
                    if (waits) vio.WaitForData(-1);
                    size_t more = vio.ReadNoWait(buffer);
                    ASSERT_GT(more, 0u);
                    count += more;
                }
            }
            best = std::min(best, std::chrono::steady_clock::now() - start);
        }
        // 40 questions at 40 ms each would take 1600 ms; half of that is the limit.
        EXPECT_LT(best, std::chrono::milliseconds(800)) << waits;  // and not 1600
    }
}

TEST(Tcp, TellsAResetFromTheEnd) {
    TPeer peer([](int fd) {
        char byte;
        recv(fd, &byte, 1, 0);
        // Lingering for zero seconds makes the close send a reset instead of an orderly end.
        linger now{1, 0};
        setsockopt(fd, SOL_SOCKET, SO_LINGER, &now, sizeof now);
    });
    TQVVioTcp vio;
    Connect(vio, peer.Port);
    EXPECT_EQ(vio.Write(AsBytes("x")), 1u);
    EXPECT_EQ(Read(vio, 1), "");
    EXPECT_EQ(vio.GetLastError(), ECONNRESET);
    EXPECT_EQ(vio.GetLastErrorMessage(),
              "Error on data reading from the connection:\r\nConnection reset by peer.\r\nSocket Error Code: 104($68)");
    // The read has already reported the reset, so the write finds a broken pipe. It must return 0
    // and not let SIGPIPE end the program.
    EXPECT_EQ(vio.Write(AsBytes("x")), 0u);
    EXPECT_EQ(vio.GetLastError(), EPIPE);
}

TEST(Tcp, NamesWhyItCantConnect) {
    // Gives the text of the exception, or an empty one if the connect succeeds, and checks that
    // the vio keeps the same text as it throws.
    auto message = [](int port, std::string host, int timeout) -> std::string {
        TQVVioTcp vio;
        vio.SetConnectionTimeout(timeout);
        try {
            Connect(vio, port, host);
        } catch (const SocketException& error) {
            EXPECT_FALSE(vio.GetConnected());
            EXPECT_EQ(vio.GetLastErrorMessage(), error.what());
            return error.what();
        }
        return "";
    };
    int closedPort;
    {
        // The peer lives just long enough to yield a port number; once it is gone, nobody listens
        // there.
        TPeer peer([](int) {});
        closedPort = peer.Port;
    }
    for (int timeout : {0, 20}) {
        EXPECT_EQ(
            message(closedPort, "127.0.0.1", timeout),
            "Cannot connect to server on host '127.0.0.1':\r\nConnection refused.\r\nSocket Error Code: 111($6F)");
        // The top-level name "invalid" is reserved and never resolves. Only the start is compared,
        // since the resolver's own words may follow.
        EXPECT_TRUE(message(1, "no-such-host.invalid", timeout).starts_with("Unknown host 'no-such-host.invalid'."));
    }
}

TEST(Tcp, GivesUpAfterTheConnectTimeout) {
    // A listener whose queue is full answers nobody.
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(listen(listener, 0), 0);
    // The bind asked for port 0, so the number that the system chose has to be fetched.
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    int queued[4];
    for (int& fd : queued) {
        // These connects fill the queue. They don't block, because some of them will never be
        // answered.
        fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
        connect(fd, reinterpret_cast<sockaddr*>(&address), length);
    }

    // Counted after the queued sockets are open, so that the difference belongs to the vio alone.
    size_t files = OpenFiles();
    auto start = std::chrono::steady_clock::now();
    {
        TQVVioTcp vio;
        vio.SetConnectionTimeout(1);
        try {
            Connect(vio, ntohs(address.sin_port));
            ADD_FAILURE();
        } catch (const SocketException& error) {
            EXPECT_STREQ(error.what(), "Cannot connect to server on host '127.0.0.1': Connection timed out");
            // No socket call failed: the vio itself gave up, so there is no error code.
            EXPECT_EQ(error.ErrorCode(), 0);
        }
        // The vio still exists here, so the failed connect must have closed its socket without
        // waiting for the destructor.
        EXPECT_LE(OpenFiles(), files);
    }
    auto passed = std::chrono::steady_clock::now() - start;
    EXPECT_GE(passed, std::chrono::milliseconds(1000));
    EXPECT_LT(passed, std::chrono::milliseconds(1500));
    for (int fd : queued) close(fd);
    close(listener);
}

TEST(Tcp, SignalsInterruptNothing) {
    std::string text = Numbers(10'000'000), echo;
    TPeer peer([&](int fd) {
        // Both sides send about 10 MB at the same time. Without a thread for sending, each could
        // block on full buffers while nobody reads.
        std::thread sender([&] { TPeer::Send(fd, text); });
        char buffer[65536];
        while (echo.size() < text.size()) {
            ssize_t count = recv(fd, buffer, sizeof buffer, 0);
            if (count > 0) echo.append(buffer, size_t(count));
            else if (errno != EINTR) break;
        }
        sender.join();
    });
    TQVVioTcp vio;
    vio.SetConnectionTimeout(5);
    Connect(vio, peer.Port);

    struct sigaction action {
    }, oldAction;
    // Without that flag a blocking call returns EINTR when the handler has run, and the vio has to
    // carry on by itself.
    action.sa_handler = [](int) {};  // without SA_RESTART
    sigaction(SIGALRM, &action, &oldAction);
    // 1000 microseconds, so a signal comes about every millisecond during the transfer.
    itimerval every{{0, 1000}, {0, 1000}}, never{};
    setitimer(ITIMER_REAL, &every, nullptr);
    std::thread writer([&] { EXPECT_EQ(vio.Write(AsBytes(text)), text.size()); });
    EXPECT_EQ(Read(vio, text.size()), text);
    writer.join();
    // The wait may report the end of the stream; what must not come is a byte beyond the text.
    EXPECT_FALSE(vio.WaitForData(20) && !Read(vio, 1).empty());
    // The timer stops before the old handler returns, since the default action of SIGALRM ends the
    // process.
    setitimer(ITIMER_REAL, &never, nullptr);
    sigaction(SIGALRM, &oldAction, nullptr);
    vio.Close();
}

TEST(Tcp, ClosesUnderReadersAndConnects) {
    TPeer peer([](int fd) { TPeer::ReadAll(fd); });
    size_t files = OpenFiles();
    for (int i = 0; i < 500; ++i) {
        TQVVioTcp vio;
        std::atomic<int> closed = 0;
        vio.SetOnClose([&](TQVVio&) { ++closed; });
        // Odd rounds get a timeout of 5 and even ones 0, so that both ways of connecting are
        // disturbed.
        vio.SetConnectionTimeout(i % 2 * 5);
        vio.SetReceiveTimeout(0);
        std::atomic<bool> done = false;
        // The pause grows from 0 to 199 microseconds with the round, so the close hits the
        // look-up, the connect or the read at different points.
        std::thread closer([&] {
            // The first call may come before the connect has begun.
            for (; !done; vio.Close()) std::this_thread::sleep_for(std::chrono::microseconds(i % 200));
        });
        try {
            Connect(vio, peer.Port, i % 4 == 3 ? "localhost" : "127.0.0.1");
            // The peer sends nothing, so it is the close that has to end this read.
            Read(vio, 1);
        } catch (const SocketException&) {}
        done = true;
        closer.join();
        vio.Close();
        // However often Close was called, and from whichever thread, the callback ran exactly
        // once.
        EXPECT_EQ(closed, 1);
    }
    // Only look-ups that were left to themselves may still hold a file for a moment.
    for (int i = 0; i < 100 && OpenFiles() > files; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_LE(OpenFiles(), files + 1);
}

TEST(Tcp, ChoosesTheAddressFamily) {
    TPeer peer([](int fd) { TPeer::Send(fd, "6"); }, true);
    if (!peer.Port) GTEST_SKIP() << "no IPv6 here";
    for (TIPVersion version : {ivIPv4, ivIPv6, ivIPBoth}) {  // the text of an address decides
        TQVVioTcp vio;
        vio.SetIPVersion(version);
        Connect(vio, peer.Port, "::1");
        EXPECT_EQ(Read(vio, 1), "6");
        EXPECT_EQ(vio.GetRemoteAddress(), "0000:0000:0000:0000:0000:0000:0000:0001");
        EXPECT_EQ(vio.GetRemotePort(), peer.Port);
        // The version is fixed once the vio is connected, even if the new value equals the old.
        EXPECT_THROW(vio.SetIPVersion(ivIPv4), SocketException);
    }
    TQVVioTcp vio;
    EXPECT_THROW(Connect(vio, 1, "::1"), SocketException);
    // Without a connection Read throws, whereas Write returns 0 and leaves a message.
    EXPECT_THROW(Read(vio, 1), SocketException);
    EXPECT_EQ(vio.Write(AsBytes("x")), 0u);
    EXPECT_EQ(vio.GetLastErrorMessage(), "Error on data writing to the connection: Invalid socket");
}

TEST(Tcp, AcceptsCallers) {
    TQVVioTcp listener;
    listener.SetBindAddress("127.0.0.1");
    // No port is set, so the system picks one and GetLocalPort tells it.
    listener.Bind();
    listener.Listen(5);
    TQVVioTcp caller;
    Connect(caller, listener.GetLocalPort());
    // On a listener, a caller in the queue counts as data.
    ASSERT_TRUE(listener.WaitForData(1000));
    auto accepted = listener.Accept();
    EXPECT_EQ(accepted->GetRemotePort(), caller.GetLocalPort());
    EXPECT_EQ(accepted->GetRemoteAddress(), "127.0.0.1");
    // A request isn't held back until the answer to the last one has been acknowledged.
    for (TQVVioTcp* vio : {&caller, accepted.get()}) EXPECT_NE(vio->GetSocketOption(IPPROTO_TCP, TCP_NODELAY), 0);
    EXPECT_EQ(caller.Write(AsBytes("hello")), 5u);
    EXPECT_EQ(Read(*accepted, 5), "hello");

    std::thread closer([&] { listener.Close(); });
    // The close may come before or during the wait or the accept; in each case the loop has to end
    // with an exception.
    EXPECT_THROW(while (listener.WaitForData(-1)) listener.Accept(), SocketException);
    closer.join();
}

TEST(Tcp, ReceivesOnItsOwnThread) {
    std::atomic<int> round = 0;
    TPeer peer([&](int fd) {
        char byte;
        while (recv(fd, &byte, 1, 0) == 1) TPeer::Send(fd, std::string(1, char(byte + 1)));
    });
    TQVVioTcp vio;
    Connect(vio, peer.Port);
    TEvent done;
    uint8_t buffer[10];
    std::string received;
    std::function<void()> callback = [&] {
        // EndRead completes the pending read, which is what allows the next BeginRead from inside
        // the callback.
        size_t count = vio.EndRead();
        received.append(reinterpret_cast<char*>(buffer), count);
        if (++round < 5) {
            vio.BeginRead(buffer, callback);
            // The peer answers each byte with its successor, so sending back the latest one turns
            // "a" into "bcdef" in five rounds.
            vio.Write(AsBytes(received).last(1));
        } else {
            done.Set();
        }
    };
    vio.BeginRead(buffer, callback);
    // A second read can't begin while the first is pending.
    EXPECT_THROW(vio.BeginRead(buffer, callback), EError);
    vio.Write(AsBytes("a"));
    ASSERT_TRUE(done.WaitFor(5000));
    EXPECT_EQ(received, "bcdef");
    EXPECT_THROW(vio.EndRead(), EError);

    done.Reset();
    // "xy" is answered with "yz", but each call takes one byte, so the handler must be called
    // again for what is left.
    vio.OnAsyncReceive = [&](TQVVio& stream) {
        if (Read(stream, 1) == "z") done.Set();
    };
    vio.SetAsyncReceive(true);
    vio.Write(AsBytes("xy"));
    ASSERT_TRUE(done.WaitFor(5000));

    TEvent closed;
    vio.SetOnClose([&](TQVVio&) { closed.Set(); });
    vio.OnAsyncReceive = nullptr;
    vio.Close();
    // The wait is 0, so the callback must have run before Close returned.
    EXPECT_TRUE(closed.WaitFor(0));
    EXPECT_FALSE(vio.GetConnected());
}
