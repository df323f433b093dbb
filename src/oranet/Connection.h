// The connection of a direct session: finds a listener that answers and agrees with it
// on a TNS session. What travels then: Marshal.h.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "oranet/Marshal.h"

namespace lumaris {

// One address to try, defaults filled in. An empty service name means the SID counts.
struct TNetServerAddress {
    std::string Protocol = "TCP";
    std::string Host = "localhost";
    std::string Port = "1521";
    std::string SID;
    std::string ServiceName;
    std::string Server;  // DEDICATED, SHARED... or empty
    std::string SSLServerCertDN;
};

// Who we say we are, to the listener and at logon.
inline constexpr char ClientHostName[] = "UNKNOWN";
inline constexpr char ClientOSUser[] = "Unknown";
inline constexpr char ClientProgram[] = "VEXA Direct";

// The text that asks a listener for a database.
std::string BuildConnectDescriptor(const TNetServerAddress& address, int port);
// The value behind the first "NAME=" of a descriptor, up to the next ")"; "" when there
// is none. The name is upper case; the text's own case doesn't matter.
std::string GetDescriptorValue(std::string_view text, std::string_view name);
// A host as transports want it: IPv6 addresses may stand in square brackets.
std::string_view WithoutBrackets(std::string_view host);

class TTNSConnection : public TTtcStream {
public:
    TIPVersion IPVersion = ivIPv4;
    TNetTransportOptions Options;

    // Tries the addresses in turn, beginning with the one that answered last. Raises the
    // most telling of their errors when none does. `timeout`, in seconds, limits all of it, and
    // what follows until SetDeadline lifts it; each address has its share.
    void ConnectAddressList(const std::vector<TNetServerAddress>& addresses, int timeout);

    // "host:port,host:port": every address of the last connect, for error texts.
    const std::string& AddressText() const { return addressText_; }
    // What the listener said when it accepted.
    const std::string& AcceptData() const { return acceptData_; }

private:
    void Connect(TNetServerAddress address, int port);
    void SendConnect(const std::string& connectData);
    void ParseAccept(const TPacket& packet);
    std::string ReadRedirect(const TPacket& packet);

    size_t addressIndex_ = 0;
    std::string addressText_;
    std::string acceptData_;
};

// The hold that a service context and its statements have on one connection. When the
// service context goes, the connection goes with it, whoever still holds on.
class TNetConnectionRef {
public:
    TNetConnectionRef() = default;
    explicit TNetConnectionRef(std::unique_ptr<TTNSConnection> connection)
        : holder_(std::make_shared<std::unique_ptr<TTNSConnection>>(std::move(connection))) {}

    bool HasConnection() const { return holder_ && *holder_; }
    // ORA-12571 when there is none.
    TTNSConnection& Get() const {
        if (!HasConnection()) RaiseNoConnection();
        return **holder_;
    }
    void ReleaseConnection() {
        if (holder_) holder_->reset();
    }

private:
    std::shared_ptr<std::unique_ptr<TTNSConnection>> holder_;
};

}  // namespace lumaris
