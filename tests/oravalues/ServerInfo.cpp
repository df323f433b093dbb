// The server string of Direct mode.
#include "oravalues/ServerInfo.h"

#include <gtest/gtest.h>

#include "base/Errors.h"

using namespace lumaris;

TEST(ServerInfo, ReadsAndWritesItsParts) {
    const struct {
        // Again is what GetServerName writes after Text was read. It differs from Text where a
        // form has a shorter spelling (SID=x becomes x) or where a service stands without a port:
        // then 1521 is written before it. With a single colon the second part is the port, even if
        // it reads SID=x.
        const char *Text, *Protocol, *Host, *Port, *SID, *Service, *Again;
    } cases[] = {{"dbhost", "", "dbhost", "", "", "", "dbhost"},
                 {"dbhost:1522", "", "dbhost", "1522", "", "", "dbhost:1522"},
                 {"dbhost:1522:ORCL", "", "dbhost", "1522", "ORCL", "", "dbhost:1522:ORCL"},
                 {"dbhost:1522/sales.example", "", "dbhost", "1522", "", "sales.example", "dbhost:1522/sales.example"},
                 {"dbhost/sales", "", "dbhost", "", "", "sales", "dbhost:1521/sales"},
                 {"dbhost:1522:sn=sales", "", "dbhost", "1522", "", "sales", "dbhost:1522/sales"},
                 {"dbhost:1522:SID=x", "", "dbhost", "1522", "x", "", "dbhost:1522:x"},
                 {"dbhost:SID=x", "", "dbhost", "SID=x", "", "", "dbhost:SID=x"},
                 {"tcps://dbhost:2484/sales", "tcps", "dbhost", "2484", "", "sales", "tcps://dbhost:2484/sales"},
                 {"[::1]", "", "::1", "", "", "", "[::1]"},
                 {"[fe80::1]:1522/sales", "", "fe80::1", "1522", "", "sales", "[fe80::1]:1522/sales"},
                 {"[::1],[::2]:1522/sales", "", "[::1],[::2]", "1522", "", "sales", "[::1],[::2]:1522/sales"},
                 {"db1,[::2]/sales", "", "db1,[::2]", "", "", "sales", "db1,[::2]:1521/sales"},
                 {"", "", "", "", "", "", ""}};
    for (auto& item : cases) {
        SCOPED_TRACE(item.Text);
        TDirectServerInfo info;
        // A text without a protocol has to empty this field, not leave the value of an earlier
        // name in it.
        info.Protocol = "old";
        info.SetServerName(item.Text);
        EXPECT_EQ(info.Protocol, item.Protocol);
        EXPECT_EQ(info.Host, item.Host);
        EXPECT_EQ(info.Port, item.Port);
        EXPECT_EQ(info.SID, item.SID);
        EXPECT_EQ(info.ServiceName, item.Service);
        EXPECT_EQ(info.GetServerName(), item.Again);
    }
    // In the third part a key before "=" must be a known one, here sn or SID.
    EXPECT_THROW(TDirectServerInfo().SetServerName("dbhost:1522:XX=1"), EError);
}

TEST(ServerInfo, FillsInDefaults) {
    TDirectServerInfo info;
    info.ServiceName = "sales";
    EXPECT_EQ(info.GetServerName(), "localhost:1521/sales");
    info.UseDefaults = true;
    // A service name is set, so the default SID stays out even with UseDefaults.
    EXPECT_EQ(info.GetSID(), "");
    info.Clear();
    // With neither SID nor service left, the defaults supply the protocol and orcl as well.
    EXPECT_EQ(info.GetServerName(), "TCP://localhost:1521:orcl");
    EXPECT_EQ(info.GetHost() + info.GetPort() + info.GetSID(), "localhost1521orcl");
    info.SID = info.ServiceName = "x";
    // SID and service name exclude each other, and the clash shows when the name is written.
    EXPECT_THROW(info.GetServerName(), EError);
}
