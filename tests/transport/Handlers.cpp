// What stands on a transport: handlers, web connections, servers.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <regex>
#include <thread>

#include "Peer.h"
#include "transport/HxUtils.h"
#include "transport/Logger.h"
#include "transport/TcpServer.h"
#include "transport/VioHandler.h"
#include "transport/WebHandler.h"

using namespace lumaris;

namespace {

// A handler whose connections answer with what was written to them.
struct TEchoHandler : TQVIOHandler {
    // Certain texts steer it: once "late" or "broken" has been written, the next read throws
    // instead of echoing.
    struct TConnection : TIOConnection {
        std::string Data;
        int Timeout = 0;
        // Refers to the handler's own count, so the handler must outlive its connections.
        int& Alive;
        explicit TConnection(int& alive) : Alive(alive) { ++alive; }
        ~TConnection() override { --Alive; }
        void Disconnect() override { Data = "gone"; }
        size_t ReadNoWait(std::span<uint8_t> buffer) override {
            // EAGAIN stands for a read that ran out of time, after which the connection is
            // expected to stay usable.
            if (Data == "late") throw SocketException("Nothing came", EAGAIN);
            if (Data == "broken") throw EError("The last words of a server");
            size_t count = std::min(buffer.size(), Data.size());
            std::memcpy(buffer.data(), Data.data(), count);
            Data.erase(0, count);
            return count;
        }
        size_t Write(TByteView bytes) override {
            Data += AsText(bytes);
            return bytes.size();
        }
        bool WaitForData(int) override { return !Data.empty(); }
        int GetTimeout() const override { return Timeout; }
        void SetTimeout(int seconds) override { Timeout = seconds; }
    };
    std::unique_ptr<TIOConnection> Connect(const TIOTarget& target, THxCancellationToken& token) override {
        if (target.Hostname == "bad") throw SocketException("no such host");
        // Waits on the token for the whole timeout, given in seconds and turned into milliseconds,
        // unless someone cancels it.
        if (target.Hostname == "silent") token.Wait(target.ConnectionTimeout * 1000);
        return std::make_unique<TConnection>(Alive);
    }
    int Alive = 0;
};

// A web connection over a script of reads.
struct TScriptedWeb : TQVWebHandler {
    // Taking from the back makes removing a finished piece cheap, so tests list their input in
    // reverse.
    std::vector<std::string> Reads;  // the next one last
    std::vector<size_t> Writes;
    std::string Written;

    bool GetIsConnected() const override { return true; }
    void RaiseLastError() override { throw SocketException("ended"); }
    bool WaitForData(int) override { return BufferedCount() > 0 || !Reads.empty(); }
    void InternalWrite(TByteView bytes) override {
        Writes.push_back(bytes.size());
        Written += AsText(bytes);
    }
    size_t InternalRead(std::span<uint8_t> buffer) override {
        // An empty script reads as the end of the connection.
        if (Reads.empty()) return 0;
        // A read never goes past the end of a piece, so the pieces act like separate arrivals from
        // the network.
        std::string piece = Reads.back().substr(0, buffer.size());
        Reads.back().erase(0, piece.size());
        if (Reads.back().empty()) Reads.pop_back();
        std::memcpy(buffer.data(), piece.data(), piece.size());
        return piece.size();
    }
};

}  // namespace

TEST(VioHandler, IsATransport) {
    auto handler = std::make_shared<TEchoHandler>();
    TQVVioHandler vio({.Hostname = "host", .Port = 1}, handler);
    EXPECT_FALSE(vio.GetConnected());
    vio.SetTimeout(20);
    vio.Connect();
    EXPECT_EQ(vio.GetTimeout(), 20);
    EXPECT_EQ(vio.Write(AsBytes("abcdef")), 6u);
    uint8_t buffer[4];
    // Four of the six bytes fit the buffer, which leaves two for the next read.
    EXPECT_EQ(vio.Read(buffer), 4u);
    EXPECT_TRUE(vio.WaitForData(0));  // the rest is in the transport's own buffer
    EXPECT_EQ(vio.Read(buffer), 2u);
    EXPECT_FALSE(vio.GetConnected());  // the echo had no more
    EXPECT_THROW(vio.BeginRead(buffer, [] {}), EError);
    vio.Connect();
    // One, not two: the connection from the first Connect() has been released.
    EXPECT_EQ(handler->Alive, 1);
    vio.Close();
    EXPECT_FALSE(vio.GetConnected());
    TQVVioHandler bad({.Hostname = "bad", .Port = 1}, handler);
    EXPECT_THROW(bad.Connect(), SocketException);
    EXPECT_FALSE(bad.GetConnected());
}

