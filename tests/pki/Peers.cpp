// Who is trusted, and as whom.
#include "Support.h"
#include "pki/PeerCheck.h"
#include "pki/TrustStore.h"

namespace lumaris {

namespace {

// The blank in front lets them be appended to other options in a line for Make. The numbers stand
// for the authentication of clients (2) and of servers (1).
constexpr char ClientPurpose[] = " purpose=1.3.6.1.5.5.7.3.2", ServerPurpose[] = " purpose=1.3.6.1.5.5.7.3.1";

THxCertificateStatusSet Set(std::initializer_list<THxCertificateStatus> statuses) {
    THxCertificateStatusSet result;
    for (THxCertificateStatus status : statuses) result.Add(status);
    return result;
}

// Lists the set by number for the message of a failed test. It looks at 0 to 15, so a later status
// beyond that needs a higher bound to show up.
std::string Describe(const THxCertificateStatusSet& set) {
    std::string result;
    for (int i = 0; i < 16; ++i)
        if (set.Has(THxCertificateStatus(i))) result += std::to_string(i) + " ";
    return result;
}

}  // namespace

class Peers : public TWorkshop {
protected:
    // What is found about a server with these certificates when `anchors` are trusted.
    void Expect(const std::string& received, const std::string& anchors, const THxCertificateStatusSet& expected,
                TPeerDemands demands = {}) {
        // An empty host is replaced, so a test about a missing host name has to call
        // CheckPeerCertificate itself.
        if (demands.HostName.empty()) demands.HostName = "db.example";
        // Whatever the caller put into CACertificates is overwritten by the anchors.
        demands.CACertificates = Load(anchors);
        auto found = CheckPeerCertificate(Load(received), demands);
        // The sets are compared as a whole: a fault too many fails the test just like a missing
        // one.
        EXPECT_EQ(found, expected) << received << " | " << anchors << ": " << Describe(found);
    }
};

TEST_F(Peers, FindTheirWayToAnAnchor) {
    // A line gives the name of a certificate, its issuer and its options, with "-" for one that
    // signs itself. With cn= it takes the name of another authority, with key= the key of another.
    Make(
        "root - ca key=rsa\n"
        "inter root ca\n"
        "leaf inter dns=db.example\n"
        "other - ca\n"
        // The CA's new key under its old name, and its old one certified by somebody else.
        "renewed - ca cn=root\n"
        "byrenewed renewed dns=db.example\n"
        "cross other ca cn=root key=root\n"
        "self - dns=db.example\n"
        "ed - ca key=ed\n"
        "byed ed dns=db.example\n");
    Expect("leaf inter", "root", {});
    Expect("leaf inter root", "root", {});
    // The peer's own certificate comes first; the others may follow in any order.
    Expect("leaf root inter", "root", {});
    Expect("leaf inter cross", "root", {});
    Expect("leaf inter cross", "other", {});
    // Two certificates received here are named root. The renewed one has a key that didn't sign
    // inter, so the search must not stop there but go on to cross, which leads to the anchor.
    Expect("leaf inter renewed cross", "other", {});
    Expect("leaf", "inter", {});  // named by the user: need not be a root
    Expect("byrenewed", "root renewed", {});
    Expect("byed", "ed", {});
    Expect("leaf inter", "other", Set({csUntrustedRoot}));
    Expect("leaf inter root", "other", Set({csUntrustedRoot}));  // the peer's own root says nothing
    Expect("leaf", "root", Set({csUntrustedRoot}));
    // The anchor has the name of the issuer but not its key. That is reported as a bad signature
    // on top of the missing anchor.
    Expect("byrenewed", "root", Set({csUntrustedRoot, csInvalidSignature}));

    // A certificate that signs itself gets csOtherError in addition, unlike a chain that just ends
    // nowhere.
    const auto untrusted = Set({csOtherError, csUntrustedRoot});
    Expect("self", "self", {});
    Expect("self", "root", untrusted);
    Expect("self", "root", {}, {.TrustSelfSigned = true});
    // Accepting the signer doesn't waive the name.
    Expect("self", "root", Set({csInvalidSubjectName}), {.TrustSelfSigned = true, .HostName = "other.example"});
    // The setting covers certificates that sign themselves, and leaf has an issuer that is merely
    // absent.
    Expect("leaf", "root", Set({csUntrustedRoot}), {.TrustSelfSigned = true});
    // Without a CA of the user's: the machine's and the wallet's.
    auto check = [&](const std::string& wallet) {
        // CACertificates stays empty, which is what brings the wallet into play. The machine can't
        // know a root made a moment ago, so an empty wallet leaves it untrusted.
        TPeerDemands demands{.WalletCertificates = Load(wallet), .HostName = "db.example"};
        return CheckPeerCertificate(Load("leaf inter"), demands);
    };
    EXPECT_EQ(check("root"), Set({}));
    EXPECT_EQ(check(""), Set({csUntrustedRoot}));
    // A peer without certificates is an error and not a status, so no caller can take the result
    // for an empty set of faults.
    EXPECT_EQ(CodeOf([] { CheckPeerCertificate({}, {}); }), heCertificateNotExists);
}

TEST_F(Peers, AreRefusedForEachFault) {
    // Each row gets an intermediate and a leaf of its own under one root, named by the index of
    // the row. The checks after the loop use some by number: leaf8 is the one with
    // key_encipherment, leaf1 the expired one, inter0 a good one. New rows therefore belong at the
    // end.
    struct {
        std::string Leaf, Inter;
        THxCertificateStatusSet Expected;
    } const cases[] = {
        {"", "ca", {}},
        {"days=-9..-2", "ca", Set({csExpired})},
        {"days=2..9", "ca", Set({csExpired})},
        {"", "ca days=-9..-2", Set({csExpired})},
        {"", "", Set({csInvalidBasicConstraints})},  // a server that certifies others
        {"", "ca usage=digital_signature", Set({csInvalidKeyUsage})},
        {"", "ca usage=key_cert_sign", {}},
        {"usage=digital_signature", "ca", {}},
        {"usage=key_encipherment", "ca", Set({csInvalidKeyUsage})},
        {ClientPurpose, "ca", Set({csInvalidKeyUsage})},
        {std::string(ClientPurpose) + ServerPurpose, "ca", {}},
        {"purpose=2.5.29.37.0", "ca", {}},
        {"", "ca" + std::string(ClientPurpose), Set({csInvalidKeyUsage})},
        {"hash=sha1", "ca key=rsa", Set({csInsecureSignature})},
        {"hash=md5", "ca key=rsa", Set({csForbiddenSignature})},
        {"", "ca key=rsa bits=1000", Set({csInsecureSignature})},
        {"unknown", "ca", Set({csUnknownCriticalExtension})},
        {"", "ca permit=example", {}},
        {"", "ca permit=ample", Set({csInvalidBasicConstraints})},
        {"", "ca exclude=db.example", Set({csInvalidBasicConstraints})},
        {"ip=10.1.2.3", "ca permit=10.1.0.0/16", {}},
        {"ip=10.1.2.3", "ca permit=10.2.0.0/16", Set({csInvalidBasicConstraints})},
    };
    // The 1 lets one further authority stand between root's certificates and a leaf's issuer.
    // Every inter uses that up, so "below", certified by inter0, is already too deep.
    std::string lines = "root - ca=1\n";
    int number = 0;
    for (auto& row : cases) {
        std::string i = std::to_string(number++);
        lines +=
            "inter" + i + " root " + row.Inter + "\nleaf" + i + " inter" + i + " dns=db.example " + row.Leaf + "\n";
    }
    // All certificates are made in one go, and the loop that checks them comes after.
    Make(lines +
         "below inter0 ca\nbelow2 below ca\ndeep below dns=db.example\n"
         "expired - ca days=-9..-2\nlate expired dns=db.example\n");
    for (int i = 0; i < number; ++i) {
        SCOPED_TRACE(cases[i].Leaf + " | " + cases[i].Inter);
        std::string text = std::to_string(i);
        Expect("leaf" + text + " inter" + text, "root", cases[i].Expected);
    }
    Expect("deep below inter0", "root", Set({csInvalidBasicConstraints}));  // one CA too many
    // The dates of the anchor count as well, although the user named it.
    Expect("late", "expired", Set({csExpired}));
    // A suite without a signature needs the key for something else.
    Expect("leaf8 inter8", "root", {}, {.KeyUsage = kfKeyEncipherment});

    // A forged certificate stays one when its dates are wrong too.
    TCertificateRef expired = Load("leaf1")[0];
    TBytes der(expired->GetRawData().begin(), expired->GetRawData().end());
    // The last byte belongs to the signature, so the certificate can still be decoded and
    // everything in it reads as before.
    der.back() ^= 1;
    TPeerDemands demands{.CACertificates = Load("root"), .HostName = "db.example"};
    auto found = CheckPeerCertificate({THxCertificate::Decode(der), Load("inter1")[0]}, demands);
    // Asks for the two statuses alone, as the expired dates may add theirs.
    EXPECT_TRUE(found.Has(csInvalidSignature) && found.Has(csUntrustedRoot)) << Describe(found);
}

TEST_F(Peers, MayOnlyHaveNamesThatTheirAuthorityMayGive) {
    // Limits go to the intermediate, and Host is what the user connects to. A leaf without
    // alternative names is known by its CN, so the limits must hold for that too, also when it
    // looks like an address. A wildcard is judged by the host it is used for: *.in.example passes
    // for db.in.example but not for the excluded pay.in.example.
    struct {
        std::string Leaf, Limits, Host;
        THxCertificateStatusSet Expected;
    } const cases[] = {
        {"cn=db.example", "permit=example", "db.example", {}},
        {"cn=db.other", "permit=example", "db.other", Set({csInvalidBasicConstraints})},
        {"cn=db.other ca", "permit=example", "db.other", Set({csInvalidBasicConstraints})},
        {"cn=10.1.2.3", "permit=10.2.0.0/16", "10.1.2.3", Set({csInvalidBasicConstraints})},
        {"dns=*.in.example", "permit=example exclude=pay.in.example", "db.in.example", {}},
        {"dns=*.in.example", "permit=example exclude=pay.in.example", "pay.in.example",
         Set({csInvalidBasicConstraints})},
        // Limits of kinds that aren't understood count for those who have such names.
        {"dns=db.example", "permit=@example", "db.example", {}},
        {"dns=db.example ip=@example", "permit=@example", "db.example", Set({csUnknownCriticalExtension})},
    };
    std::string lines = "root - ca\n";
    int number = 0;
    for (auto& row : cases) {
        std::string i = std::to_string(number++);
        // The renewed certificate has the CN of its issuer, so it counts as the same authority.
        // Its name ca.other lies outside the permitted ones and is still no fault. The limits of
        // inter have to reach through it to the late leaf, which must end with the same result as
        // the leaf directly below.
        lines += "inter" + i + " root ca " + row.Limits + "\nrenewed" + i + " inter" + i + " ca dns=ca.other cn=inter" +
                 i + "\nleaf" + i + " inter" + i + " " + row.Leaf + "\nlate" + i + " renewed" + i + " " + row.Leaf +
                 "\n";
    }
    Make(lines);
    for (int i = 0; i < number; ++i) {
        SCOPED_TRACE(cases[i].Leaf + " | " + cases[i].Limits);
        std::string text = std::to_string(i);
        Expect("leaf" + text + " inter" + text, "root", cases[i].Expected, {.HostName = cases[i].Host});
        // An authority's new key under its old name, which it need not be allowed to give.
        Expect("late" + text + " renewed" + text + " inter" + text, "root", cases[i].Expected,
               {.HostName = cases[i].Host});
    }
}

TEST_F(Peers, AreWhoTheyHaveToBe) {
    Make(
        "root - ca\n"
        "names root cn=cn.example dns=db.example dns=*.wild.example ip=10.0.0.1 ip=::1\n"
        "cn root cn=*.cn.example\n"
        "address root cn=10.0.0.1\n"
        "dnsaddress root dns=10.0.0.1\n");
    // Once there are alternative names, the CN no longer counts, hence no match for cn.example. A
    // wildcard stands for exactly one label. An address is compared by value, so 0:0::1 finds ::1,
    // but an address written as a dns name is no match.
    struct {
        const char *Certificate, *Host;
        bool Good;
    } const cases[] = {
        {"names", "DB.Example", true},     {"names", "db.example.", true},
        {"names", "x.wild.example", true}, {"names", "x.y.wild.example", false},
        {"names", "wild.example", false},  {"names", "cn.example", false},
        {"names", "10.0.0.1", true},       {"names", "10.0.0.2", false},
        {"names", "0:0::1", true},         {"names", "", false},
        {"cn", "x.cn.example", true},      {"cn", "cn.example", false},
        {"address", "10.0.0.1", true},     {"address", "10.0.0.10", false},
        {"dnsaddress", "10.0.0.1", false},
    };
    for (auto& row : cases) {
        // Called directly, because Expect would put db.example in place of the empty host.
        auto found =
            CheckPeerCertificate(Load(row.Certificate), {.CACertificates = Load("root"), .HostName = row.Host});
        EXPECT_EQ(found, row.Good ? Set({}) : Set({csInvalidSubjectName})) << row.Certificate << " " << row.Host;
    }
    // A name that is expected replaces the host's.
    Expect("names", "root", {}, {.HostName = "x", .ServerCertDN = "CN=cn.example"});
    // The host would fit here, but the expected name alone decides, and its values are compared
    // with their case.
    Expect("names", "root", Set({csInvalidSubjectName}), {.ServerCertDN = "CN=CN.example"});
    // A name that can't be parsed is a mistake of the user's and throws, where a mere mismatch
    // would give a status.
    EXPECT_EQ(CodeOf([&] { Expect("names", "root", {}, {.ServerCertDN = "cn.example"}); }), heInvalidInputArg);
    // The star needs more than a single label behind it.
    EXPECT_FALSE(MatchHostName("a.b", "*.b"));
    // An address has no labels, so no wildcard fits it.
    EXPECT_FALSE(MatchHostName("1.2.3.4", "*.3.4"));
}

TEST_F(Peers, MachinesStoreIsFilesOrABundle) {
    Make("root - ca\nrenewed - ca cn=root\nother - ca\n");
    // The digits are no real hashes of the names, so the store can't rely on them to find a
    // subject. The bundle starts with openssl's trusted form, which carries extra data behind the
    // certificate.
    Run("mkdir files bundle; cp root.pem files/12345678.0; ln -s ../renewed.pem files/12345678.1;"
        "echo junk >files/11111111.0; cp other.pem files/other.pem;"
        "openssl x509 -in root.pem -trustout -addtrust serverAuth -out trusted.pem;"
        "cat trusted.pem other.pem >bundle/ca-bundle.trust.crt");
    auto root = Load("root")[0]->GetSubjectName(), other = Load("other")[0]->GetSubjectName();
    TTrustStore files(Path("files")), bundle(Path("bundle")), none(Path("none"));
    // Both certificates with the name root, the second through its link. The junk beside them
    // doesn't stop the reading.
    EXPECT_EQ(files.Find(root).size(), 2u);
    // other.pem lies in the directory, but without a name of digits and a number it isn't read.
    EXPECT_TRUE(files.Find(other).empty());
    EXPECT_EQ(bundle.Find(root).size(), 1u);
    EXPECT_EQ(bundle.Find(other).size(), 1u);
    // A directory that doesn't exist gives an empty store and no error.
    EXPECT_TRUE(none.Find(root).empty());
}

// Those of a long list are read at the first connection of every program.
TEST(TrustStore, ReadsWhatThisMachineTrusts) {
    if (!std::filesystem::exists("/etc/ssl/certs/ca-certificates.crt")) GTEST_SKIP() << "needs ca-certificates";
    // Counts the files with the endings that the store reads from a directory.
    size_t count = 0;
    for (auto& file : std::filesystem::directory_iterator("/etc/ssl/certs"))
        count += file.path().extension() == ".0" || file.path().extension() == ".1";
    EXPECT_GT(count, 0u);
    // A tenth may be missing, so a few files that can't be used don't fail the test.
    EXPECT_GT(TTrustStore::System().Size(), count * 9 / 10);
}

TEST_F(Peers, DamagedCertificatesEndInErrors) {
    // The leaf has as many kinds of extensions as possible, so the damage also reaches the code
    // that reads each of them.
    Make(
        "root - ca\nleaf root dns=db.example ip=10.0.0.1 usage=key_agreement permit=x permit=10.0.0.0/8 exclude=y "
        "purpose=1.2.3 crl=http://x/y unknown\n");
    TCertificateList root = Load("root");
    // A damaged copy either fails to decode or yields a certificate. In the second case the
    // signature no longer fits, so there must be no way to the anchor, whatever else is found.
    Damage(Load("leaf")[0]->GetRawData(), [&](const TBytes& der) {
        TCertificateRef leaf = THxCertificate::Decode(der);
        auto found = CheckPeerCertificate({leaf}, {.CACertificates = root, .HostName = "db.example"});
        EXPECT_TRUE(found.Has(csUntrustedRoot));
    });
}

}  // namespace lumaris
