#include "base/SqlParser.h"

#include <algorithm>

#include "base/Text.h"

namespace lumaris {

namespace {

const TClauseList& SqlClauses() {
    // 123 is a set operator that only dialects have a word for.
    static const TClauseList list{kwWhere, kwGroup, kwHaving, kwUnion, 123, kwMinus, kwOrder, kwOffset, kwFetch};
    return list;
}

}  // namespace

const TLexemList& SqlSymbols() {
    static const TLexemList list{{"*", 10}, {",", 12}, {".", 14}, {"/", 15}, {":", 16}, {";", 17},
                                 {"=", 19}, {"(", 8},  {")", 9},  {"@", 22}, {"?", 21}};
    return list;
}

const TLexemList& SqlKeywords() {
    // clang-format off
    static const TLexemList list{
        {"ALL", kwAll}, {"AND", kwAnd}, {"AS", kwAs}, {"ASC", kwAsc}, {"BEGIN", kwBegin}, {"BY", kwBy},
        {"CASE", kwCase}, {"COMMIT", kwCommit}, {"CONFLICT", kwConflict}, {"DELETE", kwDelete}, {"DESC", kwDesc},
        {"DISTINCT", kwDistinct}, {"ELSE", kwElse}, {"END", kwEnd}, {"EXECUTE", kwExecute}, {"FETCH", kwFetch},
        {"FIRST", kwFirst}, {"FOR", kwFor}, {"FROM", kwFrom}, {"FULL", kwFull}, {"GROUP", kwGroup},
        {"HAVING", kwHaving}, {"INNER", kwInner}, {"INSERT", kwInsert}, {"INTO", kwInto}, {"IS", kwIs},
        {"JOIN", kwJoin}, {"LEFT", kwLeft}, {"LIMIT", kwLimit}, {"LOCK", kwLock}, {"MINUS", kwMinus}, {"NOT", kwNot},
        {"OFFSET", kwOffset}, {"ON", kwOn}, {"OR", kwOr}, {"ORDER", kwOrder}, {"OUTER", kwOuter},
        {"RELEASE", kwRelease}, {"RETURNING", kwReturning}, {"RIGHT", kwRight}, {"ROLLBACK", kwRollback},
        {"SAVEPOINT", kwSavepoint}, {"SELECT", kwSelect}, {"SET", kwSet}, {"THEN", kwThen}, {"TO", kwTo},
        {"TRANSACTION", kwTransaction}, {"UNION", kwUnion}, {"UPDATE", kwUpdate}, {"VALUES", kwValues},
        {"WHEN", kwWhen}, {"WHERE", kwWhere}, {"WITH", kwWith},
    };
    // clang-format on
    return list;
}

TSQLParser::TSQLParser(std::string_view text) : TParser(text), Clauses(&SqlClauses()) {
    Symbols = &SqlSymbols();
    Keywords = &SqlKeywords();
}

bool TSQLParser::IsInlineComment() { return CharAt(Position()) == '-' && CharAt(Position() + 1) == '-'; }

bool TSQLParser::IsJoinKeyword(int code) const {
    return code == kwFull || code == kwInner || code == kwJoin || code == kwLeft || code == kwOuter || code == kwRight;
}

bool TSQLParser::IsClause(int code) const {
    return std::find(Clauses->begin(), Clauses->end(), code) != Clauses->end();
}

int TSQLParser::CompareClauses(int code1, int code2) const {
    auto first = std::find(Clauses->begin(), Clauses->end(), code1);
    auto second = std::find(Clauses->begin(), Clauses->end(), code2);
    if (first == Clauses->end() || second == Clauses->end()) return -2;
    return first == second ? 0 : first > second ? 1 : -1;
}

namespace {

// Walks over a query and tells which lexems are its own: not those in brackets, and not
// the names of macros.
class TQueryScan {
public:
    explicit TQueryScan(TSQLParser& parser, std::string_view macroText = {}) : parser_(parser), macroText_(macroText) {}

    // Moves behind the SELECT of the statement's main query.
    bool ToSelect() {
        parser_.ToBegin();
        const int code = parser_.ToAnyLexem({kwWith, kwSelect});
        if (code != kwWith) return code != lcEnd;
        SkipRoutines();
        return parser_.ToLexem(kwSelect, true) != lcEnd;
    }

