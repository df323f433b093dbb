"""Time zones by name, and the numbers that values keep in place of the names.

The numbers in tools/time_zone_ids.txt are those of real servers; the others are made up.
Two more zones, both at +00:00, can stand in values: clients have no data for the one, and
the server doesn't tell the number of the other.
"""

import datetime
import pathlib
import re
import zoneinfo

from .errors import OraError

STRANGE, SECRET = "Nowhere/Strange", "Nowhere/Secret"


def _numbers():
    real = pathlib.Path(__file__).parents[3] / "tools/time_zone_ids.txt"
    lines = [line.split() for line in real.read_text().splitlines() if not line.startswith("#")]
    numbers = {name: int(number) for number, name in lines}
    names = sorted(zoneinfo.available_timezones() - {"Factory", "localtime"}) + [STRANGE, SECRET]
    return numbers | {name: 6000 + place for place, name in enumerate(names) if name not in numbers}


NUMBERS = _numbers()
NAMES = {number: name for name, number in NUMBERS.items()}
TOLD = NUMBERS.keys() - {SECRET}


def zone(text):
    """The zone that a text such as +02:00 or Europe/Berlin names."""
    if match := re.fullmatch(r"\s*([+-]?)(\d\d?):(\d\d)\s*", text):
        offset = datetime.timedelta(hours=int(match[2]), minutes=int(match[3]))
        return datetime.timezone(-offset if match[1] == "-" else offset)
    name = next((name for name in NUMBERS if name.lower() == text.strip().lower()), None)
    if not name:
        raise OraError(1882)
    if name in (STRANGE, SECRET):
        with open(pathlib.Path(zoneinfo.TZPATH[0], "UTC"), "rb") as file:
            return zoneinfo.ZoneInfo.from_file(file, name)
    return zoneinfo.ZoneInfo(name)


def to_bytes(zone, offset):
    """The last two bytes of a TIMESTAMP WITH TIME ZONE; the offset is in minutes."""
    if isinstance(zone, zoneinfo.ZoneInfo):
        number = NUMBERS[zone.key]
        return bytes([0x80 | number >> 6, number << 2 & 0xFF])
    hours, minutes = divmod(abs(offset), 60)
    sign = -1 if offset < 0 else 1
    return bytes([20 + sign * hours, 60 + sign * minutes])


def from_bytes(image):
    if image[0] & 0x80:
        return zone(NAMES[(image[0] & 0x7F) << 6 | image[1] >> 2])
    return datetime.timezone(datetime.timedelta(hours=image[0] - 20, minutes=image[1] - 60))


def announced(zone):
    """A session's zone as its client is told: two bytes, those of a value, hours and minutes + 60."""
    offset = int(datetime.datetime.now(zone).utcoffset().total_seconds()) // 60
    sign, minutes = (-1, -offset) if offset < 0 else (1, offset)
    return bytes(2) + to_bytes(zone, offset) + bytes([60 + sign * (minutes // 60), 60 + sign * (minutes % 60)])
