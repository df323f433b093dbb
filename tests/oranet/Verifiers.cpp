#include <gtest/gtest.h>

#include "Wire.h"
#include "crypto/Aes.h"
#include "crypto/Hash.h"
#include "oranet/Verifiers.h"

using namespace lumaris;

namespace {

TBytes Counting(int first, int count) {
    TBytes bytes;
    for (int i = 0; i < count; i++) bytes.push_back(uint8_t(first + i));
    return bytes;
}

TBytes AesCbc(TByteView key, TBytes data, bool decrypt) {
    TCipher_Rijndael cipher;
    cipher.SetKey(key);
    decrypt ? cipher.Decrypt(data) : cipher.Encrypt(data);
    return data;
}

TEST(Verifiers, Type18453KnownAnswer) {
    // Computed with Python's hashlib and cryptography.
    TBytes passwordKey = FromHex("14EA3F411C70C9A3E7AA9026B8D71B205A99B5EFB1E5F739B6C13191E5935AB3");
    TNetSessionKeys keys;
    keys.VerifierType = 18453;
    keys.VerifierData = Hex(Counting(0, 16));
    keys.CskSalt = Hex(Counting(16, 16));
    keys.ServerSessionKey = Hex(AesCbc(passwordKey, Counting(0, 32), false));
    MakeSessionKeys(keys, "SCOTT", "tiger", Counting(32, 32));
    EXPECT_EQ(Hex(keys.CombinedKey), "A8EC69CF81B9CEF0F2C5E1FFF858A3A10ADDEC6D7182C7BD41D463B8A6F65519");
    EXPECT_EQ(SealPassword(keys, "tiger", TBytes(16, 0x11)),
              "49A72C3C099BA88EE922654D4DEF8F3F81687044E79EBCA05606360C525F0561");
    EXPECT_EQ(keys.EncryptedSpeedyKey.size(), 160u);
}

// A server may ask for more than the time allows, in either count.
TEST(Verifiers, ComputingEndsWithTheTime) {
    for (auto count : {&TNetSessionKeys::VgenCount, &TNetSessionKeys::SderCount}) {
        TNetSessionKeys keys;
        keys.VerifierType = 18453;
        keys.ServerSessionKey = Hex(TBytes(32));
        keys.*count = 100000000;
        keys.Limit = TDeadline::After(50);
        EXPECT_THROW(MakeSessionKeys(keys, "SCOTT", "tiger", {}), SocketException);
    }
}

TEST(Verifiers, Type6949AgreesWithARealServer) {
    // A recorded logon of release 11.1 with the password "openwall".
    TNetSessionKeys keys;
    keys.VerifierType = 6949;
    keys.ServerSessionKey =
        "B7711CC7E805520CEAE8C1AC459F745639E6C9338F192F92204A9518B226ED39851C154CB384E4A58C444A6DF26146E4";
    keys.VerifierData = "3D14D54520BC9E6511F4";
    std::string clientKey =
        "EF74D950CC4BD56F9F6929D1D21D2A93F8CCDE8E5B0DF7AF44B1FE544E7316A4F9EFF63A58E9176C3FD39398922C74CA";

    // The client's key as it was before it was encrypted: SHA-1 of password and salt.
    TBytes passwordKey = THash_SHA1().ComputeHash(FromHex(Hex(AsBytes("openwall")) + keys.VerifierData));
    passwordKey.resize(24);
    TBytes plain = AesCbc(passwordKey, FromHex(clientKey), true);
    plain.resize(40);
    MakeSessionKeys(keys, "", "openwall", plain);
    EXPECT_EQ(keys.EncryptedClientSessionKey, clientKey);

    TBytes password =
        AesCbc(keys.CombinedKey, FromHex("76B803FA4089EE4074C1E5447953BDC944CE4016AB144E23FD82BDACDCD98B69"), true);
    EXPECT_EQ(AsText(TByteView(password).subspan(16)), "openwall\x08\x08\x08\x08\x08\x08\x08\x08");
}

TEST(Verifiers, DesHashKnownAnswers) {
    // Published pairs.
    EXPECT_EQ(Hex(DESHash("SYSTEM", "MANAGER")), "D4DF7931AB130E37");
    EXPECT_EQ(Hex(DESHash("scott", "tiger")), "F894844C34402B67");
    // A character beyond the codes counts as "?".
    EXPECT_EQ(DESHash("\u6F22", "x"), DESHash("?", "x"));
}

// The codes of other letters aren't known: a wrong hash would only look like a wrong password.
TEST(Verifiers, DesHashRefusesLettersWithoutACode) {
    EXPECT_NO_THROW(DESHash("scott", "Stra\u00DFe"));
    EXPECT_THROW(DESHash("scott", "gr\u00FCn"), EError);
    EXPECT_THROW(DESHash("J\u00FCrgen", "tiger"), EError);
}

TEST(Verifiers, DesPasswordEndsWithItsPadCount) {
    TNetSessionKeys keys;
    keys.ServerSessionKey = "0011223344556677";
    EXPECT_EQ(EncryptPassword(keys, "scott", "tiger").size(), 17u);
    EXPECT_EQ(EncryptPassword(keys, "scott", "tiger").back(), '3');
    EXPECT_THROW(EncryptPasswordDES("00112233", "scott", "tiger"), ENetError);
}

TEST(Verifiers, RefusesImpossibleKeys) {
    struct {
        int Type;
        const char* Key;
        const char* Salt;
    } cases[] = {
        {6949, "00112233445566778899AABBCCDDEEFF00112233", ""},  // no whole block: default key
        {18453, "zz112233445566778899AABBCCDDEEFF00112233", ""},
        {1, "00112233445566778899AABBCCDDEEFF00112233445566778899AABBCCDDEEFF", ""},
        {18453, "00112233445566778899AABBCCDDEEFF", "00112233445566778899AABBCCDDEEFF"},
    };
    for (const auto& c : cases) {
        TNetSessionKeys keys;
        keys.VerifierType = c.Type;
        keys.ServerSessionKey = c.Key;
        keys.CskSalt = c.Salt;
        if (&c == cases) EXPECT_NO_THROW(MakeSessionKeys(keys, "U", "P", {}));
        else EXPECT_THROW(MakeSessionKeys(keys, "U", "P", {}), EError) << c.Key;
    }
}

// Whatever the server's key decrypts to: the server tells that the password is wrong.
TEST(Verifiers, AnyWrongPasswordIsSent) {
    TNetSessionKeys keys;
    keys.VerifierType = 6949;
    keys.ServerSessionKey =
        "B7711CC7E805520CEAE8C1AC459F745639E6C9338F192F92204A9518B226ED39851C154CB384E4A58C444A6DF26146E4";
    keys.VerifierData = "3D14D54520BC9E6511F4";
    for (int i = 0; i < 1000; i++) EXPECT_NO_THROW(MakeSessionKeys(keys, "", std::to_string(i), {})) << i;
}

TEST(Verifiers, PasswordIsSentWithoutItsQuotes) {
    TNetSessionKeys keys;
    keys.VerifierType = 18453;
    keys.ServerSessionKey = std::string(64, '0');
    TBytes sent = FromHex(EncryptPassword(keys, "scott", "\"Tiger\""));
    TBytes plain = AesCbc(keys.CombinedKey, sent, true);
    EXPECT_EQ(AsText(TByteView(plain).subspan(16, 6)), "Tiger\x0B");
}

}  // namespace
