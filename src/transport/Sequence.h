// Bytes in a chain of segments: what travels through a pipe, read without copying.
//
// Segments belong to the pipe (or to whoever made them); a sequence and its positions only
// point into them.
#pragma once

#include <memory>
#include <optional>

#include "base/Bytes.h"

namespace lumaris {

// Blocks of memory that are used again: 64 of each of the sizes 4096, 16384, 32768 and 65536.
// Any thread may call.
struct TMemoryBlock {
    std::unique_ptr<uint8_t[]> Data;
    size_t Size = 0;
};
class THxMemoryPool {
public:
    static TMemoryBlock Rent(size_t size);  // the next of these sizes, or a larger one as it is
    static void Return(TMemoryBlock block);
};

class THxBufferSegment {
public:
    explicit THxBufferSegment(size_t size, uint64_t runningIndex = 0)
        : block_(THxMemoryPool::Rent(size)), runningIndex_(runningIndex) {}
    ~THxBufferSegment() { THxMemoryPool::Return(std::move(block_)); }
    THxBufferSegment(const THxBufferSegment&) = delete;
    THxBufferSegment& operator=(const THxBufferSegment&) = delete;

    // The bytes between two indexes. Reads nothing that a writer changes when it appends more.
    TByteView Bytes(size_t start, size_t end) const { return {block_.Data.get() + start, end - start}; }
    std::span<uint8_t> WritableMemory() { return {block_.Data.get() + end_, block_.Size - end_}; }
    size_t End() const { return end_; }
    void SetEnd(size_t value);  // ArgumentException beyond the block

    uint64_t RunningIndex() const { return runningIndex_; }  // the bytes of all earlier segments
    THxBufferSegment* Next() const { return next_; }
    // REQUIRES: nothing is appended to this segment any more.
    void SetNext(THxBufferSegment* next);

private:
    TMemoryBlock block_;
    size_t end_ = 0;
    uint64_t runningIndex_ = 0;
    THxBufferSegment* next_ = nullptr;
};

struct THxSequencePosition {
    const THxBufferSegment* Segment = nullptr;
    size_t Index = 0;

    uint64_t Offset() const { return Segment->RunningIndex() + Index; }
    friend bool operator==(const THxSequencePosition&, const THxSequencePosition&) = default;
};

class THxReadOnlySequence {
public:
    THxReadOnlySequence() = default;  // empty
    THxReadOnlySequence(THxSequencePosition start, THxSequencePosition end);

    THxSequencePosition Start() const { return start_; }
    THxSequencePosition End() const { return end_; }
    uint64_t Length() const { return start_.Segment ? end_.Offset() - start_.Offset() : 0; }
    bool IsEmpty() const { return Length() == 0; }
    bool IsSingleSegment() const { return start_.Segment == end_.Segment; }
    TByteView First() const;  // up to the end of its segment

    // So many bytes behind the origin, or the start. ArgumentException beyond the end. Between
    // two segments it is the beginning of the later one.
    THxSequencePosition GetPosition(int64_t offset) const { return GetPosition(offset, start_); }
    THxSequencePosition GetPosition(int64_t offset, THxSequencePosition origin) const;
    std::optional<THxSequencePosition> PositionOf(uint8_t value) const;

    // Parts of this sequence. ArgumentException for what lies outside.
    THxReadOnlySequence Slice(int64_t start) const { return Slice(GetPosition(start)); }
    THxReadOnlySequence Slice(int64_t start, int64_t length) const { return Slice(GetPosition(start), length); }
    THxReadOnlySequence Slice(int64_t start, THxSequencePosition end) const { return Slice(GetPosition(start), end); }
    THxReadOnlySequence Slice(THxSequencePosition start) const { return Slice(start, end_); }
    THxReadOnlySequence Slice(THxSequencePosition start, int64_t length) const;
    THxReadOnlySequence Slice(THxSequencePosition start, THxSequencePosition end) const;

    // Gives the bytes at the position up to the end of its segment and moves it on; false when
    // there are no more. Begin with Start().
    bool TryGet(THxSequencePosition& position, TByteView& memory) const;
    TBytes ToArray() const;

private:
    // `atEnd`: between two segments it is the end of the earlier one.
    THxSequencePosition Walk(THxSequencePosition from, int64_t offset, bool atEnd) const;

    THxSequencePosition start_, end_;
};

// Reads a sequence from front to back.
class THxReadOnlyStream {
public:
    explicit THxReadOnlyStream(const THxReadOnlySequence& sequence)
        : sequence_(sequence), position_(sequence.Start()) {}

    enum TOrigin { FromBeginning, FromCurrent, FromEnd };

    size_t Read(std::span<uint8_t> buffer);  // all that there is, at most
    // ArgumentException for a negative offset, hePositionMoreSize behind the end.
    uint64_t Seek(int64_t offset, TOrigin origin);
    uint64_t Size() const { return sequence_.Length(); }

private:
    const THxReadOnlySequence& sequence_;
    THxSequencePosition position_;
};

}  // namespace lumaris