    // The next code; one in brackets, or a macro's name, comes as lcIdent.
    int Next() {
        std::string_view lexem;
        int code = parser_.GetNext(lexem);
        bool macro = afterMacro_;
        afterMacro_ = code != lcEnd && parser_.IsNonStringCode(code) && lexem == macroText_;
        if (code == scOpenBracket) ++depth_;
        if (code == scCloseBracket && depth_ > 0) --depth_;
        if (code <= lcEnd) return code;
        if ((code == kwOffset || code == kwFetch) && !LimitsRows(code)) return lcIdent;
        return depth_ > 0 || macro ? int(lcIdent) : code;
    }

private:
    // A WITH may begin by declaring routines, with queries of their own. Each of these ends with a
    // semicolon, so the main query lies behind the last one that a SELECT follows.
    void SkipRoutines() {
        while (parser_.GetNextCode() == lcComment) {}
        if (!SameText(parser_.Lexem(), "FUNCTION") && !SameText(parser_.Lexem(), "PROCEDURE")) return parser_.Back();
        int64_t start = parser_.GetCurrPos(), semicolon = start;
        while (const int code = parser_.GetNextCode()) {
            if (code == scSemicolon) semicolon = parser_.GetCurrPos();
            if (code == kwSelect) start = semicolon;
        }
        parser_.ToBegin();
        while (parser_.GetCurrPos() < start) parser_.GetNextCode();
    }

    // OFFSET and FETCH may be names of columns. Looks ahead for "OFFSET n ROWS" and "FETCH
    // FIRST" or "NEXT".
    bool LimitsRows(int keyword) const {
        TSQLParser ahead(parser_.GetText(parser_.GetCurrPos(), int64_t(parser_.Text().size()) - parser_.GetCurrPos()));
        ahead.OmitBlank = ahead.OmitComment = true;
        std::string_view lexem;
        int code = ahead.GetNext(lexem);
        if (keyword == kwFetch) return SameText(lexem, "FIRST") || SameText(lexem, "NEXT");
        if (code == scOpenBracket) {
            for (int depth = 1; depth > 0 && code != lcEnd;) {
                code = ahead.GetNext(lexem);
                depth += (code == scOpenBracket) - (code == scCloseBracket);
            }
        } else if (lexem == ":") {
            ahead.GetNext(lexem);
        } else if (code != lcNumber && lexem != "?") {
            return false;
        }
        code = ahead.GetNext(lexem);
        return code == lcEnd || code == scSemicolon || SameText(lexem, "ROW") || SameText(lexem, "ROWS");
    }

