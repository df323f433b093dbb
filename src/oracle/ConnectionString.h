// The parameters of an Oracle connection string.
#pragma once

#include "access/ConnectionString.h"

namespace lumaris {

// Of the name of the server, direct connections take the parts (Host, Port, SID or Service
// Name) as well as the whole (Data Source); either way they keep the whole.
class TOraConnectionStringBuilder : public TConnectionStringBuilder {
public:
    TOraConnectionStringBuilder(TGetProp getProp, TSetProp setProp);

protected:
    TVariant GetParamValue(const TConnectionStringParam& param) override;
    void SetParamValue(const TConnectionStringParam& param, const TVariant& value) override;
};

// The parts of "user/password@server AS SYSDBA". Each may be missing, and stand in double
// quotes, which the user's name keeps.
struct TConnectStringParts {
    std::string User, Password, Server;
    uint8_t ConnectMode = 0;  // a TConnectMode
};
// EError "Invalid connect string" for an unknown mode. Whatever else is out of place ends
// the reading.
TConnectStringParts SplitConnectString(std::string_view text);

}  // namespace lumaris
