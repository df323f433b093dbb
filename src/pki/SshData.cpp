/*
 * Converts public keys to SSH's blobs and back. On the way out the kind of key decides which
 * fields are written, on the way in the type text at the front does. Both directions must keep the
 * same order of fields, as a blob holds lengths but no names.
 */
#include "pki/SshData.h"

#include "crypto/CipherFactory.h"
#include "crypto/ECCurves.h"

namespace lumaris {

TBigInteger TSshReader::ReadMPInt() {
    TByteView bytes = ReadString();
    // The top bit of the first byte is the sign: 80 alone would be -128, while 00 80 is 128 and
    // passes. An empty string has no first byte to test.
    if (!bytes.empty() && bytes[0] >= 0x80) throw EHxError(heUnexpectedEOP);
    return TBigInteger::CreateFromBytes(bytes);
}

TBytes ExportSSHPublicKeyBlob(const THxKey& key) {
    TBytes blob;
    TSshWriter writer(blob);
    auto number = [&](const TBigInteger& value) { writer.WriteMPInt(value.GetBytes()); };
    THxECName curve = key.EC() ? key.EC()->Name : THxECName::x25519;
    writer.WriteString(CipherFactory::GetSSHKeyTypeName(key.GetAlgorithm(), curve));
    if (auto* rsa = key.Rsa()) {
        number(rsa->PublicExponent);
        number(rsa->Modulus);
    } else if (auto* dsa = key.Dsa()) {
        for (auto* value : {&dsa->P, &dsa->Q, &dsa->G, &dsa->Y}) number(*value);
    } else {
        if (curve != THxECName::x25519) writer.WriteString(std::string_view(ECNameToSSHCurveName(curve)));
        writer.WriteString(key.EC()->Cryptography->EncodePoint(key.EC()->PublicPoint));
    }
    return blob;
}

TKeyRef ImportSSHPublicKeyBlob(TByteView blob) {
    TSshReader reader(blob);
    std::string_view type = reader.ReadText();
    constexpr std::string_view ecdsa = "ecdsa-sha2-";
    if (type == "ssh-rsa") {
        TRsaKey key;
        key.PublicExponent = reader.ReadMPInt();
        key.Modulus = reader.ReadMPInt();
        return std::make_shared<THxKey>(std::move(key));
    }
    if (type == "ssh-dss") {
        TDsaKey key;
        for (auto* value : {&key.P, &key.Q, &key.G, &key.Y}) *value = reader.ReadMPInt();
        return std::make_shared<THxKey>(std::move(key));
    }
    THxECData key;
    if (type.starts_with(ecdsa)) {
        type.remove_prefix(ecdsa.size());
        // The curve stands in the blob twice, and both must agree: after "ecdsa-sha2-nistp256" the
        // next text has to be "nistp256".
        if (reader.ReadText() != type) throw EHxError(heBrokenKey);
        try {
            key.Name = SSHCurveNameToECName(type);
        } catch (const EHxError&) { throw EHxError(heInvalidPublicKeyAlgorithm); }
    } else if (type != "ssh-ed25519") {
        throw EHxError(heInvalidPublicKeyAlgorithm);
    }
    // An ssh-ed25519 key gets here with the Name that THxECData starts with, as nothing above sets
    // it.
    key.Cryptography = CreateCurve(key.Name);
    TByteView point = reader.ReadString();
    try {
        key.PublicPoint = key.Cryptography->DecodePoint(point);
    } catch (const EHxError&) { throw EHxError(heBrokenKey); }
    return std::make_shared<THxKey>(std::move(key));
}

}  // namespace lumaris
