// The calls of a logon, behind their headers:
//
//   keys, values  > user and length, flags, number of pairs, user, pairs
//                 < 8 and pairs: in the first answer the server's session key and verifier
//   fixed fields  > user, password and flags, each text of the client's identity and its length;
//                   then the texts themselves
//                 < 8 and the server's session key, in the first answer only
//
// A pair is a key, a value and flags. The password comes with the second call. Each answer
// ends with a status (4) or a warning (15).
#include "oranet/Logon.h"

#include <vector>

#include "base/Text.h"
#include "oranet/SvcCtx.h"

namespace lumaris {

namespace {

uint32_t CountOrDefault(std::string_view text, uint32_t minimum) {
    int64_t count = 0;
    bool good = TryToInt64(text, count) && count >= minimum && count <= 100000000;
    return good ? uint32_t(count) : minimum;
}

// Modes of OCISessionBegin and the flags that ask for them.
struct TModeFlag {
    uint32_t Mode, Flag;
};
constexpr TModeFlag AuthModes[] = {{oci::SessionSysDba, 0x20},     {oci::SessionSysOper, 0x40},
                                   {oci::SessionSysAsm, 0x400000}, {oci::SessionSysBackup, 0x1000000},
                                   {oci::SessionSysDg, 0x2000000}, {oci::SessionSysKm, 0x4000000}};
constexpr TModeFlag LegacyModes[] = {{oci::SessionSysDba, 8}, {oci::SessionSysOper, 16}};

// Further flags of a call with keys and values.
enum TAuthFlag : uint32_t { AuthLogon = 1, AuthNewPassword = 2, AuthWithPassword = 0x100 };
constexpr uint32_t PairOfSession = 1;  // the flag of pairs that describe the session

template <size_t N>
uint32_t FlagOf(const TModeFlag (&table)[N], uint32_t mode) {
    for (const TModeFlag& row : table)
        if (row.Mode == mode) return row.Flag;
    return 0;
}

struct TPair {
    std::string_view Key;
    std::string Value;
    uint32_t Flags = 0;
};

}  // namespace

// ---------------------------------------------------------------- key/value dialogue

int32_t TNetAuthLogon::Phase1(TNetErrorHandle* error, const TNetCredentials& who) {
    keys_ = {};
    SendAuth(FnSessionKey, who);
    return ReceiveAuth(true, error);
}

int32_t TNetAuthLogon::Phase2(TNetErrorHandle* error, const TNetCredentials& who) {
    SendAuth(FnAuth, who);
    return ReceiveAuth(!Trim(who.User).empty(), error);
}

void TNetAuthLogon::SendAuth(uint8_t function, const TNetCredentials& who) {
    std::string_view user = Trim(who.User), password = Trim(who.Password), newPassword = Trim(who.NewPassword);
    uint32_t flags = FlagOf(AuthModes, who.Mode);
    std::vector<TPair> pairs;
    if (function == FnSessionKey || user.empty()) {
        flags |= AuthLogon;
    } else {
        flags |= AuthWithPassword | (newPassword.empty() ? AuthLogon : AuthNewPassword);
        keys_.UnpaddedKeys = svc_.Agreed().ServerCompileCaps.size() > 4 && (svc_.Agreed().ServerCompileCaps[4] & 2);
        keys_.Limit = svc_.GetConnection().Deadline();
        pairs.push_back({"AUTH_PASSWORD", EncryptPassword(keys_, user, password)});
        if (!newPassword.empty())
            pairs.push_back({"AUTH_NEWPASSWORD", EncryptPassword(keys_, user, password, newPassword)});
    }
    if (function == FnAuth) {
        pairs.push_back({"AUTH_SESSKEY", keys_.EncryptedClientSessionKey, PairOfSession});
        pairs.push_back({"AUTH_PBKDF2_SPEEDY_KEY", keys_.EncryptedSpeedyKey, PairOfSession});
        if (keys_.ServerSessionKey.size() > 16) pairs.push_back({"AUTH_ACL", "4400", PairOfSession});
        if (svc_.Agreed().ClientCharsetId != 0)
            pairs.push_back({"SESSION_CLIENT_CHARSET", Format("%d", svc_.Agreed().ClientCharsetId), PairOfSession});
        pairs.push_back({"SESSION_CLIENT_VERSION", "301989888", PairOfSession});
    }
    pairs.push_back({"AUTH_TERMINAL", ClientHostName});
    pairs.push_back({"AUTH_PROGRAM_NM", ClientProgram});
    pairs.push_back({"AUTH_MACHINE", ClientHostName});
    pairs.push_back({"AUTH_SID", ClientOSUser});
    std::erase_if(pairs, [](const TPair& pair) { return pair.Value.empty(); });

    TTNSConnection& out = svc_.GetConnection();
    svc_.WriteFunctionHeader(function);
    out.WriteBool(!user.empty());
    out.WriteUB4(uint32_t(user.size()));
    out.WriteUB4(flags);
    out.WritePtr();
    out.WriteUB4(uint32_t(pairs.size()));
    out.WritePtr();
    out.WritePtr();
    out.WriteBytes(AsBytes(user));
    for (const TPair& pair : pairs) {
        out.WriteUB4LenString(pair.Key);
        out.WriteUB4LenString(pair.Value);
        out.WriteUB4(pair.Flags);
    }
}

int32_t TNetAuthLogon::ReceiveAuth(bool keyWanted, TNetErrorHandle* error) {
    TTNSConnection& in = svc_.GetConnection();
    for (;;) {
        int32_t code = 0;
        switch (in.ReadUB1()) {
            case MsgReturnParameters:
                ReadPairs();
                if (keyWanted && keys_.ServerSessionKey.empty()) throw EProtocolError(210);
                break;
            case MsgError: return svc_.ReadErrorBlock(error, code);
            case MsgWarning: return svc_.ReadReturnStatus(error);
            default: throw EProtocolError();
        }
    }
}

void TNetAuthLogon::ReadPairs() {
    TTNSConnection& in = svc_.GetConnection();
    for (int count = in.ReadUB2(); count > 0; count--) {
        std::string key = in.ReadUB4LenString(), value = in.ReadUB4LenString();
        uint32_t flags = in.ReadUB4();
        if (key == "AUTH_SESSKEY") {
            keys_.ServerSessionKey = value;
        } else if (key == "AUTH_VFR_DATA") {
            keys_.VerifierData = value;
            keys_.VerifierType = int32_t(flags);
        } else if (key == "AUTH_PBKDF2_CSK_SALT") {
            keys_.CskSalt = value;
        } else if (key == "AUTH_PBKDF2_VGEN_COUNT") {
            keys_.VgenCount = CountOrDefault(value, 4096);
        } else if (key == "AUTH_PBKDF2_SDER_COUNT") {
            keys_.SderCount = CountOrDefault(value, 3);
        } else if (key == "AUTH_AUDIT_BANNER") {
            auditBanner_ = value;
        } else if (key == "AUTH_VERSION_NO") {
            int64_t number;
            if (TryToInt64(value, number)) svc_.SetServerVersion(uint32_t(number));
        }
    }
}

// ---------------------------------------------------------------- legacy dialogue

int32_t TNetLegacyLogon::Phase1(TNetErrorHandle* error, const TNetCredentials& who) {
    SendAuth(FnLegacySessionKey, who);
    return ReceiveAuth(FnLegacySessionKey, error);
}

int32_t TNetLegacyLogon::Phase2(TNetErrorHandle* error, const TNetCredentials& who) {
    SendAuth(FnLegacyAuth, who);
    return ReceiveAuth(FnLegacyAuth, error);
}

void TNetLegacyLogon::SendAuth(uint8_t function, const TNetCredentials& who) {
    std::string_view user = Trim(who.User);
    bool first = function == FnLegacySessionKey;
    std::string password = first ? "" : EncryptPasswordDES(serverSessionKey_, user, Trim(who.Password));
    const std::string_view identity[] = {ClientHostName, ClientHostName, ClientOSUser, "", ClientProgram};

    TTNSConnection& out = svc_.GetConnection();
    auto writeLength = [&](std::string_view text) {
        out.WriteBool(!text.empty());
        out.WriteUB4(uint32_t(text.size()));
    };
    svc_.WriteFunctionHeader(function);
    writeLength(user);
    writeLength(password);
    out.WriteUB4(0);
    out.WriteUB4(FlagOf(LegacyModes, who.Mode));
    out.WriteUB4(0);
    out.WriteUB1(0);
    for (int i = 0; i < 5; i++) {
        if (i == 3) out.WriteUB4(4096);
        writeLength(identity[i]);
    }
    out.WriteUB2(0);
    out.WriteUB4(0);
    out.WriteUB1(0);
    out.WriteUB4(0);
    out.WriteUB1(first);
    out.WriteUB4(16);
    out.WriteUB1(first);
    out.WriteBytes(AsBytes(user));
    out.WriteBytes(AsBytes(password));
    for (std::string_view text : identity) out.WriteBytes(AsBytes(text));
}

int32_t TNetLegacyLogon::ReceiveAuth(uint8_t function, TNetErrorHandle* error) {
    TTNSConnection& in = svc_.GetConnection();
    for (bool keyAllowed = function == FnLegacySessionKey;;) {
        int32_t code = 0;
        uint8_t type = in.ReadUB1();
        if (type == MsgReturnParameters && keyAllowed) {
            keyAllowed = false;
            serverSessionKey_ = in.ReadUB4LenString();
            if (serverSessionKey_.empty()) throw EProtocolError(210);
        } else if (type == MsgError) {
            return svc_.ReadErrorBlock(error, code);
        } else if (type == MsgWarning) {
            return svc_.ReadReturnStatus(error);
        } else {
            throw EProtocolError();
        }
    }
}

}  // namespace lumaris
