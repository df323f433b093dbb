// The algorithms and choices that crypto/, pki/, tls/ and ssh/ name. The order of the
// values is fixed: tables are indexed by them.
#pragma once

namespace lumaris {

// clang-format off

// A cipher with its mode, as SSH and TLS negotiate it.
enum class THxSymmetricAlgorithm {
    saAES256_ctr, saAES192_ctr, saAES128_ctr, saAES256_gcm, saAES128_gcm, saAES256_cbc, saAES192_cbc, saAES128_cbc,
    saChacha20Poly1305, saBlowfish_ctr, saBlowfish_cbc, saCast128_cbc, saTripleDES_ctr, saTripleDES_cbc
};

// A cipher alone.
enum class THxSymmetricAlgorithmEx {
    sa_DES, sa_TripleDES, sa_Blowfish, sa_AES128, sa_AES192, sa_AES256, sa_Cast128, sa_RC2, sa_RC4
};

enum class THxHashAlgorithm {
    haNone, haSHA1, haSHA2_256, haSHA2_512, haSHA2_224, haSHA2_384, haMD5, haMD4, haMD2
};

// "etm": the code is made of the encrypted text.
enum class THxHMACAlgorithm {
    hmacSHA2_256, hmacSHA2_512, hmacSHA2_224, hmacSHA2_384, hmacSHA2_256_etm, hmacSHA2_512_etm, hmacSHA2_224_etm,
    hmacSHA2_384_etm, hmacSHA1, hmacSHA1_etm, hmacMD5
};

enum class THxKeyExchangeAlgorithm {
    keCurve25519Sha256, keECDHSha2Nistp521, keECDHSha2Nistp384, keECDHSha2Nistp256, keDHExchSha256,
    keDHGroup16Sha512, keDHGroup18Sha512, keDHGroup14Sha256, keDHGroup14Sha1, keDHGroup1Sha1, keDHExchSha1
};

enum class THxAsymmetricAlgorithm { aaDSA, aaRSA, aaEC };

enum class THxSignatureAlgorithm {
    saUnknown, saRSA_Encryption, saRSA_PSS_Encryption, saSHA1_RSA_Encryption, saSHA256_RSA_Encryption,
    saSHA224_RSA_Encryption, saSHA512_RSA_Encryption, saSHA384_RSA_Encryption, saMD5_RSA_Encryption,
    saMD4_RSA_Encryption, saMD2_RSA_Encryption, saDSA_Encryption, saDSA_SHA1, saDSA_SHA256, saDSA_SHA224,
    saEC_SHA1, saEC_SHA224, saEC_SHA256, saEC_SHA384, saEC_SHA512
};

enum class THxCompressionAlgorithm { csaNone, csaZLib, csaZLibOpenSSH };
enum class THxCompression { csNone, csAllowed, csRequired };  // off, offered, insisted on

enum class THxECName {
    x25519, secp160r1, secp160r2, secp160k1, secp192r1, secp192k1, secp224r1, secp224k1, secp256r1, secp256k1,
    secp384r1, secp521r1, sect163r1, sect163r2, sect163k1, sect193r1, sect193r2, sect233r1, sect233k1, sect239k1,
    sect283r1, sect283k1, sect409r1, sect409k1, sect571r1, sect571k1
};

enum class THxEventCallMode { ecAsynchronous, ecSynchronous, ecDirectly };

using enum THxSymmetricAlgorithm;
using enum THxSymmetricAlgorithmEx;
using enum THxHashAlgorithm;
using enum THxHMACAlgorithm;
using enum THxKeyExchangeAlgorithm;
using enum THxAsymmetricAlgorithm;
using enum THxSignatureAlgorithm;
using enum THxCompressionAlgorithm;
using enum THxCompression;
using enum THxEventCallMode;

// clang-format on

}  // namespace lumaris
