// The server string of a connection as the list of addresses to try.
//
//   [protocol://]host[,host...][:port[,port...]][:SID or /service]
//   (DESCRIPTION=(ADDRESS=(PROTOCOL=TCP)(HOST=h)(PORT=p))(CONNECT_DATA=(SERVICE_NAME=s)))
#pragma once

#include "oranet/Connection.h"

namespace lumaris {

// What is left out gets its default. A descriptor that can't be read raises ORA-12154;
// one without an address over TCP or TCPS ORA-12533 or, with another protocol, ORA-12538.
std::vector<TNetServerAddress> ParseServerAddress(std::string_view text);

}  // namespace lumaris
