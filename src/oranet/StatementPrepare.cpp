// What the text of a statement tells: its type, its binds, and the places that the
// server needs written in another way.
#include <unordered_map>

#include "base/SqlParser.h"
#include "base/Text.h"
#include "oranet/Charsets.h"
#include "oranet/Statement.h"
#include "oravalues/OraParser.h"

namespace lumaris {

using namespace oci;

namespace {

TStmtType TypeOfWord(std::string_view word) {
    constexpr struct {
        std::string_view Word;
        TStmtType Type;
    } Types[] = {{"SELECT", StmtSelect}, {"WITH", StmtSelect},     {"UPDATE", StmtUpdate},   {"DELETE", StmtDelete},
                 {"INSERT", StmtInsert}, {"CREATE", StmtCreate},   {"DROP", StmtDrop},       {"ALTER", StmtAlter},
                 {"BEGIN", StmtBegin},   {"DECLARE", StmtDeclare}, {"EXPLAIN", StmtExplain}, {"MERGE", StmtMerge}};
    for (const auto& item : Types)
        if (SameText(word, item.Word)) return item.Type;
    return StmtUnknown;
}

// A bind may be called by a number or a keyword too, as in ":1"; keyword codes start at kwAll.
bool IsName(int code) { return code == lcIdent || code == lcNumber || code >= kwAll; }

// A national literal as a Unicode one, which no character set of the connection can
// spoil: a backslash stands for itself no longer.
std::string UnicodeLiteral(std::string_view content) {
    std::string text = "U'";
    for (char16_t unit : Utf8ToUtf16(content)) {
        // A unit of 0xE9 becomes \00E9 and a backslash \005C. Quotes doubled in the content are
        // plain ASCII and stay doubled, so the new literal ends where the old one did.
        if (unit > 127 || unit == '\\') {
            text += Format("\\%04X", unsigned(unit));
        } else {
            text += char(unit);
        }
    }
    return text + "'";
}

// A part of the text to be replaced.
struct TItem {
    // Offsets in sql_; End is the first one behind the item.
    size_t Start, End;
    size_t Bind;  // its place in the order of the text; NoBind for a literal
};
constexpr size_t NoBind = size_t(-1);

}  // namespace

int32_t TNetStmt::Prepare(TNetErrorHandle* error, std::string sql) {
    // The comparison is with the text as the caller gave it, since sql_ may have been rewritten or
    // converted. The cursor must belong to the present service context; then the binds and the
    // parsed cursor serve again.
    if (!sql.empty() && sql == givenSql_ && SvcCtx && result_.Cursor.SvcCtx() == SvcCtx) {
        ForgetRun();
        return Success;
    }
    Forget();
    sql_ = sql;
    returning_ = false;
    try {
        ParseText();  // without a server's help, and perhaps before there is a service context
        // Only after parsing, because UnicodeLiteral reads the text as UTF-8.
        if (SvcCtx && &GetCharEncoding(*SvcCtx) != &TEncoding::UTF8())
            sql_ = AsText(TEncoding::Convert(TEncoding::UTF8(), GetCharEncoding(*SvcCtx), AsBytes(sql_)));
        givenSql_ = std::move(sql);
        return Success;
    } catch (const std::exception& e) { return error ? error->Store(-1, e.what()) : int32_t(Error); }
}

// For a text known to be a block: it isn't parsed, so the caller names the binds in their order,
// each name once. binds_ owns them, and the other two lists point to the same objects.
void TNetStmt::PrepareBlock(std::string sql, const std::vector<std::string>& binds) {
    Forget();
    sql_ = std::move(sql);
    type_ = StmtBegin;
    returning_ = false;
    for (const std::string& name : binds) {
        binds_.push_back(std::make_unique<TNetParam>(this, name));
        bindNames_.push_back(binds_.back().get());
        bindsByPosition_.push_back(binds_.back().get());
    }
}

void TNetStmt::ParseText() {
    std::string_view lexem;
    int code;
    {
        TOraParser parser(sql_);
        parser.OmitComment = true;
        // A query may begin with brackets, as in "(select ...) union ...".
        do code = parser.GetNext(lexem);
        while (code == scOpenBracket);
        // A string literal at the start is no keyword, whatever it contains.
        type_ = code == lcString ? StmtUnknown : TypeOfWord(lexem);
        if (type_ >= StmtUpdate && type_ <= StmtInsert && parser.ToLexem(kwReturning) == kwReturning) {
            // As long as there is no service context, the server is taken to know RETURNING.
            returning_ = !SvcCtx || SvcCtx->Agreed().TTCLevel >= 8;
            if (!returning_) {
                type_ = StmtBegin;
                // "delete from t returning id into :x" becomes "begin delete from t returning id
                // into :x; end;". From here on it counts as a block, which changes how ParseBinds
                // shares binds.
                sql_ = "begin " + sql_ + "; end;";
            }
        }
    }

    // U'...' came with release 10.1.
    bool replaceLiterals = Env()->ReplaceNLiterals && SvcCtx && SvcCtx->Agreed().TTCLevel >= 9;
    if (replaceLiterals || sql_.find(':') != std::string::npos) ParseBinds(replaceLiterals);

    if ((type_ >= StmtSelect && type_ <= StmtInsert) || type_ == StmtMerge) {
        // Only queries and DML lose a closing semicolon; a block needs the one behind its "end".
        size_t last = sql_.find_last_not_of(' ');
        if (last != std::string::npos && sql_[last] == ';') sql_[last] = ' ';
    }
}

// Finds the binds, and rewrites what the server doesn't take as it stands.
void TNetStmt::ParseBinds(bool replaceLiterals) {
    std::string_view lexem;
    int code;
    TOraParser parser(sql_);
    parser.OmitComment = true;
    bool anyQuoted = false, anyLiteral = false;
    std::vector<TItem> items;
    std::unordered_map<std::string, TNetParam*> names;
    size_t nationalPrefix = NoBind;  // where an "N" stands that ends right here
    while ((code = parser.GetNext(lexem)) != lcEnd) {
        size_t end = size_t(parser.GetCurrPos());
        // Taken and reset with each lexem, so an N counts only for the lexem right after it.
        size_t prefix = std::exchange(nationalPrefix, NoBind);
        if (code == scColon) {
            size_t start = end - 1;
            if (!IsName(parser.GetNext(lexem))) {
                // A colon without a name is no bind. What follows goes back, to be looked at for
                // itself.
                parser.Back();
                continue;
            }
            bool quoted = lexem.starts_with('"');
            anyQuoted |= quoted && IsPlSql();
            // Places are noted even for unquoted names, for if one name is quoted, all binds are
            // renamed. The index is that of the bind pushed below.
            if (IsPlSql()) items.push_back({start, size_t(parser.GetCurrPos()), bindsByPosition_.size()});
            TNetParam*& first = names[AsciiUpper(lexem)];
            TNetParam* bind = first;
            // SQL has a bind for each place, a block one for each name, whatever its case. With
            // ":a" and ":A", SQL gets two entries in binds_, a block one; bindNames_ has one and
            // bindsByPosition_ two in both cases.
            if (!first || !IsPlSql()) {
                binds_.push_back(std::make_unique<TNetParam>(this, std::string(lexem)));
                bind = binds_.back().get();
                if (!first) bindNames_.push_back(first = bind);
            }
            bindsByPosition_.push_back(bind);
        } else if (code == lcString && prefix != NoBind && sql_[prefix + 1] == '\'') {
            // The N must touch its quote; the item reaches from the N to behind the closing quote.
            items.push_back({prefix, end, NoBind});
            anyLiteral = true;
        } else if (code == lcIdent && replaceLiterals && SameText(lexem, "N")) {
            nationalPrefix = end - 1;
        } else if (code >= kwAll && (SameText(lexem, "CREATE") || SameText(lexem, "TRIGGER"))) {
            break;  // what looks like binds there belongs to the trigger
        }
    }

    if (anyQuoted || anyLiteral) {
        std::string text;
        size_t done = 0;
        // The items stand in the order of the text, so what lies between them can be copied in one
        // pass.
        for (const TItem& item : items) {
            text.append(sql_, done, item.Start - done);
            if (item.Bind == NoBind) {
                // N'abc' is 6 long: the content starts 2 behind Start and has 6 - 3 = 3
                // characters.
                text += UnicodeLiteral(std::string_view(sql_).substr(item.Start + 2, item.End - item.Start - 3));
            } else if (anyQuoted) {
                // All places of a name get the number of their shared bind: :"x" := :b + :"x"
                // becomes :p1 := :p2 + :p1.
                size_t index = 0;
                while (binds_[index].get() != bindsByPosition_[item.Bind]) ++index;
                text += Format(":p%d", index + 1);
            } else {
                text.append(sql_, item.Start, item.End - item.Start);
            }
            done = item.End;
        }
        sql_ = text.append(sql_, done);
    }
}

}  // namespace lumaris
