// Sessions against the stand-in database.
#include <gtest/gtest.h>

#include "../server/StandIn.h"
#include "base/Text.h"
#include "oranet/Statement.h"

#include <atomic>
#include <chrono>
#include <thread>

using namespace lumaris;

namespace {

// The handles that one logon needs, tied together. The constructor only fills them in; Logon is a
// separate step, so a test can still change attributes before it, and can call it again on the
// same handles.
struct TSession {
    explicit TSession(const std::string& address, const std::string& user = "scott",
                      const std::string& password = "tiger") {
        Server.ServerString = address;
        Session.UserName = user;
        Session.Password = password;
        Svc.SetAttribute(Server.GetHandle(), 0, oci::AttrServer, nullptr);
    }
    int32_t Logon(uint32_t mode = 0) { return Svc.Logon(&Error, Session, mode); }
    // Each call prepares a statement of its own, which is gone on return. A failed Prepare is
    // returned as it is, without an execution, and the details are left in Error until a later
    // call replaces them.
    int32_t Run(const std::string& sql) {
        TNetStmt statement(&Env);
        statement.SvcCtx = &Svc;
        int32_t status = statement.Prepare(&Error, sql);
        return status == 0 ? statement.Execute(&Error) : status;
    }

    // Env comes first because the other handles take its address: members are built in this order
    // and destroyed in the reverse one, so it outlives them.
    TNetEnvHandle Env{0};
    TNetErrorHandle Error{&Env};
    TNetServerHandle Server{&Env};
    TNetSessionHandle Session{&Env};
    TNetSvcCtx Svc{&Env};
};

using TOptions = std::vector<std::string>;

// Whoever the server is and however it cuts its packets.
TEST(Session, RunsFromLogonToLogoff) {
    // Version is the number that the service context reports after the logon. It follows the
    // level: 11 gives 11107, 13 gives 12102, and without a level it is 19000.
    struct {
        TOptions Options;
        int Version;
    } cases[] = {
        {{"--level", "11", "--verifier", "6949"}, 11107},
        {{"--level", "12", "--verifier", "6949"}, 11204},
        {{"--level", "13", "--services", "none"}, 12102},
        {{"--services", "partial"}, 19000},
        {{"--level", "18", "--verifier", "18453", "--cut", "1"}, 19000},
        {{"--level", "18", "--verifier", "6949", "--cut", "7", "--resends", "2", "--redirects", "2"}, 19000},
        {{"--level", "25", "--verifier", "18453", "--long-breaks"}, 23000},
        {{"--level", "12", "--verifier", "2361"}, 11204},
        {{"--encryption", "17", "--integrity", "5"}, 19000},
        {{"--encryption", "16", "--level", "12"}, 11204},
        {{"--encryption", "15", "--integrity", "4", "--cut", "5"}, 19000},
        {{"--integrity", "6"}, 19000},
    };
    for (const auto& c : cases) {
        std::string name;
        for (const auto& option : c.Options) name += option + " ";
        SCOPED_TRACE(name);
        TStandIn server(c.Options);
        TSession session(server.Address());
        // The quote, the blank and the colon would end a literal or pass for a bind if this text
        // were pasted into a statement.
        session.Session.ClientIdentifier = "O'Brien :x";
        ASSERT_EQ(session.Logon(), 0) << session.Error.ErrorText;
        EXPECT_EQ(session.Svc.Agreed().ServerVersionNumber, c.Version);
        EXPECT_EQ(session.Run("CREATE TABLE T (N NUMBER)"), 0) << session.Error.ErrorText;
        // A refused statement stands between two good ones: the error must be reported in full and
        // leave the connection in step for the next call.
        EXPECT_EQ(session.Run("INSERT INTO NOSUCH VALUES (1)"), -1);
        EXPECT_EQ(session.Error.ErrorCode, 942) << session.Error.ErrorText;
        EXPECT_EQ(session.Run("INSERT INTO T VALUES (1)"), 0) << session.Error.ErrorText;
        EXPECT_EQ(session.Svc.Commit(&session.Error), 0) << session.Error.ErrorText;
        EXPECT_EQ(session.Svc.Rollback(&session.Error), 0) << session.Error.ErrorText;
        EXPECT_EQ(session.Svc.Logoff(&session.Error), 0);
        // After a logoff the same handles must carry a second logon.
        EXPECT_EQ(session.Logon(), 0) << session.Error.ErrorText;
    }
}

TEST(Session, TellsThatThePasswordExpires) {
    TStandIn server(TOptions{"--expiring"});
    TSession session(server.Address());
    // The status is neither 0 nor an error: the session is open, and the warning has to be read
    // from the error handle.
    EXPECT_EQ(session.Logon(), oci::SuccessWithInfo);
    EXPECT_EQ(session.Error.ErrorCode, 28002);
    EXPECT_NE(session.Error.ErrorText.find("expire"), std::string::npos);
}

// Each answer comes in time, all of them together don't.
TEST(Session, TheTimeLimitIsForTheWholeConnect) {
    TStandIn server(TOptions{"--delay", "1.5"});
    TSession session(server.Address());
    // With 1.5 seconds per answer a third one comes after 4.5, beyond the limit of 3. A limit that
    // started anew with each answer would never run out, as 1.5 is less than 3. The bound of 8
    // seconds below leaves room for a slow machine.
    const int32_t seconds = 3;
    session.Svc.SetAttribute(&seconds, 0, oci::AttrConnectTimeout, nullptr);
    auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(session.Logon(), oci::Error);
    EXPECT_NE(session.Error.ErrorText.find("timed out"), std::string::npos) << session.Error.ErrorText;
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
}

TEST(Session, RefusedLogons) {
    // A hundred redirects or resends end in 12564, whereas the two of each in
    // RunsFromLogonToLogoff are followed. An empty password gives 1005, which is told apart from
    // the 1017 for a wrong one.
    struct {
        TOptions Options;
        const char* User;
        const char* Password;
        const char* Service;
        int Code;
    } cases[] = {
        {{}, "scott", "lion", "orcl", 1017},
        {{"--plain-errors", "--counted-texts"}, "scott", "lion", "orcl", 1017},
        {{"--long-breaks"}, "scott", "lion", "orcl", 1017},
        {{"--level", "11", "--cut", "3"}, "nobody", "tiger", "orcl", 1017},
        {{}, "scott", "", "orcl", 1005},
        {{}, "scott", "tiger", "nosuch", 12514},
        {{"--refuse", "12519"}, "scott", "tiger", "orcl", 12519},
        {{"--redirects", "100"}, "scott", "tiger", "orcl", 12564},
        {{"--resends", "100"}, "scott", "tiger", "orcl", 12564},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Code);
        TStandIn server(c.Options);
        // The address is put together here instead of taken from Address(), so that a case can
        // name a service the server doesn't have.
        TSession session(server.Host() + ":" + std::to_string(server.Port()) + "/" + c.Service, c.User, c.Password);
        EXPECT_EQ(session.Logon(), -1);
        EXPECT_EQ(session.Error.ErrorCode, c.Code) << session.Error.ErrorText;
        // After a wrong name or password the same handles must succeed with the right ones. The
        // other cases don't try again, because what refuses them is not the password, or is
        // covered by the first error.
        if (c.Code != 1017) continue;
        session.Session.UserName = "scott";
        session.Session.Password = "tiger";
        EXPECT_EQ(session.Logon(), 0) << session.Error.ErrorText;
    }
}

