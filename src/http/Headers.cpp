#include "http/Headers.h"

#include <algorithm>

namespace lumaris {

namespace {

// A request makes these of its own settings.
constexpr std::string_view RestrictedNames[] = {
    "Accept",    "Cache-Control",    "Connection", "Content-Length", "Content-Type",      "Cookie",
    "Date",      "Expect",           "From",       "Host",           "If-Modified-Since", "Port",
    "Pragma",    "Proxy-Connection", "Range",      "Referer",        "Transfer-Encoding", "Upgrade",
    "User-Agent"};

std::string Join(const THxWebHeaderCollection& headers, std::string_view separator) {
    std::string text;
    for (auto& [name, value] : headers) text.append(name).append(separator).append(value).append("\r\n");
    return text;
}

}  // namespace

std::string THxWebHeaderCollection::GetText() const { return Join(*this, ": "); }
std::string THxWebHeaderCollection::GetNameValueText() const { return Join(*this, "="); }

void THxWebHeaderCollection::SetNameValueText(std::string_view text) {
    TNamedList<std::string> first;
    std::vector<std::string_view> names;
    while (!text.empty()) {
        size_t end = text.find_first_of("\r\n");
        std::string_view line = text.substr(0, end);
        text.remove_prefix(end == text.npos ? text.size() : end + (text.substr(end, 2) == "\r\n" ? 2 : 1));
        size_t equals = line.find('=');
        if (equals == 0) equals = line.npos;
        std::string_view name = line.substr(0, equals);
        names.push_back(name);
        if (!first.Find(name)) first.Add(name, std::string(equals == line.npos ? "" : line.substr(equals + 1)));
    }
    Clear();
    for (std::string_view name : names) Add(name, first.Get(name));
}

THxWebRequestHeaderCollection& THxWebRequestHeaderCollection::operator=(const THxWebHeaderCollection& other) {
    if (&other == this) return *this;
    Clear();
    for (auto& [name, value] : other) Add(name, value);
    return *this;
}

void THxWebRequestHeaderCollection::CheckItem(std::string_view name, const std::string& value) const {
    CheckHeaderText(name);
    CheckHeaderText(value);
    if (OnCheckNewStrValue) return OnCheckNewStrValue(name, value);
    bool restricted = std::any_of(std::begin(RestrictedNames), std::end(RestrictedNames),
                                  [&](std::string_view known) { return SameText(known, name); });
    if (restricted)
        throw EError(Format("The '%s' header must be modified using the appropriate property or method", name));
}

void CheckHeaderText(std::string_view text) {
    if (text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos)
        throw ArgumentException("Invalid character in HTTP header");
}

}  // namespace lumaris
