// Bob Jenkins' hash for tables (lookup3). It is no protection against anybody.
#pragma once

#include "base/Bytes.h"

namespace lumaris {

uint32_t HashLittle(TByteView data, uint32_t start);

}  // namespace lumaris
