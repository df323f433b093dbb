// The portable form: four tables a direction, each holding a byte's way through the
// substitution and the column mixing, built from the field arithmetic when compiled.
#include "crypto/Aes.h"

#include <algorithm>
#include <array>
#include <bit>

#include "crypto/AesHardware.h"
#include "crypto/Cpu.h"
#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {

// Multiplies by 2 in AES's field of 256 elements. The cast drops the bit shifted out, and 0x1B
// stands in for it: 0x80 becomes 0x1B, while 0x57 simply becomes 0xAE.
constexpr uint8_t Double(uint8_t x) { return uint8_t(x << 1 ^ (x & 0x80 ? 0x1B : 0)); }

// Adds up, by XOR, the doublings of a that the bits of b select: Multiply(3, 3) is 3 ^ 6 = 5.
constexpr uint8_t Multiply(uint8_t a, uint8_t b) {
    uint8_t product = 0;
    for (; b; b >>= 1, a = Double(a))
        if (b & 1) product ^= a;
    return product;
}

// Encode and Decode are indexed by the row of a byte in its column, then by the byte itself.
struct TTables {
    std::array<uint8_t, 256> Box{}, Inverse{};
    std::array<std::array<uint32_t, 256>, 4> Encode{}, Decode{};
};

constexpr TTables MakeTables() {
    TTables tables;
    // p runs through all non-zero elements as powers of 3, q through their inverses.
    uint8_t p = 1, q = 1;
    // Each turn multiplies p by 3 and divides q by 3, so p times q stays 1. The first turn gives p
    // = 3 and q = 0xF6, hence Box[3] = 0x7B. After 255 turns p is 1 again.
    do {
        p = uint8_t(p ^ Double(p));
        q ^= uint8_t(q << 1);
        q ^= uint8_t(q << 2);
        q ^= uint8_t(q << 4);
        if (q & 0x80) q ^= 0x09;
        tables.Box[p] = uint8_t(q ^ std::rotl(q, 1) ^ std::rotl(q, 2) ^ std::rotl(q, 3) ^ std::rotl(q, 4) ^ 0x63);
    } while (p != 1);
    // Zero has no inverse and p never reaches it; an inverse of 0 would leave just the constant.
    tables.Box[0] = 0x63;
    // Has to follow Box[0], or the inverse of 0x63 would be missing.
    for (int i = 0; i < 256; ++i) tables.Inverse[tables.Box[size_t(i)]] = uint8_t(i);
    for (size_t i = 0; i < 256; ++i) {
        uint8_t s = tables.Box[i], v = tables.Inverse[i];
        // What a byte in row 0 adds to the mixed column: 2s, s, s and 3s from the top. For i = 0,
        // s is 0x63 and the word 0xC66363A5.
        uint32_t encode = uint32_t(Double(s)) << 24 | uint32_t(s) << 16 | uint32_t(s) << 8 | uint8_t(Double(s) ^ s);
        uint32_t decode = uint32_t(Multiply(v, 14)) << 24 | uint32_t(Multiply(v, 9)) << 16 |
                          uint32_t(Multiply(v, 13)) << 8 | Multiply(v, 11);
        // A byte one row lower adds the same factors turned down by one byte, so row 1 has
        // 0xA5C66363 for i = 0.
        for (int row = 0; row < 4; ++row) {
            tables.Encode[size_t(row)][i] = std::rotr(encode, 8 * row);
            tables.Decode[size_t(row)][i] = std::rotr(decode, 8 * row);
        }
    }
    return tables;
}

constexpr TTables Tables = MakeTables();

// Row 0 is the top byte, matching words loaded as big-endian.
constexpr uint8_t Byte(uint32_t word, int row) { return uint8_t(word >> (24 - 8 * row)); }

uint32_t SubstituteWord(uint32_t word) {
    uint32_t result = 0;
    for (int row = 0; row < 4; ++row) result = result << 8 | Tables.Box[Byte(word, row)];
    return result;
}

