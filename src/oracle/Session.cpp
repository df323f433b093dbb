// The connection's properties, the session's settings, and questions to the server.

#include <cstring>

#include "base/Text.h"
#include "oracle/ClientText.h"
#include "oracle/Connection.h"
#include "oracle/OraSQLInfo.h"
#include "oracle/RecordSet.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

namespace {

// Indexed by TNlsParam, so the order must be that of its enumerators. ApplyNlsParam sends these
// names, and ReadNlsParams compares them with what the server lists.
constexpr std::string_view NlsNames[] = {"NLS_DATE_LANGUAGE", "NLS_DATE_FORMAT", "NLS_NUMERIC_CHARACTERS",
                                         "NLS_TIMESTAMP_FORMAT", "NLS_TIMESTAMP_TZ_FORMAT"};

// Sets `param` only when it returns true; for other codes the caller's variable stays as it was.
bool IsNlsProp(int code, TNlsParam& param) {
    using enum TOCIConnection::TProp;
    switch (code) {
        case PropDateFormat: param = nlsDateFormat; return true;
        case PropDateLanguage: param = nlsDateLanguage; return true;
        case PropTimeStampFormat: param = nlsTimeStampFormat; return true;
        case PropTimeStampTZFormat: param = nlsTimeStampTZFormat; return true;
        case PropNumericCharacters: param = nlsNumericCharacters; return true;
        default: return false;
    }
}

// The primary key's columns, else those of the first unique index.
constexpr std::string_view KeyListBlock = R"(DECLARE
  OLD_INDEX_OWNER VARCHAR2(128) := NULL;
  OLD_INDEX_NAME VARCHAR2(128) := NULL;
BEGIN
  :KEY_LIST := NULL;
  IF :TABLE_OWNER IS NULL THEN
    :TABLE_OWNER := SYS_CONTEXT ('USERENV', 'CURRENT_SCHEMA');
  END IF;
  FOR cc IN (
    SELECT
      cc.COLUMN_NAME
    FROM
      ALL_CONSTRAINTS c, ALL_CONS_COLUMNS cc
    WHERE
      c.OWNER = :TABLE_OWNER AND
      c.TABLE_NAME = :TABLE_NAME AND
      c.CONSTRAINT_TYPE = 'P' AND
      c.OWNER = cc.OWNER AND
      c.CONSTRAINT_NAME = cc.CONSTRAINT_NAME
    ORDER BY cc.POSITION
  )
  LOOP
    IF :KEY_LIST IS NULL THEN
      :KEY_LIST :=  cc.COLUMN_NAME;
    ELSE
      :KEY_LIST := :KEY_LIST || ';' || cc.COLUMN_NAME;
    END IF;
  END LOOP;
  IF :KEY_LIST IS NOT NULL THEN
    RETURN;
  END IF;
  FOR ic IN (
    SELECT
      ic.INDEX_OWNER,
      ic.INDEX_NAME,
      ic.COLUMN_NAME
    FROM
      ALL_INDEXES i, ALL_IND_COLUMNS ic
    WHERE
      i.TABLE_OWNER = :TABLE_OWNER AND
      i.TABLE_NAME = :TABLE_NAME AND
      i.UNIQUENESS = 'UNIQUE' AND
      i.OWNER = ic.INDEX_OWNER AND
      i.INDEX_NAME = ic.INDEX_NAME
    ORDER BY DECODE(IC.INDEX_OWNER, :TABLE_OWNER, 1, 'PUBLIC', 2, 3),
             IC.INDEX_OWNER, IC.TABLE_OWNER, IC.TABLE_NAME, IC.INDEX_NAME, IC.COLUMN_POSITION
  )
  LOOP
    IF (OLD_INDEX_OWNER IS NULL) AND (OLD_INDEX_NAME IS NULL) THEN
      :KEY_LIST := ic.COLUMN_NAME;
    ELSE
      IF (OLD_INDEX_OWNER != ic.INDEX_OWNER) OR (OLD_INDEX_NAME != ic.INDEX_NAME) THEN
        EXIT;
      END IF;
      :KEY_LIST := :KEY_LIST || ';' || ic.COLUMN_NAME;
    END IF;
    OLD_INDEX_OWNER := ic.INDEX_OWNER;
    OLD_INDEX_NAME := ic.INDEX_NAME;
  END LOOP;
END;)";

}  // namespace

