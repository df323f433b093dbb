#include "oracle/OraSQLInfo.h"

#include <algorithm>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {

const TOCISQLInfo& TOCISQLInfo::Instance() {
    static const auto* info = new TOCISQLInfo;
    return *info;
}

namespace {

// Where `c` stands outside of quotes, or the length of the name.
size_t FindOutsideQuotes(std::string_view name, char c) {
    bool quoted = false;
    for (size_t i = 0; i < name.size(); ++i) {
        if (name[i] == '"') quoted = !quoted;
        else if (name[i] == c && !quoted) return i;
    }
    return name.size();
}

}  // namespace

std::string TOCISQLInfo::NormalizeName(std::string_view name, bool quoteNames, bool unquoteNames) const {
    size_t at = FindOutsideQuotes(name, '@');
    std::string object = TSQLInfo::NormalizeName(name.substr(0, at), quoteNames, unquoteNames);
    if (at == name.size()) return object;
    return object + "@" + TSQLInfo::NormalizeName(name.substr(at + 1), quoteNames, unquoteNames);
}

TSQLObjectInfo TOCISQLInfo::SplitObjectName(std::string_view name) const {
    size_t at = FindOutsideQuotes(name, '@');
    TSQLObjectInfo info = TSQLInfo::SplitObjectName(name.substr(0, at));
    info.Catalog.clear();
    if (at < name.size()) info.DBLink = name.substr(at + 1);
    return info;
}

bool IsObjectName(std::string_view name) {
    size_t at = FindOutsideQuotes(name, '@');
    auto isDotted = [](std::string_view text, int maxParts) {
        for (int parts = 1;; ++parts) {
            size_t dot = FindOutsideQuotes(text, '.');
            if (parts > maxParts || !IsIdentifier(text.substr(0, dot))) return false;
            if (dot == text.size()) return true;
            text.remove_prefix(dot + 1);
        }
    };
    constexpr int maxLinkParts = 128;
    return isDotted(name.substr(0, at), 4) && (at == name.size() || isDotted(name.substr(at + 1), maxLinkParts));
}

bool IsIdentifier(std::string_view name) {
    if (name.starts_with('"')) return name.size() > 2 && name.find('"', 1) == name.size() - 1;
    // Letters outside of ASCII are the server's to judge.
    auto isLetter = [](char c) { return (AsciiUpper(c) >= 'A' && AsciiUpper(c) <= 'Z') || (c & 0x80); };
    auto isNext = [&](char c) { return isLetter(c) || (c >= '0' && c <= '9') || c == '_' || c == '$' || c == '#'; };
    return !name.empty() && isLetter(name[0]) && std::all_of(name.begin(), name.end(), isNext);
}

std::string CheckIdentifier(const std::string& name) {
    if (!IsIdentifier(name)) throw EError("Invalid identifier: " + name);
    return name;
}

bool SplitProcOverload(std::string_view name, std::string& proc, int& overload) {
    proc = name;
    overload = 0;
    size_t start = name.find_last_of(".\"");
    size_t colon = name.find(':', start == name.npos ? 0 : start);
    if (colon == name.npos) return true;
    int64_t number;
    if (!TryToInt64(name.substr(colon + 1), number)) return false;
    proc = name.substr(0, colon);
    overload = int(number);
    return true;
}

std::string AddProcOverload(std::string_view name, int overload) {
    std::string proc;
    int old;
    if (overload <= 0 || name.empty() || !SplitProcOverload(name, proc, old)) return std::string(name);
    return Format("%s:%d", proc, overload);
}

}  // namespace lumaris
