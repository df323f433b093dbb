/*
 * Turns the DER form of an X.509 certificate into a THxCertificate, and a file of them into a
 * list. Decode copies the bytes first and then walks through them once in their fixed order; the
 * signed part, the serial number and the signature are views into that copy, so it must stay
 * unchanged as long as the object lives. What breaks the structure throws, while faults that a
 * later check has to weigh are gathered in Faults, or leave the algorithm's Kind empty, with which
 * no signature verifies.
 */
#include "pki/Certificate.h"

#include <algorithm>

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"
#include "crypto/Der.h"
#include "pki/Files.h"
#include "pki/KeyDer.h"
#include "pki/Pem.h"

namespace lumaris {

namespace {

constexpr char PssOid[] = "1.2.840.113549.1.1.10", MaskOid[] = "1.2.840.113549.1.1.8";

// PSS isn't here, as its hash stands in its parameters. The row with haNone is Ed25519, which
// takes the message itself and not a digest.
struct {
    const char* Oid;
    THxAsymmetricAlgorithm KeyKind;
    THxHashAlgorithm Hash;
} constexpr Algorithms[] = {
    {"1.2.840.113549.1.1.11", aaRSA, haSHA2_256},  {"1.2.840.113549.1.1.12", aaRSA, haSHA2_384},
    {"1.2.840.113549.1.1.13", aaRSA, haSHA2_512},  {"1.2.840.113549.1.1.14", aaRSA, haSHA2_224},
    {"1.2.840.113549.1.1.5", aaRSA, haSHA1},       {"1.2.840.113549.1.1.4", aaRSA, haMD5},
    {"1.2.840.113549.1.1.3", aaRSA, haMD4},        {"1.2.840.113549.1.1.2", aaRSA, haMD2},
    {"1.2.840.10045.4.3.2", aaEC, haSHA2_256},     {"1.2.840.10045.4.3.3", aaEC, haSHA2_384},
    {"1.2.840.10045.4.3.4", aaEC, haSHA2_512},     {"1.2.840.10045.4.3.1", aaEC, haSHA2_224},
    {"1.2.840.10045.4.1", aaEC, haSHA1},           {"1.3.101.112", aaEC, haNone},
    {"1.2.840.10040.4.3", aaDSA, haSHA1},          {"2.16.840.1.101.3.4.3.1", aaDSA, haSHA2_224},
    {"2.16.840.1.101.3.4.3.2", aaDSA, haSHA2_256},
};

// [0] hash, [1] mask function with its hash, [2] length of the salt
TSignatureKind ReadPssParameters(TDerReader algorithm) {
    // These are the values that X.509 gives to absent fields, so an empty sequence means SHA-1
    // with a salt of 20 bytes.
    TSignatureKind kind{.Hash = haSHA1, .Padding = pmPSS, .SaltLength = 20};
    TDerReader parameters = algorithm.Enter(derSequence);
    auto readHash = [](TDerReader reader) {
        return CipherFactory::OidToHashAlgorithm(reader.Enter(derSequence).Oid());
    };
    THxHashAlgorithm mask = haSHA1;
    if (auto hash = parameters.EnterIf(DerContext(0))) kind.Hash = readHash(*hash);
    if (auto function = parameters.EnterIf(DerContext(1))) {
        TDerReader inside = function->Enter(derSequence);
        if (inside.Oid() != MaskOid) throw EHxError(heUnknownMGFId);
        mask = readHash(inside);
    }
    // TSignatureKind has one hash for both the digest and the mask. A sequence that names SHA-256
    // in [0] but leaves out [1] ends here too, since the mask's hash is then still SHA-1.
    if (mask != kind.Hash) throw EHxError(heUnknownMGFId);
    if (auto salt = parameters.EnterIf(DerContext(2))) kind.SaltLength = int(salt->SmallInteger(2048));
    return kind;
}

// Bits count from the left of the first byte.
uint16_t ReadKeyUsage(TDerReader reader) {
    TByteView bytes = reader.Take(derBitString).Content;
    if (bytes.empty() || bytes[0] > 7) throw EHxError(heWrongDataFormat);
    uint16_t result = 0;
    // Content 01 06 has bits 5 and 6 set and gives 0x60, kfKeyCertSign and kfCRLSign. Bit 8 is the
    // top bit of a second byte; bits beyond the end count as clear.
    for (size_t bit = 0; bit < 9 && 1 + bit / 8 < bytes.size(); ++bit)
        if (bytes[1 + bit / 8] & (0x80 >> bit % 8)) result |= uint16_t(1 << bit);
    return result;
}

constexpr uint8_t EmailTag = DerContext(1, false), DnsNameTag = DerContext(2, false), SubjectTag = DerContext(4),
                  UriTag = DerContext(6, false), AddressTag = DerContext(7, false);

// The low five bits are the tag's number, so the shift stays below 32 and the primitive and
// constructed forms share a bit.
uint32_t KindBit(uint8_t tag) { return 1u << (tag & 31); }

// Returns the kinds that aren't understood here.
uint32_t ReadSubtrees(TDerReader reader, TNameConstraints::TNames& names) {
    uint32_t unknown = 0;
    while (!reader.AtEnd()) {
        TDerElement name = reader.Enter(derSequence).Take();
        if (name.Tag == DnsNameTag) {
            names.Dns.emplace_back(AsText(name.Content));
        } else if (name.Tag == AddressTag) {
            if (name.Content.size() != 8 && name.Content.size() != 32) throw EHxError(heWrongDataFormat);
            names.Addresses.emplace_back(name.Content.begin(), name.Content.end());
        } else if (name.Tag == SubjectTag) {
            names.Subjects.push_back(THxDistinguishedName::Decode(name.Content));
        } else {
            unknown |= KindBit(name.Tag);
        }
    }
    return unknown;
}

// Lists for some reasons only, or by another issuer, are left out.
void ReadRevocationLists(TDerReader points, std::vector<std::string>& addresses) {
    while (!points.AtEnd()) {
        TDerReader point = points.Enter(derSequence);
        auto place = point.EnterIf(DerContext(0));
        if (!place || !point.AtEnd()) continue;
        if (auto names = place->EnterIf(DerContext(0)))
            while (!names->AtEnd())
                if (TDerElement name = names->Take(); name.Tag == UriTag) addresses.emplace_back(AsText(name.Content));
    }
}

}  // namespace

TSignatureAlgorithm TSignatureAlgorithm::Decode(TByteView der) {
    TSignatureAlgorithm result;
    TDerReader reader = TDerReader(der).Enter(derSequence);
    result.Oid = reader.Oid();
    if (result.Oid == PssOid) {
        // A failure here leaves Kind empty: the certificate can still be read, but Verify is false
        // for it.
        try {
            result.Kind = ReadPssParameters(reader);
        } catch (const EHxError&) {}  // other functions than those that everybody uses
        return result;
    }
    // Without a matching row KeyKind keeps its default and means nothing, so look at Kind first.
    for (auto& row : Algorithms) {
        if (row.Oid != result.Oid) continue;
        result.KeyKind = row.KeyKind;
        result.Kind = TSignatureKind{.Hash = row.Hash};
    }
    return result;
}

bool TSignatureAlgorithm::Verify(const THxKey& key, TByteView data, TByteView signature) const {
    return Kind && key.GetAlgorithm() == KeyKind && key.Verify(data, signature, *Kind);
}

// The signed part, the algorithm, the signature. In the first: version, number, algorithm again,
// issuer, dates, subject, key, two old identifiers, extensions.
TCertificateRef THxCertificate::Decode(TByteView der) {
    auto result = std::make_shared<THxCertificate>();
    result->raw_.assign(der.begin(), der.end());
    // Reads the copy and not the argument, whose memory may be gone before the views are.
    TDerReader whole(result->raw_), outer = whole.Enter(derSequence);
    whole.End();
    TDerElement body = outer.Take(derSequence);
    TDerElement algorithm = outer.Take(derSequence);
    // With tag and length, for the signature covers these too.
    result->signedPart_ = body.Whole;
    result->algorithm_ = TSignatureAlgorithm::Decode(algorithm.Whole);
    result->signature_ = outer.BitString();
    outer.End();

    TDerReader reader(body.Content);
    // The number is one less than the version: 2 stands for version 3. Without the field version_
    // stays 1.
    if (auto version = reader.EnterIf(DerContext(0))) result->version_ = int(version->SmallInteger(2)) + 1;
    result->serialNumber_ = reader.Take(derInteger).Content;
    // An algorithm that isn't covered by the signature could be exchanged.
    TByteView inner = reader.Take(derSequence).Whole;
    // The two are compared byte for byte, parameters included. A difference throws nothing, but
    // IsSignedBy is false from then on.
    if (!std::equal(inner.begin(), inner.end(), algorithm.Whole.begin(), algorithm.Whole.end()))
        result->algorithm_.Kind.reset();
    result->issuer_ = THxDistinguishedName::Decode(reader.Take(derSequence).Whole);
    TDerReader dates = reader.Enter(derSequence);
    result->notBefore_ = dates.Time();
    result->notAfter_ = dates.Time();
    result->subject_ = THxDistinguishedName::Decode(reader.Take(derSequence).Whole);
    // A mail address in the subject sets the same bit as an alternative name of that kind.
    // ReadSubtrees marks a limit on mail addresses with this bit too, so that the two masks can be
    // compared.
    if (result->subject_.FindValue("1.2.840.113549.1.9.1")) result->OtherNameKinds |= KindBit(EmailTag);
    result->key_ = DecodePublicKeyInfo(reader.Take(derSequence).Whole);
    reader.TakeIf(DerContext(1, false));
    reader.TakeIf(DerContext(2, false));
    if (auto extensions = reader.TakeIf(DerContext(3))) result->ReadExtensions(extensions->Content);
    reader.End();
    return result;
}

void THxCertificate::ReadExtensions(TByteView der) {
    std::vector<std::string> seen;
    for (TDerReader extensions = TDerReader(der).Enter(derSequence); !extensions.AtEnd();) {
        TDerReader extension = extensions.Enter(derSequence);
        std::string oid = extension.Oid();
        // DER leaves out a value that equals its default, so no boolean means not critical.
        bool critical = extension.PeekTag() == derBoolean && extension.Boolean();
        TDerReader value = extension.Enter(derOctetString);
        // A doubled extension is noted but still read: a second key usage replaces the first,
        // while names are added to those before.
        if (std::find(seen.begin(), seen.end(), oid) != seen.end()) Faults.Add(csOtherError);
        if (seen.size() == 64) throw EHxError(heWrongDataFormat);
        seen.push_back(oid);

        if (oid == "2.5.29.15") {
            KeyUsage = ReadKeyUsage(value);
        } else if (oid == "2.5.29.37") {
            for (TDerReader usages = value.Enter(derSequence); !usages.AtEnd();)
                ExtendedKeyUsage.push_back(usages.Oid());
        } else if (oid == "2.5.29.17") {
            for (TDerReader names = value.Enter(derSequence); !names.AtEnd();) {
                TDerElement name = names.Take();
                if (name.Tag == DnsNameTag) DnsNames.emplace_back(AsText(name.Content));
                else if (name.Tag == AddressTag) IPAddresses.emplace_back(name.Content.begin(), name.Content.end());
                else OtherNameKinds |= KindBit(name.Tag);
            }
        } else if (oid == "2.5.29.19") {
            TDerReader constraints = value.Enter(derSequence);
            // Both fields may be absent: an empty sequence is no CA, and PathLength then stays
            // without a value, which isn't the same as 0.
            IsCA = constraints.PeekTag() == derBoolean && constraints.Boolean();
            if (!constraints.AtEnd()) PathLength = constraints.SmallInteger(INT32_MAX);
        } else if (oid == "2.5.29.30") {
            TDerReader constraints = value.Enter(derSequence);
            TNameConstraints& names = NameConstraints.emplace();
            uint32_t unknown = 0;
            if (auto permitted = constraints.EnterIf(DerContext(0)))
                unknown |= ReadSubtrees(*permitted, names.Permitted);
            if (auto excluded = constraints.EnterIf(DerContext(1))) unknown |= ReadSubtrees(*excluded, names.Excluded);
            if (critical) names.UnknownKinds = unknown;
        } else if (oid == "2.5.29.31") {
            ReadRevocationLists(value.Enter(derSequence), RevocationLists);
        } else if (oid == "2.5.29.32") {
            // The policies are walked through for their form alone and nothing of them is kept.
            try {
                for (TDerReader policies = value.Enter(derSequence); !policies.AtEnd();)
                    policies.Enter(derSequence).Oid();
            } catch (const EHxError&) { Faults.Add(csInvalidPolicies); }
        } else if (critical) {
            // X.509 forbids ignoring a critical extension that isn't understood; those without the
            // mark are skipped silently.
            Faults.Add(csUnknownCriticalExtension);
        }
    }
}

TCertificateList LoadCertificateFile(const std::string& path) {
    TSecretBytes contents = ReadWholeFile(path);
    TCertificateList result;
    // The first failure, thrown only when no certificate could be read: of three blocks with a
    // broken one, two are returned.
    std::exception_ptr failure;
    // Behind a "trusted" certificate stands what it is trusted for.
    auto add = [&](TByteView der) {
        try {
            result.push_back(THxCertificate::Decode(TDerReader(der).Take().Whole));
        } catch (const EHxError&) {
            if (!failure) failure = std::current_exception();
        }
    };
    try {
        if (!contents.empty() && contents[0] == derSequence) {
            add(contents);
        } else {
            // The end of the label is compared, so "TRUSTED CERTIFICATE" counts as well; keys in
            // the same file are passed over.
            for (const TPemBlock& block : ReadPem(AsText(contents)))
                if (block.Label.ends_with("CERTIFICATE")) add(block.Data);
        }
        // Inside the outer try, so that the path is put before this message too.
        if (result.empty() && failure) std::rethrow_exception(failure);
    } catch (const EHxError& error) { throw EHxError(error.ErrorCode(), path + ": " + error.what()); }
    if (result.empty()) throw EHxError(heNonCertificate, path + ": " + std::string(HxErrorText(heNonCertificate)));
    return result;
}

}  // namespace lumaris
