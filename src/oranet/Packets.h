// TNS packets: everything that a direct connection sends and receives.
//
// A packet is an 8-byte header and its body, integers big-endian:
//   length (2, header included) | 0 0 | type | flags 0 | 0 0
// Above TNS version 314 the length takes all of the first four bytes.
//
// A DATA packet (type 6) goes on with 2 bytes of data flags and carries a piece of the
// TTC stream from offset 10. A MARKER (type 12, 11 bytes) ends with 1, 0 and the kind:
// 1 break, 2 reset.
#pragma once

#include <atomic>
#include <future>
#include <memory>
#include <mutex>

#include "base/Bytes.h"
#include "base/Waiting.h"
#include "oranet/NetErrors.h"
#include "oranet/NetTransport.h"
#include "oranet/Ttc.h"

namespace lumaris {

class TAnoNegotiator;

enum TPacketType : uint8_t {
    PacketConnect = 1,
    PacketAccept = 2,
    PacketRefuse = 4,
    PacketRedirect = 5,
    PacketData = 6,
    PacketResend = 11,
    PacketMarker = 12,
};

// One thread uses a stream, its owner. The others may break what it does, and end it, whatever it is
// doing: connecting, writing, reading or closing.
//
// Locks, in the order in which they are taken:
//   breaking_   by who sends a break, until that has left or MaxSilence has passed
//   writing_    by who writes, for one packet. A peer that takes nothing holds it
//   replacing_  by who ends the transport or replaces it; never while something is sent
class TPacketStream {
public:
    TPacketStream();
    virtual ~TPacketStream();
    TPacketStream(const TPacketStream&) = delete;
    TPacketStream& operator=(const TPacketStream&) = delete;

    bool IsConnected() const;
    void CheckConnected() const;  // ORA-03114

    // Sends what was written as one DATA packet. Reading does this by itself.
    void FlushData(uint16_t dataFlags = 0);
    // Makes the next DATA packet with a payload current, after flushing. Answers breaks
    // on the way; raises ENetBreak when the server ended one with an error.
    void ReceiveData();

    // Tells the server to stop the call that runs. Callable from any thread. When the way is blocked,
    // the break follows as soon as it is free.
    void SendBreak();
    // Closes the stream under the thread that uses it: what it waits for fails, and so does what else
    // it tries in order to connect. Callable from any thread, and waits for none.
    void Interrupt();
    // Answers the server's message 19.
    void SendByte19Reply();

    // Drops the request under construction. False when a part of it has left already, or
    // a reply is half read: the connection can then only be closed.
    bool DiscardRequest();
    // Called behind the last message of a reply: the end of a packet doesn't tell.
    void EndReply() { awaitingReply_ = false; }
    // True between two calls: no request begun, no reply outstanding or half read.
    bool IsIdle() const { return writePos_ == PayloadStart && !awaitingReply_ && readPos_ == received_; }
    // Grows with every packet of a request, so that the owner of queued messages knows theirs.
    uint32_t RequestNumber() const { return requestNumber_; }

    // A place in what is being read.
    struct TPlace {
        uint32_t Packet;
        size_t Position;
    };
    TPlace Place() const { return {packetNumber_, readPos_}; }
    // What was read since then; nothing when another packet has come in between.
    TByteView ReadSince(TPlace place) const {
        if (place.Packet != packetNumber_) return {};
        return {receive_.data() + place.Position, readPos_ - place.Position};
    }

    // Limits all that is waited for from now on, until it is set anew. What comes too late
    // raises SocketException with ETIMEDOUT.
    void SetDeadline(const TDeadline& deadline);
    const TDeadline& Deadline() const { return deadline_; }

    // Says goodbye (a DATA packet with flags 64) and closes; the stream can connect anew.
    void Disconnect();
    // Closes without a word: the position in the stream is lost.
    void Abort();

    // The room for data once packets are sealed.
    void SetSendLimit(size_t checksumLength, bool blockCipher);

    TAnoNegotiator& Negotiator() { return *negotiator_; }

protected:
    static constexpr size_t HeaderSize = 8;
    static constexpr size_t PayloadStart = 10;

    struct TPacket {
        uint8_t Type;
        uint8_t* Bytes;  // header included, in the receive buffer until the next packet
        size_t Length;   // without what sealing added
    };
    TPacket ReceivePacket();
    void WriteRaw(TByteView packet);  // as it stands: no sealing

    // Takes the stream of a new connection attempt and forgets the state of the last.
    void StartTransport(std::unique_ptr<TNetTransport> transport);
    void DropTransport();
    // In seconds, 0 without a limit. Raises SocketException with ETIMEDOUT when none is left.
    int TimeLeft() const;
    // Forgets what was received: the transport was reopened.
    void DropInput();

    std::unique_ptr<TNetTransport> transport_;
    std::unique_ptr<TAnoNegotiator> negotiator_;
    TDeadline deadline_;
    size_t sdu_ = DefaultSDU;
    size_t sendLimit_ = DefaultSDU;  // the longest packet before sealing

    std::atomic<bool> interrupted_ = false;  // by another thread, since this connect began

    TBytes send_;     // the DATA packet under construction, payload from offset 10
    TBytes receive_;  // whole packets and the start of the next, as the transport gave them
    size_t writePos_ = PayloadStart;
    size_t readPos_ = 0;   // in receive_: the next byte of the current DATA packet ...
    size_t received_ = 0;  // ... and the end of its data

private:
    void WriteLocked(TByteView packet);
    void SendPacket(size_t length, TPacketType type);
    void AnswerMarker(const TPacket& marker);
    void Fill(size_t count);

    std::mutex breaking_;
    TRecursiveLock writing_;  // a break from another thread must not land inside a packet
    std::mutex replacing_;
    std::future<void> break_;  // the last one, on a thread of its own; guarded by breaking_
    size_t nextPacket_ = 0;    // in receive_
    size_t inputEnd_ = 0;
    bool awaitingReply_ = false;
    uint32_t requestNumber_ = 0;
    uint32_t packetNumber_ = 0;  // of those received
};

}  // namespace lumaris
