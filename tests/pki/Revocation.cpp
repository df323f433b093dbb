// Certificates that their CA took back.
#include "../http/WebPeer.h"
#include "Support.h"
#include "pki/PeerCheck.h"
#include "pki/RevocationLists.h"
#include "transport/HxUtils.h"

namespace lumaris {

using Revocation = TWorkshop;

// Nine lists are each asked about a leaf and a CA certificate that root issued. Good and Revoked
// need a current list of that issuer which covers the certificate; otherwise the answer is None,
// or Forged when another key signed the list.
TEST_F(Revocation, ListsSayOnlyWhatTheyKnow) {
    // In "has" the leaf comes second, so a search that stops at the first entry would miss it.
    // "old" has run out and "new" hasn't begun. "cas" speaks of CA certificates alone: None for
    // the leaf, Revoked for inter.
    Make(
        "root - ca\nother - ca\nleaf root\ninter root ca\n"
        "list empty root\nlist has root revoked=other revoked=leaf\nlist good root good=leaf\n"
        "list forged root revoked=leaf key=other\nlist foreign other revoked=leaf\n"
        "list old root revoked=leaf days=-9..-1\nlist new root revoked=leaf days=1..9\n"
        "list delta root delta\nlist cas root cas revoked=inter\n");
    auto certificates = Load("leaf inter root");
    struct {
        const char* List;
        TListAnswer Leaf, Inter;
    } const cases[] = {
        {"empty", TListAnswer::Good, TListAnswer::Good},   {"has", TListAnswer::Revoked, TListAnswer::Good},
        {"good", TListAnswer::Good, TListAnswer::Good},    {"forged", TListAnswer::Forged, TListAnswer::Forged},
        {"foreign", TListAnswer::None, TListAnswer::None}, {"old", TListAnswer::None, TListAnswer::None},
        {"new", TListAnswer::None, TListAnswer::None},     {"delta", TListAnswer::None, TListAnswer::None},
        {"cas", TListAnswer::None, TListAnswer::Revoked},
    };
    for (auto& row : cases) {
        TBytes list = Read(std::string(row.List) + ".crl");
        // The issuer stays root, index 2 of the Load above, whichever list is read. That is why
        // "foreign", made by other, gives None although it names the leaf.
        auto ask = [&](int i) {
            return ReadRevocationList(list, *certificates[i], *certificates[2], GetUtcUnixTime());
        };
        EXPECT_EQ(ask(0), row.Leaf) << row.List;
        EXPECT_EQ(ask(1), row.Inter) << row.List;
    }
    // This list revokes the leaf. Cut short or altered it may give another answer or an EError,
    // which Damage swallows, but Good would let a revoked certificate pass. For n bytes that makes
    // n beginnings and 3n changed copies.
    Damage(Read("has.crl"), [&](const TBytes& list) {
        EXPECT_NE(ReadRevocationList(list, *certificates[0], *certificates[2], GetUtcUnixTime()), TListAnswer::Good);
    });
}

TEST_F(Revocation, ListsAreFetchedAndKept) {
    ::setenv("HOME", Path("home").c_str(), 1);
    TWebPeer server([&](const std::string& request) -> std::string {
        // "GET /clean HTTP/1.1" has its second space at position 10, so the name is the 10 - 5 = 5
        // characters from position 5 on.
        std::string name = request.substr(5, request.find(' ', 5) - 5);
        if (name == "moved") return "HTTP/1.1 302 Found\r\nLocation: /revoked\r\nContent-Length: 0\r\n\r\n";
        if (name == "secure") return "HTTP/1.1 302 Found\r\nLocation: https://127.0.0.1/x\r\nContent-Length: 0\r\n\r\n";
        if (!std::filesystem::exists(Path(name + ".crl"))) return "HTTP/1.1 404 No\r\nContent-Length: 0\r\n\r\n";
        TBytes list = Read(name + ".crl");
        return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(list.size()) + "\r\n\r\n" +
               std::string(AsText(list));
    });
    const std::string names[] = {"clean", "revoked", "forged", "moved", "secure", "missing"};
    std::string lines = "root - ca\nother - ca\n";
    // The ldap address stands first, so the check has to go on to the second one to find a list.
    for (auto& name : names) lines += name + " root dns=db.example crl=ldap:///x crl=" + server.Url("/" + name) + "\n";
    lines += "list clean root\nlist revoked root revoked=revoked revoked=moved\nlist forged root key=other\n";
    Make(lines);
    TPeerDemands demands{.CACertificates = Load("root"), .HostName = "db.example"};
    auto check = [&](const std::string& name) { return CheckPeerCertificate(Load(name), demands); };
    auto has = [](THxCertificateStatus status) {
        THxCertificateStatusSet result;
        result.Add(status);
        return result;
    };
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(check("clean").IsEmpty());
        EXPECT_EQ(check("revoked"), has(csCertificateIsRevoked));
        EXPECT_EQ(check("moved"), has(csCertificateIsRevoked));
        EXPECT_TRUE(check("secure").IsEmpty());
        EXPECT_TRUE(check("missing").IsEmpty());
    }
    // Clean, revoked, secure and missing take one request each and moved takes two, for its
    // redirect: 4 + 2 = 6. Failures are kept too, or the second round would have asked for secure
    // and missing again.
    EXPECT_EQ(server.Requests().size(), 6u);  // each address once
    EXPECT_EQ(check("forged"), has(csCRLIsNotValid));
    demands.CheckRevocation = false;
    EXPECT_TRUE(check("revoked").IsEmpty());

