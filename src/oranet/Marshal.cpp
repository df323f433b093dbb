#include "oranet/Marshal.h"

#include <algorithm>

#include "oranet/Charsets.h"

namespace lumaris {

namespace {
constexpr uint8_t ChunkedForm = 254, InvalidForm = 253;
constexpr size_t LongestShort = 252, LongestChunk = 255;
constexpr size_t FirstReservation = 65536;  // of what a length field promises
}  // namespace

// ---------------------------------------------------------------- writing

void TTtcStream::PrepareWrite() {
    if (readPos_ != received_) throw EAssertionFailed("The last reply was not read to its end");
    if (writePos_ >= sendLimit_) FlushData();
}

void TTtcStream::WriteBuf(TByteView bytes) {
    while (!bytes.empty()) {
        PrepareWrite();
        size_t count = std::min(bytes.size(), sendLimit_ - writePos_);
        std::memcpy(&send_[writePos_], bytes.data(), count);
        writePos_ += count;
        bytes = bytes.subspan(count);
    }
}

void TTtcStream::WriteZeros(size_t count) {
    constexpr uint8_t zeros[16] = {};
    for (; count > sizeof zeros; count -= sizeof zeros) WriteBuf(zeros);
    WriteBuf({zeros, count});
}

void TTtcStream::WriteInteger(uint32_t value, int width, TForm form) {
    uint8_t bytes[5];
    if (form == Variable) {
        int count = (39 - std::countl_zero(value)) / 8;
        bytes[0] = uint8_t(count);
        for (int i = 0; i < count; i++) bytes[1 + i] = uint8_t(value >> 8 * (count - 1 - i));
        return WriteBuf({bytes, size_t(1 + count)});
    }
    for (int i = 0; i < width; i++) bytes[i] = uint8_t(value >> 8 * (form == FixedLittle ? i : width - 1 - i));
    WriteBuf({bytes, size_t(width)});
}

void TTtcStream::WriteUB2(uint16_t value) { WriteInteger(value, 2, ub2_); }

void TTtcStream::WriteCLR(TByteView bytes) {
    if (bytes.size() <= LongestShort) {
        if (shortLengths_) WriteUB1(uint8_t(bytes.size()));
        return WriteBuf(bytes);
    }
    BeginChunks();
    WriteChunks(bytes);
    EndChunks();
}

void TTtcStream::BeginChunks() { WriteUB1(ChunkedForm); }
void TTtcStream::EndChunks() { WriteUB1(0); }

void TTtcStream::WriteChunks(TByteView bytes) {
    while (!bytes.empty()) {
        size_t count = std::min(bytes.size(), LongestChunk);
        WriteUB1(uint8_t(count));
        WriteBuf(bytes.first(count));
        bytes = bytes.subspan(count);
    }
}

void TTtcStream::WriteUB4LenBytes(TByteView bytes) {
    if (bytes.empty()) return WriteUB1(0);
    WriteUB4(uint32_t(bytes.size()));
    WriteCLR(bytes);
}

// ---------------------------------------------------------------- reading

void TTtcStream::Refill() { ReceiveData(); }

void TTtcStream::ReadBuf(void* target, size_t count) {
    auto* to = static_cast<uint8_t*>(target);
    while (count > 0) {
        if (readPos_ == received_) Refill();
        size_t piece = std::min(count, received_ - readPos_);
        if (to) {
            std::memcpy(to, &receive_[readPos_], piece);
            to += piece;
        }
        readPos_ += piece;
        count -= piece;
    }
}

void TTtcStream::Skip(size_t count) { ReadBuf(nullptr, count); }

TBytes TTtcStream::ReadBytes(size_t count) {
    TBytes bytes;
    while (bytes.size() < count) {
        size_t start = bytes.size();
        size_t piece = std::min(count - start, std::max(start, FirstReservation));
        bytes.resize(start + piece);
        ReadBuf(&bytes[start], piece);
    }
    return bytes;
}

uint32_t TTtcStream::ReadIntegerSlow(TForm form, int width) {
    bool negative = false;
    if (form == Variable) {
        uint8_t count = ReadUB1();
        negative = count & 0x80;
        width = count & 0x7F;
        if (width > 8) throw EProtocolError();
    }
    uint32_t value = 0;
    for (int i = 0; i < width; i++) {
        uint32_t byte = ReadUB1();
        value = form == FixedLittle ? value | byte << 8 * i : value << 8 | byte;
    }
    return negative ? 0 - value : value;
}

int32_t TTtcStream::ReadSB4Signed() {
    uint8_t count = PeekUB1();
    if ((count & 0x7F) > 4 || count == 0x80) throw EProtocolError();
    return int32_t(ReadIntegerSlow(Variable, 4));
}

// Servers below level 10 put an empty chunk of 254 between chunks of up to 252 bytes.
template <class F>
void TTtcStream::ReadPieces(F&& take, size_t longest) {
    uint8_t length = ReadUB1();
    if (length == InvalidForm) throw EProtocolError();
    if (length == 255) return;
    if (length != ChunkedForm) return take(length);
    uint8_t first = length = ReadUB1();
    for (; length > 0; length = ReadUB1()) {
        if (length > longest) throw EProtocolError();  // it may have no end
        longest -= length;
        if (length != 254 || ttcLevel_ >= 10 || first > LongestShort) take(length);
    }
}

void TTtcStream::ReadCLRBytes(TBytes& bytes, size_t maximum) {
    bytes.clear();
    ReadPieces([&](size_t count) {
        size_t start = bytes.size();
        size_t kept = std::min(count, maximum - start);
        bytes.resize(start + kept);
        ReadBuf(bytes.data() + start, kept);
        Skip(count - kept);
    });
}

size_t TTtcStream::ReadCLR(void* target, size_t capacity) {
    auto* to = static_cast<uint8_t*>(target);
    size_t stored = 0;
    ReadPieces([&](size_t count) {
        size_t kept = std::min(count, capacity - stored);
        if (kept > 0) ReadBuf(to + stored, kept);
        stored += kept;
        Skip(count - kept);
    });
    return stored;
}

TBytes TTtcStream::ReadUB4LenBytes() {
    uint32_t length = ReadUB4();
    TBytes bytes;
    if (length == 0) return bytes;
    ReadCLRBytes(bytes, length);
    return bytes;
}

std::string TTtcStream::ReadCLRString() {
    std::string text;
    ReadPieces(
        [&](size_t count) {
            size_t start = text.size();
            text.resize(start + count);
            ReadBuf(text.data() + start, count);
        },
        LongestText);
    // Databases of the character set UTF8 write some characters as surrogates.
    if (TSurrogatesEncoding::MayHavePairs(AsBytes(text)))
        text = TSurrogatesEncoding::Instance().GetString(AsBytes(text));
    return text;
}

std::string TTtcStream::ReadUB4LenString() { return ReadUB4() > 0 ? ReadCLRString() : ""; }

void TTtcStream::SkipUB4LenBytes() {
    if (ReadUB4() > 0) ReadCLR(nullptr, 0);
}

TBytes TTtcStream::ReadShortBytes(size_t count) { return ReadBytes(shortLengths_ ? ReadUB1() : count); }

std::string TTtcStream::ReadZText(size_t maximum) {
    std::string text;
    while (text.size() < maximum) {
        uint8_t c = ReadUB1();
        if (c == 0) break;
        text += char(c);
    }
    return text;
}

TBytes TTtcStream::ReadRest() {
    TBytes rest(receive_.data() + readPos_, receive_.data() + received_);
    readPos_ = received_;
    return rest;
}

}  // namespace lumaris
