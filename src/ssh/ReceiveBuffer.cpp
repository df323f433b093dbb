#include "ssh/ReceiveBuffer.h"

#include <utility>

namespace lumaris {

void TReceiveBuffer::Write(TByteView bytes) {
    if (bytes.empty()) return;
    {
        std::lock_guard guard(lock_);
        while (!bytes.empty()) {
            if (blocks_.empty() || writeOffset_ == blockSize_) {
                blocks_.push_back(spare_ ? std::move(spare_) : std::make_unique_for_overwrite<uint8_t[]>(blockSize_));
                writeOffset_ = 0;
            }
            size_t count = std::min(blockSize_ - writeOffset_, bytes.size());
            std::memcpy(blocks_.back().get() + writeOffset_, bytes.data(), count);
            writeOffset_ += count;
            bytes = bytes.subspan(count);
        }
    }
    Notify();
}

void TReceiveBuffer::Close() {
    {
        std::lock_guard guard(lock_);
        closed_ = true;
    }
    Notify();
}

bool TReceiveBuffer::MayCall() const { return caller_ == std::thread::id() || caller_ == std::this_thread::get_id(); }

void TReceiveBuffer::Notify() {
    std::unique_lock guard(lock_);
    changed_.notify_all();
    // A handler that ends the connection waits for the receiving thread, which can't wait for
    // the handler then: it leaves the last call to the other thread.
    changed_.wait(guard, [this] { return MayCall() || closed_; });
    if (!MayCall()) {
        callAgain_ = true;
        return;
    }
    const std::thread::id before = std::exchange(caller_, std::this_thread::get_id());
    do {
        callAgain_ = false;
        auto handler = onDataReceived_;
        guard.unlock();
        try {
            if (handler) handler();
        } catch (...) {
            // The connection has other channels, too.
        }
        guard.lock();
    } while (callAgain_);
    caller_ = before;
    changed_.notify_all();
}

size_t TReceiveBuffer::Take(uint8_t* target, size_t count) {
    std::lock_guard guard(lock_);
    const size_t wanted = count = std::min(count, Length());
    while (count > 0) {
        size_t piece = std::min(count, blockSize_ - readOffset_);
        if (target) {
            std::memcpy(target, blocks_.front().get() + readOffset_, piece);
            target += piece;
        }
        readOffset_ += piece;
        count -= piece;
        if (readOffset_ == blockSize_ || (blocks_.size() == 1 && readOffset_ == writeOffset_)) {
            spare_ = std::move(blocks_.front());
            blocks_.pop_front();
            readOffset_ = 0;
        }
    }
    return wanted;
}

size_t TReceiveBuffer::Read(std::span<uint8_t> target) { return Take(target.data(), target.size()); }
size_t TReceiveBuffer::Skip(size_t count) { return Take(nullptr, count); }

size_t TReceiveBuffer::DataLength() const {
    std::lock_guard guard(lock_);
    return Length();
}

uint8_t TReceiveBuffer::PeekByte(size_t index) const {
    std::lock_guard guard(lock_);
    if (index >= Length()) throw EHxError(heNotEnoughData);
    index += readOffset_;
    return blocks_[index / blockSize_][index % blockSize_];
}

ptrdiff_t TReceiveBuffer::IndexOfByte(uint8_t value, size_t start) const {
    std::lock_guard guard(lock_);
    for (size_t i = start, length = Length(); i < length; ++i) {
        size_t place = i + readOffset_;
        if (blocks_[place / blockSize_][place % blockSize_] == value) return ptrdiff_t(i);
    }
    return -1;
}

THxErrorCode TReceiveBuffer::WaitForData(size_t count, int64_t milliseconds) const {
    std::unique_lock guard(lock_);
    auto decided = [&] { return Length() >= count || closed_; };
    TDeadline deadline = TDeadline::After(milliseconds);
    if (deadline.Never()) changed_.wait(guard, decided);
    else if (!changed_.wait_until(guard, deadline.End(), decided)) return heConnectionTimeout;
    return Length() >= count ? heSuccess : heSocketClosed;
}

void TReceiveBuffer::SetOnDataReceived(std::function<void()> handler) {
    std::unique_lock guard(lock_);
    changed_.wait(guard, [this] { return MayCall(); });
    onDataReceived_ = std::move(handler);
    const bool late = onDataReceived_ && (Length() > 0 || closed_);
    guard.unlock();
    if (late) Notify();
}

}  // namespace lumaris
