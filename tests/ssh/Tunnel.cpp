// Connections to the system's SSH server: every algorithm that it speaks, and much data.
#include <gtest/gtest.h>

#include "Sshd.h"
#include "crypto/Random.h"

using namespace lumaris;

namespace {

class Tunnel : public testing::Test {
protected:
    static void SetUpTestSuite() {
        if (TSshd::IsMissing()) return;
        server_ = std::make_unique<TSshd>(std::vector<std::string>{
            "Ciphers +3des-cbc,aes128-cbc,aes192-cbc,aes256-cbc", "MACs +hmac-md5,hmac-sha1,hmac-sha1-etm@openssh.com",
            "KexAlgorithms +diffie-hellman-group1-sha1,diffie-hellman-group14-sha1,diffie-hellman-group-exchange-sha1",
            "HostKeyAlgorithms +ssh-rsa", "PubkeyAcceptedAlgorithms +ssh-rsa"});
    }
    static void TearDownTestSuite() { server_.reset(); }
    void SetUp() override {
        if (!server_) GTEST_SKIP() << "there is no sshd";
    }

    // Data of odd sizes comes back as it was.
    void Exchange(const THxSSHClientSettings& settings) {
        THxSSHClient client(settings);
        client.Connect();
        auto channel = OpenTunnel(client, echo_.Port);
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
