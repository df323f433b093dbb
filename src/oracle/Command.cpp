/*
 * Takes a statement from its text to a prepared cursor and back, and chooses the field types of
 * its columns. ParseSQL turns the text into parameters; Prepare then joins the connection's
 * current session, gives the text to the cursor and learns the statement's type, on which binding,
 * committing and fetching later depend. The state is kept in the cursor, so it changes with
 * SetCursor, which swaps the command's own cursor for a given one. Unprepare ends a statement and
 * has to come before a change of connection.
 */
#include "oracle/Command.h"

#include <algorithm>
#include <unordered_map>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/DatabaseTypes.h"
#include "oracle/OraSQLInfo.h"
#include "oravalues/OraParser.h"

namespace lumaris {

namespace {

// "10,4" gives precision 10 and scale 4. Without a comma the whole text is the precision and the
// scale is 0, so "10" gives 10 and 0.
TNumberLimits::TPair ParsePrecisionScale(std::string_view text) {
    size_t comma = text.find(',');
    TNumberLimits::TPair pair{int32_t(ToInt64(text.substr(0, comma))), 0};
    if (comma != text.npos) pair.Scale = int32_t(ToInt64(text.substr(comma + 1)));
    return pair;
}

// Opening brackets are skipped, so "(select ..." is recognized by its SELECT; comments before the
// word don't count either.
int FirstWord(std::string_view text) {
    TOraParser parser(text);
    parser.OmitComment = true;
    int code;
    do code = parser.GetNextCode();
    while (code == scOpenBracket);
    return code;
}

// Judges by the first word alone, without the server. A WITH counts as a query; blocks, MERGE and
// DDL are qtUnknown here, and PrepareText finds out more about them.
TParsedSQLType StatementType(std::string_view text) {
    switch (FirstWord(text)) {
        case kwDelete: return qtDelete;
        case kwInsert: return qtInsert;
        case kwUpdate: return qtUpdate;
        case kwSelect:
        case kwWith: return qtSelect;
        default: return qtUnknown;
    }
}

}  // namespace

// The result tells the caller whether the number was one of these, so that it can go on looking
// elsewhere. A value of -1 hands the decision back to the connection's limit.
bool TNumberLimits::SetProp(int code, const TVariant& value) {
    switch (code) {
        case PropInt16: Int16 = value.AsInt32(); return true;
        case PropInt32: Int32 = value.AsInt32(); return true;
        case PropInt64: Int64 = value.AsInt32(); return true;
        case PropDouble: Double = value.AsInt32(); return true;
        case PropBCD: BCD = ParsePrecisionScale(value.AsText()); return true;
        case PropFMTBCD: FMTBCD = ParsePrecisionScale(value.AsText()); return true;
        default: return false;
    }
}

// ownCursor_ is declared before cursor_ and therefore exists when cursor_ is set from it. From
// here on cursor_ is never null, as SetCursor replaces null by the own cursor.
TOCICommand::TOCICommand() : ownCursor_(MakeRef<TOraCursor>()), cursor_(ownCursor_) { AutoCommit = true; }

TOCICommand::~TOCICommand() {
    if (GetCursorState() != csInactive) Unprepare();
}

// --- Statement ---

void TOCICommand::SetConnection(TQVConnection* connection) {
    if (connection == GetConnection()) return;
    // This has to happen while oraConnection_ and svcCtx_ still belong to the statement that is
    // let go.
    if (GetCursorState() != csInactive) Unprepare();
    TQVCommand::SetConnection(connection);
    // The cast isn't checked: the connection must be a TOCIConnection, or null to detach the
    // command.
    oraConnection_ = static_cast<TOCIConnection*>(connection);
}

// Tells a command without a connection from one whose connection has no live session. It takes
// over a session only when the command has none yet; exchanging an ended one is the work of
// CurrentSvcCtx.
void TOCICommand::CheckSession() {
    if (!oraConnection_) throw EError("Session is not defined");
    // A shared session may have ended with the connection that it belongs to.
    TSvcCtxRef svcCtx = oraConnection_->SvcCtx();
    if (!oraConnection_->GetConnected() || !svcCtx || !svcCtx->Handle()) throw EError("Session is not connected");
    if (!svcCtx_) svcCtx_ = std::move(svcCtx);  // another thread may disconnect before it is asked for again
}

void TOCICommand::CheckActive() const {
    if (GetCursorState() == csInactive) throw EError("Cursor must be opened");
    // After a new logon the cursor may still hold the former session while the command has the new
    // one. Comparing the two keeps a call from mixing the handles of both.
    if (cursor_->GetSvcCtx() != svcCtx_ || !svcCtx_->Handle()) throw EError("Session is not connected");
}

// Exchanges the session when the connection no longer counts it as its own. If the connection has
// none to offer, the old one stays, so callers get the last known session and not null.
const TSvcCtxRef& TOCICommand::CurrentSvcCtx() {
    if (oraConnection_ && !oraConnection_->IsSession(svcCtx_)) {
        if (TSvcCtxRef current = oraConnection_->SvcCtx()) svcCtx_ = std::move(current);
    }
    return svcCtx_;
}

// Execute calls this before every run, so it must cost little when the statement is prepared
// already: it then returns after the checks.
void TOCICommand::Prepare() {
    CheckSession();
    if (GetCursorState() != csInactive) {
        // A cursor that was given to the command is left alone whatever its session; only the own
        // cursor is prepared again after a new logon.
        if (!IsOwnCursor() || cursor_->GetSvcCtx() == oraConnection_->SvcCtx()) return;
        Unprepare();  // it belongs to a session that has ended
    }
    // CheckSession keeps a session that is already set, so the step to the new one is made here,
    // before the cursor is initialized with it.
    CurrentSvcCtx();
    cursor_->Init(svcCtx_);
    rowsProcessed_ = fetchedRows_ = 0;
    errorOffset_ = 0;
    // Bind handles belong to the former statement handle. Forgetting them makes BindParams bind
    // each parameter to the new one.
    for (size_t i = 0; i < Params().Count(); ++i) Param(i).ForgetBind();
    text_ = TStatementText(GetSQL());
    PrepareText();
    // Only the direct protocol does without the semicolon by itself.
    if (!svcCtx_->Home.IsDirect() && text_.Text().ends_with(';') && ReadsOrWritesRows()) {
        std::string_view sql = TrimRight(GetSQL());
        // Only the first PrepareText tells the type. A block needs its last semicolon and keeps
        // it, while "delete from t;" is prepared a second time as "delete from t".
        text_ = TStatementText(sql.substr(0, sql.size() - 1));
        PrepareText();
    }
    // Comes last, so that the base class is told only when the server's interface has accepted the
    // text.
    TQVCommand::Prepare();
}

void TOCICommand::Reparse() {
    // With nothing prepared, or after a new logon, there is no usable statement handle to parse
    // on, and the full Prepare is needed. The state is asked first because an inactive command may
    // have no connection.
    if (GetCursorState() == csInactive || ownCursor_->GetSvcCtx() != oraConnection_->SvcCtx()) return Prepare();
    CheckSession();
    // Otherwise PrepareText would prepare the text on a cursor that somebody else gave to the
    // command.
    SetCursor(nullptr);
    for (size_t i = 0; i < Params().Count(); ++i) Param(i).ForgetBind();
    PrepareText();
    TQVCommand::Prepare();
}

void TOCICommand::PrepareText() {
    // Every parse gets another number, which makes DescriptionNumber differ even if the columns
    // look the same.
    ++parseNumber_;
    {
        auto lock = svcCtx_->Lock();
        // The cache is used only if both the command and its connection ask for it.
        Check(cursor_->Prepare(text_.Text(), StatementCache && oraConnection_->StatementCache));
    }
    switch (StmtAttr(oci::AttrStmtType)) {
        case oci::StmtSelect: sqlType_ = SqlSelect; break;
        case oci::StmtUpdate: sqlType_ = SqlUpdate; break;
        case oci::StmtDelete: sqlType_ = SqlDelete; break;
        case oci::StmtInsert: sqlType_ = SqlInsert; break;
        case oci::StmtBegin:
        case oci::StmtDeclare: sqlType_ = SqlBlock; break;
        case oci::StmtUnbound14:
        case oci::StmtUnbound15: sqlType_ = SqlUnbound; break;
        case oci::StmtMerge: sqlType_ = SqlMerge; break;
        // Other statements, such as DDL, stay unknown until Run asks for the function code after
        // the execution.
        default: sqlType_ = SqlUnknown;
    }
}

void TOCICommand::Unprepare() {
    // Goes first, while the statement that brought the results still exists.
    FreeImplicitResults();
    for (size_t i = 0; i < Params().Count(); ++i) Param(i).ForgetBind();
    // A cursor that was given is only let go, not freed; what is freed next is the command's own.
    SetCursor(nullptr);
    ownCursor_->FreeCursor();
    sqlType_ = SqlUnknown;
    TQVCommand::Unprepare();
}

void TOCICommand::SetCursor(TRef<TOraCursor> cursor) {
    if (!cursor) cursor = ownCursor_;
    if (cursor == cursor_) return;
    cursor_ = std::move(cursor);
    // The count belongs to the former cursor. With 0, GetRowsProcessed falls back to the number
    // from the last execution.
    fetchedRows_ = 0;
}

// Searches behind the current cursor only and doesn't go round. With A, B and C, of which B can't
// be fetched from, the call gives C when A is current and nothing when C is.
TRef<TOraCursor> TOCICommand::NextCursor() {
    std::vector<TRef<TOraCursor>> cursors = implicitResults_;
    for (size_t i = 0; i < Params().Count(); ++i) {
        if (Param(i).GetDataType() == fdtCursor)
            cursors.emplace_back(static_cast<TOraCursor*>(Param(i).GetItemObject(0).Get()));
    }
    // The own cursor isn't in the list, so from there the search starts at the first entry.
    auto current = std::find(cursors.begin(), cursors.end(), cursor_);
    auto start = current == cursors.end() ? cursors.begin() : current + 1;
    auto next = std::find_if(start, cursors.end(), [](auto& cursor) { return cursor && cursor->CanFetch(); });
    return next == cursors.end() ? nullptr : *next;
}

// A query counts as soon as it is prepared. A given cursor has no type of its own here and counts
// once it is executed.
bool TOCICommand::RowsReturn() const {
    return sqlType_ == SqlSelect || (!IsOwnCursor() && GetCursorState() >= csExecuted);
}

bool TOCICommand::IsBlock() const {
    if (sqlType_ != SqlUnknown) return sqlType_ == SqlBlock;
    // Before the statement is prepared, and for types that stay unknown, the first word has to
    // decide.
    int word = FirstWord(GetSQL());
    return word == kwBegin || word == kwDeclare;
}

// The direct protocol compares what the server tells with every run. Of what a client library
// tells the number is a checksum.
uint32_t TOCICommand::DescriptionNumber() {
    if (!IsOwnCursor()) return 0;
    if (svcCtx_->Home.IsDirect()) return StmtAttr(oci::AttrDescriptionNumber);
    // Starting from the parse number, and not from a constant, separates two parses whose columns
    // are alike.
    uint32_t number = parseNumber_;
    auto lock = svcCtx_->Lock();
    const uint32_t count = StmtAttr(oci::AttrParamCount);
    // Columns are counted from 1 here, hence the inclusive end.
    for (uint32_t position = 1; position <= count; ++position) {
        const auto column = svcCtx_->GetItem(cursor_->GetOCIStmt(), oci::HandleStmt, position);
        // The multiplication comes before the exclusive or and wraps at 32 bits. From 1 and a part
        // of 2 follows 16777619 ^ 2 = 16777617. Since each step uses the one before, the order of
        // the columns matters too.
        auto add = [&](uint32_t part) { number = number * 16777619 ^ part; };
        for (oci::TAttribute part : {oci::AttrDataType, oci::AttrDataSize, oci::AttrPrecision, oci::AttrScale})
            add(svcCtx_->GetAttr(column.get(), oci::DescriptorParam, part));
        for (char letter : svcCtx_->GetTextAttr(column.get(), oci::DescriptorParam, oci::AttrName))
            add(uint8_t(letter));
    }
    // 0 is kept for "can't tell", so a checksum that happens to be 0 becomes 1.
    return std::max(number, 1u);
}

// They belong to the statement that brought them: nobody may read them after it.
void TOCICommand::FreeImplicitResults() {
    for (auto& cursor : implicitResults_) {
        cursor->FreeCursor();
        // Somebody may still hold a reference to the cursor. The state tells them that there is
        // nothing left to read.
        cursor->State = csInactive;
    }
    implicitResults_.clear();
}

void TOCICommand::BreakExec() {
    // Takes no session lock, because the thread whose call is to be broken holds it until that
    // call returns.
    if (GetCursorState() != csInactive) oraConnection_->BreakExec();
}

void TOCICommand::Fail(int32_t status) { oraConnection_->ProcessError(*svcCtx_, status); }

uint32_t TOCICommand::StmtAttr(oci::TAttribute attribute) {
    // An attribute may be narrower than 32 bits and then fill only a part of the value; the rest
    // must be 0 already.
    uint32_t value = 0;
    Check(svcCtx_->API.OCIAttrGet1(cursor_->GetOCIStmt(), oci::HandleStmt, &value, nullptr, attribute,
                                   svcCtx_->ErrorHandle()));
    return value;
}

// --- The text's parameters ---

// Finds ":name" and "?". The latter become ":p1", ":p2"... in the text for the server. A
// name that is used twice gives one parameter.
std::string TOCICommand::ParseSQL(std::string_view text, TParamDescs* params, std::string_view renamePrefix) {
    if (!renamePrefix.empty()) return TQVCommand::ParseSQL(text, params, renamePrefix);
    paramsInfo_.clear();
    ParsedSQLType = StatementType(text);
    // The statement's type is set above even if nobody wants the parameters.
    if (!ScanParams || !params) return std::string(text);
    params->Clear();
    if (text.find(':') == text.npos && text.find('?') == text.npos) return std::string(text);

    struct TMarker {
        size_t Position;
        std::string Name;
        bool MayBeFilled;
    };  // no name: a "?"
    std::vector<TMarker> markers;
    std::unordered_map<std::string, bool> names;  // in upper case: has its parameter
    TOraParser parser(text);
    parser.OmitComment = true;
    std::string_view lexem;
    bool returns = false, fills = false;
    for (int code; (code = parser.GetNext(lexem)) != lcEnd;) {
        // The body of a trigger has ":new" and ":old", which are no parameters.
        if (code == kwCreate || code == kwTrigger) break;
        if (code == kwReturning) returns = true;
        // INTO counts only behind RETURNING, so the one of "insert into" doesn't. Once set, the
        // mark holds for the markers up to the end of the text.
        if ((returns && code == kwInto) || (parser.GetPrevPos() == 0 && SameText(lexem, "CALL"))) fills = true;
        if (code == scQuestion) {
            // The parser stands behind the "?" here; the replacement below needs the place of the
            // character itself.
            markers.push_back({size_t(parser.GetCurrPos()) - 1, {}, fills});
        } else if (code == scColon) {
            // Keywords are allowed as names: ":date" is a parameter like any other.
            code = parser.GetNextWithoutKeywords(lexem);
            if (code == lcIdent || code == lcNumber) {
                markers.push_back({size_t(parser.GetCurrPos()), std::string(lexem), fills});
                names[AsciiUpper(lexem)] = false;
            } else {
                // What follows the colon is no name. It goes back to be read as an ordinary lexem
                // in the next round.
                parser.Back();
            }
        }
    }

    std::string result;
    size_t done = 0;
    int number = 0;
    for (TMarker& marker : markers) {
        if (marker.Name.empty()) {
            // All names were collected first, so a number that is taken anywhere in the text is
            // passed over: "a = ? and b = :p1" becomes "a = :p2 and b = :p1".
            do marker.Name = Format("p%d", ++number);
            while (names.contains(AsciiUpper(marker.Name)));
            result.append(text, done, marker.Position - done).append(":").append(marker.Name);
            done = marker.Position + 1;
        } else if (std::exchange(names[AsciiUpper(marker.Name)], true)) {
            // The name already has its parameter. The keys are in upper case, so ":id" and ":ID"
            // are one.
            continue;
        }
        AddParam()->SetName(marker.Name);
    }
    // Needs a second pass: a name may occur first in a condition and again behind INTO, and one
    // such place is enough to mark the parameter.
    for (const TMarker& marker : markers)
        if (marker.MayBeFilled) static_cast<TOraParamDesc&>(params->ParamByName(marker.Name)).mayBeFilled_ = true;
    // Only "?" moves the copied position on, so a text with nothing but named parameters is
    // returned unchanged.
    return result.append(text.substr(done));
}

void TOCICommand::ParseSQLType() { ParsedSQLType = StatementType(GetSQL()); }

std::unique_ptr<TSQLParser> TOCICommand::CreateParser(std::string_view text) const {
    return std::make_unique<TOraParser>(text);
}
const TSQLInfo& TOCICommand::GetSQLInfo() const { return TOCISQLInfo::Instance(); }
const TConverterManager& TOCICommand::GetConverterManager() const { return TOraConverterManager::Instance(); }

// --- Properties ---

void TOCICommand::SetProp(int code, const TVariant& value) {
    if (Limits.SetProp(code, value)) return;
    switch (code) {
        case PropAllAsText: AllAsText = value.AsBool(); break;
        // Goes to the own cursor even while another one is current. Negative numbers count as 0.
        case PropPrefetchRows: ownCursor_->SetPrefetchRows(uint32_t(std::max(value.AsInt32(), 0))); break;
        case PropCallTimeout: CallTimeout = value.AsInt32(); break;
        case PropOption1054: break;
        case PropLobsInMemory: LobsInMemory = value.AsBool(); break;
        case PropScrollable: Scrollable = value.AsBool(); break;
        case PropKeepRowId: KeepRowId = value.AsBool(); break;
        case PropRawAsText: RawAsText = value.AsBool(); break;
        case PropNumbersAsText: NumbersAsText = value.AsBool(); break;
        case PropTemporaryLobs: TemporaryLobs = value.AsBool(); break;
        case PropStatementCache: StatementCache = value.AsBool(); break;
        case PropOnlyIntegers: OnlyIntegers = value.AsBool(); break;
        case PropNamedNotation: NamedNotation = value.AsBool(); break;
        case PropLobPrefetchSize: LobPrefetchSize = value.AsInt32(); break;
        default: TQVCommand::SetProp(code, value);
    }
}

TVariant TOCICommand::GetProp(int code) {
    switch (code) {
        case PropSQLType: return sqlType_;
        case PropFetchedRows: return GetRowsProcessed();
        case PropAllAsText: return AllAsText;
        case PropCallTimeout: return CallTimeout;
        case PropErrorOffset: return GetErrorOffset();
        case PropLobsInMemory: return LobsInMemory;
        case PropKeepRowId: return KeepRowId;
        case PropRawAsText: return RawAsText;
        case PropNumbersAsText: return NumbersAsText;
        case PropTemporaryLobs: return TemporaryLobs;
        case PropNamedNotation: return NamedNotation;
        case PropLobPrefetchSize: return LobPrefetchSize;
        default: return TQVCommand::GetProp(code);
    }
}

// --- Field types ---

uint16_t TOCICommand::GetDefaultFieldType(uint16_t dbType, int32_t length, int32_t scale, bool longStrings) const {
    const TOCIConnection& connection = *oraConnection_;
    const uint16_t text = connection.UseUnicode ? fdtWideString : fdtString;
    const uint16_t memo = connection.UseUnicode ? fdtWideMemo : fdtMemo;
    switch (dbType) {
        case dbtChar:
        case dbtVarchar2:
        case dbtNChar:
        // With 255 as the limit, a VARCHAR2(300) becomes a memo field unless longStrings is set.
        case dbtNVarchar2: return !longStrings && length > 255 ? memo : text;
        case dbtNumber: break;
        case dbtFloat:
        case dbtBinaryFloat:
        case dbtBinaryDouble: return fdtFloat;
        case dbtDate: return AllAsText ? text : uint16_t(fdtDateTime);
        case dbtTimeStamp: return AllAsText || connection.TimeStampsAsText ? text : uint16_t(fdtTimeStamp);
        case dbtTimeStampTZ: return AllAsText || connection.TimeStampsAsText ? text : uint16_t(fdtTimeStampTZ);
        case dbtTimeStampLTZ: return AllAsText || connection.TimeStampsAsText ? text : uint16_t(fdtTimeStampLTZ);
        case dbtIntervalYM: return AllAsText || connection.IntervalsAsText ? text : uint16_t(fdtIntervalYM);
        case dbtIntervalDS: return AllAsText || connection.IntervalsAsText ? text : uint16_t(fdtIntervalDS);
        case dbtBlob: return fdtOraBlob;
        case dbtClob:
        case dbtNClob: return connection.UseUnicode && connection.UnicodeLobs ? fdtWideOraClob : fdtOraClob;
        case dbtBFile:
        case dbtCFile:
        case dbtObject:
        case dbtReference:
        case dbtXML:
        case dbtAnyData:
        case dbtLabel:
        case dbtUndefined: return TOraConverterManager::GetSubDataType(dbType);
        case dbtLong: return memo;
        case dbtRaw: return AllAsText || RawAsText ? text : uint16_t(fdtVarBytes);
        case dbtLongRaw: return fdtBlob;
        case dbtRowId:
        case dbtURowId: return text;
        case dbtCursor: return fdtCursor;
        case dbtBoolean: return fdtBoolean;
        default: throw EError("Data type is not supported");
    }

    // Only NUMBER gets this far; for it, length is the number of digits.
    if (AllAsText || NumbersAsText) return text;
    auto limit = [&](int32_t TNumberLimits::*member) {
        // The command's limit counts unless it is -1; then the connection's does.
        return Limits.*member != -1 ? Limits.*member : connection.Limits.*member;
    };
    auto fits = [&](TNumberLimits::TPair TNumberLimits::*member) {
        const auto& pair = (Limits.*member).Precision != -1 ? Limits.*member : connection.Limits.*member;
        // With a limit of "14,4" a NUMBER(10,2) fits, but a NUMBER(10,5) doesn't because of its
        // scale. A negative scale never fits.
        return scale >= 0 && length <= pair.Precision && scale <= pair.Scale;
    };
    const bool decimals = !OnlyIntegers;
    if (scale == 0 && (OnlyIntegers || connection.EnableIntegers)) {
        int32_t int64Digits = limit(&TNumberLimits::Int64);
        // Any number of 18 digits fits into 64 bits, while some of 19 digits don't.
        if (int64Digits == 0 && connection.EnableInt64) int64Digits = 18;
        // Goes from the narrowest type to the widest. With limits of 4 and 9 digits, a NUMBER(5)
        // fails the first test and becomes fdtInt32.
        if (length <= limit(&TNumberLimits::Int16)) return fdtInt16;
        if (length <= limit(&TNumberLimits::Int32)) return fdtInt32;
        if (length <= int64Digits) return fdtInt64;
    }
    if (decimals && (NumbersAsBCD || connection.NumbersAsBCD) && fits(&TNumberLimits::BCD)) return fdtBCD;
    // Looks at the digits alone, not at the scale. It stands between the two decimal types: BCD
    // wins over a double, and a double wins over FMTBCD.
    if (length <= limit(&TNumberLimits::Double)) return fdtFloat;
    if (decimals && (NumbersAsFMTBCD || connection.NumbersAsFMTBCD) && fits(&TNumberLimits::FMTBCD)) return fdtFMTBCD;
    // What fits no limit ends here. With OnlyIntegers that is always a double.
    return decimals && connection.EnableNumbers ? uint16_t(fdtNumber) : uint16_t(fdtFloat);
}

}  // namespace lumaris
