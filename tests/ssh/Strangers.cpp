// Servers that lie, break off or keep silent, and a relay that slips packets in.
#include <gtest/gtest.h>

#include <atomic>

#include "Sshd.h"
#include "crypto/Random.h"
#include "pki/SshData.h"
#include "ssh/Messages.h"
#include "ssh/SSHChannel.h"

using namespace lumaris;

namespace {

// A new packet object has no transforms, so the result is framed and padded but not encrypted, as
// packets are before keys are agreed.
std::string Clear(TByteView payload) {
    TSsh2Packet packet;
    TSshWriter(packet.Begin()).WriteBytes(payload);
    return std::string(AsText(packet.Seal()));
}

// What a server offers that takes everything.
TBytes ServerInit(std::string_view methods) {
    // The type byte and 16 bytes of cookie, left at zero. The ten lists after it must keep their
    // order, since the client takes their meaning from their place.
    TBytes message(17);
    message[0] = SSH_MSG_KEXINIT;
    TSshWriter writer(message);
    for (std::string_view names :
         {methods, std::string_view("ssh-ed25519"), std::string_view("aes256-ctr"), std::string_view("aes256-ctr"),
          std::string_view("hmac-sha2-256"), std::string_view("hmac-sha2-256"), std::string_view("none"),
          std::string_view("none"), std::string_view(), std::string_view()})
        writer.WriteString(names);
    writer.WriteBool(false);
    writer.WriteUInt32(0);
    return message;
}

// The number is all ones and exactly so many bits long: 1024 bits make 128 bytes of 0xFF. Nothing
// here makes it a prime; the tests are about its size and the generator.
std::string Group(size_t bits, int64_t generator = 2) {
    TBytes prime(bits / 8, 0xFF), message{SSH_MSG_KEX_DH_GEX_GROUP};
    message.reserve(100);
    TSshWriter writer(message);
    writer.WriteMPInt(prime);
    writer.WriteMPInt(TBigInteger(generator).GetBytes());
    return Clear(message);
}

const std::string Hello = "SSH-2.0-Test\r\n";

// Connects to a server that says this and then no more. Returns the error's code and text.
std::pair<THxErrorCode, std::string> Meet(const std::string& words, bool hangUp = false, int timeout = 20) {
    TEvent done;
    TPeer peer([&](int fd) {
        TPeer::Send(fd, words);
        // Closes only the sending half: the client reads the words and then the end of the stream.
        // Without it the connection stays open and silent, and the client's timeout has to end the
        // wait.
        if (hangUp) shutdown(fd, SHUT_WR);
        done.WaitFor();
    });
    THxSSHClientSettings settings{.HostName = "127.0.0.1", .Port = peer.Port, .Timeout = timeout};
    settings.Connection.User = "somebody";
    THxSSHClient client(settings);
    std::pair<THxErrorCode, std::string> result{heSuccess, "nothing went wrong"};
    try {
        client.Connect();
    } catch (const EHxError& error) {
        result = {error.ErrorCode(), error.what()};
    } catch (const std::exception& error) { result = {heInternalError, error.what()}; }
    // Comes after both catch clauses, because the peer's thread waits without limit and must be
    // released when Connect throws, too.
    done.Set();
    return result;
}

}  // namespace

