/*
 * Keeps the table of cipher suites and finds its rows by code, by enum value or by name. The enum
 * value serves as the index, so the table and THxSSLCipherAlgorithm must list the suites in the
 * same order; the other two ways search from the start. The rows are constants that live as long
 * as the program, so callers may keep pointers to them and compare suites by address. Lists of
 * suites, whether read from text or taken from the defaults, keep their order, which is the order
 * of preference in the client's hello.
 */
#include "tls/CipherSuites.h"

#include <algorithm>

#include "base/Text.h"
#include "crypto/Aes.h"
#include "crypto/Chacha20Poly1305.h"
#include "crypto/Des.h"
#include "crypto/Rc4.h"
#include "transport/HxUtils.h"

namespace lumaris::CipherSuites {

namespace {

// Gives each cipher a function of the same type, which the table can hold as a plain pointer. That
// is why it returns the base class; each call makes a new object that belongs to the caller.
template <class T>
std::unique_ptr<TSymmetricAlgorithm> Make() {
    return std::make_unique<T>();
}
constexpr auto Aes = Make<TCipher_Rijndael>;
constexpr auto Chacha = Make<TCipher_Chacha20Poly1305>;
constexpr auto Des = Make<TCipher_1DES>;
constexpr auto Des3 = Make<TCipher_3DES>;
constexpr auto Rc4 = Make<TCipher_RC4>;

// The versions that a row may be used with. In a row they follow the sizes of key and IV in bytes
// and the hash. A GCM suite of TLS 1.2 has an IV size of 4, because the other 8 bytes of the nonce
// travel with each record; ChaCha20 and the suites of TLS 1.3 derive all 12. The RC4 rows have 0,
// as a stream cipher takes no IV.
constexpr THxSSLProtocols UpTo10{spSsl3, spTls1}, UpTo11{spSsl3, spTls1, spTls11},
    UpTo12{spSsl3, spTls1, spTls11, spTls12}, From10To12{spTls1, spTls11, spTls12}, Only12{spTls12}, Only13{spTls13};

using enum TCipherMode;

// clang-format off
constexpr TCipherDefinition Suites[] = {
    {caAnon_RC4_128_MD5, 0x0018, "ANON_RC4_128_MD5", kxAnonymous, Rc4, cmECB, 16, 0, haMD5, UpTo10},
    {caAnon_3DES_168_CBC_SHA, 0x001B, "ANON_3DES_168_CBC_SHA", kxAnonymous, Des3, cmCBC, 24, 8, haSHA1, UpTo12},
    {caAnon_AES_128_CBC_SHA, 0x0034, "ANON_AES_128_CBC_SHA", kxAnonymous, Aes, cmCBC, 16, 16, haSHA1, UpTo12},
    {caAnon_AES_256_CBC_SHA, 0x003A, "ANON_AES_256_CBC_SHA", kxAnonymous, Aes, cmCBC, 32, 16, haSHA1, UpTo12},
    {caAnon_AES_128_CBC_SHA256, 0x006C, "ANON_AES_128_CBC_SHA256", kxAnonymous, Aes, cmCBC, 16, 16, haSHA2_256, UpTo12},
    {caAnon_AES_256_CBC_SHA256, 0x006D, "ANON_AES_256_CBC_SHA256", kxAnonymous, Aes, cmCBC, 32, 16, haSHA2_256, UpTo12},
    {caRSA_RC4_128_MD5, 0x0004, "RSA_RC4_128_MD5", kxRSA, Rc4, cmECB, 16, 0, haMD5, UpTo10},
    {caRSA_RC4_128_SHA, 0x0005, "RSA_RC4_128_SHA", kxRSA, Rc4, cmECB, 16, 0, haSHA1, UpTo10},
    {caRSA_DES_56_CBC_SHA, 0x0009, "RSA_DES_56_CBC_SHA", kxRSA, Des, cmCBC, 8, 8, haSHA1, UpTo11},
    {caRSA_3DES_168_CBC_SHA, 0x000A, "RSA_3DES_168_CBC_SHA", kxRSA, Des3, cmCBC, 24, 8, haSHA1, UpTo12},
    {caRSA_AES_128_CBC_SHA, 0x002F, "RSA_AES_128_CBC_SHA", kxRSA, Aes, cmCBC, 16, 16, haSHA1, UpTo12},
    {caRSA_AES_256_CBC_SHA, 0x0035, "RSA_AES_256_CBC_SHA", kxRSA, Aes, cmCBC, 32, 16, haSHA1, UpTo12},
    {caRSA_AES_128_CBC_SHA256, 0x003C, "RSA_AES_128_CBC_SHA256", kxRSA, Aes, cmCBC, 16, 16, haSHA2_256, UpTo12},
    {caRSA_AES_256_CBC_SHA256, 0x003D, "RSA_AES_256_CBC_SHA256", kxRSA, Aes, cmCBC, 32, 16, haSHA2_256, UpTo12},
    {caRSA_AES_128_GCM_SHA256, 0x009C, "RSA_AES_128_GCM_SHA256", kxRSA, Aes, cmGCM, 16, 4, haSHA2_256, Only12},
    {caRSA_AES_256_GCM_SHA384, 0x009D, "RSA_AES_256_GCM_SHA384", kxRSA, Aes, cmGCM, 32, 4, haSHA2_384, Only12},
    {caDHE_RSA_DES_56_CBC_SHA, 0x0015, "DHE_RSA_DES_56_CBC_SHA", kxDHE_RSA, Des, cmCBC, 8, 8, haSHA1, UpTo11},
    {caDHE_RSA_3DES_168_CBC_SHA, 0x0016, "DHE_RSA_3DES_168_CBC_SHA", kxDHE_RSA, Des3, cmCBC, 24, 8, haSHA1, UpTo12},
    {caDHE_RSA_AES_128_CBC_SHA, 0x0033, "DHE_RSA_AES_128_CBC_SHA", kxDHE_RSA, Aes, cmCBC, 16, 16, haSHA1, UpTo12},
    {caDHE_RSA_AES_256_CBC_SHA, 0x0039, "DHE_RSA_AES_256_CBC_SHA", kxDHE_RSA, Aes, cmCBC, 32, 16, haSHA1, UpTo12},
    {caDHE_RSA_AES_128_CBC_SHA256, 0x0067, "DHE_RSA_AES_128_CBC_SHA256", kxDHE_RSA, Aes, cmCBC, 16, 16, haSHA2_256, UpTo12},
    {caDHE_RSA_AES_256_CBC_SHA256, 0x006B, "DHE_RSA_AES_256_CBC_SHA256", kxDHE_RSA, Aes, cmCBC, 32, 16, haSHA2_256, UpTo12},
    {caDHE_RSA_AES_128_GCM_SHA256, 0x009E, "DHE_RSA_AES_128_GCM_SHA256", kxDHE_RSA, Aes, cmGCM, 16, 4, haSHA2_256, Only12},
    {caDHE_RSA_AES_256_GCM_SHA384, 0x009F, "DHE_RSA_AES_256_GCM_SHA384", kxDHE_RSA, Aes, cmGCM, 32, 4, haSHA2_384, Only12},
    {caDHE_RSA_CHACHA20_POLY1305_SHA256, 0xCCAA, "DHE_RSA_CHACHA20_POLY1305_SHA256", kxDHE_RSA, Chacha, cmGCM, 32, 12, haSHA2_256, Only12},
    {caECDHE_RSA_RC4_128_SHA, 0xC011, "ECDHE_RSA_RC4_128_CBC_SHA", kxECDHE_RSA, Rc4, cmECB, 16, 0, haSHA1, UpTo10},
    {caECDHE_RSA_3DES_168_CBC_SHA, 0xC012, "ECDHE_RSA_3DES_168_CBC_SHA", kxECDHE_RSA, Des3, cmCBC, 24, 8, haSHA1, UpTo12},
    {caECDHE_RSA_AES_128_CBC_SHA, 0xC013, "ECDHE_RSA_AES_128_CBC_SHA", kxECDHE_RSA, Aes, cmCBC, 16, 16, haSHA1, UpTo12},
    {caECDHE_RSA_AES_256_CBC_SHA, 0xC014, "ECDHE_RSA_AES_256_CBC_SHA", kxECDHE_RSA, Aes, cmCBC, 32, 16, haSHA1, UpTo12},
    {caECDHE_RSA_AES_128_CBC_SHA256, 0xC027, "ECDHE_RSA_AES_128_CBC_SHA256", kxECDHE_RSA, Aes, cmCBC, 16, 16, haSHA2_256, From10To12},
    {caECDHE_RSA_AES_256_CBC_SHA384, 0xC028, "ECDHE_RSA_AES_256_CBC_SHA384", kxECDHE_RSA, Aes, cmCBC, 32, 16, haSHA2_384, From10To12},
    {caECDHE_RSA_AES_128_GCM_SHA256, 0xC02F, "ECDHE_RSA_AES_128_GCM_SHA256", kxECDHE_RSA, Aes, cmGCM, 16, 4, haSHA2_256, Only12},
    {caECDHE_RSA_AES_256_GCM_SHA384, 0xC030, "ECDHE_RSA_AES_256_GCM_SHA384", kxECDHE_RSA, Aes, cmGCM, 32, 4, haSHA2_384, Only12},
    {caECDHE_RSA_CHACHA20_POLY1305_SHA256, 0xCCA8, "ECDHE_RSA_CHACHA20_POLY1305_SHA256", kxECDHE_RSA, Chacha, cmGCM, 32, 12, haSHA2_256, Only12},
    {caECDHE_ECDSA_RC4_128_SHA, 0xC007, "ECDHE_ECDSA_RC4_128_SHA", kxECDHE_ECDSA, Rc4, cmECB, 16, 0, haSHA1, UpTo10},
    {caECDHE_ECDSA_3DES_168_CBC_SHA, 0xC008, "ECDHE_ECDSA_3DES_168_CBC_SHA", kxECDHE_ECDSA, Des3, cmCBC, 24, 8, haSHA1, UpTo12},
    {caECDHE_ECDSA_AES_128_CBC_SHA, 0xC009, "ECDHE_ECDSA_AES_128_CBC_SHA", kxECDHE_ECDSA, Aes, cmCBC, 16, 16, haSHA1, UpTo12},
    {caECDHE_ECDSA_AES_256_CBC_SHA, 0xC00A, "ECDHE_ECDSA_AES_256_CBC_SHA", kxECDHE_ECDSA, Aes, cmCBC, 32, 16, haSHA1, UpTo12},
    {caECDHE_ECDSA_AES_128_CBC_SHA256, 0xC023, "ECDHE_ECDSA_AES_128_CBC_SHA256", kxECDHE_ECDSA, Aes, cmCBC, 16, 16, haSHA2_256, From10To12},
    {caECDHE_ECDSA_AES_256_CBC_SHA384, 0xC024, "ECDHE_ECDSA_AES_256_CBC_SHA384", kxECDHE_ECDSA, Aes, cmCBC, 32, 16, haSHA2_384, From10To12},
    {caECDHE_ECDSA_AES_128_GCM_SHA256, 0xC02B, "ECDHE_ECDSA_AES_128_GCM_SHA256", kxECDHE_ECDSA, Aes, cmGCM, 16, 4, haSHA2_256, Only12},
    {caECDHE_ECDSA_AES_256_GCM_SHA384, 0xC02C, "ECDHE_ECDSA_AES_256_GCM_SHA384", kxECDHE_ECDSA, Aes, cmGCM, 32, 4, haSHA2_384, Only12},
    {caECDHE_ECDSA_CHACHA20_POLY1305_SHA256, 0xCCA9, "ECDHE_ECDSA_CHACHA20_POLY1305_SHA256", kxECDHE_ECDSA, Chacha, cmGCM, 32, 12, haSHA2_256, Only12},
    {caAES_128_GCM_SHA256, 0x1301, "AES_128_GCM_SHA256", kxAny, Aes, cmGCM, 16, 12, haSHA2_256, Only13},
    {caAES_256_GCM_SHA384, 0x1302, "AES_256_GCM_SHA384", kxAny, Aes, cmGCM, 32, 12, haSHA2_384, Only13},
    {caCHACHA20_POLY1305_SHA256, 0x1303, "CHACHA20_POLY1305_SHA256", kxAny, Chacha, cmGCM, 32, 12, haSHA2_256, Only13},
};
// clang-format on

}  // namespace

// The code comes from the other side and may be anything, hence null instead of an exception. The
// result points into the table and isn't to be freed.
const TCipherDefinition* FindByCode(uint16_t code) {
    auto found = std::ranges::find(Suites, code, &TCipherDefinition::Code);
    return found == std::end(Suites) ? nullptr : found;
}

// caNone is 0 and has no row, so caAnon_RC4_128_MD5, which is 1, stands at index 0. For caNone the
// subtraction would wrap round to a huge index. A new suite has to go to the same place in the
// enum and in the table, or every suite behind it gets the wrong row.
const TCipherDefinition& Get(THxSSLCipherAlgorithm algorithm) { return Suites[size_t(algorithm) - 1]; }

std::string_view CipherAlgorithmToName(THxSSLCipherAlgorithm algorithm) {
    // caNone is caught before Get, which has no row for it.
    return algorithm == caNone ? "NONE" : Get(algorithm).Name;
}

THxSSLCipherAlgorithm NameToCipherAlgorithm(std::string_view name) {
    // The name is brought to the table's form step by step: "tls-rsa-with-aes-128-cbc-sha" becomes
    // "TLS_RSA_WITH_AES_128_CBC_SHA", then "TLS_RSA_AES_128_CBC_SHA" and at last
    // "RSA_AES_128_CBC_SHA". Letters and hyphens come first, because the searches for "WITH_" and
    // "TLS_" expect capitals and underscores. A name of TLS 1.3 has no "WITH_" and loses only its
    // start.
    std::string wanted = AsciiUpper(name);
    std::ranges::replace(wanted, '-', '_');
    if (size_t with = wanted.find("WITH_"); with != wanted.npos) wanted.erase(with, 5);
    if (wanted.starts_with("TLS_")) wanted.erase(0, 4);
    if (wanted == "NONE") return caNone;
    auto found = std::ranges::find(Suites, wanted, &TCipherDefinition::Name);
    if (found == std::end(Suites)) throw EHxError(heInvalidCipherAlgorithm);
    return found->Algorithm;
}

// The comma goes before each name but the first, which is known by the text still being empty. An
// empty list gives an empty text.
std::string ToText(std::span<const THxSSLCipherAlgorithm> suites) {
    std::string text;
    for (THxSSLCipherAlgorithm suite : suites)
        text.append(text.empty() ? "" : ",").append(CipherAlgorithmToName(suite));
    return text;
}

// Order and duplicates are kept. One unknown name throws for the whole list; "NONE" is taken as
// caNone, which the client's handshake skips.
std::vector<THxSSLCipherAlgorithm> FromText(std::string_view text) {
    std::vector<THxSSLCipherAlgorithm> suites;
    for (const std::string& name : SplitToStrings(text, ',', true)) suites.push_back(NameToCipherAlgorithm(name));
    return suites;
}

// The array is static, so the span stays valid after the return. Key exchanges that keep earlier
// traffic secret if the server's key gets known go before plain RSA: even the GCM suites of RSA
// stand behind the CBC suites of DHE. Anonymous suites, RC4 and single DES aren't in it and have
// to be asked for by name.
std::span<const THxSSLCipherAlgorithm> Defaults() {
    // clang-format off
    static constexpr THxSSLCipherAlgorithm defaults[] = {
        caAES_256_GCM_SHA384, caAES_128_GCM_SHA256, caECDHE_RSA_AES_256_GCM_SHA384, caECDHE_RSA_AES_128_GCM_SHA256,
        caECDHE_ECDSA_AES_256_GCM_SHA384, caECDHE_ECDSA_AES_128_GCM_SHA256, caDHE_RSA_AES_256_GCM_SHA384,
        caDHE_RSA_AES_128_GCM_SHA256, caECDHE_RSA_AES_256_CBC_SHA, caECDHE_RSA_AES_128_CBC_SHA,
        caECDHE_RSA_AES_256_CBC_SHA384, caECDHE_RSA_AES_128_CBC_SHA256, caECDHE_RSA_3DES_168_CBC_SHA,
        caECDHE_ECDSA_AES_256_CBC_SHA, caECDHE_ECDSA_AES_128_CBC_SHA, caECDHE_ECDSA_AES_256_CBC_SHA384,
        caECDHE_ECDSA_AES_128_CBC_SHA256, caECDHE_ECDSA_3DES_168_CBC_SHA, caDHE_RSA_AES_256_CBC_SHA,
        caDHE_RSA_AES_128_CBC_SHA, caDHE_RSA_AES_256_CBC_SHA256, caDHE_RSA_AES_128_CBC_SHA256,
        caDHE_RSA_3DES_168_CBC_SHA, caRSA_AES_256_GCM_SHA384, caRSA_AES_128_GCM_SHA256, caRSA_AES_256_CBC_SHA,
        caRSA_AES_128_CBC_SHA, caRSA_AES_256_CBC_SHA256, caRSA_AES_128_CBC_SHA256, caRSA_3DES_168_CBC_SHA,
        caCHACHA20_POLY1305_SHA256, caECDHE_RSA_CHACHA20_POLY1305_SHA256, caECDHE_ECDSA_CHACHA20_POLY1305_SHA256
    };
    // clang-format on
    return defaults;
}

// Returns a list of its own, unlike Defaults, since it is put together at each call.
std::vector<THxSSLCipherAlgorithm> WebDefaults() {
    std::vector<THxSSLCipherAlgorithm> suites = {
        caAES_256_GCM_SHA384,
        caAES_128_GCM_SHA256,
        caCHACHA20_POLY1305_SHA256,
        caECDHE_RSA_AES_256_GCM_SHA384,
        caECDHE_RSA_AES_128_GCM_SHA256,
        caECDHE_RSA_CHACHA20_POLY1305_SHA256,
        caECDHE_ECDSA_AES_256_GCM_SHA384,
        caECDHE_ECDSA_AES_128_GCM_SHA256,
        caECDHE_ECDSA_CHACHA20_POLY1305_SHA256,
    };
    // Adds the rest in the order of Defaults. The nine suites above are in Defaults too, so the
    // result has the same 33 suites, and the first one added is caDHE_RSA_AES_256_GCM_SHA384.
    for (THxSSLCipherAlgorithm suite : Defaults())
        if (std::ranges::find(suites, suite) == suites.end()) suites.push_back(suite);
    return suites;
}

}  // namespace lumaris::CipherSuites
