/*
 * Collects CA certificates from a folder into a table keyed by the search text of their subjects,
 * so that issuers can be looked up by name. A file or block that raises EError adds nothing, so
 * the store may end up empty.
 */
#include "pki/TrustStore.h"

#include <filesystem>

#include "crypto/Der.h"
#include "pki/Files.h"
#include "pki/Pem.h"

namespace lumaris {

const TTrustStore& TTrustStore::System() {
    // Built once, even if several threads ask first at the same time.
    static const TTrustStore store("/etc/ssl/certs");
    return store;
}

TTrustStore::TTrustStore(const std::string& folder) {
    std::error_code error;
    for (std::filesystem::directory_iterator files(folder, error), end; !error && files != end;
         files.increment(error)) {
        std::string name = files->path().filename();
        if (name.size() == 10 && name[8] == '.' && name[9] >= '0' && name[9] <= '9') Add(files->path());
    }
    // Each bundle is read only while nothing has been found yet.
    for (const char* bundle : {"/ca-bundle.trust.crt", "/ca-bundle.crt", "/ca-certificates.crt"})
        if (certificates_.empty()) Add(folder + bundle);
}

void TTrustStore::Add(const std::string& path) {
    std::vector<TPemBlock> blocks;
    try {
        blocks = ReadPem(AsText(ReadWholeFile(path)));
    } catch (const EError&) {}
    for (const TPemBlock& block : blocks) {
        // The label may also be "TRUSTED CERTIFICATE", where OpenSSL puts trust settings behind
        // the certificate. Take() cuts out the first element and leaves them.
        if (!block.Label.ends_with("CERTIFICATE")) continue;
        try {
            TCertificateRef certificate = THxCertificate::Decode(TDerReader(block.Data).Take().Whole);
            certificates_.emplace(certificate->GetSubjectName().SearchText(), certificate);
        } catch (const EError&) {}
    }
}

TCertificateList TTrustStore::Find(const THxDistinguishedName& subject) const {
    TCertificateList result;
    for (auto [it, end] = certificates_.equal_range(subject.SearchText()); it != end; ++it)
        result.push_back(it->second);
    return result;
}

}  // namespace lumaris
