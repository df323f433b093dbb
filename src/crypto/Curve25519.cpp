/*
 * Computes modulo 2^255 - 19 and builds the X25519 ladder on that. Products are summed in 128 bits
 * for each part and go through Carry, which brings the parts back to about 51 bits; sums and
 * differences skip this and leave it to the next product. One value can therefore have several
 * forms until ToBytes picks the one below the prime.
 */
#include "crypto/Curve25519.h"

#include "crypto/CryptoUtil.h"

namespace lumaris {

namespace {

using TWide = unsigned __int128;
constexpr uint64_t Mask = (uint64_t(1) << 51) - 1;

// 2^255 equals 19.
inline TField25519 Carry(const TWide* sums) {
    TField25519 r;
    TWide sum = sums[0];
    for (int i = 0; i < 5; ++i) {
        r.Part[i] = uint64_t(sum) & Mask;
        uint64_t carry = uint64_t(sum >> 51);
        // The last sum has no terms multiplied by 19, which leaves its carry small enough for this
        // product to fit 64 bits.
        if (i < 4) sum = sums[i + 1] + carry;
        else r.Part[0] += carry * 19;
    }
    // The folded carry can lift part 0 over 51 bits again. Part 1 takes the excess and may end
    // slightly above 51 bits itself.
    r.Part[1] += r.Part[0] >> 51;
    r.Part[0] &= Mask;
    return r;
}

inline TField25519 SquareOnce(const TField25519& value) {
    const uint64_t* a = value.Part;
    // Mixed products occur twice, hence the doubling; places that add up to 5 or more wrap round,
    // hence the 19. So a[1] * a[4] counts 2 * 19 times in part 0.
    uint64_t a0 = a[0] * 2, a1 = a[1] * 2, a3 = a[3] * 19, a4 = a[4] * 19;
    const TWide sums[5] = {TWide(a[0]) * a[0] + TWide(a1) * a4 + TWide(a[2] * 2) * a3,
                           TWide(a0) * a[1] + TWide(a[2] * 2) * a4 + TWide(a[3]) * a3,
                           TWide(a0) * a[2] + TWide(a[1]) * a[1] + TWide(a[3] * 2) * a4,
                           TWide(a0) * a[3] + TWide(a1) * a[2] + TWide(a[4]) * a4,
                           TWide(a0) * a[4] + TWide(a1) * a[3] + TWide(a[2]) * a[2]};
    return Carry(sums);
}

}  // namespace

TField25519 operator+(const TField25519& a, const TField25519& b) {
    TField25519 r;
    for (int i = 0; i < 5; ++i) r.Part[i] = a.Part[i] + b.Part[i];
    return r;
}

// Adds four times the prime first, so that no part goes below 0.
TField25519 operator-(const TField25519& a, const TField25519& b) {
    TField25519 r;
    // The parts added are 2^53 - 76 and then 2^53 - 4. A sum of two products stays below them, but
    // a difference may not, and as `b` it could wrap below 0.
    for (int i = 0; i < 5; ++i) r.Part[i] = a.Part[i] + 4 * (i ? Mask : Mask - 18) - b.Part[i];
    return r;
}

TField25519 operator*(const TField25519& x, const TField25519& y) {
    const uint64_t *a = x.Part, *b = y.Part;
    uint64_t b1 = b[1] * 19, b2 = b[2] * 19, b3 = b[3] * 19, b4 = b[4] * 19;
    const TWide sums[5] = {
        TWide(a[0]) * b[0] + TWide(a[1]) * b4 + TWide(a[2]) * b3 + TWide(a[3]) * b2 + TWide(a[4]) * b1,
        TWide(a[0]) * b[1] + TWide(a[1]) * b[0] + TWide(a[2]) * b4 + TWide(a[3]) * b3 + TWide(a[4]) * b2,
        TWide(a[0]) * b[2] + TWide(a[1]) * b[1] + TWide(a[2]) * b[0] + TWide(a[3]) * b4 + TWide(a[4]) * b3,
        TWide(a[0]) * b[3] + TWide(a[1]) * b[2] + TWide(a[2]) * b[1] + TWide(a[3]) * b[0] + TWide(a[4]) * b4,
        TWide(a[0]) * b[4] + TWide(a[1]) * b[3] + TWide(a[2]) * b[2] + TWide(a[3]) * b[1] + TWide(a[4]) * b[0]};
    return Carry(sums);
}

TField25519 TField25519::Square(int times) const {
    TField25519 r = SquareOnce(*this);
    while (--times > 0) r = SquareOnce(r);
    return r;
}

// Both powers begin with 250 one-bits: `ones` collects 5, 10, 20, ... of them.
static TField25519 PowerOf250Ones(const TField25519& z, TField25519& z11) {
    TField25519 z2 = z.Square(), z9 = z * z2.Square(2);
    z11 = z9 * z2;
    // Here 22 + 9 = 31, five one-bits. Squaring n times shifts the exponent up by n bits, and the
    // factor fills the gap with ones.
    TField25519 ones5 = z11.Square() * z9, ones10 = ones5.Square(5) * ones5, ones20 = ones10.Square(10) * ones10;
    TField25519 ones40 = ones20.Square(20) * ones20, ones50 = ones40.Square(10) * ones10;
    TField25519 ones100 = ones50.Square(50) * ones50, ones200 = ones100.Square(100) * ones100;
    return ones200.Square(50) * ones50;
}

TField25519 TField25519::Inverse() const {
    TField25519 z11, ones = PowerOf250Ones(*this, z11);
    // The exponent is (2^250 - 1) * 32 + 11 = 2^255 - 21, the prime less 2, which inverts by
    // Fermat's theorem.
    return ones.Square(5) * z11;
}

TField25519 TField25519::PowerP58() const {
    TField25519 z11, ones = PowerOf250Ones(*this, z11);
    // (2^250 - 1) * 4 + 1 = 2^252 - 3, which is (p - 5) / 8.
    return ones.Square(2) * *this;
}

TField25519 TField25519::FromBytes(const uint8_t* bytes) {
    TField25519 r;
    r.Part[0] = Load<uint64_t>(bytes) & Mask;
    r.Part[1] = Load<uint64_t>(bytes + 6) >> 3 & Mask;
    r.Part[2] = Load<uint64_t>(bytes + 12) >> 6 & Mask;
    r.Part[3] = Load<uint64_t>(bytes + 19) >> 1 & Mask;
    // Part 4 begins at bit 204, in byte 25, but eight bytes from there would run past the 32.
    // Reading from byte 24 and shifting by 12 ends exactly at the last one.
    r.Part[4] = Load<uint64_t>(bytes + 24) >> 12 & Mask;
    return r;
}

T32Bytes TField25519::ToBytes() const {
    uint64_t h[5];
    std::memcpy(h, Part, sizeof h);
    auto carry = [&] {
        for (int i = 0; i < 4; ++i) h[i + 1] += h[i] >> 51, h[i] &= Mask;
        uint64_t top = h[4] >> 51;
        h[4] &= Mask;
        return top;
    };
    // After the second pass all parts are below 2^51: if the number wraps once more, what remains
    // is so small that part 0 has room for another 19.
    for (int pass = 0; pass < 2; ++pass) h[0] += carry() * 19;
    // Adding 19 reaches 2^255 exactly when the number isn't below the prime.
    uint64_t above = h[0] + 19;
    for (int i = 1; i < 5; ++i) above = h[i] + (above >> 51);
    h[0] += 19 * (above >> 51);
    // Dropping the returned top bit takes away 2^255, which with the 19 added subtracts the prime.
    // The prime itself becomes 2^255 and so 0.
    carry();
    T32Bytes bytes;
    Store<uint64_t>(&bytes[0], h[0] | h[1] << 51);
    Store<uint64_t>(&bytes[8], h[1] >> 13 | h[2] << 38);
    Store<uint64_t>(&bytes[16], h[2] >> 26 | h[3] << 25);
    Store<uint64_t>(&bytes[24], h[3] >> 39 | h[4] << 12);
    return bytes;
}

void TField25519::Select(TField25519& a, const TField25519& b, uint64_t mask) {
    for (int i = 0; i < 5; ++i) a.Part[i] ^= (a.Part[i] ^ b.Part[i]) & mask;
}

void TField25519::Swap(TField25519& a, TField25519& b, uint64_t mask) {
    for (int i = 0; i < 5; ++i) {
        uint64_t difference = (a.Part[i] ^ b.Part[i]) & mask;
        a.Part[i] ^= difference;
        b.Part[i] ^= difference;
    }
}

T32Bytes X25519ScalarMult(const T32Bytes& scalar, const T32Bytes& u) {
    T32Bytes e = scalar;
    // Makes the scalar a multiple of 8, with bit 254 set and bit 255 clear, so the ladder can
    // begin at bit 254 for every scalar.
    e[0] &= 248;
    e[31] = uint8_t((e[31] & 127) | 64);
    TField25519 x1 = TField25519::FromBytes(u.data()), x2 = 1, z2, x3 = x1, z3 = 1;
    uint64_t swapped = 0;
    for (int t = 254; t >= 0; --t) {
        uint64_t bit = 0 - uint64_t(e[size_t(t) / 8] >> t % 8 & 1);
        // Swaps only where this bit differs from the one before, which undoes the last swap and
        // makes the new one in a single step. The exchange after the loop undoes the final one.
        TField25519::Swap(x2, x3, swapped ^ bit);
        TField25519::Swap(z2, z3, swapped ^ bit);
        swapped = bit;
        TField25519 a = x2 + z2, b = x2 - z2, da = (x3 - z3) * a, cb = (x3 + z3) * b;
        TField25519 aa = a.Square(), bb = b.Square(), difference = aa - bb;
        x3 = (da + cb).Square();
        z3 = x1 * (da - cb).Square();
        x2 = aa * bb;
        // aa equals bb + difference, so this is the usual aa + 121665 * difference.
        z2 = difference * (bb + difference * 121666);
    }
    TField25519::Swap(x2, x3, swapped);
    TField25519::Swap(z2, z3, swapped);
    SecureZero(e.data(), e.size());
    // When z2 is 0 its inverse is 0 too, and the result is all zeros.
    return (x2 * z2.Inverse()).ToBytes();
}

}  // namespace lumaris
