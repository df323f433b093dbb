// The lexer and its SQL dialect, seen through the lexems that they cut.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "base/Errors.h"
#include "base/SqlParser.h"
#include "base/Text.h"

using namespace lumaris;

namespace {

// "code:text" of each lexem.
std::string Lexems(TParser& parser) {
    std::string result;
    // A code of zero is the end of the text, so the loop needs no other check. Because lexem is
    // filled before Format reads it, "a.b" comes out as "-103:a|14:.|-103:b", with a bar only once
    // result holds something.
    std::string_view lexem;
    while (int code = parser.GetNext(lexem)) result += Format("%s%d:%s", result.empty() ? "" : "|", code, lexem);
    return result;
}

// Adds q'[...]' and Nq'(...)' strings to the SQL dialect. The option is a field of the base, so it
// is set once the base is built and before the first lexem is read.
struct TQuotingParser : TSQLParser {
    explicit TQuotingParser(std::string_view text) : TSQLParser(text) { AlternativeQuoting = true; }
};

// Here the plain parser, not the SQL one, takes strings between a pair of equal $tag$ marks.
struct TDollarParser : TParser {
    explicit TDollarParser(std::string_view text) : TParser(text) { DollarQuoting = true; }
};

}  // namespace

TEST(Lexer, CutsSql) {
    const char* cases[][2] = {
        {"select a", "148:SELECT|-103:a"},
        {"12.50 12. 1e5 -1", "-105:12.50|-105:12|14:.|-105:1|-103:e5|-102:-|-105:1"},
        {"a -- x\r\nb", "-103:a|-108:-- x|-103:b"},
        {"a//b", "-103:a|15:/|15:/|-103:b"},
        {"/*/ :x */ b", "-108:/*/ :x */|-103:b"},
        {"a /* open", "-103:a|-108:/* open"},
        {"'it''s' 'abc", "-106:it|-106:s|-106:abc"},
        {"\"Where\".b$1#", "-103:\"Where\"|14:.|-103:b$1#"},
        {"q'[it's]'||Nq'(a)b)' q'[]' q'xyx'", "-106:it's|-102:||-102:||-106:a)b|-106:|-106:y"},
        {"x=:p", "-103:x|19:=|16::|-103:p"},
        {"é\xFF", "-103:é\xFF"},
    };
    for (auto& [text, expected] : cases) {
        TQuotingParser parser(text);
        EXPECT_EQ(Lexems(parser), expected) << text;
    }
}

TEST(Lexer, OptionsKeepBlanksQuotesAndCase) {
    TQuotingParser parser("a  'b' where q'[c]'");
    // With OmitBlank off, a run of blanks is one lexem with code -107. With Uppercase off, a
    // keyword keeps its spelling but still gets its own code, 156 for where.
    parser.OmitBlank = parser.Uppercase = false;
    parser.QuotedString = true;
    EXPECT_EQ(Lexems(parser), "-103:a|-107:  |-106:'b'|-107: |156:where|-107: |-106:q'[c]'");
    // Only the tag that opened the string closes it, so $y$ is part of the text. $1 opens nothing,
    // as a tag can't begin with a digit, and gives a dollar and a number; $$ is an empty tag.
    TDollarParser dollar("$x$it's $y$ $x$ $1 $$a$$");
    EXPECT_EQ(Lexems(dollar), "-106:it's $y$ |4:$|-105:1|-106:a");
}

TEST(Lexer, NamesTheCharacterItCantRead) {
    TParser parser("a \x01");
    try {
        // The letter is read first and the error comes from the second lexem. FAIL() is reached
        // only if nothing was thrown, and the catch doesn't take it for an EError.
        Lexems(parser);
        FAIL();
    } catch (const EError& error) { EXPECT_STREQ(error.what(), "Parser: The unknown symbol $01  '\x01'"); }
}

TEST(Lexer, StepsBackAndCountsLines) {
    TSQLParser parser("a\r\nb\r where\n'x\ny' z");
    std::string_view lexem;
    parser.GetNext(lexem);
    parser.GetNext(lexem);
    EXPECT_EQ(parser.CurrLine(), 1);
    // The keyword is read as a plain name here. After Back the same word is read again by GetNext
    // and is a keyword, so stepping back must not keep the earlier reading.
    EXPECT_EQ(parser.GetNextWithoutKeywords(lexem), lcIdent);
    EXPECT_EQ(parser.CurrLine(), 2);
    parser.Back();
    EXPECT_EQ(parser.GetNext(lexem), kwWhere);
    parser.ToLexem(lcIdent);
    EXPECT_EQ(parser.CurrLine(), 4);
    // The last line is "y' z", which has four characters up to the end of z.
    EXPECT_EQ(parser.CurrCol(), 4);
}

