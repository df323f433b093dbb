/*
 * Judges the certificates that a peer has sent and collects everything that speaks against them in
 * a status set. CheckPeerCertificate has TChainSearch look for a way from the first certificate to
 * an anchor, gives the best chain to the revocation lists, and then adds what is wrong with the
 * peer's name and key usage. Signatures are tested while the chain grows; JudgeChain applies the
 * other rules once an anchor completes it. Findings are added and not thrown, so that one doesn't
 * hide the next.
 */
#include "pki/PeerCheck.h"

#include <arpa/inet.h>

#include <algorithm>

#include "base/HxErrors.h"
#include "pki/RevocationLists.h"
#include "pki/TrustStore.h"
#include "transport/HxUtils.h"

namespace lumaris {

namespace {

// ---------------------------------------------------------------- names

TBytes AddressBytes(const std::string& host) {
    // Gives 16 bytes for IPv6, 4 for IPv4 and none for anything else. The differing lengths keep
    // the two kinds from ever being equal, and an empty result tells callers that the host is a
    // name.
    TBytes result(16);
    if (::inet_pton(AF_INET6, host.c_str(), result.data()) == 1) return result;
    result.resize(4);
    if (::inet_pton(AF_INET, host.c_str(), result.data()) == 1) return result;
    return {};
}

// The common name counts only when no other name is given.
bool IsNamed(const THxCertificate& certificate, const std::string& host) {
    const auto& [names, addresses] = std::tie(certificate.DnsNames, certificate.IPAddresses);
    TBytes address = AddressBytes(host);
    if (names.empty() && addresses.empty()) {
        const std::string* name = certificate.GetSubjectName().FindValue(CommonNameOid);
        // An address must equal the common name as text. MatchHostName would let a "*." pattern
        // stand for its first number.
        return name && (address.empty() ? MatchHostName(host, *name) : SameText(host, *name));
    }
    // Each kind is sought only among its own: a certificate that lists nothing but addresses fits
    // no host name.
    if (!address.empty()) return std::find(addresses.begin(), addresses.end(), address) != addresses.end();
    return std::any_of(names.begin(), names.end(), [&](auto& name) { return MatchHostName(host, name); });
}

// ---------------------------------------------------------------- names that a CA may certify

// "firm.example" stands for itself and what ends with it, ".firm.example" for the latter.
bool LiesUnder(std::string_view name, std::string_view top) {
    // "db.firm.example" lies under "firm.example", as a dot stands before the shared end;
    // "myfirm.example" has a "y" there and doesn't. An empty top holds every name.
    if (top.size() > name.size() || !SameText(name.substr(name.size() - top.size()), top)) return false;
    return top.empty() || top.size() == name.size() || top[0] == '.' || name[name.size() - top.size() - 1] == '.';
}
// A net is an address followed by its mask, so it is twice as long; this also keeps IPv4 and IPv6
// apart. Only bits set in the mask count: 0A 00 00 00 with FF 00 00 00 holds 0A 01 02 03.
bool LiesUnder(const TBytes& address, const TBytes& net) {
    if (2 * address.size() != net.size()) return false;
    for (size_t i = 0; i < address.size(); ++i)
        if ((address[i] ^ net[i]) & net[address.size() + i]) return false;
    return true;
}
bool LiesUnder(const THxDistinguishedName& name, const THxDistinguishedName& top) {
    return name.SearchText().starts_with(top.SearchText());
}

// Exclusion wins over permission. An empty list of permitted names sets no limit for this kind of
// name.
template <class T>
bool Allows(const std::vector<T>& permitted, const std::vector<T>& excluded, const T& name) {
    auto isAbove = [&](const T& top) { return LiesUnder(name, top); };
    return std::none_of(excluded.begin(), excluded.end(), isAbove) &&
           (permitted.empty() || std::any_of(permitted.begin(), permitted.end(), isAbove));
}

// `host`: whom the server poses as; null for the authorities above it, whose common names are no host's.
bool Allows(const TNameConstraints& constraints, const THxCertificate& certificate, const std::string* host) {
    const TNameConstraints::TNames &permitted = constraints.Permitted, &excluded = constraints.Excluded;
    const THxDistinguishedName& subject = certificate.GetSubjectName();
    if (!subject.RelativeNames().empty() && !Allows(permitted.Subjects, excluded.Subjects, subject)) return false;
    std::vector<std::string> names = certificate.DnsNames;
    std::vector<TBytes> addresses = certificate.IPAddresses;
    // The common name is tested under the same condition under which IsNamed falls back on it;
    // otherwise a host could pass there by a name that no constraint has seen. If it is an
    // address, it has to pass as both kinds.
    if (const std::string* name = subject.FindValue(CommonNameOid);
        host && name && names.empty() && addresses.empty()) {
        names.push_back(*name);
        if (TBytes address = AddressBytes(*name); !address.empty()) addresses.push_back(std::move(address));
    }
    for (const TBytes& address : addresses)
        if (!Allows(permitted.Addresses, excluded.Addresses, address)) return false;
    // A "*" can stand for a host that is excluded.
    auto isHost = [&](const std::string& name) { return host && MatchHostName(*host, name); };
    // With "db.firm.example" excluded, "*.firm.example" doesn't lie under it and passes Allows,
    // yet it would serve that very host. So a name that matches the host fails when an excluded
    // one matches it too.
    return std::ranges::all_of(names, [&](const std::string& name) {
        return Allows(permitted.Dns, excluded.Dns, name) &&
               !(isHost(name) && std::ranges::any_of(excluded.Dns, isHost));
    });
}

// ---------------------------------------------------------------- chains

constexpr char ServerUsage[] = "1.3.6.1.5.5.7.3.1", ClientUsage[] = "1.3.6.1.5.5.7.3.2", AnyUsage[] = "2.5.29.37.0";

// A certificate without a list of usages is not limited. Otherwise it needs the usage of the
// peer's role or the one that stands for any.
bool Serves(const THxCertificate& certificate, bool isClient) {
    const auto& usages = certificate.ExtendedKeyUsage;
    return usages.empty() || std::ranges::any_of(usages, [&](auto& oid) {
               return oid == (isClient ? ClientUsage : ServerUsage) || oid == AnyUsage;
           });
}

bool IsValidAt(const THxCertificate& certificate, int64_t time) {
    return certificate.NotBefore() <= time && time <= certificate.NotAfter();
}

// A CA's new key under its old name: it stands for no further CA.
bool RenewsItself(const THxCertificate& certificate) {
    return certificate.GetIssuerName().Equals(certificate.GetSubjectName());
}

// What can be said against a chain whose signatures are good. The last one is the anchor.
THxCertificateStatusSet JudgeChain(const TCertificateList& chain, const TPeerDemands& demands, int64_t now) {
    THxCertificateStatusSet found;
    // In a chain of server, A, B and root this is 0 at A, 1 at B and 2 at the root. A PathLength
    // of 0 at B is below 1 and gives csInvalidBasicConstraints.
    int64_t between = 0;  // CAs below the present one, without those that only renew themselves
    for (size_t i = 0; i < chain.size(); ++i) {
        const THxCertificate& certificate = *chain[i];
        bool anchor = i + 1 == chain.size();
        found.Add(certificate.Faults);
        if (!IsValidAt(certificate, now)) found.Add(csExpired);
        // An anchor is trusted because it is on a list of ours, so neither its own signature nor
        // its extended usages matter.
        if (!anchor) {
            THxHashAlgorithm hash = certificate.GetSignatureAlgorithm().Kind->Hash;
            if (hash == haMD5 || hash == haMD4 || hash == haMD2) found.Add(csForbiddenSignature);
            if (hash == haSHA1) found.Add(csInsecureSignature);
            if (!Serves(certificate, demands.IsClient)) found.Add(csInvalidKeyUsage);
        }
        // What follows concerns only certificates that sign others.
        if (i == 0) continue;
        if (certificate.GetKey()->Rsa() && certificate.GetKey()->GetBitCount() < 1024) found.Add(csInsecureSignature);
        // Version 1 has no extensions in which a CA could declare itself, so it is accepted only
        // where trust was given beforehand.
        bool mayCertify = certificate.IsCA || (anchor && certificate.Version() == 1);
        // Without a PathLength the count is compared with itself and never fails.
        if (!mayCertify || certificate.PathLength.value_or(between) < between) found.Add(csInvalidBasicConstraints);
        if (certificate.KeyUsage && !(*certificate.KeyUsage & kfKeyCertSign)) found.Add(csInvalidKeyUsage);
        // Constraints bind everything below, not just the next certificate. CAs that renew
        // themselves are passed over, but the peer's own certificate at 0 never is.
        for (size_t below = 0; certificate.NameConstraints && below < i; ++below) {
            if (below > 0 && RenewsItself(*chain[below])) continue;
            if (!Allows(*certificate.NameConstraints, *chain[below], below == 0 ? &demands.HostName : nullptr))
                found.Add(csInvalidBasicConstraints);
            // Constraints on kinds of names that can't be compared here matter only if the
            // certificate below has a name of such a kind.
            if (certificate.NameConstraints->UnknownKinds & chain[below]->OtherNameKinds)
                found.Add(csUnknownCriticalExtension);
        }
        if (!RenewsItself(certificate)) ++between;
    }
    return found;
}

// Looks for a way from the server's certificate to one that is trusted. The peer's list may be
// in any order, hold several certificates of one name, and end in a root that isn't needed.
class TChainSearch {
public:
    // Keeps references to both arguments, which must outlive the search. The list must not be
    // empty, since its first certificate starts the chain.
    TChainSearch(const TCertificateList& received, const TPeerDemands& demands, int64_t now)
        : received_(received), demands_(demands), now_(now), chain_{received[0]} {}

