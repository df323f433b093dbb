#include "transport/Sequence.h"

#include <algorithm>
#include <mutex>

#include "base/HxErrors.h"

namespace lumaris {

namespace {

constexpr size_t BlockSizes[] = {4096, 16384, 32768, 65536};
constexpr size_t KeptBlocks = 64;

struct TBlockCache {
    std::mutex Lock;
    std::vector<std::unique_ptr<uint8_t[]>> Blocks[std::size(BlockSizes)];
};
TBlockCache& Cache() {
    static auto& cache = *new TBlockCache;  // pipes may end later than everything here
    return cache;
}

}  // namespace

TMemoryBlock THxMemoryPool::Rent(size_t size) {
    auto kind = std::ranges::lower_bound(BlockSizes, size);
    if (kind == std::end(BlockSizes)) return {std::make_unique_for_overwrite<uint8_t[]>(size), size};
    auto& cache = Cache();
    std::lock_guard guard(cache.Lock);
    auto& blocks = cache.Blocks[kind - BlockSizes];
    if (blocks.empty()) return {std::make_unique_for_overwrite<uint8_t[]>(*kind), *kind};
    TMemoryBlock block{std::move(blocks.back()), *kind};
    blocks.pop_back();
    return block;
}

void THxMemoryPool::Return(TMemoryBlock block) {
    auto kind = std::ranges::find(BlockSizes, block.Size);
    if (!block.Data || kind == std::end(BlockSizes)) return;
    auto& cache = Cache();
    std::lock_guard guard(cache.Lock);
    auto& blocks = cache.Blocks[kind - BlockSizes];
    if (blocks.size() < KeptBlocks) blocks.push_back(std::move(block.Data));
}

void THxBufferSegment::SetEnd(size_t value) {
    if (value > block_.Size) throw ArgumentException("End");
    end_ = value;
}

void THxBufferSegment::SetNext(THxBufferSegment* next) {
    next_ = next;
    for (THxBufferSegment* segment = this; segment->next_; segment = segment->next_)
        segment->next_->runningIndex_ = segment->runningIndex_ + segment->end_;
}

THxReadOnlySequence::THxReadOnlySequence(THxSequencePosition start, THxSequencePosition end)
    : start_(start), end_(end) {
    if (!start.Segment || !end.Segment) throw ArgumentException("Segment");
    if (start.Offset() > end.Offset()) throw ArgumentException("Position out of range");
}

TByteView THxReadOnlySequence::First() const {
    THxSequencePosition position = start_;
    TByteView memory;
    TryGet(position, memory);
    return memory;
}

THxSequencePosition THxReadOnlySequence::Walk(THxSequencePosition from, int64_t offset, bool atEnd) const {
    if (offset < 0 || !from.Segment) throw ArgumentException("Offset");
    auto left = uint64_t(offset);
    while (from.Segment != end_.Segment) {
        size_t here = from.Segment->End() - from.Index;
        if (left < here || (atEnd && left == here)) return {from.Segment, from.Index + left};
        left -= here;
        from = {from.Segment->Next(), 0};
        if (!from.Segment) throw ArgumentException("Position out of range");
    }
    if (from.Index > end_.Index || left > end_.Index - from.Index) throw ArgumentException("Offset");
    return {from.Segment, from.Index + left};
}

THxSequencePosition THxReadOnlySequence::GetPosition(int64_t offset, THxSequencePosition origin) const {
    return Walk(origin, offset, false);
}

std::optional<THxSequencePosition> THxReadOnlySequence::PositionOf(uint8_t value) const {
    THxSequencePosition position = start_;
    TByteView memory;
    while (true) {
        THxSequencePosition here = position;
        if (!TryGet(position, memory)) return std::nullopt;
        auto found = std::ranges::find(memory, value);
        if (found != memory.end())
            return THxSequencePosition{here.Segment, here.Index + size_t(found - memory.begin())};
    }
}

THxReadOnlySequence THxReadOnlySequence::Slice(THxSequencePosition start, int64_t length) const {
    return Slice(start, Walk(start, length, true));
}

THxReadOnlySequence THxReadOnlySequence::Slice(THxSequencePosition start, THxSequencePosition end) const {
    if (!start.Segment) start = start_;
    if (!start.Segment) return {};
    if (!end.Segment || start.Offset() < start_.Offset() || end.Offset() > end_.Offset())
        throw ArgumentException("Position out of range");
    return {start, end};
}

bool THxReadOnlySequence::TryGet(THxSequencePosition& position, TByteView& memory) const {
    memory = {};
    if (!position.Segment) return false;
    bool isLast = position.Segment == end_.Segment;
    memory = position.Segment->Bytes(position.Index, isLast ? end_.Index : position.Segment->End());
    if (!isLast && !position.Segment->Next())
        throw InvalidOperationException("End position was not reached during enumeration");
    position = {isLast ? nullptr : position.Segment->Next(), 0};
    return true;
}

TBytes THxReadOnlySequence::ToArray() const {
    TBytes bytes(Length());
    THxReadOnlyStream(*this).Read(bytes);
    return bytes;
}

size_t THxReadOnlyStream::Read(std::span<uint8_t> buffer) {
    size_t total = 0;
    while (total < buffer.size() && position_.Segment) {
        THxSequencePosition next = position_;
        TByteView memory;
        sequence_.TryGet(next, memory);
        size_t count = std::min(memory.size(), buffer.size() - total);
        std::copy_n(memory.begin(), count, buffer.begin() + ptrdiff_t(total));
        total += count;
        position_.Index += count;
        if (count < memory.size() || !next.Segment) break;
        position_ = next;
    }
    return total;
}

uint64_t THxReadOnlyStream::Seek(int64_t offset, TOrigin origin) {
    if (offset < 0) throw ArgumentException("Offset");
    uint64_t target = uint64_t(offset);
    if (!position_.Segment) return 0;
    if (origin == FromCurrent) target += position_.Offset() - sequence_.Start().Offset();
    if (origin == FromEnd) target += Size();
    if (target > Size()) throw EHxError(hePositionMoreSize);
    position_ = sequence_.GetPosition(int64_t(target));
    return target;
}

}  // namespace lumaris
