// How a server writes the names of its objects.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace lumaris {

// How the server keeps names that aren't quoted.
enum TIdentCase { icUpper, icLower, icMixed, icMixedCaseSensitive };

// The parts of an object name: [catalog.][schema.]name[@link].
struct TSQLObjectInfo {
    std::string Name, Schema, Catalog, DBLink;
};

// Keeps no state: one instance of a driver's class serves the whole process.
class TSQLInfo {
public:
    virtual ~TSQLInfo() = default;

    virtual TIdentCase IdentCase() const { return icMixed; }

    // In double quotes that nothing inside can end early: every quote inside is doubled.
    static bool IsQuoted(std::string_view name);
    static std::string Quote(std::string_view name);         // unchanged when it is quoted
    static std::string UnQuote(std::string_view name);       // unchanged when it isn't
    static std::string QuoteLiteral(std::string_view text);  // 'it''s'

    // Whether the name means something else without quotes.
    bool QuotesNeeded(std::string_view name) const;
    std::string QuoteIfNeed(std::string_view name) const {
        return QuotesNeeded(name) ? Quote(name) : std::string(name);
    }

    // One form for each part of a dotted name:
    //   quoteNames  unquoteNames
    //   false       false         in the server's letter case, quoted where it needs to be
    //   false       true          in the server's letter case, without quotes
    //   true        false         quoted
    //   true        true          quoted where it needs to be
    virtual std::string NormalizeName(std::string_view name, bool quoteNames = false, bool unquoteNames = false) const;

    // Of normalized names; letter case counts only where the server minds it.
    bool IsSameName(std::string_view name1, std::string_view name2) const;

    // For lists of keys and columns: names between commas or semicolons, with `normalize` in
    // the server's letter case and without quotes; and back, with `quote` as NormalizeName
    // gives them.
    std::vector<std::string> NamesToList(std::string_view text, bool normalize) const;
    std::string NamesFromList(const std::vector<std::string>& names, bool quote, std::string_view separator) const;

    // Parts keep their quotes. Those in front of the catalog are dropped.
    virtual TSQLObjectInfo SplitObjectName(std::string_view name) const;

protected:
    virtual bool FirstCharNeedsQuote(char c) const;
    virtual bool NextCharNeedsQuote(char c) const;
};

}  // namespace lumaris
