/*
 * Decrypts data whose algorithm identifier names a password-based scheme. DecryptWithPassword
 * reads the identifier and branches: PBES2 takes its key from PBKDF2 over the UTF-8 password and
 * its initial value from the file, while the older schemes derive both from the UTF-16 password
 * through DerivePkcs12. Both ways end in DecryptBlocks, whose look at the padding is the only test
 * of the result, so a wrong password shows itself there as heBrokenKey.
 */
#include "pki/PasswordEncryption.h"

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"
#include "crypto/Hmac.h"

namespace lumaris {

namespace {

constexpr char Pbes2Oid[] = "1.2.840.113549.1.5.13", Pbkdf2Oid[] = "1.2.840.113549.1.5.12";

struct {
    const char* Oid;
    THxHashAlgorithm Hash;
} constexpr KeyedHashes[] = {
    {"1.2.840.113549.2.7", haSHA1},      {"1.2.840.113549.2.8", haSHA2_224},  {"1.2.840.113549.2.9", haSHA2_256},
    {"1.2.840.113549.2.10", haSHA2_384}, {"1.2.840.113549.2.11", haSHA2_512},
};

// All with SHA-1.
struct TOldScheme {
    const char* Oid;
    THxSymmetricAlgorithmEx Cipher;
    size_t KeySize;
};
// Key sizes are in bytes. The size reaches the cipher only as the length of the key given to
// SetKey, which is what tells the two rows of each cipher apart.
constexpr TOldScheme OldSchemes[] = {
    {"1.2.840.113549.1.12.1.3", sa_TripleDES, 24},
    {"1.2.840.113549.1.12.1.4", sa_TripleDES, 16},
    {"1.2.840.113549.1.12.1.5", sa_RC2, 16},
    {"1.2.840.113549.1.12.1.6", sa_RC2, 5},
};

// Works in place on a secret copy. Padding takes at least one byte, so even an empty text fills a
// block: empty data and partial blocks are refused before back() is called.
TSecretBytes DecryptBlocks(TSymmetricAlgorithm& cipher, TByteView data) {
    if (data.empty() || data.size() % cipher.BlockSize() != 0) throw EHxError(heBrokenKey);
    TSecretBytes text(data.begin(), data.end());
    cipher.Decrypt(text);
    // The last byte gives the number of padding bytes, and each of them repeats it: 13 bytes of
    // text in blocks of 8 end with 03 03 03. The range is tested first, which keeps the loop
    // inside the last block.
    size_t padding = text.back();
    bool good = padding >= 1 && padding <= cipher.BlockSize();
    for (size_t i = 0; good && i < padding; ++i) good = text[text.size() - 1 - i] == padding;
    if (!good) throw EHxError(heBrokenKey);
    text.resize(text.size() - padding);
    return text;
}

// The readers move on with each call, so the calls follow the order of the fields: derivation
// first, then the cipher's scheme.
TSecretBytes DecryptPbes2(TDerReader parameters, TByteView data, const TFilePassword& password) {
    TDerReader derivation = parameters.Enter(derSequence), scheme = parameters.Enter(derSequence);
    if (derivation.Oid() != Pbkdf2Oid) throw EHxError(heUnsupportedKeyEncryption);
    derivation = derivation.Enter(derSequence);
    TBytes salt = derivation.OctetString();
    int64_t iterations = derivation.SmallInteger(MostIterations);
    THxSymmetricAlgorithm cipher = CipherFactory::OidToCipher(scheme.Oid());
    TBytes iv = scheme.OctetString();
    size_t keySize = CipherFactory::GetCipherKeySize(cipher);
    // The key size is optional and stands before the hash function, hence the look at the tag.
    // When given, it must be the cipher's own, such as 32 for a key of 256 bits.
    bool possible = iterations > 0 && iv.size() == CipherFactory::GetCipherIVSize(cipher) &&
                    (derivation.PeekTag() != derInteger || derivation.SmallInteger(1024) == int64_t(keySize));
    if (!possible) throw EHxError(heBrokenKey);
    // SHA-1 holds when the file names no function. haNone then marks a named one that the table
    // lacks.
    THxHashAlgorithm hash = haSHA1;
    if (auto function = derivation.EnterIf(derSequence)) {
        hash = haNone;
        std::string oid = function->Oid();
        for (auto& row : KeyedHashes)
            if (row.Oid == oid) hash = row.Hash;
        if (hash == haNone) throw EHxError(heUnsupportedKeyEncryption);
    }
    TBytes key = Pbkdf2(CipherFactory::GetHashClass(hash), password.Utf8, salt, uint32_t(iterations), keySize);
    TSecretBytes secret(key.begin(), key.end());
    SecureZero(key);
    return DecryptCbc(cipher, secret, iv, data);
}

}  // namespace

TFilePassword::TFilePassword(std::string_view text) : Utf8(text.begin(), text.end()) {
    std::u16string units = Utf8ToUtf16(text);
    // The two bytes beyond the units stay zero and form the end mark: "ab" becomes 00 61 00 62 00
    // 00. Even an empty password has two bytes.
    Utf16.resize(2 * units.size() + 2);
    CopySwapWordBytes(units.data(), Utf16.data(), 2 * units.size());
    SecureZero(units.data(), 2 * units.size());
}

TSecretBytes DecryptCbc(THxSymmetricAlgorithm cipher, TByteView key, TByteView iv, TByteView data) {
    return DecryptBlocks(*CipherFactory::CreateCipher(cipher, key, iv), data);
}

TSecretBytes DecryptWithPassword(TDerReader algorithm, TByteView data, const TFilePassword& password) {
    std::string oid = algorithm.Oid();
    TDerReader parameters = algorithm.Enter(derSequence);
    if (oid == Pbes2Oid) return DecryptPbes2(parameters, data, password);
    for (const TOldScheme& scheme : OldSchemes) {
        if (scheme.Oid != oid) continue;
        TBytes salt = parameters.OctetString();
        int64_t iterations = parameters.SmallInteger(MostIterations);
        // Key and initial value come from the same password, salt and count; only the id, 1 or 2,
        // makes them differ.
        auto cipher = CipherFactory::CreateCipherEx(scheme.Cipher, TCipherMode::cmCBC);
        cipher->SetKey(DerivePkcs12(haSHA1, password.Utf16, salt, iterations, 1, scheme.KeySize));
        cipher->SetIV(DerivePkcs12(haSHA1, password.Utf16, salt, iterations, 2, cipher->BlockSize()));
        return DecryptBlocks(*cipher, data);
    }
    throw EHxError(heUnsupportedKeyEncryption);
}

// RFC 7292, appendix B. Salt and password are repeated up to whole blocks of the hash. For each
// digest of the result all of these blocks are moved on: the digest, repeated to a block, and 1
// are added to them.
TSecretBytes DerivePkcs12(THxHashAlgorithm hash, TByteView password, TByteView salt, int64_t iterations, uint8_t id,
                          size_t size) {
    // The first digest is made in any case, so a count of 0 would pass for 1.
    if (iterations < 1) throw EHxError(heBrokenKey);
    auto algorithm = CipherFactory::CreateHash(hash);
    size_t block = algorithm->BlockSize();
    TSecretBytes input;
    for (TByteView source : {salt, password}) {
        // Rounds up to whole blocks: 8 bytes of salt with a block of 64 give 64. An empty source
        // gives 0, so the remainder by its size is never taken.
        size_t count = (source.size() + block - 1) / block * block;
        for (size_t i = 0; i < count; ++i) input.push_back(source[i % source.size()]);
    }
    TSecretBytes result, digest(algorithm->HashSize());
    while (true) {
        algorithm->Update(TBytes(block, id));
        algorithm->Update(input);
        algorithm->Final(std::span(digest));
        for (int64_t i = 1; i < iterations; ++i) {
            algorithm->Update(digest);
            algorithm->Final(std::span(digest));
        }
        // One digest for each round: a key of 24 bytes from SHA-1 takes two, and 16 of the 40
        // bytes are cut off at the end.
        result.insert(result.end(), digest.begin(), digest.end());
        if (result.size() >= size) break;
        for (size_t start = 0; start < input.size(); start += block) {
            uint32_t sum = 1;
            // Adds from the last byte to the first, with the carry in the upper bits of sum; its
            // starting value is the 1 to be added. FF + 01 + 1 is 101 in hexadecimal: 01 is stored
            // and 1 carried. A carry out of the first byte is dropped.
            for (size_t i = block; i-- > 0; sum >>= 8) {
                sum += input[start + i] + digest[i % digest.size()];
                input[start + i] = uint8_t(sum);
            }
        }
    }
    result.resize(size);
    return result;
}

}  // namespace lumaris
