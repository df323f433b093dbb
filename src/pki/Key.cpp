/*
 * Signs and verifies with RSA, DSA and elliptic curve keys, and encrypts short data with RSA. Each
 * constructor sends its numbers through Checked, which refuses those out of range and works out
 * missing or dependent ones, so the operations rely on that and test only the data they get. Sign
 * and Verify first make the digest, unless they are given one or the key is x25519, and then go by
 * the kind of key. Sign throws on failure; Verify answers false to an EHxError.
 */
#include "pki/Key.h"

#include <algorithm>

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"
#include "crypto/Der.h"
#include "crypto/ECCryptographyX25519.h"
#include "crypto/ECCurves.h"
#include "crypto/EcdsaSignature.h"
#include "crypto/Random.h"
#include "crypto/RsaPowers.h"

namespace lumaris {

namespace {

void Demand(bool condition) {
    if (!condition) throw EHxError(heBrokenKey);
}

bool IsWithin(size_t value, size_t lowest, size_t highest) { return lowest <= value && value <= highest; }

TBytes Digest(TByteView data, THxHashAlgorithm hash) { return CipherFactory::CreateHash(hash)->ComputeHash(data); }

// ---------------------------------------------------------------- RSA (RFC 8017)

TBigInteger PublicOperation(const TRsaKey& key, const TBigInteger& value) {
    return ModPowPublic({value, key.PublicExponent, key.Modulus});
}

// Half by half when the factors are known, which takes a quarter of the time.
TBigInteger PrivateOperation(const TRsaKey& key, const TBigInteger& value) {
    TBigInteger result;
    if (key.P.IsZero()) {
        result = value.ModPow(key.PrivateExponent, key.Modulus);
    } else {
        auto [p, q] = ModPowPair({value, key.DP, key.P}, {value, key.DQ, key.Q});
        // q is right modulo Q, and the multiple of Q added to it makes the sum right modulo P as
        // well. With P = 11, Q = 5 and QInv = 9 the halves 6 and 2 give (6 - 2) * 9 % 11 = 3 and 3
        // * 5 + 2 = 17.
        result = (p - q) * key.QInv % key.P * key.Q + q;
    }
    // One wrong half would tell the factors.
    if (PublicOperation(key, result) != value) throw EHxError(heBrokenKey);
    return result;
}

// 0 1 FF ... FF 0, the hash's name and the digest. Both ways to write the name are in use.
TBytes PadPkcs1(TByteView digest, THxHashAlgorithm hash, size_t size, bool withNull = true) {
    TBytes info(digest.begin(), digest.end());
    if (hash != haNone) {
        TBytes oid = DerEncodeOid(CipherFactory::HashAlgorithmToOid(hash)), null = DerEncode(derNull, {});
        info = DerEncode(derSequence, {DerEncode(derSequence, {oid, withNull ? TByteView(null) : TByteView()}),
                                       DerEncode(derOctetString, {digest})});
    }
    // The 11 bytes are 0, 1, at least eight FF and the 0 before the info. For 256 bytes and
    // SHA-256 the info takes 51, so that zero is at 204 with 202 bytes of FF before it.
    if (info.size() + 11 > size) throw EHxError(heErrorSigningData);
    TBytes block(size, 0xFF);
    block[0] = 0;
    block[1] = 1;
    block[size - info.size() - 1] = 0;
    std::copy(info.begin(), info.end(), block.end() - ptrdiff_t(info.size()));
    return block;
}

// XORs the hashes of the seed and a counter onto the data.
void MaskPss(std::span<uint8_t> data, TByteView seed, THxHashAlgorithm hash) {
    auto algorithm = CipherFactory::CreateHash(hash);
    for (uint32_t counter = 0; !data.empty(); ++counter) {
        uint8_t number[4];
        StoreBE<uint32_t>(number, counter);
        algorithm->Update(seed);
        algorithm->Update(number);
        TBytes mask = algorithm->Final();
        size_t count = std::min(mask.size(), data.size());
        XorInto(data.data(), mask.data(), count);
        data = data.subspan(count);
    }
}

TBytes PssHash(TByteView digest, TByteView salt, THxHashAlgorithm hash) {
    auto algorithm = CipherFactory::CreateHash(hash);
    algorithm->Update(TBytes(8));
    algorithm->Update(digest);
    algorithm->Update(salt);
    return algorithm->Final();
}

// The block ends one bit below the modulus:  masked(0 ... 0 1 salt) | hash | BC
size_t PssBits(const TRsaKey& key) { return key.Modulus.BitCount() - 1; }
// For a modulus of 2048 bits PssBits is 2047 and the mask 0x7F. At a multiple of 8, as 2048 from a
// modulus of 2049 bits, it is 0xFF, and the block is a byte shorter than the modulus.
uint8_t PssTopMask(size_t bits) { return uint8_t(0xFF >> (8 - bits % 8) % 8); }

TBytes PadPss(TByteView digest, const TSignatureKind& kind, size_t bits) {
    size_t size = (bits + 7) / 8;
    // A negative length means as long as the digest; IsPssOf reads it the same way.
    TBytes salt = RandomBytes(kind.SaltLength < 0 ? digest.size() : size_t(kind.SaltLength));
    if (digest.size() + salt.size() + 2 > size) throw EHxError(heErrorSigningData);
    // With 256 bytes, SHA-256 and a salt of 32: 223 bytes are masked, the 1 is at 190, the salt
    // from 191, the hash from 223 and BC at 255.
    size_t masked = size - digest.size() - 1;
    TBytes block(size), hash = PssHash(digest, salt, kind.Hash);
    block[masked - salt.size() - 1] = 1;
    std::copy(salt.begin(), salt.end(), block.begin() + ptrdiff_t(masked - salt.size()));
    std::copy(hash.begin(), hash.end(), block.begin() + ptrdiff_t(masked));
    MaskPss(std::span(block).first(masked), hash, kind.Hash);
    // Only after the masking, which may set these bits again; the number could then be above the
    // modulus.
    block[0] &= PssTopMask(bits);
    block.back() = 0xBC;
    return block;
}

bool IsPssOf(TBytes block, TByteView digest, const TSignatureKind& kind, size_t bits) {
    size_t salt = kind.SaltLength < 0 ? digest.size() : size_t(kind.SaltLength);
    // The length is tested first, as it also keeps the block from being empty and the positions
    // below from going negative.
    if (digest.size() + salt + 2 > block.size() || block.back() != 0xBC || (block[0] & ~PssTopMask(bits))) return false;
    size_t masked = block.size() - digest.size() - 1;
    TBytes hash(block.begin() + ptrdiff_t(masked), block.end() - 1);
    MaskPss(std::span(block).first(masked), hash, kind.Hash);
    block[0] &= PssTopMask(bits);
    // All must be 0 up to the 1 right before the salt.
    for (size_t i = 0; i < masked - salt; ++i)
        if (block[i] != (i + 1 == masked - salt)) return false;
    return SafeEqual(hash, PssHash(digest, TByteView(block).subspan(masked - salt, salt), kind.Hash));
}

TBytes SignWith(const TRsaKey& key, TByteView digest, const TSignatureKind& kind) {
    size_t size = (key.Modulus.BitCount() + 7) / 8;
    TBytes block;
    switch (kind.Padding) {
        case pmPKCS1: block = PadPkcs1(digest, kind.Hash, size); break;
        case pmPSS: block = PadPss(digest, kind, PssBits(key)); break;
        default: throw EHxError(heImproperPaddingMode);
    }
    return PrivateOperation(key, TBigInteger::CreateFromBytes(block)).GetBytesPadded(size);
}

bool VerifyWith(const TRsaKey& key, TByteView digest, TByteView signature, const TSignatureKind& kind) {
    size_t size = (key.Modulus.BitCount() + 7) / 8;
    TBigInteger number = TBigInteger::CreateFromBytes(signature);
    // A number of the modulus or more would be a second form of the same signature.
    if (signature.size() != size || number >= key.Modulus) return false;
    TBigInteger block = PublicOperation(key, number);
    if (kind.Padding == pmPSS) {
        size_t bits = PssBits(key);
        return block.BitCount() <= bits && IsPssOf(block.GetBytesPadded((bits + 7) / 8), digest, kind, bits);
    }
    if (kind.Padding != pmPKCS1) throw EHxError(heImproperPaddingMode);
    TBytes bytes = block.GetBytesPadded(size);
    // The expected block is built and compared as a whole, so no byte of the padding goes unread.
    // The second try leaves out the null behind the hash's name.
    return SafeEqual(bytes, PadPkcs1(digest, kind.Hash, size)) ||
           (kind.Hash != haNone && SafeEqual(bytes, PadPkcs1(digest, kind.Hash, size, false)));
}

// ---------------------------------------------------------------- DSA (FIPS 186-4)

TEcdsaSignature SignWith(const TDsaKey& key, TByteView digest) {
    TModulus order(key.Q);
    TEcdsaSignature result;
    for (int attempts = 0; result.R.IsZero() || result.S.IsZero(); ++attempts) {
        Demand(attempts < 100);  // next to impossible with good numbers
        // Each try needs a fresh one: two signatures with the same nonce, or one whose nonce is
        // known, give away X.
        TBigInteger nonce = RandomScalar(key.Q);
        result.R = key.G.ModPow(nonce, key.P) % key.Q;
        result.S = SolveSignature(order, DigestToNumber(digest, key.Q), key.X, result.R, nonce);
    }
    return result;
}

bool VerifyWith(const TDsaKey& key, TByteView digest, const TEcdsaSignature& signature) {
    const auto& [r, s] = signature;
    if (r.IsZeroOrNegative() || s.IsZeroOrNegative() || r >= key.Q || s >= key.Q) return false;
    TBigInteger inverse = s.ModInverse(key.Q), ofBase = DigestToNumber(digest, key.Q) * inverse % key.Q;
    TBigInteger product = key.G.ModPow(ofBase, key.P) * key.Y.ModPow(r * inverse % key.Q, key.P);
    // First modulo P and then Q: 25 % 23 % 11 is 2, but 25 % 11 is 3.
    return product % key.P % key.Q == r;
}

// SSH has two numbers of 20 bytes in a row.
constexpr size_t SshDsaSize = 20;

TBytes DsaToSsh(const TEcdsaSignature& signature) {
    TBytes result = signature.R.GetBytesPadded(SshDsaSize), s = signature.S.GetBytesPadded(SshDsaSize);
    result.insert(result.end(), s.begin(), s.end());
    return result;
}

TEcdsaSignature DsaFromSsh(TByteView bytes) {
    if (bytes.size() != 2 * SshDsaSize) throw EHxError(heWrongDataFormat);
    return {TBigInteger::CreateFromBytes(bytes.first(SshDsaSize)),
            TBigInteger::CreateFromBytes(bytes.subspan(SshDsaSize))};
}

// ---------------------------------------------------------------- what makes a key

TRsaKey& Checked(TRsaKey& key) {
    // Long exponents are only a way to burn others' time.
    Demand(IsWithin(key.Modulus.BitCount(), 512, 16384) && key.Modulus.IsOdd());
    Demand(key.PublicExponent.IsOdd() && IsWithin(key.PublicExponent.BitCount(), 2, 64));
    if (!key.PrivateExponent.IsZero()) {
        Demand(key.PrivateExponent < key.Modulus);
        if (!key.P.IsZero()) {
            Demand(key.P > 1 && key.Q > 1 && key.P * key.Q == key.Modulus);
            if (key.DP.IsZero()) key.DP = key.PrivateExponent % (key.P - 1);
            if (key.DQ.IsZero()) key.DQ = key.PrivateExponent % (key.Q - 1);
            if (key.QInv.IsZero()) key.QInv = key.Q.ModInverse(key.P);
            // Values that came with the key are only tested for their range; PrivateOperation's
            // check at the end catches a wrong one.
            Demand(key.DP < key.P && key.DQ < key.Q && key.QInv < key.P);
        }
    }
    return key;
}

TDsaKey& Checked(TDsaKey& key) {
    Demand(IsWithin(key.P.BitCount(), 512, 8192) && key.P.IsOdd());
    Demand(IsWithin(key.Q.BitCount(), 160, 256) && key.Q.IsOdd() && key.Q < key.P);
    Demand(key.G > 1 && key.G < key.P && key.X < key.Q);
    // For a private key Y is always worked out anew, so the two halves belong together whatever
    // was given.
    if (!key.X.IsZero()) key.Y = key.G.ModPow(key.X, key.P);
    Demand(key.Y > 1 && key.Y < key.P);
    return key;
}

THxECData& Checked(THxECData& key) {
    if (!key.Cryptography) key.Cryptography = CreateCurve(key.Name);
    if (auto* curve = dynamic_cast<THxECCryptographyX25519*>(key.Cryptography.get()))
        curve->CurveKind = THxECCryptographyX25519::Signatures;
    if (key.PrivateKey) {
        auto* scalar = std::get_if<TBigInteger>(&*key.PrivateKey);
        // A private key given as a number must be from 1 to N - 1; other forms aren't tested here.
        Demand(!scalar || (!scalar->IsZeroOrNegative() &&
                           *scalar < dynamic_cast<THxECCryptographyBI&>(*key.Cryptography).Parameters().N));
        key.PublicPoint = key.Cryptography->PublicPointFromPrivate(*key.PrivateKey);
    }
    auto* point = std::get_if<THxECPointBI>(&key.PublicPoint);
    // The point at infinity is no usable public key: every multiple of it is itself.
    Demand(!point || !point->IsInfinity);
    return key;
}

}  // namespace

// ---------------------------------------------------------------- keys

THxKey::THxKey(TRsaKey key) : key_(std::move(Checked(key))) {}
THxKey::THxKey(TDsaKey key) : key_(std::move(Checked(key))) {}
THxKey::THxKey(THxECData key) : key_(std::move(Checked(key))) {}

THxAsymmetricAlgorithm THxKey::GetAlgorithm() const { return Rsa() ? aaRSA : Dsa() ? aaDSA : aaEC; }

size_t THxKey::GetBitCount() const {
    if (Rsa()) return Rsa()->Modulus.BitCount();
    return Dsa() ? Dsa()->P.BitCount() : EC()->Cryptography->GetBitCount();
}

bool THxKey::GetIsPrivate() const {
    if (Rsa()) return !Rsa()->PrivateExponent.IsZero();
    return Dsa() ? !Dsa()->X.IsZero() : EC()->PrivateKey.has_value();
}

// Compares the public parts alone, so a private key equals its public one. The index test ensures
// that b isn't null where a isn't.
bool THxKey::Equals(const THxKey& other) const {
    if (key_.index() != other.key_.index()) return false;
    if (auto* a = Rsa(), *b = other.Rsa(); a) return a->Modulus == b->Modulus && a->PublicExponent == b->PublicExponent;
    if (auto* a = Dsa(), *b = other.Dsa(); a) return a->P == b->P && a->Q == b->Q && a->G == b->G && a->Y == b->Y;
    return EC()->Cryptography->Equals(*other.EC()->Cryptography) && EC()->PublicPoint == other.EC()->PublicPoint;
}

TBytes THxKey::Sign(TByteView data, const TSignatureKind& kind) const {
    if (!GetIsPrivate()) throw EHxError(hePrivateKeyNotFound);
    // The scheme hashes the message itself, so it gets the data as they are; kind has no effect.
    if (EC() && EC()->Name == THxECName::x25519)
        return EC()->Cryptography->Sign(data, *EC()->PrivateKey, EC()->PublicPoint);
    TBytes digest = kind.IsDigest ? TBytes(data.begin(), data.end()) : Digest(data, kind.Hash);
    if (Rsa()) return SignWith(*Rsa(), digest, kind);
    if (Dsa()) {
        TEcdsaSignature signature = SignWith(*Dsa(), digest);
        return kind.SSHForm ? DsaToSsh(signature) : signature.ToDer();
    }
    TBytes signature = EC()->Cryptography->Sign(digest, *EC()->PrivateKey, EC()->PublicPoint);
    return kind.SSHForm ? TEcdsaSignature::FromDer(signature).ToSsh() : signature;
}

bool THxKey::Verify(TByteView data, TByteView signature, const TSignatureKind& kind) const try {
    if (EC() && EC()->Name == THxECName::x25519) return EC()->Cryptography->Verify(data, signature, EC()->PublicPoint);
    TBytes digest = kind.IsDigest ? TBytes(data.begin(), data.end()) : Digest(data, kind.Hash);
    if (Rsa()) return VerifyWith(*Rsa(), digest, signature, kind);
    if (Dsa())
        return VerifyWith(*Dsa(), digest, kind.SSHForm ? DsaFromSsh(signature) : TEcdsaSignature::FromDer(signature));
    // Stands outside the if, because signature becomes a view of it and is used after.
    TBytes der;
    if (kind.SSHForm) signature = der = TEcdsaSignature::FromSsh(signature).ToDer();
    return EC()->Cryptography->Verify(digest, signature, EC()->PublicPoint);
} catch (const EHxError&) { return false; }

// 0 2, at least 8 random bytes other than 0, 0, the data
TBytes THxKey::Encrypt(TByteView data) const {
    if (!Rsa()) throw EHxError(Dsa() ? heDSACannotEncrypt : heECCannotEncrypt);
    size_t size = (Rsa()->Modulus.BitCount() + 7) / 8;
    if (data.size() + 11 > size) throw EHxError(heErrorEncryptingData);
    TSecretBytes block(size);
    block[1] = 2;
    // The code relies on the block starting as zeros. A random byte is drawn until it isn't zero,
    // since the first zero marks where the data begin. With 256 bytes and 48 of data, 2 to 206 are
    // random and 207 stays 0.
    for (size_t i = 2; i < size - data.size() - 1; ++i)
        while (block[i] == 0) RandomBytes(std::span(block).subspan(i, 1));
    std::copy(data.begin(), data.end(), block.end() - ptrdiff_t(data.size()));
    return PublicOperation(*Rsa(), TBigInteger::CreateFromBytes(block)).GetBytesPadded(size);
}

// The caller must know the length of the message. Wrong padding gives random bytes of that length
// and no error, so a later step has to notice.
TSecretBytes THxKey::Decrypt(TByteView data, size_t wantedSize) const {
    if (!Rsa()) throw EHxError(heCannotDecryptData);
    if (!GetIsPrivate()) throw EHxError(hePrivateKeyNotFound);
    size_t size = (Rsa()->Modulus.BitCount() + 7) / 8;
    TBigInteger number = TBigInteger::CreateFromBytes(data);
    // These tests may throw, as they depend only on lengths and the public modulus, which the
    // sender knows as well. They also put start at 11 or more.
    if (wantedSize + 11 > size || data.size() != size || number >= Rsa()->Modulus) throw EHxError(heCannotDecryptData);
    TBytes block = PrivateOperation(*Rsa(), number).GetBytesPadded(size);
    // Neither the time nor the result's form may tell whether the padding is right: whoever
    // learns that for many messages can read one.
    size_t start = size - wantedSize;
    uint32_t wrong = block[0] | (block[1] ^ 2) | block[start - 1];
    // Sets the lowest bit for a zero byte, without a branch: 0 - 1 wraps to 0xFFFFFFFF, whose top
    // bit is 1, while 5 - 1 = 4 has none.
    for (size_t i = 2; i < start - 1; ++i) wrong |= (uint32_t(block[i]) - 1) >> 31;
    TSecretBytes result(wantedSize);
    // Drawn in either case, so the work is the same.
    RandomBytes(std::span(result));
    // 0xFF if wrong is 0, else 0. wrong stays below 256, so only 0 wraps around.
    volatile uint8_t good = uint8_t((wrong - 1) >> 31 & 1) * 0xFF;
    for (size_t i = 0; i < wantedSize; ++i) result[i] = uint8_t((block[start + i] & good) | (result[i] & ~good));
    SecureZero(block);
    return result;
}

}  // namespace lumaris
