/*
 * Translates between the parameters of an Oracle connection string and the options of a
 * connection. The table Rows describes the parameters, and the constructor hands them to the base
 * class; GetParamValue and SetParamValue then serve them one by one. Host, Port, SID and Service
 * Name have no option of their own: TDirectServerInfo takes them out of the one server name and
 * puts them back into it. SplitConnectString works apart from the builder and reads the short form
 * with user, password, server and mode.
 */
#include "oracle/ConnectionString.h"

#include <algorithm>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/OraSQLInfo.h"
#include "oravalues/ServerInfo.h"

namespace lumaris {

namespace {

using enum TQVConnection::TProp;
using enum TOCIConnection::TProp;

// Parts of the server's name, beside the connection's options.
enum : int { PartHost = -101, PartPort = -102, PartSID = -103, PartServiceName = -104 };

constexpr std::string_view IPVersions[] = {"ivIPv4", "ivIPv6", "ivIPBoth"};
// The order counts: SetParamValue knows cmSysBkp by its place behind cmSysKM.
constexpr std::string_view ConnectModes[] = {"cmNormal", "cmSysOper", "cmSysDBA", "cmSysASM", "cmSysBackup",
                                             "cmSysDG",  "cmSysKM",   "cmSysBkp"};  // stands for cmSysBackup
constexpr std::string_view AuthenticationTypes[] = {"atBasic", "atBearerToken"};

// One parameter. Its names are literals or views of the static arrays above, so they stay valid
// for the whole run.
struct TRow {
    const char* Name;
    std::vector<std::string_view> Aliases;
    int Code;          // of the option, or a part of the server's name
    // The Port has the text "1521" and not a number, which makes it a ptString: TDirectServerInfo
    // keeps its parts as strings.
    TVariant Default;  // its kind is the parameter's; "" for texts
    std::span<const std::string_view> EnumNames = {};
    std::string_view EnumPrefix = {};
};

// clang-format off
const TRow Rows[] = {
    {"Direct", {}, PropDirect, false},
    {"Data Source", {"Server"}, PropServer, ""},
    {"Home Name", {"HomeName", "Home"}, PropHomeName, ""},
    {"Host", {}, PartHost, ""},
    {"Port", {}, PartPort, "1521"},
    {"IP Version", {"IPVersion"}, PropIPVersion, 0, IPVersions, "iv"},
    {"Service Name", {"ServiceName"}, PartServiceName, ""},
    {"SID", {}, PartSID, ""},
    {"User ID", {"UserID", "UID", "User", "User Name", "UserName"}, PropUsername, ""},
    {"Password", {"PWD"}, PropPassword, ""},
    {"Connect Mode", {"ConnectMode"}, PropConnectMode, 0, ConnectModes, "cm"},
    {"Schema", {}, PropSchema, ""},
    {"Character Set", {"CharacterSet", "Charset"}, PropCharsetName, ""},
    {"Connection Timeout", {"ConnectionTimeout", "Connect Timeout", "ConnectTimeout"}, PropConnectionTimeout, 0},
    {"Use Unicode", {"UseUnicode"}, PropUseUnicode, false},
    {"Unicode Environment", {"UnicodeEnvironment"}, PropUnicodeEnvironment, false},
    {"Use SSL", {"UseSSL"}, PropSSLEnabled, false},
    {"Wallet Path", {"WalletPath"}, PropSSLWalletPath, ""},
    {"SSL CA Cert", {"SSL CACert", "SSLCACert"}, PropSSLCA, ""},
    {"SSL Cert", {"SSLCert"}, PropSSLCert, ""},
    {"SSL Key", {"SSLKey"}, PropSSLKey, ""},
    {"SSL Key Password", {"SSLKeyPassword"}, PropSSLKeyPassword, ""},
    {"SSL ServerCertDN", {"SSL Server CertDN", "SSL Server Cert DN", "SSLServerCertDN"}, PropSSLServerCertDN, ""},
    {"Ignore Server Certificate Validity", {"SSLIgnoreServerCertificateValidity"}, PropSSLIgnoreServerCertificateValidity, false},
    {"Ignore Server Certificate Constraints", {"SSLIgnoreServerCertificateConstraints"}, PropSSLIgnoreServerCertificateConstraints, false},
    {"Ignore Server Certificate Insecurity", {"SSLIgnoreServerCertificateInsecurity"}, PropSSLIgnoreServerCertificateInsecurity, false},
    {"Trust Server Certificate", {"SSLTrustServerCertificate"}, PropSSLTrustServerCertificate, false},
    {"Use Http", {"UseHttp"}, PropHttpEnabled, false},
    {"Http Url", {"HttpUrl"}, PropHttpUrl, ""},
    {"Http User Name", {"Http Username", "HttpUsername"}, PropHttpUsername, ""},
    {"Http Password", {"HttpPassword"}, PropHttpPassword, ""},
    {"Http Token", {"HttpToken"}, PropHttpToken, ""},
    {"Http Authentication Type", {"HttpAuthenticationType"}, PropHttpAuthenticationType, 0, AuthenticationTypes, "at"},
    {"Http Trust Server Certificate", {"HttpTrustServerCertificate"}, PropHttpTrustServerCertificate, false},
    {"Proxy Host Name", {"Proxy Hostname", "ProxyHostname"}, PropProxyHostname, ""},
    {"Proxy Port", {"ProxyPort"}, PropProxyPort, 0},
    {"Proxy User Name", {"Proxy Username", "ProxyUsername"}, PropProxyUsername, ""},
    {"Proxy Password", {"ProxyPassword"}, PropProxyPassword, ""},
    {"Use SSH", {"UseSSH"}, PropSSHEnabled, false},
    {"SSH Host Name", {"SSH Hostname", "SSHHostname"}, PropSSHHostname, ""},
    {"SSH Port", {"SSHPort"}, PropSSHPort, 22},
    {"SSH User Name", {"SSH Username", "SSHUsername"}, PropSSHUsername, ""},
    {"SSH Password", {"SSHPassword"}, PropSSHPassword, ""},
    {"SSH Client Key", {"SSH ClientKey", "SSHClientKey"}, PropSSHClientKey, ""},
    {"SSH Client Key Password", {"SSH ClientKeyPassword", "SSHClientKeyPassword"}, PropSSHClientKeyPassword, ""},
    {"SSH Server Key", {"SSH ServerKey", "SSHServerKey"}, PropSSHServerKey, ""},
    {"SSH Storage Path", {"SSH StoragePath", "SSHStoragePath"}, PropSSHPath, ""},
};
// clang-format on

TConnectionStringParamPriority PriorityOf(int code) {
    // The parts are put into the whole, and both mean something in direct connections only.
    return code == PropDirect ? ppHighest : code == PropServer ? ppHigh : ppNormal;
}

// The names are tested first because an enum's default is a plain 0, which would pass for
// ptInteger. So false gives ptBoolean, "" gives ptString, the 22 of SSH Port gives ptInteger, and
// 0 with IPVersions gives ptEnum.
TConnectionStringParamType TypeOf(const TRow& row) {
    if (!row.EnumNames.empty()) return ptEnum;
    return row.Default.Is<bool>() ? ptBoolean : row.Default.IsText() ? ptString : ptInteger;
}

// Null says that the code is an option of the connection, PropServer included; otherwise the
// result is the field to read or write. The pointer leads into the caller's server and is good
// only as long as that lives.
std::string* PartOf(TDirectServerInfo& server, int code) {
    switch (code) {
        case PartHost: return &server.Host;
        case PartPort: return &server.Port;
        case PartSID: return &server.SID;
        case PartServiceName: return &server.ServiceName;
        default: return nullptr;
    }
}

}  // namespace

TOraConnectionStringBuilder::TOraConnectionStringBuilder(TGetProp getProp, TSetProp setProp)
    : TConnectionStringBuilder(std::move(getProp), std::move(setProp)) {
    // PriorityOf puts Direct before Data Source and both before the rest, wherever they stand in
    // the table. SetParamValue depends on it: it drops the parts unless Direct is on, and a whole
    // name set after a part would replace that part.
    for (const TRow& row : Rows) {
        AddParam({PriorityOf(row.Code), row.Name, row.Aliases, row.Code, TypeOf(row), row.Default, row.EnumNames,
                  row.EnumPrefix});
    }
}

// An empty variant means that the parameter doesn't apply now. The server's name comes out in one
// form only. A direct connection with a plain name gives the parts and an empty Data Source; a
// descriptor such as "(DESCRIPTION=...)", or a connection that isn't direct, gives Data Source and
// empty parts.
TVariant TOraConnectionStringBuilder::GetParamValue(const TConnectionStringParam& param) {
    const bool isDirect = GetProp(PropDirect).AsBool();
    // A connect descriptor has no parts that could stand alone.
    const bool inParts = isDirect && !GetProp(PropServer).AsText().starts_with('(');
    TDirectServerInfo server;
    if (std::string* part = PartOf(server, param.PropCode)) {
        if (!inParts) return {};
        // Fills the fields of server, among them the one that part already points to.
        server.SetServerName(GetProp(PropServer).AsText());
        // A missing port gives an empty variant, but a missing host, SID or service name gives an
        // empty text.
        return part->empty() && param.PropCode == PartPort ? TVariant() : TVariant(*part);
    }
    if (param.PropCode == PropServer && inParts) return {};
    if (param.PropCode == PropIPVersion && !isDirect) return {};
    return GetProp(param.PropCode);
}

// The result depends on what was set before: without PropDirect the parts and IP Version are
// dropped silently. A part is merged into the name that the connection already has, so each one
// builds on those set earlier.
void TOraConnectionStringBuilder::SetParamValue(const TConnectionStringParam& param, const TVariant& value) {
    TDirectServerInfo server;
    std::string* part = PartOf(server, param.PropCode);
    // Counted from 0, cmSysBkp is number 7 in ConnectModes and cmSysKM number 6. So 7 is stored as
    // cmSysBackup, and the second name never reaches the connection as a mode of its own.
    if (param.PropCode == PropConnectMode && value.AsInt32() > cmSysKM)
        return SetProp(PropConnectMode, int32_t(cmSysBackup));
    if (!part && param.PropCode != PropIPVersion) return SetProp(param.PropCode, value);
    if (!GetProp(PropDirect).AsBool()) return;
    if (!part) return SetProp(param.PropCode, value);
    // The present name is taken apart before the new value is written, since SetServerName fills
    // the same fields and would undo it. If host and SID are there already, setting Port changes
    // that one field, and the name is put together again from all of them.
    server.SetServerName(GetProp(PropServer).AsText());
    *part = value.AsText();
    SetProp(PropServer, server.GetServerName());
}

// Reads one token a round, and part only moves forward, so there are four rounds at most.
// "scott/tiger@orcl as sysdba" gives the user scott, the password tiger, the server orcl and then
// cmSysDBA. Parts can be skipped: "@orcl" has an empty user and goes straight on to the server.
TConnectStringParts SplitConnectString(std::string_view text) {
    constexpr std::pair<std::string_view, TConnectMode> modes[] = {{"SYSDBA", cmSysDBA}, {"SYSOPER", cmSysOper},
                                                                   {"SYSASM", cmSysASM}, {"SYSBACKUP", cmSysBackup},
                                                                   {"SYSDG", cmSysDG},   {"SYSKM", cmSysKM}};
    enum { User, Password, Server, Mode } part = User;
    TConnectStringParts result;
    for (;;) {
        // Noted before the blanks are cut off, because only a blank tells the AS of "/ as sysdba"
        // from a password. In "scott/as" the password is "as".
        bool afterBlank = !text.empty() && text[0] == ' ';
        text = TrimLeft(text);
        if (text.empty()) return result;
        // "/ as sysdba" has no password.
        if (part == Password && afterBlank && AsciiUpper(text.substr(0, 3)) == "AS ") {
            part = Mode;
            text = TrimLeft(text.substr(3));
            if (text.empty()) return result;
        }
        // A slash may belong to the server's name.
        size_t end = text[0] == '"' ? text.find('"', 1) : text.find_first_of(part < Server ? " \"/@" : " \"");
        // Takes in the closing quote. Separators between quotes don't count, so "a/b"/c has the
        // user "a/b". Without a closing quote end stays npos, and the token is all that is left.
        if (text[0] == '"' && end != text.npos) ++end;
        // Empty when a separator comes first, as the user in "/ as sysdba" or the password in
        // "scott/@orcl".
        std::string_view token = text.substr(0, end);
        text.remove_prefix(token.size());
        switch (part) {
            case User: result.User = token; break;
            case Password: result.Password = TSQLInfo::UnQuote(token); break;
            case Server: result.Server = TSQLInfo::UnQuote(token); break;
            case Mode: {
                auto mode =
                    std::ranges::find(modes, AsciiUpper(token), &std::pair<std::string_view, TConnectMode>::first);
                if (mode == std::end(modes)) throw EError("Invalid connect string");
                result.ConnectMode = mode->second;
            }
        }
        // If rest is shorter than text, a blank followed the token, and AS is accepted only then.
        // A quoted server with "as sysdba" right behind its closing quote therefore ends the
        // reading.
        std::string_view rest = TrimLeft(text);
        if (rest.starts_with('/') && part == User) part = Password;
        else if (rest.starts_with('@') && part < Server) part = Server;
        else if (part < Mode && rest.size() < text.size() && AsciiUpper(rest.substr(0, 3)) == "AS ") part = Mode;
        else return result;
        // Steps over what led to the next part: three characters for "AS ", one for a slash or an
        // @.
        text = rest.substr(part == Mode ? 3 : 1);
    }
}

}  // namespace lumaris