TEST(VioHandler, TellsWhyAReadFailed) {
    TQVVioHandler vio({.Hostname = "host"}, std::make_shared<TEchoHandler>());
    uint8_t buffer[100];
    vio.Connect();
    vio.Write(AsBytes("late"));
    // Both failures return 0, so the caller has to ask for the reason. A timeout leaves the
    // connection open, while any other error, as in the second half, closes it.
    EXPECT_EQ(vio.ReadNoWait(buffer), 0u);
    EXPECT_EQ(vio.GetLastError(), EAGAIN);
    EXPECT_TRUE(vio.GetConnected());
    // A new connection starts with empty data, so "late" doesn't stand in front of "broken".
    vio.Connect();
    vio.Write(AsBytes("broken"));
    EXPECT_EQ(vio.ReadNoWait(buffer), 0u);
    EXPECT_EQ(vio.GetLastErrorMessage(), "The last words of a server");
    EXPECT_FALSE(vio.GetConnected());
}

TEST(VioHandler, CloseEndsAConnectInProgress) {
    TQVVioHandler vio({.Hostname = "silent"}, std::make_shared<TEchoHandler>());
    // A minute is far longer than the 50 ms before Close(), so the expected exception can only
    // come from the cancellation.
    vio.SetConnectionTimeout(60);
    std::thread closer([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        vio.Close();
    });
    EXPECT_THROW(vio.Connect(), OperationCanceledException);
    closer.join();
    EXPECT_FALSE(vio.GetConnected());
}

TEST(WebHandler, CombinesSmallWrites) {
    TScriptedWeb web;
    TBytes bytes(10000, 'x');
    web.StartBuffering();
    web.Write(bytes);
    web.Write(bytes);
    web.WriteLine("é");
    web.FlushBuffer();
    web.StartBuffering();
    web.Write(TBytes(20000, 'y'));
    web.Write(bytes);
    web.Write(TBytes(30000, 'z'));
    // Two writes of 10000 fill one block of 16384 and leave 3616, to which the flush adds "é" in
    // two bytes and the line end in two. After that, 20000 meet an empty buffer and go out whole.
    // Then 10000 wait, 30000 follow, and the 40000 leave as 16384 and 23616.
    EXPECT_EQ(web.Writes, (std::vector<size_t>{16384, 3616 + 4, 20000, 16384, 23616}));
    EXPECT_EQ(web.Written.substr(20000, 4), "é\r\n");
}

TEST(WebHandler, ReadsLinesHoweverTheyArrive) {
    TScriptedWeb web;
    // To be read from the last to the first. The line end after "still" is split between two
    // pieces, and the lone "\r" after "two" belongs to its line.
    web.Reads = {"body" + std::string(40000, 'b'), "\n\r\n", "two\rstill\r", "GET /\r\n"};
    EXPECT_EQ(web.ReadLine(), "GET /");
    EXPECT_EQ(web.ReadLine(), "two\rstill");
    EXPECT_EQ(web.ReadLine(), "");
    uint8_t buffer[5000];
    // ReadLine() may have fetched more than its line, so Read() has to begin with what is left in
    // the buffer.
    EXPECT_EQ(web.Read({buffer, 4}), 4u);
    EXPECT_EQ(AsText({buffer, 4}), "body");
    size_t total = 0;
    while (size_t count = web.Read(buffer)) total += count;
    EXPECT_EQ(total, 40000u);
    // The script is used up, so the line can't be completed.
    EXPECT_THROW(web.ReadLine(), SocketException);

    // 200 pieces of 32768 are 6553600 bytes without a line end; ReadLine() has to throw rather
    // than return them as a line.
    web.Reads.assign(200, std::string(32768, 'l'));
    EXPECT_THROW(web.ReadLine(), EError);
}

