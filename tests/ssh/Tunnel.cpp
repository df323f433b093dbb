// Connections to the system's SSH server: every algorithm that it speaks, and much data.
#include <gtest/gtest.h>

#include <fstream>

#include "Sshd.h"
#include "crypto/Random.h"

using namespace lumaris;

namespace {

// gtest builds a new fixture object for each test, so echo_ is fresh each time, while the static
// server_ serves the whole suite. Tests that need other configuration lines start a TSshd of their
// own.
class Tunnel : public testing::Test {
protected:
    static void SetUpTestSuite() {
        if (TSshd::IsMissing()) return;
        server_ = std::make_unique<TSshd>(std::vector<std::string>{
            "Ciphers +3des-cbc,aes128-cbc,aes192-cbc,aes256-cbc", "MACs +hmac-md5,hmac-sha1,hmac-sha1-etm@openssh.com",
            "KexAlgorithms +diffie-hellman-group1-sha1,diffie-hellman-group14-sha1,diffie-hellman-group14-sha256,"
            "diffie-hellman-group16-sha512,diffie-hellman-group18-sha512,diffie-hellman-group-exchange-sha1,"
            "diffie-hellman-group-exchange-sha256",
            "HostKeyAlgorithms +ssh-rsa", "PubkeyAcceptedAlgorithms +ssh-rsa", "PermitOpen 127.0.0.1:*"});
    }
    static void TearDownTestSuite() { server_.reset(); }
    void SetUp() override {
        // A skip in SetUp keeps the test's body from running, so the tests dereference server_
        // without asking.
        if (!server_) GTEST_SKIP() << "there is no sshd";
    }

    // Data of odd sizes comes back as it was.
    void Exchange(const THxSSHClientSettings& settings) {
        THxSSHClient client(settings);
        client.Connect();
        auto channel = OpenTunnel(client, echo_.Port);
        // 15 is a byte short of an AES block, 16 fills it, and 100001 is 3 * 32768 + 1697. One
        // channel carries them all, so a byte left over from one round would spoil the next. A
        // failed ASSERT leaves just Exchange; the caller goes on with its next algorithm.
        for (size_t size : {1, 15, 16, 32768, 100001}) {
            TBytes data = RandomBytes(size);
            ASSERT_EQ(channel->SendData(data), size);
            ASSERT_EQ(ReadFully(*channel, size), data);
        }
    }

    static inline std::unique_ptr<TSshd> server_;
    TEcho echo_;
};

}  // namespace

TEST_F(Tunnel, SpeaksEveryCipherAndMac) {
    for (const char* cipher :
         {"aes128-ctr", "aes192-ctr", "aes256-ctr", "aes128-gcm@openssh.com", "aes256-gcm@openssh.com",
          "chacha20-poly1305@openssh.com", "aes128-cbc", "aes192-cbc", "aes256-cbc", "3des-cbc"}) {
        SCOPED_TRACE(cipher);
        THxSSHClientSettings settings = server_->Settings();
        // SSH negotiates the two directions separately, so the name has to stand in both lists to
        // rule out another cipher.
        settings.Connection.CiphersClient.SetAsString(cipher);
        settings.Connection.CiphersServer.SetAsString(cipher);
        Exchange(settings);
    }
    for (const char* mac : {"hmac-sha2-256", "hmac-sha2-512", "hmac-sha1", "hmac-md5", "hmac-sha2-256-etm@openssh.com",
                            "hmac-sha2-512-etm@openssh.com", "hmac-sha1-etm@openssh.com"}) {
        SCOPED_TRACE(mac);
        THxSSHClientSettings settings = server_->Settings();
        settings.Connection.HMACAlgorithms.SetAsString(mac);
        Exchange(settings);
    }
}

TEST_F(Tunnel, HidesItsPacketsAmongOthers) {
    THxSSHClientSettings settings = server_->Settings();
    settings.Connection.MsgIgnoreRate = 100;
    Exchange(settings);
}

TEST_F(Tunnel, SpeaksEveryKeyExchange) {
    for (const char* method :
         {"curve25519-sha256", "ecdh-sha2-nistp521", "ecdh-sha2-nistp384", "ecdh-sha2-nistp256",
          "diffie-hellman-group-exchange-sha256", "diffie-hellman-group16-sha512", "diffie-hellman-group18-sha512",
          "diffie-hellman-group14-sha256", "diffie-hellman-group14-sha1", "diffie-hellman-group1-sha1",
          "diffie-hellman-group-exchange-sha1"}) {
        SCOPED_TRACE(method);
        THxSSHClientSettings settings = server_->Settings();
        settings.Connection.KeyExchangeAlgorithms.SetAsString(method);
        Exchange(settings);
    }
}

