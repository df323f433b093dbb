/*
 * Finds out from revocation lists whether certificates of a chain have been revoked, each judged
 * with the next one as its issuer. Check first recalls lists from memory or from files under the
 * home directory, then downloads the missing ones together within one deadline, and keeps what it
 * learnt in both places. ReadRevocationList turns a list into a TListAnswer; a certificate on
 * which no list has anything to say adds no finding. The table of lists is shared between threads
 * under lock_, while the lists themselves are constant and are read without it.
 */
#include "pki/RevocationLists.h"

#include <algorithm>
#include <deque>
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

// A list is asked for anew after a day even if it claims to hold longer. A failure is remembered
// as an empty list for ten minutes, so that not every check waits for the same dead address.
constexpr int64_t LongestUse = 24 * 3600, PauseAfterFailure = 600;  // seconds
// The largest list has 32 MiB. MostLists limits the table in memory, MostDownloads the different
// addresses of one check.
constexpr size_t LargestList = 32 << 20, MostLists = 32, MostDownloads = 8;

bool IsSound(TListAnswer answer) { return answer == TListAnswer::Good || answer == TListAnswer::Revoked; }

// Version, algorithm, issuer, dates, revoked certificates, extensions; then the algorithm again
// and the signature.
struct TListParts {
    // The parts are views into `der`, which must outlive them. Body.Whole is what the signature
    // covers, Body.Content what is read here; malformed input throws.
    explicit TListParts(TByteView der) {
        TDerReader outer = TDerReader(der).Enter(derSequence);
        Body = outer.Take(derSequence);
        Algorithm = outer.Take(derSequence).Whole;
        Signature = outer.BitString();
        TDerReader reader(Body.Content);
        reader.TakeIf(derInteger);
        TByteView inner = reader.Take(derSequence).Whole;
        // The outer algorithm isn't covered by the signature, so it must repeat the inner one byte
        // for byte.
        if (!std::ranges::equal(inner, Algorithm)) throw EHxError(heWrongDataFormat);
        Issuer = THxDistinguishedName::Decode(reader.Take(derSequence).Whole);
        ThisUpdate = reader.Time();
        // The next date is optional, and a list without one never runs out by itself; LongestUse
        // still limits how long it is kept. The tag must be looked at first, since the revoked
        // certificates may follow directly.
        if (reader.PeekTag() == derUtcTime || reader.PeekTag() == derGeneralizedTime) NextUpdate = reader.Time();
        if (auto revoked = reader.TakeIf(derSequence)) Revoked = revoked->Content;
        if (auto extensions = reader.EnterIf(DerContext(0)))
            for (TDerReader list = extensions->Enter(derSequence); !list.AtEnd();) {
                TDerReader extension = list.Enter(derSequence);
                std::string oid = extension.Oid();
                // The flag is left out when it is false. An extension not understood here does no
                // harm unless it is critical; then the list can't be relied on to be complete, and
                // the answer is None.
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
            // Serves both for truth values and for the bits of [3]: anything but zero in the last
            // byte counts as set. With [1] set, the list stays silent about CAs but still answers
            // for others.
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
    // The first entry with this serial number decides. An empty list of entries, as when nothing
    // is revoked, gives false.
    while (!entries.AtEnd()) {
        TDerReader entry = entries.Enter(derSequence);
        if (!std::ranges::equal(entry.Take(derInteger).Content, serialNumber)) continue;
        entry.Take();
        if (auto extensions = entry.EnterIf(derSequence))
            while (!extensions->AtEnd()) {
                TDerReader extension = extensions->Enter(derSequence);
                bool isReason = extension.Oid() == "2.5.29.21";
                // The optional critical flag has to be out of the way before the value can be
                // entered.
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
    // The exception ends in the handler of the download's thread, so such a list just stays empty.
    std::unique_ptr<TIOConnection> Connect(const TIOTarget&, THxCancellationToken&) override {
        throw EHxError(heConnectionNotSecure);
    }
};

// One address, fetched once however many certificates ask for it. std::min picks the best answer,
// so the order of TListAnswer matters: None has to be the greatest for others to replace it.
struct TDownload {
    std::string Address;
    TBytes List = {};
    TListAnswer Answer = TListAnswer::None;  // the best that it gave to anybody
};

// All at once. What doesn't come in time stays empty.
void Download(std::vector<TDownload>& downloads, TDeadline deadline) {
    TEvent done;
    // Set to the full number before any thread starts; counting up as they start could reach zero
    // while some are still to come.
    std::atomic<size_t> left = downloads.size();
    // A deque, because growing it leaves the references held by running threads valid. It stands
    // before `threads`, and so do the event and the counter: they are destroyed later, after the
    // threads have been joined.
    std::deque<TQVHttpWebRequest> requests;
    std::vector<std::jthread> threads;  // waited for when they go
    for (TDownload& download : downloads)
        threads.emplace_back([&done, &left, &download, &request = requests.emplace_back(download.Address)] {
            try {
                request.IOHandler = std::make_shared<TNoTls>();
                request.KeepAlive = false;
                request.MaximumAutomaticRedirections = 3;
                request.MaximumAutomaticReconnections = 0;
                download.List = request.GetResponse()->ReadAsBytes(LargestList);
            } catch (const std::exception&) {}
            if (--left == 0) done.Set();
        });
    // Ends with the last download or at the deadline. Abort then stops those still running, so
    // that joining them doesn't wait for a slow server. After the return no thread writes to
    // `downloads`.
    done.WaitFor(deadline.Left());
    for (TQVHttpWebRequest& request : requests) request.Abort();
}

// The hash gives each address a name of 64 hexadecimal digits, free of characters that a path
// can't hold. Without a home directory the result is empty and nothing is written.
std::string FileOf(const std::string& address) {
    std::string home = GetHomePath();
    TBytes hash = CipherFactory::CreateHash(haSHA2_256)->ComputeHash(AsBytes(address));
    return home.empty() ? home : home + "/CRL/" + BytesToHex(hash);
}

}  // namespace

// Issuer, scope and dates are compared before the signature, so a list from somebody else or one
// out of date is None and not Forged. A list that can't be read is None as well.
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

THxCertificateStatusSet TRevocationLists::Check(const TCertificateList& chain, int milliseconds) {
    TDeadline deadline = TDeadline::After(milliseconds);
    int64_t now = GetUtcUnixTime();
    // The address is a view into the chain's own strings, which have to stay as they are until the
    // answers are in.
    struct TQuestion {
        size_t Certificate;
        std::string_view Address;
    };
    std::vector<TListAnswer> answers(chain.size(), TListAnswer::None);
    std::vector<TQuestion> open;
    // Stops before the anchor, which has no issuer in the chain.
    for (size_t i = 0; i + 1 < chain.size(); ++i) {
        size_t before = open.size();
        for (const std::string& address : chain[i]->RevocationLists) {
            if (!SameText(std::string_view(address).substr(0, 7), "http://")) continue;
            auto answer = Recall(address, *chain[i], *chain[i + 1], now);
            // No value means that a download may help. None as a value means that the address
            // failed a short while ago: it gives no answer and isn't asked again yet.
            if (!answer) open.push_back({i, address});
            if (answer.value_or(TListAnswer::None) == TListAnswer::None) continue;
            answers[i] = *answer;
            // One sound answer is enough. If the first address is unknown and the second says
            // Good, the question about the first is withdrawn; those of earlier certificates,
            // before `before`, stay.
            open.erase(open.begin() + ptrdiff_t(before), open.end());
            break;
        }
    }

    std::vector<TDownload> downloads;
    // Certificates that name the same address share a download. Questions beyond MostDownloads
    // addresses go unanswered this time.
    for (const TQuestion& question : open)
        if (std::ranges::find(downloads, question.Address, &TDownload::Address) == downloads.end() &&
            downloads.size() < MostDownloads)
            downloads.push_back({std::string(question.Address)});
    if (!downloads.empty()) Download(downloads, deadline);
    for (const TQuestion& question : open) {
        auto download = std::ranges::find(downloads, question.Address, &TDownload::Address);
        if (download == downloads.end() || download->List.empty()) continue;
        size_t i = question.Certificate;
        TListAnswer answer = ReadRevocationList(download->List, *chain[i], *chain[i + 1], now);
        if (answers[i] == TListAnswer::None) answers[i] = answer;
        download->Answer = std::min(download->Answer, answer);
    }
    for (TDownload& download : downloads) {
        // A forged one isn't kept: whoever sent it shall not do so for a day.
        if (download.Answer == TListAnswer::Forged) continue;
        if (!IsSound(download.Answer)) {
            // What says nothing here doesn't take the place of a list that others need.
            if (!Find(download.Address, now).Data->empty()) continue;
            // The empty list is the mark of a failure, in the file as well as in memory.
            download.List.clear();
        }
        try {
            // Written before Keep, which takes the bytes away.
            if (std::string file = FileOf(download.Address); !file.empty()) WriteWholeFile(file, download.List, true);
        } catch (const EError&) {}  // the next process asks again
        Keep(download.Address, std::move(download.List), now);
    }

    THxCertificateStatusSet found;
    for (TListAnswer answer : answers) {
        if (answer == TListAnswer::Revoked) found.Add(csCertificateIsRevoked);
        if (answer == TListAnswer::Forged) found.Add(csCRLIsNotValid);
    }
    return found;
}

// A list that says nothing about this certificate, or whose signature isn't its issuer's, may have
// a successor: an authority can change its name and its key.
std::optional<TListAnswer> TRevocationLists::Recall(const std::string& address, const THxCertificate& certificate,
                                                    const THxCertificate& issuer, int64_t now) {
    const TList known = Find(address, now);
    // Also true when nothing is known, as Until is 0 then.
    if (now >= known.Until) return std::nullopt;
    if (known.Data->empty()) return TListAnswer::None;
    const TListAnswer answer = ReadRevocationList(*known.Data, certificate, issuer, now);
    return IsSound(answer) ? std::optional(answer) : std::nullopt;
}

// Memory first, then the file. The inner block gives the lock back before the file is read, and
// before Keep takes it again.
TRevocationLists::TList TRevocationLists::Find(const std::string& address, int64_t now) {
    {
        std::lock_guard guard(lock_);
        if (auto found = lists_.find(address); found != lists_.end() && now < found->second.Until) return found->second;
    }
    // Data is never null, so callers can look into it without a test.
    const TList nothing{std::make_shared<const TBytes>(), 0};
    std::string file = FileOf(address);
    std::error_code error;
    auto written = std::filesystem::last_write_time(file, error);
    if (error) return nothing;
    auto age = std::chrono::duration_cast<std::chrono::seconds>(std::filesystem::file_time_type::clock::now() - written)
                   .count();
    try {
        TSecretBytes list = ReadWholeFile(file);
        // The file's time stands for the time of the download, and one in the future isn't
        // accepted. Passing on `now - age` keeps a restart from lengthening a list's life: after
        // 20 hours 4 are left at most.
        if (age < 0 || age >= (list.empty() ? PauseAfterFailure : LongestUse)) return nothing;
        const TList found = Keep(address, TBytes(list.begin(), list.end()), now - age);
        // The list's own next date may have passed although the file is younger than a day.
        return now < found.Until ? found : nothing;
    } catch (const EError&) { return nothing; }
}

TRevocationLists::TList TRevocationLists::Keep(const std::string& address, TBytes list, int64_t since) {
    int64_t until = since + PauseAfterFailure;
    // Reading the list can throw. That happens before the lock is taken and leaves the table as it
    // was.
    if (!list.empty()) until = std::min(TListParts(list).NextUpdate, since + LongestUse);
    std::lock_guard guard(lock_);
    // A full table is emptied as a whole; most lists can be had again from their files. Whoever
    // still holds a TList keeps its bytes through the shared pointer.
    if (lists_.size() >= MostLists) lists_.clear();
    return lists_[address] = {std::make_shared<const TBytes>(std::move(list)), until};
}

}  // namespace lumaris
