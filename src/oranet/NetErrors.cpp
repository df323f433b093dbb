#include "oranet/NetErrors.h"

#include "base/Text.h"
#include "oci/OciTypes.h"

namespace lumaris {

ENetError::ENetError(int code, std::string_view cause)
    : EError(Format("Net error %d%s%s", code, cause.empty() ? "" : ": ", cause)), code_(code) {}

EProtocolError::EProtocolError(int code) : EDBError(code, Format("Unknown error %d", code)) {}

void RaiseNoDataFound() { throw EDBError(oci::ErrorNoDataFound, "ORA-01403: no data found\n"); }
void RaiseEndOfFile() { throw EDBError(3113, "ORA-03113: end-of-file on communication channel\n"); }
void RaiseNotConnected() { throw EDBError(3114, "ORA-03114: not connected to ORACLE\n"); }
void RaiseNoConnection() { throw EDBError(12571, "ORA-12571: TNS:packet writer failure\n"); }
void RaiseNotSupported() { throw EError("Function is not supported"); }

}  // namespace lumaris
