// The hashes that the protocols of this system use: MD5 (RFC 1321), its forerunner MD4
// (RFC 1320), SHA-1 and SHA-2 (FIPS 180-4). MD4, MD5 and SHA-1 are broken, but still asked for.
//
// All are built alike. A state of a few words begins with fixed values; each block of 16 words
// is mixed into it; at the end the state is the digest. The structs hold what differs.
#pragma once

#include <algorithm>
#include <array>

#include "crypto/CryptoUtil.h"
#include "crypto/HashAlgorithm.h"

namespace lumaris {

// One kind for TBlockHash, which reads these members at compile time. The type of Start also
// settles the word's width, and with it the size of the block.
struct TMd4 {
    static constexpr std::array<uint32_t, 4> Start = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
    static constexpr size_t DigestSize = 16;
    static constexpr bool BigEndian = false;
    static void Compress(uint32_t* state, const uint8_t* data, size_t blocks);
};
// Start, DigestSize and BigEndian are inherited. Compress hides the one of TMd4; nothing is
// virtual, so the kind named in TBlockHash decides which runs.
struct TMd5 : TMd4 {
    static void Compress(uint32_t* state, const uint8_t* data, size_t blocks);
};
struct TSha1 {
    static constexpr std::array<uint32_t, 5> Start = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    static constexpr size_t DigestSize = 20;
    static constexpr bool BigEndian = true;
    static void Compress(uint32_t* state, const uint8_t* data, size_t blocks);
};
struct TSha256 {
    static constexpr std::array<uint32_t, 8> Start = {0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A,
                                                      0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19};
    static constexpr size_t DigestSize = 32;
    static constexpr bool BigEndian = true;
    static void Compress(uint32_t* state, const uint8_t* data, size_t blocks);
};
// Runs the rounds of SHA-256 from other start values. Its 28 bytes leave out the last word of the
// state.
struct TSha224 : TSha256 {
    static constexpr std::array<uint32_t, 8> Start = {0xC1059ED8, 0x367CD507, 0x3070DD17, 0xF70E5939,
                                                      0xFFC00B31, 0x68581511, 0x64F98FA7, 0xBEFA4FA4};
    static constexpr size_t DigestSize = 28;
};
struct TSha512 {
    static constexpr std::array<uint64_t, 8> Start = {0x6A09E667F3BCC908, 0xBB67AE8584CAA73B, 0x3C6EF372FE94F82B,
                                                      0xA54FF53A5F1D36F1, 0x510E527FADE682D1, 0x9B05688C2B3E6C1F,
                                                      0x1F83D9ABFB41BD6B, 0x5BE0CD19137E2179};
    static constexpr size_t DigestSize = 64;
    static constexpr bool BigEndian = true;
    static void Compress(uint64_t* state, const uint8_t* data, size_t blocks);
};
// Takes Compress from SHA-512; the digest is the first six of eight words.
struct TSha384 : TSha512 {
    static constexpr std::array<uint64_t, 8> Start = {0xCBBB9D5DC1059ED8, 0x629A292A367CD507, 0x9159015A3070DD17,
                                                      0x152FECD8F70E5939, 0x67332667FFC00B31, 0x8EB44A8768581511,
                                                      0xDB0C2E0D64F98FA7, 0x47B5481DBEFA4FA4};
    static constexpr size_t DigestSize = 48;
};
// Not the first half of SHA-512.
struct TSha512_256 : TSha512 {
    static constexpr std::array<uint64_t, 8> Start = {0x22312194FC2BF72C, 0x9F555FA3C84C64C2, 0x2393B86B6F53B151,
                                                      0x963877195940EABD, 0x96283EE2A88EFFE3, 0xBE5E1E2553863992,
                                                      0x2B0199FC2C85B8AA, 0x0EB72DDC81C52CA2};
    static constexpr size_t DigestSize = 32;
};

template <class TKind>
class TBlockHash final : public THashAlgorithm {
    using TState = std::remove_const_t<decltype(TKind::Start)>;
    using TWord = typename TState::value_type;
    // 64 bytes for kinds with 32-bit words, 128 for those with 64-bit words.
    static constexpr size_t Block = 16 * sizeof(TWord);

public:
    // What was hashed may be a key or a password.
    ~TBlockHash() override {
        // A plain memset just before the object ends could be dropped by the compiler.
        SecureZero(&state_, sizeof state_);
        SecureZero(buffer_, sizeof buffer_);
    }

