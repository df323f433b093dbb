// The primes of the well-known Diffie-Hellman groups of RFC 2409, RFC 3526 and RFC
// 7919. Their generator is 2.
#pragma once

#include <string>

namespace lumaris {

// The prime of 1024, 1536, 2048, 3072, 4096, 6144 or 8192 bits in hexadecimal digits.
// Other sizes raise heInvalidInputArgs.
std::string ModpPrime(int bits);
// TLS has groups of its own: 2048, 3072, 4096, 6144 and 8192 bits.
std::string FfdhePrime(int bits);

}  // namespace lumaris
