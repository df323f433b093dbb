/*
 * Turns the key into a shuffled table of 256 bytes and XORs the stream drawn from it onto data.
 * The fresh table stays in start_, so that Reset can rewind without the key, while Apply moves
 * state_ on.
 */
#include "crypto/Rc4.h"

#include <utility>

#include "crypto/CryptoUtil.h"

namespace lumaris {

TCipher_RC4::TCipher_RC4() : TSymmetricAlgorithm("TCipher_RC4", {32, 5, 256, 1}) {}

TCipher_RC4::~TCipher_RC4() {
    SecureZero(&state_, sizeof state_);
    SecureZero(&start_, sizeof start_);
}

void TCipher_RC4::ExpandKey(TByteView key) {
    for (size_t i = 0; i < 256; ++i) start_.Table[i] = uint8_t(i);
    uint8_t j = 0;
    for (size_t i = 0; i < 256; ++i) {
        // A short key is repeated; it can't be empty, since SetKey demands at least 5 bytes.
        j = uint8_t(j + start_.Table[i] + key[i % key.size()]);
        std::swap(start_.Table[i], start_.Table[j]);
    }
    state_ = start_;
}

void TCipher_RC4::Reset() {
    TSymmetricAlgorithm::Reset();
    state_ = start_;
}

void TCipher_RC4::Apply(std::span<uint8_t> data) {
    uint8_t i = state_.I, j = state_.J, *table = state_.Table;
    for (uint8_t& byte : data) {
        uint8_t a = table[++i], b = table[j = uint8_t(j + a)];
        table[i] = b;
        table[j] = a;
        byte ^= table[uint8_t(a + b)];
    }
    state_.I = i;
    state_.J = j;
}

}  // namespace lumaris