TEST(Lexer, SkipsBrackets) {
    TSQLParser parser("(from) from a, (b, c) d)");
    EXPECT_EQ(parser.ToLexem(kwFrom, true), kwFrom);
    // "(from)" takes positions 0 to 5 and the second from takes 7 to 10. Position 11 therefore
    // proves that the bracketed one was passed over.
    EXPECT_EQ(parser.GetCurrPos(), 11);
    // Neither keyword is there. The pair "(b, c)" is skipped as a whole, but the last bracket has
    // no opening one, so the search stops at it and returns its code rather than running to the
    // end.
    EXPECT_EQ(parser.ToAnyLexem({kwWhere, kwOrder}, true), scCloseBracket);
    EXPECT_EQ(parser.GetNextCode(), lcEnd);
}

// A source that hands out a few bytes at a time gives the same lexems as the text.
TEST(Lexer, ReadsFromASource) {
    std::string text;
    for (int i = 0; i < 40000; ++i) text += Format("name%d , 'some text' /* c */ 1.5\n", i);
    std::string_view rest = text;
    size_t step = 0;
    // The source fills the room it is given and returns the number of bytes, with 0 for the end.
    // The limit is 2 bytes at the first call, 3 at the second and so on, so the cuts fall inside
    // names, strings and comments alike. Both rest and step are captured by reference and must
    // outlive the parser's reading.
    TParser streamed([&](std::span<char> room) {
        size_t count = std::min({rest.size(), room.size(), ++step % 7000 + 1});
        std::memcpy(room.data(), rest.data(), count);
        rest.remove_prefix(count);
        return count;
    });
    TParser whole(text);
    EXPECT_EQ(Lexems(streamed), Lexems(whole));
    // The position counts from the start of the whole source, not from the start of a buffer.
    EXPECT_EQ(streamed.GetCurrPos(), int64_t(text.size()));
    EXPECT_EQ(streamed.CurrLine(), whole.CurrLine());
}

TEST(SqlParser, FindsClauses) {
    // The FROM and WHERE inside the brackets belong to the inner query and must be passed over.
    // The "&" handed to the functions marks the name after it as no keyword, so "&where" stays in
    // the FROM clause.
    const char* sql = "SELECT a, (SELECT 1 FROM x WHERE y = 1) FROM t &where WHERE(x = 1) GROUP BY a ORDER BY b, c";
    TSQLParser parser(sql);
    EXPECT_EQ(GetFromClause(parser, false, "&"), "t &where");
    EXPECT_EQ(GetWhereClause(parser, false, "&"), "(x = 1)");
    EXPECT_EQ(GetOrderByClause(parser), "b, c");
    // The words fetch and offset serve as column names and as the start of the row limit. In
    // "offset OFFSET (1 + 2) ROWS" the first is the sort column and the second ends the clause.
    TSQLParser limited(
        "SELECT 1 FROM t WHERE fetch > offset ORDER BY offset OFFSET (1 + 2) ROWS FETCH FIRST 3 ROWS ONLY");
    EXPECT_EQ(GetWhereClause(limited, false, "&"), "fetch > offset");
    EXPECT_EQ(GetOrderByClause(limited), "offset");
    TSQLParser ended("SELECT 1 FROM t WHERE a = 1 ;");
    EXPECT_EQ(GetWhereClause(ended, false, "&"), "a = 1");
    EXPECT_EQ(parser.CompareClauses(kwOrder, kwWhere), 1);
    EXPECT_EQ(parser.CompareClauses(kwOrder, kwFrom), -2);
}

