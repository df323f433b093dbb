#include "oravalues/OraParser.h"

namespace lumaris {

namespace {

const TLexemList& OraKeywords() {
    // clang-format off
    static const TLexemList list(SqlKeywords(), {
        {"DECLARE", kwDeclare}, {"ALTER", kwAlter}, {"BODY", kwBody}, {"CONNECT", kwConnect}, {"CREATE", kwCreate},
        {"DEFINE", kwDefine}, {"DISCONNECT", kwDisconnect}, {"DROP", kwDrop}, {"EDITIONABLE", kwEditionable},
        {"EXEC", kwExec}, {"EXIT", kwExit}, {"EXPLAIN", kwExplain}, {"FUNCTION", kwFunction}, {"JAVA", kwJava},
        {"MERGE", kwMerge}, {"NONEDITIONABLE", kwNonEditionable}, {"PACKAGE", kwPackage}, {"PARTITION", kwPartition},
        {"PAUSE", kwPause}, {"PROCEDURE", kwProcedure}, {"PROMPT", kwPrompt}, {"QUIT", kwQuit}, {"REM", kwRem},
        {"REMARK", kwRemark}, {"REPLACE", kwReplace}, {"START", kwStart}, {"TRIGGER", kwTrigger}, {"TYPE", kwType},
        {"UNDEFINE", kwUndefine}, {"WRAPPED", kwWrapped}, {"ACCEPT", kwAccept}, {"GRANT", kwGrant},
        {"REVOKE", kwRevoke}, {"SOURCE", kwSource}, {"RESOURCE", kwResource}, {"CLASS", kwClass},
    });
    // clang-format on
    return list;
}

const TClauseList& OraClauses() {
    // 123 is a set operator without a word.
    static const TClauseList list{kwWhere, kwStart, kwConnect, kwGroup, kwHaving, kwUnion, 123,
                                  kwMinus, kwOrder, kwOffset,  kwFetch, kwFor,    kwExec};
    return list;
}

}  // namespace

TOraParser::TOraParser(std::string_view text) : TSQLParser(text) {
    Keywords = &OraKeywords();
    Clauses = &OraClauses();
    AlternativeQuoting = true;
}

bool TOraParser::IsNonStringCode(int code) const {
    return GetCurrPos() != bodyStart_ && TSQLParser::IsNonStringCode(code);
}

bool TOraParser::IsFunctionOrConst(std::string_view text) const {
    return TSQLParser::IsFunctionOrConst(text) || text == "SYSDATE" || text == "USER" || text == "UID";
}

int TOraParser::ReadLexem() {
    if (GetCurrPos() == 0) {
        creates_ = false;
        bodyStart_ = -1;
    }
    if (GetCurrPos() != bodyStart_) {
        int code = TSQLParser::ReadLexem();
        if (code == kwCreate) creates_ = true;
        if (code == kwWrapped && creates_) bodyStart_ = GetCurrPos();
        return code;
    }

    size_t start = Position();
    auto crossesLine = [this] {  // skips blanks
        int64_t line = CurrLine();
        while (!AtEnd() && uint8_t(CharAt(Position())) <= ' ') Advance();
        return CurrLine() != line;
    };
    while (!AtEnd()) {
        bool lineBegins = crossesLine();
        if (AtEnd()) break;
        bool slash = lineBegins && CharAt(Position()) == '/';
        Advance();
        if (slash && crossesLine()) break;
    }
    return Cut(start, Position(), lcString);
}

}  // namespace lumaris
