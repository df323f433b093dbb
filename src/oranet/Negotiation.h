// What client and server agree on ahead of a logon. Everything that is written or read
// later asks here which form it has.
#pragma once

#include "oranet/Connection.h"

namespace lumaris {

// The server's releases and the level that each came with; a level that isn't listed belongs to
// the release before it. Code compares levels with >= and < only, and writes the number there: a
// search for "evel_? (>=|<) 9\b" in this room finds all that is new at level 9.
struct TTtcLevel {
    uint8_t Level;
    uint16_t ServerVersion;
};
constexpr TTtcLevel TtcLevels[] = {
    {4, 7230},   {5, 8030},   {6, 8100},   {7, 8200},   {8, 9020},   {9, 10100},  {10, 10200}, {11, 11100}, {12, 11200},
    {13, 12000}, {14, 12100}, {15, 12200}, {17, 18000}, {18, 19000}, {21, 20000}, {22, 21000}, {25, 23000},
};

struct TNetAgreement {
    uint8_t TTCLevel = 0;             // 4 to 25, see TtcLevels: which fields a message has
    uint16_t ServerVersion = 0;       // by the level: 8100, 11200, 19000...
    int32_t ServerVersionNumber = 0;  // by the server's own word, which comes later; 0 until then
    uint16_t ServerCharsetId = 0;
    uint16_t ServerNationalCharsetId = 0;
    uint16_t ClientCharsetId = 0;   // 0 until the caller sets it or it is chosen here
    int32_t MaxVarcharSize = 4000;  // of a VARCHAR2 column, in bytes
    int32_t MaxStringSize = 4000;   // of a string in PL/SQL or a value sent at once
    bool ConvertTimeZones = false;  // TIMESTAMP WITH TIME ZONE values need conversion
    TBytes ServerCompileCaps{};
    // Belong to the picture of a server; no code depends on them so far.
    TBytes ServerRuntimeCaps{};
    int32_t MaxIdentifierLength = 30;

    // The whole exchange. `clientUtcOffset` is in minutes, positive east of UTC.
    void Negotiate(TTNSConnection& connection, int32_t clientUtcOffset, bool passwordChange);

    // Its steps, in this order: the protocol version with the server's character sets and
    // capabilities, then the data types.
    static void SendProtocolRequest(TTNSConnection& out);
    void ReadProtocolReply(TTNSConnection& in);
    void ChooseCharsetAndLimits();
    void NegotiateDataTypes(TTNSConnection& out, int32_t clientUtcOffset, bool passwordChange) const;
    void ReadDataTypesReply(TTNSConnection& in);

private:
    uint8_t FieldVersion() const;
};

}  // namespace lumaris