TEST(SqlParser, AddsAndReplacesConditions) {
    // Each row holds a text and what AddWhere, SetWhere, ReplaceWhere and ReplaceWhere with an
    // empty condition make of it. The old condition is bracketed so that an OR in it can't take in
    // the new part. After "-- x" a line break must come first, or the comment would swallow what
    // follows.
    struct TCase {
        const char *Sql, *Added, *Set, *Replaced, *Removed;
    } cases[] = {
        {"SELECT * FROM t WHERE a=1 ORDER BY x", "SELECT * FROM t WHERE (a=1) AND b=2  ORDER BY x",
         "SELECT * FROM t WHERE  b=2 ORDER BY x", "SELECT * FROM t WHERE b=2 ORDER BY x", "SELECT * FROM t ORDER BY x"},
        {"SELECT * FROM t", "SELECT * FROM t\nWHERE b=2 ", "SELECT * FROM t\nWHERE b=2 ", "SELECT * FROM t WHERE b=2",
         "SELECT * FROM t"},
        {"SELECT * FROM t;", "SELECT * FROM t\nWHERE b=2 ;", "SELECT * FROM t\nWHERE b=2 ;",
         "SELECT * FROM t WHERE b=2;", "SELECT * FROM t;"},
        {"SELECT 1 FROM t WHERE(a=1)", "SELECT 1 FROM t WHERE((a=1)) AND b=2 ", "SELECT 1 FROM t WHERE b=2",
         "SELECT 1 FROM t WHERE b=2", "SELECT 1 FROM t"},
        {"SELECT 1 FROM t WHERE(a=1)ORDER BY x", "SELECT 1 FROM t WHERE((a=1)) AND b=2 ORDER BY x",
         "SELECT 1 FROM t WHERE b=2 ORDER BY x", "SELECT 1 FROM t WHERE b=2 ORDER BY x", "SELECT 1 FROM t ORDER BY x"},
        {"SELECT 1 FROM t WHERE ", "SELECT 1 FROM t WHERE b=2 ", "SELECT 1 FROM t WHERE b=2 ",
         "SELECT 1 FROM t WHERE b=2 ", "SELECT 1 FROM t "},
        {"SELECT 1 FROM t WHERE a=1 -- x", "SELECT 1 FROM t WHERE (a=1 -- x\n) AND b=2 ", "SELECT 1 FROM t WHERE  b=2",
         "SELECT 1 FROM t WHERE b=2", "SELECT 1 FROM t"},
        {"SELECT 1 FROM t -- x\n;", "SELECT 1 FROM t -- x\nWHERE b=2 \n;", "SELECT 1 FROM t -- x\nWHERE b=2 \n;",
         "SELECT 1 FROM t -- x\nWHERE b=2\n;", "SELECT 1 FROM t -- x\n;"},
        {"SELECT 1 FROM t -- x\nWHERE a=1 -- y\n; -- z", "SELECT 1 FROM t -- x\nWHERE (a=1 -- y\n) AND b=2 \n; -- z",
         "SELECT 1 FROM t -- x\nWHERE  b=2\n; -- z", "SELECT 1 FROM t -- x\nWHERE b=2\n; -- z",
         "SELECT 1 FROM t -- x\n\n; -- z"},
        {"SELECT 1 FROM t WHERE offset=1 OFFSET 5 ROWS FETCH NEXT 3 ROWS ONLY",
         "SELECT 1 FROM t WHERE (offset=1) AND b=2  OFFSET 5 ROWS FETCH NEXT 3 ROWS ONLY",
         "SELECT 1 FROM t WHERE  b=2 OFFSET 5 ROWS FETCH NEXT 3 ROWS ONLY",
         "SELECT 1 FROM t WHERE b=2 OFFSET 5 ROWS FETCH NEXT 3 ROWS ONLY",
         "SELECT 1 FROM t OFFSET 5 ROWS FETCH NEXT 3 ROWS ONLY"},
        {"UPDATE t SET a=1", "UPDATE t SET a=1", "UPDATE t SET a=1", "UPDATE t SET a=1", "UPDATE t SET a=1"},
    };
    for (const TCase& c : cases) {
        TSQLParser parser(c.Sql);
        EXPECT_EQ(AddWhere(parser, "b=2", false, "&"), c.Added);
        // A condition of blanks alone adds nothing. All five calls share one parser, so each must
        // start from the unchanged text, wherever the last one stopped.
        EXPECT_EQ(AddWhere(parser, " ", false, "&"), c.Sql);
        EXPECT_EQ(SetWhere(parser, "b=2", false, "&"), c.Set);
        EXPECT_EQ(ReplaceWhere(parser, "b=2", false), c.Replaced);
        EXPECT_EQ(ReplaceWhere(parser, "", false), c.Removed);
    }
}

