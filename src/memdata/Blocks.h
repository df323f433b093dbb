// Record items and the blocks that they come in.
//
//   block: TBlock | item 0 | item 1 | ...         each item takes ItemSize() bytes
//   item:  TItem  | RecordSize bytes of record | padding to 4 bytes
//
// So field f of record i stands at Record(block, 0) + i * ItemSize() + f.DataOffset:
// whoever fetches can write a whole block of rows with one address and one stride.
//
// Fetched records mostly follow each other in the list as they do in their block, and
// need no links for that. The first one that is sorted, or linked elsewhere, gives
// every item of its block a TItemExtra.
#pragma once

#include <cstddef>
#include <cstdint>

namespace lumaris {

struct TBlock;

enum TItemStatus : uint8_t { isUnmodified, isUpdated, isAppended, isDeleted };
enum TUpdateRecAction : uint8_t { urFail, urAbort, urSkip, urRetry, urApplied, urNone, urSuspended };
enum TItemFilterState : uint8_t { fsNotChecked, fsNotOmitted, fsOmitted };

// The head of a cached record.
struct TItem {
    static constexpr int32_t Omitted = INT32_MIN;  // the Order of records that the filter hides

    int32_t Order;        // belongs to TRecordList
    uint32_t Index : 23;  // in the block
    bool IsFollowed : 1;  // the next item of the block is the next record of the list
    TItemStatus Status : 2;
    TUpdateRecAction UpdateResult : 3;
    TItemFilterState FilterResult : 2;
    bool InUse : 1;  // else free, and Order is the index of the next free item

    uint8_t* Record() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* Record() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};
static_assert(sizeof(TItem) == 8);

// What few records need.
struct TItemExtra {
    TItem* Prev = nullptr;  // in the record list
    TItem* Next = nullptr;
    TItem* Rollback = nullptr;  // the record before its first cached change
    int32_t OrigOrder = 0;      // place in the fetch order, saved by the first sort
    uint32_t Serial = 0;        // tells this record from an earlier one in the same place
    uint32_t CacheNumber = 0;   // of its last cached change
};

struct TBlock {
    uint32_t ItemCount;
    uint32_t UsedItems;
    int32_t FirstFree;     // index of an item, or -1
    uint32_t FirstSerial;  // of item 0; the others count on from there
    TBlock* Prev;
    TBlock* Next;
    TItem* Before;  // around the block's records in the list
    TItem* After;
    TItemExtra* Extras;  // one for each item, in place of FirstSerial, Before and After; or nullptr
};

class TBlockManager {
public:
    TBlockManager() = default;
    ~TBlockManager() { FreeAllBlocks(); }
    TBlockManager(const TBlockManager&) = delete;
    TBlockManager& operator=(const TBlockManager&) = delete;

    // REQUIRES: no blocks exist.
    void SetRecordSize(int32_t size) { recordSize_ = size; }
    int32_t RecordSize() const { return recordSize_; }
    // The distance from one record of a block to the next.
    size_t ItemSize() const { return (sizeof(TItem) + size_t(recordSize_) + 3) & ~size_t(3); }

    // A block for a fetch. Its items are neither in use nor free until TakeItems; their
    // records are undefined. EError "Memory can't be allocated for %d rows, size of %d
    // each" above 2 GB or 8 million rows.
    TBlock* AllocBlock(uint32_t itemCount);
    void FreeBlock(TBlock* block);
    void FreeAllBlocks(const TBlock* butThis = nullptr);

    TItem* Item(TBlock* block, size_t index) const {
        return reinterpret_cast<TItem*>(reinterpret_cast<uint8_t*>(block + 1) + index * ItemSize());
    }
    uint8_t* Record(TBlock* block, size_t index) const { return Item(block, index)->Record(); }

    // Puts the first `count` items of a fetched block in use, numbered from `order` on and
    // following each other. Gives back the memory of the rest unless it is little, and
    // returns where the block is now. REQUIRES: count > 0.
    TBlock* TakeItems(TBlock* block, uint32_t count, int32_t order);

    // One item, recycled or from a new block. Its record is undefined.
    TItem* AllocItem();
    // Gives the item back, and its block with the last item in use.
    void FreeItem(TItem* item);

    // The neighbours in the record list, or nullptr.
    TItem* Next(const TItem* item) const {
        if (item->IsFollowed) return At(item, ptrdiff_t(ItemSize()));
        const TBlock* block = BlockOf(item);
        return block->Extras ? block->Extras[item->Index].Next : block->After;
    }
    TItem* Prev(const TItem* item) const {
        if (FollowsNeighbour(item)) return At(item, -ptrdiff_t(ItemSize()));
        const TBlock* block = BlockOf(item);
        return block->Extras ? block->Extras[item->Index].Prev : block->Before;
    }
    void SetNext(TItem* item, TItem* next);
    void SetPrev(TItem* item, TItem* prev);

    TItem* Rollback(const TItem* item) const {
        const TBlock* block = BlockOf(item);
        return block->Extras ? block->Extras[item->Index].Rollback : nullptr;
    }
    uint32_t CacheNumber(const TItem* item) const {
        const TBlock* block = BlockOf(item);
        return block->Extras ? block->Extras[item->Index].CacheNumber : 0;
    }
    // Makes room for it when there is none.
    TItemExtra& Extra(TItem* item);

    uint32_t Serial(const TItem* item) const { return Serial(BlockOf(item), item->Index); }
    // Whether the address is an item in use with that serial number. Safe for any address.
    bool IsItem(const TItem* item, uint32_t serial) const;

private:
    static TItem* At(const TItem* item, ptrdiff_t distance) {
        return reinterpret_cast<TItem*>(reinterpret_cast<uint8_t*>(const_cast<TItem*>(item)) + distance);
    }
    TBlock* BlockOf(const TItem* item) const {
        return reinterpret_cast<TBlock*>(At(item, -ptrdiff_t(item->Index * ItemSize()))) - 1;
    }
    bool FollowsNeighbour(const TItem* item) const {
        return item->Index > 0 && At(item, -ptrdiff_t(ItemSize()))->IsFollowed;
    }
    static uint32_t Serial(const TBlock* block, size_t index) {
        return block->Extras ? block->Extras[index].Serial : block->FirstSerial + uint32_t(index);
    }
    void AddFreeItems();
    void MakeExtras(TBlock* block);
    void Link(TBlock* block, bool inFront);
    void Unlink(TBlock* block);

    int32_t recordSize_ = 0;
    uint32_t nextSerial_ = 0;
    TBlock* firstBlock_ = nullptr;  // those with free items come first
    TBlock* lastBlock_ = nullptr;
};

}  // namespace lumaris
