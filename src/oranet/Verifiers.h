// Password verifiers: what the server and the client know of a password, and the session
// keys that they agree on without sending it. Keys and salts travel as hexadecimal text.
//
// The length of the server's session key picks the verifier: DES (16 characters, old
// servers), triple DES (32), or AES with a key derived as the verifier type says:
//   2361   from the DES hash of user name and password
//   6949   from SHA-1 of password and salt
//   18453  from PBKDF2 of the password, then SHA-512 with the salt
#pragma once

#include <string>
#include <string_view>

#include "base/Bytes.h"
#include "base/Waiting.h"

namespace lumaris {

struct TNetSessionKeys {
    // From the server.
    std::string ServerSessionKey;  // AUTH_SESSKEY
    std::string VerifierData;      // AUTH_VFR_DATA, the salt
    int32_t VerifierType = 0;      // its flags
    std::string CskSalt;           // AUTH_PBKDF2_CSK_SALT
    uint32_t VgenCount = 4096;     // AUTH_PBKDF2_VGEN_COUNT
    uint32_t SderCount = 3;        // AUTH_PBKDF2_SDER_COUNT
    bool UnpaddedKeys = false;     // type 6949: by the server's capabilities

    TDeadline Limit;  // for what the two counts make the client compute

    // Made here.
    TBytes ClientSessionKey;
    std::string EncryptedClientSessionKey;  // sent as AUTH_SESSKEY
    TBytes CombinedKey;                     // also mixed into the key of the network services
    TBytes SpeedyKey;
    std::string EncryptedSpeedyKey;  // sent as AUTH_PBKDF2_SPEEDY_KEY
};

// The password as AUTH_PASSWORD carries it. Session keys are made once for each logon:
// the new password of a change is encrypted with the same ones.
std::string EncryptPassword(TNetSessionKeys& keys, std::string_view user, std::string_view password,
                            std::string_view newPassword = {});
// The same for the dialogue of servers below level 5.
std::string EncryptPasswordDES(const std::string& serverSessionKey, std::string_view user, std::string_view password,
                               std::string_view newPassword = {});

// The steps of the AES verifiers, with the random bytes as arguments.
void MakeSessionKeys(TNetSessionKeys& keys, std::string_view user, std::string_view password,
                     TByteView clientSessionKey);  // none: random
std::string SealPassword(TNetSessionKeys& keys, std::string_view password, TByteView random16);

// The 8 bytes that old servers keep of a user's password.
TBytes DESHash(std::string_view user, std::string_view password);

// Raises EProtocolError for a digit that is none.
TBytes HexDecode(std::string_view text);
// Without one pair of double quotes around it.
std::string_view StripQuotes(std::string_view text);

}  // namespace lumaris
