#include "http/HttpText.h"

#include <algorithm>

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr bool IsDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool IsLetterOrDigit(char c) { return IsDigit(c) || (AsciiLower(c) >= 'a' && AsciiLower(c) <= 'z'); }
constexpr bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

// Cuts the text from `start` on off and returns it.
std::string_view CutFrom(std::string_view& text, size_t start) {
    start = std::min(start, text.size());
    std::string_view result = text.substr(start);
    text = text.substr(0, start);
    return result;
}

std::string_view CutProtocol(std::string_view& text) {
    size_t length =
        size_t(std::find_if_not(text.begin(), text.end(),
                                [](char c) { return IsLetterOrDigit(c) || c == '+' || c == '-' || c == '.'; }) -
               text.begin());
    if (length == 0 || text.substr(length, 2) != ":/") return {};
    std::string_view protocol = text.substr(0, length + 1);
    text.remove_prefix(length + 1);
    return protocol;
}

std::string_view CutAuthority(std::string_view& text) {
    if (text.starts_with("//")) text.remove_prefix(2);
    else if (text.starts_with('/')) return {};
    std::string_view path = CutFrom(text, text.find('/'));
    return std::exchange(text, path);
}

void SplitAuthority(std::string_view authority, TUrl& url) {
    if (size_t at = authority.find('@'); at != authority.npos) {
        std::string_view user = authority.substr(0, at);
        authority.remove_prefix(at + 1);
        url.Password = CutFrom(user, user.find(':'));
        if (!url.Password.empty()) url.Password.erase(0, 1);
        url.User = user;
    }
    size_t bracket = authority.starts_with('[') ? authority.find(']') : 0;
    url.Port = CutFrom(authority, authority.find(':', bracket == authority.npos ? 0 : bracket));
    url.Host = authority;
}

// "/a/./b/../c" is "/a/c". REQUIRES: the path begins with a slash.
std::string WithoutDots(std::string_view path) {
    std::string result;
    while (!path.empty()) {
        const std::string_view part = path.substr(0, path.find('/', 1));
        path.remove_prefix(part.size());
        const bool isUp = part == "/..";
        if (isUp) result.resize(std::min(result.rfind('/'), result.size()));
        if (!isUp && part != "/.") result += part;
        else if (path.empty()) result += '/';
    }
    return result;
}

std::string_view Unquoted(std::string_view text) {
    if (text.starts_with('"')) text.remove_prefix(1);
    if (text.ends_with('"')) text.remove_suffix(1);
    return text;
}

}  // namespace

std::string TUrl::Target() const {
    std::string target = Path + Document + Params + Query;
    std::replace(target.begin(), target.end(), ' ', '+');
    return target;
}

std::string TUrl::HostName() const {
    return Host.starts_with('[') && Host.ends_with(']') ? Host.substr(1, Host.size() - 2) : Host;
}

TUrl THxHttpParser::ParseURL(std::string_view text) {
    TUrl url;
    url.Protocol = CutProtocol(text);
    url.Fragment = CutFrom(text, text.find('#'));
    url.Query = CutFrom(text, text.find('?'));
    std::string_view authority = CutAuthority(text);
    url.Params = CutFrom(text, text.find(';'));
    // Only a dot somewhere in the path tells that its last part is a document.
    if (text.find('.') != text.npos) url.Document = CutFrom(text, text.rfind('/') + 1);
    if (!text.empty()) url.Path = text;
    SplitAuthority(authority, url);
    return url;
}

std::string THxHttpParser::ResolveLocation(std::string_view current, std::string_view location) {
    std::string_view rest = location;
    if (location.empty() || !CutProtocol(rest).empty()) return std::string(location);
    TUrl url = ParseURL(current);
    std::string base = url.Protocol.empty() ? "http:" : url.Protocol;
    if (!location.starts_with("//")) {
        // What begins with ";" is part of the path here.
        const std::string path = url.Path + url.Document + url.Params;
        const std::string_view tail = CutFrom(rest, rest.find_first_of("?#"));
        base += "//" + url.Host + url.Port;
        if (rest.starts_with('/')) base += WithoutDots(rest);
        else if (!rest.empty()) base += WithoutDots(path.substr(0, path.rfind('/') + 1).append(rest));
        else base += tail.starts_with('#') ? path + url.Query : path;
        return base.append(tail);
    }
    return base.append(location);
}

