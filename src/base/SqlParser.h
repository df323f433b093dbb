// The SQL dialect of the lexer, and the rewriting of a query's WHERE and ORDER BY.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/Lexer.h"

namespace lumaris {

// Keyword codes of the SQL table. Dialects add theirs from 1000 on.
enum TSqlKeyword : int {
    kwAll = 100,
    kwAnd = 101,
    kwAs = 102,
    kwAsc = 103,
    kwBegin = 104,
    kwBy = 105,
    kwCase = 106,
    kwCommit = 107,
    kwDelete = 109,
    kwDesc = 110,
    kwDistinct = 111,
    kwElse = 112,
    kwEnd = 113,
    kwExecute = 114,
    kwFetch = 115,
    kwFor = 116,
    kwFrom = 117,
    kwFull = 118,
    kwGroup = 119,
    kwHaving = 120,
    kwInner = 121,
    kwInsert = 122,
    kwInto = 124,
    kwIs = 125,
    kwJoin = 126,
    kwLeft = 127,
    kwLimit = 128,
    kwLock = 129,
    kwMinus = 130,
    kwNot = 131,
    kwOffset = 132,
    kwOn = 133,
    kwOr = 135,
    kwOrder = 136,
    kwOuter = 138,
    kwRelease = 143,
    kwReturning = 144,
    kwRight = 145,
    kwRollback = 146,
    kwSavepoint = 147,
    kwSelect = 148,
    kwSet = 149,
    kwThen = 150,
    kwTo = 151,
    kwTransaction = 152,
    kwUnion = 153,
    kwUpdate = 154,
    kwWhen = 155,
    kwWhere = 156,
    kwWith = 157,
    kwValues = 158,
    kwConflict = 163,
    kwFirst = 164
};

const TLexemList& SqlSymbols();
const TLexemList& SqlKeywords();

// Keyword codes in the order in which their clauses follow each other in a statement.
using TClauseList = std::vector<int>;

class TSQLParser : public TParser {
public:
    explicit TSQLParser(std::string_view text);

    // What the readers of statements ask; dialects know more words.
    virtual bool IsJoinKeyword(int code) const;
    virtual bool IsNonStringCode(int code) const { return code != lcString; }
    virtual bool IsSelectModifier(int code) const { return code == kwAll || code == kwDistinct; }
    virtual bool DialectFlag() const { return false; }
    // A select-list item that is no column of a table. The text compares exactly.
    virtual bool IsFunctionOrConst(std::string_view text) const { return text == "NULL"; }
    virtual bool IsQuasiColumn(std::string_view) const { return false; }

    bool IsClause(int code) const;
    // 1, 0 or -1 as the first clause stands behind, at or before the second one in a
    // statement; -2 when either is no clause.
    int CompareClauses(int code1, int code2) const;

protected:
    const TClauseList* Clauses;

    bool IsAlpha(char c) const override { return TParser::IsAlpha(c) || c == '#' || c == '$'; }
    bool IsStringQuote(char c) const override { return c == '\''; }
    bool IsIdentQuote(char c) const override { return c == '"'; }
    bool IsInlineComment() override;
};

// The functions below work on the statement that `parser` was made from, by the rules
// of its dialect. They set its options and its position as they need. A statement
// without SELECT comes back as it is, or gives an empty clause.
//
// A keyword right behind `macroText` (the macro character, "&") is the name of a macro
// and starts no clause.

std::string GetFromClause(TSQLParser& parser, bool omitComment, std::string_view macroText);
std::string GetWhereClause(TSQLParser& parser, bool omitComment, std::string_view macroText);
std::string GetOrderByClause(TSQLParser& parser);  // to show how a result is sorted

// Joins the condition to the existing one with AND, or adds a WHERE. An OR in it needs
// brackets of the caller's own.
std::string AddWhere(TSQLParser& parser, std::string_view condition, bool omitComment, std::string_view macroText);
// For filters that take each other's place: replaces the condition, or adds a WHERE.
std::string SetWhere(TSQLParser& parser, std::string_view condition, bool omitComment, std::string_view macroText);
// The same for filters that may be empty: that removes the WHERE.
std::string ReplaceWhere(TSQLParser& parser, std::string_view condition, bool omitComment);
// Replaces, adds or, when the list is empty, removes the ORDER BY. ";" in the list
// counts as ",".
std::string SetOrderBy(TSQLParser& parser, std::string_view orderBy);

// Where a condition goes: positions are 0-based, Condition is the text to insert at End
// with what joins it to the statement. With End > Start, the old condition lies between
// them and needs a "(" at Start. Start is -1 without SELECT.
struct TWherePlace {
    int64_t Start = -1;
    int64_t End = -1;
    std::string Condition;
};
TWherePlace PrepareWhere(TSQLParser& parser, std::string_view condition, bool omitComment, std::string_view macroText);

}  // namespace lumaris
