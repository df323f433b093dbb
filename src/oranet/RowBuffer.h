// The values of received rows: the latest one of each column, and whole rows that wait
// for a fetch.
#pragma once

#include <vector>

#include "base/Bytes.h"
#include "oranet/NetErrors.h"

namespace lumaris {

// A value as it came, and its indicator (-1: NULL). `Data` points into the packet that
// holds it until Keep is called; it must be before the next packet is read, since the
// next row may leave out a value that hasn't changed.
struct TWireValue {
    TByteView Data;
    int16_t Indicator = -1;
    TBytes Own;

    void Keep() {
        if (Data.data() == Own.data()) return;
        Own.assign(Data.begin(), Data.end());
        Data = Own;
    }
    void Clear() { Data = {}, Indicator = -1, Own.clear(); }
};

// Rows in the order they came, their bytes in one growing block of memory.
class TRowBuffer {
public:
    struct TSlot {
        size_t Offset = 0;
        uint32_t Size = 0;
        int16_t Indicator = -1;
    };

    uint32_t Count() const { return columns_ ? uint32_t(slots_.size() / columns_) - first_ : 0; }

    // A new row. Its values follow, one Add or AddSame for each column.
    void AddRow(size_t columns) {
        if (slots_.empty()) columns_ = columns;
        CheckColumns(columns);
    }
    void CheckColumns(size_t columns) const {
        if (columns != columns_) throw EProtocolError();
    }
    void Add(const TWireValue& value) {
        slots_.push_back({bytes_.size(), uint32_t(value.Data.size()), value.Indicator});
        bytes_.insert(bytes_.end(), value.Data.begin(), value.Data.end());
    }
    // The value that the column has in the row before; false in the first row.
    bool AddSame() {
        if (slots_.size() < columns_) return false;
        slots_.push_back(slots_[slots_.size() - columns_]);
        return true;
    }

    // Takes back the last row if it lacks values.
    void DropUnfinishedRow() {
        if (columns_) slots_.resize(slots_.size() / columns_ * columns_);
    }

    // The value of a waiting row, counted from the first one.
    const TSlot& Slot(uint32_t row, size_t column) const { return slots_[(first_ + row) * columns_ + column]; }
    TByteView Value(const TSlot& slot) const { return {bytes_.data() + slot.Offset, slot.Size}; }

    // The first `rows` are delivered.
    void Consume(uint32_t rows) {
        first_ += rows;
        if (Count() == 0) Clear();
    }
    // Memory of an ordinary size stays for the next rows.
    void Clear() {
        if (bytes_.capacity() > MaxKept) bytes_ = TBytes();
        bytes_.clear();
        slots_.clear();
        first_ = 0;
    }

private:
    static constexpr size_t MaxKept = 1 << 16;

    size_t columns_ = 0;
    uint32_t first_ = 0;
    std::vector<TSlot> slots_;
    TBytes bytes_;
};

}  // namespace lumaris
