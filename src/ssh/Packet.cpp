#include "ssh/Packet.h"

#include "base/HxErrors.h"
#include "crypto/CryptoUtil.h"
#include "crypto/Random.h"

namespace lumaris {

namespace {
constexpr size_t Header = 5;  // length and padding size
constexpr size_t MaxMac = 64;
}  // namespace

void TSsh2Packet::SetTransforms(TSshTransforms transforms) {
    keys_ = std::move(transforms);
    mode_ = !keys_.Cipher                                ? Clear
            : keys_.LengthCipher                         ? ChaCha
            : keys_.Cipher->Mode() == TCipherMode::cmGCM ? Gcm
            : keys_.EncryptThenMac                       ? EncryptThenMac
                                                         : MacThenEncrypt;
    block_ = mode_ == Clear || mode_ == ChaCha ? 8 : keys_.Cipher->BlockSize();
    count_ = 0;
}

// The packet number is the nonce of both ChaCha20 ciphers.
void TSsh2Packet::SetNonce() {
    uint8_t nonce[12] = {};
    StoreBE<uint32_t>(nonce + 8, sequenceNumber_);
    keys_.LengthCipher->SetIV(nonce);
    keys_.Cipher->SetIV(nonce);
}

void TSsh2Packet::ComputeMac(TByteView packet, std::span<uint8_t> mac) {
    uint8_t number[4];
    StoreBE<uint32_t>(number, sequenceNumber_);
    keys_.Mac->Update(number);
    keys_.Mac->Update(packet);
    keys_.Mac->Final(mac);
}

// ---------------------------------------------------------------- sending

TBytes& TSsh2Packet::Begin() {
    buffer_.resize(Header);
    return buffer_;
}

TByteView TSsh2Packet::Seal() {
    // What is encrypted together is a whole number of blocks.
    const bool lengthCounts = mode_ == Clear || mode_ == MacThenEncrypt;
    size_t padding = block_ - (buffer_.size() - (lengthCounts ? 0 : 4)) % block_;
    if (padding < 4) padding += block_;
    if (random_.size() - randomUsed_ < padding) {
        random_.resize(1024);
        RandomBytes(random_);
        randomUsed_ = 0;
    }
    auto random = random_.begin() + ptrdiff_t(randomUsed_);
    buffer_.insert(buffer_.end(), random, random + ptrdiff_t(padding));
    randomUsed_ += padding;
    StoreBE<uint32_t>(buffer_.data(), uint32_t(buffer_.size() - 4));
    buffer_[4] = uint8_t(padding);

    const size_t size = buffer_.size();
    buffer_.resize(size + TagSize());
    std::span<uint8_t> packet(buffer_.data(), size), text = packet.subspan(4), tag(buffer_.data() + size, TagSize());
    switch (mode_) {
        case Clear: break;
        case MacThenEncrypt:
            ComputeMac(packet, tag);
            keys_.Cipher->Encrypt(packet);
            break;
        case EncryptThenMac:
            keys_.Cipher->Encrypt(text);
            ComputeMac(packet, tag);
            break;
        case Gcm:
            keys_.Cipher->SetAAD(packet.first(4));
            keys_.Cipher->Encrypt(text);
            Store<TSymmetricAlgorithm::TTag>(tag.data(), keys_.Cipher->GetTag());
            keys_.Cipher->IncrementIV();
            break;
        case ChaCha:
            SetNonce();
            keys_.LengthCipher->Encrypt(packet.first(4));
            keys_.Cipher->IncrementCounter();  // the first block keys the tag
            keys_.Cipher->Encrypt(text);
            Store<TSymmetricAlgorithm::TTag>(tag.data(), keys_.Cipher->ComputeTag(packet));
    }
    Next();
    return buffer_;
}

// ---------------------------------------------------------------- receiving

void TSsh2Packet::CheckLength(uint32_t length) const {
    size_t blocks = length + (mode_ == Clear || mode_ == MacThenEncrypt ? 4 : 0);
    if (length < 1 || length > MaxLength || blocks < block_ || blocks % block_ != 0)
        throw HxError(heInvalidPacketSize, length);
}

std::optional<TByteView> TSsh2Packet::Open(std::span<uint8_t> received, size_t& size) {
    size = mode_ == MacThenEncrypt ? block_ : 4;
    if (received.size() < size) return {};
    uint8_t lengthBytes[4];
    if (mode_ == MacThenEncrypt && !firstBlockOpen_) {
        keys_.Cipher->Decrypt(received.first(block_));
        firstBlockOpen_ = true;
    }
    std::memcpy(lengthBytes, received.data(), 4);
    if (mode_ == ChaCha) {
        SetNonce();
        keys_.LengthCipher->Decrypt(lengthBytes);
    }
    const uint32_t length = LoadBE<uint32_t>(lengthBytes);
    CheckLength(length);
    size = 4 + length + TagSize();
    if (received.size() < size) return {};

    std::span<uint8_t> packet = received.first(4 + length), text = packet.subspan(4);
    TByteView tag = received.subspan(4 + length, TagSize());
    auto checkMac = [&] {
        uint8_t buffer[MaxMac];
        std::span<uint8_t> mac(buffer, tag.size());
        ComputeMac(packet, mac);
        if (!SafeEqual(mac, tag)) throw EHxError(heHashVerificationNotCorrespond);
    };
    switch (mode_) {
        case Clear: break;
        case MacThenEncrypt:
            keys_.Cipher->Decrypt(packet.subspan(block_));
            checkMac();
            break;
        case EncryptThenMac:
            checkMac();
            keys_.Cipher->Decrypt(text);
            break;
        case Gcm:
            keys_.Cipher->SetAAD(packet.first(4));
            keys_.Cipher->SetTag(tag);
            keys_.Cipher->Decrypt(text);
            keys_.Cipher->IncrementIV();
            break;
        case ChaCha:
            if (!SafeEqual(keys_.Cipher->ComputeTag(packet), tag)) throw EHxError(heHashVerificationNotCorrespond);
            keys_.Cipher->Decrypt(text);
    }
    const size_t padding = text[0];
    if (padding < 4 || padding + 2 > length) throw EHxError(heInvalidPaddingSize);
    firstBlockOpen_ = false;
    Next();
    return text.subspan(1, length - padding - 1);
}

}  // namespace lumaris