TEST_F(Tunnel, KnowsTheServersKeyOfEachKind) {
    for (const char* kind : {"rsa", "ecdsa", "ed25519"}) {
        SCOPED_TRACE(kind);
        // This shows that the unchanged settings work, so the failure below comes from the
        // replaced HostKey alone.
        Exchange(server_->Settings(kind));
        // Another kind of key than the one that is trusted is another key.
        THxSSHClientSettings settings = server_->Settings(kind);
        settings.Connection.HostKey = server_->Key("rsa.pub");
        THxSSHClient client(settings);
        EXPECT_THROW(client.Connect(), EHxError);
    }
    for (const char* name : {"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"}) {
        // Without the plus sign the line replaces the default list. The three names share the RSA
        // key type and differ in the hash: SHA-1, SHA-256 and SHA-512.
        TSshd strict({std::string("HostKeyAlgorithms ") + name});
        THxSSHClient client(strict.Settings("rsa"));
        client.Connect();
        EXPECT_EQ(client.Connection()->Info().HostKeyAlgorithmName, name);
    }
}

// As the usual guides harden servers; the last MAC isn't ours. The keys change as the data passes.
TEST_F(Tunnel, ReachesHardenedServers) {
    // In the second set the only MAC is one that the client lacks. The connection must come up all
    // the same, because both ciphers authenticate their packets themselves and need no MAC beside
    // them.
    for (const auto& lines :
         {std::vector<std::string>{"RekeyLimit 1M", "MACs hmac-sha2-512-etm@openssh.com,umac-128-etm@openssh.com"},
          {"RekeyLimit 1M", "MACs umac-128-etm@openssh.com",
           "Ciphers chacha20-poly1305@openssh.com,aes256-gcm@openssh.com"}}) {
        SCOPED_TRACE(lines[1]);
        TSshd server(lines);
        THxSSHClientSettings settings = server.Settings();
        settings.RekeyLimit = "1M";
        THxSSHClient client(settings);
        client.Connect();
        auto channel = OpenTunnel(client, echo_.Port);
        const TBytes data = RandomBytes(2 << 20);
        // Writing and reading must overlap: once the windows are full, the echo takes no more
        // until its answers are read, and a single thread would wait for itself.
        std::thread writer([&] { EXPECT_EQ(channel->SendData(data), data.size()); });
        // EXPECT_TRUE keeps a mismatch from printing megabytes. An ASSERT would return before the
        // join, and destroying a joinable thread ends the program.
        EXPECT_TRUE(ReadFully(*channel, data.size()) == data);
        writer.join();
    }
}

// 30 MB each way at once, while the keys change with every megabyte.
TEST_F(Tunnel, RenewsKeysUnderLoad) {
    constexpr size_t size = 30 << 20;
    const TBytes data = RandomBytes(size);
    for (bool byServer : {true, false}) {
        SCOPED_TRACE(byServer ? "server" : "client");
        // One side alone gets the limit, so that each in turn is the one that starts the
        // exchanges. The debug level makes sshd log the messages counted below.
        TSshd server({"LogLevel DEBUG", byServer ? "RekeyLimit 1M" : ""});
        THxSSHClientSettings settings = server.Settings();
        if (!byServer) settings.RekeyLimit = "1M";
        THxSSHClient client(settings);
        client.Connect();
        auto channel = OpenTunnel(client, echo_.Port);
        std::thread writer([&] {
            size_t sent = 0;
            // The pieces have 1, 9974, 19947 bytes and so on; after 109704 the remainder brings
            // the step back to 19677. The step is never zero, and min() keeps the last piece
            // within the data.
            for (size_t step = 1; sent < size; step = step % 100000 + 9973)
                sent += channel->SendData(std::span(data).subspan(sent, std::min(step, size - sent)));
        });
        EXPECT_TRUE(ReadFully(*channel, size) == data);
        writer.join();
        client.Disconnect();

        std::ifstream log(server.Path("log"));
        std::string text(std::istreambuf_iterator<char>(log), {});
        int exchanges = 0;
        // Moving on by one keeps find() from meeting the same line again. The first handshake
        // counts too; 30 MB at a megabyte per exchange leave ample room above 10.
        for (size_t at = 0; (at = text.find("SSH2_MSG_KEXINIT received", at)) != text.npos; ++at) ++exchanges;
        EXPECT_GT(exchanges, 10);
    }
}

