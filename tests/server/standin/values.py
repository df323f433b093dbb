"""Values in the forms of the wire.

The data store keeps these very bytes: NUMBER, DATE, TIMESTAMP and INTERVAL
images sort like the values they stand for, so SQLite can compare and index
them, and a row is sent as it is stored.

    NUMBER     exponent byte, base-100 digits. Positive: C0 + exponent, digits
               + 1. Negative: 3F - exponent, 101 - digit, then 66 below 20 digits
    DATE       century + 100, year + 100, month, day, hour + 1, minute + 1,
               second + 1
    TIMESTAMP  the same and 4 bytes of nanoseconds, big-endian
"""

import datetime
from decimal import Decimal

ZERO = b"\x80"


def number(value):
    """The NUMBER image of an int or Decimal, rounded to 20 base-100 digits."""
    sign, digits, exponent = Decimal(value).as_tuple()
    text = "".join(map(str, digits)).lstrip("0")
    if not text:
        return ZERO
    if exponent & 1:
        text, exponent = text + "0", exponent - 1
    if len(text) & 1:
        text = "0" + text
    pairs = [int(text[at:at + 2]) for at in range(0, len(text), 2)]
    power = len(pairs) + exponent // 2
    if len(pairs) > 20:
        up = pairs[20] >= 50
        pairs = pairs[:20]
        at = 19
        while up and at >= 0:
            pairs[at] += 1
            up = pairs[at] == 100
            if up:
                pairs[at] = 0
            at -= 1
        if up:
            pairs, power = [1], power + 1
    while not pairs[-1]:
        pairs.pop()
    if power < -64:
        return ZERO
    if power > 63:
        raise OverflowError("numeric overflow")
    if not sign:
        return bytes([192 + power, *(pair + 1 for pair in pairs)])
    return bytes([63 - power, *(101 - pair for pair in pairs)]) + (b"\x66" if len(pairs) < 20 else b"")


def decimal(image):
    """The Decimal of a NUMBER image."""
    if image == ZERO:
        return Decimal(0)
    if image[0] & 0x80:
        power, pairs = image[0] - 192, [byte - 1 for byte in image[1:]]
    else:
        body = image[1:-1] if image[-1] == 102 else image[1:]
        power, pairs = 63 - image[0], [101 - byte for byte in body]
    digits = tuple(digit for pair in pairs for digit in divmod(pair, 10))
    return Decimal((int(image[0] < 0x80), digits, 2 * (power - len(pairs))))


def date(moment):
    """The DATE image of a datetime."""
    return bytes([moment.year // 100 + 100, moment.year % 100 + 100, moment.month, moment.day,
                  moment.hour + 1, moment.minute + 1, moment.second + 1])


def timestamp(moment):
    """The TIMESTAMP image of a datetime."""
    return date(moment) + (moment.microsecond * 1000).to_bytes(4, "big")


def moment(image):
    """The datetime of a DATE or TIMESTAMP image; nanoseconds below 1000 are lost."""
    return datetime.datetime((image[0] - 100) * 100 + image[1] - 100, image[2], image[3], image[4] - 1,
                             image[5] - 1, image[6] - 1, int.from_bytes(image[7:11], "big") // 1000)