// --- Properties ---

// Calls `use` with the member that the code stands for; false for other codes.
template <class TSelf, class TUse>
bool TOCIConnection::VisitOption(TSelf& self, int code, TUse use) {
    // The one table from codes to members, shared by SetProp, GetProp and Assign. `use` is
    // compiled for each member type that occurs here, so callers pass generic lambdas and tell
    // text, bool and numbers apart with if constexpr.
    switch (code) {
        case PropConnectionTimeout: use(self.ConnectionTimeout); break;
        case PropIPVersion: use(self.IPVersion); break;
        case PropUseUnicode: use(self.UseUnicode); break;
        case PropThreadSafety: use(self.ThreadSafety); break;
        case PropConnectMode: use(self.ConnectMode); break;
        case PropCharLength: use(self.CharLength); break;
        case PropEnableIntegers: use(self.EnableIntegers); break;
        case PropInternalName: use(self.InternalName); break;
        case PropCharsetName: use(self.CharsetName); break;
        case PropEnableNumbers: use(self.EnableNumbers); break;
        case PropKeepObjectTypes: use(self.KeepObjectTypes); break;
        case PropStatementCache: use(self.StatementCache); break;
        case PropStatementCacheSize: use(self.StatementCacheSize); break;
        case PropHomeName: use(self.HomeName); break;
        case PropDirect: use(self.Direct); break;
        case PropClientIdentifier: use(self.ClientIdentifier); break;
        case PropOptimizerMode: use(self.OptimizerMode); break;
        case PropOldInterface: use(self.OldInterface); break;
        case PropSchema: use(self.Schema); break;
        case PropTimeStampsAsText: use(self.TimeStampsAsText); break;
        case PropIntervalsAsText: use(self.IntervalsAsText); break;
        case PropEnableInt64: use(self.EnableInt64); break;
        case PropUnicodeEnvironment: use(self.UnicodeEnvironment); break;
        case PropUnicodeLobs: use(self.UnicodeLobs); break;
        case PropWideIsNational: use(self.WideIsNational); break;
        case PropSubscriptionPort: use(self.SubscriptionPort); break;
        case PropSSLWalletPath: use(self.SSLOptions.WalletPath); break;
        case PropSSLServerCertDN: use(self.SSLOptions.ServerCertDN); break;
        default: return false;
    }
    return true;
}

// Tries the code as an NLS parameter, as a limit and as an option of VisitOption, in this order,
// and leaves the rest to the base class. An option that changes while connected also goes to the
// open session.
void TOCIConnection::SetProp(int code, const TVariant& value) {
    TNlsParam nls;
    if (IsNlsProp(code, nls)) return SetNlsParam(nls, value.AsText());
    if (Limits.SetProp(code, value)) return;
    TVariant before;
    bool changed = false;
    // Stores the value and keeps the former one in `before`. Enumerations and numbers go through
    // int32_t both ways, so that the same lambda can put the old value back.
    auto store = [&](const TVariant& value) {
        return VisitOption(*this, code, [&]<class T>(T& option) {
            T old = option;
            if constexpr (std::is_same_v<T, std::string>) option = value.AsText();
            else if constexpr (std::is_same_v<T, bool>) option = value.AsBool();
            else option = T(value.AsInt32());
            changed = option != old;
            if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, bool>) before = old;
            else before = int32_t(old);
        });
    };
    if (!store(value)) return TQVConnection::SetProp(code, value);
    // Setting the value that is already there sends nothing, and without a connection SetUpSession
    // or the next logon finds the new one in its member.
    if (!changed || !Connected) return;
    try {
        ApplyOption(code);
    } catch (...) {
        // When the connection has ended meanwhile, the new value stays for the next one.
        if (Connected) store(TVariant(before));  // the session goes on with what it had
        throw;
    }
}

