// Inside, a point is (X, Y, Z) for the coordinates X/Z^2 and Y/Z^3: so only the last step has
// to divide. The point at infinity has a Z of 0. All numbers are in the form of TModulus.
#include "crypto/ECCryptographyFp.h"

#include "base/HxErrors.h"
#include "crypto/Cpu.h"
#include "crypto/ModulusWords.h"
#include "crypto/P256Hardware.h"

namespace lumaris {

namespace {

// The prime fields of the known curves need 3 to 9 words; three widths serve them all.
size_t WordsFor(const TBigInteger& prime) {
    size_t words = (prime.BitCount() + 63) / 64;
    return words <= 4 ? 4 : words <= 6 ? 6 : 9;
}

// How numbers are multiplied: the prime of P-256 allows for faster ways.
enum class TField { Any, P256, P256Hardware };

template <size_t N, TField Field = TField::Any>
class TPrimeCurve {
public:
    struct TNumber {
        uint64_t Words[N];
    };
    struct TPoint {
        TNumber X, Y, Z;
    };
    struct TBasePoint {  // with a Z of 1
        TNumber X, Y;
    };

    TPrimeCurve(const TModulus& field, const TBigInteger& a)
        : field_(field),
          p_(field.ValueWords()),
          inverse_(field.Inverse()),
          a_(Enter(a)),
          aIsMinus3_(a + 3 == field.Value()) {}

    TPoint Enter(const THxECPointBI& point) const {
        TPoint result{Enter(point.X), Enter(point.Y), {}};
        if (!point.IsInfinity) std::copy_n(field_.One(), N, result.Z.Words);
        return result;
    }
    THxECPointBI Leave(const TPoint& point) const {
        if (IsZero(point.Z)) return {0, 0, true};
        TNumber inverse = Invert(point.Z), square = Sqr(inverse), x = Mul(point.X, square),
                y = Mul(point.Y, Mul(square, inverse));
        return {field_.Leave(x.Words), field_.Leave(y.Words)};
    }

    TPoint Double(const TPoint& p) const {
        TNumber yy = Sqr(p.Y), zz = Sqr(p.Z), slope;
        if (aIsMinus3_) {
            slope = Mul(Sub(p.X, zz), Add(p.X, zz));
        } else {
            slope = Sqr(p.X);
        }
        slope = Add(slope, Add(slope, slope));
        if (!aIsMinus3_) slope = Add(slope, Mul(a_, Sqr(zz)));
        yy = Add(yy, yy);
        TNumber s = Mul(p.X, yy), eight = Sqr(yy);
        s = Add(s, s), eight = Add(eight, eight);
        TPoint r;
        r.Z = Mul(p.Y, p.Z), r.Z = Add(r.Z, r.Z);
        r.X = Sub(Sqr(slope), Add(s, s));
        r.Y = Sub(Mul(slope, Sub(s, r.X)), eight);
        return r;
    }

    TPoint Add(const TPoint& p, const TPoint& q) const {
        TNumber pzz = Sqr(p.Z), qzz = Sqr(q.Z);
        TNumber u = Mul(p.X, qzz), s = Mul(p.Y, Mul(q.Z, qzz));
        TNumber h = Sub(Mul(q.X, pzz), u), slope = Sub(Mul(q.Y, Mul(p.Z, pzz)), s);
        TNumber hh = Sqr(h), hhh = Mul(h, hh), v = Mul(u, hh);
        TPoint r;
        r.Z = Mul(Mul(p.Z, q.Z), h);
        r.X = Sub(Sub(Sqr(slope), hhh), Add(v, v));
        r.Y = Sub(Mul(slope, Sub(v, r.X)), Mul(s, hhh));
        // Never so in a product but for scalars next to N or 0, so it tells nothing.
        uint64_t pFinite = ~ZeroMask(p.Z), qFinite = ~ZeroMask(q.Z);
        if (ZeroMask(h) & ZeroMask(slope) & pFinite & qFinite) return Double(p);
        Select(r, q, ~pFinite);
        Select(r, p, ~qFinite);
        return r;
    }

    TPoint Add(const TPoint& p, const TBasePoint& q) const {
        TNumber pzz = Sqr(p.Z), h = Sub(Mul(q.X, pzz), p.X), slope = Sub(Mul(q.Y, Mul(p.Z, pzz)), p.Y);
        TNumber hh = Sqr(h), hhh = Mul(h, hh), v = Mul(p.X, hh);
        TPoint r;
        r.Z = Mul(p.Z, h);
        r.X = Sub(Sub(Sqr(slope), hhh), Add(v, v));
        r.Y = Sub(Mul(slope, Sub(v, r.X)), Mul(p.Y, hhh));
        uint64_t pFinite = ~ZeroMask(p.Z);
        if (ZeroMask(h) & ZeroMask(slope) & pFinite) return Double(p);
        TPoint only{q.X, q.Y, {}};
        std::copy_n(field_.One(), N, only.Z.Words);
        Select(r, only, ~pFinite);
        return r;
    }

