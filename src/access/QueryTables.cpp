/*
 * Reads the tables and the select list of a query from its text. Both parse functions first copy
 * the words behind the first outer SELECT into a list, then walk it forward, looking ahead where a
 * word's meaning depends on the next ones. Bracketed groups are skipped or collected whole unless
 * they enclose joins. The given parser is read to its end and keeps the options set here. Text
 * without a SELECT gives empty lists.
 */
#include "access/QueryTables.h"

#include <algorithm>

#include "access/SQLInfo.h"
#include "base/SqlParser.h"
#include "base/Text.h"

namespace lumaris {

namespace {

// Holds a copy of the text, so that a word doesn't depend on the view that GetNext filled.
struct TWord {
    int Code;
    std::string Text;
};

bool IsAnyOf(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::any_of(words.begin(), words.end(), [&](auto word) { return SameText(text, word); });
}

// The words of the first SELECT outside of brackets, which begin behind it.
class TSelect {
public:
    // Behind WITH the search goes on to the SELECT that follows the common table expressions. If
    // neither word is found, the list stays empty.
    explicit TSelect(TSQLParser& parser) : parser_(parser) {
        parser.ToBegin();
        parser.OmitBlank = parser.OmitComment = parser.QuotedString = true;
        parser.Uppercase = false;
        int code = parser.ToAnyLexem({kwWith, kwSelect});
        if (code == kwWith) code = parser.ToLexem(kwSelect, true);
        std::string_view text;
        while (code != lcEnd && (code = parser.GetNext(text)) != lcEnd) words_.push_back({code, std::string(text)});
    }

    // The word `ahead` of the current one; behind the last one come ends.
    const TWord& Peek(size_t ahead = 0) const {
        static const TWord end{lcEnd, {}};
        return next_ + ahead < words_.size() ? words_[next_ + ahead] : end;
    }
    int Code(size_t ahead = 0) const { return Peek(ahead).Code; }
    const TWord& Take() {
        const TWord& word = Peek();
        // The position stops at the end, so further calls keep giving lcEnd; loops over the words
        // must test for it.
        if (word.Code != lcEnd) ++next_;
        return word;
    }
    // Takes the current word; a "(" with all up to its ")".
    void Skip() {
        // For "(a, (b))" the depth goes 1, 2, 1, 0. Any other word ends the loop after one round,
        // and so does a stray ")", at -1.
        int depth = 0;
        do {
            int code = Take().Code;
            if (code == lcEnd) return;
            depth += (code == scOpenBracket) - (code == scCloseBracket);
        } while (depth > 0);
    }

    static bool IsName(int code) { return code == lcIdent || code >= kwAll; }