// Brings a changed option to the open session. SetProp calls it after the member has its new
// value, which the methods called here read. Options without a case need no action at this point.
void TOCIConnection::ApplyOption(int code) {
    switch (code) {
        // These choose the client: an open session belongs to the old one.
        case PropHomeName:
        case PropDirect:
        case PropOldInterface:
        case PropUnicodeEnvironment:
        case PropSubscriptionPort: Disconnect(); break;
        // Empties what is known of the character set, so that the next GetCharset asks with the
        // new name.
        case PropCharsetName: Learn(SvcCtx(), charset_, {}); break;
        case PropStatementCacheSize: SetStatementCacheSize(); break;
        case PropClientIdentifier: SetClientIdentifier(); break;
        case PropOptimizerMode: SetOptimizerMode(); break;
        case PropSchema: SetCurrentSchema(Schema); break;
        default: break;
    }
}

// Maximum string size and NLS parameters have getters of their own; an NLS parameter that isn't
// known yet costs a query when connected. Other options come straight from their members,
// enumerations as int32_t.
TVariant TOCIConnection::GetProp(int code) {
    if (code == PropMaxStringSize) return GetMaxStringSize();
    TNlsParam nls;
    if (IsNlsProp(code, nls)) return GetNlsParam(nls);
    TVariant value;
    bool found = VisitOption(*this, code, [&]<class T>(const T& option) {
        if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, bool>) value = option;
        else value = int32_t(option);
    });
    return found ? value : TQVConnection::GetProp(code);
}

// REQUIRES that `other` is a TOCIConnection too. Options are written to the members directly and
// not through SetProp, so nothing is sent to a session that is open here.
void TOCIConnection::Assign(const TQVConnection& other) {
    TQVConnection::Assign(other);
    auto& source = static_cast<const TOCIConnection&>(other);
    for (int code :
         {PropIPVersion,      PropUseUnicode,       PropThreadSafety,     PropConnectMode,    PropCharLength,
          PropEnableIntegers, PropCharsetName,      PropEnableNumbers,    PropStatementCache, PropStatementCacheSize,
          PropHomeName,       PropDirect,           PropClientIdentifier, PropOptimizerMode,  PropOldInterface,
          PropSchema,         PropTimeStampsAsText, PropIntervalsAsText,  PropEnableInt64,    PropUnicodeLobs,
          PropWideIsNational}) {
        // Both visits get the same code and so reach the same member of the two connections. The
        // inner lambda is still compiled for every pair of types, and the if constexpr drops the
        // pairs that couldn't be assigned.
        VisitOption(source, code, [&]<class T>(const T& from) {
            VisitOption(*this, code, [&]<class U>(U& to) {
                if constexpr (std::is_same_v<T, U>) to = from;
            });
        });
    }
    ConnectionTimeout = source.ConnectionTimeout;
    ConnectionType = source.ConnectionType;
    Limits = source.Limits;
    // Copied before the lock is taken, so that nothing is asked of the source while this
    // connection's own state is locked.
    const auto nls = source.Known(source.nls_);
    std::lock_guard lock(state_);
    nls_ = nls;
}

// --- Settings of the session ---

void TOCIConnection::SetUpSession() {
    // Only sessions of a client library take this step; the settings below are plain statements
    // that go to both kinds.
    if (!svcCtx_->Home.IsDirect()) SetUpClientSession();
    ApplyNlsParams();
    SetOptimizerMode();
    if (!Schema.empty()) SetCurrentSchema(Schema);
}

