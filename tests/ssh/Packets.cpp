// Packets without a connection: sealed by one object, opened by another.
#include <gtest/gtest.h>

#include <algorithm>

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"
#include "crypto/Random.h"
#include "ssh/Packet.h"
#include "ssh/ReceiveBuffer.h"

using namespace lumaris;

namespace {

// Cipher and Mac are int instead of enums so that -1 can stand beside the real values. Gcm and
// ChaCha have no Mac because those ciphers authenticate the packet themselves.
struct TModeCase {
    const char* Name;
    int Cipher;  // -1: none
    int Mac;     // -1: none
    bool EncryptThenMac;
};

// PacketSizes picks entries 0, 1 and 3 by index, so new ones belong at the end. The names become
// parts of test names and must be unique.
constexpr TModeCase Modes[] = {
    {"Clear", -1, -1, false},
    {"MacThenEncrypt", int(saAES256_ctr), int(hmacSHA2_256), false},
    {"MacThenEncryptSmallBlocks", int(saTripleDES_cbc), int(hmacSHA1), false},
    {"EncryptThenMac", int(saAES128_cbc), int(hmacSHA2_512_etm), true},
    {"Gcm", int(saAES256_gcm), -1, false},
    {"ChaCha", int(saChacha20Poly1305), -1, false},
};

// The same keys for both ends.
TSshTransforms Keys(const TModeCase& mode) {
    TSshTransforms keys;
    if (mode.Cipher < 0) return keys;
    auto cipher = THxSymmetricAlgorithm(mode.Cipher);
    // This mode takes two cipher objects with different keys, one of them for the length, so it
    // doesn't go through the factory.
    if (cipher == saChacha20Poly1305) {
        auto make = [](uint8_t fill) {
            auto chacha = std::make_unique<TCipher_Chacha20Poly1305>();
            chacha->SetMode(TCipherMode::cmCTR);
            chacha->SetPolyPadding(true);
            chacha->SetKey(TBytes(32, fill));
            return chacha;
        };
        keys.Cipher = make(1);
        keys.LengthCipher = make(2);
        return keys;
    }
    // Fixed fill bytes give both ends equal keys and IVs, yet each call makes new objects, so
    // sender and receiver advance their states separately.
    keys.Cipher = CipherFactory::CreateCipher(cipher, TBytes(CipherFactory::GetCipherKeySize(cipher), 3),
                                              TBytes(CipherFactory::GetCipherIVSize(cipher), 4));
    if (mode.Mac >= 0) keys.Mac = CipherFactory::CreateHMAC(THxHMACAlgorithm(mode.Mac), TBytes(20, 5));
    keys.EncryptThenMac = mode.EncryptThenMac;
    return keys;
}

TBytes Seal(TSsh2Packet& sender, TByteView payload) {
    TBytes& packet = sender.Begin();
    packet.insert(packet.end(), payload.begin(), payload.end());
    TByteView sealed = sender.Seal();
    return {sealed.begin(), sealed.end()};
}

class Packets : public testing::TestWithParam<TModeCase> {
protected:
    Packets() {
        sender_.SetTransforms(Keys(GetParam()));
        receiver_.SetTransforms(Keys(GetParam()));
    }
    TSsh2Packet sender_, receiver_;
};

// What opening the packet ends with.
int Failure(const TModeCase& mode, TBytes packet) {
    // A new receiver expects the first packet of a connection. The result is 0 for an opened
    // packet, -1 for one that needs more bytes, and otherwise the error code.
    TSsh2Packet receiver;
    receiver.SetTransforms(Keys(mode));
    size_t size;
    try {
        return receiver.Open(packet, size) ? 0 : -1;
    } catch (const EHxError& error) { return int(error.ErrorCode()); }
}

}  // namespace

TEST_P(Packets, ArriveInAnyPieces) {
    TBytes stream;
    std::vector<TBytes> payloads;
    for (size_t size : {1, 2, 7, 8, 11, 12, 15, 16, 17, 255, 4096, 40000}) {
        payloads.push_back(RandomBytes(size));
        TBytes packet = Seal(sender_, payloads.back());
        stream.insert(stream.end(), packet.begin(), packet.end());
    }
    // Byte by byte at first, then all that is left.
    size_t begin = 0, end = 0, size = 0;
    for (size_t i = 0; i < payloads.size(); ++i) {
        std::optional<TByteView> payload;
        // While a packet is incomplete, size says how many bytes it needs, which must be more than
        // there are or the loop would not move on. Once it opens, size is its whole length and
        // leads to the next one.
        while (!(payload = receiver_.Open(std::span(stream).subspan(begin, end - begin), size))) {
            ASSERT_GT(size, end - begin);
            end = i < 10 ? end + 1 : stream.size();
            ASSERT_LE(end, stream.size());
        }
        EXPECT_TRUE(std::ranges::equal(*payload, payloads[i])) << i;
        begin += size;
    }
    EXPECT_EQ(begin, stream.size());
}

TEST_P(Packets, DamageIsNoticed) {
    if (GetParam().Cipher < 0) return;
    const TBytes good = Seal(sender_, TBytes(100, 7));
    EXPECT_EQ(Failure(GetParam(), good), 0);
    for (size_t i = 0; i < good.size(); ++i) {
        for (int bit : {0, 7}) {
            TBytes bad = good;
            bad[i] ^= uint8_t(1 << bit);
            // A longer length waits for bytes that never come.
            EXPECT_NE(Failure(GetParam(), bad), 0) << i;
        }
    }
}

