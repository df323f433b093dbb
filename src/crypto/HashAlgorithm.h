// Message digests. Feed a message with Update in pieces of any size, then take its
// digest with Final, which also makes the object ready for the next message.
#pragma once

#include <algorithm>
#include <memory>
#include <span>

#include "base/Bytes.h"

namespace lumaris {

class THashAlgorithm {
public:
    virtual ~THashAlgorithm() = default;

    virtual size_t HashSize() const = 0;   // bytes of the digest
    virtual size_t BlockSize() const = 0;  // bytes that the algorithm takes at once
    virtual void Initialize() = 0;
    virtual void Update(TByteView data) = 0;
    // REQUIRES: digest.size() == HashSize()
    virtual void Final(std::span<uint8_t> digest) = 0;
    // A copy in the same state, in the midst of a message too.
    virtual std::unique_ptr<THashAlgorithm> Clone() const = 0;
    // Takes over the state of another object of the same class.
    virtual void CopyFrom(const THashAlgorithm& other) = 0;

    TBytes Final();
    TBytes ComputeHash(TByteView message);
};

// A kind of hash, to be made when it is needed.
using THashFactory = std::unique_ptr<THashAlgorithm> (*)();
template <class T>
std::unique_ptr<THashAlgorithm> MakeHash() {
    return std::make_unique<T>();
}

// Collects blocks of B bytes for THash::Compress(const uint8_t* data, size_t blocks),
// and adds what every class must have. Final bytes: 0x80, zeros, the length in bits.
template <class THash, size_t Digest, size_t B>
class TBlockHash : public THashAlgorithm {
public:
    size_t HashSize() const override { return Digest; }
    size_t BlockSize() const override { return B; }
    std::unique_ptr<THashAlgorithm> Clone() const override { return std::make_unique<THash>(Self()); }
    void CopyFrom(const THashAlgorithm& other) override { Self() = dynamic_cast<const THash&>(other); }

    void Update(TByteView data) override {
        size_t waiting = Waiting();
        length_ += data.size();
        if (waiting > 0) {
            size_t taken = std::min(B - waiting, data.size());
            if (taken > 0) std::memcpy(buffer_ + waiting, data.data(), taken);
            if (waiting + taken < B) return;
            Self().Compress(buffer_, 1);
            data = data.subspan(taken);
        }
        if (size_t blocks = data.size() / B) {
            Self().Compress(data.data(), blocks);
            data = data.subspan(blocks * B);
        }
        if (!data.empty()) std::memcpy(buffer_, data.data(), data.size());
    }

protected:
    void Restart() { length_ = 0; }
    size_t Waiting() const { return size_t(length_ % B); }  // bytes that don't fill a block yet

    // The trailer of MD5 and SHA: `bigEndian` tells the order of the length field, which
    // fills an eighth of the block.
    void Pad(bool bigEndian) {
        uint64_t bits = length_ * 8;
        size_t used = Waiting();
        buffer_[used++] = 0x80;
        if (used > B - B / 8) {
            std::memset(buffer_ + used, 0, B - used);
            Self().Compress(buffer_, 1);
            used = 0;
        }
        std::memset(buffer_ + used, 0, B - used);
        if (bigEndian)
            StoreBE<uint64_t>(buffer_ + B - 8, bits);
        else
            Store<uint64_t>(buffer_ + B - 8, bits);
        Self().Compress(buffer_, 1);
    }

    // The state's words in big-endian order, as many bytes as the digest holds.
    template <class Word>
    static void StoreState(std::span<uint8_t> digest, const Word* state) {
        for (size_t i = 0; i < digest.size(); i += sizeof(Word)) {
            Word word = SwapBytes(state[i / sizeof(Word)]);
            std::memcpy(digest.data() + i, &word, std::min(sizeof word, digest.size() - i));
        }
    }

private:
    THash& Self() { return static_cast<THash&>(*this); }
    const THash& Self() const { return static_cast<const THash&>(*this); }

    uint64_t length_ = 0;
    uint8_t buffer_[B];
};

}  // namespace lumaris
