/*
 * Checks the byte level of the TTC stream in both directions. Values written to a TTapeConnection
 * are compared as hex with what lands on its tape, and bytes laid on a tape as packets are decoded
 * through the same TTtcStream interface. The tables hold small lambdas that make the calls, while
 * the loop below each table builds a fresh tape and connection, sets the number forms and compares
 * the outcome. Written bytes wait in the connection until a packet is full or FlushData is called.
 * The later tests cover malformed packets, splitting, break and reset markers, and the room kept
 * free in a packet.
 */
#include <gtest/gtest.h>

#include "Wire.h"

using namespace lumaris;

namespace {

using F = TTtcStream;

// Write is a plain function pointer, so a case can only use a lambda without captures. Expected is
// a std::string because the long cases are joined from Repeat.
struct TWritten {
    const char* Name;
    void (*Write)(TTtcStream&);
    std::string Expected;
};

// A count of zero or less gives an empty string.
std::string Repeat(const char* hex, int count) {
    std::string text;
    while (count-- > 0) text += hex;
    return text;
}

// A variable integer is a length byte and then its bytes without leading zeros: 1000 is 0x03E8 and
// becomes 02 03 E8. Zero is the length byte 00 alone, and -1 as unsigned needs all four bytes.
TEST(Marshal, WritesValues) {
    // A CLR of 252 bytes still has a single length byte, FC. From 253 on it starts with FE and
    // goes out in chunks of at most 255, each with its length, closed by 00: 600 is 255 + 255 +
    // 90, and 90 is 5A.
    const TWritten cases[] = {
        {"UB4", [](F& s) { s.WriteUB4(1000); }, "0203E8"},
        {"UB4 zero", [](F& s) { s.WriteUB4(0); }, "00"},
        {"UB4 -1", [](F& s) { s.WriteUB4(uint32_t(-1)); }, "04FFFFFFFF"},
        {"UB2", [](F& s) { s.WriteUB2(873); }, "020369"},
        {"UB2 little",
         [](F& s) {
             // The first form governs WriteUB2. 873 is 0x0369, so the low byte 69 comes first, and
             // no length byte precedes it.
             s.SetForms(F::FixedLittle, F::Variable);
             s.WriteUB2(873);
         },
         "6903"},
        {"fixed",
         [](F& s) {
             // Fixed forms pad to full width: two bytes for the first value, four for the second.
             s.SetForms(F::FixedBig, F::FixedBig);
             s.WriteUB2(873);
             s.WriteUB4(873);
         },
         "036900000369"},
        {"CLR 0", [](F& s) { s.WriteCLR({}); }, "00"},
        {"CLR 252", [](F& s) { s.WriteCLR(TBytes(252, 7)); }, "FC" + Repeat("07", 252)},
        {"CLR 253", [](F& s) { s.WriteCLR(TBytes(253, 7)); }, "FEFD" + Repeat("07", 253) + "00"},
        {"CLR 600", [](F& s) { s.WriteCLR(TBytes(600, 7)); },
         "FEFF" + Repeat("07", 255) + "FF" + Repeat("07", 255) + "5A" + Repeat("07", 90) + "00"},
        {"CLR without lengths",
         [](F& s) {
             // Without short lengths the bytes go out bare, so a reader has to know their number
             // from elsewhere.
             s.SetShortLengths(false);
             s.WriteCLR(TBytes(10, 7));
         },
         Repeat("07", 10)},
        {"length and bytes",
         [](F& s) {
             // The length is written twice, as UB4 (01 02) and again as the CLR's own length byte
             // (02). An empty string is the UB4 zero alone, with no CLR after it.
             s.WriteUB4LenString("AB");
             s.WriteUB4LenString("");
         },
         "01020241"
         "4200"},
    };
    for (const TWritten& c : cases) {
        TTape tape;
        TTapeConnection connection(tape);
        // These are defaults for the cases; a case that needs other forms sets them itself before
        // it writes.
        connection.SetForms(F::Variable, F::Variable);
        connection.SetShortLengths(true);
        c.Write(connection);
        connection.FlushData();
        // Skips the eight bytes of packet header and the two that follow it in a data packet. One
        // skip is enough because even the longest case fits in one packet.
        EXPECT_EQ(Hex(TByteView(tape.Output).subspan(10)), c.Expected) << c.Name;
    }
}

TEST(Marshal, ReadsValues) {
    // The top bit of the length byte is the sign: 81 05 is one byte, negated, so -5. An integer of
    // eight bytes keeps its low 32 bits: 0x05060708 is 84281096.
    struct {
        const char* Name;
        const char* Input;
        std::string (*Read)(TTtcStream&);
        const char* Expected;
    } cases[] = {
        {"UB4", "0203E8", [](F& s) { return Format("%d", s.ReadUB4()); }, "1000"},
        {"negative UB2", "8105", [](F& s) { return Format("%d", s.ReadSB2()); }, "-5"},
        {"long integer", "080102030405060708", [](F& s) { return Format("%d", s.ReadUB4()); }, "84281096"},
        {"SB4", "820100", [](F& s) { return Format("%d", s.ReadSB4Signed()); }, "-256"},
        {"CLR short", "0341424300",
         [](F& s) {
             std::string text(AsText(s.ReadCLRBytes()));
             // Reading one more byte proves that the value took exactly its own bytes and no
             // others.
             return text + Format("%d", s.ReadUB1());
         },
         "ABC0"},
        {"CLR null", "FF00", [](F& s) { return Format("%d%d", s.ReadCLRBytes().size(), s.ReadCLRBytes().size()); },
         "00"},
        {"CLR cut to buffer", "FE034142430244450007",
         [](F& s) {
             // The value comes in two chunks, ABC and DE. Four bytes fit, and the E that doesn't
             // must still be consumed, or the next read would return it instead of 07.
             char buffer[4];
             size_t count = s.ReadCLR(buffer, sizeof buffer);
             return std::string(buffer, count) + Format("%d", s.ReadUB1());
         },
         "ABCD7"},
        {"empty length", "0007",
         [](F& s) {
             // The size is taken in its own statement because the order in which function
             // arguments are evaluated is not fixed. A zero length has no CLR behind it, so the
             // next byte is already 07.
             size_t size = s.ReadUB4LenBytes().size();
             return Format("%d%d", size, s.ReadUB1());
         },
         "07"},
        {"zero-terminated", "41420007",
         [](F& s) {
             std::string text = s.ReadZText(50);
             return text + Format("%d", s.ReadUB1());
         },
         "AB7"},
    };
    for (const auto& c : cases) {
        TBytes payload = FromHex(c.Input);
        // However the server cuts its packets and the network its bytes.
        for (size_t room : {1u, 2u, 3u, 100u}) {
            TTape tape;
            // With a room of 1, even the length byte and the bytes it counts arrive in different
            // packets.
            tape.Input = DataPackets(payload, room);
            tape.Piece = room;
            TTapeConnection connection(tape);
            connection.SetForms(F::Variable, F::Variable);
            connection.SetShortLengths(true);
            EXPECT_EQ(c.Read(connection), c.Expected) << c.Name << ", packets of " << room;
            EXPECT_TRUE(connection.IsIdle()) << c.Name;
        }
    }
}

TEST(Marshal, EmptyChunksOfOldServers) {
    TBytes payload = {254, 100};
    payload.insert(payload.end(), 100, 1);
    // A 254 where the next chunk length is due is skipped here and not taken for a chunk of 254
    // bytes, which leaves 100 + 50 = 150.
    payload.insert(payload.end(), {254, 50});
    payload.insert(payload.end(), 50, 2);
    payload.push_back(0);
    TTape tape;
    tape.Input = DataPackets(payload);
    TTapeConnection connection(tape);
    connection.SetTTCLevel(8);
    EXPECT_EQ(connection.ReadCLRBytes().size(), 150u);
}

TEST(Marshal, RefusesWhatNoServerSends) {
    struct {
        const char* Name;
        // Raw tape content, headers included: the first two bytes are the packet length, the fifth
        // is the type. 9C40, for instance, announces 40000 bytes.
        const char* Packets;
        void (*Read)(TTtcStream&);
        int Code;
    } cases[] = {
        {"packet type",
         "000C000014000000"
         "00000000",
         [](F& s) { s.ReadUB1(); }, 204},
        {"packet longer than any", "9C40000006000000", [](F& s) { s.ReadUB1(); }, 203},
        {"packet shorter than its header", "0007000006000000", [](F& s) { s.ReadUB1(); }, 207},
        {"no data packet", "000B000002000000000000", [](F& s) { s.ReadUB1(); }, 205},
        {"end in the header", "000B0000", [](F& s) { s.ReadUB1(); }, 3113},
        {"end in the packet", "000B0000060000000000", [](F& s) { s.ReadUB1(); }, 3113},
        {"CLR 253", "000C0000060000000000FD00", [](F& s) { s.ReadCLRBytes(); }, 1},
        {"integer of 9 bytes",
         "000C0000060000000000"
         "0900",
         [](F& s) { s.ReadUB4(); }, 1},
        {"4 GB promised",
         "00110000060000000000"
         "04FFFFFFFF0101",
         [](F& s) {
             // The length says 4294967295, but one chunk of one byte follows. The outcome has to
             // be the error for an ended connection, not a failed allocation, which the handlers
             // below would not catch.
             s.ReadUB4LenBytes();
             s.ReadUB1();
         },
         3113},
    };
    for (const auto& c : cases) {
        TTape tape;
        tape.Input = FromHex(c.Packets);
        TTapeConnection connection(tape);
        connection.SetForms(F::Variable, F::Variable);
        // No case expects 0, so input that is read without an exception fails the comparison.
        int code = 0;
        try {
            c.Read(connection);
        } catch (const ENetError& e) { code = e.Code(); } catch (const EDBError& e) {
            code = e.Code();
        }
        EXPECT_EQ(code, c.Code) << c.Name;
    }
}

TEST(Marshal, SplitsLongMessagesIntoPackets) {
    TTape tape;
    TTapeConnection connection(tape);
    TBytes text(20000);
    // 7 is odd, so all 256 byte values occur before the pattern repeats, and a lost, doubled or
    // swapped byte shows up.
    for (size_t i = 0; i < text.size(); i++) text[i] = uint8_t(i * 7);
    connection.WriteBuf(text);
    connection.FlushData();
    TBytes joined;
    // A packet's length includes its header, so adding it leads to the next header. At most 8182
    // bytes of text fit in one packet, so 20000 need at least three.
    for (size_t at = 0; at < tape.Output.size();) {
        size_t length = LoadBE<uint16_t>(&tape.Output[at]);
        ASSERT_LE(length, 8192u);
        ASSERT_LE(at + length, tape.Output.size());
        joined.insert(joined.end(), &tape.Output[at + 10], &tape.Output[at] + length);
        at += length;
    }
    EXPECT_EQ(joined, text);
}

TEST(Marshal, RefusesToWriteIntoAnUnreadReply) {
    TTape tape;
    tape.Input = DataPackets(FromHex("0102"));
    TTapeConnection connection(tape);
    // One byte of the reply, 02, stays unread, and that is what makes the write fail.
    connection.ReadUB1();
    EXPECT_THROW(connection.WriteUB1(1), EAssertionFailed);
    EXPECT_FALSE(connection.DiscardRequest());
}

// ---------------------------------------------------------------- breaks

const char BreakMarker[] = "000B00000C000000010001", ResetMarker[] = "000B00000C000000010002";

// A marker is a packet of 11 bytes and type 0C whose last byte is 01 for a break and 02 for a
// reset. In each case the client answers with one reset of its own before it goes on to the reply.
TEST(Packets, AnswersBreaks) {
    // The message byte 04, the row count, then the error number as a variable integer: 03F5 is
    // 1013 and 057B is 1403.
    const std::string error1013 =
                          "04"
                          "00"
                          "0203F5"
                          "00000000",
                      error1403 =
                          "04"
                          "00"
                          "02057B"
                          "00000000";
    struct {
        const char* Name;
        std::string Markers, Payload;
        bool IsError;
        const char* Sent;
    } cases[] = {
        {"break, reset, error", std::string(BreakMarker) + ResetMarker, error1013, true, ResetMarker},
        {"reset alone", ResetMarker, error1013, true, ResetMarker},
        {"no data found is a normal reply", std::string(BreakMarker) + ResetMarker, error1403, false, ResetMarker},
        {"rest of a reply is dropped", BreakMarker + Hex(DataPackets(TBytes(3, 9))) + ResetMarker, error1013, true,
         ResetMarker},
        {"other message", ResetMarker, "0900000000000000000000", false, ResetMarker},
    };
    for (const auto& c : cases)
        for (size_t room : {1u, 4u, 1000u}) {
            TTape tape;
            tape.Input = FromHex(c.Markers);
            TBytes reply = DataPackets(FromHex(c.Payload), room);
            tape.Input.insert(tape.Input.end(), reply.begin(), reply.end());
            TTapeConnection connection(tape);
            connection.SetForms(F::Variable, F::Variable);
            std::string name = Format("%s, packets of %d", c.Name, int(room));
            if (c.IsError) EXPECT_THROW(connection.ReadUB1(), ENetBreak) << name;
            else EXPECT_EQ(connection.ReadUB1(), FromHex(c.Payload)[0]) << name;
            // Whether the first read threw or returned the message byte, the stream must now stand
            // at the second byte. Looking ahead at the error number, even across packets of one
            // byte, must not use it up.
            EXPECT_EQ(connection.ReadUB1(), 0) << name;  // the row count
            EXPECT_EQ(Hex(tape.Output), c.Sent) << name;
        }
}

// A digest alone costs its size and one byte more: 8192 - 21 = 8171. With a cipher, what follows
// the ten leading bytes plus the digest comes to 8176, or 511 blocks of 16: 8166 - 10 + 20.
TEST(Packets, SendRoomLeavesSpaceForSealing) {
    struct {
        size_t Digest;
        bool Cipher;
        size_t Room;
    } cases[] = {{0, false, 8192}, {20, false, 8171}, {0, true, 8186},
                 {20, true, 8166}, {32, true, 8154},  {64, true, 8122}};
    for (const auto& c : cases) {
        TTape tape;
        TTapeConnection connection(tape);
        connection.SetSendLimit(c.Digest, c.Cipher);
        // More than one packet can hold, so the first goes to the tape full and without FlushData,
        // and its length field shows the room.
        connection.WriteBuf(TBytes(9000));
        EXPECT_EQ(LoadBE<uint16_t>(tape.Output.data()), c.Room) << c.Digest << c.Cipher;
    }
}

}  // namespace
