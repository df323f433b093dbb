// The typed values of the TTC stream, written into and read out of DATA packets. They
// cross packet borders freely.
//
// An integer has, per class, one of three forms: fixed big-endian, fixed little-endian,
// or (once negotiated) variable: a count byte, whose bit 7 means a negative value, and
// that many big-endian bytes. Zero is the single byte 0.
//
// A byte string (CLR) is a length byte 1 to 252 and its bytes; or 254, chunks of a
// length byte 1 to 255 and their bytes, and a byte 0; or 0 (255 when read) for none.
#pragma once

#include <array>

#include "oranet/Packets.h"

namespace lumaris {

class TTtcStream : public TPacketStream {
public:
    // Forms of an integer class.
    enum TForm : uint8_t { FixedBig = 0, Variable = 1, FixedLittle = 2 };
    void SetForms(TForm ub2, TForm ub4) { ub2_ = ub2, ub4_ = ub4; }
    // As a new connection begins.
    void ResetForms() { SetForms(FixedBig, FixedBig), SetShortLengths(false), SetTTCLevel(0); }
    // Short byte strings carry a length byte (CLRMode 2): on from the data-type exchange.
    void SetShortLengths(bool on) { shortLengths_ = on; }
    void SetTTCLevel(int level) { ttcLevel_ = level; }
    static constexpr size_t LongestValue = 0x7FFFFFFF;  // no column holds more
    static constexpr size_t LongestText = 1 << 20;      // of names and messages

    // -- Writing. REQUIRES: the previous reply has been read to its end; otherwise
    // EAssertionFailed.

    void WriteUB1(uint8_t value) {
        if (writePos_ >= sendLimit_ || readPos_ != received_) [[unlikely]]
            PrepareWrite();
        send_[writePos_++] = value;
    }
    void WriteUB2(uint16_t value);
    void WriteUB4(uint32_t value) {
        if (ub4_ != Variable || writePos_ + 5 > sendLimit_ || readPos_ != received_) [[unlikely]]
            return WriteInteger(value, 4, ub4_);
        WriteVariable(value);
    }
    void WriteBool(bool value) { WriteUB1(value); }
    void WritePtr() { WriteUB1(1); }      // a value that is present
    void WriteNullPtr() { WriteUB1(0); }  // ... or absent
    void WriteZeros(size_t count);

    void WriteBuf(TByteView bytes);  // the bytes alone
    void WriteCLR(TByteView bytes);  // CLR form, an empty one included
    // The same in parts, for a long value that isn't in memory as a whole.
    void BeginChunks();
    void WriteChunks(TByteView bytes);
    void EndChunks();
    // CLR form; nothing for an empty one.
    void WriteBytes(TByteView bytes) {
        if (!bytes.empty()) WriteCLR(bytes);
    }
    // UB4 length, then CLR form; a single byte 0 for an empty one.
    void WriteUB4LenBytes(TByteView bytes);
    void WriteUB4LenString(std::string_view text) { WriteUB4LenBytes(AsBytes(text)); }

    // -- Reading. Flushes what was written. Raises ORA-03113 when the data ends, and
    // EProtocolError when it can't be what the form demands.

    uint8_t ReadUB1() {
        if (readPos_ == received_) [[unlikely]]
            Refill();
        return receive_[readPos_++];
    }
    uint8_t PeekUB1() {
        if (readPos_ == received_) [[unlikely]]
            Refill();
        return receive_[readPos_];
    }
    uint16_t ReadUB2() { return uint16_t(ReadInteger(ub2_, 2)); }
    int16_t ReadSB2() { return int16_t(ReadInteger(ub2_, 2)); }
    uint32_t ReadUB4() { return ReadInteger(ub4_, 4); }
    // A length byte 0 to 4, or 129 to 132 for negative values, whatever the form.
    int32_t ReadSB4Signed();

    void ReadBuf(void* target, size_t count);
    TBytes ReadBytes(size_t count);  // grows with the data received
    void Skip(size_t count);

    // What the current packet still holds. Views of it end with the next packet.
    size_t Left() const { return received_ - readPos_; }
    // Reads past the next bytes if they are these; else nothing is read.
    bool SkipSame(TByteView bytes) {
        if (bytes.size() > Left() || std::memcmp(receive_.data() + readPos_, bytes.data(), bytes.size()) != 0)
            return false;
        readPos_ += bytes.size();
        return true;
    }
    // The next CLR value if the packet holds it whole; else nothing is read.
    bool TryReadCLR(TByteView& value) {
        const uint8_t* p = receive_.data() + readPos_;
        if (Left() == 0 || *p > 252 || *p >= Left()) return false;
        value = {p + 1, *p};
        readPos_ += value.size() + 1;
        return true;
    }
    // Replaces the content of `bytes`; drops what is beyond the maximum.
    void ReadCLRBytes(TBytes& bytes, size_t maximum = LongestValue);
    TBytes ReadCLRBytes() {
        TBytes bytes;
        ReadCLRBytes(bytes);
        return bytes;
    }
    // Stores at most `capacity` bytes, drops the rest; returns the count stored.
    size_t ReadCLR(void* target, size_t capacity);
    // UB4 length, then the CLR form when the length isn't 0.
    TBytes ReadUB4LenBytes();
    // Names and messages.
    std::string ReadCLRString();
    std::string ReadUB4LenString();
    void SkipUB4LenBytes();

    // A length byte in place of `count` when they are on. Belongs to the set of wire forms;
    // no message that is read here has one.
    TBytes ReadShortBytes(size_t count);
    std::string ReadZText(size_t maximum);  // up to a byte 0 or `maximum` bytes
    TBytes ReadRest();                      // what the current packet still holds

private:
    void PrepareWrite();
    void Refill();
    void WriteInteger(uint32_t value, int width, TForm form);
    void WriteVariable(uint32_t value) {  // REQUIRES: 5 bytes of room
        int count = (39 - std::countl_zero(value)) / 8;
        send_[writePos_] = uint8_t(count);
        StoreBE<uint32_t>(&send_[writePos_ + 1], uint32_t(uint64_t(value) << (32 - 8 * count)));
        writePos_ += 1 + count;
    }
    uint32_t ReadInteger(TForm form, int width) {
        if (form == Variable && received_ - readPos_ >= 5) [[likely]] {
            const uint8_t* p = receive_.data() + readPos_;
            unsigned count = *p;
            if (count <= 4) [[likely]] {
                readPos_ += 1 + count;
                return uint32_t(uint64_t(LoadBE<uint32_t>(p + 1)) >> (32 - 8 * count));
            }
        }
        return ReadIntegerSlow(form, width);
    }
    uint32_t ReadIntegerSlow(TForm form, int width);
    // Calls take(bytes) for each piece of a CLR value.
    template <class F>
    void ReadPieces(F&& take, size_t longest = UINT32_MAX);

    TForm ub2_ = FixedBig;
    TForm ub4_ = FixedBig;
    bool shortLengths_ = false;
    int ttcLevel_ = 0;
};

}  // namespace lumaris
