/*
 * Serves a prepared string as a transport's input, front to back and then 0 for the end, while
 * writes are dropped but reported as complete.
 */
#pragma once

#include <cstring>
#include <string>

#include "transport/Vio.h"

// A stream of bytes that ends.
struct TBytesVio : lumaris::TQVVio {
    std::string Data;
    void Connect() override {}
    bool WaitForData(int) override { return true; }
    size_t WriteNoWait(lumaris::TByteView bytes) override { return bytes.size(); }
    size_t ReadNoWait(std::span<uint8_t> buffer) override {
        size_t count = std::min(buffer.size(), Data.size());
        std::memcpy(buffer.data(), Data.data(), count);
        Data.erase(0, count);
        return count;
    }
};
