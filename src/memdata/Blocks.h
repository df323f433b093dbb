// Record items and the blocks that they come in.
//
//   block: TBlock | item 0 | item 1 | ...         each item takes ItemSize() bytes
//   item:  TItem  | RecordSize bytes of record | padding to 8 bytes
//
// So field f of record i stands at Record(block, 0) + i * ItemSize() + f.DataOffset:
// whoever fetches can write a whole block of rows with one address and one stride.
#pragma once

#include <cstddef>
#include <cstdint>

namespace lumaris {

struct TBlock;

enum TItemStatus : uint8_t { isUnmodified, isUpdated, isAppended, isDeleted };
enum TUpdateRecAction : uint8_t { urFail, urAbort, urSkip, urRetry, urApplied, urNone, urSuspended };
enum TItemFilterState : uint8_t { fsNotChecked, fsNotOmitted, fsOmitted };
enum class TItemFlag : uint8_t { Free = 221, InUse = 238 };

// The head of a cached record.
struct TItem {
    TBlock* Block;
    TItem* Prev;      // in the record list, or among the free items
    TItem* Next;
    TItem* Rollback;  // the record before its first cached change
    int32_t Order;    // number among the kept records, without TData's offset; 0 when omitted
    int32_t OrigOrder;  // place in the fetch order, saved by the first sort
    uint32_t Serial;    // tells this record from an earlier one in the same place
    TItemStatus Status;
    TUpdateRecAction UpdateResult;
    TItemFlag Flag;
    TItemFilterState FilterResult;

    uint8_t* Record() { return reinterpret_cast<uint8_t*>(this + 1); }
    const uint8_t* Record() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};
static_assert(sizeof(TItem) == 48);

struct TBlock {
    uint32_t ItemCount;
    uint32_t UsedItems;
    TBlock* Prev;
    TBlock* Next;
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
    size_t ItemSize() const { return (sizeof(TItem) + size_t(recordSize_) + 7) & ~size_t(7); }

    // A block for a fetch. Its items are neither in use nor free until
    // TMemData::LinkBlock takes them over; their records are undefined.
    // EError "Memory can't be allocated for %d rows, size of %d each" above 2 GB.
    TBlock* AllocBlock(uint32_t itemCount);
    // REQUIRES: none of its items is on the free list.
    void FreeBlock(TBlock* block);
    void FreeAllBlocks();
    void ForgetFreeItems() { firstFree_ = nullptr; }  // whose blocks are gone
    TBlock* FirstBlock() const { return firstBlock_; }

    TItem* Item(TBlock* block, size_t index) const {
        return reinterpret_cast<TItem*>(reinterpret_cast<uint8_t*>(block + 1) + index * ItemSize());
    }
    uint8_t* Record(TBlock* block, size_t index) const { return Item(block, index)->Record(); }

    // One item, recycled or from a new block of 25. Its header and record are undefined
    // but for Block, Flag and Serial.
    TItem* AllocItem();
    // Gives the item back, and its block with the last item in use.
    void FreeItem(TItem* item);

    // Marks a fetched item as in use, and one that the fetch left over as free.
    void TakeItem(TBlock* block, TItem* item);
    void AddFreeItem(TBlock* block, TItem* item);

    // Whether the address is an item in use with that serial number. Safe for any address.
    bool IsItem(const TItem* item, uint32_t serial) const;

private:
    void RemoveFree(TItem* item);

    int32_t recordSize_ = 0;
    uint32_t nextSerial_ = 0;
    TItem* firstFree_ = nullptr;
    TBlock* firstBlock_ = nullptr;
};

}  // namespace lumaris
