// The client against openssl's server.
#include <fstream>
#include <thread>

#include "../base/Raised.h"
#include "Peers.h"
#include "tls/SSLIOHandler.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

// The common starting point: root.pem is the authority and localhost the expected name. Tests of
// refusals depart from it.
THxSecurityOptions Options() {
    TSSLOptions options;
    options.CA = Certificate("root.pem");
    return MakeSecurityOptions(options, "localhost");
}

// Security is switched on before connecting, so Connect() includes the handshake and a refused
// certificate is thrown from here. Tests that need the stream after a failure, or a plain
// transport first, do these steps themselves in the other order. The options are taken by value,
// so callers can use theirs again.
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
    // i * i % 50 gives 0 to 49, thus characters from 'A' to 'r' and never a line feed; i = 8 gives
    // 64 % 50 = 14, an 'O'. The steps are uneven, so shifted or swapped pieces show up in the
    // comparison.
    for (size_t i = 0; i < size; ++i) text[i] = char('A' + i * i % 50);
    // The server's input is fed from a second thread, so that both directions are under way at
    // once and a full pipe can't stop the test.
    std::thread writer([&] { server.Write(text); });
    EXPECT_EQ(stream.Write(AsBytes(text)), size);
    EXPECT_EQ(server.Read(size), text);
    std::string received(size, '\0');
    EXPECT_EQ(stream.Read({reinterpret_cast<uint8_t*>(received.data()), size}), size) << stream.GetLastErrorMessage();
    EXPECT_EQ(received, text);
    writer.join();
}

// The first two members start the server; the last two are what the client's state must show after
// the handshake.
struct TCase {
    const char* Certificate;
    const char* Arguments;
    THxSSLProtocol Protocol;
    THxSSLCipherAlgorithm Suite;
};

}  // namespace

TEST(Client, SpeaksWithEveryKindOfServer) {
    NEEDS_OPENSSL;
    // The -groups cases force other key exchange groups. SECLEVEL=0 is there because newer OpenSSL
    // releases refuse TLS 1.0 and 1.1 at higher levels.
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
    int served = 0;
    for (const TCase& kind : cases) {
        SCOPED_TRACE(std::string(kind.Certificate) + " " + kind.Arguments);
        char code[16];
        const unsigned number = CipherSuites::Get(kind.Suite).Code;
        // The suite's number is written as its two bytes: 0x1301 becomes "0x13,0x01".
        std::snprintf(code, sizeof code, "0x%02X,0x%02X", number >> 8, number & 0xFF);
        // What the installed openssl doesn't offer is left out rather than failed. The count of
        // served cases keeps the test from passing when that happens to all of them.
        if (!Offers(kind.Arguments, code)) continue;
        TOpenssl server(kind.Certificate, kind.Arguments);
        EXPECT_NE(server.Port, 0);
        // Catching here lets the remaining cases run after one has failed.
        try {
            auto stream = Connect(server.Port);
            EXPECT_EQ(stream->State().Protocol, kind.Protocol);
            EXPECT_EQ(stream->State().Suite->Algorithm, kind.Suite);
            Exchange(*stream, server, 100000);
            ++served;
        } catch (const std::exception& error) { ADD_FAILURE() << error.what(); }
    }
    EXPECT_GT(served, 0) << "every case was left out";
}

// Another implementation, stricter in places.
TEST(Client, SpeaksWithGnutls) {
    NEEDS_OPENSSL;
    for (const char* priority :
         {"NORMAL:-VERS-ALL:+VERS-TLS1.3", "NORMAL:-VERS-ALL:+VERS-TLS1.2", "NORMAL:-GROUP-ALL:+GROUP-SECP384R1"}) {
        SCOPED_TRACE(priority);
        TProgram server("gnutls-serv --echo --crlf -q -a -p %d --priority " + std::string(priority) +
                        " --x509certfile " + Certificate("chain-ec.pem") + " --x509keyfile " + Certificate("ec.key"));
        if (server.Port == 0) GTEST_SKIP() << "needs gnutls-serv";
        auto stream = Connect(server.Port);
        // The line feed completes the line that the server echoes, so 5001 bytes are expected
        // back.
        std::string text = std::string(5000, 'x') + "\n", received(text.size(), '\0');
        stream->Write(AsBytes(text));
        stream->Read({reinterpret_cast<uint8_t*>(received.data()), received.size()});
        EXPECT_EQ(received, text);
    }
}

