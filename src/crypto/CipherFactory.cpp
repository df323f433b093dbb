/*
 * Translates between algorithm values, SSH names and object identifiers, and builds cipher, hash
 * and HMAC objects for them. Constant tables hold the facts: a value is the index of its own row,
 * so Row needs just a bounds check, while FindName and FindOid go through a table from the top and
 * return the first match. A static_assert ties the order of the tables to the enumerations. These
 * three helpers are told which error code to raise, so one table can fail with different codes for
 * different callers. Nothing is remembered between calls.
 */
#include "crypto/CipherFactory.h"

#include <iterator>

#include "base/HxErrors.h"
#include "crypto/Aes.h"
#include "crypto/Blowfish.h"
#include "crypto/Cast128.h"
#include "crypto/Chacha20Poly1305.h"
#include "crypto/Des.h"
#include "crypto/ECCurves.h"
#include "crypto/Hash.h"
#include "crypto/Hmac.h"
#include "crypto/Md2.h"
#include "crypto/Rc2.h"
#include "crypto/Rc4.h"

namespace lumaris::CipherFactory {

namespace {

using TCipherFactory = std::unique_ptr<TSymmetricAlgorithm> (*)();
// Gives constructors of different classes one plain function type, so that their addresses can
// stand in a constant table.
template <class T>
std::unique_ptr<TSymmetricAlgorithm> Make() {
    return std::make_unique<T>();
}

// The tables are indexed by their first column.
struct TCipherRow {
    // Repeats the row's index: InOrder checks it, and the searches by text return it.
    THxSymmetricAlgorithm Value;
    TCipherFactory Factory;
    TCipherMode Mode;
    // Sizes in bytes, as the GetCipher...Size functions report them. CreateCipher doesn't compare
    // its key and IV with them; it leaves that to the cipher object.
    size_t Key, Block, IV;
    // An empty Oid means that the cipher has none, which CipherToOid turns into an error.
    const char *Name, *Oid;
};
using enum TCipherMode;
// The AES rows of one mode share a factory and differ in the key size, so the length of the key
// that is set later decides the variant. The ChaCha20 row sets just the mode: SetPolyPadding,
// which SSH's construction needs, is left to whoever creates the object.
constexpr TCipherRow Ciphers[] = {
    {saAES256_ctr, Make<TCipher_Rijndael>, cmCTR, 32, 16, 16, "aes256-ctr", ""},
    {saAES192_ctr, Make<TCipher_Rijndael>, cmCTR, 24, 16, 16, "aes192-ctr", ""},
    {saAES128_ctr, Make<TCipher_Rijndael>, cmCTR, 16, 16, 16, "aes128-ctr", ""},
    {saAES256_gcm, Make<TCipher_Rijndael>, cmGCM, 32, 16, 12, "aes256-gcm@openssh.com", ""},
    {saAES128_gcm, Make<TCipher_Rijndael>, cmGCM, 16, 16, 12, "aes128-gcm@openssh.com", ""},
    {saAES256_cbc, Make<TCipher_Rijndael>, cmCBC, 32, 16, 16, "aes256-cbc", "2.16.840.1.101.3.4.1.42"},
    {saAES192_cbc, Make<TCipher_Rijndael>, cmCBC, 24, 16, 16, "aes192-cbc", "2.16.840.1.101.3.4.1.22"},
    {saAES128_cbc, Make<TCipher_Rijndael>, cmCBC, 16, 16, 16, "aes128-cbc", "2.16.840.1.101.3.4.1.2"},
    {saChacha20Poly1305, Make<TCipher_Chacha20Poly1305>, cmCTR, 32, 64, 12, "chacha20-poly1305@openssh.com", ""},
    {saBlowfish_ctr, Make<TCipher_Blowfish>, cmCTR, 32, 8, 8, "blowfish-ctr", ""},
    {saBlowfish_cbc, Make<TCipher_Blowfish>, cmCBC, 16, 8, 8, "blowfish-cbc", ""},
    {saCast128_cbc, Make<TCipher_Cast128>, cmCBC, 16, 8, 8, "cast128-cbc", ""},
    {saTripleDES_ctr, Make<TCipher_3DES>, cmCTR, 24, 8, 8, "3des-ctr", ""},
    {saTripleDES_cbc, Make<TCipher_3DES>, cmCBC, 24, 8, 8, "3des-cbc", "1.2.840.113549.3.7"},
};

struct TCipherExRow {
    THxSymmetricAlgorithmEx Value;
    TCipherFactory Factory;
};
// No mode, sizes or names here: the mode comes from the caller of CreateCipherEx, and the three
// AES rows make the same kind of object.
constexpr TCipherExRow CiphersEx[] = {
    {sa_DES, Make<TCipher_1DES>},        {sa_TripleDES, Make<TCipher_3DES>},  {sa_Blowfish, Make<TCipher_Blowfish>},
    {sa_AES128, Make<TCipher_Rijndael>}, {sa_AES192, Make<TCipher_Rijndael>}, {sa_AES256, Make<TCipher_Rijndael>},
    {sa_Cast128, Make<TCipher_Cast128>}, {sa_RC2, Make<TCipher_RC2>},         {sa_RC4, Make<TCipher_RC4>},
};

struct THashRow {
    THxHashAlgorithm Value;
    // Null for haNone, which has a row but no object. Get it through GetHashClass, which checks
    // for that.
    THashFactory Factory;
    size_t Size;
    const char *Name, *Oid;
};
constexpr THashRow Hashes[] = {
    {haNone, nullptr, 0, "NONE", ""},
    {haSHA1, MakeHash<THash_SHA1>, 20, "SHA1", "1.3.14.3.2.26"},
    {haSHA2_256, MakeHash<THash_SHA2_256>, 32, "SHA256", "2.16.840.1.101.3.4.2.1"},
    {haSHA2_512, MakeHash<THash_SHA2_512>, 64, "SHA512", "2.16.840.1.101.3.4.2.3"},
    {haSHA2_224, MakeHash<THash_SHA2_224>, 28, "SHA224", "2.16.840.1.101.3.4.2.4"},
    {haSHA2_384, MakeHash<THash_SHA2_384>, 48, "SHA384", "2.16.840.1.101.3.4.2.2"},
    {haMD5, MakeHash<THash_MD5>, 16, "MD5", "1.2.840.113549.2.5"},
    {haMD4, MakeHash<THash_MD4>, 16, "MD4", "1.2.840.113549.2.4"},
    {haMD2, MakeHash<THash_MD2>, 16, "MD2", "1.2.840.113549.2.2"},
};

struct THMACRow {
    THxHMACAlgorithm Value;
    THxHashAlgorithm Hash;
    const char* Name;
};
// An "etm" row has the same hash as its plain partner, so CreateHMAC builds the same object for
// both. Whether the MAC covers the encrypted or the plain packet is up to the code that uses it.
constexpr THMACRow HMACs[] = {
    {hmacSHA2_256, haSHA2_256, "hmac-sha2-256"},
    {hmacSHA2_512, haSHA2_512, "hmac-sha2-512"},
    {hmacSHA2_224, haSHA2_224, "hmac-sha2-224"},
    {hmacSHA2_384, haSHA2_384, "hmac-sha2-384"},
    {hmacSHA2_256_etm, haSHA2_256, "hmac-sha2-256-etm@openssh.com"},
    {hmacSHA2_512_etm, haSHA2_512, "hmac-sha2-512-etm@openssh.com"},
    {hmacSHA2_224_etm, haSHA2_224, "hmac-sha2-224-etm@openssh.com"},
    {hmacSHA2_384_etm, haSHA2_384, "hmac-sha2-384-etm@openssh.com"},
    {hmacSHA1, haSHA1, "hmac-sha1"},
    {hmacSHA1_etm, haSHA1, "hmac-sha1-etm@openssh.com"},
    {hmacMD5, haMD5, "hmac-md5"},
};

struct TKeyExchangeRow {
    THxKeyExchangeAlgorithm Value;
    const char* Name;
};
// A second name for keCurve25519Sha256. It stands outside the table because a value has exactly
// one row there, so both directions of the mapping treat it by hand.
constexpr char OldCurve25519Name[] = "curve25519-sha256@libssh.org";
constexpr TKeyExchangeRow KeyExchanges[] = {
    {keCurve25519Sha256, "curve25519-sha256"},
    {keECDHSha2Nistp521, "ecdh-sha2-nistp521"},
    {keECDHSha2Nistp384, "ecdh-sha2-nistp384"},
    {keECDHSha2Nistp256, "ecdh-sha2-nistp256"},
    {keDHExchSha256, "diffie-hellman-group-exchange-sha256"},
    {keDHGroup16Sha512, "diffie-hellman-group16-sha512"},
    {keDHGroup18Sha512, "diffie-hellman-group18-sha512"},
    {keDHGroup14Sha256, "diffie-hellman-group14-sha256"},
    {keDHGroup14Sha1, "diffie-hellman-group14-sha1"},
    {keDHGroup1Sha1, "diffie-hellman-group1-sha1"},
    {keDHExchSha1, "diffie-hellman-group-exchange-sha1"},
};

struct TCompressionRow {
    THxCompressionAlgorithm Value;
    const char* Name;
};
constexpr TCompressionRow Compressions[] = {{csaNone, "none"}, {csaZLib, "zlib"}, {csaZLibOpenSSH, "zlib@openssh.com"}};

struct TPublicKeyRow {
    THxAsymmetricAlgorithm Value;
    // FindName looks at Name alone. SSHName and HostKeyNames are for output, and
    // SSHNameToPublicKeyAlgorithm has its own list, so a new host key name may have to be added in
    // both places.
    const char *Name, *SSHName, *HostKeyNames;
};
// The order within HostKeyNames matters: in SSH's negotiation the names that a client lists first
// are preferred.
constexpr TPublicKeyRow PublicKeys[] = {
    {aaDSA, "DSA", "ssh-dss", "ssh-dss"},
    {aaRSA, "RSA", "ssh-rsa", "rsa-sha2-256,rsa-sha2-512,ssh-rsa"},
    {aaEC, "EC", "ecdsa", "ecdsa-sha2-nistp521,ecdsa-sha2-nistp384,ecdsa-sha2-nistp256,ssh-ed25519"},
};

struct TSignatureRow {
    THxSignatureAlgorithm Value;
    const char* Oid;
    THxHashAlgorithm Hash;
};
// Rows from saEC_SHA1 on are treated as elliptic curve ones by SignatureAlgorithmToOid. Another
// kind of signature has to go before them, in the enumeration as well as here.
constexpr TSignatureRow Signatures[] = {
    {saUnknown, "", haNone},
    {saRSA_Encryption, "1.2.840.113549.1.1.1", haNone},
    {saRSA_PSS_Encryption, "1.2.840.113549.1.1.10", haNone},
    {saSHA1_RSA_Encryption, "1.2.840.113549.1.1.5", haSHA1},
    {saSHA256_RSA_Encryption, "1.2.840.113549.1.1.11", haSHA2_256},
    {saSHA224_RSA_Encryption, "1.2.840.113549.1.1.14", haSHA2_224},
    {saSHA512_RSA_Encryption, "1.2.840.113549.1.1.13", haSHA2_512},
    {saSHA384_RSA_Encryption, "1.2.840.113549.1.1.12", haSHA2_384},
    {saMD5_RSA_Encryption, "1.2.840.113549.1.1.4", haMD5},
    {saMD4_RSA_Encryption, "1.2.840.113549.1.1.3", haMD4},
    {saMD2_RSA_Encryption, "1.2.840.113549.1.1.2", haMD2},
    {saDSA_Encryption, "1.2.840.10040.4.1", haNone},
    {saDSA_SHA1, "1.2.840.10040.4.3", haSHA1},
    {saDSA_SHA256, "2.16.840.1.101.3.4.3.2", haSHA2_256},
    {saDSA_SHA224, "2.16.840.1.101.3.4.3.1", haSHA2_224},
    {saEC_SHA1, "1.2.840.10045.4.1", haNone},
    {saEC_SHA224, "1.2.840.10045.4.3.1", haNone},
    {saEC_SHA256, "1.2.840.10045.4.3.2", haNone},
    {saEC_SHA384, "1.2.840.10045.4.3.3", haNone},
    {saEC_SHA512, "1.2.840.10045.4.3.4", haNone},
};

// True if row i holds the value i throughout. A value added at the end of an enumeration without a
// row isn't noticed here; Row raises its error for it at run time.
template <class TRow, size_t Count>
constexpr bool InOrder(const TRow (&table)[Count]) {
    for (size_t i = 0; i < Count; ++i)
        if (size_t(table[i].Value) != i) return false;
    return true;
}
static_assert(InOrder(Ciphers) && InOrder(CiphersEx) && InOrder(Hashes) && InOrder(HMACs) && InOrder(KeyExchanges) &&
              InOrder(Compressions) && InOrder(PublicKeys) && InOrder(Signatures));

template <class TRow, size_t Count, class TValue>
const TRow& Row(const TRow (&table)[Count], TValue value, THxErrorCode error) {
    // The conversion to size_t turns a negative value into a huge one, so a single comparison
    // covers both ends.
    if (size_t(value) >= Count) throw EHxError(error);
    // The reference is to a constant table and stays valid for the whole run.
    return table[size_t(value)];
}

// The return type follows the table: it is the enumeration of its Value column.
template <class TRow, size_t Count>
auto FindName(const TRow (&table)[Count], std::string_view name, THxErrorCode error) {
    for (const TRow& row : table)
        if (SameText(row.Name, name)) return row.Value;
    throw EHxError(error);
}

template <class TRow, size_t Count>
auto FindOid(const TRow (&table)[Count], std::string_view oid, THxErrorCode error) {
    // Comparing with a string_view compares the characters, not the pointers. Unlike names,
    // identifiers must match exactly. An empty text would match the first row whose Oid is empty,
    // so callers that don't want this have to exclude it first.
    for (const TRow& row : table)
        if (row.Oid == oid) return row.Value;
    throw EHxError(error);
}

const TCipherRow& CipherRow(THxSymmetricAlgorithm cipher) { return Row(Ciphers, cipher, heInvalidCipherAlgorithm); }
const THashRow& HashRow(THxHashAlgorithm hash) { return Row(Hashes, hash, heInvalidHashAlgorithm); }
// An unknown MAC is reported with the code for hashes, the same that GetHashClass uses, so callers
// of the HMAC functions see one code.
const THMACRow& HMACRow(THxHMACAlgorithm mac) { return Row(HMACs, mac, heInvalidHashAlgorithm); }
const TPublicKeyRow& PublicKeyRow(THxAsymmetricAlgorithm algorithm) {
    return Row(PublicKeys, algorithm, heInvalidPublicKeyAlgorithm);
}

}  // namespace

// ---------------------------------------------------------------- ciphers

std::unique_ptr<TSymmetricAlgorithm> CreateCipher(THxSymmetricAlgorithm algorithm, TByteView key, TByteView iv) {
    const TCipherRow& row = CipherRow(algorithm);
    auto cipher = row.Factory();
    cipher->SetMode(row.Mode);
    // The key goes before the IV: TCipher_Chacha20Poly1305::ExpandKey, for one, clears the nonce,
    // and an IV set earlier would be lost. If one of these calls throws, the unique_ptr destroys
    // the unfinished object.
    cipher->SetKey(key);
    cipher->SetIV(iv);
    return cipher;
}

std::unique_ptr<TSymmetricAlgorithm> CreateCipherEx(THxSymmetricAlgorithmEx algorithm, TCipherMode mode) {
    auto cipher = Row(CiphersEx, algorithm, heInvalidCipherAlgorithm).Factory();
    cipher->SetMode(mode);
    return cipher;
}

size_t GetCipherKeySize(THxSymmetricAlgorithm cipher) { return CipherRow(cipher).Key; }
size_t GetCipherBlockSize(THxSymmetricAlgorithm cipher) { return CipherRow(cipher).Block; }
size_t GetCipherIVSize(THxSymmetricAlgorithm cipher) { return CipherRow(cipher).IV; }
std::string CipherToSSHName(THxSymmetricAlgorithm cipher) { return CipherRow(cipher).Name; }
THxSymmetricAlgorithm SSHNameToCipher(std::string_view name) {
    return FindName(Ciphers, name, heInvalidCipherAlgorithm);
}

std::string CipherToOid(THxSymmetricAlgorithm cipher) {
    // Row is called directly, not through CipherRow, so that a value out of range gives
    // heCipherNotSupported too, like a cipher without an identifier.
    const char* oid = Row(Ciphers, cipher, heCipherNotSupported).Oid;
    if (!*oid) throw EHxError(heCipherNotSupported);
    return oid;
}
THxSymmetricAlgorithm OidToCipher(std::string_view oid) {
    // Without this, an empty text would find the first cipher that has no identifier.
    if (oid.empty()) throw EHxError(heCipherNotSupported);
    return FindOid(Ciphers, oid, heCipherNotSupported);
}

// ---------------------------------------------------------------- hashes

THashFactory GetHashClass(THxHashAlgorithm hash) {
    THashFactory factory = HashRow(hash).Factory;
    // haNone passes the bounds check in HashRow and is stopped here, so CreateHash and CreateHMAC
    // don't get a null factory.
    if (!factory) throw EHxError(heInvalidHashAlgorithm);
    return factory;
}

std::unique_ptr<THashAlgorithm> CreateHash(THxHashAlgorithm hash) { return GetHashClass(hash)(); }
size_t GetHashSize(THxHashAlgorithm hash) { return HashRow(hash).Size; }
std::string HashAlgorithmToName(THxHashAlgorithm hash) { return HashRow(hash).Name; }
THxHashAlgorithm NameToHashAlgorithm(std::string_view name) { return FindName(Hashes, name, heInvalidHashAlgorithm); }

std::string HashAlgorithmToOid(THxHashAlgorithm hash) {
    // The range is checked first, with this function's own error code in place of HashRow's;
    // haNone, which has a row, is refused after it.
    const THashRow& row = Row(Hashes, hash, heUnknownHashAlgorithm);
    if (hash == haNone) throw EHxError(heUnknownHashAlgorithm);
    return row.Oid;
}
THxHashAlgorithm OidToHashAlgorithm(std::string_view oid) { return FindOid(Hashes, oid, heUnknownHashAlgorithm); }

std::unique_ptr<THashAlgorithm> CreateHMAC(THxHMACAlgorithm mac, TByteView key) {
    // THMAC is given the factory, not a finished hash object. The result is used through the same
    // interface as a plain hash.
    return std::make_unique<THMAC>(GetHashClass(HMACRow(mac).Hash), key);
}
// The full length of the hash, as none of the MACs in the table is a shortened one: hmacSHA2_256
// leads to haSHA2_256 and so to 32 bytes.
size_t GetHMACSize(THxHMACAlgorithm mac) { return GetHashSize(HMACRow(mac).Hash); }
std::string HMACToSSHName(THxHMACAlgorithm mac) { return HMACRow(mac).Name; }
THxHMACAlgorithm SSHNameToHMAC(std::string_view name) { return FindName(HMACs, name, heInvalidHashAlgorithm); }

// ---------------------------------------------------------------- key exchange and compression

std::string KeyExchangeToSSHName(THxKeyExchangeAlgorithm algorithm) {
    std::string name = Row(KeyExchanges, algorithm, heInvalidKeyExchangeAlgorithm).Name;
    // The joined text is meant for a list of offers. SSHNameToKeyExchange takes single names and
    // would raise its error for the pair.
    return algorithm == keCurve25519Sha256 ? name + "," + OldCurve25519Name : name;
}
THxKeyExchangeAlgorithm SSHNameToKeyExchange(std::string_view name) {
    // Tested first, since the table knows this value by its newer name only.
    if (SameText(name, OldCurve25519Name)) return keCurve25519Sha256;
    return FindName(KeyExchanges, name, heInvalidKeyExchangeAlgorithm);
}

std::string CompressionToSSHName(THxCompressionAlgorithm algorithm) {
    return Row(Compressions, algorithm, heInvalidCompressionAlgorithm).Name;
}
THxCompressionAlgorithm SSHNameToCompression(std::string_view name) {
    return FindName(Compressions, name, heInvalidCompressionAlgorithm);
}

// ---------------------------------------------------------------- public keys

std::string PublicKeyAlgorithmToName(THxAsymmetricAlgorithm algorithm) { return PublicKeyRow(algorithm).Name; }
THxAsymmetricAlgorithm NameToPublicKeyAlgorithm(std::string_view name) {
    return FindName(PublicKeys, name, heInvalidPublicKeyAlgorithm);
}
std::string PublicKeyAlgorithmToSSHName(THxAsymmetricAlgorithm algorithm) { return PublicKeyRow(algorithm).SSHName; }
std::string HostKeyAlgorithmToSSHNames(THxAsymmetricAlgorithm algorithm) {
    return PublicKeyRow(algorithm).HostKeyNames;
}

// Several names lead to one kind of key, which a search by row can't express: the rsa-sha2 names
// differ from ssh-rsa in the signature's hash, not in the key.
THxAsymmetricAlgorithm SSHNameToPublicKeyAlgorithm(std::string_view name) {
    if (SameText(name, "ssh-dss")) return aaDSA;
    for (const char* rsa : {"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"})
        if (SameText(name, rsa)) return aaRSA;
    // Whatever begins with "ecdsa" counts as EC, even with a curve that isn't supported, so the
    // curve has to be checked separately. For a shorter name substr returns what there is and
    // doesn't throw.
    if (SameText(name, "ssh-ed25519") || SameText(name.substr(0, 5), "ecdsa")) return aaEC;
    throw EHxError(heInvalidPublicKeyAlgorithm);
}

std::string GetSSHKeyTypeName(THxAsymmetricAlgorithm algorithm, THxECName curve) {
    // The curve matters for EC keys alone and is ignored for the others.
    if (algorithm != aaEC) return PublicKeyAlgorithmToSSHName(algorithm);
    std::string name = ECNameToSSHCurveName(curve);
    // The name for x25519 is already complete; other curves get the prefix, so "nistp256" becomes
    // "ecdsa-sha2-nistp256".
    return curve == THxECName::x25519 ? name : "ecdsa-sha2-" + name;
}

THxHashAlgorithm GetDefaultSignatureHash(THxAsymmetricAlgorithm algorithm, THxECName curve) {
    // Going through the row refuses values out of range before DSA and RSA get their common
    // answer.
    if (PublicKeyRow(algorithm).Value != aaEC) return haSHA1;
    // Ed25519 signatures hash the message as part of the algorithm, so no separate hash is chosen.
    if (curve == THxECName::x25519) return haNone;
    size_t bits = 8 * CurveSize(curve);
    // The hash grows with the curve. A size of 32 bytes gives 256 bits and SHA-256, 48 gives 384
    // and SHA-384. For P-521, 66 bytes give 528 bits, which is rounded up but still above 384,
    // hence SHA-512.
    return bits > 384 ? haSHA2_512 : bits > 256 ? haSHA2_384 : haSHA2_256;
}

THxHashAlgorithm SSHNameToSignatureHash(std::string_view name) {
    struct {
        const char* Name;
        THxHashAlgorithm Hash;
    } constexpr known[] = {{"rsa-sha2-256", haSHA2_256},        {"rsa-sha2-512", haSHA2_512},
                           {"ecdsa-sha2-nistp256", haSHA2_256}, {"ecdsa-sha2-nistp384", haSHA2_384},
                           {"ecdsa-sha2-nistp521", haSHA2_512}, {"ssh-ed25519", haNone}};
    for (auto& row : known)
        if (SameText(row.Name, name)) return row.Hash;
    // This is also the regular answer for "ssh-rsa" and "ssh-dss", which aren't in the list above.
    return haSHA1;
}

std::string SignatureAlgorithmToOid(THxSignatureAlgorithm algorithm) {
    const TSignatureRow& row = Row(Signatures, algorithm, heUnknownSignatureAlgorithm);
    // The comparison relies on the EC values being the last of the enumeration. Row has already
    // refused anything past the table's end.
    if (algorithm == saUnknown || algorithm >= saEC_SHA1) throw EHxError(heUnknownSignatureAlgorithm);
    return row.Oid;
}
THxSignatureAlgorithm OidToSignatureAlgorithm(std::string_view oid) {
    return FindOid(Signatures, oid, heUnknownSignatureAlgorithm);
}
THxHashAlgorithm SignatureAlgorithmToHash(THxSignatureAlgorithm algorithm) {
    // The one lookup by value that doesn't throw: a value out of range gives haNone, just like a
    // row without a hash, and the caller can't tell the two apart.
    return size_t(algorithm) < std::size(Signatures) ? Signatures[size_t(algorithm)].Hash : haNone;
}

}  // namespace lumaris::CipherFactory