    THxCertificateStatusSet Run() {
        // A peer's certificate that is itself on a list needs no issuer. It is judged as a chain
        // of one, in which it is the anchor, and best_ stays empty, so no revocation list is
        // asked.
        for (const TCertificateList* anchors : {&demands_.CACertificates, &demands_.WalletCertificates})
            for (const TCertificateRef& anchor : *anchors)
                if (std::ranges::equal(anchor->GetRawData(), chain_[0]->GetRawData())) return Judge(chain_);
        Extend();
        if (!best_.empty()) return findings_;
        // Without an anchor findings_ is still empty, and TrustSelfSigned leaves it so.
        // CheckPeerCertificate adds its findings on name and usage regardless.
        if (chain_[0]->GetIsSelfSigned()) {
            if (!demands_.TrustSelfSigned) findings_.Add(csOtherError);
            if (!demands_.TrustSelfSigned) findings_.Add(csUntrustedRoot);
            return findings_;
        }
        findings_.Add(csUntrustedRoot);
        // Failed signatures are told only when no way was found; on the side ways of a successful
        // search they say nothing about the chain.
        if (forged_) findings_.Add(csInvalidSignature);
        return findings_;
    }

    // The best chain with its anchor; empty without one.
    const TCertificateList& Best() const { return best_; }

private:
    // Counts chain_ without the anchor, which may come as an eleventh. It also bounds the
    // recursion of Extend.
    static constexpr size_t LongestChain = 10;