// `shift` is the column, counted from the own one, that row r comes from: r when
// encoding, -r when decoding.
template <int Step>
void Run(uint8_t* data, const uint32_t* keys, int rounds, const std::array<std::array<uint32_t, 256>, 4>& mix,
         const std::array<uint8_t, 256>& box) {
    uint32_t state[4], next[4];
    for (int i = 0; i < 4; ++i) state[i] = LoadBE<uint32_t>(data + 4 * i) ^ keys[i];
    // The mask wraps negative columns too: for i = 0, row = 1 and Step = -1 it turns -1 into 3.
    auto column = [&](int i, int row) { return Byte(state[(i + Step * row) & 3], row); };
    for (int round = 1; round < rounds; ++round) {
        keys += 4;
        // Each new column reads bytes from all four old ones, so the results wait in next until
        // the round is complete.
        for (int i = 0; i < 4; ++i)
            next[i] =
                mix[0][column(i, 0)] ^ mix[1][column(i, 1)] ^ mix[2][column(i, 2)] ^ mix[3][column(i, 3)] ^ keys[i];
        std::memcpy(state, next, sizeof state);
    }
    // The last round substitutes and shifts but doesn't mix columns, so it takes plain boxes
    // instead of the tables.
    keys += 4;
    for (int i = 0; i < 4; ++i) {
        uint32_t word = uint32_t(box[column(i, 0)]) << 24 | uint32_t(box[column(i, 1)]) << 16 |
                        uint32_t(box[column(i, 2)]) << 8 | box[column(i, 3)];
        StoreBE<uint32_t>(data + 4 * i, word ^ keys[i]);
    }
}

// Mixes the columns backwards: the tables hold that for substituted bytes.
uint32_t InvertWord(uint32_t word) {
    uint32_t mixed = 0;
    // Decode substitutes with Inverse first; going through Box beforehand cancels that and leaves
    // the mixing alone.
    for (int row = 0; row < 4; ++row) mixed ^= Tables.Decode[size_t(row)][Tables.Box[Byte(word, row)]];
    return mixed;
}

const uint8_t* Bytes(const uint32_t* keys) { return reinterpret_cast<const uint8_t*>(keys); }

}  // namespace

TCipher_Rijndael::TCipher_Rijndael() : TSymmetricAlgorithm("TCipher_Rijndael", {16, 16, 32, 8}) {}

TCipher_Rijndael::~TCipher_Rijndael() {
    // Both arrays go, since the decoding keys include the original round keys too.
    SecureZero(encodeKeys_, sizeof encodeKeys_);
    SecureZero(decodeKeys_, sizeof decodeKeys_);
}

void TCipher_Rijndael::ExpandKey(TByteView key) {
    hardware_ = Cpu().Aes;
    // A firstCounter_ hashed under the previous key is of no use with this one; SetIV decides
    // anew.
    usualIV_ = true;
    auto substitute = hardware_ ? hardware::AesSubstitute : SubstituteWord;
    int words = int(key.size() / 4);
    // Keys of 16, 24 and 32 bytes give 10, 12 and 14 rounds, thus 44, 52 and 60 words; the last
    // fills the arrays exactly.
    rounds_ = words + 6;
    int count = 4 * (rounds_ + 1);
    for (int i = 0; i < words; ++i) encodeKeys_[i] = LoadBE<uint32_t>(key.data() + 4 * i);
    uint8_t constant = 1;
    for (int i = words; i < count; ++i) {
        uint32_t word = encodeKeys_[i - 1];
        if (i % words == 0) {
            word = substitute(std::rotl(word, 8)) ^ uint32_t(constant) << 24;
            // Runs 1, 2, 4 and so on to 0x80, then 0x1B and 0x36 by the field's reduction.
            constant = Double(constant);
        } else if (words > 6 && i % words == 4) {
            // Applies to 32-byte keys, whose groups of eight words get a second substitution
            // halfway.
            word = substitute(word);
        }
        encodeKeys_[i] = encodeKeys_[i - words] ^ word;
    }
    // The expansion needs big-endian words, the processor bytes in memory order. The swap comes
    // before the decoding keys are derived, because AesInvertKey expects the bytes.
    if (hardware_)
        for (int i = 0; i < count; ++i) encodeKeys_[i] = SwapBytes(encodeKeys_[i]);
    // The decoder uses the round keys backwards, the inner ones mixed as the state is.
    for (int i = 0; i < count; i += 4) {
        uint32_t* target = decodeKeys_ + i;
        std::copy_n(encodeKeys_ + count - 4 - i, 4, target);
        // The first and last round keys are applied where no column mixing takes place, so they
        // stay as they are.
        if (i == 0 || i == count - 4) continue;
        if (hardware_) hardware::AesInvertKey(reinterpret_cast<uint8_t*>(target));
        else std::transform(target, target + 4, target, InvertWord);
    }
}

void TCipher_Rijndael::EncodeBlocks(uint8_t* data, size_t blocks) {
    if (hardware_) return hardware::AesEncode(data, blocks, Bytes(encodeKeys_), rounds_);
    for (; blocks > 0; --blocks, data += 16) Run<1>(data, encodeKeys_, rounds_, Tables.Encode, Tables.Box);
}

