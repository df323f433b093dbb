#include "transport/Pipe.h"

#include <algorithm>

#include "base/Text.h"

namespace lumaris {

namespace {

// Raises what the other side gave as the reason of its end, once.
void RaiseOnce(std::exception_ptr& error) {
    if (error) std::rethrow_exception(std::exchange(error, nullptr));
}

}  // namespace

THxPipe::THxPipe(const THxPipeOptions& options)
    : segmentSize_(options.MinimumSegmentSize),
      pauseThreshold_(options.PauseWriterThreshold == -1 ? int64_t(segmentSize_) * 64 : options.PauseWriterThreshold),
      resumeThreshold_(options.ResumeWriterThreshold == -1 ? int64_t(segmentSize_) * 16
                                                           : options.ResumeWriterThreshold) {
    reader_.Waits = true;
}

void THxPipe::Reset() {
    std::lock_guard guard(lock_);
    if (!reader_.IsCompleted || !writer_.IsCompleted)
        throw InvalidOperationException("Both reader and writer has to be completed to be able to reset the pipe");
    reader_ = {};
    writer_ = {};
    reader_.Waits = true;
    reading_ = NotReading;
    isWriting_ = false;
    flushed_ = examined_ = 0;
}

// Frees the segments in front of `end`; all for null.
void THxPipe::FreeSegments(const THxBufferSegment* end) {
    while (head_ && head_ != end) delete std::exchange(head_, head_->Next());
    if (head_) return;
    writingHead_ = nullptr;
    tail_ = {};
    headIndex_ = unflushed_ = 0;
}

void THxPipe::Await(TSide& side, int milliseconds, THxCancellationToken* token, const char* timedOut) {
    // The token calls back with no lock of the pipe's held, and must be called in the same way.
    struct TRegistration {
        THxCancellationToken* Token;
        int Number;
        ~TRegistration() {
            if (Token) Token->Unregister(Number);
        }
    } registration{token, token ? token->Register([&] { Cancel(side); }) : 0};

    TGuard guard(lock_);
    auto isReady = [&] { return !side.Waits || side.IsCanceled; };
    TDeadline deadline = TDeadline::After(milliseconds);
    if (deadline.Never()) changed_.wait(guard, isReady);
    else if (!changed_.wait_until(guard, deadline.End(), isReady))
        throw OperationCanceledException(Format(timedOut, milliseconds));
    guard.unlock();
    if (token) token->ThrowIfCancellationRequested();
}

void THxPipe::Release(TSide& side, TGuard& guard) {
    auto callback = std::exchange(side.OnReady, nullptr);
    changed_.notify_all();
    guard.unlock();
    if (callback) callback();
}

void THxPipe::Cancel(TSide& side) {
    TGuard guard(lock_);
    side.IsCanceled = true;
    Release(side, guard);
}

void THxPipe::Complete(TSide& side, TSide& other, std::exception_ptr error) {
    TGuard guard(lock_);
    if (&side == &writer_) Commit();
    else reading_ = NotReading;
    side.IsCompleted = true;
    other.Waits = false;
    if (other.IsCompleted) FreeSegments(nullptr);
    auto callback = std::exchange(other.OnOtherCompleted, nullptr);
    if (!callback) side.Error = error;
    Release(other, guard);
    if (callback) callback(error);
}

void THxPipe::SetOnReady(TSide& side, std::function<void()> callback) {
    TGuard guard(lock_);
    side.OnReady = std::move(callback);
    if (!side.Waits || side.IsCanceled) Release(side, guard);
}

void THxPipe::SetOnOtherCompleted(TSide& side, TSide& other, std::function<void(std::exception_ptr)> callback) {
    if (!callback) throw ArgumentException("Event");
    TGuard guard(lock_);
    if (!other.IsCompleted) {
        side.OnOtherCompleted = std::move(callback);
        return;
    }
    guard.unlock();
    callback(nullptr);
}

// Memory behind what is written. REQUIRES: the lock, as for all below.
std::span<uint8_t> THxPipe::Reserve(size_t size) {
    if (writer_.IsCompleted) throw InvalidOperationException("Writing is not allowed after writer was completed");
    isWriting_ = true;
    if (writingHead_ && writingHead_->WritableMemory().size() >= std::max<size_t>(size, 1))
        return writingHead_->WritableMemory();

    auto segment = std::make_unique<THxBufferSegment>(std::max(size, segmentSize_), flushed_ + unflushed_);
    if (writingHead_) writingHead_->SetNext(segment.get());
    else head_ = segment.get(), headIndex_ = 0, tail_ = {head_, 0};
    writingHead_ = segment.release();
    return writingHead_->WritableMemory();
}

void THxPipe::Extend(size_t count) {
    if (!isWriting_ || count > writingHead_->WritableMemory().size()) throw ArgumentException("Count");
    writingHead_->SetEnd(writingHead_->End() + count);
    unflushed_ += count;
}

// Lets the reader see what was written. False when there is nothing new.
bool THxPipe::Commit() {
    isWriting_ = false;
    if (unflushed_ == 0) return false;
    auto before = int64_t(flushed_ - examined_);
    flushed_ += std::exchange(unflushed_, 0);
    tail_ = {writingHead_, writingHead_->End()};
    if (pauseThreshold_ > 0 && before < pauseThreshold_ && int64_t(flushed_ - examined_) >= pauseThreshold_ &&
        !reader_.IsCompleted)
        writer_.Waits = true;
    reader_.Waits = false;
    return true;
}

THxReadResult THxPipe::TakeResult() {
    if (reading_ == Reading) throw InvalidOperationException("Reading is already in progress");
    RaiseOnce(writer_.Error);
    THxReadResult result{std::exchange(reader_.IsCanceled, false), writer_.IsCompleted, {}};
    if (head_) result.Buffer = {{head_, headIndex_}, tail_};
    reading_ = result.IsCanceled ? Tentative : Reading;
    return result;
}

namespace {

void CheckReader(bool isCompleted) {
    if (isCompleted) throw InvalidOperationException("Reading is not allowed after reader was completed");
}

}  // namespace

bool THxPipeReader::TryRead(THxReadResult& result) {
    std::lock_guard guard(pipe_.lock_);
    CheckReader(pipe_.reader_.IsCompleted);
    if (pipe_.reader_.Waits && !pipe_.reader_.IsCanceled) return false;
    result = pipe_.TakeResult();
    return true;
}

THxReadResult THxPipeReader::Read(int milliseconds, THxCancellationToken* token) {
    THxReadResult result;
    if (token) token->ThrowIfCancellationRequested();
    while (!TryRead(result))
        pipe_.Await(pipe_.reader_, milliseconds, token, "The reading timed out after %d milliseconds");
    return result;
}

void THxPipeReader::AdvanceTo(THxSequencePosition consumed, THxSequencePosition examined) {
    THxPipe& pipe = pipe_;
    THxPipe::TGuard guard(pipe.lock_);
    CheckReader(pipe.reader_.IsCompleted);
    if (pipe.reading_ == THxPipe::NotReading) throw InvalidOperationException("No reading operation to complete");
    bool resume = false;
    if (consumed.Segment) {
        if (!pipe.head_ || consumed.Offset() < pipe.head_->RunningIndex() + pipe.headIndex_)
            throw InvalidOperationException("The PipeReader has already advanced past the provided position");
        uint64_t examinedOffset = examined.Segment ? examined.Offset() : consumed.Offset();
        if (examinedOffset < consumed.Offset()) {
            throw InvalidOperationException(
                "The examined position must be greater than or equal to the consumed position");
        }
        if (examinedOffset < pipe.examined_ || examinedOffset > pipe.flushed_) {
            throw InvalidOperationException(
                "The examined position cannot be less than the previously examined position");
        }
        auto before = int64_t(pipe.flushed_ - std::exchange(pipe.examined_, examinedOffset));
        resume = before >= pipe.resumeThreshold_ && int64_t(pipe.flushed_ - examinedOffset) < pipe.resumeThreshold_;

        // A segment that is read to its end goes, unless more is being written to it.
        const THxBufferSegment* head = consumed.Segment;
        pipe.headIndex_ = consumed.Index;
        bool isWritten = head == pipe.writingHead_ && (pipe.isWriting_ || pipe.unflushed_ > 0);
        if (consumed.Index == head->End() && !isWritten) {
            if (pipe.tail_.Segment == head) pipe.tail_ = {head->Next(), 0};
            head = head->Next();
            pipe.headIndex_ = 0;
        }
        pipe.FreeSegments(head);
    }
    if (pipe.examined_ == pipe.flushed_ && !pipe.writer_.IsCompleted) pipe.reader_.Waits = true;
    pipe.reading_ = THxPipe::NotReading;
    if (resume && std::exchange(pipe.writer_.Waits, false)) pipe.Release(pipe.writer_, guard);
}

void THxPipeReader::CancelPendingRead() { pipe_.Cancel(pipe_.reader_); }
void THxPipeReader::Complete(std::exception_ptr error) { pipe_.Complete(pipe_.reader_, pipe_.writer_, error); }
void THxPipeReader::OnReady(std::function<void()> callback) { pipe_.SetOnReady(pipe_.reader_, std::move(callback)); }
void THxPipeReader::OnWriterCompleted(std::function<void(std::exception_ptr)> callback) {
    pipe_.SetOnOtherCompleted(pipe_.reader_, pipe_.writer_, std::move(callback));
}

std::span<uint8_t> THxPipeWriter::GetMemory(size_t sizeHint) {
    std::lock_guard guard(pipe_.lock_);
    return pipe_.Reserve(sizeHint);
}

void THxPipeWriter::Advance(size_t count) {
    std::lock_guard guard(pipe_.lock_);
    pipe_.Extend(count);
}

void THxPipeWriter::Append(TByteView bytes) {
    while (!bytes.empty()) {
        std::span<uint8_t> memory = GetMemory();
        size_t count = std::min(memory.size(), bytes.size());
        std::copy_n(bytes.begin(), count, memory.begin());
        Advance(count);
        bytes = bytes.subspan(count);
    }
}

THxFlushResult THxPipeWriter::Flush(int milliseconds, THxCancellationToken* token) {
    THxPipe::TGuard guard(pipe_.lock_);
    if (pipe_.Commit()) pipe_.Release(pipe_.reader_, guard);
    else guard.unlock();
    if (token) token->ThrowIfCancellationRequested();
    pipe_.Await(pipe_.writer_, milliseconds, token, "The writing timed out after %d milliseconds");

    guard.lock();
    RaiseOnce(pipe_.reader_.Error);
    return {std::exchange(pipe_.writer_.IsCanceled, false), pipe_.reader_.IsCompleted};
}

THxFlushResult THxPipeWriter::Write(TByteView bytes, int milliseconds, THxCancellationToken* token) {
    Append(bytes);
    return Flush(milliseconds, token);
}

void THxPipeWriter::CancelPendingFlush() { pipe_.Cancel(pipe_.writer_); }
void THxPipeWriter::Complete(std::exception_ptr error) { pipe_.Complete(pipe_.writer_, pipe_.reader_, error); }
void THxPipeWriter::OnReady(std::function<void()> callback) { pipe_.SetOnReady(pipe_.writer_, std::move(callback)); }
void THxPipeWriter::OnReaderCompleted(std::function<void(std::exception_ptr)> callback) {
    pipe_.SetOnOtherCompleted(pipe_.writer_, pipe_.reader_, std::move(callback));
}

}  // namespace lumaris
