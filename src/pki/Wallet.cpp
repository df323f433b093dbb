/*
 * Opens PKCS #12 wallets and sorts what is in them into an identity, that is a key with its chain,
 * and trusted certificates. LoadWallet turns a path into one or two files to try, ReadPkcs12 tries
 * the forms a password can have, TPkcs12Reader checks and decrypts the file and gathers keys and
 * certificates in the order they come, and Arrange works out which belong together. The error
 * codes steer this: they decide whether another form of the password is tried, and which reason
 * the user gets to read.
 */
#include "pki/Wallet.h"

#include <algorithm>
#include <filesystem>

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"
#include "crypto/Hmac.h"
#include "pki/Files.h"
#include "pki/KeyDer.h"
#include "pki/PasswordEncryption.h"

namespace lumaris {

namespace {

constexpr char DataOid[] = "1.2.840.113549.1.7.1", EncryptedDataOid[] = "1.2.840.113549.1.7.6",
               KeyBag[] = "1.2.840.113549.1.12.10.1.1", ShroudedKeyBag[] = "1.2.840.113549.1.12.10.1.2",
               CertificateBag[] = "1.2.840.113549.1.12.10.1.3", NestedBag[] = "1.2.840.113549.1.12.10.1.6",
               X509Oid[] = "1.2.840.113549.1.9.22.1";

// The file is a sequence of 3, the content, and a code that authenticates it. The content is a
// list of parts, each plain or encrypted; each part is a list of bags, which hold one key or
// certificate each.
class TPkcs12Reader {
public:
    explicit TPkcs12Reader(TFilePassword password) : password_(std::move(password)) {}

    void Read(TByteView data) {
        TDerReader file = TDerReader(data, TDerReader::Ber).Enter(derSequence);
        if (file.SmallInteger(255) != 3) throw EHxError(heWrongPKCS12Context);
        TDerReader info = file.Enter(derSequence);
        if (info.Oid() != DataOid) throw EHxError(heWrongPKCS12Context);
        TBytes content = info.Enter(DerContext(0)).OctetString();
        // The code is computed over the bytes of the content as they stand, so it is checked
        // before a part is opened. With a wrong password the reading ends here.
        if (auto code = file.EnterIf(derSequence)) CheckCode(*code, content);
        for (TDerReader parts = TDerReader(content, TDerReader::Ber).Enter(derSequence); !parts.AtEnd();)
            ReadPart(parts.Enter(derSequence));
    }

    std::vector<TKeyRef> Keys;
    TCertificateList Certificates;

private:
    // The digest with its algorithm, salt, iterations
    void CheckCode(TDerReader code, TByteView content) const {
        TDerReader digest = code.Enter(derSequence);
        THxHashAlgorithm hash = CipherFactory::OidToHashAlgorithm(digest.Enter(derSequence).Oid());
        TBytes expected = digest.OctetString(), salt = code.OctetString();
        // The count of iterations may be left out and is 1 then.
        int64_t iterations = code.AtEnd() ? 1 : code.SmallInteger(MostIterations);
        size_t size = CipherFactory::GetHashSize(hash);
        // The 3 asks for a key for the MAC. PKCS #12 has other numbers for cipher keys and IVs, so
        // that one password gives different bytes for each use.
        TSecretBytes key = DerivePkcs12(hash, password_.Utf16, salt, iterations, 3, size);
        if (!SafeEqual(THMAC(CipherFactory::GetHashClass(hash), key).ComputeHash(content), expected))
            throw EHxError(hePKCS12DataBroken);
    }

    // Parts of another kind, such as those encrypted for a public key, are passed over without an
    // error.
    void ReadPart(TDerReader part) {
        std::string kind = part.Oid();
        if (kind == DataOid) {
            ReadBags(part.Enter(DerContext(0)).OctetString());
        } else if (kind == EncryptedDataOid) {
            TDerReader data = part.Enter(DerContext(0)).Enter(derSequence);
            // The version, and below it the type of the content, are read just to get past them:
            // the reader hands out elements in the order of the file.
            data.SmallInteger(255);
            TDerReader content = data.Enter(derSequence);
            content.Oid();
            TDerReader algorithm = content.Enter(derSequence);
            ReadBags(DecryptWithPassword(algorithm, content.OctetString(DerContext(0, false)), password_));
        }
    }

    void ReadBags(TByteView data) { ReadBags(TDerReader(data, TDerReader::Ber).Enter(derSequence)); }
    // Each bag has a reader of its own, so attributes behind the value needn't be read, and bags
    // of other kinds are skipped by going on to the next. A nested bag holds a list of the same
    // form.
    void ReadBags(TDerReader bags) {
        while (!bags.AtEnd()) {
            TDerReader bag = bags.Enter(derSequence);
            std::string kind = bag.Oid();
            TDerReader value = bag.Enter(DerContext(0));
            if (kind == NestedBag) {
                ReadBags(value.Enter(derSequence));
            } else if (kind == KeyBag) {
                Keys.push_back(DecodePrivateKeyInfo(value.Take(derSequence).Whole));
            } else if (kind == ShroudedKeyBag) {
                TDerReader key = value.Enter(derSequence), algorithm = key.Enter(derSequence);
                Keys.push_back(DecodePrivateKeyInfo(DecryptWithPassword(algorithm, key.OctetString(), password_)));
            } else if (kind == CertificateBag) {
                TDerReader certificate = value.Enter(derSequence);
                if (certificate.Oid() == X509Oid) AddCertificate(certificate.Enter(DerContext(0)).OctetString());
            }
        }
    }

