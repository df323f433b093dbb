#!/usr/bin/env python3
"""Writes src/crypto/Sha2Constants.inc: 64 bits of the cube roots' fractions of 80 primes."""
primes = [n for n in range(2, 410) if all(n % d for d in range(2, int(n**0.5) + 1))][:80]


def cube_root(n):
    x = 1 << (n.bit_length() // 3 + 1)
    while x**3 > n:
        x = (2 * x + n // x**2) // 3
    return x


words = [cube_root(p << 192) & (1 << 64) - 1 for p in primes]
for i in range(0, 80, 4):
    print("    " + " ".join(f"0x{w:016X}," for w in words[i : i + 4]))
