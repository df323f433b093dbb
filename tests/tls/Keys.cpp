// The secrets of each protocol against published values and openssl.
#include <gtest/gtest.h>

#include "Peers.h"
#include "base/Text.h"
#include "tls/Tls12Keys.h"
#include "tls/Tls13Keys.h"

namespace lumaris {

// The "simple 1-RTT handshake" of RFC 8448.
TEST(Keys, OfTls13GrowAsPublished) {
    TTls13Keys keys(haSHA2_256);
    // The calls must keep this order, since each stage of the TLS 1.3 key schedule grows out of
    // the one before: handshake, application, resumption.
    keys.DeriveHandshakeSecrets(HexToBytes("8bd9d4e44b70e354a3942f8208004029a4efab25ea5b33ea3e6e0fd2087652f8"),
                                HexToBytes("860c06edc07858ee8e78f0e7428c58edd6b43f2ca3e6e95f02ed063cf0e1cad8"));
    keys.DeriveApplicationSecrets(HexToBytes("960e7888906b864c1637ca8089e451259d063e0a408a34e93188a6e754144429"));
    TSecretBytes resumption =
        keys.DeriveResumptionSecret(HexToBytes("209254ae1d6d4f68b2386c964a6ea158395150c137d62fb8f3997376ce434bac"));
    // The key and the IV aren't kept by the object; they are expanded from the server's handshake
    // secret, to 16 and 12 bytes.
    const std::pair<TSecretBytes, const char*> secrets[] = {
        {keys.Handshake(ceClient), "b3eddb126e067f35a780b3abf45e2d8f3b1a950738f52e9600746a0e27a55a21"},
        {keys.Handshake(ceServer), "b67b7d690cc16c4e75e54213cb2d37b4e9c912bcded9105d42befd59d391ad38"},
        {HkdfExpandLabel(haSHA2_256, keys.Handshake(ceServer), "key", {}, 16), "3fce516009c21727d0f2e4e86ee403bc"},
        {HkdfExpandLabel(haSHA2_256, keys.Handshake(ceServer), "iv", {}, 12), "5d313eb2671276ee13000b30"},
        {keys.Application(ceClient), "9e40646ce79a7f9dc05af8889bce6552875afa0b06df0087f792ebb7c17504a5"},
        {keys.Application(ceServer), "a11af9f05531f856ad47116b45a950328204b4f44bfb6b3a4b4f1f3fcb631643"},
        {resumption, "7df235f2031d2a051287d02b0241b0bfdaf86cc856231f2d5aba46c434ec196c"},
        {DerivePreSharedKey(haSHA2_256, resumption, TBytes(2)),
         "4ecd0eb6ec3b4d87f5d6028f922ca4c5851a277fd41311c9e62d2c9492e1c4f3"}};
    for (auto& [secret, published] : secrets) EXPECT_EQ(BytesToHex(secret), published);
}

TEST(Keys, PseudoRandomBytesEqualOpenssl) {
    // TLS 1.1 has no hash to choose, as its function always joins MD5 and SHA-1, hence haNone.
    struct {
        THxSSLProtocol Protocol;
        THxHashAlgorithm Hash;
        const char* Digest;
    } kinds[] = {{spTls11, haNone, "MD5-SHA1"}, {spTls12, haSHA2_256, "SHA256"}, {spTls12, haSHA2_384, "SHA384"}};
    for (auto& kind : kinds)
        for (size_t length : {48, 47, 1}) {
            TBytes secret(length, 0x5A);
            // TLS 1.1 gives one half of the secret to each hash. With equal bytes the halves of 48
            // would be the same, and a mix-up wouldn't show. Of 47 bytes each half gets 24 and
            // they share the middle one; of 1 byte both get that one.
            secret.back() = 7;
            std::string expected =
                Output("openssl kdf -keylen 100 -kdfopt digest:" + std::string(kind.Digest) +
                       " -kdfopt hexsecret:" + BytesToHex(secret) + " -kdfopt seed:labelseed TLS1-PRF");
            if (expected.empty()) GTEST_SKIP() << "needs openssl";
            // Takes out the colons and the line break that openssl prints. The cast is needed
            // because isxdigit isn't defined for negative values.
            std::erase_if(expected, [](char c) { return !isxdigit(uint8_t(c)); });
            TSecretBytes bytes = Prf(kind.Protocol, kind.Hash, secret, "label", AsBytes("seed"), 100);
            EXPECT_EQ(AsciiUpper(BytesToHex(bytes)), expected) << kind.Digest << length;
        }
}

TEST(CipherSuites, AreReadByEveryName) {
    using namespace CipherSuites;
    const std::vector<THxSSLCipherAlgorithm> suites = {caECDHE_RSA_AES_128_GCM_SHA256, caAES_128_GCM_SHA256,
                                                       caRSA_AES_256_CBC_SHA};
    EXPECT_EQ(FromText(ToText(suites)), suites);
    // Names are read in either case, with dashes or underscores, with or without TLS_ and WITH.
    // Blanks around a name and empty entries are passed over.
    EXPECT_EQ(FromText("ecdhe-rsa-aes-128-gcm-sha256, TLS_AES_128_GCM_SHA256 ,,TLS_RSA_WITH_AES_256_CBC_SHA"), suites);
    EXPECT_EQ(ToText(suites), "ECDHE_RSA_AES_128_GCM_SHA256,AES_128_GCM_SHA256,RSA_AES_256_CBC_SHA");
    // One unknown name refuses the whole list, even behind a good one, so no setting is dropped
    // silently.
    EXPECT_THROW(FromText("AES_128_GCM_SHA256,DES"), EHxError);
}

}  // namespace lumaris