// One that the server refuses doesn't keep the others out; its error is raised at the end.
void TOCIConnection::ApplyNlsParams() {
    std::exception_ptr error;
    const auto nls = Known(nls_);
    // The index is the TNlsParam itself. Values that were only read from a server lack SetByUser
    // and aren't sent to the next session.
    for (size_t i = 0; i < nls.size(); ++i) {
        try {
            if (nls[i].SetByUser) ApplyNlsParam(TNlsParam(i), nls[i].Value);
        } catch (const EError&) {
            // Keeps the first error only; later ones are dropped. Exceptions that are no EError
            // end the loop at once.
            if (!error) error = std::current_exception();
        }
    }
    if (error) std::rethrow_exception(error);
}

// Returns the context that it has checked, so that the caller goes on with this one and needn't
// fetch it a second time.
TSvcCtxRef TOCIConnection::CheckConnected() const {
    TSvcCtxRef svcCtx = SvcCtx();
    // A shared session may have ended with the connection that it belongs to.
    if (!Connected || !svcCtx || !svcCtx->Handle())
        throw EError("Operation is not allowed when the connection is closed");
    return svcCtx;
}

// The server comes first: a value that it refuses throws before anything is stored. An empty value
// sends nothing and clears SetByUser; the session keeps its setting, and the next GetNlsParam
// reads it from there.
void TOCIConnection::SetNlsParam(TNlsParam param, const std::string& value) {
    if (Known(nls_[param]).Value == value) return;
    if (Connected && !value.empty()) ApplyNlsParam(param, value);
    std::lock_guard lock(state_);
    nls_[param] = {value, !value.empty()};
}

// ALTER SESSION takes no bind variables, so the value has to stand in the text as a quoted
// literal.
void TOCIConnection::ApplyNlsParam(TNlsParam param, const std::string& value) {
    ExecuteInternalSQL("ALTER SESSION SET " + std::string(NlsNames[param]) + "=" + TSQLInfo::QuoteLiteral(value));
}

// A value that is missing brings in all the parameters with one query, so asking for the others
// afterwards costs no further call. Unconnected, the result may be empty.
std::string TOCIConnection::GetNlsParam(TNlsParam param) {
    std::string value = Known(nls_[param].Value);
    if (!value.empty() || !Connected) return value;
    ReadNlsParams();
    return Known(nls_[param].Value);
}

void TOCIConnection::ReadNlsParams() {
    // Taken before the query, so that Learn is told which session gave the answers.
    const TSvcCtxRef svcCtx = SvcCtx();
    TInternalRecordSet rows = OpenInternalRecordSet("SELECT PARAMETER, VALUE FROM nls_session_parameters");
    if (!rows) return;
    TFieldDesc& name = rows->FieldByName("PARAMETER");
    TFieldDesc& value = rows->FieldByName("VALUE");
    for (rows->GetNextRecord(); !rows->GetEof(); rows->GetNextRecord()) {
        std::string parameter = rows->GetFieldAsVariant(name, rows->CurrentRecord()).AsText();
        for (size_t i = 0; i < nls_.size(); ++i) {
            // Only the value is noted and SetByUser stays as it is: reading a setting doesn't make
            // it one that ApplyNlsParams sends.
            if (parameter == NlsNames[i])
                Learn(svcCtx, nls_[i].Value, rows->GetFieldAsVariant(value, rows->CurrentRecord()).AsText());
        }
    }
}

// The names are indexed by the enumerators of OptimizerMode. The default and values beyond the
// table send nothing.
void TOCIConnection::SetOptimizerMode() {
    constexpr const char* modes[] = {"",           "FIRST_ROWS_1000", "FIRST_ROWS_100", "FIRST_ROWS_10", "FIRST_ROWS_1",
                                     "FIRST_ROWS", "ALL_ROWS",        "CHOOSE",         "RULE"};
    uint8_t mode = OptimizerMode;
    if (mode == omDefault || mode >= std::size(modes)) return;
    // FIRST_ROWS_n came with Oracle 9. An 8.1 server that should get FIRST_ROWS_10 is sent plain
    // FIRST_ROWS instead.
    if (mode < omFirstRows && GetServerVersionNumber() < 9000) mode = omFirstRows;
    ExecuteInternalSQL(std::string("ALTER SESSION SET OPTIMIZER_MODE = ") + modes[mode]);
}