    // One with a key of an unknown kind is of no use, and no reason to do without the others.
    void AddCertificate(TByteView der) {
        try {
            Certificates.push_back(THxCertificate::Decode(der));
        } catch (const EHxError&) {}
    }

    TFilePassword password_;
};

// The first key that has a certificate here becomes the identity, and the keys after it aren't
// tried. If no key has one, Identity stays as it was made and only Trusted can be filled.
TWallet Arrange(const std::vector<TKeyRef>& keys, const TCertificateList& certificates) {
    TWallet wallet;
    TCertificateList& chain = wallet.Identity.Chain;
    auto find = [&](auto condition) {
        auto found = std::find_if(certificates.begin(), certificates.end(), condition);
        return found == certificates.end() ? nullptr : *found;
    };
    for (const TKeyRef& key : keys) {
        TCertificateRef next = find([&](auto& certificate) { return certificate->GetKey()->Equals(*key); });
        if (!next) continue;
        wallet.Identity.Key = key;
        // Climbs from the key's certificate to its issuers. With a server's certificate, a CA and
        // a root the chain gets three entries; the root then names itself as issuer but is in the
        // chain already, so the search gives null. The same test ends circles of CAs that signed
        // each other. The signature picks the right one among CAs that share a name.
        while (next) {
            chain.push_back(next);
            next = find([&](auto& issuer) {
                return issuer->GetSubjectName().Equals(chain.back()->GetIssuerName()) &&
                       std::find(chain.begin(), chain.end(), issuer) == chain.end() &&
                       chain.back()->IsSignedBy(*issuer->GetKey());
            });
        }
        break;
    }
    for (const TCertificateRef& certificate : certificates) {
        // Compares with all keys, not just the chosen one. CAs that went into the chain aren't
        // left out, so they can be in both places.
        bool own =
            std::any_of(keys.begin(), keys.end(), [&](auto& key) { return key->Equals(*certificate->GetKey()); });
        if (!own && (certificate->IsCA || certificate->GetIsSelfSigned())) wallet.Trusted.push_back(certificate);
    }
    return wallet;
}

}  // namespace

TWallet ReadPkcs12(TByteView data, std::string_view password) {
    // Sorts out other files before the password matters: there must be a sequence that starts with
    // a number. Whichever EHxError comes up in here, the caller gets heWrongPKCS12Context.
    try {
        if (TDerReader(data, TDerReader::Ber).Enter(derSequence).PeekTag() != derInteger)
            throw EHxError(heWrongDataFormat);
    } catch (const EHxError&) { throw EHxError(heWrongPKCS12Context); }
    TFilePassword both(password);
    // Runs twice at most, and the second time only for an empty password, with Utf16 cleared. If
    // that fails as well, the caller learns that a password is needed. Each try has a new reader,
    // so nothing gathered by a failed one is left over.
    while (true) try {
            TPkcs12Reader reader(both);
            reader.Read(data);
            return Arrange(reader.Keys, reader.Certificates);
        } catch (const EHxError& error) {
            // Another form of the password wouldn't help with these two.
            if (error.ErrorCode() == heWrongPKCS12Context || error.ErrorCode() == heUnsupportedKeyEncryption) throw;
            // No password is two zero bytes for some programs, and nothing at all for others.
            if (!password.empty()) throw EHxError(hePKCS12DataBroken);
            if (both.Utf16.empty()) throw EHxError(hePasswordNotSpecified);
            both.Utf16.clear();
        }
}

TWallet LoadWallet(const std::string& path, std::string_view password) {
    std::filesystem::path place(path);
    std::error_code ignored;
    std::vector<std::filesystem::path> files = {place};
    // A folder, or a name without extension such as "/etc/wallet", stands for two files that are
    // tried in this order. A path like "my.p12" that is no folder is taken as it is.
    if (std::filesystem::is_directory(place, ignored) || !place.has_extension())
        files = {place / "cwallet.sso", place / "ewallet.p12"};
    std::string reasons;
    for (const auto& file : files) {
        bool automatic = file.extension() == ".sso";
        std::string reason;
        try {
            // The first file that opens ends the search. One with .sso is tried without the given
            // password, so a wrong password doesn't matter to it.
            return ReadPkcs12(ReadWholeFile(file), automatic ? std::string_view() : password);
        } catch (const EHxError& error) {
            switch (error.ErrorCode()) {
                case heWrongPKCS12Context: reason = "is not a PKCS #12 file"; break;
                case hePasswordNotSpecified: reason = automatic ? "has a password" : "needs SSL Key Password"; break;
                case hePKCS12DataBroken: reason = "has another password, or is damaged"; break;
                default: reason = std::string("can't be used (") + error.what() + ")";
            }
        } catch (const EError&) { reason = "can't be read"; }
        // Gathers texts like "cwallet.sso can't be read, ewallet.p12 needs SSL Key Password",
        // since there is one error for all files.
        reasons += (reasons.empty() ? "" : ", ") + file.filename().string() + " " + reason;
    }
    // The code is the same whatever went wrong with the files, so only the text tells the reasons
    // apart.
    throw EHxError(heWrongPKCS12Context, Format("No wallet can be opened in \"%s\": %s", path, reasons));
}

}  // namespace lumaris
