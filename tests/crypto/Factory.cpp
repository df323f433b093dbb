/*
 * Walks the enumerations of algorithms by number and checks that the tables of sizes, names and
 * identifiers agree with one another and with the objects the factory creates. Most checks are
 * round trips, from an algorithm to its name and back; single examples cover the places where the
 * two directions differ. The loops need consecutive enumerators, and their bounds leave out the
 * values that have no way back.
 */
#include "Support.h"
#include "crypto/CipherFactory.h"

using namespace lumaris;
using namespace lumaris::CipherFactory;

TEST(CipherFactory, EveryCipherWorksWithItsSizes) {
    for (int i = 0; i <= int(saTripleDES_cbc); ++i) {
        auto algorithm = THxSymmetricAlgorithm(i);
        TBytes key = TCases().Bytes(GetCipherKeySize(algorithm)), iv(GetCipherIVSize(algorithm), 3), data(100, 7);
        auto cipher = CreateCipher(algorithm, key, iv);
        EXPECT_EQ(cipher->BlockSize(), GetCipherBlockSize(algorithm));
        cipher->Encrypt(data);
        // A second object starts again from the same key and IV, as the first has moved on with
        // the data.
        auto reader = CreateCipher(algorithm, key, iv);
        // GCM needs the tag before it decrypts, and the tag exists only once the other side has
        // encrypted everything.
        if (reader->Mode() == TCipherMode::cmGCM) reader->SetTag(cipher->GetTag());
        reader->Decrypt(data);
        EXPECT_EQ(data, TBytes(100, 7)) << i;
        // Names are matched without regard to case, so the name in capitals must lead back too.
        EXPECT_EQ(SSHNameToCipher(AsciiUpper(CipherToSSHName(algorithm))), algorithm);
    }
    // Blowfish takes keys of many lengths, so the size depends on the mode and not on the cipher
    // alone.
    EXPECT_EQ(GetCipherKeySize(saBlowfish_ctr), 32u);
    EXPECT_EQ(GetCipherKeySize(saBlowfish_cbc), 16u);
    EXPECT_EQ(OidToCipher("1.2.840.113549.3.7"), saTripleDES_cbc);
    // A cipher without an identifier is an error, not an empty string.
    EXPECT_EQ(CodeOf([] { CipherToOid(saAES256_ctr); }), heCipherNotSupported);
    EXPECT_EQ(CodeOf([] { OidToCipher(""); }), heCipherNotSupported);
    EXPECT_EQ(CodeOf([] { SSHNameToCipher("aes512-cbc"); }), heInvalidCipherAlgorithm);
    EXPECT_EQ(CodeOf([] { CreateCipher(THxSymmetricAlgorithm(99), {}, {}); }), heInvalidCipherAlgorithm);
}

TEST(CipherFactory, HashesAndCodes) {
    for (int i = int(haSHA1); i <= int(haMD2); ++i) {
        auto algorithm = THxHashAlgorithm(i);
        EXPECT_EQ(CreateHash(algorithm)->ComputeHash({}).size(), GetHashSize(algorithm));
        EXPECT_EQ(OidToHashAlgorithm(HashAlgorithmToOid(algorithm)), algorithm);
        EXPECT_EQ(NameToHashAlgorithm(HashAlgorithmToName(algorithm)), algorithm);
    }
    for (int i = 0; i <= int(hmacMD5); ++i) {
        auto algorithm = THxHMACAlgorithm(i);
        EXPECT_EQ(CreateHMAC(algorithm, TBytes(5))->ComputeHash({}).size(), GetHMACSize(algorithm));
        EXPECT_EQ(SSHNameToHMAC(HMACToSSHName(algorithm)), algorithm);
    }
    EXPECT_EQ(GetHashSize(haNone), 0u);
    // An empty identifier means no hash, but the way back is closed: haNone has no identifier and
    // can't be created.
    EXPECT_EQ(OidToHashAlgorithm(""), haNone);
    EXPECT_EQ(CodeOf([] { CreateHash(haNone); }), heInvalidHashAlgorithm);
    EXPECT_EQ(CodeOf([] { HashAlgorithmToOid(haNone); }), heUnknownHashAlgorithm);
    // The identifier must match exactly; the trailing space isn't trimmed.
    EXPECT_EQ(CodeOf([] { OidToHashAlgorithm("1.3.14.3.2.26 "); }), heUnknownHashAlgorithm);
}

