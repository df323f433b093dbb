// The lists of certificates that their CAs took back. A list that can't be had says nothing:
// connections don't depend on it.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "base/Waiting.h"
#include "pki/Certificate.h"

namespace lumaris {

enum class TListAnswer { Revoked, Good, Forged, None };  // what counts more comes first

// What a list in DER says about a certificate. None: it is of somebody else, out of date, for
// some reasons only or not a list at all.
TListAnswer ReadRevocationList(TByteView list, const THxCertificate& certificate, const THxCertificate& issuer,
                               int64_t now);

// Keeps lists in memory and in the folder "CRL" under HOME, until the next one is due and for a
// day at most. That one couldn't be had is kept there as well, as an empty file that counts for
// ten minutes. Threads may share it.
class TRevocationLists {
public:
    static TRevocationLists& Instance();

    // Asks about each certificate of the chain but the last one, the anchor. Servers have that
    // time for all lists together.
    THxCertificateStatusSet Check(const TCertificateList& chain, int milliseconds);

private:
    struct TList {
        std::shared_ptr<const TBytes> Data;  // empty when it couldn't be had
        int64_t Until = 0;                   // when it is to be fetched anew
    };
    // In memory, else in the folder; else an empty one that is due.
    TList Find(const std::string& address, int64_t now);
    // Nothing when the server has to be asked.
    std::optional<TListAnswer> Recall(const std::string& address, const THxCertificate& certificate,
                                      const THxCertificate& issuer, int64_t now);
    TList Keep(const std::string& address, TBytes list, int64_t since);

    std::mutex lock_;
    std::map<std::string, TList> lists_;  // by address
};

}  // namespace lumaris
