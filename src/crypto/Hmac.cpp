/*
 * Computes HMAC from saved hash states, and PBKDF2 on top of it. The constructor runs the key's
 * two blocks through the hash once and keeps the results in inner_ and outer_. hash_ does the work
 * on each message, and Final leaves it as a copy of inner_ again, so that Pbkdf2 can use one THMAC
 * for every iteration.
 */
#include "crypto/Hmac.h"

#include <algorithm>
#include <cerrno>

#include "crypto/CryptoUtil.h"

namespace lumaris {

THMAC::THMAC(THashFactory hash, TByteView key) {
    if (!hash) throw EError("Invalid input arguments");
    inner_ = hash();
    size_t size = std::max<size_t>(inner_->BlockSize(), 64);  // MD2 itself takes less at once
    TBytes block(size);
    // A key longer than the block is replaced by its digest. Final also resets inner_, which must
    // be fresh for the block below.
    if (key.size() > size) {
        inner_->Update(key);
        inner_->Final(std::span(block).first(inner_->HashSize()));
    } else {
        std::copy(key.begin(), key.end(), block.begin());
    }
    outer_ = inner_->Clone();
    for (uint8_t& byte : block) byte ^= 0x36;
    inner_->Update(block);
    // Takes 0x36 off again and puts 0x5C on in one step.
    for (uint8_t& byte : block) byte ^= 0x36 ^ 0x5C;
    outer_->Update(block);
    SecureZero(block);
    hash_ = inner_->Clone();
}

THMAC::THMAC(const THMAC& other)
    : inner_(other.inner_->Clone()), outer_(other.outer_->Clone()), hash_(other.hash_->Clone()) {}

void THMAC::CopyFrom(const THashAlgorithm& other) {
    const auto& mac = dynamic_cast<const THMAC&>(other);
    inner_ = mac.inner_->Clone();
    outer_ = mac.outer_->Clone();
    hash_ = mac.hash_->Clone();
}

void THMAC::Final(std::span<uint8_t> digest) {
    hash_->Final(digest);
    hash_->CopyFrom(*outer_);
    // The span carries the inner digest too, so its size must be exactly HashSize().
    hash_->Update(digest);
    hash_->Final(digest);
    hash_->CopyFrom(*inner_);
}

TBytes Pbkdf2(THashFactory hash, TByteView password, TByteView salt, uint32_t iterations, size_t size,
              const TDeadline& limit) {
    if (iterations == 0) throw EError("Invalid input arguments");
    THMAC mac(hash, password);
    TBytes block(mac.HashSize()), sum(mac.HashSize()), result;
    result.reserve(size);
    for (uint32_t number = 1; result.size() < size; ++number) {
        uint8_t bytes[4];
        StoreBE<uint32_t>(bytes, number);
        mac.Update(salt);
        mac.Update(bytes);
        mac.Final(std::span(block));
        sum = block;
        for (uint32_t i = 1; i < iterations; ++i) {
            if (i % 1024 == 0 && limit.Passed()) throw SocketException("Connection timed out", ETIMEDOUT);
            mac.Update(block);
            mac.Final(std::span(block));
            XorInto(sum.data(), block.data(), sum.size());
        }
        // The last block is cut: for 50 bytes from a 32-byte digest, the second gives 18.
        result.insert(result.end(), sum.begin(), sum.begin() + ptrdiff_t(std::min(sum.size(), size - result.size())));
    }
    SecureZero(block);
    SecureZero(sum);
    return result;
}

}  // namespace lumaris