TEST(CipherFactory, KeyExchangesAndCompressions) {
    for (int i = 1; i <= int(keDHExchSha1); ++i)
        EXPECT_EQ(SSHNameToKeyExchange(KeyExchangeToSSHName(THxKeyExchangeAlgorithm(i))), THxKeyExchangeAlgorithm(i));
    // One algorithm has two names, written as a list. The loop above passes the whole list back,
    // so the lookup has to accept it as well as either name alone.
    EXPECT_EQ(KeyExchangeToSSHName(keCurve25519Sha256), "curve25519-sha256,curve25519-sha256@libssh.org");
    for (const char* name : {"curve25519-sha256", "curve25519-sha256@libssh.org"})
        EXPECT_EQ(SSHNameToKeyExchange(name), keCurve25519Sha256);
    EXPECT_EQ(SSHNameToCompression(CompressionToSSHName(csaZLibOpenSSH)), csaZLibOpenSSH);
    EXPECT_EQ(CodeOf([] { SSHNameToCompression("lzma"); }), heInvalidCompressionAlgorithm);
    EXPECT_EQ(CodeOf([] { SSHNameToKeyExchange("none"); }), heInvalidKeyExchangeAlgorithm);
}

TEST(CipherFactory, KeysAndSignatures) {
    EXPECT_EQ(SSHNameToPublicKeyAlgorithm("RSA-SHA2-512"), aaRSA);
    // The prefix is enough to recognise an elliptic key, whatever curve follows it.
    EXPECT_EQ(SSHNameToPublicKeyAlgorithm("ecdsa-anything"), aaEC);
    EXPECT_EQ(CodeOf([] { SSHNameToPublicKeyAlgorithm("ecds"); }), heInvalidPublicKeyAlgorithm);
    EXPECT_EQ(SSHNameToSignatureHash("ecdsa-sha2-nistp384"), haSHA2_384);
    EXPECT_EQ(SSHNameToSignatureHash("ssh-ed25519"), haNone);
    // An unknown name falls back to SHA-1 instead of throwing, so a misspelt name goes unnoticed
    // here.
    EXPECT_EQ(SSHNameToSignatureHash("no such name"), haSHA1);
    EXPECT_EQ(GetSSHKeyTypeName(aaEC, THxECName::secp256r1), "ecdsa-sha2-nistp256");
    EXPECT_EQ(GetSSHKeyTypeName(aaEC, THxECName::secp256k1), "ecdsa-sha2-1.3.132.0.10");
    EXPECT_EQ(GetSSHKeyTypeName(aaEC, THxECName::x25519), "ssh-ed25519");
    EXPECT_EQ(GetDefaultSignatureHash(aaEC, THxECName::secp384r1), haSHA2_384);
    EXPECT_EQ(GetDefaultSignatureHash(aaEC, THxECName::secp521r1), haSHA2_512);
    EXPECT_EQ(GetDefaultSignatureHash(aaEC, THxECName::x25519), haNone);
    // The curve matters for elliptic keys alone; with RSA it is ignored.
    EXPECT_EQ(GetDefaultSignatureHash(aaRSA, THxECName::x25519), haSHA1);
    // Stops before saEC_SHA1. The identifier of saEC_SHA256 is understood when read, as below, but
    // asking for it throws, so it can't make the round trip.
    for (int i = int(saRSA_Encryption); i < int(saEC_SHA1); ++i)
        EXPECT_EQ(OidToSignatureAlgorithm(SignatureAlgorithmToOid(THxSignatureAlgorithm(i))), THxSignatureAlgorithm(i));
    EXPECT_EQ(OidToSignatureAlgorithm("1.2.840.10045.4.3.2"), saEC_SHA256);
    EXPECT_EQ(OidToSignatureAlgorithm(""), saUnknown);
    for (auto algorithm : {saUnknown, saEC_SHA256})
        EXPECT_EQ(CodeOf([&] { SignatureAlgorithmToOid(algorithm); }), heUnknownSignatureAlgorithm);
    EXPECT_EQ(SignatureAlgorithmToHash(saDSA_SHA224), haSHA2_224);
    EXPECT_EQ(SignatureAlgorithmToHash(saEC_SHA256), haNone);
}
