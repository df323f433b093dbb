// The memory is a table of blocks of 1 KB: a row for each lane, filled from left to right. Each
// block is mixed from the one to its left and another one that the password (d), the place alone
// (i) or first this and then that (id) picks among those that are there. A pass goes through four
// slices of the columns; of the slice under work nobody reads another lane's part.
#include "crypto/Argon2.h"

#include <algorithm>
#include <array>
#include <bit>
#include <vector>

#include "crypto/Blake2b.h"

namespace lumaris {

namespace {

constexpr size_t BlockSize = 1024, Slices = 4;
using TBlock = std::array<uint64_t, BlockSize / 8>;

void Add(THashAlgorithm& hash, uint32_t number) {
    uint8_t bytes[4];
    Store<uint32_t>(bytes, number);
    hash.Update(bytes);
}

// BLAKE2b with a digest of any size: halves of a chain of digests, and the whole last one.
void LongHash(TByteView data, std::span<uint8_t> result) {
    THash_Blake2b hash;
    hash.SetDigestSize(std::min<size_t>(result.size(), 64));
    Add(hash, uint32_t(result.size()));
    hash.Update(data);
    if (result.size() <= 64) return hash.Final(result);
    uint8_t link[64];
    hash.Final(std::span(link));
    for (;;) {
        std::copy_n(link, 32, result.data());
        result = result.subspan(32);
        hash.SetDigestSize(std::min<size_t>(result.size(), 64));
        hash.Update(link);
        if (result.size() <= 64) break;
        hash.Final(std::span(link));
    }
    hash.Final(result);
    SecureZero(link, sizeof link);
}

// BLAKE2b's round, with products that are slow on hardware made for hashing.
template <class F>
void Permute(F word) {
    auto mix = [&](int i, int j, int k, int l) {
        uint64_t &a = word(i), &b = word(j), &c = word(k), &d = word(l);
        auto add = [](uint64_t& x, uint64_t y) { x += y + 2 * uint64_t(uint32_t(x)) * uint32_t(y); };
        add(a, b), d = std::rotr(d ^ a, 32);
        add(c, d), b = std::rotr(b ^ c, 24);
        add(a, b), d = std::rotr(d ^ a, 16);
        add(c, d), b = std::rotr(b ^ c, 63);
    };
    for (int i = 0; i < 4; ++i) mix(i, i + 4, i + 8, i + 12);
    for (int i = 0; i < 4; ++i) mix(i, (i + 1) % 4 + 4, (i + 2) % 4 + 8, (i + 3) % 4 + 12);
}

// Onto what the block holds already.
void Mix(const TBlock& x, const TBlock& y, TBlock& result) {
    TBlock sum, mixed;
    for (size_t i = 0; i < sum.size(); ++i) mixed[i] = sum[i] = x[i] ^ y[i];
    for (int row = 0; row < 8; ++row) Permute([&](int i) -> uint64_t& { return mixed[16 * row + i]; });
    for (int column = 0; column < 8; ++column)
        Permute([&](int i) -> uint64_t& { return mixed[2 * column + i / 2 * 16 + i % 2]; });
    for (size_t i = 0; i < sum.size(); ++i) result[i] ^= mixed[i] ^ sum[i];
}

class TTable {
public:
    TTable(TArgon2Kind kind, const TArgon2Cost& cost)
        : kind_(kind),
          cost_(cost),
          part_(cost.Memory / (Slices * cost.Lanes)),
          columns_(Slices * part_),
          blocks_(columns_ * cost.Lanes) {}

    TBlock& At(size_t lane, size_t column) { return blocks_[lane * columns_ + column]; }
    size_t Columns() const { return columns_; }

    void Fill() {
        for (uint32_t pass = 0; pass < cost_.Passes; ++pass)
            for (size_t slice = 0; slice < Slices; ++slice)
                for (size_t lane = 0; lane < cost_.Lanes; ++lane) FillPart(pass, slice, lane);
    }

private:
    void FillPart(uint32_t pass, size_t slice, size_t lane) {
        bool byPlace = kind_ == TArgon2Kind::i || (kind_ == TArgon2Kind::id && pass == 0 && slice < Slices / 2);
        const TBlock zero{};
        TBlock question{pass, lane, slice, blocks_.size(), cost_.Passes, uint64_t(kind_)}, picks{};
        for (size_t i = 0; i < part_; ++i) {
            if (byPlace && i % picks.size() == 0) {
                ++question[6];
                TBlock half{};
                Mix(zero, question, half);
                picks = {};
                Mix(zero, half, picks);
            }
            size_t column = slice * part_ + i;
            if (pass == 0 && column < 2) continue;
            const TBlock& before = At(lane, (column + columns_ - 1) % columns_);
            uint64_t pick = byPlace ? picks[i % picks.size()] : before[0];
            size_t other = pass == 0 && slice == 0 ? lane : size_t(pick >> 32) % cost_.Lanes;

            // What may be read: all but the slice under work, and of that what this lane has.
            size_t count = pass == 0 ? slice * part_ : columns_ - part_;
            if (other == lane) count += i - 1;
            else if (i == 0) --count;
            uint64_t distance = uint64_t(uint32_t(pick)) * uint32_t(pick) >> 32;
            size_t place = count - 1 - size_t(count * distance >> 32);
            size_t start = pass == 0 ? 0 : (slice + 1) * part_;
            TBlock& block = At(lane, column);
            Mix(before, At(other, (start + place) % columns_), block);
        }
    }

    const TArgon2Kind kind_;
    const TArgon2Cost cost_;
    const size_t part_, columns_;
    std::vector<TBlock, TWipingAllocator<TBlock>> blocks_;
};

}  // namespace

TSecretBytes Argon2(TArgon2Kind kind, const TArgon2Cost& cost, TByteView password, TByteView salt, size_t size,
                    TByteView secret, TByteView data) {
    if (cost.Lanes == 0 || cost.Passes == 0 || cost.Memory / 8 < cost.Lanes || size < 4)
        throw EError("Invalid input arguments");
    constexpr uint32_t version = 0x13;
    THash_Blake2b hash;
    for (uint32_t number : {cost.Lanes, uint32_t(size), cost.Memory, cost.Passes, version, uint32_t(kind)})
        Add(hash, number);
    for (TByteView part : {password, salt, secret, data}) {
        Add(hash, uint32_t(part.size()));
        hash.Update(part);
    }
    TSecretBytes seed(64 + 8);  // and the place of a block
    hash.Final(std::span(seed).first(64));

    TTable table(kind, cost);
    for (uint32_t lane = 0; lane < cost.Lanes; ++lane)
        for (uint32_t column : {0, 1}) {
            Store<uint32_t>(&seed[64], column);
            Store<uint32_t>(&seed[68], lane);
            LongHash(seed, {reinterpret_cast<uint8_t*>(table.At(lane, column).data()), BlockSize});
        }
    table.Fill();
    TBlock last{};
    for (uint32_t lane = 0; lane < cost.Lanes; ++lane)
        for (size_t i = 0; i < last.size(); ++i) last[i] ^= table.At(lane, table.Columns() - 1)[i];
    TSecretBytes result(size);
    LongHash({reinterpret_cast<const uint8_t*>(last.data()), BlockSize}, result);
    SecureZero(last.data(), BlockSize);
    return result;
}

}  // namespace lumaris