TEST(Session, RefusesABadKeyAgreement) {
    // Hex digits, two to a byte: a zero of 192 bytes, an even number of the same length, and a
    // number of 1025 bytes. None of them may be accepted as the prime of the key agreement.
    const std::string zero(384, '0'), even = std::string(382, 'F') + "FE", large(2 * 1025, 'F');
    for (const std::string& prime : {zero, even, large}) {
        TStandIn server({"--encryption", "17", "--prime", prime});
        TSession session(server.Address());
        EXPECT_EQ(session.Logon(), -1);
        EXPECT_NE(session.Error.ErrorText.find("Bad parameters from server"), std::string::npos)
            << session.Error.ErrorText;
    }
}

TEST(Session, TriesEveryAddress) {
    TStandIn server;
    std::string port = std::to_string(server.Port());
    // Paired by position this means port 1 first and the server's own port second, so the logon
    // succeeds only if the failure of the first address leads on to the next.
    TSession session("127.0.0.1,127.0.0.1:1," + port + "/orcl");
    EXPECT_EQ(session.Logon(), 0) << session.Error.ErrorText;

    TSession nobody("127.0.0.1:1/orcl");
    EXPECT_EQ(nobody.Logon(), -1);
    // The whole text is compared, with the carriage return and the blank at its end; the one
    // address that was tried is listed once.
    EXPECT_EQ(nobody.Error.ErrorText, "NET: Service unavailable\r<Host = 127.0.0.1:1> ");
}