    // A scalar is cut into windows with digits from -16 to 16, so that a table of 16 multiples
    // does; each entry of it is read to find one.
    TPoint Multiply(const TPoint& point, const TBigInteger& scalar, size_t bits) const {
        constexpr size_t width = 5;
        TPoint table[1 << (width - 1)] = {point}, result{};
        for (size_t i = 1; i < std::size(table); ++i)
            table[i] = i % 2 ? Double(table[i / 2]) : Add(table[i - 1], point);
        for (size_t window = WindowCount<width>(std::max(bits, scalar.BitCount())); window-- > 0;) {
            for (size_t i = 0; i < width; ++i) result = Double(result);
            auto [digit, negative] = Digit<width>(scalar, window);
            TPoint addend = Find(table, digit);
            Select(addend.Y, Sub({}, addend.Y), negative);
            result = Add(result, addend);
        }
        SecureZero(table, sizeof table);
        return result;
    }

    // The multiples of the base point are known for every window: so nothing has to be doubled.
    static constexpr size_t BaseWidth = 6;
    using TBaseWindow = TBasePoint[1 << (BaseWidth - 1)];

    std::vector<uint64_t> MakeBaseTable(TPoint base, size_t bits) const {
        constexpr size_t entries = 1 << (BaseWidth - 1);
        std::vector<TPoint> points;
        for (size_t window = WindowCount<BaseWidth>(bits); window-- > 0;) {
            size_t first = points.size();
            points.push_back(base);
            for (size_t i = 1; i < entries; ++i)
                points.push_back(i % 2 ? Double(points[first + i / 2]) : Add(points[first + i - 1], base));
            base = Double(points.back());
        }
        // One division for all: each Z's inverse is the product's, times all other Zs.
        std::vector<TNumber> products(points.size() + 1);
        std::copy_n(field_.One(), N, products[0].Words);
        for (size_t i = 0; i < points.size(); ++i) products[i + 1] = Mul(products[i], points[i].Z);
        TNumber inverse = Invert(products.back());
        std::vector<uint64_t> table(points.size() * sizeof(TBasePoint) / sizeof(uint64_t));
        for (size_t i = points.size(); i-- > 0;) {
            TNumber own = Mul(inverse, products[i]), square = Sqr(own);
            inverse = Mul(inverse, points[i].Z);
            Store<TBasePoint>(&table[i * sizeof(TBasePoint) / sizeof(uint64_t)],
                              {Mul(points[i].X, square), Mul(points[i].Y, Mul(square, own))});
        }
        return table;
    }
    TPoint MultiplyBase(const std::vector<uint64_t>& table, const TBigInteger& scalar, size_t bits) const {
        auto* windows = reinterpret_cast<const TBaseWindow*>(table.data());
        TPoint result{};
        for (size_t window = WindowCount<BaseWidth>(bits); window-- > 0;) {
            auto [digit, negative] = Digit<BaseWidth>(scalar, window);
            TBasePoint addend = Find(windows[window], digit);
            Select(addend.Y, Sub({}, addend.Y), negative);
            Select(result, Add(result, addend), 0 - ((0 - digit) >> 63));
        }
        return result;
    }

    // Y^2 = X^3 + AX + B
    bool Contains(const THxECPointBI& point, const TBigInteger& b) const {
        TNumber x = Enter(point.X), y = Enter(point.Y);
        TNumber right = Add(Mul(Add(Sqr(x), a_), x), Enter(b));
        return IsZero(Sub(Sqr(y), right));
    }

private:
    TNumber Enter(const TBigInteger& value) const {
        TNumber result;
        field_.Enter(result.Words, value);
        return result;
    }
    TNumber Mul(const TNumber& a, const TNumber& b) const {
        TNumber r;
        if constexpr (Field == TField::P256Hardware) MultiplyP256Hardware(r.Words, a.Words, b.Words);
        else if constexpr (Field == TField::P256) MultiplyP256(r.Words, a.Words, b.Words, p_);
        else MultiplyWords<N>(r.Words, a.Words, b.Words, p_, inverse_);
        return r;
    }
    TNumber Sqr(const TNumber& a) const {
        TNumber r;
        if constexpr (Field == TField::P256Hardware) SquareP256Hardware(r.Words, a.Words);
        else if constexpr (Field == TField::P256) MultiplyP256(r.Words, a.Words, a.Words, p_);
        else MultiplyWords<N, true>(r.Words, a.Words, a.Words, p_, inverse_);
        return r;
    }
    TNumber Add(const TNumber& a, const TNumber& b) const {
        TNumber r;
        AddWords<N>(r.Words, a.Words, b.Words, p_);
        return r;
    }
    TNumber Sub(const TNumber& a, const TNumber& b) const {
        TNumber r;
        SubtractWords<N>(r.Words, a.Words, b.Words, p_);
        return r;
    }

