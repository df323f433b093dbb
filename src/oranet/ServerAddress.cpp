/*
 * Turns a connect string into the list of addresses to try, each complete with its service data.
 * Text that begins with a parenthesis is read as a connect descriptor by TDescriptorReader, any
 * other by ParseHostAddress as hosts, ports and a service. ParseServerAddress then gives a SID to
 * entries that name neither a SID nor a service. Text that yields no usable address raises an
 * EDBError, so the list is never empty.
 */
#include "oranet/ServerAddress.h"

#include "base/Text.h"
#include "oravalues/OraParser.h"
#include "oravalues/ServerInfo.h"

namespace lumaris {

namespace {

[[noreturn]] void RaiseUnresolved() {
    throw EDBError(12154, "ORA-12154: TNS:could not resolve the connect identifier specified\n");
}

// ---------------------------------------------------------------- host form

std::vector<std::string> SplitCommaList(std::string_view text) {
    std::vector<std::string> pieces;
    for (size_t comma; (comma = text.find(',')) != std::string_view::npos; text.remove_prefix(comma + 1))
        pieces.emplace_back(text.substr(0, comma));
    // The rest behind the last comma is a piece too, even if empty. So "" gives one empty piece,
    // and a list of hosts has at least one entry.
    pieces.emplace_back(text);
    return pieces;
}

std::vector<TNetServerAddress> ParseHostAddress(std::string_view text) {
    // A parenthesis would add items of its own to the connect descriptor.
    if (text.find_first_of("()") != std::string_view::npos) RaiseUnresolved();
    TDirectServerInfo info;
    info.SetServerName(text);
    TNetServerAddress common;
    if (!info.Protocol.empty()) common.Protocol = info.Protocol;
    common.SID = info.SID;
    common.ServiceName = info.ServiceName;

    std::vector<std::string> hosts = SplitCommaList(info.Host), ports = SplitCommaList(info.Port);
    std::vector<TNetServerAddress> result;
    for (size_t i = 0; i < hosts.size(); i++) {
        TNetServerAddress& address = result.emplace_back(common);
        if (auto host = WithoutBrackets(hosts[i]); !host.empty()) address.Host = host;
        // Ports pair up with hosts by position, and a single port serves them all. With hosts
        // a,b,c and ports 1521,1522 the third host has none of its own and keeps the default.
        std::string own = i < ports.size() ? ports[i] : ports.size() == 1 ? ports[0] : "";
        if (!own.empty()) address.Port = own;
    }
    return result;
}

// ---------------------------------------------------------------- connect descriptor

class TDescriptorReader {
public:
    explicit TDescriptorReader(std::string_view text) : parser_(text) { parser_.OmitComment = true; }

    std::vector<TNetServerAddress> Read() {
        if (Next() != scOpenBracket) RaiseUnresolved();
        ReadItem(0);
        if (Next() != lcEnd) RaiseUnresolved();

        std::vector<TNetServerAddress> result;
        std::string otherProtocol;
        for (const TDescription& description : descriptions_)
            for (const TNetServerAddress& address : description.Addresses) {
                // Other protocols are passed over, so a descriptor that mixes them still works
                // through its TCP addresses. The name is kept for the error in case nothing is
                // left.
                if (!SameText(address.Protocol, "TCP") && !SameText(address.Protocol, "TCPS")) {
                    otherProtocol = address.Protocol;
                    continue;
                }
                // Joined only now that the whole text has been read: the service may stand behind
                // the addresses in the descriptor.
                TNetServerAddress& complete = result.emplace_back(description.Common);
                complete.Protocol = address.Protocol;
                complete.Host = address.Host;
                complete.Port = address.Port;
            }
        if (!result.empty()) return result;
        // Not the default address: that may be another database.
        if (otherProtocol.empty())
            throw EDBError(12533, "ORA-12533: TNS:illegal ADDRESS parameters: the descriptor has no ADDRESS\n");
        throw EDBError(12538, Format("ORA-12538: TNS:no such protocol adapter: %s\n", otherProtocol));
    }

private:
    struct TDescription {
        std::vector<TNetServerAddress> Addresses;
        TNetServerAddress Common;  // SID, service, server type and certificate name
    };
    static constexpr int DeepestItem = 64;

    int Next() { return parser_.GetNextWithoutKeywords(lexem_); }

    // NAME=value) or NAME=(item)(item)...), behind its opening bracket.
    void ReadItem(int depth) {
        // Items nest by recursion, so the limit keeps a long row of brackets from using up the
        // stack.
        if (depth > DeepestItem || Next() != lcIdent) RaiseUnresolved();
        std::string name = AsciiUpper(Trim(lexem_));
        if (name == "DESCRIPTION") {
            descriptions_.emplace_back();
        } else if (name == "ADDRESS") {
            // An address belongs to the latest description, so there must be one already.
            if (descriptions_.empty()) RaiseUnresolved();
            descriptions_.back().Addresses.emplace_back();
        }
        if (Next() != scEqual) RaiseUnresolved();
        int code = Next();
        if (code == scOpenBracket) {
            // Each call reads its item up to and including the closing bracket, so the next lexeme
            // either opens another item or closes this one.
            for (; code == scOpenBracket; code = Next()) ReadItem(depth + 1);
            if (code != scCloseBracket) RaiseUnresolved();
        } else if (code != scCloseBracket && code != lcEnd) {
            // Copied, since reading on replaces the lexeme.
            std::string value(lexem_);
            // Blanks within a value count, as in a certificate name, so they are kept until its
            // closing bracket. Outside values they are skipped again.
            parser_.OmitBlank = false;
            while ((code = Next()) != scCloseBracket) {
                if (code == lcEnd) RaiseUnresolved();
                value += lexem_;
            }
            parser_.OmitBlank = true;
            StoreValue(name, std::string(Trim(value)));
        } else {
            RaiseUnresolved();
        }
    }

    void StoreValue(std::string_view name, std::string value) {
        if (descriptions_.empty()) return;
        TDescription& description = descriptions_.back();
        // Values go to the address opened last. Before the first one, PROTOCOL, HOST and PORT have
        // nowhere to go and are dropped, as are names that aren't listed here.
        TNetServerAddress* address = description.Addresses.empty() ? nullptr : &description.Addresses.back();
        std::string* field = name == "SID"                  ? &description.Common.SID
                             : name == "SERVICE_NAME"       ? &description.Common.ServiceName
                             : name == "SERVER"             ? &description.Common.Server
                             : name == "SSL_SERVER_CERT_DN" ? &description.Common.SSLServerCertDN
                             : !address                     ? nullptr
                             : name == "PROTOCOL"           ? &address->Protocol
                             : name == "HOST"               ? &address->Host
                             : name == "PORT"               ? &address->Port
                                                            : nullptr;
        if (name == "HOST") value = std::string(WithoutBrackets(value));
        // An empty value leaves the field's default in place.
        if (field && !value.empty()) *field = std::move(value);
    }

    TTNSParser parser_;
    std::string_view lexem_;
    std::vector<TDescription> descriptions_;
};

}  // namespace

std::vector<TNetServerAddress> ParseServerAddress(std::string_view text) {
    text = Trim(text);
    // Trimmed first, as a blank before the parenthesis would send a descriptor to the host form,
    // which refuses parentheses.
    auto result = text.starts_with('(') ? TDescriptorReader(text).Read() : ParseHostAddress(text);
    for (TNetServerAddress& address : result)
        if (address.SID.empty() && address.ServiceName.empty()) address.SID = "orcl";
    return result;
}

}  // namespace lumaris
