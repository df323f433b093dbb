// The curve is -x^2 + y^2 = 1 + d x^2 y^2. A point is (X, Y, Z, T) for x = X/Z, y = Y/Z and
// T = XY/Z; the formulas for sums hold for all points.
#include "crypto/Ed25519.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "crypto/CryptoUtil.h"
#include "crypto/Hash.h"
#include "crypto/Modulus.h"

namespace lumaris {

namespace {

using TField = TField25519;

// The constant d of the curve equation, -121665/121666. It is computed on first use, because it
// takes an inversion.
const TField& D() {
    static const TField d = TField() - TField(121665) * TField(121666).Inverse();
    return d;
}

// The default is the neutral point (0, 1), from which the sums below start.
struct TPoint {
    TField X, Y = 1, Z = 1, T;
};

// A point made ready for being added: y + x, y - x, 2z, 2dt, all times the same.
struct TAddend {
    // The defaults are the neutral point in this form: 0 + 1, 1 - 0, 2 * 1 and 0. MultiplyBase
    // needs that for a digit of zero.
    TField Sum = 1, Difference = 1, TwiceZ = 2, TwiceDT;

    TAddend() = default;
    explicit TAddend(const TPoint& p)
        : Sum(p.Y + p.X), Difference(p.Y - p.X), TwiceZ(p.Z + p.Z), TwiceDT((p.T + p.T) * D()) {}
    static void Select(TAddend& a, const TAddend& b, uint64_t mask) {
        TField::Select(a.Sum, b.Sum, mask);
        TField::Select(a.Difference, b.Difference, mask);
        TField::Select(a.TwiceZ, b.TwiceZ, mask);
        TField::Select(a.TwiceDT, b.TwiceDT, mask);
    }
    // The negative of (x, y) is (-x, y), so y + x and y - x trade places and only the product with
    // x changes its sign.
    TAddend Negative() const {
        TAddend result = *this;
        std::swap(result.Sum, result.Difference);
        result.TwiceDT = TField() - TwiceDT;
        return result;
    }
};

TPoint Add(const TPoint& p, const TAddend& q) {
    TField a = (p.Y - p.X) * q.Difference, b = (p.Y + p.X) * q.Sum, c = p.T * q.TwiceDT, d = p.Z * q.TwiceZ;
    TField e = b - a, f = d - c, g = d + c, h = b + a;
    return {e * f, g * h, f * g, e * h};
}

// Doesn't read T, but sets it for the next Add. Here e, f, g and h all have the opposite sign of
// the textbook formula; each result is a product of two of them, so the signs cancel.
TPoint Double(const TPoint& p) {
    TField a = p.X.Square(), b = p.Y.Square(), c = p.Z.Square();
    TField h = a + b, e = h - (p.X + p.Y).Square(), g = a - b, f = c + c + g;
    return {e * f, g * h, f * g, e * h};
}

T32Bytes Encode(const TPoint& p) {
    TField inverse = p.Z.Inverse();
    T32Bytes bytes = (p.Y * inverse).ToBytes();
    // y is below 2^255, which leaves the top bit of the last byte free for the sign of x.
    bytes[31] ^= uint8_t((p.X * inverse).IsNegative() << 7);
    return bytes;
}

std::optional<TPoint> Decode(const T32Bytes& bytes) {
    static const TField rootOfMinus1 = [] {
        TField two = 2;  // 2^((p - 1) / 4), and (p - 1) / 4 = 2 * (p - 5) / 8 + 1
        return two.PowerP58().Square() * two;
    }();
    TPoint p;
    p.Y = TField::FromBytes(bytes.data());
    TField yy = p.Y.Square(), u = (yy - 1) * 1, v = yy * D() + 1, v3 = v.Square() * v;
    // x^2 must be u/v. One power gives the candidate u * v^3 * (u * v^7)^((p - 5) / 8) without a
    // separate inversion.
    p.X = (v3.Square() * v * u).PowerP58() * v3 * u;
    TField square = v * p.X.Square();
    // If u/v is a square, v * x^2 is now u or -u. In the second case a factor whose square is -1
    // mends it; anything else means that no point has this y.
    if (!(square - u).IsZero()) {
        if (!(square + u).IsZero()) return {};
        p.X = p.X * rootOfMinus1;
    }
    if (p.X.IsNegative() != bool(bytes[31] >> 7)) p.X = (TField() - p.X) * 1;
    p.T = p.X * p.Y;
    return p;
}

// (j + 1) * 256^i times the base point, for a scalar's digits in either half of each byte.
struct TBaseTable {
    // Row i belongs to byte i of the scalar. The eight doublings after each row multiply the base
    // by 256 for the next one.
    TAddend Entry[32][8];
    TBaseTable() {
        T32Bytes encoded;
        encoded.fill(0x66);  // y = 4/5
        encoded[0] = 0x58;
        TPoint base = *Decode(encoded);
        for (auto& row : Entry) {
            TAddend addend(base);
            TPoint multiple = base;
            for (TAddend& entry : row) {
                entry = TAddend(multiple);
                multiple = Add(multiple, addend);
            }
            for (int i = 0; i < 8; ++i) base = Double(base);
        }
    }
};

// REQUIRES: the scalar is below 2^255
TPoint MultiplyBase(const T32Bytes& scalar) {
    static const TBaseTable table;
    // Digits of -8 to 8, each of them found by reading the whole row.
    int8_t digits[64];
    int carry = 0;
    // Digits from 8 up become negative and carry one into the next, which halves the table. A byte
    // 0x0F gives -1 and then 1, as 16 - 1 = 15. The last digit can't pass on a carry: a scalar
    // below 2^255 has at most 7 there, so with the carry it is at most 8 and still in the table.
    for (size_t i = 0; i < 64; ++i) {
        int digit = (scalar[i / 2] >> i % 2 * 4 & 15) + carry;
        carry = i < 63 ? (digit + 8) >> 4 : 0;
        digits[i] = int8_t(digit - 16 * carry);
    }
    auto entry = [&](size_t i) {
        // All ones for a negative digit, else zero; the next line then gives the absolute value
        // without a branch. For -3 that is (-3 ^ -1) + 1 = 3.
        uint64_t negative = 0 - uint64_t(uint8_t(digits[i]) >> 7);
        uint64_t size = (uint64_t(int64_t(digits[i])) ^ negative) - negative;
        TAddend result;
        // Subtracting 1 from j ^ size sets the top bit only where the two are equal, so the mask
        // picks one entry while all eight are read. Neither branches nor addresses depend on the
        // secret digit. Size 0 matches none and leaves the neutral point.
        for (uint64_t j = 1; j <= 8; ++j)
            TAddend::Select(result, table.Entry[i / 2][j - 1], 0 - (((j ^ size) - 1) >> 63));
        TAddend::Select(result, result.Negative(), negative);
        return result;
    };
    TPoint sum;
    // Digit i counts 16^i times, but the rows step by 256. So the odd digits are summed first,
    // multiplied by 16 with four doublings, and the even ones added after that.
    for (size_t i = 1; i < 64; i += 2) sum = Add(sum, entry(i));
    for (int i = 0; i < 4; ++i) sum = Double(sum);
    for (size_t i = 0; i < 64; i += 2) sum = Add(sum, entry(i));
    SecureZero(digits, sizeof digits);
    return sum;
}

// In a time that tells the scalar.
TPoint Multiply(const TPoint& point, const T32Bytes& scalar) {
    // Fit for public scalars only, like the hash in Ed25519Verify. Entry 0 is never read, since
    // zero digits are skipped.
    TAddend table[16];
    TPoint multiple;
    for (int i = 1; i < 16; ++i) {
        multiple = i == 1 ? point : Add(multiple, table[1]);
        table[i] = TAddend(multiple);
    }
    TPoint sum;
    for (size_t i = 64; i-- > 0;) {
        for (int j = 0; j < 4; ++j) sum = Double(sum);
        if (int digit = scalar[i / 2] >> i % 2 * 4 & 15) sum = Add(sum, table[digit]);
    }
    return sum;
}

// Numbers modulo the order of the base point, 2^252 + 27742317777372353535851937790883648493.
class TOrder {
public:
    // Holds nonces and private scalars, so each copy, temporaries included, wipes itself.
    struct TNumber {
        uint64_t Words[4];
        ~TNumber() { SecureZero(Words, sizeof Words); }
    };

