#include "memdata/Blocks.h"

#include <cstdlib>
#include <limits>
#include <new>

#include "base/Errors.h"
#include "base/Text.h"

namespace lumaris {
namespace {

constexpr uint32_t ItemsPerBlock = 25;

void Check(bool holds) {
    if (!holds) throw EAssertionFailed("Assertion failure (MemData)");
}

}  // namespace

TBlock* TBlockManager::AllocBlock(uint32_t itemCount) {
    const uint64_t size = sizeof(TBlock) + uint64_t(itemCount) * ItemSize();
    if (size > uint64_t(std::numeric_limits<int32_t>::max()))
        throw EError(Format("Memory can't be allocated for %d rows, size of %d each", itemCount, recordSize_));
    auto* block = static_cast<TBlock*>(std::malloc(size));
    if (!block) throw std::bad_alloc();
    *block = {itemCount, 0, nullptr, firstBlock_};
    if (firstBlock_) firstBlock_->Prev = block;
    firstBlock_ = block;
    return block;
}

void TBlockManager::FreeBlock(TBlock* block) {
    (block->Prev ? block->Prev->Next : firstBlock_) = block->Next;
    if (block->Next) block->Next->Prev = block->Prev;
    std::free(block);
}

void TBlockManager::FreeAllBlocks() {
    while (firstBlock_) {
        TBlock* next = firstBlock_->Next;
        std::free(firstBlock_);
        firstBlock_ = next;
    }
    firstFree_ = nullptr;
}

void TBlockManager::TakeItem(TBlock* block, TItem* item) {
    item->Block = block;
    item->Flag = TItemFlag::InUse;
    item->Serial = ++nextSerial_;
    ++block->UsedItems;
}

void TBlockManager::AddFreeItem(TBlock* block, TItem* item) {
    item->Block = block;
    item->Flag = TItemFlag::Free;
    item->Prev = nullptr;
    item->Next = firstFree_;
    if (firstFree_) firstFree_->Prev = item;
    firstFree_ = item;
}

void TBlockManager::RemoveFree(TItem* item) {
    (item->Prev ? item->Prev->Next : firstFree_) = item->Next;
    if (item->Next) item->Next->Prev = item->Prev;
}

TItem* TBlockManager::AllocItem() {
    if (!firstFree_) {
        TBlock* block = AllocBlock(ItemsPerBlock);
        for (uint32_t i = 0; i < ItemsPerBlock; ++i) AddFreeItem(block, Item(block, i));
    }
    TItem* item = firstFree_;
    Check(item->Flag == TItemFlag::Free);
    RemoveFree(item);
    TakeItem(item->Block, item);
    return item;
}

void TBlockManager::FreeItem(TItem* item) {
    Check(item->Flag == TItemFlag::InUse);
    TBlock* block = item->Block;
    if (--block->UsedItems > 0) {
        AddFreeItem(block, item);
        return;
    }
    for (uint32_t i = 0; i < block->ItemCount; ++i) {
        TItem* other = Item(block, i);
        if (other != item) RemoveFree(other);
    }
    FreeBlock(block);
}

bool TBlockManager::IsItem(const TItem* item, uint32_t serial) const {
    const auto address = reinterpret_cast<uintptr_t>(item);
    for (const TBlock* block = firstBlock_; block; block = block->Next) {
        const auto begin = reinterpret_cast<uintptr_t>(block + 1);
        if (address >= begin && address < begin + block->ItemCount * ItemSize())
            return (address - begin) % ItemSize() == 0 && item->Flag == TItemFlag::InUse && item->Serial == serial;
    }
    return false;
}

}  // namespace lumaris
