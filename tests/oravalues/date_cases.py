"""Dates and zones worked out by datetime and zoneinfo.

  date  <7 bytes> <day number> <year> <month> <day> <hour> <minute> <second>
  zone  <number> <name> <UTC as 7 bytes> <local time as 7 bytes> <offset in minutes> <first pass of the local time: 1>
"""
import random
from datetime import datetime, timedelta, timezone
from pathlib import Path
from zoneinfo import ZoneInfo, available_timezones


def encode(d):
    return bytes([d.year // 100 + 100, d.year % 100 + 100, d.month, d.day, d.hour + 1, d.minute + 1, d.second + 1]).hex()


random.seed(11)
for day in list(range(1, 3652060, 71)) + [3652059]:
    d = datetime.fromordinal(day) + timedelta(seconds=random.randrange(86400))
    print("date", encode(d), day, d.year, d.month, d.day, d.hour, d.minute, d.second)


def show(number, name, utc, zone):
    local = utc.astimezone(zone)
    print("zone", number, name, encode(utc), encode(local), int(local.utcoffset().total_seconds()) // 60, 1 - local.fold)


ids = Path(__file__).resolve().parents[2] / "tools/time_zone_ids.txt"
for line in ids.read_text().splitlines():
    if line.startswith("#"):
        continue
    number, name = line.split()
    zone = ZoneInfo(name)
    for first, end in (1970, 2038), (2095, 2105):
        moment = datetime(first, 1, 1, tzinfo=timezone.utc)
        offset = None
        while moment.year < end:
            if moment.astimezone(zone).utcoffset() != offset:
                # The change lies within the last half day.
                for minutes in range(-14 * 60, 121, 30):
                    show(number, name, moment + timedelta(minutes=minutes), zone)
                offset = moment.astimezone(zone).utcoffset()
            moment += timedelta(hours=12)

# All zones, at times that no later release of the time-zone database will touch.
for number, name in enumerate(sorted(available_timezones() - {"Factory", "localtime"}), 7000):
    for _ in range(50):
        utc = datetime(1973, 1, 1, tzinfo=timezone.utc) + timedelta(minutes=random.randrange(50 * 365 * 1440))
        show(number, name, utc, ZoneInfo(name))
