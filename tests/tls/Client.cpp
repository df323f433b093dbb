// The client against openssl's server.
#include <thread>

#include "Peers.h"
#include "tls/SSLIOHandler.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

THxSecurityOptions Options() {
    TSSLOptions options;
    options.CA = Certificate("root.pem");
    return MakeSecurityOptions(options, "localhost");
}

std::unique_ptr<TTlsStream> Connect(int port, THxSecurityOptions options = Options()) {
    auto tcp = std::make_unique<TQVVioTcp>(TProxyOptions(), "", "127.0.0.1", port, ivIPv4);
    tcp->SetConnectionTimeout(30);
    auto stream = std::make_unique<TTlsStream>(std::move(tcp), std::move(options));
    stream->SetIsSecure(true);
    stream->Connect();
    return stream;
}

// So many bytes in both directions.
void Exchange(TTlsStream& stream, TProgram& server, size_t size) {
    std::string text(size, '\0');
    for (size_t i = 0; i < size; ++i) text[i] = char('A' + i * i % 50);
    std::thread writer([&] { server.Write(text); });
    EXPECT_EQ(stream.Write(AsBytes(text)), size);
    EXPECT_EQ(server.Read(size), text);
    std::string received(size, '\0');
    EXPECT_EQ(stream.Read({reinterpret_cast<uint8_t*>(received.data()), size}), size) << stream.GetLastErrorMessage();
    EXPECT_EQ(received, text);
    writer.join();
}

struct TCase {
    const char* Certificate;
    const char* Arguments;
    THxSSLProtocol Protocol;
    THxSSLCipherAlgorithm Suite;
};

}  // namespace

TEST(Client, SpeaksWithEveryKindOfServer) {
    NEEDS_OPENSSL;
    const TCase cases[] = {
        {"ec", "-tls1_3", spTls13, caAES_256_GCM_SHA384},
        {"rsa", "-tls1_3 -ciphersuites TLS_AES_128_GCM_SHA256", spTls13, caAES_128_GCM_SHA256},
        {"p384", "-tls1_3 -ciphersuites TLS_CHACHA20_POLY1305_SHA256", spTls13, caCHACHA20_POLY1305_SHA256},
        {"ed25519", "-tls1_3", spTls13, caAES_256_GCM_SHA384},
        {"pss", "-tls1_3", spTls13, caAES_256_GCM_SHA384},
        {"ec", "-tls1_3 -groups P-256", spTls13, caAES_256_GCM_SHA384},
        {"ec", "-tls1_3 -groups ffdhe2048", spTls13, caAES_256_GCM_SHA384},
        {"rsa", "-tls1_2", spTls12, caECDHE_RSA_AES_256_GCM_SHA384},
        {"ec", "-tls1_2", spTls12, caECDHE_ECDSA_AES_256_GCM_SHA384},
        {"ed25519", "-tls1_2 -cipher ECDHE-ECDSA-CHACHA20-POLY1305", spTls12, caECDHE_ECDSA_CHACHA20_POLY1305_SHA256},
        {"pss", "-tls1_2 -cipher ECDHE-RSA-AES128-SHA256", spTls12, caECDHE_RSA_AES_128_CBC_SHA256},
        {"p384", "-tls1_2 -cipher ECDHE-ECDSA-AES256-SHA384", spTls12, caECDHE_ECDSA_AES_256_CBC_SHA384},
        {"rsa", "-tls1_2 -cipher DHE-RSA-AES128-GCM-SHA256", spTls12, caDHE_RSA_AES_128_GCM_SHA256},
        {"rsa", "-tls1_2 -cipher AES256-GCM-SHA384", spTls12, caRSA_AES_256_GCM_SHA384},
        {"rsa", "-tls1_2 -cipher AES128-SHA -groups P-521", spTls12, caRSA_AES_128_CBC_SHA},
        {"rsa", "-tls1_1 -cipher ALL:@SECLEVEL=0", spTls11, caECDHE_RSA_AES_256_CBC_SHA},
        {"ec", "-tls1_1 -cipher ALL:@SECLEVEL=0", spTls11, caECDHE_ECDSA_AES_256_CBC_SHA},
        {"rsa", "-tls1 -cipher DHE-RSA-AES128-SHA:@SECLEVEL=0", spTls1, caDHE_RSA_AES_128_CBC_SHA},
    };
    for (const TCase& kind : cases) {
        SCOPED_TRACE(std::string(kind.Certificate) + " " + kind.Arguments);
        TOpenssl server(kind.Certificate, kind.Arguments);
        ASSERT_NE(server.Port, 0);
        try {
            auto stream = Connect(server.Port);
            EXPECT_EQ(stream->State().Protocol, kind.Protocol);
            EXPECT_EQ(stream->State().Suite->Algorithm, kind.Suite);
            Exchange(*stream, server, 100000);
        } catch (const std::exception& error) { ADD_FAILURE() << error.what(); }
    }
}

}  // namespace lumaris