void TOCIConnection::SetClientIdentifier() {
    // Checked ahead of the version, so that such a value is refused whatever the server is.
    // Leading blanks don't hide the colon.
    if (TrimLeft(ClientIdentifier).starts_with(':')) {
        throw EError("The first character of the ClientIdentifier should not be ':'");
    }
    if (GetServerVersionNumber() < 9000) return;  // it has none
    TInternalCommand command = AcquireInternalCommand();
    // The identifier is bound and not written into the block, so quotes in it need no care.
    command->SetSQL("BEGIN DBMS_SESSION.SET_IDENTIFIER(:a); END;");
    command->Params()[0].SetDataType(fdtString);
    command->Params()[0].SetValue(ClientIdentifier);
    try {
        command->Execute();
    } catch (const EOraError& error) {
        // The block doesn't compile for a user without the right to run DBMS_SESSION. The error
        // keeps its code and gets a hint in front; other errors pass unchanged.
        if (error.ErrorCode() != oci::ErrorInvalidBlock) throw;
        throw EOraError(oci::ErrorInvalidBlock,
                        "Please execute GRANT EXECUTE ON DBMS_SESSION TO " + Username + " as SYS\r\r" + error.what());
    }
}

// What an empty Schema stands for: SetCurrentSchema sends it, and GetCachedSchema falls back on it
// for servers without a context.
std::string TOCIConnection::DefaultSchema() const {
    return ConnectMode == cmNormal || ConnectMode == cmSysASM ? Username : "SYS";
}

void TOCIConnection::SetCurrentSchema(const std::string& name) {
    CheckConnected();
    constexpr int unknownUser = 1435;
    constexpr const char* message = "Schema does not exist\n";
    const std::string schema = name.empty() ? DefaultSchema() : name;
    // The name goes into the statement unquoted, so only an identifier may pass. Anything else
    // gets the same error as a schema that the server doesn't know, without a call.
    if (!IsIdentifier(schema)) throw EOraError(unknownUser, message);
    try {
        ExecuteInternalSQL("ALTER SESSION SET CURRENT_SCHEMA = " + schema);
    } catch (const EOraError& error) {
        if (error.ErrorCode() != unknownUser) throw;
        throw EOraError(unknownUser, message);
    }
    // Stored as given and only after the server took it. An empty name stays empty although the
    // default was sent, so SetUpSession leaves the next session's schema alone.
    Schema = name;
    // Forgets the cached name; GetCachedSchema then asks the server for it.
    Learn(SvcCtx(), currentSchema_, {});
}

// --- Questions ---

// The text that a PL/SQL block assigns to its only parameter.
std::string TOCIConnection::QueryText(const std::string& block) {
    TInternalCommand command = AcquireInternalCommand();
    command->SetSQL(block);
    TParamDesc& result = command->Params()[0];
    result.SetDataType(fdtString);
    result.SetParamType(pdOutput);
    // An output parameter needs its room before the block runs; this is what the text may take.
    result.SetSize(4000);
    command->Execute();
    return result.GetValue().AsText();
}

// Something of the session's context. Servers before 8.1 have none: they get `formerly`.
std::string TOCIConnection::AskContext(const char* name, const std::string& formerly) {
    CheckConnected();
    // The fallback is normalized, so that callers get the name in the form in which the server
    // would store it.
    if (GetServerVersionNumber() < 8100) return TOCISQLInfo::Instance().NormalizeName(formerly, false, true);
    return QueryText(Format("begin  :Result := SYS_CONTEXT ('USERENV', '%s');end;", name));
}

