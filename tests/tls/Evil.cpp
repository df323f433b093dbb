// Peers that lie, cut and damage.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Peers.h"
#include "tls/Messages.h"
#include "tls/SSLIOHandler.h"
#include "tls/Tls12Keys.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

// Answers the client's first words with fixed bytes, and then closes.
class TLiar : public TQVVio {
public:
    using TAnswer = std::function<TBytes(TByteView written)>;
    explicit TLiar(TAnswer answer) : answer_(std::move(answer)) {}

    void Connect() override {}
    // The first read asks the answer with all that was written so far, later reads go on from
    // position_. Once the bytes are used up the count is 0, which the reader takes for a closed
    // connection.
    size_t ReadNoWait(std::span<uint8_t> buffer) override {
        // The answer is replaced by a function that gives back its own result, so the test's
        // callback runs once and sees what was written up to the first read, not what follows.
        if (!isAnswered_) answer_ = [bytes = answer_(Written)](TByteView) { return bytes; };
        isAnswered_ = true;
        TBytes bytes = answer_({});
        size_t count = std::min(buffer.size(), bytes.size() - position_);
        std::copy_n(bytes.begin() + ptrdiff_t(position_), count, buffer.begin());
        position_ += count;
        return count;
    }
    size_t WriteNoWait(TByteView bytes) override {
        Written.insert(Written.end(), bytes.begin(), bytes.end());
        return bytes.size();
    }
    // There is always something to read, if only the end, so no test here waits for a timeout.
    bool WaitForData(int) override { return true; }

    TBytes Written;

private:
    TAnswer answer_;
    bool isAnswered_ = false;
    size_t position_ = 0;
};

// An unprotected record: type, version, two bytes of length, data. An alert of {1, 90} becomes 21,
// 3, 3, 0, 2, 1, 90. The length is taken from the data, so lies about it have to be written out by
// hand.
TBytes Record(THxContentType type, TByteView data) {
    TMessageWriter record;
    record.U8(uint8_t(type));
    record.U16(0x0303);
    record.List<2>(data);
    return record.Bytes;
}

// What the client's hello ends its connection with: the error, and the alert that it sends.
struct TEnd {
    THxErrorCode Code = heSuccess;
    // Empty if the last thing written was no readable alert. The comparison below takes it in, so
    // an expected end without an alert also demands that none was sent.
    std::optional<THxAlertDescription> Alert = {};
    bool operator==(const TEnd&) const = default;
};
// Lets a failed EXPECT_EQ print both ends in words; -1 stands for no alert.
std::ostream& operator<<(std::ostream& out, const TEnd& end) {
    return out << HxErrorText(end.Code) << " [" << (end.Alert ? int(*end.Alert) : -1) << "]";
}

// Runs one whole handshake against the answer. Only EHxError becomes an end; any other exception
// leaves the function and fails the test. A handshake that succeeds gives heSuccess.
TEnd EndOf(TLiar::TAnswer answer, THxSecurityOptions options = {}) {
    auto liar = std::make_unique<TLiar>(std::move(answer));
    // Taken before the move, since the pointer is empty afterwards. The object itself lives as
    // long as the stream that owns it, so what was written can still be looked at below.
    TLiar& transport = *liar;
    TTlsStream stream(std::move(liar), std::move(options));
    TEnd end;
    try {
        stream.SetIsSecure(true);
    } catch (const EHxError& error) { end.Code = error.ErrorCode(); }
    TByteView written = transport.Written;
    // An unprotected alert is 5 bytes of header and 2 of body, so its type stands 7 bytes before
    // the end and its description is the last byte. It is looked for only behind something else,
    // such as the hello.
    if (written.size() > 7 && written[written.size() - 7] == uint8_t(ctAlert))
        end.Alert = THxAlertDescription(written.back());
    return end;
}

