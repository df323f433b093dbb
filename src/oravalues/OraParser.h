// The Oracle dialect of the SQL lexer, and the lexer of connect descriptors.
#pragma once

#include "base/SqlParser.h"

namespace lumaris {

enum TOraKeyword : int {
    kwDeclare = 108,
    kwAlter = 1000,
    kwBody = 1001,
    kwConnect = 1002,
    kwCreate = 1003,
    kwDefine = 1004,
    kwDisconnect = 1005,
    kwDrop = 1006,
    kwEditionable = 1007,
    kwExec = 1008,
    kwExit = 1009,
    kwExplain = 1010,
    kwFunction = 1011,
    kwJava = 1012,
    kwMerge = 1013,
    kwNonEditionable = 1014,
    kwPackage = 1015,
    kwPartition = 1016,
    kwPause = 1017,
    kwProcedure = 1018,
    kwPrompt = 1019,
    kwQuit = 1020,
    kwRem = 1021,
    kwRemark = 1022,
    kwReplace = 1023,
    kwStart = 1024,
    kwTrigger = 1025,
    kwType = 1026,
    kwUndefine = 1027,
    kwWrapped = 1029,
    kwAccept = 1030,
    kwGrant = 1031,
    kwRevoke = 1032,
    kwSource = 1033,
    kwResource = 1034,
    kwClass = 1035
};

// Reads q'[it's]' as one string. The encoded body behind the WRAPPED of a CREATE
// statement is one string too: up to and with a line that holds only "/", or to the end.
class TOraParser : public TSQLParser {
public:
    explicit TOraParser(std::string_view text);

    // False also between WRAPPED and its body.
    bool IsNonStringCode(int code) const override;
    bool DialectFlag() const override { return true; }
    bool IsFunctionOrConst(std::string_view text) const override;
    bool IsQuasiColumn(std::string_view text) const override { return text == "ROWID"; }

protected:
    int ReadLexem() override;

private:
    bool creates_ = false;    // a CREATE was read
    int64_t bodyStart_ = -1;  // behind the last WRAPPED
};

// Names, values and brackets of (DESCRIPTION=(ADDRESS=(HOST=h)...)); "#" starts a comment.
class TTNSParser : public TParser {
public:
    using TParser::TParser;

protected:
    bool IsInlineComment() override { return CharAt(Position()) == '#'; }
};

}  // namespace lumaris
