// Pipes, sequences, and the threads that run calls.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "../base/Raised.h"
#include "transport/EventProcessor.h"
#include "transport/Pipe.h"

using namespace lumaris;

namespace {

std::string TextOf(const THxReadOnlySequence& sequence) { return std::string(AsText(sequence.ToArray())); }

}  // namespace

TEST(Sequence, SpansSegments) {
    THxBufferSegment first(1), second(1), third(1);
    std::ranges::copy(std::string("0123456789"), first.WritableMemory().begin());
    first.SetEnd(10);
    std::ranges::copy(std::string("abcde"), second.WritableMemory().begin());
    second.SetEnd(5);
    std::ranges::copy(std::string("XYZ"), third.WritableMemory().begin());
    third.SetEnd(3);
    second.SetNext(&third);
    first.SetNext(&second);

    THxReadOnlySequence all({&first, 0}, {&third, 2});
    EXPECT_EQ(all.Length(), 17u);
    EXPECT_EQ(TextOf(all), "0123456789abcdeXY");
    EXPECT_EQ(all.GetPosition(10), (THxSequencePosition{&second, 0}));
    EXPECT_EQ(all.Slice(0, 10).End(), (THxSequencePosition{&first, 10}));
    EXPECT_EQ(TextOf(all.Slice(8, 5)), "89abc");
    EXPECT_EQ(TextOf(all.Slice(*all.PositionOf('e'))), "eXY");
    EXPECT_FALSE(all.PositionOf('Z'));
    EXPECT_THROW(all.GetPosition(18), ArgumentException);
    EXPECT_THROW(all.Slice(1, -1), ArgumentException);
    EXPECT_THROW(all.Slice(5).Slice(all.Start()), ArgumentException);

    THxReadOnlyStream stream(all);
    uint8_t buffer[100];
    EXPECT_EQ(stream.Seek(12, THxReadOnlyStream::FromBeginning), 12u);
    EXPECT_EQ(stream.Read({buffer, 2}), 2u);
    EXPECT_EQ(stream.Read(buffer), 3u);
    EXPECT_EQ(AsText({buffer, 3}), "eXY");
    EXPECT_EQ(stream.Read(buffer), 0u);
    EXPECT_EQ(stream.Seek(0, THxReadOnlyStream::FromEnd), 17u);
    EXPECT_EQ(ErrorOf([&] { stream.Seek(1, THxReadOnlyStream::FromEnd); }), "Position can not be more than Size");
}

TEST(Pipe, ReadsWhatWasFlushed) {
    THxPipe pipe;
    THxReadResult result;
    EXPECT_EQ(pipe.Writer.GetMemory().size(), 4096u);
    EXPECT_EQ(pipe.Writer.GetMemory(5000).size(), 16384u);
    pipe.Writer.Append(AsBytes("one two"));
    EXPECT_FALSE(pipe.Reader.TryRead(result));
    pipe.Writer.Flush();
    ASSERT_TRUE(pipe.Reader.TryRead(result));
    EXPECT_EQ(TextOf(result.Buffer), "one two");
    EXPECT_EQ(ErrorOf([&] { pipe.Reader.Read(); }), "Reading is already in progress");
    pipe.Reader.AdvanceTo(result.Buffer.GetPosition(4), result.Buffer.End());
    EXPECT_FALSE(pipe.Reader.TryRead(result));  // all was examined
    EXPECT_EQ(ErrorOf([&] { pipe.Reader.Read(1); }), "The reading timed out after 1 milliseconds");
    pipe.Writer.Write(AsBytes(" three"));
    result = pipe.Reader.Read();
    EXPECT_EQ(TextOf(result.Buffer), "two three");
    EXPECT_EQ(ErrorOf([&] { pipe.Reader.AdvanceTo(result.Buffer.Start()); }),
              "The examined position cannot be less than the previously examined position");
    pipe.Reader.AdvanceTo(result.Buffer.End());
    EXPECT_EQ(ErrorOf([&] { pipe.Reader.AdvanceTo({}); }), "No reading operation to complete");

    pipe.Writer.Complete(std::make_exception_ptr(EError("broken")));
    EXPECT_EQ(ErrorOf([&] { pipe.Reader.Read(); }), "broken");
    EXPECT_TRUE(pipe.Reader.Read().IsCompleted);
    EXPECT_EQ(ErrorOf([&] { pipe.Writer.GetMemory(); }), "Writing is not allowed after writer was completed");
    EXPECT_THROW(pipe.Reset(), InvalidOperationException);
    pipe.Reader.Complete();
    pipe.Reset();
    pipe.Writer.Write(AsBytes("again"));
    EXPECT_EQ(TextOf(pipe.Reader.Read().Buffer), "again");
}