    // The next process finds what this one wrote.
    size_t asked = server.Requests().size();
    // This object has fetched nothing itself, so its answers must come from what was stored.
    TRevocationLists next;
    EXPECT_EQ(next.Check(Load("revoked root"), 1000), has(csCertificateIsRevoked));
    EXPECT_TRUE(next.Check(Load("clean root"), 1000).IsEmpty());
    EXPECT_EQ(server.Requests().size(), asked);
}

// Its name and the address of its list stay. Processes go on that know the list before.
TEST_F(Revocation, AuthoritiesMayGetNewKeys) {
    ::setenv("HOME", Path("home").c_str(), 1);
    std::string current = "one";
    TWebPeer server([&](const std::string&) {
        TBytes list = Read(current + ".crl");
        return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(list.size()) + "\r\n\r\n" +
               std::string(AsText(list));
    });
    const std::string list = " crl=" + server.Url() + "\n";
    // First and second share the name Root but not the key, and all four certificates carry the
    // same list address.
    Make("first - ca cn=Root\nsecond - ca cn=Root\nstranger - ca\nold first" + list + "new second" + list +
         "taken second" + list + "guest stranger" + list + "list one first\nlist two second revoked=taken\n");
    THxCertificateStatusSet isRevoked;
    isRevoked.Add(csCertificateIsRevoked);
    TRevocationLists lists;
    auto check = [&](const std::string& names) { return lists.Check(Load(names), 5000); };
    EXPECT_TRUE(check("old first").IsEmpty());
    current = "two";
    // The kept list "one" bears the first key's signature and can't speak for second, so this
    // check fetches "two". The one after it needs no request, which leaves 2 in all.
    EXPECT_TRUE(check("new second").IsEmpty());
    EXPECT_EQ(check("taken second"), isRevoked);
    EXPECT_EQ(server.Requests().size(), 2u);
    // Whom it doesn't concern can't take it from the others.
    EXPECT_TRUE(check("guest stranger").IsEmpty());
    EXPECT_EQ(check("taken second"), isRevoked);
}

// Such as behind a firewall. Side by side they take as long as one.
TEST_F(Revocation, ListsOutOfReachCostASecondOnce) {
    ::setenv("HOME", Path("home").c_str(), 1);
    TPeer silent([](int fd) { TPeer::ReadAll(fd); });
    std::string list = " crl=http://127.0.0.1:" + std::to_string(silent.Port) + "/";
    // Three addresses that don't answer: waiting a second for one after the other would take 3
    // seconds, more than the 2 allowed below.
    Make("root - ca\ninter root ca" + list + "a\nleaf inter dns=db.example" + list + "b" + list + "c\n");
    auto start = std::chrono::steady_clock::now();
    // Each call empties start, so it must be set again before the next measurement.
    auto passed = [&] {
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - std::exchange(start, {})).count();
    };
    TPeerDemands demands{.CACertificates = Load("root"), .HostName = "db.example"};
    EXPECT_TRUE(CheckPeerCertificate(Load("leaf inter"), demands).IsEmpty());
    EXPECT_LT(passed(), 2);

    start = std::chrono::steady_clock::now();
    // Half a second is less than one wait, so the failures must have been stored for other
    // processes as well.
    TRevocationLists nextProcess;
    EXPECT_TRUE(nextProcess.Check(Load("leaf inter root"), 1000).IsEmpty());
    EXPECT_LT(passed(), 0.5);
}

}  // namespace lumaris
