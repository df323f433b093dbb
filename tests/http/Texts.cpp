// Addresses, header lists, versions and the answers to Digest challenges.
#include <gtest/gtest.h>

#include "base/Text.h"
#include "http/Authorization.h"
#include "http/Headers.h"
#include "http/HttpStatus.h"
#include "http/HttpText.h"

using namespace lumaris;

namespace {

std::string Parts(std::string_view address) {
    TUrl url = THxHttpParser::ParseURL(address);
    return Format("%s|%s|%s|%s|%s|%s|%s|%s|%s|", url.Protocol, url.User, url.Password, url.Host, url.Port, url.Path,
                  url.Document, url.Params, url.Query) +
           url.Fragment;
}

}  // namespace

TEST(HttpText, TakesAddressesApart) {
    const std::pair<const char*, const char*> cases[] = {
        {"https://server:443/dir/page.php;v=1?a=b#top", "https:|||server|:443|/dir/|page.php|;v=1|?a=b|#top"},
        {"http://server", "http:|||server||/||||"},
        {"server/a.b/c", "|||server||/a.b/|c|||"},
        {"server:8080/x", "|||server|:8080|/x||||"},
        {"u@server:80/x?q#f?g", "|u||server|:80|/x|||?q|#f?g"},
        {"http://u:p:w@server/", "http:|u|p:w|server||/||||"},
        {"http://[::1]:8080/x", "http:|||[::1]|:8080|/x||||"},
        {"http://[::1", "http:|||[|::1|/||||"},
        {"/x", "|||||/x||||"},
        {"a:", "|||a|:|/||||"},
        {"", "|||||/||||"}};
    for (auto& [address, parts] : cases) EXPECT_EQ(Parts(address), parts) << address;
    EXPECT_EQ(THxHttpParser::ParseURL("h/a b.php?x=1 2#f").Target(), "/a+b.php?x=1+2");
    EXPECT_EQ(THxHttpParser::ParseURL("http://[::1]/").HostName(), "::1");
}

TEST(HttpText, FindsWhatALocationMeans) {
    constexpr const char* Current = "https://u:p@host:81/dir/page.html?q=1";
    const std::pair<const char*, const char*> cases[] = {
        {"http://other/x", "http://other/x"},
        {"//other/x", "https://other/x"},
        {"/login?next=http://x/", "https://host:81/login?next=http://x/"},
        {"page.php", "https://host:81/dir/page.php"},
        {"?page=2", "https://host:81/dir/page.html?page=2"},
        {"", ""}};
    for (auto& [location, address] : cases)
        EXPECT_EQ(THxHttpParser::ResolveLocation(Current, location), address) << location;
    EXPECT_EQ(THxHttpParser::ResolveLocation("host", "x"), "http://host/x");
    // Those of RFC 3986.
    const std::pair<const char*, const char*> examples[] = {{"g", "/b/c/g"},
                                                            {"./g", "/b/c/g"},
                                                            {"g/", "/b/c/g/"},
                                                            {"/g", "/g"},
                                                            {"?y", "/b/c/d;p?y"},
                                                            {"g?y", "/b/c/g?y"},
                                                            {"#s", "/b/c/d;p?q#s"},
                                                            {"g?y#s", "/b/c/g?y#s"},
                                                            {";x", "/b/c/;x"},
                                                            {".", "/b/c/"},
                                                            {"..", "/b/"},
                                                            {"../g", "/b/g"},
                                                            {"../..", "/"},
                                                            {"../../../g", "/g"},
                                                            {"/../g", "/g"},
                                                            {"g.", "/b/c/g."},
                                                            {"..g", "/b/c/..g"},
                                                            {"./g/.", "/b/c/g/"},
                                                            {"g/../h", "/b/c/h"},
                                                            {"g;x=1/../y", "/b/c/y"},
                                                            {"g?y/../x", "/b/c/g?y/../x"}};
    for (auto& [location, path] : examples)
        EXPECT_EQ(THxHttpParser::ResolveLocation("http://a/b/c/d;p?q", location), std::string("http://a") + path);
}

TEST(HttpText, ChangesLists) {
    const struct {
        const char *List, *Value, *New, *Result;
    } cases[] = {{"keep-alive, Upgrade", "close", "", "keep-alive, Upgrade"},
                 {"keep-alive, Upgrade", "KEEP-alive", "keep-alive", "keep-alive, Upgrade"},
                 {"a,b,c", "b", "x", "a, x,c"},
                 {"a,b,c", "b", "", "a,c"},
                 {"a,b", "b", "", "a"},
                 {"a,b", "b", "x", "a, x"},
                 {"a", "a", "", ""},
                 {"a", "b", "b", "a, b"},
                 {"", "b", "b", "b"}};
    for (auto& c : cases) EXPECT_EQ(THxHttpParser::SetValueInList(c.List, c.Value, c.New), c.Result) << c.List;
    EXPECT_TRUE(THxHttpParser::IsValueInList("Chunked", "gzip , chunked"));
    EXPECT_FALSE(THxHttpParser::IsValueInList("", "a,"));
    EXPECT_EQ(THxHttpParser::SplitValues("a,, b", ',').size(), 3u);
    EXPECT_EQ(THxHttpParser::SplitValues("a,b,", ',').size(), 2u);
    EXPECT_EQ(THxHttpParser::GetToken("a;b;c", ';', 2), "b");
    EXPECT_EQ(THxHttpParser::GetToken("a;b;c", ';', 4), "");
    EXPECT_EQ(THxHttpParser::GetTokenCount("a;b;", ';'), 3u);
}