TEST(Client, ShowsItsCertificate) {
    NEEDS_OPENSSL;
    for (const char* name : {"client-rsa", "client-p384", "client-ed25519"})
        for (const char* protocol : {"-tls1_2", "-tls1_3", "-tls1_1 -cipher ALL:@SECLEVEL=0"}) {
            // Index 6 is the digit after the underscore: '1' in "-tls1_1", '2' in "-tls1_2".
            if (name == std::string("client-ed25519") && protocol[6] == '1') continue;  // younger than that
            SCOPED_TRACE(std::string(name) + protocol);
            // The capital -Verify makes a client certificate compulsory, where -verify would
            // merely ask for one. The blank within the file name's string separates it from the
            // protocol.
            TOpenssl server("rsa", "-Verify 3 -verify_return_error -CAfile " + Certificate("root.pem ") + protocol);
            TSSLOptions options;
            options.CA = Certificate("root.pem");
            options.Cert = Certificate(name + std::string(".pem"));
            options.Key = Certificate(name + std::string(".key"));
            THxSecurityOptions security = MakeSecurityOptions(options, "localhost");
            // The server is told of the root alone, so the client has to send the intermediate
            // along with its own certificate.
            security.Certificate.Chain.push_back(LoadCertificateFile(Certificate("inter.pem"))[0]);
            Exchange(*Connect(server.Port, security), server, 1000);

            // Without it the server ends the connection, in TLS 1.3 only after the handshake.
            auto useNone = [&] {
                auto stream = Connect(server.Port);
                uint8_t byte;
                // A TLS 1.3 client has finished its handshake before the server judges its
                // certificate, so the alert is met by this read. In the older protocols Connect
                // has thrown already. Both ways must give the same code.
                stream->Receive({&byte, 1});
            };
            EXPECT_EQ(CodeOf(useNone), heFailureAlert);
        }
}

// It names nobody: the client's certificate fits what the server asks for, and its authorities
// are trusted.
TEST(Client, TakesAllFromAWallet) {
    NEEDS_OPENSSL;
    for (const char* protocol : {"-tls1_2", "-tls1_3"}) {
        TOpenssl server("rsa", "-Verify 3 -verify_return_error -CAfile " + Certificate("root.pem ") + protocol);
        TSSLOptions options;
        // No CA, Cert or Key is set and no intermediate is added by hand, unlike in
        // ShowsItsCertificate.
        options.WalletPath = Certificate("wallet");
        options.KeyPassword = "secret";
        Exchange(*Connect(server.Port, MakeSecurityOptions(options, "localhost")), server, 1000);
    }
}

// Hands on a few bytes at a time, and each second time none at all.
class TStutter : public TQVVioTcp {
public:
    using TQVVioTcp::TQVVioTcp;
    size_t ReadNoWait(std::span<uint8_t> buffer) override {
        if (!Stutters) return TQVVioTcp::ReadNoWait(buffer);
        // The flag is flipped first and then tested: the first call pauses, the second reads at
        // most 7 bytes, the third pauses again. The header of a TLS record has 5 bytes, so a
        // record arrives in several pieces with pauses between them.
        if (pauses_ = !pauses_; !pauses_)
            return TQVVioTcp::ReadNoWait(buffer.first(std::min<size_t>(buffer.size(), 7)));
        // An empty read with EAGAIN looks to the stream like a timeout of the transport.
        SetError(Receiving, EAGAIN, "too late");
        return 0;
    }
    // Off at first, so that a handshake can pass undisturbed; the tests switch it on afterwards.
    bool Stutters = false;

private:
    bool pauses_ = false;
};

TEST(Client, GoesOnAfterATimeoutWithinARecord) {
    NEEDS_OPENSSL;
    TOpenssl server("ec", "");
    auto tcp = std::make_unique<TStutter>(TProxyOptions(), "", "127.0.0.1", server.Port, ivIPv4);
    // Moving the unique_ptr doesn't move the object, so the reference stays valid as long as the
    // stream owns it.
    TStutter& transport = *tcp;
    TTlsStream stream(std::move(tcp), Options());
    stream.Connect();
    stream.SetIsSecure(true);
    transport.Stutters = true;
    server.Write("a text of some length\n");
    uint8_t buffer[100];
    int timeouts = 0;
    size_t count = 0;
    while (count == 0 && timeouts < 1000) {
        count = stream.ReadNoWait(buffer);
        // Zero bytes are acceptable only as a timeout. Any other error ends the test at once.
        if (count == 0) { ASSERT_EQ(stream.GetLastError(), EAGAIN) << stream.GetLastErrorMessage(); }
        ++timeouts;
    }
    EXPECT_EQ(AsText({buffer, count}), "a text of some length\n");
    // 22 bytes of text and 5 of header make at least 27, thus four or more pieces of 7. Bytes read
    // before a pause must be kept, or the record could never be completed and decrypted.
    EXPECT_GT(timeouts, 3);
}

