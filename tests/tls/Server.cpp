// The server's side: against openssl's client, and in what no other program speaks any more
// against our own.
#include <thread>

#include "Peers.h"
#include "tls/SSLIOHandler.h"
#include "tls/Tickets.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

TIdentity Identity(const std::string& name) {
    TSSLOptions options;
    options.Cert = Certificate(name + ".pem");
    options.Key = Certificate(name + ".key");
    TIdentity identity = MakeSecurityOptions(options, "").Certificate;
    identity.Chain.push_back(LoadCertificateFile(Certificate("inter.pem"))[0]);
    return identity;
}

// Sends back what it receives until the end of a line, to one caller after the other.
class TEcho {
public:
    // Listening begins before the thread starts, so a client may connect as soon as the
    // constructor returns; its connection waits until Accept() takes it. The options are a copy,
    // which lets a test change its own afterwards for a second server.
    explicit TEcho(THxSecurityOptions options) : options_(std::move(options)) {
        options_.Entity = ceServer;
        listener_.SetHost("127.0.0.1");
        listener_.SetBindAddress("127.0.0.1");
        listener_.Bind();
        listener_.Listen(5);
        Port = listener_.GetLocalPort();
        thread_ = std::thread([this] {
            // An exception ends one caller only: its text stays in Error for the test's messages,
            // and the loop takes the next caller.
            while (!ending_) try {
                    Serve(listener_.Accept());
                } catch (const std::exception& error) { Error = error.what(); }
        });
    }
    ~TEcho() {
        // The flag comes before Close(), so that the loop ends once Accept() gives up. The thread
        // must be joined before the members it uses are destroyed.
        ending_ = true;
        listener_.Close();
        thread_.join();
    }

    int Port = 0;
    std::string Error;

private:
    void Serve(std::unique_ptr<TQVVioTcp> caller) {
        if (!caller) return;
        TTlsStream stream(std::move(caller), options_);
        stream.SetIsSecure(true);
        uint8_t buffer[20000];
        while (size_t count = stream.Receive(buffer)) {
            stream.Send({buffer, count});
            // Only the last byte of a piece is looked at. Text without a line end is echoed until
            // the client closes, which the SSL 3.0 test uses.
            if (buffer[count - 1] == '\n') return;
        }
    }

    THxSecurityOptions options_;
    TQVVioTcp listener_;
    std::atomic<bool> ending_ = false;
    std::thread thread_;
};

}  // namespace

