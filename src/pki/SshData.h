// SSH's way to write numbers, texts and public keys.
#pragma once

#include <string>
#include <string_view>

#include "base/HxErrors.h"
#include "crypto/BigInteger.h"
#include "pki/Key.h"

namespace lumaris {

// Reads a packet or a key blob. Reading past the end raises heUnexpectedEOP. Strings are
// views into the data.
class TSshReader {
public:
    explicit TSshReader(TByteView data) : data_(data) {}

    uint8_t ReadByte() { return ReadBytes(1)[0]; }
    bool ReadBool() { return ReadByte() != 0; }
    uint32_t ReadUInt32() { return LoadBE<uint32_t>(ReadBytes(4).data()); }
    TByteView ReadBytes(size_t count) {
        if (count > data_.size()) throw EHxError(heUnexpectedEOP);
        TByteView result = data_.first(count);
        data_ = data_.subspan(count);
        return result;
    }
    TByteView ReadString() { return ReadBytes(ReadUInt32()); }
    std::string_view ReadText() { return AsText(ReadString()); }
    TBigInteger ReadMPInt();  // heUnexpectedEOP for a negative one as well
    TByteView Rest() const { return data_; }
    bool AtEnd() const { return data_.empty(); }

private:
    TByteView data_;
};

// Appends to a container of bytes: TBytes, or TSecretBytes for what must be wiped.
template <class TContainer>
class TSshWriter {
public:
    explicit TSshWriter(TContainer& target) : target_(target) {}

    void WriteByte(uint8_t value) { target_.push_back(value); }
    void WriteBool(bool value) { WriteByte(value ? 1 : 0); }
    void WriteUInt32(uint32_t value) {
        uint8_t bytes[4];
        StoreBE<uint32_t>(bytes, value);
        WriteBytes(bytes);
    }
    // GCC 12 sees overflows in an insert() that aren't there.
    void WriteBytes(TByteView bytes) {
        size_t size = target_.size();
        target_.resize(size + bytes.size());
        if (!bytes.empty()) std::memcpy(target_.data() + size, bytes.data(), bytes.size());
    }
    void WriteString(TByteView bytes) {
        WriteUInt32(uint32_t(bytes.size()));
        WriteBytes(bytes);
    }
    void WriteString(std::string_view text) { WriteString(AsBytes(text)); }
    // An unsigned number: no leading zero bytes but the one that keeps it positive.
    void WriteMPInt(TByteView number) {
        while (!number.empty() && number.front() == 0) number = number.subspan(1);
        bool padded = !number.empty() && number.front() >= 0x80;
        WriteUInt32(uint32_t(number.size() + padded));
        if (padded) WriteByte(0);
        WriteBytes(number);
    }

private:
    TContainer& target_;
};

// "ssh-rsa", "ssh-dss", "ssh-ed25519" and "ecdsa-sha2-" with the curve's name.
TBytes ExportSSHPublicKeyBlob(const THxKey& key);
TKeyRef ImportSSHPublicKeyBlob(TByteView blob);  // heUnexpectedEOP, heInvalidPublicKeyAlgorithm, heBrokenKey

}  // namespace lumaris
