// SSH's binary packets: length, padding, encryption and authentication.
//
//                       on the wire                                  what the code is made of
//   clear               length, padding size, payload, padding       -
//   MAC, then encrypt   E(the same), MAC                             number, plain packet
//   encrypt, then MAC   length, E(the rest), MAC                     number, encrypted packet
//   AES-GCM             length, E(the rest), tag                     encrypted packet
//   ChaCha20-Poly1305   E1(length), E2(the rest), tag                encrypted packet
//
// The number of a packet isn't sent: both sides count.
#pragma once

#include <memory>
#include <optional>

#include "crypto/Chacha20Poly1305.h"
#include "crypto/HashAlgorithm.h"

namespace lumaris {

// What protects one direction. Without a cipher packets are clear.
struct TSshTransforms {
    std::unique_ptr<TSymmetricAlgorithm> Cipher;
    std::unique_ptr<TCipher_Chacha20Poly1305> LengthCipher;  // of ChaCha20-Poly1305 alone
    std::unique_ptr<THashAlgorithm> Mac;                     // none where the cipher has a tag
    bool EncryptThenMac = false;                             // also with a tag
};

// One direction of a connection: seals packets or opens them.
class TSsh2Packet {
public:
    // Begin gives a buffer to append the payload to; Seal makes the packet of it, which
    // stays valid until the next Begin.
    TBytes& Begin();
    TByteView Seal();

    // Opens the packet at the front of what was received, in place. Nothing while it is
    // incomplete; `size` is then as much as it needs at least, else what it took. The same
    // bytes must be given again until it is complete, and the payload is a part of them.
    std::optional<TByteView> Open(std::span<uint8_t> received, size_t& size);

    // For the packets that follow.
    void SetTransforms(TSshTransforms transforms);
    void ResetSequenceNumber() { sequenceNumber_ = 0; }
    // Packets since the last SetTransforms.
    uint64_t Count() const { return count_; }

private:
    enum TMode { Clear, MacThenEncrypt, EncryptThenMac, Gcm, ChaCha };
    static constexpr uint32_t MaxLength = 133120;

    size_t TagSize() const { return keys_.Mac ? keys_.Mac->HashSize() : mode_ == Gcm || mode_ == ChaCha ? 16 : 0; }
    void CheckLength(uint32_t length) const;
    void SetNonce();
    void ComputeMac(TByteView packet, std::span<uint8_t> mac);
    void Next() { ++sequenceNumber_, ++count_; }

    TSshTransforms keys_;
    TMode mode_ = Clear;
    size_t block_ = 8;
    uint32_t sequenceNumber_ = 0;
    uint64_t count_ = 0;
    bool firstBlockOpen_ = false;  // of a packet that isn't complete yet

    TBytes buffer_;
    TBytes random_;  // for padding
    size_t randomUsed_ = 0;
};

}  // namespace lumaris
