/*
 * Brings object names into the form a server keeps them in, and takes dotted names and name lists
 * apart. NormalizeName works through a name part by part, cutting at dots outside double quotes.
 * The server's letter case and the character tests, both virtual, then decide what each part looks
 * like. The static quoting functions need no server, and the list functions lean on NormalizeName.
 */
#include "access/SQLInfo.h"

#include "base/Text.h"

namespace lumaris {

namespace {

constexpr char kQuote = '"';

std::string Enclose(std::string_view text, char quote) {
    std::string result(1, quote);
    for (char c : text) {
        if (c == quote) result += quote;
        result += c;
    }
    return result += quote;
}

// Where the first part of a dotted name ends: at a dot outside quotes, or at the end.
size_t FirstPartEnd(std::string_view name) {
    // A doubled quote flips the flag twice and so changes nothing: "a"".b".c is cut at its last
    // dot. After a quote that is never closed no dot counts, and the rest is one part.
    bool quoted = false;
    for (size_t i = 0; i < name.size(); ++i) {
        if (name[i] == kQuote) quoted = !quoted;
        else if (name[i] == '.' && !quoted) return i;
    }
    return name.size();
}

}  // namespace

bool TSQLInfo::IsQuoted(std::string_view name) {
    // The length test keeps a lone quote from passing as both the opening and the closing one.
    if (name.size() < 2 || name.front() != kQuote || name.back() != kQuote) return false;
    for (size_t i = 1; i + 1 < name.size(); ++i) {
        if (name[i] != kQuote) continue;
        // A quote inside must have its twin before the closing quote, so "a"" isn't quoted: its
        // second quote could pair only with the last one.
        if (i + 2 >= name.size() || name[i + 1] != kQuote) return false;
        ++i;
    }
    return true;
}

std::string TSQLInfo::Quote(std::string_view name) {
    return IsQuoted(name) ? std::string(name) : Enclose(name, kQuote);
}

std::string TSQLInfo::UnQuote(std::string_view name) {
    if (!IsQuoted(name)) return std::string(name);
    std::string result;
    for (size_t i = 1; i + 1 < name.size(); ++i) {
        result += name[i];
        // IsQuoted has made sure that quotes inside come in pairs; the second of each is skipped,
        // and "a""b" gives a"b.
        if (name[i] == kQuote) ++i;
    }
    return result;
}

std::string TSQLInfo::QuoteLiteral(std::string_view text) { return Enclose(text, '\''); }

bool TSQLInfo::FirstCharNeedsQuote(char c) const {
    bool upper = c >= 'A' && c <= 'Z', lower = c >= 'a' && c <= 'z';
    switch (IdentCase()) {
        case icUpper: return !upper;
        case icLower: return !lower;
        default: return !upper && !lower;
    }
}

bool TSQLInfo::NextCharNeedsQuote(char c) const {
    // The qualified call bypasses an override: a driver that changes the rule for first characters
    // must override this method too if later ones are to follow it. Digits, $ and _ pass only
    // here, so with icUpper ID_1 stays bare and _ID gets quotes.
    return !(c >= '0' && c <= '9') && c != '$' && c != '_' && TSQLInfo::FirstCharNeedsQuote(c);
}

bool TSQLInfo::QuotesNeeded(std::string_view name) const {
    if (name.empty()) return false;
    if (FirstCharNeedsQuote(name[0])) return true;
    for (char c : name.substr(1))
        if (NextCharNeedsQuote(c)) return true;
    return false;
}

std::string TSQLInfo::NormalizeName(std::string_view name, bool quoteNames, bool unquoteNames) const {
    if (name.empty()) return {};
    size_t end = FirstPartEnd(name);
    // An empty part stays empty, so a..b keeps both dots.
    if (end < name.size())
        return NormalizeName(name.substr(0, end), quoteNames, unquoteNames) + "." +
               NormalizeName(name.substr(end + 1), quoteNames, unquoteNames);

    // Letter case is left alone on this path: with icUpper, Id becomes "Id", while "ID" loses its
    // quotes if unquoteNames is set.
    if (quoteNames) return unquoteNames ? QuoteIfNeed(UnQuote(name)) : Quote(name);
    // A quoted name keeps its quotes: it may be a reserved word.
    if (IsQuoted(name)) return unquoteNames ? UnQuote(name) : std::string(name);
    std::string result(name);
    // The case must change before QuoteIfNeed looks. Otherwise, with icUpper, a plain id would be
    // quoted in lower case and mean another object.
    if (IdentCase() == icUpper) result = UpperText(result);
    else if (IdentCase() == icLower) result = LowerText(result);
    return unquoteNames ? result : QuoteIfNeed(result);
}

bool TSQLInfo::IsSameName(std::string_view name1, std::string_view name2) const {
    return IdentCase() == icMixed ? SameName(name1, name2) : name1 == name2;
}

std::vector<std::string> TSQLInfo::NamesToList(std::string_view text, bool normalize) const {
    std::vector<std::string> names;
    for (std::string_view piece : SplitString(text, ",;")) {
        piece = Trim(piece);
        if (!piece.empty()) names.push_back(normalize ? NormalizeName(piece, false, true) : std::string(piece));
    }
    return names;
}

std::string TSQLInfo::NamesFromList(const std::vector<std::string>& names, bool quote,
                                    std::string_view separator) const {
    std::string text;
    for (const std::string& name : names) {
        // Compares addresses, not texts, so a later duplicate of the first name still gets its
        // separator.
        if (&name != &names.front()) text += separator;
        text += quote ? NormalizeName(name) : name;
    }
    return text;
}

TSQLObjectInfo TSQLInfo::SplitObjectName(std::string_view name) const {
    TSQLObjectInfo info;
    // For a.b.c.d the last round leaves d as Name, c as Schema and b as Catalog. DBLink isn't
    // filled here.
    while (true) {  // each part moves the ones before it up
        size_t end = FirstPartEnd(name);
        info.Catalog = std::move(info.Schema);
        info.Schema = std::move(info.Name);
        info.Name = name.substr(0, end);
        if (end == name.size()) return info;
        name.remove_prefix(end + 1);
    }
}

}  // namespace lumaris
