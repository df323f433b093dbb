// The string heap of a record set: text and bytes too long to stand in the records.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

namespace lumaris {

// Hands out counted buffers without a malloc for each: up to 2000 bytes they are cut
// from 16 KB pages and recycled by size, in steps of 4 bytes; larger ones come from
// the system. Clear gives back all pages at once and visits no buffer.
class TStringHeap {
public:
    TStringHeap() = default;
    ~TStringHeap() { Clear(); }
    TStringHeap(const TStringHeap&) = delete;
    TStringHeap& operator=(const TStringHeap&) = delete;

    // A buffer with one holder, or nullptr for 0 bytes. Addresses are multiples of 4.
    char* NewBuf(size_t size);
    void AddRefStr(const void* buffer);   // one more holder; nullptr is ignored
    void DisposeBuf(const void* buffer);  // one holder less; nullptr is ignored

    // A copy of the text and a zero character.
    char* AllocStr(std::string_view text);
    char* AllocWideStr(std::u16string_view text);
    // The same without the blanks and zeros at its end; `length` receives the new length.
    char* AllocTrimmedStr(std::string_view text, uint16_t& length);
    char* AllocTrimmedWideStr(std::u16string_view text, uint16_t& length);

    // Puts a buffer of this heap, or nullptr, into a record slot and disposes of the one
    // that was there.
    void SetSlot(void* slot, const char* buffer);

    // Ends every small buffer. Large ones must have been disposed of before.
    void Clear();

    bool Empty() const { return empty_; }  // nothing was taken since the last Clear
    bool HasLargeBuffers() const { return hasLargeBuffers_; }

    // Lets several threads use the heap at once. Only while no other thread uses it.
    void SetThreadSafety(bool on) { lock_ = on ? std::make_unique<std::mutex>() : nullptr; }

private:
    static constexpr size_t PageSize = 16384, Step = 4, MinClass = 2, MaxClass = 500;

    std::unique_lock<std::mutex> Guard() { return lock_ ? std::unique_lock(*lock_) : std::unique_lock<std::mutex>(); }
    void NewPage();
    void Recycle(char* buffer, size_t sizeClass);

    std::array<char*, MaxClass + 1> free_{};  // lists of buffers by size / Step
    char* page_ = nullptr;                    // begins with the address of the page before
    size_t left_ = 0;                         // bytes at the end of the page
    bool empty_ = true;
    bool hasLargeBuffers_ = false;
    std::unique_ptr<std::mutex> lock_;
};

}  // namespace lumaris
