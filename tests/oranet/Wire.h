// A connection whose peer is two byte arrays, and the recorded sessions.
#pragma once

#include <cstdlib>
#include <fstream>
#include <vector>

#include "base/Text.h"
#include "oranet/Connection.h"

namespace lumaris {

inline TBytes FromHex(std::string_view text) {
    TBytes bytes;
    int high = -1;
    for (char c : text) {
        int digit = c >= '0' && c <= '9'                           ? c - '0'
                    : AsciiUpper(c) >= 'A' && AsciiUpper(c) <= 'F' ? AsciiUpper(c) - 'A' + 10
                                                                   : -1;
        if (digit < 0) continue;
        if (high < 0) {
            high = digit;
        } else {
            bytes.push_back(uint8_t(high << 4 | digit));
            high = -1;
        }
    }
    return bytes;
}
inline std::string Hex(TByteView bytes) { return ToHex(bytes.data(), bytes.size()); }

// What the peer will say and what it was told.
struct TTape {
    TBytes Input, Output;
    size_t Position = 0;
    size_t Piece = 65536;  // bytes that a read gives at most
};

class TTapeTransport final : public TNetTransport {
public:
    explicit TTapeTransport(TTape& tape) : tape_(tape) {}
    void Connect(TIPVersion, const std::string&, int, int) override {}
    void Close() override {}
    void SetReceiveTimeout(int) override {}
    bool GetConnected() const override { return true; }
    size_t Read(std::span<uint8_t> buffer) override {
        size_t count = std::min({buffer.size(), tape_.Piece, tape_.Input.size() - tape_.Position});
        std::copy_n(tape_.Input.begin() + ptrdiff_t(tape_.Position), count, buffer.begin());
        tape_.Position += count;
        return count;
    }
    size_t Write(TByteView bytes) override {
        tape_.Output.insert(tape_.Output.end(), bytes.begin(), bytes.end());
        return bytes.size();
    }

private:
    TTape& tape_;
};

class TTapeConnection final : public TTNSConnection {
public:
    explicit TTapeConnection(TTape& tape) { StartTransport(std::make_unique<TTapeTransport>(tape)); }
};

// The payload as DATA packets that carry up to `room` bytes each.
inline TBytes DataPackets(TByteView payload, size_t room = 8000) {
    TBytes packets;
    for (; !payload.empty(); payload = payload.subspan(std::min(room, payload.size()))) {
        size_t count = std::min(room, payload.size());
        packets.insert(packets.end(), {uint8_t((count + 10) >> 8), uint8_t(count + 10), 0, 0, 6, 0, 0, 0, 0, 0});
        packets.insert(packets.end(), payload.begin(), payload.begin() + ptrdiff_t(count));
    }
    return packets;
}

struct TRecordedPacket {
    bool FromServer;
    TBytes Bytes;
};
// See docs/architecture.md. Empty when the recordings aren't there.
inline std::vector<TRecordedPacket> ReadRecording(const std::string& name) {
    std::vector<TRecordedPacket> packets;
    const char* folder = std::getenv("LUMARIS_RECORDINGS");
    std::ifstream file(std::string(folder && *folder ? folder : SOURCE_ROOT "/../shared/recordings") + "/" + name);
    for (std::string line; std::getline(file, line);)
        if (line.size() > 2) packets.push_back({line[0] == '<', FromHex(line.substr(2))});
    return packets;
}

}  // namespace lumaris