TEST(LyingServer, IsFoundOut) {
    const std::string group = Hello + Clear(ServerInit("diffie-hellman-group-exchange-sha256"));
    const std::string fixed = Hello + Clear(ServerInit("diffie-hellman-group14-sha256"));
    const std::string curve = Hello + Clear(ServerInit("curve25519-sha256"));
    auto reply = [](TByteView number) {
        TBytes message{SSH_MSG_KEXDH_REPLY};
        message.reserve(1000);
        TSshWriter writer(message);
        writer.WriteString("key");
        writer.WriteString(number);
        writer.WriteString("signature");
        return Clear(message);
    };
    // The leading zero keeps the number positive. It is 2^2048 - 1, greater than the 2048-bit
    // prime of group 14.
    TBytes tooLarge(257, 0xFF);
    tooLarge[0] = 0;
    // Replies share their type number with the group message of the group exchange, so in the row
    // of group and reply the client reads "key" as the prime. Errors that aren't EHxError appear
    // as heInternalError, as for "SSH-x.0".
    struct {
        std::string Words;
        THxErrorCode Error;
        const char* Text;
    } const cases[] = {
        {std::string(70000, 'x'), heInvalidServerVersion, "Format of server version is invalid"},
        {std::string(70000, '\n'), heInvalidServerVersion, "Format of server version is invalid"},
        {"SSH-1.5-Server\r\n", heNotCompatibleServerVersion, "not compatible for SSH2"},
        {"SSH-20-Server\r\n", heInvalidServerVersion, "(SSH-20-Server)"},
        {"SSH-2.0\r\n", heInvalidServerVersion, "(SSH-2.0)"},
        {"SSH-x.0-Server\r\n", heInternalError, "not a valid integer"},
        {Hello + std::string("\xFF\xFF\xFF\xFF....", 8), heInvalidPacketSize, "Packet size"},
        {Hello + Clear(TBytes{SSH_MSG_USERAUTH_SUCCESS}), heUnexpectedPacketType, ""},
        {Hello + Clear(TBytes{SSH_MSG_NEWKEYS}), heUnexpectedPacketType, ""},
        {Hello + Clear(ServerInit("unheard-of")), heInvalidKeyExchangeAlgorithm, "<-> unheard-of)"},
        {group + Group(16), heInvalidMessage, ""},
        {group + Group(20000), heInvalidMessage, ""},
        {group + Group(2048, 1), heInvalidMessage, ""},
        {group + reply(TBytes(32, 1)), heInvalidMessage, ""},
        {fixed + reply({}), heServerF_OutOfRange, "out of range"},
        {fixed + reply(tooLarge), heServerF_OutOfRange, "out of range"},
        {fixed + reply(TBytes(256, 1)), heUnexpectedEOP, ""},
        {curve + reply(TBytes(31, 1)), heWrongECPointFormat, ""},
        {curve + reply(TBytes(32)), heIllegalKeyShareParameters, ""},
        {curve + Clear(TBytes{SSH_MSG_NEWKEYS}), heUnexpectedPacketType, ""},
    };
    for (const auto& [words, expected, text] : cases) {
        auto [error, message] = Meet(words);
        EXPECT_EQ(error, expected) << message << " for " << words.substr(0, 100);
        EXPECT_NE(message.find(text), std::string::npos) << message;
    }
}

TEST(LyingServer, MaySendAnyBytes) {
    const std::string words = Hello + Clear(ServerInit("diffie-hellman-group-exchange-sha256")) + Group(1024);
    for (size_t i = 0; i < 300; ++i) {
        // Rounds divisible by 3 cut nothing. Round 5 takes 2 * 5 = 10 bytes off the end, and the
        // most is 2 * 96 = 192, in round 290; the words are longer than that.
        std::string damaged = words.substr(0, words.size() - i % 3 * (i % 97));
        damaged[i * 7919 % damaged.size()] ^= char(1 << i % 8);
        // Any error will do, as the server stops talking anyway; hanging up spares the client the
        // wait for its timeout.
        EXPECT_NE(Meet(damaged, true).first, heSuccess);
    }
}

TEST(LyingServer, CanGreetAtLength) {
    // The line counts, whatever comes before; then nothing follows.
    EXPECT_EQ(Meet("Welcome!\r\nSSH-2\r\nssh-2.5-x\r\n", true).second, "Socket closed. Cannot receive data");
    // Version 1.99 stands for a server that also speaks 2, and here the line ends without a
    // carriage return. That the error is about the socket shows the greeting was accepted.
    EXPECT_EQ(Meet("SSH-1.99-Server\n", true).second, "Socket closed. Cannot receive data");
}

TEST(LyingServer, MayNotKeepUsWaiting) {
    std::string words = Hello + Clear(ServerInit("curve25519-sha256"));
    // Silence before the greeting, within it, after it, one byte short of the offer's end and
    // after the offer: the timeout of 1 must hold in each.
    for (size_t length : {size_t(0), size_t(5), Hello.size(), words.size() - 1, words.size()}) {
        const uint64_t start = GetTickCount();
        EXPECT_EQ(Meet(words.substr(0, length), false, 1).first, heConnectionTimeout) << length;
        EXPECT_LT(GetTickCount() - start, 20000u);
    }
}

TEST(LyingServer, CancellingEndsTheWait) {
    TEvent done;
    TPeer peer([&](int) { done.WaitFor(); });
    THxSSHClientSettings settings{.HostName = "127.0.0.1", .Port = peer.Port, .Timeout = 60};
    settings.Connection.User = "somebody";
    THxSSHClient client(settings);
    THxCancellationToken token;
    std::thread canceller([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        token.Cancel();
    });
    EXPECT_THROW(client.Connect(TDeadline::After(60000), &token), std::exception);
    canceller.join();
    done.Set();
}