    static const TOrder& Get() {
        static const TOrder order;
        return order;
    }
    bool Contains(TByteView bytes) const { return TBigInteger::CreateFromBytesLE(bytes) < modulus_.Value(); }
    // 32 or 64 little-endian bytes. The upper half counts 2^256 times.
    TNumber Enter(TByteView bytes) const {
        // Multiply divides by 2^256 on the way, and the factors make up for it. The bytes may
        // exceed the order, as the scalar in TSecret does.
        TNumber result = Scaled(bytes.data(), radix_);
        if (bytes.size() > 32) modulus_.Add(result.Words, result.Words, Scaled(bytes.data() + 32, radixSquared_).Words);
        return result;
    }
    T32Bytes Leave(const TNumber& value) const {
        // A plain 1, not one brought into the modulus's form: multiplying by it takes the value
        // out of that form.
        const uint64_t one[4] = {1};
        TNumber result;
        modulus_.Multiply(result.Words, value.Words, one);
        T32Bytes bytes;
        // Copied as it lies in memory, which gives little-endian bytes only on a little-endian
        // machine; Scaled relies on the same.
        std::memcpy(bytes.data(), result.Words, bytes.size());
        return bytes;
    }
    // a * b + c
    TNumber MultiplyAdd(const TNumber& a, const TNumber& b, const TNumber& c) const {
        TNumber result;
        modulus_.Multiply(result.Words, a.Words, b.Words);
        modulus_.Add(result.Words, result.Words, c.Words);
        return result;
    }

private:
    TOrder()
        : modulus_(
              TBigInteger::CreateFromString("1000000000000000000000000000000014DEF9DEA2F79CD65812631A5CF5D3ED", 16)) {
        modulus_.Enter(radix_, TBigInteger(1) << 256);
        modulus_.Multiply(radixSquared_, radix_, radix_);
    }
    TNumber Scaled(const uint8_t* bytes, const uint64_t* factor) const {
        TNumber result;
        std::memcpy(result.Words, bytes, sizeof result.Words);
        modulus_.Multiply(result.Words, result.Words, factor);
        return result;
    }