// A break must get through while a fetch waits; and a cut is told from an end.
TEST(Client, WritesWhileAReadWaits) {
    NEEDS_OPENSSL;
    // A pointer, so that the server can be ended in the middle of the test.
    auto server = std::make_unique<TOpenssl>("ec", "");
    auto stream = Connect(server->Port);
    std::string answer(6, '\0');
    std::thread reader([&] { stream->Read({reinterpret_cast<uint8_t*>(answer.data()), answer.size()}); });
    // This gives the reader time to be waiting inside Read before the write starts.
    usleep(50000);
    stream->Write(AsBytes("break"));
    EXPECT_EQ(server->Read(5), "break");
    server->Write("reset\n");
    reader.join();
    EXPECT_EQ(answer, "reset\n");

    EXPECT_FALSE(stream->WaitForData(10));
    server.reset();
    uint8_t byte;
    // The end of the connection counts as something to read, so the wait succeeds although no data
    // follows.
    EXPECT_TRUE(stream->WaitForData(10000));
    EXPECT_EQ(stream->ReadNoWait({&byte, 1}), 0u);
    // The server was killed without a TLS farewell. The read returns 0 as at an orderly end, and
    // only the error code tells the two apart.
    EXPECT_EQ(stream->GetLastError(), ECONNRESET);
}

// Each refusal, and the one setting that lets exactly it pass.
TEST(Client, RefusesServersItCantTrust) {
    NEEDS_OPENSSL;
    struct {
        const char* Certificate;
        const char* Host;
        THxErrorCode Code;
        std::function<void(TSSLOptions&)> Permit;
    } const cases[] = {
        {"ec", "other", heInvalidSubjectName, [](auto& options) { options.ServerCertName = "localhost"; }},
        {"ec", "127.0.0.2", heInvalidSubjectName, [](auto& options) { options.ServerCertDN = "CN=localhost,O=Firm"; }},
        {"expired", "localhost", heCertNotValidityPeriod,
         [](auto& options) { options.IgnoreServerCertificateValidity = true; }},
        {"client-p384", "client", heCertKeyUsageNotValid,
         [](auto& options) { options.IgnoreServerCertificateConstraints = true; }},
        {"stranger", "localhost", heCertNotTrusted, [](auto& options) { options.CA = Certificate("stranger.pem"); }},
        {"stranger", "other", heCertNotTrusted, [](auto& options) { options.TrustServerCertificate = true; }},
    };
    for (auto& refusal : cases) {
        SCOPED_TRACE(std::string(refusal.Certificate) + " " + refusal.Host);
        TOpenssl server(refusal.Certificate, "");
        TSSLOptions options;
        options.CA = Certificate("root.pem");
        // The options are captured by reference and converted anew at each call, so the second
        // connection sees what Permit has changed.
        auto connect = [&] { Connect(server.Port, MakeSecurityOptions(options, refusal.Host)); };
        EXPECT_EQ(CodeOf(connect), refusal.Code);
        refusal.Permit(options);
        EXPECT_EQ(CodeOf(connect), heSuccess);
    }
}

// Nobody looked at it, which is no proof for a connection that does look.
TEST(Client, UncheckedServersStayUnchecked) {
    NEEDS_OPENSSL;
    TOpenssl server("stranger", "");
    THxSecurityOptions options = Options();
    // Answering false switches the check off, so the stranger's certificate is accepted unseen.
    options.OnNeedCertificateVerification = [] { return false; };
    auto stream = Connect(server.Port, options);
    // TLS 1.3 sends its session tickets after the handshake, so some data has to be read before
    // the session can be resumed.
    Exchange(*stream, server, 10);
    options.SessionInfo = stream->GetSessionInfo();
    EXPECT_TRUE(options.SessionInfo->IsResumable());
    stream->Close();
    options.OnNeedCertificateVerification = nullptr;
    // A resumed handshake shows no certificate. The client must therefore not rely on the offered
    // session, but look at the certificate and refuse it.
    EXPECT_EQ(CodeOf([&] { Connect(server.Port, options); }), heCertNotTrusted);
}