// Asks once and keeps the answer until SetCurrentSchema empties it. GetKeyList may fill the same
// member as a by-product of its own block.
std::string TOCIConnection::GetCachedSchema() {
    std::string schema = Known(currentSchema_);
    if (!schema.empty()) return schema;
    const TSvcCtxRef svcCtx = SvcCtx();
    schema = AskContext("CURRENT_SCHEMA", Schema.empty() ? DefaultSchema() : Schema);
    Learn(svcCtx, currentSchema_, schema);
    return schema;
}

std::string TOCIConnection::GetCachedSessionUser() {
    std::string user = Known(sessionUser_);
    if (!user.empty()) return user;
    const TSvcCtxRef svcCtx = SvcCtx();
    user = AskContext("SESSION_USER", Username);
    Learn(svcCtx, sessionUser_, user);
    return user;
}

// Without a connection it returns what is known, which may be empty. Old-style environments ask a
// dictionary view first and come to OCIServerVersion only if that gives nothing.
std::string TOCIConnection::GetServerVersionFull() {
    std::string banner = Known(banner_);
    const TSvcCtxRef svcCtx = SvcCtx();
    if (!banner.empty() || !Connected || !svcCtx) return banner;
    if (svcCtx->Environment->OldStyle) {
        banner = QueryText(
            "begin select product || version into :x from sys.product_component_version "
            "where upper(product) like '%ORACLE%'; end;");
    }
    if (banner.empty()) {
        char16_t buffer[255] = {};
        bool unicode = svcCtx->Environment->Unicode;
        // The call wants bytes: 510 in a Unicode environment, where each of the 255 units takes
        // two, else 255.
        size_t size = unicode ? sizeof buffer : std::size(buffer);
        // Held to the end of the block, so that Check reads the error handle before another call
        // can use it.
        auto call = svcCtx->Lock();
        Check(*svcCtx, svcCtx->API.OCIServerVersion(svcCtx->Handle(), svcCtx->ErrorHandle(), buffer, uint32_t(size),
                                                    oci::HandleSvcCtx));
        banner = TextFromOCI(buffer, size, unicode);
        // The whole buffer was converted, so the text is cut at its first zero.
        banner.resize(strlen(banner.c_str()));
    }
    Learn(svcCtx, banner_, banner);
    return banner;
}

// The number with dots in the banner: "... Release 11.2.0.1.0 - 64bit Production".
std::string TOCIConnection::GetServerVersion() {
    std::string version = Known(version_);
    if (!version.empty()) return version;
    const TSvcCtxRef svcCtx = SvcCtx();
    std::string banner = GetServerVersionFull();
    size_t dot = banner.find('.');
    if (dot == banner.npos || !dot) return {};
    auto isDigit = [&](size_t i) { return banner[i] >= '0' && banner[i] <= '9'; };
    // Steps back from the first dot over one or two digits. In "Release 11.2.0.1.0 - 64bit" the
    // dot follows "11": start moves from the second 1 to the first, and the text up to the next
    // blank is "11.2.0.1.0". In "Release 9.2.0.1.0" a blank stands before the 9, so start stays on
    // it.
    size_t start = dot - 1;
    if (start && isDigit(start - 1)) --start;
    version = banner.substr(start, banner.find(' ', start) - start);
    Learn(svcCtx, version_, version);
    return version;
}

// Versions are compared as numbers in which 8.1 is 8100 and 10.2 is 10200.
uint16_t TOCIConnection::GetServerVersionNumber() { return VersionTextToNumber(GetServerVersion()); }