TEST_F(Tunnel, LateReadersCostOneWindow) {
    std::atomic<size_t> sent = 0;
    // The source sends until 50 MB are gone or send() fails, and blocks while nobody reads.
    // MSG_NOSIGNAL turns a broken connection into an error instead of a signal that kills the
    // tests. The counter is atomic because the test reads it from another thread.
    TPeer source([&](int fd) {
        std::string block(65536, 'x');
        for (ssize_t count; sent < (50u << 20) && (count = send(fd, block.data(), block.size(), MSG_NOSIGNAL)) > 0;)
            sent += size_t(count);
    });
    THxSSHClient client(server_->Settings());
    client.Connect();
    auto channel = OpenTunnel(client, source.Port);
    size_t window = client.Connection()->Parameters().WindowSize;
    EXPECT_EQ(channel->Buffer().WaitForData(window, 30000), heSuccess);
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    // The pause gives surplus data time to arrive. The length must still be exactly the window, as
    // the server may not send more before the client grants it.
    EXPECT_EQ(channel->Buffer().DataLength(), window);
    // The rest comes as it is read, and then the end.
    size_t total = 0;
    while (size_t count = ReadFully(*channel, 1 << 20).size()) total += count;
    // The loop above ends with an empty read, after the source's end has come through, so the
    // counter no longer changes.
    EXPECT_EQ(total, sent);
    EXPECT_GE(total, 50u << 20);
}

TEST_F(Tunnel, TellsWhyItCannotBeOpened) {
    THxSSHClient client(server_->Settings());
    client.Connect();
    try {
        // The server accepts the request but can't connect to the port, and its reason becomes the
        // exception's text. FAIL() returns from the test if nothing is thrown.
        OpenTunnel(client, 1);
        FAIL();
    } catch (const EHxError& error) {
        EXPECT_EQ(error.ErrorCode(), heOpenChannelError);
        EXPECT_STREQ(error.what(), "Connection refused");
    }
    // The connection is as good as before.
    auto channel = OpenTunnel(client, echo_.Port);
    channel->SendData(AsBytes("still here"));
    EXPECT_EQ(AsText(ReadFully(*channel, 10)), "still here");
}

TEST_F(Tunnel, NamesPlacesThatAreNotForwardedTo) {
    THxSSHClient client(server_->Settings());
    client.Connect();
    // The call returns before the server has answered; the refusal surfaces in WaitOpened.
    auto channel = client.Connection()->OpenDirectTcpip("database", 1521);
    try {
        channel->WaitOpened(TDeadline::After(30000));
        FAIL();
    } catch (const EHxError& error) { EXPECT_STREQ(error.what(), "open failed: database:1521"); }
}

TEST_F(Tunnel, EachDirectionEndsForItself) {
    // The peer answers only after it has read to the end. An answer thus proves that SendEof
    // arrived and that the other direction was still open.
    TPeer counter([](int fd) { TPeer::Send(fd, std::to_string(TPeer::ReadAll(fd).size())); });
    THxSSHClient client(server_->Settings());
    client.Connect();
    auto channel = OpenTunnel(client, counter.Port);
    channel->SendData(TBytes(100000));
    channel->SendEof();
    EXPECT_EQ(AsText(ReadFully(*channel, 100)), "100000");
    channel->WaitClosed();
}

// A reader and a writer that wait are woken.
TEST_F(Tunnel, DisconnectEndsWhoeverWaits) {
    TEvent done;
    // The handler neither reads nor writes but holds its socket until done is set, so both threads
    // below get stuck: the reader for lack of data, the writer once the window and the buffers are
    // full.
    TPeer silent([&](int) { done.WaitFor(); });
    THxSSHClient client(server_->Settings());
    client.Connect();
    auto channel = OpenTunnel(client, silent.Port);
    std::thread reader([&] { EXPECT_EQ(ReadFully(*channel, 1).size(), 0u); });
    std::thread writer([&] { EXPECT_LT(channel->SendData(TBytes(20 << 20)), size_t(20 << 20)); });
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    client.Disconnect();
    reader.join();
    writer.join();
    EXPECT_FALSE(client.GetConnected());
    done.Set();
}

// Readers and writers that are busy at that moment don't take it for a failure either.
TEST_F(Tunnel, DisconnectIsNoFailure) {
    // The disconnect meets the threads at a different point each time, hence the many rounds.
    for (int i = 0; i < 30; ++i) {
        THxSSHClient client(server_->Settings());
        client.Connect();
        TEcho echo;  // serves one after the other
        // quiet occupies echo_ for the whole round, so busy needs an echo of its own.
        auto quiet = OpenTunnel(client, echo_.Port), busy = OpenTunnel(client, echo.Port);
        std::thread reader([&] { EXPECT_NO_THROW(EXPECT_EQ(ReadFully(*quiet, 1).size(), 0u)); });
        // An exception that leaves a thread's function ends the program, so it is caught inside.
        // The loop ends with the first short count, which is how a disconnect shows itself to a
        // writer.
        std::thread writer([&] { EXPECT_NO_THROW(while (busy->SendData(TBytes(1000)) == 1000)); });
        // Someone must take the echoes, or the writer would soon stand still at a full window
        // instead of being busy.
        std::thread echoed([&] { EXPECT_NO_THROW(while (!ReadFully(*busy, 1000).empty())); });
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
        client.Disconnect();
        reader.join();
        writer.join();
        echoed.join();
    }
}
