/*
 * Turns connect strings into lists of server addresses and compares the result with what is
 * expected. Shown flattens a parsed list into one line, so a single comparison covers the number
 * of addresses, their order and the fields of each. The other tests feed texts that must be
 * refused with error 12154 and look up single values in descriptors such as a listener sends.
 */
#include <gtest/gtest.h>

#include "base/Text.h"
#include "oranet/ServerAddress.h"

using namespace lumaris;

namespace {

// Bars with nothing between them stand for empty fields: "TCP h1 1521 |svc||; " has no SID, a
// service name, no server and no certificate name.
std::string Shown(const std::vector<TNetServerAddress>& addresses) {
    std::string text;
    for (const auto& a : addresses)
        text += Format("%s %s %s %s|%s|%s|%s; ", a.Protocol, a.Host, a.Port, a.SID, a.ServiceName, a.Server,
                       a.SSLServerCertDN);
    return text;
}

// Hosts and ports pair up by position. In h1,h2,h3:1600 the one port serves the three hosts, while
// a third port for two hosts is dropped. Parts left out become TCP, localhost, 1521 and, with
// neither SID nor service, orcl.
TEST(ServerAddress, ReadsEveryForm) {
    struct {
        const char* Text;
        const char* Expected;
    } cases[] = {
        {"", "TCP localhost 1521 orcl|||; "},
        {" dbhost:1521/ORCLPDB ", "TCP dbhost 1521 |ORCLPDB||; "},
        {"tcps://dbhost:2484:X", "tcps dbhost 2484 X|||; "},
        {"h1,h2:1521,1522/svc", "TCP h1 1521 |svc||; TCP h2 1522 |svc||; "},
        {"h1,h2,h3:1600/svc", "TCP h1 1600 |svc||; TCP h2 1600 |svc||; TCP h3 1600 |svc||; "},
        {"h1,h2:1521,1522,1523/svc", "TCP h1 1521 |svc||; TCP h2 1522 |svc||; "},
        {"[::1]:1522/svc", "TCP ::1 1522 |svc||; "},
        {"[::1],[::2]", "TCP ::1 1521 orcl|||; TCP ::2 1521 orcl|||; "},
        {"tcps://[::1], h2, [::3]:1600/svc", "tcps ::1 1600 |svc||; tcps h2 1600 |svc||; tcps ::3 1600 |svc||; "},
        {"h1,[::2]:1521,1522:X", "TCP h1 1521 X|||; TCP ::2 1522 X|||; "},
        {"(DESCRIPTION=(ADDRESS_LIST=(ADDRESS=(PROTOCOL=TCP)(HOST=a)(PORT=1522))(ADDRESS=(PROTOCOL=IPC)(KEY=x)))"
         "(CONNECT_DATA=(SERVICE_NAME= my svc )(SERVER=DEDICATED)))",
         "TCP a 1522 |my svc|DEDICATED|; "},
        {"(DESCRIPTION_LIST=(DESCRIPTION=(ADDRESS=(HOST=10.0.0.1))(CONNECT_DATA=(SID=a)))  # first\n"
         "(description = (address = (protocol = tcps)(host = b-2.x.org)(port = 99))(connect_data=(service_name=c))"
         "(SECURITY=(SSL_SERVER_CERT_DN=\"CN=db,O=x\"))))",
         "TCP 10.0.0.1 1521 a|||; tcps b-2.x.org 99 |c||CN=db,O=x; "},
        {"(DESCRIPTION=(ADDRESS=(HOST=::1))(ADDRESS=(HOST=fe80::1%eth0))(ADDRESS=(HOST=[::1]))"
         "(CONNECT_DATA=(SID=a)(CID=(PROGRAM=/bin/x))))",
         "TCP ::1 1521 a|||; TCP fe80::1%eth0 1521 a|||; TCP ::1 1521 a|||; "},
    };
    for (const auto& c : cases) EXPECT_EQ(Shown(ParseServerAddress(c.Text)), c.Expected) << c.Text;
}

TEST(ServerAddress, RefusesWhatItCannotResolve) {
    for (const char* text :
         {"(", "(DESCRIPTION=(ADDRESS=(HOST=a)))x", "(ADDRESS=(HOST=a))", "(DESCRIPTION=(ADDRESS=(HOST=a))",
          "(DESCRIPTION)", "(DESCRIPTION=(ADDRESS=(HOST=)))", "host)(SID=x):1521", "(DESCRIPTION=(A=x"})
        try {
            ParseServerAddress(text);
            ADD_FAILURE() << text;
        } catch (const EDBError& e) { EXPECT_EQ(e.Code(), 12154) << text; }
    // Nesting this deep must end in an error, not in an exhausted stack.
    std::string deep;
    for (int i = 0; i < 100000; i++) deep += "(A=";
    EXPECT_THROW(ParseServerAddress(deep), EDBError);
}

TEST(ServerAddress, FindsValuesInListenerTexts) {
    const char text[] =
        "(DESCRIPTION=(TMP=)(VSNNUM=186647552)(ERR=12514)(ERROR_STACK=(ERROR=(CODE=12514))))( host = db1 )";
    // ERR has to match as a whole name, since ERROR_STACK and ERROR begin with the same letters.
    EXPECT_EQ(GetDescriptorValue(text, "ERR"), "12514");
    // Case and the blanks around name and value don't count, and the search goes on behind the
    // first closed list.
    EXPECT_EQ(GetDescriptorValue(text, "HOST"), "db1");
    EXPECT_EQ(GetDescriptorValue(text, "PORT"), "");
}

}  // namespace
