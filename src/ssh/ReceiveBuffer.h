// The bytes that a receiving thread hands to reading threads.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <thread>

#include "base/Bytes.h"
#include "base/HxErrors.h"
#include "base/Waiting.h"

namespace lumaris {

// A queue of blocks: nothing is moved, and a steady stream allocates nothing.
class TReceiveBuffer {
public:
    explicit TReceiveBuffer(size_t blockSize) : blockSize_(blockSize) {}

    void Write(TByteView bytes);
    // No more will come. What is there can still be read.
    void Close();

    // What is there, up to the target's size; neither waits.
    size_t Read(std::span<uint8_t> target);
    size_t Skip(size_t count);
    size_t DataLength() const;

    // Looks at bytes without taking them. heNotEnoughData behind the last one.
    uint8_t PeekByte(size_t index) const;
    // Where the next such byte stands, counted from the first unread one; -1 without one.
    ptrdiff_t IndexOfByte(uint8_t value, size_t start) const;

    // Waits for so many bytes: heSuccess, heSocketClosed when they will never come, or
    // heConnectionTimeout after the milliseconds (-1: no limit).
    THxErrorCode WaitForData(size_t count, int64_t milliseconds) const;

    // Called on the writer's thread after each write and each Close, and at once for what has
    // come before; never by two threads at a time, and never again once it is replaced. What it
    // raises is lost.
    void SetOnDataReceived(std::function<void()> handler);

private:
    size_t Length() const {
        return blocks_.empty() ? 0 : (blocks_.size() - 1) * blockSize_ + writeOffset_ - readOffset_;
    }
    void Notify();
    bool MayCall() const;
    size_t Take(uint8_t* target, size_t count);

    const size_t blockSize_;
    mutable std::mutex lock_;
    mutable std::condition_variable changed_;
    std::deque<std::unique_ptr<uint8_t[]>> blocks_;
    std::unique_ptr<uint8_t[]> spare_;  // an emptied block
    size_t readOffset_ = 0;             // in the first block
    size_t writeOffset_ = 0;            // in the last one
    bool closed_ = false;

    std::function<void()> onDataReceived_;
    std::thread::id caller_;  // the thread that is in there
    bool callAgain_ = false;
};

}  // namespace lumaris