TEST(HttpText, ReadsParameters) {
    auto text = [](std::string_view parameters) {
        std::string result;
        for (auto& [name, value] : THxHttpParser::ParseValues(parameters)) result += "[" + name + "=" + value + "]";
        return result;
    };
    EXPECT_EQ(text(" realm=\"a,b\", qop=\"auth\",nonce=xyz\r\n"), "[realm=a,b][qop=auth][nonce=xyz]");
    EXPECT_EQ(text("{ \"a\": 1, b }"), "[a=1][b=]");
    EXPECT_EQ(text("a=b=c, =x, a = , d=\"open, e"), "[a=b=c][a =][d=open, e]");
    EXPECT_EQ(text(""), "");
}

TEST(HttpText, EncodesForms) {
    EXPECT_EQ(THxHttpParser::UrlEncode("a b/é?~*-._"), "a+b%2F%C3%A9%3F%7E*-._");
    EXPECT_EQ(THxHttpParser::UrlEncode("é", TEncoding::Get(1252)), "%E9");
    EXPECT_EQ(THxHttpParser::UrlEncode("é😀", TEncoding::Get(1251)), "&#233;&#128512;");
}

TEST(HttpText, ReadsVersions) {
    EXPECT_EQ(THxVersion::Parse("1.1"), (THxVersion{1, 1}));
    EXPECT_EQ(THxVersion::Parse("1..2").ToString(), "1.0.2");
    EXPECT_EQ(THxVersion::Parse("134217727.").ToString(), "134217727.0");
    EXPECT_EQ((THxVersion{2, 0, -1, 5}).ToString(), "2.0.5");
    for (const char* text : {"", "1", "1.2.3.4.5", "v1.1", " 1.1", "134217728.1"})
        EXPECT_THROW(THxVersion::Parse(text), EConvertError) << text;
}

TEST(Headers, KeepTheirStoredForm) {
    THxWebHeaderCollection headers;
    headers.SetNameValueText("A=1\r\nA=2\nB");
    EXPECT_EQ(headers.GetNameValueText(), "A=1\r\nA=1\r\nB=\r\n");
    EXPECT_EQ(headers.GetText(), "A: 1\r\nA: 1\r\nB: \r\n");
}

TEST(HttpStatus, HasNamesForCodes) {
    EXPECT_EQ(ToHttpStatusCode(302), scFound);
    EXPECT_EQ(ToHttpStatusCode(303), scRedirectMethod);
    EXPECT_EQ(ToHttpStatusCode(307), scRedirectKeepVerb);
    EXPECT_EQ(ToHttpStatusCode(506), scVariantAlsoNegotiates);
    EXPECT_EQ(ToHttpStatusCode(299), scUnknown);
    EXPECT_EQ(ToHttpStatusCode(0), scUnknown);
    EXPECT_EQ(ToInt(scSeeOther), 303);
    EXPECT_EQ(ToInt(scUnknown), 0);
}

// RFC 7616, 3.9.1.
TEST(Digest, AnswersThePublishedChallenge) {
    const std::pair<const char*, const char*> cases[] = {
        {"MD5", "8ca523f5e9506fed4657c9700eebdbec"},
        {"SHA-256", "753927fa0e85d155564e2e272a28d1802ca10daf4496794697cf8db5856cb6c1"}};
    for (auto& [algorithm, response] : cases) {
        std::string challenge = Format(
            "DIGEST realm=\"http-auth@example.org\", qop=\"auth, auth-int\", algorithm=%s, "
            "nonce=\"7ypf/xlj9XXwfDPEoM4URrv/xwf94BcCAzFZH4GiTo0v\", "
            "opaque=\"FQhe/qaU925kfnzjCev0ciny7QMkPqMAFRtzCUYo5tdS\"",
            algorithm);
        THxNetworkCredential user{.Password = "Circle of Life", .UserName = "Mufasa"};
        EXPECT_EQ(
            AnswerDigest(challenge, user, "GET", "/dir/index.html", "f2/wE4q74E6zIJEtWaHKaf5wv/H5QzzpXusqGemxURZJ"),
            Format("Digest username=\"Mufasa\", realm=\"http-auth@example.org\", uri=\"/dir/index.html\", "
                   "nonce=\"7ypf/xlj9XXwfDPEoM4URrv/xwf94BcCAzFZH4GiTo0v\", qop=auth, nc=00000001, "
                   "cnonce=\"f2/wE4q74E6zIJEtWaHKaf5wv/H5QzzpXusqGemxURZJ\", response=\"%s\", "
                   "opaque=\"FQhe/qaU925kfnzjCev0ciny7QMkPqMAFRtzCUYo5tdS\", algorithm=%s",
                   response, algorithm));
    }
}

TEST(Digest, AnswersOnlyWhatItKnows) {
    THxNetworkCredential user{.Password = "c", .UserName = "a\"b"};
    auto answer = [&](std::string_view challenge) {
        return AnswerDigest(challenge, user, "GET", "/", "c").value_or("none");
    };
    for (const char* challenge : {"Basic realm=x", "Digest", "Digest realm=x", "Digest realm=x, qop=auth-int",
                                  "Digest qop=auth, algorithm=MD5-sess", ""})
        EXPECT_EQ(answer(challenge), "none") << challenge;
    EXPECT_TRUE(answer("Digest qop=auth").starts_with("Digest username=\"a\\\"b\", realm=\"\""));
    EXPECT_EQ(answer("Digest qop=auth").find("opaque"), std::string::npos);  // Apache takes no empty one
    std::string hashed = answer("Digest qop=auth, algorithm=SHA-512-256, userhash=TRUE");
    EXPECT_TRUE(hashed.ends_with(", algorithm=SHA-512-256, userhash=true"));
    EXPECT_EQ(hashed.find("\", realm"), 17u + 64);
}
