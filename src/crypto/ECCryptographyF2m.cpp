/*
 * Implements point arithmetic over a binary field, where adding and subtracting are both XOR.
 * Coordinates are turned into field elements by Enter, worked on, and turned back by Leave.
 * AddPoints works on plain coordinates and divides once per sum, while Multiply is a Montgomery
 * ladder that keeps x-coordinates as fractions and divides once at the end.
 */
#include "crypto/ECCryptographyF2m.h"

#include <utility>

#include "base/HxErrors.h"

namespace lumaris {

namespace {

using TElement = TBinaryField::TElement;

TElement operator^(TElement a, const TElement& b) {
    for (size_t i = 0; i < a.size(); ++i) a[i] ^= b[i];
    return a;
}

bool IsZero(const TElement& a) { return a == TElement{}; }

// The condition must be 0 or 1: 0 - 1 gives a mask of all ones, 0 - 0 one of zeros. Both cases do
// the same reads and writes, so no branch depends on a scalar's bit.
void SwapIf(uint64_t condition, TElement& a, TElement& b) {
    for (size_t i = 0; i < a.size(); ++i) {
        uint64_t difference = (a[i] ^ b[i]) & (0 - condition);
        a[i] ^= difference;
        b[i] ^= difference;
    }
}

const THxECPointBI Infinity{0, 0, true};

}  // namespace

THxECCryptographyF2m::THxECCryptographyF2m(THxECParameters parameters)
    : THxECCryptographyBI(std::move(parameters)),
      field_(Parameters().P),
      a_(field_.Enter(Parameters().A)),
      b_(field_.Enter(Parameters().B)) {
    // Comes last because checking the base point uses field_, a_ and b_.
    SetBasePoint();
}

bool THxECCryptographyF2m::IsPointOnCurve(const THxECPointBI& point) const {
    // An element has at most Degree() bits. Longer numbers are refused before Enter, so that no
    // coordinate stands for another one.
    if (point.X.BitCount() > field_.Degree() || point.Y.BitCount() > field_.Degree()) return false;
    TElement x = field_.Enter(point.X), y = field_.Enter(point.Y);
    // ((x + A) * x + y) * x + B = y^2
    TElement left = field_.Multiply(field_.Multiply(x ^ a_, x) ^ y, x) ^ b_;
    return left == field_.Square(y);
}

THxECPointBI THxECCryptographyF2m::AddPoints(const THxECPointBI& a, const THxECPointBI& b) const {
    if (a.IsInfinity) return b;
    if (b.IsInfinity) return a;
    TElement x1 = field_.Enter(a.X), y1 = field_.Enter(a.Y), x2 = field_.Enter(b.X), y2 = field_.Enter(b.Y), slope, x,
             y;
    if (x1 != x2) {
        slope = field_.Multiply(y1 ^ y2, field_.Inverse(x1 ^ x2));
        x = field_.Square(slope) ^ slope ^ a_ ^ x1 ^ x2;
    } else {
        // With equal x the points are the same or each other's negatives, since the negative of
        // (x, y) is (x, x + y). A point with x = 0 is its own negative, and the slope would divide
        // by 0.
        if (y1 != y2 || IsZero(x1)) return Infinity;
        slope = field_.Multiply(y1, field_.Inverse(x1)) ^ x1;
        x = field_.Square(slope) ^ slope ^ a_;
    }
    y = field_.Multiply(x1 ^ x, slope) ^ x ^ y1;
    return {field_.Leave(x), field_.Leave(y)};
}

// Goes through the scalar's bits with the multiples k and k + 1, which always differ by the
// point: their x-coordinates X/Z suffice, and each bit costs the same.
THxECPointBI THxECCryptographyF2m::Multiply(const THxECPointBI& point, const TBigInteger& scalar) const {
    if (point.IsInfinity) return point;
    const TElement x = field_.Enter(point.X), y = field_.Enter(point.Y);
    // The recovery of y divides by x, so this point can't take the ladder. Scalar 3 gives the
    // point itself, 2 or 0 give infinity.
    if (IsZero(x)) return scalar.IsOdd() ? point : Infinity;  // twice this point is infinity
    // The ladder starts at k = 0, infinity as 1/0, and k + 1 = 1, the point as x/1. For scalar 5,
    // binary 101, the pairs are (0, 1), (1, 2), (2, 3), (5, 6); leading zeros leave (0, 1) as it
    // is.
    TElement one{1}, x1 = one, z1{}, x2 = x, z2 = one;
    for (size_t bit = std::max(Parameters().N.BitCount(), scalar.BitCount()); bit-- > 0;) {
        uint64_t set = scalar.TestBit(bit);
        // For a set bit k + 1 is the one to double, so the two change places here and back again
        // after the step.
        SwapIf(set, x1, x2);
        SwapIf(set, z1, z2);
        // The second becomes the sum, the first is doubled.
        TElement a = field_.Multiply(x1, z2), b = field_.Multiply(x2, z1);
        z2 = field_.Square(a ^ b);
        x2 = field_.Multiply(x, z2) ^ field_.Multiply(a, b);
        TElement xx = field_.Square(x1), zz = field_.Square(z1);
        z1 = field_.Multiply(xx, zz);
        // As a fraction this is x^2 + B / x^2, the x-coordinate of the doubled point.
        x1 = field_.Square(xx) ^ field_.Multiply(b_, field_.Square(zz));
        SwapIf(set, x1, x2);
        SwapIf(set, z1, z2);
    }
    if (IsZero(z1)) return Infinity;
    if (IsZero(z2)) return {point.X, field_.Leave(x ^ y)};  // k + 1 is infinity: k is the point's negative
    // y follows from both x-coordinates.
    TElement zz = field_.Multiply(z1, z2), inverse = field_.Inverse(field_.Multiply(x, zz));
    // The single inverse is 1 / (x * z1 * z2); times x * z2 it leaves 1 / z1.
    TElement resultX = field_.Multiply(x1, field_.Multiply(inverse, field_.Multiply(x, z2)));
    TElement sum = field_.Multiply(x1 ^ field_.Multiply(x, z1), x2 ^ field_.Multiply(x, z2)) ^
                   field_.Multiply(field_.Square(x) ^ y, zz);
    TElement resultY = field_.Multiply(field_.Multiply(x ^ resultX, sum), inverse) ^ y;
    return {field_.Leave(resultX), field_.Leave(resultY)};
}

}  // namespace lumaris