TEST(Session, PasswordChange) {
    TStandIn server({"--encryption", "17", "--integrity", "5"});
    TSession session(server.Address());
    // The texts are passed with their lengths, 5 being that of "scott", so they need no
    // terminator.
    auto change = [&](std::string_view from, std::string_view to) {
        return session.Svc.ChangePassword(&session.Error, "scott", 5, from.data(), uint32_t(from.size()), to.data(),
                                          uint32_t(to.size()));
    };
    EXPECT_EQ(change("tiger", ""), -1);
    EXPECT_EQ(session.Error.ErrorCode, 988);
    EXPECT_EQ(change("tiger", "lion"), 0) << session.Error.ErrorText;  // without a session
    // A commit needs a session, as NeedsALogon shows; that it works here proves that the password
    // change has opened one.
    EXPECT_EQ(session.Svc.Commit(&session.Error), 0) << session.Error.ErrorText;
    EXPECT_EQ(session.Svc.Logoff(&session.Error), 0);
    // ChangePassword gets its texts as arguments, while Logon reads them from the session handle,
    // so the new password must be stored there by hand.
    session.Session.Password = "lion";
    ASSERT_EQ(session.Logon(), 0) << session.Error.ErrorText;
    // This time the change runs inside a session that is already open.
    EXPECT_EQ(change("lion", "puma"), 0) << session.Error.ErrorText;
    EXPECT_EQ(session.Svc.Logoff(&session.Error), 0);
    session.Session.Password = "puma";
    EXPECT_EQ(session.Logon(), 0) << session.Error.ErrorText;
}

TEST(Session, BreakEndsAStatement) {
    for (const TOptions& options :
         {TOptions{}, TOptions{"--long-breaks", "--cut", "2"}, TOptions{"--encryption", "17", "--integrity", "5"},
          TOptions{"--encryption", "15", "--integrity", "4", "--cut", "9"},
          TOptions{"--integrity", "6", "--long-breaks"}}) {
        TStandIn server(options);
        TSession session(server.Address());
        // A failed ASSERT returns at once. Here that does no harm, but once the thread is running,
        // leaving without a join would end the whole program.
        ASSERT_EQ(session.Logon(), 0) << session.Error.ErrorText;
        std::thread breaker([&] {
            // Gives the main thread time to get its statement under way, since a break is meant to
            // meet a running call.
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
            // The breaker has its own error handle because the main thread is using session.Error
            // at the same moment.
            TNetErrorHandle error(&session.Env);
            EXPECT_EQ(session.Svc.Break(&error), 0) << error.ErrorText;
        });
        auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(session.Run("BEGIN DBMS_LOCK.SLEEP(20); END;"), -1);
        // The block sleeps for 20 seconds, so a return within 10 shows that the break ended it and
        // not the sleep.
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
        EXPECT_EQ(session.Error.ErrorCode, 1013) << session.Error.ErrorText;
        // Joined before the next statement, so that Break is over when that one starts and the
        // statement alone decides the result.
        breaker.join();
        EXPECT_EQ(session.Run("CREATE TABLE T (N NUMBER)"), 0) << session.Error.ErrorText;
    }
}

