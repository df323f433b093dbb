#include "pki/RevocationLists.h"

#include <algorithm>
#include <filesystem>
#include <thread>

#include "base/HxErrors.h"
#include "crypto/CipherFactory.h"
#include "crypto/Der.h"
#include "http/Request.h"
#include "pki/Files.h"
#include "transport/HxUtils.h"

namespace lumaris {

namespace {

constexpr int64_t LongestUse = 24 * 3600, PauseAfterFailure = 600;  // seconds
constexpr int LongestDownload = 3000, LongestCheck = 5000;          // milliseconds
constexpr size_t LargestList = 32 << 20, MostLists = 32;

// Version, algorithm, issuer, dates, revoked certificates, extensions; then the algorithm again
// and the signature.
struct TListParts {
    explicit TListParts(TByteView der) {
        TDerReader outer = TDerReader(der).Enter(derSequence);
        Body = outer.Take(derSequence);
        Algorithm = outer.Take(derSequence).Whole;
        Signature = outer.BitString();
        TDerReader reader(Body.Content);
        reader.TakeIf(derInteger);
        TByteView inner = reader.Take(derSequence).Whole;
        if (!std::ranges::equal(inner, Algorithm)) throw EHxError(heWrongDataFormat);
        Issuer = THxDistinguishedName::Decode(reader.Take(derSequence).Whole);
        ThisUpdate = reader.Time();
        if (reader.PeekTag() == derUtcTime || reader.PeekTag() == derGeneralizedTime) NextUpdate = reader.Time();
        if (auto revoked = reader.TakeIf(derSequence)) Revoked = revoked->Content;
        if (auto extensions = reader.EnterIf(DerContext(0)))
            for (TDerReader list = extensions->Enter(derSequence); !list.AtEnd();) {
                TDerReader extension = list.Enter(derSequence);
                std::string oid = extension.Oid();
                bool critical = extension.PeekTag() == derBoolean && extension.Boolean();
                if (oid == "2.5.29.28") ReadScope(extension.Enter(derOctetString).Enter(derSequence));
                else IsComplete &= !critical;  // such as: only what changed
            }
    }

    // [0] address, [1] only servers and users, [2] only CAs, [3] some reasons, [4] also others'
    // certificates, [5] only attributes
    void ReadScope(TDerReader scope) {
        scope.TakeIf(DerContext(0));
        while (!scope.AtEnd()) {
            TDerElement limit = scope.Take();
            bool set = !limit.Content.empty() && limit.Content.back() != 0;
            if (limit.Tag == DerContext(1, false)) HasCAs = !set;
            else if (limit.Tag == DerContext(2, false)) HasOthers = !set;
            else IsComplete &= !set;
        }
    }