    size_t HashSize() const override { return TKind::DigestSize; }
    size_t BlockSize() const override { return Block; }
    std::unique_ptr<THashAlgorithm> Clone() const override { return std::make_unique<TBlockHash>(*this); }
    // An object of another class makes the cast throw std::bad_cast, before anything is changed.
    void CopyFrom(const THashAlgorithm& other) override { *this = dynamic_cast<const TBlockHash&>(other); }

    // The buffer may keep old bytes: with length_ at 0 none of them counts as waiting.
    void Initialize() override {
        state_ = TKind::Start;
        length_ = 0;
    }

    void Update(TByteView data) override {
        // length_ % Block is the number of bytes in the buffer, so it must be read before length_
        // grows. With 60 waiting in a block of 64 and 10 more given, 4 complete the block and 6
        // are left to wait.
        size_t waiting = length_ % Block;
        length_ += data.size();
        if (waiting > 0) {
            size_t taken = std::min(Block - waiting, data.size());
            // An empty view may hold a null pointer, which memcpy must not get even for no bytes.
            if (taken > 0) std::memcpy(buffer_ + waiting, data.data(), taken);
            if (waiting + taken < Block) return;
            TKind::Compress(state_.data(), buffer_, 1);
            data = data.subspan(taken);
        }
        // Whole blocks are read straight from the caller's data, without a way through the buffer.
        if (size_t blocks = data.size() / Block) {
            TKind::Compress(state_.data(), data.data(), blocks);
            data = data.subspan(blocks * Block);
        }
        // Nothing waits any more at this point, so the rest, less than a block, goes to the
        // buffer's start.
        if (!data.empty()) std::memcpy(buffer_, data.data(), data.size());
    }

    using THashAlgorithm::Final;
    void Final(std::span<uint8_t> digest) override {
        // Behind the message come 0x80, zeros, and its length in bits in the last two words.
        size_t used = length_ % Block;
        // There is room for this byte, because Update never leaves a full buffer.
        buffer_[used++] = 0x80;
        // The length needs the last two words. In a block of 64 bytes, 55 waiting bytes make used
        // 56, which still fits; 56 make it 57, and the length moves to a further block.
        if (used > Block - 2 * sizeof(TWord)) {
            std::memset(buffer_ + used, 0, Block - used);
            TKind::Compress(state_.data(), buffer_, 1);
            used = 0;
        }
        std::memset(buffer_ + used, 0, Block - used);
        uint64_t bits = length_ * 8;
        // Only the last 8 bytes are set. For 64-bit words the length field has 16, and its upper
        // half stays zero from the memset.
        Store<uint64_t>(buffer_ + Block - 8, TKind::BigEndian ? SwapBytes(bits) : bits);
        TKind::Compress(state_.data(), buffer_, 1);
        // The state can be swapped in place, since Initialize replaces it below.
        if (TKind::BigEndian)
            for (TWord& word : state_) word = SwapBytes(word);
        // The span's size decides how much is copied, which cuts the shorter digests; it must not
        // exceed the state.
        std::memcpy(digest.data(), state_.data(), digest.size());
        Initialize();
    }

private:
    TState state_ = TKind::Start;
    uint64_t length_ = 0;
    uint8_t buffer_[Block];
};

using THash_MD4 = TBlockHash<TMd4>;
using THash_MD5 = TBlockHash<TMd5>;
using THash_SHA1 = TBlockHash<TSha1>;
using THash_SHA2_224 = TBlockHash<TSha224>;
using THash_SHA2_256 = TBlockHash<TSha256>;
using THash_SHA2_384 = TBlockHash<TSha384>;
using THash_SHA2_512 = TBlockHash<TSha512>;
using THash_SHA2_512_256 = TBlockHash<TSha512_256>;

}  // namespace lumaris
