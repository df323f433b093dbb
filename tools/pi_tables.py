#!/usr/bin/env python3
"""Writes the tables of ciphers and hashes that come from the digits of pi:

pi_tables.py blowfish > src/crypto/BlowfishTables.inc
pi_tables.py md2 > src/crypto/Md2Table.inc
"""
import sys


def pi_times(scale):
    """floor(pi * scale), by Machin's formula with some digits to spare."""
    unit = scale << 64

    def arctan_inverse(x):
        total, term, n, sign = 0, unit // x, 1, 1
        while term:
            total += sign * (term // n)
            term //= x * x
            n, sign = n + 2, -sign
        return total

    return 4 * (4 * arctan_inverse(5) - arctan_inverse(239)) >> 64


def print_values(values, per_line, digits):
    for i in range(0, len(values), per_line):
        print("    " + " ".join(f"0x{v:0{digits}X}," for v in values[i : i + per_line]))


def blowfish():
    """The fraction's words: 18 for the keys, then four boxes of 256."""
    count = 18 + 4 * 256
    fraction = pi_times(1 << 32 * count) & (1 << 32 * count) - 1
    print_values([fraction >> 32 * (count - 1 - i) & 0xFFFFFFFF for i in range(count)], 8, 8)


def md2():
    """The numbers 0 to 255, shuffled by pi's decimal digits."""
    digits = iter(str(pi_times(10**1000)))

    def draw(below):
        while True:
            size = len(str(below - 1))
            value = int("".join(next(digits) for _ in range(size)))
            if value < 10**size // below * below:
                return value % below

    table = list(range(256))
    for i in range(2, 257):
        j = draw(i)
        table[j], table[i - 1] = table[i - 1], table[j]
    print_values(table, 16, 2)


{"blowfish": blowfish, "md2": md2}[sys.argv[1]]()
