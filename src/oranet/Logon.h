// The dialogues by which a session proves who its user is. Two calls: the first brings
// the server's session key, the second the password encrypted with it.
#pragma once

#include <string>

#include "oranet/Verifiers.h"

namespace lumaris {

class TNetSvcCtx;
class TNetErrorHandle;
class TTNSConnection;

// What a call says. Texts are trimmed of blanks at their ends.
struct TNetCredentials {
    std::string User;
    std::string Password;
    std::string NewPassword;  // of a password change
    uint32_t Mode = 0;        // an oci::TSessionMode
};

class TNetLogon {
public:
    explicit TNetLogon(TNetSvcCtx& svc) : svc_(svc) {}
    virtual ~TNetLogon() = default;

    // Each sends its call and reads the reply: 0 or 1 for success, -1 with the server's
    // error in `error`.
    virtual int32_t Phase1(TNetErrorHandle* error, const TNetCredentials& who) = 0;
    virtual int32_t Phase2(TNetErrorHandle* error, const TNetCredentials& who) = 0;

protected:
    TNetSvcCtx& svc_;
};

// Below level 5: fixed fields, functions 82 and 81.
class TNetLegacyLogon final : public TNetLogon {
public:
    using TNetLogon::TNetLogon;
    int32_t Phase1(TNetErrorHandle* error, const TNetCredentials& who) override;
    int32_t Phase2(TNetErrorHandle* error, const TNetCredentials& who) override;

private:
    void SendAuth(uint8_t function, const TNetCredentials& who);
    int32_t ReceiveAuth(uint8_t function, TNetErrorHandle* error);

    std::string serverSessionKey_;
};

// From level 5: pairs of a key and a value, functions 118 and 115.
class TNetAuthLogon final : public TNetLogon {
public:
    using TNetLogon::TNetLogon;
    int32_t Phase1(TNetErrorHandle* error, const TNetCredentials& who) override;
    // With a new password this changes it. Without a user it is the whole logon: the
    // server knows the user by other means.
    int32_t Phase2(TNetErrorHandle* error, const TNetCredentials& who) override;

    const TBytes& CombinedKey() const { return keys_.CombinedKey; }
    const std::string& AuditBanner() const { return auditBanner_; }

private:
    void SendAuth(uint8_t function, const TNetCredentials& who);
    int32_t ReceiveAuth(bool keyWanted, TNetErrorHandle* error);
    void ReadPairs();

    TNetSessionKeys keys_;
    std::string auditBanner_;
};

}  // namespace lumaris
