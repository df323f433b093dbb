/*
 * Allocates, recycles and frees the memory of records in blocks, and stores links between records
 * only where they are needed. A fetch calls AllocBlock, fills in the records and then calls
 * TakeItems; single records come from AllocItem, out of blocks with a chain of free items. Those
 * blocks must stay at the front of the block list, so a block moves when it gets its first free
 * item or loses its last. Links and serial numbers are implied by the place in the block until
 * MakeExtras writes them out for all its items.
 */
#include "memdata/Blocks.h"

#include <cstdlib>
#include <limits>
#include <new>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {
namespace {

// TItem::Index has 23 bits, so this is as many items as it can number.
constexpr uint32_t MaxItems = 1 << 23;

void Check(bool holds) {
    if (!holds) throw EAssertionFailed("Assertion failure (MemData)");
}

}  // namespace

TBlock* TBlockManager::AllocBlock(uint32_t itemCount) {
    // In 64 bits, so that a large count can't wrap around before the check.
    const uint64_t size = sizeof(TBlock) + uint64_t(itemCount) * ItemSize();
    if (size > uint64_t(std::numeric_limits<int32_t>::max()) || itemCount > MaxItems)
        throw EError(Format("Memory can't be allocated for %d rows, size of %d each", itemCount, recordSize_));
    auto* block = static_cast<TBlock*>(std::malloc(size));
    if (!block) throw std::bad_alloc();
    *block = {.ItemCount = itemCount,
              .UsedItems = 0,
              .FirstFree = -1,
              .FirstSerial = nextSerial_,
              .Prev = nullptr,
              .Next = nullptr,
              .Before = nullptr,
              .After = nullptr,
              .Extras = nullptr};
    // Uses up a number for each item, even those that TakeItems drops later.
    nextSerial_ += itemCount;
    Link(block, false);
    return block;
}

void TBlockManager::Link(TBlock* block, bool inFront) {
    block->Prev = inFront ? nullptr : lastBlock_;
    block->Next = inFront ? firstBlock_ : nullptr;
    (block->Prev ? block->Prev->Next : firstBlock_) = block;
    (block->Next ? block->Next->Prev : lastBlock_) = block;
}

// Leaves the block's own Prev and Next as they were; Link sets both.
void TBlockManager::Unlink(TBlock* block) {
    (block->Prev ? block->Prev->Next : firstBlock_) = block->Next;
    (block->Next ? block->Next->Prev : lastBlock_) = block->Prev;
}

void TBlockManager::FreeBlock(TBlock* block) {
    Unlink(block);
    // Only memory is given back here: what the records refer to, and their Rollback copies, must
    // be released before.
    delete[] block->Extras;
    std::free(block);
}

void TBlockManager::FreeAllBlocks(const TBlock* butThis) {
    for (TBlock* block = firstBlock_; block;) {
        TBlock* next = block->Next;
        if (block != butThis) FreeBlock(block);
        block = next;
    }
}

TBlock* TBlockManager::TakeItems(TBlock* block, uint32_t count, int32_t order) {
    if (count < block->ItemCount) {
        constexpr size_t worthwhile = 4096;
        // With records of 100 bytes an item takes 108: 30 unused items (3240 bytes) stay, 40 (4320
        // bytes) are given back.
        if ((block->ItemCount - count) * ItemSize() >= worthwhile) {
            // realloc may move the block, and its neighbours would still point to the old place.
            // If it fails, the old block is still good and is linked again.
            Unlink(block);
            const size_t size = sizeof(TBlock) + count * ItemSize();
            if (void* shrunk = std::realloc(block, size)) block = static_cast<TBlock*>(shrunk);
            Link(block, false);
        }
        // Lowered even if the memory stays, so that no loop over the items meets one that was
        // never filled in.
        block->ItemCount = count;
    }
    for (uint32_t i = 0; i < count; ++i)
        *Item(block, i) = {order + int32_t(i), i, i + 1 < count, isUnmodified, urNone, fsNotChecked, true};
    block->UsedItems = count;
    return block;
}