TEST(Client, SaysNothingInTheClearAfterAFailure) {
    NEEDS_OPENSSL;
    TOpenssl server("stranger", "");
    // The stream is built here and not by Connect(), because it must outlive the failed handshake.
    TTlsStream stream(std::make_unique<TQVVioTcp>(TProxyOptions(), "", "127.0.0.1", server.Port, ivIPv4), Options());
    stream.Connect();
    EXPECT_EQ(CodeOf([&] { stream.SetIsSecure(true); }), heCertNotTrusted);
    // The TCP connection had been made, so the stream itself has to refuse the bytes; they must
    // not fall through to the plain transport.
    EXPECT_EQ(CodeOf([&] { stream.Send(AsBytes("secret")); }), heConnectionClosed);
}

TEST(Client, ResumesOnlyItsOwnSessions) {
    NEEDS_OPENSSL;
    // These are the ways to resume: tickets in TLS 1.3, tickets in TLS 1.2, and sessions that the
    // server keeps under an identifier.
    for (const char* protocol : {"-tls1_3", "-tls1_2", "-tls1_2 -no_ticket"}) {
        SCOPED_TRACE(protocol);
        TOpenssl server("ec", protocol);
        THxSecurityOptions options = Options();
        options.UseSecureSessionResumption = true;
        auto first = Connect(server.Port, options);
        Exchange(*first, server, 10);
        options.SessionInfo = std::make_shared<THxSSLSessionInfo>(first->State().Session);
        first->Close();
        for (const char* host : {"localhost", "127.0.0.1"}) {
            options.Peer.HostName = host;
            auto stream = Connect(server.Port, options);
            Exchange(*stream, server, 10);
            // In a resumed handshake the server sends no certificate, so its absence serves as the
            // sign.
            bool isResumed = !stream->State().RemoteCertificate;
            EXPECT_EQ(isResumed, host == std::string("localhost"));
        }
    }
}

// The server's console knows commands for new keys and for a new handshake.
TEST(Client, FollowsTheServerToNewKeys) {
    NEEDS_OPENSSL;
    struct {
        // 'k' renews the server's own sending keys, 'K' also asks the client to renew its keys,
        // and 'r' starts a new TLS 1.2 handshake.
        const char *Protocol, *Command;
    } const cases[] = {{"-tls1_3", "k\n"}, {"-tls1_3", "K\n"}, {"-tls1_2 -client_renegotiation", "r\n"}};
    for (auto& renewal : cases) {
        SCOPED_TRACE(renewal.Command);
        TOpenssl server("ec", renewal.Protocol, "");
        auto stream = Connect(server.Port);
        auto receive = [&](const std::string& text) {
            std::string received(text.size(), '\0');
            stream->Read({reinterpret_cast<uint8_t*>(received.data()), received.size()});
            EXPECT_EQ(received, text) << stream->GetLastErrorMessage();
        };
        server.Write("before\n");
        receive("before\n");
        server.Write(renewal.Command);
        usleep(200000);  // each read of the console is one command or one text
        server.Write("after\n");
        receive("after\n");
        // Now the client asks for the renewal, and data must still pass in both directions.
        stream->Renegotiate();
        stream->Write(AsBytes("mine"));
        server.Write("end\n");
        receive("end\n");
        std::string output;
        // The console mixes its own messages with the client's text, so the output is searched as
        // it grows, byte by byte. An empty read ends the loop.
        while (output.find("mine") == output.npos) {
            std::string more = server.Read(1);
            if (more.empty()) break;
            output += more;
        }
        EXPECT_NE(output.find("mine"), output.npos);
    }
}