    bool EndsTables() const {
        const auto& [code, text] = Peek();
        return parser_.IsClause(code) || code == kwLimit || code == kwOffset || code == kwFetch || code == kwUnion ||
               code == scSemicolon || IsAnyOf(text, {"INTERSECT", "EXCEPT"});
    }
    bool IsTableAlias() const {
        const auto& [code, text] = Peek();
        // "t PARTITION (p)", "t JOIN u USING (id)": what has brackets is no alias.
        return IsName(code) && Code(1) != scOpenBracket && !EndsTables() && !parser_.IsJoinKeyword(code) &&
               code != kwOn && !IsAnyOf(text, {"CROSS", "NATURAL"});
    }

private:
    TSQLParser& parser_;
    std::vector<TWord> words_;
    size_t next_ = 0;
};

void ReadTable(const TSQLInfo& info, TSelect& select, std::vector<TQVTableInfo>& tables) {
    std::string name = select.Take().Text;
    while ((select.Code() == scDot || select.Code() == scAt) && TSelect::IsName(select.Code(1))) {
        name += select.Take().Text;
        name += select.Take().Text;
    }
    // The bracket stays current, and ParseTablesInfo skips it with the arguments.
    if (select.Code() == scOpenBracket) return;  // a function
    TQVTableInfo table{info.NormalizeName(name), {}};
    if (SameText(select.Peek().Text, "PARTITION")) {  // (name) or FOR (value)
        // How far the bracket is ahead of PARTITION, or 0 without one. In "t PARTITION FOR (5) a"
        // it is 2, so three Skips take PARTITION, FOR and "(5)", and a is left as the alias.
        const size_t behind = select.Code(1) == scOpenBracket ? 1 : SameText(select.Peek(1).Text, "FOR") ? 2 : 0;
        if (behind && select.Code(behind) == scOpenBracket)
            for (size_t i = 0; i <= behind; ++i) select.Skip();
    }
    const bool isFlashback = select.Code() == kwAs && SameText(select.Peek(1).Text, "OF");
    if (select.Code() == kwAs && !isFlashback) select.Take();
    if (!isFlashback && select.IsTableAlias()) table.TableAlias = info.NormalizeName(select.Take().Text);
    // "t a, t b" gives two entries, since the aliases differ; "t, t" gives one.
    auto isSame = [&](const TQVTableInfo& other) {
        return info.IsSameName(other.TableName, table.TableName) && info.IsSameName(other.TableAlias, table.TableAlias);
    };
    if (std::none_of(tables.begin(), tables.end(), isSame)) tables.push_back(std::move(table));
}

// "a", "t.a", "s.t.*": the name, with what stands before it in `table`.
bool IsColumn(const std::vector<TWord>& words, std::string& name, std::string& table) {
    // Names and dots alternate, so the count is odd: at most four names with three dots. "s.t.a"
    // gives the table "s.t" and the name "a"; the last dot goes to neither. On false, `table` may
    // already hold a part.
    if (words.size() % 2 == 0 || words.size() > 7) return false;
    for (size_t i = 0; i < words.size(); ++i) {
        const int code = words[i].Code;
        const bool isStar = code == scAsterisk && i + 1 == words.size();
        if (i % 2 ? code != scDot : !TSelect::IsName(code) && !isStar) return false;
        if (i + 1 == words.size()) name = words[i].Text;
        else if (i + 2 < words.size()) table += words[i].Text;
    }
    return true;
}

}  // namespace

std::vector<TQVTableInfo> ParseTablesInfo(const TSQLInfo& info, TSQLParser& parser) {
    std::vector<TQVTableInfo> tables;
    TSelect select(parser);
    while (select.Code() != lcEnd && select.Code() != kwFrom) select.Skip();
    // Bracketed groups were passed whole, so the FROM in "EXTRACT(YEAR FROM d)" isn't taken for
    // this one.
    select.Take();

    int depth = 0;  // of brackets around joins
    for (bool expectsTable = true; select.Code() != lcEnd;) {
        const int code = select.Code();
        // Brackets around joins are entered: "a JOIN (b JOIN c ON b.i = c.i)" gives a, b and c. A
        // subquery goes to the last branch, which skips it whole and clears expectsTable, so that
        // its alias isn't read as a table.
        if (code == scOpenBracket && expectsTable && select.Code(1) != kwSelect && select.Code(1) != kwWith) {
            ++depth;
            select.Take();
        } else if (code == scCloseBracket) {
            if (--depth < 0) break;
            select.Take();
        } else if (depth == 0 && select.EndsTables()) {
            break;
        } else if (code == scComma || code == kwJoin) {
            expectsTable = true;
            select.Take();
        } else if (expectsTable && TSelect::IsName(code)) {
            expectsTable = false;
            ReadTable(info, select, tables);
        } else {
            expectsTable = false;
            select.Skip();
        }
    }
    return tables;
}

std::vector<TQVColumnInfo> ParseColumnsInfo(const TSQLInfo& info, TSQLParser& parser) {
    std::vector<TQVColumnInfo> columns;
    TSelect select(parser);
    while (parser.IsSelectModifier(select.Code())) select.Take();
    while (select.Code() != lcEnd && select.Code() != kwFrom) {
        std::vector<TWord> words;
        // Commas and FROM within brackets belong to the item, so "f(a, b) c" stays one.
        for (int depth = 0; select.Code() != lcEnd; words.push_back(select.Take())) {
            const int code = select.Code();
            if (depth == 0 && (code == scComma || code == kwFrom)) break;
            depth += (code == scOpenBracket) - (code == scCloseBracket);
        }
        if (select.Code() == scComma) select.Take();

        TQVColumnInfo column;
        // A last name is the alias if the word before it can end an expression, as in "a b" or
        // "COUNT(*) n". In "t.a" and "a + b" it is part of the expression, as is the END of a
        // CASE.
        if (words.size() > 1 && TSelect::IsName(words.back().Code) && words.back().Code != kwEnd) {
            const int before = words[words.size() - 2].Code;
            if (TSelect::IsName(before) || before == lcNumber || before == lcString || before == scCloseBracket) {
                column.Alias = info.NormalizeName(words.back().Text, false, true);
                words.pop_back();
                if (before == kwAs) words.pop_back();
            }
        }
        std::string name, table;
        // A lone name that the parser knows as a function or constant is an expression; behind a
        // table name it is a column.
        if (IsColumn(words, name, table) && !(table.empty() && parser.IsFunctionOrConst(AsciiUpper(name)))) {
            column.Name = info.NormalizeName(name, false, true);
            column.Table = info.NormalizeName(table, false, true);
        } else {
            for (const TWord& word : words) column.Expr += word.Text;
        }
        columns.push_back(std::move(column));
    }
    return columns;
}

}  // namespace lumaris
