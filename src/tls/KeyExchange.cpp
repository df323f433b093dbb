/*
 * Makes one side's half of a Diffie-Hellman exchange and combines it with the other side's public
 * value. A TKeyShare works either on a curve or with powers modulo a prime; curve_ is set only in
 * the first case, and SharedSecret branches on it. The constructors create the key pair at once,
 * so an object is ready to use. Bad values from the other end become an illegal parameter alert.
 */
#include "tls/KeyExchange.h"

#include <algorithm>
#include <iterator>

#include "crypto/ECCurves.h"
#include "crypto/Random.h"
#include "transport/DhGroups.h"

namespace lumaris {

namespace {

// In the order of THxECName.
constexpr THxKExNamedGroupType CurveGroups[] = {
    kex_x25519,    kex_secp160r1, kex_secp160r2, kex_secp160k1, kex_secp192r1, kex_secp192k1, kex_secp224r1,
    kex_secp224k1, kex_secp256r1, kex_secp256k1, kex_secp384r1, kex_secp521r1, kex_sect163r1, kex_sect163r2,
    kex_sect163k1, kex_sect193r1, kex_sect193r2, kex_sect233r1, kex_sect233k1, kex_sect239k1, kex_sect283r1,
    kex_sect283k1, kex_sect409r1, kex_sect409k1, kex_sect571r1, kex_sect571k1};

// REQUIRES: one of the five finite field groups, whose codes are consecutive, so that
// kex_ffDHE4096 gives index 2. The primes are parsed once, on first use.
const TBigInteger& FfdhePrimeOf(THxKExNamedGroupType group) {
    static const TBigInteger primes[] = {
        TBigInteger::CreateFromString(FfdhePrime(2048), 16), TBigInteger::CreateFromString(FfdhePrime(3072), 16),
        TBigInteger::CreateFromString(FfdhePrime(4096), 16), TBigInteger::CreateFromString(FfdhePrime(6144), 16),
        TBigInteger::CreateFromString(FfdhePrime(8192), 16)};
    return primes[size_t(group) - size_t(kex_ffDHE2048)];
}

}  // namespace

bool IsKnownGroup(uint16_t code) {
    return (code >= uint16_t(kex_ffDHE2048) && code <= uint16_t(kex_ffDHE8192)) ||
           std::ranges::find(CurveGroups, THxKExNamedGroupType(code)) != std::end(CurveGroups);
}

// True for each curve, whatever the length. A finite field value must be padded to the size of the
// prime: 256 bytes for 2048 bits.
bool HasRightLength(THxKExNamedGroupType group, TByteView value) {
    return group < kex_ffDHE2048 || value.size() == FfdhePrimeOf(group).BitCount() / 8;
}

TKeyShare::TKeyShare(THxKExNamedGroupType group) {
    if (group >= kex_ffDHE2048) {
        prime_ = FfdhePrimeOf(group);
        generator_ = 2;
        MakePower();
        return;
    }
    // REQUIRES: a group from CurveGroups, because its position there is taken as the THxECName.
    curve_ = CreateCurve(THxECName(std::ranges::find(CurveGroups, group) - CurveGroups));
    THxECKeyPair pair = curve_->GenerateKeyPair();
    public_ = curve_->EncodePoint(pair.PublicPoint);
    private_ = std::move(pair.PrivateKey);
}

TKeyShare::TKeyShare(TBigInteger prime, TBigInteger generator)
    : prime_(std::move(prime)), generator_(std::move(generator)), outOfRange_(heErrorDiffieHelmanKeyLength) {
    MakePower();
}

// Needs prime_ and generator_ to be set. The exponent is much shorter than a large prime, which
// keeps ModPow cheap.
void TKeyShare::MakePower() {
    TBigInteger exponent = TBigInteger::GenRandomBits(prime_.BitCount() < 2048 ? 511 : 1023);
    public_ = generator_.ModPow(exponent, prime_).GetBytesPadded((prime_.BitCount() + 7) / 8);
    private_ = std::move(exponent);
}

TSecretBytes TKeyShare::SharedSecret(TByteView peer) const {
    if (!curve_) {
        TBigInteger value = TBigInteger::CreateFromBytes(peer);
        // 0, 1 and prime - 1 would give a secret that anyone can predict. With a prime of 23, 2 to
        // 21 pass.
        if (value <= 1 || value >= prime_ - 1) Fail(adIllegalParameter, outOfRange_);
        TBytes secret =
            value.ModPow(std::get<TBigInteger>(private_), prime_).GetBytesPadded((prime_.BitCount() + 7) / 8);
        TSecretBytes result(secret.begin(), secret.end());
        SecureZero(secret);
        return result;
    }
    TBytes secret;
    try {
        THxECPoint point = curve_->MulPoint(curve_->DecodePoint(peer), private_);
        // On Weierstrass curves the secret is the X coordinate alone, with its leading zeros;
        // otherwise it is the encoded point.
        if (auto* weierstrass = std::get_if<THxECPointBI>(&point))
            secret = weierstrass->X.GetBytesPadded(curve_->Size());
        else secret = curve_->EncodePoint(point);
    } catch (const EHxError& error) { throw EHxAlertError(adIllegalParameter, error); }
    TSecretBytes result(secret.begin(), secret.end());
    SecureZero(secret);
    // A peer's point of small order gives all zeros on X25519, whatever the private key is.
    if (std::ranges::all_of(result, [](uint8_t byte) { return byte == 0; }))
        Fail(adIllegalParameter, heIllegalKeyShareParameters);
    return result;
}

}  // namespace lumaris