// A marker must never land inside a packet that is being written.
TEST(Session, BreaksWhileSending) {
    TStandIn server({"--encryption", "17", "--integrity", "5"});
    TSession session(server.Address());
    ASSERT_EQ(session.Logon(), 0) << session.Error.ErrorText;
    ASSERT_EQ(session.Run("CREATE TABLE T (S VARCHAR2(4000))"), 0) << session.Error.ErrorText;
    // One execution sends 300 times 2000 bytes, 600,000 in all, which fills many packets and gives
    // the breaks a chance to fall between and into them.
    constexpr uint32_t rows = 300, width = 2000;
    std::string values(rows * width, 'x');

    std::atomic<bool> done = false;
    std::thread breaker([&] {
        TNetErrorHandle error(&session.Env);
        // Results are ignored: some breaks will find no call to end.
        while (!done) {
            session.Svc.Break(&error);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    });
    for (int i = 0; i < 20; i++) {
        TNetStmt statement(&session.Env);
        statement.SvcCtx = &session.Svc;
        TNetBuffers buffers;
        buffers.DataType = 1;
        buffers.Value = reinterpret_cast<uint8_t*>(values.data());
        // Skip equals size, so the rows lie back to back in values, without terminators.
        buffers.ValueSize = buffers.ValueSkip = width;
        // These checks don't leave the test when they fail, since the breaker still has to be
        // stopped and joined below.
        EXPECT_EQ(statement.Prepare(&session.Error, "INSERT INTO T VALUES (:1)"), 0);
        EXPECT_EQ(statement.BindByPos(&session.Error, 1, buffers), 0);
        int32_t status = statement.Execute(&session.Error, rows);
        // A row set that got through and one that was broken off are both right. Another error
        // would mean that a marker has put the two sides out of step.
        EXPECT_TRUE(status == 0 || session.Error.ErrorCode == 1013) << session.Error.ErrorText;
    }
    // Must be set before the join, or the loop in the thread would never end.
    done = true;
    breaker.join();
    session.Run("BEGIN NULL; END;");  // the last break may have come too late for its call
    EXPECT_EQ(session.Run("BEGIN NULL; END;"), 0) << session.Error.ErrorText;
}

TEST(Session, NeedsALogon) {
    // No address and no logon: each call must return -1 instead of reaching for a connection that
    // was never made.
    TSession session("");
    for (int32_t status : {session.Svc.Commit(&session.Error), session.Svc.Rollback(&session.Error),
                           session.Svc.Break(&session.Error), session.Svc.Logoff(&session.Error)})
        EXPECT_EQ(status, -1);
}

// Whatever a server does: an error and, afterwards, a closed connection or a good one.
TEST(Session, SurvivesABrokenServer) {
    for (const char* fault : {"drop", "truncate", "garbage", "damage", "endless", "type", "length"})
        for (int at = 0; at < 12; at += 3) {
            SCOPED_TRACE(Format("%s at packet %d", fault, at));
            TOptions options = {"--fault", fault, "--at", std::to_string(at)};
            if (at % 2) options.insert(options.end(), {"--encryption", "17", "--integrity", "5"});
            TStandIn server(options);
            TSession session(server.Address());
            // Whether the logon still succeeds depends on where the fault lies. If it fails, there
            // must be a text that says why.
            if (session.Logon() != 0) {
                EXPECT_NE(session.Error.ErrorText, "");
                continue;
            }
            // Several statements, so that a fault that comes after the logon is reached and the
            // calls that follow it are tried too.
            for (int i = 0; i < 4; i++)
                EXPECT_TRUE(session.Run("BEGIN NULL; END;") == 0 || !session.Error.ErrorText.empty());
            session.Svc.Logoff(&session.Error);
        }
}

}  // namespace
