// SOCKS 4 request:  4, command 1, port (2), IPv4 address (4), user id, 0
//         reply:    0, 90 when granted, 6 bytes without a meaning
// SOCKS 5 methods:  5, count, methods           reply: 5, chosen method
//         login:    1, count, user, count, pw   reply: 1, 0 when accepted
//         request:  5, command 1, 0, address, port (2)
//         reply:    5, 0 when granted, 0, address, port (2)
//         address:  1 and 4 bytes | 3, count and a name | 4 and 16 bytes
// Numbers are big-endian.
#include "transport/ProxyHandshake.h"

#include <algorithm>
#include <array>

#include "base/Base64.h"
#include "base/Text.h"
#include "transport/Socket.h"

namespace lumaris {

namespace {

constexpr size_t MaxHeader = 1024;
constexpr std::string_view AccessDenied = "Socks access denided";
constexpr std::string_view UnknownAddressType = "Unknown Socks address type";

[[noreturn]] void Fail(std::string_view message) { throw SocketException(std::string(message)); }

// The other end has left, or can't be reached any more.
class ELost : public SocketException {
public:
    using SocketException::SocketException;
};

[[noreturn]] void FailAsLost(const TQVVio& vio) {
    const std::string reason = vio.GetLastErrorMessage();
    throw ELost(reason.empty() ? "the connection was closed" : reason, vio.GetLastError());
}

void ReadAll(TQVVio& vio, std::span<uint8_t> buffer) {
    while (!buffer.empty()) {
        size_t count = vio.ReadNoWait(buffer);
        if (count == 0) FailAsLost(vio);
        buffer = buffer.subspan(count);
    }
}

template <size_t count>
std::array<uint8_t, count> ReadExactly(TQVVio& vio) {
    std::array<uint8_t, count> bytes;
    ReadAll(vio, bytes);
    return bytes;
}

void Send(TQVVio& vio, TByteView bytes) {
    if (vio.Write(bytes) != bytes.size()) FailAsLost(vio);
}

// Appends what a count of one byte announces.
void AddCounted(TBytes& message, std::string_view text, std::string_view what) {
    if (text.size() > 255) throw SocketException(Format("%s is too long for Socks", what));
    message.push_back(uint8_t(text.size()));
    message.insert(message.end(), text.begin(), text.end());
}

void AddPort(TBytes& message, int port) {
    message.push_back(uint8_t(port >> 8));
    message.push_back(uint8_t(port));
}

TSockAddr Resolve(const std::string& host, TIPVersion version) {
    TSockAddr address;
    int code;
    if (!ResolveHost(host, version, address, code))
        throw SocketException(Format("Unknown host '%s'.\r\nSocket Error Code: %d($%X)", host, code, code), code);
    return address;
}

void AddAddress(TBytes& message, const std::string& host, int port, bool resolve, TIPVersion version) {
    TSockAddr address;
    bool isAddress = ParseIPv4(host, address) || host.find(':') != host.npos;
    if (isAddress || resolve) {
        if (address.IsEmpty()) address = Resolve(host, version);
        std::string_view bytes = address.Bytes();
        message.push_back(bytes.size() == 4 ? 1 : 4);
        message.insert(message.end(), bytes.begin(), bytes.end());
    } else {
        message.push_back(3);
        AddCounted(message, host, "Host name");
    }
    AddPort(message, port);
}

// Reads the address behind `type` and the port that follows it.
void ReadAddress(TQVVio& vio, int type, std::string& host, int& port) {
    TBytes bytes;
    switch (type) {
        case 1: bytes.resize(4); break;
        case 3: bytes.resize(ReadExactly<1>(vio)[0]); break;
        case 4: bytes.resize(16); break;
        default: Fail(UnknownAddressType);
    }
    ReadAll(vio, bytes);
    port = LoadBE<uint16_t>(ReadExactly<2>(vio).data());
    host.clear();
    if (type == 1) {
        host = Format("%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
    } else if (type == 3) {
        host = AsText(bytes);
    } else {
        for (size_t i = 0; i < 16; i += 2) host += Format(i ? ":%.4X" : "%.4X", LoadBE<uint16_t>(&bytes[i]));
    }
}

// Reads up to the empty line that ends the header and no byte further.
std::string ReadHttpHeader(TQVVio& vio) {
    static constexpr std::string_view end = "\r\n\r\n";
    std::string header;
    size_t missing = 16;  // no answer is shorter
    while (missing > 0) {
        if (header.size() + 4 >= MaxHeader) Fail("HTTP response is too large");
        size_t held = header.size();
        header.resize(held + missing);
        size_t count = vio.ReadNoWait({reinterpret_cast<uint8_t*>(header.data()) + held, missing});
        if (count == 0) FailAsLost(vio);
        header.resize(held + count);
        missing = 0;
        while (!header.ends_with(end.substr(0, end.size() - missing))) ++missing;
    }
    header.resize(header.size() - end.size());
    return header;
}

void AskHttpProxy(TQVVio& vio, const TProxyOptions& proxy, std::string_view userAgent, const std::string& host,
                  int port) {
    // Neither may add lines of its own to the request.
    if (std::any_of(host.begin(), host.end(), [](char c) { return uint8_t(c) < 33 || c == 127; }))
        Fail("Invalid host name");
    if (userAgent.find_first_of("\r\n") != userAgent.npos) Fail("Invalid user agent");

    std::string target = Format(host.find(':') == host.npos ? "%s:%d" : "[%s]:%d", host, port);
    std::string agent = Trim(userAgent).empty() ? "" : Format("\r\nUser-Agent: %s", userAgent);
    std::string request;
    if (proxy.Username.empty()) {
        request = Format("CONNECT %s HTTP/1.0%s\r\n\r\n", target, agent);
    } else {
        std::string login = Base64Encode(AsBytes(proxy.Username + ":" + proxy.Password));
        request = Format("CONNECT %s HTTP/1.1\r\nHost: %s%s\r\nProxy-Authorization: Basic %s\r\n\r\n", target, target,
                         agent, login);
    }
    Send(vio, AsBytes(request));

    std::string header = ReadHttpHeader(vio);
    std::string version = header.substr(0, 9);
    if (version != "HTTP/1.1 " && version != "HTTP/1.0 ") Fail("Unknown HTTP version: " + version);
    if (header.compare(9, 3, "200") != 0) Fail("HTTP error: " + header.substr(9));
}

void AskSocks4(TQVVio& vio, const TProxyOptions& proxy, const std::string& host, int port) {
    TSockAddr target = Resolve(host, ivIPv4);
    std::string_view address = target.Bytes();
    TBytes request{4, 1};
    AddPort(request, port);
    request.insert(request.end(), address.begin(), address.end());
    request.insert(request.end(), proxy.Username.begin(), proxy.Username.end());
    request.push_back(0);
    Send(vio, request);
    if (ReadExactly<8>(vio)[1] != 90) Fail(AccessDenied);
}

void AskSocks5(TQVVio& vio, const TProxyOptions& proxy, const std::string& host, int port, TIPVersion version) {
    // All messages are made before the first is sent: a fault in the settings sends nothing.
    bool hasLogin = !proxy.Username.empty();
    TBytes login{1};
    AddCounted(login, proxy.Username, "User name");
    AddCounted(login, proxy.Password, "Password");
    TBytes request{5, 1, 0};
    request.reserve(4 + 256 + 2);  // with the longest name
    AddAddress(request, host, port, proxy.ResolveDNS, version);

    Send(vio, hasLogin ? TBytes{5, 2, 0, 2} : TBytes{5, 1, 0});
    auto [socks, method] = ReadExactly<2>(vio);
    if (socks != 5 || (method != 0 && !(method == 2 && hasLogin))) Fail(AccessDenied);
    if (method == 2) {
        Send(vio, login);
        if (ReadExactly<2>(vio)[1] != 0) Fail(AccessDenied);
    }

    Send(vio, request);
    auto reply = ReadExactly<4>(vio);
    if (reply[1] != 0) Fail(Format("%s [%d]", AccessDenied, reply[1]));
    if (reply[3] != 1 && reply[3] != 3 && reply[3] != 4) Fail(Format("%s [%d]", UnknownAddressType, reply[3]));
    std::string boundHost;
    int boundPort;
    ReadAddress(vio, reply[3], boundHost, boundPort);
}

}  // namespace

void AskProxyForTunnel(TQVVio& vio, const TProxyOptions& proxy, std::string_view userAgent, const std::string& host,
                       int port, TIPVersion version) {
    try {
        switch (proxy.SocksVersion) {
            case svNoSocks: return AskHttpProxy(vio, proxy, userAgent, host, port);
            case svSocks4: return AskSocks4(vio, proxy, host, port);
            case svSocks5: return AskSocks5(vio, proxy, host, port, version);
        }
    } catch (const ELost& error) {
        // Without the system's code: it would be taken for one of the connection behind the proxy.
        throw SocketException(
            Format("The proxy %s:%d didn't answer in full: %s", proxy.Hostname, proxy.Port, error.what()));
    }
}

TSocksRequest ReadSocksRequest(TQVVio& vio) {
    TSocksRequest request;
    auto [version, second] = ReadExactly<2>(vio);  // SOCKS 4: the command; SOCKS 5: the number of methods
    if (version == 4) {
        request.Version = svSocks4;
        auto target = ReadExactly<6>(vio);
        for (int userId = 0; ReadExactly<1>(vio)[0] != 0;)
            if (++userId > 255) Fail("Socks response is too large");
        if (second != 1) Fail("Unsupported Socks command type");
        request.Port = LoadBE<uint16_t>(target.data());
        request.Host = Format("%d.%d.%d.%d", target[2], target[3], target[4], target[5]);
        return request;
    }
    if (version != 5) Fail("Unknown Socks version");

    request.Version = svSocks5;
    TBytes methods(second);
    ReadAll(vio, methods);
    if (std::none_of(methods.begin(), methods.end(), [](uint8_t method) { return method == 0 || method == 2; }))
        Fail("Unsupported Socks auth type");
    Send(vio, TBytes{5, 0});
    auto head = ReadExactly<4>(vio);
    if (head[0] != 5) Fail("Unknown Socks version");
    if (head[1] != 1) Fail("Unsupported Socks command type");
    ReadAddress(vio, head[3], request.Host, request.Port);
    return request;
}

void SendSocksReply(TQVVio& vio, const TSocksRequest& request) {
    // No client needs the address that the tunnel starts from: it stays 0.0.0.0:0.
    if (request.Version == svSocks4) Send(vio, TBytes{0, 90, 0, 0, 0, 0, 0, 0});
    else if (request.Version == svSocks5) Send(vio, TBytes{5, 0, 0, 1, 0, 0, 0, 0, 0, 0});
    else Fail("Unknown Socks version");
}

}  // namespace lumaris