    // Anchors first: a root that is known ends the chain, whoever else has signed it. True when
    // nothing better can be found.
    bool Extend() {
        const THxDistinguishedName& issuer = chain_.back()->GetIssuerName();
        for (const TCertificateRef& anchor : Anchors(issuer))
            if (IsSignedBy(*anchor) && Finish(anchor)) return true;
        if (chain_.size() >= LongestChain) return false;
        for (const TCertificateRef& next : received_) {
            // Names are compared first because each signature test uses up one of the attempts.
            // Certificates already in the chain are passed over, or a self-signed one would follow
            // itself.
            bool fits = next->GetSubjectName().Equals(issuer) &&
                        std::find(chain_.begin(), chain_.end(), next) == chain_.end() && IsSignedBy(*next);
            if (!fits) continue;
            // chain_ is restored whatever the outcome: Finish has made its own copy of a chain
            // that is good.
            chain_.push_back(next);
            bool found = Extend();
            chain_.pop_back();
            if (found) return true;
        }
        return false;
    }

    // Chooses by name alone; Extend has yet to test the signature. With CACertificates given,
    // neither the system's store nor the wallet is consulted.
    TCertificateList Anchors(const THxDistinguishedName& subject) const {
        bool named = !demands_.CACertificates.empty();
        TCertificateList result = named ? TCertificateList() : TTrustStore::System().Find(subject);
        for (const TCertificateRef& anchor : named ? demands_.CACertificates : demands_.WalletCertificates)
            if (anchor->GetSubjectName().Equals(subject)) result.push_back(anchor);
        return result;
    }

