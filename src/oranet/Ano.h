// The native network services: client and server agree on a cipher and a checksum right
// after ACCEPT, and from then on every DATA packet travels sealed.
//
// A sealed payload: data | digest of data and key stream | padding | pad count + 1 |
// trailer, which is 1 once the logon's key was mixed in, else 0. Digest and padding are
// there as far as a checksum and a cipher were agreed on.
#pragma once

#include <memory>

#include "crypto/Aes.h"
#include "crypto/Hash.h"

namespace lumaris {

class TTtcStream;

// The key streams that make a digest secret: one for each direction.
class TChecksumCipher {
public:
    TChecksumCipher(TByteView key, TByteView initMaterial);
    void DeriveKeys();  // the next pair of streams
    // The next bytes of a stream, in place of the last ones: always of the same length.
    TByteView SendKeyStream(size_t count) { return Next(send_, sendBlock_, count); }
    TByteView ReceiveKeyStream(size_t count) { return Next(receive_, receiveBlock_, count); }

private:
    static TByteView Next(TSymmetricAlgorithm& cipher, TBytes& block, size_t count);

    TCipher_Rijndael generator_, send_, receive_;
    uint8_t state_[32] = {};
    TBytes sendBlock_, receiveBlock_;
};

class TAnoNegotiator {
public:
    // What the ACCEPT packet said.
    void SetAcceptValues(uint16_t version, uint8_t flags0, uint8_t flags1);
    uint16_t AcceptVersion() const { return acceptVersion_; }
    // True when the server wants the exchange.
    bool IsEnabled() const { return (flags0_ & 1) && !(flags0_ & 4) && !(flags1_ & 8); }

    // Runs the exchange over a stream whose integers are still fixed big-endian.
    void Negotiate(TTtcStream& stream);

    // True when packets are sealed.
    bool Active() const { return active_; }
    // Both work in place on a whole DATA packet and return its new length. The buffer has
    // SealRoom bytes behind the packet.
    static constexpr size_t SealRoom = 128;
    size_t EncryptPacket(uint8_t* packet, size_t length);
    size_t DecryptPacket(uint8_t* packet, size_t length);

    void Reset();               // after a break: both sides derive new key streams
    void Rekey(TByteView key);  // mixes in the logon's key, where both are there

private:
    void WriteOffer(TTtcStream& stream);
    void ReadService(TTtcStream& stream, uint16_t service, int items);
    void ReadKeys(TTtcStream& stream);
    void Activate();
    void SetKeys();

    uint16_t acceptVersion_ = 0;
    uint8_t flags0_ = 0, flags1_ = 0;

    int encryption_ = -1, integrity_ = 0;  // what the server chose; it may leave integrity out
    bool kerberos_ = false;                // the adapter that the server named: it waits for our flags
    TBytes publicKey_, sessionKey_, initMaterial_;
    bool active_ = false, rekeyed_ = false;
    std::unique_ptr<TSymmetricAlgorithm> cipher_;
    std::unique_ptr<THashAlgorithm> checksum_;
    std::unique_ptr<TChecksumCipher> checksumCipher_;
};

}  // namespace lumaris
