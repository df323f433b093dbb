/*
 * Finds curves by name, identifier, SSH name or numbers, and makes the objects that calculate on
 * them. All of it rests on one constant table whose row number is the value of the name: Row goes
 * from a name to its row, Find from a text back to the name. Creating a curve by name parses the
 * row's numbers on first use, passes them to the overload for parameters, and hands out clones
 * from then on.
 */
#include "crypto/ECCurves.h"

#include <algorithm>
#include <iterator>
#include <mutex>

#include "base/HxErrors.h"
#include "crypto/ECCryptographyF2m.h"
#include "crypto/ECCryptographyFp.h"
#include "crypto/ECCryptographyX25519.h"

namespace lumaris {

namespace {

// Hexadecimal numbers as in THxECParameters.
struct TCurve {
    THxECName Name;
    size_t Size;
    const char *Oid, *SSHName, *P, *A, *B, *N, *G;
};

using enum THxECName;
constexpr TCurve Curves[] = {
    {x25519, 32, "1.3.101.110", "ssh-ed25519", "", "", "", "", ""},
#include "crypto/ECCurves.inc"
};
// Row indexes without searching, so a row that is missing, doubled or out of order in the included
// list has to stop the build here.
static_assert([] {
    for (size_t i = 0; i < std::size(Curves); ++i)
        if (size_t(Curves[i].Name) != i) return false;
    return std::size(Curves) == size_t(sect571k1) + 1;
}());

const TCurve& Row(THxECName name) {
    if (size_t(name) >= std::size(Curves)) throw EHxError(heUnknownEllipticCurveId);
    return Curves[size_t(name)];
}

THxECName Find(const char* TCurve::*field, std::string_view text) {
    for (const TCurve& curve : Curves)
        if (SameText(curve.*field, text)) return curve.Name;
    throw EHxError(heUnknownEllipticCurveId);
}

}  // namespace

// Making a curve takes some work: it is done once, and then copied.
std::unique_ptr<THxCustomECCryptography> CreateCurve(THxECName name) {
    static std::unique_ptr<const THxCustomECCryptography> made[std::size(Curves)];
    // One flag for each curve, so threads wait only for the curve they share. If making it throws,
    // the flag stays unset and the next call tries again.
    static std::once_flag once[std::size(Curves)];
    const TCurve& curve = Row(name);
    // This row has no numbers to parse, so it must leave before call_once.
    if (name == x25519) return std::make_unique<THxECCryptographyX25519>();
    std::call_once(once[size_t(name)], [&] {
        auto number = [](const char* text) { return TBigInteger::CreateFromString(text, 16); };
        THxECParameters parameters;
        parameters.P = number(curve.P);
        parameters.A = number(curve.A);
        parameters.B = number(curve.B);
        parameters.N = number(curve.N);
        parameters.G = HexToBytes(curve.G);
        parameters.Size = curve.Size;
        parameters.IsNamedCurve = true;
        // Relies on the enumeration keeping the curves over binary fields together at its end,
        // from sect163r1 to sect571k1.
        made[size_t(name)] = CreateCurve(std::move(parameters), name >= sect163r1);
    });
    return made[size_t(name)]->Clone();
}

std::unique_ptr<THxCustomECCryptography> CreateCurve(THxECParameters parameters, bool binary) {
    if (binary) return std::make_unique<THxECCryptographyF2m>(std::move(parameters));
    return std::make_unique<THxECCryptographyFp>(std::move(parameters));
}

size_t CurveSize(THxECName name) { return Row(name).Size; }
THxECName OidToECName(std::string_view oid) { return Find(&TCurve::Oid, oid); }
THxECName SSHCurveNameToECName(std::string_view name) { return Find(&TCurve::SSHName, name); }
THxECName FindCurve(const TBigInteger& a, const TBigInteger& b, const TBigInteger& order, TByteView basePoint) {
    for (const TCurve& curve : Curves) {
        auto is = [](const TBigInteger& number, const char* text) {
            return number == TBigInteger::CreateFromString(text, 16);
        };
        // The base point is compared as encoded bytes, and before the rest, so order, A and B are
        // parsed only for a row whose point matches.
        if (curve.Name != x25519 && std::ranges::equal(HexToBytes(curve.G), basePoint) && is(order, curve.N) &&
            is(a, curve.A) && is(b, curve.B))
            return curve.Name;
    }
    throw EHxError(heUnknownEllipticCurveId);
}
const char* ECNameToOid(THxECName name) { return Row(name).Oid; }
const char* ECNameToSSHCurveName(THxECName name) { return Row(name).SSHName; }

}  // namespace lumaris
