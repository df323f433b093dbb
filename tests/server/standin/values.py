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
import struct
from decimal import Decimal

from . import zones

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


def timestamp_tz(moment):
    """The TIMESTAMP WITH TIME ZONE image: the instant in UTC, and the offset or the region."""
    offset = int((moment.utcoffset() or datetime.timedelta()).total_seconds()) // 60
    utc = moment.replace(tzinfo=None) - datetime.timedelta(minutes=offset)
    return timestamp(utc) + zones.to_bytes(moment.tzinfo, offset)


def moment_tz(image):
    return moment(image).replace(tzinfo=datetime.timezone.utc).astimezone(zones.from_bytes(image[11:]))


# INTERVAL DAY TO SECOND: days + 80000000 (4), hours + 60, minutes + 60, seconds + 60, nanoseconds + 80000000 (4)
# INTERVAL YEAR TO MONTH: years + 80000000 (4), months + 60; numbers in hexadecimal: 80000000, 3C

def interval_ds(delta):
    sign = -1 if delta < datetime.timedelta() else 1
    delta *= sign
    hours, seconds = divmod(delta.seconds, 3600)
    return ((1 << 31) + sign * delta.days).to_bytes(4, "big") + bytes(
        60 + sign * part for part in (hours, *divmod(seconds, 60))) + (
        (1 << 31) + sign * delta.microseconds * 1000).to_bytes(4, "big")


def delta(image):
    """The timedelta of an INTERVAL DAY TO SECOND image."""
    return datetime.timedelta(days=int.from_bytes(image[:4], "big") - (1 << 31), hours=image[4] - 60,
                              minutes=image[5] - 60, seconds=image[6] - 60,
                              microseconds=(int.from_bytes(image[7:11], "big") - (1 << 31)) / 1000)


def interval_ym(months):
    sign = -1 if months < 0 else 1
    years, months = divmod(abs(months), 12)
    return ((1 << 31) + sign * years).to_bytes(4, "big") + bytes([60 + sign * months])


def months(image):
    return (int.from_bytes(image[:4], "big") - (1 << 31)) * 12 + image[4] - 60


def _flip(data):
    """Binary floats sort like bytes: positive with the sign bit set, negative inverted."""
    return bytes([data[0] | 0x80]) + data[1:] if not data[0] & 0x80 else bytes(byte ^ 0xFF for byte in data)


def _unflip(image):
    return bytes([image[0] & 0x7F]) + image[1:] if image[0] & 0x80 else bytes(byte ^ 0xFF for byte in image)


def binary(value, size):
    """BINARY_FLOAT (size 4) or BINARY_DOUBLE (8)."""
    return _flip(struct.pack(">f" if size == 4 else ">d", value))


def real(image):
    return struct.unpack(">f" if len(image) == 4 else ">d", _unflip(image))[0]


# A ROWID is kept as object (4), file (2), block (4), row (2) and shown as 18 digits of base 64.

DIGITS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/"


def rowid(table, row):
    """The ROWID image of a row by its number in the data store."""
    return table.to_bytes(4, "big") + b"\0\x04" + (row >> 12).to_bytes(4, "big") + (row & 0xFFF).to_bytes(2, "big")


def rowid_text(image):
    text = ""
    for start, end, digits in (0, 4, 6), (4, 6, 3), (6, 10, 6), (10, 12, 3):
        part = int.from_bytes(image[start:end], "big")
        text += "".join(DIGITS[part >> 6 * place & 63] for place in reversed(range(digits)))
    return text


def rowid_image(text):
    if len(text) != 18 or any(digit not in DIGITS for digit in text):
        raise ValueError("rowid")
    image = b""
    for start, end, size in (0, 6, 4), (6, 9, 2), (9, 15, 4), (15, 18, 2):
        part = 0
        for digit in text[start:end]:
            part = part << 6 | DIGITS.index(digit)
        image += part.to_bytes(size, "big")
    return image
