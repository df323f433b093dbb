// A buffer:  size / 4, or 0 for a large one (2) | holders (2) | the bytes
// A page:    address of the page before (8) | buffers
//
// The first 8 bytes of a small buffer link the free ones of its size while nobody
// holds it.
#include "memdata/StringHeap.h"

#include <algorithm>
#include <cstdlib>
#include <new>

#include "base/Bytes.h"
#include "memdata/ValueHelpers.h"

// Recycled buffers hide errors from AddressSanitizer unless it is told about them.
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#define POISON(p, n) ASAN_POISON_MEMORY_REGION(p, n)
#define UNPOISON(p, n) ASAN_UNPOISON_MEMORY_REGION(p, n)
#else
#define POISON(p, n) ((void)0)
#define UNPOISON(p, n) ((void)0)
#endif

namespace lumaris {
namespace {

constexpr size_t Prefix = 4;

uint16_t ClassOf(const char* buffer) { return Load<uint16_t>(buffer - 4); }
uint16_t Holders(const char* buffer) { return Load<uint16_t>(buffer - 2); }
void SetHolders(char* buffer, uint16_t count) { Store<uint16_t>(buffer - 2, count); }

// Writes the 4 byte prefix and returns the address behind it, which is the one that records hold.
char* Start(char* memory, size_t sizeClass, uint16_t holders) {
    Store<uint16_t>(memory, uint16_t(sizeClass));
    Store<uint16_t>(memory + 2, holders);
    return memory + Prefix;
}

char* Allocate(size_t size) {
    if (void* memory = std::malloc(size)) return static_cast<char*>(memory);
    throw std::bad_alloc();
}

}  // namespace

char* TStringHeap::NewBuf(size_t size) {
    if (size == 0) return nullptr;
    auto guard = Guard();
    empty_ = false;

    // Rounds up to steps of 4: 13 bytes give class 4, that is 16 bytes. One byte still gets class
    // 2, since a free buffer must have room for an 8 byte link.
    const size_t sizeClass = std::max((size + Step - 1) / Step, MinClass);
    if (sizeClass > MaxClass) {
        if (size > UINT32_MAX) throw std::bad_alloc();
        // Class 0 tells DisposeBuf to free the memory and not to recycle it.
        char* buffer = Start(Allocate(Prefix + size), 0, 1);
        hasLargeBuffers_ = true;
        return buffer;
    }
    if (char* buffer = free_[sizeClass]) {
        free_[sizeClass] = Load<char*>(buffer);
        UNPOISON(buffer, sizeClass * Step);
        // The class in the prefix survives from the last use; only the holder count must be set.
        SetHolders(buffer, 1);
        return buffer;
    }
    const size_t need = Prefix + sizeClass * Step;
    if (left_ < need) NewPage();
    // The unused rest begins left_ bytes before the end of the page.
    char* buffer = Start(page_ + PageSize - left_, sizeClass, 1);
    left_ -= need;
    return buffer;
}

void TStringHeap::NewPage() {
    // Comes first, so that a failed allocation leaves the old page in use.
    char* page = Allocate(PageSize);
    if (left_ >= Prefix + MinClass * Step) {  // the rest of the old page serves smaller values
        // With 48 bytes left the class is (48 - 4) / 4 = 11. NewPage runs only when the rest is
        // too small for a class of at most 500, so the index fits free_.
        const size_t sizeClass = (left_ - Prefix) / Step;
        Recycle(Start(page_ + PageSize - left_, sizeClass, 0), sizeClass);
    }
    Store<char*>(page, page_);
    page_ = page;
    left_ = PageSize - sizeof(char*);
}

void TStringHeap::Recycle(char* buffer, size_t sizeClass) {
    Store<char*>(buffer, free_[sizeClass]);
    free_[sizeClass] = buffer;
    // The link at the front stays readable, because NewBuf reads it before it unpoisons the
    // buffer.
    POISON(buffer + 8, sizeClass * Step - 8);
}

void TStringHeap::AddRefStr(const void* buffer) {
    if (!buffer) return;
    auto guard = Guard();
    char* text = static_cast<char*>(const_cast<void*>(buffer));
    const uint16_t holders = Holders(text);
    // No holder means that the buffer was already given back; at 65535 one more would wrap to 0.
    if (holders == 0 || holders == UINT16_MAX) throw EAssertionFailed("AddRefStr failed (MemData)");
    SetHolders(text, holders + 1);
}

void TStringHeap::DisposeBuf(const void* buffer) {
    if (!buffer) return;
    auto guard = Guard();
    char* text = static_cast<char*>(const_cast<void*>(buffer));
    const uint16_t holders = Holders(text);
    if (holders == 0) throw EAssertionFailed("DisposeBuf failed (MemData)");
    SetHolders(text, holders - 1);
    if (holders > 1) return;
    if (const size_t sizeClass = ClassOf(text)) Recycle(text, sizeClass);
    else std::free(text - Prefix);
}

void TStringHeap::SetSlot(void* slot, const char* buffer) {
    const char* old = Load<const char*>(slot);
    // The slot gets its new address first, so it never shows a disposed one. The caller's
    // reference passes to the slot, so setting the buffer that is already there needs a second
    // one.
    Store<const char*>(slot, buffer);
    DisposeBuf(old);
}

void TStringHeap::Clear() {
    auto guard = Guard();
    if (empty_) return;
    while (page_) {
        char* before = Load<char*>(page_);
        std::free(page_);
        page_ = before;
    }
    // These lists point into the pages just freed. Addresses of small buffers in records do so
    // too, which is why FreeComplexField asks Empty before it disposes.
    free_.fill(nullptr);
    left_ = 0;
    empty_ = true;
    hasLargeBuffers_ = false;
}

char* TStringHeap::AllocStr(std::string_view text) {
    // The extra byte keeps the size above 0, so even empty text gets a real buffer.
    char* buffer = NewBuf(text.size() + 1);
    std::memcpy(buffer, text.data(), text.size());
    buffer[text.size()] = 0;
    return buffer;
}

char* TStringHeap::AllocWideStr(std::u16string_view text) {
    const size_t size = text.size() * 2;
    char* buffer = NewBuf(size + 2);
    std::memcpy(buffer, text.data(), size);
    Store<char16_t>(buffer + size, 0);
    return buffer;
}

char* TStringHeap::AllocTrimmedStr(std::string_view text, uint16_t& length) {
    text = TrimRightText(text);
    length = uint16_t(text.size());
    return AllocStr(text);
}

char* TStringHeap::AllocTrimmedWideStr(std::u16string_view text, uint16_t& length) {
    text = TrimRightText(text);
    length = uint16_t(text.size());
    return AllocWideStr(text);
}

}  // namespace lumaris
