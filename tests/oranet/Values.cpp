// How single values get into and out of the stream, apart from any server.
#include <gtest/gtest.h>

#include "Wire.h"
#include "oranet/BindValues.h"
#include "oranet/RowValues.h"
#include "oranet/Statement.h"

using namespace lumaris;

namespace {

struct TSession {
    TTape Tape;
    TNetEnvHandle Env{0};
    TNetSvcCtx Svc;
    TNetStmt Statement{&Env};

    TSession(uint8_t level, uint16_t version, uint16_t charset, int32_t maxVarcharSize = 4000)
        : Svc(&Env, std::make_unique<TTapeConnection>(Tape), Agree(level, version, charset, maxVarcharSize)) {
        Svc.GetConnection().SetShortLengths(true);
    }
    static TNetAgreement Agree(uint8_t level, uint16_t version, uint16_t charset, int32_t maxVarcharSize) {
        TNetAgreement agreed{.TTCLevel = level, .ServerVersion = version, .ServerCharsetId = charset};
        agreed.ChooseCharsetAndLimits();
        agreed.MaxVarcharSize = maxVarcharSize;
        return agreed;
    }

    // What the column's bytes become in a buffer.
    std::string Read(uint16_t wireType, TByteView value, uint16_t type, uint16_t charset = 0) {
        uint8_t cell[100] = {};
        TNetParam define(&Statement, "", true);
        define.Buffers = {.DataType = type, .Value = cell, .ValueSize = type == oci::TypeInteger ? 8 : 100};
        define.CharsetId = charset;
        TValueDecoder decoder = ChooseDecoder(Svc, define, wireType);
        int16_t indicator = 0;
        uint32_t length = decoder.Function(decoder, value, cell, indicator);
        if (type == oci::TypeInteger) return std::to_string(Load<int64_t>(cell));
        return std::string(AsText({cell, length * decoder.Unit}));
    }

    // What a text becomes in the stream.
    std::string Write(std::string_view text, uint16_t charset = 0) {
        TNetParam bind(&Statement);
        bind.Buffers = TNetBuffers::TextToSend(text);
        bind.CharsetId = charset;
        ChooseBindWriter(Svc, bind, false).Write(Svc.GetConnection(), 0);
        Svc.GetConnection().FlushData();
        return std::string(AsText(TByteView(Tape.Output).subspan(11)));
    }
};

TEST(Values, InfiniteNumbersFitNoInteger) {
    TSession session(18, 19000, 873);
    const TBytes minusInfinity = {0}, plusInfinity = {0xFF, 101}, truth = {1, 1}, one = {0xC1, 2}, zero = {0x80};
    for (const TBytes& number : {minusInfinity, plusInfinity})
        EXPECT_THROW(session.Read(2, number, oci::TypeInteger), EDBError) << Hex(number);
    EXPECT_EQ(session.Read(2, one, oci::TypeInteger), "1");
    EXPECT_EQ(session.Read(2, zero, oci::TypeInteger), "0");
    EXPECT_EQ(session.Read(oci::TypeBoolean, truth, oci::TypeInteger), "1");
    EXPECT_EQ(session.Read(oci::TypeBoolean, minusInfinity, oci::TypeInteger), "0");
}

// Databases of the character set UTF8 keep a character beyond U+FFFF as two surrogates of
// three bytes each, and clients do the same with them.
TEST(Values, CharactersBeyondU_FFFFSurviveTheCharacterSetUTF8) {
    const std::string text = "x\xF0\x9F\x98\x80y", pairs = "x\xED\xA0\xBD\xED\xB8\x80y";
    const std::string wide("x\0\x3D\xD8\0\xDEy\0", 8);
    struct {
        uint8_t Level;
        uint16_t Version, Charset, Announced;
        const std::string& Wire;
    } cases[] = {{8, 9020, 871, 871, pairs},
                 {8, 9020, 873, 873, text},
                 {9, 10100, 871, 871, pairs},
                 {18, 19000, 871, 871, pairs}};
    for (const auto& c : cases) {
        SCOPED_TRACE(Format("version %d, character set %d", c.Version, c.Charset));
        auto session = [&] { return std::make_unique<TSession>(c.Level, c.Version, c.Charset); };
        EXPECT_EQ(session()->Svc.Agreed().ClientCharsetId, c.Announced);
        EXPECT_EQ(session()->Read(1, AsBytes(c.Wire), oci::TypeChar), text);
        EXPECT_EQ(session()->Read(1, AsBytes(c.Wire), oci::TypeChar, 1000), wide);
        EXPECT_EQ(session()->Write(text), c.Wire);
        EXPECT_EQ(session()->Write(wide, 1000), c.Wire);
    }
}

// A long text follows the other values of its row, and both sides must agree which ones do.
TEST(Values, LongTextsFollowTheirRow) {
    constexpr uint16_t utf16 = 1000, ja16euc = 830;
    struct {
        uint8_t Level;
        uint16_t Charset;
        uint32_t Size;
        bool Deferred;
    } cases[] = {
        {18, utf16, 20000, false}, {18, utf16, 32767, false}, {18, utf16, 32768, true},
        {18, 0, 20000, false},     {18, 0, 32767, false},     {18, 0, 32768, true},
        {12, utf16, 1333, false},  {12, utf16, 1334, true},  // it could grow to three times its size
        {12, 0, 1333, false},      {12, 0, 1334, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(Format("level %d, character set %d, %d bytes", c.Level, c.Charset, int(c.Size)));
        const bool modern = c.Level == 18;
        TSession session(c.Level, modern ? 19000 : 11200, ja16euc, modern ? 32767 : 4000);
        TNetParam bind(&session.Statement);
        bind.Buffers = {.DataType = oci::TypeChar, .ValueSize = int32_t(c.Size)};
        bind.CharsetId = c.Charset;
        bind.DataSize = c.Size;
        EXPECT_EQ(ChooseBindWriter(session.Svc, bind, false).Deferred, c.Deferred);
    }
}

// Whatever interrupts the reading of a reply, the next call must not take the rest for its own.
TEST(Values, AnAbandonedReplyEndsTheConnection) {
    for (size_t read : {1u, 2u, 3u}) {
        TSession session(18, 19000, 873);
        session.Tape.Input = DataPackets(FromHex("080009"), 1);
        TNetErrorHandle error(&session.Env);
        int32_t status = session.Svc.Guard(&error, nullptr, [&]() -> int32_t {
            session.Svc.WriteFunctionHeader(FnCommit);
            for (size_t i = 0; i < read; ++i) session.Svc.GetConnection().ReadUB1();
            throw EError("no memory");
        });
        EXPECT_EQ(status, oci::Error);
        EXPECT_FALSE(session.Svc.GetConnection().IsConnected()) << read;
    }
}

}  // namespace