namespace {

// Between client and server: puts a meaningless packet in front of the server's packet with
// this number (-1: nowhere), while packets are still clear.
struct TRelay : TPeer {
    TRelay(int port, int place) : TPeer([=, this](int fd) { Serve(fd, port, place); }) {}
    std::atomic<bool> Silent = false;  // keeps what comes from the server
    std::atomic<bool> Deaf = false;    // takes nothing from either
    std::atomic<int> Pause = 0;        // milliseconds in which it gathers bytes, to send them at once

    void Serve(int client, int port, int place) {
        int server = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        if (connect(server, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) return;
        // Each direction needs its own thread. Whichever copy ends first shuts down the other's
        // source, so both end and join returns.
        std::thread back([=, this] {
            Copy(client, server);
            shutdown(server, SHUT_RDWR);
        });
        // Passes on the greeting byte by byte up to its line end, so that the next byte read
        // starts a packet.
        char c = 0;
        while (c != '\n' && recv(server, &c, 1, 0) == 1) Send(client, {&c, 1});
        // With -1 the loop is skipped. With 0 the extra packet goes first; with 1 the server's
        // first packet passes whole and the extra one follows it.
        for (int i = 0; i <= place; ++i) {
            if (i == place) {
                TBytes ignore{SSH_MSG_IGNORE, 0, 0, 0, 0};
                Send(client, Clear(ignore));
                break;
            }
            // Clear packets begin with the length of what follows, so whole ones can be passed on.
            // This can't work once the length is encrypted or a MAC follows.
            uint8_t length[4];
            if (recv(server, length, 4, MSG_WAITALL) != 4) break;
            std::string packet(LoadBE<uint32_t>(length), 0);
            if (recv(server, packet.data(), packet.size(), MSG_WAITALL) != ssize_t(packet.size())) break;
            Send(client, AsText(length));
            Send(client, packet);
        }
        Copy(server, client);
        shutdown(client, SHUT_RDWR);
        back.join();
        close(server);
    }
    void Copy(int from, int to) {
        char buffer[65536];
        // Peeking leaves the byte in the socket, so under Deaf nothing more is taken and the
        // sender's data back up. Under Silent they are taken and dropped, whichever way they go.
        while (recv(from, buffer, 1, MSG_PEEK) > 0) {
            while (Deaf) std::this_thread::sleep_for(std::chrono::milliseconds(10));
            std::this_thread::sleep_for(std::chrono::milliseconds(Pause));
            const ssize_t count = recv(from, buffer, sizeof buffer, 0);
            if (count > 0 && !Silent) Send(to, {buffer, size_t(count)});
        }
    }
};

}  // namespace

TEST(StrictExchange, NobodySlipsPacketsIn) {
    if (TSshd::IsMissing()) GTEST_SKIP() << "there is no sshd";
    TSshd server;
    // With -1 the relay adds nothing, which shows that a refusal for 0 and 1 is due to the extra
    // packet.
    for (int place : {-1, 0, 1}) {
        TRelay relay(server.Port, place);
        THxSSHClientSettings settings = server.Settings();
        settings.Port = relay.Port;
        THxSSHClient client(settings);
        try {
            client.Connect();
            EXPECT_EQ(place, -1);
        } catch (const EHxError& error) {
            EXPECT_NE(place, -1);
            EXPECT_EQ(error.ErrorCode(), heUnexpectedPacketType) << error.what();
        }
    }
}

// The first data are there as soon as the channel is, and more come while they are read.
TEST(DirectChannel, MayHearFromTheServerFirst) {
    if (TSshd::IsMissing()) GTEST_SKIP() << "there is no sshd";
    const std::string text = BytesToHex(RandomBytes(100000));
    TPeer speaker([&](int fd) { TPeer::Send(fd, text); });
    TSshd server;
    TRelay relay(server.Port, -1);
    THxSSHClientSettings settings = server.Settings();
    settings.Port = relay.Port;
    THxSSHClient client(settings);
    client.Connect();
    // Set after the login, so that the channel's opening and the first data can reach the client
    // in one piece.
    relay.Pause = 50;

    THxSSHChannel channel(client, {.DestHost = "127.0.0.1", .DestPort = speaker.Port, .Direct = true});
    std::string received;
    std::atomic<int> callers = 0, most = 0;
    TEvent done;
    channel.EventsCallMode = ecDirectly;
    channel.OnAsyncReceive = [&] {
        // The sleep keeps a call open long enough for a second one to overlap. Then most would be
        // 2, and the text is no longer touched, as nothing locks it.
        most = std::max<int>(most, ++callers);
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        if (most == 1) received += channel.ReadString();
        if (most > 1 || received.size() >= text.size()) done.Set();
        --callers;
    };
    channel.Connect();
    EXPECT_TRUE(done.WaitFor(60000));
    channel.Disconnect();
    EXPECT_EQ(most, 1);
    EXPECT_TRUE(received == text);

    // Enough of it: the first call ends the connection, while more is on its way.
    channel.OnAsyncReceive = [&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        // Runs inside the receiving call, so it can't wait for that call to return; hence the
        // polling below, for up to 600 * 100 ms.
        client.Disconnect();
    };
    channel.Connect();
    auto isConnected = [&] { return client.GetConnected() || channel.GetConnected(); };
    for (int i = 0; i < 600 && isConnected(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_FALSE(isConnected());
}

// Closing a channel doesn't wait for a writer who waits for the server.
TEST(DirectChannel, ClosesWhenTheServerTakesNothing) {
    if (TSshd::IsMissing()) GTEST_SKIP() << "there is no sshd";
    TEcho echo;
    TSshd server;
    TRelay relay(server.Port, -1);
    THxSSHClientSettings settings = server.Settings();
    settings.Port = relay.Port;
    // A small send buffer fills soon, so the write of 1000000 bytes gets stuck once the relay is
    // deaf.
    settings.SocketSendBufferSize = 10000;
    THxSSHClient client(settings);
    THxSSHChannel channel(client, {.DestHost = "127.0.0.1", .DestPort = echo.Port, .Direct = true});
    channel.Connect();
    relay.Deaf = true;
    std::thread writer([&] {
        try {
            channel.Write(TBytes(1000000));
        } catch (const EError&) {
            // The connection has ended.
        }
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    channel.Disconnect();
    // Copy waits on Deaf without looking at its sockets, so the relay's threads can end only after
    // this.
    relay.Deaf = false;
    writer.join();
    EXPECT_FALSE(client.GetConnected());
}

// While the user thinks, the server hangs up or the time runs out.
TEST(NewHostKey, MayBeLookedAtForLong) {
    if (TSshd::IsMissing()) GTEST_SKIP() << "there is no sshd";
    // The user takes 6 seconds: first longer than the server's 4 for a login, then longer than the
    // client's own 4.
    for (auto [grace, timeout] : {std::pair("LoginGraceTime 4", 60), {"LoginGraceTime 60", 4}}) {
        SCOPED_TRACE(grace);
        TSshd server({grace});
        THxSSHClientSettings settings = server.Settings();
        settings.Timeout = timeout;
        settings.Connection.HostKey = nullptr;
        int asked = 0;
        settings.Connection.OnServerKeyValidate = [&](const TKeyRef&) {
            ++asked;
            std::this_thread::sleep_for(std::chrono::seconds(6));
            return true;
        };
        THxSSHClient client(settings);
        EXPECT_NO_THROW(client.Connect());
        // In the first round the server has hung up by then, so logging in takes a new connection,
        // and the answer already given must serve for it.
        EXPECT_EQ(asked, 1);
    }
}

TEST(KeepAlive, NoticesASilentServer) {
    if (TSshd::IsMissing()) GTEST_SKIP() << "there is no sshd";
    TSshd server;
    TRelay relay(server.Port, -1);
    // Declared before the client, so it outlives the client whose callback sets it.
    TEvent ended;
    THxSSHClientSettings settings = server.Settings();
    settings.Port = relay.Port;
    settings.Connection.ServerAliveInterval = 1;
    settings.Connection.ServerAliveCountMax = 2;
    settings.Connection.OnDisconnected = [&] { ended.Set(); };
    THxSSHClient client(settings);
    client.Connect();
    // Four seconds hold more intervals than the 2 that may go unanswered, so the server's answers
    // must count.
    EXPECT_FALSE(ended.WaitFor(4000));  // it answers
    // The sockets stay open, so only missing answers can tell the client.
    relay.Silent = true;
    EXPECT_TRUE(ended.WaitFor(60000));
    EXPECT_FALSE(client.GetConnected());
    EXPECT_THROW(client.Connection()->OpenSession(), EHxError);
}
