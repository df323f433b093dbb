// Ports that lead through the SSH server, and programs that run on it.
#include <gtest/gtest.h>

#include <fstream>

#include "Sshd.h"
#include "crypto/Random.h"
#include "ssh/Shell.h"

using namespace lumaris;

namespace {

// Answers each request with the same large page.
struct TWebServer : TPeer {
    // 500000 random bytes make 1000000 hex digits. Being random, the page shows any piece that is
    // lost, doubled or out of order.
    static inline const std::string Page = BytesToHex(RandomBytes(500000));
    TWebServer()
        : TPeer([](int fd) {
              std::string request;
              // Reads up to the empty line that ends a request's headers, or until the peer
              // closes. Going byte by byte, it takes nothing beyond that line.
              for (char c; !request.ends_with("\r\n\r\n") && recv(fd, &c, 1, 0) == 1;) request += c;
              Send(fd, "HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(Page.size()) + "\r\n\r\n" + Page);
          }) {}
};

// Returns what the command prints to its standard output. The exit code is dropped, so a curl that
// can't connect shows as an empty string.
std::string Output(const std::string& command) {
    std::string output;
    FILE* pipe = popen(command.c_str(), "r");
    char buffer[65536];
    for (size_t count; (count = fread(buffer, 1, sizeof buffer, pipe)) > 0;) output.append(buffer, count);
    pclose(pipe);
    return output;
}

// The tests share one sshd, which is started once for the suite, while each has a client of its
// own. The client is given its settings but not connected: a test does that itself or leaves it to
// a channel.
class Forwarding : public testing::Test {
protected:
    static void SetUpTestSuite() {
        // Without sshd the pointer stays null, and SetUp skips each test.
        if (!TSshd::IsMissing())
            server_ = std::make_unique<TSshd>(std::vector<std::string>{"Subsystem sftp internal-sftp"});
    }
    static void TearDownTestSuite() { server_.reset(); }
    void SetUp() override {
        if (!server_) GTEST_SKIP() << "there is no sshd";
        // This must come before the first connection, since a connected client refuses new
        // settings.
        client_.SetSettings(server_->Settings());
    }

