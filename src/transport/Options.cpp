#include "transport/Options.h"

#include <charconv>
#include <cstdlib>

#include "base/Text.h"

namespace lumaris {

namespace {

// "name_proxy", else "NAME_PROXY"; "" when neither has a value.
std::string_view ProxyVariable(std::string_view scheme) {
    std::string name = Format("%s_proxy", scheme);
    const char* value = std::getenv(name.c_str());
    if (!value || !*value) value = std::getenv(AsciiUpper(name).c_str());
    return value ? value : "";
}

}  // namespace

// The value may be a host, host:port or a whole URL: http://user:password@host:port/
bool TProxyOptions::GetSystemProxy(std::string& host, int& port) const {
    static constexpr std::string_view schemes[] = {"all", "http", "https", "ftp", "socks"};
    host.clear();
    port = 0;
    std::string_view address = ProxyVariable(schemes[OnSelectProxyType ? OnSelectProxyType() : ptSocks]);
    if (address.empty()) address = ProxyVariable("all");

    if (size_t scheme = address.find("://"); scheme != address.npos) address.remove_prefix(scheme + 3);
    address = address.substr(0, address.find('/'));
    if (size_t login = address.rfind('@'); login != address.npos) address.remove_prefix(login + 1);

    size_t colon = address.find(':');
    if (address.starts_with('[')) {  // [IPv6]:port
        size_t close = address.find(']');
        host = address.substr(1, close - 1);
        colon = close == address.npos ? close : address.find(':', close);
    } else {
        host = address.substr(0, colon);
    }
    if (colon != address.npos) {
        std::string_view digits = address.substr(colon + 1);
        auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
        if (error != std::errc() || end != digits.data() + digits.size() || port < 0 || port > 65535) port = 0;
    }
    return !host.empty();
}

}  // namespace lumaris
