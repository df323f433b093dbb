// The texts of HTTP taken apart and put together: addresses, header lines, lists of values,
// forms.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/Encoding.h"
#include "base/NamedList.h"

namespace lumaris {

// The parts of an address. Each keeps the mark that sets it off, so that they join to the
// address again: "https:", ":443", ";v=1", "?a=b", "#top".
struct TUrl {
    std::string Protocol;
    std::string User;
    std::string Password;
    std::string Host;  // an IPv6 address keeps its brackets
    std::string Port;
    std::string Path = "/";
    std::string Document;
    std::string Params;
    std::string Query;
    std::string Fragment;

    // What a request line asks for.
    std::string Target() const;
    // The host as a connection wants it: without brackets.
    std::string HostName() const;
};

// Nothing here fails: what isn't there is empty.
class THxHttpParser {
public:
    // "server:8080/x" has no protocol: one needs ":/" behind it.
    static TUrl ParseURL(std::string_view url);
    // The address that a Location header means when it came from `current`.
    static std::string ResolveLocation(std::string_view current, std::string_view location);

    struct THeader {
        std::string_view Name, Value;
    };
    static THeader SplitHeader(std::string_view line);

    // The trimmed pieces. An empty one counts, except behind the last delimiter.
    static std::vector<std::string_view> SplitValues(std::string_view text, char delimiter);
    // The lists of these two are separated by commas; letter case doesn't matter.
    static bool IsValueInList(std::string_view value, std::string_view list);
    // Puts the new value in the place of the old one, or at the end when that isn't there.
    // An empty new value removes the old one.
    static std::string SetValueInList(std::string_view list, std::string_view value, std::string_view newValue);

    // name=value, name="value, quoted": the parameters of an authentication challenge.
    static TNamedList<std::string> ParseValues(std::string_view text);

    // As forms and queries want it: "a b/é" becomes "a+b%2F%C3%A9". A character that the
    // encoding doesn't have becomes "&#233;".
    static std::string UrlEncode(std::string_view text, const TEncoding& encoding = TEncoding::UTF8());

    // The fields between the delimiters; the first one has the index 1.
    static std::string_view GetToken(std::string_view text, char delimiter, size_t index);
    static size_t GetTokenCount(std::string_view text, char delimiter);
};

}  // namespace lumaris
