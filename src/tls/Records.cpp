// Fragments under protection:
//
//   stream cipher                     E(text, MAC)
//   CBC, SSL 3.0 and TLS 1.0          E(text, MAC, padding, its length), chained from record to record
//   CBC, TLS 1.1 and 1.2              IV, E(text, MAC, padding, its length)
//   AES-GCM, TLS 1.2                  8 bytes of nonce, E(text), tag
//   ChaCha20-Poly1305, TLS 1.2        E(text), tag
//   TLS 1.3                           E(text, type, zeros), tag; the type in front is application_data
#include "tls/Records.h"

#include <algorithm>

#include "crypto/CipherFactory.h"
#include "crypto/Hmac.h"
#include "crypto/Random.h"
#include "tls/Ssl3Keys.h"

namespace lumaris {

namespace {

constexpr size_t HeaderSize = 5;
constexpr size_t LargestText = 16384;
constexpr size_t TagSize = 16;
constexpr size_t BufferSize = 65536;
constexpr size_t Overhead = HeaderSize + 128;  // more than any protection adds
constexpr int MaxEmptyRecords = 32;

[[noreturn]] void FailCorrupt() { Fail(adBadRecordMac, heCorruptMessage); }

// Ciphers that authenticate.
class TAeadProtection final : public TProtection {
public:
    // The IV's size tells two kinds of nonce apart. With 4 bytes the other 8 are sent in each
    // record; otherwise the record's number varies the IV. It is copied unchecked, so it must not
    // exceed 12 bytes.
    TAeadProtection(THxSSLProtocol protocol, const TCipherDefinition& suite, const TRecordKeys& keys)
        : cipher_(suite.MakeCipher()), is13_(protocol == spTls13), explicitNonce_(suite.IVSize == 4) {
        cipher_->SetMode(suite.CipherMode);
        cipher_->SetKey(keys.Key);
        std::ranges::copy(keys.IV, nonce_);
        if (explicitNonce_) RandomBytes(std::span(nonce_).subspan(4));
    }

    size_t Before() const override { return explicitNonce_ ? 8 : 0; }
    size_t Behind() const override { return TagSize + is13_; }

    size_t Seal(THeader& header, uint64_t number, uint8_t* fragment, size_t textSize) override {
        uint8_t* text = fragment + Before();
        if (is13_) {
            // TLS 1.3 hides the real type behind the text and shows application data outside. The
            // type counts as text from here on: 100 bytes become 101, and with the tag the
            // fragment has 117.
            text[textSize++] = uint8_t(header.Type);
            header.Type = ctApplicationData;
        }
        if (explicitNonce_) {
            std::memcpy(fragment, nonce_ + 4, 8);
            cipher_->SetIV(nonce_);
            StoreBE<uint64_t>(nonce_ + 4, LoadBE<uint64_t>(nonce_ + 4) + 1);
        } else {
            SetCountedNonce(number);
        }
        SetAdditionalData(header, number, textSize);
        cipher_->Encrypt({text, textSize});
        std::ranges::copy(cipher_->GetTag(), text + textSize);
        return Before() + textSize + TagSize;
    }

    std::span<uint8_t> Open(THeader& header, uint64_t number, std::span<uint8_t> fragment) override {
        if (fragment.size() < Before() + TagSize) Fail(adBadRecordMac, heInvalidMessageLength);
        if (explicitNonce_) {
            uint8_t nonce[12];
            std::memcpy(nonce, nonce_, 4);
            std::memcpy(nonce + 4, fragment.data(), 8);
            cipher_->SetIV(nonce);
        } else {
            SetCountedNonce(number);
        }
        std::span<uint8_t> text = fragment.subspan(Before(), fragment.size() - Before() - TagSize);
        SetAdditionalData(header, number, text.size());
        cipher_->SetTag(fragment.last(TagSize));
        try {
            cipher_->Decrypt(text);
        } catch (const EHxError&) { FailCorrupt(); }
        if (!is13_) return text;

        while (!text.empty() && text.back() == 0) text = text.first(text.size() - 1);
        // Text that was nothing but zeros holds no type, and ChangeCipherSpec is never encrypted
        // in TLS 1.3. Otherwise the last byte left is the type: from A, B, 23, 0, 0 come type 23
        // and the text A, B.
        if (text.empty() || text.back() == uint8_t(ctChangeCipherSpec)) FailCorrupt();
        header.Type = THxContentType(text.back());
        return text.first(text.size() - 1);
    }

private:
    // XORs the number into the last 8 bytes of a copy, so that nonce_ stays the IV. A last byte of
    // 5 gives 5, 4, 7 for records 0, 1, 2.
    void SetCountedNonce(uint64_t number) {
        uint8_t nonce[12];
        std::memcpy(nonce, nonce_, 12);
        StoreBE<uint64_t>(nonce + 4, LoadBE<uint64_t>(nonce + 4) ^ number);
        cipher_->SetIV(nonce);
    }

