// What the Oracle dialect reads otherwise than plain SQL.
#include "oravalues/OraParser.h"

#include <gtest/gtest.h>

#include <vector>

using namespace lumaris;

namespace {

using TLexems = std::vector<std::pair<int, std::string>>;

// Stops at the first code of zero, which ends the list. The text of each lexem is copied out of
// its view, so the result stays good while the parser moves on.
TLexems ReadAll(TParser& parser) {
    TLexems result;
    std::string_view lexem;
    while (int code = parser.GetNext(lexem)) result.emplace_back(code, lexem);
    return result;
}

}  // namespace

TEST(OraParser, ReadsQuotesAndKeywords) {
    TOraParser parser("merge into t$1 q'[it's :x]' := :y \"a b\"");
    // Keywords come back in capitals and plain names as written. A quoted name keeps its quotes,
    // while q'[ ]' loses its marks and hides its own colon.
    TLexems expected{{kwMerge, "MERGE"}, {kwInto, "INTO"}, {lcIdent, "t$1"}, {lcString, "it's :x"}, {scColon, ":"},
                     {scEqual, "="},     {scColon, ":"},   {lcIdent, "y"},   {lcIdent, "\"a b\""}};
    EXPECT_EQ(ReadAll(parser), expected);
    EXPECT_TRUE(parser.IsFunctionOrConst("SYSDATE"));
    EXPECT_FALSE(parser.IsFunctionOrConst("sysdate"));
    EXPECT_EQ(parser.CompareClauses(kwFor, kwStart), 1);
}

TEST(OraParser, AWrappedBodyIsOneString) {
    // Neither "/d" nor "'8 /" ends the body: the slash has to stand alone on its line, though
    // blanks may follow it. That line still belongs to the string.
    const std::string head = "CREATE OR REPLACE PACKAGE BODY x WRAPPED", body = "\na000000\n:b/c\n/d\n'8 /\n/ \n",
                      rest = "DROP";
    TOraParser parser(head + body + rest);
    // The second round shows that ToBegin also resets what the parser remembers of WRAPPED.
    for (int round = 0; round < 2; ++round, parser.ToBegin()) {
        EXPECT_EQ(parser.ToLexem(kwWrapped), kwWrapped);
        EXPECT_FALSE(parser.IsNonStringCode(kwWrapped));
        EXPECT_EQ(ReadAll(parser), (TLexems{{lcString, body}, {kwDrop, "DROP"}}));
    }

    // Here the text ends right behind the slash, without a newline.
    TOraParser open(head + "\nabc\n/");
    open.ToLexem(kwWrapped);
    EXPECT_EQ(ReadAll(open), (TLexems{{lcString, "\nabc\n/"}}));
}

TEST(OraParser, AColumnNamedWrappedHidesNothing) {
    TOraParser parser("SELECT wrapped FROM t WHERE a = :a");
    EXPECT_EQ(parser.ToLexem(scColon), scColon);
}

TEST(TNSParser, SkipsCommentsOfDescriptors) {
    TTNSParser parser("(HOST=db-1) # (old)\n(PORT=1521)");
    // The comment runs from # to the end of its line, so the brackets in it don't appear among the
    // lexems.
    parser.OmitComment = true;
    TLexems expected{{scOpenBracket, "("}, {lcIdent, "HOST"}, {scEqual, "="},        {lcIdent, "db"},
                     {scMinus, "-"},       {lcNumber, "1"},   {scCloseBracket, ")"}, {scOpenBracket, "("},
                     {lcIdent, "PORT"},    {scEqual, "="},    {lcNumber, "1521"},    {scCloseBracket, ")"}};
    EXPECT_EQ(ReadAll(parser), expected);
}
