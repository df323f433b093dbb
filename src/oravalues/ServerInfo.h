// The address of a server in Direct mode, as one string:
//
//   [protocol://]host[:port][:SID or /service]
//
// The third part may also be "SID=x" or "SN=service". An IPv6 address stands in square
// brackets. Strings that begin with "(" are connect descriptors and not read here.
#pragma once

#include <string>
#include <string_view>

namespace lumaris {

class TDirectServerInfo {
public:
    std::string Protocol, Host, Port, SID, ServiceName;  // "" when absent; an IPv6 host without brackets

    // Fills in what is missing: TCP, localhost, 1521, and the SID "orcl" when there is no
    // service name either.
    bool UseDefaults = false;

    std::string GetProtocol() const { return OrDefault(Protocol, "TCP"); }
    std::string GetHost() const { return OrDefault(Host, "localhost"); }
    std::string GetPort() const { return OrDefault(Port, "1521"); }
    std::string GetSID() const { return ServiceName.empty() ? OrDefault(SID, "orcl") : SID; }

    void Clear();  // all but the protocol

    // Raises EError "Invalid SID or Service Name" for another name before "=".
    void SetServerName(std::string_view text);
    // Parts that a later one needs get their defaults always. A SID together with a
    // service name raises EError.
    std::string GetServerName() const;

private:
    std::string OrDefault(const std::string& part, const char* other) const {
        return part.empty() && UseDefaults ? other : part;
    }
};

}  // namespace lumaris
