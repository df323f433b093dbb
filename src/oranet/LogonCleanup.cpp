#include "oranet/LogonCleanup.h"

#include <algorithm>
#include <iterator>

namespace lumaris {

void TLogonCleanup::FreeTempLob(TByteView locator) {
    if (locator.size() < 2) return;
    size_t size = std::min<size_t>(2 + LoadBE<uint16_t>(locator.data()), locator.size());
    tempLobs_.emplace_back(locator.begin(), locator.begin() + ptrdiff_t(size));
}

void TLogonCleanup::Write(TTNSConnection& out, uint8_t level) {
    constexpr uint32_t FreeTempLobs = 0x80111;
    constexpr size_t LobsPerMessage = 25000;
    auto writeHeader = [&](uint8_t function) {
        out.WriteUB1(MsgPiggyback);
        out.WriteUB1(function);
        out.WriteUB1(0);
        if (level >= 25) out.WriteUB1(0);
        out.WritePtr();
    };
    for (size_t start = 0; start < tempLobs_.size(); start += LobsPerMessage) {
        size_t end = std::min(start + LobsPerMessage, tempLobs_.size());
        size_t total = 0;
        for (size_t i = start; i < end; i++) total += tempLobs_[i].size();
        writeHeader(FnLob);
        out.WriteUB4(uint32_t(total));
        out.WriteZeros(7);  // no destination, no offsets
        out.WriteUB4(FreeTempLobs);
        out.WriteZeros(11);
        for (size_t i = start; i < end; i++) out.WriteBuf(tempLobs_[i]);
    }
    if (!cursors_.empty()) {
        writeHeader(FnCloseCursors);
        out.WriteUB4(uint32_t(cursors_.size()));
        for (int32_t id : cursors_) out.WriteUB4(uint32_t(id));
    }
    // Their memory serves again.
    sentTempLobs_.swap(tempLobs_);
    sentCursors_.swap(cursors_);
    tempLobs_.clear();
    cursors_.clear();
    sentWith_ = out.RequestNumber();
}

void TLogonCleanup::TakeBack(uint32_t requestNumber) {
    if (sentWith_ != requestNumber) return;
    cursors_.insert(cursors_.begin(), sentCursors_.begin(), sentCursors_.end());
    tempLobs_.insert(tempLobs_.begin(), std::make_move_iterator(sentTempLobs_.begin()),
                     std::make_move_iterator(sentTempLobs_.end()));
    sentCursors_.clear();
    sentTempLobs_.clear();
}

}  // namespace lumaris