TEST(SqlParser, SetsTheOrder) {
    const char* cases[][3] = {
        {"SELECT * FROM t", "SELECT * FROM t ORDER BY a,b", "SELECT * FROM t"},
        {"SELECT * FROM t;", "SELECT * FROM t ORDER BY a,b;", "SELECT * FROM t;"},
        {"SELECT * FROM t ORDER BY CASE WHEN x THEN 1 END DESC, f(y) FOR UPDATE",
         "SELECT * FROM t ORDER BY a,b FOR UPDATE", "SELECT * FROM t FOR UPDATE"},
        {"WITH w AS (SELECT 1 FROM x ORDER BY 1) SELECT rank() OVER (ORDER BY z) FROM w",
         "WITH w AS (SELECT 1 FROM x ORDER BY 1) SELECT rank() OVER (ORDER BY z) FROM w ORDER BY a,b",
         "WITH w AS (SELECT 1 FROM x ORDER BY 1) SELECT rank() OVER (ORDER BY z) FROM w"},
        {"SELECT * FROM t FETCH FIRST ROW ONLY", "SELECT * FROM t ORDER BY a,b FETCH FIRST ROW ONLY",
         "SELECT * FROM t FETCH FIRST ROW ONLY"},
        {"SELECT * FROM t ORDER BY offset, fetch DESC OFFSET :n ROWS", "SELECT * FROM t ORDER BY a,b OFFSET :n ROWS",
         "SELECT * FROM t OFFSET :n ROWS"},
        {"SELECT * FROM t ORDER BY (a)FOR UPDATE", "SELECT * FROM t ORDER BY a,b FOR UPDATE",
         "SELECT * FROM t FOR UPDATE"},
        {"DELETE FROM t", "DELETE FROM t", "DELETE FROM t"},
    };
    for (auto& [sql, ordered, plain] : cases) {
        TSQLParser parser(sql);
        // Semicolons part the columns in the argument and become commas in the clause. The next
        // call removes the order from the original text, not from this result.
        EXPECT_EQ(SetOrderBy(parser, "a;b"), ordered);
        EXPECT_EQ(SetOrderBy(parser, ""), plain);
    }
}

TEST(SqlParser, LeavesDeclaredRoutinesAlone) {
    // The bodies hold their own SELECT, WHERE, ORDER BY and semicolons, any of which could be
    // mistaken for a part or the end of the query.
    const std::string function =
        "FUNCTION f RETURN NUMBER IS r NUMBER; BEGIN SELECT a INTO r FROM u WHERE c=3 ORDER BY c; RETURN r; END; ";
    const std::string procedure = "procedure p is cursor c is select 1 from u; begin null; end; ";
    for (const std::string& head : {"WITH " + function, "WITH /* two */ " + procedure + function,
                                    "WITH " + function + "w AS (SELECT 1 FROM x WHERE d=4) "}) {
        for (const char* query :
             {"SELECT 1 FROM t", "SELECT 1 FROM t WHERE a<f ORDER BY x", "SELECT 1 FROM t WHERE a<f; -- select all",
              "SELECT q'[it's; select ]' FROM t", "SELECT (SELECT 1 FROM x) FROM t UNION SELECT 2 FROM y"}) {
            SCOPED_TRACE(head + query);
            TQuotingParser whole(head + query), alone(query);
            // The expected value is computed, not written out: editing the whole text must equal
            // the untouched head followed by the edited query.
            EXPECT_EQ(AddWhere(whole, "b=2", false, "&"), head + AddWhere(alone, "b=2", false, "&"));
            EXPECT_EQ(SetWhere(whole, "b=2", false, "&"), head + SetWhere(alone, "b=2", false, "&"));
            EXPECT_EQ(ReplaceWhere(whole, "b=2", false), head + ReplaceWhere(alone, "b=2", false));
            EXPECT_EQ(SetOrderBy(whole, "b"), head + SetOrderBy(alone, "b"));
            EXPECT_EQ(GetFromClause(whole, false, "&"), "t");
            EXPECT_EQ(GetWhereClause(whole, false, "&"), GetWhereClause(alone, false, "&"));
            EXPECT_EQ(GetOrderByClause(whole), GetOrderByClause(alone));
        }
    }
}

TEST(SqlParser, SurvivesAnyText) {
    const char* pieces[] = {"SELECT ", "FROM t",  " WHERE", "(", ")",     "'", "\"",    "q'[",  "]'", "/*", "*/", "--",
                            "\n",      " ORDER ", "BY ",    "x", "WITH ", ";", "CASE ", "END ", "&",  "1.", ","};
    // The seed is fixed, so a text that fails turns up again at the next run.
    std::mt19937 random(5);
    for (int i = 0; i < 30000; ++i) {
        std::string sql;
        for (int j = int(random() % 14); j > 0; --j) sql += pieces[random() % std::size(pieces)];
        TQuotingParser parser(sql);
        // Nothing is compared here: the test fails only by an exception, a crash or a hang. The
        // two values take both the adding and the removing paths.
        for (const char* value : {"a=1", ""}) {
            AddWhere(parser, value, random() % 2, "&");
            SetWhere(parser, value, random() % 2, "&");
            ReplaceWhere(parser, value, random() % 2);
            SetOrderBy(parser, value);
        }
        GetWhereClause(parser, false, "&");
        GetOrderByClause(parser);
    }
}
