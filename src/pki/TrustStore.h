// The CA certificates that this machine trusts.
#pragma once

#include <string>
#include <unordered_map>

#include "pki/Certificate.h"

namespace lumaris {

class TTrustStore {
public:
    // Of /etc/ssl/certs, read when first asked for.
    static const TTrustStore& System();

    // Reads the files that are named by a hash (12345678.0), or where there are none the
    // folder's bundle. Whatever can't be read is left out.
    explicit TTrustStore(const std::string& folder);

    // All with this subject: CAs renew their keys under the same name.
    TCertificateList Find(const THxDistinguishedName& subject) const;
    size_t Size() const { return certificates_.size(); }

private:
    void Add(const std::string& path);

    std::unordered_multimap<std::string, TCertificateRef> certificates_;
};

}  // namespace lumaris
