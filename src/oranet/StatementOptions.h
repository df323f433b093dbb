// The calls of a statement, the bits of an execute call, and the directions that the server
// gives to binds.
#pragma once

#include <cstdint>

namespace lumaris {

// Which calls the server's cursor was made with, and so the form of its replies.
enum class TCallMode : uint8_t {
    Separate,  // function 71, parse and fetch in calls of their own
    Combined,  // function 94
    Redefine,  // function 71 on a combined cursor: the server converts to the defines
};

enum TExecuteOption : uint32_t {
    OptParse = 0x1,
    OptBind = 0x8,
    OptDefine = 0x10,
    OptExecute = 0x20,
    OptFetch = 0x40,
    OptCommit = 0x100,
    OptPlSqlBinds = 0x400,
    OptNotPlSql = 0x8000,
    OptBatchErrors = 0x80000,
};

// A mode of OCIStmtExecute: rows that fail are reported and the others done.
inline constexpr uint32_t ModeBatchErrors = 0x80;

enum TBindDirection : uint8_t { DirectionOut = 0x10, DirectionIn = 0x20 };

}  // namespace lumaris
