#include "oravalues/ServerInfo.h"

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

void TDirectServerInfo::Clear() {
    Host.clear();
    Port.clear();
    SID.clear();
    ServiceName.clear();
}

void TDirectServerInfo::SetServerName(std::string_view text) {
    Clear();
    Protocol.clear();
    if (size_t end = text.find("://"); end != text.npos) {
        Protocol = text.substr(0, end);
        text.remove_prefix(end + 3);
    }

    // From the right, up to a bracketed address: ":sid" or "/service" and ":port".
    size_t bracket = text.rfind(']');
    auto cut = [&](std::string_view& piece) {
        size_t at = text.find_last_of(":/");
        if (at == text.npos || (bracket != text.npos && at < bracket)) return false;
        piece = text.substr(text[at] == ':' ? at + 1 : at);
        text = text.substr(0, at);
        return true;
    };
    std::string_view last, port;
    if (cut(last) && !cut(port) && !last.starts_with('/')) std::swap(last, port);

    if (text.size() > 2 && text.front() == '[' && text.find(']') == text.size() - 1)
        text = text.substr(1, text.size() - 2);
    Host = text;
    Port = port;
    if (last.find('=') != last.npos) {
        if (SameText(last.substr(0, 4), "SID=")) SID = last.substr(4);
        else if (SameText(last.substr(0, 3), "SN=")) ServiceName = last.substr(3);
        else throw EError("Invalid SID or Service Name");
    } else if (last.starts_with('/')) {
        ServiceName = last.substr(1);
    } else {
        SID = last;
    }
}

std::string TDirectServerInfo::GetServerName() const {
    if (!SID.empty() && !ServiceName.empty()) throw EError("SID and Service Name cannot be defined at the same time");
    std::string result;
    if (!ServiceName.empty()) result = "/" + ServiceName;
    else if (std::string sid = GetSID(); !sid.empty()) result = ":" + sid;

    if (!Port.empty()) result = ":" + Port + result;
    else if (!result.empty()) result = ":1521" + result;

    bool bare = Host.find(':') != Host.npos && Host.find('[') == Host.npos;
    if (!Host.empty()) result = (bare ? "[" + Host + "]" : Host) + result;
    else if (!result.empty()) result = "localhost" + result;

    std::string protocol = GetProtocol();
    return protocol.empty() ? result : protocol + "://" + result;
}

}  // namespace lumaris
