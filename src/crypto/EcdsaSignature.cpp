/*
 * Converts signatures between a pair of numbers and their DER and SSH forms, and does the
 * arithmetic modulo the group order that DSA and ECDSA have in common. A signer cuts the digest
 * with DigestToNumber, draws a nonce with RandomScalar, derives R from it in its own group, and
 * gets S from SolveSignature.
 */
#include "crypto/EcdsaSignature.h"

#include "base/HxErrors.h"
#include "crypto/Der.h"
#include "crypto/Random.h"

namespace lumaris {

TBytes TEcdsaSignature::ToDer() const { return DerEncode(derSequence, {DerEncodeInteger(R), DerEncodeInteger(S)}); }

TEcdsaSignature TEcdsaSignature::FromDer(TByteView bytes) {
    TDerReader whole(bytes), numbers = whole.Enter(derSequence);
    TEcdsaSignature result{numbers.Integer(), numbers.Integer()};
    numbers.End();
    whole.End();
    return result;
}

TBytes TEcdsaSignature::ToSsh() const {
    TBytes result;
    for (const TBigInteger* number : {&R, &S}) {
        // SSH numbers are signed and as short as possible: zero has no bytes at all, and a set top
        // bit needs a zero byte before it. So 0x80 is written as length 2, then 00 80.
        TBytes bytes = number->IsZero() ? TBytes() : number->GetBytes();
        if (!bytes.empty() && bytes[0] >= 0x80) bytes.insert(bytes.begin(), 0);
        result.resize(result.size() + 4);
        StoreBE<uint32_t>(result.data() + result.size() - 4, uint32_t(bytes.size()));
        result.insert(result.end(), bytes.begin(), bytes.end());
    }
    return result;
}

TEcdsaSignature TEcdsaSignature::FromSsh(TByteView bytes) {
    auto take = [&] {
        // SIZE_MAX marks input too short for a length. Both cases must be refused before subspan,
        // which checks nothing itself.
        size_t size = bytes.size() < 4 ? SIZE_MAX : LoadBE<uint32_t>(bytes.data());
        if (size == SIZE_MAX || size > bytes.size() - 4) throw EHxError(heUnexpectedEOP);
        TBigInteger number = TBigInteger::CreateFromBytes(bytes.subspan(4, size));
        bytes = bytes.subspan(4 + size);
        return number;
    };
    TBigInteger r = take();
    return {std::move(r), take()};
}

// As many bits from the left as the order has.
TBigInteger DigestToNumber(TByteView digest, const TBigInteger& order) {
    // A 512-bit digest with a 256-bit order is shifted right by 256; with a 521-bit order it stays
    // whole.
    size_t bits = order.BitCount(), given = 8 * digest.size();
    TBigInteger number = TBigInteger::CreateFromBytes(digest);
    return given > bits ? number >> (given - bits) : number;
}

// Every number is as likely as any other: signatures whose nonces lean to one side give the
// key away.
TBigInteger RandomScalar(const TBigInteger& order) {
    size_t bits = order.BitCount();
    TBytes bytes((bits + 7) / 8);
    TBigInteger result;
    // Numbers out of range are drawn again, not reduced, as reducing would favour small ones. The
    // mask cuts them to the order's bit length, so about half the draws or more succeed: 521 bits
    // take 66 bytes, the first masked with 1.
    do {
        RandomBytes(std::span(bytes));
        if (bits % 8) bytes[0] &= uint8_t((1 << bits % 8) - 1);
        result = TBigInteger::CreateFromBytes(bytes);
    } while (result.IsZero() || result >= order);
    SecureZero(bytes);
    return result;
}

TBigInteger SolveSignature(const TModulus& order, const TBigInteger& digest, const TBigInteger& secret,
                           const TBigInteger& r, const TBigInteger& nonce) {
    size_t words = order.Words();
    TBigInteger::TWords e(words), d(words), s(words), k(words);
    order.Enter(e.data(), digest);
    order.Enter(d.data(), secret);
    order.Enter(s.data(), r);
    order.Enter(k.data(), nonce);
    // The nonce must have an inverse, so it can't be zero modulo the order.
    order.Invert(k.data(), k.data());
    order.Multiply(s.data(), s.data(), d.data());
    order.Add(s.data(), s.data(), e.data());
    order.Multiply(s.data(), s.data(), k.data());
    return order.Leave(s.data());
}

}  // namespace lumaris
