// The first packets of a connection: what listeners answer, what both sides negotiate.
#include <gtest/gtest.h>

#include "Wire.h"
#include "oranet/Ano.h"
#include "oranet/Logon.h"
#include "oranet/SvcCtx.h"

using namespace lumaris;

namespace {

TTape* tape;

// Connects to a listener that says this; 0 or the error's code, and what was sent.
struct TAttempt {
    int Code = 0;
    std::string Error;
    TBytes Sent;
    TTNSConnection Connection;

    explicit TAttempt(std::string_view answers, const TNetServerAddress& address = {}) {
        TTape local;
        local.Input = FromHex(answers);
        local.Piece = 1;  // nothing is read ahead of a redirect
        tape = &local;
        NetTransportMakers().HTTP = [](const TNetTransportOptions&,
                                       const std::string&) -> std::unique_ptr<TNetTransport> {
            return std::make_unique<TTapeTransport>(*tape);
        };
        TNetServerAddress target = address;
        target.Protocol = "http";
        try {
            Connection.ConnectAddressList({target}, 0);
        } catch (const EDBError& e) {
            Code = e.Code();
            Error = e.what();
        } catch (const EError& e) {
            Code = -1;
            Error = e.what();
        }
        Connection.Abort();
        Sent = local.Output;
        NetTransportMakers().HTTP = nullptr;
    }
};

const std::string Accept = "0020000002000000013A000020007FFF00010000002004040000000000000000";

std::string Packet(int type, std::string_view body) {
    TBytes packet = {0, uint8_t(body.size() + 8), 0, 0, uint8_t(type), 0, 0, 0};
    packet.insert(packet.end(), body.begin(), body.end());
    return Hex(packet);
}

TEST(Connect, UnderstandsEveryAnswer) {
    using namespace std::string_literals;
    struct {
        const char* Name;
        std::string Answers;
        int Code;
        const char* Error;
    } cases[] = {
        {"accept", Accept, 0, ""},
        {"resend", Packet(11, "") + Packet(11, "") + Accept, 0, ""},
        {"refuse 12519", Packet(4, "\x22\0\0\x20(DESCRIPTION=(ERR=12519)(ERROR_STACK=))"s), 12519,
         "TNS:connection refused with error: ORA-12519\n"},
        {"refuse without a word", Packet(4, ""), 12564, "TNS:connection refused\n"},
        {"redirect without a port", Packet(5, "\0\x09(HOST=h2)"s), -1, "Invalid port: "},
        {"redirect in a packet of its own", Packet(5, "\0\x09"s) + Packet(6, "\0\0(HOST=h2)"s), -1, "Invalid port: "},
        {"redirect nowhere", Packet(5, "\0\0"s), -1, "Invalid redirect adress"},
        {"something else", Packet(13, ""), 12561, "TNS:unknown error\n"},
        {"accept data outside the packet", "0020000002000000013A000020007FFF00010010002004040000000000000000", 12561,
         "TNS:unknown error\n"},
        {"short accept", "0010000002000000013A000020007FFF", 12561, "TNS:unknown error\n"},
    };
    for (const auto& c : cases) {
        TAttempt attempt(c.Answers);
        EXPECT_EQ(attempt.Code, c.Code) << c.Name;
        EXPECT_EQ(attempt.Error, c.Error) << c.Name;
    }
}

TEST(Connect, RedirectSendsItsOwnConnectData) {
    using namespace std::string_literals;
    TAttempt attempt(Packet(5, "\0\x22(ADDRESS=(HOST=h2)(PORT=1600))\0abc"s) + Accept);
    EXPECT_EQ(attempt.Code, 0) << attempt.Error;
    EXPECT_EQ(AsText(TByteView(attempt.Sent).last(3)), "abc");
}

TEST(Connect, LongDescriptorsTravelApart) {
    TNetServerAddress address;
    size_t base = BuildConnectDescriptor(address, 1521).size();
    address.SID = std::string(230 - base, 'x');
    TBytes sent = TAttempt(Accept, address).Sent;
    EXPECT_EQ(sent.size(), 288u);
    EXPECT_EQ(LoadBE<uint16_t>(&sent[0]), 288);
    address.SID += 'x';
    sent = TAttempt(Accept, address).Sent;
    ASSERT_EQ(sent.size(), 58u + 241);
    EXPECT_EQ(LoadBE<uint16_t>(&sent[0]), 58);
    EXPECT_EQ(LoadBE<uint16_t>(&sent[24]), 231);
    EXPECT_EQ(LoadBE<uint16_t>(&sent[58]), 241);
}

// The answers of real listeners to a whole connect: RESEND, ACCEPT, and services that
// aren't wanted.
TEST(Connect, AgreesWithRealServers) {
    for (const char* file : {"session-11.1.txt", "refused-logons-11.2.txt"}) {
        std::vector<TRecordedPacket> packets = ReadRecording(file);
        if (packets.empty()) GTEST_SKIP() << "no recordings here";
        std::string answers;
        for (const TRecordedPacket& packet : packets) {
            if (!packet.FromServer) continue;
            if (packet.Bytes.size() > 10 && packet.Bytes[4] == 6 && packet.Bytes[10] == 1) break;
            answers += Hex(packet.Bytes);
        }
        TAttempt attempt(answers);
        EXPECT_EQ(attempt.Error, "") << file;
        EXPECT_FALSE(attempt.Connection.Negotiator().Active());
        EXPECT_EQ(attempt.Connection.Negotiator().AcceptVersion(), 314);
    }
}

// A listener that insists on an adapter which wants to know more.
TEST(Connect, AnswersTheAdapterThatAsks) {
    const std::string accept = "0020000002000000013A000020007FFF00010000002001000000000000000000";
    for (std::string adapter : {"KERBEROS5", "RADIUS"}) {
        const std::string services =
            "DEADBEEF00000B200000000200"
            "0001000400000000000400050B20000000020006FAFF0001000201" +
            Format("000%d0000", adapter.size()) + Hex(AsBytes(adapter)) + "0002000200000000000400050B2000000001000200";
        TAttempt attempt(accept + Hex(DataPackets(FromHex(services))));
        EXPECT_EQ(attempt.Error, "");
        const std::string answer =
            "DEADBEEF00320A200000000100"
            "0001000400000000000400050A200000000400040000000900040004000000020001000201";
        EXPECT_EQ(AsciiUpper(Hex(attempt.Sent)).ends_with(answer), adapter == "KERBEROS5") << Hex(attempt.Sent);
    }
}

// ---------------------------------------------------------------- negotiation

struct TPeer {
    explicit TPeer(const TBytes& input, TNetAgreement agreed = {})
        : Svc(&Env, std::make_unique<TTapeConnection>(Tape), std::move(agreed)) {
        Tape.Input = input;
        Svc.GetConnection().SetForms(TTtcStream::FixedLittle, TTtcStream::Variable);
    }
    TTape Tape;
    TNetEnvHandle Env{0};
    TNetSvcCtx Svc;
};

TEST(Negotiation, ReadsWhatRealServersSay) {
    struct {
        const char* File;
        int Level, Version, Charset;
    } cases[] = {{"session-11.1.txt", 11, 11100, 178}, {"refused-logons-11.2.txt", 12, 11200, 873}};
    for (const auto& c : cases) {
        std::vector<TRecordedPacket> packets = ReadRecording(c.File);
        if (packets.empty()) GTEST_SKIP() << "no recordings here";
        for (const TRecordedPacket& packet : packets) {
            if (!packet.FromServer || packet.Bytes.size() < 12 || packet.Bytes[4] != 6 || packet.Bytes[10] != 1)
                continue;
            TPeer peer(packet.Bytes);
            TNetAgreement agreed;
            agreed.ReadProtocolReply(peer.Svc.GetConnection());
            EXPECT_EQ(agreed.TTCLevel, c.Level);
            EXPECT_EQ(agreed.ServerVersion, c.Version);
            EXPECT_EQ(agreed.ServerCharsetId, c.Charset);
            EXPECT_EQ(agreed.ServerNationalCharsetId, 2000);
            EXPECT_TRUE(peer.Svc.GetConnection().IsIdle());
            break;
        }
    }
}

TEST(Negotiation, TellsTimeZoneAndTypes) {
    struct {
        int Offset;
        uint8_t Hours, Minutes;
    } cases[] = {{120, 58, 60}, {-210, 63, 90}, {0, 60, 60}};
    for (const auto& c : cases) {
        TPeer peer({});
        const TNetAgreement agreed{.TTCLevel = 18, .ClientCharsetId = 873};
        agreed.NegotiateDataTypes(peer.Svc.GetConnection(), c.Offset, false);
        peer.Svc.GetConnection().FlushData();
        ASSERT_EQ(peer.Tape.Output.size(), 10u + 2576);
        EXPECT_EQ(Hex(TByteView(peer.Tape.Output).subspan(10, 6 + 39 + 8)),
                  "02"
                  "6903"
                  "6903"
                  "02"
                  "26"
                  "000000000F00000700000000000000280003000000000043"
                  "0000050100000000000000"
                  "00021A"
                  "07"
                  "02010000000006");
        const uint8_t* zone = &peer.Tape.Output[10 + 6 + 39 + 8];
        EXPECT_EQ(zone[4], c.Hours);
        EXPECT_EQ(zone[5], c.Minutes);
        EXPECT_EQ(zone[14], 18);
    }
}

TEST(Negotiation, RefusesDamagedReplies) {
    const char* cases[] = {
        "0206004100",                // another message
        "010700410069030100000000",  // a version that doesn't exist
        "01060041006903010000"
        "0003"
        "000000",  // no room for the national character set
        "01060041006903010000"
        "000B"
        "0000000000FFFF00000000"
        "0000",
    };
    for (const char* reply : cases) {
        TPeer peer(DataPackets(FromHex(reply)));
        EXPECT_THROW(TNetAgreement().ReadProtocolReply(peer.Svc.GetConnection()), EProtocolError) << reply;
    }
}

// ---------------------------------------------------------------- error blocks

// Callers take a 1 for the server's duplicate key.
TEST(ErrorBlock, FailuresOfTheClientHaveNoServersNumber) {
    TPeer peer({});
    TNetErrorHandle error(&peer.Env);
    EXPECT_EQ(peer.Svc.Guard(&error, nullptr, []() -> int32_t { throw EProtocolError(); }), oci::Error);
    EXPECT_EQ(error.ErrorCode, -1);
}

// The recorded client took integers of fixed width, and six bytes of status ahead of them.
TEST(ErrorBlock, ReadsWhatRealServersSay) {
    std::vector<std::string> texts;
    for (const char* file : {"session-11.1.txt", "refused-logons-11.2.txt"})
        for (const TRecordedPacket& packet : ReadRecording(file)) {
            constexpr size_t start = 10 + 1 + 6;
            if (!packet.FromServer || packet.Bytes.size() < start || packet.Bytes[4] != 6 || packet.Bytes[10] != 4)
                continue;
            TPeer peer(DataPackets(TByteView(packet.Bytes).subspan(start)), {.TTCLevel = 11});
            peer.Svc.GetConnection().SetForms(TTtcStream::FixedLittle, TTtcStream::FixedLittle);
            TNetErrorHandle error(&peer.Env);
            int32_t code = 0;
            EXPECT_EQ(peer.Svc.ReadErrorBlock(&error, code), -1);
            EXPECT_TRUE(peer.Svc.GetConnection().IsIdle());
            texts.push_back(error.ErrorText.substr(0, 9));
        }
    if (texts.empty()) GTEST_SKIP() << "no recordings here";
    EXPECT_EQ(texts, (std::vector<std::string>{"ORA-01403", "ORA-01017", "ORA-01031", "ORA-01017", "ORA-01031"}));
}

TEST(ErrorBlock, ListsTheFailedRowsOfABatch) {
    // Three codes behind FE, each announced, their rows likewise, three messages.
    std::string block =
        "0105"
        "0260F6"
        "0000"
        "0107"
        "00"
        "02"
        "00000000"
        "00"
        "0000000000"
        "0000000000"
        "00"
        "0103"
        "FE"
        "010101"
        "01020578"
        "010103"
        "00"
        "0103"
        "FE"
        "0100"
        "010102"
        "010104"
        "00"
        "0103"
        "00"
        "01020241"
        "42"
        "0000"
        "00"
        "0000"
        "0101"
        "0143"
        "0000"
        "0101"
        "0158";
    TPeer peer(DataPackets(FromHex(block)), {.TTCLevel = 18});
    peer.Svc.GetConnection().SetForms(TTtcStream::Variable, TTtcStream::Variable);
    TNetErrorHandle error(&peer.Env);
    TNetStmtResult result;
    int32_t code = 0;
    EXPECT_EQ(peer.Svc.ReadErrorBlock(&error, code, &result), -1);
    EXPECT_EQ(code, 24822);
    EXPECT_EQ(result.RowCount, 5u);
    EXPECT_EQ(result.Cursor.Id, 7);
    EXPECT_EQ(error.ErrorText, "X");
    ASSERT_EQ(error.BatchErrors.size(), 3u);
    EXPECT_EQ(error.BatchErrors[0].Message, "AB");
    EXPECT_EQ(error.BatchErrors[2].RowOffset, 4u);
    EXPECT_TRUE(peer.Svc.GetConnection().IsIdle());
}

// ---------------------------------------------------------------- logon

// Both replies of a recorded logon, as they would be for us: without the six bytes of status.
TEST(AuthLogon, AgreesWithARealServer) {
    TBytes protocol, logon;
    for (const TRecordedPacket& packet : ReadRecording("session-11.1.txt")) {
        if (!packet.FromServer || packet.Bytes.size() < 12 || packet.Bytes[4] != 6) continue;
        std::string text(AsText(packet.Bytes));
        if (packet.Bytes[10] == 1) protocol = packet.Bytes;
        if (packet.Bytes[10] != 8 || text.find("AUTH_") == text.npos) continue;
        text.erase(text.rfind(std::string("\4\1\0\0\0", 5)) + 1, 6);
        TBytes reply = DataPackets(AsBytes(text.substr(10)));
        logon.insert(logon.end(), reply.begin(), reply.end());
    }
    if (protocol.empty()) GTEST_SKIP() << "no recordings here";
    TPeer greeter(protocol);
    TNetAgreement agreed;
    agreed.ReadProtocolReply(greeter.Svc.GetConnection());
    TPeer peer(logon, agreed);
    peer.Svc.GetConnection().SetTTCLevel(agreed.TTCLevel);
    peer.Svc.GetConnection().SetForms(TTtcStream::FixedLittle, TTtcStream::FixedLittle);
    peer.Svc.GetConnection().SetShortLengths(true);

    TNetErrorHandle error(&peer.Env);
    TNetAuthLogon auth(peer.Svc);
    TNetCredentials who{"openwall", "openwall", "", 0};
    EXPECT_EQ(auth.Phase1(&error, who), 0) << error.ErrorText;
    EXPECT_EQ(auth.Phase2(&error, who), 0) << error.ErrorText;
    EXPECT_EQ(auth.CombinedKey().size(), 24u);
    EXPECT_TRUE(peer.Svc.GetConnection().IsIdle());
}

TEST(LegacyLogon, SendsThePasswordUnderTheServersKey) {
    const std::string done = "04" + std::string(44, '0');  // an error block without error
    TBytes input =
        DataPackets(FromHex("08"
                            "0110"
                            "10" +
                            Hex(AsBytes("0011223344556677")) + done));
    TBytes second = DataPackets(FromHex(done));
    input.insert(input.end(), second.begin(), second.end());
    TPeer peer(input, {.TTCLevel = 4});
    peer.Svc.GetConnection().SetForms(TTtcStream::Variable, TTtcStream::Variable);
    peer.Svc.GetConnection().SetShortLengths(true);
    TNetErrorHandle error(&peer.Env);
    TNetLegacyLogon logon(peer.Svc);
    TNetCredentials who{" scott ", "tiger", "", 2};
    EXPECT_EQ(logon.Phase1(&error, who), 0) << error.ErrorText;
    size_t first = peer.Tape.Output.size();
    EXPECT_EQ(logon.Phase2(&error, who), 0) << error.ErrorText;

    std::string sent = Hex(TByteView(peer.Tape.Output).subspan(first + 10));
    std::string password = EncryptPasswordDES("0011223344556677", "scott", "tiger");
    EXPECT_EQ(sent.substr(0, 28),
              "035100"
              "01"
              "0105"
              "01"
              "0111"
              "00"
              "0108"
              "00"
              "00");  // SYSDBA is flag 8
    EXPECT_NE(sent.find("05" + Hex(AsBytes("scott")) + "11" + Hex(AsBytes(password))), std::string::npos) << sent;
}

}  // namespace
