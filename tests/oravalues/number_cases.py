"""Decimals with the NUMBER bytes, integer, float and text that must belong to them.

Each line: plain text, hex bytes, integer part (or "over"), fraction dropped (0 or 1),
the nearest float as float.hex().
"""
import random
from decimal import Decimal, getcontext

getcontext().prec = 200


def encode(value):
    sign, digits, exponent = value.normalize().as_tuple()
    if value == 0:
        return bytes([0x80])
    if exponent % 2:
        digits += (0,)
        exponent -= 1
    if len(digits) % 2:
        digits = (0,) + digits
    pairs = [10 * a + b for a, b in zip(digits[::2], digits[1::2])]
    power = exponent // 2 + len(pairs) - 1
    if sign:
        end = [102] if len(pairs) < 20 else []
        return bytes([62 - power] + [101 - pair for pair in pairs] + end)
    return bytes([193 + power] + [pair + 1 for pair in pairs])


def plain(value):
    text = format(value, "f")
    if "." in text:
        text = text.rstrip("0").rstrip(".")
    return text.replace("0.", ".", 1) if text.lstrip("-").startswith("0.") else text


def show(value):
    whole = int(value)
    fits = -2**63 <= whole < 2**63
    print(plain(value), encode(value).hex(), whole if fits else "over", int(whole != value), float(value).hex())


random.seed(7)
for text in """0 1 -1 10 100 -100 123.456 -12.50 0.1 0.01 0.001 1e25 1.602176634e-19 1e125 1e-130 -9.9e125
               9223372036854775807 9223372036854775808 -9223372036854775808 -9223372036854775809
               9223372036854775807.5 -9223372036854775808.5 18446744073709551616 9.99e18 1e19
               9007199254740993 9007199254740992.5 -1234567890123456789012345678901234567890 4294967301""".split():
    show(Decimal(text))
for _ in range(20000):
    count = random.choice([random.randint(1, 18), random.randint(1, 39)])
    digits = random.randint(10**(count - 1), 10**count - 1)
    scale = random.choice([0, random.randint(-count - 4, 4), random.randint(-130, 125 - count)])
    show(Decimal(random.choice([1, -1]) * digits).scaleb(max(scale, -130)))
