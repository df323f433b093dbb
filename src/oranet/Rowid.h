// The text of a row address, and the descriptor that OCI callers ask for it.
#pragma once

#include <string>

#include "oranet/SvcCtx.h"

namespace lumaris {

// 18 characters: AAAAABAAEAAAAEjAAA, or 00001A2B.0003.0007 of a row without an object.
// REQUIRES: 13 bytes.
std::string PhysicalRowidToText(TByteView rowid);
// "*" and Base64.
std::string LogicalRowidToText(TByteView rowid);
// The value of a ROWID column: 1 and 12 bytes of a physical address, or 2 and a logical
// one. Anything else is "".
std::string RowidValueToText(TByteView value);

class TNetRowIdDescriptor final : public TNetDescriptor {
public:
    using TNetDescriptor::TNetDescriptor;
    std::string ToText() const {
        return Rowid.Logical.empty() ? PhysicalRowidToText(Rowid.Physical) : LogicalRowidToText(Rowid.Logical);
    }
    TNetRowid Rowid;
};

}  // namespace lumaris