// Each case runs without and with a client certificate, and each time twice: the first connection
// stores its session in a file, the second must resume it.
TEST(Server, ServesOpenssl) {
    NEEDS_OPENSSL;
    struct {
        const char* Certificate;
        const char* Arguments;
        const char* Expected;  // in what the client says
    } const cases[] = {
        {"ec", "-tls1_3", "TLS_AES_256_GCM_SHA384"},
        {"rsa", "-tls1_3 -ciphersuites TLS_CHACHA20_POLY1305_SHA256", "TLS_CHACHA20_POLY1305_SHA256"},
        {"ed25519", "-tls1_3 -groups sect163k1:P-384 -cipher ALL:@SECLEVEL=0", "TLS_AES_256_GCM_SHA384"},
        {"ec", "-tls1_2", "ECDHE-ECDSA-AES256-GCM-SHA384"},
        {"rsa", "-tls1_2 -cipher DHE-RSA-AES128-SHA256", "DHE-RSA-AES128-SHA256"},
        {"rsa", "-tls1_2 -cipher AES128-SHA", "AES128-SHA"},
        {"rsa", "-tls1_1 -cipher ALL:@SECLEVEL=0", "ECDHE-RSA-AES256-SHA"},
    };
    int served = 0;
    for (auto& client : cases) {
        // What openssl can't offer is left out; the count at the end keeps the test from passing
        // when that was everything.
        if (!Offers(client.Arguments, client.Expected)) continue;
        ++served;
        for (bool withCertificate : {false, true}) {
            SCOPED_TRACE(std::string(client.Certificate) + " " + client.Arguments);
            THxSecurityOptions options;
            options.Certificate = Identity(client.Certificate);
            options.Server.RequestClientCertificate = withCertificate;
            // Atomic, because the server's thread sets it while this one reads it.
            std::atomic<size_t> shown = 0;
            options.Server.OnCertificateValidation = [&](const TCertificateList& list) { shown = list.size(); };
            options.Server.SessionTicketCount = 2;
            TEcho server(options);
            // "-ign_eof" keeps the client open after echo's input has ended, until the server
            // closes behind the echoed line. "-verify_return_error" ends the handshake when the
            // server's chain doesn't lead to root.pem.
            std::string session = Certificate("session"),
                        command =
                            "echo hello | openssl s_client -ign_eof -connect 127.0.0.1:" + std::to_string(server.Port) +
                            " -verify_return_error -CAfile " + Certificate("root.pem ") + client.Arguments;
            // Certificate() only puts the folder in front, so the option "-key" can travel inside
            // the first name.
            if (withCertificate)
                command += " -cert " + Certificate("client-rsa.pem -key ") + Certificate("client-rsa.key");
            std::string output = Output(command + " -sess_out " + session);
            EXPECT_NE(output.find(client.Expected), output.npos) << output << server.Error;
            EXPECT_NE(output.find("\nhello\n"), output.npos) << output << server.Error;
            // s_client sends just the one certificate from "-cert", so the list holds 1 with it
            // and 0 without.
            EXPECT_EQ(shown, size_t(withCertificate));
            output = Output(command + " -sess_in " + session);
            // s_client reports "Reused" for a resumed session and "New" for a full handshake.
            EXPECT_NE(output.find("\nReused"), output.npos) << output << server.Error;
            EXPECT_NE(output.find("\nhello\n"), output.npos) << output << server.Error;
        }
    }
    EXPECT_GT(served, 0) << "every case was left out";
}

TEST(Server, SpeaksSsl3WhenAsked) {
    NEEDS_OPENSSL;
    THxSecurityOptions options;
    options.Certificate = Identity("rsa");
    options.Protocols = {spSsl3};
    options.Server.RequestClientCertificate = true;
    // client-rsa.pem holds no issuer, so the server needs the intermediate certificate itself to
    // check it.
    options.Peer.CACertificates = LoadCertificateFile(Certificate("inter.pem"));
    for (THxSSLCipherAlgorithm suite : {caRSA_AES_128_CBC_SHA, caDHE_RSA_3DES_168_CBC_SHA, caRSA_RC4_128_MD5}) {
        // Both sides allow just this suite, so a handshake that succeeds must have used it.
        options.CipherSuites = {suite};
        TEcho server(options);
        TSSLOptions own;
        own.CA = Certificate("root.pem");
        own.Cert = Certificate("client-rsa.pem");
        own.Key = Certificate("client-rsa.key");
        THxSecurityOptions client = MakeSecurityOptions(own, "localhost");
        client.Protocols = {spSsl3};
        client.CipherSuites = {suite};
        TTlsStream stream(std::make_unique<TQVVioTcp>(TProxyOptions(), "", "127.0.0.1", server.Port, ivIPv4), client);
        stream.SetIsSecure(true);
        stream.Connect();
        EXPECT_EQ(stream.State().Protocol, spSsl3);
        // 30000 bytes exceed the 16384 that one record can carry, so the text crosses a record
        // boundary in both directions.
        TBytes text(30000, 'x'), received(text.size());
        stream.Write(text);
        stream.Read(received);
        EXPECT_EQ(received, text) << server.Error;
    }
}