// Asks once for the id and the character lengths and remembers the result, even the default one
// after an error, so that a failing question isn't repeated for each caller.
TOCIConnection::TCharset TOCIConnection::GetCharset() {
    const TSvcCtxRef svcCtx = CheckConnected();
    if (const auto known = Known(charset_)) return *known;
    TCharset charset;
    try {
        TInternalCommand command = AcquireInternalCommand();
        // Finds the longest character by trying codes of four, three and two bytes: 16777216 is
        // 256 to the third power, 65536 is 256 squared. Nvl passes on to the next shorter code
        // where Chr gives NULL, and ends at 1.
        command->SetSQL(
            "begin  SELECT NLS_CHARSET_ID(:CharsetName), Nvl(Lengthb(Chr(16777216)), Nvl(Lengthb(Chr(65536)), "
            "Nvl(Lengthb(Chr(256)), 1))), Nvl(Lengthb(Chr(1)), 1)    INTO :CharsetId, :MaxCharLength, :MinCharLength "
            "FROM sys.dual;end;");
        command->Params()[0].SetDataType(fdtString);
        command->Params()[0].SetValue(CharsetName);
        // Parameters stand in the order in which the block names them: 0 is the name that goes in,
        // 1 to 3 are the id, the maximum and the minimum that come out.
        for (size_t i = 1; i < command->Params().Count(); ++i) {
            command->Params()[i].SetDataType(fdtInt32);
            command->Params()[i].SetParamType(pdOutput);
        }
        command->Execute();
        // NLS_CHARSET_ID is NULL for a name that the server doesn't know; the id is then 0, and a
        // missing length counts as 1.
        auto read = [&](size_t i, uint16_t missing) {
            const TVariant value = command->Params()[i].GetValue();
            return value.HasValue() ? uint16_t(value.AsInt32()) : missing;
        };
        charset = TCharset{read(1, 0), read(2, 1), read(3, 1)};
    } catch (const EError&) {
        // The session works without.
    }
    // Without a name of its own the connection uses UTF-8, and the id depends on the server's
    // version. It replaces whatever the block returned.
    if (CharsetName.empty()) charset.Id = GetUTF8CharsetId(GetServerVersionNumber());
    Learn(svcCtx, charset_, std::optional(charset));
    return charset;
}

// A length set by the user wins, and an unconnected session returns the 0 as it is. Otherwise the
// id decides, and the measured length serves only where there is no id.
uint16_t TOCIConnection::GetCharLength() {
    if (CharLength || !Connected) return CharLength;
    const TCharset charset = GetCharset();
    return charset.Id ? GetMaxCharLength(charset.Id) : charset.MaxCharLength;
}

// A client library's session asks the dictionary once and remembers the answer; a direct one reads
// an attribute of its context each time, under the lock.
bool TOCIConnection::HasUnicodeDatabase() {
    const TSvcCtxRef svcCtx = CheckConnected();
    if (!svcCtx->Home.IsDirect()) {
        if (const auto known = Known(hasUnicodeDatabase_)) return *known;
        std::string name = QueryText(
            "begin select value into :x from nls_database_parameters where parameter = 'NLS_CHARACTERSET'; end;");
        // Matches names such as AL32UTF8 and UTF8, but not WE8MSWIN1252.
        const bool isUnicode = name.find("UTF") != name.npos;
        Learn(svcCtx, hasUnicodeDatabase_, std::optional(isUnicode));
        return isUnicode;
    }
    uint16_t charset = 0;
    auto call = svcCtx->Lock();
    Check(*svcCtx, svcCtx->API.OCIAttrGet1(svcCtx->Handle(), oci::HandleSvcCtx, &charset, nullptr,
                                           oci::AttrDatabaseCharsetId, svcCtx->ErrorHandle()));
    return IsUTF8CharsetId(charset);
}

std::string TOCIConnection::GetBanner(oci::TAttribute attribute) {
    const TSvcCtxRef svcCtx = CheckConnected();
    auto call = svcCtx->Lock();
    // A direct session keeps both banners on the service context. With a client library the audit
    // banner belongs to the session handle and the other one to the server handle.
    if (svcCtx->Home.IsDirect()) return svcCtx->GetTextAttr(svcCtx->Handle(), oci::HandleSvcCtx, attribute);
    const bool isAudit = attribute == oci::AttrAuditBanner;
    constexpr uint16_t firstWithBanners = 11000;
    if (svcCtx->Home.Version() < firstWithBanners) {
        throw EError(Format("OCI 11.1 or higher is required to receive the %s banner",
                            isAudit ? "Audit action" : "Unauthorized access"));
    }
    if (isAudit) return svcCtx->GetTextAttr(session_.Get(), oci::HandleSession, attribute);
    return svcCtx->GetTextAttr(server_.Get(), oci::HandleServer, attribute);
}