    TDerElement Body;
    TByteView Algorithm, Signature, Revoked;
    THxDistinguishedName Issuer;
    int64_t ThisUpdate = 0, NextUpdate = INT64_MAX;
    bool IsComplete = true, HasCAs = true, HasOthers = true;
};

// The number, the date, extensions: one of them may say that the certificate is good again.
bool IsRevoked(TDerReader entries, TByteView serialNumber) {
    while (!entries.AtEnd()) {
        TDerReader entry = entries.Enter(derSequence);
        if (!std::ranges::equal(entry.Take(derInteger).Content, serialNumber)) continue;
        entry.Take();
        if (auto extensions = entry.EnterIf(derSequence))
            while (!extensions->AtEnd()) {
                TDerReader extension = extensions->Enter(derSequence);
                bool isReason = extension.Oid() == "2.5.29.21";
                extension.TakeIf(derBoolean);
                TByteView reason = extension.Enter(derOctetString).Take().Content;
                if (isReason && !reason.empty() && reason.back() == 8) return false;
            }
        return true;
    }
    return false;
}

// Lists come in the clear: a redirect to https: would need the check that is under way.
class TNoTls : public TQVIOHandler {
public:
    std::string GetHandlerType() const override { return "none"; }
    std::unique_ptr<TIOConnection> Connect(const TIOTarget&, THxCancellationToken&) override {
        throw EHxError(heConnectionNotSecure);
    }
};

// Raises when it takes longer than that.
TBytes Download(const std::string& address, TDeadline deadline) {
    TQVHttpWebRequest request(address);
    request.IOHandler = std::make_shared<TNoTls>();
    request.KeepAlive = false;
    request.MaximumAutomaticRedirections = 3;
    request.MaximumAutomaticReconnections = 0;
    request.ReadWriteTimeout = LongestDownload / 1000;
    TEvent done;
    std::jthread watch([&] {
        try {
            if (!done.WaitFor(deadline.Left())) request.Abort();
        } catch (const EError&) {}
    });
    struct TEnd {
        TEvent& Done;
        ~TEnd() { Done.Set(); }
    } end{done};
    return request.GetResponse()->ReadAsBytes(LargestList);
}

std::string FileOf(const std::string& address) {
    std::string home = GetHomePath();
    TBytes hash = CipherFactory::CreateHash(haSHA2_256)->ComputeHash(AsBytes(address));
    return home.empty() ? home : home + "/CRL/" + BytesToHex(hash);
}

}  // namespace

TListAnswer ReadRevocationList(TByteView list, const THxCertificate& certificate, const THxCertificate& issuer,
                               int64_t now) try {
    TListParts parts(list);
    bool counts = parts.Issuer.Equals(issuer.GetSubjectName()) && parts.IsComplete &&
                  (certificate.IsCA ? parts.HasCAs : parts.HasOthers) && parts.ThisUpdate <= now &&
                  now <= parts.NextUpdate;
    if (!counts) return TListAnswer::None;
    if (!TSignatureAlgorithm::Decode(parts.Algorithm).Verify(*issuer.GetKey(), parts.Body.Whole, parts.Signature))
        return TListAnswer::Forged;
    return IsRevoked(TDerReader(parts.Revoked), certificate.SerialNumber()) ? TListAnswer::Revoked : TListAnswer::Good;
} catch (const EHxError&) { return TListAnswer::None; }

TRevocationLists& TRevocationLists::Instance() {
    static TRevocationLists lists;
    return lists;
}

THxCertificateStatusSet TRevocationLists::Check(const TCertificateList& chain) {
    TDeadline deadline = TDeadline::After(LongestCheck);
    THxCertificateStatusSet found;
    for (size_t i = 0; i + 1 < chain.size(); ++i)
        for (const std::string& address : chain[i]->RevocationLists) {
            if (!SameText(std::string_view(address).substr(0, 7), "http://")) continue;
            TListAnswer answer = Ask(address, *chain[i], *chain[i + 1], deadline);
            if (answer == TListAnswer::Revoked) found.Add(csCertificateIsRevoked);
            if (answer == TListAnswer::Forged) found.Add(csCRLIsNotValid);
            if (answer != TListAnswer::None) break;
        }
    return found;
}

TListAnswer TRevocationLists::Ask(const std::string& address, const THxCertificate& certificate,
                                  const THxCertificate& issuer, TDeadline deadline) {
    int64_t now = GetUtcUnixTime();
    auto read = [&](TByteView list) { return ReadRevocationList(list, certificate, issuer, now); };
    TList known;
    {
        std::lock_guard guard(lock_);
        if (auto found = lists_.find(address); found != lists_.end() && now < found->second.Until)
            known = found->second;
    }
    if (known.Until != 0) return known.Data ? read(*known.Data) : TListAnswer::None;

    std::string file = FileOf(address);
    auto keep = [&](TBytes list, int64_t since) {
        int64_t until = std::min(TListParts(list).NextUpdate, since + LongestUse);
        Keep(address, {std::make_shared<const TBytes>(std::move(list)), until});
    };
    auto isSound = [](TListAnswer answer) { return answer == TListAnswer::Good || answer == TListAnswer::Revoked; };
    try {
        std::error_code error;
        auto written = std::filesystem::last_write_time(file, error);
        auto age =
            std::chrono::duration_cast<std::chrono::seconds>(std::filesystem::file_time_type::clock::now() - written);
        if (!error && age.count() >= 0 && age.count() < LongestUse) {
            TSecretBytes list = ReadWholeFile(file);
            if (TListAnswer answer = read(list); isSound(answer)) {
                keep(TBytes(list.begin(), list.end()), now - age.count());
                return answer;
            }
        }
    } catch (const EError&) {}

    TListAnswer answer = TListAnswer::None;
    try {
        TBytes list = Download(address, TDeadline::After(std::min(deadline.Left(), LongestDownload)));
        answer = read(list);
        if (isSound(answer)) {
            try {
                if (!file.empty()) WriteWholeFile(file, list, true);
            } catch (const EError&) {}  // the next process asks again
            keep(std::move(list), now);
        }
    } catch (const EError&) {}
    // A forged one isn't kept: whoever sent it shall not do so for a day.
    if (answer == TListAnswer::None) Keep(address, {nullptr, now + PauseAfterFailure});
    return answer;
}

void TRevocationLists::Keep(const std::string& address, TList list) {
    std::lock_guard guard(lock_);
    if (lists_.size() >= MostLists) lists_.clear();
    lists_[address] = std::move(list);
}

}  // namespace lumaris
