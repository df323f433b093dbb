// Inside, a point is (X, Y, Z) for the coordinates X/Z^2 and Y/Z^3: so only the last step has
// to divide. The point at infinity has a Z of 0. All numbers are in the form of TModulus.
#include "crypto/ECCryptographyFp.h"

#include "base/HxErrors.h"
#include "crypto/ModulusWords.h"

namespace lumaris {

namespace {

// The prime fields of the known curves need 3 to 9 words; three widths serve them all.
size_t WordsFor(const TBigInteger& prime) {
    size_t words = (prime.BitCount() + 63) / 64;
    return words <= 4 ? 4 : words <= 6 ? 6 : 9;
}

template <size_t N, bool IsP256 = false>
class TPrimeCurve {
public:
    struct TNumber {
        uint64_t Words[N];
    };
    struct TPoint {
        TNumber X, Y, Z;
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
        TNumber inverse;
        field_.Power(inverse.Words, point.Z.Words, field_.Value() - 2);
        TNumber square = Sqr(inverse), x = Mul(point.X, square), y = Mul(point.Y, Mul(square, inverse));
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

    // Four bits of the scalar at a time; each entry of the table is read to find one.
    TPoint Multiply(const TPoint& point, const TBigInteger& scalar, size_t bits) const {
        TPoint table[16] = {}, result{};
        table[1] = point;
        for (size_t i = 2; i < 16; ++i) table[i] = i % 2 ? Add(table[i - 1], point) : Double(table[i / 2]);
        for (size_t window = (std::max(bits, scalar.BitCount()) + 3) / 4; window-- > 0;) {
            uint64_t digit = 0;
            for (size_t i = 4; i-- > 0;) {
                result = Double(result);
                digit = digit << 1 | uint64_t(scalar.TestBit(4 * window + i));
            }
            result = Add(result, Find(table, 16, digit));
        }
        SecureZero(table, sizeof table);
        return result;
    }

    // The base point's multiples for MultiplyBase. A scalar is written in Teeth rows, one above
    // the other; each column is an index into the table. There are two tables, one for either
    // half of the columns: so half as many doublings do.
    static constexpr size_t Teeth = 5, Entries = 1 << Teeth;
    using TBaseTable = TPoint[2][Entries];

    void FillBaseTable(TBaseTable& table, TPoint base, size_t bits) const {
        size_t columns = (bits + Teeth - 1) / Teeth, half = (columns + 1) / 2;
        for (size_t tooth = 0; tooth < Teeth; ++tooth) {
            for (size_t column = 0; column < columns; ++column, base = Double(base)) {
                if (column == 0) table[0][1 << tooth] = base;
                if (column == half) table[1][1 << tooth] = base;
            }
        }
        for (auto& half : table) {
            half[0] = {};
            for (size_t i = 3; i < Entries; ++i)
                if (size_t top = std::bit_floor(i); top != i) half[i] = Add(half[top], half[i - top]);
        }
    }
    TPoint MultiplyBase(const TBaseTable& table, const TBigInteger& scalar, size_t bits) const {
        size_t columns = (bits + Teeth - 1) / Teeth, half = (columns + 1) / 2;
        auto find = [&](const TPoint* entries, size_t column) {
            uint64_t digit = 0;
            for (size_t tooth = 0; column < columns && tooth < Teeth; ++tooth)
                digit |= uint64_t(scalar.TestBit(tooth * columns + column)) << tooth;
            return Find(entries, Entries, digit);
        };
        TPoint result{};
        for (size_t column = half; column-- > 0;)
            result = Add(Add(Double(result), find(table[0], column)), find(table[1], column + half));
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
        if constexpr (IsP256) MultiplyP256(r.Words, a.Words, b.Words, p_);
        else MultiplyWords<N>(r.Words, a.Words, b.Words, p_, inverse_);
        return r;
    }
    TNumber Sqr(const TNumber& a) const {
        if constexpr (IsP256) return Mul(a, a);
        TNumber r;
        MultiplyWords<N, true>(r.Words, a.Words, a.Words, p_, inverse_);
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
    // a = b where the mask is set.
    static void Select(TPoint& a, const TPoint& b, uint64_t mask) {
        uint64_t* to = a.X.Words;
        const uint64_t* from = b.X.Words;
        for (size_t i = 0; i < 3 * N; ++i) to[i] = (to[i] & ~mask) | (from[i] & mask);
    }

    // The entry of this index, found by reading all of them. Entry 0 is the point at infinity.
    static TPoint Find(const TPoint* entries, size_t count, uint64_t index) {
        TPoint entry{};
        for (uint64_t i = 1; i < count; ++i) Select(entry, entries[i], 0 - (((i ^ index) - 1) >> 63));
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
    if (field.IsP256()) return action(TPrimeCurve<4, true>(field, a));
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
    WithCurve(field_, Parameters().A, [&](const auto& c) {
        using TTable = typename std::decay_t<decltype(c)>::TBaseTable;
        auto table = std::make_shared<std::vector<uint64_t>>(sizeof(TTable) / sizeof(uint64_t));
        c.FillBaseTable(*reinterpret_cast<TTable*>(table->data()), c.Enter(G()), Parameters().N.BitCount());
        baseTable_ = std::move(table);
    });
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

template <class TCurve>
static auto MultiplyBaseWith(const TCurve& c, const std::vector<uint64_t>& table, const TBigInteger& scalar,
                             size_t bits) {
    return c.MultiplyBase(*reinterpret_cast<const typename TCurve::TBaseTable*>(table.data()), scalar, bits);
}

THxECPointBI THxECCryptographyFp::MultiplyBase(const TBigInteger& scalar) const {
    size_t bits = Parameters().N.BitCount();
    return WithCurve(field_, Parameters().A,
                     [&](const auto& c) { return c.Leave(MultiplyBaseWith(c, *baseTable_, scalar, bits)); });
}

THxECPointBI THxECCryptographyFp::MultiplySum(const TBigInteger& ofBase, const THxECPointBI& point,
                                              const TBigInteger& ofPoint) const {
    size_t bits = Parameters().N.BitCount();
    return WithCurve(field_, Parameters().A, [&](const auto& c) {
        return c.Leave(
            c.Add(MultiplyBaseWith(c, *baseTable_, ofBase, bits), c.Multiply(c.Enter(point), ofPoint, bits)));
    });
}

}  // namespace lumaris
