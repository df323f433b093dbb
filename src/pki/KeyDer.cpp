/*
 * Builds keys from DER. DecodeKey opens the outermost sequence, tells the form by the tags inside
 * and passes it to the reader for that form; in PKCS #8 and public key data an identifier then
 * decides how the key's own bytes are read. The results go through Make to the constructors of
 * THxKey, which judge the numbers and work out the public parts that are skipped here. A
 * TDerReader passed by value leaves the caller's position alone, one passed by reference moves it
 * on.
 */
#include "pki/KeyDer.h"

#include "base/HxErrors.h"
#include "crypto/ECCurves.h"
#include "pki/PasswordEncryption.h"

namespace lumaris {

namespace {

constexpr char RsaOid[] = "1.2.840.113549.1.1.1", RsaPssOid[] = "1.2.840.113549.1.1.10", DsaOid[] = "1.2.840.10040.4.1",
               EcOid[] = "1.2.840.10045.2.1", Ed25519Oid[] = "1.3.101.112";

TKeyRef Make(auto key) { return std::make_shared<THxKey>(std::move(key)); }

// ---------------------------------------------------------------- private keys

// PKCS #1: 0, n, e, d, p, q, dP, dQ, qInv
TRsaKey ReadRsaPrivate(TDerReader key) {
    TRsaKey rsa;
    key.SmallInteger(0);
    for (auto* number :
         {&rsa.Modulus, &rsa.PublicExponent, &rsa.PrivateExponent, &rsa.P, &rsa.Q, &rsa.DP, &rsa.DQ, &rsa.QInv})
        *number = key.Integer();
    key.End();
    // A private exponent of 0 marks a public key in TRsaKey, so a damaged private key would
    // otherwise pass as a public one.
    if (rsa.PrivateExponent.IsZero()) throw EHxError(heBrokenKey);
    return rsa;
}

// An identifier, or all numbers: version, field, {a, b}, base point, its order. They have to be those
// of a curve that is known: with a base point of his own anybody could own a public key.
THxECName ReadCurveName(TDerReader& parameters) {
    if (parameters.PeekTag() == derOid) return OidToECName(parameters.Oid());
    if (parameters.PeekTag() != derSequence) throw EHxError(heUnsupportedECParameters);
    TDerReader numbers = parameters.Enter(derSequence);
    numbers.SmallInteger(3);
    // The field is passed over; the curve is looked up by a, b, the order and the base point.
    numbers.Take(derSequence);
    TDerReader curve = numbers.Enter(derSequence);
    TBigInteger a = TBigInteger::CreateFromBytes(curve.Take(derOctetString).Content);
    TBigInteger b = TBigInteger::CreateFromBytes(curve.Take(derOctetString).Content);
    // Taken in a statement of its own: the order stands behind it in the data, and C++ doesn't fix
    // the sequence in which the arguments below are evaluated.
    TByteView basePoint = numbers.Take(derOctetString).Content;
    return FindCurve(a, b, numbers.Integer(), basePoint);
}

// SEC 1: 1, the number, [0] the curve, [1] the public point
THxECData ReadECPrivate(TDerReader key, std::optional<THxECName> curve) {
    if (key.SmallInteger(1) != 1) throw EHxError(heBrokenKey);
    TBigInteger scalar = TBigInteger::CreateFromBytes(key.Take(derOctetString).Content);
    // A curve named inside the key replaces the one from outside. SEC 1 data that stands alone has
    // no other source, so there it must be present.
    if (auto parameters = key.EnterIf(DerContext(0))) curve = ReadCurveName(*parameters);
    if (!curve || scalar.IsZero()) throw EHxError(heBrokenKey);
    // Only name and number are filled in; the constructor of THxKey works out the point, and the
    // one in the file isn't read.
    return {*curve, nullptr, {}, std::move(scalar)};
}

TDsaKey ReadDsaGroup(TDerReader numbers) {
    TDsaKey key;
    for (auto* number : {&key.P, &key.Q, &key.G}) *number = numbers.Integer();
    return key;
}

// PKCS #8: 0 or 1, the kind, the key in an octet string, attributes
TKeyRef ReadPrivateKeyInfo(TDerReader info) {
    info.SmallInteger(1);
    TDerReader kind = info.Enter(derSequence);
    std::string oid = kind.Oid();
    TDerReader key = info.Enter(derOctetString);
    if (oid == RsaOid || oid == RsaPssOid) {
        TRsaKey rsa = ReadRsaPrivate(key.Enter(derSequence));
        rsa.OnlyPSS = oid == RsaPssOid;
        return Make(std::move(rsa));
    }
    if (oid == EcOid) return Make(ReadECPrivate(key.Enter(derSequence), ReadCurveName(kind)));
    if (oid == Ed25519Oid) {
        // Ed25519 wraps its seed twice: this octet string lies inside the one entered above.
        TByteView seed = key.Take(derOctetString).Content;
        if (seed.size() != 32) throw EHxError(heBrokenKey);
        return Make(THxECData{THxECName::x25519, nullptr, {}, T32BytesField(seed)});
    }
    if (oid != DsaOid) throw EHxError(heInvalidPublicKeyAlgorithm);
    TDsaKey dsa = ReadDsaGroup(kind.Enter(derSequence));
    // For DSA the octet string holds nothing but the integer x; the group came with the
    // identifier.
    dsa.X = key.Integer();
    if (dsa.X.IsZero()) throw EHxError(heBrokenKey);
    return Make(std::move(dsa));
}

// ---------------------------------------------------------------- public keys

TRsaKey ReadRsaPublic(TDerReader key) {
    TRsaKey rsa;
    rsa.Modulus = key.Integer();
    rsa.PublicExponent = key.Integer();
    key.End();
    return rsa;
}

TKeyRef ReadPublicKeyInfo(TDerReader info) {
    TDerReader kind = info.Enter(derSequence);
    std::string oid = kind.Oid();
    TByteView bits = info.BitString();
    info.End();
    // For curves the bit string is the bare point and no DER, so this reader is used for RSA and
    // DSA only.
    TDerReader key(bits);
    if (oid == RsaOid || oid == RsaPssOid) {
        TRsaKey rsa = ReadRsaPublic(key.Enter(derSequence));
        rsa.OnlyPSS = oid == RsaPssOid;
        return Make(std::move(rsa));
    }
    if (oid == EcOid || oid == Ed25519Oid) {
        THxECData ec;
        // An Ed25519 identifier names no curve: Name then stays at the default of THxECData, which
        // this code relies on.
        if (oid == EcOid) ec.Name = ReadCurveName(kind);
        ec.Cryptography = CreateCurve(ec.Name);
        ec.PublicPoint = ec.Cryptography->DecodePoint(bits);
        return Make(std::move(ec));
    }
    if (oid != DsaOid) throw EHxError(heInvalidPublicKeyAlgorithm);
    TDsaKey dsa = ReadDsaGroup(kind.Enter(derSequence));
    dsa.Y = key.Integer();
    return Make(std::move(dsa));
}

// The key behind a certificate's number, issuer, dates and subject.
TKeyRef ReadCertificateKey(TDerReader certificate) {
    // The version is left out in v1 certificates. The five elements after it are serial number,
    // signature algorithm, issuer, validity and subject.
    certificate.TakeIf(DerContext(0));
    for (int i = 0; i < 5; ++i) certificate.Take();
    return ReadPublicKeyInfo(certificate.Enter(derSequence));
}

TDerReader Outermost(TByteView der) {
    TDerReader reader(der), inside = reader.Enter(derSequence);
    // Nothing may follow the sequence.
    reader.End();
    return inside;
}

}  // namespace

TKeyRef DecodePrivateKeyInfo(TByteView der) { return ReadPrivateKeyInfo(Outermost(der)); }
TKeyRef DecodePublicKeyInfo(TByteView der) { return ReadPublicKeyInfo(Outermost(der)); }

TKeyRef DecodeKey(TByteView der, std::string_view password) {
    const TDerReader whole = Outermost(der);
    // The tags in a row tell the form.
    uint8_t tags[2] = {};
    int count = 0;
    // Walks a copy, so `whole` still stands at the start for the real reading. It runs to the end
    // because the count matters too; tags that are missing stay 0.
    for (TDerReader reader = whole; !reader.AtEnd(); ++count) {
        uint8_t tag = reader.Take().Tag;
        if (count < 2) tags[count] = tag;
    }
    TDerReader reader = whole;
    // An integer comes first in PKCS #8 (then a sequence), in SEC 1 (then an octet string) and in
    // rows of plain integers, which their count tells apart: 2 are an RSA public key, 6 are DSA's
    // 0, p, q, g, y, x, and others are read as an RSA private key.
    if (tags[0] == derInteger) {
        if (tags[1] == derSequence) return ReadPrivateKeyInfo(reader);
        if (tags[1] == derOctetString) return Make(ReadECPrivate(reader, {}));
        if (count == 2) return Make(ReadRsaPublic(reader));
        if (count != 6) return Make(ReadRsaPrivate(reader));
        reader.SmallInteger(0);
        TDsaKey dsa = ReadDsaGroup(reader);
        // ReadDsaGroup read from a copy, so `reader` still stands before p: the four skipped are
        // p, q, g and y, and x is next.
        for (int i = 0; i < 4; ++i) reader.Take();
        dsa.X = reader.Integer();
        return Make(std::move(dsa));
    }
    if (tags[1] == derBitString) return ReadPublicKeyInfo(reader);
    TDerReader first = reader.Enter(derSequence);
    // A sequence and an octet string are an encrypted PKCS #8 key: the way of encryption, then the
    // encrypted bytes. What is left is taken for a certificate, whose first sequence holds the
    // signed part.
    if (tags[1] != derOctetString) return ReadCertificateKey(first);
    if (password.empty()) throw EHxError(hePasswordNotSpecified);
    return DecodePrivateKeyInfo(
        DecryptWithPassword(first, reader.Take(derOctetString).Content, TFilePassword(password)));
}

}  // namespace lumaris