THxHttpParser::THeader THxHttpParser::SplitHeader(std::string_view line) {
    std::string_view value = CutFrom(line, line.find(':'));
    return {line, value.empty() ? value : Trim(value.substr(1))};
}

std::vector<std::string_view> THxHttpParser::SplitValues(std::string_view text, char delimiter) {
    std::vector<std::string_view> result;
    while (!text.empty()) result.push_back(Trim(ExtractFirstWord(text, {&delimiter, 1})));
    return result;
}

bool THxHttpParser::IsValueInList(std::string_view value, std::string_view list) {
    auto items = SplitValues(list, ',');
    return std::any_of(items.begin(), items.end(), [&](std::string_view item) { return SameText(item, value); });
}

std::string THxHttpParser::SetValueInList(std::string_view list, std::string_view value, std::string_view newValue) {
    for (size_t start = 0; start < list.size();) {
        size_t end = std::min(list.find(',', start), list.size());
        if (!SameText(Trim(list.substr(start, end - start)), value)) {
            start = end + 1;
            continue;
        }
        std::string before(list.substr(0, start));
        std::string_view after = list.substr(end);  // with its comma
        if (!newValue.empty()) return (before.empty() ? before : before + " ").append(newValue).append(after);
        if (!after.empty()) return before.append(after.substr(1));
        if (!before.empty()) before.pop_back();
        return before;
    }
    std::string result(list);
    if (!list.empty() && !newValue.empty()) result += ", ";
    return result.append(newValue);
}

TNamedList<std::string> THxHttpParser::ParseValues(std::string_view text) {
    TNamedList<std::string> result;
    auto skipBlanks = [&](size_t position) {
        while (position < text.size() && IsBlank(text[position])) ++position;
        return position;
    };
    auto trimBlanks = [&] {
        text.remove_prefix(skipBlanks(0));
        while (!text.empty() && IsBlank(text.back())) text.remove_suffix(1);
    };
    trimBlanks();
    if (text.size() >= 2 && text.starts_with('{') && text.ends_with('}')) {
        text = text.substr(1, text.size() - 2);
        trimBlanks();
    }
    for (size_t position = 0; position < text.size(); position = skipBlanks(position + 1)) {
        size_t start = position, nameEnd = text.npos, valueStart = 0;
        for (; position < text.size() && text[position] != ','; ++position) {
            char c = text[position];
            if (c == '"') {
                position = text.find('"', position + 1);
                if (position == text.npos) position = text.size() - 1;
            } else if (c == '=' || c == ':') {
                nameEnd = position;
                valueStart = skipBlanks(position + 1);
            }
        }
        std::string_view name = text.substr(start, std::min(nameEnd, position) - start);
        std::string_view value;
        if (nameEnd != text.npos && valueStart < position) value = text.substr(valueStart, position - valueStart);
        name = Unquoted(name);
        if (!name.empty()) result.Add(name, std::string(Unquoted(value)));
    }
    return result;
}

std::string THxHttpParser::UrlEncode(std::string_view text, const TEncoding& encoding) {
    std::string result;
    for (size_t i = 0, next; i < text.size(); i = next) {
        next = NextCharIndex(text, i);
        std::string_view character = text.substr(i, next - i);
        char c = text[i];
        if (c == ' ') {
            result += '+';
        } else if (IsLetterOrDigit(c) || c == '*' || c == '-' || c == '.' || c == '_') {
            result += c;
        } else if (TBytes bytes = encoding.GetBytes(character);
                   !bytes.empty() && (c == '?' || std::find(bytes.begin(), bytes.end(), '?') == bytes.end())) {
            for (uint8_t byte : bytes) result += '%' + ToHex(&byte, 1);
        } else {
            std::u16string units = Utf8ToUtf16(character);
            uint32_t code = units.empty() ? '?' : units[0];
            if (units.size() == 2) code = 0x10000 + ((code - 0xD800) << 10) + (units[1] - 0xDC00);
            result += "&#" + std::to_string(code) + ";";
        }
    }
    return result;
}

std::string_view THxHttpParser::GetToken(std::string_view text, char delimiter, size_t index) {
    while (--index > 0 && !text.empty()) ExtractFirstWord(text, {&delimiter, 1});
    return ExtractFirstWord(text, {&delimiter, 1});
}

size_t THxHttpParser::GetTokenCount(std::string_view text, char delimiter) {
    return text.empty() ? 0 : 1 + size_t(std::count(text.begin(), text.end(), delimiter));
}

}  // namespace lumaris
