// The numbers of the TTC layer: how the protocol behaves, what a message is, which
// function a call asks for.
#pragma once

#include <cstdint>

namespace lumaris {

// clang-format off

// The packet sizes announced in CONNECT.
inline constexpr int DefaultSDU = 8192;
inline constexpr int DefaultTDU = 32767;

// The first byte of a message.
enum TTtcMessage : uint8_t {
    MsgProtocol = 1, MsgDataTypes = 2, MsgFunction = 3, MsgError = 4, MsgRowHeader = 6, MsgRowData = 7,
    MsgReturnParameters = 8, MsgEndOfCall = 9, MsgBindDirections = 11, MsgLobData = 14, MsgWarning = 15,
    MsgDescribe = 16, MsgPiggyback = 17, MsgServerRequest = 19, MsgBitVector = 21, MsgImplicitResults = 27,
};

// The function code of a call (behind MsgFunction) or of a piggyback.
enum TTtcFunction : uint8_t {
    FnOpen = 2, FnExecute = 4, FnFetch = 5, FnClose = 8, FnLogoff = 9, FnCommit = 14, FnRollback = 15,
    FnDescribeColumns = 43, FnVersion = 59, FnOAll7 = 71, FnLegacyAuth = 81, FnLegacySessionKey = 82,
    FnCombined = 94, FnLob = 96, FnDescribeQuery = 98, FnCloseCursors = 105, FnAuth = 115,
    FnSessionKey = 118, FnDescribeObject = 119,
};

// clang-format on

}  // namespace lumaris