struct THello {
    // The suite belongs to TLS 1.3, but the version field alone doesn't choose that protocol:
    // extension 43 does. A THello left at its defaults therefore contradicts itself, which one of
    // the cases uses.
    uint16_t Version = 0x0303, Suite = 0x1301;
    TBytes Random = TBytes(32, 9);
    std::function<void(TMessageWriter&)> Extensions = {};
    bool RepeatsSession = true;

    TBytes Message(TByteView written) const {
        // These 43 bytes stand before the length of the client's session ID, so the ID starts at
        // 44. The written bytes must begin with a ClientHello whose ID has 32 bytes if
        // RepeatsSession is set; subspan doesn't check that.
        constexpr size_t session = 5 + 4 + 2 + 32;  // headers, version, random
        return MakeMessage(htServerHello, [&](TMessageWriter& message) {
            message.U16(Version);
            message.Put(Random);
            message.List<1>(RepeatsSession ? written.subspan(session + 1, 32) : TByteView());
            message.U16(Suite);
            message.U8(0);
            // Without a callback the whole block is left out, its length too. That differs from a
            // block of length 0.
            if (Extensions) message.List<2>([&] { Extensions(message); });
        });
    }
    TLiar::TAnswer Answer() const {
        // The hello is copied into the function, which may then outlive the temporary that it is
        // often made from.
        return [*this](TByteView written) { return Record(ctHandshake, Message(written)); };
    }
};

void Extension(TMessageWriter& message, uint16_t code, const TBytes& body) {
    message.U16(code);
    message.List<2>(body);
}
// Chooses TLS 1.3 by the supported versions extension; the version field of the hello stays at
// 0x0303.
void Tls13(TMessageWriter& message) { Extension(message, 43, {3, 4}); }

}  // namespace