    static inline std::unique_ptr<TSshd> server_;
    THxSSHClient client_;
};

constexpr char Curl[] = "curl -s --max-time 60 --noproxy '' ";

}  // namespace

TEST_F(Forwarding, LeadsOtherProgramsThrough) {
    TWebServer web;
    struct {
        const char* Name;
        bool Dynamic, Remote;
    } constexpr cases[] = {{"local", false, false}, {"dynamic", true, false}, {"remote", false, true}};
    for (auto [name, dynamic, remote] : cases) {
        SCOPED_TRACE(name);
        THxSSHChannel channel(client_,
                              {.DestHost = "127.0.0.1", .DestPort = web.Port, .Dynamic = dynamic, .Remote = remote});
        channel.Connect();
        EXPECT_TRUE(channel.GetConnected());
        // The settings name no port to listen on, so the channel has to be asked for the one it
        // got. For "remote" it is a port of the server, which runs on this machine and is reached
        // by the same address.
        const std::string port = std::to_string(channel.GetListenPort()), target = "http://127.0.0.1:";
        // A dynamic channel is a SOCKS proxy: the URL names the web server itself and curl is told
        // to go through the port. Otherwise the port stands for the web server and belongs in the
        // URL.
        const std::string url = target + (dynamic ? std::to_string(web.Port) : port);
        // The three proxy options matter to the dynamic channel only; the others just make the
        // same request three times.
        for (const char* proxy : {"--socks4 127.0.0.1:", "--socks5 127.0.0.1:", "--socks5-hostname 127.0.0.1:"}) {
            // EXPECT_TRUE with == keeps a failure from printing a million characters, as EXPECT_EQ
            // would.
            EXPECT_TRUE(Output(Curl + (dynamic ? proxy + port + " " : "") + url) == TWebServer::Page) << proxy;
        }
        channel.Disconnect();
        EXPECT_FALSE(channel.GetConnected());
        if (remote) continue;  // the server may take its time to close the port
        // Nothing listens on the port any more, so curl prints nothing.
        EXPECT_EQ(Output(Curl + url + (dynamic ? " --socks5 127.0.0.1:" + port : "")), "");
    }
}

TEST_F(Forwarding, TellsOfConnectionsAndFailures) {
    std::atomic<int> opened = 0, closed = 0;
    std::string failure;
    // Nothing is expected to listen on port 1. The channel still opens its own port, and the
    // failure comes only when somebody connects to it.
    THxSSHChannel channel(client_, {.DestHost = "127.0.0.1", .DestPort = 1});
    channel.OnSocketConnect = [&](const TSockAddr&) { ++opened; };
    channel.OnSocketDisconnect = [&](const TSockAddr&) { ++closed; };
    channel.OnError = [&](std::exception_ptr error) {
        try {
            std::rethrow_exception(error);
        } catch (const std::exception& e) { failure = e.what(); }
    };
    channel.Connect();
    Output(Curl + ("http://127.0.0.1:" + std::to_string(channel.GetListenPort())));
    // Disconnect waits for running events, so the counters and the unguarded string can be read
    // after it.
    channel.Disconnect();
    // The events tell of the socket at the near end: it was opened and closed once although the
    // destination refused.
    EXPECT_EQ(opened, 1);
    EXPECT_EQ(closed, 1);
    EXPECT_EQ(failure, "Connection refused");
}

TEST_F(Forwarding, RefusesWhatMakesNoSense) {
    using TSettings = THxSSHChannelSettings;
    // Each pair sets two of the three kinds at once and expects the error that names just these
    // two.
    for (auto [settings, error] : {std::pair(TSettings{.Direct = true, .Remote = true}, heRemoteAndDirectSet),
                                   {TSettings{.Direct = true, .Dynamic = true}, heDynamicAndDirectSet},
                                   {TSettings{.Dynamic = true, .Remote = true}, heRemoteAndDynamicSet}}) {
        THxSSHChannel channel(client_, settings);
        try {
            channel.Connect();
            FAIL();
        } catch (const EHxError& e) { EXPECT_EQ(e.ErrorCode(), error); }
    }
    EXPECT_THROW(THxSSHChannel(client_).ReadString(), EHxError);  // a port isn't read
    EXPECT_THROW(client_.SetSettings({}), EHxError);              // connected by now
}

TEST_F(Forwarding, DirectChannelsCallWhenDataComes) {
    TEcho echo;
    for (THxEventCallMode mode : {ecAsynchronous, ecDirectly}) {
        THxSSHChannel channel(client_, {.DestHost = "localhost", .DestPort = echo.Port, .Direct = true});
        std::string received;
        TEvent done;
        channel.EventsCallMode = mode;
        // The echo may come in any number of pieces, so they are collected. 100000 random bytes
        // make 200000 hex digits, and the last of them sets the event.
        channel.OnAsyncReceive = [&] {
            received += channel.ReadString();
            if (received.size() == 200000) done.Set();
        };
        channel.Connect();
        std::string text = BytesToHex(RandomBytes(100000));
        channel.WriteString(text);
        EXPECT_TRUE(done.WaitFor(60000));
        // Must come before the comparison and the end of the block: received and done are declared
        // after the channel, so they are destroyed before it, and no event may still use them
        // then.
        channel.Disconnect();
        EXPECT_TRUE(received == text);
    }
}

// The service may end at any time. What it has said stays readable, and it can be called again.
TEST_F(Forwarding, DirectChannelsEndWithTheirService) {
    // The handler returns right after sending, which ends the service while the channel is still
    // open.
    TPeer hello([](int fd) { TPeer::Send(fd, "hello"); });
    for (THxEventCallMode mode : {ecAsynchronous, ecDirectly}) {
        THxSSHChannel channel(client_, {.DestHost = "127.0.0.1", .DestPort = hello.Port, .Direct = true});
        TEvent ended;
        channel.EventsCallMode = mode;
        channel.OnDisconnect = [&] { ended.Set(); };
        for (int i = 0; i < 2; ++i) {
            channel.Connect();
            ASSERT_TRUE(ended.WaitFor(60000));
            // Without this the wait of the second round would return at once, on the event of the
            // first.
            ended.Reset();
            EXPECT_FALSE(channel.GetConnected());
            // The text is read after the connection has ended. The second round expects a single
            // "hello" again, so nothing is left over from the first.
            EXPECT_EQ(channel.ReadString(), "hello");
        }
    }
}

// Events may call whatever they like, on whatever thread they run.
TEST_F(Forwarding, EventsMayConnectAndDisconnect) {
    TEcho echo;
    const THxSSHChannelSettings port{.DestHost = "127.0.0.1", .DestPort = echo.Port};
    // Plays a program that uses the forwarded port: it connects, sends a byte and tries to read.
    // The result is ignored, because an event may have closed the channel by then.
    auto call = [](THxSSHChannel& channel) {
        TQVVioTcp caller({}, "", "127.0.0.1", channel.GetListenPort(), ivIPv4);
        caller.Connect();
        uint8_t byte;
        caller.Write(AsBytes("x"));
        caller.ReadNoWait({&byte, 1});
    };
    for (int kind = 0; kind < 3; ++kind) {
        SCOPED_TRACE(kind);
        // Kinds 0 and 1 lead to the echo. Kind 2 needs a destination that refuses, or OnError
        // wouldn't be called.
        THxSSHChannel channel(client_, kind < 2 ? port : THxSSHChannelSettings{.DestHost = "127.0.0.1", .DestPort = 1});
        TEvent done;
        // Taking any arguments, the one lambda fits all three events, whose parameters differ. It
        // disconnects the channel from inside the channel's own event, which must not wait for
        // itself.
        auto disconnect = [&](auto&&...) {
            channel.Disconnect();
            done.Set();
        };
        if (kind == 0) channel.OnSocketConnect = disconnect;
        if (kind == 1) channel.OnSocketDisconnect = disconnect;
        if (kind == 2) channel.OnError = disconnect;
        channel.Connect();
        call(channel);
        EXPECT_TRUE(done.WaitFor(60000));
        EXPECT_FALSE(channel.GetConnected());
        channel.Disconnect();  // waits for the events
        // With the handlers gone the channel is connected and used once more, to show that being
        // disconnected by its own event did it no harm. Kind 2 is left out, as its destination
        // refuses.
        channel.OnSocketConnect = channel.OnSocketDisconnect = {};
        if (kind < 2) {
            channel.Connect();
            call(channel);
        }
    }

    // Nothing connects a channel that is being destroyed.
    int ends = 0;
    {
        THxSSHChannel channel(client_, {.DestHost = "127.0.0.1", .DestPort = echo.Port, .Direct = true});
        // The Disconnect below calls this, which connects again, so the channel is connected when
        // the block ends. Its destructor then closes it without the event; otherwise ends would
        // reach 2.
        channel.OnDisconnect = [&] { ++ends, channel.Connect(); };
        channel.Connect();
        channel.Disconnect();
        EXPECT_TRUE(channel.GetConnected());
    }
    EXPECT_EQ(ends, 1);
}

// The line is lost; the program connects again while the event of the loss still looks at the client.
TEST_F(Forwarding, ClientsConnectWhileTheirEventsRun) {
    THxSSHClientSettings settings = server_->Settings();
    // They fix the order between the two threads: the event sets lost, the test connects and sets
    // connected, the event looks at the client and sets looked.
    TEvent lost, connected, looked;
    std::atomic<int> ends = 0;
    settings.Connection.OnDisconnected = [&] {
        // Only the first loss plays this part. The Disconnect further down in this handler brings
        // the event again, and that call must return at once.
        if (ends++) return;
        lost.Set();
        connected.WaitFor(60000);
        EXPECT_TRUE(client_.GetConnected());
        // The client is connected already, so this must simply return. The Disconnect after it
        // ends the connection that the test's thread made.
        client_.Connect();
        client_.Disconnect();
        looked.Set();
    };
    client_.SetSettings(settings);
    client_.Connect();
    // Shuts the socket down beneath the client, so that the loss comes without a Disconnect.
    client_.Connection()->GetTcp()->ShutdownSocket(SHUT_RDWR);
    ASSERT_TRUE(lost.WaitFor(60000));
    // Has to return while the event is still waiting. If it waited for the event to end, both
    // would stand still until the event's 60 seconds are over.
    client_.Connect();
    connected.Set();
    EXPECT_TRUE(looked.WaitFor(60000));
    EXPECT_FALSE(client_.GetConnected());
    client_.Disconnect();
    // An event may also undo the connection it tells of: Connect then returns normally, with the
    // client not connected.
    client_.AfterConnect = [&] { client_.Disconnect(); };
    client_.Connect();
    EXPECT_FALSE(client_.GetConnected());
    client_.AfterConnect = {};
}

TEST_F(Forwarding, RemotePortsEndWithTheConnection) {
    TWebServer web;
    THxSSHChannel channel(client_, {.DestHost = "127.0.0.1", .DestPort = web.Port, .Remote = true});
    // The second round shows that the same channel can open its port again after the connection it
    // belonged to is gone.
    for (int i = 0; i < 2; ++i) {
        channel.Connect();
        EXPECT_TRUE(Output(Curl + ("http://127.0.0.1:" + std::to_string(channel.GetListenPort()))) == TWebServer::Page);
        client_.Disconnect();
        client_.Connect();
        // A new connection of the client doesn't bring the port back. Until the channel is
        // connected again, it has no port and says -1.
        EXPECT_FALSE(channel.GetConnected());
        EXPECT_EQ(channel.GetListenPort(), -1);
    }
}

TEST_F(Forwarding, ReadsWaitAsLongAsTheyMay) {
    TEcho echo;
    THxSSHChannel channel(client_, {.DestHost = "127.0.0.1", .DestPort = echo.Port, .Direct = true});
    // Before Connect a write takes nothing and says so with 0 instead of an error.
    EXPECT_EQ(channel.Write(AsBytes("nobody")), 0u);
    channel.Connect();
    channel.SetTimeout(1);
    channel.WriteString("abcdefgh");
    uint8_t buffer[10];
    // Of the 8 characters 2 are skipped. The read then asks for 10, gets the 6 that are left and
    // returns when its time is up.
    EXPECT_EQ(channel.Skip(2), 2u);
    EXPECT_EQ(channel.Read(buffer), 6u);  // and no more within a second
    channel.WriteString("ij");
    // The two characters may arrive one by one, so only "more than none" is certain.
    EXPECT_GT(channel.ReadNoWait(buffer), 0u);
    // At most 2 characters can be there, so waiting 0 for 3 of them must fail.
    EXPECT_FALSE(channel.WaitForData(3, 0));
}

TEST_F(Forwarding, RunsCommands) {
    if (getuid() == 0 && server_->User == "nobody") GTEST_SKIP() << "there is no account with a shell";
    THxSSHShell shell(client_);
    // No terminal is wanted here: it would turn "\n" into "\r\n" and mix the error output into the
    // result.
    shell.SetTerminalInfo({.TerminalType = ""});
    EXPECT_EQ(shell.ExecuteCommand("echo one; echo two >&2; exit 3"), "one\n");
    EXPECT_EQ(shell.ExitStatus(), 3);
    EXPECT_EQ(shell.ExecuteCommand("head -c 3000000 /dev/zero").size(), 3000000u);  // more than a window
    EXPECT_EQ(shell.ExitStatus(), 0);
    // A command killed by a signal has no exit code, which shows as -1.
    EXPECT_EQ(shell.ExecuteCommand("kill -9 $$"), "");
    EXPECT_EQ(shell.ExitStatus(), -1);

    // The user's own shell, which goes on until it is told to end.
    bool ended = false;
    shell.SetTerminalInfo({.TerminalType = ""});
    shell.OnDisconnect = [&] { ended = true; };
    shell.Connect();
    // The shell has to work out 42. A mere echo of the input would contain "6 * 7" and not pass.
    shell.WriteString("echo $((6 * 7))\nexit\n");
    std::string output;
    while (shell.WaitForData(1, 60000)) output += shell.ReadString();
    // Searches instead of comparing, since a user's shell may print other things as well.
    EXPECT_NE(output.find("42\n"), output.npos) << output;
    shell.Disconnect();
    EXPECT_TRUE(ended);
}

TEST_F(Forwarding, CommandsEndWithTheirEvents) {
    if (getuid() == 0 && server_->User == "nobody") GTEST_SKIP() << "there is no account with a shell";
    for (THxEventCallMode mode : {ecAsynchronous, ecDirectly}) {
        THxSSHShell shell(client_);
        shell.SetTerminalInfo({.TerminalType = ""});
        shell.EventsCallMode = mode;
        std::atomic<int> ends = 0;
        // The pause makes a difference visible: if ExecuteCommand returned without waiting for
        // this event, ends would still be 0.
        shell.OnDisconnect = [&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(300));
            ++ends;
        };
        EXPECT_EQ(shell.ExecuteCommand("echo one"), "one\n");
        EXPECT_EQ(ends, 1);
    }
}

