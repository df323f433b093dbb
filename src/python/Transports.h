// The ways to a listener besides plain TCP.
#pragma once

namespace lumaris {

// Tells the direct protocol who makes them. May be called again.
void SetTransportMakers();

}  // namespace lumaris