TEST(Evil, HellosEndAtOnce) {
    TBytes share(36, 1);
    // The head of a key share: 29 << 16 | 32 is stored as 0, 29, 0, 32, the group and the length.
    // With the 32 bytes behind it this makes the 36 of the array.
    StoreBE<uint32_t>(share.data(), 29 << 16 | 32);
    auto keyShare = [&](TMessageWriter& message) { Extension(message, 51, share); };
    // A retry has the form of a ServerHello and is told apart only by this fixed random value.
    const TBytes retry(std::begin(RetryRandom), std::end(RetryRandom));
    auto marked = [](std::string_view mark) {
        TBytes random(32, 9);
        // The mark against downgrades takes the last 8 of the 32 random bytes, so it starts at 24.
        // A longer one would be written past the end.
        std::ranges::copy(mark, random.begin() + 24);
        return random;
    };
    // In a retry the key share holds only the group that the server wants, as two bytes, and no
    // key.
    auto askFor = [](uint8_t group) {
        return [group](TMessageWriter& message) {
            Tls13(message);
            Extension(message, 51, {0, group});
        };
    };
    struct {
        const char* What;
        THello Hello;
        TEnd Expected;
    } const cases[] = {
        {"a pre-shared key that nobody offered",
         {.Extensions =
              [&](auto& m) {
                  // The key share is in order here, so that a missing one can't be what ends the
                  // connection.
                  Tls13(m), keyShare(m), Extension(m, 41, {0, 0});
              }},
         {heUnsupportedExtension, adUnsupportedExtension}},
        {"an extension that nobody offered",
         {.Extensions =
              [&](auto& m) {
                  Tls13(m), Extension(m, 16, {0, 3, 2, 'h', '2'});
              }},
         {heUnsupportedExtension, adUnsupportedExtension}},
        {"an unknown one",
         {.Extensions = [&](auto& m) { Tls13(m), Extension(m, 0x1234, {}); }},
         {heUnknownExtensionClass, adUnsupportedExtension}},
        {"the same one twice",
         {.Extensions = [&](auto& m) { Tls13(m), Tls13(m); }},
         {heExtensionClassDuplicated, adIllegalParameter}},
        {"a suite that nobody offered", {.Suite = 0x0018}, {heVerifyEncAlgFailed, adIllegalParameter}},
        {"a suite of another protocol", {}, {heInvalidCipherAlgorithm, adIllegalParameter}},
        {"no key share", {.Extensions = Tls13}, {heIllegalKeyShareParameters, adIllegalParameter}},
        {"a number too short for its group",
         {.Extensions =
              [&](auto& m) {
                  TBytes shortShare(4 + 255, 1);
                  // Group 256 is ffdhe2048, whose numbers take 256 bytes. The length of 255 fits
                  // the bytes that follow, so only the check against the group can find the fault.
                  StoreBE<uint32_t>(shortShare.data(), 256 << 16 | 255);
                  Tls13(m), Extension(m, 51, shortShare);
              }},
         {heWrongExtensionData, adIllegalParameter}},
        {"another session",
         {.Extensions = Tls13, .RepeatsSession = false},
         {heIllegalSessionIDParameter, adIllegalParameter}},
        {"SSL 3.0", {.Version = 0x0300, .Suite = 0x002F}, {heNotAgreeOnProtocol, adProtocolVersion}},
        {"a protocol that was talked down",
         {.Suite = 0xC02F, .Random = marked(DowngradeTo12)},
         {heIllegalRandomParameter, adIllegalParameter}},
        {"and further down",
         {.Version = 0x0301, .Suite = 0xC013, .Random = marked(DowngradeTo11)},
         {heIllegalRandomParameter, adIllegalParameter}},
        {"a retry for the group that it has",
         {.Random = retry, .Extensions = askFor(29)},
         {heVerifyKeyExAlgFailed, adIllegalParameter}},
        {"a retry for nothing", {.Random = retry, .Extensions = Tls13}, {heVerifyKeyExAlgFailed, adIllegalParameter}},
    };
    for (auto& lie : cases) EXPECT_EQ(EndOf(lie.Hello.Answer()), lie.Expected) << lie.What;

    // The first retry is a fair one, for a group other than 29, but a second may not follow. Both
    // records come in one answer, because TLiar asks its callback only once.
    EXPECT_EQ(EndOf([&](TByteView written) {
                  TBytes record =
                      Record(ctHandshake, THello{.Random = retry, .Extensions = askFor(23)}.Message(written));
                  TBytes twice = record;
                  twice.insert(twice.end(), record.begin(), record.end());
                  return twice;
              }),
              (TEnd{heUnexpectedPacketType, adUnexpectedMessage}));
}

TEST(Evil, MessagesEndAtOnce) {
    const TBytes empty[] = {Record(ctApplicationData, {}), Record(ctHandshake, {})};
    auto repeat = [](const TBytes& record, int count) {
        TBytes result;
        while (count-- > 0) result.insert(result.end(), record.begin(), record.end());
        return result;
    };
    // Each error must be found before the bytes run out, or it would be heConnectionClosed. So 2,
    // 255, 255, 255 is refused for its announced 16777215 bytes, and a record of 0x7000 = 28672
    // bytes for its header alone. The repeated messages are harmless one by one; the client has to
    // lose patience within 100. To a fatal alert, and to a plain end, it answers with no alert.
    struct {
        const char* What;
        TBytes Bytes;
        TEnd Expected;
    } const cases[] = {
        {"16 MB announced", Record(ctHandshake, TBytes{2, 255, 255, 255}), {heInvalidMessageLength, adDecodeError}},
        {"a record too long", {22, 3, 3, 0x70, 0}, {heInvalidMessageLength, adRecordOverflow}},
        {"another protocol", {'H', 'T', 'T', 'P', '/'}, {heUnknownMessageType, adUnexpectedMessage}},
        {"an empty record", empty[1], {heInvalidMessage, adDecodeError}},
        {"text before any key", Record(ctApplicationData, TBytes{1}), {heErrorHandshakeProcedure, adUnexpectedMessage}},
        {"endless requests",
         repeat(Record(ctHandshake, TBytes{0, 0, 0, 0}), 100),
         {heUnexpectedPacketType, adUnexpectedMessage}},
        {"endless warnings",
         repeat(Record(ctAlert, TBytes{1, 90}), 100),
         {heUnexpectedPacketType, adUnexpectedMessage}},
        {"a failure", Record(ctAlert, TBytes{2, 40}), {heFailureAlert}},
        {"the end", {}, {heConnectionClosed}},
    };
    for (auto& lie : cases) EXPECT_EQ(EndOf([&](TByteView) { return lie.Bytes; }), lie.Expected) << lie.What;
}