    // TLS 1.3 authenticates the header that goes out, older versions that of the text.
    void SetAdditionalData(const THeader& header, uint64_t number, size_t size) {
        uint8_t data[13];
        StoreBE<uint64_t>(data, number);
        data[8] = uint8_t(header.Type);
        StoreBE<uint16_t>(data + 9, header.Version);
        // In TLS 1.3 the size includes the tag, 101 + 16 = 117, and the number is left out below,
        // since the nonce carries it.
        StoreBE<uint16_t>(data + 11, uint16_t(is13_ ? size + TagSize : size));
        cipher_->SetAAD(TByteView(data).subspan(is13_ ? 8 : 0));
    }

    std::unique_ptr<TSymmetricAlgorithm> cipher_;
    bool is13_, explicitNonce_;
    uint8_t nonce_[12] = {};
};

// Ciphers that need a MAC beside them.
class TMacProtection final : public TProtection {
public:
    TMacProtection(THxSSLProtocol protocol, const TCipherDefinition& suite, const TRecordKeys& keys)
        : cipher_(suite.MakeCipher()),
          isSsl3_(protocol == spSsl3),
          block_(suite.CipherMode == TCipherMode::cmCBC ? cipher_->BlockSize() : 0),
          explicitIV_(block_ > 0 && protocol >= spTls11 ? block_ : 0) {
        if (isSsl3_) mac_ = std::make_unique<TSsl3RecordMAC>(suite.HashAlgorithm, keys.MacKey);
        else mac_ = std::make_unique<THMAC>(CipherFactory::GetHashClass(suite.HashAlgorithm), keys.MacKey);
        cipher_->SetMode(suite.CipherMode);
        cipher_->SetKey(keys.Key);
        // Starts the chain of SSL 3.0 and TLS 1.0, where the cipher carries its state from one
        // record to the next, so records must be handled in order. With explicit IVs each record
        // sets its own.
        if (block_ > 0) cipher_->SetIV(keys.IV);
    }

    size_t Before() const override { return explicitIV_; }
    size_t Behind() const override { return mac_->HashSize() + block_; }

    size_t Seal(THeader& header, uint64_t number, uint8_t* fragment, size_t textSize) override {
        uint8_t* text = fragment + explicitIV_;
        ComputeMac(header, number, {text, textSize}, {text + textSize, mac_->HashSize()});
        size_t size = textSize + mac_->HashSize();
        if (block_ > 0) {
            // Fills the last block, counting the length byte: text and MAC of 40 bytes in blocks
            // of 16 get 16 - 1 - 8 = 7 bytes of padding, and with the length byte make 48. If they
            // are 48 already, a whole block is added.
            auto padding = uint8_t(block_ - 1 - size % block_);
            if (isSsl3_) RandomBytes({text + size, padding});
            else std::memset(text + size, padding, padding);
            size += padding;
            text[size++] = padding;
        }
        if (explicitIV_ > 0) {
            RandomBytes({fragment, explicitIV_});
            cipher_->SetIV({fragment, explicitIV_});
        }
        cipher_->Encrypt({text, size});
        return explicitIV_ + size;
    }

