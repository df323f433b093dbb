#!/usr/bin/env python3
"""Compiles the regions of time_zone_ids.txt into src/oravalues/TimeZoneData.cpp.

The offsets come from the time-zone database of this machine, in whole minutes, from
1800 to 2040.
"""
from datetime import datetime, timedelta, timezone
from pathlib import Path
from zoneinfo import ZoneInfo

FIRST = datetime(1800, 1, 1, tzinfo=timezone.utc)
END = datetime(2041, 1, 1, tzinfo=timezone.utc)
EPOCH = datetime(1970, 1, 1, tzinfo=timezone.utc)
FIXED = datetime(2017, 1, 1, tzinfo=timezone.utc)


def offset(zone, moment):
    return round(moment.astimezone(zone).utcoffset().total_seconds() / 60)


def transitions(zone):
    """Looks at each day and halves the ones that begin and end with different offsets."""
    day, current = FIRST, offset(zone, FIRST)
    yield day, current
    while day < END:
        after = day + timedelta(days=1)
        if offset(zone, after) != current:
            low, high = day, after
            while high - low > timedelta(seconds=1):
                middle = low + timedelta(seconds=(high - low) // timedelta(seconds=2))
                low, high = (middle, high) if offset(zone, middle) == current else (low, middle)
            current = offset(zone, high)
            yield high, current
        day = after


root = Path(__file__).resolve().parent.parent
lines = (root / "tools/time_zone_ids.txt").read_text().splitlines()
regions = sorted((int(number), name) for number, name in (line.split() for line in lines if line and line[0] != "#"))

tables, rows = [], []
for number, name in regions:
    zone = ZoneInfo(name)
    entries = [f"{{{int((start - EPOCH).total_seconds())}, {minutes}}}" for start, minutes in transitions(zone)]
    rows_of_six = [", ".join(entries[i:i + 6]) for i in range(0, len(entries), 6)]
    tables.append(f"constexpr TZoneTransition Region{number}[] = {{  // {name}\n    " + ",\n    ".join(rows_of_six) + "};\n")
    rows.append(f'    {{{number}, "{name}", {offset(zone, FIXED)}, Region{number}}},\n')

(root / "src/oravalues/TimeZoneData.cpp").write_text(
    "// Made by tools/make_time_zones.py: change tools/time_zone_ids.txt and run it again.\n"
    '#include "oravalues/TimeZones.h"\n\nnamespace lumaris {\n\nnamespace {\n\n' + "\n".join(tables) +
    "\nconstexpr TTimeZoneRegion Regions[] = {\n" + "".join(rows) + "};\n\n}  // namespace\n\n"
    "std::span<const TTimeZoneRegion> TimeZoneRegions() { return Regions; }\n\n}  // namespace lumaris\n")
