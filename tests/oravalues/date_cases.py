"""Dates and zones worked out by datetime and zoneinfo.

  date  <7 bytes> <day number> <year> <month> <day> <hour> <minute> <second>
  zone  <region id> <UTC as 7 bytes> <local time as 7 bytes> <offset in minutes> <first pass of the local time: 1>
"""
import random
from datetime import datetime, timedelta, timezone
from pathlib import Path
from zoneinfo import ZoneInfo


def encode(d):
    return bytes([d.year // 100 + 100, d.year % 100 + 100, d.month, d.day, d.hour + 1, d.minute + 1, d.second + 1]).hex()


random.seed(11)
for day in list(range(1, 3652060, 71)) + [3652059]:
    d = datetime.fromordinal(day) + timedelta(seconds=random.randrange(86400))
    print("date", encode(d), day, d.year, d.month, d.day, d.hour, d.minute, d.second)

ids = Path(__file__).resolve().parents[2] / "tools/time_zone_ids.txt"
for line in ids.read_text().splitlines():
    if line.startswith("#"):
        continue
    number, name = line.split()
    zone = ZoneInfo(name)
    moment = datetime(1970, 1, 1, tzinfo=timezone.utc)
    offset = None
    while moment.year < 2038:
        if moment.astimezone(zone).utcoffset() != offset:
            # The change lies within the last half day.
            for minutes in range(-14 * 60, 121, 30):
                utc = moment + timedelta(minutes=minutes)
                local = utc.astimezone(zone)
                print("zone", number, encode(utc), encode(local), int(local.utcoffset().total_seconds()) // 60, 1 - local.fold)
            offset = moment.astimezone(zone).utcoffset()
        moment += timedelta(hours=12)