TEST_P(Packets, SequenceNumbersAndKeysMatter) {
    if (GetParam().Cipher < 0) return;
    // This packet is dropped, so the next one carries sequence number 1 while the new receiver
    // counts from 0.
    Seal(sender_, TBytes(10));
    EXPECT_NE(Failure(GetParam(), Seal(sender_, TBytes(10))), 0);  // a packet was left out
}

INSTANTIATE_TEST_SUITE_P(Modes, Packets, testing::ValuesIn(Modes), [](const auto& info) { return info.param.Name; });

TEST(PacketSizes, PaddingFillsWholeBlocks) {
    // Length field, padding length, payload and padding fill whole blocks, with at least 4 bytes
    // of padding. In blocks of 8, a payload of 8 makes 13, and 3 more would be too few, so 11 give
    // 24. Entry 3 leaves the 4 length bytes out: 1 + 15 is a whole block of 16 already, so 16 are
    // added.
    struct {
        int Mode;
        size_t Payload, Padding;
    } constexpr cases[] = {{0, 12, 7}, {0, 8, 11}, {1, 15, 12}, {3, 15, 16}};
    for (auto [mode, payload, padding] : cases) {
        TSsh2Packet sender;
        sender.SetTransforms(Keys(Modes[mode]));
        size_t mac = mode == 0 ? 0 : mode == 1 ? 32 : 64;
        EXPECT_EQ(Seal(sender, TBytes(payload)).size(), 5 + payload + padding + mac);
    }
}

TEST(PacketSizes, ImpossibleOnesAreRefused) {
    auto packet = [](uint32_t length, uint8_t padding) {
        TBytes bytes(size_t(length) + 4);
        StoreBE<uint32_t>(bytes.data(), length);
        if (length > 0) bytes[4] = padding;
        return bytes;
    };
    // The length counts the padding length byte, the payload and the padding. With 12, a padding
    // of 11 leaves no payload and is refused, while 10 leaves one byte, which the last line
    // accepts; 13 + 4 isn't a multiple of 8.
    struct {
        uint32_t Length;
        uint8_t Padding;
        THxErrorCode Error;
    } constexpr cases[] = {{0, 0, heInvalidPacketSize},         {133121, 4, heInvalidPacketSize},
                           {13, 4, heInvalidPacketSize},        {12, 3, heInvalidPaddingSize},
                           {12, 11, heInvalidPaddingSize},      {12, 255, heInvalidPaddingSize},
                           {0x80000000, 4, heInvalidPacketSize}};
    for (auto [length, padding, error] : cases) {
        // The huge length is only claimed, not allocated. It must be refused at once, as waiting
        // for the rest would give -1.
        TBytes bytes = packet(std::min<uint32_t>(length, 200000), padding);
        StoreBE<uint32_t>(bytes.data(), length);
        EXPECT_EQ(Failure(Modes[0], bytes), int(error)) << length << " " << int(padding);
    }
    EXPECT_EQ(Failure(Modes[0], packet(12, 10)), 0);
}

TEST(ReceiveBuffer, GivesBackWhatWasWritten) {
    // Writes grow to 56 bytes and reads take at most 23, all on one thread, so 16 can't be a hard
    // limit: a Write that waited for room would hang.
    TReceiveBuffer buffer(16);
    TBytes all = RandomBytes(1000), read;
    int calls = 0;
    buffer.SetOnDataReceived([&] { ++calls; });
    for (size_t written = 0, step = 1; read.size() < all.size(); step = step % 50 + 7) {
        // Becomes 0 when all is written; the loop then goes on to drain the buffer.
        size_t count = std::min(step, all.size() - written);
        buffer.Write(std::span(all).subspan(written, count));
        written += count;
        uint8_t piece[23];
        size_t taken = buffer.Read(piece);
        read.insert(read.end(), piece, piece + taken);
        ASSERT_EQ(buffer.DataLength(), written - read.size());
    }
    EXPECT_EQ(read, all);
    EXPECT_GT(calls, 10);
}

TEST(ReceiveBuffer, LooksAheadAndSkips) {
    TReceiveBuffer buffer(4);
    buffer.Write(AsBytes("0123456789"));
    // Positions count from the first unread byte: after '0' to '2' are gone, '9' is at 6 and 7 is
    // past the end.
    EXPECT_EQ(buffer.Skip(3), 3u);
    EXPECT_EQ(buffer.PeekByte(6), '9');
    EXPECT_THROW(buffer.PeekByte(7), EHxError);
    EXPECT_EQ(buffer.IndexOfByte('8', 0), 5);
    EXPECT_EQ(buffer.IndexOfByte('8', 6), -1);
}

TEST(ReceiveBuffer, WaitsUntilThereIsEnoughOrNoMore) {
    TReceiveBuffer buffer(8);
    EXPECT_EQ(buffer.WaitForData(1, 0), heConnectionTimeout);
    std::thread writer([&] {
        for (char c : std::string_view("abcdefghij")) buffer.Write(AsBytes({&c, 1}));
        buffer.Close();
    });
    EXPECT_EQ(buffer.WaitForData(10, -1), heSuccess);
    // The eleventh byte never comes, so Close has to end this wait before the minute is over.
    EXPECT_EQ(buffer.WaitForData(11, 60000), heSocketClosed);
    writer.join();
    EXPECT_EQ(buffer.WaitForData(10, 0), heSuccess);  // what is there stays
}