// A power modulo a prime of 1, which everybody can guess.
TEST(Evil, KeyExchangesWithoutSecretEndAtOnce) {
    THxSecurityOptions options;
    options.TrustServerCertificate = true;
    // With an anonymous suite there is neither a certificate nor a signature, so fixed bytes get
    // as far as the key exchange.
    options.CipherSuites = {caAnon_AES_128_CBC_SHA};
    options.Protocols = {spTls12};
    // Builds the server's whole flight, with one record for each message. The prime has size
    // bytes, the generator is 2, and value is the server's public number.
    auto exchange = [](size_t size, uint8_t value) {
        return [=](TByteView written) {
            TBytes prime(size, 0xFF),
                result = Record(ctHandshake, THello{.Suite = 0x0034, .RepeatsSession = false}.Message(written));
            for (const TBytes& message : {MakeMessage(htServerKeyExchange,
                                                      [&](TMessageWriter& body) {
                                                          body.List<2>(prime);
                                                          body.List<2>(TBytes{2});
                                                          body.List<2>(TBytes{value});
                                                      }),
                                          MakeMessage(htServerHelloDone, [](TMessageWriter&) {})}) {
                TBytes record = Record(ctHandshake, message);
                result.insert(result.end(), record.begin(), record.end());
            }
            return result;
        };
    };
    // Every power of 1 is 1 and every power of 0 is 0, whatever the client's secret is. The size
    // of 256 bytes is accepted, so the value decides.
    EXPECT_EQ(EndOf(exchange(256, 1), options), (TEnd{heErrorDiffieHelmanKeyLength, adIllegalParameter}));
    EXPECT_EQ(EndOf(exchange(256, 0), options), (TEnd{heErrorDiffieHelmanKeyLength, adIllegalParameter}));
    // Here the value is unobjectionable and the size decides: 64 bytes are 512 bits, too few, and
    // 8000 bytes are 64000 bits, too many. The alert differs from that for a bad value.
    EXPECT_EQ(EndOf(exchange(64, 5), options), (TEnd{heErrorDiffieHelmanKeyLength, adHandshakeFailure}));
    EXPECT_EQ(EndOf(exchange(8000, 5), options), (TEnd{heErrorDiffieHelmanKeyLength, adHandshakeFailure}));
}

// A hello that ends anywhere, with all outer lengths right.
TEST(Evil, CutHellosEndAtOnce) {
    THello hello{.Extensions = [](TMessageWriter& message) {
        Tls13(message);
        Extension(message, 51, TBytes(36));
    }};
    for (size_t size = 0; size < 100; ++size) {
        TEnd end = EndOf([&](TByteView written) {
            TBytes whole = hello.Message(written);
            // The message without its 4 bytes of header has 118 bytes. The limit of size() - 5 is
            // 117, so at least one byte is missing, whatever the loop's end is set to.
            size_t left = std::min(size, whole.size() - 5);
            return Record(ctHandshake, MakeMessage(htServerHello, [&](TMessageWriter& message) {
                              message.Put(TByteView(whole).subspan(4, left));
                          }));
        });
        // Which error it is depends on the field that the cut goes through, so only an error
        // together with an alert is asked for.
        EXPECT_TRUE(end.Code != heSuccess && end.Alert) << size << end;
    }
}

