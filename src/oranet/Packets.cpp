#include "oranet/Packets.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <utility>

#include "oci/OciTypes.h"
#include "oranet/Ano.h"

namespace lumaris {

namespace {
constexpr size_t InputSize = 65536;
constexpr size_t MarkerSize = 11;
constexpr uint8_t MarkerBreak = 1, MarkerReset = 2;
constexpr uint8_t LastPacketType = 19;
constexpr uint16_t DataFlagsEndOfFile = 64;
constexpr uint16_t ShortLengthVersion = 314;

std::array<uint8_t, MarkerSize> Marker(uint8_t kind) {
    return {0, MarkerSize, 0, 0, PacketMarker, 0, 0, 0, 1, 0, kind};
}

bool IsReset(const uint8_t* marker) { return marker[8] == 1 && marker[10] == MarkerReset; }

// An integer of an error block, in the form that begins with a count byte.
uint32_t VariableAt(const uint8_t*& p, int longest) {
    uint32_t value = 0;
    for (int count = std::min(*p++ & 127, longest); count > 0; count--) value = value << 8 | *p++;
    return value;
}
}  // namespace

TPacketStream::TPacketStream()
    : negotiator_(std::make_unique<TAnoNegotiator>()),
      send_(DefaultSDU + TAnoNegotiator::SealRoom),
      receive_(InputSize) {}

TPacketStream::~TPacketStream() { DropTransport(); }

bool TPacketStream::IsConnected() const { return transport_ && transport_->GetConnected(); }

void TPacketStream::CheckConnected() const {
    if (!IsConnected()) RaiseNotConnected();
}

void TPacketStream::StartTransport(std::unique_ptr<TNetTransport> transport) {
    DropTransport();
    negotiator_ = std::make_unique<TAnoNegotiator>();
    sdu_ = sendLimit_ = DefaultSDU;
    std::scoped_lock lock(writing_, replacing_);
    transport_ = std::move(transport);
    if (interrupted_) throw SocketException("Socket was aborted");
}

void TPacketStream::DropTransport() {
    std::unique_ptr<TNetTransport> ended;
    {
        std::unique_lock writing(writing_, std::try_to_lock);
        if (!writing) {  // a break, which may be stuck
            Interrupt();
            writing.lock();
        }
        std::lock_guard lock(replacing_);
        ended = std::move(transport_);
    }
    {
        std::lock_guard lock(breaking_);
        if (break_.valid()) break_.wait();  // it isn't meant for the next connection
    }
    DropInput();
    writePos_ = PayloadStart;
    awaitingReply_ = false;
}

void TPacketStream::DropInput() { readPos_ = received_ = nextPacket_ = inputEnd_ = 0; }

void TPacketStream::Disconnect() {
    if (!transport_) return;
    try {
        FlushData(DataFlagsEndOfFile);
    } catch (const EError&) {
        // The peer has gone before: nothing is left to say.
    }
    DropTransport();
}

void TPacketStream::Abort() { DropTransport(); }

// ---------------------------------------------------------------- sending

void TPacketStream::WriteRaw(TByteView packet) {
    if (!writing_.LockBefore(deadline_)) throw SocketException("Connection timed out", ETIMEDOUT);
    std::lock_guard lock(writing_, std::adopt_lock);
    WriteLocked(packet);
}

void TPacketStream::WriteLocked(TByteView packet) {
    if (!transport_) RaiseNotConnected();
    if (transport_->Write(packet) < packet.size()) RaiseEndOfFile();
}

void TPacketStream::SendPacket(size_t length, TPacketType type) {
    uint8_t* packet = send_.data();
    if (negotiator_->Active() && length > PayloadStart) length = negotiator_->EncryptPacket(packet, length);
    std::memset(packet, 0, HeaderSize);
    if (negotiator_->AcceptVersion() > ShortLengthVersion) StoreBE<uint32_t>(packet, uint32_t(length));
    else StoreBE<uint16_t>(packet, uint16_t(length));
    packet[4] = type;
    WriteRaw({packet, length});
}

void TPacketStream::FlushData(uint16_t dataFlags) {
    StoreBE<uint16_t>(&send_[HeaderSize], dataFlags);
    awaitingReply_ = true;
    requestNumber_++;
    size_t length = std::exchange(writePos_, PayloadStart);
    SendPacket(length, PacketData);
}

bool TPacketStream::DiscardRequest() {
    writePos_ = PayloadStart;
    return IsIdle();
}

void TPacketStream::SendBreak() {
    std::lock_guard lock(breaking_);
    auto hasLeft = [&](int64_t limit) {
        return break_.wait_for(std::chrono::milliseconds(limit)) == std::future_status::ready;
    };
    if (break_.valid() && !hasLeft(0)) return;
    break_ = std::async(std::launch::async, [this] {
        std::lock_guard lock(writing_);
        WriteLocked(Marker(MarkerBreak));
    });
    if (hasLeft(MaxSilence)) break_.get();
}

void TPacketStream::Interrupt() {
    interrupted_ = true;
    std::lock_guard lock(replacing_);
    if (transport_) transport_->Interrupt();
}

void TPacketStream::SendByte19Reply() {
    send_[PayloadStart] = MsgServerRequest;
    writePos_ = PayloadStart + 1;
    FlushData();
}

// With a cipher the data and its digest fill whole blocks of 16; behind them come the
// pad count and the trailer.
void TPacketStream::SetSendLimit(size_t checksumLength, bool blockCipher) {
    sendLimit_ = sdu_;
    if (blockCipher) sendLimit_ = PayloadStart + ((sdu_ - PayloadStart - 2) & ~size_t(15)) - checksumLength;
    else if (checksumLength > 0) sendLimit_ -= checksumLength + 1;
}

// ---------------------------------------------------------------- receiving

void TPacketStream::SetDeadline(const TDeadline& deadline) {
    deadline_ = deadline;
    if (transport_ && deadline.Never()) transport_->SetReceiveTimeout(0);
}

int TPacketStream::TimeLeft() const {
    if (deadline_.Never()) return 0;
    if (deadline_.Passed()) throw SocketException("Connection timed out", ETIMEDOUT);
    return std::max((deadline_.Left() + 999) / 1000, 1);
}

// Has `count` bytes from nextPacket_ on in the buffer, and whatever else has arrived.
void TPacketStream::Fill(size_t count) {
    if (inputEnd_ - nextPacket_ >= count) return;
    if (nextPacket_ + count > receive_.size() || nextPacket_ == inputEnd_) {
        std::memmove(receive_.data(), &receive_[0] + nextPacket_, inputEnd_ - nextPacket_);
        inputEnd_ -= nextPacket_;
        nextPacket_ = 0;
    }
    while (inputEnd_ - nextPacket_ < count) {
        if (int seconds = TimeLeft(); seconds && transport_) transport_->SetReceiveTimeout(seconds);
        size_t got = transport_ ? transport_->Read(std::span(receive_).subspan(inputEnd_)) : 0;
        if (got == 0) RaiseEndOfFile();
        inputEnd_ += got;
    }
}

TPacketStream::TPacket TPacketStream::ReceivePacket() {
    readPos_ = received_ = 0;  // the last packet may move
    packetNumber_++;
    Fill(HeaderSize);
    const uint8_t* header = &receive_[nextPacket_];
    bool isLong = negotiator_->AcceptVersion() > ShortLengthVersion;
    size_t length = isLong ? LoadBE<uint32_t>(header) : LoadBE<uint16_t>(header);
    uint8_t type = header[4];
    // Mostly a server of another kind, such as a web or an SSH server.
    int wrong = type > LastPacketType ? 204 : length > DefaultTDU ? 203 : length < HeaderSize ? 207 : 0;
    if (wrong) throw ENetError(wrong, "the server doesn't speak Oracle's protocol");
    Fill(length);

    uint8_t* packet = &receive_[nextPacket_];
    nextPacket_ += length;
    if (negotiator_->Active() && type != PacketMarker && length > PayloadStart)
        length = negotiator_->DecryptPacket(packet, length);
    return {type, packet, length};
}

// A marker is answered with a reset; a break goes on until the server's own reset.
void TPacketStream::AnswerMarker(const TPacket& marker) {
    if (marker.Length < MarkerSize) throw ENetError(207);
    bool pending = !IsReset(marker.Bytes);
    WriteRaw(Marker(MarkerReset));
    while (pending) {
        TPacket packet = ReceivePacket();
        pending = !(packet.Type == PacketMarker && packet.Length >= MarkerSize && IsReset(packet.Bytes));
    }
    negotiator_->Reset();
}

void TPacketStream::ReceiveData() {
    if (writePos_ > PayloadStart) FlushData();

    // Type, row count and code of an error block: what decides how a break ended. The
    // packets of a server may be cut within them.
    constexpr size_t ErrorStart = 1 + 5 + 3;
    uint8_t carried[ErrorStart];
    size_t carriedSize = 0;
    bool afterMarker = false;
    for (;;) {
        TPacket packet = ReceivePacket();
        if (packet.Type == PacketMarker) {
            AnswerMarker(packet);
            afterMarker = true;
            carriedSize = 0;
            continue;
        }
        if (packet.Type != PacketData) throw ENetError(205);
        if (packet.Length <= PayloadStart) continue;
        // What was carried over takes the place of the header's last bytes.
        std::memcpy(packet.Bytes + PayloadStart - carriedSize, carried, carriedSize);
        readPos_ = size_t(packet.Bytes - receive_.data()) + PayloadStart - carriedSize;
        received_ = size_t(packet.Bytes - receive_.data()) + packet.Length;
        if (!afterMarker) return;

        const uint8_t* payload = &receive_[readPos_];
        if (payload[0] == MsgServerRequest) {
            SendByte19Reply();
            afterMarker = false;
            carriedSize = 0;
            continue;
        }
        if (payload[0] != MsgError) return;
        carriedSize = received_ - readPos_;
        if (carriedSize < ErrorStart) {
            std::memcpy(carried, payload, carriedSize);
            continue;
        }
        const uint8_t* p = payload + 1;
        VariableAt(p, 4);
        if (VariableAt(p, 2) == oci::ErrorNoDataFound) return;
        readPos_++;
        throw ENetBreak();
    }
}

}  // namespace lumaris