// unwrap() wants an answer to its farewell, and nothing else.
TEST(Client, AnswersAFarewellOnce) {
    NEEDS_OPENSSL;
    for (const char* version : {"TLSv1_2", "TLSv1_3"}) {
        // The script waits for a first text, says farewell with unwrap() and then reads the bare
        // socket. Anything that the client sends beyond its one answer would be printed there,
        // whereas a missing answer ends in "silence".
        std::ofstream(Certificate("farewell.py")) << R"(
import socket, ssl, sys
certificate, key, version, port = sys.argv[1:]
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(certificate, key)
context.minimum_version = context.maximum_version = ssl.TLSVersion[version]
listener = socket.create_server(("127.0.0.1", int(port)))
stream = context.wrap_socket(listener.accept()[0], server_side=True)
stream.recv(10)
stream.settimeout(5)
try:
    plain = stream.unwrap()
    print("answered", plain.recv(100))
except OSError as error:
    print("silence", error)
)";
        // Python's -u writes the output at once, without holding it in a buffer. The port comes
        // last, as the script expects it.
        TProgram server("python3 -u " + Certificate("farewell.py ") + Certificate("chain-ec.pem ") +
                        Certificate("ec.key ") + version + " %d");
        ASSERT_NE(server.Port, 0);
        auto stream = Connect(server.Port);
        stream->Write(AsBytes("text"));
        uint8_t byte;
        // An orderly farewell reads as 0 bytes without an exception.
        EXPECT_EQ(stream->Receive({&byte, 1}), 0u);
        EXPECT_FALSE(stream->GetConnected());
        usleep(100000);
        // Close() must not send a second farewell, as the first was answered during Receive. The
        // 13 characters expected below are "answered b''" and the line feed.
        stream->Close();
        EXPECT_EQ(server.Read(13), "answered b''\n") << version;
    }
}

// What was on its way is lost with the handshake: nobody may go on as if it were a pause.
TEST(Client, ATimeoutWithinARenegotiationIsTheEnd) {
    NEEDS_OPENSSL;
    TOpenssl server("ec", "-tls1_2 -client_renegotiation", "");
    auto tcp = std::make_unique<TStutter>(TProxyOptions(), "", "127.0.0.1", server.Port, ivIPv4);
    TStutter& transport = *tcp;
    TTlsStream stream(std::move(tcp), Options());
    stream.Connect();
    stream.SetIsSecure(true);
    server.Write("r\n");
    // The server's request for a handshake should have arrived before the stuttering starts, so
    // that the pauses fall into the renegotiation.
    usleep(200000);
    transport.Stutters = true;
    uint8_t byte;
    // The reads take up the request and carry on the handshake until a pause interrupts it. The
    // limit keeps a stream that stays connected from looping forever.
    for (int tries = 0; tries < 1000 && stream.GetConnected(); ++tries) stream.ReadNoWait({&byte, 1});
    EXPECT_FALSE(stream.GetConnected());
    // Outside a handshake the same pause is reported as EAGAIN and can be repeated, as
    // GoesOnAfterATimeoutWithinARecord shows. ETIMEDOUT marks the final kind, and a further read
    // must report it again.
    EXPECT_EQ(stream.GetLastError(), ETIMEDOUT) << stream.GetLastErrorMessage();
    stream.ReadNoWait({&byte, 1});
    EXPECT_EQ(stream.GetLastError(), ETIMEDOUT) << stream.GetLastErrorMessage();
}

// Kinds of keys that nobody here understands: among the trusted, and behind a good chain.
TEST(Client, OverlooksUnfamiliarCertificates) {
    NEEDS_OPENSSL;
    // trusted.pem has the ed448 certificate before the root, so loading must go on past it.
    // behind.pem makes the server send it after the intermediate.
    Output("cd " + Certificates() +
           " && openssl req -x509 -newkey ed448 -nodes -subj /CN=odd -keyout odd.key -out odd.pem"
           " && cat odd.pem root.pem >trusted.pem && cat inter.pem odd.pem >behind.pem");
    for (const char* protocol : {"-tls1_2", "-tls1_3"}) {
        TOpenssl server("ec", "-cert_chain " + Certificate("behind.pem ") + protocol);
        TSSLOptions options;
        options.CA = Certificate("trusted.pem");
        Exchange(*Connect(server.Port, MakeSecurityOptions(options, "localhost")), server, 10);
        options.CA = Certificate("odd.pem");
        // With the odd certificate as the sole authority nothing usable is left, and the options
        // are refused before any connection is made.
        EXPECT_EQ(CodeOf([&] { MakeSecurityOptions(options, "localhost"); }), heInvalidPublicKeyAlgorithm);
    }
}

}  // namespace lumaris