void TBlockManager::AddFreeItems() {
    constexpr uint32_t count = 25;
    TBlock* block = AllocBlock(count);
    for (uint32_t i = 0; i < count; ++i)
        *Item(block, i) = {i + 1 < count ? int32_t(i) + 1 : -1, i, false, isUnmodified, urNone, fsNotChecked, false};
    block->FirstFree = 0;
    // AllocBlock has put it at the end, but AllocItem looks only at the first block.
    Unlink(block);
    Link(block, true);
}

TItem* TBlockManager::AllocItem() {
    if (!firstBlock_ || firstBlock_->FirstFree < 0) AddFreeItems();
    TBlock* block = firstBlock_;
    TItem* item = Item(block, size_t(block->FirstFree));
    Check(!item->InUse);
    // A new serial number, so that IsItem no longer takes a bookmark of the former record for this
    // one. The links and Rollback of that record go too.
    Extra(item) = {.Serial = nextSerial_++};
    // Order still holds the next free index here; it must be read before the item is filled in
    // anew.
    block->FirstFree = item->Order;
    ++block->UsedItems;
    if (block->FirstFree < 0) {
        Unlink(block);
        Link(block, false);
    }
    *item = {0, item->Index, false, isUnmodified, urNone, fsNotChecked, true};
    return item;
}

void TBlockManager::FreeItem(TItem* item) {
    Check(item->InUse);
    TBlock* block = BlockOf(item);
    // The item's memory goes with the block, so nothing may touch it after this.
    if (--block->UsedItems == 0) return FreeBlock(block);
    item->InUse = false;
    item->Order = block->FirstFree;
    block->FirstFree = int32_t(item->Index);
    // With another free item behind it, the block is in front already. Only a block that was full
    // has to move.
    if (item->Order >= 0) return;
    Unlink(block);
    Link(block, true);
}

void TBlockManager::SetNext(TItem* item, TItem* next) {
    TBlock* block = BlockOf(item);
    // Without Extras, an item that nothing in the block follows is the last of its records, so its
    // link is the block's After. Linking any other item gives the whole block Extras.
    if (block->Extras || item->IsFollowed) Extra(item).Next = next;
    else block->After = next;
}

void TBlockManager::SetPrev(TItem* item, TItem* prev) {
    TBlock* block = BlockOf(item);
    if (block->Extras || FollowsNeighbour(item)) Extra(item).Prev = prev;
    else block->Before = prev;
}

TItemExtra& TBlockManager::Extra(TItem* item) {
    TBlock* block = BlockOf(item);
    if (!block->Extras) MakeExtras(block);
    return block->Extras[item->Index];
}

void TBlockManager::MakeExtras(TBlock* block) {
    auto* extras = new TItemExtra[block->ItemCount];
    for (uint32_t i = 0; i < block->ItemCount; ++i) {
        const TItem* item = Item(block, i);
        if (item->InUse) extras[i] = {.Prev = Prev(item), .Next = Next(item), .Serial = Serial(block, i)};
    }
    // A loop of its own, because Prev looks at the IsFollowed of the item before: cleared too
    // early, item 1 would get Before instead of item 0.
    for (uint32_t i = 0; i < block->ItemCount; ++i) Item(block, i)->IsFollowed = false;
    // Set last, since Prev, Next and Serial read the implied values only while this is null.
    block->Extras = extras;
}

bool TBlockManager::IsItem(const TItem* item, uint32_t serial) const {
    const auto address = reinterpret_cast<uintptr_t>(item);
    for (const TBlock* block = firstBlock_; block; block = block->Next) {
        const auto begin = reinterpret_cast<uintptr_t>(block + 1);
        // Addresses are compared as numbers, and the item is read only once it is known to start
        // inside a living block.
        if (address < begin || address >= begin + block->ItemCount * ItemSize()) continue;
        const size_t distance = address - begin;
        return distance % ItemSize() == 0 && Serial(block, distance / ItemSize()) == serial && item->InUse;
    }
    return false;
}

}  // namespace lumaris