// True hellos and certificates, changed at random places. Most of it is also a way to run the
// readers under the sanitizers.
TEST(Evil, DamagedFlightsEndAtOnce) {
    NEEDS_OPENSSL;
    TSSLOptions files;
    files.CA = Certificate("root.pem");
    files.Cert = Certificate("ec.pem");
    files.Key = Certificate("ec.key");
    THxSecurityOptions client = MakeSecurityOptions(files, "localhost"), server = client;
    // TLS 1.2 sends its certificates unprotected, so the flight can be recorded and damaged. The
    // server's options were copied before this line and aren't bound to that protocol.
    client.Protocols = {spTls12};
    server.Entity = ceServer;

    TBytes hello, flight;
    // Only records the client's hello. The empty answer closes the connection at once, and the
    // error from that is of no interest.
    EndOf([&](TByteView written) { return hello.assign(written.begin(), written.end()), TBytes(); }, client);
    TOpenssl peer("ec", "-Verify 3 -CAfile " + Certificate("root.pem"));
    TQVVioTcp tcp(TProxyOptions(), "", "127.0.0.1", peer.Port, ivIPv4);
    tcp.Connect();
    // The recorded hello goes to a real openssl, whose flight thus fits it in everything but the
    // signature over a later client's random bytes.
    tcp.Write(hello);
    const uint8_t done[] = {uint8_t(htServerHelloDone), 0, 0, 0};
    // TCP may deliver the flight in pieces. It is complete when it ends with ServerHelloDone, a
    // message of 4 bytes without a body. The size is tested first, since end() - 4 needs that many
    // bytes.
    while (flight.size() < 4 || !std::equal(done, done + 4, flight.end() - 4)) {
        uint8_t buffer[4096];
        size_t count = tcp.ReadNoWait(buffer);
        ASSERT_GT(count, 0u);
        flight.insert(flight.end(), buffer, buffer + count);
    }
    // Another client's: so its signature fits no more, but all before it does.
    EXPECT_EQ(EndOf([&](TByteView) { return flight; }, client),
              (TEnd{heHashVerificationNotCorrespond, adDecryptError}));
    // The undamaged hello is accepted, and the server then misses the client's next message.
    EXPECT_EQ(EndOf([&](TByteView) { return hello; }, server), (TEnd{heConnectionClosed}));

    // The fixed seed brings the same damage in every run, so the number of a failed round is
    // enough to find it again.
    std::mt19937 random(1);
    for (int i = 0; i < 1000; ++i) {
        bool isHello = i % 4 == 0;
        TBytes bytes = isHello ? hello : flight;
        // One to three changes. About three of four overwrite a byte; the others remove one, which
        // shifts all that follows against its lengths. The place is drawn from the current size,
        // because a removal shortens the bytes.
        for (size_t changes = 1 + random() % 3; changes > 0; --changes) {
            size_t place = random() % bytes.size();
            if (random() % 4) bytes[place] = uint8_t(random());
            else bytes.erase(bytes.begin() + ptrdiff_t(place));
        }
        TEnd end = EndOf([&](TByteView) { return bytes; }, isHello ? server : client);
        // Even undamaged bytes end in an error here, as shown above. What counts is that it is an
        // EHxError and not a crash or another exception.
        EXPECT_NE(end.Code, heSuccess) << i;
    }
}

