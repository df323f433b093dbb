// The dialogue with a listener:
//   CONNECT  length, type 1 | version 314, lowest 300, options, SDU, TDU,
//            characteristics, line turnaround 0, one 0x0001 | data length, offset 58 |
//            0 (4) | flags (2) | zeros to 58 | connect descriptor, when it has up to 230
//            bytes; a longer one follows at once in a DATA packet
//   answers  ACCEPT; REFUSE with a text that holds ERR=; REDIRECT with another address;
//            RESEND, which asks for the same again
#include "oranet/Connection.h"

#include <algorithm>
#include <exception>

#include "base/Text.h"
#include "oranet/Ano.h"

namespace lumaris {

namespace {
constexpr size_t ConnectSize = 58;
constexpr size_t LongestInlineData = 230;
constexpr uint16_t TnsVersion = 314, TnsLowestVersion = 300;
constexpr uint8_t ServicesWanted = 1;
constexpr int MaxDetours = 10;  // REDIRECT and RESEND answers of one attempt
constexpr size_t AcceptSize = 24;

int PortNumber(std::string_view text) {
    int64_t port = 0;
    if (!TryToInt64(text, port) || port < 0 || port > 65535) throw EError(Format("Invalid port: %s", text));
    return int(port);
}

[[noreturn]] void RaiseUnknownAnswer() { throw EDBError(12561, "TNS:unknown error\n"); }

[[noreturn]] void RaiseRefused(std::string_view text) {
    std::string word = GetDescriptorValue(text, "ERR");
    int64_t code = 0;
    if (!TryToInt64(word, code) || code <= 0 || code > INT32_MAX) throw EDBError(12564, "TNS:connection refused\n");
    const char* known = code == 12505   ? "ORA-12505: TNS:listener does not currently know of SID given in connect "
                                          "descriptor\n"
                        : code == 12514 ? "ORA-12514: TNS:listener does not currently know of service requested in "
                                          "connect descriptor\n"
                        : code == 12518 ? "ORA-12518: TNS:listener could not hand off client connection\n"
                        : code == 12541 ? "ORA-12541: TNS:no listener\n"
                                        : nullptr;
    throw EDBError(int(code), known ? known : Format("TNS:connection refused with error: ORA-%s\n", word));
}
}  // namespace

std::string GetDescriptorValue(std::string_view text, std::string_view name) {
    std::string upper = AsciiUpper(text);
    for (size_t at = upper.find(name); at != std::string::npos; at = upper.find(name, at)) {
        at += name.size();
        while (at < upper.size() && upper[at] == ' ') at++;
        if (at == upper.size() || upper[at] != '=') continue;
        size_t end = upper.find(')', ++at);
        return std::string(Trim(text.substr(at, end == std::string::npos ? end : end - at)));
    }
    return {};
}

std::string_view WithoutBrackets(std::string_view host) {
    host = Trim(host);
    return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

std::string BuildConnectDescriptor(const TNetServerAddress& address, int port) {
    std::string text =
        Format("(DESCRIPTION=(ADDRESS=(PROTOCOL=%s)(HOST=%s)(PORT=%d))(CONNECT_DATA=", AsciiUpper(address.Protocol),
               address.Host, port);
    if (!address.Server.empty()) text += "(SERVER=" + address.Server + ")";
    if (!address.SID.empty() || address.ServiceName.empty()) text += "(SID=" + address.SID + ")";
    else text += "(SERVICE_NAME=" + address.ServiceName + ")";
    text += Format("(CID=(PROGRAM=%s)(HOST=%s)(USER=%s)))", ClientProgram, ClientHostName, ClientOSUser);
    if (!address.SSLServerCertDN.empty()) text += "(SECURITY=(SSL_SERVER_CERT_DN=" + address.SSLServerCertDN + "))";
    return text + ")";
}

void TTNSConnection::ConnectAddressList(const std::vector<TNetServerAddress>& addresses, int timeout) {
    std::vector<TNetServerAddress> list = addresses;
    if (list.empty()) list.emplace_back().SID = "orcl";
    interrupted_ = false;
    addressText_.clear();
    for (const auto& address : list)
        addressText_ += (addressText_.empty() ? "" : ",") + address.Host + ":" + address.Port;

    if (addressIndex_ >= list.size()) addressIndex_ = 0;
    const TDeadline end = TDeadline::After(timeout > 0 ? timeout * int64_t(1000) : -1);
    std::exception_ptr refused, unreachable, other;
    for (size_t tries = 0; tries < list.size(); tries++) {
        const TNetServerAddress& address = list[addressIndex_];
        int port = PortNumber(address.Port);
        try {
            // What the addresses before didn't need is there for the next ones.
            const int share = end.Left() / int(list.size() - tries);
            SetDeadline(end.Never() ? end : TDeadline::After(std::max(share, 1000)));
            Connect(address, port);
            SetDeadline(end);
            return;
        } catch (const EDBError&) { refused = std::current_exception(); } catch (const SocketException&) {
            unreachable = std::current_exception();
        } catch (const std::exception&) { other = std::current_exception(); }
        DropTransport();
        if (interrupted_) break;
        addressIndex_ = (addressIndex_ + 1) % list.size();
    }
    std::rethrow_exception(refused ? refused : unreachable ? unreachable : other);
}

void TTNSConnection::Connect(TNetServerAddress address, int port) {
    ResetForms();
    StartTransport(CreateNetTransport(address.Protocol, address.SSLServerCertDN, Options));
    auto open = [&] { transport_->Connect(IPVersion, address.Host, port, TimeLeft()); };
    auto openAnew = [&] {
        transport_->Close();
        DropInput();
        open();
    };
    open();
    bool keepsHandshake = false;

    std::string connectData = BuildConnectDescriptor(address, port);
    for (int detours = 0;; detours++) {
        if (detours > MaxDetours) throw EDBError(12564, "TNS:connection refused\n");
        SendConnect(connectData);
        TPacket packet = ReceivePacket();
        if (packet.Type == PacketAccept) {
            ParseAccept(packet);
            break;
        } else if (packet.Type == PacketRefuse) {
            size_t start = std::min<size_t>(packet.Length, 11);
            RaiseRefused(AsText({packet.Bytes + start, packet.Length - start}));
        } else if (packet.Type == PacketRedirect) {
            std::string redirect = ReadRedirect(packet);
            size_t zero = redirect.find('\0');
            std::string target = redirect.substr(0, zero);
            if (target.empty()) throw EError("Invalid redirect adress");
            address.Host = WithoutBrackets(GetDescriptorValue(target, "HOST"));
            port = PortNumber(GetDescriptorValue(target, "PORT"));
            std::string sid = GetDescriptorValue(target, "SID"), service = GetDescriptorValue(target, "SERVICE_NAME");
            if (!sid.empty() || !service.empty()) {
                address.SID = service.empty() ? sid : "";
                address.ServiceName = service;
            }
            connectData = zero == std::string::npos ? BuildConnectDescriptor(address, port) : redirect.substr(zero + 1);
            openAnew();
            keepsHandshake = false;
        } else if (packet.Type == PacketResend) {
            // Where TLS ends before the listener, a second handshake breaks the stream.
            if (keepsHandshake || transport_->Renegotiate()) continue;
            openAnew();
            keepsHandshake = true;
        } else {
            RaiseUnknownAnswer();
        }
    }
    if (negotiator_->IsEnabled()) negotiator_->Negotiate(*this);
}

void TTNSConnection::SendConnect(const std::string& connectData) {
    bool apart = connectData.size() > LongestInlineData;
    if (connectData.size() > size_t(DefaultTDU) - PayloadStart)
        throw EDBError(12154, "ORA-12154: TNS:could not resolve the connect identifier specified\n");
    TBytes packet(ConnectSize);
    StoreBE<uint16_t>(&packet[0], uint16_t(ConnectSize + (apart ? 0 : connectData.size())));
    packet[4] = PacketConnect;
    StoreBE<uint16_t>(&packet[8], TnsVersion);
    StoreBE<uint16_t>(&packet[10], TnsLowestVersion);
    StoreBE<uint16_t>(&packet[14], DefaultSDU);
    StoreBE<uint16_t>(&packet[16], DefaultTDU);
    StoreBE<uint16_t>(&packet[18], 0x4F98);  // protocol characteristics
    StoreBE<uint16_t>(&packet[22], 1);
    StoreBE<uint16_t>(&packet[24], uint16_t(connectData.size()));
    StoreBE<uint16_t>(&packet[26], ConnectSize);
    packet[32] = packet[33] = ServicesWanted;
    if (apart) {
        uint8_t header[PayloadStart] = {0, 0, 0, 0, PacketData};
        StoreBE<uint16_t>(header, uint16_t(PayloadStart + connectData.size()));
        packet.insert(packet.end(), header, header + sizeof header);
    }
    packet.insert(packet.end(), connectData.begin(), connectData.end());
    WriteRaw(packet);
}

void TTNSConnection::ParseAccept(const TPacket& packet) {
    if (packet.Length < AcceptSize) RaiseUnknownAnswer();
    const uint8_t* p = packet.Bytes;
    uint16_t version = LoadBE<uint16_t>(p + 8);
    size_t tdu = LoadBE<uint16_t>(p + 14);
    sdu_ = LoadBE<uint16_t>(p + 12);
    if (version > TnsVersion) {
        if (packet.Length < 40) RaiseUnknownAnswer();
        sdu_ = LoadBE<uint32_t>(p + 32);
        tdu = LoadBE<uint32_t>(p + 36);
    }
    // Never more than the send buffer holds, and always room for some data.
    sdu_ = std::min({sdu_, tdu, size_t(DefaultSDU)});
    if (sdu_ < 256) RaiseUnknownAnswer();
    sendLimit_ = sdu_;

    size_t dataLength = LoadBE<uint16_t>(p + 18), dataOffset = LoadBE<uint16_t>(p + 20);
    acceptData_.clear();
    if (dataLength > 0) {
        if (dataOffset > packet.Length || dataLength > packet.Length - dataOffset) RaiseUnknownAnswer();
        acceptData_ = AsText({p + dataOffset, dataLength});
    }
    negotiator_->SetAcceptValues(version, p[22], p[23]);
}

// The address and, behind a zero byte, the connect data to send there.
std::string TTNSConnection::ReadRedirect(const TPacket& packet) {
    if (packet.Length < PayloadStart) return {};
    size_t length = LoadBE<uint16_t>(packet.Bytes + 8);
    readPos_ = size_t(packet.Bytes - receive_.data()) + PayloadStart;
    received_ = size_t(packet.Bytes - receive_.data()) + packet.Length;
    return std::string(AsText(ReadBytes(length)));  // it may go on in DATA packets
}

}  // namespace lumaris