    // All ones for 0, else 0.
    static uint64_t ZeroMask(const TNumber& a) {
        uint64_t bits = 0;
        for (uint64_t word : a.Words) bits |= word;
        return ((bits | (0 - bits)) >> 63) - 1;
    }
    static bool IsZero(const TNumber& a) { return ZeroMask(a) != 0; }
    TNumber Invert(const TNumber& a) const {
        TNumber r;
        field_.Invert(r.Words, a.Words);
        return r;
    }
    // a = b where the mask is set. T is a struct of numbers.
    template <class T>
    static void Select(T& a, const T& b, uint64_t mask) {
        auto* to = reinterpret_cast<uint64_t*>(&a);
        auto* from = reinterpret_cast<const uint64_t*>(&b);
        for (size_t i = 0; i < sizeof(T) / sizeof(uint64_t); ++i) to[i] = (to[i] & ~mask) | (from[i] & mask);
    }

    template <size_t Width>
    static size_t WindowCount(size_t bits) {
        return bits / Width + 1;  // the highest digit may carry
    }
    // The digit of a window and a mask for its sign. The bit below the window counts as well:
    // where it is set, the window below took 2^Width too much away.
    template <size_t Width>
    static std::pair<uint64_t, uint64_t> Digit(const TBigInteger& scalar, size_t window) {
        size_t start = window * Width;
        uint64_t digit = start > 0 && scalar.TestBit(start - 1);
        for (size_t i = 0; i < Width; ++i) digit += uint64_t(scalar.TestBit(start + i)) << i;
        uint64_t negative = 0 - uint64_t(scalar.TestBit(start + Width - 1));
        return {(digit ^ negative) - negative + (negative & (1 << Width)), negative};
    }

    // The entry of the digit, found by reading all of them. Digit 0 is all zeros.
    template <class T, size_t Count>
    static T Find(const T (&entries)[Count], uint64_t digit) {
        T entry{};
        for (uint64_t i = 0; i < Count; ++i) Select(entry, entries[i], 0 - ((((i + 1) ^ digit) - 1) >> 63));
        return entry;
    }

    const TModulus& field_;
    const uint64_t* p_;
    uint64_t inverse_;
    TNumber a_;
    bool aIsMinus3_;
};

// Calls the action with the curve of the right width.
template <class TAction>
auto WithCurve(const TModulus& field, const TBigInteger& a, TAction action) {
    if (field.IsP256() && Cpu().Adx) return action(TPrimeCurve<4, TField::P256Hardware>(field, a));
    if (field.IsP256()) return action(TPrimeCurve<4, TField::P256>(field, a));
    switch (field.Words()) {
        case 4: return action(TPrimeCurve<4>(field, a));
        case 6: return action(TPrimeCurve<6>(field, a));
        default: return action(TPrimeCurve<9>(field, a));
    }
}

}  // namespace

THxECCryptographyFp::THxECCryptographyFp(THxECParameters parameters)
    : THxECCryptographyBI(std::move(parameters)), field_(Parameters().P, WordsFor(Parameters().P)) {
    if (field_.Words() > 9) throw EHxError(heWrongEllipticCurvesParameters);
    SetBasePoint();
}

// Most curves only check what others have signed: the table is made when it is needed.
const std::vector<uint64_t>& THxECCryptographyFp::BaseTable() const {
    std::call_once(base_->Once, [&] {
        WithCurve(field_, Parameters().A,
                  [&](const auto& c) { base_->Points = c.MakeBaseTable(c.Enter(G()), Parameters().N.BitCount()); });
    });
    return base_->Points;
}

bool THxECCryptographyFp::IsPointOnCurve(const THxECPointBI& point) const {
    const THxECParameters& curve = Parameters();
    if (point.X >= curve.P || point.Y >= curve.P) return false;
    return WithCurve(field_, curve.A, [&](const auto& c) { return c.Contains(point, curve.B); });
}

THxECPointBI THxECCryptographyFp::AddPoints(const THxECPointBI& a, const THxECPointBI& b) const {
    return WithCurve(field_, Parameters().A, [&](const auto& c) { return c.Leave(c.Add(c.Enter(a), c.Enter(b))); });
}

THxECPointBI THxECCryptographyFp::Multiply(const THxECPointBI& point, const TBigInteger& scalar) const {
    size_t bits = Parameters().N.BitCount();
    return WithCurve(field_, Parameters().A,
                     [&](const auto& c) { return c.Leave(c.Multiply(c.Enter(point), scalar, bits)); });
}

THxECPointBI THxECCryptographyFp::MultiplyBase(const TBigInteger& scalar) const {
    size_t bits = Parameters().N.BitCount();
    return WithCurve(field_, Parameters().A,
                     [&](const auto& c) { return c.Leave(c.MultiplyBase(BaseTable(), scalar, bits)); });
}

THxECPointBI THxECCryptographyFp::MultiplySum(const TBigInteger& ofBase, const THxECPointBI& point,
                                              const TBigInteger& ofPoint) const {
    size_t bits = Parameters().N.BitCount();
    return WithCurve(field_, Parameters().A, [&](const auto& c) {
        return c.Leave(c.Add(c.MultiplyBase(BaseTable(), ofBase, bits), c.Multiply(c.Enter(point), ofPoint, bits)));
    });
}

}  // namespace lumaris