void TCipher_Rijndael::DecodeBlocks(uint8_t* data, size_t blocks) {
    if (hardware_) return hardware::AesDecode(data, blocks, Bytes(decodeKeys_), rounds_);
    for (; blocks > 0; --blocks, data += 16) Run<-1>(data, decodeKeys_, rounds_, Tables.Decode, Tables.Inverse);
}

void TCipher_Rijndael::EncryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) {
    if (hardware_) hardware::AesEncodeCbc(data, blocks, chain, Bytes(encodeKeys_), rounds_);
    else TSymmetricAlgorithm::EncryptCbc(data, blocks, chain);
}

void TCipher_Rijndael::DecryptCbc(uint8_t* data, size_t blocks, uint8_t* chain) {
    if (hardware_) hardware::AesDecodeCbc(data, blocks, chain, Bytes(decodeKeys_), rounds_);
    else TSymmetricAlgorithm::DecryptCbc(data, blocks, chain);
}

void TCipher_Rijndael::XorStream(std::span<uint8_t> data) {
    constexpr size_t MostBlocks = 64;
    uint8_t stream[16 * MostBlocks];
    uint64_t high = LoadBE<uint64_t>(&iv_[0]), low = LoadBE<uint64_t>(&iv_[8]);
    // GCM counts in the last 32 bits of the block alone; otherwise all 128 bits form the counter.
    const uint64_t counted = Mode() == TCipherMode::cmGCM ? 0xFFFFFFFF : ~uint64_t(0);
    while (!data.empty()) {
        // An incomplete block uses up a whole counter: 20 bytes take two blocks, and the 12 spare
        // stream bytes are dropped. A later call starts with a fresh block.
        size_t count = std::min(data.size(), sizeof stream), blocks = (count + 15) / 16;
        for (size_t i = 0; i < blocks; ++i) {
            StoreBE<uint64_t>(stream + 16 * i, high);
            StoreBE<uint64_t>(stream + 16 * i + 8, low);
            low = (low & ~counted) | ((low + 1) & counted);
            // The carry into the upper half occurs only when all 64 lower bits count and have just
            // wrapped to 0.
            high += low == 0 && ~counted == 0;
        }
        EncodeBlocks(stream, blocks);
        XorInto(data.data(), stream, count);
        data = data.subspan(count);
    }
    StoreBE<uint64_t>(&iv_[0], high);
    StoreBE<uint64_t>(&iv_[8], low);
}

// ---------------------------------------------------------------- AES-GCM

void TCipher_Rijndael::PrepareAuthKey() {
    // GCM's hash key is the encrypted zero block, so the round keys must be in place before this.
    uint8_t key[16] = {};
    EncodeBlocks(key, 1);
    ghash_.SetKey(key);
    SecureZero(key, sizeof key);
}

void TCipher_Rijndael::SetIV(TByteView iv) {
    TSymmetricAlgorithm::SetIV(iv);
    if (Mode() != TCipherMode::cmGCM) return;
    usualIV_ = iv.size() == 12;
    if (usualIV_) return;
    // Other IVs are hashed, followed by a block with their length in bits, 128 for 16 bytes. This
    // needs the hash key and overwrites the state of ghash_, so it can't come between StartAuth
    // and FinishAuth.
    uint8_t lengths[16] = {};
    StoreBE<uint64_t>(lengths + 8, 8 * iv.size());
    ghash_.Reset();
    ghash_.Update(iv);
    ghash_.Update(lengths);
    ghash_.Get(firstCounter_.data());
}

void TCipher_Rijndael::StartAuth() {
    // The usual first counter block is the 12 bytes of the IV followed by a big-endian 1.
    if (usualIV_) StoreBE<uint32_t>(&iv_[12], 1);
    else std::copy(firstCounter_.begin(), firstCounter_.end(), iv_.begin());
    // The tag starts as the encrypted first counter block; FinishAuth lays the hash over it.
    std::copy(iv_.begin(), iv_.end(), tag_.begin());
    EncodeBlocks(tag_.data(), 1);
    ghash_.Reset();
    ghash_.Update(aad_);
}

void TCipher_Rijndael::FinishAuth(size_t length) {
    uint8_t block[16];
    // The closing block holds both lengths in bits, additional data first: 20 bytes are entered as
    // 160.
    StoreBE<uint64_t>(block, 8 * aad_.size());
    StoreBE<uint64_t>(block + 8, 8 * length);
    ghash_.Update(block);
    ghash_.Get(block);
    XorInto(tag_.data(), block, sizeof block);
}

}  // namespace lumaris
