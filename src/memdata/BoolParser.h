// The lexer of filter expressions and of index field names.
#pragma once

#include "base/Lexer.h"

namespace lumaris {

enum TBoolLexem : int {
    blLessEqual = 40,
    blMoreEqual,
    blNoEqual,
    blAnd = 100,
    blOr,
    blNot,
    blIs,
    blNull,
    blLike,
    blIn,
    blBetween,
    blTrue,
    blFalse,
    blGetDate,
    blFunctions = 200,  // and up: 200 + the function's TExpressionType
};

class TBoolParser final : public TParser {
public:
    explicit TBoolParser(std::string_view text);

    // The name up to the next "]", blanks and quotes included. REQUIRES: the last lexem
    // was "[".
    std::string ReadBracketedName();

private:
    bool IsStringQuote(char c) const override { return !inBrackets_ && TParser::IsStringQuote(c); }
    void ToRightQuote(char quote) override;  // steps over doubled quotes

    bool inBrackets_ = false;
};

}  // namespace lumaris