// The clock is the variable `now`, which lets days pass without waiting. Tickets are sealed with
// the key that Current() gives for that time and opened with the one that Find() knows by name.
TEST(Server, TicketsOutliveOneChangeOfKeys) {
    TTicketKeys keys;
    constexpr int64_t day = 24 * 60 * 60;
    int64_t now = 1'800'000'000;
    THxServerOptions options;
    options.OnGetTicketKeys = [&] { return keys.Current(now); };
    options.OnFindTicketKey = [&](TByteView name) { return keys.Find(name); };
    options.TicketLifetime = 30 * day;  // no more than a week counts
    THxSSLSessionInfo session;
    session.CipherAlgorithm = caAES_128_GCM_SHA256;
    session.Protocol = spTls13;
    session.MasterSecret.assign(32, 7);
    TBytes ticket = SealTicket(options, session, now).Ticket;
    // The second ticket must differ in its nonce, from which TLS 1.3 derives the secret of each
    // ticket.
    EXPECT_EQ(SealTicket(options, session, now).Nonce.back(), 1);

    auto opened = OpenTicket(options, ticket, now);
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->MasterSecret, session.MasterSecret);
    EXPECT_EQ(opened->CipherAlgorithm, session.CipherAlgorithm);
    // Seven days are 604800 seconds: the last of them still counts, the next doesn't. `now` itself
    // stays put, so the keys don't change and the age alone decides.
    EXPECT_TRUE(OpenTicket(options, ticket, now + 7 * day));
    EXPECT_FALSE(OpenTicket(options, ticket, now + 7 * day + 1));
    EXPECT_FALSE(OpenTicket(options, TByteView(ticket).first(191), now));
    TBytes changed = ticket;
    // One flipped bit must be enough for a refusal.
    changed[100] ^= 1;
    EXPECT_FALSE(OpenTicket(options, changed, now));
    EXPECT_FALSE(OpenTicket({}, ticket, now));  // the process has other keys

    // The first change of keys keeps the old one for opening, the second drops it. The ticket is
    // then 2 days and 2 seconds old, well within its week, so only the missing key can refuse it.
    now += day + 1;
    keys.Current(now);
    EXPECT_TRUE(OpenTicket(options, ticket, now));
    now += day + 1;
    keys.Current(now);
    EXPECT_FALSE(OpenTicket(options, ticket, now));
}

// What a client gets that sends a line: the same again, unless the server refuses it.
std::string Ask(int port, const std::string& certificate, THxSecurityOptions options) {
    if (!certificate.empty()) options.Certificate = Identity(certificate);
    options.CertificateIsNamed = true;
    options.TrustServerCertificate = true;
    options.UseSecureSessionResumption = true;
    TTlsStream stream(std::make_unique<TQVVioTcp>(TProxyOptions(), "", "127.0.0.1", port, ivIPv4), options);
    stream.SetIsSecure(true);
    // A TLS 1.3 client finishes its handshake before the server has judged its certificate, so a
    // refusal may show only in Receive(); all three calls therefore stand in the block. Errors of
    // other kinds return their own text, which then appears in the failed comparison.
    try {
        stream.Connect();
        stream.Send(AsBytes("line\n"));
        uint8_t buffer[10];
        return std::string(AsText({buffer, stream.Receive(buffer)}));
    } catch (const EHxError& error) {
        // Some alerts are mere warnings before TLS 1.3.
        return error.ErrorCode() == heFailureAlert || error.ErrorCode() == heConnectionClosed ? "refused"
                                                                                              : error.what();
    }
}

// A missing certificate is accepted, because the server asks for one but has no handler that
// insists. "stranger" is signed by itself, and "ec" is meant for serverAuth only, so both are
// refused. One server takes all four callers, so it must also survive the refusals.
TEST(Server, ChecksItsClients) {
    NEEDS_OPENSSL;
    for (THxSSLProtocol protocol : {spTls12, spTls13}) {
        THxSecurityOptions options;
        options.Certificate = Identity("ec");
        options.Protocols = {protocol};
        options.Server.RequestClientCertificate = true;
        // The root is enough here, because Identity() makes the clients send the intermediate
        // certificate along.
        options.Peer.CACertificates = LoadCertificateFile(Certificate("root.pem"));
        TEcho server(options);
        for (auto [certificate, answer] : {std::pair("client-p384", "line\n"),
                                           {"", "line\n"},
                                           {"stranger", "refused"},
                                           {"ec", "refused"}})  // a server's
            EXPECT_EQ(Ask(server.Port, certificate, {}), answer) << certificate << int(protocol);
    }
}

