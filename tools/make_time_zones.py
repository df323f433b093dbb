#!/usr/bin/env python3
"""Compiles the time-zone database of this machine (Debian's package tzdata, from release 13
on tzdata-legacy too) into src/oravalues/TimeZoneData.cpp, with the numbers of time_zone_ids.txt.

Offsets are whole minutes. Changes that the zone's rule for the future gives as well are
left out, and zones that have been alike since 1800 share one list.
"""
import re
import struct
from datetime import datetime, timezone
from pathlib import Path

DATABASE = Path("/usr/share/zoneinfo")
NO_ZONES = {"Factory", "localtime", "posixrules"}
FIRST = int(datetime(1800, 1, 1, tzinfo=timezone.utc).timestamp())
CHANGE = r",M(\d+)\.(\d)\.(\d)(?:/(-?\d+)(?::(\d+))?)?"
OFFSET = r"(?:[A-Z]+|<[^>]+>)(?:([-+]?)(\d+)(?::(\d+))?)?"


def read(data):
    """The changes of a zone as pairs of start and minutes, and its rule as text (RFC 8536)."""
    def counts(at):
        return struct.unpack(">6l", data[at + 20:at + 44])

    ut, standard, leaps, times, types, letters = counts(0)
    at = 44 + times * 5 + types * 6 + letters + leaps * 8 + standard + ut     # the same in 32 bits
    ut, standard, leaps, times, types, letters = counts(at)
    at += 44
    starts = struct.unpack(f">{times}q", data[at:at + 8 * times])
    kinds = data[at + 8 * times:at + 9 * times]
    at += 9 * times
    minutes = [round(seconds / 60) for seconds, _, _ in struct.iter_unpack(">lBB", data[at:at + 6 * types])]
    at += 6 * types + letters + leaps * 12 + standard + ut
    changes = [(FIRST, minutes[0])]
    for start, kind in zip(starts, kinds):
        if start <= FIRST:
            changes = [(FIRST, minutes[kind])]
        elif changes[-1][1] != minutes[kind]:
            changes.append((start, minutes[kind]))
    return changes, data[at:].decode().strip()


def parse(text):
    """A rule such as CET-1CEST,M3.5.0,M10.5.0/3: both offsets in minutes, and when each begins.

    None for a zone that changes no more."""
    match = re.fullmatch(OFFSET + OFFSET + CHANGE + CHANGE, text)
    if not match:
        if "," in text:
            raise ValueError(text)
        return None
    sign, hours, minutes, summer_sign, summer_hours, summer_minutes, *changes = match.groups()
    winter = (1 if sign == "-" else -1) * (int(hours) * 60 + int(minutes or 0))
    summer = winter + 60
    if summer_hours:
        summer = (1 if summer_sign == "-" else -1) * (int(summer_hours) * 60 + int(summer_minutes or 0))
    return (winter, summer) + tuple(
        (int(month), int(week), int(day), int(hour or 2) * 60 + int(minute or 0))
        for month, week, day, hour, minute in (changes[:5], changes[5:]))


def begins(change, year):
    """Local seconds since 1970 of a change: (month, week or 5 for the last, weekday from Sunday, minute)."""
    month, week, weekday, minute = change
    first = datetime(year, month, 1, tzinfo=timezone.utc)
    after = datetime(year + month // 12, month % 12 + 1, 1, tzinfo=timezone.utc)
    day = (weekday - first.isoweekday()) % 7 + 7 * (week - 1)
    if day >= (after - first).days:
        day -= 7
    return int(first.timestamp()) + day * 86400 + minute * 60


def by_rule(rule, moment):
    winter, summer, to_summer, to_winter = rule
    year = datetime.fromtimestamp(moment, timezone.utc).year
    start, end = begins(to_summer, year) - winter * 60, begins(to_winter, year) - summer * 60
    return summer if (start <= moment < end if start < end else not end <= moment < start) else winter


def shorten(changes, rule):
    """Without the last changes, as far as the rule holds from the one before on."""
    def holds(place):
        (start, minutes), (end, _) = changes[place:place + 2]
        return end - start < 366 * 86400 and by_rule(rule, start) == by_rule(rule, end - 1) == minutes

    while rule and len(changes) > 1 and holds(len(changes) - 2):
        changes.pop()
    return changes


def lines(items, width=118):
    line = "   "
    for item in items:
        if len(line) + len(item) + 2 > width:
            yield line
            line = "   "
        line += f" {item},"
    yield line


zones, lists, rules = [], {}, {}
for path in sorted(DATABASE.rglob("*")):
    name = str(path.relative_to(DATABASE))
    if name in NO_ZONES or name.startswith(("posix/", "right/")) or not path.is_file():
        continue
    if not (data := path.read_bytes()).startswith(b"TZif"):
        continue
    changes, text = read(data)
    rule = parse(text)
    key = tuple(shorten(changes, rule))
    lists.setdefault(key, sum(map(len, lists)))
    zones.append((name, lists[key], len(key), rules.setdefault(rule, len(rules)) if rule else -1))

root = Path(__file__).resolve().parent.parent
ids = [line.split() for line in (root / "tools/time_zone_ids.txt").read_text().splitlines() if line and line[0] != "#"]
places = {name: place for place, (name, *_) in enumerate(zones)}

changes = [str((start << 12) + minutes + 2048) for key in lists for start, minutes in key]
rule_rows = [f"{{{winter}, {summer}, {{{', '.join(map(str, a))}}}, {{{', '.join(map(str, b))}}}}}"
             for winter, summer, a, b in rules]
(root / "src/oravalues/TimeZoneData.cpp").write_text("\n".join([
    "// Made by tools/make_time_zones.py.",
    '#include "oravalues/TimeZones.h"', "", "namespace lumaris {", "", "namespace {", "",
    "constexpr int64_t Changes[] = {", *lines(changes), "};", "",
    "constexpr TZoneRule Rules[] = {", *lines(rule_rows), "};", "",
    "constexpr TTimeZone Zones[] = {",
    *lines(f'{{"{name}", Changes + {first}, {count}, {f"Rules + {rule}" if rule >= 0 else "nullptr"}}}'
           for name, first, count, rule in zones), "};", "",
    "constexpr TRegionNumber Numbers[] = {", *lines(f"{{{number}, {places[name]}}}" for number, name in ids), "};", "",
    "}  // namespace", "", "std::span<const TTimeZone> TimeZones() { return Zones; }",
    "std::span<const TRegionNumber> CompiledRegionNumbers() { return Numbers; }", "", "}  // namespace lumaris", ""]))