TEST(Pipe, HoldsTheWriterBackAndLetsGo) {
    THxPipe pipe;
    int resumed = 0;
    pipe.Writer.Append(TBytes(262144));
    EXPECT_THROW(pipe.Writer.Flush(1), OperationCanceledException);
    pipe.Writer.OnReady([&] { ++resumed; });
    THxReadResult result = pipe.Reader.Read();
    pipe.Reader.AdvanceTo(result.Buffer.GetPosition(262144 - 65536));
    EXPECT_EQ(resumed, 0);
    result = pipe.Reader.Read();
    pipe.Reader.AdvanceTo(result.Buffer.GetPosition(1));
    EXPECT_EQ(resumed, 1);
    EXPECT_FALSE(pipe.Writer.Flush(0).IsCompleted);

    std::exception_ptr reason;
    pipe.Writer.OnReaderCompleted([&](std::exception_ptr error) { reason = error; });
    pipe.Reader.Complete(std::make_exception_ptr(EError("enough")));
    EXPECT_TRUE(reason);
    EXPECT_TRUE(pipe.Writer.Write(TBytes(1000000)).IsCompleted);
}

TEST(Pipe, CarriesAStreamBetweenThreads) {
    THxDuplexPipe pipes({.MinimumSegmentSize = 4096, .PauseWriterThreshold = 10000, .ResumeWriterThreshold = 5000});
    constexpr size_t total = 3000000;
    std::thread writer([&] {
        auto& output = pipes.Here().Output;
        uint8_t next = 0;
        for (size_t sent = 0; sent < total;) {
            TBytes piece(std::min<size_t>(1 + sent % 7001, total - sent));
            for (uint8_t& byte : piece) byte = next++;
            output.Write(piece);
            sent += piece.size();
        }
        output.Complete();
    });
    auto& input = pipes.There().Input;
    size_t received = 0, wrong = 0;
    while (true) {
        THxReadResult result = input.Read();
        // Take most of it, and look at all.
        size_t count = result.IsCompleted ? result.Buffer.Length() : result.Buffer.Length() * 3 / 4;
        for (uint8_t byte : result.Buffer.Slice(0, int64_t(count)).ToArray()) wrong += byte != uint8_t(received++);
        if (result.IsCompleted) break;
        input.AdvanceTo(result.Buffer.GetPosition(int64_t(count)), result.Buffer.End());
    }
    writer.join();
    EXPECT_EQ(received, total);
    EXPECT_EQ(wrong, 0u);
}

TEST(Pipe, WaitsCanBeCancelled) {
    THxPipe pipe;
    std::thread canceller([&] { pipe.Reader.CancelPendingRead(); });
    EXPECT_TRUE(pipe.Reader.Read().IsCanceled);
    canceller.join();
    THxCancellationToken token;
    canceller = std::thread([&] { token.Cancel(); });
    EXPECT_THROW(pipe.Reader.Read(-1, &token), OperationCanceledException);
    canceller.join();
}

TEST(EventProcessor, RunsCallsInTurn) {
    int owner = 0;
    std::string order;
    TEvent started, go;
    PostAsyncEvent(&owner, 0, [&] {
        started.Set();
        go.WaitFor();
        throw EError("no harm");
    });
    started.WaitFor();
    for (char c : {'a', 'b'}) PostAsyncEvent(&owner, 1, [&, c] { order += c; });
    PostAsyncEvent(&owner, 0, [&] { order += 'c'; });
    PostAsyncEvent(&order, 1, [&] { order += 'd'; });
    go.Set();
    TEventCalls calls;
    calls.Call(ecSynchronous, 1, [&] { calls.Call(ecSynchronous, 1, [&] { order += 'e'; }); });
    EXPECT_EQ(order, "acde");
    EXPECT_THROW(calls.Call(ecSynchronous, 1, [] { throw ArgumentException("raised"); }), ArgumentException);

    // What is removed doesn't run, and what runs has ended.
    std::atomic<int> runs = 0;
    started.Reset();
    PostAsyncEvent(&owner, 0, [&] {
        started.Set();
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        RemoveAsyncEvents(&owner);
        ++runs;
    });
    PostAsyncEvent(&owner, 0, [&] { runs += 100; });
    started.WaitFor();
    RemoveAsyncEvents(&owner);
    EXPECT_EQ(runs, 1);
}

// On the thread of the calls, where an object's own thread waits for one of them.
TEST(EventProcessor, EndedCallsHoldUpNobody) {
    TEventCalls calls, others;
    std::atomic<int> runs = 0;
    others.Call(ecSynchronous, 0, [&] {
        std::thread waiting([&] {
            for (int i = 0; i < 100; ++i) calls.Call(ecSynchronous, 0, [&] { ++runs; });
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        calls.End();
        waiting.join();
    });
    calls.Call(ecDirectly, 0, [&] { ++runs; });
    EXPECT_EQ(runs, 0);
}

TEST(EventProcessor, Timer) {
    std::atomic<int> calls = 0;
    TEvent third;
    THxIntervalProcessor* timer = nullptr;
    THxIntervalProcessor stopped(
        [&] {
            if (++calls != 3) return;
            timer->SetInterval(0);
            third.Set();
        },
        0);
    timer = &stopped;
    timer->SetInterval(1);
    third.WaitFor();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(calls, 3);
}