// A ticket from a server that asks for no certificate must not open a server that insists on one.
// Neither sets ticket keys of its own.
TEST(Server, TicketsAreNoCertificates) {
    NEEDS_OPENSSL;
    for (THxSSLProtocol protocol : {spTls12, spTls13}) {
        THxSecurityOptions options;
        options.Certificate = Identity("ec");
        options.Protocols = {protocol};
        options.Server.SessionTicketCount = 1;
        TEcho open(options);
        options.Server.RequestClientCertificate = true;
        options.Server.OnCertificateValidation = [](const TCertificateList& list) {
            // Asking alone lets a client through without a certificate; this handler is what
            // refuses an empty list.
            if (list.empty()) throw EHxError(hePeerCertificateNotReceived);
        };
        TEcho closed(options);

        THxSecurityOptions client;
        client.TrustServerCertificate = true;
        client.UseSecureSessionResumption = true;
        TTlsStream stream(std::make_unique<TQVVioTcp>(TProxyOptions(), "", "127.0.0.1", open.Port, ivIPv4), client);
        stream.SetIsSecure(true);
        stream.Connect();
        stream.Send(AsBytes("line\n"));
        uint8_t buffer[10];
        // TLS 1.3 sends tickets after the handshake, so the client has to read before its session
        // can be resumed.
        stream.Receive(buffer);
        client.SessionInfo = std::make_shared<THxSSLSessionInfo>(stream.State().Session);
        EXPECT_TRUE(client.SessionInfo->IsResumable());
        // The ticket's own server answers first, so that the next refusal isn't due to a spoilt
        // session; with a certificate the second server answers too.
        EXPECT_EQ(Ask(open.Port, "", client), "line\n");
        EXPECT_EQ(Ask(closed.Port, "", client), "refused");
        EXPECT_EQ(Ask(closed.Port, "client-p384", client), "line\n");
    }
}

// Tickets that stand for a session of the server's own, and a negotiation that it may refuse.
TEST(Server, LeavesTicketsToItsOwner) {
    NEEDS_OPENSSL;
    for (THxSSLProtocol protocol : {spTls12, spTls13}) {
        // These are declared before the server, whose destructor joins the thread, so the handlers
        // never outlive what they capture.
        std::vector<THxSSLSessionInfo> sessions;
        std::atomic<int> resumed = 0;
        std::atomic<bool> refuses = false;
        THxSecurityOptions options;
        options.Certificate = Identity("ec");
        options.Protocols = {protocol};
        options.Server.SessionTicketCount = 1;
        options.Server.OnNegotiate = [&](const THxSSLSessionInfo& session, bool& fail) {
            EXPECT_EQ(session.Protocol, protocol);
            fail = refuses;
        };
        options.Server.OnCreateNewSessionTicket = [&](const THxSSLSessionInfo& session, THxNewSessionTicket& ticket) {
            // The ticket is a single byte, the session's index: the first session gets {0}, the
            // second {1}.
            ticket.Ticket = {uint8_t(sessions.size())};
            sessions.push_back(session);
            sessions.back().Tickets = {ticket};
        };
        options.Server.OnDecodeTicket = [&](THxSSLSessionInfo& session) {
            const TBytes& ticket = session.Tickets[0].Ticket;
            // Returning false turns the ticket down; the check also keeps the index within the
            // vector.
            if (ticket.size() != 1 || ticket[0] >= sessions.size()) return false;
            session = sessions[ticket[0]];
            ++resumed;
            return true;
        };
        TEcho server(options);
        THxSecurityOptions client;
        // Ask() works on a copy, but this handler refers to `client` here, so each new session is
        // there for the next call.
        client.OnNewSession = [&](auto session) { client.SessionInfo = std::move(session); };
        for (int i = 0; i < 3; ++i) EXPECT_EQ(Ask(server.Port, "", client), "line\n") << server.Error;
        // The first of the three calls has no session yet; the second and third resume one.
        EXPECT_EQ(resumed, 2);
        refuses = true;
        EXPECT_EQ(Ask(server.Port, "", client), "refused");
    }
}

}  // namespace lumaris
