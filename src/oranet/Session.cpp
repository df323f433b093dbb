// A session from logon to logoff: attach (addresses, TNS session, TTC negotiation),
// authentication, set-up block.
#include <algorithm>
#include <cstdlib>

#include "base/Text.h"
#include "oranet/Ano.h"
#include "oranet/Logon.h"
#include "oranet/NetText.h"
#include "oranet/Queries.h"
#include "oranet/ServerAddress.h"
#include "oranet/Statement.h"
#include "oranet/SvcCtx.h"
#include "oravalues/TimeZones.h"

namespace lumaris {

namespace {

// Leaves the connection alone, and the caller may have passed no handle for the text.
int32_t NotLoggedOn(TNetErrorHandle* error) {
    if (error) error->Store(-1, "The session is not logged on");
    return oci::Error;
}

// SuccessWithInfo counts as well: a logon that comes with a warning has to go on.
bool Succeeded(int32_t status) { return status == oci::Success || status == oci::SuccessWithInfo; }

// Runs a block; its failure is the caller's.
void Run(TNetStmt& statement, TNetErrorHandle* error) {
    // The exception below takes its code and text from the handle, so a caller without one gets a
    // local one for the length of the call.
    TNetErrorHandle own(nullptr);
    if (!error) error = &own;
    if (!Succeeded(statement.Execute(error))) throw EDBError(error->ErrorCode, error->ErrorText);
}

// +02:00 -> 120; 0 for anything else.
int32_t OffsetMinutes(std::string_view text) {
    // "+02:00" has its colon at 3, so the hours are the two characters "02" after the sign, and 2
    // * 60 + 0 gives 120. The sign is taken from the first character and applied to the sum:
    // "-05:30" gives -330, and "-00:30" gives -30, although its hours are zero.
    text = Trim(text);
    size_t colon = text.find(':');
    int64_t hours = 0, minutes = 0;
    if (text.empty() || colon == std::string_view::npos || !TryToInt64(text.substr(1, colon - 1), hours) ||
        !TryToInt64(text.substr(colon + 1), minutes))
        return 0;
    return int32_t((text[0] == '-' ? -1 : 1) * (hours * 60 + minutes));
}

// A step of the set-up that may fail without stopping the others.
std::string Shielded(std::string_view statement, std::string_view onError = "NULL;") {
    // Both arguments must be whole PL/SQL statements with their own semicolon, as they are pasted
    // in unchanged. The inner block handles every exception, so the steps after it in the same
    // block still run.
    return Format(" BEGIN   %s  EXCEPTION   WHEN OTHERS THEN    %s  END; ", statement, onError);
}

}  // namespace

// The caller chooses the kind of authentication by agreed_.TTCLevel, so this has to be through
// before any logon object is made. Version and banner are cleared first because they belong to the
// server of the previous connection; with the number at 0, Logon knows that it may have to ask.
void TNetSvcCtx::Attach(bool passwordChange) {
    agreed_.ServerVersionNumber = 0;
    versionBanner_.clear();
    TTNSConnection& connection = GetConnection();
    // Without a server handle the empty string is parsed, which leaves everything to the defaults.
    connection.ConnectAddressList(ParseServerAddress(server_ ? server_->ServerString : ""), connectTimeout_);
    ForgetLogon();
    agreed_.Negotiate(connection, clientUtcOffset_, passwordChange);
}

// Takes the session through attach, authentication and set-up in this order, and sets loggedOn_
// only at the end. An exception on the way closes the connection.
int32_t TNetSvcCtx::Logon(TNetErrorHandle* error, const TNetSessionHandle& session, uint32_t mode) {
    if (loggedOn_) {
        if (error) error->Store(-1, "Already logged on");
        return oci::Error;
    }
    return Guard(error, nullptr, [&] {
        TNetCredentials who{session.UserName, session.Password, "", mode};
        try {
            Attach(false);
            // A user without a password is refused before any credentials are sent. An empty user
            // passes, because that is a logon without a name, for which Authenticate may leave out
            // the first phase.
            if (!who.User.empty() && who.Password.empty())
                throw EDBError(1005, "ORA-01005: null password given; logon denied\n");
            int32_t status = Authenticate(error, who);
            if (!Succeeded(status)) return status;
            if (!agreed_.ServerVersionNumber) AskVersion();  // the logon of old servers doesn't tell it
            TNetErrorHandle setup(Env());                    // `error` may hold what the server wants the user to know
            // If the block as a whole fails, Run throws and the logon ends in the handler below; a
            // failure within a shielded step doesn't get that far.
            RunSessionSetup(&setup, session.ClientIdentifier);
            BeginSession();
            // Not simply Success: a warning from the authentication must reach the caller.
            return status;
        } catch (const ENetBreak&) {
            throw;  // the server's error is still to be read
        } catch (...) {
            // Puts the state back to that before the attempt, so that the same object can log on
            // again.
            CloseConnection();
            throw;
        }
    });
}

// Logon and ChangePassword both end here once the server has accepted the user. Until then a
// deadline on the connection stays in force.
void TNetSvcCtx::BeginSession() {
    GetConnection().SetDeadline({});  // calls may take their time
    loggedOn_ = true;
}

// From level 5 on the exchange is that of TNetAuthLogon, below it the legacy one. The object stays
// in logon_ after the logon, since ChangePassword uses it again within the session; `auth` only
// points into it.
int32_t TNetSvcCtx::Authenticate(TNetErrorHandle* error, const TNetCredentials& who) {
    TNetAuthLogon* auth = nullptr;
    if (agreed_.TTCLevel >= 5) logon_.reset(auth = new TNetAuthLogon(*this));
    else logon_ = std::make_unique<TNetLegacyLogon>(*this);

    int32_t status = oci::Success;
    // Without a user the first phase is left out from level 6 on: level 5 with an empty name runs
    // both phases, level 6 only the second.
    if (agreed_.TTCLevel < 6 || !who.User.empty()) {
        status = logon_->Phase1(error, who);
        if (!Succeeded(status)) return status;
    }
    status = logon_->Phase2(error, who);
    if (Succeeded(status) && auth) {
        // The combined key exists only when both sides have finished the exchange, so the change
        // of keys has to wait for the success of Phase2. The legacy logon has no such key.
        GetConnection().Negotiator().Rekey(auth->CombinedKey());
        auditBanner_ = auth->AuditBanner();
    }
    return status;
}

// One block does all of the set-up, so that it costs one round trip.
void TNetSvcCtx::RunSessionSetup(TNetErrorHandle* error, const std::string& clientIdentifier) {
    // A version that can't be read is 0, which leaves out the steps below that depend on it. The
    // time zone of the database depends on the level alone.
    int32_t version = GetServerVersionNumber(error);
    std::string block;
    std::vector<std::string> binds;
    if (!clientIdentifier.empty() && version >= 9000) {
        std::string literal;
        // The identifier becomes part of the block's text, so each apostrophe is doubled: it's
        // becomes it''s. A single one would end the literal early.
        for (char c : clientIdentifier) literal.append(c == '\'' ? 2 : 1, c);
        block += Shielded("DBMS_SESSION.SET_IDENTIFIER('" + literal + "');");
    }
    if (version >= 8100) {
        // The sign is written apart from the digits, because the remainder of a negative number
        // would be negative and an offset of -30 has no hours to carry a sign. So -330 becomes
        // "-5:30" and -30 becomes "-0:30".
        int32_t minutes = std::abs(clientUtcOffset_);
        block += Format(
            " BEGIN   EXECUTE IMMEDIATE 'alter session set TIME_ZONE = ''%s%d:%02d'''; "
            " EXCEPTION   WHEN OTHERS THEN    NULL;  END; ",
            clientUtcOffset_ < 0 ? "-" : "+", minutes / 60, minutes % 60);
    }
    // Zero-filled, and the bind below offers one byte less than the array holds, so a zero remains
    // at the end.
    char zone[31] = {};
    uint16_t zoneLength = 0;
    dbTimeZoneOffset_ = 0;
    if (agreed_.TTCLevel >= 8) {
        // If the query fails, the handler still fills the bind, and the offset comes out as 0.
        block += Shielded("SELECT TZ_OFFSET(DBTIMEZONE) INTO :TimeZone FROM SYS.DUAL;", ":TimeZone := '+00:00';");
        binds.push_back("TimeZone");
    }
    int32_t stringSize = 0;
    if (agreed_.TTCLevel >= 13 && version >= 12100) {
        // RPAD cuts its result at the longest VARCHAR2 that SQL allows in this database, so the
        // length that comes back is that limit: 4000, or 32767 with extended strings.
        block += Shielded("SELECT LENGTH(RPAD('X', 32767, 'X')) INTO :MaxStrLen FROM DUAL;");
        binds.push_back("MaxStrLen");
    }
    if (block.empty()) return;

    TNetStmt statement(Env());
    statement.SvcCtx = this;
    statement.PrepareBlock("BEGIN " + block + " END;", binds);
    uint32_t position = 0;
    // The conditions must match those that added the names above, as the buffers are bound by
    // position. Level 13 includes level 8, so MaxStrLen is never bound without TimeZone ahead of
    // it: position is 1 here, and it gets 2.
    if (agreed_.TTCLevel >= 8) {
        TNetBuffers buffers;
        buffers.DataType = oci::TypeVarchar;
        buffers.Value = reinterpret_cast<uint8_t*>(zone);
        buffers.ValueSize = sizeof zone - 1;
        buffers.Lengths = reinterpret_cast<uint8_t*>(&zoneLength);
        statement.BindByPos(error, ++position, buffers);
    }
    if (binds.size() > position) {
        TNetBuffers buffers;
        buffers.DataType = oci::TypeInteger;
        buffers.Value = reinterpret_cast<uint8_t*>(&stringSize);
        buffers.ValueSize = sizeof stringSize;
        statement.BindByPos(error, ++position, buffers);
        Run(statement, error);
        // If the step failed, stringSize may still be 0, which the lower bound turns into 4000.
        agreed_.MaxVarcharSize = std::clamp(stringSize, 4000, 32767);
    } else {
        Run(statement, error);
    }
    // When the zone wasn't asked for, the length is 0 and the empty text gives an offset of 0.
    dbTimeZoneOffset_ = OffsetMinutes({zone, std::min<size_t>(zoneLength, sizeof zone)});
}

// A number once found is kept until Attach clears it. A version that can't be read gives 0, which
// isn't kept as an answer, so the next call asks again.
int32_t TNetSvcCtx::GetServerVersionNumber(TNetErrorHandle* error) {
    if (agreed_.ServerVersionNumber != 0) return agreed_.ServerVersionNumber;
    constexpr size_t longest = 4000;
    std::string product(longest + 1, 0), version(longest + 1, 0);
    uint16_t lengths[2] = {};
    TNetStmt statement(Env());
    statement.SvcCtx = this;
    statement.PrepareBlock(
        "begin   SELECT Product, Version INTO :Product, :Version     FROM "
        "SYS.PRODUCT_COMPONENT_VERSION     WHERE Upper(Product) LIKE '%ORACLE%'; end;",
        {"Product", "Version"});
    for (uint32_t i = 0; i < 2; i++) {
        TNetBuffers buffers;
        buffers.DataType = oci::TypeVarchar;
        buffers.Value = reinterpret_cast<uint8_t*>(i == 0 ? product.data() : version.data());
        buffers.ValueSize = longest;
        buffers.Lengths = reinterpret_cast<uint8_t*>(&lengths[i]);
        statement.BindByPos(error, i + 1, buffers);
    }
    // SELECT INTO raises an error unless exactly one row matches; Run turns that into an
    // exception, and the parsing below is not reached.
    Run(statement, error);

    // 19.0.0.0.0 -> 19000, 9.2.0.1.0 -> 9201: the last number doesn't count.
    std::string_view text(version.data(), std::min<size_t>(lengths[1], longest));
    int32_t number = 0;
    for (size_t dot; (dot = text.find('.')) != std::string_view::npos; text.remove_prefix(dot + 1)) {
        int64_t part = 0;
        // The size is checked before the multiplication, so the number can't overflow. 9.2.0.1.0
        // goes through 9, 92, 920 and 9201; the loop ends there, because no dot follows the last
        // 0.
        if (!TryToInt64(text.substr(0, dot), part) || part < 0 || part > 99 || number > 100000) return 0;
        number = number * 10 + int32_t(part);
    }
    return agreed_.ServerVersionNumber = number;
}

// Asks at most once a session, and not in the middle of a reply, when the connection can't take
// another call. A call that comes while it is busy leaves the flag alone, so a later one can still
// ask.
void TNetSvcCtx::AskForRegions() {
    if (askedForRegions_ || !GetConnection().IsIdle()) return;
    // Set ahead of the query, so that one that fails isn't repeated; CloseConnection clears it for
    // the next session.
    askedForRegions_ = true;
    TNetErrorHandle error(Env());
    try {
        for (const auto& row : QueryTexts(*this, &error,
                                          "SELECT DISTINCT tzname, DUMP(FROM_TZ(TIMESTAMP '2000-01-01 00:00:00', "
                                          "tzname)) FROM v$timezone_names",
                                          {}, 2)) {
            // Typ=181 Len=13: 120,100,1,1,1,1,1,0,0,0,0,129,144
            std::string_view dump = row[1];
            // Finds the last two numbers, 129 and 144 in the example. Without any comma the second
            // search is left out, as last - 1 would make no sense.
            size_t last = dump.rfind(','), before = last == dump.npos ? last : dump.rfind(',', last - 1);
            int64_t byte11 = 0, byte12 = 0;
            if (before == dump.npos || !TryToInt64(dump.substr(before + 1, last - before - 1), byte11) ||
                !TryToInt64(dump.substr(last + 1), byte12))
                continue;
            // Only with the high bit set, as in 129 = 0x81, do the two bytes name a region;
            // otherwise they hold a plain offset.
            if (byte11 & 0x80) LearnRegion(RegionNumber(uint8_t(byte11), uint8_t(byte12)), row[0]);
        }
    } catch (const EError&) {
        // A server that refuses leaves its regions unknown.
    }
}

// Nobody waits longer for an answer that he can do without than he would for a connection.
void TNetSvcCtx::LimitWaiting(int64_t milliseconds) {
    // The timeout is in seconds, and 0 sets no limit. With a timeout of 5, a wait of 10000 ms is
    // cut to 5000.
    if (connectTimeout_ > 0) milliseconds = std::min(milliseconds, connectTimeout_ * int64_t(1000));
    GetConnection().SetDeadline(TDeadline::After(milliseconds));
}

// Once there was a session the answer is Success, whether or not the server replied, because the
// connection is closed in either case.
int32_t TNetSvcCtx::Logoff(TNetErrorHandle*) {
    if (!loggedOn_) return oci::Error;
    // A deadline that is already set stays as it is; only an unlimited wait gets a bound, so that
    // a silent server can't hold up the logoff.
    if (GetConnection().Deadline().Never()) LimitWaiting(MaxSilence);
    try {
        if (GetConnection().Deadline().Passed()) GetConnection().Abort();
        WriteFunctionHeader(FnLogoff);
        ReadCallReply(nullptr);
    } catch (const std::exception&) {
        // The session ends either way.
    }
    CloseConnection();
    return oci::Success;
}

// Also clears up after a logon that broke off halfway, so it doesn't look at loggedOn_.
void TNetSvcCtx::CloseConnection() {
    if (connection_.HasConnection()) GetConnection().Disconnect();
    loggedOn_ = askedForRegions_ = false;
    ForgetLogon();
    logon_.reset();
    ForgetTypes();
}

// The old object is told that its logon is over and then replaced, not reused: cursors hold on to
// the one they were opened under, and their late closing must not reach the next session.
void TNetSvcCtx::ForgetLogon() {
    cleanup_->EndLogon();
    cleanup_ = std::make_shared<TLogonCleanup>(this);
}

int32_t TNetSvcCtx::Commit(TNetErrorHandle* error) { return EndTransaction(FnCommit, error); }
int32_t TNetSvcCtx::Rollback(TNetErrorHandle* error) { return EndTransaction(FnRollback, error); }

int32_t TNetSvcCtx::EndTransaction(uint8_t function, TNetErrorHandle* error) {
    if (!loggedOn_) return NotLoggedOn(error);
    return Guard(error, nullptr, [&] {
        // What is waiting to go along has to be written ahead of the function it travels with.
        SendPiggybacks();
        WriteFunctionHeader(function);
        return ReadCallReply(error);
    });
}

// Meant for another thread than the one whose call is running, so it only sends: the reply to the
// break is read by the call itself.
int32_t TNetSvcCtx::Break(TNetErrorHandle* error) {
    if (!loggedOn_) return NotLoggedOn(error);
    try {
        GetConnection().SendBreak();
        return oci::Success;
    } catch (const std::exception& e) {
        // Not StoreException: the connection belongs to the thread inside the call.
        if (error) error->Store(-1, e.what());
        return oci::Error;
    }
}

// Within a session only the second phase runs, on the logon object of that session. Without one,
// the change is a logon of its own: it attaches, runs both phases, and leaves the session open on
// success.
int32_t TNetSvcCtx::ChangePassword(TNetErrorHandle* error, const void* user, uint32_t userSize, const void* oldPassword,
                                   uint32_t oldSize, const void* newPassword, uint32_t newSize) {
    return Guard(error, nullptr, [&] {
        bool utf16 = Env() && Env()->UTF16Mode;
        TNetCredentials who{OCITextToStr(utf16, user, userSize), OCITextToStr(utf16, oldPassword, oldSize),
                            OCITextToStr(utf16, newPassword, newSize), 0};
        // Blanks alone count as missing. The trimmed text serves only for this test; the password
        // is sent as it was given.
        if (Trim(who.NewPassword).empty()) throw EDBError(988, "ORA-00988: missing or invalid password(s)\n");
        if (!loggedOn_) {
            try {
                Attach(true);
                if (agreed_.TTCLevel < 5) RaiseNotSupported();
                logon_ = std::make_unique<TNetAuthLogon>(*this);
                int32_t status = logon_->Phase1(error, who);
                if (!Succeeded(status)) return status;
            } catch (const ENetBreak&) { throw; } catch (...) {
                CloseConnection();
                throw;
            }
        }
        // Null when the session was opened by the legacy logon, which can't change passwords.
        auto* auth = dynamic_cast<TNetAuthLogon*>(logon_.get());
        if (!auth) RaiseNotSupported();
        int32_t status = auth->Phase2(error, who);
        // A running session keeps the keys it has; only a connection made for this change still
        // has to switch to the new ones.
        if (Succeeded(status) && !loggedOn_) {
            GetConnection().Negotiator().Rekey(auth->CombinedKey());
            BeginSession();
        }
        return status;
    });
}

}  // namespace lumaris