    std::span<uint8_t> Open(THeader& header, uint64_t number, std::span<uint8_t> fragment) override {
        size_t macSize = mac_->HashSize();
        // The least is the IV, a MAC and the padding's length byte. The IV is one block, so the
        // whole fragment has to be a multiple of it.
        if (fragment.size() < explicitIV_ + macSize + (block_ > 0) || (block_ > 0 && fragment.size() % block_ != 0))
            Fail(adBadRecordMac, heInvalidMessageLength);
        if (explicitIV_ > 0) cipher_->SetIV(fragment.first(explicitIV_));
        std::span<uint8_t> text = fragment.subspan(explicitIV_);
        cipher_->Decrypt(text);

        // Wrong padding is treated as none, so that the MAC is computed in any case and the time
        // doesn't tell the two failures apart.
        bool good = true;
        if (block_ > 0) {
            size_t padding = text.back();
            // The last byte is only a claim so far. With 48 bytes of text and a MAC of 20, 27 is
            // the most that leaves room for the MAC and the length byte.
            if (padding + macSize + 1 > text.size()) {
                good = false;
                padding = 0;
            }
            // Collects the differences of all padding bytes instead of stopping at the first.
            // After a length that was too large only the last byte is compared, with itself, and
            // good stays false.
            uint8_t difference = 0;
            if (!isSsl3_)
                for (uint8_t byte : text.last(padding + 1)) difference |= byte ^ uint8_t(text.back());
            if (difference != 0) {
                good = false;
                padding = 0;
            }
            text = text.first(text.size() - padding - 1);
        }
        TByteView received = text.last(macSize);
        text = text.first(text.size() - macSize);
        uint8_t expected[64];
        ComputeMac(header, number, text, {expected, macSize});
        // The comparison stands first, so that wrong padding doesn't skip it.
        if (!SafeEqual(received, {expected, macSize}) || !good) FailCorrupt();
        return text;
    }

private:
    void ComputeMac(const THeader& header, uint64_t number, TByteView text, std::span<uint8_t> result) {
        uint8_t prefix[13];
        StoreBE<uint64_t>(prefix, number);
        prefix[8] = uint8_t(header.Type);
        StoreBE<uint16_t>(prefix + 9, header.Version);
        size_t size = isSsl3_ ? 9 : 11;  // SSL 3.0 leaves the version out
        // SSL 3.0 puts the length where TLS has the version, so the prefix is 11 bytes there and
        // 13 in TLS. It counts the text alone, without MAC and padding.
        StoreBE<uint16_t>(prefix + size, uint16_t(text.size()));
        mac_->Update({prefix, size + 2});
        mac_->Update(text);
        mac_->Final(result);
    }

