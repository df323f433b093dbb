"""Documents as Python sees them: per line the text, the same text as Python writes it and the
binary form as hexadecimal digits, with U+001F between."""
import json
import random

import bson

random.seed(7)
LETTERS = "ab z09_-.:,{}[]'\"\\\b\f\n\r\t\x01\x1e\x7féß€漢😀"


def text():
    return "".join(random.choice(LETTERS) for _ in range(random.randrange(12)))


def value(depth):
    kind = random.randrange(9 if depth else 7)
    if kind == 0:
        return text()
    if kind == 1:
        return random.choice([0, 1, -1, 2**31 - 1, 2**31, -2**31, -2**31 - 1, 2**63 - 1, -2**63])
    if kind == 2:
        return random.choice([0.5, -1.25, 1e300, 1.5e-7, 123456.789])
    if kind in (3, 4):
        return random.choice([True, False, None])
    if kind in (5, 6):
        return random.randrange(-10**6, 10**6)
    if kind == 7:
        return [value(depth - 1) for _ in range(random.randrange(5))]
    return {(text().replace("$", "") or "x"): value(depth - 1) for _ in range(random.randrange(5))}


for _ in range(300):
    document = {"a" + text(): value(4) for _ in range(3)}
    written = json.dumps(document, ensure_ascii=random.random() < 0.5, indent=random.choice([None, 2, "\t"]))
    print(written.replace("\n", " "), json.dumps(document, ensure_ascii=False, separators=(",", ":")),
          bson.BSON.encode(document).hex(), sep="\x1f")
