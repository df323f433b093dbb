/*
 * Builds the calls that return a digest as TBytes from the virtual Update and Final.
 */
#include "crypto/HashAlgorithm.h"

namespace lumaris {

TBytes THashAlgorithm::Final() {
    TBytes digest(HashSize());
    Final(std::span(digest));
    return digest;
}

TBytes THashAlgorithm::ComputeHash(TByteView message) {
    Update(message);
    return Final();
}

}  // namespace lumaris
