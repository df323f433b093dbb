// The entry points of direct mode: the call interface served by this system itself, over
// its own connection to the server. What has no direct form raises "OCI function is not
// linked".
#pragma once

#include "oci/OciTable.h"

namespace lumaris {

const TOciTable& DirectTable();

// DirectObjects.cpp: types, objects, collections, XMLTYPE and ANYDATA.
void LinkObjectEntries(TOciTable& table);

// DirectValues.cpp: numbers, date-times, intervals and strings. These work without a server and let
// the exceptions of bad values out.
void LinkValueEntries(TOciTable& table);

}  // namespace lumaris