void TOCIConnection::Ping() {
    const TSvcCtxRef session = CheckConnected();
    constexpr uint16_t firstWithPing = 10200;
    TOCISvcCtx& svcCtx = *session;
    // A function that the client library lacks is represented by a stub in the table, so its
    // address tells whether the call can be made.
    const bool hasPing = svcCtx.API.OCIPing != &TNotLinked<TOciTable::FOCIPing>::Call;
    // Client and server must both know the ping. Otherwise an empty block does the same job, as it
    // too needs an answer from the server.
    if (!hasPing || svcCtx.Home.Version() < firstWithPing || GetServerVersionNumber() < firstWithPing)
        return ExecuteInternalSQL("Begin Null; End;");
    auto call = svcCtx.Lock();
    Check(svcCtx, svcCtx.API.OCIPing(svcCtx.Handle(), svcCtx.ErrorHandle(), oci::ModeDefault));
}

// Turns any failure of the ping into false. Once IsValid is false, no further ping is sent from
// here, and this method never sets it back to true.
bool TOCIConnection::CheckIsValid() {
    try {
        if (IsValid) Ping();
    } catch (const std::exception&) { IsValid = false; }
    return IsValid;
}

// Returns the column names separated by semicolons, such as "ORDER_ID;LINE_NO", or an empty text
// if the table has neither a primary key nor a unique index. One call does it all, as the search
// runs inside the block.
std::string TOCIConnection::GetKeyList(const std::string& tableName) {
    const TSQLInfo& info = TOCISQLInfo::Instance();
    TSQLObjectInfo table = info.SplitObjectName(tableName);
    const TSvcCtxRef svcCtx = SvcCtx();
    TInternalCommand command = AcquireInternalCommand();
    command->SetSQL(KeyListBlock);
    auto set = [&](const char* name, TParamDirection direction, int32_t size, const std::string& value) -> TParamDesc& {
        TParamDesc& param = command->Params().ParamByName(name);
        param.SetDataType(fdtString);
        param.SetParamType(direction);
        param.SetSize(size);
        param.SetValue(value);
        return param;
    };
    TParamDesc& keyList = set("KEY_LIST", pdOutput, 4000, "");
    set("TABLE_OWNER", pdInputOutput, 129,
        table.Schema.empty() ? Known(currentSchema_) : info.NormalizeName(table.Schema, false, true));
    set("TABLE_NAME", pdInput, 129, info.NormalizeName(table.Name, false, true));
    command->Execute();
    // An owner that went in empty is NULL to Oracle, and the block replaces it with the current
    // schema. That comes back in the same parameter and is worth keeping; an owner named by the
    // caller says nothing about the current schema.
    if (table.Schema.empty())
        Learn(svcCtx, currentSchema_, command->Params().ParamByName("TABLE_OWNER").GetValue().AsText());
    return keyList.GetValue().AsText();
}

void TOCIConnection::NoteLobQuery(const std::string& sql) {
    constexpr size_t maxQueries = 1000;
    std::lock_guard lock(state_);
    // The limit keeps the set from growing without end where statement texts keep changing. Once
    // it is full, new queries are not noted.
    if (lobQueries_.size() < maxQueries) lobQueries_.insert(sql);
}

// False may also mean that the query hasn't been noted, so callers can rely only on true.
bool TOCIConnection::IsLobQuery(const std::string& sql) const {
    std::lock_guard lock(state_);
    return lobQueries_.contains(sql);
}

}  // namespace lumaris
