// ROWID texts of row addresses.
//
//   byte 0 is the kind. 2: a universal address, whatever follows it. Any other kind:
//   object number (4), file number (2), block number (4), row number (2), big-endian.
#pragma once

#include <string>

#include "base/Bytes.h"

namespace lumaris {

// 18 characters: "AAAABCAAEAAAACDAAA", or "00000083.0000.0004" for an address without an
// object number. A universal address gives URowIdToString. Other addresses that aren't
// 13 bytes long give "".
std::string RowIdToString(TByteView address);

// "*" and the digits of all bytes behind the kind.
std::string URowIdToString(TByteView address);

}  // namespace lumaris
