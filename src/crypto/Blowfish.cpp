/*
 * Encrypts and decrypts 8-byte blocks with Blowfish, using a schedule of 18 key words and
 * substitution boxes. Key setup loads the digits of pi, XORs the key into the key words and lets
 * Churn replace the whole schedule with output of the cipher itself. TCipher_BlowfishLE can mix in
 * a salt as well, and its further calls build on the schedule that the earlier ones left.
 */
#include "crypto/Blowfish.h"

#include <vector>

#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {
// The fraction of pi, in the order of TSchedule.
constexpr uint32_t PiWords[] = {
#include "crypto/BlowfishTables.inc"
};
}  // namespace

TCipher_Blowfish::TCipher_Blowfish() : TCipher_Blowfish("TCipher_Blowfish", false) {}
TCipher_Blowfish::TCipher_Blowfish(const char* name, bool littleEndian)
    : TSymmetricAlgorithm(name, {8, 4, 56, 1}), littleEndian_(littleEndian) {}
TCipher_Blowfish::~TCipher_Blowfish() { SecureZero(&schedule_, sizeof schedule_); }

void TCipher_Blowfish::LoadTables() {
    // The copy fills key words and boxes in one go, so the table must match the schedule's size
    // exactly.
    static_assert(sizeof PiWords == sizeof schedule_);
    std::memcpy(&schedule_, PiWords, sizeof schedule_);
}

void TCipher_Blowfish::ExpandKey(TByteView key) {
    LoadTables();
    MixKey(key);
    Churn({});
}

void TCipher_Blowfish::MixKey(TByteView key) {
    if (key.empty()) throw EError("Invalid input arguments");
    size_t position = 0;
    for (uint32_t& word : schedule_.Keys) {
        uint32_t bytes = 0;
        // Repeats the key until all key words are covered: "abc" gives "abca", then "bcab". The
        // first byte is the highest, whatever the byte order of the blocks.
        for (int i = 0; i < 4; ++i) bytes = bytes << 8 | key[position++ % key.size()];
        word ^= bytes;
    }
}

void TCipher_Blowfish::Churn(std::span<const uint32_t> salt) {
    uint32_t left = 0, right = 0;
    size_t position = 0;
    auto fill = [&](uint32_t* words, size_t count) {
        for (size_t i = 0; i < count; i += 2) {
            if (!salt.empty()) {
                left ^= salt[position++ % salt.size()];
                right ^= salt[position++ % salt.size()];
            }
            // `left` and `right` run on from pair to pair and from the key words into the boxes,
            // and each call already uses the entries replaced before it. The order of filling is
            // therefore part of the result.
            Encode(left, right);
            words[i] = left;
            words[i + 1] = right;
        }
    };
    fill(schedule_.Keys, 18);
    for (auto& box : schedule_.Boxes) fill(box, 256);
}

inline uint32_t TCipher_Blowfish::Substitute(uint32_t x) const {
    const auto& boxes = schedule_.Boxes;
    return ((boxes[0][x >> 24] + boxes[1][x >> 16 & 255]) ^ boxes[2][x >> 8 & 255]) + boxes[3][x & 255];
}

void TCipher_Blowfish::Encode(uint32_t& left, uint32_t& right) const {
    // Two rounds in each pass, the halves trading roles, which saves swapping them after every
    // round.
    for (int i = 0; i < 16; i += 2) {
        left ^= schedule_.Keys[i];
        right ^= Substitute(left) ^ schedule_.Keys[i + 1];
        left ^= Substitute(right);
    }
    uint32_t last = left ^ schedule_.Keys[16];
    left = right ^ schedule_.Keys[17];
    right = last;
}

void TCipher_Blowfish::Decode(uint32_t& left, uint32_t& right) const {
    // The same steps as Encode with the key words taken from 17 down to 0, which undoes them.
    for (int i = 17; i > 1; i -= 2) {
        left ^= schedule_.Keys[i];
        right ^= Substitute(left) ^ schedule_.Keys[i - 1];
        left ^= Substitute(right);
    }
    uint32_t last = left ^ schedule_.Keys[1];
    left = right ^ schedule_.Keys[0];
    right = last;
}

template <void (TCipher_Blowfish::*Step)(uint32_t&, uint32_t&) const>
void TCipher_Blowfish::RunBlocks(uint8_t* data, size_t blocks) const {
    // Words are read high byte first unless the cipher is little-endian; the same swap restores
    // the order on writing.
    auto order = [&](uint32_t word) { return littleEndian_ ? word : SwapBytes(word); };
    for (; blocks > 0; --blocks, data += 8) {
        uint32_t left = order(Load<uint32_t>(data)), right = order(Load<uint32_t>(data + 4));
        (this->*Step)(left, right);
        Store<uint32_t>(data, order(left));
        Store<uint32_t>(data + 4, order(right));
    }
}

void TCipher_Blowfish::EncodeBlocks(uint8_t* data, size_t blocks) {
    RunBlocks<&TCipher_Blowfish::Encode>(data, blocks);
}
void TCipher_Blowfish::DecodeBlocks(uint8_t* data, size_t blocks) {
    RunBlocks<&TCipher_Blowfish::Decode>(data, blocks);
}

void TCipher_BlowfishLE::ExpandState(TByteView key, TByteView salt) {
    if (salt.empty() || salt.size() % 4 != 0) throw EError("Invalid Initialization Vector");
    std::vector<uint32_t> words(salt.size() / 4);
    for (size_t i = 0; i < words.size(); ++i) words[i] = LoadBE<uint32_t>(salt.data() + 4 * i);
    // Only the first call loads the tables and sets the IV; later ones mix key and salt into the
    // schedule as it stands.
    bool first = !HasKey();
    if (first) LoadTables();
    MixKey(key);
    Churn(words);
    if (!first) return;
    // The IV becomes the encrypted zero block.
    ClearIV();
    // Needs the finished schedule, so it follows Churn.
    EncodeBlocks(iv_.data(), 1);
    chain_ = iv_;
    KeyIsReady();
}

// Loads no tables and leaves the IV alone, so ExpandState has to come first.
void TCipher_BlowfishLE::ExpandZeroState(TByteView key) {
    MixKey(key);
    Churn({});
}

}  // namespace lumaris
