// Puts the rooms together: who serves the direct protocol, and what lives as long as the
// module.
#pragma once

#include "access/ConnectionPool.h"

namespace lumaris {

void OpenSystem();   // may be called again
void CloseSystem();  // ends the pools and disconnects what is still connected

// Until when a connection that ends now waits for its server. When the interpreter ends, all
// connections share one limit.
TDeadline FarewellLimit();

// The pools of the process.
TQVConnectionPoolManager& PoolManager();

}  // namespace lumaris