// The server answers the disconnect only when the command has ended.
TEST_F(Forwarding, DisconnectEndsTheWaitForACommand) {
    if (getuid() == 0 && server_->User == "nobody") GTEST_SKIP() << "there is no account with a shell";
    THxSSHShell shell(client_);
    shell.SetTerminalInfo({.TerminalType = ""});
    const uint64_t start = GetTickCount();
    // ExecuteCommand blocks this thread, so another one has to disconnect. It waits for the
    // connection first and then half a second more, to give the command time to start.
    std::thread other([&] {
        while (!shell.GetConnected()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        shell.Disconnect();
    });
    EXPECT_EQ(shell.ExecuteCommand("sleep 30"), "");
    other.join();
    // The command sleeps for 30 seconds. Less than 25 means that the wait ended with the
    // Disconnect and not with the command.
    EXPECT_LT(GetTickCount() - start, 25000u);
}

// Whoever connects the client, its owner hears of it.
TEST_F(Forwarding, TellsOfTheClientsConnections) {
    TEcho echo;
    std::string events;
    auto note = [&](const char* name) { return [&events, name] { events += name; }; };
    THxSSHClientSettings settings = server_->Settings();
    settings.Connection.OnDisconnected = note("after disconnect");
    client_.SetSettings(settings);
    // Each handler also looks at the state of the client. If it is called at the wrong moment,
    // "late" or "early" gets into the text and the comparison fails.
    client_.BeforeConnect = [&] { events += client_.GetConnected() ? "late, " : "before connect, "; };
    client_.AfterConnect = [&] { events += client_.GetConnected() ? "after connect, " : "early, "; };
    client_.BeforeDisconnect = [&] { events += client_.GetConnected() ? "before disconnect, " : "late, "; };
    THxSSHChannel channel(client_, {.DestHost = "127.0.0.1", .DestPort = echo.Port, .Direct = true});
    // This connects the client too, which brings the first two events. The Connect after it finds
    // the client connected and adds none, just as the second Disconnect does.
    channel.Connect();
    client_.Connect();
    client_.Disconnect();
    client_.Disconnect();
    EXPECT_EQ(events, "before connect, after connect, before disconnect, after disconnect");
}

TEST_F(Forwarding, SocketBuffersChangeWhileConnected) {
    client_.Connect();
    const THxSSHConnectionInfo& info = client_.Connection()->Info();
    EXPECT_EQ(info.RemoteAddress.ToText(), "127.0.0.1");
    EXPECT_EQ(info.RemoteAddress.Port(), server_->Port);
    EXPECT_NE(info.LocalAddress.Port(), 0);

    // The size for receiving comes first, then the one for sending. Both must reach the socket
    // that is already open.
    client_.SetSocketBufferSizes(20000, 10000);
    TQVVioTcp* tcp = client_.Connection()->GetTcp();
    EXPECT_EQ(tcp->GetSocketOption(SOL_SOCKET, SO_RCVBUF), 40000);  // the system doubles them
    EXPECT_EQ(tcp->GetSocketOption(SOL_SOCKET, SO_SNDBUF), 20000);
}

TEST(ClientSettings, AnyIgnoreRateIsAPercentage) {
    // The pairs fit the remainder of a division by 101 without its sign: 250 = 2 * 101 + 48 gives
    // 48, 100 stays, and 101 becomes 0.
    for (auto [given, kept] : {std::pair(-250, 48), {100, 100}, {101, 0}}) {
        THxSSHClientSettings settings;
        settings.Connection.MsgIgnoreRate = given;
        EXPECT_EQ(THxSSHClient(settings).Settings().Connection.MsgIgnoreRate, kept) << given;
    }
}

TEST_F(Forwarding, StreamsCarryDirectChannels) {
    TEcho echo;
    THxSSHChannel channel(client_, {.DestHost = "127.0.0.1", .DestPort = echo.Port, .Direct = true});
    channel.Connect();
    THxSSHStream stream(channel);
    EXPECT_EQ(stream.Write(AsBytes("abc")), 3u);
    uint8_t buffer[3];
    EXPECT_EQ(stream.Read(buffer), 3u);
    EXPECT_EQ(AsText(buffer), "abc");
    // A channel has neither a position nor a size, so both calls are errors.
    EXPECT_THROW(stream.Seek(0), EError);
    EXPECT_THROW(stream.SetSize(0), EError);
    // Default settings make a port that others connect to. It can't be read itself, so no stream
    // can be built on it.
    THxSSHChannel port(client_);
    EXPECT_THROW(THxSSHStream{port}, EHxError);
}

TEST_F(Forwarding, ProcessorsServeSubsystems) {
    // Sends a greeting at the start, collects the answer and ends itself with an error once it has
    // 9 bytes. The flow must pass that error to the callback of AddSubSystem and still call
    // Finish.
    struct TGreeter : THxSSHSubSystemProcessor {
        using THxSSHSubSystemProcessor::THxSSHSubSystemProcessor;
        void Start() override {
            const uint8_t hello[] = {0, 0, 0, 5, 1, 0, 0, 0, 3};
            channel_->SendData(hello);
        }
        void ProcessData() override {
            uint8_t piece[100];
            // A read may fill less than the 100 bytes, so only the part it reports is added.
            Received += AsText(std::span(piece).first(channel_->Read(piece)));
            if (Received.size() >= 9) throw EError("That will do");
        }
        void Finish() override { Finished.Set(); }
        std::string Received;
        TEvent Finished;
    };
    client_.Connect();
    // Here the test does by hand what THxSSHSubSystem does in Connect: open a session, wait until
    // it is open, then ask for the subsystem.
    auto channel = client_.Connection()->OpenSession();
    channel->WaitOpened(TDeadline::After(60000));
    channel->SendSubsystem("sftp");
    auto greeter = std::make_shared<TGreeter>(channel);
    TEvent failed;
    TListRWFlows flows;
    flows.AddSubSystem(greeter, [&](std::exception_ptr) { failed.Set(); });
    EXPECT_TRUE(greeter->Finished.WaitFor(60000));
    EXPECT_TRUE(failed.WaitFor(60000));
    // Stops the flows before the test reads Received, which ProcessData fills.
    flows.StopAll();
    ASSERT_GE(greeter->Received.size(), 9u);
    EXPECT_EQ(greeter->Received[4], 2);  // the server's version
    EXPECT_TRUE(channel->IsClosed());
}

TEST_F(Forwarding, OpensSubsystems) {
    THxSSHSubSystem files(client_, "sftp");
    files.Connect();
    const uint8_t hello[] = {0, 0, 0, 5, 1, 0, 0, 0, 3};  // version 3
    files.Write(hello);
    uint8_t answer[9] = {};
    // The read waits until all 9 bytes are there, even if they come in pieces.
    EXPECT_EQ(files.Read(answer), 9u);
    EXPECT_EQ(answer[4], 2);
    EXPECT_EQ(answer[8], 3);

    THxSSHSubSystem unknown(client_, "unknown");
    // Connect doesn't throw for a subsystem the server lacks. The refusal shows afterwards: no
    // data comes, and the channel is closed.
    unknown.Connect();
    EXPECT_FALSE(unknown.WaitForData(1, 60000));
    EXPECT_FALSE(unknown.GetConnected());
}

// Each test starts a server of its own, a Python program that needs paramiko and prints its port
// as its first line. Its clients log in with a password.
class OtherServer : public testing::Test {
protected:
    void SetUp() override {
        if (std::system("/usr/bin/python3 -c 'import paramiko' 2>/dev/null")) GTEST_SKIP() << "there is no paramiko";
        server_.emplace(std::vector<std::string>{"/usr/bin/python3", SOURCE_ROOT "/tests/ssh/passwords.py"});
        THxSSHClientSettings settings{.HostName = "127.0.0.1", .Port = std::stoi(server_->FirstLine)};
        settings.Connection.User = "plain";
        settings.Connection.Password = "tiger";
        settings.Connection.OnBanner = [this](const std::string& text) { banner_ = text; };
        settings.Connection.OnServerKeyValidate = [](const TKeyRef&) { return true; };
        client_.SetSettings(settings);
    }

    // Members are destroyed from the last to the first, so the client goes before the text its
    // banner event writes to and before the server it talks to.
    std::optional<TPeerProgram> server_;
    std::string banner_;
    THxSSHClient client_;
};

TEST_F(OtherServer, ChangesPasswords) {
    EXPECT_TRUE(ChangePassword(client_, "lion"));
    // The banner comes while logging in, so ChangePassword must have connected the client by
    // itself.
    EXPECT_EQ(banner_, "Mind the gap\r\n");
}

// This machine has never heard of the name.
TEST_F(OtherServer, KnowsHostsOfItsOwn) {
    THxSSHChannel channel(client_, {.Dynamic = true});
    channel.Connect();
    // The tunnel ends in an echo: so the request is made to look like an answer.
    const std::string proxy = "127.0.0.1:" + std::to_string(channel.GetListenPort());
    // With --socks5-hostname curl leaves the name to the proxy. The -X option makes the request
    // line begin with "HTTP/1.0 200", which curl accepts as a status line when it is echoed, and
    // the data sent with -d comes back as the page.
    EXPECT_EQ(Output(Curl + ("-X 'HTTP/1.0 200' -d found --socks5-hostname " + proxy) + " http://db.invalid/"),
              "found");
}

TEST_F(OtherServer, HasATerminal) {
    THxSSHShell shell(client_);
    // Only the columns and rows are given. The vt100 and 640x480 in the greeting come from the
    // defaults.
    shell.SetTerminalInfo({.Cols = 77, .Rows = 33});
    shell.Connect();
    std::string text = "Welcome to vt100 77x33 640x480\r\n$ ";
    // Waits for the full length first, because ReadString takes just what has arrived.
    EXPECT_TRUE(shell.WaitForData(text.size(), 60000));
    EXPECT_EQ(shell.ReadString(), text);
    // New values alone change nothing at the server; SendWindowChange passes them on. The 9 below
    // is the length of "now 99x44".
    shell.SetTerminalInfo({.Cols = 99, .Rows = 44, .TerminalType = ""});
    shell.SendWindowChange();
    EXPECT_TRUE(shell.WaitForData(9, 60000));
    EXPECT_EQ(shell.ReadString(), "now 99x44");
}