    // The order of these members matters: block_ is initialized from cipher_, and explicitIV_ from
    // block_.
    std::unique_ptr<TSymmetricAlgorithm> cipher_;
    std::unique_ptr<THashAlgorithm> mac_;
    bool isSsl3_;
    size_t block_, explicitIV_;  // 0 where there is none
};

}  // namespace

std::unique_ptr<TProtection> MakeProtection(THxSSLProtocol protocol, const TCipherDefinition& suite,
                                            const TRecordKeys& keys) {
    if (suite.IsAead()) return std::make_unique<TAeadProtection>(protocol, suite, keys);
    return std::make_unique<TMacProtection>(protocol, suite, keys);
}

// Reading

std::optional<TRecordLayer::TRecord> TRecordLayer::Read() {
    // Each round looks at the buffer afresh, because ReadMore may have moved its contents: first
    // the header is awaited, then the whole record.
    for (int emptyRecords = 0;;) {
        size_t held = readEnd_ - readStart_;
        size_t needed = HeaderSize;
        uint8_t* start = readBuffer_.get() + readStart_;
        if (held >= HeaderSize) {
            if (start[0] < uint8_t(ctChangeCipherSpec) || start[0] > uint8_t(ctApplicationData))
                Fail(adUnexpectedMessage, heUnknownMessageType);
            if (start[1] != 3) Fail(adProtocolVersion, heNotAgreeOnProtocol);
            size_t length = LoadBE<uint16_t>(start + 3);
            size_t excess = !readProtection_ ? 2048 : protocol_ == spTls13 ? 256 : 1024;
            // Also keeps the largest record, 5 + 16384 + 2048 = 18437 bytes, within the buffer,
            // which ReadMore relies on.
            if (length > LargestText + excess) Fail(adRecordOverflow, heInvalidMessageLength);
            if (length == 0 && !readProtection_) Fail(adDecodeError, heInvalidMessage);
            needed += length;
        }
        if (held < needed) {
            if (!ReadMore(needed)) return std::nullopt;
            continue;
        }

        TProtection::THeader header{THxContentType(start[0]), LoadBE<uint16_t>(start + 1)};
        std::span<uint8_t> data(start + HeaderSize, needed - HeaderSize);
        readStart_ += needed;
        // Under TLS 1.3 protection a plain record can only be ChangeCipherSpec. It goes to the
        // caller as it is and uses up no number, or the nonces of the two ends would drift apart.
        if (readProtection_ && protocol_ == spTls13 && header.Type != ctApplicationData) {
            if (header.Type != ctChangeCipherSpec || !AllowPlainChangeCipherSpec)
                Fail(adUnexpectedMessage, heUnexpectedPacketType);
        } else if (readProtection_) {
            data = readProtection_->Open(header, readNumber_++, data);
            if (data.size() > LargestText) Fail(adRecordOverflow, heInvalidMessageLength);
            if (header.Type < ctChangeCipherSpec || header.Type > ctApplicationData)
                Fail(adUnexpectedMessage, heUnknownMessageType);
        }
        if (!data.empty()) return TRecord{header.Type, data};
        // Only application data may be empty: some ends send such records ahead of CBC data to
        // make its IV unpredictable. The limit below keeps them from holding one call of Read for
        // ever.
        if (header.Type != ctApplicationData) Fail(adDecodeError, heInvalidMessage);
        if (++emptyRecords > MaxEmptyRecords) Fail(adUnexpectedMessage, heUnexpectedPacketType);
    }
}

// Takes what the transport has, as much as fits: often several records at once.
bool TRecordLayer::ReadMore(size_t wanted) {
    if (!readBuffer_) readBuffer_ = std::make_unique_for_overwrite<uint8_t[]>(BufferSize);
    if (readStart_ == readEnd_) readStart_ = readEnd_ = 0;
    // Moves an unfinished record to the front when its end would lie beyond the buffer: one of
    // 16389 bytes at 60000 would end at 76389. Read asks only for more than it holds, so there is
    // room to read into afterwards.
    if (readStart_ + wanted > BufferSize) {
        std::memmove(&readBuffer_[0], &readBuffer_[readStart_], readEnd_ - readStart_);
        readEnd_ -= readStart_;
        readStart_ = 0;
    }
    if (!Deadline.Never() && !transport_.WaitForData(Deadline.Left())) return false;
    size_t count = transport_.ReadNoWait({&readBuffer_[readEnd_], BufferSize - readEnd_});
    readEnd_ += count;
    return count > 0;
}

// Applies to what is buffered already, too: Read decrypts one record at a time, so those behind
// the last one returned are opened with the new keys.
void TRecordLayer::SetReadProtection(std::unique_ptr<TProtection> protection) {
    readProtection_ = std::move(protection);
    readNumber_ = 0;
}

// Writing

void TRecordLayer::Append(THxContentType type, TByteView data) {
    if (!writeBuffer_) writeBuffer_ = std::make_unique_for_overwrite<uint8_t[]>(BufferSize);
    do {
        // Empty data still makes one record. Longer data is split: by default 40000 bytes go as
        // 16384, 16384 and 7232. MaxFragmentLength must not be 0, or the loop would never end.
        TByteView text = data.first(std::min(data.size(), MaxFragmentLength));
        data = data.subspan(text.size());
        // Seal writes in place and doesn't look at the room, so the worst case has to fit
        // beforehand. Behind three records of 16384 bytes a fourth doesn't, and they are sent
        // first.
        if (writeEnd_ + text.size() + Overhead > BufferSize) Flush();

        uint8_t* start = &writeBuffer_[writeEnd_];
        uint8_t* fragment = start + HeaderSize;
        TProtection::THeader header{type, ProtocolToWire(protocol_)};
        size_t size = text.size();
        bool isPlain = !writeProtection_ || (type == ctChangeCipherSpec && protocol_ == spTls13);
        if (size > 0) std::memcpy(fragment + (isPlain ? 0 : writeProtection_->Before()), text.data(), size);
        if (!isPlain) size = writeProtection_->Seal(header, writeNumber_++, fragment, size);
        start[0] = uint8_t(header.Type);
        StoreBE<uint16_t>(start + 1, header.Version);
        StoreBE<uint16_t>(start + 3, uint16_t(size));
        writeEnd_ += HeaderSize + size;
    } while (!data.empty());
}

void TRecordLayer::Flush() {
    size_t size = writeEnd_;
    // Emptied before writing, so that the bytes of a failed Write aren't sent again by the next
    // Flush.
    writeEnd_ = 0;
    if (size == 0 || transport_.Write({writeBuffer_.get(), size}) == size) return;
    if (transport_.GetLastErrorMessage().empty()) throw EHxError(heCannotWriteSocketData);
    transport_.RaiseLastError();
}

// Records appended before are sealed already and keep the old keys, so no Flush is needed first.
void TRecordLayer::SetWriteProtection(std::unique_ptr<TProtection> protection) {
    writeProtection_ = std::move(protection);
    writeNumber_ = 0;
}

}  // namespace lumaris
