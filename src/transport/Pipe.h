// A pipe inside of the process, between one thread that writes and one that reads.
//
//   auto memory = pipe.Writer.GetMemory(100);      // fill it, then
//   pipe.Writer.Advance(count);
//   pipe.Writer.Flush();
//
//   THxReadResult result = pipe.Reader.Read();     // all that was flushed
//   pipe.Reader.AdvanceTo(consumed, examined);     // positions in result.Buffer
//
// What wasn't consumed comes again with the next read; a read waits until there is more than
// was examined. A writer waits while too much hasn't been examined. Misuse raises
// InvalidOperationException.
#pragma once

#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>

#include "base/Cancellation.h"
#include "transport/Sequence.h"

namespace lumaris {

struct THxPipeOptions {
    size_t MinimumSegmentSize = 4096;
    int64_t PauseWriterThreshold = -1;   // bytes; -1: 64 segments, 0: the writer never waits
    int64_t ResumeWriterThreshold = -1;  // -1: 16 segments
};

struct THxReadResult {
    bool IsCanceled = false;
    bool IsCompleted = false;  // the writer has ended: nothing follows
    THxReadOnlySequence Buffer;
};
struct THxFlushResult {
    bool IsCanceled = false;
    bool IsCompleted = false;  // the reader has ended: nobody wants more
};

class THxPipe;

class THxPipeReader {
public:
    // False when a read would have to wait.
    bool TryRead(THxReadResult& result);
    // Waits at most so many milliseconds (-1: no limit), then OperationCanceledException.
    THxReadResult Read(int milliseconds = -1, THxCancellationToken* token = nullptr);
    void AdvanceTo(THxSequencePosition consumed) { AdvanceTo(consumed, consumed); }
    void AdvanceTo(THxSequencePosition consumed, THxSequencePosition examined);
    void CancelPendingRead();  // the read that waits, or the next one, returns at once
    // The other side's next call raises the error, unless it asked to be told.
    void Complete(std::exception_ptr error = nullptr);

    // Called once: when a read needn't wait any more, or when the writer has ended.
    void OnReady(std::function<void()> callback);
    void OnWriterCompleted(std::function<void(std::exception_ptr)> callback);

private:
    friend class THxPipe;
    explicit THxPipeReader(THxPipe& pipe) : pipe_(pipe) {}
    THxPipe& pipe_;
};

class THxPipeWriter {
public:
    // At least so many bytes, and at least one.
    std::span<uint8_t> GetMemory(size_t sizeHint = 0);
    void Advance(size_t count);
    THxFlushResult Flush(int milliseconds = -1, THxCancellationToken* token = nullptr);
    THxFlushResult Write(TByteView bytes, int milliseconds = -1, THxCancellationToken* token = nullptr);
    void Append(TByteView bytes);  // writes without a flush
    void CancelPendingFlush();
    void Complete(std::exception_ptr error = nullptr);

    void OnReady(std::function<void()> callback);
    void OnReaderCompleted(std::function<void(std::exception_ptr)> callback);

private:
    friend class THxPipe;
    explicit THxPipeWriter(THxPipe& pipe) : pipe_(pipe) {}
    THxPipe& pipe_;
};

class THxPipe {
public:
    explicit THxPipe(const THxPipeOptions& options = {});
    ~THxPipe() { FreeSegments(nullptr); }
    THxPipe(const THxPipe&) = delete;
    THxPipe& operator=(const THxPipe&) = delete;

    THxPipeReader Reader{*this};
    THxPipeWriter Writer{*this};

    // A new pipe again. REQUIRES: both sides have completed.
    void Reset();

private:
    friend THxPipeReader;
    friend THxPipeWriter;

    // What both sides have, each guarded by lock_.
    struct TSide {
        bool Waits = false;  // there is nothing to read, or too much is written
        bool IsCanceled = false;
        bool IsCompleted = false;
        std::exception_ptr Error;                                  // of its completion, until it is raised
        std::function<void()> OnReady;                             // when it needn't wait any more
        std::function<void(std::exception_ptr)> OnOtherCompleted;  // when the other side has ended
    };

    using TGuard = std::unique_lock<std::mutex>;
    void Await(TSide& side, int milliseconds, THxCancellationToken* token, const char* timedOut);
    void Release(TSide& side, TGuard& guard);  // gives the lock back
    void Cancel(TSide& side);
    void Complete(TSide& side, TSide& other, std::exception_ptr error);
    void SetOnReady(TSide& side, std::function<void()> callback);
    void SetOnOtherCompleted(TSide& side, TSide& other, std::function<void(std::exception_ptr)> callback);

    THxReadResult TakeResult();
    bool Commit();
    std::span<uint8_t> Reserve(size_t size);
    void Extend(size_t count);
    void FreeSegments(const THxBufferSegment* end);

    const size_t segmentSize_;
    const int64_t pauseThreshold_, resumeThreshold_;

    std::mutex lock_;
    std::condition_variable changed_;
    TSide reader_, writer_;
    // A result was taken and not given back. One that only told of a cancellation may be
    // followed by another.
    enum { NotReading, Tentative, Reading } reading_ = NotReading;
    bool isWriting_ = false;  // somebody has memory of the last segment

    // The chain begins with the segment that holds the next byte to read and ends with the one
    // that is written to. Offsets count from the pipe's first byte.
    THxBufferSegment* head_ = nullptr;
    THxBufferSegment* writingHead_ = nullptr;
    size_t headIndex_ = 0;
    THxSequencePosition tail_;  // the end of what was flushed
    size_t unflushed_ = 0;
    uint64_t flushed_ = 0;   // offset of the tail
    uint64_t examined_ = 0;  // offset up to which the reader has looked
};

// Two pipes, one for each direction. What one end writes the other end reads.
struct THxDuplexPipe {
    explicit THxDuplexPipe(const THxPipeOptions& options = {}) : first_(options), second_(options) {}

    struct TEnd {
        THxPipeReader& Input;
        THxPipeWriter& Output;
    };
    TEnd Here() { return {first_.Reader, second_.Writer}; }
    TEnd There() { return {second_.Reader, first_.Writer}; }

private:
    THxPipe first_, second_;
};

}  // namespace lumaris