    TSQLParser& parser_;
    std::string_view macroText_;
    int depth_ = 0;
    bool afterMacro_ = false;
};

// The first position from `position` on that holds no blank.
int64_t SkipBlanks(const TSQLParser& parser, int64_t position) {
    size_t found = parser.Text().find_first_not_of(" \t\r\n", size_t(position));
    return int64_t(std::min(found, parser.Text().size()));
}

std::string GetClause(TSQLParser& parser, int clause, bool omitComment, std::string_view macroText) {
    parser.OmitBlank = true;
    parser.OmitComment = omitComment;
    TQueryScan scan(parser, macroText);
    if (!scan.ToSelect()) return {};
    int64_t start = -1;
    while (int code = scan.Next()) {
        if (code == clause) {
            start = SkipBlanks(parser, parser.GetCurrPos());
        } else if (code == scSemicolon || parser.IsClause(code)) {
            parser.Back();
            break;
        }
    }
    return start < 0 ? std::string()
                     : std::string(parser.GetText(start, std::max<int64_t>(parser.GetCurrPos() - start, 0)));
}

// Puts the text between two positions. The next clause may have had a bracket or a comment in
// front of it, and no blank.
std::string PutClause(std::string sql, int64_t start, int64_t end, std::string text) {
    const char next = size_t(end) < sql.size() ? AsciiUpper(sql[size_t(end)]) : ' ';
    if (next >= 'A' && next <= 'Z') text += ' ';
    return sql.replace(size_t(start), size_t(end - start), text);
}

// Where the text goes that adds a new clause, and what stands in front of it.
std::string InsertClause(std::string sql, int64_t position, std::string_view keyword, std::string_view text) {
    bool lines = std::string_view(sql).substr(0, size_t(position)).find('\r') != std::string_view::npos;
    return PutClause(std::move(sql), position, position, Format("%s%s%s", lines ? "\n " : "", keyword, text));
}

}  // namespace

std::string GetFromClause(TSQLParser& parser, bool omitComment, std::string_view macroText) {
    return GetClause(parser, kwFrom, omitComment, macroText);
}

std::string GetWhereClause(TSQLParser& parser, bool omitComment, std::string_view macroText) {
    return GetClause(parser, kwWhere, omitComment, macroText);
}

std::string GetOrderByClause(TSQLParser& parser) {
    parser.OmitBlank = parser.OmitComment = true;
    TQueryScan scan(parser);
    if (!scan.ToSelect() || parser.ToLexem(kwOrder, true) == lcEnd || scan.Next() != kwBy) return {};
    int64_t start = parser.GetCurrPos();
    while (int code = scan.Next()) {
        if (!parser.IsClause(code)) continue;
        parser.Back();
        break;
    }
    return std::string(Trim(parser.GetText(start, parser.GetCurrPos() - start)));
}

TWherePlace PrepareWhere(TSQLParser& parser, std::string_view condition, bool omitComment, std::string_view macroText) {
    parser.OmitBlank = true;
    parser.OmitComment = omitComment;
    TQueryScan scan(parser, macroText);
    TWherePlace place;
    if (!scan.ToSelect()) return place;

    bool hasFrom = false, hasWhere = false;
    int code, last = lcEnd;
    for (; (code = scan.Next()) != lcEnd; last = code) {
        if (code == kwWhere) {
            hasWhere = true;
            place.Start = SkipBlanks(parser, parser.GetCurrPos());
        } else if (code == kwFrom) {
            hasFrom = true;
        } else if (code == scSemicolon || (hasFrom && parser.IsClause(code))) {
            break;
        }
    }
    // Before the blanks that precede the next clause, the end or the closing ";".
    place.End = parser.GetPrevPos();

    if (!hasWhere) {
        place.Start = place.End;
        place.Condition = Format("\nWHERE %s ", condition);
    } else if (place.End <= place.Start) {
        place.Start = place.End;
        place.Condition = Format(" %s", condition);
    } else {
        // A line feed ends a line comment.
        place.Condition = Format("%s) AND %s ", last == lcComment ? "\n" : "", condition);
    }
    return place;
}

std::string AddWhere(TSQLParser& parser, std::string_view condition, bool omitComment, std::string_view macroText) {
    std::string sql(parser.Text());
    if (Trim(condition).empty()) return sql;
    TWherePlace place = PrepareWhere(parser, condition, omitComment, macroText);
    if (place.Start < 0) return sql;
    sql.insert(size_t(place.End), place.Condition);
    if (place.End > place.Start) sql.insert(size_t(place.Start), "(");
    return sql;
}

std::string SetWhere(TSQLParser& parser, std::string_view condition, bool omitComment, std::string_view macroText) {
    std::string sql(parser.Text());
    if (Trim(condition).empty()) return sql;
    TWherePlace place = PrepareWhere(parser, condition, omitComment, macroText);
    if (place.Start < 0) return sql;
    if (place.End <= place.Start) return sql.insert(size_t(place.Start), place.Condition);
    return PutClause(std::move(sql), place.Start, place.End, Format(" %s", condition));
}

std::string ReplaceWhere(TSQLParser& parser, std::string_view condition, bool omitComment) {
    std::string sql(parser.Text());
    parser.OmitBlank = true;
    parser.OmitComment = omitComment;
    TQueryScan scan(parser);
    if (!scan.ToSelect()) return sql;

    // With OmitBlank, GetPrevPos lies before the blanks in front of a lexem.
    int64_t start = -1;
    int last = lcEnd;
    std::string text = condition.empty() ? "" : Format(" %s", condition);
    for (int code; (code = scan.Next()) != lcEnd; last = code) {
        if (code == kwWhere) {
            start = condition.empty() ? parser.GetPrevPos() : parser.GetCurrPos();
            if (condition.empty() && last == lcComment) text = "\n";  // which ends a line comment
        } else if (code == scSemicolon || parser.IsClause(code)) {
            break;
        }
    }
    int64_t end = parser.GetPrevPos();
    if (start >= 0) return PutClause(std::move(sql), start, end, std::move(text));
    if (condition.empty()) return sql;
    return InsertClause(sql, end, last == lcComment ? "\nWHERE " : " WHERE ", condition);
}

std::string SetOrderBy(TSQLParser& parser, std::string_view orderBy) {
    std::string sql(parser.Text()), list(orderBy);
    std::replace(list.begin(), list.end(), ';', ',');
    parser.OmitBlank = parser.OmitComment = true;
    TQueryScan scan(parser);
    if (!scan.ToSelect()) return sql;

    while (int code = scan.Next()) {
        if (code == scSemicolon || parser.CompareClauses(code, kwOrder) == 1) break;
        if (code != kwOrder) continue;
        int64_t start = parser.GetPrevPos();
        if (scan.Next() != kwBy) {
            parser.Back();
            continue;
        }
        if (!list.empty()) start = parser.GetCurrPos();

        // The old list ends at a keyword that can't be part of it.
        bool inCase = false;
        while ((code = scan.Next()) != lcEnd) {
            if (code == kwCase) inCase = true;
            else if (code == kwEnd) inCase = false;
            else if (!inCase && code >= 100 && code < 1000 && code != kwAsc && code != kwDesc && code != kwFirst) break;
        }
        int64_t end = code == lcEnd ? int64_t(sql.size()) : parser.GetPrevPos();
        return PutClause(std::move(sql), start, end, list.empty() ? "" : Format(" %s", list));
    }
    return list.empty() ? sql : InsertClause(sql, parser.GetPrevPos(), " ORDER BY ", list);
}

}  // namespace lumaris
