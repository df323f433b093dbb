// The lists of certificates that their CAs took back. A list that can't be had says nothing:
// connections don't depend on it.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "base/Waiting.h"
#include "pki/Certificate.h"

namespace lumaris {

enum class TListAnswer { Good, Revoked, Forged, None };

// What a list in DER says about a certificate. None: it is of somebody else, out of date, for
// some reasons only or not a list at all.
TListAnswer ReadRevocationList(TByteView list, const THxCertificate& certificate, const THxCertificate& issuer,
                               int64_t now);

// Keeps lists in memory and in the folder "CRL" under HOME, until the next one is due and for a
// day at most. Threads may share it.
class TRevocationLists {
public:
    static TRevocationLists& Instance();

    // Asks about each certificate of the chain but the last one, the anchor. Waits for servers
    // for some seconds at most.
    THxCertificateStatusSet Check(const TCertificateList& chain);

private:
    struct TList {
        std::shared_ptr<const TBytes> Data;  // null when it couldn't be had
        int64_t Until = 0;
    };
    TListAnswer Ask(const std::string& address, const THxCertificate& certificate, const THxCertificate& issuer,
                    TDeadline deadline);
    void Keep(const std::string& address, TList list);

    std::mutex lock_;
    std::map<std::string, TList> lists_;  // by address
};

}  // namespace lumaris