    THxCertificateStatusSet Judge(const TCertificateList& chain) const { return JudgeChain(chain, demands_, now_); }

    bool IsSignedBy(const THxCertificate& issuer) {
        // Made-up certificates of one name and key could lead through every order of them.
        if (attempts_ == 0) return false;
        --attempts_;
        bool good = chain_.back()->IsSignedBy(*issuer.GetKey());
        forged_ |= !good;
        return good;
    }

    // The first chain to reach an anchor is kept with whatever was found against it, so that there
    // is something to report. A later one replaces it only when it has no findings, and that ends
    // the search.
    bool Finish(const TCertificateRef& anchor) {
        TCertificateList chain = chain_;
        chain.push_back(anchor);
        THxCertificateStatusSet findings = Judge(chain);
        if (!best_.empty() && !findings.IsEmpty()) return false;
        best_ = std::move(chain);
        findings_ = findings;
        return findings.IsEmpty();
    }

    const TCertificateList& received_;
    const TPeerDemands& demands_;
    const int64_t now_;
    TCertificateList chain_, best_;
    THxCertificateStatusSet findings_;
    // For the whole search, anchors included. Once they are used up, IsSignedBy refuses without
    // setting forged_, and the search ends with the best chain so far.
    int attempts_ = 100;
    bool forged_ = false;
};

}  // namespace

bool MatchHostName(std::string_view host, std::string_view pattern) {
    if (host.ends_with('.')) host.remove_suffix(1);
    if (host.empty()) return false;
    if (!pattern.starts_with("*.")) return SameText(host, pattern);
    // For "*.firm.example" the part of the host from its first dot must equal ".firm.example":
    // "db.firm.example" fits, "a.db.firm.example" doesn't. "*.example" is refused for want of a
    // second dot, and a host that begins with a dot for its empty label.
    size_t dot = host.find('.');
    pattern.remove_prefix(1);
    return dot != host.npos && dot > 0 && pattern.find('.', 1) != pattern.npos && SameText(host.substr(dot), pattern);
}

THxCertificateStatusSet CheckPeerCertificate(const TCertificateList& received, const TPeerDemands& demands) {
    if (received.empty()) throw EHxError(heCertificateNotExists);
    const THxCertificate& own = *received[0];
    // A ServerCertDN takes the place of the host name, and is compared for clients too. Without
    // one a client's name isn't checked.
    bool named = demands.ServerCertDN.empty()
                     ? demands.IsClient || IsNamed(own, demands.HostName)
                     : THxDistinguishedName::Parse(demands.ServerCertDN).EqualsInAnyOrder(own.GetSubjectName());
    TChainSearch search(received, demands, GetUtcUnixTime());
    THxCertificateStatusSet found = search.Run();
    // Without a chain there are no issuers whose lists could be asked.
    if (demands.CheckRevocation && !search.Best().empty())
        found.Add(TRevocationLists::Instance().Check(search.Best(), demands.RevocationWait));
    if (!named) found.Add(csInvalidSubjectName);
    // One shared bit of KeyUsage is enough. Serves is asked again because JudgeChain doesn't put
    // this question to a certificate that is itself the anchor, and isn't called at all when no
    // anchor is found.
    if ((own.KeyUsage && !(*own.KeyUsage & demands.KeyUsage)) || !Serves(own, demands.IsClient))
        found.Add(csInvalidKeyUsage);
    return found;
}

}  // namespace lumaris