    TModulus modulus_;
    uint64_t radix_[4], radixSquared_[4];
};

struct TSecret {
    T32Bytes Scalar, Prefix;
    explicit TSecret(const T32Bytes& seed) {
        TBytes hash = THash_SHA2_512().ComputeHash(seed);
        // Clearing the three low bits makes the scalar a multiple of 8. Clearing bit 255 and
        // setting bit 254 keeps it below 2^255, as MultiplyBase requires.
        hash[0] &= 248;
        hash[31] = uint8_t((hash[31] & 63) | 64);
        std::copy_n(hash.begin(), 32, Scalar.begin());
        std::copy_n(hash.begin() + 32, 32, Prefix.begin());
        SecureZero(hash);
    }
    ~TSecret() { SecureZero(this, sizeof *this); }
};

TBytes Hash(std::initializer_list<TByteView> pieces) {
    THash_SHA2_512 hash;
    for (TByteView piece : pieces) hash.Update(piece);
    return hash.Final();
}

}  // namespace

T32Bytes Ed25519PublicKeyFromSeed(const T32Bytes& seed) { return Encode(MultiplyBase(TSecret(seed).Scalar)); }

TBytes Ed25519Sign(TByteView message, const T32Bytes& seed, const T32Bytes& publicKey) {
    const TOrder& order = TOrder::Get();
    TSecret secret(seed);
    // The nonce comes from the secret prefix and the message, not from a random generator: the
    // same message and seed give the same signature, and different messages get different nonces.
    TBytes nonceHash = Hash({secret.Prefix, message});
    TOrder::TNumber nonce = order.Enter(nonceHash);
    SecureZero(nonceHash);
    T32Bytes scalar = order.Leave(nonce), r = Encode(MultiplyBase(scalar));
    SecureZero(scalar.data(), scalar.size());
    // s = k * a + nonce, where k is the hash of r, public key and message, and a the secret
    // scalar.
    T32Bytes s =
        order.Leave(order.MultiplyAdd(order.Enter(Hash({r, publicKey, message})), order.Enter(secret.Scalar), nonce));
    TBytes signature(64);
    std::copy(r.begin(), r.end(), signature.begin());
    std::copy(s.begin(), s.end(), signature.begin() + 32);
    return signature;
}

bool Ed25519Verify(TByteView message, TByteView signature, const T32Bytes& publicKey) {
    const TOrder& order = TOrder::Get();
    // An s that isn't reduced would make a second signature out of each valid one.
    if (signature.size() != 64 || !order.Contains(signature.subspan(32))) return false;
    std::optional<TPoint> point = Decode(publicKey);
    if (!point) return false;
    TByteView r = signature.first(32);
    T32Bytes s;
    std::copy_n(signature.begin() + 32, 32, s.begin());
    T32Bytes k = order.Leave(order.Enter(Hash({r, publicKey, message})));
    // A valid s gives s * B = R + k * A, so s * B - k * A must encode to the r of the signature.
    // Thus r is compared as bytes and never decoded. The range check above also keeps s within
    // what MultiplyBase takes.
    TPoint expected = Add(MultiplyBase(s), TAddend(Multiply(*point, k)).Negative());
    return std::ranges::equal(Encode(expected), r);
}

}  // namespace lumaris
