// How Oracle writes the names of its objects.
#pragma once

#include "access/SQLInfo.h"

namespace lumaris {

class TOCISQLInfo final : public TSQLInfo {
public:
    static const TOCISQLInfo& Instance();

    TIdentCase IdentCase() const override { return icUpper; }

    // A name may end with "@" and a database link of dotted parts.
    std::string NormalizeName(std::string_view name, bool quoteNames = false, bool unquoteNames = false) const override;
    TSQLObjectInfo SplitObjectName(std::string_view name) const override;

protected:
    bool NextCharNeedsQuote(char c) const override { return c != '#' && TSQLInfo::NextCharNeedsQuote(c); }
};

// One simple name (a letter, then letters, digits, "_", "$", "#") or one quoted name.
bool IsIdentifier(std::string_view name);
// The name, for use inside of a statement; EError "Invalid identifier: %s" for another text.
std::string CheckIdentifier(const std::string& name);
// Up to four such names joined by dots, perhaps with a database link.
bool IsObjectName(std::string_view name);

// "PKG.PROC:2" gives PKG.PROC and 2, a name without a number 0. False when what follows
// the colon is no number.
bool SplitProcOverload(std::string_view name, std::string& proc, int& overload);
std::string AddProcOverload(std::string_view name, int overload);

}  // namespace lumaris
