// The curves that this system knows by name, object identifier and SSH identifier.
#pragma once

#include <string_view>

#include "crypto/ECCryptographyBI.h"

namespace lumaris {

std::unique_ptr<THxCustomECCryptography> CreateCurve(THxECName name);
// A curve from outside. Its field is a binary one when the caller says so. Raises EHxError for
// numbers that make no curve, or a base point that isn't on it.
std::unique_ptr<THxCustomECCryptography> CreateCurve(THxECParameters parameters, bool binary = false);
size_t CurveSize(THxECName name);  // bytes of a coordinate

// heUnknownEllipticCurveId for one that isn't in the table. Letters may be of either case.
THxECName OidToECName(std::string_view oid);
THxECName SSHCurveNameToECName(std::string_view name);
// By its numbers, for keys that spell them out; the base point is a whole one.
THxECName FindCurve(const TBigInteger& a, const TBigInteger& b, const TBigInteger& order, TByteView basePoint);
const char* ECNameToOid(THxECName name);
// "nistp256", "ssh-ed25519", or the object identifier of a curve without a short name.
const char* ECNameToSSHCurveName(THxECName name);

}  // namespace lumaris
