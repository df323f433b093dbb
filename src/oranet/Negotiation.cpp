// The exchanges by which client and server agree on how they will speak:
//
//   protocol  > 1, the versions offered (6 to 1) and 0, a name and 0
//             < 1, version, 0, banner and 0, character set, 0, count and 5 bytes each,
//               a block that holds the national character set, both capability vectors
//   types     > 2, character set twice, 2, both capability vectors, time zone and field
//               version, the table of data types (DataTypeTables.h)
//             < 2, time zone and field version, the server's table
//
// Two-byte integers are little-endian here, except in the block and the tables.
#include "oranet/Negotiation.h"

#include <algorithm>
#include <iterator>

#include "base/Text.h"
#include "oranet/DataTypeTables.h"
#include "oranet/NetText.h"

namespace lumaris {

namespace {

uint16_t ServerVersionOf(uint8_t ttcLevel) {
    uint16_t version = 0;
    for (const TTtcLevel& row : TtcLevels)
        if (ttcLevel >= row.Level) version = row.ServerVersion;
    return version;
}

constexpr size_t OldCompileCapsSize = 24, OldRuntimeCapsSize = 1;      // below level 13
constexpr uint8_t CompileCaps[] = {0, 0, 0, 0, 0x0F, 0, 0, 7,   0, 0,  // byte 0
                                   0, 0, 0, 0, 0,    0, 0, 3,   0, 0,  // 10
                                   0, 0, 0, 1, 0,    0, 5, 1,   0, 0,  // 20
                                   0, 0, 0, 0, 0,    0, 2, 0x1A};      // 30
constexpr uint8_t RuntimeCaps[] = {2, 1, 0, 0, 0, 0, 6};

constexpr size_t TimeZoneBlockSize = 15;

std::vector<uint16_t> BuildDataTypeTable(std::string_view notation) {
    std::vector<uint16_t> table;
    const char* p = notation.data();
    const char* end = p + notation.size();
    auto number = [&] {
        uint16_t value = 0;
        while (p < end && *p >= '0' && *p <= '9') value = uint16_t(value * 10 + (*p++ - '0'));
        return value;
    };
    auto next = [&](char c) { return p < end && *p == c ? (p++, true) : false; };
    while (p < end) {
        if (next('#')) {
            table.push_back(number());
        } else if (uint16_t type = number(); next('!')) {
            table.insert(table.end(), {type, 0});
        } else if (next('>')) {
            uint16_t conversion = number();
            next('/');
            table.insert(table.end(), {type, conversion, number(), 0});
        } else {
            for (uint16_t last = next('-') ? number() : type; type <= last; type++)
                table.insert(table.end(), {type, type, 1, 0});
        }
        next(' ');
    }
    table.push_back(0);
    return table;
}

TBytes TableBytes(std::string_view notation, bool wide) {
    TBytes bytes;
    for (uint16_t value : BuildDataTypeTable(notation)) {
        if (wide) bytes.push_back(uint8_t(value >> 8));
        bytes.push_back(uint8_t(value));
    }
    return bytes;
}

}  // namespace

void TNetAgreement::Negotiate(TTNSConnection& connection, int32_t clientUtcOffset, bool passwordChange) {
    connection.SetForms(TTtcStream::FixedLittle, TTtcStream::Variable);
    SendProtocolRequest(connection);
    ReadProtocolReply(connection);
    ChooseCharsetAndLimits();
    NegotiateDataTypes(connection, clientUtcOffset, passwordChange);
    ReadDataTypesReply(connection);
}

void TNetAgreement::SendProtocolRequest(TTNSConnection& out) {
    constexpr uint8_t versions[] = {6, 5, 4, 3, 2, 1, 0};
    out.WriteUB1(MsgProtocol);
    out.WriteBuf(versions);
    out.WriteBuf(AsBytes("NET_TTC-8.1.0"));
    out.WriteUB1(0);
}

void TNetAgreement::ReadProtocolReply(TTNSConnection& in) {
    if (in.ReadUB1() != MsgProtocol) throw EProtocolError();
    constexpr uint8_t oldestVersion = 4, newestVersion = 6;
    const uint8_t version = TTCLevel = in.ReadUB1();
    in.ReadUB1();
    in.ReadZText(50);
    if (version < oldestVersion || version > newestVersion) throw EProtocolError(444);
    ServerCharsetId = in.ReadUB2();
    in.ReadUB1();
    in.Skip(5 * size_t(in.ReadUB2()));

    ServerNationalCharsetId = 0;
    ServerCompileCaps.clear();
    ServerRuntimeCaps.clear();
    if (TTCLevel >= 5) {
        size_t size = size_t(in.ReadUB1()) << 8;
        TBytes block = in.ReadBytes(size | in.ReadUB1());
        size_t at = block.size() > 6 ? 9 + size_t(block[5]) + block[6] : 0;
        if (at == 0 || at + 2 > block.size()) throw EProtocolError();
        ServerNationalCharsetId = LoadBE<uint16_t>(&block[at]);
    }
    if (TTCLevel >= 6) {
        ServerCompileCaps = in.ReadBytes(in.ReadUB1());
        ServerRuntimeCaps = in.ReadBytes(in.ReadUB1());
        // Byte 7 says how far the server is beyond the protocol version.
        constexpr int highestLevel = std::end(TtcLevels)[-1].Level;
        if (ServerCompileCaps.size() >= 8) TTCLevel = uint8_t(std::min(TTCLevel + ServerCompileCaps[7], highestLevel));
    }
    ServerVersion = ServerVersionOf(TTCLevel);
    in.SetTTCLevel(TTCLevel);
}

void TNetAgreement::ChooseCharsetAndLimits() {
    // The database's own form of UTF-8, if it has one. Where the two differ, servers expect texts
    // that could grow behind the other values of their row, and not all agree on which can.
    if (ClientCharsetId == 0 || IsUTF8CharsetId(ClientCharsetId)) {
        const bool known = ServerCharsetId == CharsetUtf8 || ServerCharsetId == CharsetSurrogateUtf8;
        ClientCharsetId = known ? ServerCharsetId : Utf8CharsetForVersion(ServerVersion);
    }
    MaxIdentifierLength = TTCLevel >= 15 ? 128 : 30;
    MaxVarcharSize = TTCLevel >= 5 ? 4000 : 2000;
    MaxStringSize = TTCLevel >= 15 ? 32767 : MaxVarcharSize;
}

uint8_t TNetAgreement::FieldVersion() const {
    if (TTCLevel < 13) return 0;
    if (ServerCompileCaps.size() < 42) return 18;
    if (TTCLevel >= 25) return 40;
    if (TTCLevel >= 21) return 35;
    return TTCLevel >= 17 ? uint8_t(TTCLevel + 14) : 26;
}

void TNetAgreement::NegotiateDataTypes(TTNSConnection& out, int32_t clientUtcOffset, bool passwordChange) const {
    const uint8_t fieldVersion = FieldVersion();
    out.WriteUB1(MsgDataTypes);
    out.WriteUB2(ClientCharsetId);
    out.WriteUB2(ClientCharsetId);
    out.WriteUB1(2);
    out.SetShortLengths(true);

    bool modern = TTCLevel >= 13;
    if (TTCLevel >= 6) {
        TBytes caps(CompileCaps, CompileCaps + (modern ? sizeof CompileCaps : OldCompileCapsSize));
        if (TTCLevel >= 25) caps[7] = 24;
        if (TTCLevel >= 9) caps[23] |= 0x02;
        if (TTCLevel >= 11) caps[23] |= 0x40;
        if (ServerCompileCaps.size() >= 5) {
            caps[4] = TTCLevel >= 25 ? 175 : modern ? 47 : passwordChange ? 5 : 15;
            caps[4] &= ServerCompileCaps[4];
        }
        caps[15] = 40;
        out.WriteUB1(uint8_t(caps.size()));
        out.WriteBuf(caps);
        size_t runtimeSize = modern ? sizeof RuntimeCaps : OldRuntimeCapsSize;
        out.WriteUB1(uint8_t(runtimeSize));
        out.WriteBuf({RuntimeCaps, runtimeSize});
    }
    if (modern) {
        int behindUtc = -clientUtcOffset;
        uint8_t zone[TimeZoneBlockSize] = {0x80, 0,   0, 0, uint8_t(behindUtc / 60 + 60), uint8_t(behindUtc % 60 + 60),
                                           0,    0x80};
        zone[14] = fieldVersion;
        out.WriteBuf(zone);
        constexpr uint8_t nationalCharset[] = {0xD0, 0x07};
        out.WriteBuf(nationalCharset);
        static const TBytes table = TableBytes(DataTypesLevel13, true);
        out.WriteBuf(table);
    } else {
        out.WriteBuf(TableBytes(TTCLevel >= 5 ? DataTypesLevel5 : DataTypesLevel4, false));
    }
}

void TNetAgreement::ReadDataTypesReply(TTNSConnection& in) {
    bool modern = TTCLevel >= 13;
    if (in.ReadUB1() != MsgDataTypes) throw EProtocolError();
    ConvertTimeZones = modern && in.ReadBytes(TimeZoneBlockSize)[14] != FieldVersion();
    constexpr int longestTable = 65536;
    for (int zeros = 0, count = 0; zeros < 2; count++) {
        if (count == longestTable) throw EProtocolError();
        uint8_t high = modern ? in.ReadUB1() : 0;
        zeros = (high | in.ReadUB1()) == 0 ? zeros + 1 : 0;
    }
    in.SetForms(TTtcStream::Variable, TTtcStream::Variable);
}

}  // namespace lumaris
