/*
 * Does the curve work that prime and binary fields share: point encoding, key generation and
 * ECDSA, on top of the arithmetic and IsPointOnCurve that a descendant supplies. Points and keys
 * arrive as variants, and PointOf and ScalarOf unwrap them before they are used. Construction has
 * two steps: the constructor checks the numbers and prepares arithmetic modulo N, then the
 * descendant calls SetBasePoint once its own field is ready, because decoding the base point calls
 * IsPointOnCurve.
 */
#include "crypto/ECCryptographyBI.h"

#include <typeinfo>

#include "base/HxErrors.h"
#include "crypto/EcdsaSignature.h"

namespace lumaris {

namespace {

constexpr size_t LargestSize = 72;  // bytes of the 571-bit curves

const THxECPointBI& PointOf(const THxECPoint& point) {
    auto* result = std::get_if<THxECPointBI>(&point);
    if (!result) throw EHxError(heInvalidInputArgs);
    return *result;
}
// Zero and values of N or more pass; a caller that needs a scalar below N reduces it itself.
const TBigInteger& ScalarOf(const THxECPrivateKey& key) {
    auto* result = std::get_if<TBigInteger>(&key);
    if (!result || result->IsNegative()) throw EHxError(heInvalidInputArgs);
    return *result;
}

// Runs after parameters_ is set and before order_ is built, so order_ is made only from an odd N
// above 1.
const THxECParameters& Checked(const THxECParameters& parameters) {
    const auto& [p, a, b, n, g, size, seed, cofactor, named] = parameters;
    if (p.IsZeroOrNegative() || n.IsZeroOrNegative()) throw EHxError(heECCryptographyNotInitialized);
    // The extra bit is needed: a binary field of degree 8 * size has a polynomial one bit longer,
    // and N may outgrow the field, as in secp160r1 with 20 bytes and an N of 161 bits.
    bool possible = size <= LargestSize && p.BitCount() <= 8 * size + 1 && n.BitCount() <= 8 * size + 1 && n > 1 &&
                    n.IsOdd() && p.IsOdd() && !a.IsNegative() && !b.IsNegative() && a < p && b < p;
    if (!possible) throw EHxError(heWrongEllipticCurvesParameters);
    return parameters;
}

}  // namespace

THxECCryptographyBI::THxECCryptographyBI(THxECParameters parameters)
    : parameters_(std::move(parameters)), order_(Checked(parameters_).N) {}

// Must be called from the descendant's constructor body: DecodePoint reaches the virtual
// IsPointOnCurve, which uses the descendant's field.
void THxECCryptographyBI::SetBasePoint() {
    g_ = PointOf(DecodePoint(parameters_.G));
    if (g_.IsInfinity) throw EHxError(heWrongEllipticCurvesParameters);
}

// The exact type match is what makes the cast valid. Seed, cofactor and the named flag don't
// count, so a curve spelled out in a key equals the named one with the same numbers.
bool THxECCryptographyBI::Equals(const THxCustomECCryptography& other) const {
    if (typeid(other) != typeid(*this)) return false;
    const auto& curve = static_cast<const THxECCryptographyBI&>(other);
    const THxECParameters &a = parameters_, &b = curve.parameters_;
    return a.Size == b.Size && a.P == b.P && a.A == b.A && a.B == b.B && a.N == b.N && g_ == curve.g_;
}

THxECPoint THxECCryptographyBI::MulPoint(const THxECPoint& point, const THxECPrivateKey& scalar) const {
    const THxECPointBI& source = PointOf(point);
    if (source.IsInfinity) throw EHxError(heInvalidInputArgs);
    THxECPointBI product = Multiply(source, ScalarOf(scalar));
    if (product.IsInfinity) throw EHxError(hePointInfinitive);
    return product;
}

// The uncompressed form is a 4, then X, then Y: 65 bytes for a Size of 32. The length is checked
// first because subspan relies on it.
THxECPoint THxECCryptographyBI::DecodePoint(TByteView bytes) const {
    if (bytes.size() == 1 && bytes[0] == 0) return THxECPointBI{0, 0, true};
    size_t size = Size();
    if (bytes.size() != 2 * size + 1 || bytes[0] != 4) throw EHxError(heWrongECPointFormat);
    THxECPointBI point{TBigInteger::CreateFromBytes(bytes.subspan(1, size)),
                       TBigInteger::CreateFromBytes(bytes.subspan(1 + size))};
    if (!IsPointOnCurve(point)) throw EHxError(heWrongECPointFormat);
    return point;
}

TBytes THxECCryptographyBI::EncodePoint(const THxECPoint& point) const {
    const THxECPointBI& source = PointOf(point);
    if (source.IsInfinity) return {0};
    TBytes result{4};
    for (const TBigInteger* coordinate : {&source.X, &source.Y}) {
        // A coordinate with leading zero bytes must still fill its width, or DecodePoint would
        // split X and Y in the wrong place.
        TBytes bytes = coordinate->GetBytesPadded(Size());
        result.insert(result.end(), bytes.begin(), bytes.end());
    }
    return result;
}

THxECKeyPair THxECCryptographyBI::GenerateKeyPair() const {
    TBigInteger key = RandomScalar(parameters_.N);
    THxECPointBI point = MultiplyBase(key);
    // A failure here is blamed on the parameters, since numbers can pass Checked and still not
    // form a working curve.
    if (point.IsInfinity || !IsPointOnCurve(point)) throw EHxError(heWrongEllipticCurvesParameters);
    return {std::move(key), std::move(point)};
}

THxECPoint THxECCryptographyBI::PublicPointFromPrivate(const THxECPrivateKey& key) const {
    // MultiplyBase requires a scalar below N. A key of 0 or a multiple of N becomes 0 and ends in
    // hePointInfinitive.
    THxECPointBI point = MultiplyBase(ScalarOf(key) % parameters_.N);
    if (point.IsInfinity) throw EHxError(hePointInfinitive);
    return point;
}

// ---------------------------------------------------------------- ECDSA

TBytes THxECCryptographyBI::Sign(TByteView hash, const THxECPrivateKey& key, const THxECPoint&) const {
    const TBigInteger& secret = ScalarOf(key);
    const TBigInteger digest = DigestToNumber(hash, parameters_.N);
    TEcdsaSignature signature;
    // R and S start at 0, so the first round always runs. Each retry draws a new nonce; using one
    // nonce for two different digests would reveal the key.
    for (int attempts = 0; signature.R.IsZero() || signature.S.IsZero(); ++attempts) {
        // Next to impossible on a curve, but not with just any numbers from a key file.
        if (attempts == 100) throw EHxError(heWrongEllipticCurvesParameters);
        TBigInteger nonce = RandomScalar(parameters_.N);
        signature.R = MultiplyBase(nonce).X % parameters_.N;
        signature.S = SolveSignature(order_, digest, secret, signature.R, nonce);
    }
    return UseSSHSignatureFormat ? signature.ToSsh() : signature.ToDer();
}

bool THxECCryptographyBI::Verify(TByteView hash, TByteView signature, const THxECPoint& publicPoint) const {
    const THxECPointBI& point = PointOf(publicPoint);
    if (point.IsInfinity) throw EHxError(heInvalidInputArgs);
    auto [r, s] = UseSSHSignatureFormat ? TEcdsaSignature::FromSsh(signature) : TEcdsaSignature::FromDer(signature);
    const TBigInteger& n = parameters_.N;
    // Numbers out of range make the signature false rather than raise, and s must not be 0 for the
    // inversion below.
    if (r.IsZeroOrNegative() || s.IsZeroOrNegative() || r >= n || s >= n) return false;
    TBigInteger inverse = order_.Invert(s);
    // With e the digest, this is (e / s) times the base point plus (r / s) times the public point,
    // which for a genuine signature is the signer's nonce times the base point.
    THxECPointBI sum = MultiplySum(DigestToNumber(hash, n) * inverse % n, point, r * inverse % n);
    // X is a field element and can exceed N, so it is reduced as in Sign: with an N of 19, an X of
    // 20 matches an r of 1.
    return !sum.IsInfinity && sum.X % n == r;
}

}  // namespace lumaris