// Whatever byte of a protected record is changed, it isn't taken.
TEST(Evil, ChangedRecordsAreRefused) {
    const std::pair<THxSSLProtocol, THxSSLCipherAlgorithm> kinds[] = {
        {spSsl3, caRSA_3DES_168_CBC_SHA},    {spTls1, caRSA_RC4_128_SHA},
        {spTls1, caRSA_AES_128_CBC_SHA},     {spTls12, caRSA_AES_256_CBC_SHA256},
        {spTls12, caRSA_AES_128_GCM_SHA256}, {spTls12, caECDHE_RSA_CHACHA20_POLY1305_SHA256},
        {spTls13, caAES_256_GCM_SHA384}};
    for (auto& [protocol, algorithm] : kinds) {
        const TCipherDefinition& suite = CipherSuites::Get(algorithm);
        // Both sides get the same keys, so any filling will do. AEAD suites have no separate MAC
        // key, hence the length of 0.
        TRecordKeys keys{TSecretBytes(suite.IsAead() ? 0 : 20, 1), TSecretBytes(suite.KeySize, 2),
                         TSecretBytes(suite.IVSize, 3)};
        TLiar writing({});
        TRecordLayer writer(writing);
        writer.SetProtocol(protocol);
        writer.SetWriteProtection(MakeProtection(protocol, suite, keys));
        writer.Write(ctApplicationData, AsBytes("text"));
        // Each record gets a new reader, since it was protected as the first of its connection and
        // the count of records goes into the protection.
        auto read = [&](const TBytes& record) {
            TLiar reading([&](TByteView) { return record; });
            TRecordLayer reader(reading);
            reader.SetProtocol(protocol);
            reader.SetReadProtection(MakeProtection(protocol, suite, keys));
            auto result = reader.Read();
            return result ? std::string(AsText(result->Data)) : "";
        };
        EXPECT_EQ(read(writing.Written), "text");
        for (size_t i = 0; i < writing.Written.size(); ++i) {
            TBytes changed = writing.Written;
            // The mask isn't 0, so the byte always changes: the type 0x17 becomes 0x56. The 5
            // bytes of header are changed as well.
            changed[i] ^= 0x41;
            try {
                // SSL 3.0 doesn't protect its padding, nor the version.
                std::string text = read(changed);
                EXPECT_TRUE(text.empty() || (protocol == spSsl3 && text == "text")) << int(protocol) << " " << i;
            } catch (const EHxError&) {}
        }
    }
}

// Only who knows the session's secret gets that far.
TEST(Evil, ResumedSessionsStayWhatTheyWere) {
    auto session = std::make_shared<THxSSLSessionInfo>();
    session->CipherAlgorithm = caRSA_AES_128_CBC_SHA;
    // The client offers this ID and THello repeats it, which claims that the session is resumed.
    session->SessionId.assign(32, 5);
    session->MasterSecret.assign(48, 6);
    session->Verified = true;
    THxSecurityOptions options;
    options.SessionInfo = session;
    // Suite and version must be those of the session: another suite is refused, and so is an older
    // version. The last hello fits in both, so the client goes on and only meets the end of the
    // bytes.
    EXPECT_EQ(EndOf(THello{.Suite = 0x0035}.Answer(), options), (TEnd{heVerifyEncAlgFailed, adIllegalParameter}));
    EXPECT_EQ(EndOf(THello{.Version = 0x0302, .Suite = 0x002F}.Answer(), options),
              (TEnd{heNotAgreeOnProtocol, adIllegalParameter}));
    EXPECT_EQ(EndOf(THello{.Suite = 0x002F}.Answer(), options), (TEnd{heConnectionClosed}));
}

TEST(Evil, RecordSizesHaveLimits) {
    // Both limits belong to the range: 64 and 16385, which is 2^14 bytes of text and one more for
    // the type inside a TLS 1.3 record.
    for (auto [size, good] : {std::pair(63, false), {64, true}, {16385, true}, {16386, false}}) {
        TMessageWriter list;
        list.List<2>([&] { Extension(list, 28, {uint8_t(size >> 8), uint8_t(size)}); });
        TByteReader reader(list.Bytes);
        TTLSHelloExtensions extensions;
        THxErrorCode code = heSuccess;
        try {
            extensions.Read(reader, ceClient);
        } catch (const EHxError& error) { code = error.ErrorCode(); }
        EXPECT_EQ(code, good ? heSuccess : heWrongExtensionData) << size;
    }
}

}  // namespace lumaris