TEST(TcpServer, HandsCallersOver) {
    std::atomic<int> accepted = 0;
    TEvent stopped;
    THxTCPServerThread::TEvents events;
    // The handler owns the caller, so the connection closes when it returns or throws.
    events.OnAccept = [&](std::unique_ptr<TQVVioTcp> caller) {
        ++accepted;
        caller->Write(AsBytes("hi"));
        // It fails after its answer has gone out, so the client still gets its two bytes; the
        // error is reported once, and the server goes on.
        if (accepted == 1) throw EError("first one fails");
    };
    std::atomic<int> errors = 0;
    events.OnError = [&](std::exception_ptr) { ++errors; };
    events.OnStop = [&] { stopped.Set(); };
    // The third connection reaches the maximum, which stops the server and raises OnStop without
    // any call from here.
    THxTCPServerThread server(events, {.BindAddress = "127.0.0.1", .MaxConnections = 3});
    server.SignalStart();
    for (int i = 0; i < 3; ++i) {
        TQVVioTcp vio;
        vio.SetHost("127.0.0.1");
        vio.SetPort(server.Listener().GetLocalPort());
        vio.Connect();
        uint8_t buffer[2];
        EXPECT_EQ(vio.Read(buffer), 2u);
    }
    EXPECT_TRUE(stopped.WaitFor(5000));
    EXPECT_EQ(server.ConnectionCount(), 3);
    EXPECT_EQ(errors, 1);

    // One that was never started, and one that waits, end all the same.
    THxTCPServerThread idle({}, {.BindAddress = "127.0.0.1"});
    THxTCPServerThread waiting({}, {.BindAddress = "127.0.0.1"});
    waiting.SignalStart();
    // Gives the started thread time to reach its wait, so that the destructor meets it there.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
}

TEST(TcpServer, RestsWhenItCannotAccept) {
    std::atomic<int> errors = 0;
    THxTCPServerThread::TEvents events;
    events.OnError = [&](std::exception_ptr) { ++errors; };
    THxTCPServerThread server(events, {.BindAddress = "127.0.0.1"});
    TQVVioTcp caller(TProxyOptions(), "", "127.0.0.1", server.Listener().GetLocalPort(), ivIPv4);
    // The connection has to be made before the limit falls, since afterwards this process can't
    // open a socket either. It waits in the listener's queue, so each attempt to accept finds a
    // caller.
    caller.Connect();
    // No descriptor is left in this process.
    rlimit before{};
    getrlimit(RLIMIT_NOFILE, &before);
    // With a limit of 3 only descriptors 0 to 2 may be given out, so accepting fails, while those
    // already open go on working. The hard limit stays as it was, or the old value could not be
    // restored.
    rlimit none{3, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    server.SignalStart();
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
    setrlimit(RLIMIT_NOFILE, &before);
    EXPECT_GE(errors, 1);
    // A loop without a rest would report far more than four errors in 250 ms.
    EXPECT_LE(errors, 4);
}

TEST(Logger, CallsItsHandlers) {
    THxLogger logger;
    logger.Log1("nobody listens");
    std::string seen;
    logger.OnLog2 = [&](std::string_view text) { seen += text; };
    logger.OnLogException = [&](std::string_view text, std::exception_ptr error) {
        seen += text;
        seen += error ? "!" : ".";
    };
    logger.Log1("a");
    logger.Log2("b");
    logger.LogException("c", nullptr);
    logger.LogException("d", std::make_exception_ptr(EError("why")));
    // "a" is missing, because OnLog1 has no handler. "b" comes from Log2, "c." from the null
    // exception, and "d", a line end, "why" and "!" from the real one.
    EXPECT_EQ(seen, "bc.d\r\nwhy!");
}

TEST(Logger, AppendsWholeLines) {
    auto before = std::filesystem::current_path();
    std::filesystem::path folder = CreateTempFolder();
    // The log goes to the current directory, so the test moves to a folder of its own. The threads
    // are joined before it moves back, or late lines would land elsewhere.
    std::filesystem::current_path(folder);
    std::vector<std::thread> threads;
    for (const char* text : {"one", "two", "three"})
        threads.emplace_back([text] {
            for (int i = 0; i < 50; ++i) WriteToLogFile(text);
        });
    for (auto& thread : threads) thread.join();
    std::filesystem::current_path(before);

    std::ifstream file(folder / "log.log");
    int lines = 0;
    // getline takes off "\n" but leaves "\r", which the pattern therefore expects. Lines of two
    // threads that ran into each other would not match it.
    for (std::string line; std::getline(file, line); ++lines)
        EXPECT_TRUE(std::regex_match(line, std::regex("\\d{4}-\\d\\d-\\d\\d \\d\\d:\\d\\d:\\d\\d\t(one|two|three)\r")))
            << line;
    // Three threads with 50 lines each; a smaller number would mean that one overwrote another's.
    EXPECT_EQ(lines, 150);
    std::filesystem::remove_all(folder);
}
